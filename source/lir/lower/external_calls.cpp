/*
 * Lowers a call of a declared external function to a call of its symbol in the given library, and
 * tells whether a map has words for keys and values. The arguments are passed on as values,
 * without a change of layout.
 */
#include "lir/lower/callbacks.h"
#include "lir/lower/function_lowering.h"
#include "lir/lower/tagged_foreign_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

bool isWordKeyType(const CodegenState& state, Id<Type> type) {
  return isScalarKeyType(state, type) && lirTypeOf(state, type) == LirValueType::Int64;
}

}  // namespace

void lowerExternalCall(CodegenState& state, const IrNode& node, std::string_view library) {
  LowIrModule& module = state.module;
  const DeclaredFunction& function = state.program.declaredFunctions[{node.target}];
  std::vector<Id<LirNode>> arguments;
  arguments.reserve(size_t(node.operands.count));
  for (int i = 0; i < node.operands.count; i++) {
    arguments.push_back(
        argumentValue(state, operandSlot(state, node, i), operandType(state, node, i)));
  }
  LirValueType resultType = isNoValue(state, function.resultType)
                                ? LirValueType::None
                                : valueClassType(state, function.resultType);
  Id<LirSymbol> symbol = lirDeclareExternal(module, Text(library), function.externalName);
  Id<LirNode> call = lirCallSymbol(module, symbol, resultType, arguments, node.location);
  // The call is emitted even when nobody wants its result, because it may have effects; just the
  // store is left out.
  if (node.destination && resultType != LirValueType::None) {
    storeTypedValue(state, function.resultType, call, localSlot(state, node.destination));
  }
}

// The value type must pass the same test as the key type, so a scalar that is not lowered to Int64
// fails on either side.
bool isWordKeyedWordMap(CodegenState& state, Id<Type> type) {
  const Type& map = state.context.types[type];
  return isWordKeyType(state, map.first) && isWordKeyType(state, map.second);
}

}  // namespace rung
