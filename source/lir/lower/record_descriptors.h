#pragma once

#include <string>

#include "lir/lower/codegen_state.h"

namespace rung {

/// The `RecordDescriptor` to which the objects of a record point.
Id<LirSymbol> recordTypeDescriptor(CodegenState& state, Id<IrRecord> record);
/// Null when there is no record.
Id<LirNode> recordTypeDescriptorAddress(CodegenState& state, Id<IrRecord> record);

/// Word 0: the descriptor of the type, or 0. Word i + 1: the function for slot i, or 0.
Id<LirSymbol> dispatchTable(CodegenState& state, Id<IrImplementation> implementation);
std::string dispatchTableName(CodegenState& state, Id<IrImplementation> implementation);

}  // namespace rung
