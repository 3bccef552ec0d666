/*
 * Checks packages against their headers and loads the modules that records list behind "in". A
 * header fills the requirements of its search root, an import of a package marks the matching one
 * as used and compares versions, and a last pass reports those that stayed unused. That pass must
 * therefore come after all imports and file lists are resolved. The lists share one growing vector
 * in the state, since loading a listed module can add more of them.
 */
#include "loader/packages.h"

#include <charconv>

#include "frontend/contextual_words.h"
#include "loader/import_resolution.h"
#include "support/product.h"

namespace rung {
namespace {

constexpr std::string_view versionForm = "a version is written \"1.2\", with one to three numbers";

/// A line of a package header, as notes show it.
std::string headerLine(std::string_view word, Text name, std::string_view version) {
  return joinTexts('\'', word, ' ', name, " \"", version, "\"'");
}

std::string versionText(const SearchRoot& root) {
  // Without a header there is no version to quote, so the suggested line asks for 1.0.
  return root.hasHeader ? root.version.string() : "1.0";
}

void reportInvalidVersion(LoaderState& state, SourceLocation location, Text version) {
  reportError(state.context.diagnostics, location,
              joinTexts("\"", version, "\" is no version: ", versionForm));
}

// Null when the package is not listed. The pointer leads into the vector and does not outlive an
// addition to it.
PackageRequirement* findRequirement(SearchRoot& root, std::string_view name) {
  for (PackageRequirement& requirement : root.requirements) {
    if (requirement.name == name) return &requirement;
  }
  return nullptr;
}

void reportMissingRequirement(LoaderState& state, const SearchRoot& importer,
                              const SearchRoot& imported, SourceLocation location) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<Diagnostic> error = reportError(diagnostics, location,
                                     joinTexts("the package '", importer.name, "' imports '",
                                               imported.name, "', but does not list it"));
  addNote(diagnostics, error,
          joinTexts("add ", headerLine(requiresWord, imported.name, versionText(imported)),
                    " below the 'package' line of ", importer.name));
}

/// Whether the version that a package has satisfies the one that is asked for.
bool isCompatible(const std::array<int64_t, 3>& wanted, const std::array<int64_t, 3>& found) {
  // The first number must be equal, and the rest at least as high. For 1.2.3 both 1.2.3 and 1.3.0
  // will do, but 1.2.2 and 2.0.0 will not.
  return found[0] == wanted[0] &&
         (found[1] > wanted[1] || (found[1] == wanted[1] && found[2] >= wanted[2]));
}

void checkVersion(LoaderState& state, const SearchRoot& importer, const SearchRoot& imported,
                  Text wantedText, SourceLocation location) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  std::string rootFile =
      joinAndNormalize(imported.directory, joinTexts(imported.name, sourceSuffix));
  // Nothing can be compared without a header, so the error asks for one and suggests the wanted
  // version.
  if (!imported.hasHeader) {
    Id<Diagnostic> error =
        reportError(diagnostics, location,
                    joinTexts("the package '", importer.name, "' requires ", imported.name, " \"",
                              wantedText, "\", but ", rootFile, " names no version"));
    addNote(diagnostics, error,
            joinTexts("write ", headerLine(packageWord, imported.name, wantedText),
                      " on the first line of ", rootFile));
    return;
  }
  std::optional<std::array<int64_t, 3>> wanted = parseVersion(wantedText);
  std::optional<std::array<int64_t, 3>> found = parseVersion(imported.version);
  // A version that cannot be read was reported when its header was applied, so it causes no second
  // error here.
  if (!wanted || !found || isCompatible(*wanted, *found)) return;
  Id<Diagnostic> error =
      reportError(diagnostics, location,
                  joinTexts("the package '", importer.name, "' requires ", imported.name, " \"",
                            wantedText, "\", but ", imported.directory, " holds ", imported.name,
                            " \"", imported.version, "\""));
  // A last number of zero is left out: "1.2" accepts versions from 1.2 up to 2.0, and "1.2.3"
  // those from 1.2.3 up to 2.0.
  std::string patch = (*wanted)[2] == 0 ? "" : joinTexts('.', (*wanted)[2]);
  addHelp(diagnostics, error,
          joinTexts("\"", wantedText, "\" accepts the versions from ", (*wanted)[0], '.',
                    (*wanted)[1], patch, " up to, but not including, ", (*wanted)[0] + 1, ".0"));
  addNote(diagnostics, error,
          joinTexts("put a version ", (*wanted)[0], " of ", imported.name, " into ",
                    joinAndNormalize(importer.directory,
                                     joinTexts(packageDirectoryName, '/', imported.name)),
                    ", or change the 'requires' line of ", importer.name));
}

/// One name of a file list. False when its file is missing or did not load.
bool resolveListedFile(LoaderState& state, size_t position, Id<SyntaxNode> item) {
  CompilationContext& context = state.context;
  DiagnosticStore& diagnostics = context.diagnostics;
  // The list is addressed by its position throughout, because loading a module can append to
  // fileLists and move its elements.
  Id<Module> owner = state.fileLists[position].module;
  const SyntaxNode& declaration = context.tree.nodes[state.fileLists[position].declaration];
  const SyntaxNode& name = context.tree.nodes[item];
  Id<SearchRoot> root = context.modules[owner].searchRoot;
  if (refusePackageFile(state, root, name.text, name.location)) return false;
  // Built from the directory of the owner's search root, so a list reaches modules of the same
  // program or package.
  std::string file = moduleFilePath(context.searchRoots[root].directory, name.text);
  if (!isVfsFile(context.vfs, file)) {
    Id<Diagnostic> error = reportError(diagnostics, name.location,
                                       joinTexts('\'', declaration.text, "' lists the module '",
                                                 name.text, "', which is missing"));
    addHelp(diagnostics, error, joinTexts("looked for the file ", file));
    addNote(
        diagnostics, error,
        joinTexts("the modules behind 'in' hold further functions of the record, below 'extend ",
                  declaration.text, ":'"));
    return false;
  }
  const Id<Module>* known = state.modulesByPath.find(file);
  // Copied out of the map at once, since adding a module below can change the map. A module that
  // is known already is not loaded again.
  Id<Module> module = known != nullptr ? *known : Id<Module>{};
  bool succeeded = true;
  if (!module) {
    module = addImportedModule(state, file, root, qualifiedChildName(state, root, name.text));
    if (!module) return false;
    // A module that fails to load still becomes a target below; the result alone tells the caller
    // that the list is not whole.
    succeeded = loadModule(state, module);
  }
  // Looked up after the load, as a reference taken earlier could point to memory that the vector
  // has given up.
  std::vector<Id<Module>>& targets = state.fileLists[position].targets;
  // Naming the owner itself or a module twice is reported, but no file is missing, so neither
  // makes the list incomplete.
  if (module == owner) {
    reportError(diagnostics, name.location,
                joinTexts('\'', declaration.text, "' stands in this module already; leave '",
                          name.text, "' out"));
  } else if (std::find(targets.begin(), targets.end(), module) != targets.end()) {
    reportError(diagnostics, name.location,
                joinTexts('\'', declaration.text, "' lists the module '", name.text, "' twice"));
  } else {
    targets.push_back(module);
  }
  return succeeded;
}

}  // namespace

std::optional<std::array<int64_t, 3>> parseVersion(std::string_view text) {
  // Starts with zeros, so "1" gives 1.0.0 and "1.2" gives 1.2.0.
  std::array<int64_t, 3> numbers{};
  const char* at = text.data();
  const char* end = at + text.size();
  for (size_t i = 0; i < numbers.size(); i++) {
    std::from_chars_result result = std::from_chars(at, end, numbers[i]);
    // The error is tested first: after "1." there is no character left to read, and from_chars has
    // failed by then. It accepts a minus sign, which has to be refused separately, and it fails
    // for a number beyond int64_t.
    if (result.ec != std::errc{} || *at == '-') return std::nullopt;
    if (result.ptr == end) return numbers;
    if (*result.ptr != '.') return std::nullopt;
    at = result.ptr + 1;
  }
  return std::nullopt;
}

void applyPackageHeader(LoaderState& state, Id<Module> module, Id<SyntaxNode> header) {
  CompilationContext& context = state.context;
  const SyntaxNode& node = context.tree.nodes[header];
  SearchRoot& root = context.searchRoots[context.modules[module].searchRoot];
  // The main file may choose its name, while another package is found by its directory and must
  // agree with it. After a mismatch the root keeps the name of the directory.
  if (!context.modules[module].isMain && node.text != root.name) {
    Id<Diagnostic> error =
        reportError(context.diagnostics, node.location,
                    joinTexts("the package calls itself '", node.text,
                              "', but stands in the directory ", root.name, '/'));
    addNote(context.diagnostics, error,
            joinTexts("name the package '", root.name, "', or the directory and its root file ",
                      node.text));
  } else {
    root.name = node.text;
  }
  // Set even if the version turns out to be unreadable, so that the imports of this package are
  // still checked against its list.
  root.hasHeader = true;
  root.version = node.secondText;
  root.headerLocation = node.location;
  if (!parseVersion(node.secondText)) reportInvalidVersion(state, node.location, node.secondText);
  for (Id<SyntaxNode> line : childList(context.tree, header)) {
    const SyntaxNode& dependency = context.tree.nodes[line];
    // The first line for a package counts; a repeated one is reported and dropped.
    if (findRequirement(root, dependency.text) != nullptr) {
      reportError(context.diagnostics, dependency.location,
                  joinTexts("the package '", dependency.text, "' is listed twice"));
      continue;
    }
    if (!parseVersion(dependency.secondText)) {
      reportInvalidVersion(state, dependency.location, dependency.secondText);
    }
    // Kept even with an unreadable version, or the import would be reported as unlisted on top.
    root.requirements.push_back({.name = dependency.text,
                                 .version = dependency.secondText,
                                 .location = dependency.location});
  }
}

void checkPackageDependency(LoaderState& state, Id<SearchRoot> importer, Id<SearchRoot> imported,
                            SourceLocation location) {
  // Without a header there is no list to check against, which also covers a program that is no
  // package.
  if (!state.context.searchRoots[importer].hasHeader) return;
  SearchRoot& from = state.context.searchRoots[importer];
  const SearchRoot& to = state.context.searchRoots[imported];
  PackageRequirement* requirement = findRequirement(from, to.name);
  if (requirement == nullptr) {
    // A package of the library need not be listed. If it is, it goes through the same version
    // check as others.
    if (to.directory.starts_with(builtinPrefix)) return;
    reportMissingRequirement(state, from, to, location);
    // The new entry is marked as used, so further imports stop at the test below and the search
    // for unused lines passes over it.
    from.requirements.push_back({.name = to.name, .isUsed = true});  // once is enough
    return;
  }
  // The first import sets the mark and goes on to the version check; later ones return here, so a
  // wrong version is reported once for each importing package.
  if (std::exchange(requirement->isUsed, true)) return;
  checkVersion(state, from, to, requirement->version, location);
}

void forgiveRequirement(LoaderState& state, Id<SearchRoot> importer, std::string_view name) {
  // Setting the mark without an import keeps the line from being reported as unused. It also means
  // that a later import skips the version check. A package that is not listed is left alone.
  PackageRequirement* requirement = findRequirement(state.context.searchRoots[importer], name);
  if (requirement != nullptr) requirement->isUsed = true;
}

bool resolveFileLists(LoaderState& state) {
  bool areWhole = true;
  // Modules that are loaded here can bring further lists.
  for (size_t i = 0; i < state.fileLists.size(); i++) {
    Id<SyntaxNode> list = state.context.tree.nodes[state.fileLists[i].declaration].childC;
    for (Id<SyntaxNode> item : childList(state.context.tree, list)) {
      // Goes on after a failure, so that one run reports the trouble with all names of the list.
      if (!resolveListedFile(state, i, item)) state.fileLists[i].isWhole = false;
    }
    areWhole &= state.fileLists[i].isWhole;
  }
  return areWhole;
}

void checkUnusedDependencies(LoaderState& state) {
  CompilationContext& context = state.context;
  for (Id<SearchRoot> root : context.searchRoots.ids()) {
    for (const PackageRequirement& requirement : context.searchRoots[root].requirements) {
      // Names in discardedCodeImports count as imported here, although no import has marked them.
      if (requirement.isUsed || context.discardedCodeImports.contains(requirement.name)) continue;
      Id<Diagnostic> error = reportError(
          context.diagnostics, requirement.location,
          joinTexts("the package '", requirement.name, "' is listed, but never imported"));
      // If a file of the program takes the package's name, the import found that file instead. The
      // note then says so, as advice to add an import or delete the line would mislead.
      std::string hidden = hiddenPackageNote(state, root, requirement.name);
      addNote(context.diagnostics, error,
              hidden.empty() ? "import it, or delete this line" : hidden);
    }
  }
}

}  // namespace rung
