/*
 * Runs the compile-time passes over one parsed file and checks how the reserved namespace name is
 * used. The file's own condition comes first, then the conditionals around imports and items, then
 * those inside the kept declarations. What remains is scanned node by node, in index order, with a
 * table that says how a parent uses each node. The passes share one state, whose discarded marks
 * keep bodies that were not chosen out of the scan.
 */
#include "frontend/contextual_words.h"
#include "loader/comptime_passes.h"
#include "loader/comptime_state.h"

namespace rung {
namespace {

bool isNamespace(Text text) { return text == compileTimeNamespaceName; }

void reportReservedName(ComptimeState& state, Id<SyntaxNode> node, std::string_view what) {
  comptimeError(state, node, joinTexts("'comptime' cannot be ", what),
                "the name is reserved for compile-time code such as comptime.platform");
}

/// How the nodes of the file are used by the nodes above them.
enum NodeUse : uint8_t { IsMemberObject = 1, IsCallee = 2 };

// The scan visits nodes by index and so cannot see a parent; this table tells it. In
// comptime.platform.trim() the name and comptime.platform are member objects, and the whole chain
// is a callee.
std::vector<uint8_t> findUses(const ComptimeState& state, int32_t end) {
  std::vector<uint8_t> uses(size_t(end - state.firstNode));
  for (int32_t i = state.firstNode; i < end; i++) {
    if (state.discarded[size_t(i - state.firstNode)]) continue;
    const SyntaxNode& node = state.tree.nodes[Id<SyntaxNode>{i}];
    if (node.kind != NodeKind::MemberExpr && node.kind != NodeKind::CallExpr) continue;
    // A child outside the file's range has no slot in the table.
    if (node.childA.index < state.firstNode || node.childA.index >= end) continue;
    uses[size_t(node.childA.index - state.firstNode)] |=
        node.kind == NodeKind::MemberExpr ? IsMemberObject : IsCallee;
  }
  return uses;
}

void scanMember(ComptimeState& state, Id<SyntaxNode> id, uint8_t uses) {
  // Inner links of a chain are skipped, because the outermost one yields the full path.
  if (uses & IsMemberObject) return;
  std::string path = comptimePath(state, id);
  if (path.empty()) return;
  // A chain that is not called must be a property and turns into a literal in place; after a
  // report it stays. For a callee just the function name is checked here, as the call node is
  // evaluated on its own.
  if (!(uses & IsCallee)) {
    ComptimeValue value = comptimeProperty(state, path, id);
    if (value) replaceWithLiteral(state, id, value);
  } else if (!isComptimeCall(path)) {
    comptimeError(state, id, joinTexts("there is no function 'comptime.", path, "'"),
                  "the functions are defined, value, error, read_text, read_bytes and "
                  "embed_directory; properties such as comptime.platform stand without '()'");
  }
}

void scanNode(ComptimeState& state, Id<SyntaxNode> id, uint8_t uses) {
  constexpr std::string_view asBinding = "the name of a variable or parameter";
  const SyntaxNode& node = state.tree.nodes[id];
  switch (node.kind) {
    case NodeKind::NameExpr:
      // The name is fine as the object of a member access; anywhere else it would stand for a
      // value it does not have.
      if (isNamespace(node.text) && !(uses & IsMemberObject)) {
        reportReservedName(state, id, "used by itself");
      }
      return;
    case NodeKind::MemberExpr: return scanMember(state, id, uses);
    case NodeKind::CallExpr: return comptimeCall(state, id);
    case NodeKind::ConditionBranch:
    case NodeKind::ParameterDecl:
      if (isNamespace(node.text)) reportReservedName(state, id, asBinding);
      return;
    case NodeKind::ForStmt:
      if (isNamespace(node.text) || isNamespace(node.secondText)) {
        reportReservedName(state, id, asBinding);
      }
      return;
    case NodeKind::ImportDecl:
      // The dot is part of the prefix, so comptime.tools is refused but comptime_tools is not.
      if (isNamespace(node.text) || isNamespace(node.secondText) ||
          node.text.view().starts_with(joinTexts(compileTimeNamespaceName, '.'))) {
        reportReservedName(state, id, "the name of an imported module");
      }
      return;
    case NodeKind::ImportedName:
      if (isNamespace(node.secondText)) reportReservedName(state, id, "an imported name");
      return;
    case NodeKind::EnumerationDecl:
    case NodeKind::TypeDecl:
    case NodeKind::InterfaceDecl:
    case NodeKind::ForeignBlockDecl:
    case NodeKind::PublicBlockDecl:
    case NodeKind::HandleMember:
    case NodeKind::CallbackMember:
    case NodeKind::NestedDecl:
      if (isNamespace(node.text)) reportReservedName(state, id, "the name of a declaration");
      return;
    default: return;
  }
}

/// Puts the kept items of the list into `result`.
void filterItems(ComptimeState& state, std::span<const Id<SyntaxNode>> items,
                 std::vector<Id<SyntaxNode>>& result) {
  for (Id<SyntaxNode> item : items) filterModuleItem(state, item, result);
}

}  // namespace

void scanComptime(ComptimeState& state) {
  // The end is fixed before the scan. Literals and pairs that evaluation appends lie behind it and
  // have neither a mark nor a use.
  int32_t end = state.firstNode + int32_t(state.discarded.size());
  std::vector<uint8_t> uses = findUses(state, end);
  for (int32_t i = state.firstNode; i < end; i++) {
    auto place = size_t(i - state.firstNode);
    if (!state.discarded[place]) scanNode(state, {i}, uses[place]);
  }
}

void runComptimePasses(CompilationContext& context, std::string_view filePath,
                       Id<SyntaxNode> moduleRoot, int32_t firstNode) {
  SyntaxTree& tree = context.tree;
  ComptimeState state{context, tree, std::string(filePath), firstNode, {}, {}, {}};
  // One mark for each node that the parse added, all 0 at first. This must happen before any
  // evaluation adds nodes, since the scan takes its range from the size.
  state.discarded.resize(size_t(tree.nodes.size() - firstNode));
  std::vector<Id<SyntaxNode>> imports;
  std::vector<Id<SyntaxNode>> items;
  Id<SyntaxNode> condition = tree.nodes[moduleRoot].childA;
  // A file without a condition of its own is live.
  bool isLive = !condition || evalComptimeCondition(state, condition);
  if (isLive) {
    // The results go into new lists because one conditional can give way to several items or to
    // none.
    filterItems(state, secondChildList(tree, moduleRoot), imports);
    filterItems(state, childList(tree, moduleRoot), items);
    // Runs on the kept items, so conditionals inside declarations that were dropped are not
    // resolved.
    for (Id<SyntaxNode> item : items) filterDeclarationMembers(state, item);
  }
  // For a switched-off file both lists are still empty, which is what removes its imports and
  // items.
  setSecondChildList(tree, moduleRoot, imports);
  setChildList(tree, moduleRoot, items);
  // A switched-off file is not scanned, so a wrong property in it goes unreported.
  if (isLive) {
    scanComptime(state);
  } else {
    tree.nodes[moduleRoot].intValue = 1;
  }
}

}  // namespace rung
