#pragma once

#include "lir/lower/codegen_state.h"

// An interface value is two words: an object, and the dispatch table of its type for the interface.
// Word 0 of the table is the `RecordDescription` of the type.
namespace rung {

struct InterfaceValue {
  Id<LirNode> object{};
  Id<LirNode> table{};
};
InterfaceValue loadInterfaceValue(CodegenState& state, Id<LirNode> address);
void storeInterfaceValue(CodegenState& state, InterfaceValue value, Id<LirNode> address);

void lowerToInterface(CodegenState& state, const IrNode& node);
void lowerInterfaceCast(CodegenState& state, const IrNode& node);
/// A call of a function of an interface, through the dispatch table of the value.
void lowerDispatchCall(CodegenState& state, const IrNode& node);

}  // namespace rung
