/*
 * Gives the checks a common way to report mistakes, to add nodes to the tree and to ask small
 * questions about expressions and types. A report returns the id of its diagnostic, and notes and
 * help are then attached through that id. Nodes made here get their facts at once, because the
 * tree and the node facts are indexed by the same ids.
 */
#include "check/checker_services.h"

#include <algorithm>

#include "check/constant_folding.h"
#include "check/node_access.h"
#include "model/builtins.h"
#include "model/type_parts.h"

namespace rung {

Id<Diagnostic> reportCheckError(CheckerState& state, SourceLocation location, std::string message) {
  return reportError(state.context.diagnostics, location, std::move(message));
}

Id<Diagnostic> reportCheckWarning(CheckerState& state, SourceLocation location,
                                  std::string message) {
  return reportWarning(state.context.diagnostics, location, std::move(message));
}

Id<Diagnostic> lastDiagnostic(const CheckerState& state) {
  // This is the newest row, so at least one diagnostic must exist, and the call has to come before
  // anything else is reported.
  return {state.context.diagnostics.diagnostics.size() - 1};
}

void addCheckNote(CheckerState& state, Id<Diagnostic> diagnostic, std::string_view text) {
  addNote(state.context.diagnostics, diagnostic, text);
}

void addCheckHelp(CheckerState& state, Id<Diagnostic> diagnostic, std::string_view text) {
  addHelp(state.context.diagnostics, diagnostic, text);
}

std::string joinNames(std::span<const Text> names, std::string_view quote) {
  std::string list;
  // The comma goes in front of each later name: a and b with the quote ' give 'a', 'b'. No names
  // give an empty text.
  for (Text name : names) list += joinTexts(list.empty() ? "" : ", ", quote, name, quote);
  return list;
}

std::string joinMemberNames(const CompilationContext& context, Id<Declaration> record) {
  std::vector<Text> names;
  for (Id<Member> member : context.declarations[record].members) {
    names.push_back(context.members[member].name);
  }
  return joinNames(names);
}

std::string placeText(const CheckerState& state, Id<Diagnostic> diagnostic,
                      SourceLocation location) {
  std::string place = joinTexts("line ", lineOf(location));
  const DiagnosticStore& diagnostics = state.context.diagnostics;
  if (fileOf(location) == fileOf(diagnostics.diagnostics[diagnostic].location)) return place;
  return joinTexts(place, " of ", diagnostics.files[fileOf(location)].name);
}

void addPlaceNote(CheckerState& state, Id<Diagnostic> diagnostic, std::string_view what,
                  SourceLocation location) {
  if (!diagnostic || lineOf(location) == 0) return;
  addCheckNote(state, diagnostic,
               joinTexts(what, " is declared in ", placeText(state, diagnostic, location)));
}

Id<Diagnostic> reportTakenName(CheckerState& state, SourceLocation location, Text name,
                               SourceLocation earlier) {
  Id<Diagnostic> error =
      reportCheckError(state, location, joinTexts("the name '", name, "' is already taken"));
  addPlaceNote(state, error, joinTexts("'", name, "'"), earlier);
  return error;
}

Id<Diagnostic> reportNamingError(CheckerState& state, SourceLocation location,
                                 std::string_view kind, Text name, std::string_view rule) {
  Id<Diagnostic> error =
      reportCheckError(state, location, joinTexts(kind, " '", name, "' must be written ", rule));
  addCheckNote(state, error, "declarations are written UpperCamelCase, all other names snake_case");
  // The cast matters where char is signed: the bytes of an accented letter in UTF-8, such as 195
  // and 169, would be negative there and never exceed 127.
  if (std::ranges::any_of(name.view(), [](char c) { return static_cast<unsigned char>(c) > 127; }))
    addCheckNote(state, error, "names have the letters A to Z without accents");
  return error;
}

void setCurrentFileFromNode(CheckerState& state, Id<SyntaxNode> node) {
  if (node) state.position.file = fileOf(nodeOf(state, node).location);
}

void markNameUsedInFile(CheckerState& state, Text name) {
  if (state.position.file && state.position.file.index < state.context.fileNames.size())
    state.context.fileNames[state.position.file].usedNames.add(name);
}

Id<SyntaxNode> addSyntheticNode(CheckerState& state, NodeKind kind, SourceLocation location) {
  Id<SyntaxNode> node = addTreeNode(state.context.tree, kind, location);
  // The facts must grow with the tree, or looking up the new node's facts would reach past their
  // end.
  growNodeInfo(state.context);
  return node;
}

Id<SyntaxNode> valueOfSharedCell(CheckerState& state, Id<SyntaxNode> node) {
  Id<Type> type = typeOf(state, node);
  if (!type || !isSharedCellType(state.context, type)) return node;
  // The location is copied before the tree grows, and the reference to the new row is taken only
  // afterwards, so neither depends on rows staying where they are.
  SourceLocation location = nodeOf(state, node).location;
  Id<SyntaxNode> access = addSyntheticNode(state, NodeKind::MemberExpr, location);
  Id<Member> value = state.context.declarations[rowOf(state, type).declaration].members.front();
  SyntaxNode& row = nodeOf(state, access);
  row.childA = node;
  row.text = state.context.members[value].name;
  row.secondLocation = location;
  // The new node is filled in by hand as a finished field access: resolution, type and member are
  // what a reader of its facts needs. The cell's first member is the value it reads.
  setNodeResolution(state, access, NodeResolution::Field);
  setNodeType(state, access, state.context.members[value].type);
  factsOf(state, access).member = value;
  return access;
}

bool containsFloatLiteral(const CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  // Only unary and binary operators are followed. In 1 + -2.5 the walk goes from the sum to the
  // minus to the literal and gives true; a literal among the arguments of a call does not count.
  switch (row.kind) {
    case NodeKind::FloatExpr: return true;
    case NodeKind::UnaryExpr: return containsFloatLiteral(state, row.childA);
    case NodeKind::BinaryExpr:
      return containsFloatLiteral(state, row.childA) || containsFloatLiteral(state, row.childB);
    default: return false;
  }
}

void addConstantNote(CheckerState& state, Id<Diagnostic> diagnostic, Id<SyntaxNode> node,
                     Id<Type> type) {
  bool hasPower = anyNode(state.context, node, [](const SyntaxNode& part) {
    return part.kind == NodeKind::BinaryExpr && part.operation == TokenKind::StarStar;
  });
  // The right side is folded, so 2 - 2 counts as zero just like a plain 0.
  bool dividesByZero = anyNode(state.context, node, [&](const SyntaxNode& part) {
    bool divides = part.kind == NodeKind::BinaryExpr && isDivision(part.operation);
    return divides && foldConstant(state.context, part.childB).value == 0;
  });
  if (hasPower) {
    addCheckNote(state, diagnostic, "'**' is worked out when the program runs");
  } else if (dividesByZero) {
    // At most one note is added, and range is blamed last. With a type that ends at 255, 200 + 100
    // - 100 ends at 200 but passes through 300 on the way.
    addCheckNote(state, diagnostic, "no number can be divided by 0");
  } else if (isFoldableNumericShape(state.context, node) && !containsFloatLiteral(state, node)) {
    addCheckNote(state, diagnostic,
                 joinTexts("it must fit into ", typeName(state.context, type),
                           ", also while it is worked out"));
  }
}

bool isNoReturnBuiltinCall(const CheckerState& state, Id<SyntaxNode> node) {
  if (!isKind(state, node, NodeKind::CallExpr)) return false;
  // The answer rests on recorded facts and not on the written name, so the call must have been
  // checked before.
  const NodeInfo& facts = factsOf(state, node);
  return facts.resolution == NodeResolution::BuiltinFunction &&
         (facts.builtin == Builtin::Fail || facts.builtin == Builtin::Exit);
}

bool containsAnyReference(const CheckerState& state, Id<Type> type) {
  return bool(findInside(state.context, type,
                         [&](Id<Type> part) { return isAnyReferenceType(state.context, part); }));
}

}  // namespace rung
