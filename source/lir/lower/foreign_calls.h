#pragma once

#include <string>

#include "lir/lower/codegen_state.h"

namespace rung {

/// A call of a function that the system's loader or the linker finds, by the platform's convention.
void lowerForeignCall(CodegenState& state, const IrNode& node);

/// Ends the program: the library of the function that it calls is not there.
void failWithoutLibrary(CodegenState& state, const ForeignLibrary& library,
                        SourceLocation location);

/// The name under which 32-bit Windows knows a function with these arguments; the same name
/// elsewhere.
std::string decoratedName(const CodegenState& state, std::string_view name, LirValues arguments,
                          LirCallConvention convention);

}  // namespace rung
