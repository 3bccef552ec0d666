#pragma once

#include "loader/loader_state.h"

namespace rung {

/// Makes a module that exists already the target of an import. False, with an error, when that
/// module is still being loaded: the imports form a ring.
bool recordImportTarget(LoaderState& state, Id<Module> module, size_t position, Id<Module> target,
                        SourceLocation location);

/// Puts every item of a module behind the items that it names, and else keeps the written order.
/// Reports items that name each other in a ring.
void orderTopLevelItems(LoaderState& state, Id<SyntaxNode> root);

/// Gives every search root its full name and every module a symbol name of its own.
void assignModuleSymbols(CompilationContext& context);

}  // namespace rung
