/*
 * Resolves each 'when' in the syntax tree by choosing at most one body and putting its contents
 * where the 'when' stood. Selection evaluates the conditions or cases, records the range of the
 * chosen body in selectedRanges and marks the nodes of the others as discarded. The filter
 * functions walk lists of items, members and statements, build a new list of what is kept and
 * write it back into the parent. They recurse into chosen bodies, so nested conditionals are
 * flattened too, and those in discarded bodies are not evaluated here.
 */
#include <algorithm>

#include "loader/comptime_state.h"

namespace rung {
namespace {

// 'bodies' holds the bodies of all branches in source order, including the chosen one, so that the
// rest can be discarded. An empty 'chosen' means that no branch applies.
struct CaseChoice {
  Id<SyntaxNode> chosen{};
  std::vector<Id<SyntaxNode>> bodies;
};

bool isConditional(NodeKind kind) {
  return kind == NodeKind::CompileTimeIf || kind == NodeKind::CompileTimeMatch;
}

CaseChoice chooseBranch(ComptimeState& state, Id<SyntaxNode> conditional) {
  CaseChoice choice;
  for (Id<SyntaxNode> id : childList(state.tree, conditional)) {
    const SyntaxNode& branch = state.tree.nodes[id];
    choice.bodies.push_back(branch.childB);
    // The first true condition wins. Once a branch is chosen the conditions after it are not
    // evaluated, yet their bodies are still collected.
    if (!choice.chosen && evalComptimeCondition(state, branch.childA)) {
      choice.chosen = branch.childB;
    }
  }
  if (Id<SyntaxNode> otherwise = state.tree.nodes[conditional].childC) {
    choice.bodies.push_back(otherwise);
    if (!choice.chosen) choice.chosen = otherwise;
  }
  return choice;
}

/// Reports the values of a property that no case names.
void checkCoverage(ComptimeState& state, Id<SyntaxNode> conditional,
                   const std::vector<std::string_view>& known,
                   const std::vector<std::string_view>& covered) {
  // With known values a, b and c and only b covered, the list reads 'a', 'c'. An empty list of
  // known values leaves nothing missing, so properties without a fixed set are not reported.
  std::string missing;
  for (std::string_view word : known) {
    if (std::find(covered.begin(), covered.end(), word) != covered.end()) continue;
    missing += joinTexts(missing.empty() ? "'" : ", '", word, "'");
  }
  if (missing.empty()) return;
  std::string path = comptimePath(state, state.tree.nodes[conditional].childA);
  comptimeError(state, conditional,
                joinTexts("this 'when' has no case for comptime.", path, " ", missing),
                "'case _:' stands for all values that are left");
}

CaseChoice selectComptimeCase(ComptimeState& state, Id<SyntaxNode> conditional) {
  Id<SyntaxNode> scrutinee = state.tree.nodes[conditional].childA;
  ComptimeValue value = evalComptime(state, scrutinee);
  std::vector<std::string_view> known = knownPropertyValues(state, scrutinee);
  std::vector<std::string_view> covered;
  bool hasDefault = false;
  CaseChoice choice;
  for (Id<SyntaxNode> id : childList(state.tree, conditional)) {
    const SyntaxNode& branch = state.tree.nodes[id];
    choice.bodies.push_back(branch.childB);
    bool matches = hasNodeFlag(branch, NodeFlag::CatchAll);
    hasDefault |= matches;
    // Patterns are evaluated even after a match, so that faults in later cases are reported and
    // 'covered' is complete for checkCoverage.
    for (Id<SyntaxNode> pattern : childList(state.tree, id)) {
      ComptimeValue candidate = evalComptime(state, pattern);
      if (!known.empty() && candidate.kind == ComptimeValueKind::String) {
        checkComparedLiteral(state, scrutinee, pattern);
        covered.push_back(candidate.text.view());
      }
      // Without the test of 'value', a scrutinee that failed could equal a pattern that failed and
      // choose its branch.
      matches |= value && candidate == value;
    }
    // Order decides: a catch-all that stands before a matching case takes precedence over it.
    if (matches && !choice.chosen) choice.chosen = branch.childB;
  }
  if (!hasDefault) checkCoverage(state, conditional, known, covered);
  return choice;
}

/// Marks what stands in a body that was not chosen and remembers the names that it mentions.
void discardBody(ComptimeState& state, Id<SyntaxNode> body) {
  // The intValue of a body is the index just after its last node, so the nodes from the body up to
  // there belong to it, nested ones included.
  auto end = int32_t(state.tree.nodes[body].intValue);
  // The marks count from firstNode: with firstNode 100, a body at 120 that ends at 125 sets
  // entries 20 to 24. The lower bound keeps the index from going negative.
  for (int32_t i = std::max(body.index, state.firstNode); i < end; i++) {
    const SyntaxNode& node = state.tree.nodes[Id<SyntaxNode>{i}];
    state.discarded[size_t(i - state.firstNode)] = 1;
    if (node.kind == NodeKind::NameExpr || node.kind == NodeKind::MemberExpr ||
        node.kind == NodeKind::FunctionDecl) {
      state.context.discardedCodeNames[node.text].push_back({i});
    } else if (node.kind == NodeKind::ImportDecl) {
      std::string_view path = node.text;
      // Only the part before the first full stop is kept, so 'a.b' is stored as 'a'; a path
      // without one is stored whole.
      state.context.discardedCodeImports.add(Text(path.substr(0, path.find('.'))));
    }
  }
}

/// The items or statements of the chosen body; none when no condition holds.
std::span<const Id<SyntaxNode>> selectComptimeBranch(ComptimeState& state,
                                                     Id<SyntaxNode> conditional) {
  CaseChoice choice = state.tree.nodes[conditional].kind == NodeKind::CompileTimeIf
                          ? chooseBranch(state, conditional)
                          : selectComptimeCase(state, conditional);
  for (Id<SyntaxNode> body : choice.bodies) {
    if (body == choice.chosen) {
      // This range is what lets reportUserError accept a comptime.error inside the body.
      state.selectedRanges.emplace_back(body.index, int32_t(state.tree.nodes[body].intValue));
    } else {
      discardBody(state, body);
    }
  }
  // When nothing was chosen, the loop above has discarded the bodies, and the 'when' disappears
  // from the list around it.
  if (!choice.chosen) return {};
  return childList(state.tree, choice.chosen);
}

// Declared early because bodies and statements call each other: a body filters its statements, and
// a statement filters the bodies nested in it.
void filterStatement(ComptimeState& state, Id<SyntaxNode> statement,
                     std::vector<Id<SyntaxNode>>& kept);

void filterBodyStatements(ComptimeState& state, Id<SyntaxNode> body) {
  if (!body) return;
  std::vector<Id<SyntaxNode>> kept;
  for (Id<SyntaxNode> statement : childList(state.tree, body)) {
    filterStatement(state, statement, kept);
  }
  // Written only after the loop, which runs over the old list.
  setChildList(state.tree, body, kept);
}

void filterStatement(ComptimeState& state, Id<SyntaxNode> id, std::vector<Id<SyntaxNode>>& kept) {
  const SyntaxNode& statement = state.tree.nodes[id];
  if (isConditional(statement.kind)) {
    // Statements of the chosen body join the list of the surrounding body. From a, a 'when' with b
    // and an inner 'when' with c, and then d, the result is a, b, c, d.
    for (Id<SyntaxNode> inner : selectComptimeBranch(state, id)) {
      filterStatement(state, inner, kept);
    }
    return;
  }
  // The statement keeps its id, so filtering its nested bodies afterwards changes what this entry
  // contains and not the list itself.
  kept.push_back(id);
  switch (statement.kind) {
    case NodeKind::IfStmt:
    case NodeKind::MatchStmt:
      for (Id<SyntaxNode> branch : childList(state.tree, id)) {
        filterBodyStatements(state, state.tree.nodes[branch].childB);
      }
      // Only an 'if' has its last body in childC; for a match the branches are all there is to
      // visit.
      if (statement.kind == NodeKind::IfStmt) filterBodyStatements(state, statement.childC);
      break;
    case NodeKind::WhileStmt:
      // The body hangs below a branch node in childA, not below the loop itself.
      filterBodyStatements(state, state.tree.nodes[statement.childA].childB);
      break;
    case NodeKind::ForStmt:
    case NodeKind::StartBlockStmt:
    case NodeKind::OnStmt: filterBodyStatements(state, statement.childB); break;
    default: break;
  }
}

void filterMembers(ComptimeState& state, Id<SyntaxNode> declaration) {
  std::vector<Id<SyntaxNode>> kept;
  for (Id<SyntaxNode> member : childList(state.tree, declaration)) {
    filterModuleItem(state, member, kept);
  }
  setChildList(state.tree, declaration, kept);
  // The second pass starts from the kept members, so functions and nested declarations that were
  // discarded are not entered.
  for (Id<SyntaxNode> member : kept) {
    if (state.tree.nodes[member].kind == NodeKind::FunctionDecl) {
      filterBodyStatements(state, state.tree.nodes[member].childB);
    } else if (state.tree.nodes[member].kind == NodeKind::NestedDecl) {
      filterMembers(state, member);
    }
  }
}

/// Turns the expressions between the parentheses of a foreign or public block into texts.
void evaluateBlockOptions(ComptimeState& state, Id<SyntaxNode> id) {
  // Results go into secondText and the expressions stay in place. When an expression fails or is
  // no string, the text becomes empty.
  SyntaxNode& block = state.tree.nodes[id];
  if (block.childA) {
    block.secondText = evalComptimeString(state, block.childA, "the name of the library");
  }
  for (Id<SyntaxNode> option : secondChildList(state.tree, id)) {
    SyntaxNode& node = state.tree.nodes[option];
    // An option without an expression has nothing to evaluate and keeps its secondText.
    if (!node.childA) continue;
    node.secondText =
        evalComptimeString(state, node.childA, joinTexts("the option '", node.text, "'"));
  }
}

}  // namespace

// Appends to 'kept' what remains of one item: the item itself, the contents of a chosen body, or
// nothing. Module level and members of declarations follow the same rules.
void filterModuleItem(ComptimeState& state, Id<SyntaxNode> item,
                      std::vector<Id<SyntaxNode>>& kept) {
  const SyntaxNode& node = state.tree.nodes[item];
  if (isConditional(node.kind)) {
    for (Id<SyntaxNode> inner : selectComptimeBranch(state, item)) {
      filterModuleItem(state, inner, kept);
    }
  } else if (node.kind != NodeKind::ExpressionStmt) {
    kept.push_back(item);
  } else {
    const SyntaxNode& expression = state.tree.nodes[node.childA];
    bool isError = expression.kind == NodeKind::CallExpr &&
                   isErrorCall(comptimePath(state, expression.childA));
    // An expression is dropped from the list either way. A comptime.error gets no report here,
    // since reportUserError judges it and shows its message.
    if (!isError) comptimeError(state, item, "only declarations can stand here");
  }
}

void filterDeclarationMembers(ComptimeState& state, Id<SyntaxNode> item) {
  switch (state.tree.nodes[item].kind) {
    case NodeKind::TypeDecl:
    case NodeKind::InterfaceDecl:
    case NodeKind::ExtendDecl: return filterMembers(state, item);
    case NodeKind::ForeignBlockDecl:
    case NodeKind::PublicBlockDecl:
      evaluateBlockOptions(state, item);
      return filterMembers(state, item);
    default: return;
  }
}

}  // namespace rung
