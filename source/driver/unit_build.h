#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "cache/unit_cache.h"

namespace rung {

struct IrProgram;
struct TargetBuild;

/// Where copies of the units go, for whoever wants to look at them.
std::optional<std::string> unitCopyDirectory();

/// Opens the build cache. The result stands for source files of units that need not be compiled.
Map<std::string, SourceOverride> openUnitCache(TargetBuild& build, std::optional<UnitCache>& cache);

/// After the analyses. True when there must be another pass, because kept units do not fit.
bool hasStaleUnits(TargetBuild& build, UnitCache& cache);
/// After the mid-level IR was checked. True when there must be another pass: errors are reported
/// from whole sources only.
bool needsWholeSources(TargetBuild& build, const IrProgram& program, UnitCache& cache);

/// Compiles the units that the cache does not have, links all, and runs or writes the program. The
/// exit code.
int64_t finishUnitBuild(TargetBuild& build, IrProgram& program, UnitCache& cache);

}  // namespace rung
