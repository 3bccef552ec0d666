/*
 * Fills the sections, symbols and relocations of an object module and patches finished addresses
 * into its bytes. Offsets count from the start of a section, and zero-initialised data exists only
 * as a size. For ARM64, `patchArm64Instruction` reads the instruction, replaces the bits of one
 * field and writes it back, so the opcode and registers stay as the back end chose them.
 */
#include "object/object_module.h"

#include <algorithm>

namespace rung {
namespace {

int64_t alignUp(int64_t value, int64_t alignment) {
  // Division instead of a mask lets alignments be other than powers of two. With 8, 13 becomes 20
  // / 8 * 8 = 16, while 16 stays.
  check(alignment > 0, "an alignment is not zero");
  return (value + alignment - 1) / alignment * alignment;
}

/// Puts the low bits of the value into the instruction.
uint32_t withField(uint32_t instruction, int64_t value, int bits, int shift) {
  // Bits of the value above the field are dropped, which also cuts a negative distance to size: -1
  // in 26 bits is 0x3ffffff.
  uint32_t mask = ((uint32_t(1) << bits) - 1) << shift;
  return (instruction & ~mask) | (uint32_t(value) << shift & mask);
}

/// ADR and ADRP keep the two lowest bits of their distance apart.
uint32_t withSplitField(uint32_t instruction, int64_t value) {
  // The two lowest bits go to bit 29, the other 19 to bit 5.
  return withField(withField(instruction, value, 2, 29), value >> 2, 19, 5);
}

/// The binary logarithm of the access size of a load or store.
int accessShift(uint32_t instruction) {
  int size = int(instruction >> 30);
  // The two size bits cannot express 16 bytes. Such accesses have size 0 and are known by bit 26,
  // for vector registers, together with bit 23.
  bool is128Bits = size == 0 && (instruction >> 26 & 1) != 0 && (instruction >> 23 & 1) != 0;
  return is128Bits ? 4 : size;
}

}  // namespace

ObjectModule newObjectModule(int64_t symbolCount) {
  ObjectModule module;
  module.symbols.resize(size_t(symbolCount));
  return module;
}

void defineSymbol(ObjectModule& module, Id<LirSymbol> symbol, SectionKind section, int64_t offset) {
  auto index = size_t(symbol.index);
  if (index >= module.symbols.size()) module.symbols.resize(index + 1);
  module.symbols[index] = {section, offset};
}

void addRelocation(ObjectModule& module, ObjectRelocation relocation) {
  module.relocations.push_back(relocation);
}

void raiseAlignment(ObjectModule& module, SectionKind section, int64_t alignment) {
  // There are four entries, from `Code` to `ZeroInit`; the other two kinds have no place here.
  int64_t& known = module.alignments[size_t(section)];
  known = std::max(known, alignment);
}

int64_t reserveAligned(ObjectModule& module, int64_t size, int64_t alignment) {
  // The offset is aligned within the section only. What the section itself needs is recorded by
  // `raiseAlignment`.
  int64_t offset = alignUp(module.zeroInitSize, alignment);
  module.zeroInitSize = offset + size;
  return offset;
}

int64_t padToAlignment(Bytes& bytes, int64_t alignment) {
  bytes.resize(size_t(alignUp(int64_t(bytes.size()), alignment)));
  return int64_t(bytes.size());
}

const Bytes& sectionBytes(const ObjectModule& module, SectionKind section) {
  switch (section) {
    case SectionKind::Code: return module.code;
    case SectionKind::ReadOnlyData: return module.readOnlyData;
    case SectionKind::Data: return module.data;
    case SectionKind::ZeroInit:
    case SectionKind::Absolute:
    case SectionKind::Undefined: break;
  }
  failCheck("the section has no bytes");
}

Bytes& sectionBytes(ObjectModule& module, SectionKind section) {
  // `as_const` selects the other overload, as this one would call itself. Taking the const away
  // again is sound, since the caller's module is not const.
  return const_cast<Bytes&>(sectionBytes(std::as_const(module), section));
}

int64_t readSymbolInitialU64(const ObjectModule& module, Id<LirSymbol> symbol) {
  if (size_t(symbol.index) >= module.symbols.size()) return 0;
  const auto& [section, offset] = module.symbols[size_t(symbol.index)];
  // Only the sections numbered 0 to 2 have bytes; for the others `sectionBytes` would fail the
  // check.
  if (section < SectionKind::Code || section > SectionKind::Data) return 0;
  const Bytes& bytes = sectionBytes(module, section);
  if (offset + 8 > int64_t(bytes.size())) return 0;
  return readRecord<int64_t>(bytes, size_t(offset));
}

uint32_t readU32(const Bytes& bytes, int64_t offset) {
  check(offset >= 0 && offset + 4 <= int64_t(bytes.size()), "the word lies in the section");
  return readRecord<uint32_t>(bytes, size_t(offset));
}

void patchU32(Bytes& bytes, int64_t offset, uint32_t value) {
  writeRecord(bytes, size_t(offset), value);
}

void patchU64(Bytes& bytes, int64_t offset, uint64_t value) {
  writeRecord(bytes, size_t(offset), value);
}

void appendU64(Bytes& bytes, uint64_t value) { appendRecord(bytes, value); }

bool patchArm64Instruction(Bytes& bytes, int64_t offset, RelocationKind kind, int64_t targetAddress,
                           int64_t fieldAddress) {
  // Relies on the ARM64 kinds standing together in the enum. Other kinds leave before anything is
  // read.
  if (kind < RelocationKind::Arm64Branch26 || kind > RelocationKind::Arm64Adr21) return false;
  uint32_t instruction = readU32(bytes, offset);
  int64_t distance = targetAddress - fieldAddress;
  int64_t pageOffset = targetAddress & 0xfff;
  switch (kind) {
    case RelocationKind::Arm64Branch26:
      instruction = withField(instruction, distance >> 2, 26, 0);
      break;
    case RelocationKind::Arm64Page21:
      // Both addresses are cut to pages before subtracting. From 0x1ffc to 0x5123 that is 5 - 1 =
      // 4 pages, while shifting the distance 0x3127 would give 3.
      instruction = withSplitField(instruction, (targetAddress >> 12) - (fieldAddress >> 12));
      break;
    case RelocationKind::Arm64AddLow12:
      instruction = withField(instruction, pageOffset, 12, 10);
      break;
    case RelocationKind::Arm64Load64Low12:
      // The instruction counts in units of eight bytes, so 0x128 is stored as 0x25 and the target
      // has to be a multiple of 8.
      instruction = withField(instruction, pageOffset >> 3, 12, 10);
      break;
    case RelocationKind::Arm64AccessLow12:
      instruction = withField(instruction, pageOffset >> accessShift(instruction), 12, 10);
      break;
    case RelocationKind::Arm64Immediate19:
      instruction = withField(instruction, distance >> 2, 19, 5);
      break;
    case RelocationKind::Arm64Immediate14:
      instruction = withField(instruction, distance >> 2, 14, 5);
      break;
    case RelocationKind::Arm64Adr21: instruction = withSplitField(instruction, distance); break;
    default: return false;
  }
  patchU32(bytes, offset, instruction);
  return true;
}

}  // namespace rung
