#pragma once

#include "lir/lower/codegen_state.h"

// Code for each type: equality, order, hash and text. Values are given by their addresses.
namespace rung {

/// A truth value.
Id<LirNode> equalValues(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b);
/// Negative, zero or positive as a stands before, with or behind b.
Id<LirNode> compareValues(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b);
/// Whether values of the type are tuples of numbers, texts and the like, whose order no function of
/// the program decides.
bool isPlainTuple(const CodegenState& state, Id<Type> type);
/// Of these: a truth value.
Id<LirNode> isBefore(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b);
Id<LirNode> hashValue(CodegenState& state, Id<Type> type, Id<LirNode> address);
void appendValueText(CodegenState& state, Id<Type> type, Id<LirNode> builder, Id<LirNode> address);

// Truth values about numbers, characters, truth values and handles, which are given as they are

Id<LirNode> equalScalars(CodegenState& state, Id<LirNode> a, Id<LirNode> b);
Id<LirNode> isLess(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b);
Id<LirNode> isGreater(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b);

// The same as functions, for aggregates and the `TypeDescription`

Id<LirFunction> getEqualityHelper(CodegenState& state, Id<Type> type);  // (a, b): 64-bit 0 or 1
Id<LirFunction> getHashHelper(CodegenState& state, Id<Type> type);      // (value): hash
Id<LirFunction> getCompareHelper(CodegenState& state, Id<Type> type);   // (a, b): 64-bit order
Id<LirFunction> getTextHelper(CodegenState& state, Id<Type> type);      // (builder, value)

// For the elements of containers, which the functions of their records may change meanwhile: the
// values are held until the function is back.

Id<LirFunction> getElementEqualityHelper(CodegenState& state, Id<Type> type);
Id<LirFunction> getElementTextHelper(CodegenState& state, Id<Type> type);

/// (a, b): 64-bit order. Of records with a `less_than` it only says whether a stands before b.
Id<LirFunction> getElementOrderHelper(CodegenState& state, Id<Type> type);

}  // namespace rung
