#pragma once

#include "lir/lower/codegen_state.h"
#include "lir/runtime_layout.h"

namespace rung {

/// The row of a declared type; none for other types.
Id<IrRecord> recordOf(const CodegenState& state, Id<Type> type);

/// The `RecordDescriptor` to which the objects of a record point.
Id<LirSymbol> recordTypeDescriptor(CodegenState& state, Id<IrRecord> record);
/// Null when there is no record.
Id<LirNode> recordTypeDescriptorAddress(CodegenState& state, Id<IrRecord> record);

/// An object of the size for a value of the type.
Id<LirNode> newObject(CodegenState& state, Id<Type> type, int64_t size);
/// A new object for a value of the type.
Id<LirNode> allocateRecordObject(CodegenState& state, Id<Type> type);

/// The descriptors of the objects that the library itself makes.
Id<LirSymbol> staticNameObject(CodegenState& state, BuiltinObject object);
Id<LirNode> staticNameObjectAddress(CodegenState& state, BuiltinObject object);

/// The data whose address stands for the interface at run time.
Id<LirSymbol> interfaceIdentityGlobal(CodegenState& state, Id<IrInterface> interface);

}  // namespace rung
