#pragma once

#include "lir/lower/codegen_state.h"

// Printing, and what makes texts of values and values of texts.
namespace rung {

void lowerPrint(CodegenState& state, const IrNode& node);
Id<LirNode> lowerToText(CodegenState& state, const IrNode& node);
/// The library gets the parts in an array: strings as pointers when all are strings, else pairs of
/// a tag (0 string, 1 signed, 2 unsigned integer) and a value.
Id<LirNode> lowerFormat(CodegenState& state, const IrNode& node);
/// The character at a byte cursor, which moves behind it. ASCII takes no call.
Id<LirNode> lowerStringDecode(CodegenState& state, const IrNode& node);
/// Most numbers are characters for sure and take no call.
Id<LirNode> lowerCharFromInt(CodegenState& state, const IrNode& node);
Id<LirNode> lowerStringRestAt(CodegenState& state, const IrNode& node);
Id<LirNode> lowerStringRestStartsWith(CodegenState& state, const IrNode& node);
/// A list in the frame whose elements are bytes of the text.
Id<LirNode> lowerStringLendBytes(CodegenState& state, const IrNode& node);
/// A text in the frame whose letters are some of the other one. No zero byte follows them.
Id<LirNode> lowerStringLendPart(CodegenState& state, const IrNode& node);
/// The same for what `StringNextPart` would give.
Id<LirNode> lowerStringLendNextPart(CodegenState& state, const IrNode& node, Id<LirNode> location);
Id<LirNode> lowerStringByte(CodegenState& state, const IrNode& node);
void lowerListDecode(CodegenState& state, const IrNode& node);

}  // namespace rung
