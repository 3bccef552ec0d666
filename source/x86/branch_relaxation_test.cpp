#include "x86/branch_relaxation.h"

#include <gtest/gtest.h>

#include "x86/emitter.h"

namespace rung {
namespace {

/// Code of one function under construction: fillers stand for other instructions.
struct Code {
  ObjectModule object{};
  X86Emitter emitter{object};

  void fill(int64_t count) { object.code.insert(object.code.end(), size_t(count), 0x90); }
  void alignLoop(bool keepsEndWhole = false) {
    emitter.alignmentPoints.push_back({emitter.position(), 32, keepsEndWhole});
    emitPadding(object.code, (32 - emitter.position() % 32) % 32);
  }
  void land(int64_t field) { patchRel32(emitter, field, emitter.position()); }
  CodeShift relax(int64_t start = 0) {
    return relaxBranches(object, start, emitter.jumpFixups, emitter.alignmentPoints);
  }
  /// Where the short jump at the position leads.
  int64_t shortTarget(int64_t at) const { return at + 2 + int8_t(object.code[size_t(at + 1)]); }
};

}  // namespace

TEST(BranchRelaxation, ShortensJumpsThatReach) {
  const struct {
    const char* name;
    bool isForward;
    bool isConditional;
    int64_t between;
    int64_t size;
  } cases[] = {
      {"forward, at the limit", true, false, 127, 2},
      {"forward, behind it", true, false, 128, 5},
      {"backward, at the limit", false, true, 126, 2},
      {"backward, behind it", false, true, 127, 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Code code;
    if (!c.isForward) code.fill(c.between);
    int64_t field = c.isConditional ? emitJccRel32(code.emitter, X86Condition::Less)
                                    : emitJmpRel32(code.emitter);
    if (c.isForward) code.fill(c.between);
    patchRel32(code.emitter, field, c.isForward ? code.emitter.position() : 0);
    code.relax();
    EXPECT_EQ(code.emitter.position(), c.between + c.size);
  }
}

TEST(BranchRelaxation, ShortJumpsBringOthersIntoReach) {
  Code code;
  int64_t outer = emitJmpRel32(code.emitter);
  int64_t inner = emitJccRel32(code.emitter, X86Condition::Equal);
  code.fill(125);
  code.land(inner);
  code.land(outer);
  code.relax();
  EXPECT_EQ(code.emitter.position(), 2 + 2 + 125);
  EXPECT_EQ(code.object.code[0], 0xeb);
  EXPECT_EQ(code.shortTarget(0), code.emitter.position());
}

TEST(BranchRelaxation, ShortLoopsLieInOneLine) {
  for (int64_t before = 0; before < 40; before++) {
    SCOPED_TRACE(before);
    Code code;
    int64_t jump = emitJmpRel32(code.emitter);
    code.fill(before);
    code.land(jump);
    int64_t skip = emitJccRel32(code.emitter, X86Condition::Equal);
    code.alignLoop();
    int64_t loop = code.emitter.position();
    code.land(skip);
    code.object.code.push_back(0xcc);  // marks the loop
    patchRel32(code.emitter, emitJmpRel32(code.emitter), loop);
    CodeShift shift = code.relax();
    int64_t moved = loop - shift.beforeTarget(loop);
    EXPECT_EQ(moved / 32, (moved + 2) / 32);
    EXPECT_EQ(code.object.code[size_t(moved)], 0xcc);
    EXPECT_EQ(code.shortTarget(2 + before), moved);
    EXPECT_EQ(code.shortTarget(moved + 1), moved);
  }
}

TEST(BranchRelaxation, KeepsTheEndOfShortLoopsInOneLine) {
  for (int64_t before = 0; before < 64; before++) {
    for (int64_t size = 7; size < 100; size++) {
      Code code;
      code.fill(before);
      code.alignLoop(true);
      int64_t loop = code.emitter.position();
      code.fill(size);
      patchRel32(code.emitter, emitJccRel32(code.emitter, X86Condition::Less), loop);
      code.relax();
      int64_t end = code.emitter.position();
      EXPECT_EQ((end - size - 2) % 32, 0) << before << " " << size;
      EXPECT_EQ((end - 9) / 64, (end - 1) / 64) << before << " " << size;
    }
  }
}

TEST(BranchRelaxation, CountsPaddingAsLongAsItCanBecome) {
  // The jump would reach, but not if the padding grew to 31 bytes.
  Code code;
  int64_t jump = emitJmpRel32(code.emitter);
  code.fill(27);
  code.alignLoop();
  code.fill(97);
  code.land(jump);
  code.relax();
  EXPECT_EQ(code.object.code[0], 0xe9);
}

TEST(BranchRelaxation, MovesWhatRefersToTheCode) {
  Code code;
  code.fill(20);  // of the function before, whose rows stay
  addRelocation(code.object, {.offset = 4, .target = {1}});
  code.object.callSites.push_back({.offset = 8});
  int64_t start = code.emitter.position();
  int64_t jump = emitJmpRel32(code.emitter);
  emitCallRel32(code.emitter, {1});
  code.object.callSites.push_back({.offset = code.emitter.position()});
  code.land(jump);
  code.relax(start);
  ASSERT_EQ(code.object.relocations.size(), 2u);
  EXPECT_EQ(code.object.relocations[0].offset, 4);
  EXPECT_EQ(code.object.relocations[1].offset, start + 3);
  EXPECT_EQ(code.object.callSites[0].offset, 8);
  EXPECT_EQ(code.object.callSites[1].offset, start + 7);
}

}  // namespace rung
