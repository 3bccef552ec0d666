#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Word 0: the descriptor of the type, or 0. Word i + 1: the function for slot i, or 0.
Id<LirSymbol> dispatchTable(CodegenState& state, Id<IrImplementation> implementation);
/// How the type fills the interface. It may be that the program never makes this conversion.
Id<IrImplementation> findImplementation(CodegenState& state, Id<IrInterface> interface,
                                        Id<Type> type);

}  // namespace rung
