/*
 * Loads a program depth first into the shared LoaderState and its context. loadProgram registers
 * the main file, loads the implicit library module, then loads the main module. Loading a module
 * parses it, collects its imports and resolves them one by one, and the module joins moduleOrder
 * only after that. Items marked as on demand stay unparsed until their name turns up in the text
 * pool. The last steps (import closures, declaration tables, warnings) need all modules and items
 * in place, so their order in loadProgram matters.
 */
#include "loader/program_loading.h"

#include "frontend/parser.h"
#include "loader/comptime_passes.h"
#include "loader/declaration_tables.h"
#include "loader/import_resolution.h"
#include "loader/module_order.h"
#include "loader/packages.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "support/paths.h"
#include "support/product.h"

namespace rung {
namespace {

constexpr std::string_view coreRootFile = "core.rg";
constexpr std::string_view conditionStart = "when ";
/// What `check`, `ir` and `query` need to know of the run-time library.
constexpr std::string_view declarationsModuleName = "core.check.declarations";
constexpr std::string_view declarationsFile = "<lib>/core/check/declarations.rg";

/// Keeps the tokens and nodes of a file within their tables.
constexpr size_t maximumSourceSize = size_t(128) << 20;

/// The text of a file of the program. None, with an error, when it cannot be read.
std::optional<std::string> readSource(LoaderState& state, std::string_view path) {
  std::optional<std::string> contents = readVfsFile(state.context.vfs, path);
  // A file of exactly 128 MiB still passes. A larger one fails like an unreadable one, and only
  // the error text tells them apart.
  if (contents && contents->size() <= maximumSourceSize) return contents;
  reportError(state.context.diagnostics, noLocation,
              contents ? joinTexts(path, " is too large for a source file")
                       : joinTexts("cannot read ", path));
  return std::nullopt;
}

/// Parses parts of a file and evaluates their compile-time code.
Id<SyntaxNode> parseSourceParts(LoaderState& state, Id<SourceFile> file,
                                std::span<const SourcePart> parts) {
  CompilationContext& context = state.context;
  // The size of the table before parsing marks where the new nodes begin, so that the compile-time
  // passes can start there and not at the nodes of earlier files.
  int32_t firstNode = context.tree.nodes.size();
  Id<SyntaxNode> root =
      parseModuleParts(context.diagnostics, context.tree, file, parts, state.tokens);
  runComptimePasses(context, context.diagnostics.files[file].path, root, firstNode);
  return root;
}

/// Leaves out the items that are parsed on demand.
Id<SyntaxNode> parseModuleSource(LoaderState& state, Id<SourceFile> file) {
  std::string_view text = state.context.diagnostics.files[file].contents;
  std::vector<SourcePart> parts;
  // Walks the items in the order of the text and keeps the gaps between them. With items at 10 to
  // 20 and 20 to 30 in a text of 50 bytes, the parts are 0 to 10 and 30 to 50. Each part carries
  // its starting line, so that locations stay those of the whole file.
  OnDemandItem last{.endLine = 1};
  if (const std::vector<OnDemandItem>* items = state.itemsOnDemand.find(file)) {
    for (const OnDemandItem& item : *items) {
      // Items that touch leave no gap and add no part. The first item adds one in any case, even
      // an empty one when it starts at 0.
      if (item.start > last.end || last.end == 0) {
        parts.push_back({text.substr(last.end, item.start - last.end), int64_t(last.endLine)});
      }
      last = item;
    }
  }
  parts.push_back({text.substr(last.end), int64_t(last.endLine)});
  return parseSourceParts(state, file, parts);
}

/// Parses the items that something names by now. False when there are none.
bool addNamedItems(LoaderState& state, Id<Module> module, std::vector<OnDemandItem>& items) {
  CompilationContext& context = state.context;
  const Module& row = context.modules[module];
  std::string_view text = context.diagnostics.files[row.file].contents;
  std::vector<SourcePart> parts;
  // The predicate also collects: an item whose name is in the pool gives its text to the parts and
  // leaves the list, so it is parsed once. The others wait for a later pass.
  std::erase_if(items, [&](const OnDemandItem& item) {
    if (findText(item.nameIn(text)).empty()) return false;
    parts.push_back({text.substr(item.start, item.end - item.start), int64_t(item.line)});
    return true;
  });
  if (parts.empty()) return false;
  Id<SyntaxNode> added = parseSourceParts(state, row.file, parts);
  std::vector<Id<SyntaxNode>> all;
  // The old root stays and takes over the children of the new one, which come last here whatever
  // their place in the file. addItemsOnDemand puts them in order afterwards.
  for (Id<SyntaxNode> root : {row.rootNode, added}) {
    std::span<const Id<SyntaxNode>> list = childList(context.tree, root);
    all.insert(all.end(), list.begin(), list.end());
  }
  setChildList(context.tree, row.rootNode, all);
  return true;
}

/// Whoever uses a declaration names it, or names something that does. All names are texts of the
/// pool once the files that have them are parsed.
void addItemsOnDemand(LoaderState& state) {
  CompilationContext& context = state.context;
  Set<Id<Module>> changed;
  // Parsing an item can bring new names into the pool, and these may name items of modules already
  // visited. So passes repeat until one finds nothing: if main names A and A names B in an earlier
  // module, B comes in the second pass and the third ends the loop. It must end, since found items
  // leave their lists.
  for (bool isFound = true; isFound;) {
    isFound = false;
    for (Id<Module> module : context.moduleOrder) {
      std::vector<OnDemandItem>* items = state.itemsOnDemand.find(context.modules[module].file);
      if (items == nullptr || !addNamedItems(state, module, *items)) continue;
      changed.add(module);
      isFound = true;
    }
  }
  for (Id<Module> module : changed) {
    Id<SyntaxNode> root = context.modules[module].rootNode;
    std::span<const Id<SyntaxNode>> list = childList(context.tree, root);
    std::vector<Id<SyntaxNode>> items(list.begin(), list.end());
    // The late items were appended, so sorting by location restores the order of the source before
    // the top-level items are ordered again. This waits for the end, once for each changed module.
    std::ranges::sort(items, {},
                      [&](Id<SyntaxNode> id) { return context.tree.nodes[id].location; });
    setChildList(context.tree, root, items);
    orderTopLevelItems(state, root);
  }
}

/// Whether the condition on the first line of a file leaves it out. Nearly half of the library is
/// for other targets, and need not be parsed.
bool isLeftOut(LoaderState& state, Id<SourceFile> file) {
  std::string_view text = state.context.diagnostics.files[file].contents;
  std::string_view line = text.substr(0, text.find('\n'));
  // A first line that ends with a colon is no condition on the file, so the file stays in.
  if (!line.starts_with(conditionStart) || line.ends_with(':')) return false;
  SourcePart part{line};
  // Only the first line is parsed here. The compile-time passes leave their verdict in the root
  // node, where 1 means that the file is left out.
  return state.context.tree.nodes[parseSourceParts(state, file, {&part, 1})].intValue == 1;
}

/// The implicit module also holds the items of the other files directly in the core directory.
void addCoreFiles(LoaderState& state, Id<Module> module) {
  CompilationContext& context = state.context;
  if (context.modules[module].isCached) return;  // one text stands for all of them
  Id<SyntaxNode> root = context.modules[module].rootNode;
  std::span<const Id<SyntaxNode>> own = childList(context.tree, root);
  // A copy, because parsing the other files adds to the tree while the list is being gathered.
  std::vector<Id<SyntaxNode>> items(own.begin(), own.end());
  std::optional<std::vector<std::string>> entries = listVfsDirectory(context.vfs, coreDirectory);
  for (const std::string& entry : entries.value_or(std::vector<std::string>())) {
    if (!entry.ends_with(sourceSuffix) || entry == coreRootFile) continue;
    std::string path = joinTexts(coreFilePrefix, entry);
    std::string contents = readVfsFile(context.vfs, path).value_or("");
    Id<SourceFile> file = registerModuleSource(state, path, path, std::move(contents));
    // No further file can be registered. The root keeps its own items only, as the gathered list
    // is not stored.
    if (!file) return;
    // A file left out stays registered as a source file, but is not among the files of the module
    // and adds no items.
    if (isLeftOut(state, file)) continue;
    context.modules[module].files.push_back(file);
    std::span<const Id<SyntaxNode>> added = childList(context.tree, parseModuleSource(state, file));
    items.insert(items.end(), added.begin(), added.end());
  }
  setChildList(context.tree, root, items);
}

/// The file's name up to its last full stop.
std::string_view mainModuleName(std::string_view path) {
  std::string_view name = lastPartOf(path);
  return name.substr(0, name.rfind('.'));
}

// Hands the header of a main or root file to applyPackageHeader and reports one in any other file.
// Library modules are passed over. The error gets a help text only when the file is named after
// the package, as json.rg with the line 'package json' would be.
void takePackageHeader(LoaderState& state, Id<Module> module) {
  CompilationContext& context = state.context;
  const Module& row = context.modules[module];
  Id<SyntaxNode> header = context.tree.nodes[row.rootNode].childC;
  if (!header || row.isStandard) return;
  if (row.isMain || context.searchRoots[row.searchRoot].rootModule == module) {
    return applyPackageHeader(state, module, header);
  }
  const SyntaxNode& node = context.tree.nodes[header];
  Id<Diagnostic> error =
      reportError(context.diagnostics, node.location,
                  joinTexts("the line 'package ", node.text, "' does not belong in this file"));
  addNote(context.diagnostics, error,
          "only the main file and the root file of a package describe a package");
  const std::string& file = context.diagnostics.files[row.file].name;
  if (mainModuleName(file) != node.text) return;  // no root file
  auto isEntry = [&](Id<SyntaxNode> item) { return context.tree.nodes[item].text == entryName; };
  // The main module exists by now: loadProgram adds it before any module outside the library is
  // loaded, and library modules have returned above. Its items are parsed too, since its imports
  // are resolved after processModule.
  const Module& program = *std::ranges::find_if(context.modules, &Module::isMain);
  addHelp(context.diagnostics, error,
          std::ranges::any_of(childList(context.tree, program.rootNode), isEntry)
              ? joinTexts("a program that uses the package '", node.text,
                          "' stands beside the folder ", packageDirectoryName, "/, not in it")
              : joinTexts("the files of the package are checked with ", file));
}

// Parses a module and prepares its row, without loading what it imports; loadModule does that
// next. The package header is taken first, so that the requirements are known when the imports are
// resolved.
void processModule(LoaderState& state, Id<Module> module) {
  CompilationContext& context = state.context;
  Module& row = context.modules[module];
  row.rootNode = parseModuleSource(state, row.file);
  row.loadState = LoadState::Parsed;
  Id<SyntaxNode> condition = context.tree.nodes[row.rootNode].childA;
  if (condition && row.isMain && !row.isStandard) {
    reportError(context.diagnostics, context.tree.nodes[condition].location,
                "the main file cannot be switched off by a 'when' line");
  }
  if (isCoreModule(context, module) && row.name == coreModuleName) {
    // This comes before orderTopLevelItems, so that the items of all core files are ordered
    // together.
    addCoreFiles(state, module);
  } else {
    takePackageHeader(state, module);
  }
  orderTopLevelItems(state, row.rootNode);
  for (Id<SyntaxNode> import : secondChildList(context.tree, row.rootNode)) {
    row.imports.push_back(import);
    // Both lists run in parallel: the module for imports[i] belongs in importedModules[i], which
    // stays empty until the import is resolved and if it fails.
    row.importedModules.emplace_back();
  }
  for (Id<SyntaxNode> item : childList(context.tree, row.rootNode)) {
    const SyntaxNode& node = context.tree.nodes[item];
    if (node.kind == NodeKind::TypeDecl && node.childC) {
      // Only noted here. resolveFileLists loads the listed modules after the main module and its
      // imports.
      state.fileLists.push_back({.declaration = item, .module = module, .targets = {}});
    }
  }
}

/// The module that every program has without importing it. False when the library lacks it.
bool loadImplicitModule(LoaderState& state) {
  // Code generation needs the whole library, so it starts from the core root file, and
  // addCoreFiles merges in the rest. Otherwise one file of declarations is enough; its module has
  // another name, so nothing is merged.
  bool isWhole = state.codeGenerationMode;
  std::string path =
      isWhole ? joinTexts(coreFilePrefix, coreRootFile) : std::string(declarationsFile);
  std::optional<std::string> contents = readVfsFile(state.context.vfs, path);
  if (!contents) {
    reportError(state.context.diagnostics, noLocation,
                joinTexts("the built-in library is missing: cannot read ", path));
    return false;
  }
  Id<Module> module =
      addStandardModule(state, internText(isWhole ? coreModuleName : declarationsModuleName), path,
                        std::move(*contents));
  // From here on implicitImport tells loadProgram that the library was found. A return before it
  // is set ends the loading; a false from loadModule below does not.
  if (!module) return false;
  state.implicitImport =
      addSearchRoot(state.context, internText(coreModuleName), std::string(coreDirectory));
  state.context.modules[module].searchRoot = state.implicitImport;
  return loadModule(state, module);
}

// Gives each module the set of modules that it reaches through imports. One pass is enough because
// moduleOrder puts imported modules first: if a imports b and b imports c, the order is c, b, a,
// so b gets c, and a gets b and then c from the finished set of b. Failed imports have no target
// and are skipped.
void collectImportClosures(CompilationContext& context) {
  for (Id<Module> id : context.moduleOrder) {
    Module& module = context.modules[id];
    auto addDependency = [&](Id<Module> dependency) { module.importClosure.add(dependency); };
    for (Id<Module> target : module.importedModules) {
      if (!target) continue;
      addDependency(target);
      for (Id<Module> further : context.modules[target].importClosure) addDependency(further);
    }
  }
}

// Warns about each '-D' name that no registered file has read, going by the names recorded under
// the path of the file.
void warnUnusedDefines(CompilationContext& context) {
  const TargetRecord& target = context.target;
  // The build cache also knows what files read that this program does not use.
  auto isRead = [&](Text name) {
    return std::ranges::any_of(context.diagnostics.files, [&](const SourceFile& file) {
      const Set<Text>* names = target.definesRead.find(findText(file.path));
      return names != nullptr && names->contains(name);
    });
  };
  for (const auto& [name, value] : target.defineValues) {
    if (isRead(name)) continue;
    bool isSetting = std::find(std::begin(androidSettingNames), std::end(androidSettingNames),
                               name.view()) != std::end(androidSettingNames);
    // The Android settings count as used on that platform even if no file reads them. On other
    // targets they are reported like the rest.
    if (target.platform == Platform::Android && isSetting) continue;
    reportWarning(context.diagnostics, noLocation,
                  joinTexts("nothing in the program reads '", name, "', which '-D' defines"));
  }
}

}  // namespace

// Turns a dotted module name into a path: "net.http" in the directory "lib" becomes "lib/net/http"
// with the source suffix.
std::string moduleFilePath(std::string_view directory, std::string_view name) {
  std::string path(name);
  std::replace(path.begin(), path.end(), '.', '/');
  return joinAndNormalize(directory, path + std::string(sourceSuffix));
}

// Gives the name of the file and the line, such as "main.rg:12", for use inside messages.
std::string describePlace(const LoaderState& state, SourceLocation location) {
  return joinTexts(state.context.diagnostics.files[fileOf(location)].name, ':', lineOf(location));
}

// Adds a file to the source files, with the text of the build cache in place of its own if there
// is an override. Gives no id when the table is full; isFull then stays set, and later calls
// return at once.
Id<SourceFile> registerModuleSource(LoaderState& state, std::string path, std::string name,
                                    std::string contents) {
  if (state.isFull) return {};
  SourceOverride* override = state.sourceOverrides.find(path);
  // The build cache asks for changes of the program's files. The library changes with the compiler.
  uint64_t hash = 0;
  if (override != nullptr) {
    hash = override->hash;
  } else if (!path.starts_with(builtinPrefix)) {
    hash = hashFnv1a(hashOffsetBasis, contents);
  }
  std::vector<OnDemandItem> items;
  if (override != nullptr) {
    // Text and items are moved out of the override, so it serves for one registration only.
    contents = std::move(override->text);
    items = std::move(override->items);
  }
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<SourceFile> file =
      addSourceFile(diagnostics, std::move(path), std::move(name), std::move(contents));
  state.isFull = !file;
  if (!file) return {};
  // The flag does double duty: the callers read it back to set isCached on the module.
  diagnostics.files[file].silenced = override != nullptr;
  if (!items.empty()) state.itemsOnDemand.add(file, std::move(items));
  state.context.records.fileContentHashes[file] = hash;
  return file;
}

// Makes the row of a module outside the library, but neither parses it nor follows its imports;
// that takes a call of loadModule. The path is entered at once, so that a lookup finds the module
// even while it is still loading.
Id<Module> addImportedModule(LoaderState& state, const std::string& path, Id<SearchRoot> root,
                             Text name) {
  // The build cache has compared the file itself.
  std::optional<std::string> contents{""};
  if (!state.sourceOverrides.contains(path)) contents = readSource(state, path);
  if (!contents) return {};
  Id<SourceFile> file = registerModuleSource(state, path, path, std::move(*contents));
  if (!file) return {};
  Id<Module> module = addModuleRecord(state.context, name, file, false);
  Module& row = state.context.modules[module];
  row.isCached = state.context.diagnostics.files[file].silenced;
  row.path = path;
  row.searchRoot = root;
  state.modulesByPath.add(path, module);
  return module;
}

// Library modules are found by name, not by path. No search root is set here; loadImplicitModule,
// for one, sets it afterwards.
Id<Module> addStandardModule(LoaderState& state, Text name, const std::string& path,
                             std::string contents) {
  Id<SourceFile> file = registerModuleSource(state, path, path, std::move(contents));
  if (!file) return {};
  Id<Module> module = addModuleRecord(state.context, name, file, true);
  state.context.modules[module].isCached = state.context.diagnostics.files[file].silenced;
  state.standardModules.add(name, module);
  return module;
}

// Parses a module, then resolves its imports while it is on the loading stack. It ends up as
// Loaded and in moduleOrder even when an import failed, so that the later steps still cover it.
bool loadModule(LoaderState& state, Id<Module> module) {
  state.loadingStack.push_back(module);
  processModule(state, module);
  Module& row = state.context.modules[module];
  bool succeeded = true;
  // The &= does not stop at a failure, so the remaining imports are resolved and report their own
  // errors.
  for (size_t i = 0; i < row.imports.size(); i++) succeeded &= resolveImport(state, module, i);
  state.loadingStack.pop_back();
  row.loadState = LoadState::Loaded;
  state.context.moduleOrder.push_back(module);
  return succeeded;
}

bool loadProgram(LoaderState& state, std::string_view mainPath) {
  CompilationContext& context = state.context;
  std::string path = normalizePath(mainPath);
  state.rootDirectory = directoryOf(path);
  std::optional<std::string> contents = readSource(state, mainPath);
  if (!contents) return false;
  // The main file does not go through registerModuleSource, so no override can replace its text.
  Id<SourceFile> file = addSourceFile(context.diagnostics, std::string(mainPath),
                                      std::string(mainPath), std::move(*contents));
  if (!file) return false;
  bool succeeded = loadImplicitModule(state);
  // Without the library nothing else can load. If only one of its imports failed, loading goes on
  // to report more.
  if (!state.implicitImport) return false;

  state.mainImport = addSearchRoot(context, {}, state.rootDirectory);
  Id<Module> main = addModuleRecord(context, internText(mainModuleName(mainPath)), file, false);
  Module& row = context.modules[main];
  row.isMain = true;
  row.searchRoot = state.mainImport;
  row.path = path;
  state.modulesByPath.add(path, main);
  succeeded &= loadModule(state, main);
  succeeded &= resolveFileLists(state);
  // All modules must be loaded by now, since any of them may name an item. The declaration tables
  // follow, so that they include the items added here.
  addItemsOnDemand(state);

  collectImportClosures(context);
  buildDeclarationTables(state);
  checkUnusedDependencies(state);
  assignModuleSymbols(context);
  warnUnusedDefines(context);
  // The count also catches errors that no return value carries, such as a package line in the
  // wrong file.
  return succeeded && context.diagnostics.errorCount == 0;
}

}  // namespace rung
