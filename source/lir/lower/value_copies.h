#pragma once

#include "lir/lower/codegen_state.h"

// Values that share no strings, lists or maps with any other. Objects stay shared. Both ways change
// the value at the address; they emit nothing for types that hold nothing counted.
namespace rung {

/// Puts new strings, lists and maps in the place of those that the value holds.
void cloneValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);
/// The same for a value that nobody needs any more: what it alone refers to stays.
void detachValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);

// For the functions of the library that copy containers: what to do with their elements. The
// address of a function (value), or 0

Id<LirNode> cloneHelperAddress(CodegenState& state, Id<Type> type);
Id<LirNode> detachHelperAddress(CodegenState& state, Id<Type> type);

}  // namespace rung
