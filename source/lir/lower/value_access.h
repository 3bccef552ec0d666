#pragma once

#include "lir/lower/codegen_state.h"

// Constants, and values at addresses.
namespace rung {

Id<LirNode> boolConst(CodegenState& state, bool value);
Id<LirNode> constInt64(CodegenState& state, int64_t value);
Id<LirNode> nullPointer(CodegenState& state);
/// A source location as a value of the program. Its file index is that of the unit; the linker
/// changes it, so no other number may go this way.
Id<LirNode> locationValue(CodegenState& state, SourceLocation location);

/// Of two 64-bit integers.
Id<LirNode> arithmetic(CodegenState& state, LirOpKind kind, Id<LirNode> a, Id<LirNode> b);

Id<LirNode> loadPointer(CodegenState& state, Id<LirNode> address, int64_t offset = 0);
/// A truth value.
Id<LirNode> loadFlag(CodegenState& state, Id<LirNode> address);
Id<LirNode> isNull(CodegenState& state, Id<LirNode> pointer);
Id<LirNode> isNotNull(CodegenState& state, Id<LirNode> pointer);
/// Of a 64-bit integer.
Id<LirNode> isNotZero(CodegenState& state, Id<LirNode> word);

/// The address of an element, `size` bytes for each.
Id<LirNode> elementAddress(CodegenState& state, Id<LirNode> first, Id<LirNode> index, int64_t size);
// Of the header of a list
Id<LirNode> loadListCount(CodegenState& state, Id<LirNode> list);
Id<LirNode> loadListData(CodegenState& state, Id<LirNode> list);
/// Of field i of the struct or object of the type at the address.
Id<LirNode> fieldAddress(CodegenState& state, Id<Type> type, Id<LirNode> address, size_t i);
/// The element count of an array type.
Id<LirNode> arrayLength(CodegenState& state, Id<Type> type);

/// A place in the frame for a value of the type.
Id<LirNode> newValueSlot(CodegenState& state, Id<Type> type);
/// The value at the address in the form in which it travels in calls: see `ValueClass`.
Id<LirNode> argumentValue(CodegenState& state, Id<LirNode> address, Id<Type> type);
Id<LirNode> loadScalar(CodegenState& state, Id<LirNode> address, Id<Type> type);
/// 0 or 1 for a truth value of outside code, which takes any other number for true as well.
Id<LirNode> isTrueInC(CodegenState& state, Id<LirNode> value);
/// Makes that of what a variable got from there.
void settleTruth(CodegenState& state, Id<LirNode> slot, Id<Type> type);
struct CopyHomes {
  LirHome to = LirHome::Unknown;
  LirHome from = LirHome::Unknown;
};
void copyValue(CodegenState& state, Id<LirNode> destination, Id<LirNode> source, Id<Type> type,
               CopyHomes homes = {});
/// Stores a value that has that form.
void storeTypedValue(CodegenState& state, Id<Type> type, Id<LirNode> value, Id<LirNode> address);
void storeZero(CodegenState& state, Id<LirNode> address, Id<Type> type);

}  // namespace rung
