/*
 * Lowers the statements that start tasks and the ones that emit, attach and detach events, by
 * adding nodes to the current block of the lowering state. A task start gathers its operands and
 * ends in one TaskStart node. An attached handler is described by members of the object that has
 * the event: receiver, function, entry and pool. Attaching first clears an earlier handler and
 * then writes these members, emitting tests one of them before it calls, and detaching zeroes the
 * receiver and function and removes the entry from its pool.
 */
#include "ir/events.h"

#include "ir/calls.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/frames.h"
#include "ir/ir_functions.h"
#include "ir/places.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// The object as an address that is not counted.
Id<IrLocal> uncounted(LoweringState& state, Id<IrLocal> object, SourceLocation location) {
  // The copy has the type of the event members, so it can be stored in them as it is, and the
  // functions here emit no release for it.
  return emitCopyTo(state, object, eventMemberType(state.context), location);
}

// emitOperation sets the operation and its operands; the function to run and the flag are written
// into the node afterwards. Nothing may be emitted in between, because the node is found as the
// last one of the current block.
void emitTaskStart(LoweringState& state, Id<IrFunction> function, bool belongsToObject,
                   const std::vector<Id<IrLocal>>& operands, SourceLocation location) {
  emitOperation(state, BuiltinOperation::TaskStart, {}, operands, location);
  IrNode& node = state.program.nodes[lastNodeOfCurrentBlock(state)];
  node.target = function.index;
  node.integer = belongsToObject;
}

Id<NestedBody> nestedBodyOf(const LoweringState& state, Id<SyntaxNode> statement) {
  const Id<NestedBody>* body = state.context.nestedBodyByNode.find(statement);
  check(body != nullptr, "the statement has a nested body");
  return *body;
}

}  // namespace

// Operand 0 stands for the receiver, and the arguments follow in parameter order. Owned values are
// pinned while later ones are lowered, then passed to the start node without a release here.
void lowerStartCall(LoweringState& state, Id<SyntaxNode> statement) {
  SourceLocation location = syntaxOf(state, statement).location;
  Id<SyntaxNode> call = syntaxOf(state, statement).childA;
  const NodeInfo& info = infoOf(state, call);
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  Id<Type> receiverType = infoOf(state, receiverNode).type;
  bool belongsToObject = state.context.startedCalls.contains(call);
  int32_t pins = pinMark(state);
  std::vector<Id<IrLocal>> operands;
  if (belongsToObject) {
    operands.push_back(uncounted(state, state.receiver, location));
  } else if (hasNodeFact(info, NodeFact::StaticCall)) {
    // A static call has no object to evaluate. A default value of the receiver type fills operand
    // 0, so the arguments keep their positions.
    operands.push_back(emitDefault(state, receiverType, {}, location));
  } else {
    operands.push_back(lowerExpressionAsOwned(state, receiverNode, receiverType));
    pinTemporary(state, temporary(operands.back()));
  }
  int position = 0;
  for (Id<Parameter> parameter : state.context.functions[info.function].parameters) {
    // The position counts skipped parameters too: if the second of three is not given by callers,
    // the third is still looked up at position 2.
    Id<SyntaxNode> given = argumentForParameter(state.context, call, position++);
    if (!isGivenByCallers(state.context, parameter)) continue;
    const Parameter& row = state.context.parameters[parameter];
    // Without an argument in the call, the expression in typeNode is lowered instead and converted
    // to the parameter type in the same way.
    operands.push_back(lowerExpressionAsOwned(state, given ? given : row.typeNode,
                                              parameterTypeOf(state.context, parameter)));
    pinTemporary(state, temporary(operands.back()));
  }
  unpinTemporariesTo(state, pins);
  Id<IrFunction> function =
      belongsToObject ? taskFunctionOf(state, info.function) : irFunctionOf(state, info.function);
  emitTaskStart(state, function, belongsToObject, operands, location);
}

// The block runs as a function of its own. Its operands are the current object, uncounted, and
// then a copy of each captured variable in the order of the captured list, made when the start
// statement runs.
void lowerStartBlock(LoweringState& state, Id<SyntaxNode> statement) {
  SourceLocation location = syntaxOf(state, statement).location;
  Id<NestedBody> body = nestedBodyOf(state, statement);
  std::vector<Id<IrLocal>> operands{uncounted(state, state.receiver, location)};
  for (Id<Local> variable : state.context.nestedBodies[body].captured) {
    operands.push_back(emitCopy(state, variableLocal(state, variable), location));
  }
  emitTaskStart(state, startBodyFunction(state, body), true, operands, location);
}

// Without possible handlers nothing is emitted, not even the arguments. Otherwise they are
// evaluated in the attached block, so their side effects do not happen while no handler is set.
void lowerEmit(LoweringState& state, Id<SyntaxNode> statement) {
  SourceLocation location = syntaxOf(state, statement).location;
  Id<SyntaxNode> call = syntaxOf(state, statement).childA;
  Id<Function> event = infoOf(state, call).function;
  if (hasNoHandlers(state, event)) return;
  const Function& function = state.context.functions[event];
  bool isDirect = hasSingleHandler(state, event);
  Id<IrLocal> handler =
      loadMember(state, state.receiver, handlerTestMember(state, event), location);
  int32_t attached = newBlock(state);
  int32_t join = newBlock(state);
  emitBranch(state, emitIsSet(state, handler, location), attached, join, location);
  state.block = attached;
  // The marks are taken inside the attached block: temporaries made from here on do not exist on
  // the other path and must be released before the jump to join.
  int32_t mark = statementMark(state);
  int32_t pins = pinMark(state);
  std::vector<IrArgument> arguments = lowerCallArguments(state, call, event);
  // Paired with retakeTaskObject below. The release waits until the arguments have been evaluated,
  // and the object is taken back after the temporaries are gone.
  if (function.maySuspend) releaseTaskObject(state, location);
  unpinTemporariesTo(state, pins);
  std::vector<Id<IrLocal>> operands = operandsOf(state, state.receiver, arguments, location);
  if (isDirect) {
    emitDirectCall(state, handlerFunction(state, function.handlers.front()), {}, operands,
                   location);
  } else {
    // The value that was tested is also the function to call, so it goes in front of the receiver
    // and the arguments. The event itself is kept as the target of the node.
    operands.insert(operands.begin(), handler);
    Id<IrNode> node = emitNode(state, IrNodeKind::CallValue, {}, operands, location);
    state.program.nodes[node].target = event.index;
  }
  releaseArguments(state, arguments, location);
  releaseTemporariesTo(state, mark, location);
  if (function.maySuspend) retakeTaskObject(state, location);
  emitJump(state, join, location);
  state.block = join;
}

// The receiver member tells whether there is something to remove. It is zero after a removal, so
// detaching again branches straight to join.
void detachHandler(LoweringState& state, Id<IrLocal> object, Id<Function> event,
                   SourceLocation location) {
  if (hasNoHandlers(state, event)) return;
  auto member = [&](int which) { return eventMember(state, event, which); };
  Id<IrLocal> receiver = loadMember(state, object, member(eventReceiverMember), location);
  int32_t attached = newBlock(state);
  int32_t join = newBlock(state);
  emitBranch(state, emitIsSet(state, receiver, location), attached, join, location);
  state.block = attached;
  Id<IrLocal> entry = loadMember(state, object, member(eventEntryMember), location);
  Id<IrLocal> pool = loadMember(state, object, member(eventPoolMember), location);
  Id<IrLocal> zero = emitZeroConstant(state, eventMemberType(state.context), location);
  // The event already tests as unset when the entry is removed from the pool. The entry and pool
  // members keep their old values, which are read here only after the receiver test.
  storeMember(state, object, member(eventReceiverMember), zero, location);
  storeMember(state, object, member(eventFunctionMember), zero, location);
  emitOperation(state, BuiltinOperation::PoolRemove, {}, {pool, entry}, location);
  emitJump(state, join, location);
  state.block = join;
}

void lowerOff(LoweringState& state, Id<SyntaxNode> statement) {
  SourceLocation location = syntaxOf(state, statement).location;
  Id<SyntaxNode> member = syntaxOf(state, statement).childA;
  IrValue object = lowerExpressionValue(state, syntaxOf(state, member).childA);
  // The object may be a temporary, so it is released only after the detaching code has loaded and
  // stored its members.
  detachHandler(state, object.local, infoOf(state, member).function, location);
  releaseIfTemporary(state, object, location);
}

// Runs in a fixed order: evaluate the object, detach, make sure of a pool, fill an entry with the
// captured values, then write the event members. The object is used until the last step and is
// released at the end.
void lowerOn(LoweringState& state, Id<SyntaxNode> statement) {
  SourceLocation location = syntaxOf(state, statement).location;
  Id<NestedBody> id = nestedBodyOf(state, statement);
  const NestedBody& body = state.context.nestedBodies[id];
  Id<Function> event = body.event;
  Id<SyntaxNode> call = syntaxOf(state, statement).childA;
  Id<SyntaxNode> objectNode = receiverNodeOf(state, call);
  IrValue object = lowerExpressionValue(state, objectNode);
  // Must come before the members are written: overwriting the old entry and pool would lose what
  // is needed to remove them.
  detachHandler(state, object.local, event, location);

  // The object that attaches keeps the captured values of all its handlers of this block.
  Id<Type> poolType = state.context.members[body.hiddenMember].type;
  Id<IrLocal> pool = loadMember(state, state.receiver, body.hiddenMember, location);
  int32_t missing = newBlock(state);
  int32_t present = newBlock(state);
  emitBranch(state, emitIsSet(state, pool, location), present, missing, location);
  state.block = missing;
  Id<IrLocal> newPool = emitOperation(state, BuiltinOperation::PoolNew, poolType, {}, location);
  storeMember(state, state.receiver, body.hiddenMember, newPool, location);
  // Assigns the new pool to the local loaded above, so that it holds a pool on both paths into the
  // present block.
  emitAssign(state, pool, newPool, location);
  emitJump(state, present, location);
  state.block = present;

  Id<IrLocal> environment = emitDefault(state, body.environmentType, {}, location);
  Id<IrLocal> address = emitLocalAddress(state, environment, location);
  // Field 0 of the environment is the object with the event, uncounted so that the handler does
  // not keep it alive. Captured variables follow: with two of them, the loop below stores fields
  // 0, 1 and 2.
  std::vector<Id<IrLocal>> values{uncounted(state, object.local, location)};
  for (Id<Local> variable : body.captured) {
    values.push_back(emitCopy(state, variableLocal(state, variable), location));
  }
  for (size_t i = 0; i < values.size(); i++) {
    emitStore(state,
              emitFieldAddress(state, address, int32_t(i), irLocalType(state, values[i]), location),
              values[i], location);
  }
  Id<Type> entryType = state.context.types[poolType].first;
  Id<IrLocal> entry = emitAllocate(state, entryType, {pool}, location);
  // This line and the next one change or record the allocation itself, so they must directly
  // follow emitAllocate, while its node is still the last of the block.
  state.program.nodes[lastNodeOfCurrentBlock(state)].integer = 1;
  state.program.initialStores.add(lastNodeOfCurrentBlock(state));
  emitStore(state, emitFieldAddress(state, entry, 0, body.environmentType, location), environment,
            location);

  auto store = [&](int which, Id<IrLocal> value) {
    storeMember(state, object.local, eventMember(state, event, which), value, location);
  };
  store(eventReceiverMember, uncounted(state, state.receiver, location));
  // With a single handler lowerEmit calls the function directly, so there is no need to store
  // which one was attached.
  if (!hasSingleHandler(state, event)) {
    store(eventFunctionMember, emitFunctionReference(state, handlerFunction(state, id), location));
  }
  store(eventEntryMember, uncounted(state, entry, location));
  store(eventPoolMember, uncounted(state, pool, location));
  // The event members hold the entry without counting it, so the local reference is given up
  // separately, once its address has been stored.
  emitReleaseIfRefCounted(state, entry, location);
  releaseIfTemporary(state, object, location);
}

}  // namespace rung
