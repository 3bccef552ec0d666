/*
 * Finds the module that an import statement means and links the two. resolveImport takes one
 * import and chooses between two sets of rules: modules of the library see only the library, while
 * modules of the program see files beside them, packages and the library. A target that is already
 * known is only recorded; a new one is added, entered in the importer's importedModules and
 * loaded. The functions return false when the import fails, in most cases after a report with
 * advice on what may have been meant. Package searches climb the chain of search roots, whose
 * parent links are set when a package is first imported.
 */
#include "loader/import_resolution.h"

#include "frontend/contextual_words.h"
#include "frontend/word_advice.h"
#include "loader/module_order.h"
#include "loader/packages.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "support/product.h"
#include "support/spelling.h"

namespace rung {
namespace {

/// One import on its way to a module.
struct Import {
  Id<Module> module{};  // that imports
  size_t position = 0;  // among its imports
  SourceLocation location{};
};

// The one place that maps a bare library name to its file, so that the test for existence and the
// actual reading agree on the path.
std::string libraryFile(std::string_view name) {
  return joinTexts(libraryFilePrefix, name, sourceSuffix);
}

// A name with a '/' is refused, because it would lead into a directory below that of the library.
bool isBuiltinLibraryName(LoaderState& state, std::string_view name) {
  return !name.empty() && name.find('/') == std::string_view::npos &&
         isVfsFile(state.context.vfs, libraryFile(name));
}

/// Makes a new module the target of the import and loads it.
bool loadTarget(LoaderState& state, const Import& import, Id<Module> target) {
  if (!target) return false;
  // Entered before loading starts, so the import keeps its target even when loadModule fails.
  state.context.modules[import.module].importedModules[import.position] = target;
  return loadModule(state, target);
}

// For a target that already exists: the link is recorded, and the module is not loaded again from
// here.
bool recordTarget(LoaderState& state, const Import& import, Id<Module> target) {
  return recordImportTarget(state, import.module, import.position, target, import.location);
}

// --- The built-in library ---

bool importLibraryModule(LoaderState& state, const Import& import, std::string_view shortName) {
  Text name = internText(joinTexts(libraryPrefix, shortName));
  // The table is keyed by the full name with the prefix. Looking there first keeps a module that
  // is imported from several places from being read and added more than once.
  if (const Id<Module>* known = state.standardModules.find(name)) {
    return recordTarget(state, import, *known);
  }
  std::string path = libraryFile(shortName);
  std::optional<std::string> contents = readVfsFile(state.context.vfs, path);
  if (!contents) {
    reportError(state.context.diagnostics, import.location,
                joinTexts("the library has no module named '", shortName, '\''));
    return false;
  }
  return loadTarget(state, import, addStandardModule(state, name, path, std::move(*contents)));
}

// Expects a name that begins with corePrefix, which the caller has checked. Stops after the prefix
// become directories: a rest of 'a.b' leads to the file 'a/b' between coreFilePrefix and
// sourceSuffix.
bool importCoreModule(LoaderState& state, const Import& import, std::string_view fullName) {
  Text name = internText(fullName);
  if (const Id<Module>* known = state.standardModules.find(name)) {
    return recordTarget(state, import, *known);
  }
  std::string path(fullName.substr(corePrefix.size()));
  std::replace(path.begin(), path.end(), '.', '/');
  path = joinTexts(coreFilePrefix, path, sourceSuffix);
  std::string contents = readVfsFile(state.context.vfs, path).value_or("");
  // An empty file is treated like an absent one here, unlike in importLibraryModule, where only a
  // failed read counts.
  if (contents.empty()) {
    reportError(state.context.diagnostics, import.location,
                joinTexts("the run-time library has no file ", path));
    return false;
  }
  Id<Module> target = addStandardModule(state, name, path, std::move(contents));
  // Must happen before loadTarget, so that the module already has its search root while it is
  // loaded.
  if (target) state.context.modules[target].searchRoot = state.implicitImport;
  return loadTarget(state, import, target);
}

/// The name that a relative name means in a module of the library; none when it climbs too high.
std::optional<std::string> resolveRelativeName(const LoaderState& state, Id<Module> module,
                                               std::string_view name) {
  // The first full stop stands for the module's own name, each further one for a directory.
  std::string_view prefix = state.context.modules[module].name;
  // A name made of stops alone has no other character to find; the minimum then gives its whole
  // length.
  size_t stops = std::min(name.find_first_not_of('.'), name.size());
  for (size_t i = 0; i < stops; i++) {
    if (prefix.empty()) return std::nullopt;
    // Drops the last part of the prefix, or all of it when only one part is left. In module
    // 'a.b.c' the name '.d' becomes 'a.b.d' and '..d' becomes 'a.d'. Four stops fail in the loop,
    // because the prefix is used up after three.
    prefix = prefix.substr(0, prefix.find('.') == std::string_view::npos ? 0 : prefix.rfind('.'));
  }
  // At the very top only a core module may go on. For it, a name that has climbed that far stands
  // alone, without a prefix.
  if (prefix.empty() && !isCoreModule(state.context, module)) return std::nullopt;
  name.remove_prefix(stops);
  return joinTexts(prefix, prefix.empty() || name.empty() ? "" : ".", name);
}

/// An import of a module of the library, which sees the library only.
bool resolveLibraryImport(LoaderState& state, const Import& import, std::string_view written) {
  std::string name(written);
  bool isCore = isCoreModule(state.context, import.module);
  if (written.starts_with('.')) {
    std::optional<std::string> resolved = resolveRelativeName(state, import.module, written);
    if (!resolved) {
      reportError(state.context.diagnostics, import.location,
                  joinTexts('\'', written, "' leads out of the library"));
      return false;
    }
    // Stops alone can climb to the top in a core module, which leaves no name to look for.
    if (resolved->empty()) return false;
    name = *resolved;
    // A relative name is resolved against the module's full name and so carries the library
    // prefix. It is taken off because importLibraryModule puts it on again.
    if (!isCore && name.starts_with(libraryPrefix)) name.erase(0, libraryPrefix.size());
  }
  // Only core modules get to the core files by name. For any other module such a name falls
  // through to the test below and is looked up as an ordinary library name.
  if (isCore && name.starts_with(corePrefix)) return importCoreModule(state, import, name);
  if (name.find('.') != std::string::npos || !isBuiltinLibraryName(state, name)) {
    reportError(state.context.diagnostics, import.location,
                joinTexts("the library has no module named '", name, '\''));
    return false;
  }
  return importLibraryModule(state, import, name);
}

// --- The program and its packages ---

/// Where a package was looked for.
struct PackageSearch {
  std::string directory;           // of the package; empty when there is none
  Id<SearchRoot> parent{};         // where it was found; none for the global packages
  std::vector<std::string> shown;  // searched directories as the user sees them
  // Package folders that were tried and do not exist, in the order of the search. The global
  // folder is not entered here, only in shown.
  std::vector<std::string> missed;
};

// Looks in the package folder of the importer's search root, then in those of its parents, and
// last among the global packages. The nearest one wins, so a package can bring its own copy of
// another.
PackageSearch findPackage(LoaderState& state, Id<SearchRoot> from, std::string_view name) {
  PackageSearch search;
  for (Id<SearchRoot> root = from; root; root = state.context.searchRoots[root].parent) {
    std::string packages =
        joinAndNormalize(state.context.searchRoots[root].directory, packageDirectoryName);
    search.shown.push_back(joinTexts(packages, '/'));
    std::string candidate = joinAndNormalize(packages, name);
    if (isVfsDirectory(state.context.vfs, candidate)) {
      search.directory = std::move(candidate);
      search.parent = root;
      return search;
    }
    search.missed.push_back(joinTexts(candidate, '/'));
  }
  search.shown.emplace_back(globalPackageDirectory);
  std::string candidate = joinTexts(globalPackageDirectory, name);
  // With an empty name the candidate would be the global package directory itself, which exists
  // but is no package. parent stays empty for a global package, so a later search that starts from
  // it ends after its own root.
  if (!name.empty() && isVfsDirectory(state.context.vfs, candidate)) search.directory = candidate;
  return search;
}

/// Remembers where nothing was found, so that the build cache notices a file that appears there.
void recordMissedPaths(LoaderState& state, Id<Module> module, const PackageSearch& search,
                       const std::string& localFile) {
  // The texts are kept for each importing module, not for the whole program, and add up over its
  // imports.
  std::vector<std::string>& paths = state.context.records.importResolutionTexts[module];
  auto record = [&](const std::string& path) {
    // Paths that start with the first character of builtinPrefix are left out of the record.
    if (!path.starts_with(builtinPrefix.front())) paths.push_back(path);
  };
  for (const std::string& path : search.missed) record(path);
  record(localFile);
}

// Names come without their suffix and other entries are dropped. A directory that cannot be listed
// gives an empty list, which lets callers ask about folders that may not exist.
std::vector<std::string> listModules(LoaderState& state, std::string_view directory) {
  std::vector<std::string> modules;
  std::optional<std::vector<std::string>> entries = listVfsDirectory(state.context.vfs, directory);
  if (!entries) return modules;
  for (std::string_view entry : *entries) {
    if (!entry.ends_with(sourceSuffix)) continue;
    entry.remove_suffix(sourceSuffix.size());
    modules.emplace_back(entry);
  }
  return modules;
}

/// A module beside the missing one, or of the library, whose name is like the written one.
std::string findSimilarModule(LoaderState& state, std::string_view name,
                              std::string_view localFile) {
  std::string own = directoryOf(localFile);
  // The directory of the missing file comes first, so a similar name of the user's own is
  // suggested before one from the library.
  for (std::string_view directory : {std::string_view(own), libraryFilePrefix}) {
    for (std::string& module : listModules(state, directory)) {
      if (isMisspelling(name, module)) return std::move(module);
    }
  }
  return {};
}

/// Package names come first: what lies below the folder of a package is not imported by itself.
void reportInsidePackage(LoaderState& state, SourceLocation location, std::string_view name,
                         std::string_view package) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<Diagnostic> error = reportError(diagnostics, location,
                                     joinTexts('\'', name, "' is inside the package '", package,
                                               "', which is imported as a whole"));
  addNote(diagnostics, error,
          joinTexts("write 'import ", package, "' or 'from ", package, " import ...'; what ",
                    package, sourceSuffix, " declares can be used"));
}

/// Those who put their tests into a folder meet this.
bool standsAbove(LoaderState& state, std::string_view directory, std::string_view name) {
  // For directory '/p/tests' and name 'util' this looks for the module file in '/p' and for a
  // folder 'util' in the package directory of '/p'.
  std::string above = joinAndNormalize(directory, "..");
  return isVfsFile(state.context.vfs, moduleFilePath(above, name)) ||
         isVfsDirectory(state.context.vfs,
                        joinAndNormalize(above, joinTexts(packageDirectoryName, '/', name)));
}

/// What was meant by a name that no module has; empty when nothing like it is there.
std::string adviceForModule(LoaderState& state, Id<SearchRoot> root, std::string_view name,
                            const std::string& localFile, bool isPackage) {
  const std::string& directory = state.context.searchRoots[root].directory;
  // The path that the module would have had, without its suffix: if that is a folder with modules
  // in it, the name was right but one part too short.
  std::string_view folder = std::string_view(localFile).substr(0, localFile.rfind(sourceSuffix));
  std::vector<std::string> inside = listModules(state, folder);
  if (!inside.empty() && !isPackage) {
    return joinTexts("it is a folder; its modules are imported as in 'import ", name, '.',
                     inside[0], "'");
  }
  // The pieces of advice run from the most specific to the most general, and the first that fits
  // is returned. Moving a later one up would hide the better hint.
  std::string similar = findSimilarModule(state, name, localFile);
  if (!similar.empty()) return joinTexts("did you mean '", similar, "'?");
  if (name.ends_with(sourceSuffix)) {
    return joinTexts("the name of a module is written without '", sourceSuffix, '\'');
  }
  if (standsAbove(state, directory, name)) {
    return joinTexts(
        "it is in the folder above; the main file stands beside its modules and beside ",
        packageDirectoryName, '/');
  }
  size_t stop = name.rfind('.');
  if (stop == std::string_view::npos) return {};
  std::string_view before = name.substr(0, stop);
  std::string_view last = name.substr(stop + 1);
  // For 'a.b' with an existing module 'a', the last part is probably a declaration in it, so the
  // 'from' form is suggested.
  if (isVfsFile(state.context.vfs, moduleFilePath(directory, before))) {
    return joinTexts("write 'from ", before, " import ", last, "'");
  }
  // isPackage can only hold for a name with a stop: reportNotFound is reached when no package was
  // found for the first part, and without a stop the last part is that same part.
  return isPackage ? joinTexts("'", last, "' is a package: write 'import ", last, "'")
                   : "every '.' in the name of a module leads into a directory";
}

void reportNotFound(LoaderState& state, const Import& import, std::string_view name,
                    const PackageSearch& search, const std::string& localFile) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<Diagnostic> error = reportError(diagnostics, import.location,
                                     joinTexts("there is no module named '", name, '\''));
  std::string places;
  for (const std::string& place : search.shown) {
    if (place == globalPackageDirectory) continue;  // inside the compiler
    places += joinTexts(places.empty() ? "" : ", ", place);
  }
  addHelp(diagnostics, error,
          joinTexts("looked for the file ", localFile, " and for a package in ", places));
  Id<SearchRoot> root = state.context.modules[import.module].searchRoot;
  // Without a stop rfind gives npos, and adding 1 wraps it to 0, so last is then the whole name.
  // For 'tools.geo' it is 'geo', which is looked up as a package in its own right.
  std::string_view last = name.substr(name.rfind('.') + 1);
  bool isPackage = !findPackage(state, root, last).directory.empty();
  if (isPackage) forgiveRequirement(state, root, last);
  std::string advice = adviceForModule(state, root, name, localFile, isPackage);
  // One fitting hint is enough. The list of library modules and the general explanation follow
  // only when nothing better was found.
  if (!advice.empty()) return addNote(diagnostics, error, advice);
  std::string library;
  for (const std::string& module : listModules(state, libraryFilePrefix)) {
    library += joinTexts(library.empty() ? "" : ", ", module);
  }
  addHelp(diagnostics, error, joinTexts("the library has ", library));
  advice = adviceForWord(name);
  if (advice.empty()) {
    advice = joinTexts("a module is a file ", name, sourceSuffix, " beside this one, or a package ",
                       packageDirectoryName, '/', name, '/', name, sourceSuffix);
  }
  addNote(diagnostics, error, advice);
}

bool importLocalModule(LoaderState& state, const Import& import, Id<SearchRoot> root,
                       std::string_view name, const std::string& file) {
  // Modules are told apart by their file, so two imports that lead to the same path share one
  // module, whatever names they were written with.
  if (const Id<Module>* known = state.modulesByPath.find(file)) {
    return recordTarget(state, import, *known);
  }
  Text moduleName = qualifiedChildName(state, root, name);
  return loadTarget(state, import, addImportedModule(state, file, root, moduleName));
}

// Expects a search that found a directory. The package is imported through its root file, which
// has the same name as the folder: for 'geo' that is 'geo/geo' with the source suffix.
bool importPackage(LoaderState& state, const Import& import, std::string_view name,
                   const PackageSearch& search) {
  CompilationContext& context = state.context;
  std::string_view first = name.substr(0, name.find('.'));
  std::string shownDirectory = joinTexts(search.directory, '/');
  std::string rootFile = joinAndNormalize(search.directory, joinTexts(first, sourceSuffix));
  if (!isVfsFile(context.vfs, rootFile)) {
    Id<Diagnostic> error = reportError(
        context.diagnostics, import.location,
        joinTexts("the package '", first, "' in ", shownDirectory, " has no root file"));
    addNote(context.diagnostics, error, joinTexts("the root file is missing: ", rootFile));
    return false;
  }
  // Comes before the general refusal of dotted names, because inside the package there is a better
  // answer: in package 'geo' the import 'geo.area' is told to write 'area'.
  if (first != name &&
      first == context.searchRoots[context.modules[import.module].searchRoot].name) {
    Id<Diagnostic> error =
        reportError(context.diagnostics, import.location,
                    joinTexts("the package '", first, "' does not import itself"));
    addNote(context.diagnostics, error,
            joinTexts("in the package itself write '", name.substr(first.size() + 1), '\''));
    return false;
  }
  // From here on the name is the bare name of the package, so first and name are the same.
  if (first != name) {
    reportInsidePackage(state, import.location, name, first);
    return false;
  }
  Id<SearchRoot> importer = context.modules[import.module].searchRoot;
  // The package was loaded before and has its search root already; only the dependency of this
  // importer is checked and the link recorded.
  if (const Id<Module>* known = state.modulesByPath.find(rootFile)) {
    checkPackageDependency(state, importer, context.modules[*known].searchRoot, import.location);
    return recordTarget(state, import, *known);
  }
  Id<SearchRoot> root = addSearchRoot(context, internText(first), search.directory);
  // findPackage climbs along this link. Without it, the package could not find others that lie
  // beside it in the folder where it was found.
  context.searchRoots[root].parent = search.parent;
  Id<Module> target = addImportedModule(state, rootFile, root, internText(first));
  if (!target) return false;
  // Has to be set before the package is loaded: qualifiedChildName looks at it, and modules
  // imported from then on get names such as 'geo.area' and not just 'area'. The root module itself
  // was named above and stays 'geo'.
  context.searchRoots[root].rootModule = target;
  bool succeeded = loadTarget(state, import, target);
  // The dependency is checked even when loading failed, so the result of the load is kept aside
  // until then.
  checkPackageDependency(state, importer, root, import.location);
  return succeeded;
}

// The result is false in every case, so the caller can return the call itself.
bool reportReservedName(LoaderState& state, const Import& import, std::string_view name) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<Diagnostic> error =
      reportError(diagnostics, import.location,
                  joinTexts('\'', name, "' belongs to the library and cannot be imported"));
  addNote(diagnostics, error,
          "modules of the library are imported by their bare name, as in 'import files'");
  return false;
}

/// An import of a module of the program or of a package.
bool resolveProgramImport(LoaderState& state, const Import& import, std::string_view name) {
  CompilationContext& context = state.context;
  DiagnosticStore& diagnostics = context.diagnostics;
  // The name of compile-time code was reported when the file was parsed.
  if (name.substr(0, name.find('.')) == compileTimeNamespaceName) return false;
  if (name.starts_with('.')) {
    // Takes off all leading stops for the advice, so '..shapes' becomes 'shapes'.
    std::string_view bare = name.substr(std::min(name.find_first_not_of('.'), name.size()));
    Id<Diagnostic> error =
        reportError(diagnostics, import.location,
                    joinTexts('\'', name,
                              "' must not begin with a '.': names of modules count from "
                              "the directory of the main file or package"));
    addNote(diagnostics, error, joinTexts("write '", bare, '\''));
    return false;
  }
  if (name.starts_with(libraryPrefix) || name == coreModuleName) {
    return reportReservedName(state, import, name);
  }
  Id<SearchRoot> root = context.modules[import.module].searchRoot;
  std::string_view first = name.substr(0, name.find('.'));
  std::string localFile = moduleFilePath(context.searchRoots[root].directory, name);
  bool isLocal = isVfsFile(context.vfs, localFile);
  // Only the first part can name a package. The search is made even when a local file exists,
  // because the test for an ambiguous library name needs both answers.
  PackageSearch search = findPackage(state, root, first);
  if (first == name && isBuiltinLibraryName(state, name)) {
    if (!isLocal && search.directory.empty()) {
      // The library module is right only as long as nothing of that name exists in the program, so
      // the places that were empty have to be remembered.
      recordMissedPaths(state, import.module, search, localFile);
      return importLibraryModule(state, import, name);
    }
    Id<Diagnostic> error =
        reportError(diagnostics, import.location,
                    joinTexts('\'', name, "' can mean the module of the library or ",
                              isLocal ? localFile : joinTexts(search.directory, '/')));
    addNote(diagnostics, error, "give the module of the program another name");
    return false;
  }
  if (isLocal) {
    if (refusePackageFile(state, root, name, import.location)) return false;
    const Id<Module>* known = state.modulesByPath.find(localFile);
    // A main file that shares its name with a package would otherwise be taken for it, and the
    // program would import itself. When no package is hidden, the import goes on like that of any
    // other local file.
    if (known != nullptr && context.modules[*known].isMain) {
      if (std::string hidden = hiddenPackageNote(state, root, name); !hidden.empty()) {
        Id<Diagnostic> error =
            reportError(diagnostics, import.location,
                        joinTexts('\'', name, "' is the main file here, not the package"));
        addNote(diagnostics, error, hidden);
        return false;
      }
    }
    return importLocalModule(state, import, root, name, localFile);
  }
  // Recorded even when the package is then found: a local file that appears later would come
  // before the package and change the meaning of the import.
  recordMissedPaths(state, import.module, search, localFile);
  if (!search.directory.empty() && importPackage(state, import, name, search)) return true;
  // importPackage reports its own failures, so the general message is only for the case that no
  // package folder was found.
  if (search.directory.empty()) reportNotFound(state, import, name, search, localFile);
  forgiveRequirement(state, root, first);
  return false;
}

}  // namespace

// Walks the parts of the name along the directories they stand for. The name is refused when a
// part follows the package directory, has a root file of its own name and is not the last part. If
// P is the package directory, 'P.geo.area' is refused once 'P/geo' has its root file. 'P.geo'
// passes, because its file lies beside that folder and not in it.
bool refusePackageFile(LoaderState& state, Id<SearchRoot> root, std::string_view name,
                       SourceLocation location) {
  std::string directory = state.context.searchRoots[root].directory;
  std::string_view before;
  for (std::string_view rest = name; !rest.empty();) {
    std::string_view part = rest.substr(0, rest.find('.'));
    // Removes the part and the stop behind it. The last part has no stop, and the minimum keeps
    // the removal within what is left: 'a.b' shrinks to 'b' and then to nothing, which ends the
    // loop.
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    directory = joinAndNormalize(directory, part);
    std::string rootFile = joinTexts(directory, '/', part, sourceSuffix);
    if (before == packageDirectoryName && !rest.empty() && isVfsFile(state.context.vfs, rootFile)) {
      forgiveRequirement(state, root, part);
      reportInsidePackage(state, location, name, part);
      return true;
    }
    before = part;
  }
  return false;
}

// Empty unless both the file and a package of that name exist.
std::string hiddenPackageNote(LoaderState& state, Id<SearchRoot> root, std::string_view name) {
  const std::string& directory = state.context.searchRoots[root].directory;
  std::string file = moduleFilePath(directory, name);
  std::string package = findPackage(state, root, name).directory;
  // When the package that was found is the search root's own directory, the file belongs to that
  // very package and hides nothing.
  if (package.empty() || package == directory || !isVfsFile(state.context.vfs, file)) return {};
  return joinTexts(file, " hides ", package, "/; rename the file to import the package");
}

// Names are qualified only under a root that has a root module, as importPackage sets it. Under
// any other root the written name is used as it stands.
Text qualifiedChildName(const LoaderState& state, Id<SearchRoot> root, std::string_view name) {
  const SearchRoot& row = state.context.searchRoots[root];
  return internText(row.rootModule ? joinTexts(row.name, '.', name) : std::string(name));
}

// The position counts among the module's imports and is also the index in importedModules where
// the target goes, so both lists must have an entry for it.
bool resolveImport(LoaderState& state, Id<Module> module, size_t position) {
  const Module& row = state.context.modules[module];
  const SyntaxNode& node = state.context.tree.nodes[row.imports[position]];
  Import import{.module = module, .position = position, .location = node.location};
  return row.isStandard ? resolveLibraryImport(state, import, node.text)
                        : resolveProgramImport(state, import, node.text);
}

}  // namespace rung
