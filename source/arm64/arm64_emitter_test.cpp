/*
 * Checks an instruction encoder against an external disassembler: it emits code into an
 * `ObjectModule`, has the bytes read back as text and compares the lines with what was meant.
 * Single instructions come from tables of `Form`s, a text template beside the call that should
 * produce it, which the first test runs through one emitter with many register numbers. The later
 * tests have an emitter of their own for what depends on values: sequences for constants and far
 * offsets, immediates that fit or don't, patched branches and relocations. Expected texts can hold
 * the address of their instruction, so a text has to be built before its instruction is emitted.
 */
#include "arm64/arm64_emitter.h"

#include <gtest/gtest.h>

#include <functional>

#include "codegen/disassembly.h"
#include "support/text.h"

namespace rung {
namespace {

// This program must be installed where the tests run. The expected texts copy its spelling,
// aliases included: a `Compare` into the zero register reads as `cmp`, with another destination as
// `subs`.
constexpr std::string_view disassembler = "aarch64-linux-gnu-objdump -m aarch64";

using enum Arm64Condition;
using enum Arm64Update;

// Negative values come out as 64-bit two's complement, the way the disassembler prints them: -2
// gives 0xfffffffffffffffe. The longest result has 18 characters and a terminator, well within the
// buffer.
std::string hex(int64_t value) {
  char text[32];
  snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(value));
  return text;
}

/// In the texts, %ax is operand a as an integer register of 64 bits, %aw of 32 bits, %as, %ad and
/// %aq a float register, %n the address of the instruction.
struct Form {
  // Must match the disassembler's line character for character once the operands are filled in,
  // spaces and number format included.
  std::string text;
  // Has to emit exactly one instruction, since the test pairs one text with one line. Forms with
  // fewer operands ignore the rest.
  std::function<void(Arm64Emitter&, int a, int b, int c)> emit;
};

// The disassembler names the unsigned conditions after the carry flag, so `HigherOrSame` is "cs"
// and `Lower` is "cc", not "hs" and "lo".
constexpr std::pair<Arm64Condition, const char*> conditions[] = {
    {Equal, "eq"},    {NotEqual, "ne"},    {HigherOrSame, "cs"},   {Lower, "cc"},
    {Negative, "mi"}, {NotNegative, "pl"}, {Overflow, "vs"},       {NoOverflow, "vc"},
    {Higher, "hi"},   {LowerOrSame, "ls"}, {GreaterOrEqual, "ge"}, {Less, "lt"},
    {Greater, "gt"},  {LessOrEqual, "le"}};

// Names for a destination that isn't register 31. `Compare` and `Test` keep their result here,
// hence "subs" and "ands"; the forms that drop it are listed separately as `cmp` and `tst`.
constexpr std::pair<Arm64Operation, const char*> operations[] = {
    {Arm64Operation::Add, "add"},      {Arm64Operation::Subtract, "sub"},
    {Arm64Operation::Compare, "subs"}, {Arm64Operation::And, "and"},
    {Arm64Operation::AndNot, "bic"},   {Arm64Operation::Or, "orr"},
    {Arm64Operation::OrNot, "orn"},    {Arm64Operation::Xor, "eor"},
    {Arm64Operation::Test, "ands"}};

// The last letter of the rounding names is the direction: p towards plus infinity, m towards minus
// infinity, z towards zero.
constexpr std::pair<Arm64FloatUnary, const char*> floatUnaries[] = {
    {Arm64FloatUnary::Move, "fmov"},      {Arm64FloatUnary::Absolute, "fabs"},
    {Arm64FloatUnary::Negate, "fneg"},    {Arm64FloatUnary::SquareRoot, "fsqrt"},
    {Arm64FloatUnary::Ceiling, "frintp"}, {Arm64FloatUnary::Floor, "frintm"},
    {Arm64FloatUnary::Truncate, "frintz"}};

// "fnmul" negates the finished product, so it gives -(a * b).
constexpr std::pair<Arm64FloatOperation, const char*> floatOperations[] = {
    {Arm64FloatOperation::Multiply, "fmul"},
    {Arm64FloatOperation::Divide, "fdiv"},
    {Arm64FloatOperation::Add, "fadd"},
    {Arm64FloatOperation::Subtract, "fsub"},
    {Arm64FloatOperation::NegatedMultiply, "fnmul"}};

// Operand numbers stay below 31, so forms that need the stack pointer or zero register write `sp`
// or `xzr` into the call themselves. That matters because the same number 31 means one or the
// other depending on the instruction chosen.
std::vector<Form> integerForms() {
  using enum Arm64Operation;
  // Constants sit at the edges of the encoding. 4095 is the largest 12-bit immediate, 4096 has to
  // become 1 shifted by 12, and negative values turn into the opposite operation: adding -16 is
  // `sub` 16, comparing with -1 is `cmn` 1.
  std::vector<Form> forms = {
      {"add %ax, %bx, #0xfff", [](auto& e, int a, int b, int) { emitAddImmediate(e, a, b, 4095); }},
      {"add %ax, %bx, #0x1, lsl #12",
       [](auto& e, int a, int b, int) { emitAddImmediate(e, a, b, 4096); }},
      {"sub %ax, %bx, #0x10", [](auto& e, int a, int b, int) { emitAddImmediate(e, a, b, -16); }},
      {"sub %ax, %bx, #0xfff, lsl #12",
       [](auto& e, int a, int b, int) { emitAddImmediate(e, a, b, -0xfff000); }},
      {"cmp %ax, #0xfff", [](auto& e, int a, int, int) { emitCompareImmediate(e, a, 4095, true); }},
      {"cmp %aw, #0x2, lsl #12",
       [](auto& e, int a, int, int) { emitCompareImmediate(e, a, 8192, false); }},
      {"cmn %aw, #0x1", [](auto& e, int a, int, int) { emitCompareImmediate(e, a, -1, false); }},
      {"tst %aw, #0xff", [](auto& e, int a, int, int) { emitTestByte(e, a); }},
      {"mov %ax, %bx", [](auto& e, int a, int b, int) { emitMove(e, a, b); }},
      {"mul %ax, %bx, %cx", [](auto& e, int a, int b, int c) { emitMultiply(e, a, b, c); }},
      {"madd %ax, %bx, %cx, %ax",
       [](auto& e, int a, int b, int c) { emitMultiplyAdd(e, a, b, c, a); }},
      {"msub %ax, %bx, %cx, %ax",
       [](auto& e, int a, int b, int c) { emitMultiplySubtract(e, a, b, c, a); }},
      {"smulh %ax, %bx, %cx",
       [](auto& e, int a, int b, int c) { emitMultiplyHigh(e, a, b, c, true); }},
      {"umulh %ax, %bx, %cx",
       [](auto& e, int a, int b, int c) { emitMultiplyHigh(e, a, b, c, false); }},
      {"sdiv %ax, %bx, %cx",
       [](auto& e, int a, int b, int c) { emitDivide(e, a, b, c, true, true); }},
      {"sdiv %aw, %bw, %cw",
       [](auto& e, int a, int b, int c) { emitDivide(e, a, b, c, true, false); }},
      {"udiv %ax, %bx, %cx",
       [](auto& e, int a, int b, int c) { emitDivide(e, a, b, c, false, true); }},
      {"lsl %ax, %bx, %cx",
       [](auto& e, int a, int b, int c) { emitVariableShift(e, Arm64Shift::Left, a, b, c); }},
      {"lsr %ax, %bx, %cx", [](auto& e, int a, int b,
                               int c) { emitVariableShift(e, Arm64Shift::LogicalRight, a, b, c); }},
      {"asr %ax, %bx, %cx",
       [](auto& e, int a, int b, int c) {
         emitVariableShift(e, Arm64Shift::ArithmeticRight, a, b, c);
       }},
      {"lsl %ax, %bx, #1",
       [](auto& e, int a, int b, int) { emitShiftImmediate(e, Arm64Shift::Left, a, b, 1); }},
      {"lsl %ax, %bx, #63",
       [](auto& e, int a, int b, int) { emitShiftImmediate(e, Arm64Shift::Left, a, b, 63); }},
      {"lsr %ax, %bx, #63", [](auto& e, int a, int b,
                               int) { emitShiftImmediate(e, Arm64Shift::LogicalRight, a, b, 63); }},
      {"ubfx %ax, %bx, #3, #5",
       [](auto& e, int a, int b, int) {
         // A byte shifted right by 3 keeps its bits 3 to 7, so the shift must be an extraction of
         // 8 - 3 = 5 bits. A plain `lsr` would pull in whatever stands above the byte.
         emitShiftImmediate(e, Arm64Shift::LogicalRight, a, b, 3, 1);
       }},
      {"asr %ax, %bx, #5",
       [](auto& e, int a, int b, int) {
         // With the default size of 8 bytes there is nothing above the value to cut off, and the
         // extraction reads as a plain `asr`.
         emitShiftImmediate(e, Arm64Shift::ArithmeticRight, a, b, 5);
       }},
      {"sbfx %ax, %bx, #31, #1",
       [](auto& e, int a, int b, int) {
         // The extreme case for 4 bytes: 32 - 31 leaves one bit, the sign, which is spread over
         // the whole register and gives 0 or -1.
         emitShiftImmediate(e, Arm64Shift::ArithmeticRight, a, b, 31, 4);
       }},
      {"sxtb %ax, %bw", [](auto& e, int a, int b, int) { emitExtend(e, a, b, 1, true); }},
      {"uxtb %aw, %bw", [](auto& e, int a, int b, int) { emitExtend(e, a, b, 1, false); }},
      {"sxth %ax, %bw", [](auto& e, int a, int b, int) { emitExtend(e, a, b, 2, true); }},
      {"uxth %aw, %bw", [](auto& e, int a, int b, int) { emitExtend(e, a, b, 2, false); }},
      {"sxtw %ax, %bw", [](auto& e, int a, int b, int) { emitExtend(e, a, b, 4, true); }},
      {"mov %aw, %bw", [](auto& e, int a, int b, int) { emitExtend(e, a, b, 4, false); }},
      {"mov %ax, %bx", [](auto& e, int a, int b, int) { emitExtend(e, a, b, 8, true); }},
      {"add sp, %ax, %bx", [](auto& e, int a, int b, int) { emitStackOp(e, Add, sp, a, b); }},
      {"sub %ax, sp, %bx", [](auto& e, int a, int b, int) { emitStackOp(e, Subtract, a, sp, b); }},
      {"cmp sp, %ax", [](auto& e, int a, int, int) { emitStackOp(e, Compare, xzr, sp, a); }},
      {"mov sp, %ax", [](auto& e, int a, int, int) { emitMoveWithSp(e, sp, a); }},
      {"mov %ax, sp", [](auto& e, int a, int, int) { emitMoveWithSp(e, a, sp); }},
      {"neg %ax, %bx", [](auto& e, int a, int b, int) { emitRegisterOp(e, Subtract, a, xzr, b); }},
      {"mvn %ax, %bx", [](auto& e, int a, int b, int) { emitRegisterOp(e, OrNot, a, xzr, b); }},
      {"cmp %aw, %bw",
       [](auto& e, int a, int b, int) { emitRegisterOp(e, Compare, xzr, a, b, false); }},
      {"add %ax, %bx, %cx, lsr #63",
       [](auto& e, int a, int b,
          int c) { emitShiftedOp(e, Add, a, b, c, Arm64Shift::LogicalRight, 63); }},
      {"sub %ax, %bx, %cx, asr #1",
       [](auto& e, int a, int b,
          int c) { emitShiftedOp(e, Subtract, a, b, c, Arm64Shift::ArithmeticRight, 1); }},
      {"add %ax, %bx, %cx, lsl #3",
       [](auto& e, int a, int b, int c) { emitRegisterOp(e, Add, a, b, c, true, 3); }},
  };
  for (const auto& [operation, name] : operations) {
    // The lambdas copy this variable, because they run long after the loop and its bindings are
    // gone.
    Arm64Operation op = operation;
    forms.push_back({joinTexts(name, " %ax, %bx, %cx"),
                     [op](auto& e, int a, int b, int c) { emitRegisterOp(e, op, a, b, c); }});
    // The same operation bits with `wide` off, which must show up as w registers.
    forms.push_back({joinTexts(name, " %aw, %bw, %cw"), [op](auto& e, int a, int b, int c) {
                       emitRegisterOp(e, op, a, b, c, false);
                     }});
  }
  for (const auto& [condition, name] : conditions) {
    Arm64Condition cc = condition;
    // `cset` is an alias of `csinc` on two zero registers with the opposite condition. An encoder
    // that stored the condition as given would therefore be caught here by the wrong name.
    forms.push_back(
        {joinTexts("cset %ax, ", name), [cc](auto& e, int a, int, int) { emitCondSet(e, a, cc); }});
    forms.push_back({joinTexts("csel %ax, %bx, %cx, ", name),
                     [cc](auto& e, int a, int b, int c) { emitCondSelect(e, a, cc, b, c); }});
    // The 8-byte variant runs through all conditions; `floatForms` adds the 4-byte one with a
    // single condition.
    forms.push_back({joinTexts("fcsel %ad, %bd, %cd, ", name),
                     [cc](auto& e, int a, int b, int c) { emitFloatSelect(e, a, cc, b, c, 8); }});
  }
  return forms;
}

// Covers the addressing modes that take one instruction. Offsets that need a helper register are
// left to `ReachesFarOffsets`.
std::vector<Form> memoryForms() {
  using enum Arm64Pair;
  // Pair offsets are signed 7-bit counts of the register size, from -64 to 63: -512 to 504 for 8
  // bytes and -1024 to 1008 for 16. Single accesses that update their base hold a signed 9-bit
  // count of bytes instead, so -256 is their lowest step.
  std::vector<Form> forms = {
      {"str %ax, [%bx, #8]!",
       [](auto& e, int a, int b, int) { emitUpdatingStore(e, Before, a, b, 8, 8); }},
      {"str %ax, [%bx], #-8",
       [](auto& e, int a, int b, int) { emitUpdatingStore(e, After, a, b, -8, 8); }},
      {"strb %aw, [%bx, #-1]!",
       [](auto& e, int a, int b, int) { emitUpdatingStore(e, Before, a, b, -1, 1); }},
      {"ldr %ax, [%bx, #-256]!",
       [](auto& e, int a, int b, int) { emitUpdatingLoad(e, Before, a, b, -256, 8); }},
      {"ldrb %aw, [%bx], #1",
       [](auto& e, int a, int b, int) { emitUpdatingLoad(e, After, a, b, 1, 1); }},
      {"stp %ax, %bx, [%cx, #-512]",
       [](auto& e, int a, int b, int c) { emitLoadStorePair(e, StoreIntegers, a, b, c, -512); }},
      {"ldp %ax, %bx, [%cx, #504]",
       [](auto& e, int a, int b, int c) { emitLoadStorePair(e, LoadIntegers, a, b, c, 504); }},
      {"stp %ad, %bd, [%cx, #16]",
       [](auto& e, int a, int b, int c) { emitLoadStorePair(e, StoreFloats, a, b, c, 16); }},
      {"ldp %ad, %bd, [%cx]",
       [](auto& e, int a, int b, int c) { emitLoadStorePair(e, LoadFloats, a, b, c, 0); }},
      {"stp %aq, %bq, [%cx, #1008]",
       [](auto& e, int a, int b, int c) { emitLoadStorePair(e, StoreVectors, a, b, c, 1008); }},
      {"ldp %aq, %bq, [%cx, #-1024]",
       [](auto& e, int a, int b, int c) { emitLoadStorePair(e, LoadVectors, a, b, c, -1024); }},
      {"stp %ax, %bx, [%cx, #-16]!",
       [](auto& e, int a, int b, int c) {
         // `Before` prints as a trailing "!", `After` as a step behind the brackets. Mixing them
         // up would still decode, but would access a different address.
         emitUpdatingPair(e, StoreIntegers, Before, a, b, c, -16);
       }},
      {"ldp %ax, %bx, [%cx], #16",
       [](auto& e, int a, int b, int c) { emitUpdatingPair(e, LoadIntegers, After, a, b, c, 16); }},
      {"ldp %aq, %bq, [%cx], #32",
       [](auto& e, int a, int b, int c) { emitUpdatingPair(e, LoadVectors, After, a, b, c, 32); }},
      {"stp %aq, %bq, [%cx, #-32]!",
       [](auto& e, int a, int b, int c) {
         emitUpdatingPair(e, StoreVectors, Before, a, b, c, -32);
       }},
      {"ldaxr %ax, [%bx]", [](auto& e, int a, int b, int) { emitLoadExclusive(e, a, b); }},
      {"stlxr %aw, %bx, [%cx]",
       [](auto& e, int a, int b, int c) { emitStoreExclusive(e, a, b, c); }},
      {"mrs %ax, tpidr_el0", [](auto& e, int a, int, int) { emitLoadThreadPointer(e, a); }},
  };
  // Mnemonics and register templates for one access size. `signedName` is separate because sign
  // extension fills all 64 bits, while an unsigned load of less than 8 bytes names the w register
  // and leaves zeros above.
  struct Access {
    const char* store;
    const char* load;
    const char* signedLoad;
    const char* name;
    const char* signedName;
    int size;
  };
  // At 8 bytes there is nothing to extend, so a signed load must be the same `ldr` as an unsigned
  // one.
  constexpr Access accesses[] = {{"strb", "ldrb", "ldrsb", "%aw", "%ax", 1},
                                 {"strh", "ldrh", "ldrsh", "%aw", "%ax", 2},
                                 {"str", "ldr", "ldrsw", "%aw", "%ax", 4},
                                 {"str", "ldr", "ldr", "%ax", "%ax", 8}};
  // The "u" goes after the second letter whatever follows, so "ldrsb" becomes "ldursb" and "strh"
  // becomes "sturh".
  auto unscaled = [](std::string_view name) {  // ldur for ldr
    return joinTexts(name.substr(0, 2), 'u', name.substr(2));
  };
  for (const Access& access : accesses) {
    int size = access.size;
    // Adds the addressing modes for one mnemonic. The outer lambda may capture by reference
    // because it is called within this iteration; the stored ones copy `size`, `shift` and `emit`,
    // which they need after it has ended.
    auto add = [&](std::string_view name, std::string_view reg, auto emit) {
      // The scaled form holds an unsigned 12-bit count of the access size, so its last offset is
      // 4095 * size: 4095 for a byte, 32760 for 8 bytes.
      std::string scaled = joinTexts(name, ' ', reg, ", [%bx, #", 4095 * size, ']');
      forms.push_back({scaled, [=](auto& e, int a, int b, int) {
                         emit(e, a, Arm64Memory{.base = b, .offset = 4095 * size});
                       }});
      // Scaled offsets can't be negative, so the emitter has to switch to the unscaled form, whose
      // signed 9 bits end at -256.
      forms.push_back(
          {joinTexts(unscaled(name), ' ', reg, ", [%bx, #-256]"), [=](auto& e, int a, int b, int) {
             emit(e, a, Arm64Memory{.base = b, .offset = -256});
           }});
      forms.push_back(
          {joinTexts(name, ' ', reg, ", [%bx, %cx]"),
           [=](auto& e, int a, int b, int c) { emit(e, a, Arm64Memory{.base = b, .index = c}); }});
      // For bytes the shift could only be 0, which the form above already covers. This leaves the
      // lambda, not the loop over sizes.
      if (size == 1) return;
      // The exponent of the size, as the index is multiplied by 2^shift: 2, 4 and 8 bytes give 1,
      // 2 and 3.
      int shift = std::countr_zero(uint32_t(size));
      forms.push_back({joinTexts(name, ' ', reg, ", [%bx, %cx, lsl #", shift, ']'),
                       [=](auto& e, int a, int b, int c) {
                         emit(e, a, Arm64Memory{.base = b, .index = c, .shift = shift});
                       }});
    };
    add(access.store, access.name,
        [=](auto& e, int a, const Arm64Memory& m) { emitStore(e, a, m, size); });
    add(access.load, access.name,
        [=](auto& e, int a, const Arm64Memory& m) { emitLoad(e, a, m, size); });
    // `isSigned` changes the opcode in each addressing mode, so the signed loads pass through the
    // same set of forms.
    add(access.signedLoad, access.signedName,
        [=](auto& e, int a, const Arm64Memory& m) { emitLoad(e, a, m, size, true); });
  }
  // Stores are tried at the end of the scaled range and loads at an unscaled offset, so the two
  // together touch both encodings at each size. For 16 bytes the scaled end is 4095 * 16 = 65520.
  for (auto [size, name] : {std::pair(4, "%as"), std::pair(8, "%ad"), std::pair(16, "%aq")}) {
    int bytes = size;
    forms.push_back({joinTexts("str ", name, ", [%bx, #", 4095 * size, ']'),
                     [bytes](auto& e, int a, int b, int) {
                       emitFloatStore(e, a, {.base = b, .offset = 4095 * bytes}, bytes);
                     }});
    // -1 is negative and, for these sizes, no multiple of the access size. Either reason alone
    // rules out the scaled form.
    forms.push_back({joinTexts("ldur ", name, ", [%bx, #-1]"), [bytes](auto& e, int a, int b, int) {
                       emitFloatLoad(e, a, {.base = b, .offset = -1}, bytes);
                     }});
    forms.push_back(
        {joinTexts("ldr ", name, ", [%bx, %cx]"), [bytes](auto& e, int a, int b, int c) {
           emitFloatLoad(e, a, {.base = b, .index = c}, bytes);
         }});
  }
  return forms;
}

std::vector<Form> floatForms() {
  // In conversions between floats the size is that of the source, so 4 reads an s register and
  // writes a d register. Zero isn't among the values an `fmov` constant can hold; it is made by a
  // `movi` on the d register even when the size is 4.
  std::vector<Form> forms = {
      {"fmov %ad, %bd", [](auto& e, int a, int b, int) { emitFloatMove(e, a, b); }},
      {"fcmp %as, %bs", [](auto& e, int a, int b, int) { emitFloatCompare(e, a, b, 4); }},
      {"fcmp %ad, %bd", [](auto& e, int a, int b, int) { emitFloatCompare(e, a, b, 8); }},
      {"fcmp %ad, #0.0", [](auto& e, int a, int, int) { emitFloatCompareZero(e, a, 8); }},
      {"fcsel %as, %bs, %cs, lt",
       [](auto& e, int a, int b, int c) { emitFloatSelect(e, a, Less, b, c, 4); }},
      {"movi %ad, #0x0", [](auto& e, int a, int, int) { emitFloatImmediate(e, a, 0, 4); }},
      {"fmov %as, %bw", [](auto& e, int a, int b, int) { emitGeneralToFloat(e, a, b, 4); }},
      {"fmov %ad, %bx", [](auto& e, int a, int b, int) { emitGeneralToFloat(e, a, b, 8); }},
      {"fmov %aw, %bs", [](auto& e, int a, int b, int) { emitFloatToGeneral(e, a, b, 4); }},
      {"fmov %ax, %bd", [](auto& e, int a, int b, int) { emitFloatToGeneral(e, a, b, 8); }},
      {"fcvt %ad, %bs", [](auto& e, int a, int b, int) { emitFloatConvert(e, a, b, 4); }},
      {"fcvt %as, %bd", [](auto& e, int a, int b, int) { emitFloatConvert(e, a, b, 8); }},
      {"fcvtzs %ax, %bs", [](auto& e, int a, int b, int) { emitFloatToInt(e, a, b, 4, true); }},
      {"fcvtzu %ax, %bd", [](auto& e, int a, int b, int) { emitFloatToInt(e, a, b, 8, false); }},
      {"scvtf %as, %bx", [](auto& e, int a, int b, int) { emitIntToFloat(e, a, b, 4, true); }},
      {"ucvtf %ad, %bx", [](auto& e, int a, int b, int) { emitIntToFloat(e, a, b, 8, false); }},
  };
  // Both widths are run because the size picks a type field next to the operation bits, and the
  // two must not disturb each other.
  for (const auto& [operation, name] : floatUnaries) {
    Arm64FloatUnary op = operation;
    forms.push_back({joinTexts(name, " %as, %bs"),
                     [op](auto& e, int a, int b, int) { emitFloatUnary(e, op, a, b, 4); }});
    forms.push_back({joinTexts(name, " %ad, %bd"),
                     [op](auto& e, int a, int b, int) { emitFloatUnary(e, op, a, b, 8); }});
  }
  for (const auto& [operation, name] : floatOperations) {
    Arm64FloatOperation op = operation;
    forms.push_back({joinTexts(name, " %as, %bs, %cs"),
                     [op](auto& e, int a, int b, int c) { emitFloatOp(e, op, a, b, c, 4); }});
    forms.push_back({joinTexts(name, " %ad, %bd, %cd"),
                     [op](auto& e, int a, int b, int c) { emitFloatOp(e, op, a, b, c, 8); }});
  }
  return forms;
}

// Placeholders are emitted here without a later `patchBranch`. Their distance is still zero, so
// they lead to themselves and %n is the address they print.
std::vector<Form> branchForms() {
  // The bit number of `tbz` and `tbnz` is split in the instruction, with its top bit stored apart
  // from the other five. Bits 31 and 63 differ in just that part, which also decides whether the
  // register prints as w or x.
  std::vector<Form> forms = {
      {"b %n", [](auto& e, int, int, int) { emitBranchPlaceholder(e); }},
      {"cbz %ax, %n", [](auto& e, int a, int, int) { emitCompareBranchPlaceholder(e, a, false); }},
      {"cbnz %aw, %n",
       [](auto& e, int a, int, int) { emitCompareBranchPlaceholder(e, a, true, false); }},
      {"tbz %aw, #31, %n",
       [](auto& e, int a, int, int) { emitBitBranchPlaceholder(e, a, 31, false); }},
      {"tbnz %ax, #63, %n",
       [](auto& e, int a, int, int) { emitBitBranchPlaceholder(e, a, 63, true); }},
      {"adr %ax, %n", [](auto& e, int a, int, int) { emitAddressPlaceholder(e, a); }},
      {"br %ax", [](auto& e, int a, int, int) { emitJumpRegister(e, a); }},
      {"blr %ax", [](auto& e, int a, int, int) { emitCallRegister(e, a); }},
      {"ret", [](auto& e, int, int, int) { emitReturn(e); }},
      {"brk #0x0", [](auto& e, int, int, int) { emitTrap(e); }},
      {"svc #0x0", [](auto& e, int, int, int) { emitSystemCall(e); }},
      {"dmb ish", [](auto& e, int, int, int) { emitFence(e); }},
      {"yield", [](auto& e, int, int, int) { emitYield(e); }},
      {"clrex", [](auto& e, int, int, int) { emitClearExclusive(e); }},
  };
  for (const auto& [condition, name] : conditions) {
    Arm64Condition cc = condition;
    forms.push_back({joinTexts("b.", name, " %n"),
                     [cc](auto& e, int, int, int) { emitCondBranchPlaceholder(e, cc); }});
  }
  return forms;
}

// Fills in a template. With operands 3, 23 and 7, "%bx" becomes "x23". After a "%" there must be
// either `n` or a letter from a to c followed by the register kind.
std::string expectedText(std::string_view text, const int (&operands)[3], int64_t position) {
  std::string result;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] != '%') {
      // The index moves on to the letter inside this condition, so both branches below already
      // stand on it.
      result += text[i];
    } else if (text[++i] == 'n') {
      result += hex(position);
    } else {
      // Letters count from a, so `b` picks operand 1. The kind comes second in the template but
      // first in the output, which is why the number is kept until the kind is written.
      int number = operands[text[i] - 'a'];
      result += text[++i];
      result += std::to_string(number);
    }
  }
  return result;
}

}  // namespace

// Emits all forms into one module and disassembles them together, which starts the external
// program once instead of once per instruction.
TEST(Arm64Emitter, EncodesEveryFormAsTheDisassemblerReadsIt) {
  ObjectModule object;
  Arm64Emitter emitter{object};
  std::vector<std::string> texts;
  for (const std::vector<Form>& forms :
       {integerForms(), memoryForms(), floatForms(), branchForms()}) {
    for (const Form& form : forms) {
      // Stops at 30, because 31 would print as `sp` or a zero register and not as a number.
      for (int a = 0; a < 31; a++) {
        // 7 and 11 have no common factor with 31, so over the loop each operand runs through all
        // 31 numbers and each bit of its field gets used. For a = 3 the triple is 3, 23, 7.
        int operands[3] = {a, (a * 7 + 2) % 31, (a * 11 + 5) % 31};
        // Drops a = 7, 10 and 15, where two operands meet; at 10, for example, b is 72 % 31 = 10.
        // That leaves 28 triples per form.
        if (operands[0] == operands[1] || operands[1] == operands[2] ||
            operands[0] == operands[2]) {
          continue;  // moves to the same place, and pairs that the processor forbids
        }
        // Must come before `emit`, which moves the position past the instruction whose address the
        // text may need.
        texts.push_back(expectedText(form.text, operands, emitter.position()));
        form.emit(emitter, operands[0], operands[1], operands[2]);
      }
    }
  }
  std::vector<std::string> lines = disassemble(object.code, disassembler);
  // A form that emits more or less than one instruction shows up here, and the loop below relies
  // on equal lengths.
  ASSERT_EQ(lines.size(), texts.size());
  // Stops at the first difference, because one misplaced instruction would shift the lines after
  // it and bury the cause.
  for (size_t i = 0; i < lines.size(); i++) ASSERT_EQ(lines[i], texts[i]);
}

// Covers the ways to save instructions. Starting from `movn`, quarters of all ones come for free:
// -0x12345678 is 0xffffffffedcba988 and takes two steps. Repeated patterns such as
// 0x0101010101010101 are held by one logical immediate, and 0x123456789abcdef0 has four different
// quarters and needs all four steps.
TEST(Arm64Emitter, MakesConstantsInFewInstructions) {
  const struct {
    int64_t value;
    std::vector<std::string> lines;
  } cases[] = {
      {0, {"movz x5, #0x0, lsl #48"}},
      {-1, {"movn x5, #0x0, lsl #48"}},
      {-2, {"mov x5, #0xfffffffffffffffe"}},
      {0x12345678, {"mov x5, #0x5678", "movk x5, #0x1234, lsl #16"}},
      {-0x12345678, {"mov x5, #0xffffffffffffa988", "movk x5, #0xedcb, lsl #16"}},
      {0x1234'0000'0000, {"mov x5, #0x123400000000"}},
      {int64_t(0xffff'ffff'0000'0000), {"mov x5, #0xffffffff00000000"}},
      {0x0101'0101'0101'0101, {"mov x5, #0x101010101010101"}},
      {INT64_MAX, {"mov x5, #0x7fffffffffffffff"}},
      {0x1234'5678'9abc'def0,
       {"mov x5, #0xdef0", "movk x5, #0x9abc, lsl #16", "movk x5, #0x5678, lsl #32",
        "movk x5, #0x1234, lsl #48"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(hex(c.value));
    // A fresh module per case, so that the disassembly holds this constant alone.
    ObjectModule object;
    Arm64Emitter emitter{object};
    emitMovImmediate(emitter, x5, c.value);
    EXPECT_EQ(disassemble(object.code, disassembler), c.lines);
    // The predicted length is computed apart from the emission, so the two have to be changed
    // together.
    EXPECT_EQ(movImmediateLength(c.value), int(c.lines.size()));
  }
}

TEST(Arm64Emitter, ReachesFarOffsets) {
  // Offsets on both sides of each limit for an 8-byte load. 32760 is the last scaled one; 32768
  // moves 8 * 4096 into x16. 40008 splits into 32768 + 7240. 301 is no multiple of 8 and too far
  // for an unscaled load, so it becomes 256 + 45, and -300 becomes -512 + 212. The largest one
  // needs x17 for the part that no addition can hold.
  const struct {
    int64_t offset;
    std::vector<std::string> lines;
  } cases[] = {
      {-8, {"ldur x1, [x2, #-8]"}},
      {12, {"ldur x1, [x2, #12]"}},
      {32760, {"ldr x1, [x2, #32760]"}},
      {32768, {"add x16, x2, #0x8, lsl #12", "ldr x1, [x16]"}},
      {40008, {"add x16, x2, #0x8, lsl #12", "ldr x1, [x16, #7240]"}},
      {301, {"add x16, x2, #0x100", "ldur x1, [x16, #45]"}},
      {-300, {"sub x16, x2, #0x200", "ldur x1, [x16, #212]"}},
      {0x1000'0008, {"mov x17, #0x10000000", "add x16, x2, x17, uxtx", "ldr x1, [x16, #8]"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.offset);
    ObjectModule object;
    Arm64Emitter emitter{object};
    // The base x2 must survive, so the partial sums go to x16.
    emitLoad(emitter, x1, {.base = x2, .offset = c.offset}, 8);
    std::vector<std::string> lines = disassemble(object.code, disassembler);
    EXPECT_EQ(lines, c.lines);
  }
  ObjectModule object;
  Arm64Emitter emitter{object};
  // 4097 needs two additions, 4096 and then 1, and the second has to continue from x1 and not from
  // the stack pointer.
  emitAddImmediate(emitter, x1, sp, 4097);
  // Too large for two additions, so the constant goes through x17. With `sp` on both sides the
  // addition must use the extended register form, since 31 means zero in the shifted one.
  emitAddImmediate(emitter, sp, sp, -0x1000'0001);
  EXPECT_EQ(disassemble(object.code, disassembler),
            (std::vector<std::string>{"add x1, sp, #0x1, lsl #12", "add x1, x1, #0x1",
                                      "mov x17, #0xffffffffefffffff", "add sp, sp, x17"}));
}

// Every run of ones that can be rotated and repeated, and nothing else.
TEST(Arm64Emitter, HoldsRepeatedRunsOfOnes) {
  ObjectModule object;
  Arm64Emitter emitter{object};
  std::vector<std::string> texts;
  // Element sizes 2 to 64 give the sum of size * (size - 1) patterns, 5334 in all, and those of up
  // to 32 bits are tried on 32 bits too.
  for (int size = 2; size <= 64; size *= 2) {
    // Neither 0 nor `size` ones are tried: elements of all zeros or all ones have no encoding.
    for (int ones = 1; ones < size; ones++) {
      for (int rotation = 0; rotation < size; rotation++) {
        uint64_t run = (uint64_t(1) << ones) - 1;
        // Rotates right within the element. For size 4, two ones and rotation 1, 0011 becomes 0001
        // | 11000 = 11001. Rotation 0 is handled apart because a shift by the full 64 bits is
        // undefined.
        uint64_t element = rotation == 0 ? run : run >> rotation | run << (size - rotation);
        // Cuts off what the left shift pushed beyond the element, turning 11001 into 1001. At size
        // 64 the type does this itself, and the mask would need an undefined shift.
        if (size < 64) element &= (uint64_t(1) << size) - 1;
        uint64_t value = 0;
        // Fills 64 bits with copies, so 1001 ends as 0x9999999999999999.
        for (int at = 0; at < 64; at += size) value |= element << at;
        emitLogicalImmediate(emitter, Arm64Operation::And, x1, x2, int64_t(value), true);
        texts.push_back(joinTexts("and x1, x2, #", hex(int64_t(value))));
        // A 64-bit element doesn't repeat within 32 bits, so its lower half proves nothing about
        // the narrow form.
        if (size == 64) continue;
        // The narrow form takes its value with zeros above, hence the mask.
        emitLogicalImmediate(emitter, Arm64Operation::Xor, x1, x2, int64_t(value & 0xffff'ffff),
                             false);
        texts.push_back(joinTexts("eor w1, w2, #", hex(int64_t(value & 0xffff'ffff))));
      }
    }
  }
  EXPECT_EQ(disassemble(object.code, disassembler), texts);
  // Zero and all ones have no encoding, 5 has two separate runs, and the last value has halves 1
  // and 3, which are runs of different lengths and so don't repeat.
  for (int64_t value : {0ll, -1ll, 5ll, 0x1234ll, 0x0000'0001'0000'0003ll}) {
    EXPECT_FALSE(isLogicalImmediate(value, true)) << value;
  }
  // As 64 bits this would be a run of 32 ones and fit; as 32 bits it is all ones and must be
  // refused. The answer depends on `wide`.
  EXPECT_FALSE(isLogicalImmediate(0xffff'ffff, false));
}

TEST(Arm64Emitter, HoldsSmallFloats) {
  const struct {
    double value;
    // Null for a value that no single instruction can make.
    const char* text;
  } cases[] = {{1, "1.000000000000000000e+00"},
               {-31, "-3.100000000000000000e+01"},
               {0.125, "1.250000000000000000e-01"},
               {1.9375, "1.937500000000000000e+00"},
               {0.1, nullptr},
               {32, nullptr},
               {1.96875, nullptr},
               {-0.0, nullptr}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    auto wide = std::bit_cast<uint64_t>(c.value);
    // The cases with a text convert to `float` exactly, so both widths must give the same answer.
    // 0.1 gets rounded, but stays out of reach in either.
    auto narrow = std::bit_cast<uint32_t>(float(c.value));
    EXPECT_EQ(isFloatImmediate(wide, 8), c.text != nullptr);
    EXPECT_EQ(isFloatImmediate(narrow, 4), c.text != nullptr);
    if (c.text == nullptr) continue;
    ObjectModule object;
    Arm64Emitter emitter{object};
    emitFloatImmediate(emitter, 3, wide, 8);
    emitFloatImmediate(emitter, 3, narrow, 4);
    EXPECT_EQ(disassemble(object.code, disassembler),
              (std::vector<std::string>{joinTexts("fmov d3, #", c.text),
                                        joinTexts("fmov s3, #", c.text)}));
  }
}

TEST(Arm64Emitter, PatchesBranchesWithinTheirReach) {
  ObjectModule object;
  Arm64Emitter emitter{object};
  // A braced list is evaluated from left to right, so the placeholders stand at 0, 4, 8, 12 and 16
  // in the order of the expected lines.
  int64_t branches[] = {emitBranchPlaceholder(emitter), emitCondBranchPlaceholder(emitter, Less),
                        emitCompareBranchPlaceholder(emitter, x3, true),
                        emitBitBranchPlaceholder(emitter, x3, 40, false),
                        emitAddressPlaceholder(emitter, x3)};
  // One shared target means that each distance differs, from 0x1000 down to 0xff0, and a patch
  // that forgot to subtract its own position would be seen.
  for (int64_t branch : branches) patchBranch(emitter, branch, 0x1000);
  EXPECT_EQ(disassemble(object.code, disassembler),
            (std::vector<std::string>{"b 0x1000", "b.lt 0x1000", "cbnz x3, 0x1000",
                                      "tbz x3, #40, 0x1000", "adr x3, 0x1000"}));
  // Conditional branches hold a signed 19-bit count of instructions, so 1 MiB - 4 is the farthest
  // forward and 1 MiB the first distance to fail. The death test patches in a child process and
  // leaves this module as it is.
  EXPECT_DEATH(patchBranch(emitter, branches[1], branches[1] + (1 << 20)), "reaches its target");
  // A bit branch has 14 bits for the distance and ends at 32 KiB - 4, so 1 << 15 is just too far.
  EXPECT_DEATH(patchBranch(emitter, branches[3], branches[3] + (1 << 15)), "reaches its target");
}

TEST(Arm64Emitter, RefersToSymbols) {
  ObjectModule object;
  Arm64Emitter emitter{object};
  // Emits seven instructions, one relocation each: the call, two for the address, two for the
  // slot, then a page and a load written as separate calls.
  emitCallSymbol(emitter, {3});
  emitSymbolAddress(emitter, x1, {4}, 600);
  emitLoadSymbolSlot(emitter, x16, {5});
  // The addend must equal the offset of the load that follows. Page and low bits are taken from
  // symbol + 8 as a whole, and different addends could land on different pages.
  emitSymbolPage(emitter, x16, {6}, 8);
  emitFloatLoad(emitter, 2, {.base = x16, .offset = 8, .symbol = {6}}, 8);
  using enum RelocationKind;
  // Listed in order of emission, with offsets that count bytes from the start of the code. The low
  // 12 bits have different kinds because an addition takes them as they are, while a load holds
  // them divided by its access size.
  std::vector<ObjectRelocation> expected = {
      {.offset = 0, .kind = Arm64Branch26, .target = {3}},
      {.offset = 4, .kind = Arm64Page21, .target = {4}, .addend = 600},
      {.offset = 8, .kind = Arm64AddLow12, .target = {4}, .addend = 600},
      {.offset = 12, .kind = Arm64Page21, .target = {5}},
      {.offset = 16, .kind = Arm64Load64Low12, .target = {5}},
      {.offset = 20, .kind = Arm64Page21, .target = {6}, .addend = 8},
      {.offset = 24, .kind = Arm64AccessLow12, .target = {6}, .addend = 8}};
  EXPECT_EQ(object.relocations, expected);
  // The address fields stay zero in the code, even for the addend 600, which is carried by the
  // relocations alone.
  EXPECT_EQ(disassemble(object.code, disassembler),
            (std::vector<std::string>{"bl 0x0", "adrp x1, 0x0", "add x1, x1, #0x0", "adrp x16, 0x0",
                                      "ldr x16, [x16]", "adrp x16, 0x0", "ldr d2, [x16]"}));
}

}  // namespace rung
