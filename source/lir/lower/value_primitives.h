#pragma once

#include <string>

#include "lir/lower/codegen_state.h"
#include "lir/lower/type_layout.h"

namespace rung {

// Queries

/// Whether a value is a pointer to a counted object.
bool isObjectPointerType(const CodegenState& state, Id<Type> type);
bool isScalarKeyType(const CodegenState& state, Id<Type> type);

/// How a value travels in a call.
enum class ValueClass : uint8_t {
  Scalar,   // as it is
  Packed,   // an aggregate of 1, 2, 4 or 8 bytes, as an integer of that width
  Address,  // any other aggregate, by its address
};
ValueClass valueClass(CodegenState& state, Id<Type> type);
LirValueType valueClassType(CodegenState& state, Id<Type> type);

/// The callback behind an interface type that foreign code calls; none for other types.
Id<IrCallback> implementationRowOf(const CodegenState& state, Id<Type> type);
std::string interfaceTypeText(const CodegenState& state, Id<IrCallback> callback);
/// Whether declaration a includes b, directly or not.
bool declarationIncludes(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b);
/// A struct of a foreign block that C lays out in another way.
bool needsForeignLayout(CodegenState& state, Id<Type> type);

// Emitters

Id<LirNode> argumentValue(CodegenState& state, Id<LirNode> address, Id<Type> type);
void copyValue(CodegenState& state, Id<LirNode> destination, Id<LirNode> source, Id<Type> type);
Id<LirNode> boolConst(CodegenState& state, bool value);
/// Fails when the program runs and the index is not below the length.
void checkIndex(CodegenState& state, Id<LirNode> index, Id<LirNode> length,
                SourceLocation location);
/// Between numbers, characters and truth values. Floats that do not fit become the nearest integer
/// that does; NaN becomes 0.
Id<LirNode> convertValue(CodegenState& state, Id<LirNode> value, Id<Type> from, Id<Type> to);
/// What the web host passes, as a value of the type.
Id<LirNode> fromHostValue(CodegenState& state, Id<LirNode> value, Id<Type> type);

}  // namespace rung
