#include "driver/unit_build.h"

#include <algorithm>

#include "driver/native_build.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "driver/web_build.h"
#include "link/unit_linking.h"
#include "lir/lower/module_lowering.h"
#include "lir/symbol_names.h"
#include "liropt/lir_optimizer.h"
#include "model/declaration_queries.h"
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
/// checker sees of it, but an error that lies there shows its line. What a lowered program does
/// wrong depends on the bodies, too.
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

/// The names of units hold the version of the program. When it changes, the texts are still found
/// by their paths, but not the code.
bool hasTextWithoutCode(const CompilationContext& context, const UnitCache& cache) {
  for (Id<Module> module : context.modules.ids()) {
    if (!context.modules[module].isCached) continue;
    int32_t unit = cache.partition.unitOfModule[size_t(module.index)];
    if (cache.find(cache.partition.names[size_t(unit)]) == nullptr) return true;
  }
  return false;
}

/// The packages of which only the declarations were read.
std::vector<std::string> packagesWithoutBodies(const CompilationContext& context,
                                               const UnitCache& cache) {
  std::vector<std::string> names;
  for (Id<Module> module : context.modules.ids()) {
    if (!context.modules[module].isCached || isBuiltinModule(context, module)) continue;
    names.push_back(
        cache.partition.names[size_t(cache.partition.unitOfModule[size_t(module.index)])]);
  }
  return names;
}

/// Puts the program together from units, each of which has at least the functions that the others
/// ask for.
struct UnitCompiler {
  TargetBuild& build;
  IrProgram& program;
  UnitCache& cache;
  LinkJob job{};
  std::vector<Text> initializers{};  // of all units but the main one
  std::vector<CompiledUnit> units{};
  std::vector<bool> isCompiled{};  // in this pass; the others come from the build cache
  Set<std::string> neededNames{};  // link names of functions that a unit asks others for
};

void copyUnit(const std::string& name, std::span<const uint8_t> bytes) {
  std::optional<std::string> directory = unitCopyDirectory();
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

/// Programs find functions by their names, and whoever looks at units wants to see whole ones.
bool needsWholeUnits(const UnitCompiler& compiler) {
  const TargetBuild& build = compiler.build;
  return build.context->hasNameTable || build.libraryUnits != nullptr || unitCopyDirectory();
}

/// The first build of a unit leaves out what the program does not need. Whoever changes a unit, or
/// asks for more of it, will soon do so again: from then on it is complete.
bool isCompiledWhole(const UnitCompiler& compiler, int32_t unit) {
  const UnitCache& cache = compiler.cache;
  const UnitCacheRecord* old = cache.loaded.find(cache.partition.names[size_t(unit)]);
  return unit == cache.partition.mainUnit || (old != nullptr && !old->file.empty()) ||
         needsWholeUnits(compiler);
}

void collectNeededNames(UnitCompiler& compiler, const CompiledUnit& unit) {
  const std::vector<ObjectSymbol>& places = unit.module.symbols;
  for (size_t i = 0; i < unit.symbols.size(); i++) {
    const UnitSymbol& symbol = unit.symbols[i];
    bool isDefined = i < places.size() && places[i].section != SectionKind::Undefined;
    if (isDefined || symbol.isLeftOut || symbol.kind != LirSymbolKind::Function) continue;
    compiler.neededNames.add(std::string(symbol.name));
  }
}

/// The library that the compiler carries is optimised once for all programs, which may call any of
/// its functions.
void optimizeLibrary(const TargetBuild& build, LowIrModule& module) {
  for (LirFunction& function : module.functions) {
    bool isInternal = module.symbols[function.symbol].linkage == LirLinkage::Internal;
    function.keepInUnit = !function.blocks.empty() && !isInternal;
  }
  runLirOptimizer(module, {.rotateLoops = gainsFromRotatedLoops(build.pair),
                           .makeSwitches = hasJumpTables(build.pair)});
}

void compileUnit(UnitCompiler& compiler, int32_t unit) {
  TargetBuild& build = compiler.build;
  const UnitPartition& partition = compiler.cache.partition;
  bool isMain = unit == partition.mainUnit;
  LowIrModule module;
  CodegenState state = newCodegenState(*build.context, compiler.program, module);
  setCodegenModule(state, unit, partition.unitOfModule, Text(partition.names[size_t(unit)]), isMain,
                   isMain ? compiler.initializers : std::vector<Text>{});
  if (!isCompiledWhole(compiler, unit)) state.neededNames = &compiler.neededNames;
  generateLirModule(state);
  if (build.libraryUnits != nullptr) {
    optimizeLibrary(build, module);
  } else {
    promoteLocals(module);
  }
  CompiledUnit compiled =
      compileUnitToObject(compiler.job, module, build.context->diagnostics.files,
                          isMain ? state.entryFunction : Id<LirFunction>{});
  for (Id<IrFunction> function : state.heldBack) {
    Id<LirSymbol> symbol = module.functions[state.lirFunctionOf[function]].symbol;
    compiled.symbols[size_t(symbol.index)].isLeftOut = true;
  }
  collectNeededNames(compiler, compiled);
  compiler.units[size_t(unit)] = std::move(compiled);
  compiler.isCompiled[size_t(unit)] = true;
}

/// False when the kept code is damaged.
bool takeKeptUnit(UnitCompiler& compiler, int32_t unit, const UnitCacheRecord& record) {
  keepReads(compiler.build, record);
  if (!isObjectCodeSound(record) || !addCompiledUnit(compiler.job, record.objectCode, 0)) {
    return false;
  }
  compiler.units[size_t(unit)] = std::move(compiler.job.units.back());
  compiler.job.units.pop_back();
  for (std::string& name : compiler.units[size_t(unit)].fileNames) {
    name = pathOfStored(compiler.cache.state, name);
  }
  collectNeededNames(compiler, compiler.units[size_t(unit)]);
  copyUnit(compiler.cache.partition.names[size_t(unit)], record.objectCode);
  completeRecord(compiler.cache, unit);
  return true;
}

/// Whether a function is missing that the program needs. With `wantsAll` any will do.
bool lacksFunction(const UnitCompiler& compiler, int32_t unit, bool wantsAll) {
  return std::ranges::any_of(compiler.units[size_t(unit)].symbols, [&](const UnitSymbol& symbol) {
    return symbol.isLeftOut && (wantsAll || compiler.neededNames.contains(symbol.name));
  });
}

/// Fills `newStaleUnits` when kept units are damaged or lack something.
void makeUnits(UnitCompiler& compiler) {
  const UnitPartition& partition = compiler.cache.partition;
  std::vector<std::string>& staleUnits = compiler.build.newStaleUnits;
  auto count = int32_t(partition.names.size());
  compileUnit(compiler, partition.mainUnit);
  // Units use those before them. Should one ask for more of a later one, that is compiled again.
  for (int32_t unit = count; unit-- > 0;) {
    if (unit == partition.mainUnit) continue;
    const std::string& name = partition.names[size_t(unit)];
    const UnitCacheRecord* record = compiler.cache.find(name);
    if (record == nullptr) {
      compileUnit(compiler, unit);
    } else if (!takeKeptUnit(compiler, unit, *record)) {
      staleUnits.push_back(name);
      return;
    }
  }
  for (int32_t unit = 0; unit < count; unit++) {
    if (!compiler.isCompiled[size_t(unit)] || !lacksFunction(compiler, unit, false)) continue;
    compileUnit(compiler, unit);
    unit = -1;
  }
  // A unit that gets all of its functions may ask for more of the next one, and so on.
  bool wantsAll = needsWholeUnits(compiler) || compiler.build.reruns >= maximumPartialReruns;
  for (int32_t unit = 0; unit < count; unit++) {
    if (compiler.isCompiled[size_t(unit)] || !lacksFunction(compiler, unit, wantsAll)) continue;
    staleUnits.push_back(partition.names[size_t(unit)]);
  }
}

/// The bytes to keep. Another build may call the files by other paths.
Bytes keptBytes(const UnitCompiler& compiler, CompiledUnit& unit) {
  std::vector<std::string> fileNames = unit.fileNames;
  for (std::string& name : unit.fileNames) name = storedPath(compiler.cache.state, name);
  Bytes bytes = serializeCompiledUnit(unit);
  unit.fileNames = std::move(fileNames);  // it is linked now
  return bytes;
}

/// For the next build, also when this one has to begin again.
void keepCompiledUnits(UnitCompiler& compiler) {
  const UnitPartition& partition = compiler.cache.partition;
  if (!compiler.job.errors.empty()) return;
  if (compiler.cache.state.compilerKey == 0 && !unitCopyDirectory()) return;
  for (int32_t unit = 0; unit < int32_t(partition.names.size()); unit++) {
    if (unit == partition.mainUnit || !compiler.isCompiled[size_t(unit)]) continue;
    Bytes bytes = keptBytes(compiler, compiler.units[size_t(unit)]);
    copyUnit(partition.names[size_t(unit)], bytes);
    storeCompiledUnit(compiler.cache, unit, bytes);
  }
}

/// For the compiler that is being built.
void keepLibraryUnit(UnitCompiler& compiler) {
  const std::vector<std::string>& names = compiler.cache.partition.names;
  auto unit = int32_t(std::ranges::find(names, coreSymbolName) - names.begin());
  compileUnit(compiler, unit);
  addLibraryRecord(compiler.cache, unit, serializeCompiledUnit(compiler.units[size_t(unit)]),
                   *compiler.build.libraryUnits);
}

/// The main unit is the last one.
void collectUnits(UnitCompiler& compiler) {
  auto main = compiler.units.begin() + compiler.cache.partition.mainUnit;
  std::rotate(main, main + 1, compiler.units.end());
  compiler.job.units = std::move(compiler.units);
}

}  // namespace

std::optional<std::string> unitCopyDirectory() {
  return platform::environmentVariable(joinTexts(variablePrefix, "UNIT_COPIES"));
}

Map<std::string, SourceOverride> openUnitCache(TargetBuild& build,
                                               std::optional<UnitCache>& cache) {
  build.context->separateCompilation = true;
  std::string directory = directoryOf(normalizePath(build.options.inputPath));
  bool isEnabled = !isSwitchedOff(BuildVariable::Cache);
  cache.emplace(UnitCache{.state = newCacheState(*build.context, directory, isEnabled),
                          .isAllStale = build.reruns > maximumPartialReruns});
  cache->state.fileHashes = std::move(build.fileHashes);
  for (const std::string& unit : build.staleUnits) cache->staleUnits.add(unit);
  Map<std::string, SourceOverride> texts;
  // Whether a function waits for the workers of its loops depends on all that call it.
  bool wantsTexts = !build.noUnitFiles && !build.context->target.usesWorkers;
  if (!isSwitchedOff(BuildVariable::UnitFiles)) texts = loadUnitFiles(*cache, wantsTexts);
  markPhase(build.timer, "unit files");
  return texts;
}

bool hasStaleUnits(TargetBuild& build, UnitCache& cache) {
  cache.partition = partitionUnits(*build.context);
  if (hasTextWithoutCode(*build.context, cache)) return askForWholeSources(build);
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
    if (!mayChangeErrors(build, program)) return false;
    // Most such errors end with the bodies of the packages. The library's take longer.
    if (program.functions.size() > 0) {
      build.newStaleUnits = packagesWithoutBodies(*build.context, cache);
    }
    return !build.newStaleUnits.empty() || askForWholeSources(build);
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
  const std::vector<std::string>& names = cache.partition.names;
  compiler.units.resize(names.size());
  compiler.isCompiled.resize(names.size());
  if (build.libraryUnits != nullptr) {
    keepLibraryUnit(compiler);
    return 0;
  }
  for (size_t unit = 0; unit < names.size(); unit++) {
    if (int32_t(unit) == cache.partition.mainUnit) continue;
    compiler.initializers.push_back(Text(joinTexts(unitInitializerPrefix, names[unit])));
  }
  makeUnits(compiler);
  markPhase(build.timer, "units");
  keepCompiledUnits(compiler);
  markPhase(build.timer, "kept units");
  if (!build.newStaleUnits.empty()) return 1;
  collectUnits(compiler);
  Bytes image = linkCompiledUnits(job);
  markPhase(build.timer, "link");
  if (build.pair.platform == Platform::Web) {
    return finishWebProgram(build, job.errors, job.lir, std::move(image));
  }
  return finishProgram(build, job.errors, textOf(image), job.symbolMap);
}

}  // namespace rung
