/*
 * Builds the text answer to a query for the records and interfaces of one package or of all.
 * queryModule picks the package, marks the declarations that count in a QueryState, gathers for
 * each marked one the others that its syntax names, and prints the wanted ones in dependency
 * order. The helpers share that state, which must be filled in this order: marks and file map are
 * complete before references are gathered, and references and name counts before printing starts.
 */
#include "analysis/module_query.h"

#include <algorithm>
#include <span>
#include <vector>

#include "model/declaration_queries.h"
#include "support/side_column.h"
#include "support/utf8.h"

namespace rung {
namespace {

constexpr int64_t longestLine = 100;

struct QueryState {
  const CompilationContext& context;
  std::string output{};
  SideColumn<Declaration, bool> selected{};  // would be listed for some package
  SideColumn<Declaration, std::vector<Id<Declaration>>> references{};
  Map<Id<SourceFile>, Id<Module>> fileModules{};
  Map<Text, int64_t> nameCounts{};  // how many selected declarations have the name
};

bool isLibraryRoot(const CompilationContext& context, Id<SearchRoot> root) {
  return context.searchRoots[root].directory.starts_with(builtinPrefix);
}

/// The name of the package, with its version and those that hold it when there are several.
std::string_view packageName(const CompilationContext& context, const SearchRoot& root) {
  // Roots under builtinPrefix are not counted, so a library of the same name does not force the
  // full name on a package. Two packages called `geo` are both shown by fullName, a single one
  // stays `geo`.
  auto named = std::ranges::count_if(context.searchRoots, [&](const SearchRoot& other) {
    return other.name == root.name && !other.directory.starts_with(builtinPrefix);
  });
  return named > 1 ? root.fullName : root.name;
}

/// Whether the declaration is listed for the package, or for any one when `root` is none.
bool isQueryItem(const CompilationContext& context, Id<Declaration> id, Id<SearchRoot> root) {
  const Declaration& declaration = context.declarations[id];
  const Module& module = context.modules[declaration.module];
  bool isListedKind =
      isRecordKind(declaration.kind) || declaration.kind == DeclarationKind::Interface;
  return isListedKind && !declaration.parent && !module.isStandard && module.searchRoot &&
         !isLibraryRoot(context, module.searchRoot) && (!root || module.searchRoot == root);
}

// Finds the declaration that a single node names, or none. A plain name is looked up in the module
// of the node's file first and then among the file's imported names, so an own declaration hides
// an imported one. For `shapes.Circle` the object must be a plain name that is a module alias in
// this file; the declarations of that module are then searched for `Circle`.
Id<Declaration> namedDeclaration(const QueryState& state, const SyntaxNode& node) {
  Id<SourceFile> file = fileOf(node.location);
  const CompilationContext& context = state.context;
  const FileNames* names =
      file && file.index < context.fileNames.size() ? &context.fileNames[file] : nullptr;
  if (node.kind == NodeKind::NameExpr) {
    if (const Id<Module>* module = state.fileModules.find(file)) {
      Id<Declaration> own = context.modules[*module].names.valueOr(node.text, {});
      if (own) return own;
    }
    return names != nullptr ? names->importedNames.valueOr(node.text, {}) : Id<Declaration>{};
  }
  if (node.kind != NodeKind::MemberExpr || !node.childA || names == nullptr) return {};
  const SyntaxNode& object = context.tree.nodes[node.childA];
  if (object.kind != NodeKind::NameExpr) return {};
  Id<Module> module = names->moduleAliases.valueOr(object.text, {});
  if (!module) return {};
  for (Id<Declaration> declaration : context.modules[module].declarations) {
    if (context.declarations[declaration].name == node.text) return declaration;
  }
  return {};
}

/// Appends the declarations that are named below the node, each once.
void collectReferences(const QueryState& state, Id<SyntaxNode> start,
                       std::vector<Id<Declaration>>& references) {
  // The stack visits the last child first, so references do not come in source order. That does
  // not show in the output: orderItems only asks whether a used one is still waiting, and
  // appendWrappedList sorts.
  std::vector<Id<SyntaxNode>> work{start};
  while (!work.empty()) {
    Id<SyntaxNode> id = work.back();
    work.pop_back();
    if (!id) continue;
    const SyntaxNode& node = state.context.tree.nodes[id];
    Id<Declaration> found = namedDeclaration(state, node);
    if (found && std::find(references.begin(), references.end(), found) == references.end()) {
      references.push_back(found);
    }
    work.push_back(node.childA);
    work.push_back(node.childB);
    if (node.kind != NodeKind::ForStmt) work.push_back(node.childC);
    for (std::span<const Id<SyntaxNode>> list :
         {childList(state.context.tree, id), secondChildList(state.context.tree, id)}) {
      work.insert(work.end(), list.begin(), list.end());
    }
  }
}

std::vector<Id<Declaration>> referencesOf(const QueryState& state, Id<Declaration> id) {
  const CompilationContext& context = state.context;
  const Declaration& declaration = context.declarations[id];
  std::vector<Id<Declaration>> found;
  collectReferences(state, declaration.node, found);
  for (Id<Member> member : declaration.members) {
    collectReferences(state, context.members[member].node, found);
  }
  for (Id<Function> function : declaration.functions) {
    collectReferences(state, context.functions[function].node, found);
    collectReferences(state, context.functions[function].bodyNode, found);
  }
  for (Id<SyntaxNode> node : declaration.interfaceNodes) collectReferences(state, node, found);
  // Dropping the declaration itself keeps a record that names its own type from waiting for itself
  // in orderItems. The marks in `selected` must be final here, otherwise uses would be lost.
  std::erase_if(found,
                [&](Id<Declaration> other) { return other == id || !state.selected[other]; });
  return found;
}

/// Each item behind those that it uses; where they use each other, in the order of the source.
std::vector<Id<Declaration>> orderItems(const QueryState& state,
                                        const std::vector<Id<Declaration>>& items) {
  // Takes the first waiting item whose uses are all placed, then searches from the start again.
  // With A, B, C where A uses C, the result is B, C, A. A used declaration outside `items` is not
  // waiting and holds nothing back. The items must be distinct, since the loop runs until `order`
  // is as long as `items` and an item stops waiting once.
  std::vector<Id<Declaration>> order;
  SideColumn<Declaration, bool> isWaiting(state.context.declarations.size(), false);
  for (Id<Declaration> item : items) isWaiting[item] = true;
  auto isReady = [&](Id<Declaration> item) {
    const std::vector<Id<Declaration>>& used = state.references[item];
    return isWaiting[item] &&
           std::none_of(used.begin(), used.end(), [&](auto other) { return isWaiting[other]; });
  };
  while (order.size() < items.size()) {
    auto next = std::find_if(items.begin(), items.end(), isReady);
    // Nothing is ready only when a cycle is left. Taking the first waiting item lets the loop go
    // on: when A and B use each other, A comes first and B is ready next.
    if (next == items.end()) {
      next = std::find_if(items.begin(), items.end(), [&](auto item) { return isWaiting[item]; });
    }
    order.push_back(*next);
    isWaiting[*next] = false;
  }
  return order;
}

std::string_view rootDisplayName(const CompilationContext& context, Id<Declaration> declaration) {
  const Module& module = context.modules[context.declarations[declaration].module];
  const SearchRoot& root = context.searchRoots[module.searchRoot];
  return root.rootModule ? packageName(context, root) : context.modules[mainModule(context)].name;
}

// A name that only one selected declaration has stands alone; with a count of 2 or more it gets
// its package in front, as in `geo.Point`. The counts cover all packages, so this also happens
// when just one package is listed.
std::string referenceDisplayName(const QueryState& state, Id<Declaration> declaration) {
  Text name = state.context.declarations[declaration].name;
  if (state.nameCounts.valueOr(name, 0) < 2) return name.string();
  return joinTexts(rootDisplayName(state.context, declaration), ".", name);
}

int64_t countCharacters(std::string_view text) {
  int64_t count = 0;
  for (size_t at = 0; at < text.size(); count++) at += size_t(decodeCharacter(text, at).length);
  return count;
}

void appendWrappedList(QueryState& state, std::string_view label, std::vector<std::string> items) {
  if (items.empty()) return;
  std::sort(items.begin(), items.end());
  std::string line = joinTexts("    ", label, ": ");
  // Continuation lines start under the first item: for `uses` the prefix is 10 bytes long, so they
  // get 10 blanks.
  const std::string pad(line.size(), ' ');
  line += items[0];
  for (size_t i = 1; i < items.size(); i++) {
    // The 2 is for the comma and the blank. A line of 90 characters still takes an item of 8,
    // while an item of 9 starts a new line.
    if (countCharacters(line) + countCharacters(items[i]) + 2 <= longestLine) {
      line += joinTexts(", ", items[i]);
    } else {
      state.output += joinTexts("\n", line, ",");
      line = pad + items[i];
    }
  }
  state.output += joinTexts("\n", line);
}

void appendItem(QueryState& state, Id<Declaration> id, bool showsRoot) {
  const Declaration& declaration = state.context.declarations[id];
  std::string_view kind;
  if (declaration.kind == DeclarationKind::ReferenceRecord) kind = "object ";
  if (declaration.kind == DeclarationKind::Interface) kind = "interface ";
  state.output += joinTexts("\n", kind, declaration.name);
  if (showsRoot) state.output += joinTexts("  (", rootDisplayName(state.context, id), ")");

  std::vector<std::string> interfaces, others;
  for (Id<Declaration> used : state.references[id]) {
    bool isInterface = state.context.declarations[used].kind == DeclarationKind::Interface;
    (isInterface ? interfaces : others).push_back(referenceDisplayName(state, used));
  }
  appendWrappedList(state, "uses", std::move(others));
  appendWrappedList(state, "interfaces", std::move(interfaces));
}

}  // namespace

std::optional<std::string> queryModule(const CompilationContext& context, std::string_view name) {
  Id<SearchRoot> root;
  for (Id<SearchRoot> id : context.searchRoots.ids()) {
    const SearchRoot& row = context.searchRoots[id];
    bool isMeant = !name.empty() && (row.name == name || row.fullName == name);
    if (isMeant && !root && !isLibraryRoot(context, id)) root = id;
  }
  if (!name.empty() && !root) return std::nullopt;

  QueryState state{context};
  state.selected.growTo(context.declarations.size(), false);
  std::vector<Id<Declaration>> items;
  for (Id<Module> module : context.moduleOrder) {
    state.fileModules[context.modules[module].file] = module;
    for (Id<Declaration> declaration : context.modules[module].declarations) {
      // Declarations of all packages are marked even if one package was asked for, since its items
      // may use types of the others, which must appear in their lists.
      state.selected[declaration] = isQueryItem(context, declaration, {});
      if (isQueryItem(context, declaration, root)) items.push_back(declaration);
    }
  }
  // Needs the finished marks and file map of the loop above. Unselected declarations get an empty
  // row too, so that each row is found under the id of its declaration.
  for (Id<Declaration> id : context.declarations.ids()) {
    state.references.add(state.selected[id] ? referencesOf(state, id)
                                            : std::vector<Id<Declaration>>());
    if (state.selected[id]) state.nameCounts[context.declarations[id].name]++;
  }

  state.output =
      joinTexts("declarations of ", name.empty() ? "all packages" : "package ", name, ":");
  Id<SearchRoot> mainRoot = context.modules[mainModule(context)].searchRoot;
  for (Id<Declaration> item : orderItems(state, items)) {
    Id<Module> module = context.declarations[item].module;
    // The package is shown only in a listing of all packages, and there only for items from
    // outside the main module's package.
    appendItem(state, item, !root && context.modules[module].searchRoot != mainRoot);
  }
  return std::move(state.output);
}

}  // namespace rung
