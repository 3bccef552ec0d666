/*
 * Lays out a linked module as an ELF executable or shared object and returns the bytes of the
 * file. The tables for the dynamic loader go into the module's data first, since they change its
 * size; then the layout fixes file places and addresses, relocations and tables are filled in with
 * those addresses, and the headers are joined with the contents. No section may change its size
 * once the layout is made. The headers are built before the contents are joined, which takes the
 * code out of the module.
 */
#include "link/elf_writer.h"

#include <algorithm>

#include "link/elf_dynamic_tables.h"
#include "lir/symbol_names.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

constexpr int64_t segmentAlignment = 0x10000;
constexpr int64_t executableBase = 0x400000;

// The ends are those of the bytes in the file, so `dataEnd` leaves out the zero-initialized data.
// Addresses are kept in the image instead.
struct ElfLayout {
  int64_t segmentCount = 0;
  int64_t code = 0;  // places in the file
  int64_t readOnly = 0;
  int64_t data = 0;
  int64_t codeEnd = 0;
  int64_t readOnlyEnd = 0;
  int64_t dataEnd = 0;
};

/// What the program's own data takes, without the tables that the writer adds.
struct OwnSizes {
  int64_t readOnly = 0;
  int64_t data = 0;
};

int64_t sizeOf(const Bytes& bytes) { return int64_t(bytes.size()); }

/// Whether the program needs the dynamic loader. Marked libraries do not ask for it.
bool needsLoader(const ElfWriter& writer) {
  return writer.isSharedObject ||
         std::ranges::any_of(writer.image.lir.externals, [](const LirExternal& external) {
           return !external.library.view().starts_with(libraryMarker);
         });
}

// The layout counts the thread segment by this test and `appendSegments` adds it by the same one,
// so the two cannot disagree.
bool hasThreadBlock(const ElfWriter& writer) {
  return writer.image.lir.usesThreads && !writer.isSharedObject;
}

/// Each segment starts on pages of its own, at the place in the page that it has in the file.
ElfLayout layOut(ElfWriter& writer, bool isDynamic) {
  const ObjectModule& module = writer.image.module;
  ElfLayout layout;
  // Three loaded segments and the stack make 4. The dynamic segment makes 5, and an executable
  // with a loader adds its program headers and the interpreter for 7. The count must match what
  // `appendSegments` adds, because the code is placed right behind headers of this size.
  layout.segmentCount = writer.isSharedObject ? 5 : isDynamic ? 7 : 4;
  if (hasThreadBlock(writer)) layout.segmentCount++;
  if (writer.imports.frameHeader >= 0) layout.segmentCount++;
  int64_t headers =
      writer.width().fileHeaderSize() + layout.segmentCount * writer.width().programHeaderSize();
  // Empty read-only data still takes one byte, so that its segment is never empty. `joinContents`
  // fills that byte with zero.
  int64_t readOnlySize = std::max<int64_t>(sizeOf(module.readOnlyData), 1);
  const auto& [codeAlignment, readOnlyAlignment, dataAlignment, zeroInitAlignment] =
      module.alignments;
  layout.code = alignUp(headers, codeAlignment);
  layout.codeEnd = layout.code + sizeOf(module.code);
  layout.readOnly = alignUp(layout.codeEnd, readOnlyAlignment);
  layout.readOnlyEnd = layout.readOnly + readOnlySize;
  layout.data = alignUp(layout.readOnlyEnd, dataAlignment);
  layout.dataEnd = layout.data + sizeOf(module.data);

  writer.image.baseAddress = writer.isSharedObject ? 0 : executableBase;
  // A segment can only be mapped when its address and its file place agree within a page. With
  // base 0x400000, code ending at 0x12345 and read-only data at file place 0x12350, the address is
  // 0x420000 + 0x2350 = 0x422350. The file needs no padding to whole pages for this.
  int64_t readOnly = alignUp(writer.image.baseAddress + layout.codeEnd, segmentAlignment) +
                     layout.readOnly % segmentAlignment;
  int64_t data =
      alignUp(readOnly + readOnlySize, segmentAlignment) + layout.data % segmentAlignment;
  // The zero-initialized data follows the data in memory and belongs to the same segment, so it
  // needs only its own alignment.
  writer.image.sectionAddresses = {writer.image.baseAddress + layout.code, readOnly, data,
                                   alignUp(data + sizeOf(module.data), zeroInitAlignment)};
  return layout;
}

void appendFileHeader(const ElfWriter& writer, const ElfLayout& layout, Bytes& file) {
  ElfWidth width = writer.width();
  int64_t word = width.wordSize();
  int64_t entry = sectionAddress(writer.image, SectionKind::Code) + writer.entryOffset;
  // After the magic come the width, little-endian order and the format version; the resize fills
  // the identification up to 16 bytes with zeros.
  file = {0x7f, 'E', 'L', 'F', uint8_t(width.is64() ? 2 : 1), 1, 1};
  file.resize(16);
  // 3 is a shared object, 2 an executable with fixed addresses.
  appendLittleEndian(file, writer.isSharedObject ? 3 : 2, 2);
  appendLittleEndian(file, writer.machine().number, 2);
  appendLittleEndian(file, 1, 4);
  appendLittleEndian(file, writer.isSharedObject ? 0 : entry, word);
  appendLittleEndian(file, width.fileHeaderSize(), word);
  appendLittleEndian(file, 0, word);  // where the section headers stand, once they are written
  appendLittleEndian(file, 0, 4);
  appendLittleEndian(file, width.fileHeaderSize(), 2);
  appendLittleEndian(file, width.programHeaderSize(), 2);
  appendLittleEndian(file, layout.segmentCount, 2);
  appendLittleEndian(file, width.sectionHeaderSize(), 2);
  // The number of section headers and the index of the one with their names. Both must follow the
  // array in `appendSections`, where `.shstrtab` is the last of 11.
  appendLittleEndian(file, writer.isSharedObject ? 11 : 0, 2);
  appendLittleEndian(file, writer.isSharedObject ? 10 : 0, 2);
}

// An entry is a tag and a value of one word each.
int64_t dynamicSize(const ElfWriter& writer) {
  return int64_t(writer.tables.entries.size()) * writer.width().wordSize() * 2;
}

void appendSegments(const ElfWriter& writer, const ElfLayout& layout, bool isDynamic, Bytes& file) {
  const auto& [code, readOnly, data, zeroInit] = writer.image.sectionAddresses;
  auto append = [&](const ElfSegment& segment) {
    appendElfProgramHeader(file, writer.width(), segment);
  };
  const ElfDynamicTables& tables = writer.tables;
  // ELF wants these two before any loaded segment.
  if (isDynamic && !writer.isSharedObject) {
    int64_t headers = writer.width().fileHeaderSize();
    int64_t size = layout.segmentCount * writer.width().programHeaderSize();
    append({ElfSegmentType::ProgramHeaders, ElfReadable, headers,
            writer.image.baseAddress + headers, size, size});
    append({ElfSegmentType::Interpreter, ElfReadable, layout.readOnly + tables.interpreter,
            readOnly + tables.interpreter, tables.interpreterSize, tables.interpreterSize});
  }
  // The loader applies its relocations in mapped memory, so a section that holds such a field must
  // be writable. Data is writable anyway.
  uint32_t codeFlags = writesInto(tables, SectionKind::Code) ? uint32_t(ElfWritable) : 0;
  uint32_t readOnlyFlags =
      writesInto(tables, SectionKind::ReadOnlyData) ? uint32_t(ElfWritable) : 0;
  int64_t readOnlySize = layout.readOnlyEnd - layout.readOnly;
  // It starts at file place 0 and so maps the headers along with the code, which gives the program
  // headers the address stated above.
  append({ElfSegmentType::Load, ElfReadable | ElfExecutable | codeFlags, 0,
          writer.image.baseAddress, layout.codeEnd, layout.codeEnd});
  append({ElfSegmentType::Load, ElfReadable | readOnlyFlags, layout.readOnly, readOnly,
          readOnlySize, readOnlySize});
  // The memory size reaches to the end of the zero-initialized data, while the file size stops at
  // the data; the loader clears the difference. The minimum of 1 keeps the segment from being
  // empty when there is neither.
  append({ElfSegmentType::Load, ElfReadable | ElfWritable, layout.data, data,
          layout.dataEnd - layout.data,
          std::max<int64_t>(zeroInit + writer.image.module.zeroInitSize - data, 1)});
  if (isDynamic) {
    append({ElfSegmentType::Dynamic, ElfReadable | ElfWritable, layout.data + tables.dynamic,
            data + tables.dynamic, dynamicSize(writer), dynamicSize(writer)});
  }
  // The thread block has no bytes in the file: a thread starts with 8 zeroed bytes.
  if (hasThreadBlock(writer)) {
    append({ElfSegmentType::ThreadLocal, ElfReadable, layout.data, data, 0, 8,
            writer.machine().threadBlockAlignment});
  }
  if (int64_t header = writer.imports.frameHeader; header >= 0) {
    append({ElfSegmentType::FrameHeader, ElfReadable, layout.readOnly + header, readOnly + header,
            8, 8});
  }
  // Without the execute flag, the segment asks for a stack that cannot run code.
  append({ElfSegmentType::Stack, ElfReadable | ElfWritable});
}

/// The code, by far the largest part, becomes the file, whose other parts are put around it.
Bytes joinContents(ElfWriter& writer, const ElfLayout& layout, Bytes headers) {
  ObjectModule& module = writer.image.module;
  Bytes file = std::move(module.code);
  file.reserve(size_t(layout.dataEnd));
  // Zeros fill the gap between the headers and the aligned start of the code.
  headers.resize(size_t(layout.code));
  file.insert(file.begin(), headers.begin(), headers.end());
  auto append = [&](const Bytes& bytes, int64_t place, int64_t end) {
    // The first resize pads up to the aligned start, the second fills up to the end when the bytes
    // are fewer than the layout reserved.
    file.resize(size_t(place));
    file.insert(file.end(), bytes.begin(), bytes.end());
    file.resize(size_t(end));
  };
  append(module.readOnlyData, layout.readOnly, layout.readOnlyEnd);
  append(module.data, layout.data, layout.dataEnd);
  return file;
}

/// Shared objects have section headers, for the tools that ask for them.
void appendSections(const ElfWriter& writer, const ElfLayout& layout, const OwnSizes& own,
                    Bytes& file) {
  const auto& [code, readOnly, data, zeroInit] = writer.image.sectionAddresses;
  const ElfDynamicTables& tables = writer.tables;
  const std::array<int64_t, 4>& alignments = writer.image.module.alignments;
  ElfWidth width = writer.width();
  constexpr uint32_t alloc = ElfSectionAlloc;
  constexpr uint32_t writable = ElfSectionAlloc | ElfSectionWrite;
  using Type = ElfSectionType;
  // The links are positions in this array: 5 is `.dynsym`, 6 is `.dynstr`. Moving a row means
  // changing them, and the numbers in the file header too. The info of 1 for `.dynsym` says that
  // only the empty first symbol is local.
  ElfSection sections[] = {
      {"", Type::None},
      {".text", Type::Program, alloc | ElfSectionExecute, code, layout.code,
       layout.codeEnd - layout.code, 0, 0, alignments[0]},
      {".rodata", Type::Program, alloc, readOnly, layout.readOnly, own.readOnly, 0, 0,
       alignments[1]},
      {".data", Type::Program, writable, data, layout.data, own.data, 0, 0, alignments[2]},
      {".bss", Type::ZeroFilled, writable, zeroInit, layout.dataEnd,
       writer.image.module.zeroInitSize, 0, 0, alignments[3]},
      {".dynsym", Type::DynamicSymbols, alloc, readOnly + tables.symbolTable,
       layout.readOnly + tables.symbolTable, int64_t(tables.symbols.size()) * width.symbolSize(), 6,
       1, 8, width.symbolSize()},
      {".dynstr", Type::Strings, alloc, readOnly + tables.strings, layout.readOnly + tables.strings,
       tables.stringsSize},
      {".hash", Type::Hash, alloc, readOnly + tables.hash, layout.readOnly + tables.hash,
       tables.hashSize, 5, 0, 4, 4},
      {width.is64() ? ".rela.dyn" : ".rel.dyn",
       width.is64() ? Type::RelocationsWithAddend : Type::Relocations, alloc,
       readOnly + tables.relocationTable, layout.readOnly + tables.relocationTable,
       int64_t(tables.relocations.size()) * width.relocationSize(), 5, 0, 8,
       width.relocationSize()},
      {".dynamic", Type::Dynamic, writable, data + tables.dynamic, layout.data + tables.dynamic,
       dynamicSize(writer), 6, 0, 8, width.wordSize() * 2},
      {".shstrtab", Type::Strings, 0, 0, sizeOf(file)},
  };
  std::vector<int64_t> names;
  ElfSection& last = sections[std::size(sections) - 1];
  for (const ElfSection& section : sections) {
    // Names are counted from the start of `.shstrtab`: the empty one is at 0, `.text` at 1 and
    // `.rodata` at 7.
    names.push_back(sizeOf(file) - last.offset);
    appendCString(file, section.name);
  }
  // Taken before the padding, which is not part of the names.
  last.size = sizeOf(file) - last.offset;
  int64_t headers = padToAlignment(file, 8);
  for (size_t i = 0; i < std::size(sections); i++) {
    appendElfSectionHeader(file, width, sections[i], names[i]);
  }
  // The place of the field left zero by `appendFileHeader`: 16+2+2+4 bytes and two words come
  // before it, so 40 or 32.
  patchLittleEndian(file, width.is64() ? 40 : 32, headers, width.wordSize());
}

}  // namespace

bool writesInto(const ElfDynamicTables& tables, SectionKind section) {
  return std::ranges::any_of(tables.relocations,
                             [&](const auto& row) { return row.section == section; });
}

Bytes writeElfImage(ElfWriter& writer) {
  ObjectModule& module = writer.image.module;
  // Measured before the loader's tables are added, so that `.rodata` and `.data` do not cover the
  // sections that describe those tables.
  OwnSizes own{sizeOf(module.readOnlyData), sizeOf(module.data)};
  writer.image.isPlacedAnywhere = writer.isSharedObject && writer.width().is64();
  bool isDynamic = needsLoader(writer);
  if (isDynamic) {
    buildElfDynamicTables(writer);
  } else if (writer.image.lir.externals.size() > 0) {
    // With only marked libraries there is no loader, but the externals still need their slots, and
    // these must exist before the layout too.
    appendImportSlots(writer.image, writer.width().wordSize());
  }

  ElfLayout layout = layOut(writer, isDynamic);
  applyRelocations(writer.image);
  if (isDynamic) patchElfDynamicTables(writer);

  Bytes headers;
  appendFileHeader(writer, layout, headers);
  appendSegments(writer, layout, isDynamic, headers);
  Bytes file = joinContents(writer, layout, std::move(headers));
  // The sections go behind the contents, outside the loaded segments, so no place or address
  // changes.
  if (writer.isSharedObject) appendSections(writer, layout, own, file);
  return file;
}

}  // namespace rung
