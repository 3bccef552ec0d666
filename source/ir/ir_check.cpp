#include "ir/ir_check.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "ir/reachable_types.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"
#include "support/side_column.h"

namespace rung {
namespace {

constexpr int maximumDepth = 12;

struct IrCheckState {
  explicit IrCheckState(AnalysisState& state)
      : analysis(state), reachable{state.context, state.program, false} {}

  AnalysisState& analysis;
  /// The function calls, directly or through others, one that has no body here.
  SideColumn<IrFunction, bool> reachesBodyless{};
  ReachableTypes reachable;
  /// The function calls, directly or through others, code that does not belong to its unit. Filled
  /// when it is first asked for.
  SideColumn<IrFunction, bool> leavesUnit{};
  /// Of the current function, see `isOwnVariable`.
  Map<Id<IrLocal>, bool> ownVariables{};
};

/// Where an address comes from.
struct Origin {
  std::vector<Id<IrLocal>> containers;  // lists and maps into whose elements it points
  std::vector<Id<IrLocal>> owners;      // objects that own the storage, those containers included
};

/// Where the nodes that make an address begin.
struct OriginStart {
  int32_t position = -1;   // within the call's block; -1: nothing to follow
  bool isOutside = false;  // one of them stands in another block
};

/// What a stretch of code may do.
struct Effects {
  FunctionEffects callees;
  std::vector<AbstractLocation> locations{};
  std::vector<Id<IrFunction>> functions{};  // that the code calls itself
};

void addOnce(auto& list, auto value) {
  if (std::find(list.begin(), list.end(), value) == list.end()) list.push_back(value);
}

OriginStart traceReferenceOrigin(IrCheckState& state, Id<IrLocal> value, int32_t block,
                                 Origin& origin) {
  const AnalysisState& analysis = state.analysis;
  if (isParameter(analysis, value)) return {};
  Id<IrNode> definition = findSoleDefinition(analysis, value);
  if (!definition) return {};
  const IrNode& node = analysis.program.nodes[definition];
  OriginStart start{analysis.nodePosition[definition], analysis.nodeBlock[definition] != block};
  auto followOperand = [&] {
    OriginStart inner =
        traceReferenceOrigin(state, irOperand(analysis.program, definition, 0), block, origin);
    start.isOutside |= inner.isOutside;
    if (inner.position >= 0) start.position = std::min(start.position, inner.position);
    return start;
  };
  if (node.kind == IrNodeKind::Copy) return followOperand();
  if (node.kind != IrNodeKind::ElementAddress && node.kind != IrNodeKind::FieldAddress) return {};
  Id<IrLocal> base = irOperand(analysis.program, definition, 0);
  TypeKind kind = analysisTypeKind(analysis, currentLocalType(analysis, base));
  if (node.kind == IrNodeKind::ElementAddress) {
    if (kind != TypeKind::List && kind != TypeKind::Map) return followOperand();
    addOnce(origin.containers, base);
    addOnce(origin.owners, base);
    return start;
  }
  if (kind == TypeKind::Address) return followOperand();
  if (kind != TypeKind::Reference) return {};
  addOnce(origin.owners, base);
  return start;
}

bool reachesContainer(IrCheckState& state, Id<Type> from, Id<Type> container) {
  const Set<Id<Type>>& types = reachableTypes(state.reachable, from);
  return from == container || types.contains(container) || types.contains(anyType);
}

/// Whether a node, with all that it calls, gets hold of containers of the type and may change them.
bool mayChangeContainer(IrCheckState& state, Id<IrNode> id, Id<Type> container) {
  const AnalysisState& analysis = state.analysis;
  std::span<const Id<IrLocal>> operands = irOperands(analysis.program, id);
  switch (analysis.program.nodes[id].kind) {
    case IrNodeKind::Call:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
      return std::any_of(operands.begin(), operands.end(), [&](Id<IrLocal> operand) {
        return reachesContainer(state, currentLocalType(analysis, operand), container);
      });
    case IrNodeKind::CallValue: return true;
    case IrNodeKind::Builtin:
      return !operands.empty() && currentLocalType(analysis, operands[0]) == container;
    default: return false;
  }
}

/// While the code waits, foreign code can call back what it keeps; and in a callback, what it is
/// calling.
bool mayChangeInCallback(const IrCheckState& state, const Effects& effects, Id<Type> container) {
  if (!effects.callees.runsTasks) return false;
  const AnalysisState& analysis = state.analysis;
  if (analysis.lacksBodies && analysis.program.callbacks.size() > 0) return true;
  const int32_t* number = analysis.locationIndex.find(shapeLocation(container));
  const FunctionEffects& callbacks = analysis.mayRunInCallback[analysis.currentFunction]
                                         ? analysis.callbackEffects
                                         : analysis.keptCallbackEffects;
  return number != nullptr && testBit(callbacks.locations, *number);
}

Effects summarizeNodeRange(IrCheckState& state, std::span<const Id<IrNode>> nodes) {
  AnalysisState& analysis = state.analysis;
  Effects effects{{.locations = newZeroWordList(analysis)}};
  std::vector<Id<IrFunction>> callees;
  int flags = 0;
  for (Id<IrNode> node : nodes) {
    flags |=
        summarizeNodeEffects(analysis, node, effects.locations, callees, EffectView::FromInside);
  }
  effects.functions = callees;
  addFlags(effects.callees, flags);
  for (Id<IrFunction> callee : callees) {
    mergeEffects(effects.callees, functionEffects(analysis, callee));
    effects.callees.isOpaque |= state.reachesBodyless[callee];
  }
  if (effects.callees.runsTasks) {
    mergeEffects(effects.callees, analysis.callbackEffects);
    if (analysis.startsTasks) mergeEffects(effects.callees, analysis.taskEffects);
    // An error has the driver fetch the bodies that are missing.
    effects.callees.isOpaque |=
        analysis.lacksBodies && (analysis.startsTasks || analysis.program.callbacks.size() > 0);
  }
  return effects;
}

bool isLocationWritten(const IrCheckState& state, const Effects& effects,
                       AbstractLocation location) {
  if (std::find(effects.locations.begin(), effects.locations.end(), location) !=
      effects.locations.end()) {
    return true;
  }
  const int32_t* number = state.analysis.locationIndex.find(location);
  return number != nullptr && testBit(effects.callees.locations, *number);
}

bool referenceTargetSurvives(const IrCheckState& state, const Effects& effects, Id<IrLocal> address,
                             int depth);

/// The code cannot release the object that a local refers to.
bool valueSurvives(const IrCheckState& state, const Effects& effects, Id<IrLocal> value,
                   int depth) {
  const AnalysisState& analysis = state.analysis;
  if (depth > maximumDepth || !value) return false;
  if (isParameter(analysis, value)) return true;
  Id<IrNode> definition = findSoleDefinition(analysis, value);
  if (!definition) return false;
  const IrNode& node = analysis.program.nodes[definition];
  auto operand = [&] { return irOperand(analysis.program, definition, 0); };
  switch (node.kind) {
    // The function has a reference of its own.
    case IrNodeKind::Constant:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Allocate:
    case IrNodeKind::Call:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::ToInterface:
    case IrNodeKind::Wrap: return true;
    case IrNodeKind::Builtin: return node.integer == 0;
    case IrNodeKind::Copy:
    case IrNodeKind::Payload: return valueSurvives(state, effects, operand(), depth + 1);
    case IrNodeKind::Field:
      return !effects.callees.isOpaque &&
             !isLocationWritten(
                 state, effects,
                 fieldLocation(analysis, currentLocalType(analysis, operand()), node.target)) &&
             valueSurvives(state, effects, operand(), depth + 1);
    case IrNodeKind::Load: return referenceTargetSurvives(state, effects, operand(), depth + 1);
    default: return false;
  }
}

/// The code cannot write the place at an address, nor release the object that holds it.
bool referenceTargetSurvives(const IrCheckState& state, const Effects& effects, Id<IrLocal> address,
                             int depth) {
  const AnalysisState& analysis = state.analysis;
  if (depth > maximumDepth || !address || effects.callees.isOpaque) return false;
  if (isParameter(analysis, address)) {
    Id<Type> type = currentLocalType(analysis, address);
    return analysisTypeKind(analysis, type) == TypeKind::Address &&
           std::ranges::none_of(replacementLocations(analysis, componentType(analysis, type)),
                                [&](AbstractLocation location) {
                                  return isLocationWritten(state, effects, location);
                                });
  }
  Id<IrNode> definition = findSoleDefinition(analysis, address);
  if (!definition) return false;
  const IrNode& node = analysis.program.nodes[definition];
  if (node.kind == IrNodeKind::LocalAddress) return true;
  bool isField = node.kind == IrNodeKind::FieldAddress && node.target >= 0;
  if (!isField && node.kind != IrNodeKind::ElementAddress) return false;
  Id<IrLocal> base = irOperand(analysis.program, definition, 0);
  Id<Type> baseType = currentLocalType(analysis, base);
  if (isField) {
    if (isLocationWritten(state, effects, fieldLocation(analysis, baseType, node.target))) {
      return false;
    }
  } else if (isLocationWritten(state, effects, elementLocation(node.type)) ||
             isLocationWritten(state, effects, shapeLocation(node.type))) {
    return false;
  }
  return analysisTypeKind(analysis, baseType) == TypeKind::Address
             ? referenceTargetSurvives(state, effects, base, depth + 1)
             : valueSurvives(state, effects, base, depth + 1);
}

/// The value comes with a reference that nobody else releases.
bool givesOwnReference(const AnalysisState& analysis, Id<IrNode> id) {
  const IrNode& node = analysis.program.nodes[id];
  switch (node.kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Default:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Allocate:
    case IrNodeKind::Call: return true;
    case IrNodeKind::Copy: {
      Id<IrLocal> source = irOperand(analysis.program, id, 0);
      Id<IrNode> definition = findSoleDefinition(analysis, source);
      return definition && !isParameter(analysis, source) &&
             analysis.program.nodes[definition].kind != IrNodeKind::Copy &&
             analysis.localUses[size_t(source.index)].size() == 1 &&
             givesOwnReference(analysis, definition);
    }
    default: return false;
  }
}

/// Whatever the variable holds is kept by a reference of its own until the variable gets another
/// value, which only its function gives it.
bool isOwnVariable(IrCheckState& state, Id<IrLocal> local) {
  if (const bool* known = state.ownVariables.find(local)) return *known;
  const AnalysisState& analysis = state.analysis;
  auto place = size_t(local.index);
  bool isOwn =
      !isParameter(analysis, local) &&
      std::ranges::all_of(analysis.localDefinitions[place],
                          [&](Id<IrNode> id) { return givesOwnReference(analysis, id); }) &&
      std::ranges::none_of(analysis.localUses[place], [&](Id<IrNode> id) {
        return analysis.program.nodes[id].kind == IrNodeKind::LocalAddress;
      });
  state.ownVariables.add(local, isOwn);
  return isOwn;
}

bool isWritten(const AnalysisState& analysis, std::span<const Id<IrNode>> code, Id<IrLocal> local) {
  return std::ranges::any_of(
      code, [&](Id<IrNode> id) { return analysis.program.nodes[id].destination == local; });
}

bool isCheckedCall(const IrNode& node) {
  switch (node.kind) {
    case IrNodeKind::Call:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::CallValue: return true;
    case IrNodeKind::Builtin:
      return node.builtin == BuiltinOperation::TaskStart ||
             node.builtin == BuiltinOperation::LoopRun;
    default: return false;
  }
}

Id<IrNode> newSingleOperandNode(IrProgram& program, IrNodeKind kind, Id<IrLocal> operand,
                                SourceLocation location) {
  Id<IrNode> node = newIrNode(program, kind, {}, location);
  setIrOperands(program, node, std::span(&operand, 1));
  return node;
}

bool isOfOtherUnit(const IrCheckState& state, Id<IrFunction> caller, Id<IrFunction> callee) {
  const AnalysisState& analysis = state.analysis;
  // Groups of functions: those that have an interface, those that handle events.
  if (callee.index >= analysis.program.functions.size()) return true;
  Id<Module> from = analysis.program.functions[caller].module;
  Id<Module> to = analysis.program.functions[callee].module;
  return from != to && !isSamePackage(analysis.context, from, to) &&
         !isBuiltinModule(analysis.context, to);
}

/// Marks what calls a marked function, and its callers in turn.
void markCallers(const AnalysisState& analysis, SideColumn<IrFunction, bool>& marked) {
  SideColumn<IrFunction, std::vector<Id<IrFunction>>> callers(marked.size(), {});
  std::vector<Id<IrFunction>> pending;
  for (Id<IrFunction> id : analysis.functionCallees.ids()) {
    for (Id<IrFunction> callee : analysis.functionCallees[id]) callers[callee].push_back(id);
    if (marked[id]) pending.push_back(id);
  }
  while (!pending.empty()) {
    Id<IrFunction> callee = pending.back();
    pending.pop_back();
    for (Id<IrFunction> caller : callers[callee]) {
      if (!std::exchange(marked[caller], true)) pending.push_back(caller);
    }
  }
}

void findCallsOfOtherUnits(IrCheckState& state) {
  const AnalysisState& analysis = state.analysis;
  state.leavesUnit.growTo(analysis.functionCallees.size(), false);
  for (Id<IrFunction> id : analysis.program.functions.ids()) {
    state.leavesUnit[id] = std::ranges::any_of(
        analysis.functionCallees[id],
        [&](Id<IrFunction> callee) { return isOfOtherUnit(state, id, callee); });
  }
  markCallers(analysis, state.leavesUnit);
}

/// Whether other units decide if the code may change a container: those that it calls, and those
/// that start tasks.
bool othersMayChangeContainers(IrCheckState& state, std::span<const Id<IrNode>> range,
                               const Effects& effects, const Origin& origin) {
  if (effects.callees.runsTasks) return true;
  const AnalysisState& analysis = state.analysis;
  bool canReach = std::ranges::any_of(range, [&](Id<IrNode> id) {
    return std::ranges::any_of(origin.containers,
                               [&](Id<IrLocal> container) {
                                 return mayChangeContainer(state, id,
                                                           currentLocalType(analysis, container));
                               }) ||
           std::ranges::any_of(irOperands(analysis.program, id), [&](Id<IrLocal> operand) {
             return reachableTypes(state.reachable, currentLocalType(analysis, operand))
                 .contains(furtherTypes);
           });
  });
  if (!canReach) return false;
  if (state.leavesUnit.size() == 0) findCallsOfOtherUnits(state);
  return std::ranges::any_of(effects.functions, [&](Id<IrFunction> callee) {
    return state.leavesUnit[callee] || isOfOtherUnit(state, analysis.currentFunction, callee);
  });
}

/// Whether others may find the call at work on an element of a container that they change, though
/// the check sees no fault: outside code calls back or calls an exported function, or the rest of
/// the program goes on beside a callback. That shows when it happens.
bool needsHold(const IrCheckState& state, const Effects& effects, Id<Type> container) {
  const AnalysisState& analysis = state.analysis;
  const FunctionEffects& callees = effects.callees;
  if (!callees.runsTasks && !callees.leavesProgram && !callees.isOpaque) return false;
  Id<IrFunction> function = analysis.currentFunction;
  if (analysis.context.separateCompilation) {
    // Packages get to programs with callbacks.
    return analysis.hasExportedEntries ||
           isPackageModule(analysis.context, analysis.program.functions[function].module);
  }
  const int32_t* number = analysis.locationIndex.find(shapeLocation(container));
  if (!analysis.hasExportedEntries || number == nullptr) return false;
  if (testBit(analysis.outsideEffects.locations, *number)) return true;
  // The rest of the program goes on beside a callback, and while a task waits.
  if (analysis.mayRunInCallback[function]) return true;
  bool tasksRun = callees.runsTasks || analysis.outsideEffects.runsTasks;
  return tasksRun &&
         (analysis.mayRunInTask[function] || testBit(analysis.taskEffects.locations, *number));
}

/// What a call needs that works on a field or an element in place.
struct CallCare {
  std::vector<Id<IrLocal>> owners{};      // objects that have to be kept alive while it runs
  std::vector<Id<IrLocal>> containers{};  // that nobody may change meanwhile
};

bool takesCallback(const AnalysisState& analysis, const DeclaredFunction& function) {
  const CompilationContext& context = analysis.context;
  return std::ranges::any_of(context.functions[function.function].parameters,
                             [&](Id<Parameter> parameter) {
                               return isCallbackType(context, context.parameters[parameter].type);
                             });
}

/// Whether foreign code works on the elements of the lists that it gets. Scripts that await
/// something or call back have a copy.
bool worksOnElements(const AnalysisState& analysis, const IrNode& call, const Effects& effects) {
  const DeclaredFunction& function = analysis.program.declaredFunctions[{call.target}];
  bool isScript =
      analysis.program.libraries[function.library].libraryClass == ForeignLibraryClass::Host;
  return effects.callees.leavesProgram && !effects.callees.runsTasks &&
         !(isScript && takesCallback(analysis, function));
}

/// Foreign code and the calls of parallel loops, which run on other threads, work on the elements
/// of whole lists.
void holdArguments(IrCheckState& state, Id<IrNode> call, CallCare& care) {
  const AnalysisState& analysis = state.analysis;
  const IrNode& node = analysis.program.nodes[call];
  bool isForeign = node.kind == IrNodeKind::CallForeign;
  bool isLoop = node.kind == IrNodeKind::Builtin && node.builtin == BuiltinOperation::LoopRun;
  if (!isForeign && !isLoop) return;
  auto isList = [&](Id<IrLocal> operand) {
    return analysisTypeKind(analysis, currentLocalType(analysis, operand)) == TypeKind::List;
  };
  std::span<const Id<IrLocal>> operands = irOperands(analysis.program, call);
  if (std::ranges::none_of(operands, isList)) return;
  Effects effects = summarizeNodeRange(state, {&call, 1});
  if (isForeign && !worksOnElements(analysis, node, effects)) return;
  for (Id<IrLocal> operand : operands) {
    if (isList(operand) && needsHold(state, effects, currentLocalType(analysis, operand))) {
      addOnce(care.containers, operand);
    }
  }
}

/// The nodes up to a call from the first one that makes its addresses. All of the function when one
/// of them stands in another block.
std::vector<Id<IrNode>> nodesUpToCall(const AnalysisState& analysis, int32_t block,
                                      OriginStart start, int32_t position) {
  const std::vector<Id<IrNode>>& nodes =
      irBlockNodes(analysis.program, analysis.currentFunction, block);
  if (!start.isOutside) return {nodes.begin() + start.position, nodes.begin() + position + 1};
  std::vector<Id<IrNode>> result;
  for (Id<IrBlock> id : analysis.program.functions[analysis.currentFunction].blocks) {
    const std::vector<Id<IrNode>>& all = analysis.program.blocks[id].nodes;
    result.insert(result.end(), all.begin(), all.end());
  }
  return result;
}

/// Whether the code, or what runs while it waits, may add elements to containers of the type or
/// remove them.
bool mayChangeMeanwhile(IrCheckState& state, std::span<const Id<IrNode>> code,
                        const Effects& effects, Id<Type> type) {
  const AnalysisState& analysis = state.analysis;
  bool runsTasks = effects.callees.runsTasks;
  // The rest of the program goes on beside a task that waits.
  bool isChangedByRest = runsTasks && analysis.mayRunInTask[analysis.currentFunction] &&
                         analysis.locationIndex.find(shapeLocation(type)) != nullptr;
  if (!effects.callees.isOpaque && !isChangedByRest &&
      !isLocationWritten(state, effects, shapeLocation(type))) {
    return false;
  }
  // Tasks that run meanwhile may hold any container.
  return (runsTasks && analysis.startsTasks) || mayChangeInCallback(state, effects, type) ||
         std::ranges::any_of(code,
                             [&](Id<IrNode> id) { return mayChangeContainer(state, id, type); });
}

void reportChange(const IrCheckState& state, SourceLocation call, const Effects& effects,
                  Id<Type> type) {
  const CompilationContext& context = state.analysis.context;
  Id<Diagnostic> error =
      reportError(context.diagnostics, call,
                  joinTexts("this call works on an element of a ", typeName(context, type),
                            " and may add elements to such a container or remove them"));
  if (mayChangeInCallback(state, effects, type)) {
    addHelp(context.diagnostics, error,
            "foreign code may call back while it waits, and that changes such a container");
  }
  addNote(context.diagnostics, error,
          "copy the element into a local, call the function on it, and store it back; references "
          "as elements, such as [&Item], need no copy");
}

/// Checks the node at a position of a block.
CallCare checkIrCall(IrCheckState& state, int32_t block, int32_t position) {
  AnalysisState& analysis = state.analysis;
  IrProgram& program = analysis.program;
  Id<IrNode> call = irBlockNodes(program, analysis.currentFunction, block)[size_t(position)];
  const IrNode& node = program.nodes[call];
  if (!isCheckedCall(node)) return {};
  CallCare care;
  holdArguments(state, call, care);
  Origin origin;
  OriginStart start{position, false};
  for (Id<IrLocal> operand : irOperands(program, call)) {
    if (analysisTypeKind(analysis, currentLocalType(analysis, operand)) != TypeKind::Address) {
      continue;
    }
    OriginStart own = traceReferenceOrigin(state, operand, block, origin);
    start.isOutside |= own.isOutside;
    if (own.position >= 0) start.position = std::min(start.position, own.position);
  }
  if (origin.owners.empty()) return care;
  if (node.kind == IrNodeKind::CallValue || node.kind == IrNodeKind::Builtin) {
    reportError(analysis.context.diagnostics, node.location,
                "a field or element cannot be passed in place to a handler or a task");
    return {};
  }

  std::vector<Id<IrNode>> range = nodesUpToCall(analysis, block, start, position);
  Effects effects = summarizeNodeRange(state, range);
  for (Id<IrLocal> container : origin.containers) {
    Id<Type> type = currentLocalType(analysis, container);
    if (mayChangeMeanwhile(state, range, effects, type)) {
      reportChange(state, node.location, effects, type);
      return {};
    }
    if (needsHold(state, effects, type)) addOnce(care.containers, container);
  }

  if (analysis.context.separateCompilation) {
    Id<Module> module = program.functions[analysis.currentFunction].module;
    if (!origin.containers.empty() && isPackageModule(analysis.context, module) &&
        othersMayChangeContainers(state, range, effects, origin)) {
      analysis.context.records.dependentModules.add(module);
    }
    // The code stays when that of the units changes which it calls.
    effects.callees.isOpaque = true;
  }
  effects.callees.isOpaque |= meetsOthers(analysis, effects.callees);

  for (Id<IrLocal> owner : origin.owners) {
    if (valueSurvives(state, effects, owner, 0) ||
        (isOwnVariable(state, owner) && !isWritten(analysis, range, owner))) {
      continue;
    }
    care.owners.push_back(owner);
  }
  return care;
}

Id<IrNode> newOperation(IrProgram& program, BuiltinOperation operation, Id<IrLocal> operand,
                        SourceLocation location) {
  Id<IrNode> node = newSingleOperandNode(program, IrNodeKind::Builtin, operand, location);
  program.nodes[node].builtin = operation;
  return node;
}

/// Checks every node of a block and puts around the calls what they need.
void checkBlock(IrCheckState& state, int32_t block) {
  IrProgram& program = state.analysis.program;
  std::vector<Id<IrNode>>& nodes = irBlockNodes(program, state.analysis.currentFunction, block);
  std::vector<std::pair<size_t, CallCare>> calls;
  for (size_t i = 0; i < nodes.size(); i++) {
    CallCare care = checkIrCall(state, block, int32_t(i));
    if (!care.owners.empty() || !care.containers.empty()) calls.push_back({i, std::move(care)});
  }
  if (calls.empty()) return;
  std::vector<Id<IrNode>> result;
  size_t next = 0;
  for (const auto& [position, care] : calls) {
    SourceLocation location = program.nodes[nodes[position]].location;
    result.insert(result.end(), nodes.begin() + std::ptrdiff_t(next),
                  nodes.begin() + std::ptrdiff_t(position));
    for (Id<IrLocal> owner : care.owners) {
      result.push_back(newSingleOperandNode(program, IrNodeKind::Retain, owner, location));
    }
    std::vector<Id<IrLocal>> held;
    for (Id<IrLocal> container : care.containers) {
      held.push_back(addIrLocal(program, state.analysis.currentFunction, intType, {}));
      result.push_back(newOperation(program, BuiltinOperation::ElementsHold, container, location));
      program.nodes[result.back()].destination = held.back();
      program.nodes[result.back()].type = intType;
    }
    result.push_back(nodes[position]);
    if (!held.empty()) {  // the end of the first one ends them all
      result.push_back(
          newOperation(program, BuiltinOperation::ElementsRelease, held.front(), location));
    }
    for (Id<IrLocal> owner : care.owners) {
      result.push_back(newSingleOperandNode(program, IrNodeKind::Release, owner, location));
    }
    next = position + 1;
  }
  result.insert(result.end(), nodes.begin() + std::ptrdiff_t(next), nodes.end());
  nodes = std::move(result);
}

void findBodylessCalls(IrCheckState& state) {
  const AnalysisState& analysis = state.analysis;
  state.reachesBodyless.growTo(analysis.functionCallees.size(), false);
  for (Id<IrFunction> id : analysis.program.functions.ids()) {
    state.reachesBodyless[id] = analysis.program.functions[id].blocks.empty();
  }
  markCallers(analysis, state.reachesBodyless);
}

}  // namespace

void checkIr(AnalysisState& analysis) {
  buildFunctionSummaries(analysis);
  IrCheckState state(analysis);
  findBodylessCalls(state);
  for (Id<IrFunction> id : analysis.program.functions.ids()) {
    size_t blockCount = analysis.program.functions[id].blocks.size();
    if (blockCount == 0) continue;
    buildDefUseLists(analysis, id);
    placeNodes(analysis, id);
    state.ownVariables.clear();
    for (int32_t block = 0; block < int32_t(blockCount); block++) checkBlock(state, block);
  }
  if (!analysis.context.separateCompilation) return;
  for (const auto& entry : analysis.program.functionBySource) {
    Function& function = analysis.context.functions[entry.key];
    if (!function.mayLackBody) {
      function.runsTasks = functionEffects(analysis, entry.value).runsTasks;
    }
  }
}

}  // namespace rung
