#include <gtest/gtest.h>

#include "driver/test_programs.h"
#include "ir/ir_check.h"
#include "ir/ir_listing.h"
#include "iropt/ir_optimizer.h"

namespace rung {

/// What each pass over reference counts leaves of a function that was written to show it.
TEST(ReferenceCounts, AreLeftOutWhereNobodyNeedsThem) {
  std::string path;
  for (const std::string& program : listTestPrograms()) {
    if (program.ends_with("/lifetimes/main.rg")) path = program;
  }
  TestProgram test;
  test.context.target = {.platform = Platform::Linux, .architecture = Architecture::X64};
  ASSERT_TRUE(test.lower(path, false, true)) << test.firstError();
  AnalysisState analysis(test.program, test.context);
  checkIr(analysis);
  auto listing = [&](std::string_view name) {
    for (Id<IrFunction> id : test.program.functions.ids()) {
      const IrFunction& function = test.program.functions[id];
      if (function.name == name && function.kind != IrFunctionKind::Destroy) {
        return printIrFunction(test.context, test.program, id);
      }
    }
    return std::string();
  };
  const struct {
    const char* function;
    const char* before;  // gone afterwards
    const char* after;   // not there before
  } cases[] = {
      {"Club.longest", "copy_retain", "load"},             // an element that its list keeps
      {"Club.total", "call Club.member", "load"},          // an accessor in place of its call
      {"Club.add", "copy_retain", "&Person owned"},        // callers hand their references on
      {"Ring.count", "release", "op87 borrowed"},          // an object behind a weak reference
      {"Ring.turn", "release", "op87 borrowed"},           // others come to know it meanwhile
      {"Diary.longest_gap", "copy_retain", "Entry view"},  // one element after the other
      {"Diary.swap", "release", "copy taken"},             // two elements change places
      {"Diary.exchange", "release", "copy taken"},
      {"Words.turned", "copy_retain", "copy"},  // two variables do
      {"Diary.sort", "release", "copy taken"},  // each element moves by one place
      {"Diary.add", "copy_retain", "Entry owned"},
      {"Diary.read_two", "call Diary.next", "Entry view"},
      {"Walker.turned", "copy_retain", "self: Walker owned"},  // records that a function gives back
      {"Walks.go", "release", "Walker owned"},
      {"Walks.extended", "retain", "string owned"},     // a text that grows from call to call
      {"Letters.end_word", "release", "string_renew"},  // one that is emptied and grows again
      {"Letters.bytes_before", "string_bytes", "string_byte %"},  // read where they stand
      {"Words.numbers", "map_set_word", "map_add"},  // the map has just been found to lack the key
      {"Club.enter", "copy_retain", "copy"},         // an object that its list keeps from the start
      {"Drawer", "list_new", "list_init_inline"},    // a list inside its object
  };
  std::vector<std::string> before;
  for (const auto& c : cases) before.push_back(listing(c.function));
  optimizeIr(test.context, test.program);
  rewriteFieldUpdates(test.context, test.program);
  size_t next = 0;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.function);
    std::string after = listing(c.function);
    EXPECT_NE(before[next++].find(c.before), std::string::npos);
    EXPECT_EQ(after.find(c.before), std::string::npos) << after;
    EXPECT_NE(after.find(c.after), std::string::npos) << after;
  }
}

}  // namespace rung
