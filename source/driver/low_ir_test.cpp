#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "analysis/call_graph.h"
#include "analysis/lint.h"
#include "analysis/variable_flags.h"
#include "check/checker_state.h"
#include "ir/flow_reports.h"
#include "ir/ir_check.h"
#include "ir/lower_program.h"
#include "lir/low_ir_verifier.h"
#include "lir/lower/module_lowering.h"
#include "lir/symbol_names.h"
#include "loader/program_loading.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

std::vector<std::string> listPrograms() {
  std::filesystem::path root = std::filesystem::current_path();
  while (!std::filesystem::exists(root / "examples") && root.has_relative_path()) {
    root = root.parent_path();
  }
  std::vector<std::string> programs;
  for (const char* folder : {"examples", "tests/programs"}) {
    for (const auto& entry : std::filesystem::directory_iterator(root / folder)) {
      std::string path = entry.path().string() + "/main.rg";
      if (std::filesystem::exists(path)) programs.push_back(path);
    }
  }
  std::sort(programs.begin(), programs.end());
  return programs;
}

struct TestTarget {
  const char* name;
  Platform platform = Platform::Linux;
  Architecture architecture = Architecture::X64;
  bool extraPass = false;
  bool optimize = false;
  bool isLibrary = false;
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
      bool isRoutine = function.linkName.view().starts_with(runtimePrefix) &&
                       !function.linkName.view().starts_with(runtimeFunctionPrefix);
      if (symbol.linkage == LirLinkage::Internal || isRoutine) continue;
      if (function.blocks.empty()) {
        needed.push_back(symbol.name);
      } else if (definitions[symbol.name]++ > 0 && symbol.linkage == LirLinkage::Unique) {
        return joinTexts("two units define ", symbol.name);
      }
    }
  }
  for (Text name : needed) {
    if (!definitions.contains(name)) return joinTexts("no unit defines ", name);
  }
  return {};
}

std::string lowerAndVerify(const std::string& path, const TestTarget& target) {
  DiagnosticStore diagnostics;
  CompilationContext context(diagnostics);
  bool isWeb = target.platform == Platform::Web;
  context.target = {.platform = target.platform,
                    .architecture = target.architecture,
                    .optimize = target.optimize,
                    .extraPass = target.extraPass && !isWeb,
                    .extraPassWeb = target.extraPass && isWeb};
  LoaderState loader{.context = context, .codeGenerationMode = true};
  if (!loadProgram(loader, path)) return "the program does not load";
  CheckerState checker(context);
  checker.isLibraryBuild = target.isLibrary;
  checkProgram(checker);
  if (diagnostics.errorCount > 0) return {};  // not a program for this target
  lintSyntaxTree(checker);
  checkCallGraphProperty(context);
  inferVariableFlags(context);
  IrProgram program;
  LoweringState lowering{.context = context,
                         .program = program,
                         .buildLibrary = target.isLibrary,
                         .handlersAreKnown = target.optimize,
                         .rootDirectory = loader.rootDirectory};
  lowerProgram(lowering);
  AnalysisState analysis(program, context);
  checkIr(analysis);
  if (target.hasUnits) return lowerUnits(context, program);
  LowIrModule module;
  CodegenState state = newCodegenState(context, program, module);
  state.libraryBuild = target.isLibrary;
  generateLirModule(state);
  return verifyLowIr(module);
}

}  // namespace

TEST(LowIrOfPrograms, IsWellFormedForEveryTarget) {
  const TestTarget targets[] = {
      {"linux-x64", Platform::Linux, Architecture::X64},
      {"linux-x64, threads", Platform::Linux, Architecture::X64, true},
      {"linux-x64, optimised", Platform::Linux, Architecture::X64, false, true},
      {.name = "linux-x64, units", .hasUnits = true},
      {"linux-x86", Platform::Linux, Architecture::X86},
      {"windows-x86", Platform::Windows, Architecture::X86},
      {"windows-arm64", Platform::Windows, Architecture::Arm64},
      {"macos-arm64, threads", Platform::MacOs, Architecture::Arm64, true},
      {"android-arm64", Platform::Android, Architecture::Arm64},
      {"web", Platform::Web, Architecture::Wasm32},
      {"web, threads", Platform::Web, Architecture::Wasm32, true},
      {"android-arm64", Platform::Android, Architecture::Arm64},
      {"web", Platform::Web, Architecture::Wasm32},
      {"web, threads", Platform::Web, Architecture::Wasm32, true},
  };
  std::vector<std::string> programs = listPrograms();
  ASSERT_FALSE(programs.empty());
  for (const TestTarget& target : targets) {
    for (const std::string& path : programs) {
      EXPECT_EQ(lowerAndVerify(path, target), "") << target.name << ": " << path;
    }
  }
}

TEST(NameTable, HoldsFixedNamesThenLayoutsInOrder) {
  DiagnosticStore diagnostics;
  CompilationContext context(diagnostics);
  context.hasEntryDeclaration = true;
  LoaderState loader{.context = context, .codeGenerationMode = true};
  ASSERT_TRUE(loadProgram(loader, listPrograms()[0]));
  CheckerState checker(context);
  checkProgram(checker);
  IrProgram program;
  LoweringState lowering{
      .context = context, .program = program, .rootDirectory = loader.rootDirectory};
  lowerProgram(lowering);
  LowIrModule module;
  CodegenState state = newCodegenState(context, program, module);
  generateLirModule(state);
  ASSERT_EQ(verifyLowIr(module), "");

  const LirSymbol& symbol = module.symbols[lirFindSymbol(module, Text(nameTableName))];
  const LirGlobal& table = module.globals[Id<LirGlobal>{symbol.row}];
  auto word = [&](int64_t offset) { return readRecord<int64_t>(table.bytes, size_t(offset)); };
  auto name = [&](int64_t i) {
    return textOf(table.bytes).substr(size_t(word(16 + 24 * i)), size_t(word(24 + 24 * i)));
  };
  int64_t count = word(0);
  ASSERT_GT(count, 6);
  EXPECT_EQ(word(16), 16 + 24 * count);
  EXPECT_EQ(name(0), runtimeBlockName);
  EXPECT_EQ(name(1), locationTableName);
  EXPECT_EQ(name(2), fileNamesName);
  EXPECT_EQ(name(count - 1), layoutHashName);
  EXPECT_NE(word(32 + 24 * (count - 1)), 0);
  for (int64_t i = 3; i + 1 < count; i += 2) {
    EXPECT_EQ(name(i + 1), joinTexts(layoutPrefix, name(i).substr(3)));
    EXPECT_NE(word(32 + 24 * (i + 1)), 0);
    if (i > 3) EXPECT_LT(name(i - 2), name(i));
  }
  // The fixed names and one of each pair have an address.
  EXPECT_EQ(int64_t(table.relocations.size()), 3 + (count - 4) / 2);
}

}  // namespace rung
