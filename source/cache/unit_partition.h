#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/table.h"

namespace rung {

struct CompilationContext;
struct Module;

/// The program cut into units, each of which is compiled alone: a package, a module of the library,
/// or the program's own modules together.
struct UnitPartition {
  std::vector<std::string> names;  // fit for symbols and files
  std::vector<std::vector<Id<Module>>> modules;
  std::vector<int32_t> unitOfModule;
  int32_t mainUnit = 0;
};

UnitPartition partitionUnits(const CompilationContext& context);

}  // namespace rung
