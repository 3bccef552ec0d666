/*
 * Computes what each function may do to its parameters, to objects that it makes and to values
 * from shared cells. Each local that can lead to an object carries sets of origins, held as bit
 * masks, and the instructions pass them on until nothing changes; what concerns the outside goes
 * into the function's summary. `computeFlowSummaries` keeps a queue of functions and analyzes the
 * callers again when a summary has grown. All steps work on the one current function and its
 * values in `state`, so functions are analyzed one after the other. Masks and type lists only
 * grow, and `hasChanged` and `summaryHasChanged` must be raised exactly when they do, or the loops
 * would end too early or not at all.
 */
#include "ir/flow_summaries.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The even bits from 0 to 58, one for each of 30 parameters; the odd bit above each one stands for
// what that parameter leads to. Bits from 60 up are left out, so origins that belong to no
// parameter have no effect in `reachOf`.
constexpr OriginMask identityBits = 0x0555'5555'5555'5555;
// For effects on objects of unknown type. `mayHold` lets this type match everything, so no origin
// is ruled out.
constexpr Id<Type> anyTypes[] = {anyType};

FlowSummary& currentSummary(FlowState& state) { return state.summaries[state.function]; }

/// The value of a local that carries origins; null for none and for all others.
FlowValue* managedValue(FlowState& state, Id<IrLocal> local) {
  if (!local) return nullptr;
  // The vector gets its full size in `analyzeFunctionFlow` before the first instruction, which is
  // why the functions below can hold several of these pointers at once.
  FlowValue& value = state.values[size_t(local.index)];
  return value.isManaged ? &value : nullptr;
}

void merge(FlowState& state, FlowValue& value, OriginMask FlowValue::*origins, OriginMask added) {
  // A local that is the cell itself is not the value inside it. Without this, handling a cell
  // would look like touching its contents.
  if (value.isSharedCell) added &= ~sharedCellOrigin;
  // Raising `hasChanged` without a new bit would keep the walks in `analyzeFunctionFlow` going
  // forever.
  if ((added & ~(value.*origins)) == 0) return;
  value.*origins |= added;
  state.hasChanged = true;
}

// A larger summary concerns the callers, so only their flag is raised. Where the current
// function's own walk depends on the summary, the caller of this raises `hasChanged` itself.
void mergeSummary(FlowState& state, OriginMask& to, OriginMask mask) {
  if ((mask & ~to) == 0) return;
  to |= mask;
  state.summaryHasChanged = true;
}

void addTypes(FlowState& state, std::vector<Id<Type>>& to, std::span<const Id<Type>> types) {
  for (Id<Type> type : types) {
    if (std::ranges::find(to, type) != to.end()) continue;
    to.push_back(type);
    // Both flags are needed: callers take these types over, and `mayEnd` reads `madeTypes` during
    // the walk of this same function.
    state.hasChanged = state.summaryHasChanged = true;
  }
}

void mergeReachOrigins(FlowState& state, Id<IrLocal> local, OriginMask mask) {
  if (FlowValue* value = managedValue(state, local)) merge(state, *value, &FlowValue::reach, mask);
}

/// A new value that a parameter leads to counts as reached from there. A variable of the function
/// stays its own.
OriginMask identityOf(const FlowValue& value) {
  // Example: a new object was stored into parameter 0, so `owners` holds bit 1. Its identity then
  // reads as new plus bit 1, and a later change of the object counts as a change of something
  // behind parameter 0.
  bool hasOwners = (value.identity & newOrigin) != 0 && !value.isVariable;
  return hasOwners ? value.identity | value.owners : value.identity;
}

OriginMask identityOrigins(FlowState& state, Id<IrLocal> local) {
  const FlowValue* value = managedValue(state, local);
  return value == nullptr ? 0 : identityOf(*value);
}

OriginMask valueOrigins(FlowState& state, Id<IrLocal> local) {
  const FlowValue* value = managedValue(state, local);
  return value == nullptr ? 0 : identityOf(*value) | value->reach;
}

/// One of the two holds the other, or they hold the same. Who gets one of them gets what is new
/// behind both.
void shareOwners(FlowState& state, FlowValue& a, FlowValue& b) {
  // Owners matter for new objects alone, so two values that do not both touch something new have
  // nothing to share.
  if (((a.identity | a.reach) & (b.identity | b.reach) & newOrigin) == 0) return;
  merge(state, a, &FlowValue::owners, b.owners);
  merge(state, b, &FlowValue::owners, a.owners);
}

/// The holder leads to the value. What is stored into objects that come out of the holder may stand
/// behind the value, which may be one of them.
void addPartsGot(FlowState& state, FlowValue& value, const FlowValue& holder) {
  merge(state, value, &FlowValue::partsGot, holder.partsGot);
  merge(state, value, &FlowValue::reach, holder.partsGot);
}

/// An address and the object that it leads into.
void shareGot(FlowState& state, FlowValue& address, FlowValue& object) {
  // Works in both directions, since a store through the address and one through the object reach
  // the same thing.
  for (OriginMask FlowValue::*origins : {&FlowValue::got, &FlowValue::partsGot}) {
    merge(state, address, origins, object.*origins);
    merge(state, object, origins, address.*origins);
  }
}

void markNew(FlowState& state, Id<IrLocal> local) {
  FlowValue* value = managedValue(state, local);
  // Values that are not objects themselves get no identity of their own here.
  if (value != nullptr && value->isObject) merge(state, *value, &FlowValue::identity, newOrigin);
}

void setAddressedLocal(FlowState& state, FlowValue& value, Id<IrLocal> local) {
  // The first variable found stays. Replacing it could make the answer swing between two
  // variables, and the walks would not settle.
  if (value.addressedLocal || !local) return;
  value.addressedLocal = local;
  state.hasChanged = true;
}

void markEscaped(FlowState& state, Id<IrLocal> local) {
  // Passes on the identity alone: keeping an object is recorded for that object, not for
  // everything behind it.
  mergeSummary(state, currentSummary(state).escaped, identityOrigins(state, local));
}

void propagateReachToAddressed(FlowState& state, Id<IrLocal> local, OriginMask mask) {
  Id<IrLocal> next = state.values[size_t(local.index)].addressedLocal;
  // Follows the address to its variable, and on from there when that is an address as well. The
  // links are not known to be free of circles, so the count of values bounds the steps.
  for (size_t left = state.values.size(); left > 0 && next; left--) {
    mergeReachOrigins(state, next, mask);
    next = state.values[size_t(next.index)].addressedLocal;
  }
}

/// The first local gets what the second is. It may be other objects as well, but what one of the
/// two comes to hold may stand behind the other.
void mergeAliasedValues(FlowState& state, Id<IrLocal> first, Id<IrLocal> second) {
  FlowValue* a = managedValue(state, first);
  FlowValue* b = managedValue(state, second);
  if (a == nullptr || b == nullptr) return;
  // Identity goes one way, because the first local may also be assigned from elsewhere and the
  // second does not become those objects. The other sets go both ways: an object stored behind one
  // name is found behind the other.
  merge(state, *a, &FlowValue::identity, b->identity);
  for (OriginMask FlowValue::*origins : {&FlowValue::reach, &FlowValue::pointee, &FlowValue::owners,
                                         &FlowValue::got, &FlowValue::partsGot}) {
    merge(state, *a, origins, b->*origins);
    merge(state, *b, origins, a->*origins);
  }
  if (!a->objectType) a->objectType = b->objectType;
  // An address that is copied must still lead to its variable, or a store through the copy would
  // not be seen there.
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
  // Loading through an address gives exactly what was put there. Reading a part of an object can
  // give anything that the object leads to.
  merge(state, *target, &FlowValue::identity, throughPointee ? source->pointee : source->reach);
  merge(state, *target, &FlowValue::reach, source->reach);
  // Flows back as well: what is later stored into the loaded object is then also behind the one it
  // came from.
  merge(state, *source, &FlowValue::reach, target->reach);
  shareOwners(state, *target, *source);
  // The address of a variable and the value loaded from it are one thing and share all they got.
  // Otherwise the value is a part of the source, and what it got is remembered there as received
  // by a part.
  if (source->isLocalAddress) {
    shareGot(state, *source, *target);
  } else {
    merge(state, *source, &FlowValue::partsGot, target->got | target->partsGot);
    addPartsGot(state, *target, *source);
  }
  propagateReachToAddressed(state, from, target->reach);
}

/// What the parameters that the origins name lead to.
OriginMask reachOf(OriginMask origins) { return ((origins | origins >> 1) & identityBits) << 1; }

/// Remembers what may now stand behind the parameters that `holder` comes from.
void storeIntoParameters(FlowState& state, OriginMask holder, OriginMask stored) {
  FlowSummary& summary = currentSummary(state);
  for (size_t i = 0; i < summary.storedIntoParameter.size(); i++) {
    // One holder may come from several parameters, and each of them is then taken to receive the
    // stored value.
    if ((holder & (identityBit(i) | reachBit(i))) == 0) continue;
    mergeSummary(state, summary.storedIntoParameter[i], stored);
    // A holder behind the parameter is one of its parts, so the store is also noted there. Callers
    // use that to give it to other parts of the same argument.
    if ((holder & reachBit(i)) != 0) mergeSummary(state, summary.storedIntoParts[i], stored);
  }
}

bool mayHold(const FlowState& state, const Set<Id<Type>>& reachable,
             std::span<const Id<Type>> types) {
  // Answers yes whenever something is unknown: a parameter that may lead to any type, records
  // still to be expected, or an object without a known type. A wrong no would lose an effect; a
  // wrong yes only makes the result coarser.
  if (reachable.contains(anyType)) return true;
  if (state.expectsOtherRecords && reachable.contains(furtherTypes)) return true;
  return std::ranges::any_of(
      types, [&](Id<Type> type) { return !type || type == anyType || reachable.contains(type); });
}

/// Leaves out where no object of these types can come from.
OriginMask possibleOrigins(FlowState& state, OriginMask origins, std::span<const Id<Type>> types) {
  const IrFunction& function = state.program.functions[state.function];
  for (size_t i = 0; i < size_t(function.parameterCount); i++) {
    Id<Type> type = function.locals[i].type;
    if ((origins & identityBit(i)) != 0 &&
        !mayHold(state, storedTypes(state.reachable, type), types)) {
      origins &= ~identityBit(i);
    }
    if ((origins & reachBit(i)) != 0 &&
        !mayHold(state, reachableTypes(state.reachable, type), types)) {
      origins &= ~reachBit(i);
    }
  }
  if ((origins & sharedCellOrigin) != 0 && !mayHold(state, state.sharedCellTypes, types)) {
    origins &= ~sharedCellOrigin;
  }
  return origins;
}

/// The node puts something with these origins behind the holder, which has the others. A part of a
/// shared cell may only get into what is new; where it gets further is reported once, so it does
/// not go on from there.
void storeBehind(FlowState& state, Id<IrNode> node, Id<IrLocal> holder, OriginMask identity,
                 OriginMask origins) {
  // The holder comes from a parameter, so the part of the cell would get out of this function's
  // hands. It is noted for the report and taken out of the mask; without that, each later step and
  // each caller would find it again.
  if ((origins & sharedCellOrigin) != 0 && (identity & ~(newOrigin | sharedCellOrigin)) != 0) {
    state.sharedCellStores.add(node);
    origins &= ~sharedCellOrigin;
  }
  if (origins == 0) return;
  mergeReachOrigins(state, holder, origins);
  // The holder must carry origins when it gets this far; the callers look it up first. New objects
  // are left out of `got`, since they are followed through `owners`.
  merge(state, *managedValue(state, holder), &FlowValue::got, origins & ~newOrigin);
  propagateReachToAddressed(state, holder, origins);
  storeIntoParameters(state, identity, origins);
}

/// The holder, which has the origins, leads to the stored value from now on.
void addOwners(FlowState& state, FlowValue& holder, OriginMask identity, FlowValue& stored) {
  // A new object stored into parameter 0 gets bit 1 as an owner: from now on it counts as
  // something that parameter 0 leads to.
  if (((stored.identity | stored.reach) & newOrigin) != 0) {
    merge(state, stored, &FlowValue::owners, reachOf(identity));
  }
  shareOwners(state, holder, stored);
  addPartsGot(state, stored, holder);
}

// Tells three places apart: the elements of a local variable, the variable itself, and any other
// memory. Only the last lets the value escape and can change what stands behind a parameter. A
// value without origins has no effect in any of them.
void transferStore(FlowState& state, Id<IrNode> node, Id<IrLocal> address, Id<IrLocal> value) {
  FlowValue* stored = managedValue(state, value);
  if (stored == nullptr) return;
  FlowValue* place = managedValue(state, address);
  if (place != nullptr && place->isLocalAddress &&
      state.program.nodes[node].kind != IrNodeKind::Store) {
    // It goes into the elements of the variable, which stays what it is.
    storeBehind(state, node, address, 0, valueOrigins(state, value));
    return addOwners(state, *place, 0, *stored);
  }
  // The variable itself is overwritten and takes the identity of the value. Both the address and
  // the variable have to learn it, since later code may read through either.
  if (place != nullptr && place->isLocalAddress) {
    merge(state, *place, &FlowValue::pointee, stored->identity);
    merge(state, *place, &FlowValue::reach, stored->reach);
    shareOwners(state, *place, *stored);
    if (FlowValue* local = managedValue(state, place->addressedLocal)) {
      merge(state, *local, &FlowValue::identity, stored->identity);
      merge(state, *local, &FlowValue::reach, stored->reach);
      merge(state, *stored, &FlowValue::reach, local->reach);
      shareOwners(state, *local, *stored);
      shareGot(state, *local, *stored);
    }
    return;
  }
  // Must come before the test of the place: the value has left the function's locals even if
  // nothing is known about where it went.
  markEscaped(state, value);
  if (place == nullptr) return;
  OriginMask origins = valueOrigins(state, value);
  merge(state, *place, &FlowValue::pointee, origins);
  // The place may seem to come from parameters whose types cannot contain such an object; those
  // are left out before the store is charged to them.
  OriginMask identity = possibleOrigins(state, identityOf(*place), {&place->objectType, 1});
  storeBehind(state, node, address, identity, origins);
  addOwners(state, *place, identity, *stored);
}

/// `types`: of the objects that may be changed.
void recordModification(FlowState& state, Id<IrNode> node, OriginMask mask,
                        std::span<const Id<Type>> types, Id<IrFunction> callee, int calleeBit,
                        OriginMask FlowSummary::*effect = &FlowSummary::modified) {
  // Changing an object that the function made is no effect for a caller. If it has been stored
  // behind a parameter, `identityOf` has already added that parameter, so the change is not lost
  // here.
  mask = possibleOrigins(state, mask & ~newOrigin, types);
  if (mask == 0) return;
  const IrNode& row = state.program.nodes[node];
  SourceLocation location = row.location;
  Id<DeclaredFunction> declared{row.kind == IrNodeKind::CallForeign ? row.target : -1};
  // Kept per node and before the early return below, because the summary's bit may be set already
  // through another node, and each place needs its own finding.
  if ((mask & sharedCellOrigin) != 0) {
    state.sharedCellModifications.add(node, {.function = state.function,
                                             .location = location,
                                             .callee = callee,
                                             .calleeBit = calleeBit});
  }
  FlowSummary& summary = currentSummary(state);
  if (effect == &FlowSummary::modified) addTypes(state, summary.modifiedTypes, types);
  // Only bits that are new get a site, so the first cause found explains the effect. Loans leave
  // their sites in the same map, where the report's chain looks for them by function and bit.
  OriginMask added = mask & ~(summary.*effect);
  if (added == 0) return;
  summary.*effect |= added;
  state.summaryHasChanged = true;
  state.hasChanged = true;  // what may end depends on it
  for (int bit = 0; bit <= sharedCellBit; bit++) {
    if ((added >> bit & 1) == 0) continue;
    state.modificationSites.add(
        {state.function, bit},
        {.location = location, .callee = callee, .calleeBit = calleeBit, .declared = declared});
  }
}

/// The node itself changes the object that the local is, or into which it points.
void recordOwnModification(FlowState& state, Id<IrNode> node, Id<IrLocal> local,
                           OriginMask except = 0) {
  if (const FlowValue* value = managedValue(state, local)) {
    // No callee is given, which tells the report that the chain ends in this very function.
    recordModification(state, node, identityOf(*value) & ~except, {&value->objectType, 1}, {}, 0);
  }
}

/// C may change the struct at the address. Most functions only read there, so this is no change
/// when each call has its own. One without texts may be shared: the block vouches for its
/// functions.
void recordLoan(FlowState& state, Id<IrNode> node, Id<IrLocal> address) {
  const FlowValue* value = managedValue(state, address);
  Id<Type> type = irLocalType(state.program, state.function, address);
  // A struct without counted values inside is not recorded at all. For the others the effect goes
  // to `lent`, which a parallel loop counts as a change only for a value that its calls share.
  if (value == nullptr || !isRefCountedType(state.context, typeElementOf(state.context, type))) {
    return;
  }
  recordModification(state, node, identityOf(*value), {&value->objectType, 1}, {}, 0,
                     &FlowSummary::lent);
}

/// Sets a flag of the current summary and remembers the first cause.
void setFlag(FlowState& state, bool FlowSummary::*flag, Map<Id<IrFunction>, FlowSite>* sites,
             const FlowSite& site) {
  FlowSummary& summary = currentSummary(state);
  // The exchange sets the flag and tells whether it was set before. Later causes are dropped, so
  // each function keeps one site and a chain of them stays a single path.
  if (std::exchange(summary.*flag, true)) return;
  state.summaryHasChanged = true;
  // Effects for which no chain is printed pass no map.
  if (sites != nullptr) sites->add(state.function, site);
}

/// Takes over the flags of a callee.
void inheritFlags(FlowState& state, Id<IrNode> node, Id<IrFunction> callee, bool withExternal) {
  const FlowSummary& summary = state.summaries[callee];
  // The site names the callee and not the final cause; the report walks on from there.
  FlowSite site{.location = state.program.nodes[node].location, .callee = callee};
  if (summary.emitsEvent) {
    setFlag(state, &FlowSummary::emitsEvent, &state.emitSites, site);
  }
  if (summary.startsTask) setFlag(state, &FlowSummary::startsTask, &state.taskStartSites, site);
  if (summary.callsUnmarkedExternal) {
    setFlag(state, &FlowSummary::callsUnmarkedExternal, &state.externalCallSites, site);
  }
  // The run of a task loop passes false: what its target calls is marked at the loop's own call,
  // not at the function that starts the loop.
  if (summary.callsExternal && withExternal) {
    setFlag(state, &FlowSummary::callsExternal, nullptr, {});
  }
}

void addCaller(FlowState& state, Id<IrFunction> callee) {
  std::vector<Id<IrFunction>>& callers = state.callers[callee];
  // Calls of the same function often follow each other, so the last entry is compared before the
  // whole list is searched.
  if (!callers.empty() && callers.back() == state.function) return;
  if (std::find(callers.begin(), callers.end(), state.function) == callers.end()) {
    callers.push_back(state.function);
  }
}

// Rewrites a mask in the callee's numbering into the caller's. With operands a and b, bit 2
// becomes the identity of b and bit 3 all that b leads to. The bits for new and shared objects
// mean the same in both and are kept.
OriginMask translateCalleeOrigins(FlowState& state, std::span<const Id<IrLocal>> operands,
                                  OriginMask mask) {
  if (mask == 0) return 0;
  OriginMask result = mask & (newOrigin | sharedCellOrigin);
  for (size_t i = 0; i < operands.size(); i++) {
    const FlowValue* value = managedValue(state, operands[i]);
    if (value == nullptr) continue;
    if ((mask & identityBit(i)) != 0) result |= identityOf(*value);
    if ((mask & reachBit(i)) != 0) result |= value->reach;
  }
  return result;
}

/// A call that may do anything to what it gets.
void transferUnresolvedCall(FlowState& state, Id<IrNode> node, Id<IrFunction> callee, int calleeBit,
                            std::span<const Id<IrLocal>> operands, Id<IrLocal> destination) {
  // Each operand may be stored behind each other one, so all of them get the union of all origins.
  // The masks are collected before the loop changes anything.
  OriginMask all = 0;
  for (Id<IrLocal> operand : operands) all |= valueOrigins(state, operand);
  for (Id<IrLocal> operand : operands) {
    if (managedValue(state, operand) == nullptr) continue;
    recordModification(state, node, valueOrigins(state, operand), anyTypes, callee, calleeBit);
    markEscaped(state, operand);
    mergeReachOrigins(state, operand, all);
    propagateReachToAddressed(state, operand, all);
    merge(state, *managedValue(state, operand), &FlowValue::owners, reachOf(all));
  }
  // Such a call may also make objects of any type, so from now on a release in this function may
  // be the end of any of them.
  addTypes(state, currentSummary(state).madeTypes, anyTypes);
  if (FlowValue* result = managedValue(state, destination)) {
    // The result can be an operand, something behind one, or a new object.
    merge(state, *result, &FlowValue::identity, all | newOrigin);
    merge(state, *result, &FlowValue::reach, all);
  }
}

/// `unseen`: changes in the summary that nobody notices.
void applyCallSummary(FlowState& state, Id<IrNode> node, Id<IrFunction> callee,
                      std::span<const Id<IrLocal>> operands, Id<IrLocal> destination,
                      OriginMask unseen = 0) {
  // Registered before the summary is read, so that each later growth of it queues the current
  // function again.
  addCaller(state, callee);
  const FlowSummary& summary = state.summaries[callee];
  if (summary.isOpaque) {
    return transferUnresolvedCall(state, node, callee, opaqueCalleeBit, operands, destination);
  }
  addTypes(state, currentSummary(state).madeTypes, summary.madeTypes);
  // Only changes are hidden by `unseen`. What the callee stores, keeps or lends still counts.
  OriginMask modified = summary.modified & ~unseen;
  for (size_t i = 0; i < operands.size() && i < summary.storedIntoParameter.size(); i++) {
    FlowValue* value = managedValue(state, operands[i]);
    if (value == nullptr) continue;
    OriginMask identity = identityOf(*value);
    // Charges an effect on the callee's parameter i to whatever operand i is here. Suppose the
    // callee changes what its parameter 1 leads to, bit 3, and the operand's reach holds bit 1:
    // then this function changes what its own parameter 0 leads to, and the site remembers 3 as
    // the bit to follow in the callee.
    auto inherit = [&](OriginMask FlowSummary::*effect, OriginMask mask,
                       std::span<const Id<Type>> types) {
      if ((mask & identityBit(i)) != 0) {
        recordModification(state, node, identity, types, callee, int(2 * i), effect);
      }
      if ((mask & reachBit(i)) != 0) {
        recordModification(state, node, value->reach, types, callee, int(2 * i + 1), effect);
      }
    };
    inherit(&FlowSummary::modified, modified, summary.modifiedTypes);
    inherit(&FlowSummary::lent, summary.lent, anyTypes);
    if ((summary.structureChanged & identityBit(i)) != 0) {
      mergeSummary(state, currentSummary(state).structureChanged, value->identity);
    }
    if ((summary.escaped & identityBit(i)) != 0) markEscaped(state, operands[i]);
    OriginMask stored = summary.storedIntoParameter[i];
    // Nothing is stored behind this operand, so the origins behind it stay as they are.
    if (stored == 0) continue;
    storeBehind(state, node, operands[i], identity,
                translateCalleeOrigins(state, operands, stored));
    // Stores into parts of the argument are kept apart: another part taken out of the same operand
    // may turn out to be the one that received the value.
    OriginMask intoParts = translateCalleeOrigins(state, operands, summary.storedIntoParts[i]);
    merge(state, *value, &FlowValue::partsGot, intoParts & ~newOrigin);
    storeIntoParameters(state, reachOf(identity), intoParts);
    // Each operand that was stored into this one is now held by it. Without this, a new object
    // passed in and stored by the callee would not count as something behind the parameter.
    for (size_t j = 0; j < operands.size(); j++) {
      FlowValue* part = managedValue(state, operands[j]);
      if (part != nullptr && (stored & (identityBit(j) | reachBit(j))) != 0) {
        addOwners(state, *value, identity, *part);
      }
    }
  }
  if (FlowValue* result = managedValue(state, destination)) {
    merge(state, *result, &FlowValue::identity,
          translateCalleeOrigins(state, operands, summary.resultIdentity));
    merge(state, *result, &FlowValue::reach,
          translateCalleeOrigins(state, operands, summary.resultReach));
    OriginMask sources = summary.resultIdentity | summary.resultReach;
    for (size_t i = 0; i < operands.size(); i++) {
      FlowValue* source = managedValue(state, operands[i]);
      if (source == nullptr || (sources & (identityBit(i) | reachBit(i))) == 0) continue;
      // What the result leads to also stands behind the operands that it came from, as after a
      // load.
      merge(state, *source, &FlowValue::reach, result->reach);
      shareOwners(state, *result, *source);
    }
  }
  inheritFlags(state, node, callee, true);
}

// Functions of records that run by themselves

const UsedRecordFunctions& recordFunctions(FlowState& state, Id<Type> type, RecordUse use) {
  // The search depends on nothing but the type and the use, so its answer is kept for later walks.
  std::pair key{type, use};
  if (const UsedRecordFunctions* known = state.recordFunctions.find(key)) return *known;
  return state.recordFunctions[key] = findRecordFunctions(state.context, state.program, type, use);
}

Id<Type> typeOf(const FlowState& state, Id<IrLocal> local) {
  return irLocalType(state.program, state.function, local);
}

/// Stands for all that the value of the local holds.
Id<IrLocal> partsOf(FlowState& state, Id<IrLocal> local) {
  Id<IrLocal> parts{local.index + int32_t(state.values.size() / 2)};
  transferLoad(state, parts, local, false);
  const FlowValue* value = managedValue(state, local);
  // A value that is no object lies in the local itself, so its parts share its identity instead of
  // only being reached from it.
  if (value != nullptr && !value->isObject) {
    merge(state, *managedValue(state, parts), &FlowValue::identity, value->identity);
  }
  return parts;
}

/// The node prints, compares or orders what the first local holds, with the second or by itself.
void transferRecordUse(FlowState& state, Id<IrNode> id, Id<Type> type, RecordUse use,
                       Id<IrLocal> first, Id<IrLocal> second) {
  const std::vector<Id<IrFunction>>& functions = recordFunctions(state, type, use).inner.functions;
  // Asking for the parts adds origins, so it is left out when nothing runs.
  if (functions.empty()) return;
  Id<IrLocal> operands[] = {partsOf(state, first), partsOf(state, second)};
  // A record that changes itself while it makes its text is a copy.
  OriginMask unseen = use == RecordUse::Text ? identityBit(0) : 0;
  for (Id<IrFunction> function : functions) {
    applyCallSummary(state, id, function, operands, {}, unseen);
  }
}

/// Something ends with its last reference: that is the function's when it made the object, or when
/// it changes what leads there. `object`: the type; none for all.
bool mayEnd(FlowState& state, OriginMask origins, Id<Type> object) {
  const FlowSummary& summary = currentSummary(state);
  // Both bits of each changed parameter count. If bit 3 of `modified` is set, `reachOf` gives bit
  // 3 and the shift adds bit 2, so a release of parameter 1 or of something behind it may be the
  // last one.
  OriginMask changed = reachOf(summary.modified);
  if ((origins & (changed | changed >> 1)) != 0) return true;
  // A new object can end here only if its type is among those made by this function or its
  // callees. Without a known type, each new object may.
  return (origins & newOrigin) != 0 &&
         (!object || std::ranges::any_of(summary.madeTypes, [&](Id<Type> made) {
           return made == object || made == anyType;
         }));
}

void transferEnd(FlowState& state, Id<IrNode> id, const RecordFunctions& ending,
                 Id<IrLocal> value) {
  OriginMask origins = identityOrigins(state, value);
  for (Id<IrFunction> function : ending.functions) {
    // The function's first local is the object that ends, so its type is compared with what was
    // made.
    if (mayEnd(state, origins, state.program.functions[function].locals.at(0).type)) {
      applyCallSummary(state, id, function, {&value, 1}, {});
    }
  }
  // The search could not name all the functions that may run. The state remembers that the result
  // is open, and if other records are expected, the value is treated as passed to an unknown call.
  if (!ending.isOpen || !mayEnd(state, origins, {})) return;
  state.hasOpenCalls = true;
  if (state.expectsOtherRecords) transferUnresolvedCall(state, id, {}, 0, {&value, 1}, {});
}

/// What the value of the local holds is dropped.
void transferEndOfParts(FlowState& state, Id<IrNode> id, Id<IrLocal> local) {
  const RecordFunctions& ending =
      recordFunctions(state, typeOf(state, local), RecordUse::End).inner;
  // Tested first because `partsOf` merges origins, which is wasted when no function can run.
  if (ending.isOpen || !ending.functions.empty()) {
    transferEnd(state, id, ending, partsOf(state, local));
  }
}

void transferRelease(FlowState& state, Id<IrNode> id, Id<IrLocal> local) {
  const FlowValue* value = managedValue(state, local);
  if (value == nullptr) return;
  // An object ends only with its last reference. If that cannot be here, neither its own function
  // nor those of its parts run.
  if (value->isObject) {
    if (!mayEnd(state, identityOf(*value), {})) return;
    transferEnd(state, id, recordFunctions(state, typeOf(state, local), RecordUse::End).own, local);
  }
  // For an object this follows its own ending; any other value drops its parts at once.
  transferEndOfParts(state, id, local);
}

void transferSlotCall(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  const Id<IrInterface>* interface = state.program.interfaceByType.find(node.type);
  bool isResolved = false;
  // It is not known which record stands behind the interface, so the effects of all
  // implementations are added up.
  for (const IrImplementation& row : state.program.implementations) {
    if (interface == nullptr) break;
    Id<Function> slot = state.program.interfaces[*interface].slots.at(size_t(node.target));
    Id<IrFunction> function = functionForSlot(state.program, row, slot);
    if (!function) continue;
    applyCallSummary(state, id, function, operands, node.destination);
    isResolved = true;
  }
  state.hasOpenCalls = true;
  // With no implementation, or with more of them expected, the call has to be taken as one that
  // may do anything.
  if (!isResolved || state.expectsOtherRecords) {
    transferUnresolvedCall(state, id, {}, 0, operands, node.destination);
  }
}

void transferForeignCall(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  Id<DeclaredFunction> declared{node.target};
  Id<Function> function = state.program.declaredFunctions[declared].function;
  const Declaration& block = state.context.declarations[state.context.functions[function].owner];
  // Blocks of the core module and those with the runtime or intrinsic tag set no flags. Their
  // operands are still followed below.
  bool isExempt = isCoreModule(state.context, block.module) || block.options.tag == runtimeTag ||
                  block.options.tag == intrinsicTag;
  if (!isExempt) {
    // The thread-safe option removes the reason for an error, not the fact that foreign code is
    // called, so `callsExternal` is set either way.
    if (!block.options.threadSafe) {
      setFlag(state, &FlowSummary::callsUnmarkedExternal, &state.externalCallSites,
              {.location = node.location, .declared = declared});
    }
    setFlag(state, &FlowSummary::callsExternal, nullptr, {});
  }
  for (Id<IrLocal> operand : irOperands(state.program, id)) {
    const Type& type = state.context.types[typeOf(state, operand)];
    // In a list of plain numbers there is nothing further to reach, so only the list itself counts
    // as changed.
    if (type.kind == TypeKind::List && isScalarKind(state.context, type.first)) {
      recordOwnModification(state, id, operand);
    } else if (type.kind == TypeKind::Address) {
      recordLoan(state, id, operand);
      const FlowValue* address = managedValue(state, operand);
      // The fresh value serves as a test: does the type behind the address carry origins at all?
      // If so, what stands there may be changed, too, and not just the struct.
      if (newFlowValue(state, type.first, -1).isManaged) {
        recordModification(state, id, address->pointee | address->reach, anyTypes, {}, 0);
      }
    } else {
      // For the remaining operands nothing limits the callee, so all that they are or lead to
      // counts as changed.
      recordModification(state, id, valueOrigins(state, operand), anyTypes, {}, 0);
    }
  }
}

void transferTaskStart(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  Id<IrFunction> started{node.target};
  addCaller(state, started);
  // The started function's changes are not taken over one by one; each value handed to the task is
  // taken as changed and kept below.
  const FlowSummary& summary = state.summaries[started];
  if (summary.callsUnmarkedExternal) {
    setFlag(state, &FlowSummary::callsUnmarkedExternal, &state.externalCallSites,
            {.location = node.location, .callee = started});
  }
  if (summary.callsExternal) setFlag(state, &FlowSummary::callsExternal, nullptr, {});
  setFlag(state, &FlowSummary::startsTask, &state.taskStartSites, {.location = node.location});
  // The object that the task belongs to stays where it is.
  for (Id<IrLocal> operand : irOperands(state.program, id).subspan(size_t(node.integer))) {
    OriginMask origins = valueOrigins(state, operand);
    // A value from a shared cell is noted as kept by the task. It is then left out of the change,
    // so the report gives one finding with the fitting text.
    if ((origins & sharedCellOrigin) != 0) state.sharedCellStores.add(id);
    recordModification(state, id, origins & ~sharedCellOrigin, anyTypes, {}, 0);
    markEscaped(state, operand);
  }
}

void transferTaskLoopRun(FlowState& state, Id<IrNode> id) {
  // The instruction carries the index of its loop as its integer.
  const TaskLoop& loop = state.program.taskLoops[{int32_t(state.program.nodes[id].integer)}];
  if (!loop.call) return;
  Id<IrFunction> target{state.program.nodes[loop.call].target};
  addCaller(state, target);
  const FlowSummary& summary = state.summaries[target];
  // An opaque target is an error of its own in the reports, so nothing is derived from it here.
  if (summary.isOpaque) return;
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  // The loop finds its elements behind the fourth operand; with fewer there is nothing to charge a
  // change to.
  const FlowValue* elements = operands.size() > 3 ? managedValue(state, operands[3]) : nullptr;
  for (size_t i = 0; i < loop.arguments.size() && elements != nullptr; i++) {
    if (loop.arguments[i] == TaskArgument::Element &&
        (summary.modified & (identityBit(i) | reachBit(i))) != 0) {
      // Changing an element does not change the list itself but what it leads to. So the mask is
      // the list's reach, whichever of the element's two bits was set.
      recordModification(state, id, elements->reach, summary.modifiedTypes, target, int(2 * i + 1));
    }
  }
  inheritFlags(state, id, target, false);
}

void transferMapEntry(FlowState& state, Id<IrLocal> result, Id<IrLocal> container) {
  FlowValue* map = managedValue(state, container);
  FlowValue* entry = managedValue(state, result);
  if (map == nullptr || entry == nullptr) return;
  // The entry is an address inside the map, so it keeps the map's identity: a write through it is
  // a change of the map. What is read through it can be anything behind the map.
  merge(state, *entry, &FlowValue::identity, map->identity);
  merge(state, *entry, &FlowValue::reach, map->reach);
  merge(state, *entry, &FlowValue::pointee, map->reach);
  shareOwners(state, *entry, *map);
  shareGot(state, *entry, *map);
  entry->objectType = map->objectType;
  setAddressedLocal(state, *entry, container);
}

/// A map compares the key with its own.
void transferKeySearch(FlowState& state, Id<IrNode> id, Id<Type> map) {
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  // Comparing keys can run a record's own equality, with the map's keys on one side and the
  // searched key on the other.
  transferRecordUse(state, id, state.context.types[map].first, RecordUse::Equality, operands[0],
                    operands[1]);
}

/// `type`: of the first operand.
void transferOperationOnRecords(FlowState& state, Id<IrNode> id, Id<Type> type) {
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  switch (state.program.nodes[id].builtin) {
    case BuiltinOperation::Print:
    case BuiltinOperation::ToText:
      for (Id<IrLocal> operand : operands) {
        transferRecordUse(state, id, typeOf(state, operand), RecordUse::Text, operand, operand);
      }
      return;
    case BuiltinOperation::ListSort:
      // The elements are compared with each other, so the list stands on both sides.
      return transferRecordUse(state, id, type, RecordUse::Order, operands[0], operands[0]);
    case BuiltinOperation::ListContains:
    case BuiltinOperation::ArrayContains:
      return transferRecordUse(state, id, type, RecordUse::Equality, operands[0], operands[1]);
    default: break;
  }
  // Of the other operations, those on maps look up a key.
  if (typeKindOf(state.context, type) == TypeKind::Map) transferKeySearch(state, id, type);
}

void transferOperation(FlowState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  if (node.builtin == BuiltinOperation::TaskStart) return transferTaskStart(state, id);
  if (node.builtin == BuiltinOperation::LoopRun) return transferTaskLoopRun(state, id);
  const OperationFacts& facts = operationFacts(node.builtin);
  // Must come before the test for operands, since an operation without any can still make an
  // object.
  if (facts.source == OperationSource::Nowhere || facts.source == OperationSource::Contents) {
    markNew(state, node.destination);
  }
  if (operands.empty()) return;
  Id<IrLocal> first = operands[0];
  Id<Type> type = typeOf(state, first);
  // What detaches a handler says so where it forgets it.
  bool isHandlerPool = typeKindOf(state.context, type) == TypeKind::Handle;
  // Filling a value that is just being made is no change that anyone could notice, which is why
  // the initial stores are exempt.
  if (facts.changes != OperationChange::Nothing && !isHandlerPool &&
      !state.program.initialStores.contains(id)) {
    recordOwnModification(state, id, first);
    // Replacing an element leaves the list's length alone. Only operations that move elements
    // count as a change of structure, which a part of a list must not have.
    if (typeKindOf(state.context, type) == TypeKind::List && movesElements(facts.changes)) {
      mergeSummary(state, currentSummary(state).structureChanged, identityOrigins(state, first));
    }
  }
  // Dropped elements may have held the last reference to something, so the functions that run at
  // its end belong to this operation, too.
  if (dropsElements(node.builtin)) transferEndOfParts(state, id, first);
  if (facts.runsRecordFunctions) transferOperationOnRecords(state, id, type);
  // Who receives it may change it.
  if (node.builtin == BuiltinOperation::ChannelSend &&
      (valueOrigins(state, operands[1]) & sharedCellOrigin) != 0) {
    state.sharedCellStores.add(id);
    // Returns before the value is stored behind the channel; otherwise the same part of the cell
    // would be followed further and found again.
    return;
  }
  // Bit i of `takes` says that operand i is stored into the first one. For binary 110 those are
  // operands 1 and 2; the container at 0 is skipped.
  for (size_t i = 1; i < operands.size(); i++) {
    if ((facts.takes >> i & 1) != 0) transferStore(state, id, first, operands[i]);
  }
  if (node.builtin == BuiltinOperation::MapEntry) {
    return transferMapEntry(state, node.destination, first);
  }
  switch (facts.source) {
    case OperationSource::Nowhere: return;
    case OperationSource::Element: return transferLoad(state, node.destination, first, false);
    // The result is a new container with the same contents, so it leads to what the source leads
    // to, but not to the source itself. With `Whole` the source is included.
    case OperationSource::Contents:
      if (const FlowValue* source = managedValue(state, first)) {
        mergeReachOrigins(state, node.destination, source->reach);
      }
      break;
    case OperationSource::Whole:
      mergeReachOrigins(state, node.destination, valueOrigins(state, first));
      break;
    case OperationSource::Same: return mergeAliasedValues(state, node.destination, first);
  }
  FlowValue* source = managedValue(state, first);
  FlowValue* result = managedValue(state, node.destination);
  if (source == nullptr || result == nullptr) return;
  shareOwners(state, *source, *result);
  addPartsGot(state, *source, *result);
}

void transferLocalAddress(FlowState& state, Id<IrLocal> address, Id<IrLocal> local) {
  FlowValue* value = managedValue(state, address);
  if (value == nullptr) return;
  // Set once, so that later walks raise no change here.
  if (!value->isLocalAddress) {
    value->addressedLocal = local;
    value->isLocalAddress = true;
    state.hasChanged = true;
  }
  FlowValue* target = managedValue(state, local);
  if (target == nullptr) return;
  // The variable and its address describe the same memory. Origins go both ways, so a store
  // through the address shows when the variable is read, and an assignment shows through the
  // address.
  merge(state, *value, &FlowValue::pointee, target->identity);
  merge(state, *value, &FlowValue::reach, target->reach);
  merge(state, *target, &FlowValue::identity, value->pointee);
  merge(state, *target, &FlowValue::reach, value->reach);
  shareOwners(state, *value, *target);
  shareGot(state, *value, *target);
}

/// What stands in a shared cell is its own: it was copied on its way in.
void transferCellContents(FlowState& state, FlowValue& value) {
  for (OriginMask FlowValue::*origins :
       {&FlowValue::identity, &FlowValue::reach, &FlowValue::pointee}) {
    merge(state, value, origins, sharedCellOrigin);
  }
}

void transferInnerAddress(FlowState& state, const IrNode& node, Id<IrLocal> base) {
  FlowValue* holder = managedValue(state, base);
  FlowValue* value = managedValue(state, node.destination);
  if (holder == nullptr || value == nullptr) return;
  value->objectType = holder->objectType;
  if (holder->isSharedCell) return transferCellContents(state, *value);
  // The address keeps the identity of the object that it points into, so a store through it counts
  // as a change of that object. Reading through it gives what the object leads to.
  merge(state, *value, &FlowValue::identity, holder->identity);
  merge(state, *value, &FlowValue::reach, holder->reach);
  merge(state, *value, &FlowValue::pointee, holder->reach);
  merge(state, *holder, &FlowValue::reach, value->reach);
  shareOwners(state, *value, *holder);
  shareGot(state, *value, *holder);
  value->isVariable = holder->isVariable;
  bool isAddress = typeKindOf(state.context, typeOf(state, base)) == TypeKind::Address;
  // For a field of a field the base is already an address, and its variable is taken over. For a
  // value in a local, the base is the variable. In both cases a store through a nested address
  // finds its way back to the same local.
  setAddressedLocal(state, *value, isAddress ? holder->addressedLocal : base);
}

/// A new object. One in a pool belongs to whom the pool belongs.
void transferAllocation(FlowState& state, Id<IrNode> id, Id<IrLocal> object, Id<IrLocal> pool) {
  markNew(state, object);
  Id<Type> type = typeOf(state, object);
  // `madeTypes` serves to decide whose ending may run, so a type without a finalizer need not be
  // noted.
  if (const Id<IrRecord>* record = state.program.recordByType.find(type);
      record != nullptr && state.program.records[*record].finalizer) {
    addTypes(state, currentSummary(state).madeTypes, {&type, 1});
  }
  if (managedValue(state, pool) == nullptr) return;
  if (!state.program.initialStores.contains(id)) {
    // Taking an object from a pool changes the pool. Only the origin of shared cells is left out,
    // so an allocation there is no finding by itself.
    recordOwnModification(state, id, pool, sharedCellOrigin);
  }
  // The pool holds the new object, which therefore belongs to whatever the pool came from.
  transferStore(state, id, pool, object);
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
    // None of these makes another object: the result is the same value under another name or type.
    case IrNodeKind::Payload: return mergeAliasedValues(state, result, first);
    case IrNodeKind::Release: return transferRelease(state, id, first);
    case IrNodeKind::LocalAddress: return transferLocalAddress(state, result, first);
    case IrNodeKind::ElementAddress:
      if (typeKindOf(state.context, node.type) == TypeKind::Map) {
        // Indexing a map compares keys first; the address of the entry is then treated like that
        // of a field.
        transferKeySearch(state, id, node.type);
      }
      [[fallthrough]];
    case IrNodeKind::FieldAddress: return transferInnerAddress(state, node, first);
    case IrNodeKind::Load: return transferLoad(state, result, first, true);
    case IrNodeKind::Store:
      if (state.program.foreignStores.contains(id)) {
        // A store marked as foreign is recorded as a loan instead of a change, as when C gets the
        // address of the struct.
        recordLoan(state, id, first);
      } else if (!state.program.initialStores.contains(id)) {
        recordOwnModification(state, id, first);
      }
      return transferStore(state, id, first, operands[1]);
    case IrNodeKind::Field: {
      const FlowValue* holder = managedValue(state, first);
      FlowValue* value = managedValue(state, result);
      if (holder == nullptr || value == nullptr) return;
      // What lies in a shared cell gets the cell's origin instead of the holder's own.
      if (holder->isSharedCell) return transferCellContents(state, *value);
      return transferLoad(state, result, first, false);
    }
    case IrNodeKind::Allocate: return transferAllocation(state, id, result, first);
    case IrNodeKind::Compare: {
      bool isEquality =
          node.operation == IrOperator::Equal || node.operation == IrOperator::NotEqual;
      return transferRecordUse(state, id, typeOf(state, first),
                               isEquality ? RecordUse::Equality : RecordUse::Order, first,
                               operands[1]);
    }
    case IrNodeKind::Call: {
      bool isInitial = state.program.initialStores.contains(id);
      // An initial call works on an object that is still being made, so changes of its first
      // operand are hidden; its other effects are applied as usual.
      return applyCallSummary(state, id, {node.target}, operands, result,
                              isInitial ? identityBit(0) | reachBit(0) : 0);
    }
    case IrNodeKind::CallSlot: return transferSlotCall(state, id);
    case IrNodeKind::CallForeign: return transferForeignCall(state, id);
    case IrNodeKind::Builtin: return transferOperation(state, id);
    case IrNodeKind::Return: {
      const FlowValue* value = managedValue(state, first);
      if (value == nullptr) return;
      // The identity and reach of the result are kept apart, because a caller treats getting the
      // parameter itself differently from getting something that leads to it.
      mergeSummary(state, currentSummary(state).resultIdentity, identityOf(*value));
      mergeSummary(state, currentSummary(state).resultReach, value->reach);
      // An array takes its elements along.
      return mergeSummary(state, currentSummary(state).escaped, valueOrigins(state, first));
    }
    case IrNodeKind::CallValue:
      // The target of such a call is only known when it runs. It counts as emitting an event, and
      // its operands as passed to a call that may do anything.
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
  // All values start afresh on each analysis, while the summary stays and keeps growing.
  // Parameters get their position as origin; other locals get -1.
  for (int32_t i = 0; i < int32_t(function.locals.size()); i++) {
    bool isParameter = i < function.parameterCount;
    state.values.push_back(
        newFlowValue(state, function.locals[size_t(i)].type, isParameter ? i : -1));
  }
  state.values.resize(function.locals.size() * 2, {.isManaged = true});
  state.summaryHasChanged = false;
  // The blocks are laid out in one list and branches are ignored: an origin found anywhere holds
  // in the whole function, whatever path leads there.
  state.nodes.clear();
  for (Id<IrBlock> block : function.blocks) {
    const std::vector<Id<IrNode>>& nodes = state.program.blocks[block].nodes;
    state.nodes.insert(state.nodes.end(), nodes.begin(), nodes.end());
  }
  // Values only ever gain origins, so this ends. What is known goes both ways, so the walks do,
  // too.
  do {
    state.hasChanged = false;
    for (Id<IrNode> node : state.nodes) transferInstruction(state, node);
    // The next walk goes the other way. Facts that flow back from a later instruction to an
    // earlier one then need fewer walks.
    std::ranges::reverse(state.nodes);
  } while (state.hasChanged);
  return state.summaryHasChanged;
}

}  // namespace

void computeFlowSummaries(FlowState& state) {
  // Collected before the first analysis, because `possibleOrigins` drops the shared-cell origin
  // for types that are not in this set.
  for (const auto& [value, cell] : state.context.sharedCellTypeByType) {
    state.sharedCellTypes.add(value);
    state.sharedCellTypes.add(cell);
    for (Id<Type> type : reachableTypes(state.reachable, value)) state.sharedCellTypes.add(type);
  }
  std::vector<Id<IrFunction>> queue;
  for (Id<IrFunction> id : state.program.functions.ids()) {
    const IrFunction& function = state.program.functions[id];
    bool hasBody = !function.blocks.empty();
    // A wider function has more parameters than the masks are meant to tell apart, so it is not
    // analyzed even if it has a body.
    bool isTooWide = function.parameterCount > maximumFlowParameters;
    // Each function gets one row in each table, also an opaque one, in the order of the ids that
    // index them. The rows must all exist before the queue runs, since a call may lead to any of
    // them.
    state.summaries.add(
        {.isOpaque = !hasBody || isTooWide,
         .storedIntoParameter = std::vector<OriginMask>(size_t(function.parameterCount)),
         .storedIntoParts = std::vector<OriginMask>(size_t(function.parameterCount))});
    state.callers.add({});
    state.isQueued.add(hasBody && !isTooWide);
    if (hasBody && !isTooWide) queue.push_back(id);
    // Saved summaries are for functions within the limit whose body is not here; those with a body
    // are analyzed instead.
    if (hasBody || isTooWide) continue;
    if (const std::string* text =
            state.context.records.savedFlowSummaryTexts.find(flowSummaryKey(state, id))) {
      // If the text cannot be parsed, the function stays opaque and its calls may do anything.
      state.summaries[id].isOpaque = !parseFlowSummary(state, id, *text);
    }
  }
  size_t next = 0;
  while (next < queue.size()) {
    Id<IrFunction> function = queue[next++];
    // Cleared before the analysis, so that a recursive function, which is its own caller, can be
    // queued again when its summary grows.
    state.isQueued[function] = false;
    // Drops the finished part now and then, once it is the larger half. With 5000 done of 9000,
    // the remaining 4000 move to the front; waiting until then keeps the cost of moving low.
    if (next > 4096 && next > queue.size() / 2) {
      queue.erase(queue.begin(), queue.begin() + std::ptrdiff_t(next));
      next = 0;
    }
    // An unchanged summary gives the callers nothing new, and that is what lets the queue run
    // empty.
    if (!analyzeFunctionFlow(state, function)) continue;
    for (Id<IrFunction> caller : state.callers[function]) {
      // An opaque caller has a fixed summary, and one already waiting will see the new state
      // anyway. The exchange tests and marks in one step.
      if (state.summaries[caller].isOpaque || std::exchange(state.isQueued[caller], true)) continue;
      queue.push_back(caller);
    }
  }
}

}  // namespace rung
