#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The C function pointer for an interface value that foreign code may call; for the script of a
/// page, the closure. `holder` is the address of the variable for the registration, `location` that
/// of the call, as a value.
Id<LirNode> callbackPointer(CodegenState& state, Id<Type> type, Id<LirNode> address,
                            Id<LirNode> holder, Id<LirNode> location);

/// For functions that foreign code calls on any thread: the one of the C library that finds the
/// block of a thread, where the target needs it.
void declareThreadLookup(CodegenState& state);

}  // namespace rung
