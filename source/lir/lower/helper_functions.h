#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Starts a generated function in the middle of another one and makes it current. The caller has
/// looked into `helperFunctions` before. `endHelperFunction` returns, when the last block is still
/// open, and goes back to where the lowering was. Pairs nest.
Id<LirFunction> beginHelperFunction(CodegenState& state, Text name,
                                    LirList<LirValueType> parameterTypes, LirValueType resultType);
void endHelperFunction(CodegenState& state);

Id<LirNode> constInt64(CodegenState& state, int64_t value);
Id<LirNode> functionAddress(CodegenState& state, Id<LirFunction> function);

/// The data in which the library keeps the callbacks of an interface that foreign code calls.
Id<LirSymbol> interfaceGlobal(CodegenState& state, Id<IrCallback> callback);

/// Fills the table by which units that are loaded later find the data of this program:
///
///     0             count N
///     8             0
///     16 + 24 i     entry i: offset of its name, length of the name, value or address
///     16 + 24 N     the names, without separators
void writeNameTable(CodegenState& state);

}  // namespace rung
