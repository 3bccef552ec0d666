#include <gtest/gtest.h>

#include "driver/test_programs.h"
#include "ir/ir_check.h"
#include "iropt/ir_optimizer.h"
#include "lir/low_ir_listing.h"
#include "lir/low_ir_verifier.h"
#include "lir/lower/module_lowering.h"
#include "lir/lower/reachability.h"
#include "liropt/lir_optimizer.h"

namespace rung {
namespace {

/// How often the text stands in the listing of a function; -1 when there is no such function.
int countInListing(const LowIrModule& module, std::string_view function, std::string_view text) {
  for (const LirFunction& row : module.functions) {
    if (row.linkName.view() != joinTexts("app_main_", function)) continue;
    int count = 0;
    for (Id<LirBlock> block : row.blocks) {
      for (Id<LirNode> node : module.blocks[block].nodes) {
        count += lirPrintNode(module, node).find(text) != std::string::npos;
      }
    }
    return count;
  }
  return -1;
}

const LirFunction* findBody(const LowIrModule& module, std::string_view name) {
  for (const LirFunction& row : module.functions) {
    if (row.linkName == name && !row.blocks.empty()) return &row;
  }
  return nullptr;
}

/// A test program as the optimiser gets it. Its own functions stay even when they are inlined.
void lowerProgramOf(std::string_view name, LowIrModule& module) {
  TestProgram test;
  test.context.target = {
      .platform = Platform::Linux, .architecture = Architecture::X64, .optimize = true};
  std::string path = joinTexts("/", name, "/main.rg");
  for (const std::string& program : listTestPrograms()) {
    if (program.ends_with(path)) path = program;
  }
  ASSERT_TRUE(test.lower(path, false, true)) << test.firstError();
  AnalysisState analysis(test.program, test.context);
  checkIr(analysis);
  foldDecidedBranches(test.context, test.program);
  optimizeIr(test.context, test.program);
  CodegenState state = newCodegenState(test.context, test.program, module);
  generateLirModule(state);
  for (LirFunction& function : module.functions) {
    function.keep |= function.linkName.view().starts_with("app_main_");
  }
}

}  // namespace

/// What the passes make of functions that were written to show them.
TEST(OptimizedListing, ShowsEachPass) {
  struct Case {
    const char* function;
    const char* text;
    int before;
    int after;
  };
  const struct {
    const char* program;
    std::vector<Case> cases;
  } programs[] = {
      {"appending_loops",
       {
           // Short texts are written in place, also in loops with several ways back.
           {"Main_fences", "store i16 11565,", 0, 1},
           {"Main_skipped", "store i16 31096,", 0, 1},
           {"Main_shifted", "trunc i8", 0, 1},
           // So are numbers, also where two texts grow.
           {"Main_listed", ", 5243", 0, 3},
           // A loop that counts asks once for all the room that it needs.
           {"Main_squares", "rt_list_reserve", 0, 1},
           {"Main_halves", "rt_list_push", 2, 0},
           {"Main_doubled", "rt_list_reserve", 0, 0},
           {"Main_signs", "rt_list_push", 3, 0},
           // It fills the room at once when it pushes the same bytes in each round.
           {"Main_repeated", "intrinsic none fill", 0, 3},
           {"Main_columns", "intrinsic none fill", 0, 2},
           // Letters wait in a buffer until it is full, the loop ends or the text is used.
           {"Main_numeral", "rt_string_put_in_front", 0, 5},
           {"Main_fields", "rt_string_put_behind", 0, 5},
       }},
      // One call for the sine and the cosine of an angle.
      {"arithmetic",
       {{"Main_init", "rt_math_sine_pair", 0, 3},
        {"Floats_turn", "rt_math_sine_pair", 0, 1},
        {"Floats_turn", "rt_math_cos", 3, 1}}},
      // Links go on to the next place as they are.
      {"lifetimes", {{"Ring_turn", "= or i64", 2, 0}}},
      // Bytes that make a number are read at once.
      {"machine_code", {{"Reader_little", "load i8", 8, 0}, {"Reader_gap", "load i8", 8, 4}}},
      // An optional number of few bits needs no memory.
      {"optional_values", {{"Main_sum_of_small", "slot", 21, 0}}},
      // The parts of a small record go through loops apart from each other.
      {"records", {{"Main_last_dot", "or i64", 0, 0}}},
      // Whoever asks whether a key is there need not search for its value.
      {"maps", {{"Maps_repeated_searches", "rt_map_find_text", 7, 3}}},
      // What goes from row to row by what stands in them asks for a copy of the rows.
      {"matchers", {{"Automaton_run", "rt_flatten_rows", 0, 1}}},
      // The parts of all sums in a function take turns in one slot.
      {"strings",
       {{"Main_nested", "slot 64 align", 0, 0},
        {"Main_nested", "slot 96 align", 1, 3},
        // What is only joined or appended is written where it goes.
        {"Labels_time_Appended", "rt_string_append", 1, 1},
        // Of a long function only one form has the code.
        {"Labels_formula", "Labels_formula_Appended", 1, 1},
        // What may be kept leaves the room behind in which it grew.
        {"Main_grown", "rt_string_fit", 1, 1}}},
      // A list that begins with several elements gets them without a call for each.
      {"lists", {{"Lists_literals", "rt_list_push8", 30, 18}}},
      // A function that another one calls in two places, and nobody else, stands there. One that
      // texts come back to asks once whether they are plain.
      {"matchers",
       {{"Terms_product", "Terms_factor", 2, 0},
        {"Main_here", "rt_string", 3, 0},
        // Two functions that call each other become one that calls itself.
        {"Main_here", "Main_star", 1, 0}}},
      // Letters of ASCII are told by their numbers.
      {"text_edges",
       {{"Choice_letters", "rt_string_contains_char", 9, 1},
        // Nor does it take a call to look for a known text at the end of another one, or a new text
        // for each part that is only read.
        {"Searches_ends", "rt_string_starts_with", 5, 0},
        {"Searches_ends", "rt_string_ends_with", 5, 0},
        {"Searches_sum", "rt_string_next_part", 0, 0}}},
      // No element of a list lies in a field, and a truth value in memory is a number already.
      {"steady_fields", {{"Sheet_number", "load i64", 21, 2}, {"Sheet_spread", "select", 0, 0}}},
      // Short arrays are filled in place, and what a loop goes through need not be counted.
      {"full_arrays", {{"Short_Value", "array_fill", 0, 0}}},
      {"written_lists", {{"Main_count", "release", 0, 0}}},
      {"optimised_code",
       {
           // Calls through an interface with one or two records behind it.
           {"Main_areas", "call_value", 1, 0},
           {"Main_legs", "call_value", 1, 0},
           // A new object whose fields are all written at once.
           {"Vector_New", "rt_object_alloc", 2, 0},
           // Small choices, without a jump.
           {"Main_limited", "branch", 4, 2},
           {"Main_halves", "branch", 5, 2},
           {"Main_nearest", "select", 0, 2},
           // Both ends of a range are one test.
           {"Ranges_place", "icmp", 8, 4},
           // A table tells letters apart, and a test whether they are in it.
           {"Ranges_kind", "icmp", 11, 1},
           {"Ranges_kind", "branch", 8, 0},
           // Records inside records, and parts of them, are values.
           {"Vector_plus", "copy", 2, 0},
           {"Board_sum", "copy", 0, 0},
           {"Main_corners", "copy", 0, 0},
           {"Picture_light", "slot", 31, 0},
           // Only the outer loop is left, and no index needs a check.
           {"Matrix_times", "icmp slt", 3, 1},
           {"Matrix_times", "icmp ult", 3, 0},
           // Compares branch where they are made.
           {"Main_late", "phi i8", 0, 0},
           // A field is read once, whatever a choice has left in it.
           {"Ball_move", "load f64", 36, 2},
           // Rounds without a call have a loop of their own, with a test of its own.
           {"Rows_search", "icmp slt", 6, 2},
           // One check before a copy of the loop without any.
           {"Main_turned", "icmp ult", 4, 3},
           // A search reads each element once, so it need not branch.
           {"Main_oldest", "select", 0, 4},
           // The same for indexes that the loop chooses.
           {"Main_ring", "icmp ult", 3, 6},
           // One division for quotient and remainder, and none for a second constant remainder.
           {"Main_parts", "srem", 2, 1},
           // The highest index is tested for all, up to the next output.
           {"Main_corners_of", "icmp", 5, 2},
           // A step is tested once, and again for each place only when that fails.
           {"Main_stepped", "icmp ule", 0, 1},
           // Neighbours share the divisions for their rows and columns.
           {"Main_nearby", "srem", 2, 6},
           // Divisions in a chain wait for no sign when no number is negative.
           {"Main_chain", "urem", 0, 1},
           // A plain text has a loop of its own, in which a counter of letters is that of the loop.
           {"Main_counted", "phi i64", 0, 9},
           // The header of a text is read once, before the loop.
           {"Main_gaps", "load i64", 24, 3},
           // So is the place in it that an object keeps, and then each letter once in a round.
           {"Scanner_number", "load i64", 12, 4},
           {"Scanner_number", "load i8", 2, 1},
           {"Main_signs_of", "rt_string_equals", 2, 0},
           // Where something was taken out there is room, and the length stays in a register.
           {"Calculator_run", "rt_list_push", 3, 2},
           {"Calculator_run", "load i64", 46, 17},
           {"Main_exchanged", "rt_list_push", 1, 0},
           {"Main_perhaps_exchanged", "rt_list_push", 1, 1},
           // Nobody can guess the way through a heap or a tree.
           {"Main_descend", "select i64", 0, 1},
           {"Main_place_of", "select i64", 0, 1},
           // Digits are easy to guess, numbers above a limit are not.
           {"Main_digits_of", "select", 0, 0},
           {"Main_bright_ones", "select", 0, 1},
           // Steps that never change are data, or numbers where their loop has become short.
           {"Main_blurred", "rt_constants_", 0, 2},
           {"Main_blurred", "icmp slt", 4, 1},
           {"Main_around", "rt_constants_", 0, 0},
           // All ways of a choice store together, and without a jump.
           {"Main_marks_of", "store i8", 18, 3},
       }},
      {"text_rests",
       {
           // What only loses letters in front stays whole, also where it is handed on.
           {"Main_numbers", "rt_string_keep_part", 0, 0},
           {"Main_matches_Rest", "rt_string_slice", 0, 0},
           {"Main_after", "rt_string_keep_part", 1, 1},
       }},
  };
  for (const auto& [program, cases] : programs) {
    LowIrModule module;
    lowerProgramOf(program, module);
    for (const Case& c : cases) {
      EXPECT_EQ(countInListing(module, c.function, c.text), c.before) << c.function << c.text;
    }
    runLirOptimizer(module, {});
    EXPECT_EQ(verifyLowIr(module), "");
    for (const Case& c : cases) {
      EXPECT_EQ(countInListing(module, c.function, c.text), c.after) << c.function << c.text;
    }
  }
}

/// Two neighbouring floats in one register, where the processor has them.
TEST(OptimizedListing, PairsFloats) {
  LowIrModule module;
  lowerProgramOf("optimised_code", module);
  runLirOptimizer(module, {.groupsValues = true});
  EXPECT_EQ(verifyLowIr(module), "");
  EXPECT_EQ(countInListing(module, "Matrix_times", "fmul 2xf64"), 8);
  EXPECT_EQ(countInListing(module, "Matrix_times", "fmul f64"), 0);
  EXPECT_EQ(countInListing(module, "Matrix_times", "store 2xf64"), 2);
  EXPECT_EQ(countInListing(module, "Main_product", "fmul 2xf64"), 1);
}

/// Fields that only go from place to place go together, and lists lend their records.
TEST(OptimizedListing, JoinsPassedFields) {
  for (bool hasPairs : {false, true}) {
    SCOPED_TRACE(hasPairs);
    LowIrModule module;
    lowerProgramOf("records_in_lists", module);
    runLirOptimizer(module, {.groupsValues = hasPairs});
    EXPECT_EQ(verifyLowIr(module), "");
    EXPECT_EQ(countInListing(module, "Main_sort", "store i32"), 2);
    EXPECT_EQ(countInListing(module, "Main_sort", "store i64"), hasPairs ? 1 : 7);
    EXPECT_EQ(countInListing(module, "Main_sort", "store 2xf64"), hasPairs ? 3 : 0);
    // Only the results of the four calls, not what these are given.
    EXPECT_EQ(countInListing(module, "Main_steps", "copy"), 4);
  }
}

/// Four or two numbers of 32 bits in one register.
TEST(OptimizedListing, GroupsShortNumbers) {
  LowIrModule module;
  lowerProgramOf("neighbours", module);
  runLirOptimizer(module, {.groupsValues = true});
  EXPECT_EQ(verifyLowIr(module), "");
  for (const char* operation : {"each mul 4x32", "each xor 4x32", "each lshr 4x32", "fdiv 2x32"}) {
    EXPECT_EQ(countInListing(module, "Main_init", operation), 1) << operation;
  }
  EXPECT_EQ(countInListing(module, "Main_init", "fmul 4x32"), 20);
}

/// A program has no code for sockets, callbacks or hosts that it never deals with.
TEST(OptimizedListing, LeavesOutWhatWaitsForNothing) {
  for (bool hasSockets : {false, true}) {
    SCOPED_TRACE(hasSockets);
    LowIrModule module;
    lowerProgramOf(hasSockets ? "sockets" : "many_tasks", module);
    for (const char* name : {"rt_Runtime_wait_for_sockets", "rt_Runtime_rt_elements_check",
                             "rt_Runtime_time_to_rest"}) {
      EXPECT_NE(findBody(module, name), nullptr) << name;
    }
    runLirOptimizer(module, {});
    EXPECT_EQ(verifyLowIr(module), "");
    EXPECT_EQ(findBody(module, "rt_Runtime_wait_for_sockets") != nullptr, hasSockets);
    EXPECT_EQ(findBody(module, "rt_Runtime_rt_elements_check"), nullptr);
    EXPECT_EQ(findBody(module, "rt_Runtime_time_to_rest"), nullptr);
  }
}

/// What runs once at most is better short than fast.
TEST(OptimizedListing, TellsRareFunctions) {
  LowIrModule module;
  lowerProgramOf("many_tasks", module);
  runLirOptimizer(module, {});
  const std::pair<const char*, bool> functions[] = {
      {"rt_Runtime_rt_fail", true},
      {"rt_Runtime_inflate", true},
      {"rt_Runtime_rt_fiber_suspend", false},
      {"rt_Runtime_set_capacity", false},
      {"rt_entry", false},
      {"app_main_Main_init", false},
  };
  for (auto [name, isRare] : functions) {
    SCOPED_TRACE(name);
    const LirFunction* function = findBody(module, name);
    ASSERT_NE(function, nullptr);
    EXPECT_EQ(function->isRare, isRare);
  }
}

}  // namespace rung
