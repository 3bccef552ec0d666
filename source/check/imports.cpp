/*
 * Binds the names of imports in the file that holds them, and later reports the imports that
 * nothing has used. bindImport fills the file's FileNames: single names go to importedNames, whole
 * modules to modulePaths and moduleAliases. A name that cannot be found goes through
 * reportMissingName, which looks for the likeliest explanation. checkUnusedImports compares these
 * bindings with usedNames, so it must run after the code that uses the names has been checked.
 */
#include "check/imports.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/names.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"

namespace rung {
namespace {

/// The name that an import of a whole module binds.
Text moduleBinding(const SyntaxNode& import) {
  // A name written behind 'as' wins. Otherwise the last part of the path is bound: an import of
  // part b inside a binds b, and a path without a separator binds itself.
  if (!import.secondText.empty()) return import.secondText;
  std::string_view path = import.text;
  size_t separator = path.rfind(memberSeparator);
  return separator == std::string_view::npos ? import.text : Text(path.substr(separator + 1));
}

// Searches from the end, so of several declarations with the same name the last one is found.
// Gives an empty id when there is none.
Id<Declaration> findModuleDeclaration(const CompilationContext& context, Id<Module> module,
                                      Text name) {
  const std::vector<Id<Declaration>>& declarations = context.modules[module].declarations;
  for (auto it = declarations.rbegin(); it != declarations.rend(); ++it) {
    if (context.declarations[*it].name == name) return *it;
  }
  return {};
}

/// The declaration among those of a module that has a function of that name.
Id<Declaration> findOwner(const CompilationContext& context,
                          const std::vector<Id<Declaration>>& declarations, Text name) {
  for (Id<Declaration> id : declarations) {
    if (findMethodByName(context, id, name)) return id;
  }
  return {};
}

/// Whether an import may bind the name; otherwise reports who has it.
bool isFreeName(CheckerState& state, Id<Module> module, SourceLocation location, Text name) {
  if (!isNameVisible(state, module, fileOf(location), name)) return true;
  const CompilationContext& context = state.context;
  const Map<Text, Id<Declaration>>& imported = context.fileNames[fileOf(location)].importedNames;
  // A declaration of the module itself goes before an imported one as the holder of the name. Both
  // can be missing, since a name can be visible for other reasons; the report then gets an empty
  // location.
  Id<Declaration> own = context.modules[module].names.valueOr(name, {});
  Id<Declaration> first = own ? own : imported.valueOr(name, {});
  Id<Diagnostic> error = reportTakenName(
      state, location, name, first ? context.declarations[first].location : SourceLocation{});
  if (!own) addCheckHelp(state, error, "write 'as' and another name behind the import");
  return false;
}

/// The declaration that an internal file of another package has under the name.
Id<Declaration> findInternal(const CompilationContext& context, Id<Module> importer,
                             Id<Module> target, Text name) {
  // Inside one package the rule about root files does not apply, so there is nothing to explain
  // and the search ends at once.
  if (isSamePackage(context, importer, target)) return {};
  // Looks through the known modules of the target's package, the target included, and takes the
  // first that declares the name.
  for (Id<Module> module : context.modules.ids()) {
    if (!isSamePackage(context, module, target)) continue;
    if (Id<Declaration> found = findModuleDeclaration(context, module, name)) return found;
  }
  return {};
}

void addInternalHelp(CheckerState& state, Id<Diagnostic> error, const Declaration& declaration) {
  const SourceFile& file = state.context.diagnostics.files[fileOf(declaration.location)];
  addCheckHelp(state, error,
               joinTexts("it is declared in ", file.name,
                         "; other packages see the package's root file only"));
}

/// Reports that the module `target` has no such declaration for `module`, and says what is meant.
void reportMissingName(CheckerState& state, Id<Module> module, Id<Module> target,
                       const SyntaxNode& import) {
  const CompilationContext& context = state.context;
  const Module& row = context.modules[target];
  // Works on a copy without the declarations hidden from the importer, so that the suggestions
  // drawn from it do not name something that the import could not reach either.
  std::vector<Id<Declaration>> visible = row.declarations;
  std::erase_if(visible, [&](Id<Declaration> each) { return isHiddenFrom(context, module, each); });
  Id<Diagnostic> error = reportCheckError(
      state, import.location,
      joinTexts("the module ", importedName(state, target), " has no '", import.text, "'"));
  // Only one explanation is given. The chain starts with definite causes, such as a module that is
  // switched off, and ends with a similar spelling. If no similar name is found either, the help
  // lists what the module contains.
  if (context.tree.nodes[row.rootNode].intValue == 1) {
    addCheckNote(state, error,
                 "its first line, a 'when', switches the module off here; put the import into a "
                 "'when', too");
  } else if (context.builtinNames.functions.contains(import.text)) {
    addCheckNote(state, error, joinTexts("'", import.text, "' is there without an import"));
  } else if (Id<Declaration> owner = findOwner(context, visible, import.text)) {
    Text record = context.declarations[owner].name;
    addCheckNote(state, error,
                 joinTexts("it is a function of ", record, ": import ", record, " and write ",
                           record, memberSeparator, import.text, "(...)"));
  } else if (std::string other = findModuleWith(state, module, import.text); !other.empty()) {
    addCheckNote(state, error, joinTexts("the module ", other, " has it"));
  } else if (Id<Declaration> found = findInternal(context, module, target, import.text)) {
    // Reached only after the search for a module that the importer could use instead has come back
    // empty.
    addInternalHelp(state, error, context.declarations[found]);
  } else if (!addSimilarNameNote(state, error, import.text, visible, [&](Id<Declaration> known) {
               return context.declarations[known].name;
             })) {
    addCheckHelp(state, error, contentsOfModule(state, target));
  }
}

// Looks the name up in the target under text and binds it in the file under secondText. For an
// import of a as b, text is a and secondText is b.
void bindImportedName(CheckerState& state, Id<Module> module, Id<Module> target, FileNames& names,
                      const SyntaxNode& import) {
  CompilationContext& context = state.context;
  SourceLocation location = import.location;
  Id<Declaration> id = findModuleDeclaration(context, target, import.text);
  if (!id || isHiddenFrom(context, module, id)) {
    reportMissingName(state, module, target, import);
    // Records the name that the file would have used, not the one looked for in the target.
    names.missingNames.add(import.secondText);
    return;
  }
  const Declaration& declaration = context.declarations[id];
  // The limits below hold between packages only; inside one package internal declarations, foreign
  // blocks and public blocks can all be imported.
  if (!isSamePackage(context, module, target)) {
    if (isInPackageScope(context, id)) {
      Id<SearchRoot> root = context.modules[target].searchRoot;
      Id<Diagnostic> error =
          reportCheckError(state, location,
                           joinTexts("'", import.text, "' is internal to the package ",
                                     context.searchRoots[root].name));
      return addInternalHelp(state, error, declaration);
    }
    if (declaration.kind == DeclarationKind::ForeignBlock ||
        declaration.kind == DeclarationKind::PublicBlock) {
      Id<Diagnostic> error = reportCheckError(
          state, location,
          joinTexts(import.text, " is a ",
                    declaration.kind == DeclarationKind::ForeignBlock ? "foreign" : "public",
                    " block, which only its own package can use"));
      addCheckHelp(state, error, "use a record of that package instead");
      return;
    }
  }
  // Importing the same declaration twice under one name is accepted. Without this test isFreeName
  // would find the name taken by the first import and report it.
  const Id<Declaration>* bound = names.importedNames.find(import.secondText);
  if (bound != nullptr && *bound == id) return;
  if (isFreeName(state, module, location, import.secondText)) {
    names.importedNames.add(import.secondText, id);
  }
}

void checkImportIsUsed(CheckerState& state, const SyntaxNode& import, bool isLibrary) {
  const CompilationContext& context = state.context;
  const FileNames& names = context.fileNames[fileOf(import.location)];
  // Names in discarded code are not resolved as uses, so they are looked up by their text, limited
  // to the file of the import. This keeps an import that only a build for another system needs.
  auto isUsed = [&](Text name) {
    return names.usedNames.contains(name) ||
           isNamedInDiscardedCode(context, name, [&](const SyntaxNode& node) {
             return fileOf(node.location) == fileOf(import.location);
           });
  };
  if (hasNodeFlag(import, NodeFlag::ImportsNames)) {
    for (Id<SyntaxNode> child : context.tree.childIndexes[import.list]) {
      const SyntaxNode& imported = context.tree.nodes[child];
      Text name = imported.secondText;
      // A name that was not bound already has its error from bindImportedName, so it is not called
      // unused as well.
      if (!names.importedNames.contains(name) || isUsed(name)) continue;
      Id<Diagnostic> error = reportCheckError(state, imported.location,
                                              joinTexts("the import '", name, "' is never used"));
      addCheckNote(state, error, "remove the name from the import");
    }
    return;
  }
  // The exception for core modules covers imports of a whole module only; single names imported
  // there are still checked above.
  if (isLibrary || isUsed(moduleBinding(import))) return;
  Id<Diagnostic> error = reportCheckError(
      state, import.location, joinTexts("the import '", import.text, "' is never used"));
  addCheckNote(state, error, "remove the line");
}

}  // namespace

void bindImport(CheckerState& state, Id<Module> module, int index) {
  CompilationContext& context = state.context;
  const Module& row = context.modules[module];
  // The module's imports and importedModules run in parallel: the same index gives the import's
  // syntax node and the module it leads to.
  Id<Module> target = row.importedModules[size_t(index)];
  if (!target) return;  // reported by the loader
  const SyntaxNode& import = context.tree.nodes[row.imports[size_t(index)]];
  FileNames& names = context.fileNames[fileOf(import.location)];
  if (hasNodeFlag(import, NodeFlag::ImportsNames)) {
    for (Id<SyntaxNode> child : context.tree.childIndexes[import.list]) {
      bindImportedName(state, module, target, names, context.tree.nodes[child]);
    }
    return;
  }
  // The full path is entered before the short name is tested, so it leads to the module even when
  // the short name is taken.
  names.modulePaths[import.text] = target;
  Text name = moduleBinding(import);
  const Id<Module>* bound = names.moduleAliases.find(name);
  // The same module under the same name again is no conflict, just as with single names.
  if (bound != nullptr && *bound == target) return;
  if (isFreeName(state, module, import.location, name)) names.moduleAliases.add(name, target);
}

// Works in two loops: the first adds the names used by extend declarations to usedNames, and the
// second reads that set, so the order must stay.
void checkUnusedImports(CheckerState& state) {
  CompilationContext& context = state.context;
  auto markNames = [&](Id<SyntaxNode> header, Set<Text>& names) {
    // The callback gives false for each node so that the search does not stop early and visits the
    // whole subtree.
    anyNode(context, header, [&](const SyntaxNode& node) {
      if (node.kind == NodeKind::NameExpr) names.add(node.text);
      return false;
    });
  };
  for (Id<Module> id : context.moduleOrder) {
    Id<SyntaxNode> root = context.modules[id].rootNode;
    if (!root) continue;
    for (Id<SyntaxNode> item : childList(context.tree, root)) {
      const SyntaxNode& node = context.tree.nodes[item];
      if (node.kind != NodeKind::ExtendDecl) continue;
      Set<Text>& names = context.fileNames[fileOf(node.location)].usedNames;
      // Extending a record is a use of its name, even if the file does not mention it elsewhere.
      names.add(node.text);
      // The record itself resolves the types of functions that it announces.
      for (Id<SyntaxNode> member : childList(context.tree, item)) {
        if (nodeKind(context, member) != NodeKind::FunctionDecl) continue;
        for (Id<SyntaxNode> parameter : childList(context.tree, member)) {
          markNames(parameter, names);
        }
        markNames(nodeChildA(context, member), names);
      }
    }
  }
  for (Id<Module> id : context.moduleOrder) {
    const Module& module = context.modules[id];
    // A cached module gets no reports of its own, although the loop above has marked names in its
    // files if it has a root node.
    if (module.isCached) continue;
    for (Id<SyntaxNode> import : module.imports) {
      checkImportIsUsed(state, context.tree.nodes[import], isCoreModule(context, id));
    }
  }
}

}  // namespace rung
