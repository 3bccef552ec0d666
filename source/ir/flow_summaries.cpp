#include "ir/flow_summaries.h"

#include <algorithm>
#include <charconv>

#include "ir/function_summaries.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr int maximumPasses = 64;
constexpr int maximumAddressSteps = 8;

bool isManagedType(FlowState& state, Id<Type> type) {
  if (!type) return false;
  if (const bool* known = state.managedTypes.find(type)) return *known;
  // A type that reaches itself counts as not managed there.
  state.managedTypes.add(type, false);
  const Type& row = state.context.types[type];
  bool isManaged = false;
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Registration:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Weak:
    case TypeKind::Pool: isManaged = true; break;
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome: isManaged = isManagedType(state, row.first); break;
    case TypeKind::Struct:
      for (Id<Member> member : state.context.declarations[row.declaration].members) {
        isManaged = isManaged || isManagedType(state, state.context.members[member].type);
      }
      break;
    default: break;
  }
  return state.managedTypes[type] = isManaged;
}

bool isSharedReferenceType(const FlowState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Registration:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Pool: return true;
    case TypeKind::Nullable:
      return isManagedKind(state.context, row.first) && isSharedReferenceType(state, row.first);
    default: return false;
  }
}

FlowSummary& currentSummary(FlowState& state) { return state.summaries[state.function]; }

/// The value of a local that carries origins; null for none and for all others.
FlowValue* managedValue(FlowState& state, Id<IrLocal> local) {
  if (!local) return nullptr;
  FlowValue& value = state.values[size_t(local.index)];
  return value.isManaged ? &value : nullptr;
}

void merge(FlowState& state, OriginMask& to, OriginMask mask) {
  if ((mask & ~to) == 0) return;
  to |= mask;
  state.hasChanged = true;
}

void mergeSummary(FlowState& state, OriginMask& to, OriginMask mask) {
  if ((mask & ~to) == 0) return;
  to |= mask;
  state.summaryHasChanged = true;
}

void mergeReachOrigins(FlowState& state, Id<IrLocal> local, OriginMask mask) {
  if (FlowValue* value = managedValue(state, local)) merge(state, value->reach, mask);
}

OriginMask identityOrigins(FlowState& state, Id<IrLocal> local) {
  const FlowValue* value = managedValue(state, local);
  return value == nullptr ? 0 : value->identity;
}

OriginMask valueOrigins(FlowState& state, Id<IrLocal> local) {
  const FlowValue* value = managedValue(state, local);
  return value == nullptr ? 0 : value->identity | value->reach;
}

void setAddressedLocal(FlowState& state, FlowValue& value, Id<IrLocal> local) {
  if (std::exchange(value.addressedLocal, local) != local) state.hasChanged = true;
}

void markEscaped(FlowState& state, Id<IrLocal> local) {
  mergeSummary(state, currentSummary(state).escaped, identityOrigins(state, local));
}

void propagateReachToAddressed(FlowState& state, Id<IrLocal> local, OriginMask mask) {
  Id<IrLocal> next = state.values[size_t(local.index)].addressedLocal;
  for (int step = 0; step < maximumAddressSteps && next; step++) {
    mergeReachOrigins(state, next, mask);
    next = state.values[size_t(next.index)].addressedLocal;
  }
}

void mergeAliasedValues(FlowState& state, Id<IrLocal> first, Id<IrLocal> second) {
  FlowValue* a = managedValue(state, first);
  FlowValue* b = managedValue(state, second);
  if (a == nullptr || b == nullptr) return;
  for (OriginMask FlowValue::*mask :
       {&FlowValue::identity, &FlowValue::reach, &FlowValue::pointee}) {
    merge(state, a->*mask, b->*mask);
    merge(state, b->*mask, a->*mask);
  }
  if (!a->addressedLocal && b->addressedLocal) {
    a->addressedLocal = b->addressedLocal;
    a->isLocalAddress = b->isLocalAddress;
    state.hasChanged = true;
  }
}

void transferLoad(FlowState& state, Id<IrLocal> to, Id<IrLocal> from, bool throughPointee) {
  FlowValue* target = managedValue(state, to);
  FlowValue* source = managedValue(state, from);
  if (target == nullptr || source == nullptr) return;
  merge(state, target->identity, throughPointee ? source->pointee : source->reach);
  merge(state, target->reach, source->reach);
  merge(state, source->reach, target->reach);
  propagateReachToAddressed(state, from, target->reach);
}

/// Remembers what may now stand behind the parameters that `holder` comes from.
void storeIntoParameters(FlowState& state, OriginMask holder, OriginMask stored) {
  FlowSummary& summary = currentSummary(state);
  for (size_t i = 0; i < summary.storedIntoParameter.size(); i++) {
    if ((holder & (identityBit(i) | reachBit(i))) != 0) {
      mergeSummary(state, summary.storedIntoParameter[i], stored);
    }
  }
}

void transferStore(FlowState& state, Id<IrNode> node, Id<IrLocal> address, Id<IrLocal> value) {
  FlowValue* stored = managedValue(state, value);
  if (stored == nullptr) return;
  OriginMask origins = stored->identity | stored->reach;
  FlowValue* place = managedValue(state, address);
  if (place != nullptr && place->isLocalAddress) {
    merge(state, place->pointee, stored->identity);
    merge(state, place->reach, stored->reach);
    if (FlowValue* local = managedValue(state, place->addressedLocal)) {
      merge(state, local->identity, stored->identity);
      merge(state, local->reach, stored->reach);
      merge(state, stored->reach, local->reach);
    }
    return;
  }
  markEscaped(state, value);
  if (origins == 0 || place == nullptr) return;
  if ((origins & sharedCellOrigin) != 0 && place->identity != 0) state.sharedCellStores.add(node);
  merge(state, place->reach, origins);
  merge(state, place->pointee, origins);
  propagateReachToAddressed(state, address, origins);
  storeIntoParameters(state, place->identity, origins);
}

void recordModification(FlowState& state, Id<IrNode> node, OriginMask mask, Id<IrFunction> callee,
                        int calleeBit) {
  SourceLocation location = state.program.nodes[node].location;
  if ((mask & sharedCellOrigin) != 0) {
    state.sharedCellModifications.add(node, {.function = state.function,
                                             .location = location,
                                             .callee = callee,
                                             .calleeBit = calleeBit});
  }
  FlowSummary& summary = currentSummary(state);
  OriginMask added = mask & ~summary.modified;
  if (added == 0) return;
  summary.modified |= added;
  state.summaryHasChanged = true;
  for (int bit = 0; bit <= sharedCellBit; bit++) {
    if ((added >> bit & 1) == 0) continue;
    state.modificationSites.add({state.function, bit},
                                {.location = location, .callee = callee, .calleeBit = calleeBit});
  }
}

/// Sets a flag of the current summary and remembers the first cause.
void setFlag(FlowState& state, bool FlowSummary::*flag, Map<Id<IrFunction>, FlowSite>* sites,
             const FlowSite& site) {
  FlowSummary& summary = currentSummary(state);
  if (std::exchange(summary.*flag, true)) return;
  state.summaryHasChanged = true;
  if (sites != nullptr) sites->add(state.function, site);
}

/// Takes over the flags of a callee.
void inheritFlags(FlowState& state, Id<IrNode> node, Id<IrFunction> callee, bool withExternal) {
  const FlowSummary& summary = state.summaries[callee];
  FlowSite site{.location = state.program.nodes[node].location, .callee = callee};
  if (summary.emitsEvent) {
    setFlag(state, &FlowSummary::emitsEvent, &state.emitSites, site);
  }
  if (summary.startsTask) setFlag(state, &FlowSummary::startsTask, &state.taskStartSites, site);
  if (summary.callsUnmarkedExternal) {
    setFlag(state, &FlowSummary::callsUnmarkedExternal, &state.externalCallSites, site);
  }
  if (summary.callsExternal && withExternal) {
    setFlag(state, &FlowSummary::callsExternal, nullptr, {});
  }
}

void addCaller(FlowState& state, Id<IrFunction> callee) {
  std::vector<Id<IrFunction>>& callers = state.callers[callee];
  if (!callers.empty() && callers.back() == state.function) return;
  if (std::find(callers.begin(), callers.end(), state.function) == callers.end()) {
    callers.push_back(state.function);
  }
}

OriginMask translateCalleeOrigins(FlowState& state, std::span<const Id<IrLocal>> operands,
                                  OriginMask mask) {
  if (mask == 0) return 0;
  OriginMask result = mask & sharedCellOrigin;
  for (size_t i = 0; i < operands.size(); i++) {
    const FlowValue* value = managedValue(state, operands[i]);
    if (value == nullptr) continue;
    if ((mask & identityBit(i)) != 0) result |= value->identity;
    if ((mask & reachBit(i)) != 0) result |= value->reach;
  }
  return result;
}

/// A call that may do anything to what it gets.
void transferUnresolvedCall(FlowState& state, Id<IrNode> node, Id<IrFunction> callee, int calleeBit,
                            std::span<const Id<IrLocal>> operands, Id<IrLocal> destination) {
  OriginMask all = 0;
  for (Id<IrLocal> operand : operands) all |= valueOrigins(state, operand);
  for (Id<IrLocal> operand : operands) {
    if (managedValue(state, operand) == nullptr) continue;
    recordModification(state, node, valueOrigins(state, operand), callee, calleeBit);
    markEscaped(state, operand);
    mergeReachOrigins(state, operand, all);
    propagateReachToAddressed(state, operand, all);
  }
  if (FlowValue* result = managedValue(state, destination)) {
    merge(state, result->identity, all);
    merge(state, result->reach, all);
  }
}

void applyCallSummary(FlowState& state, Id<IrNode> node, Id<IrFunction> callee,
                      std::span<const Id<IrLocal>> operands, Id<IrLocal> destination) {
  addCaller(state, callee);
  const FlowSummary& summary = state.summaries[callee];
  if (summary.isOpaque) {
    return transferUnresolvedCall(state, node, callee, opaqueCalleeBit, operands, destination);
  }
  for (size_t i = 0; i < operands.size() && i < summary.storedIntoParameter.size(); i++) {
    FlowValue* value = managedValue(state, operands[i]);
    if (value == nullptr) continue;
    if ((summary.modified & identityBit(i)) != 0) {
      recordModification(state, node, value->identity, callee, int(2 * i));
    }
    if ((summary.modified & reachBit(i)) != 0) {
      recordModification(state, node, value->reach, callee, int(2 * i + 1));
    }
    if ((summary.structureChanged & identityBit(i)) != 0) {
      mergeSummary(state, currentSummary(state).structureChanged, value->identity);
    }
    if ((summary.escaped & identityBit(i)) != 0) markEscaped(state, operands[i]);
    OriginMask stored = translateCalleeOrigins(state, operands, summary.storedIntoParameter[i]);
    if (stored == 0) continue;
    if ((stored & sharedCellOrigin) != 0 && value->identity != 0) state.sharedCellStores.add(node);
    merge(state, value->reach, stored);
    propagateReachToAddressed(state, operands[i], stored);
    storeIntoParameters(state, value->identity, stored);
  }
  if (FlowValue* result = managedValue(state, destination)) {
    merge(state, result->identity, translateCalleeOrigins(state, operands, summary.resultIdentity));
    merge(state, result->reach, translateCalleeOrigins(state, operands, summary.resultReach));
    OriginMask sources = summary.resultIdentity | summary.resultReach;
    for (size_t i = 0; i < operands.size() && result->reach != 0; i++) {
      if ((sources & (identityBit(i) | reachBit(i))) != 0) {
        mergeReachOrigins(state, operands[i], result->reach);
      }
    }
  }
  inheritFlags(state, node, callee, true);
}

void transferSlotCall(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  const Id<IrInterface>* interface = state.program.interfaceByType.find(node.type);
  bool isResolved = false;
  for (const IrImplementation& row : state.program.implementations) {
    if (interface == nullptr) break;
    Id<Function> slot = state.program.interfaces[*interface].slots.at(size_t(node.target));
    Id<IrFunction> function = functionForSlot(state.program, row, slot);
    if (!function) continue;
    applyCallSummary(state, id, function, operands, node.destination);
    isResolved = true;
  }
  state.hasOpenCalls = true;
  if (!isResolved || state.expectsOtherRecords) {
    transferUnresolvedCall(state, id, {}, 0, operands, node.destination);
  }
}

void transferForeignCall(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  Id<DeclaredFunction> declared{node.target};
  Id<Function> function = state.program.declaredFunctions[declared].function;
  const Declaration& block = state.context.declarations[state.context.functions[function].owner];
  bool isExempt = isCoreModule(state.context, block.module) || block.options.tag == runtimeTag ||
                  block.options.tag == intrinsicTag;
  if (!isExempt) {
    if (!block.options.threadSafe) {
      setFlag(state, &FlowSummary::callsUnmarkedExternal, &state.externalCallSites,
              {.location = node.location, .declared = declared});
    }
    setFlag(state, &FlowSummary::callsExternal, nullptr, {});
  }
  for (Id<IrLocal> operand : irOperands(state.program, id)) {
    recordModification(state, id, valueOrigins(state, operand), {}, 0);
  }
}

void transferTaskStart(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  Id<IrFunction> started{node.target};
  addCaller(state, started);
  const FlowSummary& summary = state.summaries[started];
  if (summary.callsUnmarkedExternal) {
    setFlag(state, &FlowSummary::callsUnmarkedExternal, &state.externalCallSites,
            {.location = node.location, .callee = started});
  }
  if (summary.callsExternal) setFlag(state, &FlowSummary::callsExternal, nullptr, {});
  setFlag(state, &FlowSummary::startsTask, &state.taskStartSites, {.location = node.location});
  for (Id<IrLocal> operand : irOperands(state.program, id)) {
    OriginMask origins = valueOrigins(state, operand);
    if ((origins & sharedCellOrigin) != 0) state.sharedCellStores.add(id);
    recordModification(state, id, origins & ~sharedCellOrigin, {}, 0);
    markEscaped(state, operand);
  }
}

void transferTaskLoopRun(FlowState& state, Id<IrNode> id) {
  const TaskLoop& loop = state.program.taskLoops[{int32_t(state.program.nodes[id].integer)}];
  if (!loop.call) return;
  Id<IrFunction> target{state.program.nodes[loop.call].target};
  addCaller(state, target);
  const FlowSummary& summary = state.summaries[target];
  if (summary.isOpaque) return;
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  const FlowValue* elements = operands.size() > 3 ? managedValue(state, operands[3]) : nullptr;
  for (size_t i = 0; i < loop.arguments.size() && elements != nullptr; i++) {
    if (loop.arguments[i] == TaskArgument::Element &&
        (summary.modified & (identityBit(i) | reachBit(i))) != 0) {
      recordModification(state, id, elements->reach, target, int(2 * i + 1));
    }
  }
  inheritFlags(state, id, target, false);
}

void transferMapEntry(FlowState& state, Id<IrLocal> result, Id<IrLocal> container) {
  FlowValue* map = managedValue(state, container);
  FlowValue* entry = managedValue(state, result);
  if (map == nullptr || entry == nullptr) return;
  merge(state, entry->identity, map->identity);
  merge(state, entry->reach, map->reach);
  merge(state, entry->pointee, map->reach);
  setAddressedLocal(state, *entry, container);
}

void transferOperation(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  if (node.builtin == BuiltinOperation::TaskStart) return transferTaskStart(state, id);
  if (node.builtin == BuiltinOperation::LoopRun) return transferTaskLoopRun(state, id);
  if (operands.empty()) return;
  const OperationFacts& facts = operationFacts(node.builtin);
  Id<IrLocal> first = operands[0];
  if (facts.changes != OperationChange::Nothing && managedValue(state, first) != nullptr) {
    recordModification(state, id, identityOrigins(state, first), {}, 0);
  }
  bool isList = typeKindOf(state.context, irLocalType(state.program, state.function, first)) ==
                TypeKind::List;
  if (isList && facts.changes >= OperationChange::Shape) {
    mergeSummary(state, currentSummary(state).structureChanged, identityOrigins(state, first));
  }
  if (node.builtin == BuiltinOperation::ChannelSend &&
      (valueOrigins(state, operands[1]) & sharedCellOrigin) != 0) {
    state.sharedCellStores.add(id);
  }
  for (size_t i = 1; i < operands.size(); i++) {
    if ((facts.takes >> i & 1) != 0) transferStore(state, id, first, operands[i]);
  }
  if (node.builtin == BuiltinOperation::MapEntry) {
    return transferMapEntry(state, node.destination, first);
  }
  switch (facts.source) {
    case OperationSource::Nowhere: return;
    case OperationSource::Element: return transferLoad(state, node.destination, first, false);
    case OperationSource::Contents:
      if (const FlowValue* source = managedValue(state, first)) {
        mergeReachOrigins(state, node.destination, source->reach);
      }
      return;
    case OperationSource::Whole:
      return mergeReachOrigins(state, node.destination, valueOrigins(state, first));
    case OperationSource::Same: return mergeAliasedValues(state, node.destination, first);
  }
}

void transferLocalAddress(FlowState& state, Id<IrLocal> address, Id<IrLocal> local) {
  FlowValue* value = managedValue(state, address);
  if (value == nullptr) return;
  if (value->addressedLocal != local || !value->isLocalAddress) {
    value->addressedLocal = local;
    value->isLocalAddress = true;
    state.hasChanged = true;
  }
  FlowValue* target = managedValue(state, local);
  if (target == nullptr) return;
  merge(state, value->pointee, target->identity);
  merge(state, value->reach, target->reach);
  merge(state, target->identity, value->pointee);
  merge(state, target->reach, value->reach);
}

void transferInnerAddress(FlowState& state, const IrNode& node, Id<IrLocal> base) {
  FlowValue* holder = managedValue(state, base);
  FlowValue* value = managedValue(state, node.destination);
  if (holder == nullptr || value == nullptr) return;
  Id<Type> type = irLocalType(state.program, state.function, base);
  bool isSharedCell =
      node.kind == IrNodeKind::FieldAddress && isSharedCellType(state.context, type);
  if (isSharedCell) {
    merge(state, value->identity, sharedCellOrigin);
    merge(state, value->reach, sharedCellOrigin);
    merge(state, value->pointee, sharedCellOrigin);
  }
  merge(state, value->identity, holder->identity);
  merge(state, value->reach, holder->reach);
  merge(state, value->pointee, holder->reach);
  merge(state, holder->reach, isSharedCell ? value->reach & ~sharedCellOrigin : value->reach);
  bool isAddress = typeKindOf(state.context, type) == TypeKind::Address;
  setAddressedLocal(state, *value, isAddress ? holder->addressedLocal : base);
}

void transferRelease(FlowState& state, Id<IrNode> id, Id<IrLocal> value) {
  if (valueOrigins(state, value) == 0) return;
  Id<Type> type = irLocalType(state.program, state.function, value);
  if (typeKindOf(state.context, type) != TypeKind::Reference) return;
  const Id<IrRecord>* record = state.program.recordByType.find(type);
  if (record == nullptr || !state.program.records[*record].finalizer) return;
  applyCallSummary(state, id, state.program.records[*record].finalizer, {&value, 1}, {});
}

void transferInstruction(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  Id<IrLocal> first = operands.empty() ? Id<IrLocal>{} : operands[0];
  Id<IrLocal> result = node.destination;
  switch (node.kind) {
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Convert:
    case IrNodeKind::ToInterface:
    case IrNodeKind::Cast:
    case IrNodeKind::Wrap:
    case IrNodeKind::Payload: return mergeAliasedValues(state, result, first);
    case IrNodeKind::Release: return transferRelease(state, id, first);
    case IrNodeKind::LocalAddress: return transferLocalAddress(state, result, first);
    case IrNodeKind::FieldAddress:
    case IrNodeKind::ElementAddress: return transferInnerAddress(state, node, first);
    case IrNodeKind::Load: return transferLoad(state, result, first, true);
    case IrNodeKind::Store:
      if (managedValue(state, first) != nullptr && !state.program.initialStores.contains(id)) {
        recordModification(state, id, identityOrigins(state, first), {}, 0);
      }
      return transferStore(state, id, first, operands[1]);
    case IrNodeKind::Field: {
      FlowValue* value = managedValue(state, result);
      if (value != nullptr &&
          isSharedCellType(state.context, irLocalType(state.program, state.function, first))) {
        merge(state, value->identity, sharedCellOrigin);
        merge(state, value->reach, sharedCellOrigin);
      }
      return transferLoad(state, result, first, false);
    }
    case IrNodeKind::Call: return applyCallSummary(state, id, {node.target}, operands, result);
    case IrNodeKind::CallSlot: return transferSlotCall(state, id);
    case IrNodeKind::CallForeign: return transferForeignCall(state, id);
    case IrNodeKind::Builtin: return transferOperation(state, id);
    case IrNodeKind::Return: {
      const FlowValue* value = managedValue(state, first);
      if (value == nullptr) return;
      mergeSummary(state, currentSummary(state).resultIdentity, value->identity);
      mergeSummary(state, currentSummary(state).resultReach, value->reach);
      return markEscaped(state, first);
    }
    case IrNodeKind::CallValue:
      setFlag(state, &FlowSummary::emitsEvent, &state.emitSites, {.location = node.location});
      return transferUnresolvedCall(state, id, {}, 0, operands, result);
    default: return;
  }
}

/// True when the summary of the function has grown.
bool analyzeFunctionFlow(FlowState& state, Id<IrFunction> id) {
  const IrFunction& function = state.program.functions[id];
  state.function = id;
  state.values.clear();
  for (size_t i = 0; i < function.locals.size(); i++) {
    Id<Type> type = function.locals[i].type;
    FlowValue value{.isManaged = isManagedType(state, type)};
    if (int32_t(i) < function.parameterCount && value.isManaged) {
      if (isSharedReferenceType(state, type)) value.identity = identityBit(i);
      value.reach = value.pointee = reachBit(i);
    }
    state.values.push_back(value);
  }
  state.summaryHasChanged = false;
  state.hasChanged = true;
  for (int pass = 0; pass < maximumPasses && state.hasChanged; pass++) {
    state.hasChanged = false;
    for (Id<IrBlock> block : function.blocks) {
      for (Id<IrNode> node : state.program.blocks[block].nodes) transferInstruction(state, node);
    }
  }
  return state.summaryHasChanged;
}

}  // namespace

void computeFlowSummaries(FlowState& state) {
  std::vector<Id<IrFunction>> queue;
  for (Id<IrFunction> id : state.program.functions.ids()) {
    const IrFunction& function = state.program.functions[id];
    bool hasBody = !function.blocks.empty();
    bool isTooWide = function.parameterCount > maximumFlowParameters;
    state.summaries.add(
        {.isOpaque = !hasBody || isTooWide,
         .storedIntoParameter = std::vector<OriginMask>(size_t(function.parameterCount))});
    state.callers.add({});
    state.isQueued.add(hasBody && !isTooWide);
    if (hasBody && !isTooWide) queue.push_back(id);
    if (hasBody || isTooWide) continue;
    if (const std::string* text =
            state.context.records.savedFlowSummaryTexts.find(flowSummaryKey(state, id))) {
      state.summaries[id].isOpaque = !parseFlowSummary(state, id, *text);
    }
  }
  size_t next = 0;
  while (next < queue.size()) {
    Id<IrFunction> function = queue[next++];
    state.isQueued[function] = false;
    if (next > 4096 && next > queue.size() / 2) {
      queue.erase(queue.begin(), queue.begin() + std::ptrdiff_t(next));
      next = 0;
    }
    if (!analyzeFunctionFlow(state, function)) continue;
    for (Id<IrFunction> caller : state.callers[function]) {
      if (state.summaries[caller].isOpaque || std::exchange(state.isQueued[caller], true)) continue;
      queue.push_back(caller);
    }
  }
}

Text flowSummaryKey(const FlowState& state, Id<IrFunction> function) {
  const IrFunction& row = state.program.functions[function];
  return row.displayName.empty() ? row.name : row.displayName;
}

bool parseFlowSummary(FlowState& state, Id<IrFunction> function, std::string_view text) {
  std::vector<int64_t> fields;
  const char* at = text.data();
  const char* end = at + text.size();
  while (true) {
    int64_t field = 0;
    auto [rest, error] = std::from_chars(at, end, field);
    if (error != std::errc{}) return false;
    fields.push_back(field);
    if (rest == end) break;
    if (*rest != ' ') return false;
    at = rest + 1;
  }
  FlowSummary& summary = state.summaries[function];
  if (fields.size() != summary.storedIntoParameter.size() + 6) return false;
  summary.modified = OriginMask(fields[0]);
  summary.structureChanged = OriginMask(fields[1]);
  summary.escaped = OriginMask(fields[2]);
  summary.resultIdentity = OriginMask(fields[3]);
  summary.resultReach = OriginMask(fields[4]);
  summary.emitsEvent = (fields[5] & 1) != 0;
  summary.startsTask = (fields[5] & 2) != 0;
  summary.callsUnmarkedExternal = (fields[5] & 4) != 0;
  summary.callsExternal = (fields[5] & 8) != 0;
  for (size_t i = 6; i < fields.size(); i++) {
    summary.storedIntoParameter[i - 6] = OriginMask(fields[i]);
  }
  return true;
}

void storeFlowSummaries(FlowState& state) {
  for (Id<IrFunction> id : state.program.functions.ids()) {
    const FlowSummary& summary = state.summaries[id];
    if (state.program.functions[id].blocks.empty() || summary.isOpaque) continue;
    int flags = summary.emitsEvent + 2 * summary.startsTask + 4 * summary.callsUnmarkedExternal +
                8 * summary.callsExternal;
    std::string text =
        joinTexts(summary.modified, ' ', summary.structureChanged, ' ', summary.escaped, ' ',
                  summary.resultIdentity, ' ', summary.resultReach, ' ', flags);
    for (OriginMask stored : summary.storedIntoParameter) appendText(text, joinTexts(' ', stored));
    Text key = flowSummaryKey(state, id);
    state.context.records.flowSummaryTexts[key] = std::move(text);
    state.context.records.flowSummaryModules[key] = state.program.functions[id].module.index;
  }
}

}  // namespace rung
