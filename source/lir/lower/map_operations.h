#pragma once

#include "lir/lower/codegen_state.h"

// Searches of maps. Keys that fit into a word and texts are handed to the library as they are,
// other keys by their address.
namespace rung {

void lowerMapSet(CodegenState& state, const IrNode& node);
/// The map has no such key.
void lowerMapAdd(CodegenState& state, const IrNode& node);
void lowerMapGet(CodegenState& state, const IrNode& node);
/// The position of the first used entry.
Id<LirNode> loadFirstPosition(CodegenState& state, Id<LirNode> map);
Id<LirNode> lowerMapEntryUsed(CodegenState& state, const IrNode& node);
void lowerMapEntryKey(CodegenState& state, const IrNode& node);
void lowerMapEntryValue(CodegenState& state, const IrNode& node);
Id<LirNode> lowerMapHas(CodegenState& state, const IrNode& node);
Id<LirNode> lowerMapRemove(CodegenState& state, const IrNode& node);
/// The address of a value that is new when the key was not there.
Id<LirNode> lowerMapEntry(CodegenState& state, const IrNode& node);
/// The address of the value of a key that must be there.
Id<LirNode> mapElementAddress(CodegenState& state, const IrNode& node);

}  // namespace rung
