/*
 * Finds out whether an expression may be written to, walking from the outermost access towards the
 * value that holds it. analyzePlace picks the rule by the kind of node and hands fields to
 * analyzeField, which calls back with the object in front of the dot. The walk succeeds at a
 * local, at self, behind a reference or in a collection, and gives an empty result elsewhere. It
 * reads resolutions and types from the node table, so the expression must have been checked
 * before.
 */
#include "check/places.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The result is empty in either case; a silent call and an expression of the invalid type get no
// message.
PlaceResult notAPlace(CheckerState& state, Id<SyntaxNode> node, bool report, std::string text) {
  Id<Type> type = nodeType(state.context, node);
  if (report && type != invalidType) {
    reportCheckError(state, nodeLocation(state.context, node), std::move(text));
  }
  return {};
}

PlaceResult analyzeField(CheckerState& state, Id<SyntaxNode> node, bool report) {
  CompilationContext& context = state.context;
  const NodeInfo& info = context.nodeInfo[node];
  Id<SyntaxNode> object = nodeChildA(context, node);
  Id<Type> type = nodeType(context, object);
  if (!info.member || !type || !context.types[type].declaration) return {};
  Id<Declaration> owner = context.types[type].declaration;
  const Member& member = context.members[info.member];
  // Outside a function no field counts as own, so there it has to be public.
  bool isOwn = state.position.function && state.position.owner == owner;
  if (isOwn || member.isPublic) {
    // What a reference points to can be written however the reference was reached, so the walk
    // ends here without a root local. A field of a value is part of its object: for a local p that
    // holds a value, p.x is a place with p as its root.
    if (typeKindOf(context, type) == TypeKind::Reference) return {.isPlace = true};
    return analyzePlace(state, object, report);
  }
  // Set before the silent return, so that a call without report leaves a trace of the refused
  // access as well.
  state.lastRejectedFieldAccess = node;
  if (!report) return {};
  SourceLocation location = nodeLocation(context, node);
  if (isSharedCellType(context, type)) {
    Id<Diagnostic> error = reportCheckError(state, location, "a shared value cannot be changed");
    addCheckNote(state, error, "write *cell for a copy that can be changed");
    return {};
  }
  Text record = context.declarations[owner].name;
  Id<Diagnostic> error = reportCheckError(
      state, location,
      joinTexts("only functions of ", record, " may write the field '", member.name, "'"));
  std::string mark = joinTexts("mark the field: public ", member.name);
  // Asked first, since advice to edit the declaration is of no use for a library record.
  if (isLibraryDeclaration(context, owner)) {
    addCheckNote(state, error, joinTexts(record, " belongs to the library; make a new one"));
  } else if (context.declarations[owner].kind == DeclarationKind::ResultRecord) {
    addCheckNote(state, error, "give its value to a variable, which can be changed");
  } else if (context.declarations[owner].kind == DeclarationKind::ForeignStruct) {
    addCheckNote(state, error, mark);
  } else {
    addCheckNote(
        state, error,
        joinTexts("give ", record, " a function that sets self.", member.name, ", or ", mark));
  }
  return {};
}

}  // namespace

PlaceResult analyzePlace(CheckerState& state, Id<SyntaxNode> node, bool report) {
  CompilationContext& context = state.context;
  const NodeInfo& info = context.nodeInfo[node];
  Text name = context.tree.nodes[node].text;
  switch (nodeKind(context, node)) {
    case NodeKind::NameExpr:
      if (info.resolution == NodeResolution::Local)
        return {.isPlace = true, .rootLocal = info.local};
      return notAPlace(state, node, report, joinTexts("'", name, "' is no variable"));
    case NodeKind::SelfExpr:
      if (!state.position.function || !state.position.isMethod) return {};
      return {.isPlace = true,
              .isPlainReceiver =
                  declarationKindOf(context, state.position.owner) == DeclarationKind::Record};
    case NodeKind::MemberExpr: {
      if (info.resolution == NodeResolution::Field) return analyzeField(state, node, report);
      // For a member 'count' of the record whose method is being checked, the message ends in ';
      // write self.count'.
      bool isOwn = state.position.isMethod && info.member &&
                   context.members[info.member].owner == state.position.owner;
      return notAPlace(state, node, report,
                       joinTexts("'", name, "' is no field of a value and cannot be changed",
                                 isOwn ? "; write self." : "", isOwn ? name : Text()));
    }
    case NodeKind::IndexExpr: {
      Id<SyntaxNode> object = nodeChildA(context, node);
      Id<Type> type = nodeType(context, object);
      if (isTupleType(context, type)) {
        return notAPlace(state, node, report, "the elements of a tuple cannot be changed");
      }
      if (!type || typeKindOf(context, type) == TypeKind::String) {
        return notAPlace(state, node, report,
                         "the characters of a string cannot be changed; join the parts around one: "
                         "text.slice(0, i) + \"x\" + text.slice(i + 1, length(text))");
      }
      // An element of a collection is a place even when the collection itself is none, and no root
      // local is passed on.
      if (isCollectionType(context, type)) return {.isPlace = true};
      return analyzePlace(state, object, report);
    }
    default:
      return notAPlace(state, node, report,
                       "only a variable, a field or an element can be changed");
  }
}

}  // namespace rung
