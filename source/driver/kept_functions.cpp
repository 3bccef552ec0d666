/*
 * Manages the cache of compiled functions over one build: it is loaded first, lent out as a
 * pointer to the code cache, and saved and dropped at the end. The build owns it in an optional,
 * and an empty optional means caching is off.
 */
#include "driver/kept_functions.h"

#include "driver/target_build.h"
#include "support/paths.h"

namespace rung {

void loadKeptFunctions(TargetBuild& build) {
  const Options& options = build.options;
  if (!build.makesOutput || !options.optimize || options.skipOptimizer ||
      options.useVirtualMachine || isSwitchedOff(BuildVariable::Cache)) {
    return;
  }
  CacheState state =
      newCacheState(*build.context, directoryOf(normalizePath(options.inputPath)), true);
  // A key of 0 leaves the build without a cache.
  if (state.compilerKey == 0) return;
  ObjectCache cache = loadObjectCache(state, targetText(build.pair));
  // The state is moved only after the cache has been loaded with it.
  build.keptFunctions.emplace(KeptFunctions{std::move(state), std::move(cache)});
}

CodeCache* keptFunctions(TargetBuild& build) {
  // The pointer leads into the build's optional, so it must not be used after saveKeptFunctions.
  return build.keptFunctions ? &build.keptFunctions->cache.code : nullptr;
}

void reportKeptFunctions(const TargetBuild& build, std::string_view step,
                         const CodeCache::Share& share) {
  if (!build.options.reportTimes) return;
  printOutputLine(*build.options.sink,
                  joinTexts(step, " cache: ", share.found, " of ", share.all, " functions\n"));
}

void saveKeptFunctions(TargetBuild& build) {
  if (!build.keptFunctions) return;
  saveObjectCache(build.keptFunctions->state, build.keptFunctions->cache);
  // With the optional empty, a second call does nothing.
  build.keptFunctions.reset();
}

}  // namespace rung
