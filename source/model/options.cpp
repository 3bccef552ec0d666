/*
 * Reads the environment variables that steer a build and joins those that change the program into
 * one key for the cache. One table holds the name of each variable and whether it counts for that
 * key.
 */
#include "model/options.h"

#include "platform/platform.h"
#include "support/kind_table.h"
#include "support/product.h"
#include "support/text.h"

namespace rung {
namespace {

struct BuildVariableFacts {
  std::string_view name;  // behind `variablePrefix`
  /// A build with another value is another build to the cache.
  bool changesProgram = true;
};
constexpr KindTable<BuildVariable, BuildVariableFacts> buildVariables({
    {BuildVariable::Cache, {"CACHE", false}},
    {BuildVariable::UnitFiles, {"UNIT_FILES", false}},
    {BuildVariable::ExtraPass, {"EXTRA_PASS"}},
    {BuildVariable::Reachability, {"REACHABILITY"}},
    {BuildVariable::OptimizeIr, {"OPTIMIZE_IR"}},
    {BuildVariable::FieldUpdates, {"FIELD_UPDATES"}},
    {BuildVariable::OptimizerPasses, {"OPTIMIZER_PASSES"}},
});

}  // namespace

std::optional<std::string> valueOf(BuildVariable variable) {
  return platform::environmentVariable(joinTexts(variablePrefix, buildVariables[variable].name));
}

bool isSwitchedOff(BuildVariable variable) { return valueOf(variable) == "off"; }

std::string buildVariablesKey() {
  std::string key;
  for (int i = 0; i <= int(BuildVariable::Last); i++) {
    auto variable = BuildVariable(i);
    if (!buildVariables[variable].changesProgram) continue;
    key += valueOf(variable).value_or("");
    // The zero byte follows each value, set or not, and keeps neighbours apart: "off" and then
    // nothing gives another key than nothing and then "off". An unset variable and an empty one
    // give the same part.
    key += '\0';
  }
  return key;
}

}  // namespace rung
