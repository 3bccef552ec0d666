#include "driver/pipeline.h"

#include <charconv>
#include <utility>

#include "analysis/call_graph.h"
#include "analysis/module_query.h"
#include "analysis/receiver_rules.h"
#include "analysis/variable_flags.h"
#include "check/checker_state.h"
#include "driver/code_generation_checks.h"
#include "driver/diagnostics_summary.h"
#include "driver/library_build.h"
#include "driver/native_build.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "driver/unit_build.h"
#include "driver/virtual_machine_build.h"
#include "driver/web_build.h"
#include "ir/flow_reports.h"
#include "ir/ir_check.h"
#include "ir/ir_listing.h"
#include "ir/ir_verifier.h"
#include "ir/lower_program.h"
#include "iropt/ir_optimizer.h"
#include "lir/low_ir_listing.h"
#include "lir/low_ir_verifier.h"
#include "lir/lower/function_lowering.h"
#include "lir/lower/module_lowering.h"
#include "lir/lower/reachability.h"
#include "liropt/lir_optimizer.h"
#include "loader/program_loading.h"
#include "platform/platform.h"
#include "support/names.h"
#include "support/text.h"
#include "vm/program_image.h"
#include "vm/virtual_machine.h"

namespace rung {
namespace {

#if defined(__SANITIZE_ADDRESS__)
constexpr bool isCheckedBuild = true;
#else
constexpr bool isCheckedBuild = false;
#endif

/// The input is a program image: runs it and gives its exit code.
int64_t runImageFile(TargetBuild& build) {
  const Options& options = build.options;
  std::optional<std::string> bytes = platform::readWholeFile(options.inputPath);
  if (!bytes) {
    printErrorLine(*options.sink, joinTexts("cannot read ", options.inputPath, "\n"));
    return 1;
  }
  std::optional<ProgramImage> image = readProgramImage(bytesOf(*bytes));
  if (!image) {
    printErrors(build, {joinTexts(options.inputPath, " is not a valid program image")});
    return 1;
  }
  std::vector<std::string> arguments = options.programArguments;
  arguments.insert(arguments.begin(), baseNameOf(options.inputPath));
  std::vector<std::string> errors;
  int64_t code = runProgramImage(*image, arguments, errors);
  printErrors(build, errors);
  return code;
}

void startPass(TargetBuild& build) {
  const Options& options = build.options;
  TargetRecord& target = build.context->target;
  (target.platform == Platform::Web ? target.usesWorkers : target.usesThreads) =
      build.threadsRequested;
  build.baseName = baseNameOf(options.inputPath);
  build.timer = {.enabled = options.reportTimes,
                 .lastMicros = platform::monotonicMicros(),
                 .sink = options.sink};
  // The directory that the output goes to. A failure shows when the output is written.
  int64_t end = findLastPathSeparator(options.outputPath);
  if (options.mode != BuildMode::BuildAndRun && end > 0) {
    platform::createDirectories(options.outputPath.substr(0, size_t(end)));
  }
}

/// The texts stand for source files of units that need not be compiled.
bool loadSources(TargetBuild& build, Map<std::string, SourceOverride> texts) {
  LoaderState loader{.context = *build.context,
                     .codeGenerationMode = build.generatesCode,
                     .sourceOverrides = std::move(texts)};
  bool isLoaded = loadProgram(loader, build.options.inputPath);
  build.rootDirectory = loader.rootDirectory;
  markPhase(build.timer, "load");
  return isLoaded;
}

void checkTypes(TargetBuild& build, CheckerState& checker) {
  const Options& options = build.options;
  checker.isLibraryBuild = options.buildLibrary;
  checkProgram(checker);
  if (canHaveNameTable(build.pair) && build.makesOutput && !options.useVirtualMachine &&
      !options.buildLibrary) {
    build.context->hasNameTable = importsNameTable(build);
  }
  markPhase(build.timer, "check");
}

/// Lists the declarations of a package, or of all.
int64_t answerQuery(TargetBuild& build) {
  const platform::ConsoleSink& sink = *build.options.sink;
  const std::string& name = build.options.queryName;
  if (std::optional<std::string> answer = queryModule(*build.context, name)) {
    printOutputLine(sink, joinTexts(*answer, "\n"));
    printDiagnosticsSummary(build);
    return build.diagnostics->errorCount > 0;
  }
  for (const SearchRoot& root : build.context->searchRoots) {
    if (root.name == name && root.directory.starts_with(builtinPrefix)) {
      printErrors(build, {joinTexts(name, " is a built-in package, which query does not list")});
      return 2;
    }
  }
  std::string directory =
      joinAndNormalize(build.rootDirectory, joinTexts(packageDirectoryName, '/', name));
  bool isThere = !name.empty() && isVfsDirectory(build.context->vfs, directory);
  printErrorLine(sink, isThere ? joinTexts("the program does not import the package ", name, "\n")
                               : joinTexts("there is no package ", name, "\n"));
  return 2;
}

/// Parallel code runs on threads only in a pass that knows of it from the start.
bool requestThreads(TargetBuild& build) {
  if (build.diagnostics->errorCount > 0 || build.threadsRequested || !needsThreads(build)) {
    return false;
  }
  build.threadsRequested = build.runAgain = true;
  return true;
}

/// Further checks, each only while the program has no errors. They find facts that the lowering
/// needs, too.
void analyseProgram(TargetBuild& build, CheckerState& checker) {
  const int64_t& errorCount = build.diagnostics->errorCount;
  if (errorCount == 0) {
    lintSyntaxTree(checker);
    markPhase(build.timer, "lint");
  }
  if (errorCount == 0) {
    checkWaiting(*build.context);
    markPhase(build.timer, "waits");
  }
  if (errorCount == 0) inferVariableFlags(*build.context);
}

/// In the checked build a fault in the IR ends the compiler.
void verifyMidLevelIr(const TargetBuild& build, const IrProgram& program) {
  if (!isCheckedBuild) return;
  std::string fault = verifyIr(*build.context, program);
  if (!fault.empty()) failCheck(fault.c_str());
}

void verifyLowLevelIr(const LowIrModule& module) {
  if (!isCheckedBuild) return;
  std::string fault = verifyLowIr(module);
  if (!fault.empty()) failCheck(fault.c_str());
}

void lowerToMidLevelIr(TargetBuild& build, IrProgram& program) {
  LoweringState lowering{.context = *build.context,
                         .program = program,
                         .buildLibrary = build.options.buildLibrary,
                         .handlersAreKnown = build.options.optimize,
                         .rootDirectory = build.rootDirectory};
  lowerProgram(lowering);
  markPhase(build.timer, "lower");
  verifyMidLevelIr(build, program);
}

/// What the units of a program keep about their functions must hold for records that other units
/// get later. Errors count only those of today.
void reportEffects(CompilationContext& context, IrProgram& program) {
  FlowState lasting(program, context);
  lasting.expectsOtherRecords = context.separateCompilation;
  computeFlowSummaries(lasting);
  storeFlowSummaries(lasting);
  if (!lasting.expectsOtherRecords || !lasting.hasOpenCalls) {
    return reportFlowEffects(lasting, lasting);
  }
  FlowState present(program, context);
  computeFlowSummaries(present);
  reportFlowEffects(present, lasting);
}

void checkMidLevelIr(TargetBuild& build, IrProgram& program) {
  CompilationContext& context = *build.context;
  AnalysisState analysis(program, context);
  checkIr(analysis);
  markPhase(build.timer, "IR check");
  verifyMidLevelIr(build, program);
  bool isParallel = !program.taskLoops.empty() || !program.pendingCalls.empty() ||
                    !context.sharedCellRecords.empty();
  if (build.diagnostics->errorCount > 0 || !isParallel) return;
  reportEffects(context, program);
  markPhase(build.timer, "effects");
}

/// Passes over the mid-level IR that `--optimize` asks for. Each can be switched off.
void optimizeMidLevelIr(TargetBuild& build, IrProgram& program) {
  const Options& options = build.options;
  if (options.skipOptimizer) return;
  if (options.optimize && !options.useVirtualMachine &&
      !isSwitchedOff(BuildVariable::Reachability)) {
    replaceSteadyNumbers(*build.context, program);
    foldDecidedBranches(*build.context, program);
    markPhase(build.timer, "reachability");
  }
  if ((options.optimize || options.useVirtualMachine) &&
      !isSwitchedOff(BuildVariable::OptimizeIr)) {
    optimizeIr(*build.context, program);
    if (!isSwitchedOff(BuildVariable::FieldUpdates)) rewriteFieldUpdates(*build.context, program);
    markPhase(build.timer, "references");
  }
  verifyMidLevelIr(build, program);
}

void recordStaticLibraries(TargetBuild& build, const IrProgram& program) {
  for (const ForeignLibrary& library : program.libraries) {
    if (library.libraryClass == ForeignLibraryClass::StaticFile) {
      recordLinkedFile(build, library.file);
    }
  }
}

/// Such a function can never run.
bool reportOversizedFrame(const TargetBuild& build, CodegenState& state) {
  Id<IrFunction> function = findOversizedFrame(state);
  if (!function) return false;
  printErrors(build, {joinTexts("the local values of ", state.program.functions[function].name,
                                " take more than 1 GiB")});
  return true;
}

void lowerToLowLevelIr(TargetBuild& build, CodegenState& state) {
  state.libraryBuild = build.options.buildLibrary;
  generateLirModule(state);
  markPhase(build.timer, "low-level IR");
  verifyLowLevelIr(state.module);
}

/// In the checked build RUNG_OPTIMIZER_PASSES verifies every function behind each pass over it. A
/// number lets the optimiser stop behind so many passes and name the last one: halving it leads to
/// the pass that makes a program wrong.
void readPassLimit(LirOptimizerOptions& options) {
  if (!isCheckedBuild) return;
  std::optional<std::string> text = valueOf(BuildVariable::OptimizerPasses);
  if (!text) return;
  options.verifyPasses = true;
  std::from_chars(text->data(), text->data() + text->size(), options.lastPass);
}

/// Ordinary builds only make values of local variables, which also leaves less to compile.
void optimizeLowLevelIr(TargetBuild& build, LowIrModule& module) {
  const Options& options = build.options;
  if (options.skipOptimizer) return;
  if (options.optimize || options.useVirtualMachine) {
    bool isWeb = build.pair.platform == Platform::Web;
    LirOptimizerOptions passes{
        .rotateLoops = gainsFromRotatedLoops(build.pair),
        .makeSwitches = options.useVirtualMachine || hasJumpTables(build.pair),
        .keepLoopHeaders = isWeb,
        .groupsValues = !options.useVirtualMachine && build.pair.architecture == Architecture::X64};
    readPassLimit(passes);
    runLirOptimizer(module, passes, keptFunctions(build));
    if (const CodeCache* kept = keptFunctions(build)) {
      reportKeptFunctions(build, "optimiser", kept->optimized);
    }
  } else {
    promoteLocals(module);
  }
  markPhase(build.timer, "optimiser");
  verifyLowLevelIr(module);
}

/// Shows a listing, or writes it to the output file.
int64_t finishListing(TargetBuild& build, const std::string& listing) {
  const Options& options = build.options;
  if (!options.outputPath.empty()) {
    return writeOutputText(build, options.outputPath, listing) ? 0 : 1;
  }
  printOutputLine(*options.sink, joinTexts(listing, "\n"));
  return 0;
}

/// The back end of the target makes the program, which is then written or run.
int64_t finishBuild(TargetBuild& build, CodegenState& lowering) {
  switch (build.road) {
    case BuildRoad::VirtualMachine:
      return finishVirtualMachineBuild(build, lowering.module, lowering.entryFunction);
    case BuildRoad::Package: return buildPackageLibrary(build, lowering);
    case BuildRoad::Library: return finishLibraryBuild(build, lowering);
    case BuildRoad::Whole:
      if (build.pair.platform == Platform::Web) return finishWebBuild(build, lowering.module);
      return finishNativeBuild(build, lowering.module, lowering.entryFunction);
    case BuildRoad::Units: break;  // ends with `finishUnitBuild`
  }
  failCheck("units are linked elsewhere");
}

}  // namespace

int64_t runPipeline(TargetBuild& build) {
  const Options& options = build.options;
  const int64_t& errorCount = build.diagnostics->errorCount;
  if (options.inputPath.ends_with(imageSuffix)) return runImageFile(build);
  startPass(build);
  if (build.reruns == 0) {
    if (std::optional<int64_t> code = repeatWholeBuild(build)) return *code;
  }

  // What earlier builds kept.
  std::optional<UnitCache> units;
  Map<std::string, SourceOverride> texts;
  if (build.road == BuildRoad::Units) texts = openUnitCache(build, units);

  // From source text to a checked program.
  bool isLoaded = loadSources(build, std::move(texts));
  if (units) applyCachedUnitRecords(*units);
  if (isLoaded) {
    CheckerState checker(*build.context);
    checkTypes(build, checker);
    if (options.mode == BuildMode::QueryModule) return answerQuery(build);
    if (requestThreads(build)) return 1;
    analyseProgram(build, checker);
    if (units && errorCount == 0 && hasStaleUnits(build, *units)) return 1;
  }

  // The mid-level IR: what the program does, in small steps.
  IrProgram program;
  if (isLoaded && errorCount == 0) {
    lowerToMidLevelIr(build, program);
    checkMidLevelIr(build, program);
  }
  if (units && needsWholeSources(build, program, *units)) return 1;
  // Another pass finds the same warnings.
  if (errorCount > 0 || !std::exchange(build.hasShownWarnings, true)) {
    printDiagnosticsSummary(build);
  }
  if (!isLoaded || errorCount > 0) return 1;
  if (options.mode == BuildMode::CheckOnly) {
    // Code for one target may stand beside code for others.
    bool isForOneTarget = !options.targetText.empty() && options.targetText != allTargetsWord;
    return isForOneTarget && !checkTargetDeclarations(build, program) ? 1 : 0;
  }
  optimizeMidLevelIr(build, program);
  if (options.mode == BuildMode::PrintMidIr) {
    return finishListing(build, printIr(*build.context, program));
  }

  // The low-level IR: what the machine does.
  if (!checkTargetDeclarations(build, program)) return 1;
  recordStaticLibraries(build, program);
  LowIrModule module;
  CodegenState lowering = newCodegenState(*build.context, program, module);
  if (reportOversizedFrame(build, lowering)) return 1;
  if (units) return finishUnitBuild(build, program, *units);
  lowerToLowLevelIr(build, lowering);
  loadKeptFunctions(build);
  optimizeLowLevelIr(build, module);
  if (options.mode == BuildMode::PrintLowIr) return finishListing(build, lirPrintModule(module));

  int64_t code = finishBuild(build, lowering);
  saveKeptFunctions(build);
  return code;
}

}  // namespace rung
