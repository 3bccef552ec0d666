/*
 * Lowers call expressions of the syntax tree to IR nodes. lowerCall picks a function by the
 * resolution recorded for the call. The functions that call user code or C take marks, lower and
 * pin the arguments, undo the pins, take the addresses of places, emit the call, release
 * temporaries and end in finishCall. An argument travels as an IrArgument, either a value or a
 * place whose address is taken just before the call. Around a call that may wait, the task object
 * is released beforehand and taken back in finishCall, so the two steps must stay paired.
 */
#include "ir/calls.h"

#include "ir/builtin_calls.h"
#include "ir/conversions.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/foreign_libraries.h"
#include "ir/frames.h"
#include "ir/ir_functions.h"
#include "ir/parallel_calls.h"
#include "ir/places.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// A function that changes its receiver may end what an argument still needs, when both are the
/// same variable or one is a part of the other.
void separateFromReceiver(LoweringState& state, Id<IrPlace> receiver,
                          std::vector<IrArgument>& arguments, SourceLocation location) {
  while (state.places[receiver].parent) receiver = state.places[receiver].parent;
  // The walk above ends where the whole path starts: for a receiver a.b.c, the arguments are
  // compared with a, not with c.
  const IrPlace root = state.places[receiver];
  // Arguments have been read from there already when a variable is an element of a parallel loop.
  bool isElement = root.kind == IrPlaceKind::AtAddress && root.local != state.receiver;
  // Roots of other kinds, and the current receiver itself, leave the arguments as they are.
  if (root.kind != IrPlaceKind::InLocal && !isElement) return;
  for (IrArgument& argument : arguments) {
    IrValue& value = argument.value;
    // A place argument has no value here, a temporary already has a reference of its own, and an
    // uncounted value has none to lose.
    if (!value || value.isTemporary || !isCounted(state, value.local)) continue;
    // With a plain variable, only an argument that is this very local is at risk. With an element,
    // the argument may have been read out of it into another local, so each borrowed counted one
    // is copied.
    if (!isElement && value.local != root.local) continue;
    // The copy is marked temporary, so releaseArguments drops it after the call. Its pin goes with
    // the others in emitFunctionCall.
    value = temporary(emitCopy(state, value.local, location));
    pinTemporary(state, value);
  }
}

// Lowers the receiver before the arguments. A receiver that is a value record is passed by
// address, any other as a value.
IrValue lowerFunctionCall(LoweringState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  bool isValueRecord = state.context.declarations[info.declaration].kind == DeclarationKind::Record;
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  // The marks have to come before the receiver is lowered, for emitFunctionCall unpins and
  // releases back to them.
  CallMarks marks = callMarks(state);
  IrArgument receiver;
  // The call names no object, but the function still takes a receiver operand. A default value in
  // a scratch local fills it.
  if (hasNodeFact(info, NodeFact::StaticCall)) {
    Id<IrLocal> scratch =
        emitDefault(state, infoOf(state, receiverNode).type, Text(scratchLocalName), location);
    receiver.value = borrowed(isValueRecord ? emitLocalAddress(state, scratch, location) : scratch);
  } else if (isValueRecord) {
    // Only the place is settled here. emitFunctionCall takes the address after the arguments have
    // run, for they may move elements.
    receiver.place = placeOfReceiver(state, receiverNode);
  } else {
    // The pin holds the receiver while the arguments are evaluated.
    receiver.value = lowerExpressionValue(state, receiverNode);
    pinTemporary(state, receiver.value);
  }
  std::vector<IrArgument> arguments = lowerCallArguments(state, call, info.function);
  // This has to follow the lowering of all arguments, whose locals it compares, and precede
  // emitFunctionCall, which reads them and removes the pins.
  if (receiver.place && state.context.functions[info.function].mayChangeReceiver()) {
    separateFromReceiver(state, receiver.place, arguments, location);
  }
  return emitFunctionCall(state, info.function, receiver, arguments, marks, location);
}

// Calls through the dispatch list of the receiver's static type: the node carries the type and a
// slot number instead of a function.
IrValue lowerInterfaceCall(LoweringState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  const Function& function = state.context.functions[info.function];
  Id<SyntaxNode> receiverNode = receiverNodeOf(state, call);
  Id<Type> type = infoOf(state, receiverNode).type;
  int32_t pins = pinMark(state);
  IrValue receiver = lowerExpressionValue(state, receiverNode);
  pinTemporary(state, receiver);
  std::vector<IrArgument> arguments = lowerCallArguments(state, call, info.function);
  // The task object is released while receiver and arguments are still pinned. finishCall takes it
  // back under the same condition.
  if (function.maySuspend) releaseTaskObject(state, location);
  unpinTemporariesTo(state, pins);
  std::vector<Id<IrLocal>> operands = operandsOf(state, receiver.local, arguments, location);
  Id<IrLocal> result = newResultLocal(state, function.resultType);
  // The reference points into the node table, which grows with each emitted node, so the columns
  // are filled in before anything else is emitted.
  IrNode& node =
      state.program.nodes[emitNode(state, IrNodeKind::CallSlot, result, operands, location)];
  node.target = dispatchSlotOf(state, state.context.types[type].declaration, function.name);
  check(node.target >= 0, "the interface has this function");
  node.type = type;
  releaseArguments(state, arguments, location);
  releaseIfTemporary(state, receiver, location);
  return finishCall(state, result, function.maySuspend, location);
}

/// An element of a list or map that C may change. C works on a copy, for callbacks may add
/// elements, and those that are there move then.
struct LentElement {
  // Where the result goes back to. It is kept as a place because its address may differ after the
  // call.
  Id<IrPlace> place{};
  // The local whose address C receives and may write through.
  Id<IrLocal> copy{};
  // The same value as before the call. C never gets it, so a difference from the copy shows that C
  // wrote something.
  Id<IrLocal> given{};
};

// Looks at each step of the path up to its root. For list[2].x the answer is true through the
// parent list[2]. A fixed-size array does not count, so array[2].x is only inside a container if
// the array itself is.
bool isInContainer(const LoweringState& state, Id<IrPlace> id) {
  for (; id; id = state.places[id].parent) {
    const IrPlace& place = state.places[id];
    if (place.kind == IrPlaceKind::Element && kindOf(state, place.containerType) != TypeKind::Array)
      return true;
  }
  return false;
}

/// Values that several threads share never change: C gets a copy.
Id<IrPlace> placeForC(LoweringState& state, Id<SyntaxNode> node) {
  Id<IrPlace> place = placeOf(state, node);
  Id<IrPlace> root = place;
  while (state.places[root].parent) root = state.places[root].parent;
  // Only the root of the path decides: a place that does not start in an object of a shared cell
  // type is handed on as it is.
  if (state.places[root].kind != IrPlaceKind::InObject ||
      !isSharedCellType(state.context, irLocalType(state, state.places[root].local))) {
    return place;
  }
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> type = state.places[place].type;
  IrValue value = borrowed(emitLoad(state, placeAddress(state, place, location), type, location));
  // The new place is a local holding the copy, so what C writes there does not reach the shared
  // cell. The argument carries no value, so releaseArguments passes over it.
  return state.places.add({.local = ownAndTrack(state, value, location), .type = type});
}

// Redirects the arguments that lie in lists or maps to local copies and returns what
// takeElementsBack needs. It must run before operandsOf, which takes the addresses from the
// changed places.
std::vector<LentElement> lendElements(LoweringState& state, std::vector<IrArgument>& arguments,
                                      SourceLocation location) {
  std::vector<LentElement> elements;
  for (IrArgument& argument : arguments) {
    if (!argument.place || !isInContainer(state, argument.place)) continue;
    Id<Type> type = state.places[argument.place].type;
    Id<IrLocal> address = placeAddress(state, argument.place, location);
    // Each use loads and owns the value anew, so the two locals are separate and a write by C to
    // one leaves the other as it was.
    auto copy = [&] {
      return ownAndTrack(state, borrowed(emitLoad(state, address, type, location)), location);
    };
    elements.push_back({.place = argument.place, .copy = copy(), .given = copy()});
    argument.place = state.places.add({.local = elements.back().copy, .type = type});
  }
  return elements;
}

/// What C left as it was stays as callbacks made it.
void takeElementsBack(LoweringState& state, std::span<const LentElement> elements,
                      SourceLocation location) {
  // If an element was 5 and C leaves its copy at 5 while a callback sets the element to 7, copy
  // and given are equal and 7 stays. If C writes 9, they differ and 9 replaces whatever the
  // callback stored.
  for (const LentElement& element : elements) {
    int32_t changed = newBlock(state);
    int32_t next = newBlock(state);
    emitBranch(state,
               emitCompare(state, IrOperator::NotEqual, element.copy, element.given, location),
               changed, next, location);
    state.block = changed;
    // The address from lendElements may be out of date, for callbacks may have moved the elements,
    // so it is computed again from the place.
    Id<IrLocal> address = placeAddress(state, element.place, location);
    // The old value is loaded first but released last, when the element already holds its new
    // value. The element gets a copy because the local keeps its own reference.
    Id<IrLocal> old = emitLoad(state, address, state.places[element.place].type, location);
    emitStore(state, address, emitCopy(state, element.copy, location), location);
    // This goes by the last node of the block, so it must directly follow the store.
    state.program.foreignStores.add(lastNodeOfCurrentBlock(state));
    emitReleaseIfRefCounted(state, old, location);
    emitJump(state, next, location);
    state.block = next;
  }
}

// Calls a C function. It has no receiver operand, and elements of lists and maps are replaced by
// copies for the time of the call.
IrValue lowerForeignCall(LoweringState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  const Function& function = state.context.functions[info.function];
  CallMarks marks = callMarks(state);
  std::vector<IrArgument> arguments = lowerCallArguments(state, call, info.function);
  if (function.maySuspend) releaseTaskObject(state, location);
  unpinTemporariesTo(state, marks.pinned);
  // By now all arguments have been evaluated, so the copies hold the values that the elements have
  // right before the call.
  std::vector<LentElement> elements = lendElements(state, arguments, location);
  std::vector<Id<IrLocal>> operands = operandsOf(state, {}, arguments, location);
  Id<IrLocal> result = newResultLocal(state, function.resultType);
  IrNode& node =
      state.program.nodes[emitNode(state, IrNodeKind::CallForeign, result, operands, location)];
  node.target = declaredFunctionRow(state, info.function).index;
  node.type = function.resultType;
  // The copies are still needed here, so this comes before temporaries are released. It also ends
  // the current block: what follows is emitted into another one.
  takeElementsBack(state, elements, location);
  releaseArguments(state, arguments, location);
  releaseTemporariesTo(state, marks.temporaries, location);
  return finishCall(state, result, function.maySuspend, location);
}

// With asObject the allocating constructor runs and the result has the type of the call. Without
// it the value constructor runs and the result is the record value itself.
IrValue lowerConstruction(LoweringState& state, Id<SyntaxNode> call, bool asObject) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  const Declaration& declaration = state.context.declarations[info.declaration];
  int32_t pins = pinMark(state);
  std::vector<IrArgument> arguments;
  // A declaration without a constructor of its own has no arguments to lower, and the operand list
  // stays empty.
  if (declaration.constructor) {
    arguments = lowerCallArguments(state, call, declaration.constructor);
  }
  // More than a query: it also emits the release of the task object, so it belongs after the
  // arguments and before the call.
  bool mayWait = constructorExitCheck(state, info.declaration, location);
  unpinTemporariesTo(state, pins);
  std::vector<Id<IrLocal>> operands = operandsOf(state, {}, arguments, location);
  Id<IrLocal> result = asObject
                           ? emitDirectCall(state, allocatingConstructor(state, info.declaration),
                                            info.type, operands, location)
                           : emitDirectCall(state, valueConstructor(state, info.declaration),
                                            declaration.valueType, operands, location);
  releaseArguments(state, arguments, location);
  return finishCall(state, result, mayWait, location);
}

/// A foreign struct from the values of its members.
IrValue lowerStructValue(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  const Declaration& declaration = state.context.declarations[infoOf(state, call).declaration];
  // The struct starts out with its default value, which members keep when no node is found for
  // them below.
  Id<IrLocal> result = emitDefault(state, declaration.valueType, {}, location);
  Id<IrLocal> address = emitLocalAddress(state, result, location);
  int32_t pins = pinMark(state);
  // The half-filled struct is pinned because lowering the member values may run other calls.
  pinTemporary(state, temporary(result));
  int position = 0;
  for (Id<Member> id : declaration.members) {
    const Member& member = state.context.members[id];
    // The position advances for members without an argument too. If x, y and z are members and the
    // call gives only x and z, these are found at 0 and 2, while y takes the node of its
    // declaration unless it is required.
    Id<SyntaxNode> node = argumentForParameter(state.context, call, position++);
    if (!node && !member.isRequired) node = member.node;
    if (!node) continue;
    // The member takes over the reference, so the value has to be owned and is not released
    // afterwards.
    Id<IrLocal> value = lowerExpressionAsOwned(state, node, member.type);
    emitStore(state, emitFieldAddress(state, address, member.position, member.type, location),
              value, location);
  }
  unpinTemporariesTo(state, pins);
  return temporary(result);
}

/// Whether the number is surely that of a character.
static bool isPlainCharacter(const SyntaxNode& number) {
  // From 0xd800 to 0xdfff lie the surrogates, which are no characters. Literals from 0xd800 on are
  // left to the run-time operation, even valid ones: 65 becomes a constant, 0x1f600 goes through
  // CharFromInt.
  constexpr int64_t firstHalfOfPair = 0xd800;
  return number.kind == NodeKind::IntegerExpr && number.intValue >= 0 &&
         number.intValue < firstHalfOfPair;
}

IrValue lowerConversionCall(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  Id<Type> type = infoOf(state, call).otherType;
  Id<SyntaxNode> argument = argumentValueNodes(state, call).at(0);
  Id<Type> from = infoOf(state, argument).type;
  // Without a change of type the value passes through, and stays temporary if it was.
  if (from == type) return lowerExpressionValue(state, argument);
  if (kindOf(state, type) != TypeKind::Char) {
    return borrowed(
        emitConvert(state, lowerExpressionValue(state, argument).local, type, location));
  }
  if (isPlainCharacter(syntaxOf(state, argument))) {
    return borrowed(emitIntConstant(state, type, syntaxOf(state, argument).intValue, location));
  }
  BuiltinOperation operation = kindOf(state, from) == TypeKind::String
                                   ? BuiltinOperation::CharFromString
                                   : BuiltinOperation::CharFromInt;
  IrValue value = lowerExpression(state, argument, true);
  Id<IrLocal> result = emitOperation(state, operation, type, {value.local}, location);
  // The character holds no reference to the string it came from, so a temporary string can go now.
  releaseIfTemporary(state, value, location);
  return borrowed(result);
}

IrValue lowerNewChannel(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  std::vector<Id<SyntaxNode>> arguments = argumentValueNodes(state, call);
  // The first argument is not lowered here, as the channel's type comes from the call. Without a
  // second one the capacity is 0.
  IrValue capacity = arguments.size() == 2 ? lowerExpressionAs(state, arguments[1], intType)
                                           : borrowed(emitIntConstant(state, intType, 0, location));
  return temporary(emitOperation(state, BuiltinOperation::ChannelNew, infoOf(state, call).type,
                                 {capacity.local}, location));
}

IrValue lowerOutcome(LoweringState& state, Id<SyntaxNode> call, Id<Type> expected) {
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  // The expected type goes first, since a failure holds only a message and does not show what the
  // payload of a success would be.
  Id<Type> type = kindOf(state, expected) == TypeKind::Outcome ? expected : info.type;
  // If the payload type is still unknown, bool fills the gap so that the outcome has a complete
  // type.
  if (!state.context.types[type].first) {
    type = internType(state.context.types, {.kind = TypeKind::Outcome, .first = boolType});
  }
  bool isSuccess = info.resolution == NodeResolution::Success;
  Id<Type> payloadType = isSuccess ? state.context.types[type].first : stringType;
  // Both operations take over the reference of their operand, so the payload must be owned and no
  // release follows.
  Id<IrLocal> payload =
      lowerExpressionAsOwned(state, argumentValueNodes(state, call).at(0), payloadType);
  return temporary(emitOperation(
      state, isSuccess ? BuiltinOperation::OutcomeSuccess : BuiltinOperation::OutcomeFailure, type,
      {payload}, location));
}

/// `C.available()` and `C.resolve(...)`.
IrValue lowerLibraryTest(LoweringState& state, Id<SyntaxNode> call, BuiltinOperation operation) {
  SourceLocation location = syntaxOf(state, call).location;
  int32_t pins = pinMark(state);
  std::vector<IrValue> values;
  for (Id<SyntaxNode> argument : argumentValueNodes(state, call)) {
    // Each argument keeps its own type, so nothing is converted. LibraryAvailable and
    // LibraryResolve share this path; without arguments the list of operands is empty.
    values.push_back(lowerExpressionAs(state, argument, infoOf(state, argument).type));
    pinTemporary(state, values.back());
  }
  unpinTemporariesTo(state, pins);
  Id<IrLocal> result = emitOperation(state, operation, boolType, localsOf(values), location);
  // The library goes into the node just emitted, so this must come before the releases, which may
  // add nodes.
  Id<IrNode> node = lastNodeOfCurrentBlock(state);
  state.program.nodes[node].target =
      foreignLibraryRow(state, infoOf(state, call).declaration).index;
  releaseTemporaries(state, values, location);
  return borrowed(result);
}

IrValue lowerNewSharedCell(LoweringState& state, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, call).location;
  Id<Type> type = infoOf(state, call).type;
  IrValue value = lowerExpression(state, argumentValueNodes(state, call).at(0), true);
  // The cell gets an independent copy, so later changes through the argument do not show in it.
  Id<IrLocal> copy = emitValueCopy(state, value.local, location);
  releaseIfTemporary(state, value, location);
  Id<IrLocal> cell = emitAllocate(state, type, {}, location);
  emitStore(state, emitFieldAddress(state, cell, 0, firstMemberType(state.context, type), location),
            copy, location);
  // Records the store just emitted as the first one into the new cell, where no earlier value has
  // to be released.
  state.program.initialStores.add(lastNodeOfCurrentBlock(state));
  return temporary(cell);
}

}  // namespace

// Chooses the lowering for a call. The expected type matters only to successes and failures.
IrValue lowerCall(LoweringState& state, Id<SyntaxNode> call, Id<Type> expected) {
  // The set is asked before the switch, so it outweighs the resolution recorded for the call.
  if (state.context.parallelObjectCalls.contains(call)) return lowerParallelObjectCall(state, call);
  const NodeInfo& info = infoOf(state, call);
  SourceLocation location = syntaxOf(state, call).location;
  switch (info.resolution) {
    case NodeResolution::FunctionCall: return lowerFunctionCall(state, call);
    case NodeResolution::InterfaceCall: return lowerInterfaceCall(state, call);
    case NodeResolution::ConstructorCall:
      // The type of the call decides between an object of its own and a plain value.
      return lowerConstruction(state, call, isValueRecordReference(state.context, info.type));
    case NodeResolution::StructValue: return lowerStructValue(state, call);
    case NodeResolution::Conversion: return lowerConversionCall(state, call);
    case NodeResolution::BuiltinFunction: return lowerBuiltinFunctionCall(state, call);
    case NodeResolution::BuiltinMethod: return lowerBuiltinCall(state, call);
    case NodeResolution::ForeignCall: return lowerForeignCall(state, call);
    case NodeResolution::NewPool:
      return temporary(emitOperation(state, BuiltinOperation::PoolNew, info.type, {}, location));
    case NodeResolution::NewChannel: return lowerNewChannel(state, call);
    case NodeResolution::EmptyNullable:
      // A zero holds no reference, so it is handed out as borrowed.
      return borrowed(emitZeroConstant(state, info.type, location));
    case NodeResolution::LibraryAvailable:
      return lowerLibraryTest(state, call, BuiltinOperation::LibraryAvailable);
    case NodeResolution::Success:
    case NodeResolution::Failure: return lowerOutcome(state, call, expected);
    case NodeResolution::LibraryResolve:
      return lowerLibraryTest(state, call, BuiltinOperation::LibraryResolve);
    case NodeResolution::NewSharedCell: return lowerNewSharedCell(state, call);
    // For other resolutions the result is an empty value without a local.
    default: return {};
  }
}

// Makes the record as a value even where lowerCall would allocate an object for it.
IrValue lowerValueConstruction(LoweringState& state, Id<SyntaxNode> call) {
  return lowerConstruction(state, call, false);
}

// Read-only parameters and pointers for C get a place, so that no value has to be released for
// them afterwards. Other parameters get a value converted to their type.
IrArgument lowerArgument(LoweringState& state, Id<SyntaxNode> node, Id<Parameter> parameter) {
  const Parameter& row = state.context.parameters[parameter];
  if (row.isReadOnly) return {.place = placeOfValue(state, node)};
  if (row.isPointer) return {.place = placeForC(state, node)};
  return {.value = lowerExpressionAs(state, node, parameterTypeOf(state.context, parameter))};
}

// Lowers the arguments in the order of the parameters. They are still pinned on return: the caller
// must have taken its mark before and unpin to it before the call.
std::vector<IrArgument> lowerCallArguments(LoweringState& state, Id<SyntaxNode> call,
                                           Id<Function> function) {
  std::vector<Id<Parameter>> parameters;
  std::vector<Id<SyntaxNode>> nodes;
  int position = 0;
  for (Id<Parameter> parameter : state.context.functions[function].parameters) {
    // The position counts parameters that callers do not give as well, for the lookup goes by the
    // full parameter list.
    Id<SyntaxNode> given = argumentForParameter(state.context, call, position++);
    if (!isGivenByCallers(state.context, parameter)) continue;
    parameters.push_back(parameter);
    // An omitted argument is replaced by the node stored with the parameter, which is therefore
    // lowered anew for each call.
    nodes.push_back(given ? given : state.context.parameters[parameter].typeNode);
  }
  std::vector<IrArgument> arguments;
  for (size_t i = 0; i < nodes.size(); i++) {
    IrArgument argument = lowerArgument(state, nodes[i], parameters[i]);
    if (!argument.place) {
      // keepWhile sees the arguments that are still to come, which is why the nodes were collected
      // first. In f(a, b(), c) these are b() and c for a, and none for c.
      argument.value = keepWhile(state, argument.value, std::span(nodes).subspan(i + 1),
                                 syntaxOf(state, nodes[i]).location);
    }
    pinTemporary(state, argument.value);
    arguments.push_back(argument);
  }
  return arguments;
}

// Puts the receiver, if there is one, before the arguments. Taking the address of a place emits
// code, so this belongs after the evaluation of all arguments, when none of them can move elements
// any more.
std::vector<Id<IrLocal>> operandsOf(LoweringState& state, Id<IrLocal> receiver,
                                    const std::vector<IrArgument>& arguments,
                                    SourceLocation location) {
  std::vector<Id<IrLocal>> operands;
  if (receiver) operands.push_back(receiver);
  for (const IrArgument& argument : arguments) {
    operands.push_back(argument.place ? placeAddress(state, argument.place, location)
                                      : argument.value.local);
  }
  return operands;
}

// Releases only temporaries; borrowed values still belong to others, and arguments passed as
// places have no value.
void releaseArguments(LoweringState& state, const std::vector<IrArgument>& arguments,
                      SourceLocation location) {
  for (const IrArgument& argument : arguments) {
    releaseIfTemporary(state, argument.value, location);
  }
}

CallMarks callMarks(const LoweringState& state) { return {pinMark(state), statementMark(state)}; }

// The common end of a direct call. Receiver and arguments must have been lowered after the marks
// were taken, or their pins and temporaries are not covered.
IrValue emitFunctionCall(LoweringState& state, Id<Function> id, const IrArgument& receiver,
                         const std::vector<IrArgument>& arguments, CallMarks marks,
                         SourceLocation location) {
  const Function& function = state.context.functions[id];
  if (function.maySuspend) releaseTaskObject(state, location);
  unpinTemporariesTo(state, marks.pinned);
  // A receiver place takes precedence over a value and is turned into an address only now, after
  // the arguments.
  Id<IrLocal> object =
      receiver.place ? placeAddress(state, receiver.place, location) : receiver.value.local;
  Id<IrLocal> result = emitDirectCall(state, irFunctionOf(state, id), function.resultType,
                                      operandsOf(state, object, arguments, location), location);
  // The callee has borrowed its operands, so the temporaries are released after the call, and
  // before finishCall takes back the task object.
  releaseArguments(state, arguments, location);
  releaseIfTemporary(state, receiver.value, location);
  releaseTemporariesTo(state, marks.temporaries, location);
  return finishCall(state, result, function.maySuspend, location);
}

// The call's first child is the member access, whose own first child is the object: a.b.f(x) leads
// to a.b.f and then to a.b.
Id<SyntaxNode> receiverNodeOf(const LoweringState& state, Id<SyntaxNode> call) {
  return syntaxOf(state, syntaxOf(state, call).childA).childA;
}

// Each child of the call wraps its expression, so the expression is one step further down. The
// order is that of the call.
std::vector<Id<SyntaxNode>> argumentValueNodes(const LoweringState& state, Id<SyntaxNode> call) {
  std::vector<Id<SyntaxNode>> values;
  for (Id<SyntaxNode> argument : childList(state.context.tree, call)) {
    values.push_back(syntaxOf(state, argument).childA);
  }
  return values;
}

// Returns true exactly when it has released the task object. The caller must hand this answer to
// finishCall, which takes the object back.
bool constructorExitCheck(LoweringState& state, Id<Declaration> declaration,
                          SourceLocation location) {
  if (!state.context.declarations[declaration].maySuspendWhenMade) return false;
  releaseTaskObject(state, location);
  return true;
}

// The result is temporary: whoever receives it must hand it on or release it.
IrValue finishCall(LoweringState& state, Id<IrLocal> result, bool mayWait,
                   SourceLocation location) {
  IrValue value = temporary(result);
  if (!mayWait) return value;
  int32_t pins = pinMark(state);
  // The pin covers the result while the task object is taken back, before the caller has seen it.
  pinTemporary(state, value);
  retakeTaskObject(state, location);
  unpinTemporariesTo(state, pins);
  return value;
}

// Slots count from 0 in the order of the interface's list, so its third function has slot 2.
// Functions are matched by name alone, and an unknown name gives -1. The interface must already
// have its dispatch list.
int32_t dispatchSlotOf(const LoweringState& state, Id<Declaration> declaration, Text name) {
  Id<Type> type = state.context.declarations[declaration].valueType;
  const Id<IrInterface>* interface = state.program.interfaceByType.find(type);
  check(interface != nullptr, "the interface has a dispatch list");
  int32_t position = 0;
  for (Id<Function> slot : state.program.interfaces[*interface].slots) {
    if (state.context.functions[slot].name == name) return position;
    position++;
  }
  return -1;
}

}  // namespace rung
