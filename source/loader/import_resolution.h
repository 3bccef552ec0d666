#pragma once

#include "loader/loader_state.h"

namespace rung {

/// Finds the module that an import names, loads it when it is new and enters it among the imported
/// modules. False when the import, or one of the modules that it brought in, failed.
bool resolveImport(LoaderState& state, Id<Module> module, size_t position);

/// Reports a name that leads into the folder of a package, past its root file. False when it does
/// not.
bool refusePackageFile(LoaderState& state, Id<SearchRoot> root, std::string_view name,
                       SourceLocation location);
/// Says that a file of the program has the name of a package and comes first; empty when none does.
std::string hiddenPackageNote(LoaderState& state, Id<SearchRoot> root, std::string_view name);

/// The name of a module that is found below the directory of a search root: a package's own name
/// stands in front.
Text qualifiedChildName(const LoaderState& state, Id<SearchRoot> root, std::string_view name);

}  // namespace rung
