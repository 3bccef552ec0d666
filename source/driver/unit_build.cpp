#include "driver/unit_build.h"

#include <algorithm>

#include "driver/native_build.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "driver/web_build.h"
#include "link/unit_linking.h"
#include "lir/lower/function_lowering.h"
#include "lir/lower/module_lowering.h"
#include "lir/symbol_names.h"
#include "liropt/lir_optimizer.h"
#include "model/language_words.h"
#include "support/paths.h"
#include "support/product.h"

namespace rung {
namespace {

constexpr int maximumPartialReruns = 2;  // beyond them, all packages are compiled
constexpr std::string_view unitCopySuffix = ".unit";

bool usesCachedTexts(const TargetBuild& build) {
  return std::ranges::any_of(build.context->modules,
                             [](const Module& module) { return module.isCached; });
}

/// Whether whole sources might give other errors. The declarations of the library are all that the
/// checker sees of it, but an error that lies there shows its line. What a lowered program does wrong
/// depends on the bodies, too.
bool mayChangeErrors(const TargetBuild& build, const IrProgram& program) {
  if (program.functions.size() > 0) return usesCachedTexts(build);
  const DiagnosticStore& store = *build.diagnostics;
  auto isInCachedText = [&](const Diagnostic& diagnostic) {
    Id<SourceFile> file = fileOf(diagnostic.location);
    return diagnostic.kind == DiagnosticKind::Error && file && file.index < store.files.size() &&
           store.files[file].silenced;
  };
  return std::ranges::any_of(store.diagnostics, isInCachedText) ||
         std::ranges::any_of(build.context->modules, [](const Module& module) {
           return module.isCached && !module.isStandard;
         });
}

bool isParallel(const CompilationContext& context) {
  return !context.parallelObjectRecords.empty() || !context.parallelCalls.empty() ||
         !context.parallelLoops.empty() || !context.sharedCellRecords.empty();
}

bool askForWholeSources(TargetBuild& build) {
  build.noUnitFiles = build.runAgain = true;
  return true;
}

struct UnitCompiler {
  TargetBuild& build;
  IrProgram& program;
  UnitCache& cache;
  LinkJob job{};
  std::vector<Text> initializers{};  // of all units but the main one
  const Set<std::string>* neededNames = nullptr;
  Set<std::string> leftOut{};  // link names of functions that nobody needed

  Bytes compile(int32_t unit, bool serialize) {
    bool isMain = unit == cache.partition.mainUnit;
    LowIrModule module;
    CodegenState state = newCodegenState(*build.context, program, module);
    setCodegenModule(state, unit, cache.partition.unitOfModule,
                     Text(cache.partition.names[size_t(unit)]), isMain,
                     isMain ? initializers : std::vector<Text>{});
    state.neededNames = isMain ? nullptr : neededNames;
    generateLirModule(state);
    leftOut.clear();
    for (Id<IrFunction> function : state.heldBack) {
      leftOut.add(module.functions[state.lirFunctionOf[function]].linkName.string());
    }
    promoteLocals(module);
    return compileUnitToObject(job, module, build.context->diagnostics.files,
                               isMain ? state.entryFunction : Id<LirFunction>{}, serialize);
  }
};

/// For whoever wants to look at them.
std::optional<std::string> copyDirectory() {
  return platform::environmentVariable(joinTexts(variablePrefix, "UNIT_COPIES"));
}

void copyUnit(const std::string& name, std::span<const uint8_t> bytes) {
  std::optional<std::string> directory = copyDirectory();
  if (!directory) return;
  platform::writeWholeFile(joinTexts(*directory, '/', name, unitCopySuffix), textOf(bytes),
                           platform::WriteMode::Plain);
}

/// The texts of the unit do not show what its bodies read when they were compiled.
void keepReads(TargetBuild& build, const UnitCacheRecord& record) {
  if (!build.wholeBuild) return;
  for (const Dependency& dependency : record.dependencies) {
    if (dependency.name.starts_with(readsDependencyPrefix)) {
      build.wholeBuild->result.dependencies.push_back(dependency);
    }
  }
}

/// For the compiler that is being built.
void keepLibraryUnit(UnitCompiler& compiler) {
  UnitCache& cache = compiler.cache;
  const std::vector<std::string>& names = cache.partition.names;
  auto unit = int32_t(std::ranges::find(names, coreSymbolName) - names.begin());
  addLibraryRecord(cache, unit, compiler.compile(unit, true), *compiler.build.libraryUnits);
}

/// False when the kept code is damaged.
bool addUnit(UnitCompiler& compiler, int32_t unit) {
  UnitCache& cache = compiler.cache;
  const std::string& name = cache.partition.names[size_t(unit)];
  if (const UnitCacheRecord* record = cache.find(name)) {
    keepReads(compiler.build, *record);
    if (!isObjectCodeSound(*record) || !addCompiledUnit(compiler.job, record->objectCode, 0)) {
      return false;
    }
    copyUnit(name, record->objectCode);
    completeRecord(cache, unit);
    return true;
  }
  Bytes bytes = compiler.compile(unit, true);
  copyUnit(name, bytes);
  storeCompiledUnit(cache, unit, bytes);
  return true;
}

/// Nobody will use the units again: each gets only what the program needs of it. Those that came
/// with the compiler are whole.
void compileForThisProgram(UnitCompiler& compiler) {
  const UnitPartition& partition = compiler.cache.partition;
  std::vector<CompiledUnit>& linked = compiler.job.units;
  Set<std::string> needed;
  compiler.neededNames = &needed;
  std::vector<CompiledUnit> units(partition.names.size());
  std::vector<Set<std::string>> leftOut(units.size());
  auto compile = [&](size_t number) {
    const UnitCacheRecord* record = compiler.cache.find(partition.names[number]);
    if (record == nullptr) {
      compiler.compile(int32_t(number), false);
      leftOut[number] = compiler.leftOut;
    } else {
      check(addCompiledUnit(compiler.job, record->objectCode, 0), "the compiler is undamaged");
    }
    CompiledUnit& unit = units[number] = std::move(linked.back());
    linked.pop_back();
    for (size_t i = 0; i < unit.symbols.size(); i++) {
      const UnitSymbol& symbol = unit.symbols[i];
      bool isDefined = unit.module.symbols[i].section != SectionKind::Undefined;
      if (isDefined || symbol.kind != LirSymbolKind::Function) continue;
      if (!leftOut[number].contains(symbol.name)) needed.add(std::string(symbol.name));
    }
  };
  auto mainUnit = size_t(partition.mainUnit);
  compile(mainUnit);
  // Units use those before them. Should one ask for more of a later one, that is compiled again.
  for (size_t number = units.size(); number-- > 0;) {
    if (number != mainUnit) compile(number);
  }
  for (size_t number = 0; number < units.size(); number++) {
    bool isMissing = false;
    for (const std::string& name : leftOut[number]) isMissing |= needed.contains(name);
    if (!isMissing) continue;
    compile(number);
    number = size_t(-1);
  }
  for (size_t number = 0; number < units.size(); number++) {
    if (number != mainUnit) linked.push_back(std::move(units[number]));
  }
  linked.push_back(std::move(units[mainUnit]));
}

}  // namespace

bool compilesInUnits(const TargetBuild& build) {
  const Options& options = build.options;
  bool isBuild = options.mode == BuildMode::BuildAndRun || options.mode == BuildMode::BuildToFile;
  return isBuild && !options.noUnitCache && !options.optimize && !options.useVirtualMachine &&
         !options.buildLibrary && build.pair.platform != Platform::Android;
}

Map<std::string, SourceOverride> openUnitCache(TargetBuild& build,
                                               std::optional<UnitCache>& cache) {
  build.context->separateCompilation = true;
  std::string directory = directoryOf(normalizePath(build.options.inputPath));
  bool isEnabled = !isSwitchedOff("CACHE");
  cache.emplace(UnitCache{.state = newCacheState(*build.context, directory, isEnabled),
                          .isAllStale = build.reruns > maximumPartialReruns});
  cache->state.fileHashes = std::move(build.fileHashes);
  for (const std::string& unit : build.staleUnits) cache->staleUnits.add(unit);
  Map<std::string, SourceOverride> texts;
  // Whether a function waits for the workers of its loops depends on all that call it.
  bool wantsTexts = !build.noUnitFiles && !build.context->target.usesWorkers;
  if (!isSwitchedOff("UNIT_FILES")) texts = loadUnitFiles(*cache, wantsTexts);
  markPhase(build.timer, "unit files");
  return texts;
}

bool hasStaleUnits(TargetBuild& build, UnitCache& cache) {
  cache.partition = partitionUnits(*build.context);
  if (isParallel(*build.context) && usesCachedTexts(build)) {
    for (const std::string& name : cache.partition.names) {
      const UnitCacheRecord* record = cache.find(name);
      if (record != nullptr && !record->hasFlowSummaries) return askForWholeSources(build);
    }
  }
  build.newStaleUnits = findStaleUnits(cache);
  return !build.newStaleUnits.empty();
}

bool needsWholeSources(TargetBuild& build, const IrProgram& program, UnitCache& cache) {
  if (build.diagnostics->errorCount > 0) {
    return mayChangeErrors(build, program) && askForWholeSources(build);
  }
  build.newStaleUnits = findStaleTaskUsers(cache);
  return !build.newStaleUnits.empty();
}

int64_t finishUnitBuild(TargetBuild& build, IrProgram& program, UnitCache& cache) {
  UnitCompiler compiler{build, program, cache};
  LinkJob& job = compiler.job;
  job.target = build.pair;
  job.debugNames = build.options.debugNames;
  job.wantsSymbolMap = !build.options.symbolMapPath.empty();
  job.nameTable = build.context->hasNameTable;
  job.usesThreads = build.context->target.usesThreads;
  if (build.libraryUnits != nullptr) {
    keepLibraryUnit(compiler);
    return 0;
  }
  const std::vector<std::string>& names = cache.partition.names;
  int32_t mainUnit = cache.partition.mainUnit;
  for (size_t unit = 0; unit < names.size(); unit++) {
    if (int32_t(unit) == mainUnit) continue;
    compiler.initializers.push_back(Text(joinTexts(unitInitializerPrefix, names[unit])));
  }
  if (cache.state.compilerKey == 0 && !copyDirectory() && !build.context->hasNameTable) {
    compileForThisProgram(compiler);
  } else {
    for (size_t unit = 0; unit < names.size(); unit++) {
      if (int32_t(unit) == mainUnit || addUnit(compiler, int32_t(unit))) continue;
      build.newStaleUnits.push_back(names[unit]);
      return 1;
    }
    compiler.compile(mainUnit, false);
  }
  markPhase(build.timer, "units");
  Bytes image = linkCompiledUnits(job);
  markPhase(build.timer, "link");
  if (build.pair.platform == Platform::Web) {
    return finishWebProgram(build, job.errors, job.lir, std::move(image));
  }
  return finishProgram(build, job.errors, textOf(image), job.symbolMap);
}

}  // namespace rung
