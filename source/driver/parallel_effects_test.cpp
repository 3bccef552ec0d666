/*
 * Checks that the effect analysis notices a parameter list being changed after it has passed
 * through containers, outcomes, weak references or calls. One generated program holds a function
 * for each entry of the table and calls each from a parallel loop, where all iterations share one
 * list. The first test expects an error for each function, then compares the operations used there
 * with the facts of all built-in operations, so that the table stays complete. The second looks at
 * where the notes of an error stop.
 */
#include <gtest/gtest.h>

#include "driver/test_programs.h"
#include "ir/flow_reports.h"

namespace rung {
namespace {

/// Bodies of functions that hand `list` on and change it where it comes out. A "|" ends a line.
constexpr std::string_view ways[] = {
    "rows = [list; 2]|rows[1].push(n)",
    "rows = [[n]; 2]|rows.fill(list)|rows[1].push(n)",
    "rows = [list; 2]|rows.get(0).or_default([n]).push(n)",
    "rows = [list]|rows.pop().push(n)",
    "rows = [list, [n]]|rows.remove_at(0).push(n)",
    "rows = [[n]]|rows.insert(0, list)|rows[0].push(n)",
    "rows = [[n]]|rows.push(list)|rows.get(1).or_default([n]).push(n)",
    "rows = [list]|if row := rows.get(0):|    row.push(n)",
    "rows = [list]|rows.copy()[0].push(n)",
    "rows = [list]|for row in rows:|    row.push(n)",
    "rows = [n: list]|if row := rows.get(n):|    row.push(n)",
    "rows = [n: [n]]|rows[n] = list|rows.values()[0].push(n)",
    "rows = [n: list]|rows.copy()[n].push(n)",
    "rows = [n: list]|for key, row in rows.entries():|    row.push(key)",
    "pair = (n, list)|pair[1].push(n)",
    "best = null([int])|best = list|best.or_fail(\"none\").push(n)",
    "best = success(list)|if row := best.value():|    row.push(n)",
    "box = &Box()|weak = @Box|weak = box|box.list = list|if found := weak:|    found.list.push(n)",
    "boxes = pool(Box)|boxes.get().list = list|for box in boxes:|    box.list.push(n)",
    "box = &Box()|box.list = list|Ways.inside(box).numbers().push(n)",
};

/// No list gets through these, a parallel loop refuses them in any case, or only the optimiser
/// makes them.
constexpr BuiltinOperation otherOperations[] = {
    BuiltinOperation::ListMin,        BuiltinOperation::ListMax,
    BuiltinOperation::ArrayMin,       BuiltinOperation::ArrayMax,
    BuiltinOperation::MapKeys,        BuiltinOperation::MapEntry,
    BuiltinOperation::OutcomeFailure, BuiltinOperation::TaskStart,
    BuiltinOperation::ChannelSend,    BuiltinOperation::ChannelTryReceive,
    BuiltinOperation::ChannelReceive, BuiltinOperation::LoopChunk,
    BuiltinOperation::LoopEndChunk,   BuiltinOperation::LoopGroup,
    BuiltinOperation::LoopEndGroup,   BuiltinOperation::MapRenew,
    BuiltinOperation::MapAdd,         BuiltinOperation::StringFit,
};

// Builds the source text from the table. Entry 0 becomes "way0(n=int, list=[int]) -> int:" with
// the lines "rows = [list; 2]", "rows[1].push(n)" and "return n", and the main program gets
// "parallel [Ways.way0(i, list) for i in range(9)]". The number in the name ties an error to its
// entry.
std::string programOfWays() {
  std::string functions;
  std::string calls;
  for (size_t i = 0; i < std::size(ways); i++) {
    functions += joinTexts("    way", i, "(n=int, list=[int]) -> int:\n        ");
    // A "|" becomes a line break and the eight spaces of a function body. Blocks inside an entry
    // bring four more of their own, as in "|    row.push(n)".
    for (char letter : ways[i]) functions += letter == '|' ? "\n        " : std::string(1, letter);
    functions += "\n        return n\n";
    calls += joinTexts("        parallel [Ways.way", i, "(i, list) for i in range(9)]\n");
  }
  return joinTexts(R"(interface Numbers:
    numbers() -> [int]

Box(Numbers):
    public list = [int]
    numbers() -> [int]:
        return self.list

Ways:
    inside(numbers=Numbers) -> Numbers:
        return numbers
)",
                   functions, "\nMain:\n    init(args=[string]):\n        list = [0]\n", calls);
}

// Lowers the text and reports its effects without the optimiser. A fatal assertion leaves only
// this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE to stop as well.
void reportEffects(TestProgram& test, std::string_view text) {
  test.context.target = {.platform = Platform::Linux, .architecture = Architecture::X64};
  ASSERT_TRUE(test.lowerText(text)) << test.firstError();
  FlowState flow(test.program, test.context);
  computeFlowSummaries(flow);
  // The same summaries serve as present and lasting ones, since the whole program is at hand.
  reportFlowEffects(flow, flow);
}

TEST(ParallelEffects, FollowAListThroughEveryOperation) {
  TestProgram test;
  ASSERT_NO_FATAL_FAILURE(reportEffects(test, programOfWays()));
  // A set, because only the presence of each message matters, not its order or how often it comes.
  Set<std::string> errors;
  for (const Diagnostic& diagnostic : test.diagnostics.diagnostics) errors.add(diagnostic.message);
  for (size_t i = 0; i < std::size(ways); i++) {
    EXPECT_TRUE(errors.contains(joinTexts("Ways.way", i, " changes parameter 'list'"))) << ways[i];
  }

  // A new operation that hands something on needs a way of its own.
  Set<BuiltinOperation> used;
  for (const IrFunction& function : test.program.functions) {
    // Operations in library modules do not count: the table itself must use them.
    if (!test.context.modules[function.module].isMain) continue;
    for (Id<IrBlock> block : function.blocks) {
      for (Id<IrNode> id : test.program.blocks[block].nodes) {
        const IrNode& node = test.program.nodes[id];
        if (node.kind == IrNodeKind::Builtin) used.add(node.builtin);
      }
    }
  }
  for (BuiltinOperation operation : otherOperations) used.add(operation);
  // Walks the enumeration by number, so its values must run from 0 to Last without gaps.
  for (int i = 0; i <= int(BuiltinOperation::Last); i++) {
    const OperationFacts& facts = operationFacts(BuiltinOperation(i));
    // An operation matters when its facts say that it takes something or that its result comes
    // from somewhere. It must then occur in the generated program or be listed among the
    // exceptions.
    bool handsOn = facts.takes != 0 || facts.source != OperationSource::Nowhere;
    EXPECT_TRUE(!handsOn || used.contains(BuiltinOperation(i))) << facts.text;
  }
}

TEST(ParallelEffects, AreFollowedToTheLibraryAndNoFurther) {
  TestProgram test;
  ASSERT_NO_FATAL_FAILURE(reportEffects(test, R"(from random import Random

Dice:
    numbers = Random(1)
    roll(sides=int) -> int:
        return self.numbers.below(sides)

Main:
    init(args=[string]):
        dice = Dice()
        parallel [dice.roll(sides) for sides in range(1, 9)]
)"));
  ASSERT_EQ(test.diagnostics.errorCount, 1);
  const std::string& notes = test.diagnostics.diagnostics[{0}].notes;
  EXPECT_NE(notes.find("/main.rg:6, which changes it\nnote: "), std::string::npos) << notes;
}

}  // namespace
}  // namespace rung
