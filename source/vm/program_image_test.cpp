/*
 * Checks that program images survive being written and read, and that damaged ones are refused.
 * Both tests start from soundImage, a small program that uses each table of the format. The damage
 * cases change one thing each and expect a matching message from validateProgramImage as well as a
 * refusal by readProgramImage.
 */
#include "vm/program_image.h"

#include <gtest/gtest.h>

#include "vm/bytecode_opcode.h"
#include "vm/host_functions.h"

namespace rung {
namespace {

/// Two functions: the first calls the second and jumps over a trap.
ProgramImage soundImage() {
  using enum BytecodeOpcode;
  ProgramImage image;
  image.platform = imagePlatform;
  image.architecture = imageArchitecture;
  // The numbers at the right are the position of the first word in each line. Several cases below
  // change words by position, so moving one here means adjusting them too.
  image.code = {bytecodeWord(Constant, 8), 0,                      // 0
                bytecodeWord(Call, 0, 1),  1, 8,                   // 2
                bytecodeWord(Jump),        8, bytecodeWord(Trap),  // 5
                bytecodeWord(Return, 0),                           // 8
                bytecodeWord(Return, 0)};                          // 9
  // Word 6 holds 8, the target of the jump, which leads past the trap at 7.
  image.jumpTargetSites = {6};
  // Word 3 holds 1, the index of "second".
  image.functionRefSites = {3};
  // Word 1 is the value of the constant. The kind defaults to DataAddress, so it becomes the
  // address of byte 8 of the data.
  image.codeFixups = {{.site = 1, .extra = 8}};
  // "outside" has no code. The parameter counts must be 0, because they are not stored and the
  // comparison after reading includes them.
  image.functions = {{0, 32, 0, "main", 0}, {9, 32, 16, "second", 0}, {-1, 0, 0, "outside", 0}};
  image.imports = {{std::string(hostLibrary), "vm_write"}};
  image.data.resize(16);
  // The word at byte 8 just fits into the 16 bytes of data; site 9 in a case below does not.
  image.dataFixups = {{8, ImageFixupKind::FunctionEntry, 1, 0}};
  return image;
}

}  // namespace

TEST(ProgramImageFile, GivesBackWhatWasWritten) {
  ProgramImage image = soundImage();
  EXPECT_EQ(validateProgramImage(image), "");
  std::optional<ProgramImage> copy = readProgramImage(writeProgramImage(image));
  ASSERT_TRUE(copy);
  EXPECT_EQ(*copy, image);
}

TEST(ProgramImageFile, RefusesDamage) {
  using enum BytecodeOpcode;
  // `problem` is a part of the expected message, and `damage` changes a fresh sound image.
  const struct {
    const char* problem;
    void (*damage)(ProgramImage&);
  } cases[] = {
      {"unknown library", [](ProgramImage& i) { i.imports[0].library = "libc"; }},
      {"the entry function", [](ProgramImage& i) { i.entryFunction = 3; }},
      {"a function entry", [](ProgramImage& i) { i.functions[1].frameBytes = 65537; }},
      {"a function begins", [](ProgramImage& i) { i.functions[1].codeStart = 4; }},
      {"a data fix-up", [](ProgramImage& i) { i.dataFixups[0].site = 9; }},
      {"a data fix-up", [](ProgramImage& i) { i.dataFixups[0].value = 3; }},
      {"a data fix-up", [](ProgramImage& i) { i.dataFixups[0].kind = ImageFixupKind(2); }},
      {"a jump target lies", [](ProgramImage& i) { i.jumpTargetSites[0] = 10; }},
      {"a jump target belongs", [](ProgramImage& i) { i.jumpTargetSites.push_back(1); }},
      {"a jump has no target", [](ProgramImage& i) { i.jumpTargetSites.clear(); }},
      {"a jump leads", [](ProgramImage& i) { i.code[6] = 4; }},
      {"a function reference is", [](ProgramImage& i) { i.code[3] = 3; }},
      {"a call has no function", [](ProgramImage& i) { i.functionRefSites.clear(); }},
      {"a code fix-up", [](ProgramImage& i) { i.codeFixups[0].site = 4; }},
      {"unknown instruction at 9", [](ProgramImage& i) { i.code[9] = bytecodeOpcodeCount; }},
      {"cut off at 9", [](ProgramImage& i) { i.code[9] = bytecodeWord(Jump); }},
      {"cut off at 9", [](ProgramImage& i) { i.code[9] = bytecodeWideWord(Switch, 0, -1); }},
      {"an import does not exist",
       [](ProgramImage& i) {
         // Import 1 does not exist, as the only one has index 0.
         i.code.insert(i.code.end(), {bytecodeWord(CallImport), 1});
       }},
      {"too many arguments",
       [](ProgramImage& i) {
         i.code.push_back(bytecodeWord(CallValue, 0, 8193));
         // 8193 arguments need 2049 words of slots, four to a word. They are added so that the
         // count is at fault and not a cut-off instruction.
         i.code.resize(i.code.size() + 2049);
       }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.problem);
    ProgramImage image = soundImage();
    c.damage(image);
    EXPECT_NE(validateProgramImage(image).find(c.problem), std::string::npos)
        << validateProgramImage(image);
    EXPECT_FALSE(readProgramImage(writeProgramImage(image)));
  }
  Bytes bytes = writeProgramImage(soundImage());
  for (size_t length = 0; length < bytes.size(); length++) {
    // Every shorter beginning must be refused, from no bytes at all to all but the last, which
    // cuts into the entry function.
    EXPECT_FALSE(readProgramImage(std::span(bytes).first(length))) << length;
  }
}

}  // namespace rung
