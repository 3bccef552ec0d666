/*
 * Guards members that an 'extend' block in another module adds to a declaration, so that they are
 * used only where that module is imported. Functions are reduced to their module and a quoted
 * name, then take the same path as other members. An accepted use can also mark the import as
 * used, and a refused one gets advice that depends on the package. A separate helper reads the
 * element type out of an expected type.
 */
#include "check/extension_members.h"

#include "check/checker_services.h"
#include "check/node_access.h"

namespace rung {

void checkAddedMemberUse(CheckerState& state, Id<SyntaxNode> node, Id<Declaration> declaration,
                         std::string_view description, Id<Module> module) {
  CompilationContext& context = state.context;
  if (!module || module == state.position.module) return;
  const Module& user = context.modules[state.position.module];
  // The two lists run in parallel: imports[i] is the syntax node behind importedModules[i].
  for (size_t i = 0; i < user.importedModules.size(); i++) {
    if (user.importedModules[i] != module) continue;
    const SyntaxNode& import = nodeOf(state, user.imports[i]);
    if (hasNodeFlag(import, NodeFlag::ImportsNames)) return;
    std::string_view path = import.text.view();
    // Without a dot, rfind gives npos, and npos + 1 wraps to 0: "colors" stays whole, while
    // "gfx.colors" gives "colors".
    std::string_view last = path.substr(path.rfind('.') + 1);
    markNameUsedInFile(state, import.secondText.empty() ? internText(last) : import.secondText);
    return;
  }
  SourceLocation location = nodeOf(state, node).location;
  Text record = context.declarations[declaration].name;
  // The package is tested first, because advice to import the module fits only a user in the same
  // package.
  if (!isSamePackage(context, state.position.module, module)) {
    Id<SearchRoot> root = context.modules[module].searchRoot;
    Text package = root ? context.searchRoots[root].name : Text{};
    Id<Diagnostic> error = reportCheckError(
        state, location,
        joinTexts(description, " of ", record, " can be used only inside the package ", package));
    addCheckHelp(state, error, "members that an 'extend' block adds belong to its package");
    return;
  }
  std::string name = modulePath(context, module);
  Id<Diagnostic> error =
      reportCheckError(state, location,
                       joinTexts(description, " of ", record, " is added by the module ", name,
                                 ", which is not imported here"));
  addCheckHelp(state, error, "import the module whose 'extend' block adds it");
  addCheckNote(state, error, joinTexts("write: import ", name));
}

void checkAddedFunctionUse(CheckerState& state, Id<SyntaxNode> node, Id<Declaration> declaration,
                           Id<Function> function) {
  if (!function) return;
  const Function& row = state.context.functions[function];
  if (row.isAddedByExtension)
    checkAddedMemberUse(state, node, declaration, joinTexts("the function '", row.name, "'"),
                        row.module);
}

Id<Type> expectedElementType(const CheckerState& state, Id<Type> type, TypeKind kind) {
  if (hasKind(state, type, TypeKind::Nullable)) type = rowOf(state, type).first;
  return hasKind(state, type, kind) ? rowOf(state, type).first : Id<Type>{};
}

}  // namespace rung
