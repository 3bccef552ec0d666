/*
 * Tests the IR on functions that are emitted by hand through the lowering's own helpers. `IrTest`
 * holds an empty program and a lowering state over it; `begin` opens a function, the emit calls
 * fill it, and then the listing, the verifier or the flow summaries read it from the same program.
 * Most tests run tables of cases, with the name or text of the case in the trace. The last two
 * need no program: they check plain functions over names and library files.
 */
#include <gtest/gtest.h>

#include <functional>

#include "ir/analysis_state.h"
#include "ir/emit.h"
#include "ir/flow_summaries.h"
#include "ir/foreign_libraries.h"
#include "ir/function_bodies.h"
#include "ir/ir_functions.h"
#include "ir/ir_listing.h"
#include "ir/ir_verifier.h"

namespace rung {
namespace {

/// Functions written by hand, without a program behind them.
struct IrTest : testing::Test {
  // Members are initialized in this order: the context needs the diagnostics, the state needs
  // context and program, and the module's record goes into the context.
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};
  IrProgram program;
  LoweringState state{context, program};
  Id<Module> module = addModuleRecord(context, Text("main"), {}, false);

  /// Opens a function with these parameters.
  void begin(std::initializer_list<Id<Type>> parameters, Id<Type> result) {
    Id<IrFunction> function =
        newIrFunction(program, Text("work"), Text("work"), module, IrFunctionKind::Ordinary);
    // Parameters come before anything else that makes a local, so they get %0, %1 and so on, and
    // the first emitted result gets the next number.
    for (Id<Type> type : parameters) addIrLocal(program, function, type, {});
    program.functions[function].parameterCount = int32_t(parameters.size());
    program.functions[function].resultType = result;
    beginFunctionBody(state, function, {}, {});
  }
  Id<Type> listOf(Id<Type> type) {
    return internType(context.types, {.kind = TypeKind::List, .first = type});
  }
  // Empty when the verifier finds nothing wrong.
  std::string fault() { return verifyIr(context, program); }
};

TEST_F(IrTest, ListsFunctionsReadably) {
  begin({intType, stringType}, intType);
  Id<IrLocal> half = emitFloatConstant(state, floatType, 0.5, {});
  // The listing cuts texts at 60 characters, counted before escaping: the first six, with quotes
  // and line break, and 54 of the 60 x.
  emitStringConstant(state, Text("a \"b\"\n" + std::string(60, 'x')), {});
  Id<IrLocal> sum = emitBinary(state, IrOperator::Add, intType, {0}, {0}, {});
  // Named only after it was made, yet the listing shows `%4:sum` at every use, since nodes refer
  // to the local by id.
  program.functions[state.function].locals[size_t(sum.index)].name = Text("sum");
  int32_t next = newBlock(state);
  // Both ways lead to b1, which the listing prints as they stand.
  emitBranch(state, emitCompare(state, IrOperator::Less, sum, {0}, {}), next, next, {});
  state.block = next;
  emitReturn(state, {sum}, {});
  // The return has ended b1, so the emitter opens b2, which no block leads to.
  emitZeroConstant(state, stringType, {});  // lands in a block of its own
  EXPECT_EQ(half, Id<IrLocal>{2});
  EXPECT_EQ(printIrFunction(context, program, state.function),
            "func work(%0: int, %1: string) -> int\n"
            "  locals\n"
            "    %2: float\n"
            "    %3: string\n"
            "    %4:sum: int\n"
            "    %5: bool\n"
            "    %6: string\n"
            "b0:\n"
            "    %2 = const float 0.5\n"
            "    %3 = const string \"a \\\"b\\\"\\n" +
                std::string(54, 'x') +
                "...\"\n"
                "    %4:sum = binary:add %0, %0\n"
                "    %5 = compare:lt %4:sum, %0\n"
                "    branch %5 ? b1 : b1\n"
                "b1:\n"
                "    return %4:sum\n"
                "b2:\n"
                "    %6 = const string zero\n"
                "\n");
}

TEST_F(IrTest, VerifierFollowsReferencesOnAllPaths) {
  Id<Type> list = listOf(stringType);
  // In all cases %0 is a borrowed string and %1 a borrowed list, and the first local that a case
  // makes is %2. An empty `fault` means that the verifier must accept the function.
  const struct {
    const char* name;
    std::string fault;
    std::function<void()> emit;
  } cases[] = {
      {"a copy that is released", "",
       [&] {
         Id<IrLocal> copy = emitCopy(state, {0}, {});
         emitReleaseIfRefCounted(state, copy, {});
         emitReturn(state, {}, {});
       }},
      {"a copy that is kept", "returns with a reference that is not released",
       [&] {
         emitCopy(state, {0}, {});
         emitReturn(state, {}, {});
       }},
      {"a parameter that is released", "releases a reference that the function does not hold",
       [&] {
         emitReleaseIfRefCounted(state, {0}, {});
         emitReturn(state, {}, {});
       }},
      {"an owned parameter that is released", "",
       [&] {
         // Covers position 0 only; the list in %1 lies past the end and stays borrowed.
         program.functions[state.function].ownedParameters = {true};
         emitReleaseIfRefCounted(state, {0}, {});
         emitReturn(state, {}, {});
       }},
      {"an owned parameter that is kept", "returns with a reference that is not released",
       [&] {
         program.functions[state.function].ownedParameters = {true};
         emitReturn(state, {}, {});
       }},
      {"a string constant, which is not counted", "",
       [&] {
         emitReleaseIfRefCounted(state, emitStringConstant(state, Text("a"), {}), {});
         emitReturn(state, {}, {});
       }},
      {"an element that is not counted", "hands on a reference that the function does not hold",
       [&] {
         // The push takes over the reference of the value, but %0 is only borrowed from the
         // caller.
         emitOperation(state, BuiltinOperation::ListPush, {}, {{1}, {0}}, {});
         emitReturn(state, {}, {});
       }},
      {"a use after the last release", "uses %2 after its last release",
       [&] {
         // A new list comes with a reference of its own. The release gives it up, so the clear
         // after it has nothing left to work on.
         Id<IrLocal> made = emitOperation(state, BuiltinOperation::ListNew, list, {}, {});
         emitReleaseIfRefCounted(state, made, {});
         emitOperation(state, BuiltinOperation::ListClear, {}, {made}, {});
         emitReturn(state, {}, {});
       }},
      {"a release on one of two ways", "leaves its block with a reference that nobody releases",
       [&] {
         // The join is reached with the reference still held from the entry block, and without it
         // from `releasing`. The constant condition doesn't help: both ways count.
         Id<IrLocal> copy = emitCopy(state, {0}, {});
         int32_t releasing = newBlock(state);
         int32_t join = newBlock(state);
         emitBranch(state, emitIntConstant(state, boolType, 1, {}), releasing, join, {});
         state.block = releasing;
         emitReleaseIfRefCounted(state, copy, {});
         emitJump(state, join, {});
         state.block = join;
         emitReturn(state, {}, {});
       }},
      {"a null that is not released", "",
       [&] {
         // The element comes with a reference only if there is one. The payload passes that same
         // reference on uncounted, so releasing it settles `found`; on the other way the value is
         // null and nothing is owed.
         Id<Type> type = nullableType(state, stringType);
         Id<IrLocal> found = emitOperation(state, BuiltinOperation::ListGet, type,
                                           {{1}, emitIntConstant(state, intType, 0, {})}, {});
         int32_t present = newBlock(state);
         int32_t absent = newBlock(state);
         emitBranch(state, emitHasValue(state, found, {}), present, absent, {});
         state.block = present;
         emitReleaseIfRefCounted(state, emitPayload(state, found, stringType, {}), {});
         emitReturn(state, {}, {});
         state.block = absent;
         emitReturn(state, {}, {});
       }},
      {"a jump out of the function", "jumps to a block that does not exist",
       [&] { emitJump(state, 7, {}); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The verifier reads the whole program, so the faulty function of the case before has to go.
    // Its nodes and blocks stay in their tables, but no function lists them any more.
    program.functions.clear();
    begin({stringType, list}, nothingType);
    c.emit();
    if (c.fault.empty()) {
      EXPECT_EQ(fault(), "");
    } else {
      // The message may say more than the expected words, such as where the fault is.
      EXPECT_NE(fault().find(c.fault), std::string::npos) << fault();
    }
  }
}

TEST_F(IrTest, EffectSummariesPassThroughText) {
  begin({intType, intType}, nothingType);
  emitReturn(state, {}, {});
  FlowState flow(program, context);
  computeFlowSummaries(flow);
  // Only exactly eleven numbers with single spaces between them fit. One fewer, one more, a
  // letter, a space at the end and the empty text are all refused.
  const struct {
    const char* text;
    bool fits;
  } cases[] = {{"1 2 3 4 5 10 11 6 7 8 9", true},    {"1 2 3 4 5 10 11 6 7 8", false},
               {"1 2 3 4 5 10 11 6 7 8 9 0", false}, {"1 2 3 4 5 x 11 6 7 8 9", false},
               {"1 2 3 4 5 10 11 6 7 8 9 ", false},  {"", false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(parseFlowSummary(flow, state.function, c.text), c.fits);
  }
  // The text that fitted came first, so getting it back here also shows that the refused ones
  // after it left the summary unchanged.
  storeFlowSummaries(flow);
  EXPECT_EQ(context.records.flowSummaryTexts[Text("work")], "1 2 3 4 5 10 11 6 7 8 9");
  EXPECT_TRUE(flow.summaries[state.function].startsTask);
  EXPECT_TRUE(flow.summaries[state.function].callsExternal);
}

TEST_F(IrTest, LocationsOfMemoryDoNotMeet) {
  AnalysisState analysis(program, context);
  Id<Type> list = listOf(intType);
  Id<Type> array =
      internType(context.types, {.kind = TypeKind::Array, .first = intType, .count = 3});
  // The declaration is just an index; the locations below are computed from it.
  Id<Type> record = internType(context.types, {.kind = TypeKind::Struct, .declaration = {5}});
  // Each declaration has 65536 numbers, one for each field: 5 * 65536 + 3 = 327683. A pointer to
  // the record gives the same location as the record itself.
  EXPECT_EQ(fieldLocation(analysis, record, 3), 5 * 65536 + 3);
  EXPECT_EQ(fieldLocation(analysis, pointerTypeOf(state, record), 3), 5 * 65536 + 3);
  // The last number of the declaration's range stands for the whole record, so a field at position
  // 65535 would collide with it.
  EXPECT_EQ(wholeValueLocation(analysis, record), 5 * 65536 + 65535);
  // Types without a declaration count downwards from below zero, by their own index. Arrays start
  // at -1073741825 and shapes at -2147483649, so the two stay apart while type indexes are below
  // 1073741824. The shapes no longer fit into 32 bits.
  EXPECT_EQ(wholeValueLocation(analysis, array), -1073741825 - int64_t(array.index));
  EXPECT_EQ(shapeLocation(list), -2147483649 - int64_t(list.index));
}

TEST(IrNames, DifferentTextsGetDifferentIdentifiers) {
  EXPECT_EQ(sanitizeIrName("main_Point"), "main_Point");
  // Replacing the dot by an underscore alone would make both names equal. The changed name
  // therefore gets another underscore and something more behind it, which the test leaves open.
  EXPECT_NE(sanitizeIrName("main_C.Division"), sanitizeIrName("main_C_Division"));
  EXPECT_EQ(sanitizeIrName("main_C.Division").substr(0, 16), "main_C_Division_");
}

TEST(ForeignLibraries, ClassFollowsTheName) {
  using enum ForeignLibraryClass;
  // The platform counts as well as the name: `liblog.so` belongs to the system on Android but is a
  // file on Linux. A path alone doesn't make a file either: `own/tool` is one,
  // `/usr/lib/own.dylib` is not.
  const struct {
    Platform platform;
    const char* name;
    ForeignLibraryClass expected;
  } cases[] = {
      {Platform::Linux, "runtime", Runtime},     {Platform::Linux, "intrinsic", Intrinsic},
      {Platform::Linux, "libc.so.6", System},    {Platform::Linux, "libown.so", File},
      {Platform::Linux, "own/tool", File},       {Platform::Linux, "/usr/lib/own.dylib", System},
      {Platform::Linux, "tool.lib", StaticFile}, {Platform::Android, "liblog.so", System},
      {Platform::Linux, "liblog.so", File},      {Platform::Windows, "kernel32", System},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(classifyLibrary(c.platform, c.name), c.expected);
  }
  // A known ending is swapped for the platform's own of the same sort, static for static and
  // dynamic for dynamic, and the directory stays. A name without an ending gets none.
  EXPECT_EQ(libraryFileName(Platform::Windows, "own/tool.a"), "own/tool.lib");
  EXPECT_EQ(libraryFileName(Platform::MacOs, "tool.dll"), "tool.dylib");
  EXPECT_EQ(libraryFileName(Platform::Linux, "tool"), "tool");
}

}  // namespace
}  // namespace rung
