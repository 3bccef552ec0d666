/*
 * Turns calls of built-in methods and built-in functions into IR. lowerBuiltinCall serves methods:
 * a few have a function of their own, and the rest are found in methodRows and go through
 * lowerMethodRow. lowerBuiltinFunctionCall serves free functions and hands what it has no case for
 * to lowerMath. Where there are several operands, the usual order is to evaluate them from left to
 * right, pin temporaries while later operands are evaluated, unpin, emit the operation and then
 * release what is still owned. comparesSlice has to hold before lowerSliceComparison is called.
 */
#include "ir/builtin_calls.h"

#include <algorithm>
#include <array>

#include "ir/analysis_state.h"
#include "ir/assignments.h"
#include "ir/calls.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/frames.h"
#include "ir/ir_functions.h"
#include "ir/places.h"
#include "model/builtins.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The lookup takes the first row with the method, so the order of rows is free as long as no
// method appears twice. A method belongs here only if the common path of lowerMethodRow fits it;
// one that has to wait or branch gets a case in lowerBuiltinCall instead.
struct MethodRow {
  Builtin method;
  BuiltinOperation operation;
};

// The methods that are one operation on the receiver and the arguments.
constexpr auto methodRows = [] {
  using On = Builtin;
  using Do = BuiltinOperation;
  return std::to_array<MethodRow>({
      {On::StringCharacters, Do::StringChars},
      {On::StringSplit, Do::StringSplit},
      {On::StringBytes, Do::StringBytes},
      {On::StringFind, Do::StringFind},
      {On::StringSlice, Do::StringSlice},
      {On::StringTrim, Do::StringTrim},
      {On::StringUpper, Do::StringToUpper},
      {On::StringLower, Do::StringToLower},
      {On::StringInsert, Do::StringInsert},
      {On::StringReplace, Do::StringReplace},
      {On::StringTruncate, Do::StringTruncate},
      {On::StringClear, Do::StringClear},
      {On::StringStartsWith, Do::StringStartsWith},
      {On::StringEndsWith, Do::StringEndsWith},
      {On::StringToInt, Do::StringParseInt},
      {On::StringToFloat, Do::StringParseFloat},
      {On::StringJoin, Do::StringJoin},
      {On::StringUtf16, Do::StringUtf16},
      {On::ListPush, Do::ListPush},
      {On::ListPop, Do::ListPop},
      {On::ListInsert, Do::ListInsert},
      {On::ListRemoveAt, Do::ListRemoveAt},
      {On::ListGet, Do::ListGet},
      {On::ListClear, Do::ListClear},
      {On::ListSort, Do::ListSort},
      {On::ListReverse, Do::ListReverse},
      {On::ListCopy, Do::ListCopy},
      {On::ListDecode, Do::ListDecode},
      {On::MapGet, Do::MapGet},
      {On::MapRemove, Do::MapRemove},
      {On::MapKeys, Do::MapKeys},
      {On::MapValues, Do::MapValues},
      {On::MapClear, Do::MapClear},
      {On::MapCopy, Do::MapCopy},
      {On::PoolDiscard, Do::PoolRemove},
      {On::ArrayFill, Do::ArrayFill},
      {On::ArrayGet, Do::ArrayGet},
      {On::NullableOrFail, Do::NullableOrFail},
      {On::OutcomeValue, Do::OutcomeValue},
      {On::OutcomeError, Do::OutcomeError},
      {On::OutcomeSucceeded, Do::OutcomeSucceeded},
      {On::ChannelGet, Do::ChannelTryReceive},
      {On::FloatBits, Do::BitCast},
  });
}();

/// The operand of a comparison that is "text.slice(...)"; none when neither is.
Id<SyntaxNode> sliceIn(const LoweringState& state, const SyntaxNode& comparison) {
  // The left operand is looked at first: in a.slice(0, 2) == b.slice(0, 2) the call on a is
  // returned, and the one on b counts as the other operand.
  for (Id<SyntaxNode> node : {comparison.childA, comparison.childB}) {
    if (syntaxOf(state, node).kind == NodeKind::CallExpr &&
        infoOf(state, node).builtin == Builtin::StringSlice) {
      return node;
    }
  }
  return {};
}

// Marks the result as temporary, for its user to release, only if its local is counted. The id is
// tested first because an operation without a value gives an empty one.
IrValue ownedIfCounted(const LoweringState& state, Id<IrLocal> result) {
  return {result, result && isCounted(state, result)};
}

// Evaluates the receiver, then each argument as its parameter type, and emits one operation on all
// of them. The receiver is passed by address if the operation changes the place, and as a value
// otherwise, except that an array is passed by address in both cases.
IrValue lowerMethodRow(LoweringState& state, Id<SyntaxNode> call, const MethodRow& row) {
  SourceLocation location = syntaxOf(state, call).location;
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  Id<Type> receiverType = infoOf(state, receiverNode).type;
  std::vector<Id<SyntaxNode>> nodes = argumentValueNodes(state, call);
  std::vector<Id<Type>> parameters =
      methodParameters(state.context.types, row.method, receiverType);
  const OperationFacts& facts = operationFacts(row.operation);
  // Channels change for all that hold them; nobody asks whether a call changes one.
  check(changesReceiver(row.method) == (facts.changes != OperationChange::Nothing) ||
            kindOf(state, receiverType) == TypeKind::Channel,
        "a method and its operation agree on what changes");
  // Bits of `takes` follow the operand list, where the receiver is operand 0, so argument i has
  // bit i + 1. With takes = 0b100, argument 1 is taken (4 >> 2 & 1 is 1) and argument 0 is not (4
  // >> 1 & 1 is 0).
  const auto takes = [&](size_t argument) { return (facts.takes >> (argument + 1) & 1) != 0; };
  int32_t mark = statementMark(state);
  int32_t pins = pinMark(state);
  IrValue receiver{};
  Id<IrPlace> place{};
  // Such an operation needs the variable or element itself, not a value read from it. `receiver`
  // then stays empty and only `place` is used below.
  if (facts.changes == OperationChange::Place) {
    place = placeOf(state, receiverNode);
  } else {
    // The functions of elements, and those of keys, may replace a borrowed list or map.
    bool isStable = kindOf(state, receiverType) == TypeKind::Map
                        ? !hasOwnKeyComparison(state.context, receiverType)
                        : !mayRunRecordFunctions(state.context, row.operation, receiverType);
    // A borrowed receiver is accepted only if neither the operation nor an argument can replace
    // the container. In items.get(next()), next could assign another list to items, so borrowing
    // is ruled out there.
    receiver = lowerExpression(state, receiverNode, isStable && allSideEffectFree(state, nodes));
    receiver = keepWhile(state, receiver, nodes, location);
    pinTemporary(state, receiver);
  }
  std::vector<IrValue> arguments;
  for (size_t i = 0; i < nodes.size(); i++) {
    IrValue value = lowerExpressionAs(state, nodes[i], parameters[i]);
    // The operation takes over this reference, so the argument must be owned. It counts as
    // temporary until the operation has been emitted.
    if (takes(i)) value = temporary(ownValue(state, value, location));
    // Only later arguments can still disturb this value; for the last one the span is empty.
    value = keepWhile(state, value, std::span(nodes).subspan(i + 1), location);
    arguments.push_back(value);
    pinTemporary(state, value);
  }
  unpinTemporariesTo(state, pins);
  Id<IrLocal> operand = receiver.local;
  if (place) {
    // The place is worked out before the arguments, but its address is taken only after them, so
    // no address is held while argument code runs.
    operand = placeAddress(state, place, location);
  } else if (kindOf(state, receiverType) == TypeKind::Array) {
    operand = emitLocalAddress(state, operand, location);
  }
  Id<IrLocal> result = emitOperation(state, row.operation, infoOf(state, call).type,
                                     localsOf(operand, arguments), location);
  // What the operation took now belongs to it. Without clearing the flag, releaseTemporaries would
  // release the same reference a second time.
  for (size_t i = 0; i < arguments.size(); i++) {
    if (takes(i)) arguments[i].isTemporary = false;
  }
  releaseIfTemporary(state, receiver, location);
  releaseTemporaries(state, arguments, location);
  // Covers the temporaries left since `mark`, for example by inner expressions. It comes after the
  // operation because the operands may depend on them.
  releaseTemporariesTo(state, mark, location);
  return ownedIfCounted(state, result);
}

/// pool.get(arguments): makes an object that the pool keeps.
IrValue lowerPoolGet(LoweringState& state, Id<SyntaxNode> call) {
  // The object comes from the pool's own constructor function, which gets the pool ahead of the
  // arguments. The pool is evaluated first and stays pinned while the arguments are lowered.
  SourceLocation location = syntaxOf(state, call).location;
  const NodeInfo& info = infoOf(state, call);
  Id<Declaration> declaration = state.context.types[info.type].declaration;
  Id<Function> constructor = state.context.declarations[declaration].constructor;
  int32_t pins = pinMark(state);
  IrValue pool = lowerExpressionValue(state, receiverNodeOf(state, call));
  pinTemporary(state, pool);
  std::vector<IrArgument> arguments;
  // A type without a constructor has no arguments to lower, and the list stays empty.
  if (constructor) arguments = lowerCallArguments(state, call, constructor);
  bool mayWait = constructorExitCheck(state, declaration, location);
  unpinTemporariesTo(state, pins);
  Id<IrLocal> result = emitDirectCall(state, poolConstructor(state, declaration), info.type,
                                      operandsOf(state, pool.local, arguments, location), location);
  releaseArguments(state, arguments, location);
  releaseIfTemporary(state, pool, location);
  return finishCall(state, result, mayWait, location);
}

/// nullable.or_default(value)
IrValue lowerOrDefault(LoweringState& state, Id<SyntaxNode> call) {
  // Branches on whether the nullable has a value and assigns one result local in both blocks. Each
  // path must leave exactly one owned value in it, because the join returns it as temporary.
  SourceLocation location = syntaxOf(state, call).location;
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  Id<SyntaxNode> defaultNode = argumentValueNodes(state, call).at(0);
  Id<Type> type = state.context.types[infoOf(state, receiverNode).type].first;
  int32_t pins = pinMark(state);
  IrValue nullable = lowerExpressionValue(state, receiverNode);
  pinTemporary(state, nullable);
  // A plain default is made only when it is needed; any other is evaluated in any case.
  Id<IrLocal> otherwise{};
  // Evaluating before the branch keeps the side effects of the default even when the nullable has
  // a value. A constant-like default is left empty here and made in the absent block.
  if (!isConstantLike(state, defaultNode)) {
    otherwise = lowerExpressionAsOwned(state, defaultNode, type);
  }
  unpinTemporariesTo(state, pins);
  Id<IrLocal> result = newLocal(state, type);
  Id<IrLocal> hasValue = emitHasValue(state, nullable.local, location);
  int32_t present = newBlock(state);
  int32_t absent = newBlock(state);
  int32_t join = newBlock(state);
  emitBranch(state, hasValue, present, absent, location);
  state.block = present;
  Id<IrLocal> payload = emitPayload(state, nullable.local, type, location);
  // A temporary nullable gives its payload away to the result, which is why it isn't released
  // afterwards. A borrowed one keeps its payload, so the result needs a copy.
  if (!nullable.isTemporary) payload = emitCopy(state, payload, location);
  emitAssign(state, result, payload, location);
  // The default was evaluated but isn't used on this path, so its reference has to go here.
  if (otherwise) emitReleaseIfRefCounted(state, otherwise, location);
  emitJump(state, join, location);
  state.block = absent;
  // The mark is set inside the absent block so that temporaries of a late default are released in
  // this block. After the join they would also be released on the path that never made them.
  int32_t mark = statementMark(state);
  if (!otherwise) otherwise = lowerExpressionAsOwned(state, defaultNode, type);
  emitAssign(state, result, otherwise, location);
  releaseTemporariesTo(state, mark, location);
  emitJump(state, join, location);
  state.block = join;
  return temporary(result);
}

// The value is lowered as owned and passes to the channel, so only the channel reference is
// released afterwards. Both operands are evaluated before the task object is released, and the
// object is retaken once the send is over.
IrValue lowerSend(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  Id<Type> type = state.context.types[infoOf(state, receiverNode).type].first;
  int32_t pins = pinMark(state);
  IrValue channel = lowerExpressionValue(state, receiverNode);
  pinTemporary(state, channel);
  Id<IrLocal> value = lowerExpressionAsOwned(state, argumentValueNodes(state, call).at(0), type);
  pinTemporary(state, temporary(value));
  releaseTaskObject(state, location);
  unpinTemporariesTo(state, pins);
  emitOperation(state, BuiltinOperation::ChannelSend, {}, {channel.local, value}, location);
  releaseIfTemporary(state, channel, location);
  retakeTaskObject(state, location);
  return {};
}

// Receives into a local that already holds a default. Unlike lowerSend it has no retakeTaskObject
// of its own; it ends with finishCall, told that the call may wait.
IrValue lowerReceive(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  Id<Type> type = infoOf(state, call).type;
  int32_t pins = pinMark(state);
  IrValue channel = lowerExpression(state, receiverNodeOf(state, call), true);
  pinTemporary(state, channel);
  releaseTaskObject(state, location);
  unpinTemporariesTo(state, pins);
  // A task that has to end gets no value.
  Id<IrLocal> result = emitDefault(state, type, {}, location);
  // The node is built by hand because it must write to the existing `result`, where emitOperation
  // would give a local of its own. Its operation and type therefore have to be filled in here.
  IrNode& node =
      state.program.nodes[emitNode(state, IrNodeKind::Builtin, result, {channel.local}, location)];
  node.builtin = BuiltinOperation::ChannelReceive;
  node.type = type;
  releaseIfTemporary(state, channel, location);
  finishCall(state, result, true, location);
  return ownedIfCounted(state, result);
}

// Evaluates all arguments before the single Print operation, so nothing is printed until the last
// one is ready. Each argument is turned into text, owned or possibly borrowed, depending on its
// type and on what the others may run.
IrValue lowerPrint(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  std::vector<Id<SyntaxNode>> nodes = argumentValueNodes(state, call);
  // Texts that the program makes itself may replace what else is printed.
  bool runsFunctions = std::any_of(nodes.begin(), nodes.end(), [&](Id<SyntaxNode> node) {
    Id<Type> type = infoOf(state, node).type;
    return mayRunRecordFunctions(state.context, BuiltinOperation::Print, type) ||
           isValueRecordReference(state.context, type);
  });
  int32_t pins = pinMark(state);
  std::vector<IrValue> values;
  for (size_t i = 0; i < nodes.size(); i++) {
    Id<Type> type = infoOf(state, nodes[i]).type;
    // These become text right away, in argument order, and Print gets the text in place of the
    // object.
    if (kindOf(state, type) == TypeKind::Struct || isValueRecordReference(state.context, type)) {
      values.push_back(temporary(lowerAsText(state, nodes[i])));
    } else if (runsFunctions) {
      IrValue value = lowerExpressionValue(state, nodes[i]);
      values.push_back(temporary(ownValue(state, value, location)));
    } else {
      std::span<const Id<SyntaxNode>> later = std::span(nodes).subspan(i + 1);
      // No function of the program runs during Print here, so borrowing depends only on the side
      // effects of the arguments still to come.
      IrValue value = lowerExpression(state, nodes[i], allSideEffectFree(state, later));
      values.push_back(keepWhile(state, value, later, location));
    }
    pinTemporary(state, values.back());
  }
  unpinTemporariesTo(state, pins);
  emitOperation(state, BuiltinOperation::Print, {}, localsOf(values), location);
  releaseTemporaries(state, values, location);
  return {};
}

// The operand is lowered even if the length is known beforehand, because evaluating it may have
// effects. A tuple with three members gives the constant 3, and an array gives the count in its
// type.
IrValue lowerLength(LoweringState& state, Id<SyntaxNode> node, SourceLocation location) {
  Id<Type> type = infoOf(state, node).type;
  IrValue value = lowerExpression(state, node, true);
  Id<IrLocal> length;
  if (isTupleType(state.context, type)) {
    Id<Declaration> tuple = state.context.types[type].declaration;
    length = emitIntConstant(state, intType,
                             int64_t(state.context.declarations[tuple].members.size()), location);
  } else {
    // Serves the kinds that have no case below. The array case sets `length` itself, and the test
    // after the switch then skips the operation.
    BuiltinOperation operation = BuiltinOperation::PoolLength;
    switch (kindOf(state, type)) {
      case TypeKind::Array:
        length = emitIntConstant(state, intType, state.context.types[type].count, location);
        break;
      case TypeKind::String: operation = BuiltinOperation::StringLength; break;
      case TypeKind::List: operation = BuiltinOperation::ListLength; break;
      case TypeKind::Map: operation = BuiltinOperation::MapLength; break;
      case TypeKind::Channel: operation = BuiltinOperation::ChannelLength; break;
      default: break;
    }
    if (!length) length = emitOperation(state, operation, intType, {value.local}, location);
  }
  releaseIfTemporary(state, value, location);
  return borrowed(length);
}

/// min and max of a list or array.
IrValue lowerExtreme(LoweringState& state, Id<SyntaxNode> call, Id<SyntaxNode> node, bool isMax) {
  // A list is passed as a value and an array by the address of its local, each with its own pair
  // of operations. The container is released before the result is handed on, so the result is
  // returned as a value of its own.
  SourceLocation location = syntaxOf(state, call).location;
  IrValue container = lowerExpression(state, node, true);
  Id<IrLocal> operand = container.local;
  BuiltinOperation operation = isMax ? BuiltinOperation::ListMax : BuiltinOperation::ListMin;
  if (kindOf(state, infoOf(state, node).type) == TypeKind::Array) {
    operand = emitLocalAddress(state, operand, location);
    operation = isMax ? BuiltinOperation::ArrayMax : BuiltinOperation::ArrayMin;
  }
  Id<IrLocal> result =
      emitOperation(state, operation, infoOf(state, call).type, {operand}, location);
  releaseIfTemporary(state, container, location);
  return temporary(result);
}

// Serves all functions that have no case in lowerBuiltinFunctionCall, with any number of
// arguments. They share the operation Math and differ only in the function stored in the node.
IrValue lowerMath(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  const NodeInfo& info = infoOf(state, call);
  int32_t pins = pinMark(state);
  std::vector<IrValue> values;
  for (Id<SyntaxNode> node : argumentValueNodes(state, call)) {
    values.push_back(lowerExpressionValue(state, node));
    pinTemporary(state, values.back());
  }
  unpinTemporariesTo(state, pins);
  Id<IrLocal> result =
      emitOperation(state, BuiltinOperation::Math, info.type, localsOf(values), location);
  // Must directly follow emitOperation: it writes to the last node of the block, and a release
  // emitted in between would receive the number instead.
  state.program.nodes[lastNodeOfCurrentBlock(state)].target = int32_t(info.builtin);
  releaseTemporaries(state, values, location);
  return ownedIfCounted(state, result);
}

}  // namespace

// Methods with their own lowering are handled in the switch and must not depend on a row in the
// table. A new method needs either a case or a row, otherwise its first call ends in failCheck.
IrValue lowerBuiltinCall(LoweringState& state, Id<SyntaxNode> call) {
  Builtin method = infoOf(state, call).builtin;
  switch (method) {
    case Builtin::PoolGet: return lowerPoolGet(state, call);
    case Builtin::NullableOrDefault: return lowerOrDefault(state, call);
    case Builtin::ChannelSend: return lowerSend(state, call);
    case Builtin::ChannelReceive: return lowerReceive(state, call);
    case Builtin::StringAppend:
      // The argument is split into its parts, so a format string is appended piece by piece
      // without first being joined into one text.
      lowerStringAppend(state, receiverNodeOf(state, call),
                        partsOfText(state, argumentValueNodes(state, call).at(0)));
      return {};
    default: break;
  }
  for (const MethodRow& row : methodRows) {
    if (row.method == method) return lowerMethodRow(state, call, row);
  }
  failCheck(joinTexts("the method '", builtinName(method), "' has no operation").c_str());
}

// Tells whether lowerSliceComparison may be used. That function borrows the texts without
// protecting them from later operands, so the receiver, the slice arguments and the other side all
// have to be free of side effects.
bool comparesSlice(const LoweringState& state, const SyntaxNode& comparison) {
  Id<SyntaxNode> call = sliceIn(state, comparison);
  if (!call) return false;
  Id<SyntaxNode> other = call == comparison.childA ? comparison.childB : comparison.childA;
  return kindOf(state, infoOf(state, other).type) == TypeKind::String &&
         allSideEffectFree(state, argumentValueNodes(state, call)) &&
         isSideEffectFree(state, receiverNodeOf(state, call)) && isSideEffectFree(state, other);
}

// Compares part of a text without making the slice as a text of its own. The result says whether
// the two are equal; the operator of the comparison isn't looked at here. Requires comparesSlice,
// since the slice call is used without a test for an empty id.
Id<IrLocal> lowerSliceComparison(LoweringState& state, const SyntaxNode& comparison) {
  Id<SyntaxNode> call = sliceIn(state, comparison);
  bool isFirst = call == comparison.childA;
  int32_t mark = pinMark(state);
  std::vector<IrValue> values;
  auto add = [&](IrValue value) {
    pinTemporary(state, value);
    values.push_back(value);
  };
  // Operands are evaluated in source order, so a left side that isn't the slice comes before the
  // receiver.
  if (!isFirst) add(lowerExpression(state, comparison.childA, true));
  add(lowerExpression(state, receiverNodeOf(state, call), true));
  for (Id<SyntaxNode> node : argumentValueNodes(state, call))
    add(lowerExpressionAs(state, node, intType));
  if (isFirst) add(lowerExpression(state, comparison.childB, true));
  unpinTemporariesTo(state, mark);
  // The operation expects the receiver, the slice arguments and then the other text. For "ab" ==
  // text.slice(1, 3) the list is "ab", text, 1, 3, and moving the first to the end gives text, 1,
  // 3, "ab".
  if (!isFirst) std::rotate(values.begin(), values.begin() + 1, values.end());
  Id<IrLocal> result = emitOperation(state, BuiltinOperation::StringPartEquals, boolType,
                                     localsOf(values), comparison.location);
  releaseTemporaries(state, values, comparison.location);
  return result;
}

// Functions that wait, end the program or need a special operand type have a case here. Leaving
// the switch by any break leads to lowerMath.
IrValue lowerBuiltinFunctionCall(LoweringState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  std::vector<Id<SyntaxNode>> nodes = argumentValueNodes(state, call);
  switch (info.builtin) {
    case Builtin::Print: return lowerPrint(state, call);
    case Builtin::Length: return lowerLength(state, nodes.at(0), location);
    case Builtin::Min:
    case Builtin::Max:
      // min(numbers) looks for the smallest element of a container, while min(3, 8) compares its
      // arguments and goes to lowerMath.
      if (nodes.size() != 1) break;
      return lowerExtreme(state, call, nodes[0], info.builtin == Builtin::Max);
    case Builtin::Fail: {
      // The message is owned by the Fail node; no release follows, because control doesn't come
      // back.
      Id<IrLocal> message = lowerExpressionAsOwned(state, nodes.at(0), stringType);
      emitNode(state, IrNodeKind::Fail, {}, {message}, location);
      emitNode(state, IrNodeKind::Unreachable, {}, {}, location);
      return {};
    }
    case Builtin::Exit: {
      IrValue code = lowerExpressionAs(state, nodes.at(0), intType);
      emitOperation(state, BuiltinOperation::Exit, {}, {code.local}, location);
      // Tells the IR that this path ends, so no value is needed from the call.
      emitNode(state, IrNodeKind::Unreachable, {}, {}, location);
      return {};
    }
    case Builtin::ToText: return temporary(lowerAsText(state, nodes.at(0)));
    case Builtin::Sleep: {
      IrValue seconds = lowerExpressionAs(state, nodes.at(0), floatType);
      // The duration is evaluated while the task object is still held; only the sleep itself runs
      // without it.
      releaseTaskObject(state, location);
      emitOperation(state, BuiltinOperation::Sleep, {}, {seconds.local}, location);
      retakeTaskObject(state, location);
      return {};
    }
    case Builtin::FloatFromBits: {
      // The operand must be as wide as the result, as the bits are kept unchanged: 32 bits for
      // F32, otherwise 64.
      TypeKind bits = kindOf(state, info.type) == TypeKind::F32 ? TypeKind::U32 : TypeKind::U64;
      IrValue value = lowerExpressionAs(state, nodes.at(0), builtinType(bits));
      return borrowed(
          emitOperation(state, BuiltinOperation::BitCast, info.type, {value.local}, location));
    }
    default: break;
  }
  return lowerMath(state, call);
}

}  // namespace rung
