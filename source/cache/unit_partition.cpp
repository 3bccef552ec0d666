/*
 * Sorts the modules into units in one pass, numbering the units in the order in which their first
 * modules turn up. Modules with the same search root share a unit, and a module without one gets a
 * unit of its own.
 */
#include "cache/unit_partition.h"

#include "model/compilation_context.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

constexpr std::string_view mainUnitName = "main";

// Only the first module of a unit is asked, so the name must come from what the whole unit shares,
// its root.
std::string unitName(const CompilationContext& context, Id<Module> first) {
  const Module& module = context.modules[first];
  if (!module.searchRoot || isCoreModule(context, first)) return module.symbolName.string();
  Id<Module> root = context.searchRoots[module.searchRoot].rootModule;
  return root ? context.modules[root].symbolName.string() : std::string(mainUnitName);
}

}  // namespace

UnitPartition partitionUnits(const CompilationContext& context) {
  UnitPartition partition;
  Map<Id<SearchRoot>, int32_t> unitOfRoot;
  for (Id<Module> id : context.modules.ids()) {
    Id<SearchRoot> root = context.modules[id].searchRoot;
    int32_t unit = root ? unitOfRoot.valueOr(root, -1) : -1;
    if (unit < 0) {
      unit = int32_t(partition.names.size());
      partition.names.push_back(unitName(context, id));
      partition.modules.emplace_back();
      if (root) unitOfRoot.add(root, unit);
    }
    partition.modules[size_t(unit)].push_back(id);
    // One entry for each module, in the order of the table, because the list is indexed by module
    // below.
    partition.unitOfModule.push_back(unit);
  }
  partition.mainUnit = partition.unitOfModule[size_t(mainModule(context).index)];
  return partition;
}

}  // namespace rung
