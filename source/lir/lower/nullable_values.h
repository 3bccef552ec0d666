#pragma once

#include "lir/lower/codegen_state.h"

// Nullables, given by their address.
namespace rung {

Id<LirNode> nullableHasValue(CodegenState& state, Id<Type> type, Id<LirNode> address);
/// After the value is in place. Nothing when the value itself tells.
void markPresent(CodegenState& state, Id<Type> type, Id<LirNode> address);
Id<LirNode> nullablePayloadAddress(CodegenState& state, Id<Type> type, Id<LirNode> address);

struct NullableResult {
  Id<Type> type{};
  Id<LirNode> slot{};
};
/// Makes the destination of the node null, or a slot of its own when nobody wants the result.
NullableResult startNullableResult(CodegenState& state, const IrNode& node);
/// Calls a function whose last parameter is the place of a value, and which returns whether there
/// is one; the destination of the node, a nullable, receives both.
void callRuntimeIntoNullable(CodegenState& state, const IrNode& node, RuntimeFunction function,
                             LirValues arguments);

}  // namespace rung
