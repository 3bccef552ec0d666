/*
 * Builds a macOS executable as one byte buffer, from linked sections to a signature without a
 * certificate. writeMachOImage drives the work on a shared MachOFile, whose offsets and tables the
 * other functions fill and read. The layout comes first, because relocations, rebases and binds
 * need final addresses. The loader tables follow, and their sizes fix where the signature begins,
 * so that the load commands can then be written with true values. Hashing comes last, since it
 * covers the header and the commands too.
 */
#include "link/macho_writer.h"

#include <algorithm>
#include <initializer_list>

#include "link/macho_format.h"
#include "support/arithmetic.h"
#include "support/hash.h"
#include "support/kind_table.h"
#include "support/text.h"

namespace rung {
namespace {

// The text segment holds the headers and the code. Read-only data stands in the data segment, since
// the loader writes addresses into it. The last segment holds what the loader reads, and then the
// signature, which covers every byte before it.

constexpr int64_t imageBase = 0x100000000;
constexpr int64_t pageSize = 0x4000;
// Must agree with pageSize in MachOCodeDirectory, which holds the exponent: 1 << 12 is 0x1000.
constexpr int64_t hashedPageSize = 0x1000;
constexpr int64_t stackSize = 0x4000000;
// Segments count from 0 in the order appendSegments writes them: __PAGEZERO, __TEXT, __DATA.
// Rebase and bind opcodes carry this number, so a new segment before __DATA would change it.
constexpr int64_t dataSegment = 2;
constexpr uint32_t systemVersion = 0xb0000;  // 11.0

constexpr std::string_view systemLibrary = "/usr/lib/libSystem.B.dylib";
constexpr std::string_view libraryDirectory = "/usr/lib/";
constexpr std::string_view dynamicLoader = "/usr/lib/dyld";
constexpr std::string_view headerSymbol = "__mh_execute_header";
constexpr std::string_view identifier = "Main";

struct CpuType {
  uint32_t type = 0;
  uint32_t subtype = 0;
};
constexpr KindTable<Architecture, CpuType> cpuTypes({
    {Architecture::X64, {0x1000007, 3}},
    {Architecture::X86, {}},
    {Architecture::Arm64, {0x100000c, 0}},
    {Architecture::Wasm32, {}},
});

int64_t sizeOf(const Bytes& bytes) { return int64_t(bytes.size()); }

struct MachOFile {
  MachOWriter& writer;
  // Imports refer to these by position, counted from 1, and loadCommands writes them in the same
  // order. Reordering entries would bind symbols to the wrong library.
  std::vector<std::string> libraries{std::string(systemLibrary)};

  // Places in the file.
  int64_t code = 0;
  int64_t dataStart = 0;  // the text segment ends there
  int64_t dataSize = 0;
  int64_t loaderStart = 0;
  int64_t signature = 0;

  // Includes the zero-initialized data, so it can exceed dataSize, which counts bytes in the file.
  int64_t dataMemorySize = 0;
  int64_t signatureSize = 0;

  // What the loader reads, in the order of the file.
  Bytes rebases{};
  Bytes binds{};
  Bytes exports{};
  Bytes strings{' ', 0, 0, 0, 0, 0, 0, 0};

  int64_t addressOf(SectionKind section) const { return sectionAddress(writer.image, section); }
  // The text segment maps file offset 0 to imageBase, and the data segment keeps that distance.
  // Valid once layOut has set dataStart and the section addresses.
  int64_t inDataSegment(int64_t address) const { return address - imageBase - dataStart; }
};

// A bare name is looked for among the system's libraries: "libz.dylib" becomes
// "/usr/lib/libz.dylib". A name with a slash is kept as it is.
std::string libraryPath(std::string_view name) {
  if (name.find('/') != std::string_view::npos) return std::string(name);
  return joinTexts(libraryDirectory, name);
}

/// The number by which imports name their library.
int64_t libraryNumber(MachOFile& file, std::string_view name) {
  std::string path = libraryPath(name);
  auto found = std::ranges::find(file.libraries, path);
  // Computed before push_back, which may invalidate the iterator. For a new path, end minus begin
  // plus 1 is already the number it is about to get.
  int64_t number = found - file.libraries.begin() + 1;
  if (found == file.libraries.end()) file.libraries.push_back(std::move(path));
  return number;
}

// Load commands.

template <size_t size>
void copyName(char (&field)[size], std::string_view name) {
  // A name of 16 characters fills the field without a terminator, and a longer one is cut. The
  // rest of a shorter one keeps the zeros the field began with.
  std::copy_n(name.begin(), std::min(name.size(), size), field);
}

void appendSegment(Bytes& out, std::string_view name, MachOSegment segment,
                   std::initializer_list<MachOSection> sections = {}) {
  copyName(segment.name, name);
  segment.sectionCount = uint32_t(sections.size());
  // The size spans the section records too: __DATA with three sections takes 72 + 3 * 80 = 312
  // bytes.
  segment.size = uint32_t(sizeof(MachOSegment) + sections.size() * sizeof(MachOSection));
  segment.maximalProtection = segment.protection;
  appendRecord(out, segment);
  for (MachOSection section : sections) {
    copyName(section.segment, name);
    appendRecord(out, section);
  }
}

void appendSegments(const MachOFile& file, Bytes& out) {
  const ObjectModule& module = file.writer.image.module;
  auto section = [&](std::string_view name, SectionKind kind, int64_t size, int64_t place,
                     uint32_t flags = 0) {
    MachOSection row{.address = uint64_t(file.addressOf(kind)),
                     .size = uint64_t(size),
                     .offset = uint32_t(place),
                     .flags = flags};
    copyName(row.name, name);
    return row;
  };
  auto placeOf = [&](SectionKind kind) {
    return file.dataStart + file.inDataSegment(file.addressOf(kind));
  };
  int64_t loaderSize = file.signature + file.signatureSize - file.loaderStart;
  // Reserves the 4 GiB below the image without access rights or file bytes, so that a null pointer
  // faults.
  appendSegment(out, "__PAGEZERO", {.memorySize = imageBase});
  appendSegment(
      out, "__TEXT",
      {.address = imageBase,
       .memorySize = uint64_t(file.dataStart),
       .fileSize = uint64_t(file.dataStart),
       .protection = MachOReadable | MachOExecutable},
      {section("__text", SectionKind::Code, sizeOf(module.code), file.code, machOInstructions)});
  appendSegment(
      out, "__DATA",
      {.address = uint64_t(imageBase + file.dataStart),
       .memorySize = uint64_t(file.dataMemorySize),
       .offset = uint64_t(file.dataStart),
       .fileSize = uint64_t(file.dataSize),
       .protection = MachOReadable | MachOWritable},
      {section("__const", SectionKind::ReadOnlyData, sizeOf(module.readOnlyData), file.dataStart),
       section("__data", SectionKind::Data, sizeOf(module.data), placeOf(SectionKind::Data)),
       section("__bss", SectionKind::ZeroInit, module.zeroInitSize, 0, machOZeroFilled)});
  // In memory this follows the zero-initialized data, in the file it follows dataSize, so here
  // offset and address may drift apart. Its file size runs through the signature to the end of the
  // file.
  appendSegment(out, "__LINKEDIT",
                {.address = uint64_t(imageBase + file.dataStart + file.dataMemorySize),
                 .memorySize = uint64_t(alignUp(loaderSize, pageSize)),
                 .offset = uint64_t(file.loaderStart),
                 .fileSize = uint64_t(loaderSize),
                 .protection = MachOReadable});
}

/// A command with fields of four bytes.
void appendCommand(Bytes& out, MachOCommand command, std::span<const int64_t> fields) {
  appendRecord(out, command);
  appendLittleEndian(out, 8 + 4 * int64_t(fields.size()), 4);
  for (int64_t field : fields) appendLittleEndian(out, field, 4);
}

/// A command that ends with a path. The first field tells where that begins.
void appendPathCommand(Bytes& out, MachOCommand command, std::span<const int64_t> fields,
                       std::string_view path) {
  size_t start = out.size();
  appendCommand(out, command, fields);
  appendCString(out, path);
  padToAlignment(out, 8);
  // appendCommand counted just the fields, so the size is patched once the path and padding are
  // there. For the dynamic loader: 12 bytes, 14 of path with its terminator, padded from 26 to 32.
  patchLittleEndian(out, int64_t(start) + 4, int64_t(out.size() - start), 4);
}

/// All load commands. They take the same room whatever their fields hold.
Bytes loadCommands(const MachOFile& file) {
  Bytes out;
  auto append = [&](MachOCommand command, std::initializer_list<int64_t> fields) {
    appendCommand(out, command, fields);
  };
  // These offsets assume the tables lie end to end, in the order in which writeMachOImage appends
  // them and already padded.
  int64_t binds = file.loaderStart + sizeOf(file.rebases);
  int64_t exports = binds + sizeOf(file.binds);
  int64_t strings = exports + sizeOf(file.exports);
  // Taken from the code after relocation when the final commands are built. The first 16 bytes
  // become the UUID, so equal code gives an equal UUID.
  Sha256Digest digest = computeSha256(file.writer.image.module.code);

  appendSegments(file, out);
  // Pairs of offset and size. The four zeros are the weak and lazy binds, which stay empty because
  // listBinds puts each import in the ordinary table.
  append(MachOCommand::LoaderTables,
         {file.loaderStart, sizeOf(file.rebases), binds, sizeOf(file.binds), 0, 0, 0, 0, exports,
          sizeOf(file.exports)});
  append(MachOCommand::SymbolTable, {strings, 0, strings, sizeOf(file.strings)});
  append(MachOCommand::DynamicSymbolTable, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  appendPathCommand(out, MachOCommand::LoadDynamicLoader, std::array<int64_t, 1>{12},
                    dynamicLoader);
  // The entry is an offset in the file, not an address. It and the stack size are 64-bit fields,
  // each written as a low half and a zero high half.
  append(MachOCommand::Main, {file.code + file.writer.entryOffset, 0, stackSize, 0});
  append(MachOCommand::BuildVersion, {1, systemVersion, systemVersion, 0});
  appendRecord(out, MachOCommand::Uuid);
  appendLittleEndian(out, 24, 4);
  out.insert(out.end(), digest.begin(), digest.begin() + 16);
  for (const std::string& library : file.libraries) {
    appendPathCommand(out, MachOCommand::LoadLibrary,
                      std::array<int64_t, 4>{24, 2, 0x10000, 0x10000}, library);
  }
  append(MachOCommand::CodeSignature, {file.signature, file.signatureSize});
  return out;
}

uint32_t countCommands(const Bytes& commands) {
  uint32_t count = 0;
  // The second word of a command is its length, which leads to the next one. A length of zero
  // would keep this loop from ending.
  for (size_t at = 0; at < commands.size(); count++) at += readRecord<uint32_t>(commands, at + 4);
  return count;
}

void layOut(MachOFile& file) {
  ImageLayout& image = file.writer.image;
  appendImportSlots(image, 8);
  // Each library adds a load command, so they must be registered before the commands are measured
  // below. listBinds later finds the same numbers again.
  for (const LirExternal& external : image.lir.externals) libraryNumber(file, external.library);
  const ObjectModule& module = image.module;
  // The fields are still unset in this first run of loadCommands; just its length counts.
  file.code = alignUp(int64_t(sizeof(MachOHeader)) + sizeOf(loadCommands(file)), 16);
  file.dataStart = alignUp(file.code + sizeOf(module.code), pageSize);
  // With 20 bytes of read-only data and 10 of data, data starts at 32 and ends at 42, and
  // zero-initialized data starts at 48. That may lie within the last file page, whose padding is
  // zero as well.
  int64_t data = alignUp(sizeOf(module.readOnlyData), 16);
  int64_t dataEnd = data + sizeOf(module.data);
  int64_t zeroInit = alignUp(dataEnd, 16);
  file.dataSize = alignUp(dataEnd, pageSize);
  // The 1 gives the segment a page of memory even when its sections are empty.
  file.dataMemorySize = alignUp(std::max<int64_t>(zeroInit + module.zeroInitSize, 1), pageSize);
  file.loaderStart = file.dataStart + file.dataSize;

  int64_t segment = imageBase + file.dataStart;
  image.baseAddress = imageBase;
  image.isPlacedAnywhere = true;
  image.sectionAddresses = {imageBase + file.code, segment, segment + data, segment + zeroInit};
}

// What the loader reads.

void listRebases(MachOFile& file) {
  ImageLayout& image = file.writer.image;
  ByteWriter out;
  std::vector<AddressField> fields = addressFields(image.module);
  if (!fields.empty()) out.writeU8(RebaseSetType | machOPointer);
  for (const AddressField& field : fields) {
    if (field.section == SectionKind::Code) {
      // The text segment is mapped without write access, so the loader could not adjust an address
      // there. The table then stays empty and the error is left in the image.
      image.errors.emplace_back("the code of a macOS program cannot hold addresses");
      return;
    }
    // An address at offset 0x90 of the segment becomes 0x22, then 0x90 0x01 as LEB128, then 0x51
    // for one rebase.
    out.writeU8(RebaseSetSegment | dataSegment);
    out.writeUnsignedLeb(
        uint64_t(file.inDataSegment(file.addressOf(field.section) + field.offset)));
    out.writeU8(RebaseTimes | 1);
  }
  out.writeU8(RebaseDone);
  file.rebases = std::move(out.bytes);
}

void listBinds(MachOFile& file) {
  const ImageLayout& image = file.writer.image;
  ByteWriter out;
  for (Id<LirExternal> id : image.lir.externals.ids()) {
    const LirExternal& external = image.lir.externals[id];
    int64_t library = libraryNumber(file, external.library);
    // The operand has four bits, so library 3 fits as 0x13, while library 20 takes two bytes, 0x20
    // 0x14.
    if (library < 16) {
      out.writeU8(uint8_t(BindSetLibrary | library));
    } else {
      out.writeU8(BindSetFarLibrary);
      out.writeUnsignedLeb(uint64_t(library));
    }
    out.writeU8(BindSetSymbol | external.weak);
    // C symbols carry a leading underscore on macOS.
    appendCString(out.bytes, joinTexts('_', external.name));
    out.writeU8(BindSetType | machOPointer);
    out.writeU8(BindSetSegment | dataSegment);
    int64_t slot = file.addressOf(image.importSection) + image.importSlots[size_t(id.index)];
    out.writeUnsignedLeb(uint64_t(file.inDataSegment(slot)));
    out.writeU8(BindNext);
  }
  out.writeU8(BindDone);
  file.binds = std::move(out.bytes);
}

/// A tree of names with a root and one leaf: the header of the image, at offset 0.
void listExports(MachOFile& file) {
  Bytes& out = file.exports;
  // The root has no data of its own and one child.
  out = {0, 1};
  appendCString(out, headerSymbol);
  // The leaf begins right after this byte: 2 bytes, 20 of name with its terminator, and this one
  // make 23. The leaf then holds its data length 2, flags 0, offset 0 and no children.
  out.push_back(uint8_t(out.size() + 1));
  out.insert(out.end(), {2, 0, 0, 0});
}

void appendSignature(const MachOFile& file, Bytes& out) {
  MachOSignature signature;
  signature.size = uint32_t(file.signatureSize);
  appendRecord(out, signature);
  MachOCodeDirectory directory;
  directory.size = uint32_t(file.signatureSize) - uint32_t(sizeof(MachOSignature));
  directory.hashOffset = uint32_t(sizeof(MachOCodeDirectory) + identifier.size() + 1);
  directory.hashCount = uint32_t((file.signature + hashedPageSize - 1) / hashedPageSize);
  directory.codeLimit = uint32_t(file.signature);
  directory.executableSize = uint64_t(file.dataStart);
  appendRecord(out, directory);
  appendCString(out, identifier);
  // Expects out to end exactly at file.signature. Hashes are appended behind that point, so they
  // don't alter the pages still to be read. With a signature at 0x5010 there are six hashes, the
  // last over 0x10 bytes.
  for (int64_t page = 0; page < file.signature; page += hashedPageSize) {
    int64_t size = std::min(hashedPageSize, file.signature - page);
    appendRecord(out, computeSha256(std::span(out).subspan(size_t(page), size_t(size))));
  }
}

}  // namespace

Bytes writeMachOImage(MachOWriter& writer) {
  MachOFile file{writer};
  layOut(file);
  applyRelocations(writer.image);
  listRebases(file);
  listBinds(file);
  listExports(file);
  int64_t loaderEnd = file.loaderStart;
  // The padding becomes part of each table, so the sizes in loadCommands add up to the real
  // offsets.
  for (Bytes* table : {&file.rebases, &file.binds, &file.exports, &file.strings}) {
    loaderEnd += padToAlignment(*table, 8);
  }
  file.signature = alignUp(loaderEnd, 16);
  int64_t pages = (file.signature + hashedPageSize - 1) / hashedPageSize;
  // Needed before the commands are built: they state this size and are themselves hashed. It must
  // match what appendSignature writes, byte for byte.
  file.signatureSize = int64_t(sizeof(MachOSignature) + sizeof(MachOCodeDirectory) +
                               identifier.size() + 1 + sizeof(Sha256Digest) * size_t(pages));

  Bytes commands = loadCommands(file);
  Bytes out;
  out.reserve(size_t(file.signature + file.signatureSize));
  appendRecord(out, MachOHeader{
                        .cpuType = cpuTypes[writer.architecture].type,
                        .cpuSubtype = cpuTypes[writer.architecture].subtype,
                        .commandCount = countCommands(commands),
                        .commandsSize = uint32_t(commands.size()),
                        .flags = MachONoUndefined | MachODynamicLink | MachOTwoLevelNames |
                                 MachOPlacedAnywhere,
                    });
  // Fills the gap up to place with zeros. Places must not go backwards, since resize would then
  // cut off bytes already written.
  auto append = [&](const Bytes& bytes, int64_t place) {
    out.resize(size_t(place));
    out.insert(out.end(), bytes.begin(), bytes.end());
  };
  const ObjectModule& module = writer.image.module;
  append(commands, sizeof(MachOHeader));
  append(module.code, file.code);
  append(module.readOnlyData, file.dataStart);
  append(module.data, file.dataStart + file.inDataSegment(file.addressOf(SectionKind::Data)));
  append(file.rebases, file.loaderStart);
  for (const Bytes* table : {&file.binds, &file.exports, &file.strings}) {
    append(*table, sizeOf(out));
  }
  out.resize(size_t(file.signature));
  appendSignature(file, out);
  return out;
}

}  // namespace rung
