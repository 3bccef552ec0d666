/*
 * Lowers a parallel loop in two stages. In the enclosing function, lowerParallelLoop evaluates the
 * source, gathers what the body needs as captures, creates a worker function without a body and
 * emits the operation that runs it. Later, lowerWorkerBody fills in the worker, which loads the
 * captures from a frame and makes the call for one index. Both stages rely on the same capture
 * order: those of the source, the result list, the free variables, the receiver. The TaskLoop row
 * carries the facts that both share, and `state.taskLoop` names the loop being lowered.
 */
#include "ir/parallel_loops.h"

#include <algorithm>

#include "ir/calls.h"
#include "ir/conversions.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/function_bodies.h"
#include "ir/ir_functions.h"
#include "ir/places.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

ParallelSource sourceOf(const LoweringState& state, Id<SyntaxNode> node) {
  return ParallelSource(infoOf(state, node).iteration);
}

bool isIndexed(const LoweringState& state, Id<SyntaxNode> node) {
  return hasNodeFact(infoOf(state, node), NodeFact::IndexedSource);
}

/// The variable that stands for the element, not for its position.
Id<Local> elementVariable(const LoweringState& state, Id<SyntaxNode> node) {
  // With an indexed source, `local` is the position and `secondLocal` the element; otherwise
  // `local` is the element. The result can be empty, which bindElement checks for.
  const NodeInfo& info = infoOf(state, node);
  return isIndexed(state, node) ? info.secondLocal : info.local;
}

/// The last node counts as one that lets the elements change, until the effects of the call are
/// known.
void markTaskLoopOperation(LoweringState& state) {
  // Call this directly after emitting the operation, since it marks whatever node is last in the
  // block. `state.taskLoop` must already name the loop that receives the mark.
  Id<IrNode> node = lastNodeOfCurrentBlock(state);
  state.program.nodes[node].integer = 1;
  state.program.taskLoops[state.taskLoop].writeMarks.push_back(node);
}

/// What the call gets for one of its parameters.
TaskArgument classifyTaskCapture(const LoweringState& state, Id<SyntaxNode> loop,
                                 Id<SyntaxNode> argument, bool isReceiver) {
  // An empty argument node is settled first, because the steps below look up its syntax.
  if (!argument) return TaskArgument::Private;
  const SyntaxNode& syntax = syntaxOf(state, argument);
  // `&x` is classified by the variable beneath it. Whether the `&` was there matters again in the
  // last line of the function.
  bool isReference = syntax.kind == NodeKind::UnaryExpr && syntax.operation == TokenKind::Ampersand;
  Id<SyntaxNode> value = isReference ? syntax.childA : argument;
  // A receiver constructed within the call itself is made anew in each pass, so no other pass can
  // hold it.
  if (isReceiver && syntax.kind == NodeKind::CallExpr &&
      infoOf(state, argument).resolution == NodeResolution::ConstructorCall) {
    return TaskArgument::Private;
  }
  const NodeInfo& info = infoOf(state, value);
  // Anything but the bare name of a local counts as shared. With an element variable `item`, even
  // `item.size` ends here, because it is a member expression and not a name.
  if (syntaxOf(state, value).kind != NodeKind::NameExpr ||
      info.resolution != NodeResolution::Local) {
    return TaskArgument::Shared;
  }
  // Of the remaining locals, just the position variable of an indexed loop belongs to a single
  // pass. Others come from outside the loop and are seen by several passes.
  if (info.local != elementVariable(state, loop)) {
    bool isIndex = isIndexed(state, loop) && info.local == infoOf(state, loop).local;
    return isIndex ? TaskArgument::Private : TaskArgument::Shared;
  }
  // The element of a range is a number computed for the pass, and the element of a pool is an
  // object that exists outside the loop. Chunks and groups are parts of the list, so they count as
  // elements however they are passed.
  switch (sourceOf(state, loop)) {
    case ParallelSource::Range: return TaskArgument::Private;
    case ParallelSource::Pool: return TaskArgument::Shared;
    case ParallelSource::Chunks:
    case ParallelSource::Groups: return TaskArgument::Element;
    default: break;
  }
  // Lists and arrays get here. `f(&item)` and `item.f()` reach the element itself and give
  // Element, while `f(item)` gives ElementValue.
  return isReference || isReceiver ? TaskArgument::Element : TaskArgument::ElementValue;
}

// What the body uses from outside the loop. The variables are free of duplicates and in the order
// they were found; that order decides their capture slots, so the worker depends on it.
struct FreeVariables {
  std::vector<Id<Local>> variables;
  bool usesReceiver = false;
};

// Walks the tree below the loop's call. The loop's own variables are left out because the worker
// binds them anew for its index.
FreeVariables findFreeVariables(const LoweringState& state, Id<SyntaxNode> loop) {
  FreeVariables found;
  const NodeInfo& loopInfo = infoOf(state, loop);
  std::vector<Id<SyntaxNode>> pending{syntaxOf(state, loop).childB};
  // `pending` grows while it is being walked, so the loop goes by index and reads the size again
  // each time; an iterator could become invalid.
  for (size_t next = 0; next < pending.size(); next++) {
    Id<SyntaxNode> node = pending[next];
    const SyntaxNode& syntax = syntaxOf(state, node);
    const NodeInfo& info = infoOf(state, node);
    if (syntax.kind == NodeKind::SelfExpr) found.usesReceiver = true;
    if (syntax.kind == NodeKind::NameExpr && info.resolution == NodeResolution::Local &&
        info.local != loopInfo.local && info.local != loopInfo.secondLocal &&
        std::find(found.variables.begin(), found.variables.end(), info.local) ==
            found.variables.end()) {
      found.variables.push_back(info.local);
    }
    addChildren(state.context.tree, syntax, pending);
  }
  return found;
}

/// What a loop works on. The captures come first in the worker's frame.
struct LoopSource {
  // The number of passes, which is not always the number of elements: for chunks and groups it
  // counts the parts.
  Id<IrLocal> count{};
  Id<IrLocal> elements{};  // the list, unless it is a range or an array
  std::vector<Id<IrLocal>> captures{};
};

// Accepts one to three arguments: end; start and end; start, end and step. A missing start is 0
// and a missing step is 1. The end serves just to compute the count, so the captures are start at
// 0 and step at 1.
LoopSource openRange(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> type = state.context.locals[elementVariable(state, node)].type;
  std::vector<Id<SyntaxNode>> arguments = argumentValueNodes(state, syntaxOf(state, node).childA);
  auto evaluate = [&](size_t position) {
    return emitCopy(state, lowerExpressionAs(state, arguments.at(position), type).local, location);
  };
  // With a single argument, position 0 is the end. With more, position 0 is the start and the end
  // moves to position 1. The arguments are evaluated in the order in which they are written.
  bool hasStart = arguments.size() > 1;
  Id<IrLocal> start = hasStart ? evaluate(0) : emitIntConstant(state, type, 0, location);
  Id<IrLocal> end = evaluate(hasStart ? 1 : 0);
  Id<IrLocal> step =
      arguments.size() == 3 ? evaluate(2) : emitIntConstant(state, type, 1, location);
  // The count is computed in `intType`, hence the conversions. The captured start and step keep
  // the type of the loop variable, in which bindElement does its arithmetic.
  Id<IrLocal> count = emitOperation(
      state, BuiltinOperation::LoopRangeCount, intType,
      {emitIntConversion(state, start, location), emitIntConversion(state, end, location),
       emitIntConversion(state, step, location)},
      location);
  return {.count = count, .captures = {start, step}};
}

/// The objects of a pool as a list.
LoopSource openPool(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<SyntaxNode> source = syntaxOf(state, node).childA;
  Id<Type> type = state.context.types[infoOf(state, source).type].first;
  // A pool is walked with a cursor, but workers need access by index. The objects are therefore
  // collected in a list by a loop in the enclosing function before any worker starts.
  Id<IrLocal> pool = ownValue(state, lowerExpressionValue(state, source), location);
  Id<Type> listType = internType(state.context.types, {.kind = TypeKind::List, .first = type});
  Id<IrLocal> list = emitOperation(state, BuiltinOperation::ListNew, listType, {}, location);
  Id<IrLocal> cursor = emitZeroConstant(state, eventMemberType(state.context), location);
  int32_t head = newBlock(state);
  int32_t body = newBlock(state);
  int32_t exit = newBlock(state);
  emitJump(state, head, location);
  state.block = head;
  // Asks for the object after the cursor. A result without a value ends the loop; if that happens
  // at the first request, the list stays empty and the count is 0.
  Id<IrLocal> next = emitOperation(state, BuiltinOperation::PoolNext, nullableType(state, type),
                                   {pool, cursor}, location);
  emitBranch(state, emitHasValue(state, next, location), body, exit, location);
  state.block = body;
  Id<IrLocal> object = emitPayload(state, next, type, location);
  // The object just found becomes the cursor. Without this step the head would repeat the same
  // request and the loop would not end.
  emitAssign(state, cursor, object, location);
  emitOperation(state, BuiltinOperation::ListPush, {}, {list, object}, location);
  emitJump(state, head, location);
  state.block = exit;
  // The pool is done with once the list is complete: the captures hold the list alone.
  emitReleaseIfRefCounted(state, pool, location);
  Id<IrLocal> count = emitOperation(state, BuiltinOperation::ListLength, intType, {list}, location);
  return {.count = count, .elements = list, .captures = {list}};
}

/// list.chunks(size) and list.groups(indexes)
LoopSource openParts(LoweringState& state, Id<SyntaxNode> node, Id<SyntaxNode> call) {
  SourceLocation location = syntaxOf(state, node).location;
  int32_t pins = pinMark(state);
  Id<SyntaxNode> listNode = receiverNodeOf(state, call);
  Id<SyntaxNode> argument = argumentValueNodes(state, call).at(0);
  // The list is evaluated before the argument, as written, and stays pinned while the argument is
  // lowered, since that may run other code.
  Id<IrLocal> list = ownValue(state, lowerExpressionValue(state, listNode), location);
  pinTemporary(state, temporary(list));
  bool isChunks = sourceOf(state, node) == ParallelSource::Chunks;
  Id<IrLocal> parts;
  // For chunks, `parts` is a plain number. For groups it is an owned list of index lists, which
  // closeSource has to release.
  if (isChunks) {
    parts = lowerExpressionAs(state, argument, intType).local;
  } else {
    Id<Type> group = internType(state.context.types, {.kind = TypeKind::List, .first = intType});
    parts = lowerExpressionAsOwned(
        state, argument, internType(state.context.types, {.kind = TypeKind::List, .first = group}));
  }
  unpinTemporariesTo(state, pins);
  // The list is opened after the argument has been evaluated, so the length includes what the
  // argument did to the list.
  Id<IrLocal> length = emitOperation(state, BuiltinOperation::LoopOpen, intType, {list}, location);
  markTaskLoopOperation(state);
  Id<IrLocal> count;
  if (isChunks) {
    count =
        emitOperation(state, BuiltinOperation::LoopChunkCount, intType, {length, parts}, location);
  } else {
    // The groups are checked against the length of the list before their number is taken as the
    // count.
    emitOperation(state, BuiltinOperation::LoopCheckGroups, {}, {parts, length}, location);
    count = emitOperation(state, BuiltinOperation::ListLength, intType, {parts}, location);
  }
  // The order matters: bindElement reads list, parts and length as captures 0, 1 and 2, and
  // closeSource finds the length at 2 and the groups at 1.
  return {.count = count, .elements = list, .captures = {list, parts, length}};
}

// Evaluates the source once, in the enclosing function. What it opens or owns here is undone by
// closeSource, so a new kind of source needs a matching step there.
LoopSource openSource(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<SyntaxNode> source = syntaxOf(state, node).childA;
  if (isIndexed(state, node)) {  // the list in list.indexed()
    source = receiverNodeOf(state, source);
  }
  switch (sourceOf(state, node)) {
    case ParallelSource::None: return {};
    case ParallelSource::Range: return openRange(state, node);
    case ParallelSource::List: {
      Id<IrLocal> list = ownValue(state, lowerExpressionValue(state, source), location);
      Id<IrLocal> count =
          emitOperation(state, BuiltinOperation::LoopOpen, intType, {list}, location);
      markTaskLoopOperation(state);
      return {.count = count, .elements = list, .captures = {list}};
    }
    // An array is captured by the address of its place, so the workers reach the original
    // elements. Its length is part of the type. `elements` stays empty because there is nothing to
    // close or release.
    case ParallelSource::Array: {
      Id<IrLocal> address = placeAddress(state, placeOf(state, source), location);
      int64_t length = state.context.types[infoOf(state, source).type].count;
      return {.count = emitIntConstant(state, intType, length, location), .captures = {address}};
    }
    case ParallelSource::Pool: return openPool(state, node);
    case ParallelSource::Chunks:
    case ParallelSource::Groups: return openParts(state, node, source);
  }
  failCheck("unknown source of a parallel loop");
}

// The counterpart of openSource, emitted after the loop has run. Ranges and arrays leave
// `elements` empty and need nothing.
void closeSource(LoweringState& state, Id<SyntaxNode> node, const LoopSource& source) {
  SourceLocation location = syntaxOf(state, node).location;
  ParallelSource kind = sourceOf(state, node);
  if (!source.elements) return;
  // A pool was copied to a fresh list that was not opened with LoopOpen, so it is not closed
  // either.
  if (kind != ParallelSource::Pool) {
    // LoopClose gets the length that LoopOpen returned. For a list that is the count; for chunks
    // and groups the count is the number of parts, so the length comes from capture 2.
    Id<IrLocal> length = kind == ParallelSource::List ? source.count : source.captures.at(2);
    emitOperation(state, BuiltinOperation::LoopClose, {}, {source.elements, length}, location);
    markTaskLoopOperation(state);
  }
  if (kind == ParallelSource::Groups) {
    emitReleaseIfRefCounted(state, source.captures.at(1), location);
  }
  emitReleaseIfRefCounted(state, source.elements, location);
}

// Creates the worker with its signature but no body, so that launch can refer to it. It returns an
// integer; lowerWorkerBody ends it with 0.
Id<IrFunction> newWorker(LoweringState& state, Id<SyntaxNode> node, Id<TaskLoop> loop) {
  const IrFunction& enclosing = state.program.functions[state.function];
  Id<IrFunction> worker =
      newIrFunction(state.program, Text(joinTexts(enclosing.name, " worker ", loop.index)),
                    Text(joinTexts(enclosing.displayName, "_Worker", loop.index)), enclosing.module,
                    IrFunctionKind::Ordinary);
  IrFunction& row = state.program.functions[worker];
  row.location = syntaxOf(state, node).location;
  row.resultType = intType;
  row.isNestedBody = true;
  // The frame must be the first local and the index the second: lowerWorkerBody addresses them as
  // 0 and 1.
  addIrLocal(state.program, worker, intType, Text("$frame"));
  addIrLocal(state.program, worker, intType, Text("$index"));
  row.parameterCount = 2;
  return worker;
}

void launch(LoweringState& state, Id<IrFunction> worker, Id<TaskLoop> loop,
            const LoopSource& source, SourceLocation location) {
  Id<IrLocal> function = emitFunctionReference(state, worker, location);
  Id<IrLocal> size = emitIntConstant(state, intType, int64_t(source.captures.size()), location);
  Id<IrLocal> frame =
      emitOperation(state, BuiltinOperation::LoopFrameNew, intType, {size}, location);
  int32_t position = 0;
  for (Id<IrLocal> capture : source.captures) {
    // The frame is given the address of each capture's local. The slot number goes into the node's
    // `target`, and lowerWorkerBody writes the same number on the operation that reads the slot.
    Id<IrLocal> address = emitLocalAddress(state, capture, location);
    emitOperation(state, BuiltinOperation::LoopFrameStore, {}, {frame, address}, location);
    state.program.nodes[lastNodeOfCurrentBlock(state)].target = position++;
  }
  std::vector<Id<IrLocal>> operands{function, frame, source.count};
  // The list is an optional fourth operand, so a loop over a range or an array runs with three.
  if (source.elements) operands.push_back(source.elements);
  emitOperation(state, BuiltinOperation::LoopRun, {}, operands, location);
  state.program.nodes[lastNodeOfCurrentBlock(state)].integer = loop.index;
}

/// Gives the element variable of the worker its value for this pass.
void bindElement(LoweringState& state, Id<SyntaxNode> node, VariableBindings& saved,
                 const std::vector<Id<IrLocal>>& captures, Id<IrLocal> index) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<Local> variable = elementVariable(state, node);
  if (!variable) return;
  Id<Type> type = state.context.locals[variable].type;
  // Binding to nothing saves the present local and clears it. The cases below may then set
  // `irLocal` directly, and `saved` still restores the old value at the end of the worker.
  saved.bind(variable, {});
  auto elementAddress = [&](Id<Type> containerType) {
    return emitElementAddress(state, captures.at(0), index, containerType, type, false, location);
  };
  // For a list this is the list type. For an array, capture 0 is an address, so the array type is
  // the `first` of this type.
  Id<Type> sourceType = irLocalType(state, captures.at(0));
  switch (sourceOf(state, node)) {
    case ParallelSource::None: return;
    case ParallelSource::Range: {
      Id<IrLocal> position = type == intType ? index : emitConvert(state, index, type, location);
      // The element is start + index * step. With start 2 and step 3, index 0 gives 2 and index 1
      // gives 2 + 1 * 3 = 5. No pass depends on the one before it.
      Id<IrLocal> offset =
          emitBinary(state, IrOperator::Multiply, type, position, captures.at(1), location);
      state.context.locals[variable].irLocal =
          emitBinary(state, IrOperator::Add, type, captures.at(0), offset, location);
      return;
    }
    // For lists and arrays the variable stands for the address of the element and not for a loaded
    // value, so what the call changes through it lands in the container.
    case ParallelSource::List:
      state.addressOfLocal.add(variable, elementAddress(sourceType));
      return;
    case ParallelSource::Array:
      state.addressOfLocal.add(variable, elementAddress(state.context.types[sourceType].first));
      return;
    // The list made by openPool holds references to objects, so the reference is loaded; its
    // address in that list is of no use to the call.
    case ParallelSource::Pool:
      state.context.locals[variable].irLocal =
          emitLoad(state, elementAddress(sourceType), type, location);
      return;
    case ParallelSource::Chunks:
      state.context.locals[variable].irLocal =
          emitOperation(state, BuiltinOperation::LoopChunk, type,
                        {captures.at(0), index, captures.at(1), captures.at(2)}, location);
      return;
    case ParallelSource::Groups:
      state.context.locals[variable].irLocal =
          emitOperation(state, BuiltinOperation::LoopGroup, type,
                        {captures.at(0), captures.at(1), index}, location);
      return;
  }
}

/// Remembers the worker's call of the target function, and what it passes.
void recordTaskCall(LoweringState& state, const PendingWorker& worker, Id<SyntaxNode> node,
                    Id<SyntaxNode> call, int32_t firstNode) {
  TaskLoop& loop = state.program.taskLoops[worker.loop];
  const NodeInfo& info = infoOf(state, call);
  Id<IrFunction> target = irFunctionOf(state, info.function);
  // Looks through the nodes emitted since `firstNode`. The last match stays: in `f(f(x))` the
  // inner call is emitted before the outer one, and the outer one is the task's call.
  for (Id<IrNode> id : state.program.nodes.idsFrom(firstNode)) {
    const IrNode& candidate = state.program.nodes[id];
    if (candidate.kind == IrNodeKind::Call && candidate.target == target.index) loop.call = id;
  }
  Id<SyntaxNode> receiver = receiverNodeOf(state, call);
  // Entry 0 describes the receiver even for a static call, so the entries of the parameters start
  // at 1.
  loop.arguments.push_back(hasNodeFact(info, NodeFact::StaticCall)
                               ? TaskArgument::Private
                               : classifyTaskCapture(state, node, receiver, true));
  int position = 0;
  for (Id<Parameter> parameter : state.context.functions[info.function].parameters) {
    // The position advances for skipped parameters too, because it counts the declared parameters
    // and not the entries added to `loop.arguments`.
    Id<SyntaxNode> argument = argumentForParameter(state.context, call, position++);
    if (!isGivenByCallers(state.context, parameter)) continue;
    loop.arguments.push_back(classifyTaskCapture(state, node, argument, false));
  }
}

}  // namespace

IrValue lowerParallelLoop(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> type = infoOf(state, node).type;
  Id<TaskLoop> loop = state.program.taskLoops.add(
      {.function = state.function, .node = node, .source = sourceOf(state, node)});
  // The loop becomes the current one before its source is opened, because opening may mark
  // operations for it. The outer loop is put back at the end, which lets loops nest.
  Id<TaskLoop> outer = std::exchange(state.taskLoop, loop);
  int32_t mark = statementMark(state);
  LoopSource source = openSource(state, node);
  TaskLoop& row = state.program.taskLoops[loop];
  Id<IrLocal> results{};
  // Just a loop whose type is a list collects results. The list is created for `count` results in
  // advance, so a worker can store at its index without regard to the other passes.
  if (kindOf(state, type) == TypeKind::List) {
    results =
        emitOperation(state, BuiltinOperation::LoopResultList, type, {source.count}, location);
    row.resultCapture = int32_t(source.captures.size());
    source.captures.push_back(results);
  }
  FreeVariables free = findFreeVariables(state, node);
  PendingWorker worker{.loop = loop,
                       .declaration = state.declaration,
                       .captured = free.variables,
                       .receiverIsAddress = state.receiverIsAddress};
  // Free variables follow the captures of the source and the result list, and the receiver comes
  // last. lowerWorkerBody computes their slots from this order.
  for (Id<Local> variable : free.variables) {
    source.captures.push_back(variableLocal(state, variable));
  }
  if (free.usesReceiver && state.receiver) {
    worker.receiverCapture = int32_t(source.captures.size());
    source.captures.push_back(state.receiver);
  }
  // The types are recorded once the captures are complete; the worker loads exactly as many slots
  // as there are types here.
  for (Id<IrLocal> capture : source.captures) {
    row.captureTypes.push_back(irLocalType(state, capture));
  }
  worker.function = row.worker = newWorker(state, node, loop);
  launch(state, worker.function, loop, source, location);
  // The body has to wait: lowerWorkerBody begins another function body in the same state, which
  // would disturb the function being lowered now.
  state.pendingWorkers.push_back(std::move(worker));
  // Follows LoopRun, because the workers use the source until then.
  closeSource(state, node, source);
  releaseTemporariesTo(state, mark, location);
  state.taskLoop = outer;
  return temporary(results);
}

void lowerWorkerBody(LoweringState& state, const PendingWorker& worker) {
  beginFunctionBody(state, worker.function, worker.declaration, {});
  state.taskLoop = worker.loop;
  Id<SyntaxNode> node = state.program.taskLoops[worker.loop].node;
  std::vector<Id<Type>> types = state.program.taskLoops[worker.loop].captureTypes;
  int32_t resultCapture = state.program.taskLoops[worker.loop].resultCapture;
  SourceLocation location = syntaxOf(state, node).location;
  // These are the parameters `$frame` and `$index`, in the order in which newWorker added them.
  Id<IrLocal> frame{0};
  Id<IrLocal> index{1};
  std::vector<Id<IrLocal>> captures;
  for (size_t i = 0; i < types.size(); i++) {
    Id<IrLocal> address = emitOperation(state, BuiltinOperation::LoopFrameAddress,
                                        pointerTypeOf(state, types[i]), {frame}, location);
    state.program.nodes[lastNodeOfCurrentBlock(state)].target = int32_t(i);
    captures.push_back(emitLoad(state, address, types[i], location));
  }

  // The worker shares the rows of the variables with the enclosing function. `saved` gives them
  // their former locals back when this function returns.
  VariableBindings saved(state.context);
  // Finds the first free variable by counting from the end. A list source with a result list, two
  // variables and a receiver has 1 + 1 + 2 + 1 = 5 captures; 5 - 2 - 1 = 2, so the variables are
  // in slots 2 and 3.
  size_t variables = captures.size() - worker.captured.size() - (worker.receiverCapture >= 0);
  for (size_t i = 0; i < worker.captured.size(); i++) {
    saved.bind(worker.captured[i], captures[variables + i]);
  }
  if (worker.receiverCapture >= 0) {
    state.receiver = captures[size_t(worker.receiverCapture)];
    state.receiverIsAddress = worker.receiverIsAddress;
  }
  if (isIndexed(state, node) && infoOf(state, node).local) {
    // The position variable gets a local of its own, because `$index` is needed again after the
    // call to store the result or to end a group.
    saved.bind(infoOf(state, node).local, emitPlainCopy(state, index, location));
  }
  bindElement(state, node, saved, captures, index);

  Id<SyntaxNode> call = syntaxOf(state, node).childB;
  // Noted right before the call is lowered, so that recordTaskCall searches the nodes of this call
  // and no earlier ones.
  int32_t firstNode = state.program.nodes.size();
  IrValue result = lowerCall(state, call, {});
  recordTaskCall(state, worker, node, call, firstNode);
  if (resultCapture >= 0) {
    // The result is separated before it goes into the shared list at this pass's index. The worker
    // then releases its own copy.
    Id<IrLocal> copy = separateValue(state, result, location);
    emitOperation(state, BuiltinOperation::LoopStoreResult, {},
                  {captures[size_t(resultCapture)], index, copy}, location);
    emitReleaseIfRefCounted(state, copy, location);
  } else {
    releaseIfTemporary(state, result, location);
  }
  releaseTemporariesTo(state, 0, location);

  Id<Local> variable = elementVariable(state, node);
  ParallelSource source = sourceOf(state, node);
  // The part is ended after the call, the store of the result and the release of the temporaries,
  // as these may still use it. Ending a group also takes the list and its indexes, and it is
  // marked as an operation that may change elements.
  if (source == ParallelSource::Chunks) {
    emitOperation(state, BuiltinOperation::LoopEndChunk, {}, {variableLocal(state, variable)},
                  location);
  } else if (source == ParallelSource::Groups) {
    emitOperation(state, BuiltinOperation::LoopEndGroup, {},
                  {variableLocal(state, variable), captures.at(0), captures.at(1), index},
                  location);
    markTaskLoopOperation(state);
  }
  // `saved` restores `irLocal` but not this table, so the address that bindElement entered for a
  // list or an array is removed by hand.
  state.addressOfLocal.remove(variable);
  emitReturn(state, {emitIntConstant(state, intType, 0, location)}, location);
  state.taskLoop = {};
}

}  // namespace rung
