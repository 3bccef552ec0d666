/*
 * Lowers programs to the low-level IR for several targets and checks the result. The parameterised
 * test takes its programs through lowerAndVerify, which returns the text of the first error or
 * fault, or an empty string on success. For a target with units that function hands over to
 * lowerUnits, which lowers module by module and matches declarations with definitions. Two more
 * tests look at the generated output itself: the bytes of the name table and the C header of a
 * library build.
 */
#include <gtest/gtest.h>

#include "driver/test_programs.h"
#include "ir/ir_check.h"
#include "lir/low_ir_verifier.h"
#include "lir/lower/c_header.h"
#include "lir/lower/module_lowering.h"
#include "lir/lower/reachability.h"
#include "lir/symbol_names.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

// One row of the target list. The defaults let a row state just what differs from 64-bit Linux
// without threads, and the name becomes part of the test's name.
struct TestTarget {
  const char* name;
  Platform platform = Platform::Linux;
  Architecture architecture = Architecture::X64;
  bool usesThreads = false;
  bool optimize = false;
  bool hasUnits = false;
};

/// Lowers every module as a unit of its own. The first fault of a unit, or a function that no unit
/// or two units define.
std::string lowerUnits(CompilationContext& context, IrProgram& program) {
  std::vector<int32_t> units;
  std::vector<Text> initializers;
  int32_t mainUnit = mainModule(context).index;
  for (Id<Module> module : context.modules.ids()) {
    units.push_back(module.index);
    if (module.index != mainUnit) {
      // The main unit receives this list and the other units an empty one, so the names are
      // collected before the first unit is lowered.
      initializers.push_back(Text(joinTexts(unitInitializerPrefix, module.index)));
    }
  }
  Map<Text, int> definitions;
  std::vector<Text> needed;
  for (int32_t unit : units) {
    LowIrModule module;
    CodegenState state = newCodegenState(context, program, module);
    bool isMain = unit == mainUnit;
    setCodegenModule(state, unit, units, Text(std::to_string(unit)), isMain,
                     isMain ? initializers : std::vector<Text>{});
    generateLirModule(state);
    if (std::string fault = verifyLowIr(module); !fault.empty()) return fault;
    for (const LirFunction& function : module.functions) {
      const LirSymbol& symbol = module.symbols[function.symbol];
      // A name that starts with runtimePrefix but not with runtimeFunctionPrefix is left out of
      // the matching, as are internal symbols, which other units cannot refer to.
      bool isRoutine = function.linkName.view().starts_with(runtimePrefix) &&
                       !function.linkName.view().starts_with(runtimeFunctionPrefix);
      if (symbol.linkage == LirLinkage::Internal || isRoutine) continue;
      // A function without blocks is a mere declaration, so some unit has to define it. Otherwise
      // its count goes up: the first definition reads 0 and passes, a second reads 1 and is a
      // fault if the linkage is Unique. Other linkages may repeat, but they are counted too, so
      // that they satisfy a declaration.
      if (function.blocks.empty()) {
        needed.push_back(symbol.name);
      } else if (definitions[symbol.name]++ > 0 && symbol.linkage == LirLinkage::Unique) {
        return joinTexts("two units define ", symbol.name);
      }
    }
  }
  // This waits until all units are lowered, since a unit may need a function that a later one
  // defines.
  for (Text name : needed) {
    if (!definitions.contains(name)) return joinTexts("no unit defines ", name);
  }
  return {};
}

std::string lowerAndVerify(const std::string& path, const TestTarget& target) {
  TestProgram test;
  bool isWeb = target.platform == Platform::Web;
  // The one thread flag of a row becomes usesThreads on native platforms and usesWorkers on the
  // web, so the two are never set together.
  test.context.target = {.platform = target.platform,
                         .architecture = target.architecture,
                         .optimize = target.optimize,
                         .usesThreads = target.usesThreads && !isWeb,
                         .usesWorkers = target.usesThreads && isWeb};
  test.context.separateCompilation = target.hasUnits;
  // The error text becomes the result, so a caller that compares with an empty string shows it in
  // the failure message.
  if (!test.lower(path, false, target.optimize)) return test.firstError();
  AnalysisState analysis(test.program, test.context);
  checkIr(analysis);
  if (target.optimize) foldDecidedBranches(test.context, test.program);
  if (target.hasUnits) return lowerUnits(test.context, test.program);
  LowIrModule module;
  CodegenState state = newCodegenState(test.context, test.program, module);
  generateLirModule(state);
  return verifyLowIr(module);
}

// Covers the cases of the header test: a plain record, a type with a destroy method, text going in
// and out, an object reference as result and as argument, and a function with neither arguments
// nor result.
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

}  // namespace

class LowIrOfPrograms : public testing::TestWithParam<TestTarget> {};

// Together the test programs use every operation.
TEST_P(LowIrOfPrograms, IsWellFormed) {
  const TestTarget& target = GetParam();
  std::vector<std::string> programs = listTestPrograms();
  std::erase_if(programs, [](const std::string& path) {
    return path.find("tests/programs") == std::string::npos;
  });
  // An empty list has to end the test here: programs[0] is read below, and the loop would
  // otherwise pass with nothing checked.
  ASSERT_FALSE(programs.empty());
  // A page calls no libraries.
  if (target.platform != Platform::Web) {
    // For a first path of a/b/c/d.rg the folder is a/b, and the added program is
    // a/foreign_calls/main.rg.
    std::filesystem::path folder = std::filesystem::path(programs[0]).parent_path().parent_path();
    programs.push_back(folder.parent_path() / "foreign_calls/main.rg");
  }
  for (const std::string& path : programs) EXPECT_EQ(lowerAndVerify(path, target), "") << path;
}

INSTANTIATE_TEST_SUITE_P(
    Targets, LowIrOfPrograms,
    testing::Values(TestTarget{"linux_x64_threads", Platform::Linux, Architecture::X64, true},
                    TestTarget{"linux_x64_optimised", Platform::Linux, Architecture::X64, false,
                               true},
                    TestTarget{.name = "linux_x64_units", .hasUnits = true},
                    TestTarget{"linux_x86", Platform::Linux, Architecture::X86},
                    TestTarget{"windows_x86", Platform::Windows, Architecture::X86},
                    TestTarget{"windows_x64_threads", Platform::Windows, Architecture::X64, true},
                    TestTarget{"windows_arm64", Platform::Windows, Architecture::Arm64},
                    TestTarget{"macos_arm64_threads", Platform::MacOs, Architecture::Arm64, true},
                    TestTarget{"android_arm64", Platform::Android, Architecture::Arm64},
                    TestTarget{"web", Platform::Web, Architecture::Wasm32},
                    TestTarget{"web_threads", Platform::Web, Architecture::Wasm32, true}),
    [](const testing::TestParamInfo<TestTarget>& target) {
      // GoogleTest needs names that are unique in the suite and made of letters, digits and
      // underscores, so a new row must keep to that.
      return std::string(target.param.name);
    });

// The table starts with its entry count. Entries of 24 bytes follow from byte 16, each with the
// offset of its name, the length of the name and a third word. Three fixed names come first, then
// pairs, then the layout hash. With two pairs the count is 3 + 4 + 1 = 8, and the names begin at
// byte 16 + 24 * 8 = 208.
TEST(NameTable, HoldsFixedNamesThenLayoutsInOrder) {
  TestProgram test;
  test.context.hasNameTable = true;
  ASSERT_TRUE(test.lower(listTestPrograms()[0])) << test.firstError();
  LowIrModule module;
  CodegenState state = newCodegenState(test.context, test.program, module);
  generateLirModule(state);
  ASSERT_EQ(verifyLowIr(module), "");

  const LirSymbol& symbol = module.symbols[lirFindSymbol(module, Text(nameTableName))];
  const LirGlobal& table = module.globals[Id<LirGlobal>{symbol.row}];
  // Offsets are in bytes from the start of the table, not in words.
  auto word = [&](int64_t offset) { return readRecord<int64_t>(table.bytes, size_t(offset)); };
  auto name = [&](int64_t i) {
    return textOf(table.bytes).substr(size_t(word(16 + 24 * i)), size_t(word(24 + 24 * i)));
  };
  int64_t count = word(0);
  // The count is 4 plus two for each pair, so more than 6 means at least two pairs, and the order
  // check below has something to compare.
  ASSERT_GT(count, 6);
  EXPECT_EQ(word(16), 16 + 24 * count);
  EXPECT_EQ(name(0), threadBlockName);
  EXPECT_EQ(name(1), locationTableName);
  EXPECT_EQ(name(2), fileNamesName);
  EXPECT_EQ(name(count - 1), layoutHashName);
  EXPECT_NE(word(32 + 24 * (count - 1)), 0);
  // Entries i and i + 1 form a pair: the second name is layoutPrefix followed by the first name
  // without its first three characters. With a count of 8 the loop visits 3 and 5 and leaves out
  // entry 7, the hash.
  for (int64_t i = 3; i + 1 < count; i += 2) {
    EXPECT_EQ(name(i + 1), joinTexts(layoutPrefix, name(i).substr(3)));
    EXPECT_NE(word(32 + 24 * (i + 1)), 0);
    if (i > 3) {
      // The strict comparison rules out duplicate names as well as a wrong order.
      EXPECT_LT(name(i - 2), name(i));
    }
  }
  // The fixed names and one of each pair have an address.
  EXPECT_EQ(int64_t(table.relocations.size()), 3 + (count - 4) / 2);
}

TEST(LibraryBuild, ExportsFunctionsWithTheirHeader) {
  const struct {
    Platform platform;
    Architecture architecture;
  } targets[] = {{Platform::Linux, Architecture::X64},
                 {Platform::Linux, Architecture::Arm64},
                 {Platform::Linux, Architecture::X86}};
  for (const auto& target : targets) {
    SCOPED_TRACE(architectureWord(target.architecture));
    TestProgram test;
    test.context.target.platform = target.platform;
    test.context.target.architecture = target.architecture;
    ASSERT_TRUE(test.lowerText(librarySource, true)) << test.firstError();
    LowIrModule module;
    CodegenState state = newCodegenState(test.context, test.program, module);
    // Set before generation, so that the module is lowered as a library and ends up without an
    // entry function.
    state.libraryBuild = true;
    generateLirModule(state);
    EXPECT_EQ(verifyLowIr(module), "");
    EXPECT_FALSE(state.entryFunction);
    // The header text is compared for one architecture; for the others a well-formed module
    // without an entry is enough.
    if (target.architecture != Architecture::X64) continue;
    // Point appears with its fields and is passed by value, while Grid stays an incomplete type
    // that C code holds by pointer and gives back through shapes_Grid_release. Text parameters are
    // const char *, text results char *.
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

}  // namespace rung
