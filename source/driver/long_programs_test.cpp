/*
 * Feeds very long or deeply nested generated programs to the checks and pins the outcome. The
 * first test sends three programs through firstErrorOf, which lowers the text, runs the IR checks,
 * then the flow reports, and compares the first error. The second lowers one huge expression and
 * looks at the parameters that lowering leaves in the context.
 */
#include <gtest/gtest.h>

#include "driver/test_programs.h"
#include "ir/flow_reports.h"
#include "ir/ir_check.h"
#include "platform/platform.h"

namespace rung {
namespace {

std::string repeated(std::string_view text, int count) {
  std::string result;
  for (int i = 0; i < count; i++) result += text;
  return result;
}

/// Variables that hand their value on to the next one in each round of a loop.
std::string chain(int count) {
  std::string result = joinTexts("        for _ in range(", count, "):\n");
  // Counting down makes each variable take the value its neighbour had before the round, so a
  // value moves one step per round. For count 3 the body is v2 = v1, then v1 = v0; counting up
  // would carry v0 to the end in a single round.
  for (int i = count - 1; i > 0; i--) result += joinTexts("            v", i, " = v", i - 1, '\n');
  return result;
}

/// The first error of a program that the checks must not lose track of.
std::string firstErrorOf(std::string_view text) {
  TestProgram test;
  test.context.target = {.platform = Platform::Linux, .architecture = Architecture::X64};
  if (!test.lowerText(text)) return test.firstError();
  AnalysisState analysis(test.program, test.context);
  checkIr(analysis);
  FlowState flow(test.program, test.context);
  computeFlowSummaries(flow);
  reportFlowEffects(flow, flow);
  return test.firstError();
}

}  // namespace

TEST(LongPrograms, AreCheckedToTheirEnd) {
  constexpr int count = 100;
  // For a count of 2 this gives [[Item(); 1]; 1], arrays nested as deep as the count.
  std::string array = joinTexts(repeated("[", count), "Item()", repeated("; 1]", count));
  EXPECT_EQ(firstErrorOf(joinTexts(R"(interface Store:
    fill()

Item:
    text = "a"
    change(store=Store):
        store.fill()
        self.text += "b"

Box(Store):
    items = [)",
                                   array, R"(]
    fill():
        self.items.push()",
                                   array, R"()
    work():
        self.items[0])",
                                   repeated("[0]", count), R"(.change(self)

Main:
    init(args=[string]):
        Box().work()
)"))
                .substr(0, 35),
            "this call works on an element of a ");

  std::string parts;
  std::string items;
  for (int i = 0; i < count; i++) {
    parts += joinTexts("        v", i, " = null(Part)\n");
    // v0 gets no line here because work sets it from its parameter.
    if (i > 0) items += joinTexts("        v", i, " = &Item()\n");
  }
  // v0 takes box at the end of round 1, so v99 holds it only after round 100, the last one.
  EXPECT_EQ(firstErrorOf(joinTexts(R"(interface Part:
    size() -> int

Box(Part):
    public part = null(Part)
    size() -> int:
        return 1
    destroy():
        pass

Main:
    init(args=[string]):
        box = &Box()
)",
                                   parts, chain(count),
                                   "            v0 = box\n        box.part = v", count - 1, '\n')),
            "this value cannot go into a field of Box");

  // Here v0 is set before the loop, so the item reaches v99 in round 99 of 100.
  EXPECT_EQ(firstErrorOf(joinTexts(R"(Item:
    public text = ""

Main:
    work(item=&Item, i=int) -> int:
        v0 = item
)",
                                   items, chain(count), "        v", count - 1, R"(.text = "a"
        return i

    init(args=[string]):
        item = &Item()
        parallel [self.work(item, i) for i in range(9)]
)")),
            "Main.work changes parameter 'item'");
}

/// A task keeps the object that its block uses, however deep in an expression.
TEST(LongPrograms, KeepWhatTasksRead) {
  TestProgram test;
  test.context.target = {.platform = Platform::Linux, .architecture = Architecture::X64};
  std::string text = joinTexts(R"(Item:
    public count = 1

Main:
    run(item=&Item):
        start:
            print(item.count)",
                               repeated(" + 1", 5000), R"()

    init(args=[string]):
        item = Item()
        self.run(&item)
)");
  // The 5000 additions make a very deep expression, so lowering runs on a stack of 1 << 30 bytes,
  // which is 1 GiB.
  ASSERT_TRUE(platform::runOnLargeStack(size_t(1) << 30, [&] { return test.lowerText(text); }))
      << test.firstError();
  // Without this flag the test would also pass if no parameter were named item.
  bool isFound = false;
  for (const Parameter& parameter : test.context.parameters) {
    if (parameter.name != "item") continue;
    isFound = true;
    EXPECT_FALSE(parameter.isReadOnly);
  }
  EXPECT_TRUE(isFound);
}

}  // namespace rung
