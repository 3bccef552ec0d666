#pragma once

#include "cache/object_cache.h"

namespace rung {

struct TargetBuild;

/// The functions that optimised builds of a project keep.
struct KeptFunctions {
  CacheState state;
  ObjectCache cache;
};

/// Reads them when the build can use them; else `TargetBuild::keptFunctions` stays empty.
void loadKeptFunctions(TargetBuild& build);
/// For the optimiser and the back end; null when nothing is kept.
CodeCache* keptFunctions(TargetBuild& build);
/// Says how many functions came from there, when times are asked for.
void reportKeptFunctions(const TargetBuild& build, std::string_view step,
                         const CodeCache::Share& share);
/// Adds what this build compiled, once the program is written or has run.
void saveKeptFunctions(TargetBuild& build);

}  // namespace rung
