/*
 * Works out what running each function may do: which abstract locations it writes, and whether it
 * may run tasks, leave the program or write anything at all. The nodes of each body are first
 * turned into the function's own effects and a list of callees, where calls with several possible
 * targets go to groups that are numbered like functions. A search over these lists then merges the
 * effects of callees into their callers and stores one result per set of functions that call each
 * other. Tasks, callbacks and exports are summed up from those results. The order in
 * buildFunctionSummaries matters, because the bit sets get their size only after the last location
 * is numbered, and results are kept once they are computed.
 */
#include "ir/function_summaries.h"

#include <algorithm>

#include "model/declaration_queries.h"
#include "model/intrinsics.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Skips none and functions that are already in the list, so the list keeps the order of first
// appearance. The search is linear.
void addFunction(std::vector<Id<IrFunction>>& list, Id<IrFunction> function) {
  if (function && std::find(list.begin(), list.end(), function) == list.end()) {
    list.push_back(function);
  }
}

// The first groups; those of the slots of interfaces follow.
constexpr int32_t handlerGroup = 0;     // all functions whose address is taken
constexpr int32_t typeHelperGroup = 1;  // to_text, equals, less_than of all records
constexpr int32_t handlerEndGroup = 2;  // what ends with the variables that "on" blocks keep
// The groups of interface slots are appended behind these, so the first slot of the first
// interface gets group 3. A new fixed group needs a higher count here.
constexpr size_t fixedGroupCount = 3;

// Groups take the ids right after the real functions. With 10 functions, the handler group is 10,
// the type helpers are 11 and the first slot group is 13. This holds only while functionCallees
// and ownEffects get one entry per function and then one per group, in that order.
Id<IrFunction> groupCallee(const AnalysisState& state, int32_t group) {
  return {state.program.functions.size() + group};
}

// A name that is not in the table of intrinsics counts as writing, which is the cautious answer.
bool isWritingIntrinsic(std::string_view name) {
  std::optional<Intrinsic> intrinsic = findIntrinsic(name);
  return !intrinsic || intrinsicRow(*intrinsic).effect == IntrinsicEffect::Writes;
}

// Gives the effect flags of a foreign call by the class of its library. An intrinsic may write
// anything or has no flag, a runtime function can at most run tasks, and everything else also
// leaves the program.
int classifyDeclaredCall(const AnalysisState& state, const DeclaredFunction& function) {
  ForeignLibraryClass libraryClass = state.program.libraries[function.library].libraryClass;
  if (libraryClass == ForeignLibraryClass::Intrinsic) {
    return isWritingIntrinsic(function.externalName) ? mayWriteAnything : 0;
  }
  int waits = state.context.functions[function.function].maySuspend ? mayRunTasks : 0;
  return libraryClass == ForeignLibraryClass::Runtime ? waits : waits | mayLeaveProgram;
}

/// Adds the functions that run when a value of the type is released.
bool releaseMayWriteAnything(AnalysisState& state, Id<Type> type,
                             std::vector<Id<IrFunction>>& callees) {
  // This call has to come before the lookup below, because releaseCallees is what fills
  // releaseEffectMemo for the type.
  for (Id<IrFunction> callee : releaseCallees(state, type)) callees.push_back(callee);
  return state.releaseEffectMemo.valueOr(type, false);
}

/// The elements of a container get other values where they stand.
void addElementValues(const AnalysisState& state, Id<Type> type,
                      std::vector<AbstractLocation>& locations) {
  // For a map with a text key and a record value, only the value part adds a location; parts that
  // are neither struct nor array are passed over.
  for (Id<Type> part : {state.context.types[type].first, state.context.types[type].second}) {
    if (part && isStructOrArrayType(state, part)) {
      locations.push_back(wholeValueLocation(state, part));
    }
  }
}

/// The address lies in a record or array that the current function keeps in a variable of its own.
bool isInOwnVariable(const AnalysisState& state, Id<IrLocal> address) {
  // Walks from the address towards what it was taken from. For a store to v.a.b the steps are
  // field address, field address, local address, and the answer is true. A parameter, or a base
  // that is no address, such as a reference, ends the loop with false.
  while (!isParameter(state, address) &&
         analysisTypeKind(state, currentLocalType(state, address)) == TypeKind::Address) {
    // An address with several definitions could point to different places, so it does not count as
    // the function's own.
    Id<IrNode> definition = findSoleDefinition(state, address);
    if (!definition) return false;
    const IrNode& node = state.program.nodes[definition];
    // The elements of an array lie within the variable itself, so the walk goes on through them.
    // An element address in another container stops the walk with false.
    bool isPart = node.kind == IrNodeKind::FieldAddress ||
                  (node.kind == IrNodeKind::ElementAddress &&
                   analysisTypeKind(state, node.type) == TypeKind::Array);
    if (!isPart) return node.kind == IrNodeKind::LocalAddress;
    address = irOperand(state.program, definition, 0);
  }
  return false;
}

// Returns the flags of a builtin operation and appends what it writes and whom it may call.
// Operand 0 is taken as the thing that the operation works on, so an operation without operands
// can only have the flag for waiting.
int operationEffect(AnalysisState& state, Id<IrNode> id, std::vector<AbstractLocation>& locations,
                    std::vector<Id<IrFunction>>& callees, EffectView view) {
  const IrNode& node = state.program.nodes[id];
  const OperationFacts& facts = operationFacts(node.builtin);
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  int effect = facts.waits ? mayRunTasks : 0;
  if (operands.empty()) return effect;
  Id<Type> type = currentLocalType(state, operands[0]);
  // The same operation also takes off handlers. When operand 0 is no pool, the effects are those
  // of the handler end group, which summarizeHandlerEnds fills.
  if (node.builtin == BuiltinOperation::PoolRemove) {
    if (analysisTypeKind(state, type) != TypeKind::Pool) {
      callees.push_back(groupCallee(state, handlerEndGroup));
      return 0;
    }
    return releaseMayWriteAnything(state, componentType(state, type), callees) ? mayWriteAnything
                                                                               : 0;
  }
  switch (node.builtin) {
    // Running the loop can call any handler, so the group of all functions whose address is taken
    // stands for the callee.
    case BuiltinOperation::LoopRun: callees.push_back(groupCallee(state, handlerGroup)); break;
    case BuiltinOperation::TaskCall: callees.push_back({node.target}); break;
    // The workers may have changed elements.
    case BuiltinOperation::LoopClose:
    // These share the case above: elements count as written, so nothing read from them earlier may
    // be taken as still valid.
    case BuiltinOperation::LoopEndChunk:
    case BuiltinOperation::LoopEndGroup: locations.push_back(elementLocation(type)); break;
    case BuiltinOperation::MapSet:
    case BuiltinOperation::MapRenew:
    case BuiltinOperation::MapAdd:
    case BuiltinOperation::MapEntry:
    case BuiltinOperation::MapClear: locations.push_back(growthLocation(type)); break;
    default: break;
  }
  // A literal that is being filled is nobody else's yet.
  bool isFilled = view == EffectView::FromOutside && state.program.initialStores.contains(id);
  // Only the view from outside may ignore the filling of a new literal. Other views still get the
  // locations, since the function itself can see the change.
  switch (isFilled ? OperationChange::Nothing : facts.changes) {
    case OperationChange::Nothing: break;
    case OperationChange::Content:
      locations.push_back(orderLocation(type));
      if (facts.worksOnList) addElementValues(state, type, locations);
      break;
    case OperationChange::Place:
      // Operand 0 is an address here. A true result means that its target is not known, so the
      // flag has to stand in for a location.
      if (valueLocations(state, operands[0], locations, view)) effect |= mayWriteAnything;
      if (Id<Type> place = componentType(state, type); place && isStructOrArrayType(state, place)) {
        locations.push_back(wholeValueLocation(state, place));
      }
      break;
    // Falls through on purpose: an operation that changes elements is taken to change the shape of
    // the container as well, so both locations are added.
    case OperationChange::Elements:
      locations.push_back(elementLocation(type));
      addElementValues(state, type, locations);
      [[fallthrough]];
    case OperationChange::Shape: locations.push_back(shapeLocation(type)); break;
  }
  // Dropping elements releases them, which can run destroy helpers. If operand 0 is the address of
  // a container, the type behind it is the one that counts.
  if (dropsElements(node.builtin)) {
    if (analysisTypeKind(state, type) == TypeKind::Address) type = componentType(state, type);
    if (releaseMayWriteAnything(state, type, callees)) effect |= mayWriteAnything;
  }
  // One operand whose type may need the functions of a record is enough; the whole helper group is
  // then a possible callee.
  if (std::any_of(operands.begin(), operands.end(), [&](Id<IrLocal> operand) {
        return mayRunRecordFunctions(state.context, node.builtin, currentLocalType(state, operand));
      })) {
    callees.push_back(groupCallee(state, typeHelperGroup));
  }
  return effect;
}

// Gives each slot of each interface a group of its own and fills it with the functions that may
// run there. Say A has slots f and g, and B builds on A with f, g and h. A starts at group 3 and B
// at 5, so f has groups 3 and 5, and an implementation of f is entered in both, whichever
// interface its row names.
void groupSlotCallees(AnalysisState& state) {
  const IrProgram& program = state.program;
  // An interface shares the slots of those that it builds on.
  Map<Id<Function>, std::vector<size_t>> groupsOfSlot;
  for (const IrInterface& interface : program.interfaces) {
    // Taken before the slots are appended, so that start plus slot position gives the group. An
    // interface without slots still gets an entry, which keeps the column in step with the
    // interfaces.
    state.slotGroups.add(int32_t(state.calleeGroups.size()));
    for (Id<Function> slot : interface.slots) {
      groupsOfSlot[slot].push_back(state.calleeGroups.size());
      state.calleeGroups.emplace_back();
    }
  }
  for (const IrImplementation& row : program.implementations) {
    if (!row.interface) continue;
    size_t next = 0;
    for (Id<Function> slot : program.interfaces[row.interface].slots) {
      // The position moves on even when the row has no function for the slot; otherwise all later
      // functions would land in the wrong groups.
      Id<IrFunction> function = row.functions.at(next++);
      if (!function) continue;
      for (size_t group : groupsOfSlot[slot]) state.calleeGroups[group].push_back(function);
    }
  }
}

// Collects what can be told without looking at effects: the members of the groups, the functions
// that tasks start with, and facts about receivers and constructors. It has to run before
// summarizeFunctions, which reads fillsNewObject and moves the groups away.
void findFixedFunctions(AnalysisState& state, std::vector<Id<IrFunction>>& registered) {
  const IrProgram& program = state.program;
  int32_t count = program.functions.size();
  state.fillsNewObject.growTo(count, false);
  state.neverWritesReceiver.growTo(count, false);
  // Makes room for the fixed groups before groupSlotCallees appends to the same list.
  state.calleeGroups.resize(fixedGroupCount);
  for (const auto& entry : program.functionBySource) {
    if (!state.context.functions[entry.key].mayChangeReceiver()) {
      state.neverWritesReceiver[entry.value] = true;
    }
  }
  for (Id<IrFunction> id : program.functions.ids()) {
    const IrFunction& function = program.functions[id];
    for (Id<IrBlock> block : function.blocks) {
      for (Id<IrNode> nodeId : program.blocks[block].nodes) {
        const IrNode& node = program.nodes[nodeId];
        if (node.kind == IrNodeKind::FunctionReference) {
          state.calleeGroups[handlerGroup].push_back({node.target});
        } else if (node.kind == IrNodeKind::Builtin &&
                   node.builtin == BuiltinOperation::TaskStart) {
          registered.push_back({node.target});
        }
      }
    }
  }
  for (const IrRecord& record : program.records) {
    for (Id<IrFunction> helper : {record.toText, record.equals, record.lessThan}) {
      if (helper) state.calleeGroups[typeHelperGroup].push_back(helper);
    }
    Id<Function> constructor = state.context.declarations[record.declaration].constructor;
    if (!constructor) continue;
    if (Id<IrFunction> function = program.functionBySource.valueOr(constructor, {})) {
      // valueLocations leaves out writes to the new object for these constructors. One that may
      // suspend is not marked, so its writes are reported like those of other functions.
      state.fillsNewObject[function] = !state.context.functions[constructor].maySuspend;
    }
  }
  groupSlotCallees(state);
  // Foreign code can call exported functions, and the callbacks that it was given.
  state.hasExportedEntries = !program.exportedFunctions.empty() || !program.callbacks.empty();
}

// std::unique removes only neighbours that are equal, so the list must be sorted first.
void sortOnce(std::vector<Id<IrFunction>>& functions) {
  std::sort(functions.begin(), functions.end());
  functions.erase(std::unique(functions.begin(), functions.end()), functions.end());
}

/// Adds what the function itself writes there.
void addLocation(AnalysisState& state, OwnEffects& own, AbstractLocation location) {
  // A new location gets the count so far as its number: 0 for the first, 1 for the second. These
  // numbers are the bit positions in the word lists of FunctionEffects.
  state.locationIndex.add(location, int32_t(state.locationIndex.size()));
  own.locations.push_back(*state.locationIndex.find(location));
}

/// Who takes a handler off ends the variables that its block keeps, whichever block that is.
void summarizeHandlerEnds(AnalysisState& state) {
  // Works on the entry of the group in functionCallees and ownEffects, so it can run only after
  // the groups were appended. It also adds locations and therefore has to finish before
  // bitSetWords is computed.
  const CompilationContext& context = state.context;
  Id<IrFunction> group = groupCallee(state, handlerEndGroup);
  std::vector<Id<IrFunction>>& callees = state.functionCallees[group];
  for (const NestedBody& body : context.nestedBodies) {
    if (!body.hiddenMember) continue;
    Id<Type> kept = componentType(state, context.members[body.hiddenMember].type);
    OwnEffects& own = state.ownEffects[group];
    if (releaseMayWriteAnything(state, kept, callees)) own.flags |= mayWriteAnything;
    addLocation(state, own, fieldLocation(state, kept, 0));
  }
  sortOnce(callees);
}

// Fills functionCallees and ownEffects in the order of the ids, functions first and groups after
// them, as groupCallee expects. Nothing is merged between functions yet.
void summarizeFunctions(AnalysisState& state) {
  std::vector<AbstractLocation> written;
  for (Id<IrFunction> id : state.program.functions.ids()) {
    // Comes before the nodes are looked at, because their effects depend on the definitions of
    // this function's locals.
    buildDefUseLists(state, id);
    written.clear();
    std::vector<Id<IrFunction>> callees;
    OwnEffects own;
    for (Id<IrBlock> block : state.program.functions[id].blocks) {
      for (Id<IrNode> node : state.program.blocks[block].nodes) {
        own.flags |= summarizeNodeEffects(state, node, written, callees, EffectView::FromOutside);
      }
    }
    sortOnce(callees);
    for (AbstractLocation location : written) addLocation(state, own, location);
    state.functionCallees.add(std::move(callees));
    state.ownEffects.add(std::move(own));
  }
  // The lists are moved out, so calleeGroups holds nothing useful after this loop; from here on a
  // group is reached through functionCallees.
  for (std::vector<Id<IrFunction>>& group : state.calleeGroups) {
    sortOnce(group);
    state.functionCallees.add(std::move(group));
    // A group has no body and so no effects of its own. The handler end group gets some in the
    // next step.
    state.ownEffects.add({});
  }
  summarizeHandlerEnds(state);
  // Rounds up to whole words of 64 bits: 64 locations need 1 word, 65 need 2, and none still gives
  // 1. A location numbered after this point might have no bit in the lists.
  state.bitSetWords = int32_t(std::max<int64_t>(1, (state.locationIndex.size() + 63) / 64));
  state.effectsOf.growTo(state.functionCallees.size(), {});
}

/// Finds the functions that call each other, innermost callees first, so that every call is
/// followed once.
struct EffectSearch {
  AnalysisState& state;
  Map<Id<IrFunction>, int32_t> order{};  // in which the open functions were met
  // A stack of the functions that were met but have no result yet. Those that call each other lie
  // next to each other at its end when their result is stored.
  std::vector<Id<IrFunction>> open{};
};

/// The earliest open function that can be reached.
int32_t followCallees(EffectSearch& search, Id<IrFunction> function) {
  // Say f calls g and g calls f. f gets 0 and g gets 1; g meets the open f and returns 0, so it
  // stays open. Back in f the earliest is still its own 0, so f and g are closed together with one
  // shared result. The recursion is as deep as the longest chain of calls that it follows.
  AnalysisState& state = search.state;
  int32_t own = int32_t(search.order.size());
  int32_t earliest = own;
  search.order.add(function, own);
  size_t first = search.open.size();
  search.open.push_back(function);
  for (Id<IrFunction> callee : state.functionCallees[function]) {
    // Has to come before the lookup in `order`, which still contains functions that are closed.
    // Their old numbers would otherwise make this function look like part of an earlier set.
    if (state.effectsOf[callee]) continue;
    const int32_t* met = search.order.find(callee);
    earliest = std::min(earliest, met != nullptr ? *met : followCallees(search, callee));
  }
  // An earlier open function is reachable from here, so this one belongs to its set and is left on
  // the stack for it to close.
  if (earliest < own) return earliest;
  FunctionEffects effects{.locations = newZeroWordList(state)};
  for (size_t i = first; i < search.open.size(); i++) {
    const OwnEffects& single = state.ownEffects[search.open[i]];
    for (int32_t location : single.locations) setBit(effects.locations, location);
    addFlags(effects, single.flags);
    for (Id<IrFunction> callee : state.functionCallees[search.open[i]]) {
      // Callees outside the set were closed before and bring their full result. Those within the
      // set have none yet, but their own effects are added by the outer loop.
      if (state.effectsOf[callee]) mergeEffects(effects, state.effects[state.effectsOf[callee]]);
    }
  }
  Id<FunctionEffects> id = state.effects.add(std::move(effects));
  for (size_t i = first; i < search.open.size(); i++) state.effectsOf[search.open[i]] = id;
  search.open.resize(first);
  return earliest;
}

/// Marks functions and all that they may call.
void markCallees(const AnalysisState& state, std::vector<Id<IrFunction>> functions,
                 SideColumn<IrFunction, bool>& marked) {
  // The column covers groups too, since functionCallees has entries for them and they turn up as
  // callees.
  marked.growTo(state.functionCallees.size(), false);
  while (!functions.empty()) {
    Id<IrFunction> function = functions.back();
    functions.pop_back();
    // Marks the function and skips it if it was marked before, which is what ends the loop when
    // functions call each other.
    if (std::exchange(marked[function], true)) continue;
    const std::vector<Id<IrFunction>>& callees = state.functionCallees[function];
    functions.insert(functions.end(), callees.begin(), callees.end());
  }
}

// Sums up everything that the started functions may do, and marks what can run inside a task. The
// word list is made here because its size is not known earlier.
void summarizeTasks(AnalysisState& state, const std::vector<Id<IrFunction>>& registered) {
  state.taskEffects.locations = newZeroWordList(state);
  // Adds to the flag instead of setting it, as addKnownEffects may already have turned it on.
  state.startsTasks |= !registered.empty();
  for (Id<IrFunction> function : registered) {
    mergeEffects(state.taskEffects, functionEffects(state, function));
  }
  markCallees(state, registered, state.mayRunInTask);
}

/// Whether a function that gives a registration takes such callbacks. Foreign code can call all
/// others only until the function returns that it got them from.
bool isKept(const AnalysisState& state, const IrCallback& callback) {
  // A callback counts as kept if some function that keeps callbacks has a parameter of its
  // interface type. A parameter of any foreign struct type is enough as well, whichever interface
  // is asked about.
  const CompilationContext& context = state.context;
  Id<Type> type = state.program.interfaces[callback.interface].type;
  return std::ranges::any_of(context.functions, [&](const Function& function) {
    return function.keepsCallbacks &&
           std::ranges::any_of(function.parameters, [&](Id<Parameter> parameter) {
             Id<Type> taken = context.parameters[parameter].type;
             return taken == type || isForeignStructType(context, taken);
           });
  });
}

/// What foreign code can call runs while the program waits, like a task, and while it calls out.
void summarizeCallbacks(AnalysisState& state) {
  // For each callback, every implementation with a function in that slot is a possible receiver.
  // Releasing the receiver counts with the call, so its end is added to the same effects.
  const IrProgram& program = state.program;
  state.callbackEffects.locations = newZeroWordList(state);
  state.keptCallbackEffects.locations = newZeroWordList(state);
  std::vector<Id<IrFunction>> called;
  for (const IrCallback& callback : program.callbacks) {
    bool isKeptCallback = isKept(state, callback);
    for (const IrImplementation& receiver : program.implementations) {
      Id<IrFunction> function = functionForSlot(program, receiver, callback.function);
      if (!function) continue;
      called.push_back(function);
      // A copy, so that adding the release of the receiver leaves the stored result of the
      // function as it is.
      FunctionEffects effects = functionEffects(state, function);
      for (Id<IrFunction> ending : releaseCallees(state, receiver.type)) {
        mergeEffects(effects, functionEffects(state, ending));
      }
      mergeEffects(state.callbackEffects, effects);
      if (isKeptCallback) mergeEffects(state.keptCallbackEffects, effects);
    }
  }
  markCallees(state, std::move(called), state.mayRunInCallback);
  // summarizeTasks has to run first, because it starts taskEffects with an empty list and would
  // drop what is merged here.
  mergeEffects(state.taskEffects, state.callbackEffects);
}

// Sums up what a caller from outside can cause: the callbacks, the exported functions and the
// release of the results that they hand out.
void summarizeExports(AnalysisState& state) {
  state.outsideEffects = state.callbackEffects;
  for (Id<IrFunction> function : state.program.exportedFunctions) {
    mergeEffects(state.outsideEffects, functionEffects(state, function));
    Id<Type> result = state.program.functions[function].resultType;
    if (!result) continue;
    for (Id<IrFunction> ending : releaseCallees(state, result)) {
      mergeEffects(state.outsideEffects, functionEffects(state, ending));
    }
  }
}

// Builds the way back from a part to the structs and arrays that have it as a part. For an array
// of records, the record's entry lists the array type.
void findHolders(AnalysisState& state) {
  // The first types stand for kinds and have no parts.
  for (Id<Type> type{int32_t(TypeKind::Address) + 1}; type.index < state.context.types.size();
       type.index++) {
    if (!isStructOrArrayType(state, type)) continue;
    forEachPart(state.context, type, [&](Id<Type> part) {
      if (isStructOrArrayType(state, part)) state.holders[part].push_back(type);
    });
  }
}

/// What earlier builds found out about functions whose bodies are missing here.
void addKnownEffects(AnalysisState& state) {
  // Has to run after summarizeFunctions, which creates the entries of ownEffects, and before the
  // first call of functionEffects, whose results are kept and would lack these flags.
  const IrProgram& program = state.program;
  const CompilationContext& context = state.context;
  auto add = [&](Id<IrFunction> function, Id<Function> source) {
    // A function with blocks was summarized from its own nodes, so only those without any take
    // over the known flag.
    if (!function || !source || !program.functions[function].blocks.empty()) return;
    if (context.functions[source].runsTasks) state.ownEffects[function].flags |= mayRunTasks;
  };
  for (const auto& entry : program.functionBySource) {
    add(entry.value, entry.key);
    state.startsTasks |= context.functions[entry.key].startsTasks;
  }
  for (Id<IrFunction> id : program.functions.ids()) {
    const IrFunction& function = program.functions[id];
    // Constructors are found here through the record that they return, and the flag comes from the
    // constructor of its declaration.
    if (function.kind != IrFunctionKind::Constructor || !function.resultType) continue;
    Id<Declaration> record = context.types[function.resultType].declaration;
    if (record) add(id, context.declarations[record].constructor);
  }
  for (const IrRecord& record : program.records) {
    add(record.destroy, context.declarations[record.declaration].destructor);
  }
}

}  // namespace

// The steps build on each other: groups, then the effects of single functions, then known effects,
// and only then the sums that ask for merged results. Callbacks come after tasks, and exports
// start from the effects of the callbacks.
void buildFunctionSummaries(AnalysisState& state) {
  std::vector<Id<IrFunction>> registered;
  findHolders(state);
  findFixedFunctions(state, registered);
  summarizeFunctions(state);
  if (state.context.separateCompilation) addKnownEffects(state);
  summarizeTasks(state, registered);
  summarizeCallbacks(state);
  summarizeExports(state);
  state.lacksBodies = std::ranges::any_of(state.program.functions, [&](const IrFunction& function) {
    return function.blocks.empty() && !isBuiltinModule(state.context, function.module);
  });
}

// Only turns facts on, so it can be called repeatedly while effects are being gathered.
void addFlags(FunctionEffects& effects, int flags) {
  effects.isOpaque |= (flags & mayWriteAnything) != 0;
  effects.runsTasks |= (flags & mayRunTasks) != 0;
  effects.leavesProgram |= (flags & mayLeaveProgram) != 0;
}

// Tells whether other code of the program can run during a call with these effects. Leaving the
// program matters only if foreign code has a way back in; running tasks matters only if the
// current function may itself run in a task or a callback.
bool meetsOthers(const AnalysisState& state, const FunctionEffects& effects) {
  Id<IrFunction> function = state.currentFunction;
  return (effects.leavesProgram && state.hasExportedEntries) ||
         (effects.runsTasks && (state.mayRunInTask[function] || state.mayRunInCallback[function]));
}

// Computed on first use and then kept. The search starts with an empty order, so the function
// asked for is number 0, no earlier one can exist, and its result is stored when the search
// returns. Everything reached on the way gets its result too.
const FunctionEffects& functionEffects(AnalysisState& state, Id<IrFunction> function) {
  if (!state.effectsOf[function]) {
    EffectSearch search{state};
    followCallees(search, function);
  }
  return state.effects[state.effectsOf[function]];
}

// Returns the flags of one node and appends locations and callees without removing duplicates;
// summarizeFunctions sorts the callees later. With the view from outside, writes that a caller
// cannot notice are left out.
int summarizeNodeEffects(AnalysisState& state, Id<IrNode> id,
                         std::vector<AbstractLocation>& locations,
                         std::vector<Id<IrFunction>>& callees, EffectView view) {
  const IrProgram& program = state.program;
  const IrNode& node = program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(program, id);
  switch (node.kind) {
    case IrNodeKind::Store: {
      // A store into a variable of this function ends with the call, so it is no effect for
      // callers.
      if (view == EffectView::FromOutside && isInOwnVariable(state, operands[0])) return 0;
      Id<Type> type = currentLocalType(state, operands[1]);
      bool isUnknown = valueLocations(state, operands[0], locations, view);
      // Storing a whole struct or array replaces all that is in it, so the location of the whole
      // value is added to that of the place.
      if (isStructOrArrayType(state, type)) locations.push_back(wholeValueLocation(state, type));
      return isUnknown ? mayWriteAnything : 0;
    }
    case IrNodeKind::Release: {
      Id<Type> type = currentLocalType(state, operands[0]);
      return releaseMayWriteAnything(state, type, callees) ? mayWriteAnything : 0;
    }
    case IrNodeKind::Call: callees.push_back({node.target}); return 0;
    case IrNodeKind::CallSlot: {
      // The target of the node is the position of the slot. Slot 2 of an interface that starts at
      // group 5 is group 7, which holds the functions of all known implementations.
      if (const Id<IrInterface>* interface = program.interfaceByType.find(node.type)) {
        callees.push_back(groupCallee(state, state.slotGroups[*interface] + node.target));
      }
      return isOpenInterface(state, node.type) ? mayWriteAnything : 0;
    }
    case IrNodeKind::CallValue: {
      callees.push_back(groupCallee(state, handlerGroup));
      // The handler group covers the functions whose address this program takes. With separate
      // compilation, a value that belongs to a library declaration may hold some other function,
      // so it may write anything.
      Id<Declaration> owner = state.context.functions[{node.target}].owner;
      return state.context.separateCompilation && isLibraryDeclaration(state.context, owner)
                 ? mayWriteAnything
                 : 0;
    }
    case IrNodeKind::CallForeign: {
      int effect = classifyDeclaredCall(state, program.declaredFunctions[{node.target}]);
      // Foreign code can write through the addresses that it is given, so each address operand
      // adds its target. Other operands add nothing.
      for (Id<IrLocal> operand : operands) {
        if (analysisTypeKind(state, currentLocalType(state, operand)) != TypeKind::Address)
          continue;
        if (valueLocations(state, operand, locations, view)) effect |= mayWriteAnything;
      }
      return effect;
    }
    case IrNodeKind::Unused: return mayRunTasks;
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Compare:
      // Comparing or combining values that contain structs can run the helpers of records, and the
      // group stands for all of them.
      if (!operands.empty() &&
          containsStructType(state.context, currentLocalType(state, operands[0]))) {
        callees.push_back(groupCallee(state, typeHelperGroup));
      }
      return 0;
    case IrNodeKind::ElementAddress:
      // Finding an element by a key with its own comparison calls helpers of records, although the
      // node itself only yields an address.
      if (hasOwnKeyComparison(state.context, node.type)) {
        callees.push_back(groupCallee(state, typeHelperGroup));
      }
      return 0;
    case IrNodeKind::Builtin: return operationEffect(state, id, locations, callees, view);
    default: return 0;
  }
}

// Appends the locations that an address may point to. True means that the target is unknown and
// the caller has to assume that anything is written; false with nothing appended means that the
// write does not matter in this view.
bool valueLocations(const AnalysisState& state, Id<IrLocal> local,
                    std::vector<AbstractLocation>& locations, EffectView view) {
  // A parameter can point to any value of its type, so the whole value location is used for
  // structs and arrays. For an address of a plain value such as a number there is no location that
  // would cover it, hence true.
  if (isParameter(state, local)) {
    Id<Type> type = currentLocalType(state, local);
    if (analysisTypeKind(state, type) != TypeKind::Address) return true;
    Id<Type> target = componentType(state, type);
    if (!isStructOrArrayType(state, target)) return true;
    locations.push_back(wholeValueLocation(state, target));
    return false;
  }
  Id<IrNode> definition = findSoleDefinition(state, local);
  if (!definition) return true;
  const IrNode& node = state.program.nodes[definition];
  switch (node.kind) {
    case IrNodeKind::LocalAddress: return false;
    case IrNodeKind::ElementAddress: locations.push_back(elementLocation(node.type)); return false;
    case IrNodeKind::FieldAddress: break;
    case IrNodeKind::Builtin:
      // The entry of a map is an element of the map in operand 0. Results of other builtins are
      // not followed.
      if (node.builtin != BuiltinOperation::MapEntry) return true;
      locations.push_back(
          elementLocation(currentLocalType(state, irOperand(state.program, definition, 0))));
      return false;
    default: return true;
  }
  Id<IrLocal> base = irOperand(state.program, definition, 0);
  bool isOutside = view == EffectView::FromOutside;
  // Local 0 of such a constructor is the object being filled, which callers have not seen yet. The
  // same goes for an object that was allocated in this function, checked next.
  if (isOutside && state.fillsNewObject[state.currentFunction] && base.index == 0) return false;
  if (isOutside && !isParameter(state, base)) {
    Id<IrNode> origin = findSoleDefinition(state, base);
    if (origin && state.program.nodes[origin].kind == IrNodeKind::Allocate) return false;
  }
  Id<Type> type = currentLocalType(state, base);
  locations.push_back(fieldLocation(state, type, node.target));
  // A negative target stands for no single field, so every member is added besides the location
  // itself. With members at positions 0 and 1 and a target of -1, three locations are appended.
  if (node.target < 0) {
    Id<Type> record =
        analysisTypeKind(state, type) == TypeKind::Address ? componentType(state, type) : type;
    Id<Declaration> declaration = state.context.types[record].declaration;
    for (Id<Member> member : state.context.declarations[declaration].members) {
      locations.push_back(fieldLocation(state, type, state.context.members[member].position));
    }
  }
  return false;
}

// Lists the functions that releasing a value of the type may call directly, without duplicates,
// and records in releaseEffectMemo whether anything else may happen. Both memos are filled
// together, so a type found in the first has its answer in the second.
const std::vector<Id<IrFunction>>& releaseCallees(AnalysisState& state, Id<Type> type) {
  if (const std::vector<Id<IrFunction>>* known = state.releaseCalleeMemo.find(type)) return *known;
  // The entry stands before the parts are visited, so that types that reach themselves end.
  state.releaseCalleeMemo.add(type, {});
  // The flag starts as false and gets its final value only after all parts were visited.
  state.releaseEffectMemo.add(type, false);
  std::vector<Id<IrFunction>> callees;
  bool isOpaque = false;
  auto addPart = [&](Id<Type> part) {
    for (Id<IrFunction> callee : releaseCallees(state, part)) addFunction(callees, callee);
    isOpaque |= state.releaseEffectMemo.valueOr(part, false);
  };
  const Type row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::Reference:
      if (const Id<IrRecord>* record = state.program.recordByType.find(type)) {
        addFunction(callees, state.program.records[*record].destroy);
      }
      break;
    case TypeKind::Interface:
      // Any implementing type may be the actual value, so the release of each one that can stand
      // behind the interface is added.
      for (const IrImplementation& implementation : state.program.implementations) {
        if (canStandBehind(state.context, state.program, implementation,
                           state.program.interfaceByType.valueOr(type, {}))) {
          addPart(implementation.type);
        }
      }
      isOpaque |= isOpenInterface(state, type);
      break;
    // What happens at the end of a registration is not followed, so it may write anything. An
    // address, in the next case, releases nothing.
    case TypeKind::Registration: isOpaque = true; break;
    case TypeKind::Address: break;
    default: forEachPart(state.context, type, addPart);
  }
  state.releaseEffectMemo[type] = isOpaque;
  return state.releaseCalleeMemo[type] = std::move(callees);
}

// Slots and functions of a row share their positions. None comes back if the row has no interface,
// if the interface lacks the slot, or if the row has no function there.
Id<IrFunction> functionForSlot(const IrProgram& program, const IrImplementation& row,
                               Id<Function> slot) {
  if (!row.interface) return {};
  const std::vector<Id<Function>>& slots = program.interfaces[row.interface].slots;
  auto found = std::find(slots.begin(), slots.end(), slot);
  return found == slots.end() ? Id<IrFunction>{} : row.functions.at(size_t(found - slots.begin()));
}

bool canStandBehind(const CompilationContext& context, const IrProgram& program,
                    const IrImplementation& row, Id<IrInterface> interface) {
  // Settles all cases in which one side is none or both are the same. Two nones match, while a
  // none and an interface do not; only two different interfaces go on to the check of parents.
  if (!row.interface || !interface || row.interface == interface) return row.interface == interface;
  return anyParentInherits(context, program.interfaces[row.interface].declaration,
                           program.interfaces[interface].declaration);
}

// With separate compilation, an interface of a library can have implementations that this program
// does not know, so its slot groups may be incomplete. A none type gives false.
bool isOpenInterface(const AnalysisState& state, Id<Type> type) {
  return state.context.separateCompilation && type &&
         analysisTypeKind(state, type) == TypeKind::Interface &&
         isLibraryDeclaration(state.context, state.context.types[type].declaration);
}

}  // namespace rung
