#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Writes the body of a function that was declared.
void lowerFunctionToLir(CodegenState& state, Id<IrFunction> function);

/// A function of a record without members: its receiver is not passed.
bool hasEmptyStructReceiver(const CodegenState& state, Id<IrFunction> function);

/// Stores a value that has the form in which it travels in calls: for aggregates of class `Address`
/// it is the address of the bytes.
void storeTypedValue(CodegenState& state, Id<Type> type, Id<LirNode> value, Id<LirNode> address);

// Integers as wide as the pointers of the target

void storeTargetWord(CodegenState& state, Id<LirNode> value, Id<LirNode> address);
Id<LirNode> widenTargetWord(CodegenState& state, Id<LirNode> value, Id<Type> type);

/// Data for the name table: 16 zero bytes until `writeNameTable` fills it.
Id<LirSymbol> sharedZeroConstant(CodegenState& state);

}  // namespace rung
