#pragma once

#include "lir/lower/codegen_state.h"
#include "lir/runtime_functions.h"
#include "lir/runtime_layout.h"

namespace rung {

Id<LirFunction> findRuntimeFunction(CodegenState& state, RuntimeFunction function);
Id<LirNode> callRuntimeFunction(CodegenState& state, RuntimeFunction function, LirValues arguments,
                                SourceLocation location = {});
/// A function of the library by its name, such as `RuntimeServices.clock`.
Id<LirFunction> findLibraryFunction(CodegenState& state, std::string_view name);

// The value of the type at the address

void retainValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);
void releaseValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);
void storeZero(CodegenState& state, Id<LirNode> address, Id<Type> type);

/// Moves the fields of an object to a stream, or from it.
void applyToFields(CodegenState& state, Id<Type> type, Id<LirNode> address, Id<LirNode> stream,
                   bool read);

/// The descriptors of the objects that the library itself makes.
Id<LirSymbol> staticNameObject(CodegenState& state, BuiltinObject object);
Id<LirNode> staticNameObjectAddress(CodegenState& state, BuiltinObject object);

/// A function whose result travels in memory that the caller provides.
bool returnsViaHiddenPointer(CodegenState& state, Id<IrFunction> function);

}  // namespace rung
