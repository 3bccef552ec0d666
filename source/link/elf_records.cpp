/*
 * Encodes ELF symbols, relocations, program headers and section headers as little-endian bytes at
 * the end of a growing buffer, and holds the numbers that differ between processors. A record must
 * come out exactly as long as `ElfWidth` says, because the writer computes file places from those
 * sizes before the bytes exist. Values are written as given, without range checks.
 */
#include "link/elf_records.h"

namespace rung {
namespace {

int64_t usualAlignment(ElfSegmentType type, ElfWidth width) {
  if (type == ElfSegmentType::Load) return 0x10000;
  return type == ElfSegmentType::Interpreter ? 1 : width.wordSize();
}

}  // namespace

// A field that a row leaves out keeps its default from `ElfMachine`: 64-bit width, no relocation
// type, and 8 for the thread block.
const KindTable<Architecture, ElfMachine> elfMachines({
    {Architecture::X64,
     {.number = 62,
      .loader = "/lib64/ld-linux-x86-64.so.2",
      .importType = 6,
      .copyType = 5,
      .movingAddressType = 8,
      .relative32Type = 2,
      .absolute32Type = 10,
      .absolute64Type = 1}},
    {Architecture::X86,
     {.number = 3,
      .width = {32},
      .loader = "/lib/ld-linux.so.2",
      .importType = 6,
      .copyType = 5,
      .movingAddressType = 8,
      .relative32Type = 2,
      .absolute32Type = 1}},
    {Architecture::Arm64,
     {.number = 183,
      .loader = "/lib/ld-linux-aarch64.so.1",
      .importType = 1025,
      .copyType = 1024,
      .movingAddressType = 1027,
      .relative32Type = 261,
      .absolute32Type = 258,
      .absolute64Type = 257,
      .threadBlockAlignment = 64}},
    {Architecture::Wasm32, {}},
});

void appendElfSymbol(Bytes& bytes, ElfWidth width, int64_t name, uint8_t info, int64_t section,
                     int64_t value, int64_t size) {
  // These four bytes follow the name in the wide form but end the narrow one: 4+2+2+8+8 is 24,
  // 4+4+4+2+2 is 16.
  auto appendKind = [&] {
    appendLittleEndian(bytes, info, 2);
    appendLittleEndian(bytes, section, 2);
  };
  appendLittleEndian(bytes, name, 4);
  if (width.is64()) appendKind();
  appendLittleEndian(bytes, value, width.wordSize());
  appendLittleEndian(bytes, size, width.wordSize());
  if (!width.is64()) appendKind();
}

void appendElfRelocation(Bytes& bytes, ElfWidth width, int64_t offset, int64_t symbol, int64_t type,
                         int64_t addend) {
  appendLittleEndian(bytes, offset, width.wordSize());
  // Symbol and type share one word. Symbol 3 with type 6 gives 0x300000006 in the wide form and
  // 0x306 in the narrow one, where the type has only 8 bits.
  appendLittleEndian(bytes, symbol << (width.is64() ? 32 : 8) | type, width.wordSize());
  if (width.is64()) appendLittleEndian(bytes, addend, 8);
}

void appendElfProgramHeader(Bytes& bytes, ElfWidth width, const ElfSegment& segment) {
  int64_t word = width.wordSize();
  appendLittleEndian(bytes, int64_t(segment.type), 4);
  if (width.is64()) appendLittleEndian(bytes, segment.flags, 4);
  appendLittleEndian(bytes, segment.offset, word);
  appendLittleEndian(bytes, segment.address, word);
  // The physical address, which repeats the virtual one.
  appendLittleEndian(bytes, segment.address, word);
  appendLittleEndian(bytes, segment.fileSize, word);
  appendLittleEndian(bytes, segment.memorySize, word);
  if (!width.is64()) appendLittleEndian(bytes, segment.flags, 4);
  // Only the wide form takes the segment's own alignment; the narrow one falls back to the usual
  // one even when it is set.
  bool isGiven = segment.alignment > 0 && width.is64();
  appendLittleEndian(bytes, isGiven ? segment.alignment : usualAlignment(segment.type, width),
                     word);
}

void appendElfSectionHeader(Bytes& bytes, ElfWidth width, const ElfSection& section,
                            int64_t nameOffset) {
  int64_t word = width.wordSize();
  appendLittleEndian(bytes, nameOffset, 4);
  appendLittleEndian(bytes, int64_t(section.type), 4);
  appendLittleEndian(bytes, section.flags, word);
  appendLittleEndian(bytes, section.address, word);
  appendLittleEndian(bytes, section.offset, word);
  appendLittleEndian(bytes, section.size, word);
  appendLittleEndian(bytes, section.link, 4);
  appendLittleEndian(bytes, section.info, 4);
  appendLittleEndian(bytes, section.alignment, word);
  appendLittleEndian(bytes, section.entrySize, word);
}

}  // namespace rung
