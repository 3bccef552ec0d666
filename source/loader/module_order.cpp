/*
 * Links modules to their imports, sorts the declarations of a module so that what is used comes
 * first, and gives modules their symbol names. Rings of imports show up through the loading stack,
 * rings of declarations as items that the sorting could not place; both are reported with the
 * chain that closes them. The symbol names build on the names and versions of the search roots, so
 * package headers have to be applied before they are assigned.
 */
#include "loader/module_order.h"

#include <queue>

#include "frontend/virtual_file_system.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "support/names.h"

namespace rung {
namespace {

constexpr std::string_view chainSeparator = " -> ";
// This character cannot stay in an identifier, so a package with a version gets a symbol with a
// hash.
constexpr char versionSeparator = '@';
constexpr char uniquifyingSeparator = '_';
constexpr std::string_view librarySymbolPrefix = "std_";
constexpr std::string_view ownUnitName = "main";  // of the unit that the program's own modules are

/// The items of a module on the way to their order. Items are named by their position.
struct ItemOrder {
  // A view of the child list in the tree, which has to stay unchanged until the new order is
  // complete.
  std::span<const Id<SyntaxNode>> items;
  // Positions in items, without the item's own and without repeats.
  std::vector<std::vector<int32_t>> dependencies;  // what each item names, in order of first use
  std::vector<bool> placed;
};

/// The names in the code of an item, each once, in the order of the walk.
void collectUsedNames(const SyntaxTree& tree, Id<SyntaxNode> item, Set<Text>& names,
                      std::vector<Id<SyntaxNode>>& work) {
  // An explicit stack takes the place of recursion, so deep nesting costs no call depth. The
  // caller passes the same vector for item after item to reuse its memory.
  work.assign(1, item);
  while (!work.empty()) {
    Id<SyntaxNode> id = work.back();
    work.pop_back();
    const SyntaxNode& node = tree.nodes[id];
    if (node.kind == NodeKind::NameExpr) names.add(node.text);
    addChildren(tree, node, work);
  }
}

void collectDependencies(const SyntaxTree& tree, ItemOrder& order) {
  // Filled for the whole module before names are looked up, since an item can name one that is
  // written further down.
  Map<Text, int32_t> positions;
  for (size_t i = 0; i < order.items.size(); i++) {
    const SyntaxNode& item = tree.nodes[order.items[i]];
    // An extension declares no name of its own: its text is the name of the record that it
    // extends.
    if (item.kind != NodeKind::ExtendDecl && !item.text.empty())
      positions.add(item.text, int32_t(i));
  }
  std::vector<Id<SyntaxNode>> work;
  for (size_t i = 0; i < order.items.size(); i++) {
    const SyntaxNode& item = tree.nodes[order.items[i]];
    Set<Text> names;
    collectUsedNames(tree, order.items[i], names, work);
    for (Id<SyntaxNode> child : childList(tree, order.items[i])) {
      const SyntaxNode& member = tree.nodes[child];
      if (member.kind == NodeKind::HandleMember || member.kind == NodeKind::CallbackMember ||
          member.kind == NodeKind::NestedDecl) {
        // Inside the item such a name means the member, not a declaration of the module that
        // happens to share it.
        names.remove(member.text);
      }
    }
    // Comes after the removal above, so that a member named like the record cannot take this
    // dependency away. It puts the extension behind its record.
    if (item.kind == NodeKind::ExtendDecl) names.add(item.text);
    std::vector<int32_t>& dependencies = order.dependencies.emplace_back();
    for (Text name : names) {
      const int32_t* position = positions.find(name);
      // Names without a position, such as those of locals, are no dependencies here. An item that
      // names itself would otherwise wait for itself forever.
      if (position != nullptr && *position != int32_t(i)) dependencies.push_back(*position);
    }
  }
}

/// Follows unplaced dependencies from the first item that cannot be placed until one repeats.
void reportDeclarationCycle(LoaderState& state, const ItemOrder& order) {
  // Needs at least one unplaced item. Such an item still waits for another unplaced one, or its
  // count would have dropped to zero, so the walk can go on until it meets an item for the second
  // time. One ring is reported, even if there are more.
  const SyntaxTree& tree = state.context.tree;
  DiagnosticStore& diagnostics = state.context.diagnostics;
  size_t first = 0;
  while (order.placed[first] || order.dependencies[first].empty()) first++;
  std::vector<int32_t> path{int32_t(first)};
  std::vector<bool> onPath(order.items.size());
  onPath[first] = true;
  while (true) {
    const std::vector<int32_t>& dependencies = order.dependencies[size_t(path.back())];
    auto next = std::find_if(dependencies.begin(), dependencies.end(),
                             [&](int32_t item) { return !order.placed[size_t(item)]; });
    if (next == dependencies.end()) return;
    if (!onPath[size_t(*next)]) {
      onPath[size_t(*next)] = true;
      path.push_back(*next);
      continue;
    }
    auto node = [&](int32_t item) { return tree.nodes[order.items[size_t(item)]]; };
    SyntaxNode repeated = node(*next);
    Id<Diagnostic> error = reportError(diagnostics, repeated.location,
                                       joinTexts('\'', repeated.text, "' and '",
                                                 node(path.back()).text, "' depend on each other"));
    std::string chain;
    // Starts at the repeated item, because the walk may have entered the ring from outside. With A
    // using B, B using C and C using B, the path is A, B, C, and the chain reads B -> C -> B.
    for (auto at = std::find(path.begin(), path.end(), *next); at != path.end(); ++at) {
      chain += joinTexts(node(*at).text, " (", describePlace(state, node(*at).location), ')',
                         chainSeparator);
    }
    addHelp(diagnostics, error, joinTexts(chain, repeated.text));
    addNote(
        diagnostics, error,
        "of two declarations only one can use the other, which gets what it needs as an argument "
        "or through an interface");
    return;
  }
}

/// The name of a search root with its version, behind those of the packages that hold it.
std::string qualifiedImportName(const CompilationContext& context, Id<SearchRoot> root) {
  const SearchRoot& row = context.searchRoots[root];
  if (row.name.empty()) return "";
  std::string name = row.name.string();
  if (!row.version.empty()) name += joinTexts(versionSeparator, row.version);
  if (!row.parent || context.searchRoots[row.parent].name.empty()) return name;
  return joinTexts(qualifiedImportName(context, row.parent), '.', name);
}

/// A name in a package. It depends on nothing else in the program, because the build cache keeps
/// code that has it.
std::string packageSymbol(std::string_view name) {
  // A name that had to be changed gets a hash, since different names can turn into the same
  // identifier. So does one that could be mistaken for a symbol of the library, the core or the
  // program's own unit.
  std::string symbol = sanitizeIdentifier(name);
  bool isTaken = symbol != name || name.starts_with(librarySymbolPrefix) ||
                 name == coreSymbolName || name == ownUnitName;
  return isTaken ? identifierWithHash(name) : symbol;
}

bool isOwnModule(const CompilationContext& context, Id<Module> id) {
  // Modules without a search root do not count as the program's own.
  Id<SearchRoot> root = context.modules[id].searchRoot;
  return root && context.searchRoots[root].name.empty();
}

std::string moduleSymbol(const CompilationContext& context, Id<Module> id) {
  const Module& module = context.modules[id];
  // The shared start of the core names is replaced by the core symbol, and the rest is made an
  // identifier.
  if (isCoreModule(context, id)) {
    return joinTexts(coreSymbolName,
                     sanitizeIdentifier(module.name.view().substr(coreModuleName.size())));
  }
  // These symbols can still collide, as "d.e" and "d_e" both give d_e; assignModuleSymbols
  // separates them.
  if (!module.searchRoot || isOwnModule(context, id)) return sanitizeIdentifier(module.name);
  const SearchRoot& root = context.searchRoots[module.searchRoot];
  std::string name = root.fullName.string();
  // A package of the library and one of the program can have the same name.
  if (root.directory.starts_with(builtinPrefix)) name += " of the library";
  if (module.name != root.name) name += joinTexts('.', module.name);
  return packageSymbol(name);
}

}  // namespace

bool recordImportTarget(LoaderState& state, Id<Module> module, size_t position, Id<Module> target,
                        SourceLocation location) {
  CompilationContext& context = state.context;
  // Also after an error: what the module names from there is no further mistake.
  context.modules[module].importedModules[position] = target;
  // A target in this state is still having its imports resolved, so this import leads back to it.
  // In other states there is no ring.
  if (context.modules[target].loadState != LoadState::Parsed) return true;
  Text name = context.modules[target].name;
  Id<Diagnostic> error = reportError(
      context.diagnostics, location,
      joinTexts("importing '", name, "' closes a ring of modules that import each other"));
  std::string chain;
  // The stack below the target led to the ring but is no part of it. With a, b, c on the stack and
  // c importing b, the chain reads b -> c -> b.
  auto first = std::find(state.loadingStack.begin(), state.loadingStack.end(), target);
  for (auto at = first; at != state.loadingStack.end(); ++at) {
    chain += joinTexts(context.modules[*at].name, chainSeparator);
  }
  addHelp(context.diagnostics, error, joinTexts(chain, name));
  const Module& importer = context.modules[module];
  // An importer that extends a record probably sits behind an 'in', where the record's module
  // should drop its import instead of moving code.
  bool extendsRecord = std::ranges::any_of(
      childList(context.tree, importer.rootNode),
      [&](Id<SyntaxNode> item) { return context.tree.nodes[item].kind == NodeKind::ExtendDecl; });
  addNote(context.diagnostics, error,
          extendsRecord
              ? joinTexts("a record needs no import for the modules behind its 'in'; leave out "
                          "that of '",
                          importer.name, '\'')
          : isPackageRootModule(context, target)
              ? std::string(packageTypesNote)
              : "move what both need into a module of its own, and import that one");
  return false;
}

void orderTopLevelItems(LoaderState& state, Id<SyntaxNode> root) {
  SyntaxTree& tree = state.context.tree;
  ItemOrder order{.items = childList(tree, root), .dependencies = {}, .placed = {}};
  size_t count = order.items.size();
  collectDependencies(tree, order);
  order.placed.resize(count);

  // The first item whose dependencies are all placed comes next, again and again.
  std::vector<size_t> missing(count);
  // The dependencies turned round: for an item, those that wait for it.
  std::vector<std::vector<int32_t>> users(count);
  // Hands out the smallest position first, which keeps the written order among the items that are
  // free.
  std::priority_queue<int32_t, std::vector<int32_t>, std::greater<>> ready;
  for (size_t i = 0; i < count; i++) {
    missing[i] = order.dependencies[i].size();
    for (int32_t dependency : order.dependencies[i]) {
      users[size_t(dependency)].push_back(int32_t(i));
    }
    if (missing[i] == 0) ready.push(int32_t(i));
  }
  std::vector<Id<SyntaxNode>> ordered;
  while (!ready.empty()) {
    auto next = size_t(ready.top());
    ready.pop();
    order.placed[next] = true;
    ordered.push_back(order.items[next]);
    for (int32_t user : users[next]) {
      // The count reaches zero once, with the last dependency, so no item is pushed twice.
      if (--missing[size_t(user)] == 0) ready.push(user);
    }
  }
  if (ordered.size() < count) reportDeclarationCycle(state, order);
  // Items in a ring, and those that wait for one, go to the end in written order, so none is lost
  // after the error.
  for (size_t i = 0; i < count; i++) {
    if (!order.placed[i]) ordered.push_back(order.items[i]);
  }
  setChildList(tree, root, ordered);
}

void assignModuleSymbols(CompilationContext& context) {
  // Has to be done for all roots first, because moduleSymbol reads the full names.
  for (Id<SearchRoot> root : context.searchRoots.ids()) {
    context.searchRoots[root].fullName = internText(qualifiedImportName(context, root));
  }
  Set<std::string> given;
  // Packages and the library choose first, so a module of the program cannot change their symbols.
  // If a package has taken q, the program's own q with index 7 becomes q_7.
  for (bool isOwn : {false, true}) {
    for (Id<Module> module : context.modules.ids()) {
      if (isOwnModule(context, module) != isOwn) continue;
      std::string symbol = moduleSymbol(context, module);
      while (!given.add(symbol)) symbol += joinTexts(uniquifyingSeparator, module.index);
      context.modules[module].symbolName = internText(symbol);
    }
  }
}

}  // namespace rung
