/*
 * Checks the encoder against an independent reader: instructions are emitted with many operands,
 * objdump disassembles the bytes, and its lines have to equal the expected texts. Tables pair a
 * text with placeholders with the call that emits the instruction. The tests run through registers
 * and addresses, and a collector runs each call, fills in the placeholders and remembers the text,
 * in the same order as the code grows. Only at the end is the whole code disassembled and compared
 * line by line. What a disassembler can't show, such as relocations and the length of padding, is
 * compared directly.
 */
#include "x86/emitter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "codegen/disassembly.h"
#include "support/text.h"

namespace rung {
namespace {

// The mode has to agree with `is64` of the emitter, because the same bytes mean different things:
// 0x48 is a prefix for 64 bits in one mode and an instruction of its own in the other.
std::string_view disassembler(bool is64) {
  return is64 ? "objdump -m i386:x86-64 -M intel" : "objdump -m i386 -M intel";
}

// --- Names as objdump writes them ---

std::string hex(int64_t value) {
  // Enough for "0x", 16 digits and the terminating zero. A negative value appears as its 64 bits,
  // so -8 gives 0xfffffffffffffff8.
  char text[32];
  snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(value));
  return text;
}

/// `width`: q, d, w or b for 64 to 8 bits, x for the float registers.
std::string registerName(int number, char width) {
  // In the order of the register numbers, which is not alphabetical: cx is 1 and bx is 3.
  static constexpr const char* names[] = {"ax", "cx", "dx", "bx", "sp", "bp", "si", "di"};
  // Has to come before the test for 8 and above, since float registers keep one pattern for all
  // their numbers.
  if (width == 'x') return joinTexts("xmm", number);
  // The upper registers append their width, as in r9d, r9w and r9b, and have no suffix for 64
  // bits.
  if (number >= 8) return joinTexts('r', number, width == 'q' ? "" : std::string(1, width));
  std::string name = names[number];
  if (width == 'q') return "r" + name;
  if (width == 'd') return "e" + name;
  if (width == 'w') return name;
  // For 8 bits the first four lose their x, so ax becomes al, while the others keep both letters,
  // so si becomes sil.
  return number < 4 ? name.substr(0, 1) + 'l' : name + 'l';
}

// Predicts the text from the fields of the operand, including the places where the encoding forces
// or avoids a displacement. A change in how the emitter chooses among equal addresses has to be
// repeated here.
std::string memoryName(const X86Memory& memory, bool is64) {
  // The field in the code stays 0, because the relocation carries the symbol and the displacement.
  // Base and index are not looked at, since an address relative to the code has neither.
  if (memory.symbol && is64) return "[rip+0x0]";
  // Without registers only a bare field of 32 bits remains, and it is 0 until the symbol is
  // resolved.
  if (memory.base < 0 && memory.index < 0) return "ds:0x0";
  bool isPlainSum = memory.index >= 0 && memory.scale == 0 && memory.displacement == 0;
  // With rbp or r13 as base there is no encoding without a displacement, so the emitter swaps base
  // and index where the scale allows it and saves a byte: rbp + rbx is expected as [rbx+rbp*1]. If
  // the index has the same low three bits, a swap gains nothing. A missing base of -1 gives 7 here
  // and is not mistaken for rbp. The new base never meets the condition again, so the recursion
  // ends after one step.
  if (isPlainSum && !memory.symbol && (memory.base & 7) == rbp && (memory.index & 7) != rbp) {
    return memoryName({.base = memory.index, .index = memory.base}, is64);
  }
  char width = is64 ? 'q' : 'd';
  std::string text = '[' + (memory.base < 0 ? "" : registerName(memory.base, width));
  if (memory.index >= 0) {
    if (memory.base >= 0) text += '+';
    // The factor is written even when it is 1; a scale of 3 gives *8.
    text += joinTexts(registerName(memory.index, width), '*', 1 << memory.scale);
  }
  int displacement = memory.displacement;
  // A displacement of 0 is still shown when the encoding has a field for it: after rbp and r13,
  // which can't do without one, and with a symbol, whose address will be put there.
  bool isWritten = displacement != 0 || (memory.base & 7) == rbp || memory.symbol;
  // The sign is written apart from the magnitude, so -8 becomes -0x8 and not a number of 16
  // digits.
  if (isWritten) text += displacement < 0 ? '-' + hex(-displacement) : '+' + hex(displacement);
  return text + ']';
}

// --- The forms ---

/// In the texts, %aq is operand a as a register of 64 bits, or of all 32, %m the memory operand, %n
/// the address behind the instruction.
struct Form {
  // A template with the placeholders above, expanded by `Encoded::add` for each choice of
  // registers.
  std::string text;
  // A form that uses fewer operands ignores the rest, so that the tests can call them all alike.
  std::function<void(X86Emitter&, int a, int b)> emit;
};
struct MemoryForm {
  std::string text;
  std::function<void(X86Emitter&, int a, const X86Memory&)> emit;
};

// The names become the start of the texts, so they have to be spelled as objdump does.
constexpr std::pair<X86Alu, const char*> aluOperations[] = {
    {X86Alu::Add, "add"},          {X86Alu::Or, "or"},
    {X86Alu::AddWithCarry, "adc"}, {X86Alu::SubtractWithBorrow, "sbb"},
    {X86Alu::And, "and"},          {X86Alu::Subtract, "sub"},
    {X86Alu::Xor, "xor"},          {X86Alu::Compare, "cmp"}};
constexpr std::pair<X86Shift, const char*> shifts[] = {{X86Shift::RotateLeft, "rol"},
                                                       {X86Shift::RotateRight, "ror"},
                                                       {X86Shift::Left, "shl"},
                                                       {X86Shift::LogicalRight, "shr"},
                                                       {X86Shift::ArithmeticRight, "sar"}};
// These take a single operand. The name imul is therefore shared with the forms of two and three
// operands, which `changesFirstRegister` has to tell apart.
constexpr std::pair<X86Group3, const char*> group3Operations[] = {
    {X86Group3::Not, "not"},      {X86Group3::Negate, "neg"},
    {X86Group3::Multiply, "mul"}, {X86Group3::SignedMultiply, "imul"},
    {X86Group3::Divide, "div"},   {X86Group3::SignedDivide, "idiv"}};
// Several conditions have two customary names; these are the ones objdump prints, such as e rather
// than z and ae rather than nb. They are appended to cmov, set and j.
constexpr std::pair<X86Condition, const char*> conditions[] = {
    {X86Condition::Overflow, "o"},      {X86Condition::Below, "b"},
    {X86Condition::AboveOrEqual, "ae"}, {X86Condition::Equal, "e"},
    {X86Condition::NotEqual, "ne"},     {X86Condition::BelowOrEqual, "be"},
    {X86Condition::Above, "a"},         {X86Condition::Sign, "s"},
    {X86Condition::Parity, "p"},        {X86Condition::NoParity, "np"},
    {X86Condition::Less, "l"},          {X86Condition::GreaterOrEqual, "ge"},
    {X86Condition::LessOrEqual, "le"},  {X86Condition::Greater, "g"}};
// The suffix ss or sd is added for 4 or 8 bytes. Convert is not among them because its name
// contains both sizes, as in cvtss2sd, so it has its own forms.
constexpr std::pair<X86Sse, const char*> sseOperations[] = {{X86Sse::SquareRoot, "sqrt"},
                                                            {X86Sse::Add, "add"},
                                                            {X86Sse::Multiply, "mul"},
                                                            {X86Sse::Subtract, "sub"},
                                                            {X86Sse::Divide, "div"}};

// Builds the forms without a memory operand from the table. Those that exist for a whole family of
// operations are added by the loops below.
std::vector<Form> registerForms() {
  // The constants lie where the emitter switches encodings. A move of 0 becomes xor, 0xffffffff
  // still fits a move of 32 bits that clears the upper half, INT32_MIN fits a constant whose sign
  // is extended, and one less needs movabs. `emitMovImm32` must not use xor for 0, since that
  // would change the flags. A test with 128 fits the low byte, one with 256 does not. Jumps and
  // calls keep a field of 0 and so lead to the address behind them, %n.
  std::vector<Form> forms = {
      {"test %aq,%bq", [](auto& e, int a, int b) { emitTestRegReg(e, a, b, true); }},
      {"test %ad,%bd", [](auto& e, int a, int b) { emitTestRegReg(e, a, b, false); }},
      {"test %ab,%ab", [](auto& e, int a, int) { emitTestByteReg(e, a); }},
      {"test %ab,0x80", [](auto& e, int a, int) { emitTestImm(e, a, 128, true); }},
      {"test %aq,0x100", [](auto& e, int a, int) { emitTestImm(e, a, 256, true); }},
      {"test %ad,0xfffffffe", [](auto& e, int a, int) { emitTestImm(e, a, -2, false); }},
      {"cmp %ab,%bb", [](auto& e, int a, int b) { emitCompareByte(e, a, b); }},
      {"cmp %ab,0xfe", [](auto& e, int a, int) { emitCompareByteImm(e, a, -2); }},
      {"cqo", [](auto& e, int, int) { emitCqo(e); }},
      {"bsr %aq,%bq", [](auto& e, int a, int b) { emitBsr(e, a, b); }},
      {"shld %aq,%bq,0x5", [](auto& e, int a, int b) { emitShiftPairImm(e, true, a, b, 5); }},
      {"shrd %aq,%bq,0x5", [](auto& e, int a, int b) { emitShiftPairImm(e, false, a, b, 5); }},
      {"shld %aq,%bq,cl", [](auto& e, int a, int b) { emitShiftPairCl(e, true, a, b); }},
      {"shrd %aq,%bq,cl", [](auto& e, int a, int b) { emitShiftPairCl(e, false, a, b); }},
      {"imul %aq,%bq", [](auto& e, int a, int b) { emitImulRegReg(e, a, b); }},
      {"imul %aq,%bq,0x3e8", [](auto& e, int a, int b) { emitImulImm(e, a, b, 1000); }},
      {"imul %aq,%bq,0xfffffffffffffffd", [](auto& e, int a, int b) { emitImulImm(e, a, b, -3); }},
      {"mov %aq,%bq", [](auto& e, int a, int b) { emitMovRegReg(e, a, b); }},
      {"xor %ad,%ad", [](auto& e, int a, int) { emitMovImm(e, a, 0); }},
      {"mov %ad,0x0", [](auto& e, int a, int) { emitMovImm32(e, a, 0); }},
      {"mov %ad,0xffffffff", [](auto& e, int a, int) { emitMovImm(e, a, 0xffffffff); }},
      {"mov %aq,0xffffffff80000000", [](auto& e, int a, int) { emitMovImm(e, a, INT32_MIN); }},
      {"movabs %aq,0x100000000", [](auto& e, int a, int) { emitMovImm(e, a, 0x100000000); }},
      {"movabs %aq,0xffffffff7fffffff",
       [](auto& e, int a, int) { emitMovImm(e, a, int64_t(INT32_MIN) - 1); }},
      {"movsx %aq,%bb", [](auto& e, int a, int b) { emitExtendReg(e, a, b, 1, true); }},
      {"movzx %ad,%bb", [](auto& e, int a, int b) { emitExtendReg(e, a, b, 1, false); }},
      {"movsx %aq,%bw", [](auto& e, int a, int b) { emitExtendReg(e, a, b, 2, true); }},
      {"movzx %ad,%bw", [](auto& e, int a, int b) { emitExtendReg(e, a, b, 2, false); }},
      {"movsxd %aq,%bd", [](auto& e, int a, int b) { emitExtendReg(e, a, b, 4, true); }},
      {"mov %ad,%bd", [](auto& e, int a, int b) { emitExtendReg(e, a, b, 4, false); }},
      {"push %aq", [](auto& e, int a, int) { emitPush(e, a); }},
      {"pop %aq", [](auto& e, int a, int) { emitPop(e, a); }},
      {"push 0xffffffffffffffff", [](auto& e, int, int) { emitPushImm(e, -1); }},
      {"push 0x12345678", [](auto& e, int, int) { emitPushImm(e, 0x12345678); }},
      {"mov %aq,QWORD PTR fs:0xfffffffffffffff8",
       [](auto& e, int a, int) { emitSegmentLoad(e, a, X86Segment::Fs, -8); }},
      {"mov QWORD PTR gs:0x28,%aq",
       [](auto& e, int a, int) { emitSegmentStore(e, a, X86Segment::Gs, 0x28); }},
      {"rep movs BYTE PTR es:[rdi],BYTE PTR ds:[rsi]", [](auto& e, int, int) { emitRepMovsb(e); }},
      {"rep stos BYTE PTR es:[rdi],al", [](auto& e, int, int) { emitRepStosb(e); }},
      {"mfence", [](auto& e, int, int) { emitMfence(e); }},
      {"pause", [](auto& e, int, int) { emitPause(e); }},
      {"syscall", [](auto& e, int, int) { emitSyscall(e); }},
      {"int 0x80", [](auto& e, int, int) { emitInt80(e); }},
      {"call %n", [](auto& e, int, int) { emitCallRel32(e, {1}); }},
      {"call QWORD PTR [rip+0x0]", [](auto& e, int, int) { emitCallSlot(e, {1}); }},
      {"call %aq", [](auto& e, int a, int) { emitCallReg(e, a); }},
      {"jmp %n", [](auto& e, int, int) { emitJmpSymbol(e, {1}); }},
      {"jmp %n", [](auto& e, int, int) { emitJmpRel32(e); }},
      {"jmp %aq", [](auto& e, int a, int) { emitJmpReg(e, a); }},
      {"lea %aq,[rip+0x0]", [](auto& e, int a, int) { emitLeaRel32(e, a); }},
      {"ret", [](auto& e, int, int) { emitRet(e); }},
      {"ret 0x108", [](auto& e, int, int) { emitRet(e, 0x108); }},
      {"ud2", [](auto& e, int, int) { emitTrap(e); }},
      {"cvtss2sd %ax,%bx",
       [](auto& e, int a, int b) { emitSseArith(e, X86Sse::Convert, a, b, 4); }},
      {"cvtsd2ss %ax,%bx",
       [](auto& e, int a, int b) { emitSseArith(e, X86Sse::Convert, a, b, 8); }},
      {"ucomiss %ax,%bx", [](auto& e, int a, int b) { emitUcomis(e, a, b, 4); }},
      {"ucomisd %ax,%bx", [](auto& e, int a, int b) { emitUcomis(e, a, b, 8); }},
      {"cvtsi2ss %ax,%bq", [](auto& e, int a, int b) { emitCvtIntToFloat(e, a, b, 4); }},
      {"cvtsi2sd %ax,%bq", [](auto& e, int a, int b) { emitCvtIntToFloat(e, a, b, 8); }},
      {"cvttss2si %aq,%bx", [](auto& e, int a, int b) { emitCvttFloatToInt(e, a, b, 4); }},
      {"cvttsd2si %aq,%bx", [](auto& e, int a, int b) { emitCvttFloatToInt(e, a, b, 8); }},
      {"movaps %ax,%bx", [](auto& e, int a, int b) { emitMovaps(e, a, b); }},
      {"addpd %ax,%bx", [](auto& e, int a, int b) { emitSseArith(e, X86Sse::Add, a, b, 16); }},
      {"unpcklpd %ax,%bx", [](auto& e, int a, int b) { emitUnpcklpd(e, a, b); }},
      {"unpckhpd %ax,%bx", [](auto& e, int a, int b) { emitUnpckhpd(e, a, b); }},
      {"mulps %ax,%bx",
       [](auto& e, int a, int b) { emitSseArith(e, X86Sse::Multiply, a, b, allShortFloats); }},
      {"insertps %ax,%bx,0x1c", [](auto& e, int a, int b) { emitInsertps(e, a, b); }},
      {"pshufd %ax,%bx,0x1b", [](auto& e, int a, int b) { emitPshufd(e, a, b, 0x1b); }},
      {"paddd %ax,%bx", [](auto& e, int a, int b) { emitPackedInteger(e, X86Packed::Add, a, b); }},
      {"psubd %ax,%bx",
       [](auto& e, int a, int b) { emitPackedInteger(e, X86Packed::Subtract, a, b); }},
      {"pand %ax,%bx", [](auto& e, int a, int b) { emitPackedInteger(e, X86Packed::And, a, b); }},
      {"por %ax,%bx", [](auto& e, int a, int b) { emitPackedInteger(e, X86Packed::Or, a, b); }},
      {"pxor %ax,%bx", [](auto& e, int a, int b) { emitPackedInteger(e, X86Packed::Xor, a, b); }},
      {"pmulld %ax,%bx", [](auto& e, int a, int b) { emitPackedMultiply(e, a, b); }},
      {"pslld %ax,0x3", [](auto& e, int a, int) { emitPackedShift(e, X86Shift::Left, a, 3); }},
      {"psrld %ax,0x3",
       [](auto& e, int a, int) { emitPackedShift(e, X86Shift::LogicalRight, a, 3); }},
      {"psrad %ax,0x3",
       [](auto& e, int a, int) { emitPackedShift(e, X86Shift::ArithmeticRight, a, 3); }},
      {"xorps %ax,%bx", [](auto& e, int a, int b) { emitXorps(e, a, b); }},
      {"movd %ax,%bd", [](auto& e, int a, int b) { emitMovGprToXmm(e, a, b, 4); }},
      {"movq %ax,%bq", [](auto& e, int a, int b) { emitMovGprToXmm(e, a, b, 8); }},
      {"movd %ad,%bx", [](auto& e, int a, int b) { emitMovXmmToGpr(e, a, b, 4); }},
      {"movq %aq,%bx", [](auto& e, int a, int b) { emitMovXmmToGpr(e, a, b, 8); }},
      {"roundss %ax,%bx,0xa", [](auto& e, int a, int b) { emitRound(e, a, b, 4, 10); }},
      {"roundsd %ax,%bx,0xb", [](auto& e, int a, int b) { emitRound(e, a, b, 8, 11); }},
  };
  for (const auto& [operation, operationName] : aluOperations) {
    // Only used within this round of the loop, so it may refer to `forms`; the name is copied into
    // the text at once.
    auto add = [&forms, name = operationName](const char* operands, auto emit) {
      forms.push_back({joinTexts(name, ' ', operands), emit});
    };
    // The stored functions run long after the loop has ended, so they capture this copy by value.
    X86Alu op = operation;
    add("%aq,%bq", [op](auto& e, int a, int b) { emitAluRegReg(e, op, a, b, true); });
    add("%ad,%bd", [op](auto& e, int a, int b) { emitAluRegReg(e, op, a, b, false); });
    // 127 is the largest constant that fits a byte whose sign is extended; 128 and -129 below are
    // the nearest ones outside that range and need 32 bits.
    add("%aq,0x7f", [op](auto& e, int a, int) { emitAluImm(e, op, a, 127, true); });
    add("%ad,0x7f", [op](auto& e, int a, int) { emitAluImm(e, op, a, 127, false); });
    // rax has a shorter form with a large constant, which is read as the same text.
    add("%aq,0x80", [op](auto& e, int a, int) { emitAluImm(e, op, a, 128, true); });
    add("%aq,0xffffffffffffff7f", [op](auto& e, int a, int) { emitAluImm(e, op, a, -129, true); });
  }
  for (const auto& [shift, name] : shifts) {
    X86Shift op = shift;
    forms.push_back(
        {joinTexts(name, " %aq,0x3"), [op](auto& e, int a, int) { emitShiftImm(e, op, a, 3); }});
    // With a variable count the operand names cl at either width, although the register shifted
    // has 32 or 64 bits.
    forms.push_back(
        {joinTexts(name, " %ad,cl"), [op](auto& e, int a, int) { emitShiftCl(e, op, a, false); }});
    forms.push_back(
        {joinTexts(name, " %aq,cl"), [op](auto& e, int a, int) { emitShiftCl(e, op, a, true); }});
  }
  for (const auto& [operation, name] : group3Operations) {
    X86Group3 op = operation;
    forms.push_back(
        {joinTexts(name, " %aq"), [op](auto& e, int a, int) { emitGroup3(e, op, a, true); }});
    forms.push_back(
        {joinTexts(name, " %ad"), [op](auto& e, int a, int) { emitGroup3(e, op, a, false); }});
  }
  for (const auto& [condition, name] : conditions) {
    X86Condition cc = condition;
    forms.push_back({joinTexts("cmov", name, " %aq,%bq"),
                     [cc](auto& e, int a, int b) { emitCmovcc(e, cc, a, b); }});
    forms.push_back(
        {joinTexts("set", name, " %ab"), [cc](auto& e, int a, int) { emitSetcc(e, cc, a); }});
    // The field is never patched here, so the jump leads to the next instruction.
    forms.push_back(
        {joinTexts('j', name, " %n"), [cc](auto& e, int, int) { emitJccRel32(e, cc); }});
  }
  for (const auto& [operation, name] : sseOperations) {
    X86Sse op = operation;
    forms.push_back({joinTexts(name, "ss %ax,%bx"),
                     [op](auto& e, int a, int b) { emitSseArith(e, op, a, b, 4); }});
    forms.push_back({joinTexts(name, "sd %ax,%bx"),
                     [op](auto& e, int a, int b) { emitSseArith(e, op, a, b, 8); }});
  }
  return forms;
}

// Builds the forms with one memory operand and at most one register. The lea has to stay first,
// because the tests take `forms[0]` to go through the addresses.
std::vector<MemoryForm> memoryForms() {
  // Stores of -2 show how a constant is cut to the size: 0xfe for 1 byte, 0xfffe for 2. For 8
  // bytes the instruction holds only 32 bits and extends their sign.
  std::vector<MemoryForm> forms = {
      {"lea %aq,%m", [](auto& e, int a, auto& m) { emitLea(e, a, m); }},
      {"movzx %ad,BYTE PTR %m", [](auto& e, int a, auto& m) { emitLoad(e, a, m, 1); }},
      {"movsx %aq,BYTE PTR %m", [](auto& e, int a, auto& m) { emitLoad(e, a, m, 1, true); }},
      {"movzx %ad,WORD PTR %m", [](auto& e, int a, auto& m) { emitLoad(e, a, m, 2); }},
      {"movsx %aq,WORD PTR %m", [](auto& e, int a, auto& m) { emitLoad(e, a, m, 2, true); }},
      {"mov %ad,DWORD PTR %m", [](auto& e, int a, auto& m) { emitLoad(e, a, m, 4); }},
      {"movsxd %aq,DWORD PTR %m", [](auto& e, int a, auto& m) { emitLoad(e, a, m, 4, true); }},
      {"mov %aq,QWORD PTR %m", [](auto& e, int a, auto& m) { emitLoad(e, a, m, 8); }},
      {"mov BYTE PTR %m,%ab", [](auto& e, int a, auto& m) { emitStore(e, a, m, 1); }},
      {"mov WORD PTR %m,%aw", [](auto& e, int a, auto& m) { emitStore(e, a, m, 2); }},
      {"mov DWORD PTR %m,%ad", [](auto& e, int a, auto& m) { emitStore(e, a, m, 4); }},
      {"mov QWORD PTR %m,%aq", [](auto& e, int a, auto& m) { emitStore(e, a, m, 8); }},
      {"mov BYTE PTR %m,0xfe", [](auto& e, int, auto& m) { emitStoreImm(e, m, 1, -2); }},
      {"mov WORD PTR %m,0xfffe", [](auto& e, int, auto& m) { emitStoreImm(e, m, 2, -2); }},
      {"mov DWORD PTR %m,0xfffffffe", [](auto& e, int, auto& m) { emitStoreImm(e, m, 4, -2); }},
      {"mov QWORD PTR %m,0xfffffffffffffffe",
       [](auto& e, int, auto& m) { emitStoreImm(e, m, 8, -2); }},
      {"imul %aq,QWORD PTR %m", [](auto& e, int a, auto& m) { emitImulRegMem(e, a, m); }},
      {"cmovle %aq,QWORD PTR %m",
       [](auto& e, int a, auto& m) { emitCmovccMem(e, X86Condition::LessOrEqual, a, m); }},
      {"test QWORD PTR %m,%aq", [](auto& e, int a, auto& m) { emitTestMemReg(e, m, a, true); }},
      {"test BYTE PTR %m,0x10", [](auto& e, int, auto& m) { emitTestMemImm(e, m, 16, 1); }},
      {"test DWORD PTR %m,0x10", [](auto& e, int, auto& m) { emitTestMemImm(e, m, 16, 4); }},
      {"neg QWORD PTR %m", [](auto& e, int, auto& m) { emitGroup3Mem(e, X86Group3::Negate, m); }},
      {"push QWORD PTR %m", [](auto& e, int, auto& m) { emitPushMem(e, m); }},
      {"pop QWORD PTR %m", [](auto& e, int, auto& m) { emitPopMem(e, m); }},
      {"jmp QWORD PTR %m", [](auto& e, int, auto& m) { emitJmpMem(e, m); }},
      {"fld DWORD PTR %m", [](auto& e, int, auto& m) { emitX87(e, X87::Load32, m); }},
      {"fld QWORD PTR %m", [](auto& e, int, auto& m) { emitX87(e, X87::Load64, m); }},
      {"fild QWORD PTR %m", [](auto& e, int, auto& m) { emitX87(e, X87::LoadInt64, m); }},
      {"fstp DWORD PTR %m", [](auto& e, int, auto& m) { emitX87(e, X87::StorePop32, m); }},
      {"fstp QWORD PTR %m", [](auto& e, int, auto& m) { emitX87(e, X87::StorePop64, m); }},
      {"fisttp QWORD PTR %m", [](auto& e, int, auto& m) { emitX87(e, X87::TruncatePopInt64, m); }},
      {"fadd DWORD PTR %m", [](auto& e, int, auto& m) { emitX87(e, X87::Add32, m); }},
      {"lock xadd QWORD PTR %m,%aq", [](auto& e, int a, auto& m) { emitLockXadd(e, m, a); }},
      {"lock cmpxchg QWORD PTR %m,%aq", [](auto& e, int a, auto& m) { emitLockCmpxchg(e, m, a); }},
      {"movss %ax,DWORD PTR %m", [](auto& e, int a, auto& m) { emitSseLoad(e, a, m, 4); }},
      {"movsd %ax,QWORD PTR %m", [](auto& e, int a, auto& m) { emitSseLoad(e, a, m, 8); }},
      {"movss DWORD PTR %m,%ax", [](auto& e, int a, auto& m) { emitSseStore(e, a, m, 4); }},
      {"movsd QWORD PTR %m,%ax", [](auto& e, int a, auto& m) { emitSseStore(e, a, m, 8); }},
      {"ucomiss %ax,DWORD PTR %m", [](auto& e, int a, auto& m) { emitUcomisMem(e, a, m, 4); }},
      {"ucomisd %ax,QWORD PTR %m", [](auto& e, int a, auto& m) { emitUcomisMem(e, a, m, 8); }},
      {"movupd %ax,XMMWORD PTR %m", [](auto& e, int a, auto& m) { emitSseLoad(e, a, m, 16); }},
      {"movupd XMMWORD PTR %m,%ax", [](auto& e, int a, auto& m) { emitSseStore(e, a, m, 16); }},
      {"movhpd %ax,QWORD PTR %m", [](auto& e, int a, auto& m) { emitMovhpdLoad(e, a, m); }},
      {"movups %ax,XMMWORD PTR %m", [](auto& e, int a, auto& m) { emitMovupsLoad(e, a, m); }},
      {"movups XMMWORD PTR %m,%ax", [](auto& e, int a, auto& m) { emitMovupsStore(e, a, m); }},
      {"xorps %ax,XMMWORD PTR %m", [](auto& e, int a, auto& m) { emitXorpsMem(e, a, m); }},
      {"andps %ax,XMMWORD PTR %m", [](auto& e, int a, auto& m) { emitAndpsMem(e, a, m); }},
  };
  for (const auto& [operation, operationName] : aluOperations) {
    auto add = [&forms, name = operationName](const char* operands, auto emit) {
      forms.push_back({joinTexts(name, ' ', operands), emit});
    };
    X86Alu op = operation;
    add("%aq,QWORD PTR %m", [op](auto& e, int a, auto& m) { emitAluRegMem(e, op, a, m, true); });
    add("%ad,DWORD PTR %m", [op](auto& e, int a, auto& m) { emitAluRegMem(e, op, a, m, false); });
    // On bytes, a compare is encoded only with the memory operand first, by the form after this
    // one.
    if (op != X86Alu::Compare) {
      add("%ab,BYTE PTR %m", [op](auto& e, int a, auto& m) { emitAluByteMem(e, op, a, m); });
    }
    add("BYTE PTR %m,%ab", [op](auto& e, int a, auto& m) { emitAluMemReg(e, op, m, a, 1); });
    add("QWORD PTR %m,%aq", [op](auto& e, int a, auto& m) { emitAluMemReg(e, op, m, a, 8); });
    add("DWORD PTR %m,%ad", [op](auto& e, int a, auto& m) { emitAluMemReg(e, op, m, a, 4); });
    // 127 fits a constant of one byte at each size. 128 does not for the larger sizes, so the
    // constant then takes 2 bytes for WORD and 4 for DWORD and QWORD.
    add("BYTE PTR %m,0x7f", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 127, 1); });
    add("WORD PTR %m,0x7f", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 127, 2); });
    add("WORD PTR %m,0x80", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 128, 2); });
    add("DWORD PTR %m,0x80", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 128, 4); });
    add("QWORD PTR %m,0x7f", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 127, 8); });
    add("QWORD PTR %m,0x80", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 128, 8); });
  }
  for (const auto& [operation, name] : sseOperations) {
    X86Sse op = operation;
    forms.push_back({joinTexts(name, "ss %ax,DWORD PTR %m"),
                     [op](auto& e, int a, auto& m) { emitSseArithMem(e, op, a, m, 4); }});
    forms.push_back({joinTexts(name, "sd %ax,QWORD PTR %m"),
                     [op](auto& e, int a, auto& m) { emitSseArithMem(e, op, a, m, 8); }});
  }
  return forms;
}

/// What the same call gives with 32 bits; empty when there is no such instruction.
std::string textFor32Bits(std::string text) {
  // Both have the same opcode; only the prefix for 64 bits is gone.
  if (text == "cqo") return "cdq";
  // Searched in the template, where a memory operand is still %m. So "rip" finds just the forms
  // that always address relative to the code, not those that could be given a symbol.
  for (std::string_view other :
       {"movabs", "movsxd", "syscall", "fs:", "gs:", "rip", "movq", "lock"}) {
    if (text.find(other) != std::string::npos) return "";
  }
  // Sizes of floats in memory don't depend on the mode, so these forms keep QWORD. Their integer
  // registers still shrink: cvtsi2sd %ax,%bq becomes cvtsi2sd %ax,%bd.
  bool isFloat = text.find("%ax") != std::string::npos || text[0] == 'f';
  auto replaceAll = [&text](std::string_view from, std::string_view to) {
    // The search goes on at the place of the replacement, so `to` must not contain `from`, or the
    // loop would not end.
    for (size_t at = text.find(from); at != std::string::npos; at = text.find(from, at)) {
      text.replace(at, from.size(), to);
    }
  };
  if (!isFloat) replaceAll("QWORD", "DWORD");
  replaceAll("%aq", "%ad");
  replaceAll("%bq", "%bd");
  replaceAll("[rdi]", "[edi]");
  replaceAll("[rsi]", "[esi]");
  // Drops 8 of the 16 digits: 14 of them f and two more become 6 and the same two, so
  // 0xffffffffffffff7f turns into 0xffffff7f.
  replaceAll("0xffffffffffffff", "0xffffff");
  // Has only 8 digits f in front, so the replacement before does not match it.
  replaceAll("0xffffffff80000000", "0x80000000");
  return text;
}

/// Whether the instruction writes a register that the text names first.
bool changesFirstRegister(std::string_view text) {
  // Without a space `find` gives npos, and adding 1 wraps to 0, which marks an instruction without
  // operands.
  size_t operands = text.find(' ') + 1;
  if (operands == 0 || !text.substr(operands).starts_with("%a")) return false;
  // With one operand the product goes to rdx and rax; with two or three, which a comma reveals, it
  // goes to the first.
  if (text.starts_with("imul")) return text.find(',') != std::string_view::npos;
  // These read the register named first or leave their result elsewhere, as div does in rax and
  // rdx.
  return std::ranges::none_of(
      std::initializer_list<std::string_view>{"test", "cmp", "ucomis", "push", "call", "jmp", "mul",
                                              "div", "idiv"},
      [&](std::string_view reader) { return text.starts_with(reader); });
}

/// Collects code and the text that it has to have.
struct Encoded {
  bool is64 = true;
  // Has to stand before `emitter`, which keeps a reference to it. A copy of this struct would have
  // an emitter that still writes to the object of the first.
  ObjectModule object{};
  X86Emitter emitter{object, is64};
  // One for each instruction, in the order of the code.
  std::vector<std::string> texts{};
  std::string wrongChanges{};  // an instruction that notes other changes than it makes

  // Runs `emit` for one instruction and appends the text expected for it. The call must come
  // before the text is filled in, because %n needs the position behind the instruction.
  template <typename Emit>
  void add(std::string_view text, int a, int b, const X86Memory& memory, Emit emit) {
    int64_t before = emitter.position();
    // Cleared for each instruction, so that the comparison below sees the notes of this one alone.
    emitter.changed = 0;
    emit();
    // No text may be added then, or each later line would be compared with the text of its
    // neighbour.
    if (emitter.position() == before) return;  // a move of a register to itself
    bool isFloat = text.substr(text.find(' ') + 1).starts_with("%ax");
    // Compared for equality, so both a missing note and one too many are found. For xmm3 the
    // expected mask is bit 19, for rbx bit 3.
    if (changesFirstRegister(text) && emitter.changed != (isFloat ? floatBit(a) : integerBit(a))) {
      wrongChanges = text;
    }
    std::string& expected = texts.emplace_back();
    for (size_t i = 0; i < text.size(); i++) {
      if (text[i] != '%') {
        expected += text[i];
        continue;
      }
      // %m and %n have one letter; %a and %b are followed by a second one for the width, which the
      // last branch consumes.
      char what = text[++i];
      if (what == 'm') {
        expected += memoryName(memory, is64);
      } else if (what == 'n') {
        expected += hex(emitter.position());
      } else {
        expected += registerName(what == 'a' ? a : b, text[++i]);
      }
    }
  }

  // Disassembles all the code in one run. An assertion that fails returns from this function, so
  // it reports the first difference only; after an instruction of the wrong length the following
  // lines would be out of step anyway.
  void expectTexts() {
    std::vector<std::string> lines = disassemble(object.code, disassembler(is64));
    // Guards the indexing below, which uses one index for both lists.
    ASSERT_EQ(lines.size(), texts.size());
    for (size_t i = 0; i < lines.size(); i++) ASSERT_EQ(lines[i], texts[i]);
    EXPECT_EQ(wrongChanges, "") << "see `noteChange`";
  }
};

}  // namespace

// Tries each form with every combination of the registers it names, in both modes.
TEST(X86Emitter, EncodesRegistersAsTheDisassemblerReadsThem) {
  for (bool is64 : {true, false}) {
    Encoded encoded{is64};
    for (const Form& form : registerForms()) {
      std::string text = is64 ? form.text : textFor32Bits(form.text);
      if (text.empty()) continue;
      // How many registers to try for an operand. One that the text lacks still counts 1, so that
      // the loops run once. With 32 bits, byte operands have only 4, because numbers 4 to 7 mean
      // ah, ch, dh and bh there. So "cmp %ab,%bb" is encoded 256 times with 64 bits and 16 times
      // with 32.
      auto count = [&](const char* operand) {
        size_t at = text.find(operand);
        if (at == std::string::npos) return 1;
        return is64 ? 16 : text[at + 2] == 'b' ? 4 : 8;
      };
      for (int a = 0; a < count("%a"); a++) {
        for (int b = 0; b < count("%b"); b++) {
          encoded.add(text, a, b, {}, [&] { form.emit(encoded.emitter, a, b); });
        }
      }
    }
    encoded.expectTexts();
  }
}

// Combining every form with every address would give far too many instructions. So each form meets
// a few typical addresses, and then a single form goes through the addresses systematically.
TEST(X86Emitter, EncodesMemoryAsTheDisassemblerReadsIt) {
  Encoded encoded;
  std::vector<MemoryForm> forms = memoryForms();
  auto add = [&encoded](const MemoryForm& form, int a, const X86Memory& memory) {
    encoded.add(form.text, a, 0, memory, [&] { form.emit(encoded.emitter, a, memory); });
  };
  for (const MemoryForm& form : forms) {
    for (int a = 0; a < 16; a++) {
      // One address of each kind: a plain base, an upper register with a displacement of one byte,
      // a scaled index with a displacement of four, and a symbol.
      for (const X86Memory& memory :
           {X86Memory{.base = rsi}, X86Memory{.base = r9, .displacement = -8},
            X86Memory{.base = rbp, .displacement = 300, .index = r14, .scale = 3},
            X86Memory{.symbol = {1}}}) {
        add(form, a, memory);
      }
    }
  }
  // Every address once.
  for (int base = 0; base < 16; base++) {
    // One byte holds -128 to 127, so 128 and -129 are the first to need four; 0 may need no field
    // at all.
    for (int displacement : {0, 1, 127, -128, 128, -129}) {
      add(forms[0], rax, {.base = base, .displacement = displacement});
      // Number 12 remains valid as an index although its low three bits equal those of rsp,
      // because a prefix bit tells them apart.
      for (int index = 0; index < 16; index++) {
        if (index == rsp) continue;  // cannot be an index
        // The scale is derived from the registers, which covers all four without another loop.
        // Base rbp (5) and index rbx (3) give scale 0, so with displacement 0 this also reaches
        // the swap in `memoryName`.
        add(forms[0], rax, {base, displacement, index, (base + index) % 4});
      }
    }
  }
  encoded.expectTexts();
}

// Here a symbol is an absolute address that can be added to a base and an index, which 64 bits
// don't offer, so these combinations are tried as well.
TEST(X86Emitter, EncodesMemoryWith32Bits) {
  Encoded encoded{false};
  std::vector<MemoryForm> forms = memoryForms();
  auto add = [&encoded](const MemoryForm& form, int a, const X86Memory& memory) {
    std::string text = textFor32Bits(form.text);
    if (text.empty()) return;
    encoded.add(text, a, 0, memory, [&] { form.emit(encoded.emitter, a, memory); });
  };
  for (const MemoryForm& form : forms) {
    // Forms with a byte register stop at bl, as in the test of registers.
    for (int a = 0; a < (form.text.find("%ab") != std::string::npos ? 4 : 8); a++) {
      add(form, a, {.base = edi, .displacement = -8});
      add(form, a, {.base = ebp, .displacement = 300, .index = esi, .scale = 3});
      add(form, a, {.symbol = {1}});
    }
  }
  for (int base = 0; base < 8; base++) {
    // The field for the symbol takes four bytes whatever the base, and it is shown as +0x0.
    add(forms[0], eax, {.base = base, .symbol = {1}});
    for (int index = 0; index < 8; index++) {
      // With ebp as base nothing is swapped, because the symbol needs the field anyway.
      if (index != esp) add(forms[0], eax, {.base = base, .index = index, .symbol = {1}});
    }
  }
  // An index without a base, expected as [ecx*4+0x0].
  add(forms[0], eax, {.index = ecx, .scale = 2, .symbol = {1}});
  encoded.expectTexts();
}

// Fields that refer to symbols are 0 in the code, so the disassembly can't tell whether the right
// symbol is meant. This compares the bytes and the relocations themselves.
TEST(X86Emitter, RefersToSymbols) {
  ObjectModule object;
  X86Emitter emitter{object};
  emitStoreImm(emitter, {.displacement = 600, .symbol = {7}}, 8, 1);
  emitCallRel32(emitter, {3});
  EXPECT_EQ(object.code, (Bytes{0x48, 0xc7, 0x05, 0, 0, 0, 0, 1, 0, 0, 0, 0xe8, 0, 0, 0, 0}));
  ASSERT_EQ(object.relocations.size(), 2u);
  // The processor counts from the end of the instruction, but the constant of 4 bytes still
  // follows the field, so the addend is 600 - 4 = 596.
  EXPECT_EQ(object.relocations[0], (ObjectRelocation{.offset = 3, .target = {7}, .addend = 596}));
  // The store takes 11 bytes and the opcode of the call one, which puts the field at 12.
  EXPECT_EQ(object.relocations[1], (ObjectRelocation{.offset = 12, .target = {3}}));

  ObjectModule object32;
  X86Emitter emitter32{object32, false};
  emitStoreImm(emitter32, {.base = eax, .displacement = 600, .symbol = {7}}, 4, 1);
  emitMovSymbol(emitter32, edi, {3});
  emitPushSymbol(emitter32, {3});
  EXPECT_EQ(object32.code,
            (Bytes{0xc7, 0x80, 0, 0, 0, 0, 1, 0, 0, 0, 0xbf, 0, 0, 0, 0, 0x68, 0, 0, 0, 0}));
  ASSERT_EQ(object32.relocations.size(), 3u);
  // An absolute address does not depend on where the instruction ends, so the addend stays 600
  // although a constant follows the field here too.
  EXPECT_EQ(object32.relocations[0],
            (ObjectRelocation{
                .offset = 2, .kind = RelocationKind::Absolute32, .target = {7}, .addend = 600}));
  // The store takes 10 bytes and the move 5, so the push begins at 15 and its field at 16.
  EXPECT_EQ(object32.relocations[2],
            (ObjectRelocation{.offset = 16, .kind = RelocationKind::Absolute32, .target = {3}}));
}

// Tests the `emitPadding` that fills a given number of bytes which may be run, unlike the one for
// an emitter, which appends a byte that ends the program.
TEST(X86Emitter, PadsWithInstructionsThatDoNothing) {
  Bytes code;
  // The runs stand one behind the other, so a single disassembly reads all 120 bytes. A count of 0
  // must add nothing.
  for (int64_t count = 0; count < 16; count++) {
    size_t before = code.size();
    emitPadding(code, count);
    EXPECT_EQ(int64_t(code.size() - before), count);
  }
  for (const std::string& line : disassemble(code, disassembler(true))) {
    // objdump writes the nop of two bytes as an exchange of ax with itself.
    EXPECT_TRUE(line.find("nop") != std::string::npos || line == "xchg ax,ax") << line;
  }
  // Emptied so that the index below counts from the start of the long run.
  code.clear();
  emitPadding(code, 31);
  EXPECT_EQ(code.size(), 31u);
  // A long run is jumped over instead of executed. The second byte is the distance, counted from
  // behind the jump of 2 bytes: 31 - 2 = 29.
  EXPECT_EQ(code[1], 29);
}

}  // namespace rung
