/*
 * Checks calls of functions on values that have a declaration, and finds their result types.
 * checkValueMethodCall leads the way: it looks up the function, refuses missing and reserved
 * names, matches the arguments, notes what is known about the receiver, and asks
 * functionResultType for the type of the call. That last step may check the body of the called
 * function on the spot, so these functions can be entered again while a body is still being
 * checked. The mark functions at the end set flags on the rows of locals and functions for writes
 * and for values lent out.
 */
#include "check/method_calls.h"

#include "check/arguments.h"
#include "check/checker_services.h"
#include "check/declaration_checks.h"
#include "check/extension_members.h"
#include "check/function_bodies.h"
#include "check/node_access.h"
#include "check/places.h"
#include "model/language_words.h"

namespace rung {
namespace {

/// Notes whether the receiver, a record value, is a place: functions that change it need one.
void recordReceiverPlace(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> receiver,
                         Id<Function> function) {
  // The field is shared by the whole checker. Without the reset, a rejection from an earlier
  // receiver could be stored with this call.
  state.lastRejectedFieldAccess = {};
  PlaceResult place = analyzePlace(state, receiver, false);
  // A record that was just constructed counts as a place as well, so a function that changes it
  // may be called directly on the constructor call.
  bool isPlace =
      place.isPlace || (isKind(state, receiver, NodeKind::CallExpr) &&
                        factsOf(state, receiver).resolution == NodeResolution::ConstructorCall);
  if (isPlace) setNodeFact(factsOf(state, call), NodeFact::ReceiverIsPlace);
  // Nothing is reported here. The call is kept with all that is needed to judge it later, and the
  // rejected access is kept only if the receiver is no place.
  state.valueReceiverCalls.push_back(
      {.call = call,
       .function = function,
       .enclosingFunction = state.position.function,
       .isPlace = isPlace,
       .isPlainReceiver = place.isPlainReceiver,
       .rootLocal = place.rootLocal,
       .rejectedFieldAccess = isPlace ? Id<SyntaxNode>{} : state.lastRejectedFieldAccess});
}

}  // namespace

// Makes one error and adds hints to it. The hints about a field and about left-out code can come
// together, but a similar name ends the search, so the list of functions and the hint about events
// are then not given.
void reportMissingMethod(CheckerState& state, Id<SyntaxNode> callee, Id<Declaration> record) {
  CompilationContext& context = state.context;
  Text name = nodeOf(state, callee).text;
  bool isTuple = context.declarations[record].kind == DeclarationKind::Tuple;
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, callee).location,
                       joinTexts(isTuple ? typeName(context, context.declarations[record].valueType)
                                         : qualifiedName(context, record),
                                 " has no function '", name, "'"));
  if (isTuple) {
    return addCheckNote(state, error, "an element of a tuple is read by its position: pair[0]");
  }
  if (findMemberByName(context, record, name))
    addCheckNote(state, error, joinTexts("'", name, "' is a field"));
  SourceLocation place = context.declarations[record].location;
  // Only functions in the file of the record count, since the same name in another file may belong
  // to something else.
  bool isLeftOut = isNamedInDiscardedCode(context, name, [&](const SyntaxNode& node) {
    return node.kind == NodeKind::FunctionDecl && fileOf(node.location) == fileOf(place);
  });
  if (isLeftOut) {
    addCheckNote(state, error,
                 joinTexts("a 'when' leaves out code with '", name, "' for this target"));
  }
  std::vector<Text> known;
  for (Id<Function> function : context.declarations[record].functions) {
    Text other = context.functions[function].name;
    // Constructors and destructors cannot be called by name, so they are neither suggested nor
    // listed.
    if (isReservedFunctionName(other)) continue;
    if (isMisspelling(name, other))
      return addCheckNote(state, error, joinTexts("did you mean '", other, "'?"));
    known.push_back(other);
  }
  if (!known.empty()) addCheckHelp(state, error, joinTexts("its functions are ", joinNames(known)));
  // The advice depends on where the call stands: inside the record that owns the event it shows
  // how to emit it, elsewhere it says who can.
  for (Id<Function> event : context.declarations[record].events) {
    if (context.functions[event].name == name)
      addCheckNote(
          state, error,
          record == state.position.owner
              ? joinTexts("'", name, "' is an event; write emit ", name, "(...)")
              : joinTexts("'", name, "' is an event; only ", context.declarations[record].name,
                          " can 'emit ", name, "(...)'"));
  }
}

// Such functions are found by name like others, so a lookup that succeeds does not yet mean that
// the call is allowed.
bool isReservedFunctionName(Text name) { return name == constructorName || name == destructorName; }

void reportReservedCall(CheckerState& state, SourceLocation location, Text name) {
  reportCheckError(state, location,
                   joinTexts("'", name, "' is called by itself, never by the program"));
}

// When this returns true, the error is reported and the arguments are checked, so the caller has
// only to give back an invalid type.
bool rejectReservedCall(CheckerState& state, Id<SyntaxNode> call) {
  const SyntaxNode& callee = nodeOf(state, nodeOf(state, call).childA);
  if (!isReservedFunctionName(callee.text)) return false;
  reportReservedCall(state, callee.location, callee.text);
  checkArgumentValues(state, call);
  return true;
}

Id<Type> checkValueMethodCall(CheckerState& state, Id<SyntaxNode> call, Id<Type> receiverType) {
  CompilationContext& context = state.context;
  // The first child of the call is the access "value.name", and the first child of that is the
  // value.
  Id<SyntaxNode> callee = nodeOf(state, call).childA;
  Id<SyntaxNode> receiver = nodeOf(state, callee).childA;
  Text name = nodeOf(state, callee).text;
  Id<Declaration> record = rowOf(state, receiverType).declaration;
  checkDeclaration(state, record);
  Id<Function> function = findMethodByName(context, record, name);
  if (!function) {
    reportMissingMethod(state, callee, record);
    checkArgumentValues(state, call);
    return invalidType;
  }
  // Comes after the lookup, so a reserved name that the record does not have is reported as
  // missing instead.
  if (rejectReservedCall(state, call)) return invalidType;
  checkAddedFunctionUse(state, callee, record, function);
  // The facts are set before the arguments are matched, so the call stays tied to its function
  // even if an argument does not fit.
  setNodeResolution(state, call, NodeResolution::FunctionCall);
  factsOf(state, call).function = function;
  factsOf(state, call).declaration = record;
  matchArguments(state, call, function);
  // Only record values need a place. For a receiver that is a reference nothing is noted.
  if (context.declarations[record].kind == DeclarationKind::Record &&
      hasKind(state, receiverType, TypeKind::Struct))
    recordReceiverPlace(state, call, receiver, function);
  // Lists calls made straight on self. In self.part.work() the receiver is a member access, so
  // that call is not listed.
  if (isKind(state, receiver, NodeKind::SelfExpr) && state.position.function)
    context.functions[state.position.function].receiverCalls.push_back(function);
  return functionResultType(state, function, nodeOf(state, call).location);
}

namespace {

// Looks for a 'return' with a value by the syntax alone. It needs no types, so it can be asked
// while the body is still being checked.
bool returnsValue(const CheckerState& state, Id<SyntaxNode> node) {
  if (!node) return false;
  const SyntaxNode& row = nodeOf(state, node);
  switch (row.kind) {
    case NodeKind::ReturnStmt: return bool(row.childA);
    // A 'return' inside these does not count as one of the function around them.
    case NodeKind::StartBlockStmt:
    case NodeKind::OnStmt: return false;
    case NodeKind::Block:
    case NodeKind::IfStmt:
    case NodeKind::MatchStmt:
      for (Id<SyntaxNode> child : childList(state.context.tree, node))
        if (returnsValue(state, child)) return true;
      return row.kind == NodeKind::IfStmt && returnsValue(state, row.childC);
    case NodeKind::ConditionBranch:
    case NodeKind::CaseBranch:
    case NodeKind::ForStmt: return returnsValue(state, row.childB);
    case NodeKind::WhileStmt: return returnsValue(state, row.childA);
    default: return false;
  }
}

}  // namespace

// Finds a result that was not written by checking the body first. If the body is already Running,
// the call came from inside that check, directly or through other functions, and waiting would
// never end. A function that calls itself and has "return 1" then gets an error and an invalid
// result; one without such a 'return' gets nothingType.
Id<Type> functionResultType(CheckerState& state, Id<Function> function, SourceLocation location) {
  Function& row = state.context.functions[function];
  if (!row.isResultKnown && row.bodyState == CheckState::Unchecked)
    checkFunctionBody(state, function);
  if (!row.isResultKnown && row.bodyState == CheckState::Running) {
    if (returnsValue(state, row.bodyNode)) {
      Id<Diagnostic> error = reportCheckError(
          state, location,
          joinTexts("the result of ", qualifiedFunctionName(state.context, function),
                    " is not known yet"));
      addCheckNote(
          state, error,
          "a function that returns a value and calls itself needs a written result: '-> T'");
      row.resultType = invalidType;
    } else {
      row.resultType = nothingType;
    }
    // Settles the result, so further calls in the same body take the stored type and the error is
    // given once.
    row.isResultKnown = true;
  }
  // Callers get invalidType in place of an empty id.
  return row.resultType ? row.resultType : invalidType;
}

// A function of the declaration itself goes before one of the same name in an interface. Among the
// interfaces the first that has the name wins, and the result is empty if none has it.
Id<Function> findMethodDeep(const CheckerState& state, Id<Declaration> declaration, Text name) {
  if (Id<Function> own = findMethodByName(state.context, declaration, name)) return own;
  if (state.context.declarations[declaration].interfaces.empty()) return {};
  for (Id<Declaration> interface : withInterfaces(state.context, declaration)) {
    if (Id<Function> found = findMethodByName(state.context, interface, name)) return found;
  }
  return {};
}

// The two marks are independent: a written parameter is noted on the local, a written receiver on
// the function around it. The local may be empty, and locals that are no parameters are left
// alone.
void markLocalMutated(CheckerState& state, Id<Local> local, bool receiver) {
  CompilationContext& context = state.context;
  if (local && context.locals[local].isParameter) context.locals[local].isWritten = true;
  const CheckerPosition& position = state.position;
  if (receiver && position.function && position.owner &&
      context.declarations[position.owner].kind == DeclarationKind::Record)
    context.functions[position.function].writesReceiverDirectly = true;
}

void markLentToC(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  auto isInsideValue = [&] {
    TypeKind kind = typeKindOf(context, typeOf(state, nodeOf(state, node).childA));
    return kind == TypeKind::Struct || kind == TypeKind::Array;
  };
  // Climbs to the value whose storage contains the lent part. With a struct p and an array in it,
  // p.items[1] leads to p.items and then to p. If items is a list, the loop stops at once, because
  // the elements are not stored inside p, and nothing is marked.
  while ((isKind(state, node, NodeKind::MemberExpr) || isKind(state, node, NodeKind::IndexExpr)) &&
         isInsideValue()) {
    node = nodeOf(state, node).childA;
  }
  Id<Local> local = factsOf(state, node).local;
  if (isKind(state, node, NodeKind::NameExpr) && local && context.locals[local].isParameter) {
    context.locals[local].isWritten = true;
  }
  const CheckerPosition& position = state.position;
  if (isKind(state, node, NodeKind::SelfExpr) && position.function &&
      declarationKindOf(context, position.owner) == DeclarationKind::Record) {
    context.functions[position.function].lendsReceiver = true;
  }
}

}  // namespace rung
