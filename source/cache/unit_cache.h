#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "cache/cache_state.h"
#include "cache/unit_interface.h"
#include "cache/unit_partition.h"
#include "frontend/source_override.h"

namespace rung {

/// What an earlier build kept of a unit.
struct UnitCacheRecord {
  struct DefineRead {
    std::string path;  // of the file whose compile-time code asked for it
    std::string name;
  };

  // Paths are as `storedPath` writes them.
  std::vector<Dependency> dependencies;
  std::vector<DefineRead> definesRead;
  UnitInterface interface;
  /// What parallel calls of its functions touch, as "function=summary". Only builds of parallel
  /// programs find that out.
  std::vector<std::string> flowSummaries;
  bool hasFlowSummaries = false;

  std::string file{};  // as it was read; empty when the compiler carries it
  std::span<const uint8_t> objectCode;
  uint64_t objectChecksum = 0;
};

/// A unit whose code can be used if another one, which is being compiled, looks as it did.
struct UnitCondition {
  std::string dependent;
  std::string dependency;
  uint64_t hash = 0;
};

enum class Validity : uint8_t { Unknown, InProgress, Valid, Invalid };

/// The units that a pass takes from the build cache.
struct UnitCache {
  CacheState state;
  Set<std::string> staleUnits{};  // found by earlier passes
  bool isAllStale = false;        // of the program's packages

  Map<std::string, UnitCacheRecord> loaded{};
  Map<std::string, Validity> validity{};
  std::vector<UnitCondition> interfaceConditions{};
  std::vector<UnitCondition> taskConditions{};
  UnitPartition partition{};                                  // once the program is loaded
  std::vector<std::vector<Id<Function>>> functionsOfUnits{};  // when the first one is described
  Map<std::string, UnitInterface> interfaces{};  // of units that are compiled in this pass

  const UnitCacheRecord* find(const std::string& unit) const;  // none when it must be compiled
};

/// Reads the records that hold for this build. With `wantTexts` the result has the texts that stand
/// for source files, by path.
Map<std::string, SourceOverride> loadUnitFiles(UnitCache& cache, bool wantTexts);
/// Whether the object code is what was stored. It lives as long as the cache.
bool isObjectCodeSound(const UnitCacheRecord& record);
/// Gives functions without a body what earlier builds found out about them.
void applyCachedUnitRecords(UnitCache& cache);
/// The units whose kept code does not fit the program that was loaded, after all analyses.
std::vector<std::string> findStaleUnits(UnitCache& cache);
/// The same for what only the check of the mid-level IR tells.
std::vector<std::string> findStaleTaskUsers(UnitCache& cache);
/// Keeps a unit that was compiled.
void storeCompiledUnit(UnitCache& cache, int32_t unit, const Bytes& objectBytes);
/// Keeps it in the file of the units that the compiler itself will carry.
void addLibraryRecord(UnitCache& cache, int32_t unit, const Bytes& objectBytes, Bytes& file);
/// Adds to a record what only a parallel program shows.
void completeRecord(UnitCache& cache, int32_t unit);

}  // namespace rung
