#pragma once

#include "lir/lower/codegen_state.h"
#include "lir/runtime_layout.h"

// What the values of a type are, and how they travel in calls.
namespace rung {

bool isNoValue(const CodegenState& state, Id<Type> type);
/// A string or a nullable string.
bool isStringLikeType(const CodegenState& state, Id<Type> type);
/// An interface value, or a nullable one.
bool isInterfaceValueType(const CodegenState& state, Id<Type> type);
/// Whether a value is a pointer to a counted object.
bool isObjectPointerType(const CodegenState& state, Id<Type> type);
bool needsRefCounting(const CodegenState& state, Id<Type> type);
/// Numbers, characters, truth values and handles: what compares as it is.
bool isScalarKeyType(const CodegenState& state, Id<Type> type);
/// How maps treat keys of the type.
KeyKind keyKindOf(CodegenState& state, Id<Type> type);
/// The rows of declared types; none for other types.
Id<IrRecord> recordOf(const CodegenState& state, Id<Type> type);
Id<IrInterface> interfaceOf(const CodegenState& state, Id<Type> type);
/// The callback behind an interface type that foreign code calls; none for other types.
Id<IrCallback> callbackOf(const CodegenState& state, Id<Type> type);

/// How a value travels in a call.
enum class ValueClass : uint8_t {
  Scalar,   // as it is
  Packed,   // an aggregate of 1, 2, 4 or 8 bytes, as an integer of that width
  Address,  // any other aggregate, by its address
};
ValueClass valueClass(CodegenState& state, Id<Type> type);
LirValueType valueClassType(CodegenState& state, Id<Type> type);

}  // namespace rung
