#pragma once

#include <string>
#include <string_view>

#include "ir/lowering_state.h"

namespace rung {

/// The row of a foreign block, classified at its first use.
Id<ForeignLibrary> foreignLibraryRow(LoweringState& state, Id<Declaration> declaration);
/// The row of a function of a foreign block.
Id<DeclaredFunction> declaredFunctionRow(LoweringState& state, Id<Function> function);
ForeignLibraryClass classifyLibrary(Platform platform, std::string_view library);
/// Whether a program for the target can have the library at all. Else its block is not available.
bool canHaveLibrary(const TargetRecord& target, ForeignLibraryClass libraryClass);
/// The name with the suffix that such files have on the platform.
std::string libraryFileName(Platform platform, std::string_view library);

}  // namespace rung
