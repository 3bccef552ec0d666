#include "x86/x64_emitter.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

struct EncodedInstruction {
  const char* text;  // as objdump writes it
  void (*emit)(X64Emitter&);
};

/// The instructions that an independent disassembler reads in the code, blanks made single.
std::vector<std::string> disassemble(const Bytes& code) {
  std::string folder =
      platform::createPrivateDirectory(platform::temporaryDirectory(), "encoder-test-");
  platform::writeWholeFile(folder + "/code", textOf(code), platform::WriteMode::Plain);
  std::string command =
      joinTexts("objdump -D -b binary -m i386:x86-64 -M intel --no-show-raw-insn ", folder,
                "/code > ", folder, "/text");
  EXPECT_EQ(system(command.c_str()), 0);
  std::string text = platform::readWholeFile(folder + "/text").value_or("");
  platform::deleteTree(folder);
  std::vector<std::string> lines;
  size_t at = text.find("<.data>:\n");
  for (at = text.find('\n', at) + 1; at < text.size();) {
    size_t end = text.find('\n', at);
    std::string line;
    for (char c : text.substr(text.find('\t', at) + 1, end - text.find('\t', at) - 1)) {
      bool isBlank = c == ' ' || c == '\t';
      if (!isBlank || (!line.empty() && line.back() != ' ')) line += isBlank ? ' ' : c;
    }
    while (line.ends_with(' ')) line.pop_back();
    lines.push_back(line.substr(0, line.find(" #")));
    at = end + 1;
  }
  return lines;
}

constexpr EncodedInstruction instructions[] = {
    {"add rax,r9", [](X64Emitter& e) { emitAluRegRegX64(e, X64Alu::Add, rax, r9, true); }},
    {"xor r12d,ecx", [](X64Emitter& e) { emitAluRegRegX64(e, X64Alu::Xor, r12, rcx, false); }},
    {"sub rsp,0x7f", [](X64Emitter& e) { emitAluImmX64(e, X64Alu::Subtract, rsp, 127, true); }},
    {"cmp r8,0x80", [](X64Emitter& e) { emitAluImmX64(e, X64Alu::Compare, r8, 128, true); }},
    {"and rbp,0xffffffffffffff7f",
     [](X64Emitter& e) { emitAluImmX64(e, X64Alu::And, rbp, -129, true); }},
    {"cmp rsp,QWORD PTR [r11+0x258]",
     [](X64Emitter& e) {
       emitAluRegMemX64(e, X64Alu::Compare, rsp, {.base = r11, .displacement = 600}, true);
     }},
    {"add QWORD PTR [rax],0x1",
     [](X64Emitter& e) { emitAluMemImmX64(e, X64Alu::Add, {.base = rax}, 1, 8); }},
    {"add WORD PTR [rax],0x1234",
     [](X64Emitter& e) { emitAluMemImmX64(e, X64Alu::Add, {.base = rax}, 0x1234, 2); }},
    {"add BYTE PTR [r13+0x0],0xff",
     [](X64Emitter& e) { emitAluMemImmX64(e, X64Alu::Add, {.base = r13}, -1, 1); }},
    {"test r10,rbx", [](X64Emitter& e) { emitTestRegRegX64(e, r10, rbx, true); }},
    {"test sil,sil", [](X64Emitter& e) { emitTestByteRegX64(e, rsi); }},
    {"test dil,0x80", [](X64Emitter& e) { emitTestImmX64(e, rdi, 128, true); }},
    {"test r9,0x100", [](X64Emitter& e) { emitTestImmX64(e, r9, 256, true); }},
    {"idiv rcx", [](X64Emitter& e) { emitGroup3X64(e, X64Group3::SignedDivide, rcx, true); }},
    {"not r15", [](X64Emitter& e) { emitGroup3X64(e, X64Group3::Not, r15, true); }},
    {"shl rdx,0x3", [](X64Emitter& e) { emitShiftImmX64(e, X64Shift::Left, rdx, 3); }},
    {"sar r8d,cl", [](X64Emitter& e) { emitShiftClX64(e, X64Shift::ArithmeticRight, r8, false); }},
    {"imul r9,rsi", [](X64Emitter& e) { emitImulRegRegX64(e, r9, rsi); }},
    {"imul rbx,r14,0x3e8", [](X64Emitter& e) { emitImulImmX64(e, rbx, r14, 1000); }},
    {"imul rbx,rbx,0xfffffffffffffffd", [](X64Emitter& e) { emitImulImmX64(e, rbx, rbx, -3); }},
    {"mov r13,rsp", [](X64Emitter& e) { emitMovRegRegX64(e, r13, rsp); }},
    {"xor r9d,r9d", [](X64Emitter& e) { emitMovImmX64(e, r9, 0); }},
    {"mov eax,0xffffffff", [](X64Emitter& e) { emitMovImmX64(e, rax, 0xffffffff); }},
    {"mov rax,0xffffffffffffffff", [](X64Emitter& e) { emitMovImmX64(e, rax, -1); }},
    {"movabs r10,0x100000000", [](X64Emitter& e) { emitMovImmX64(e, r10, 0x100000000); }},
    {"movsx rax,sil", [](X64Emitter& e) { emitExtendRegX64(e, rax, rsi, 1, true); }},
    {"movzx r8d,cl", [](X64Emitter& e) { emitExtendRegX64(e, r8, rcx, 1, false); }},
    {"movsx r9,ax", [](X64Emitter& e) { emitExtendRegX64(e, r9, rax, 2, true); }},
    {"movsxd rdx,edi", [](X64Emitter& e) { emitExtendRegX64(e, rdx, rdi, 4, true); }},
    {"mov edx,r11d", [](X64Emitter& e) { emitExtendRegX64(e, rdx, r11, 4, false); }},
    {"cmovge rax,r12",
     [](X64Emitter& e) { emitCmovccX64(e, X64Condition::GreaterOrEqual, rax, r12); }},
    {"setne bpl", [](X64Emitter& e) { emitSetccX64(e, X64Condition::NotEqual, rbp); }},
    {"movzx ecx,BYTE PTR [rdx+rax*1]",
     [](X64Emitter& e) { emitLoadX64(e, rcx, {.base = rdx, .index = rax}, 1); }},
    {"movsxd r9,DWORD PTR [r12+r14*4-0x80]",
     [](X64Emitter& e) {
       emitLoadX64(e, r9, {.base = r12, .displacement = -128, .index = r14, .scale = 2}, 4, true);
     }},
    {"mov rax,QWORD PTR [rsp+0x80]",
     [](X64Emitter& e) { emitLoadX64(e, rax, {.base = rsp, .displacement = 128}, 8); }},
    {"mov BYTE PTR [rbp+0x0],sil", [](X64Emitter& e) { emitStoreX64(e, rsi, {.base = rbp}, 1); }},
    {"mov WORD PTR [r8],r9w", [](X64Emitter& e) { emitStoreX64(e, r9, {.base = r8}, 2); }},
    {"mov DWORD PTR [rcx],0xfffffffe",
     [](X64Emitter& e) { emitStoreImmX64(e, {.base = rcx}, 4, -2); }},
    {"mov QWORD PTR [rcx+r8*8],0x5",
     [](X64Emitter& e) { emitStoreImmX64(e, {.base = rcx, .index = r8, .scale = 3}, 8, 5); }},
    {"lea rdi,[rbx+r13*2+0x10]",
     [](X64Emitter& e) {
       emitLeaX64(e, rdi, {.base = rbx, .displacement = 16, .index = r13, .scale = 1});
     }},
    {"push r15", [](X64Emitter& e) { emitPushX64(e, r15); }},
    {"pop rbx", [](X64Emitter& e) { emitPopX64(e, rbx); }},
    {"call r10", [](X64Emitter& e) { emitCallRegX64(e, r10); }},
    {"jmp rax", [](X64Emitter& e) { emitJmpRegX64(e, rax); }},
    {"ud2", [](X64Emitter& e) { emitUd2(e); }},
    {"movss xmm9,DWORD PTR [rax]", [](X64Emitter& e) { emitSseLoadX64(e, 9, {.base = rax}, 4); }},
    {"movsd QWORD PTR [r10],xmm3", [](X64Emitter& e) { emitSseStoreX64(e, 3, {.base = r10}, 8); }},
    {"divsd xmm8,xmm1", [](X64Emitter& e) { emitSseArithX64(e, X64Sse::Divide, 8, 1, 8); }},
    {"addss xmm0,DWORD PTR [rbp-0x8]",
     [](X64Emitter& e) {
       emitSseArithMemX64(e, X64Sse::Add, 0, {.base = rbp, .displacement = -8}, 4);
     }},
    {"ucomisd xmm2,xmm10", [](X64Emitter& e) { emitUcomisX64(e, 2, 10, 8); }},
    {"cvtsi2sd xmm4,r9", [](X64Emitter& e) { emitCvtIntToFloatX64(e, 4, r9, 8); }},
    {"cvttss2si r8,xmm5", [](X64Emitter& e) { emitCvttFloatToIntX64(e, r8, 5, 4); }},
    {"movaps xmm15,xmm0", [](X64Emitter& e) { emitMovapsX64(e, 15, 0); }},
    {"movq xmm1,r11", [](X64Emitter& e) { emitMovGprToXmmX64(e, 1, r11, 8); }},
    {"movd eax,xmm12", [](X64Emitter& e) { emitMovXmmToGprX64(e, rax, 12, 4); }},
    {"roundsd xmm1,xmm9,0x9", [](X64Emitter& e) { emitRoundX64(e, 1, 9, 8, 9); }},
    {"movups XMMWORD PTR [rsp+0x90],xmm15",
     [](X64Emitter& e) { emitMovupsStoreX64(e, 15, {.base = rsp, .displacement = 144}); }},
};

}  // namespace

TEST(X64Emitter, EncodesWhatTheDisassemblerReads) {
  ObjectModule object;
  X64Emitter emitter{object};
  for (const EncodedInstruction& instruction : instructions) instruction.emit(emitter);
  std::vector<std::string> lines = disassemble(object.code);
  ASSERT_EQ(lines.size(), std::size(instructions));
  for (size_t i = 0; i < lines.size(); i++) EXPECT_EQ(lines[i], instructions[i].text);
}

TEST(X64Emitter, RefersToSymbols) {
  ObjectModule object;
  X64Emitter emitter{object};
  emitStoreImmX64(emitter, {.displacement = 600, .symbol = {7}}, 8, 1);
  emitCallRel32X64(emitter, {3});
  EXPECT_EQ(object.code, (Bytes{0x48, 0xc7, 0x05, 0, 0, 0, 0, 1, 0, 0, 0, 0xe8, 0, 0, 0, 0}));
  ASSERT_EQ(object.relocations.size(), 2u);
  EXPECT_EQ(object.relocations[0], (ObjectRelocation{.offset = 3, .target = {7}, .addend = 596}));
  EXPECT_EQ(object.relocations[1], (ObjectRelocation{.offset = 12, .target = {3}}));
}

TEST(X64Emitter, PadsWithInstructionsThatDoNothing) {
  Bytes code;
  for (int64_t count = 0; count < 16; count++) {
    size_t before = code.size();
    emitPadding(code, count);
    EXPECT_EQ(int64_t(code.size() - before), count);
  }
  for (const std::string& line : disassemble(code)) {
    EXPECT_TRUE(line.find("nop") != std::string::npos || line == "xchg ax,ax") << line;
  }
  code.clear();
  emitPadding(code, 31);
  EXPECT_EQ(code.size(), 31u);
  EXPECT_EQ(code[1], 29);
}

}  // namespace rung
