/*
 * Lowers calls that run on another thread into TaskCall operations. A plain call, a construction
 * and a call on a parallel object share one shape: arguments are lowered on the calling side, one
 * operation starts the task with the thread's identifier as its first operand, and copies made for
 * it are released behind it. Each operation is also listed in `pendingCalls` with its kind. A
 * construction yields a pair of object and identifier, and a later call on that object reads both
 * from the pair.
 */
#include "ir/parallel_calls.h"

#include "ir/calls.h"
#include "ir/conversions.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/frames.h"
#include "ir/ir_functions.h"
#include "ir/places.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Operand 0 of the operation is the identifier of the thread.
Id<IrLocal> emitTaskStartOperation(LoweringState& state, Id<IrFunction> function,
                                   Id<Type> resultType, const std::vector<Id<IrLocal>>& operands,
                                   PendingCallKind kind, SourceLocation location) {
  Id<IrLocal> result =
      emitOperation(state, BuiltinOperation::TaskCall,
                    hasNoValue(resultType) ? Id<Type>{} : resultType, operands, location);
  // The target and the kind are written to the last node of the block, so nothing may be emitted
  // between the operation and this step; otherwise another node would receive them.
  Id<IrNode> node = lastNodeOfCurrentBlock(state);
  state.program.nodes[node].target = function.index;
  state.program.nodes[node].integer = int64_t(kind);
  state.program.pendingCalls.push_back({node, kind});
  return result;
}

void releaseLocalList(LoweringState& state, const std::vector<Id<IrLocal>>& locals,
                      SourceLocation location) {
  for (Id<IrLocal> local : locals) emitReleaseIfRefCounted(state, local, location);
}

/// The call with copies of its arguments; `receiver` holds the thread and the object. The copies
/// are released behind it.
Id<IrLocal> startParallelCall(LoweringState& state, Id<SyntaxNode> call,
                              std::vector<Id<IrLocal>> receiver, std::vector<Id<IrLocal>> copies,
                              int32_t pins, PendingCallKind kind) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  std::vector<Id<IrLocal>> operands = std::move(receiver);
  for (Id<IrLocal> operand : lowerCopiedArguments(state, call, info.function, copies)) {
    operands.push_back(operand);
  }
  releaseTaskObject(state, location);
  // The pins of the caller cover the lowering of the arguments above. From here on a copied
  // receiver is kept in `copies`, which is released after the operation has been emitted.
  unpinTemporariesTo(state, pins);
  Id<IrLocal> result = emitTaskStartOperation(state, irFunctionOf(state, info.function),
                                              state.context.functions[info.function].resultType,
                                              operands, kind, location);
  releaseLocalList(state, copies, location);
  return result;
}

// Builds the operands thread, receiver, arguments. The receiver is copied first, so the task works
// on its own value and not on the caller's.
IrValue lowerParallelFunctionCall(LoweringState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  bool isValueRecord = state.context.declarations[info.declaration].kind == DeclarationKind::Record;
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  int32_t pins = pinMark(state);
  std::vector<Id<IrLocal>> copies;
  Id<IrLocal> receiver;
  // A static call has no object, but the operand layout stays the same: a default value fills the
  // receiver's position, by address if the declaration is a record.
  if (hasNodeFact(info, NodeFact::StaticCall)) {
    receiver =
        emitDefault(state, infoOf(state, receiverNode).type, Text(scratchLocalName), location);
    if (isValueRecord) receiver = emitLocalAddress(state, receiver, location);
  } else {
    IrValue value = lowerExpression(state, receiverNode, true);
    copies.push_back(emitValueCopy(state, value.local, location));
    releaseIfTemporary(state, value, location);
    pinTemporary(state, temporary(copies.back()));
    receiver = copies.back();
    // Three shapes of receiver: a reference to a value record passes the address of the payload
    // inside the object, a record held directly passes the address of its local, and anything else
    // passes the copied value.
    if (isValueRecordReference(state.context, irLocalType(state, receiver))) {
      receiver = payloadAddress(state, receiver, irLocalType(state, receiver), location);
    } else if (isValueRecord) {
      receiver = emitLocalAddress(state, receiver, location);
    }
  }
  // No parallel object is involved, so the identifier is the constant 0; lowerParallelObjectCall
  // passes the one stored with its object instead.
  Id<IrLocal> thread = emitIntConstant(state, intType, 0, location);
  Id<IrLocal> result = startParallelCall(state, call, {thread, receiver}, std::move(copies), pins,
                                         PendingCallKind::ParallelCall);
  return finishCall(state, result, true, location);
}

// The result is a new object with the constructed object in field 0 and its thread identifier in
// field 1. lowerParallelObjectCall reads the same two positions, so both must change together.
IrValue lowerParallelConstruction(LoweringState& state, Id<SyntaxNode> node, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  const Declaration& declaration = state.context.declarations[info.declaration];
  int32_t pins = pinMark(state);
  std::vector<Id<IrLocal>> copies;
  std::vector<Id<IrLocal>> arguments;
  // Without a declared constructor the list stays empty and the identifier becomes the sole
  // operand.
  if (declaration.constructor) {
    arguments = lowerCopiedArguments(state, call, declaration.constructor, copies);
  }
  bool mayWait = constructorExitCheck(state, info.declaration, location);
  unpinTemporariesTo(state, pins);
  // The identifier is made before the task starts because it is needed twice: as operand 0 of the
  // start and as field 1 of the result.
  Id<IrLocal> identifier =
      emitOperation(state, BuiltinOperation::TaskNewIdentifier, intType, {}, location);
  state.program.parallelConstructions.push_back({lastNodeOfCurrentBlock(state), info.declaration});
  arguments.insert(arguments.begin(), identifier);
  Id<Type> objectType = info.type;
  bool isValueRecord = isValueRecordReference(state.context, objectType);
  // The constructor and the type of the operation are chosen as a pair: the allocating constructor
  // goes with the reference type, the other with the declaration's `valueType`.
  Id<IrFunction> constructor = isValueRecord ? allocatingConstructor(state, info.declaration)
                                             : valueConstructor(state, info.declaration);
  Id<IrLocal> object =
      emitTaskStartOperation(state, constructor, isValueRecord ? objectType : declaration.valueType,
                             arguments, PendingCallKind::ParallelConstruction, location);
  releaseLocalList(state, copies, location);
  Id<Type> type = infoOf(state, node).type;
  Id<IrLocal> result = emitAllocate(state, type, {}, location);
  emitStore(state, emitFieldAddress(state, result, 0, objectType, location), object, location);
  emitStore(state, emitFieldAddress(state, result, 1, intType, location), identifier, location);
  return finishCall(state, result, mayWait, location);
}

}  // namespace

// A construction needs both nodes: the type of `node` is that of the pair, while the type of
// `call` is that of the object inside it.
IrValue lowerParallelCall(LoweringState& state, Id<SyntaxNode> node) {
  Id<SyntaxNode> call = syntaxOf(state, node).childA;
  if (infoOf(state, call).resolution == NodeResolution::ConstructorCall) {
    return lowerParallelConstruction(state, node, call);
  }
  return lowerParallelFunctionCall(state, call);
}

// Works on the object itself, so no receiver copy is handed over. The pair stays pinned while the
// arguments are lowered and is released after the call, since the object and the identifier come
// out of it.
IrValue lowerParallelObjectCall(LoweringState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  int32_t pins = pinMark(state);
  IrValue receiver = lowerExpressionValue(state, receiverNode);
  pinTemporary(state, receiver);
  Id<Type> objectType = firstMemberType(state.context, infoOf(state, receiverNode).type);
  Id<IrLocal> object = emitField(state, receiver.local, 0, objectType, location);
  Id<IrLocal> identifier = emitField(state, receiver.local, 1, intType, location);
  if (state.context.declarations[info.declaration].kind == DeclarationKind::Record) {
    object = payloadAddress(state, object, objectType, location);
  }
  Id<IrLocal> result = startParallelCall(state, call, {identifier, object}, {}, pins,
                                         PendingCallKind::ParallelObjectCall);
  releaseIfTemporary(state, receiver, location);
  return finishCall(state, result, true, location);
}

}  // namespace rung
