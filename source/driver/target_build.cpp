/*
 * Settles when a TargetBuild is constructed what is built, for which target and by which road, and
 * then drives the pipeline over it. Each pass starts from fresh diagnostics and a fresh context,
 * so one pass can influence the next only through the fields that startPass leaves alone, such as
 * the stale units. The exit code comes from the first pass that asks for no other.
 */
#include "driver/target_build.h"

#include "driver/pipeline.h"

namespace rung {
namespace {

// A pass may ask for another while reruns is 0 to 15, so a build has at most 17 passes.
constexpr int maximumReruns = 16;

TargetPair chooseTargetPair(const Options& options, std::string_view text) {
  if (options.useVirtualMachine) return virtualMachineTarget;
  auto [platformText, architectureText] = splitTargetPair(text);
  std::optional<Platform> platform = platformOfWord(platformText);
  // An unknown platform word drops the architecture word too, while an unknown architecture falls
  // back to the default of the platform that was named.
  if (!platform) return hostTargetPair();
  return {*platform, architectureOfWord(architectureText).value_or(defaultArchitecture(*platform))};
}

BuildRoad chooseRoad(const TargetBuild& build) {
  const Options& options = build.options;
  // The order decides: the virtual machine wins over Android, and Android over a library build.
  if (options.useVirtualMachine) return BuildRoad::VirtualMachine;
  if (build.pair.platform == Platform::Android) return BuildRoad::Package;
  if (options.buildLibrary) return BuildRoad::Library;
  bool isWhole = !build.makesOutput || options.optimize || options.noUnitCache;
  return isWhole ? BuildRoad::Whole : BuildRoad::Units;
}

TargetRecord newTargetRecord(const Options& options, TargetPair pair) {
  TargetRecord target;
  target.platform = pair.platform;
  target.architecture = pair.architecture;
  target.optimize = options.optimize;
  target.debugNames = options.debugNames;
  target.useVirtualMachine = options.useVirtualMachine;
  for (std::string_view define : options.defines) {
    // Only the first equals sign splits: "A=1=2" defines A as "1=2". Without one, substr takes the
    // whole text as the name and the value stays empty, which definedWithValue tells apart from
    // "A=".
    size_t equals = define.find('=');
    Text name(define.substr(0, equals));
    bool hasValue = equals != std::string_view::npos;
    target.defineValues[name] = Text(hasValue ? define.substr(equals + 1) : "");
    target.definedWithValue[name] = hasValue;
  }
  return target;
}

void startPass(TargetBuild& build) {
  build.timer = {};
  build.keptFunctions.reset();
  build.fileHashes.clear();
  // The context is built on the diagnostic store, so it has to go before the store is replaced.
  build.context.reset();
  build.diagnostics.emplace();
  build.context.emplace(*build.diagnostics);
  build.context->target = newTargetRecord(build.options, build.pair);
}

}  // namespace

// Members are initialized in the order of their declaration. chooseRoad reads options, pair and
// makesOutput from the half-built object, so road must stay declared after them.
TargetBuild::TargetBuild(const Options& runOptions, std::string_view targetText)
    : options(runOptions),
      pair(chooseTargetPair(runOptions, targetText)),
      makesOutput(options.mode == BuildMode::BuildAndRun || options.mode == BuildMode::BuildToFile),
      generatesCode(makesOutput || options.mode == BuildMode::PrintLowIr),
      road(chooseRoad(*this)) {}

int64_t runBuild(TargetBuild& build) {
  for (;; build.reruns++) {
    startPass(build);
    int64_t code = runPipeline(build);
    bool isAsked = build.runAgain || !build.newStaleUnits.empty();
    check(!isAsked || build.reruns < maximumReruns, "the passes of a build come to an end");
    if (!isAsked) {
      printPhaseTimes(build.timer, *build.options.sink);
      return code;
    }
    // Stale units add up over the passes, so that a later pass still knows what an earlier one
    // found.
    build.staleUnits.insert(build.staleUnits.end(), build.newStaleUnits.begin(),
                            build.newStaleUnits.end());
    build.newStaleUnits.clear();
    build.runAgain = false;
  }
}

}  // namespace rung
