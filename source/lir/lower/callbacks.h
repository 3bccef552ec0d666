#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The C function pointer for an interface value that foreign code may call. `holder` is the
/// address of the variable for the registration.
Id<LirNode> callbackPointer(CodegenState& state, Id<Type> type, Id<LirNode> address,
                            Id<LirNode> holder, SourceLocation location);

/// The form in which the web host takes a value.
Id<LirNode> hostArgumentValue(CodegenState& state, Id<LirNode> value, Id<Type> type);
/// The type in which the web host gives a value.
LirValueType hostResultLirType(const CodegenState& state, Id<Type> type);

/// Turns the C layout of a struct into that of the language.
void convertForeignStruct(CodegenState& state, Id<Type> type, Id<LirNode> source,
                          Id<LirNode> destination);

/// Keys and values of the map are handed to the library as integers.
bool isWordKeyedWordMap(CodegenState& state, Id<Type> type);

}  // namespace rung
