/*
 * Checks the statements that start tasks or deal with events, and the blocks of 'start:' and 'on',
 * which run apart from the function around them. Such a block gets a NestedBody row that lies on
 * position.nestedBodies while its statements are checked, which is how captured locals find their
 * way to it. finishNestedBody later turns the captures into the type of the environment. It has to
 * wait for the end of the function, because a statement after the block can still reassign a
 * captured local.
 */
#include "check/nested_bodies.h"

#include "check/arguments.h"
#include "check/blocks.h"
#include "check/checker_services.h"
#include "check/expressions.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "model/language_words.h"
#include "model/type_parts.h"

namespace rung {
namespace {

/// Checks the block apart from the loops around it. Without a row only its own errors are found.
void checkBody(CheckerState& state, Id<SyntaxNode> statement, Id<NestedBody> body,
               Id<SyntaxNode> parameters, Id<Function> event) {
  CheckerPosition& position = state.position;
  // A block inside two loops starts again from 0, and the 2 is put back at the end.
  int32_t loopDepth = std::exchange(position.loopDepth, 0);
  // The number of scopes is taken before the block opens its own. With 3 scopes open the row holds
  // 3, so locals of those three lie outside the body and count as captures when used.
  if (body) position.nestedBodies.push_back({body, int32_t(position.scopes.size())});
  pushScope(state);
  // The parameters of a handler go into the scope of the block, which makes them its own locals
  // and not captures.
  if (parameters) declareHandlerParameters(state, parameters, event, body);
  checkBlockWithReachability(state, nodeOf(state, statement).childB);
  popScope(state);
  if (body) position.nestedBodies.pop_back();
  position.loopDepth = loopDepth;
}

/// Nested bodies belong to an object that is still there when they run.
bool allowsNestedBody(CheckerState& state, SourceLocation location, std::string_view form) {
  if (!requireReferenceMethod(state, location, form)) return false;
  if (!state.position.isDestructor) return true;
  reportCheckError(state, location, joinTexts(form, " is not allowed in 'destroy'"));
  return false;
}

Id<NestedBody> addBody(CheckerState& state, Id<SyntaxNode> statement, Id<Function> event) {
  const CheckerPosition& position = state.position;
  Id<NestedBody> body =
      addNestedBodyRow(state.context, statement, position.owner, position.function, event);
  // The row knows its statement, and this entry leads back from the statement to the row.
  state.context.nestedBodyByNode[statement] = body;
  return body;
}

/// The event that "object.event" names, for an object of the type.
Id<Function> resolveEvent(CheckerState& state, Id<SyntaxNode> access, Id<Type> object) {
  // An invalid type has had its error already, so this ends without another one.
  if (isInvalid(state, object)) return {};
  const SyntaxNode& row = nodeOf(state, access);
  const Type& type = rowOf(state, object);
  // Parallel objects and shared cells are turned away even where their type is of the reference
  // kind.
  if (type.kind != TypeKind::Reference || isParallelObjectType(state.context, object) ||
      isSharedCellType(state.context, object)) {
    Id<Diagnostic> error = reportCheckError(
        state, row.location, joinTexts(typeName(state.context, object), " has no events"));
    addCheckNote(state, error, "events belong to reference records, whose type is written &Name");
    return {};
  }
  Id<Function> event = findEventByName(state, type.declaration, row.text);
  if (event) {
    // The event is kept on the access node too, which is where the result of checkOff stays, since
    // that function drops the returned value.
    factsOf(state, access).function = event;
  } else {
    reportMissingEvent(state, row.location, type.declaration, row.text);
  }
  return event;
}

}  // namespace

void checkStartCall(CheckerState& state, Id<SyntaxNode> statement) {
  Id<SyntaxNode> call = nodeOf(state, statement).childA;
  constexpr std::string_view callNote = "write start object.function(...), or 'start:' and a block";
  // The call is first checked like any other expression. That reports errors in its arguments and
  // fills in the resolution and the function that the tests below read.
  Id<Type> type = checkExpression(state, call);
  bool isMethodCall = isKind(state, call, NodeKind::CallExpr) &&
                      isKind(state, nodeOf(state, call).childA, NodeKind::MemberExpr);
  if (isInvalid(state, type)) return;
  SourceLocation location = nodeOf(state, call).location;
  const NodeInfo& facts = factsOf(state, call);
  if (!isMethodCall || facts.resolution != NodeResolution::FunctionCall) {
    Id<Diagnostic> error =
        reportCheckError(state, location, "'start' needs a call of a function of an object");
    addCheckNote(state, error,
                 facts.resolution == NodeResolution::InterfaceCall
                     ? "a function that is called through an interface cannot be started"
                     : callNote);
    return;
  }
  CompilationContext& context = state.context;
  if (context.parallelObjectCalls.contains(call)) {
    Id<Diagnostic> error =
        reportCheckError(state, location, "'start' cannot call a parallel object");
    addCheckNote(state, error, "write 'start:' and the call in its block");
    return;
  }
  const CheckerPosition& position = state.position;
  Function& function = context.functions[facts.function];
  Id<SyntaxNode> receiver = nodeOf(state, nodeOf(state, call).childA).childA;
  bool belongsToObject =
      isKind(state, receiver, NodeKind::SelfExpr) && position.owner && function.hasBody &&
      context.declarations[position.owner].kind == DeclarationKind::ReferenceRecord &&
      !hasNodeFact(facts, NodeFact::StaticCall);
  if (!belongsToObject) return;
  // The set marks this one call, while the flag belongs to the function, which may also be called
  // in the ordinary way elsewhere.
  context.startedCalls.add(call);
  function.isStartedAsTask = true;
}

void checkStartBlock(CheckerState& state, Id<SyntaxNode> statement) {
  // Where the block is not allowed the row stays empty. The block is still checked, so that its
  // own errors are found in the same run.
  Id<NestedBody> body;
  if (allowsNestedBody(state, nodeOf(state, statement).location, "'start:'"))
    body = addBody(state, statement, {});
  checkBody(state, statement, body, {}, {});
}

void checkEmit(CheckerState& state, Id<SyntaxNode> statement) {
  Id<SyntaxNode> call = nodeOf(state, statement).childA;
  const SyntaxNode& callee = nodeOf(state, nodeOf(state, call).childA);
  Id<Function> event;
  if (requireReferenceMethod(state, nodeOf(state, statement).location, "'emit'")) {
    // The name is looked up among the events of the current record alone, so a method emits events
    // of its own record and needs no object in front.
    event = findEventByName(state, state.position.owner, callee.text);
    if (!event) reportMissingEvent(state, callee.location, state.position.owner, callee.text);
  }
  if (!event) {
    // Without an event there are no parameters to match, but the arguments can hold errors of
    // their own.
    checkArgumentValues(state, call);
    return;
  }
  factsOf(state, call).function = event;
  matchArguments(state, call, event);
  setNodeType(state, call, nothingType);
}

void checkOn(CheckerState& state, Id<SyntaxNode> statement) {
  Id<SyntaxNode> handler = nodeOf(state, statement).childA;
  Id<SyntaxNode> access = nodeOf(state, handler).childA;
  Id<SyntaxNode> object = nodeOf(state, access).childA;
  bool isAllowed = allowsNestedBody(state, nodeOf(state, statement).location, "an 'on' block");
  // The object is checked even if the block is not allowed here. The event is resolved only when
  // it is allowed, so a misplaced block brings no further message about its event.
  Id<Type> type = checkValue(state, object);
  Id<Function> event = isAllowed ? resolveEvent(state, access, type) : Id<Function>{};
  Id<NestedBody> body;
  if (event) {
    body = addBody(state, statement, event);
    // The event lists its handlers, so the row must exist before this and before the block is
    // checked.
    state.context.functions[event].handlers.push_back(body);
    const NodeInfo& facts = factsOf(state, object);
    // For "on button.clicked:" with a local button, the body remembers that local as the one whose
    // event it handles.
    if (isKind(state, object, NodeKind::NameExpr) && facts.resolution == NodeResolution::Local)
      state.context.nestedBodies[body].ownLocal = facts.local;
  }
  checkBody(state, statement, body, handler, event);
}

void checkOff(CheckerState& state, Id<SyntaxNode> statement) {
  // Nothing is stored for the statement itself. Resolving reports an object without events or an
  // unknown event.
  Id<SyntaxNode> access = nodeOf(state, statement).childA;
  resolveEvent(state, access, checkValue(state, nodeOf(state, access).childA));
}

namespace {

/// A declaration whose objects the type can hold, although they may hold the object of the nested
/// body in turn: the record itself, or one that is not declared before it.
Id<Declaration> findCapturedDeclarationReference(const CheckerState& state, Id<Declaration> record,
                                                 Id<Type> type) {
  const CompilationContext& context = state.context;
  // If A is declared before B, a block of A that uses a &B finds B here, because B may hold an A.
  // With B declared first the answer is none.
  const auto comesLater = [&](Id<Declaration> other) {
    return other != record && isDeclarationAvailableAt(context, other, record) &&
           !isDeclaredBefore(context, other, record);
  };
  const auto heldBy = [&](Id<Type> part) -> Id<Declaration> {
    // A reference to any object could hold the record itself, so it counts as the record.
    if (isAnyReferenceType(context, part)) return record;
    const Type& row = rowOf(state, part);
    Id<Declaration> held = row.declaration;
    switch (row.kind) {
      // This leaves the switch without the test for the record itself, and comesLater is false for
      // the record. A weak reference to the own record therefore passes, while one to a later
      // declaration is returned.
      case TypeKind::Weak: held = rowOf(state, row.first).declaration; break;
      case TypeKind::Interface: return held == record ? record : Id<Declaration>{};
      case TypeKind::Struct:
        // Another struct that is no plain record, such as a tuple, is no answer itself.
        if (held != record && context.declarations[held].kind != DeclarationKind::Record) return {};
        [[fallthrough]];
      case TypeKind::Reference:
        if (held == record) return record;
        break;
      default: return {};
    }
    return comesLater(held) ? held : Id<Declaration>{};
  };
  // findInside gives back the type that matched, not the declaration, so heldBy is asked once more
  // for that type.
  Id<Type> found = findInside(context, type, heldBy);
  return found ? heldBy(found) : Id<Declaration>{};
}

/// Values that never change again are copied into the environment; all others are shared with the
/// function around the body.
bool isCopiedIntoEnvironment(const CheckerState& state, const Local& local) {
  // A copy would miss later assignments: a counter that is raised after the block began must be
  // shared. The types that are neither references nor scalars are shared even without
  // reassignment, as their contents can change in place.
  if (local.isReassigned) return false;
  switch (rowOf(state, local.type).kind) {
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Weak: return true;
    case TypeKind::Word:
    case TypeKind::UWord: return false;
    default: return isScalarKind(state.context, local.type);
  }
}

void checkCapture(CheckerState& state, const NestedBody& body, Id<Local> captured,
                  Id<SyntaxNode> use) {
  CompilationContext& context = state.context;
  const Local& local = context.locals[captured];
  std::string_view kind = nestedBodyText(body);
  SourceLocation location = nodeOf(state, use).location;
  // This comes first and returns, so one capture gives at most one error.
  if (containsAnyReference(state, local.type)) {
    Id<Diagnostic> error = reportCheckError(
        state, location, joinTexts(kind, " cannot use '", local.name, "', which holds &Any"));
    addCheckNote(state, error, "the value could hold the object that runs the block");
    return;
  }
  // The object keeps the environment of its block, and the environment keeps the captured value.
  // If that value can lead back to the object, the two form a circle.
  Id<Declaration> found = findCapturedDeclarationReference(state, body.declaration, local.type);
  if (!found) return;
  Text record = context.declarations[body.declaration].name;
  if (found == body.declaration) {
    Id<Diagnostic> error = reportCheckError(
        state, location,
        joinTexts(kind, " of ", record, " cannot use '", local.name, "', which holds a ", record));
    addCheckNote(state, error,
                 joinTexts("the objects of ", record, " could keep each other alive"));
    return;
  }
  Text other = context.declarations[found].name;
  Id<Diagnostic> error =
      reportCheckError(state, location,
                       joinTexts(kind, " of ", record, " cannot use '", local.name,
                                 "', which holds a ", other, ", declared behind ", record));
  addCheckHelp(state, error, joinTexts("declare ", other, " before ", record));
}

}  // namespace

std::string_view nestedBodyText(const NestedBody& body) {
  return body.isHandler() ? "an 'on' block" : "a 'start:' block";
}

void finishNestedBody(CheckerState& state, Id<NestedBody> id) {
  CompilationContext& context = state.context;
  NestedBody& body = context.nestedBodies[id];
  // The first place of the tuple is taken by the event member, so captured local i stands at i +
  // 1: two captures make a tuple of three.
  std::vector<Id<Type>> environment{eventMemberType(context)};
  for (size_t i = 0; i < body.captured.size(); i++) {
    Local& local = context.locals[body.captured[i]];
    if (isInvalid(state, local.type)) {
      // An invalid type still takes its place, or the locals after it would move up by one.
      environment.push_back(local.type);
      continue;
    }
    if (!isCopiedIntoEnvironment(state, local))
      local.storageType = isValueRecordType(context, local.type)
                              ? referenceTypeOf(context, local.type)
                              : internBoxType(context, local.type);
    environment.push_back(local.storageType ? local.storageType : local.type);
    // The lists captured and captureNodes run in step. The node is the use at which an error is
    // shown.
    checkCapture(state, body, body.captured[i], body.captureNodes[i]);
  }
  body.environmentType = internTupleType(context, environment);
  if (!body.isHandler()) return;
  // A handler also gets a hidden member in its record, a pool of boxed environments, which has
  // room for several registrations of the same block. The index of the body in the name keeps the
  // members of two handlers apart.
  body.hiddenMember =
      addMember(context, body.declaration, internText(joinTexts(handlerPrefix, id.index)),
                nodeOf(state, body.node).location, {});
  context.members[body.hiddenMember].type =
      internType(context.types,
                 {.kind = TypeKind::Pool, .first = internBoxType(context, body.environmentType)});
}

}  // namespace rung
