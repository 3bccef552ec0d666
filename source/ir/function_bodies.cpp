/*
 * Lowers the bodies of methods, constructors, destroy helpers, tasks and event handlers. Each body
 * starts with beginFunctionBody, which empties the state that belongs to one function, and then
 * sets up its receiver and parameters, which are the first locals. lowerDeclarationBodies drives
 * the work for a record or a public block. References that a body takes for itself are kept in
 * ownedLocals until it returns; objects under construction are pinned, so that a task that ends
 * early can release them.
 */
#include "ir/function_bodies.h"

#include <algorithm>

#include "ir/emit.h"
#include "ir/events.h"
#include "ir/expressions.h"
#include "ir/frames.h"
#include "ir/ir_functions.h"
#include "ir/places.h"
#include "ir/statements.h"
#include "model/external_names.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

Id<IrLocal>& localOf(LoweringState& state, Id<Local> variable) {
  return state.context.locals[variable].irLocal;
}

/// Puts the value that a shared parameter came with into a box.
void boxParameter(LoweringState& state, Id<Local> variable, Id<IrLocal> parameter,
                  SourceLocation location) {
  // The value is copied out and the binding cleared first, so that the variable no longer stands
  // for the bare parameter when assignVariable gives it a box.
  Id<IrLocal> value = emitCopy(state, parameter, location);
  localOf(state, variable) = {};
  assignVariable(state, variable, value, true, location);
  // The local is looked up again, because the variable is now bound to the box and no longer to
  // the parameter. The function releases the box when it returns.
  state.ownedLocals.push_back(localOf(state, variable));
}

/// The parameters that the function changes or shares get a reference of their own.
void ownParameters(LoweringState& state, Id<Function> function) {
  SourceLocation location = state.context.functions[function].location;
  for (Id<Parameter> parameter : state.context.functions[function].parameters) {
    Id<Local> variable = state.context.parameters[parameter].local;
    // Parameters without a variable need nothing. Those that are neither shared nor written are
    // used without a retain, on the reference of the caller.
    if (!variable) continue;
    if (isBoxedVariable(state, variable)) {
      boxParameter(state, variable, localOf(state, variable), location);
    } else if (state.context.locals[variable].isWritten &&
               isRefCountedType(state.context, state.context.locals[variable].type)) {
      ownLocal(state, localOf(state, variable), location);
    }
  }
}

void returnWithoutValue(LoweringState& state, SourceLocation location) {
  // A block that has ended needs no second return, and releases behind its end would never run.
  if (isBlockTerminated(state)) return;
  releaseFunctionOwnedLocals(state, location);
  emitReturn(state, {}, location);
}

void lowerFunctionBlock(LoweringState& state, Id<SyntaxNode> body) {
  const Function& function = state.context.functions[state.sourceFunction];
  lowerBlock(state, body, function.location);
  if (isBlockTerminated(state)) return;
  if (hasNoValue(function.resultType)) {
    returnWithoutValue(state, function.location);
  } else {
    // There is no value to return here, so the end is marked as a place that control does not
    // reach.
    emitNode(state, IrNodeKind::Unreachable, {}, {}, function.location);
  }
}

/// Whether a task may end while it makes the object, whose `destroy` must not run then.
bool mayBeCutShort(const Declaration& declaration) {
  // Both are needed: without a destructor there is nothing to hold back, and without a wait the
  // making is not interrupted.
  return declaration.destructor && declaration.maySuspendWhenMade;
}

/// Whether no function of the program can run in the node.
bool isSilent(const IrNode& node) {
  // Kinds that are not listed count as able to run functions, among them calls and releases. A new
  // kind of node therefore makes holdMadeObject take the way through PoolAdd until it is added
  // here.
  switch (node.kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Default:
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Convert:
    case IrNodeKind::LocalAddress:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Store:
    case IrNodeKind::Allocate:
    case IrNodeKind::Wrap: return true;
    // Such as a new list.
    case IrNodeKind::Builtin: return node.operands.empty() && !operationFacts(node.builtin).waits;
    default: return false;
  }
}

// The function gets its row even if it has no body. Local 0 is the receiver, which for a value
// record is the address of the record and for others the object itself. While `init` of a record
// that may be cut short is lowered, the receiver counts as unfinished, so that exit checks inside
// mark it.
void lowerMethodBody(LoweringState& state, Id<Function> id) {
  const Function& function = state.context.functions[id];
  Id<IrFunction> irFunction = irFunctionOf(state, id);
  if (!function.bodyNode) return;
  beginFunctionBody(state, irFunction, function.owner, id);
  if (state.program.functions[irFunction].hasReceiver) state.receiver = {0};
  const Declaration& owner = state.context.declarations[function.owner];
  state.receiverIsAddress = owner.kind == DeclarationKind::Record;
  if (id == owner.constructor && mayBeCutShort(owner)) state.unfinishedObject = state.receiver;
  ownParameters(state, id);
  lowerFunctionBlock(state, function.bodyNode);
}

/// Makes the object of a task the receiver. The task holds it while it runs.
void beginTaskBody(LoweringState& state, Id<Declaration> owner, SourceLocation location) {
  Id<Type> type = state.context.declarations[owner].valueType;
  state.receiver = newLocal(state, type, Text(receiverName));
  // Local 0 is copied into a local that has the type of the object. The check stands before the
  // retain: a task that has to end at once must not take a reference first.
  emitAssign(state, state.receiver, {0}, location);
  emitExitCheck(state, location);
  ownLocal(state, state.receiver, location);
  // From here on, releaseTaskObject and retakeTaskObject give this reference up and take it back
  // around waits.
  state.taskObject = state.receiver;
}

/// The function as a task of its receiver. Its ordinary body has just been lowered.
void lowerTaskBody(LoweringState& state, Id<Function> id) {
  const Function& function = state.context.functions[id];
  Id<IrFunction> task = taskFunctionOf(state, id);
  VariableBindings saved(state.context);
  // The variables are still bound to locals of the ordinary body. This has to happen before
  // beginFunctionBody, which clears the list that is read here.
  for (Id<Local> variable : state.variables) saved.bind(variable, {});
  // Local 0 is the receiver, so parameters start at 1. A parameter without a variable still takes
  // its position: if the first of two has none, the second is bound to local 2.
  int32_t position = 1;
  for (Id<Parameter> parameter : function.parameters) {
    if (Id<Local> variable = state.context.parameters[parameter].local) {
      saved.bind(variable, {position});
    }
    position++;
  }
  beginFunctionBody(state, task, function.owner, id);
  beginTaskBody(state, function.owner, function.location);
  ownParameters(state, id);
  lowerFunctionBlock(state, function.bodyNode);
}

std::span<const Id<NestedBody>> nestedBodiesOf(const LoweringState& state,
                                               Id<Declaration> declaration) {
  const std::vector<Id<NestedBody>>* bodies = state.bodiesOfRecord.find(declaration);
  return bodies != nullptr ? std::span(*bodies) : std::span<const Id<NestedBody>>();
}

/// Removes the handlers that the record's own events have, and those that the record attached to
/// the events of others.
void lowerRecordHelperBody(LoweringState& state, Id<Declaration> declaration,
                           SourceLocation location) {
  // Local 0 is the object that is being destroyed.
  Id<IrLocal> self{0};
  for (Id<Function> event : state.context.declarations[declaration].events) {
    detachHandler(state, self, event, location);
  }
  Id<Type> addressLike = eventMemberType(state.context);
  for (Id<NestedBody> id : nestedBodiesOf(state, declaration)) {
    const NestedBody& body = state.context.nestedBodies[id];
    // Without a hidden member there is no pool of attached handlers to walk through.
    if (!body.hiddenMember) continue;
    Id<IrLocal> pool = loadMember(state, self, body.hiddenMember, location);
    int32_t attached = newBlock(state);
    int32_t head = newBlock(state);
    int32_t found = newBlock(state);
    int32_t done = newBlock(state);
    // A pool that is not set has no entries, so the walk is skipped. Otherwise `head` asks for the
    // next entry, `found` deals with it and jumps back, and `done` follows when there is none. The
    // zero cursor asks for the first entry.
    emitBranch(state, emitIsSet(state, pool, location), attached, done, location);
    state.block = attached;
    Id<IrLocal> cursor = emitZeroConstant(state, addressLike, location);
    emitJump(state, head, location);
    state.block = head;
    Id<Type> entryType = state.context.types[state.context.members[body.hiddenMember].type].first;
    Id<IrLocal> next = emitOperation(state, BuiltinOperation::PoolNext,
                                     nullableType(state, entryType), {pool, cursor}, location);
    emitBranch(state, emitHasValue(state, next, location), found, done, location);
    state.block = found;
    Id<IrLocal> entry = emitPayload(state, next, entryType, location);
    // The cursor moves on to this entry, so that the next call of PoolNext continues behind it.
    emitAssign(state, cursor, entry, location);
    // The first captured value is the object whose event has the handler.
    Id<IrLocal> environment = emitFieldAddress(state, entry, 0, body.environmentType, location);
    Id<IrLocal> source =
        emitLoad(state, emitFieldAddress(state, environment, 0, addressLike, location), addressLike,
                 location);
    Id<Declaration> owner = state.context.functions[body.event].owner;
    Id<IrLocal> object =
        emitCopyTo(state, source, state.context.declarations[owner].valueType, location);
    Id<IrLocal> zero = emitZeroConstant(state, addressLike, location);
    // Clears both members in the other object, so that its event keeps no pointer to the record
    // that goes away.
    for (int member : {eventReceiverMember, eventFunctionMember}) {
      storeMember(state, object, eventMember(state, body.event, member), zero, location);
    }
    // Each round releases the entry that it got, after the last use of the environment that lies
    // inside it.
    emitReleaseIfRefCounted(state, entry, location);
    emitJump(state, head, location);
    state.block = done;
  }
}

/// Not for objects that were never made.
void callDestructor(LoweringState& state, const Declaration& declaration, Id<IrLocal> self) {
  SourceLocation location = declaration.location;
  auto call = [&] {
    // The function of a value record takes the record's address.
    Id<IrLocal> receiver = declaration.kind == DeclarationKind::Record
                               ? payloadAddress(state, self, irLocalType(state, self), location)
                               : self;
    emitDirectCall(state, irFunctionOf(state, declaration.destructor), {}, {receiver}, location);
  };
  if (!mayBeCutShort(declaration)) return call();
  // The exit check marks an object whose making was interrupted. For such an object the call is
  // jumped over; both ways meet in `join`, where the caller goes on.
  Id<IrLocal> wasCutShort =
      emitOperation(state, BuiltinOperation::WasInitCutShort, boolType, {self}, location);
  int32_t made = newBlock(state);
  int32_t join = newBlock(state);
  emitBranch(state, wasCutShort, join, made, location);
  state.block = made;
  call();
  emitJump(state, join, location);
  state.block = join;
}

// Tasks come from functions that are started as tasks and from nested bodies that are not
// handlers. The destroy helper cancels tasks only for such records.
bool startsTasks(const LoweringState& state, Id<Declaration> declaration) {
  for (Id<Function> function : state.context.declarations[declaration].functions) {
    if (state.context.functions[function].isStartedAsTask) return true;
  }
  for (Id<NestedBody> body : nestedBodiesOf(state, declaration)) {
    if (!state.context.nestedBodies[body].isHandler()) return true;
  }
  return false;
}

void lowerPublicBlock(LoweringState& state, Id<Declaration> id) {
  const Declaration& declaration = state.context.declarations[id];
  // Only the main module of a library build exports something. For all others the functions of the
  // block are not even lowered.
  if (!state.buildLibrary || !state.context.modules[declaration.module].isMain) return;
  state.program.exportLibrary = declaration.options.tag;
  state.program.exportPrefix = declaration.options.prefix;
  for (Id<Function> function : declaration.functions) {
    lowerMethodBody(state, function);
    // The two lists run in step: the name at position i belongs to the exported function at
    // position i.
    state.program.exportNames.push_back(
        Text(externalName(declaration.options, state.context.functions[function].name)));
    state.program.exportedFunctions.push_back(irFunctionOf(state, function));
  }
}

/// The pool shows no object whose fields or `init` are at work.
void holdMadeObject(LoweringState& state, const Declaration& declaration, Id<IrLocal> object,
                    Id<IrNode> allocation) {
  // Looks at all nodes that the constructor has so far, so it must run after the fields and `init`
  // are lowered. With only constant fields and no `init`, all nodes are silent and the allocation
  // itself is marked with 1. A call of `init` is not silent, so the object is added to the pool at
  // the end.
  IrProgram& program = state.program;
  bool isMadeAtOnce =
      std::ranges::all_of(program.functions[state.function].blocks, [&](Id<IrBlock> block) {
        return std::ranges::all_of(program.blocks[block].nodes,
                                   [&](Id<IrNode> node) { return isSilent(program.nodes[node]); });
      });
  if (isMadeAtOnce) {
    program.nodes[allocation].integer = 1;
    return;
  }
  // A task that has to end leaves before the object enters the pool. The object is complete by now
  // and no longer marked as unfinished, so its `destroy` may run.
  if (declaration.maySuspendWhenMade) emitExitCheck(state, declaration.location);
  emitOperation(state, BuiltinOperation::PoolAdd, {}, {object}, declaration.location);
}

}  // namespace

void beginFunctionBody(LoweringState& state, Id<IrFunction> function, Id<Declaration> declaration,
                       Id<Function> source) {
  // Whatever an earlier body left behind has to go, or this function would release locals of
  // another one. Callers set the receiver, the unfinished object and the task object after this
  // call, since it clears them.
  state.function = function;
  state.declaration = declaration;
  state.sourceFunction = source;
  state.receiver = {};
  state.receiverIsAddress = false;
  state.frames.clear();
  state.variables.clear();
  state.ownedLocals.clear();
  state.statementTemporaries.clear();
  state.pinned.clear();
  state.taskObject = {};
  state.unfinishedObject = {};
  state.places.clear();
  state.block = newBlock(state);
}

void lowerDeclarationBodies(LoweringState& state, Id<Declaration> id) {
  const Declaration& declaration = state.context.declarations[id];
  if (declaration.kind == DeclarationKind::PublicBlock) return lowerPublicBlock(state, id);
  if (declaration.kind != DeclarationKind::Record &&
      declaration.kind != DeclarationKind::ReferenceRecord) {
    return;
  }
  bool isReference = declaration.kind == DeclarationKind::ReferenceRecord;
  // Bodies of cached modules are not lowered again; only the rows that other code may refer to are
  // made.
  if (state.context.modules[declaration.module].isCached) {
    if (isReference) newDestroyHelper(state, id, {});
    // Generated code calls functions of the library; for others there is a call that asks for them.
    if (isCoreModule(state.context, declaration.module)) {
      for (Id<Function> function : declaration.functions) irFunctionOf(state, function);
    }
  } else {
    lowerConstructorBody(state, id, valueConstructor(state, id), {});
    if (isReference) lowerDestroyHelper(state, id, {});
    for (Id<Function> function : declaration.functions) {
      lowerMethodBody(state, function);
      if (state.context.functions[function].isStartedAsTask) {
        // Has to follow lowerMethodBody directly, since it unbinds the variables that the ordinary
        // body left in the state.
        lowerTaskBody(state, function);
      }
    }
  }
  const Id<IrRecord>* record = state.program.recordByType.find(declaration.valueType);
  // A type without a row in the program needs no links to its methods.
  if (record == nullptr) return;
  IrRecord& row = state.program.records[*record];
  // Gives none if the record has no method of that name.
  auto methodNamed = [&](std::string_view name) {
    Id<Function> method = findMethodByName(state.context, id, name);
    return method ? irFunctionOf(state, method) : Id<IrFunction>{};
  };
  row.toText = methodNamed(toTextName);
  row.equals = methodNamed(equalsName);
  row.lessThan = methodNamed(lessThanName);
}

void lowerConstructorBody(LoweringState& state, Id<Declaration> id, Id<IrFunction> function,
                          Id<IrLocal> pool) {
  const Declaration& declaration = state.context.declarations[id];
  SourceLocation location = declaration.location;
  beginFunctionBody(state, function, id, {});
  bool isReference = declaration.kind == DeclarationKind::ReferenceRecord;
  Id<Type> type = declaration.valueType;
  // In a pool, a value record lies inside an object of the function's result type. Its fields are
  // then reached through the address of the payload.
  if (pool && !isReference) type = state.program.functions[function].resultType;
  Id<IrLocal> value;
  Id<IrLocal> base;
  Id<IrNode> allocation;
  if (isReference || pool) {
    value = pool ? emitAllocate(state, type, {pool}, location)
                 : emitAllocate(state, type, {}, location);
    // Has to be fetched while the allocation is still the last node. holdMadeObject may mark it
    // later.
    allocation = lastNodeOfCurrentBlock(state);
    base = isReference ? value : payloadAddress(state, value, type, location);
  } else {
    // A value record outside a pool is a plain local that starts with its default value, and its
    // fields are filled through the address of that local.
    value = emitDefault(state, type, Text(receiverName), location);
    base = emitLocalAddress(state, value, location);
  }
  // Pinned so that an exit check in the expressions below releases the half-made object.
  pinTemporary(state, temporary(value));
  if (mayBeCutShort(declaration)) state.unfinishedObject = value;
  for (Id<Member> member : declaration.members) {
    const Member& row = state.context.members[member];
    // Required members and those without an expression get no store here.
    if (row.isRequired || !row.node) continue;
    int32_t mark = statementMark(state);
    // An array of exactly the member's type whose values are not counted is filled in place, which
    // saves building it elsewhere and copying it.
    if (isFilledArray(state, row.node) && infoOf(state, row.node).type == row.type &&
        !isRefCountedType(state.context, row.type)) {
      fillArray(state, row.node,
                emitFieldAddress(state, base, row.position, row.type, row.location));
      releaseTemporariesTo(state, mark, row.location);
      continue;
    }
    Id<IrLocal> initial = lowerExpressionAsOwned(state, row.node, row.type);
    emitStore(state, emitFieldAddress(state, base, row.position, row.type, row.location), initial,
              row.location);
    // The store must be noted before the temporaries are released, because those releases would
    // add nodes behind it.
    state.program.initialStores.add(lastNodeOfCurrentBlock(state));
    releaseTemporariesTo(state, mark, row.location);
  }
  if (declaration.constructor) {
    std::vector<Id<IrLocal>> operands{base};
    // With a pool, local 0 is the pool and not an argument of `init`. For a function with 3
    // parameters, the operands are then the base and the locals 1 and 2.
    for (int32_t i = pool ? 1 : 0; i < state.program.functions[function].parameterCount; i++) {
      operands.push_back({i});
    }
    emitDirectCall(state, irFunctionOf(state, declaration.constructor), {}, operands, location);
    state.program.initialStores.add(lastNodeOfCurrentBlock(state));
  }
  // The object is whole from here on, so leaving no longer holds back its `destroy`.
  state.unfinishedObject = {};
  if (pool) holdMadeObject(state, declaration, value, allocation);
  // The pin ends before the return, because the value now goes to the caller.
  unpinTemporariesTo(state, 0);
  emitReturn(state, {value}, location);
}

// Passes its parameters on unchanged to the value constructor and puts the record that comes back
// into a box of its own result type.
void lowerAllocatingConstructorBody(LoweringState& state, Id<Declaration> declaration) {
  Id<IrFunction> function = allocatingConstructor(state, declaration);
  SourceLocation location = state.context.declarations[declaration].location;
  beginFunctionBody(state, function, declaration, {});
  std::vector<Id<IrLocal>> arguments;
  arguments.reserve(state.program.functions[function].parameterCount);
  for (int32_t i = 0; i < state.program.functions[function].parameterCount; i++) {
    arguments.push_back({i});
  }
  Id<IrLocal> value =
      emitDirectCall(state, valueConstructor(state, declaration),
                     state.context.declarations[declaration].valueType, arguments, location);
  Id<Type> type = state.program.functions[function].resultType;
  emitReturn(state, {boxValue(state, type, value, location)}, location);
}

void lowerDestroyHelper(LoweringState& state, Id<Declaration> id, Id<Type> type) {
  const Declaration& declaration = state.context.declarations[id];
  SourceLocation location = declaration.location;
  beginFunctionBody(state, newDestroyHelper(state, id, type), id, {});
  Id<IrLocal> self{0};
  // The order matters. Handlers are removed and tasks cancelled first, so that neither starts work
  // on an object that is going away. `destroy` runs while all members are still there; then they
  // are released, and the memory is freed last.
  lowerRecordHelperBody(state, id, location);
  if (startsTasks(state, id)) {
    emitOperation(state, BuiltinOperation::TaskCancel, {}, {self}, location);
  }
  if (declaration.destructor) callDestructor(state, declaration, self);
  auto releaseRemote = [&](Id<IrLocal> object, Id<IrLocal> home) {
    emitOperation(state, BuiltinOperation::TaskReleaseObject, {}, {object, home}, location);
  };
  const std::vector<Id<Member>>& members = declaration.members;
  bool isParallelObject = state.context.parallelObjectRecords.contains(id);
  // Shared cells hand their third member to TaskReleaseObject together with the second one. This
  // has to happen while both can still be loaded.
  if (state.context.sharedCellRecords.contains(id) && members.size() == 4) {
    Id<IrLocal> number = loadMember(state, self, members[2], location);
    releaseRemote(number, loadMember(state, self, members[1], location));
  }
  // The last member is released first. The first member of a parallel object is not released
  // directly but through TaskReleaseObject, which also gets the second member.
  for (size_t i = members.size(); i-- > 0;) {
    if (!isRefCountedType(state.context, state.context.members[members[i]].type)) continue;
    Id<IrLocal> value = loadMember(state, self, members[i], location);
    if (i == 0 && isParallelObject) {
      releaseRemote(value, loadMember(state, self, members[1], location));
    } else {
      emitReleaseIfRefCounted(state, value, location);
    }
  }
  emitNode(state, IrNodeKind::Free, {}, {self}, location);
  emitReturn(state, {}, location);
}

void lowerStartBody(LoweringState& state, Id<NestedBody> id) {
  const NestedBody& body = state.context.nestedBodies[id];
  SourceLocation location = syntaxOf(state, body.node).location;
  beginFunctionBody(state, startBodyFunction(state, id), body.declaration, {});
  VariableBindings saved(state.context);
  // The receiver is local 0 and the captured variables follow as parameters, so the first of them
  // is local 1.
  beginTaskBody(state, body.declaration, location);
  int32_t position = 1;
  for (Id<Local> variable : body.captured) saved.bind(variable, {position++});
  lowerBlock(state, syntaxOf(state, body.node).childB, location);
  returnWithoutValue(state, location);
}

void lowerHandlerBody(LoweringState& state, Id<NestedBody> id) {
  const NestedBody& body = state.context.nestedBodies[id];
  SourceLocation location = syntaxOf(state, body.node).location;
  Id<IrFunction> function = handlerFunction(state, id);
  beginFunctionBody(state, function, body.declaration, {});
  VariableBindings saved(state.context);
  NestedBodyRetains retains{.function = function};
  // Notes the retain and its local for each counted value, so that the pair can be found again
  // once the body is done. Values that are not counted need no entry.
  auto own = [&](Id<IrLocal> local) {
    if (!isCounted(state, local)) return;
    retains.nodes.add(ownLocal(state, local, location));
    retains.locals.add(local);
  };
  Id<IrLocal> source{0};  // the object whose event was raised
  // Only the object with the event is passed in. The record that attached the handler and the
  // entry with the captured values are read from members of the event, before the body runs and
  // may change them.
  Id<IrLocal> attacher =
      loadMember(state, source, eventMember(state, body.event, eventReceiverMember), location);
  state.receiver =
      emitCopyTo(state, attacher, state.context.declarations[body.declaration].valueType, location);
  Id<IrLocal> entry =
      loadMember(state, source, eventMember(state, body.event, eventEntryMember), location);
  // Both objects are held until the handler returns, even if the body drops other references to
  // them.
  own(state.receiver);
  own(source);
  auto bindParameter = [&](Id<Local> variable, Id<IrLocal> parameter) {
    if (!variable) return;
    saved.bind(variable, parameter);
    if (isBoxedVariable(state, variable)) {
      boxParameter(state, variable, parameter, location);
    } else if (parameter != source && state.context.locals[variable].isWritten) {
      own(parameter);
    }
  };
  bindParameter(body.ownLocal, source);
  // Parameters of the event follow the source, so they start at local 1.
  int32_t position = 1;
  for (Id<Local> variable : body.parameterLocals) bindParameter(variable, {position++});

  if (!body.captured.empty()) {
    Id<Type> poolType = state.context.members[body.hiddenMember].type;
    Id<IrLocal> object = emitCopyTo(state, entry, state.context.types[poolType].first, location);
    Id<IrLocal> environment = emitFieldAddress(state, object, 0, body.environmentType, location);
    // Field 0 of the environment is the object whose event has the handler, which
    // lowerRecordHelperBody relies on. Two captured variables are therefore in fields 1 and 2.
    int32_t field = 1;
    for (Id<Local> variable : body.captured) {
      Id<Type> type = variableStorageType(state, variable);
      Id<IrLocal> value = newLocal(state, type, state.context.locals[variable].name);
      emitNode(state, IrNodeKind::Load, value,
               {emitFieldAddress(state, environment, field++, type, location)}, location);
      saved.bind(variable, value);
      // The entry itself is not retained here, so each counted value gets a reference of its own
      // that lasts for the whole body.
      own(value);
    }
  }
  lowerBlock(state, syntaxOf(state, body.node).childB, location);
  returnWithoutValue(state, location);
  // Handed over only now, because `own` adds to the lists until all parameters and captured values
  // are bound.
  state.nestedBodyRetains.push_back(std::move(retains));
}

}  // namespace rung
