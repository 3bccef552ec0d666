#pragma once

#include "loader/loader_state.h"

namespace rung {

/// Finds the module that an import names, loads it when it is new and enters it among the imported
/// modules. False when the import, or one of the modules that it brought in, failed.
bool resolveImport(LoaderState& state, Id<Module> module, size_t position);

/// The name of a module that is found below the directory of a search root: a package's own name
/// stands in front.
Text qualifiedChildName(const LoaderState& state, Id<SearchRoot> root, std::string_view name);

}  // namespace rung
