#pragma once

#include <array>
#include <optional>

#include "loader/loader_state.h"

namespace rung {

/// One to three numbers between full stops; missing ones are 0. None when the text is no version.
std::optional<std::array<int64_t, 3>> parseVersion(std::string_view text);

/// Takes the "package" and "requires" lines of a main or root file into its search root.
void applyPackageHeader(LoaderState& state, Id<Module> module, Id<SyntaxNode> header);

/// Whether the importer's header lists the imported package, in a version that fits.
void checkPackageDependency(LoaderState& state, Id<SearchRoot> importer, Id<SearchRoot> imported,
                            SourceLocation location);

/// The package is listed and imported, though the import failed: no further error about it.
void forgiveRequirement(LoaderState& state, Id<SearchRoot> importer, std::string_view name);

/// Loads the modules that records list behind "in". False when one is missing.
bool resolveFileLists(LoaderState& state);

/// Reports every listed package that nothing imports.
void checkUnusedDependencies(LoaderState& state);

}  // namespace rung
