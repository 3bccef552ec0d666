#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frontend/source_override.h"
#include "support/table.h"

namespace rung {

struct CompilationContext;
struct Function;
struct Module;

/// What other units can see of a unit.
struct UnitInterface {
  /// A source file without the bodies of its functions, which builds read in its place.
  struct Source {
    std::string path;
    std::string text;
    std::vector<OnDemandItem> items{};
  };
  /// What the analyses found out about a function.
  struct FunctionFacts {
    std::string key;
    uint64_t flags = 0;
    std::string accessSummary;
    Id<Function> function{};  // none in a record of the build cache
  };
  std::vector<Source> sources;  // none when a type cannot be written: then files are read whole
  std::vector<FunctionFacts> functions;
  uint64_t hash = 0;  // units that use this one are compiled anew when it changes
};

/// In the flags of a record: the function may let other tasks run, as `checkIr` found out. That
/// comes too late for the hash.
constexpr uint64_t runsTasksFlag = 32;

/// `functions` are those of the modules' declarations.
UnitInterface describeUnit(const CompilationContext& context,
                           const std::vector<Id<Module>>& modules,
                           const std::vector<Id<Function>>& functions);

/// Changes when other functions of the unit may let tasks run.
uint64_t hashOfTasks(const CompilationContext& context, const UnitInterface& unit);

/// Names a function in the same way in every build.
std::string functionCacheKey(const CompilationContext& context, Id<Function> function);
uint64_t functionFlags(const CompilationContext& context, Id<Function> function);
/// Gives a function without a body what `functionFlags` told about it.
void restoreFunctionFlags(CompilationContext& context, Id<Function> function, uint64_t flags);

}  // namespace rung
