#include "link/pe_writer.h"

#include <algorithm>

#include "link/coff_format.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

// Wide files differ from narrow ones in a few fields of the optional header, in the entries of the
// import tables, and in the type of base relocations.

constexpr int64_t pageSize = 0x1000;
constexpr int64_t fileAlignment = 0x200;
constexpr int64_t sectionCount = 5;
constexpr int64_t signatureOffset = 64;
constexpr int64_t directoryCount = 16;

/// The names by which graphics drivers choose the faster of two processors, and the module name
/// that goes with them.
constexpr std::string_view graphicsExports[] = {"AmdPowerXpressRequestHighPerformance",
                                                "NvOptimusEnablement"};
constexpr std::string_view executableName = "program.exe";

enum PeDirectory : size_t { Exports = 0, Imports = 1, BaseRelocations = 5, ImportAddresses = 12 };

struct PeRange {
  int64_t address = 0;  // from the image base, as all addresses here
  int64_t size = 0;
};

/// What a name outside the image stands for.
struct PeExportRow {
  std::string_view name;
  int64_t address = 0;
};

struct PeFile {
  PeWriter& writer;
  std::array<PeRange, directoryCount> directories{};
  Bytes baseRelocations{};

  bool isWide() const { return writer.architecture != Architecture::X86; }
  bool isLibrary() const { return !writer.libraryName.empty(); }
  int64_t wordSize() const { return isWide() ? 8 : 4; }
  /// Sections follow each other without gaps, so all start at what one of them needs.
  int64_t sectionAlignment() const {
    return std::max(pageSize, *std::ranges::max_element(writer.image.module.alignments));
  }
  /// The first address behind a section. An empty one takes a page, too.
  int64_t nextSection(int64_t address, int64_t size) const {
    return alignUp(address + std::max<int64_t>(size, 1), sectionAlignment());
  }
  int64_t optionalHeaderSize() const { return isWide() ? 240 : 224; }
  int64_t headerSize() const {
    return alignUp(signatureOffset + 4 + int64_t(sizeof(CoffFileHeader)) + optionalHeaderSize() +
                       sectionCount * int64_t(sizeof(CoffSectionHeader)),
                   fileAlignment);
  }
  /// Bytes that are appended to the read-only data get this address.
  int64_t nextAddress() const {
    return addressOf(SectionKind::ReadOnlyData) + int64_t(writer.image.module.readOnlyData.size());
  }
  int64_t addressOf(SectionKind section) const {
    return sectionAddress(writer.image, section) - writer.image.baseAddress;
  }
};

int64_t imageBase(const PeFile& file) {
  if (file.isLibrary()) return file.isWide() ? 0x180000000 : 0x80000000;
  return file.isWide() ? 0x140000000 : 0x400000;
}

int64_t sizeOf(const Bytes& bytes) { return int64_t(bytes.size()); }

/// For each library a descriptor, a list of the names wanted from it, and a list of the same form
/// in which the system puts their addresses.
void appendImportTables(PeFile& file) {
  ImageLayout& image = file.writer.image;
  const Table<LirExternal>& externals = image.lir.externals;
  Bytes& bytes = image.module.readOnlyData;
  int64_t word = file.wordSize();
  image.importSlots.assign(size_t(externals.size()), 0);

  std::vector<std::string_view> libraries;
  for (const LirExternal& external : externals) {
    std::string_view library = external.library;
    if (std::ranges::find(libraries, library) == libraries.end()) libraries.push_back(library);
  }
  if (libraries.empty()) return;
  auto reserve = [&](int64_t size) {
    int64_t offset = sizeOf(bytes);
    bytes.resize(bytes.size() + size_t(size));
    return offset;
  };
  auto reserveLists = [&] {
    std::vector<int64_t> lists;
    for (std::string_view library : libraries) {
      int64_t count = std::ranges::count(externals, library, &LirExternal::library);
      lists.push_back(reserve((count + 1) * word));
    }
    return lists;
  };

  padToAlignment(bytes, 8);
  constexpr int64_t descriptorSize = 20;
  PeRange& imports = file.directories[Imports];
  imports = {file.nextAddress(), descriptorSize * (int64_t(libraries.size()) + 1)};
  int64_t descriptor = reserve(imports.size);
  padToAlignment(bytes, 8);  // AArch64 code can load no other addresses
  std::vector<int64_t> names = reserveLists();
  PeRange& addresses = file.directories[ImportAddresses];
  addresses.address = file.nextAddress();
  std::vector<int64_t> slots = reserveLists();
  addresses.size = file.nextAddress() - addresses.address;

  int64_t start = file.addressOf(SectionKind::ReadOnlyData);
  for (size_t i = 0; i < libraries.size(); i++) {
    patchLittleEndian(bytes, descriptor, start + names[i], 4);
    patchLittleEndian(bytes, descriptor + 16, start + slots[i], 4);
    for (Id<LirExternal> id : externals.ids()) {
      if (externals[id].library.view() != libraries[i]) continue;
      padToAlignment(bytes, 2);
      int64_t name = file.nextAddress();
      appendLittleEndian(bytes, 0, 2);  // no guess where the library has the name
      appendCString(bytes, externals[id].name);
      patchLittleEndian(bytes, names[i], name, word);
      patchLittleEndian(bytes, slots[i], name, word);
      image.importSlots[size_t(id.index)] = slots[i];
      names[i] += word;
      slots[i] += word;
    }
    patchLittleEndian(bytes, descriptor + 12, file.nextAddress(), 4);
    appendCString(bytes, libraries[i]);
    descriptor += descriptorSize;
  }
}

/// The system looks names up by halves, so they are sorted.
void appendExportTable(PeFile& file, std::string_view moduleName, std::vector<PeExportRow> rows) {
  std::ranges::sort(rows, {}, &PeExportRow::name);
  Bytes& bytes = file.writer.image.module.readOnlyData;
  int64_t count = int64_t(rows.size());
  int64_t table = padToAlignment(bytes, 4);
  int64_t address = file.nextAddress();
  int64_t functions = table + 40;
  int64_t names = functions + 4 * count;
  int64_t ordinals = names + 4 * count;
  bytes.resize(bytes.size() + size_t(40 + 10 * count));
  auto patch = [&](int64_t offset, int64_t value) { patchLittleEndian(bytes, offset, value, 4); };
  patch(table + 16, 1);  // the first ordinal
  patch(table + 20, count);
  patch(table + 24, count);
  patch(table + 28, address + functions - table);
  patch(table + 32, address + names - table);
  patch(table + 36, address + ordinals - table);
  for (int64_t i = 0; i < count; i++) {
    patch(functions + 4 * i, rows[size_t(i)].address);
    patch(names + 4 * i, file.nextAddress());
    patchLittleEndian(bytes, ordinals + 2 * i, i, 2);
    appendCString(bytes, rows[size_t(i)].name);
  }
  patch(table + 12, file.nextAddress());
  appendCString(bytes, moduleName);
  file.directories[Exports] = {address, file.nextAddress() - address};
}

void appendExports(PeFile& file) {
  PeWriter& writer = file.writer;
  std::vector<PeExportRow> rows;
  if (file.isLibrary()) {
    for (const ImageExport& row : writer.exports) {
      rows.push_back(
          {row.name, symbolAddress(writer.image, row.symbol) - writer.image.baseAddress});
    }
    appendExportTable(file, writer.libraryName, std::move(rows));
  } else if (writer.image.lir.fixedDataExports) {
    Bytes& bytes = writer.image.module.readOnlyData;
    padToAlignment(bytes, 4);
    for (std::string_view name : graphicsExports) {
      rows.push_back({name, file.nextAddress()});
      appendLittleEndian(bytes, 1, 4);
    }
    appendExportTable(file, executableName, std::move(rows));
  }
}

/// Places the sections. The tables need the first two addresses, and the others follow the tables.
void layOut(PeFile& file) {
  ImageLayout& image = file.writer.image;
  const ObjectModule& module = image.module;
  auto& [code, readOnly, data, zeroInit] = image.sectionAddresses;
  image.baseAddress = imageBase(file);
  image.importSection = SectionKind::ReadOnlyData;
  image.isPlacedAnywhere = file.isWide();
  code = image.baseAddress + file.sectionAlignment();
  readOnly = file.nextSection(code, sizeOf(module.code));
  appendImportTables(file);
  // Data that a library offers would have no address yet, but only functions are offered.
  appendExports(file);
  data = file.nextSection(readOnly, sizeOf(module.readOnlyData));
  zeroInit = file.nextSection(data, sizeOf(module.data));
}

/// Lists the fields that move with the image, page by page.
void listBaseRelocations(PeFile& file) {
  const ImageLayout& image = file.writer.image;
  std::vector<std::pair<int64_t, int64_t>> fields;
  for (const AddressField& field : addressFields(image.module)) {
    fields.emplace_back(file.addressOf(field.section) + field.offset, field.size == 8 ? 10 : 3);
  }
  std::ranges::sort(fields);
  Bytes& bytes = file.baseRelocations;
  for (size_t i = 0; i < fields.size();) {
    int64_t page = fields[i].first & -pageSize;
    int64_t block = sizeOf(bytes);
    appendLittleEndian(bytes, page, 4);
    appendLittleEndian(bytes, 0, 4);
    for (; i < fields.size() && fields[i].first < page + pageSize; i++) {
      appendLittleEndian(bytes, fields[i].second << 12 | (fields[i].first - page), 2);
    }
    padToAlignment(bytes, 4);
    patchLittleEndian(bytes, block + 4, sizeOf(bytes) - block, 4);
  }
}

struct PeSection {
  std::string_view name;
  int64_t address = 0;
  int64_t size = 0;
  const Bytes* contents = nullptr;
  uint32_t flags = 0;
};

std::array<PeSection, sectionCount> listSections(PeFile& file) {
  const ObjectModule& module = file.writer.image.module;
  int64_t zeroInit = file.addressOf(SectionKind::ZeroInit);
  constexpr uint32_t readable = CoffInitializedData | CoffReadable;
  PeRange& relocations = file.directories[BaseRelocations];
  relocations = {file.nextSection(zeroInit, module.zeroInitSize), sizeOf(file.baseRelocations)};
  return {{
      {".text", file.addressOf(SectionKind::Code), sizeOf(module.code), &module.code,
       CoffCode | CoffExecutable | CoffReadable},
      {".rdata", file.addressOf(SectionKind::ReadOnlyData), sizeOf(module.readOnlyData),
       &module.readOnlyData, readable},
      {".data", file.addressOf(SectionKind::Data), sizeOf(module.data), &module.data,
       readable | CoffWritable},
      {".bss", zeroInit, module.zeroInitSize, nullptr,
       CoffUninitializedData | CoffReadable | CoffWritable},
      {".reloc", relocations.address, relocations.size, &file.baseRelocations,
       readable | CoffDiscardable},
  }};
}

void appendOptionalHeader(const PeFile& file, std::span<const PeSection> sections, Bytes& out) {
  PeWriter& writer = file.writer;
  int64_t word = file.wordSize();
  auto inFile = [&](size_t section) { return alignUp(sections[section].size, fileAlignment); };
  int64_t entry =
      writer.entry ? symbolAddress(writer.image, writer.entry) - writer.image.baseAddress : 0;
  appendLittleEndian(out, file.isWide() ? 0x20b : 0x10b, 2);
  appendLittleEndian(out, 14, 2);  // version of the linker
  appendLittleEndian(out, inFile(0), 4);
  appendLittleEndian(out, inFile(1) + inFile(2) + inFile(4), 4);
  appendLittleEndian(out, inFile(3), 4);
  appendLittleEndian(out, entry, 4);
  appendLittleEndian(out, sections[0].address, 4);
  if (!file.isWide()) appendLittleEndian(out, sections[1].address, 4);
  appendLittleEndian(out, writer.image.baseAddress, word);
  appendLittleEndian(out, file.sectionAlignment(), 4);
  appendLittleEndian(out, fileAlignment, 4);
  appendLittleEndian(out, 6, 4);  // version of the system
  appendLittleEndian(out, 0, 4);  // of the image
  appendLittleEndian(out, 6, 4);  // of the subsystem
  appendLittleEndian(out, 0, 4);
  appendLittleEndian(out, file.nextSection(sections[4].address, sections[4].size), 4);
  appendLittleEndian(out, file.headerSize(), 4);
  appendLittleEndian(out, 0, 4);  // no checksum
  appendLittleEndian(out, 3, 2);  // a console program
  // It can stand anywhere, executes no data, and knows of terminal servers; above 4 GiB, too.
  appendLittleEndian(out, file.isWide() ? 0x8160 : 0x8140, 2);
  appendLittleEndian(out, file.isWide() ? 0x4000000 : 0x1000000, word);  // stack
  appendLittleEndian(out, pageSize, word);
  appendLittleEndian(out, 0x100000, word);  // heap
  appendLittleEndian(out, pageSize, word);
  appendLittleEndian(out, 0, 4);
  appendLittleEndian(out, directoryCount, 4);
  for (const PeRange& directory : file.directories) {
    appendLittleEndian(out, directory.address, 4);
    appendLittleEndian(out, directory.size, 4);
  }
}

/// The section headers, and behind all headers the contents.
void appendSections(const PeFile& file, std::span<const PeSection> sections, Bytes& out) {
  int64_t place = file.headerSize();
  std::vector<int64_t> places;
  for (const PeSection& section : sections) {
    // Data that is empty has no place in the file.
    bool isData = &section == &sections[1] || &section == &sections[2];
    int64_t rawSize = section.contents ? alignUp(section.size, fileAlignment) : 0;
    CoffSectionHeader header{
        .virtualSize = uint32_t(std::max<int64_t>(section.size, 1)),
        .virtualAddress = uint32_t(section.address),
        .rawDataSize = uint32_t(rawSize),
        .rawData = uint32_t(section.contents && (rawSize > 0 || !isData) ? place : 0),
        .characteristics = section.flags};
    std::ranges::copy(section.name, header.name);
    appendRecord(out, header);
    places.push_back(place);
    place += rawSize;
  }
  out.reserve(size_t(place));
  for (size_t i = 0; i < sections.size(); i++) {
    out.resize(size_t(places[i]));
    if (!sections[i].contents) continue;
    out.insert(out.end(), sections[i].contents->begin(), sections[i].contents->end());
  }
  out.resize(size_t(place));
}

}  // namespace

Bytes writePeImage(PeWriter& writer) {
  PeFile file{writer};
  layOut(file);
  applyRelocations(writer.image);
  listBaseRelocations(file);
  std::array<PeSection, sectionCount> sections = listSections(file);

  Bytes out{'M', 'Z'};
  out.resize(signatureOffset);
  patchLittleEndian(out, 0x3c, signatureOffset, 4);
  appendLittleEndian(out, 0x4550, 4);  // PE
  constexpr uint16_t executable = 2, wideAddresses = 0x20, narrowMachine = 0x100, library = 0x2000;
  appendRecord(out, CoffFileHeader{
                        .machine = coffMachines[writer.architecture],
                        .sectionCount = sectionCount,
                        .optionalHeaderSize = uint16_t(file.optionalHeaderSize()),
                        .characteristics =
                            uint16_t(executable | (file.isWide() ? wideAddresses : narrowMachine) |
                                     (file.isLibrary() ? library : 0)),
                    });
  appendOptionalHeader(file, sections, out);
  appendSections(file, sections, out);
  return out;
}

}  // namespace rung
