/*
 * Encodes arm64 instructions, each as one 32-bit word appended to the code of the object. Small
 * helpers shift values into their fields and check that they fit, and the emit functions combine
 * these fields with the fixed bits of an instruction. Offsets and constants too large for one
 * instruction are split, which overwrites x16 or x17, so callers must not keep values there across
 * such calls. A reference to a symbol records a relocation before its word is appended, while a
 * branch inside the code is emitted without distance and completed by patchBranch once the target
 * is known.
 */
#include "arm64/arm64_emitter.h"

#include <bit>
#include <optional>

namespace rung {
namespace {

// In integer operations bit 31 selects 64 bits instead of 32. In loads and stores, bit 22 marks a
// load and bit 26 the vector registers.
constexpr uint32_t wideBit = 0x8000'0000;
constexpr uint32_t loadBit = 0x0040'0000;
constexpr uint32_t floatBit = 0x0400'0000;
// Two registers are needed, because the address built in x16 may itself take a constant that has
// to pass through x17.
constexpr int addressScratch = x16;
constexpr int constantScratch = x17;

/// The value as a field of an instruction.
uint32_t field(int64_t value, int bit, int width) {
  // A larger value would spill into the neighbouring fields and give a different instruction.
  check(value >= 0 && value >> width == 0, "the value fits into the instruction");
  return uint32_t(value) << bit;
}

uint32_t signedField(int64_t value, int bit, int width) {
  // The value is stored in two's complement. With a width of 9 the range is -256 to 255, and -1
  // becomes 0x1ff.
  int64_t half = int64_t(1) << (width - 1);
  check(value >= -half && value < half, "the value fits into the instruction");
  return uint32_t(value & (2 * half - 1)) << bit;
}

// Number 31 means the zero register in some instructions and sp in others, so the choice of
// instruction decides which one is used.
uint32_t registers(int d, int n, int m = 0) {
  return field(m, 16, 5) | field(n, 5, 5) | field(d, 0, 5);
}

uint32_t wideIf(bool wide) { return wide ? wideBit : 0; }
uint32_t doubleIf(int size) { return size == 8 ? 0x0040'0000 : 0; }

/// How And, Or and Xor hold a constant: a run of ones, rotated and repeated.
std::optional<uint32_t> logicalField(int64_t value, bool wide) {
  auto bits = uint64_t(value);
  // A 32-bit constant is doubled to 64 bits. The search below then finds a size of at most 32, as
  // the narrow form requires.
  if (!wide) bits = (bits & 0xffff'ffff) | bits << 32;
  // The encoding has no form for all zeros or all ones.
  if (bits == 0 || ~bits == 0) return {};
  int size = 64;
  // Halving finds the shortest part that repeats: 0x00ff00ff00ff00ff goes from 64 to 32 to 16,
  // where the halves 0x00 and 0xff differ.
  while (size > 2) {
    uint64_t half = (uint64_t(1) << (size / 2)) - 1;
    if ((bits & half) != (bits >> (size / 2) & half)) break;
    size /= 2;
  }
  uint64_t mask = size == 64 ? ~uint64_t(0) : (uint64_t(1) << size) - 1;
  uint64_t element = bits & mask;
  int ones = std::popcount(element);
  // Rotated so that the ones begin at bit 0.
  for (int rotation = 0; rotation < size; rotation++) {
    // Rotation 0 is separate because a shift by the full 64 bits is undefined. For 0xff00 in 64
    // bits the search ends at rotation 56, which brings the run down to 0xff.
    uint64_t turned =
        rotation == 0 ? element : (element << rotation | element >> (size - rotation));
    if ((turned & mask) == (uint64_t(1) << ones) - 1) {
      // The size is marked by leading ones in the same field as the length of the run. Size 16
      // with eight ones gives 0x20 | 7, thus 0x27; size 64 has a bit of its own instead.
      uint32_t sizeMark = size == 64 ? 0 : uint32_t(-2 * size) & 0x3f;
      return field(size == 64, 22, 1) | field(rotation, 16, 6) |
             field((sizeMark | uint32_t(ones - 1)) & 0x3f, 10, 6);
    }
  }
  // The ones do not form a single run, as in 5, which is 101 in binary.
  return {};
}

/// The two low bits of the size select it.
uint32_t accessSize(int size) { return field(std::countr_zero(uint32_t(size)) & 3, 30, 2); }

// The relocation takes the current position, so it must be added before the word it belongs to.
void addSymbolRelocation(Arm64Emitter& emitter, RelocationKind kind, Id<LirSymbol> symbol,
                         int64_t addend) {
  addRelocation(emitter.object,
                {.offset = emitter.position(), .kind = kind, .target = symbol, .addend = addend});
}

/// `instruction`: the bits above the address of a load or store, without its form.
void emitAccess(Arm64Emitter& emitter, uint32_t instruction, int reg, const Arm64Memory& memory,
                int size) {
  instruction |= accessSize(size);
  // The base must already hold the page of the symbol, as emitSymbolPage leaves it. The relocation
  // supplies the low 12 bits, and the offset goes along as its addend.
  if (memory.symbol) {
    addSymbolRelocation(emitter, RelocationKind::Arm64AccessLow12, memory.symbol, memory.offset);
    return emitWord32(emitter, instruction | 0x3900'0000 | registers(reg, memory.base));
  }
  // The form with an index register has no room for an offset and can shift the index only by the
  // size, so by 3 for eight bytes.
  if (memory.index >= 0) {
    check(memory.offset == 0 && (memory.shift == 0 || 1 << memory.shift == size),
          "the index is scaled by the size of the access");
    return emitWord32(emitter, instruction | 0x3820'6800 | field(memory.shift > 0, 12, 1) |
                                   registers(reg, memory.base, memory.index));
  }
  auto [base, offset] = std::pair(memory.base, memory.offset);
  // The scaled form counts in units of the size and reaches 32760 for eight bytes. The unscaled
  // one takes any offset from -256 to 255.
  bool isScaled = offset % size == 0 && offset >= 0;
  if (!(isScaled && offset / size < 0x1000) && (offset < -256 || offset > 255)) {
    // The upper part of the offset goes into a register.
    bool storesInteger = (instruction & (floatBit | 0x00c0'0000)) == 0;
    check(!storesInteger || (reg != addressScratch && reg != constantScratch),
          "the address leaves the stored register alone");
    // For eight bytes at 40000 the reach is 32768 and the rest 7232, so x16 becomes base + 32768.
    // For an unaligned -300 the reach is 256, the rest 212, and x16 becomes base - 512.
    int64_t reach = isScaled ? size * 0x1000 : 0x100;
    int64_t rest = offset & (reach - 1);
    emitAddImmediate(emitter, addressScratch, base, offset - rest);
    base = addressScratch;
    offset = rest;
  }
  // The rest is tested anew: an offset of -512 leaves a rest of 0, which fits the scaled form.
  if (offset >= 0 && offset % size == 0) {
    return emitWord32(
        emitter, instruction | 0x3900'0000 | field(offset / size, 10, 12) | registers(reg, base));
  }
  emitWord32(emitter,
             instruction | 0x3800'0000 | signedField(offset, 12, 9) | registers(reg, base));
}

uint32_t vectorIf(int size) { return size == 16 ? 0x0080'0000 : 0; }

// The base register changes by the step, which must lie between -256 and 255, either before or
// after the access.
void emitUpdating(Arm64Emitter& emitter, uint32_t instruction, Arm64Update update, int reg,
                  int base, int step, int size) {
  emitWord32(emitter, instruction | accessSize(size) | field(update == Arm64Update::Before, 11, 1) |
                          signedField(step, 12, 9) | registers(reg, base));
}

int pairSize(Arm64Pair pair) {
  return pair == Arm64Pair::StoreVectors || pair == Arm64Pair::LoadVectors ? 16 : 8;
}

// Seven signed bits count in units of the size, so pairs of eight-byte registers reach from -512
// to 504.
uint32_t pairOffset(int64_t offset, int size) {
  check(offset % size == 0, "pairs stand at multiples of their size");
  return signedField(offset / size, 15, 7);
}

/// The eight bits of a float that instructions can hold: sign, three bits of exponent, four of
/// fraction.
std::optional<uint32_t> floatField(uint64_t bits, int size) {
  int fraction = size == 8 ? 52 : 23;
  int top = size == 8 ? 63 : 31;
  uint64_t repeated = size == 8 ? 0xff : 0x1f;  // bits that equal the upper one of the exponent's
  // Below the top four bits of the fraction everything must be zero, and the middle bits of the
  // exponent must all be the opposite of its highest bit. This admits 1.0 but not 0.1, whose
  // fraction is too long.
  uint64_t low = bits & ((uint64_t(1) << (fraction - 4)) - 1);
  uint64_t middle = bits >> (fraction + 2) & repeated;
  bool highest = (bits >> (top - 1) & 1) != 0;
  if (low != 0 || middle != (highest ? 0 : repeated)) return {};
  // The upper exponent bit is stored inverted. For 1.0 as a double this gives 0x40 | 0x30, thus
  // 0x70.
  return uint32_t((bits >> top & 1) << 7 | uint64_t(!highest) << 6 |
                  (bits >> (fraction - 4) & 0x3f));
}

// The distance stays zero for now. The returned position is what patchBranch needs to fill it in.
int64_t emitPlaceholder(Arm64Emitter& emitter, uint32_t word) {
  int64_t position = emitter.position();
  emitWord32(emitter, word);
  return position;
}

}  // namespace

void emitWord32(Arm64Emitter& emitter, uint32_t word) { appendRecord(emitter.object.code, word); }

// --- Integers ---

namespace {

// Counts the 16-bit parts of a constant that are all ones or all zeros, the ones a movn or movz
// sets without further instructions.
struct Chunks {
  int ones = 0;
  int zeros = 0;
};

Chunks countChunks(int64_t value) {
  Chunks chunks;
  for (int i = 0; i < 4; i++) {
    auto chunk = uint16_t(value >> (16 * i));
    chunks.ones += chunk == 0xffff;
    chunks.zeros += chunk == 0;
  }
  return chunks;
}

}  // namespace

int movImmediateLength(int64_t value) {
  auto [ones, zeros] = countChunks(value);
  // Parts that the first instruction sets by itself cost nothing, but 0 and -1 still take one
  // instruction. The result must agree with what emitMovImmediate emits.
  int length = std::max(4 - std::max(ones, zeros), 1);
  return length > 1 && isLogicalImmediate(value, true) ? 1 : length;
}

void emitMovImmediate(Arm64Emitter& emitter, int to, int64_t value) {
  auto [ones, zeros] = countChunks(value);
  // With three equal parts a single movz or movn is enough. Otherwise a repeated run of ones can
  // still be made at once, by an or with the zero register.
  if (ones < 3 && zeros < 3 && isLogicalImmediate(value, true)) {
    return emitLogicalImmediate(emitter, Arm64Operation::Or, to, xzr, value, true);
  }
  // With more parts of ones than of zeros it is shorter to start from movn, which sets all other
  // bits. For 0xffffffff12345678, movn with 0xa987 gives the low part 0x5678 and one movk adds
  // 0x1234.
  bool isInverted = ones > zeros;
  int64_t shown = isInverted ? ~value : value;
  bool isFirst = true;
  for (int i = 0; i < 4; i++) {
    int64_t chunk = shown >> (16 * i) & 0xffff;
    // Parts that are set already are skipped. If nothing has been emitted by the last part, the
    // constant is 0 or -1 and needs its one instruction here.
    if (chunk == 0 && !(i == 3 && isFirst)) continue;
    uint32_t operation = isInverted ? 0x9280'0000 : 0xd280'0000;  // movn, movz
    if (!isFirst) {
      operation = 0xf280'0000;  // movk
      // movk writes the bits as they are, so the part comes from the value itself even after a
      // movn.
      chunk = value >> (16 * i) & 0xffff;
    }
    emitWord32(emitter, operation | field(i, 21, 2) | field(chunk, 5, 16) | field(to, 0, 5));
    isFirst = false;
  }
}

bool isAddImmediate(int64_t value) {
  // Both signs count, because a negative constant turns into a subtraction. 0x5000 fits with its
  // shift by 12, while 0x5001 does not. Negating as unsigned is also defined for the smallest
  // integer.
  uint64_t size = value < 0 ? -uint64_t(value) : uint64_t(value);
  return size < 0x1000 || (size < 0x100'0000 && (size & 0xfff) == 0);
}

void emitAddImmediate(Arm64Emitter& emitter, int to, int from, int64_t value) {
  uint32_t operation = value < 0 ? 0xd100'0000 : 0x9100'0000;  // sub, add
  uint64_t size = value < 0 ? -uint64_t(value) : uint64_t(value);
  // The constant is loaded with its sign, so an add is right for both directions. The source must
  // not be x17, which is overwritten first.
  if (size >= 0x100'0000) {
    emitMovImmediate(emitter, constantScratch, value);
    return emitStackOp(emitter, Arm64Operation::Add, to, from, constantScratch);
  }
  // Up to 24 bits take two steps: 0x12345 adds 0x12000 and then 0x345 to the result of the first.
  // The second step is left out when the low 12 bits are zero.
  if (size >= 0x1000) {
    emitWord32(emitter,
               operation | 0x0040'0000 | field(int64_t(size >> 12), 10, 12) | registers(to, from));
    if ((size &= 0xfff) == 0) return;
    from = to;
  }
  emitWord32(emitter, operation | field(int64_t(size), 10, 12) | registers(to, from));
}

void emitCompareImmediate(Arm64Emitter& emitter, int a, int64_t value, bool wide) {
  // Comparing with -5 is done by adding 5, as the instruction holds no negative constants.
  uint32_t operation = value < 0 ? 0x3100'0000 : 0x7100'0000;  // cmn, cmp
  uint64_t size = value < 0 ? -uint64_t(value) : uint64_t(value);
  if (size >= 0x1000) {
    // Unlike an add, a compare cannot be split into two steps, so callers should ask
    // isAddImmediate first.
    check((size & 0xfff) == 0, "the constant fits into a compare");
    operation |= 0x0040'0000;
    size >>= 12;
  }
  emitWord32(emitter, operation | wideIf(wide) | field(int64_t(size), 10, 12) | registers(xzr, a));
}

bool isLogicalImmediate(int64_t value, bool wide) { return logicalField(value, wide).has_value(); }

void emitLogicalImmediate(Arm64Emitter& emitter, Arm64Operation operation, int to, int a,
                          int64_t value, bool wide) {
  std::optional<uint32_t> encoded = logicalField(value, wide);
  check(encoded.has_value(), "the constant is a repeated run of ones");
  // Only the two bits that choose the operation are taken from the register form; the remaining
  // fixed bits differ in the immediate form.
  emitWord32(emitter, (uint32_t(operation) & 0x6000'0000) | 0x1200'0000 | wideIf(wide) | *encoded |
                          registers(to, a));
}

void emitRegisterOp(Arm64Emitter& emitter, Arm64Operation operation, int to, int a, int b,
                    bool wide, int leftShift) {
  emitWord32(emitter,
             uint32_t(operation) | wideIf(wide) | field(leftShift, 10, 6) | registers(to, a, b));
}

void emitShiftedOp(Arm64Emitter& emitter, Arm64Operation operation, int to, int a, int b,
                   Arm64Shift shift, int count) {
  emitWord32(emitter, uint32_t(operation) | wideBit | field(int64_t(shift), 22, 2) |
                          field(count, 10, 6) | registers(to, a, b));
}

// In this extended form, number 31 means sp for the target and the first operand, where
// emitRegisterOp would use the zero register.
void emitStackOp(Arm64Emitter& emitter, Arm64Operation operation, int to, int a, int b) {
  emitWord32(emitter, uint32_t(operation) | wideBit | 0x0020'6000 | registers(to, a, b));
}

void emitMove(Arm64Emitter& emitter, int to, int from) {
  // Here 31 is the zero register, so a copy to or from sp needs emitMoveWithSp.
  if (to != from) emitRegisterOp(emitter, Arm64Operation::Or, to, xzr, from);
}

void emitMoveWithSp(Arm64Emitter& emitter, int to, int from) {
  emitAddImmediate(emitter, to, from, 0);
}

void emitMultiply(Arm64Emitter& emitter, int to, int a, int b) {
  emitMultiplyAdd(emitter, to, a, b, xzr);
}

void emitMultiplyAdd(Arm64Emitter& emitter, int to, int a, int b, int sum) {
  emitWord32(emitter, 0x9b00'0000 | field(sum, 10, 5) | registers(to, a, b));  // madd
}

// Computes from - a * b, which yields a remainder from a quotient: 17 - 3 * 5 is 2.
void emitMultiplySubtract(Arm64Emitter& emitter, int to, int a, int b, int from) {
  emitWord32(emitter, 0x9b00'8000 | field(from, 10, 5) | registers(to, a, b));  // msub
}

// Gives the upper 64 bits of the 128-bit product.
void emitMultiplyHigh(Arm64Emitter& emitter, int to, int a, int b, bool isSigned) {
  // smulh, umulh
  emitWord32(emitter, (isSigned ? 0x9b40'7c00 : 0x9bc0'7c00) | registers(to, a, b));
}

// The instruction does not trap on a zero divisor but gives 0, so a check has to be emitted
// separately where one is wanted.
void emitDivide(Arm64Emitter& emitter, int to, int a, int b, bool isSigned, bool wide) {
  // sdiv, udiv
  emitWord32(emitter, (isSigned ? 0x1ac0'0c00 : 0x1ac0'0800) | wideIf(wide) | registers(to, a, b));
}

// The hardware takes the count modulo 64, so a count of 64 leaves the value unchanged.
void emitVariableShift(Arm64Emitter& emitter, Arm64Shift shift, int to, int a, int b) {
  // lslv, lsrv, asrv
  emitWord32(emitter, 0x9ac0'2000 | field(int64_t(shift), 10, 2) | registers(to, a, b));
}

void emitShiftImmediate(Arm64Emitter& emitter, Arm64Shift shift, int to, int a, int count,
                        int size) {
  int last = 8 * size - 1;
  if (shift == Arm64Shift::Left) {
    // A left shift works on all 64 bits whatever the size, so bits may remain above a narrow
    // value. A count of 4 is encoded as 60 and 59.
    return emitWord32(emitter, 0xd340'0000 | field(-count & 63, 16, 6) | field(63 - count, 10, 6) |
                                   registers(to, a));  // ubfm
  }
  // A right shift takes the bits from count up to the last one of the size and extends them to 64
  // bits. For one byte and a count of 3 these are bits 3 to 7, so what lies above the byte does
  // not matter.
  check(count <= last, "the shift leaves something");
  uint32_t operation = shift == Arm64Shift::LogicalRight ? 0xd340'0000 : 0x9340'0000;  // ubfm, sbfm
  emitWord32(emitter, operation | field(count, 16, 6) | field(last, 10, 6) | registers(to, a));
}

void emitExtend(Arm64Emitter& emitter, int to, int from, int size, bool isSigned) {
  switch (size) {
    case 1:  // sxtb, uxtb
      return emitWord32(emitter, (isSigned ? 0x9340'1c00 : 0x5300'1c00) | registers(to, from));
    case 2:  // sxth, uxth
      return emitWord32(emitter, (isSigned ? 0x9340'3c00 : 0x5300'3c00) | registers(to, from));
    case 4:
      if (isSigned) return emitWord32(emitter, 0x9340'7c00 | registers(to, from));  // sxtw
      // A 32-bit move clears the upper half. It is needed even when both registers are the same,
      // which is why emitMove would not do here.
      return emitRegisterOp(emitter, Arm64Operation::Or, to, xzr, from, false);
    default: return emitMove(emitter, to, from);
  }
}

// The instruction gives zero when its condition holds and zero plus one otherwise, so it is
// encoded with the opposite condition.
void emitCondSet(Arm64Emitter& emitter, int to, Arm64Condition condition) {
  // csinc
  emitWord32(emitter, 0x9a9f'07e0 | field(int64_t(opposite(condition)), 12, 4) | field(to, 0, 5));
}

void emitCondSelect(Arm64Emitter& emitter, int to, Arm64Condition condition, int whenTrue,
                    int whenFalse) {
  // csel
  emitWord32(emitter,
             0x9a80'0000 | field(int64_t(condition), 12, 4) | registers(to, whenTrue, whenFalse));
}

void emitTestByte(Arm64Emitter& emitter, int from) {
  // Only the low eight bits decide; whatever the register holds above them is ignored.
  emitLogicalImmediate(emitter, Arm64Operation::Test, xzr, from, 0xff, false);
}

// --- Memory ---

void emitLoad(Arm64Emitter& emitter, int to, const Arm64Memory& from, int size, bool isSigned) {
  // Narrow signed loads extend to all 64 bits, while unsigned ones clear the upper bits. Eight
  // bytes need no extension.
  bool extendsSign = isSigned && size < 8;
  emitAccess(emitter, extendsSign ? 0x0080'0000 : loadBit, to, from, size);
}

void emitStore(Arm64Emitter& emitter, int from, const Arm64Memory& to, int size) {
  emitAccess(emitter, 0, from, to, size);
}

void emitFloatLoad(Arm64Emitter& emitter, int to, const Arm64Memory& from, int size) {
  emitAccess(emitter, floatBit | loadBit | vectorIf(size), to, from, size);
}

void emitFloatStore(Arm64Emitter& emitter, int from, const Arm64Memory& to, int size) {
  emitAccess(emitter, floatBit | vectorIf(size), from, to, size);
}

void emitUpdatingLoad(Arm64Emitter& emitter, Arm64Update update, int to, int base, int step,
                      int size) {
  emitUpdating(emitter, 0x3840'0400, update, to, base, step, size);
}

void emitUpdatingStore(Arm64Emitter& emitter, Arm64Update update, int from, int base, int step,
                       int size) {
  emitUpdating(emitter, 0x3800'0400, update, from, base, step, size);
}

// Tells beforehand whether pairOffset will accept the offset.
bool isPairOffset(int64_t offset, int size) {
  return offset % size == 0 && offset / size >= -64 && offset / size < 64;
}

void emitLoadStorePair(Arm64Emitter& emitter, Arm64Pair pair, int first, int second, int base,
                       int64_t offset) {
  emitWord32(emitter, uint32_t(pair) | pairOffset(offset, pairSize(pair)) | field(second, 10, 5) |
                          registers(first, base));
}

void emitUpdatingPair(Arm64Emitter& emitter, Arm64Pair pair, Arm64Update update, int first,
                      int second, int base, int64_t step) {
  // Bits 23 and 24 choose how the address is formed. They are cleared and set anew, so that the
  // same pair values serve the plain and the updating forms.
  uint32_t instruction = (uint32_t(pair) & ~0x0180'0000u) | 0x0080'0000;
  emitWord32(emitter, instruction | field(update == Arm64Update::Before, 24, 1) |
                          pairOffset(step, pairSize(pair)) | field(second, 10, 5) |
                          registers(first, base));
}

// --- Floats ---

void emitFloatMove(Arm64Emitter& emitter, int to, int from) {
  // The low eight bytes are copied, which covers both float sizes but not a whole 16-byte vector.
  if (to != from) emitFloatUnary(emitter, Arm64FloatUnary::Move, to, from, 8);
}

void emitFloatUnary(Arm64Emitter& emitter, Arm64FloatUnary operation, int to, int from, int size) {
  emitWord32(emitter, 0x1e20'0000 + uint32_t(operation) + doubleIf(size) + registers(to, from));
}

void emitFloatOp(Arm64Emitter& emitter, Arm64FloatOperation operation, int to, int a, int b,
                 int size) {
  emitWord32(emitter, 0x1e20'0000 | uint32_t(operation) | doubleIf(size) | registers(to, a, b));
}

void emitFloatCompare(Arm64Emitter& emitter, int a, int b, int size) {
  emitWord32(emitter, 0x1e20'2000 | doubleIf(size) | registers(0, a, b));  // fcmp
}

void emitFloatCompareZero(Arm64Emitter& emitter, int a, int size) {
  emitWord32(emitter, 0x1e20'2008 | doubleIf(size) | registers(0, a));  // fcmp with #0.0
}

void emitFloatSelect(Arm64Emitter& emitter, int to, Arm64Condition condition, int whenTrue,
                     int whenFalse, int size) {
  // fcsel
  emitWord32(emitter, 0x1e20'0c00 | doubleIf(size) | field(int64_t(condition), 12, 4) |
                          registers(to, whenTrue, whenFalse));
}

bool isFloatImmediate(uint64_t bits, int size) {
  // Zero is not among the encodable floats but has its own instruction. This holds for +0.0 only,
  // since the sign bit of -0.0 is set.
  return bits == 0 || floatField(bits, size).has_value();
}

void emitFloatImmediate(Arm64Emitter& emitter, int to, uint64_t bits, int size) {
  // This clears the register for either size.
  if (bits == 0) return emitWord32(emitter, 0x2f00'e400 | field(to, 0, 5));  // movi dd, #0
  std::optional<uint32_t> encoded = floatField(bits, size);
  check(encoded.has_value(), "the float fits into the instruction");
  emitWord32(emitter, 0x1e20'1000 | doubleIf(size) | *encoded << 13 | field(to, 0, 5));  // fmov
}

// The bits are copied unchanged; emitIntToFloat is the one that converts the number.
void emitGeneralToFloat(Arm64Emitter& emitter, int to, int from, int size) {
  emitWord32(emitter, (size == 8 ? 0x9e67'0000 : 0x1e27'0000) | registers(to, from));  // fmov
}

void emitFloatToGeneral(Arm64Emitter& emitter, int to, int from, int size) {
  emitWord32(emitter, (size == 8 ? 0x9e66'0000 : 0x1e26'0000) | registers(to, from));  // fmov
}

void emitFloatConvert(Arm64Emitter& emitter, int to, int from, int size) {
  // The size is that of the source: 4 converts a single to a double, 8 a double to a single.
  emitWord32(emitter, (size == 4 ? 0x1e22'c000 : 0x1e62'4000) | registers(to, from));  // fcvt
}

// The result is a 64-bit integer rounded toward zero. Values out of range become the nearest limit
// and NaN becomes 0, without a trap.
void emitFloatToInt(Arm64Emitter& emitter, int to, int from, int size, bool isSigned) {
  // fcvtzs, fcvtzu
  emitWord32(emitter,
             (isSigned ? 0x9e38'0000 : 0x9e39'0000) | doubleIf(size) | registers(to, from));
}

// The integer is read as 64 bits, so a narrower one must be extended before; the size is that of
// the float.
void emitIntToFloat(Arm64Emitter& emitter, int to, int from, int size, bool isSigned) {
  // scvtf, ucvtf
  emitWord32(emitter,
             (isSigned ? 0x9e22'0000 : 0x9e23'0000) | doubleIf(size) | registers(to, from));
}

// --- Branches ---

int64_t emitBranchPlaceholder(Arm64Emitter& emitter) {
  return emitPlaceholder(emitter, 0x1400'0000);  // b
}

int64_t emitCondBranchPlaceholder(Arm64Emitter& emitter, Arm64Condition condition) {
  return emitPlaceholder(emitter, 0x5400'0000 | field(int64_t(condition), 0, 4));  // b.cond
}

int64_t emitCompareBranchPlaceholder(Arm64Emitter& emitter, int reg, bool whenNotZero, bool wide) {
  // cbnz, cbz
  return emitPlaceholder(
      emitter, (whenNotZero ? 0x3500'0000 : 0x3400'0000) | wideIf(wide) | field(reg, 0, 5));
}

// The bit number is split: its highest bit goes to bit 31 and the other five to bit 19. Bit 33
// gives 1 and 1.
int64_t emitBitBranchPlaceholder(Arm64Emitter& emitter, int reg, int bit, bool whenNotZero) {
  // tbnz, tbz
  return emitPlaceholder(emitter, (whenNotZero ? 0x3700'0000 : 0x3600'0000) |
                                      field(bit >> 5, 31, 1) | field(bit & 31, 19, 5) |
                                      field(reg, 0, 5));
}

int64_t emitAddressPlaceholder(Arm64Emitter& emitter, int to) {
  return emitPlaceholder(emitter, 0x1000'0000 | field(to, 0, 5));  // adr
}

void patchBranch(Arm64Emitter& emitter, int64_t position, int64_t target) {
  uint32_t word = readU32(emitter.object.code, position);
  // The word itself shows which form was emitted. Whatever is none of these three is taken as a
  // conditional or compare branch with 19 bits of distance.
  bool isFar = (word & 0x7c00'0000) == 0x1400'0000;      // b, bl
  bool testsBit = (word & 0x7e00'0000) == 0x3600'0000;   // tbz, tbnz
  bool isAddress = (word & 0x9f00'0000) == 0x1000'0000;  // adr
  RelocationKind kind = isFar       ? RelocationKind::Arm64Branch26
                        : testsBit  ? RelocationKind::Arm64Immediate14
                        : isAddress ? RelocationKind::Arm64Adr21
                                    : RelocationKind::Arm64Immediate19;
  // Reaches are in bytes: 128 MiB for plain branches, 32 KiB for bit tests and 1 MiB for the
  // others.
  int64_t reach = int64_t(1) << (isFar ? 27 : testsBit ? 15 : 20);
  int64_t distance = target - position;
  check(distance >= -reach && distance < reach, "the branch reaches its target");
  patchArm64Instruction(emitter.object.code, position, kind, target, position);
}

void emitJumpRegister(Arm64Emitter& emitter, int reg) {
  emitWord32(emitter, 0xd61f'0000 | field(reg, 5, 5));  // br
}

void emitCallRegister(Arm64Emitter& emitter, int reg) {
  emitWord32(emitter, 0xd63f'0000 | field(reg, 5, 5));  // blr
}

void emitReturn(Arm64Emitter& emitter) { emitWord32(emitter, 0xd65f'03c0); }  // ret

// --- Symbols ---

void emitCallSymbol(Arm64Emitter& emitter, Id<LirSymbol> symbol) {
  addSymbolRelocation(emitter, RelocationKind::Arm64Branch26, symbol, 0);
  emitWord32(emitter, 0x9400'0000);  // bl
}

void emitJumpSymbol(Arm64Emitter& emitter, Id<LirSymbol> symbol) {
  addSymbolRelocation(emitter, RelocationKind::Arm64Branch26, symbol, 0);
  emitWord32(emitter, 0x1400'0000);  // b
}

// Gives only the 4 KiB page of the address; a second instruction must add the low 12 bits.
void emitSymbolPage(Arm64Emitter& emitter, int to, Id<LirSymbol> symbol, int64_t addend) {
  addSymbolRelocation(emitter, RelocationKind::Arm64Page21, symbol, addend);
  emitWord32(emitter, 0x9000'0000 | field(to, 0, 5));  // adrp
}

void emitSymbolAddress(Arm64Emitter& emitter, int to, Id<LirSymbol> symbol, int64_t addend) {
  emitSymbolPage(emitter, to, symbol, addend);
  // The symbol and addend must be the same as for the page, or the two halves would belong to
  // different addresses.
  addSymbolRelocation(emitter, RelocationKind::Arm64AddLow12, symbol, addend);
  emitWord32(emitter, 0x9100'0000 | registers(to, to));  // add
}

// Unlike emitSymbolAddress, this reads the eight bytes stored at the symbol, such as the address
// of an external function.
void emitLoadSymbolSlot(Arm64Emitter& emitter, int to, Id<LirSymbol> symbol, int64_t addend) {
  emitSymbolPage(emitter, to, symbol, addend);
  addSymbolRelocation(emitter, RelocationKind::Arm64Load64Low12, symbol, addend);
  emitWord32(emitter, 0xf940'0000 | registers(to, to));  // ldr
}

// --- Threads and the system ---

void emitTrap(Arm64Emitter& emitter) { emitWord32(emitter, 0xd420'0000); }        // brk #0
void emitSystemCall(Arm64Emitter& emitter) { emitWord32(emitter, 0xd400'0001); }  // svc #0
void emitFence(Arm64Emitter& emitter) { emitWord32(emitter, 0xd503'3bbf); }       // dmb ish
void emitYield(Arm64Emitter& emitter) { emitWord32(emitter, 0xd503'203f); }       // yield

void emitLoadThreadPointer(Arm64Emitter& emitter, int to) {
  emitWord32(emitter, 0xd53b'd040 | field(to, 0, 5));  // mrs x, tpidr_el0
}

// Starts an atomic update of eight bytes and marks the address as watched. The load has acquire
// order, and the store that completes the update has release order.
void emitLoadExclusive(Arm64Emitter& emitter, int to, int address) {
  emitWord32(emitter, 0xc85f'fc00 | registers(to, address));  // ldaxr
}

// The register failed becomes 0 when the store took place and 1 otherwise, in which case the
// update must start again from the load. It must differ from the other two registers.
void emitStoreExclusive(Arm64Emitter& emitter, int failed, int from, int address) {
  emitWord32(emitter, 0xc800'fc00 | registers(from, address, failed));  // stlxr
}

// Ends the watch when an update is given up without a store.
void emitClearExclusive(Arm64Emitter& emitter) { emitWord32(emitter, 0xd503'3f5f); }  // clrex

}  // namespace rung
