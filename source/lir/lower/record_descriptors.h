#pragma once

#include "lir/lower/codegen_state.h"
#include "lir/runtime_layout.h"

namespace rung {

/// The `RecordDescription` to which the objects of a record point.
Id<LirSymbol> recordDescriptor(CodegenState& state, Id<IrRecord> record);
/// Null when there is no record.
Id<LirNode> recordDescriptorAddress(CodegenState& state, Id<IrRecord> record);

/// A new object with the descriptor of the type.
Id<LirNode> newObject(CodegenState& state, Id<Type> type, int64_t size);
/// The same, large enough for the type.
Id<LirNode> allocateRecordObject(CodegenState& state, Id<Type> type);

/// The descriptors of the objects that the library itself makes.
Id<LirSymbol> builtinDescriptor(CodegenState& state, BuiltinObject object);
Id<LirNode> builtinDescriptorAddress(CodegenState& state, BuiltinObject object);

/// The data whose address stands for the interface at run time.
Id<LirSymbol> interfaceIdentityGlobal(CodegenState& state, Id<IrInterface> interface);

}  // namespace rung
