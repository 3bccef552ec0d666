/*
 * Checks the bytes of the x64 emitter by letting objdump read them back and comparing its text
 * with a text written by hand. Tables pair such a text with a function that emits the instruction,
 * and loops run them over registers and addresses. `Encoded` gathers the code and the expected
 * texts side by side, filling the operands into the placeholders, and compares the two in a single
 * run at the end. Relocations and padding have tests of their own, because the text of objdump
 * does not cover them here.
 */
#include "x86/x64_emitter.h"

#include <gtest/gtest.h>

#include <functional>

#include "codegen/disassembly.h"
#include "support/text.h"

namespace rung {
namespace {

// The expected texts depend on these options: Intel syntax puts the destination first and writes
// sizes as `QWORD PTR`. Other options would change the text of nearly every form.
constexpr std::string_view disassembler = "objdump -m i386:x86-64 -M intel";

// --- Names as objdump writes them ---

std::string hex(int64_t value) {
  // The longest result has 2 + 16 characters and the final zero. A negative value comes out as its
  // 64-bit pattern, so -8 gives 0xfffffffffffffff8; callers that want a minus sign have to write
  // it themselves.
  char text[32];
  snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(value));
  return text;
}

/// `width`: q, d, w or b for 64 to 8 bits, x for the float registers.
std::string registerName(int number, char width) {
  // The order follows the numbers in `X64Register`, so the number is the index. Only 0 to 7 get
  // this far for integer registers, as those from r8 up are named by their number.
  static constexpr const char* names[] = {"ax", "cx", "dx", "bx", "sp", "bp", "si", "di"};
  if (width == 'x') return joinTexts("xmm", number);
  // Here the width is a suffix, and 64 bits have none: 9 gives r9, r9d, r9w or r9b.
  if (number >= 8) return joinTexts('r', number, width == 'q' ? "" : std::string(1, width));
  std::string name = names[number];
  if (width == 'q') return "r" + name;
  if (width == 'd') return "e" + name;
  if (width == 'w') return name;
  // The first four drop their second letter, so ax becomes al, while sp becomes spl. The latter
  // four need a REX prefix: without one, the same register numbers mean ah, ch, dh and bh, and the
  // text would differ.
  return number < 4 ? name.substr(0, 1) + 'l' : name + 'l';
}

// Builds the address as objdump prints it, with the parts in the order base, index, displacement.
// A symbol hides all of them: its field in the code stays zero until it is linked, and the
// displacement goes into the relocation, which `RefersToSymbols` checks.
std::string memoryName(const X64Memory& memory) {
  if (memory.symbol) return "[rip+0x0]";
  std::string text = '[' + registerName(memory.base, 'q');
  // -1 stands for no index. The scale is an exponent, so 3 is written as `*8`, and 0 still as
  // `*1`.
  if (memory.index >= 0) {
    text += joinTexts('+', registerName(memory.index, 'q'), '*', 1 << memory.scale);
  }
  int displacement = memory.displacement;
  // The encoding of rbp or r13 as a base without a displacement has another meaning, so a zero
  // byte has to follow and objdump shows it: `[r13+0x0]`, but `[rsi]`. Masking with 7 catches
  // both, as 13 & 7 is 5, the number of rbp.
  bool isWritten = displacement != 0 || (memory.base & 7) == rbp;
  // The sign is split off before `hex`, which would print the whole 64-bit pattern: -129 becomes
  // `-0x81`.
  if (isWritten) text += displacement < 0 ? '-' + hex(-displacement) : '+' + hex(displacement);
  return text + ']';
}

// --- The forms ---

/// In the texts, %aq is operand a as a register of 64 bits, %m the memory operand, %n the address
/// behind the instruction.
struct Form {
  // The letter after %a or %b is a width for `registerName`. So %ax is operand a as a float
  // register, such as xmm0, and not the register ax.
  std::string text;
  // Gets both numbers even if the text names one or none of them; such a function ignores the
  // rest.
  std::function<void(X64Emitter&, int a, int b)> emit;
};
// The same for instructions with an operand in memory, which %m stands for. There is one register
// at most, always a, whether it is read or written.
struct MemoryForm {
  std::string text;
  std::function<void(X64Emitter&, int a, const X64Memory&)> emit;
};

constexpr std::pair<X64Alu, const char*> aluOperations[] = {
    {X64Alu::Add, "add"},      {X64Alu::Or, "or"},   {X64Alu::And, "and"},
    {X64Alu::Subtract, "sub"}, {X64Alu::Xor, "xor"}, {X64Alu::Compare, "cmp"}};
constexpr std::pair<X64Shift, const char*> shifts[] = {
    {X64Shift::Left, "shl"}, {X64Shift::LogicalRight, "shr"}, {X64Shift::ArithmeticRight, "sar"}};
constexpr std::pair<X64Group3, const char*> group3Operations[] = {
    {X64Group3::Not, "not"},      {X64Group3::Negate, "neg"},
    {X64Group3::Multiply, "mul"}, {X64Group3::SignedMultiply, "imul"},
    {X64Group3::Divide, "div"},   {X64Group3::SignedDivide, "idiv"}};
// The names are the suffixes that cmov, set and j have in common. objdump knows several names for
// some conditions, so these have to be the ones it prints, such as `e` and not `z`.
constexpr std::pair<X64Condition, const char*> conditions[] = {
    {X64Condition::Overflow, "o"},      {X64Condition::Below, "b"},
    {X64Condition::AboveOrEqual, "ae"}, {X64Condition::Equal, "e"},
    {X64Condition::NotEqual, "ne"},     {X64Condition::BelowOrEqual, "be"},
    {X64Condition::Above, "a"},         {X64Condition::Sign, "s"},
    {X64Condition::Parity, "p"},        {X64Condition::NoParity, "np"},
    {X64Condition::Less, "l"},          {X64Condition::GreaterOrEqual, "ge"},
    {X64Condition::LessOrEqual, "le"},  {X64Condition::Greater, "g"}};
// `Convert` is absent because its name does not end in a plain ss or sd: cvtss2sd and cvtsd2ss
// stand in the list of `registerForms`.
constexpr std::pair<X64Sse, const char*> sseOperations[] = {{X64Sse::SquareRoot, "sqrt"},
                                                            {X64Sse::Add, "add"},
                                                            {X64Sse::Multiply, "mul"},
                                                            {X64Sse::Subtract, "sub"},
                                                            {X64Sse::Divide, "div"}};

// Lists single instructions first and then adds families from the tables above. The constants sit
// where the encoding has to change.
std::vector<Form> registerForms() {
  // For `emitMovImm`, 0 becomes an xor, which unlike mov changes the flags; 0xffffffff fits the
  // 32-bit move, which clears the upper half; INT32_MIN fits a constant that is sign-extended; one
  // less, or 0x100000000, needs all 64 bits. `emitTestImm` is expected to test just the low byte
  // for 128, even with `wide`, but the whole register for 256. Jumps and calls still have a zero
  // distance, so they lead to %n.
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
      {"imul %aq,%bq", [](auto& e, int a, int b) { emitImulRegReg(e, a, b); }},
      {"imul %aq,%bq,0x3e8", [](auto& e, int a, int b) { emitImulImm(e, a, b, 1000); }},
      {"imul %aq,%bq,0xfffffffffffffffd", [](auto& e, int a, int b) { emitImulImm(e, a, b, -3); }},
      {"mov %aq,%bq", [](auto& e, int a, int b) { emitMovRegReg(e, a, b); }},
      {"xor %ad,%ad", [](auto& e, int a, int) { emitMovImm(e, a, 0); }},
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
      {"mov %aq,QWORD PTR fs:0xfffffffffffffff8",
       [](auto& e, int a, int) { emitSegmentLoad(e, a, X64Segment::Fs, -8); }},
      {"mov QWORD PTR gs:0x28,%aq",
       [](auto& e, int a, int) { emitSegmentStore(e, a, X64Segment::Gs, 0x28); }},
      {"rep movs BYTE PTR es:[rdi],BYTE PTR ds:[rsi]", [](auto& e, int, int) { emitRepMovsb(e); }},
      {"rep stos BYTE PTR es:[rdi],al", [](auto& e, int, int) { emitRepStosb(e); }},
      {"mfence", [](auto& e, int, int) { emitMfence(e); }},
      {"pause", [](auto& e, int, int) { emitPause(e); }},
      {"syscall", [](auto& e, int, int) { emitSyscall(e); }},
      {"call %n", [](auto& e, int, int) { emitCallRel32(e, {1}); }},
      {"call QWORD PTR [rip+0x0]", [](auto& e, int, int) { emitCallMemRip(e, {1}); }},
      {"call %aq", [](auto& e, int a, int) { emitCallReg(e, a); }},
      {"jmp %n", [](auto& e, int, int) { emitJmpSymbol(e, {1}); }},
      {"jmp %n", [](auto& e, int, int) { emitJmpRel32(e); }},
      {"jmp %aq", [](auto& e, int a, int) { emitJmpReg(e, a); }},
      {"lea %aq,[rip+0x0]", [](auto& e, int a, int) { emitLeaRel32(e, a); }},
      {"ret", [](auto& e, int, int) { emitRet(e); }},
      {"ud2", [](auto& e, int, int) { emitUd2(e); }},
      {"cvtss2sd %ax,%bx",
       [](auto& e, int a, int b) { emitSseArith(e, X64Sse::Convert, a, b, 4); }},
      {"cvtsd2ss %ax,%bx",
       [](auto& e, int a, int b) { emitSseArith(e, X64Sse::Convert, a, b, 8); }},
      {"ucomiss %ax,%bx", [](auto& e, int a, int b) { emitUcomis(e, a, b, 4); }},
      {"ucomisd %ax,%bx", [](auto& e, int a, int b) { emitUcomis(e, a, b, 8); }},
      {"cvtsi2ss %ax,%bq", [](auto& e, int a, int b) { emitCvtIntToFloat(e, a, b, 4); }},
      {"cvtsi2sd %ax,%bq", [](auto& e, int a, int b) { emitCvtIntToFloat(e, a, b, 8); }},
      {"cvttss2si %aq,%bx", [](auto& e, int a, int b) { emitCvttFloatToInt(e, a, b, 4); }},
      {"cvttsd2si %aq,%bx", [](auto& e, int a, int b) { emitCvttFloatToInt(e, a, b, 8); }},
      {"movaps %ax,%bx", [](auto& e, int a, int b) { emitMovaps(e, a, b); }},
      {"xorps %ax,%bx", [](auto& e, int a, int b) { emitXorps(e, a, b); }},
      {"pcmpeqd %ax,%bx", [](auto& e, int a, int b) { emitPcmpeqd(e, a, b); }},
      {"pslld %ax,0x1f", [](auto& e, int a, int) { emitShiftXmm(e, a, 31, 4); }},
      {"psllq %ax,0x3f", [](auto& e, int a, int) { emitShiftXmm(e, a, 63, 8); }},
      {"movd %ax,%bd", [](auto& e, int a, int b) { emitMovGprToXmm(e, a, b, 4); }},
      {"movq %ax,%bq", [](auto& e, int a, int b) { emitMovGprToXmm(e, a, b, 8); }},
      {"movd %ad,%bx", [](auto& e, int a, int b) { emitMovXmmToGpr(e, a, b, 4); }},
      {"movq %aq,%bx", [](auto& e, int a, int b) { emitMovXmmToGpr(e, a, b, 8); }},
      {"roundss %ax,%bx,0xa", [](auto& e, int a, int b) { emitRound(e, a, b, 4, 10); }},
      {"roundsd %ax,%bx,0xb", [](auto& e, int a, int b) { emitRound(e, a, b, 8, 11); }},
  };
  for (const auto& [operation, operationName] : aluOperations) {
    // Puts the name of the operation before the operands, so `%aq,%bq` becomes `add %aq,%bq`.
    auto add = [&forms, name = operationName](const char* operands, auto emit) {
      forms.push_back({joinTexts(name, ' ', operands), emit});
    };
    // The functions in `forms` outlive this round of the loop, so they have to capture a copy by
    // value; a reference to this variable would dangle.
    X64Alu op = operation;
    add("%aq,%bq", [op](auto& e, int a, int b) { emitAluRegReg(e, op, a, b, true); });
    add("%ad,%bd", [op](auto& e, int a, int b) { emitAluRegReg(e, op, a, b, false); });
    // 127 is the largest constant that fits a sign-extended byte, and 128 and -129 are the first
    // ones outside on either side. Put into one byte, 128 would be read back as
    // 0xffffffffffffff80.
    add("%aq,0x7f", [op](auto& e, int a, int) { emitAluImm(e, op, a, 127, true); });
    add("%ad,0x7f", [op](auto& e, int a, int) { emitAluImm(e, op, a, 127, false); });
    // rax has a shorter form with a large constant, which is read as the same text.
    add("%aq,0x80", [op](auto& e, int a, int) { emitAluImm(e, op, a, 128, true); });
    add("%aq,0xffffffffffffff7f", [op](auto& e, int a, int) { emitAluImm(e, op, a, -129, true); });
  }
  for (const auto& [shift, name] : shifts) {
    X64Shift op = shift;
    forms.push_back(
        {joinTexts(name, " %aq,0x3"), [op](auto& e, int a, int) { emitShiftImm(e, op, a, 3); }});
    // The count is always in cl, so only the shifted register varies. It also runs through rcx
    // itself.
    forms.push_back(
        {joinTexts(name, " %ad,cl"), [op](auto& e, int a, int) { emitShiftCl(e, op, a, false); }});
    forms.push_back(
        {joinTexts(name, " %aq,cl"), [op](auto& e, int a, int) { emitShiftCl(e, op, a, true); }});
  }
  for (const auto& [operation, name] : group3Operations) {
    X64Group3 op = operation;
    // mul, imul, div and idiv also use rax and rdx, but objdump names only the operand that is
    // written in the instruction.
    forms.push_back(
        {joinTexts(name, " %aq"), [op](auto& e, int a, int) { emitGroup3(e, op, a, true); }});
    forms.push_back(
        {joinTexts(name, " %ad"), [op](auto& e, int a, int) { emitGroup3(e, op, a, false); }});
  }
  for (const auto& [condition, name] : conditions) {
    X64Condition cc = condition;
    forms.push_back({joinTexts("cmov", name, " %aq,%bq"),
                     [cc](auto& e, int a, int b) { emitCmovcc(e, cc, a, b); }});
    // The byte register runs through all 16, so this also covers spl, bpl, sil and dil, which need
    // their prefix.
    forms.push_back(
        {joinTexts("set", name, " %ab"), [cc](auto& e, int a, int) { emitSetcc(e, cc, a); }});
    // Without a patch the distance is zero, so the target is the next instruction, whatever the
    // condition.
    forms.push_back(
        {joinTexts('j', name, " %n"), [cc](auto& e, int, int) { emitJccRel32(e, cc); }});
  }
  for (const auto& [operation, name] : sseOperations) {
    X64Sse op = operation;
    // The size of 4 or 8 bytes chooses between ss and sd, and objdump shows it only in that
    // ending.
    forms.push_back({joinTexts(name, "ss %ax,%bx"),
                     [op](auto& e, int a, int b) { emitSseArith(e, op, a, b, 4); }});
    forms.push_back({joinTexts(name, "sd %ax,%bx"),
                     [op](auto& e, int a, int b) { emitSseArith(e, op, a, b, 8); }});
  }
  return forms;
}

// Lists the instructions with a memory operand. Loads have a as their destination and stores as
// their source; those with a constant ignore it.
std::vector<MemoryForm> memoryForms() {
  // The lea has to stay first: `EncodesMemoryAsTheDisassemblerReadsIt` takes `forms[0]` to go
  // through the addresses.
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
       [](auto& e, int a, auto& m) { emitCmovccMem(e, X64Condition::LessOrEqual, a, m); }},
      {"test QWORD PTR %m,%aq", [](auto& e, int a, auto& m) { emitTestMemReg(e, m, a); }},
      {"lock xadd QWORD PTR %m,%aq", [](auto& e, int a, auto& m) { emitLockXadd(e, m, a); }},
      {"lock cmpxchg QWORD PTR %m,%aq", [](auto& e, int a, auto& m) { emitLockCmpxchg(e, m, a); }},
      {"movss %ax,DWORD PTR %m", [](auto& e, int a, auto& m) { emitSseLoad(e, a, m, 4); }},
      {"movsd %ax,QWORD PTR %m", [](auto& e, int a, auto& m) { emitSseLoad(e, a, m, 8); }},
      {"movss DWORD PTR %m,%ax", [](auto& e, int a, auto& m) { emitSseStore(e, a, m, 4); }},
      {"movsd QWORD PTR %m,%ax", [](auto& e, int a, auto& m) { emitSseStore(e, a, m, 8); }},
      {"movups %ax,XMMWORD PTR %m", [](auto& e, int a, auto& m) { emitMovupsLoad(e, a, m); }},
      {"movups XMMWORD PTR %m,%ax", [](auto& e, int a, auto& m) { emitMovupsStore(e, a, m); }},
  };
  for (const auto& [operation, operationName] : aluOperations) {
    auto add = [&forms, name = operationName](const char* operands, auto emit) {
      forms.push_back({joinTexts(name, ' ', operands), emit});
    };
    X64Alu op = operation;
    add("%aq,QWORD PTR %m", [op](auto& e, int a, auto& m) { emitAluRegMem(e, op, a, m, true); });
    add("%ad,DWORD PTR %m", [op](auto& e, int a, auto& m) { emitAluRegMem(e, op, a, m, false); });
    // 127 fits a byte for every size. 128 does not, so its constant takes two bytes for a word and
    // four for the larger sizes; a wrong length would also spoil the instructions behind it.
    add("BYTE PTR %m,0x7f", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 127, 1); });
    add("WORD PTR %m,0x7f", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 127, 2); });
    add("WORD PTR %m,0x80", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 128, 2); });
    add("DWORD PTR %m,0x80", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 128, 4); });
    add("QWORD PTR %m,0x7f", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 127, 8); });
    add("QWORD PTR %m,0x80", [op](auto& e, int, auto& m) { emitAluMemImm(e, op, m, 128, 8); });
  }
  for (const auto& [operation, name] : sseOperations) {
    X64Sse op = operation;
    forms.push_back({joinTexts(name, "ss %ax,DWORD PTR %m"),
                     [op](auto& e, int a, auto& m) { emitSseArithMem(e, op, a, m, 4); }});
    forms.push_back({joinTexts(name, "sd %ax,QWORD PTR %m"),
                     [op](auto& e, int a, auto& m) { emitSseArithMem(e, op, a, m, 8); }});
  }
  return forms;
}

/// Collects code and the text that it has to have.
struct Encoded {
  // Has to stand before `emitter`, which keeps a reference to it. A copy of an `Encoded` would
  // still emit into the object of the first one.
  ObjectModule object{};
  X64Emitter emitter{object};
  // One text per instruction, in the order of the code, to match the lines of objdump by index.
  std::vector<std::string> texts{};

  // Emits one instruction and appends the text expected for it, with the placeholders replaced.
  // `emit` is called at once, so it may capture by reference.
  template <typename Emit>
  void add(std::string_view text, int a, int b, const X64Memory& memory, Emit emit) {
    int64_t before = emitter.position();
    // Has to come before the text is built, since %n needs the position behind the instruction.
    emit();
    // No bytes give no line of objdump, so a text here would shift all later comparisons by one.
    if (emitter.position() == before) return;  // a move of a register to itself
    std::string& expected = texts.emplace_back();
    for (size_t i = 0; i < text.size(); i++) {
      if (text[i] != '%') {
        expected += text[i];
        continue;
      }
      // %m and %n have one letter, registers two: for %bd with b = 9, this reads the b, the call
      // below reads the d, and the result is r9d.
      char what = text[++i];
      if (what == 'm') {
        expected += memoryName(memory);
      } else if (what == 'n') {
        // Positions count from the start of the code section, so this matches as long as the
        // disassembly starts at address 0.
        expected += hex(emitter.position());
      } else {
        expected += registerName(what == 'a' ? a : b, text[++i]);
      }
    }
  }

  // Disassembles everything at once instead of starting objdump for each instruction. Call it
  // once, after the last `add`.
  void expectTexts() {
    std::vector<std::string> lines = disassemble(object.code, disassembler);
    // Equal counts also keep `texts[i]` in range below.
    ASSERT_EQ(lines.size(), texts.size());
    // Stops at the first difference, because after an instruction of the wrong length the
    // following lines may be misread as well.
    for (size_t i = 0; i < lines.size(); i++) ASSERT_EQ(lines[i], texts[i]);
  }
};

}  // namespace

TEST(X64Emitter, EncodesRegistersAsTheDisassemblerReadsThem) {
  Encoded encoded;
  for (const Form& form : registerForms()) {
    bool hasA = form.text.find("%a") != std::string::npos;
    bool hasB = form.text.find("%b") != std::string::npos;
    // A form without an operand runs once for it, with 0. So `test %aq,%bq` gives 256
    // instructions, `push %aq` 16 and `ret` one.
    for (int a = 0; a < (hasA ? 16 : 1); a++) {
      for (int b = 0; b < (hasB ? 16 : 1); b++) {
        // The empty address is never printed, as these texts have no %m.
        encoded.add(form.text, a, b, {}, [&] { form.emit(encoded.emitter, a, b); });
      }
    }
  }
  encoded.expectTexts();
}

TEST(X64Emitter, EncodesMemoryAsTheDisassemblerReadsIt) {
  Encoded encoded;
  std::vector<MemoryForm> forms = memoryForms();
  auto add = [&encoded](const MemoryForm& form, int a, const X64Memory& memory) {
    encoded.add(form.text, a, 0, memory, [&] { form.emit(encoded.emitter, a, memory); });
  };
  for (const MemoryForm& form : forms) {
    for (int a = 0; a < 16; a++) {
      // One address for each kind of encoding: a bare base, an extended base with a displacement
      // of one byte, an extended index with a scale of 8 and a displacement of four bytes, and a
      // symbol. More would multiply with every form and register.
      for (const X64Memory& memory :
           {X64Memory{.base = rsi}, X64Memory{.base = r9, .displacement = -8},
            X64Memory{.base = rbp, .displacement = 300, .index = r14, .scale = 3},
            X64Memory{.symbol = {1}}}) {
        add(form, a, memory);
      }
    }
  }
  // Every address once.
  for (int base = 0; base < 16; base++) {
    // Zero may need no field, 127 and -128 are the limits of one byte, and 128 and -129 need four.
    // The bases include rsp and r12, which need an extra byte for the address, and rbp and r13,
    // which need a displacement even for 0.
    for (int displacement : {0, 1, 127, -128, 128, -129}) {
      add(forms[0], rax, {.base = base, .displacement = displacement});
      for (int index = 0; index < 16; index++) {
        // In the encoding, its number in the place of the index means that there is none. r12
        // shares the low bits but differs by its prefix, so it is allowed.
        if (index == rsp) continue;  // cannot be an index
        // Derives the scale from the registers, so that all four occur without another loop: base
        // 5 and index 14 give 19 % 4 = 3, written as `*8`.
        add(forms[0], rax, {base, displacement, index, (base + index) % 4});
      }
    }
  }
  encoded.expectTexts();
}

TEST(X64Emitter, RefersToSymbols) {
  ObjectModule object;
  X64Emitter emitter{object};
  // The constant stands behind the field of the address, which is the case where the addend needs
  // a correction.
  emitStoreImm(emitter, {.displacement = 600, .symbol = {7}}, 8, 1);
  emitCallRel32(emitter, {3});
  // Both address fields are zero, at offsets 3 and 12; the values to fill in are found only in the
  // relocations.
  EXPECT_EQ(object.code, (Bytes{0x48, 0xc7, 0x05, 0, 0, 0, 0, 1, 0, 0, 0, 0xe8, 0, 0, 0, 0}));
  ASSERT_EQ(object.relocations.size(), 2u);
  // The processor counts from the end of the instruction at 11, but the field ends at 7. The 4
  // bytes of the constant between them are taken off the displacement: 600 - 4 = 596.
  EXPECT_EQ(object.relocations[0], (ObjectRelocation{.offset = 3, .target = {7}, .addend = 596}));
  // The field of a call ends with the instruction, so nothing has to be taken off.
  EXPECT_EQ(object.relocations[1], (ObjectRelocation{.offset = 12, .target = {3}}));
}

TEST(X64Emitter, PadsWithInstructionsThatDoNothing) {
  Bytes code;
  // The paddings of 0 to 15 bytes follow each other in one buffer, so each length is measured by
  // itself and all are disassembled together below.
  for (int64_t count = 0; count < 16; count++) {
    size_t before = code.size();
    emitPadding(code, count);
    EXPECT_EQ(int64_t(code.size() - before), count);
  }
  for (const std::string& line : disassemble(code, disassembler)) {
    // objdump prints longer forms as `nop` with operands, and the two-byte one as `xchg ax,ax`.
    EXPECT_TRUE(line.find("nop") != std::string::npos || line == "xchg ax,ax") << line;
  }
  code.clear();
  emitPadding(code, 31);
  EXPECT_EQ(code.size(), 31u);
  // 31 - 2 = 29 is the distance that a short jump of two bytes needs to land right behind the
  // padding, so the processor need not run through a long row of nops.
  EXPECT_EQ(code[1], 29);
}

}  // namespace rung
