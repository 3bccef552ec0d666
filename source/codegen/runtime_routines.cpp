/*
 * Hands out functions that stand for routines whose code a back end emits later. Each `find`
 * creates a function at the first request and returns the same one afterwards, while `keyOf` and
 * `ofName` lead from a name back to the key or routine. For the code itself the order counts:
 * `isMissing` decides whether to emit, `defineHere` ties the symbol to the current end of the
 * code, and `endRoutine` records the range once the last byte is there.
 */
#include "codegen/runtime_routines.h"

#include <charconv>

#include "lir/symbol_names.h"
#include "support/kind_table.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr KindTable<BlockRoutine, std::string_view> blockRoutineNames({
    {BlockRoutine::CopyForward, copyForwardName},
    {BlockRoutine::CopyOverlap, copyOverlapName},
    {BlockRoutine::Fill, copyFillName},
});

}  // namespace

Id<LirFunction> GrowthThunks::find(LowIrModule& module, GrowthKey key) {
  // The argument bytes take the low 16 bits, so they must stay below 65536; `forEach` splits the
  // key the same way. A frame of 4096 with 32 argument bytes gives 4096 << 16 | 32 = 268435488.
  Id<LirFunction>& thunk = functions_[key.frameBytes << 16 | key.argumentBytes];
  if (!thunk) {
    Text name(joinTexts(growthThunkPrefix, key.frameBytes, '_', key.argumentBytes));
    thunk = lirNewFunction(module, name, {}, LirValueType::None);
  }
  return thunk;
}

std::optional<GrowthKey> GrowthThunks::keyOf(std::string_view name) {
  if (!name.starts_with(growthThunkPrefix)) return {};
  const char* end = name.data() + name.size();
  GrowthKey key;
  auto [middle, firstError] =
      std::from_chars(name.data() + growthThunkPrefix.size(), end, key.frameBytes);
  // Reading stops at the first character that is no digit, so "4096_32" behind the prefix leaves
  // `middle` at the underscore. The test for the end must come before `*middle` is read.
  if (firstError != std::errc() || middle == end || *middle != '_') return {};
  auto [last, secondError] = std::from_chars(middle + 1, end, key.argumentBytes);
  // The second number must use up the name. `from_chars` takes a minus sign, hence the tests for
  // negative numbers.
  bool isValid =
      secondError == std::errc() && last == end && key.frameBytes >= 0 && key.argumentBytes >= 0;
  return isValid ? std::optional(key) : std::nullopt;
}

Id<LirFunction> BlockRoutines::find(LowIrModule& module, BlockRoutine routine) {
  Id<LirFunction>& function = functions_[size_t(routine)];
  if (!function) {
    function = lirNewFunction(module, Text(blockRoutineNames[routine]),
                              {LirValueType::Pointer, LirValueType::Pointer, LirValueType::Int64},
                              LirValueType::None);
  }
  return function;
}

std::optional<BlockRoutine> BlockRoutines::ofName(std::string_view name) {
  // Needs enumerators that run from 0 to `Last` without gaps.
  for (int i = 0; i <= int(BlockRoutine::Last); i++) {
    if (blockRoutineNames[BlockRoutine(i)] == name) return BlockRoutine(i);
  }
  return {};
}

bool isMissing(const FunctionPlan& plan, Id<LirFunction> routine) {
  if (!routine) return false;
  auto symbol = size_t(plan.module.functions[routine].symbol.index);
  const std::vector<ObjectSymbol>& symbols = plan.object.symbols;
  // The object's symbol table can be shorter than the index; a symbol behind its end has no code
  // yet.
  return symbol >= symbols.size() || symbols[symbol].section != SectionKind::Code;
}

void defineHere(FunctionPlan& plan, Id<LirFunction> routine) {
  defineSymbol(plan.object, plan.module.functions[routine].symbol, SectionKind::Code,
               int64_t(plan.object.code.size()));
}

void endRoutine(FunctionPlan& plan, Id<LirFunction> routine, int64_t start, int64_t alignment) {
  const LirFunction& row = plan.module.functions[routine];
  plan.object.functions.push_back(
      {start, int64_t(plan.object.code.size()), row.text, row.linkName, alignment});
}

}  // namespace rung
