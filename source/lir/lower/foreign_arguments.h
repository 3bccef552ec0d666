#pragma once

#include "lir/lower/codegen_state.h"

// Values of the language as C wants them, and what C makes of them.
namespace rung {

/// What the conversions of one foreign call share.
struct ForeignScope {
  Id<LirNode> token{};     // temporary buffers belong to it
  Id<LirNode> holder{};    // place for the registration of callbacks
  Id<LirNode> location{};  // of the call, as a value
  bool utf16 = false;      // texts cross as 16-bit units
};

/// A C string with the text, or null.
Id<LirNode> cStringArgument(CodegenState& state, Id<LirNode> string, const ForeignScope& scope);
/// A new text, or null for a null pointer when the type allows it.
Id<LirNode> textFromC(CodegenState& state, Id<Type> type, Id<LirNode> pointer, bool utf16);
/// The function pointer for the interface value at the address; null for null.
Id<LirNode> callbackArgument(CodegenState& state, Id<Type> type, Id<LirNode> address,
                             const ForeignScope& scope);
/// Writes a value as C keeps it.
void convertToForeignLayout(CodegenState& state, Id<Type> type, Id<LirNode> source,
                            Id<LirNode> destination, const ForeignScope& scope);

/// A value in the memory of C that the program takes over.
struct ForeignValue {
  Id<LirNode> source{};
  Id<LirNode> place{};  // in the program
  /// A copy of what `convertToForeignLayout` wrote for C; none when C made the value. What C left
  /// as it was stays as the program has it now, since callbacks may have changed it.
  Id<LirNode> given{};
  bool utf16 = false;
};
void takeForeignValue(CodegenState& state, Id<Type> type, const ForeignValue& value);

}  // namespace rung
