#pragma once

#include "lir/lower/codegen_state.h"
#include "model/type_queries.h"

namespace rung {

/// Starts a generated function in the middle of another one and makes it current.
/// `endHelperFunction` returns, when the last block is still open, and goes back to where the
/// lowering was. Pairs nest.
Id<LirFunction> beginHelperFunction(CodegenState& state, Text name,
                                    LirList<LirValueType> parameterTypes, LirValueType resultType);
void endHelperFunction(CodegenState& state);

/// The generated function of the name: the known one, or a new one whose body `write` appends.
template <typename Write>
Id<LirFunction> getHelperFunction(CodegenState& state, Text name,
                                  LirList<LirValueType> parameterTypes, LirValueType resultType,
                                  Write write) {
  if (const Id<LirFunction>* known = state.helperFunctions.find(name)) return *known;
  Id<LirFunction> helper = beginHelperFunction(state, name, parameterTypes, resultType);
  write();
  endHelperFunction(state);
  return helper;
}
/// One of a family: there is one for each type.
template <typename Write>
Id<LirFunction> getTypeHelper(CodegenState& state, std::string_view prefix, Id<Type> type,
                              LirList<LirValueType> parameterTypes, LirValueType resultType,
                              Write write) {
  Text name(joinTexts(prefix, typeSymbolText(state.context, type)));
  return getHelperFunction(state, name, parameterTypes, resultType, write);
}

Id<LirNode> functionAddress(CodegenState& state, Id<LirFunction> function);

}  // namespace rung
