/*
 * Takes programs from source to the low-level IR and checks the result without writing object
 * code. One test lowers each example module by module, as separate compilation does, and expects
 * sound units that agree on their layout hash. The other lowers a small library for three
 * architectures and compares the C header for one of them. Both go through LoweredProgram, whose
 * context must be set up before load runs, and each generates code from its program afterwards.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "analysis/call_graph.h"
#include "analysis/lint.h"
#include "analysis/variable_flags.h"
#include "check/checker_state.h"
#include "ir/ir_check.h"
#include "ir/lower_program.h"
#include "lir/low_ir_verifier.h"
#include "lir/lower/c_header.h"
#include "lir/lower/module_lowering.h"
#include "lir/lower/reachability.h"
#include "loader/program_loading.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

/// A program on its way from the source to the low-level IR.
struct LoweredProgram {
  // The context is built on this store, so the store has to be declared first and outlives it.
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};
  IrProgram program;

  // Returns nothing because the fatal assertions of GoogleTest need a void function. They leave
  // only this function, so a caller has to ask HasFatalFailure before it uses the program.
  void load(const std::string& path, bool isLibrary) {
    LoaderState loader{.context = context, .codeGenerationMode = true};
    ASSERT_TRUE(loadProgram(loader, path)) << firstError();
    CheckerState checker(context);
    checker.isLibraryBuild = isLibrary;
    checkProgram(checker);
    lintSyntaxTree(checker);
    checkCallGraphProperty(context);
    inferVariableFlags(context);
    // Errors of the checker and of the analyses are counted here together, so that only a program
    // without errors is lowered.
    ASSERT_EQ(diagnostics.errorCount, 0) << firstError();
    LoweringState lowering{.context = context,
                           .program = program,
                           .buildLibrary = isLibrary,
                           .rootDirectory = loader.rootDirectory};
    lowerProgram(lowering);
    AnalysisState analysis(program, context);
    checkIr(analysis);
    // Comes after checkIr, which therefore sees the IR as lowering made it.
    if (context.target.optimize) foldDecidedBranches(context, program);
  }

  std::string firstError() const {
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      if (diagnostic.kind == DiagnosticKind::Error) return diagnostic.message;
    }
    return "";
  }
};

// Climbs from the working directory to the first folder that holds "examples", so the tests may
// start anywhere below it. If there is none, the climb ends at the root and the directory iterator
// throws.
std::vector<std::string> listExamples() {
  std::filesystem::path root = std::filesystem::current_path();
  while (!std::filesystem::exists(root / "examples") && root.has_relative_path()) {
    root = root.parent_path();
  }
  std::vector<std::string> programs;
  for (const auto& entry : std::filesystem::directory_iterator(root / "examples")) {
    std::string path = entry.path().string() + "/main.rg";
    if (std::filesystem::exists(path)) programs.push_back(path);
  }
  // A directory iterator gives no fixed order; sorting keeps the order of the runs the same
  // everywhere.
  std::sort(programs.begin(), programs.end());
  return programs;
}

/// Every module of the program and of the library as a unit of its own.
TEST(UnitLowering, GivesWellFormedIr) {
  for (const std::string& path : listExamples()) {
    SCOPED_TRACE(path);
    LoweredProgram whole;
    // Set before load, so that the phases which fill the program already find it in the context.
    whole.context.separateCompilation = true;
    whole.load(path, false);
    if (HasFatalFailure()) return;
    int32_t unitCount = whole.context.modules.size();
    std::vector<int32_t> units;
    // Maps each module to the unit of the same number: with three modules the list is 0, 1, 2.
    for (int32_t i = 0; i < unitCount; i++) units.push_back(i);
    uint64_t hash = 0;
    for (int32_t unit = 0; unit < unitCount; unit++) {
      // Each unit gets a new module and a new state, while the context and the IR program are
      // shared by all units of an example.
      LowIrModule module;
      CodegenState state = newCodegenState(whole.context, whole.program, module);
      bool isMain = mainModule(whole.context).index == unit;
      setCodegenModule(state, unit, units, Text(joinTexts("unit", unit)), isMain, {});
      generateLirModule(state);
      ASSERT_EQ(verifyLowIr(module), "") << "unit " << unit;
      // Just the unit of the main module may have an entry function; in any other unit one would
      // be an error.
      ASSERT_EQ(bool(state.entryFunction), isMain);
      // Unit 0 sets the value that the units after it must match, since code from different units
      // works on the same objects.
      if (unit == 0) hash = layoutHash(state);
      ASSERT_EQ(layoutHash(state), hash);
    }
  }
}

// Covers the kinds of types that the header has to express: a record passed by value, an object
// passed by reference, texts, floats, and a function without parameters or result.
constexpr std::string_view librarySource = R"(
Point:
    x = i8(0)
    y = 0.0

    init(x=i8, y=float):
        self.x = x
        self.y = y

Grid:
    name = ""

    init(name=string):
        self.name = name

    destroy():
        pass

public Shapes("shapes", prefix="shapes_"):
    area(width=float, height=float) -> float:
        return width * height

    greet(name=string) -> string:
        return "hello " + name

    mirror(point=Point) -> Point:
        return Point(point.x, -point.y)

    new_grid(name=string) -> &Grid:
        return &Grid(name)

    name_of(grid=&Grid) -> string:
        return grid.name

    reset():
        pass
)";

TEST(LibraryBuild, ExportsFunctionsWithTheirHeader) {
  std::string path = testing::TempDir() + "low_level_library.rg";
  // The stream is a temporary that ends with this statement, so the file is flushed and closed
  // before load reads it.
  std::ofstream(path) << librarySource;
  const struct {
    Platform platform;
    Architecture architecture;
  } targets[] = {{Platform::Linux, Architecture::X64},
                 {Platform::Linux, Architecture::Arm64},
                 {Platform::Linux, Architecture::X86}};
  for (const auto& target : targets) {
    SCOPED_TRACE(architectureWord(target.architecture));
    LoweredProgram lowered;
    lowered.context.target.platform = target.platform;
    lowered.context.target.architecture = target.architecture;
    lowered.load(path, true);
    if (HasFatalFailure()) return;
    LowIrModule module;
    CodegenState state = newCodegenState(lowered.context, lowered.program, module);
    // The flag given to load reaches the checker and the lowering to IR; code generation has its
    // own, which must be set before generateLirModule.
    state.libraryBuild = true;
    generateLirModule(state);
    EXPECT_EQ(verifyLowIr(module), "");
    // A library has no program start, so no entry function may appear.
    EXPECT_FALSE(state.entryFunction);
    // The other two architectures are done once their IR is verified; the header is compared for
    // X64 alone.
    if (target.architecture != Architecture::X64) continue;
    // In Point, x takes the byte at offset 0 and the double y must start at a multiple of 8, which
    // leaves 7 bytes of padding between them. Grid is handed out by reference, so its struct is
    // declared without its fields and comes with a release function.
    EXPECT_EQ(buildCHeaderText(state, "shapes.h"), R"(/* shapes.h */
#ifndef SHAPES_H
#define SHAPES_H

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct shapes_Point {
    int8_t x;
    uint8_t padding0[7];
    double y;
} shapes_Point;
typedef struct shapes_Grid shapes_Grid;

double shapes_area(double width, double height);
char * shapes_greet(const char * name);
shapes_Point shapes_mirror(shapes_Point point);
shapes_Grid* shapes_new_grid(const char * name);
char * shapes_name_of(shapes_Grid* grid);
void shapes_reset(void);
void shapes_Grid_release(shapes_Grid* object);
void shapes_free_text(const char *text);

#ifdef __cplusplus
}
#endif

#endif
)");
  }
}

}  // namespace
}  // namespace rung
