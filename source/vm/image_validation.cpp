/*
 * Checks that the tables and the code of a program image agree with each other and describes the
 * first problem found; an empty text means there was none. `validateProgramImage` runs three
 * passes over one `ValidationState`, whose marks hold a byte of `WordMark` bits for each code
 * word. `checkTables` tests what needs no walk through the code, `checkCode` walks the
 * instructions and sets the marks, and `checkSites` compares the finished marks with the lists of
 * the image. The order matters, since later passes index with positions that earlier ones have
 * found to be in range.
 */
#include <algorithm>

#include "support/text.h"
#include "vm/bytecode_opcode.h"
#include "vm/host_functions.h"
#include "vm/program_image.h"

namespace rung {

namespace {

/// As many as a frame has slots: the callee finds its arguments in its first slots.
constexpr int64_t maximumArguments = maximumFrameBytes / 8;

/// What is known of a code word.
enum WordMark : uint8_t {
  Start = 1,            // begins an instruction
  ConstantValue = 2,    // the value of a `Constant`
  ListedTarget = 4,     // `jumpTargetSites` names it
  UsedTarget = 8,       // an instruction jumps to what it holds
  ListedFunction = 16,  // `functionRefSites` names it
  UsedFunction = 32,    // an instruction calls what it holds
};

struct ValidationState {
  const ProgramImage& image;
  std::vector<uint8_t> marks;  // for each code word

  int64_t codeSize() const { return int64_t(image.code.size()); }
  bool isPosition(int64_t position) const { return position >= 0 && position < codeSize(); }
  bool isFunction(int64_t index) const {
    return index >= 0 && index < int64_t(image.functions.size());
  }
  // `value` is an index only for a function entry; the two address kinds pass whatever it holds. A
  // kind outside the enumeration falls out of the switch and is refused.
  bool isFixup(const ImageFixup& fixup) const {
    switch (fixup.kind) {
      case ImageFixupKind::DataAddress:
      case ImageFixupKind::CodeAddress: return true;
      case ImageFixupKind::FunctionEntry: return isFunction(fixup.value);
    }
    return false;
  }
  uint8_t& markAt(int64_t position) { return marks[size_t(position)]; }
  // Like `markAt`, this does not test the position, so callers check it first. As a signed number,
  // a word with its top bit set turns negative and fails the range checks.
  int64_t wordAt(int64_t position) const { return int64_t(image.code[size_t(position)]); }
};

std::string checkTables(const ValidationState& state) {
  const ProgramImage& image = state.image;
  for (const ImageImport& import : image.imports) {
    if (import.library != hostLibrary && import.library != systemLibrary) {
      return joinTexts("unknown library '", import.library, "'");
    }
  }
  if (!state.isFunction(image.entryFunction)) return "the entry function does not exist";
  for (const ImageFunction& function : image.functions) {
    // A start of -1 is let through, and `checkSites` then skips the function.
    if (function.codeStart < -1 || function.codeStart >= state.codeSize() ||
        function.frameBytes < 0 || function.frameBytes > maximumFrameBytes ||
        function.objectBytes < 0 || function.objectBytes > maximumObjectBytes) {
      return "a function entry is invalid";
    }
  }
  for (const ImageFixup& fixup : image.dataFixups) {
    // A fix-up covers eight bytes. The size is made signed before the subtraction: with 4 bytes of
    // data the limit is -4 and no site passes, where an unsigned size would wrap around.
    if (fixup.site < 0 || fixup.site > int64_t(image.data.size()) - 8 || !state.isFixup(fixup)) {
      return "a data fix-up is invalid";
    }
  }
  return {};
}

/// Marks the raw words behind the instruction at `start` and checks what they hold.
std::string checkInstruction(ValidationState& state, int64_t start) {
  uint64_t word = state.image.code[size_t(start)];
  BytecodeOpcode opcode = opcodeOf(word);
  int64_t last = start + extraWordCount(word);
  // Lies behind the last word, so that the loop below has nothing to do unless a case sets an
  // earlier target.
  int64_t firstTarget = last + 1;
  switch (opcode) {
    case BytecodeOpcode::Constant: state.markAt(start + 1) |= ConstantValue; break;
    // The first raw word of a switch is no target; those from the second on are.
    case BytecodeOpcode::Switch: firstTarget = start + 2; break;
    case BytecodeOpcode::Select:
      if (uint64_t(state.wordAt(start + 1)) > 0xffff) {
        return joinTexts("a slot is invalid at ", start);
      }
      break;
    case BytecodeOpcode::Call:
      if (!(state.markAt(start + 1) & ListedFunction)) {
        return joinTexts("a call has no function at ", start);
      }
      state.markAt(start + 1) |= UsedFunction;
      [[fallthrough]];
    case BytecodeOpcode::CallValue:
      if (fieldA(word) > maximumArguments) return joinTexts("too many arguments at ", start);
      break;
    case BytecodeOpcode::CallImport:
      if (uint64_t(state.wordAt(start + 1)) >= state.image.imports.size()) {
        return joinTexts("an import does not exist at ", start);
      }
      break;
    default:
      if (isJump(opcode)) firstTarget = start + 1;
  }
  for (int64_t target = firstTarget; target <= last; target++) {
    // Together with the `UsedTarget` test in `checkSites`, this makes the listed sites and the
    // words that jumps use the same set.
    if (!(state.markAt(target) & ListedTarget)) {
      return joinTexts("a jump has no target at ", start);
    }
    state.markAt(target) |= UsedTarget;
  }
  return {};
}

std::string checkCode(ValidationState& state) {
  const ProgramImage& image = state.image;
  // Both lists are marked before the walk, because `checkInstruction` looks for these marks.
  for (int64_t site : image.jumpTargetSites) {
    if (!state.isPosition(site)) return "a jump target lies outside the code";
    state.markAt(site) |= ListedTarget;
  }
  for (int64_t site : image.functionRefSites) {
    if (!state.isPosition(site) || !state.isFunction(state.wordAt(site))) {
      return "a function reference is invalid";
    }
    state.markAt(site) |= ListedFunction;
  }
  for (int64_t start = 0; start < state.codeSize();) {
    uint64_t word = image.code[size_t(start)];
    // This also refuses the opcodes from `callWithTwo` on, which are numbered from this count
    // upwards.
    if (int(opcodeOf(word)) >= bytecodeOpcodeCount)
      return joinTexts("unknown instruction at ", start);
    int64_t next = start + extraWordCount(word) + 1;
    // Must come before `checkInstruction`, which reads the raw words without a test. In 11 words
    // of code, an instruction at 10 with one raw word has its successor at 12 and is cut off.
    if (next > state.codeSize()) return joinTexts("the instruction is cut off at ", start);
    state.markAt(start) |= Start;
    std::string problem = checkInstruction(state, start);
    if (!problem.empty()) return problem;
    start = next;
  }
  return {};
}

std::string checkSites(ValidationState& state) {
  const ProgramImage& image = state.image;
  for (int64_t site : image.jumpTargetSites) {
    if (!(state.markAt(site) & UsedTarget)) return "a jump target belongs to no jump";
    int64_t target = state.wordAt(site);
    // A jump may lead forward, so this test waits until the walk has marked the start of each
    // instruction.
    if (!state.isPosition(target) || !(state.markAt(target) & Start)) {
      return "a jump leads into the middle of an instruction";
    }
  }
  for (int64_t site : image.functionRefSites) {
    if (!(state.markAt(site) & UsedFunction)) return "a function reference belongs to no call";
  }
  for (const ImageFixup& fixup : image.codeFixups) {
    if (!state.isPosition(fixup.site) || !(state.markAt(fixup.site) & ConstantValue) ||
        !state.isFixup(fixup)) {
      return "a code fix-up is invalid";
    }
  }
  for (const ImageFunction& function : image.functions) {
    if (function.codeStart >= 0 && !(state.markAt(function.codeStart) & Start)) {
      return "a function begins in the middle of an instruction";
    }
  }
  return {};
}

}  // namespace

std::string validateProgramImage(const ProgramImage& image) {
  ValidationState state{image, std::vector<uint8_t>(image.code.size())};
  std::string problem = checkTables(state);
  if (problem.empty()) problem = checkCode(state);
  if (problem.empty()) problem = checkSites(state);
  return problem;
}

}  // namespace rung
