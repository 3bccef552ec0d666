#pragma once

#include "lir/lower/codegen_state.h"

// Values of the language as C wants them.
namespace rung {

/// What the conversions of one foreign call share.
struct ForeignScope {
  Id<LirNode> token{};   // temporary buffers belong to it
  Id<LirNode> holder{};  // place for the registration of callbacks
  bool utf16 = false;    // texts cross as 16-bit units
  SourceLocation location{};
};

/// Lists and arrays whose elements C cannot read where they are.
bool isConvertedList(CodegenState& state, Id<Type> type);

/// A C string with the text, or null.
Id<LirNode> cStringArgument(CodegenState& state, Id<LirNode> string, const ForeignScope& scope);
/// A C array with the converted elements of the list, or of the array at the address; null without
/// elements.
Id<LirNode> listArgument(CodegenState& state, Id<Type> type, Id<LirNode> list,
                         const ForeignScope& scope);
/// The function pointer for the interface value at the address; null for null.
Id<LirNode> callbackArgument(CodegenState& state, Id<Type> type, Id<LirNode> address,
                             const ForeignScope& scope);
/// Writes a struct as C lays it out.
void convertToForeignLayout(CodegenState& state, Id<Type> type, Id<LirNode> source,
                            Id<LirNode> destination, const ForeignScope& scope);

}  // namespace rung
