/*
 * Works out where the interface values in an expression may come from: records they hold, records
 * whose fields they were read from, parameters of the function being walked, or an opaque source
 * that cannot be followed. The walk starts in summarizeValue, which answers from the type where it
 * can and otherwise goes down by node kind, with calls handed on by their resolution. A call to a
 * function with a body uses a summary of its return values, worked out once and kept in
 * state.results. While such a body is walked, state.function and state.locals describe that
 * function, so they are swapped in and restored around it. Results are joined with
 * mergeAccessSummary.
 */
#include <algorithm>

#include "analysis/access_state.h"
#include "model/builtins.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Opaque means that the source is unknown. That is not the same as an empty summary, which says
// that the value brings in nothing that has to be followed.
AccessSummary opaqueSummary() { return {.isOpaque = true}; }

// An untracked or null record gives an empty summary, not an opaque one: its source is known, but
// there is nothing to record.
AccessSummary recordSummary(const CompilationContext& context, Id<Declaration> record) {
  AccessSummary summary;
  if (isTrackedRecord(context, record)) summary.held.push_back(record);
  return summary;
}

// Both lists have to be sorted by id, because includes and set_union rely on the order. Returns
// true only if the target grew: {2, 5} merged with {5, 7} becomes {2, 5, 7} and gives true, and
// merging {5, 7} again gives false without building a new list.
bool mergeSorted(std::vector<Id<Declaration>>& target, const std::vector<Id<Declaration>>& source) {
  if (std::ranges::includes(target, source)) return false;
  std::vector<Id<Declaration>> both;
  std::ranges::set_union(target, source, std::back_inserter(both));
  target = std::move(both);
  return true;
}

// Does the search without looking at the cache for this declaration; structHoldsInterface stores
// the answer. Members of a tuple are asked with the narrower mayHoldInterfaceElement, so a
// collection inside a tuple does not count, while members of a result record are asked with
// mayHoldInterface.
bool findInterfaceMember(AccessState& state, Id<Declaration> id) {
  const CompilationContext& context = state.context;
  const Declaration& declaration = context.declarations[id];
  auto anyMember = [&](auto holds) {
    return std::ranges::any_of(declaration.members, [&](Id<Member> member) {
      return holds(state, context.members[member].type);
    });
  };
  switch (declaration.kind) {
    case DeclarationKind::ForeignStruct: return structHoldsCallback(context, id, true);
    case DeclarationKind::ResultRecord: return anyMember(mayHoldInterface);
    case DeclarationKind::Tuple: return anyMember(mayHoldInterfaceElement);
    default: return false;
  }
}

/// Tuples, foreign structs and the results of foreign functions that hold an interface value.
bool structHoldsInterface(AccessState& state, Id<Type> type) {
  Id<Declaration> declaration = state.context.types[type].declaration;
  if (!declaration) return false;
  if (const bool* known = state.holdsInterface.find(declaration)) return *known;
  bool holds = findInterfaceMember(state, declaration);
  // Entered only after the search, since looking at the members can come back here for other
  // declarations and add their entries first.
  state.holdsInterface.add(declaration, holds);
  return holds;
}

/// A value whose type names its record.
bool isPlainObject(AccessState& state, Id<Type> type) {
  // For these types summarizeValue can answer from the declaration alone, without looking at the
  // expression. References always qualify; a struct does so only if no interface value can sit
  // inside it.
  if (!type) return false;
  TypeKind kind = typeKindOf(state.context, type);
  return kind == TypeKind::Reference ||
         (kind == TypeKind::Struct && !structHoldsInterface(state, type));
}

bool isKind(const CompilationContext& context, Id<Type> type, TypeKind kind) {
  return type && typeKindOf(context, type) == kind;
}

// A parameter stands for whatever the caller passes, so it becomes a bit: position 2 gives the
// mask 4. What state.locals knows about the same local is merged on top, so a parameter can have
// both a bit and records.
AccessSummary localSummary(AccessState& state, Id<Local> id) {
  const Local& local = state.context.locals[id];
  AccessSummary summary;
  if (local.isParameter) {
    if (local.parameterPosition < 0) return opaqueSummary();  // of an event
    const std::vector<Id<Parameter>>& parameters =
        state.context.functions[state.function].parameters;
    size_t position = size_t(local.parameterPosition);
    // The bit only makes sense for the function in state.function. If the parameter at this
    // position has another local, the local belongs to a different function and must not claim a
    // bit here.
    if (position < parameters.size() &&
        state.context.parameters[parameters[position]].local == id) {
      // Positions from countedParameters on have no bit in the mask, so a call could not put the
      // argument in their place.
      if (position >= countedParameters) return opaqueSummary();
      summary.parameters = uint64_t(1) << position;
    }
  }
  if (const AccessSummary* known = state.locals.find(id)) mergeAccessSummary(summary, *known);
  return summary;
}

// Does not look for what was stored in the field. It names the record that declares the field as
// the source, so one answer covers all objects of that record.
AccessSummary fieldSummary(AccessState& state, const SyntaxNode& access) {
  const CompilationContext& context = state.context;
  Id<Type> type = nodeType(context, access.childA);
  if (!type) return opaqueSummary();
  // Structs that hold interface values are not taken apart by member: reading one member counts as
  // reading the whole struct.
  if (typeKindOf(context, type) == TypeKind::Struct && structHoldsInterface(state, type)) {
    return summarizeValue(state, access.childA);
  }
  Id<Declaration> declaration = context.types[type].declaration;
  if (!declaration) return opaqueSummary();
  AccessSummary summary;
  if (isTrackedRecord(context, declaration)) summary.fieldSources.push_back(declaration);
  return summary;
}

AccessSummary mergedSummary(AccessState& state, std::span<const Id<SyntaxNode>> nodes) {
  AccessSummary summary;
  for (Id<SyntaxNode> node : nodes) mergeAccessSummary(summary, summarizeValue(state, node));
  return summary;
}

AccessSummary tupleSummary(AccessState& state, Id<SyntaxNode> tuple) {
  const CompilationContext& context = state.context;
  AccessSummary summary;
  // Struct and reference elements are followed even if they hold no interface value themselves, so
  // that the records they name enter the summary. Other elements, such as numbers or collections,
  // add nothing.
  for (Id<SyntaxNode> element : childList(context.tree, tuple)) {
    Id<Type> type = nodeType(context, element);
    if (type && (mayHoldInterfaceElement(state, type) || isKind(context, type, TypeKind::Struct) ||
                 isKind(context, type, TypeKind::Reference))) {
      mergeAccessSummary(summary, summarizeValue(state, element));
    }
  }
  return summary;
}

/// Merges what the arguments of a call refer to, as far as `accepts(position, argument)` says so.
void mergeArguments(AccessState& state, AccessSummary& summary, Id<SyntaxNode> call, auto accepts) {
  // Counts positions of parameters, which may differ from the order in which the arguments are
  // written. A position without an argument node is passed over.
  for (int32_t i = 0; i < state.context.nodeInfo[call].arguments.count; i++) {
    Id<SyntaxNode> argument = argumentForParameter(state.context, call, i);
    if (argument && accepts(size_t(i), argument)) {
      mergeAccessSummary(summary, summarizeValue(state, argument));
    }
  }
}

/// The result of the function, with the arguments in place of its parameters.
AccessSummary functionCallSummary(AccessState& state, Id<SyntaxNode> call, Id<Function> id) {
  const Function& function = state.context.functions[id];
  // With no return value to look at, merging would leave an empty summary, which would wrongly
  // read as a result that holds nothing.
  if (function.isResultKnown && function.hasBody && function.returnValues.empty()) {
    return opaqueSummary();
  }
  AccessSummary summary = getFunctionAccessSummary(state, id);
  // These bits number the parameters of the called function, so they are taken out before anything
  // is merged; left in, they would be read as parameters of the caller. With the mask 5, arguments
  // 0 and 2 are summarized, and any bits they bring belong to the caller. The range check has to
  // come before the shift.
  uint64_t parameters = std::exchange(summary.parameters, 0);
  mergeArguments(state, summary, call, [&](size_t i, Id<SyntaxNode>) {
    return i < countedParameters && (parameters >> i & 1) != 0;
  });
  return summary;
}

AccessSummary structValueSummary(AccessState& state, Id<SyntaxNode> call) {
  const CompilationContext& context = state.context;
  const std::vector<Id<Member>>& members =
      context.declarations[context.nodeInfo[call].declaration].members;
  AccessSummary summary;
  // Arguments and members are matched by position, and the type of the member decides. An argument
  // for a member that cannot hold an interface value is not looked at.
  mergeArguments(state, summary, call, [&](size_t i, Id<SyntaxNode>) {
    return i < members.size() && mayHoldInterface(state, context.members[members[i]].type);
  });
  return summary;
}

/// Foreign code gives back what it got: a registration holds the callbacks of its call.
AccessSummary foreignCallSummary(AccessState& state, Id<SyntaxNode> call) {
  const CompilationContext& context = state.context;
  const std::vector<Id<Parameter>>& parameters =
      context.functions[context.nodeInfo[call].function].parameters;
  AccessSummary summary;
  mergeArguments(state, summary, call, [&](size_t i, Id<SyntaxNode> argument) {
    Id<Type> type = nodeType(context, argument);
    if (!type) return false;
    // A record turns into an interface value when the parameter asks for one, which the type of
    // the argument does not show. Arguments past the declared parameters are judged by their own
    // type alone.
    bool becomesInterface =
        (isKind(context, type, TypeKind::Reference) || isKind(context, type, TypeKind::Struct)) &&
        i < parameters.size() &&
        isKind(context, context.parameters[parameters[i]].type, TypeKind::Interface);
    return becomesInterface || mayHoldInterface(state, type);
  });
  return summary;
}

AccessSummary builtinMethodSummary(AccessState& state, Id<SyntaxNode> call) {
  const CompilationContext& context = state.context;
  switch (context.nodeInfo[call].builtin) {
    // Elements of collections were checked on their way in.
    case Builtin::ListPop:
    case Builtin::ListRemoveAt:
    case Builtin::ListGet:
    case Builtin::ListCopy:
    case Builtin::MapGet:
    case Builtin::MapValues:
    case Builtin::MapCopy:
    case Builtin::PoolGet:
    case Builtin::ChannelGet:
    case Builtin::ChannelReceive: return {};
    case Builtin::ArrayGet:
    case Builtin::NullableOrFail:
    case Builtin::OutcomeValue: return summarizeValue(state, methodCallReceiver(context, call));
    // Either the content or the fallback may come out, so both are merged.
    case Builtin::NullableOrDefault: {
      AccessSummary summary = summarizeValue(state, methodCallReceiver(context, call));
      mergeAccessSummary(summary, summarizeValue(state, firstArgumentValue(context, call)));
      return summary;
    }
    default: return opaqueSummary();
  }
}

// A constructor call is described by the record it makes, whatever its arguments are. New
// collections, empty nullables and failures carry no value yet and give an empty summary, while a
// success passes on the summary of what it wraps.
AccessSummary callAccessSummary(AccessState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = state.context.nodeInfo[call];
  switch (info.resolution) {
    case NodeResolution::FunctionCall: return functionCallSummary(state, call, info.function);
    case NodeResolution::ConstructorCall: return recordSummary(state.context, info.declaration);
    case NodeResolution::StructValue: return structValueSummary(state, call);
    case NodeResolution::BuiltinMethod: return builtinMethodSummary(state, call);
    case NodeResolution::ForeignCall: return foreignCallSummary(state, call);
    case NodeResolution::NewList:
    case NodeResolution::NewMap:
    case NodeResolution::NewPool:
    case NodeResolution::EmptyNullable:
    case NodeResolution::Failure: return {};
    case NodeResolution::Success:
      return summarizeValue(state, firstArgumentValue(state.context, call));
    default: return opaqueSummary();
  }
}

}  // namespace

// Returns whether the target gained anything, so merging can be repeated until nothing changes.
// Both lists must be merged even if the first one grew, hence |= and not a short-circuiting test,
// and new bits have to be looked for before the masks are joined.
bool mergeAccessSummary(AccessSummary& target, const AccessSummary& source) {
  bool isNew = mergeSorted(target.held, source.held);
  isNew |= mergeSorted(target.fieldSources, source.fieldSources);
  isNew |= (source.parameters & ~target.parameters) != 0 || (source.isOpaque && !target.isOpaque);
  target.parameters |= source.parameters;
  target.isOpaque |= source.isOpaque;
  return isNew;
}

// Besides being of a record kind, the declaration needs a syntax node; a record without one is
// left out of every summary made here.
bool isTrackedRecord(const CompilationContext& context, Id<Declaration> id) {
  if (!id) return false;
  const Declaration& declaration = context.declarations[id];
  return declaration.node && isRecordKind(declaration.kind);
}

bool mayHoldInterface(AccessState& state, Id<Type> type) {
  if (!type) return false;
  switch (typeKindOf(state.context, type)) {
    case TypeKind::Interface:
    case TypeKind::Registration: return true;
    case TypeKind::Struct: return structHoldsInterface(state, type);
    default:
      return anyPart(state.context, type,
                     [&](Id<Type> part) { return mayHoldInterface(state, part); });
  }
}

// Sees through arrays, nullables and outcomes to what they wrap, but stops at collections, whose
// elements are checked when they go in. An array of nullable interfaces gives true; an array of
// lists of interfaces gives false.
bool mayHoldInterfaceElement(AccessState& state, Id<Type> type) {
  if (!type || isCollectionType(state.context, type)) return false;
  const Type& row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome: return mayHoldInterfaceElement(state, row.first);
    default: return mayHoldInterface(state, type);
  }
}

AccessSummary summarizeValue(AccessState& state, Id<SyntaxNode> id) {
  if (!id) return opaqueSummary();
  const CompilationContext& context = state.context;
  const SyntaxNode& node = context.tree.nodes[id];
  const NodeInfo& info = context.nodeInfo[id];
  // This shortcut comes before the switch, so the cases below only see values whose type does not
  // settle the record by itself.
  if (isPlainObject(state, info.type)) {
    return recordSummary(context, context.types[info.type].declaration);
  }
  switch (node.kind) {
    case NodeKind::NameExpr:
      if (info.resolution != NodeResolution::Local) return opaqueSummary();
      return localSummary(state, info.local);
    case NodeKind::MemberExpr:
      if (info.resolution != NodeResolution::Field) return opaqueSummary();
      return fieldSummary(state, node);
    case NodeKind::CallExpr: return callAccessSummary(state, id);
    case NodeKind::IndexExpr: {
      Id<Type> type = nodeType(context, node.childA);
      // An element of a collection was checked on its way in. For anything else that can be
      // indexed, the whole container answers for each of its elements.
      if (type && isCollectionType(context, type)) return {};
      return summarizeValue(state, node.childA);
    }
    case NodeKind::NullExpr: return {};
    case NodeKind::ConditionalExpr: {
      AccessSummary summary = summarizeValue(state, node.childA);
      mergeAccessSummary(summary, summarizeValue(state, node.childB));
      return summary;
    }
    case NodeKind::ListExpr:
    case NodeKind::RepeatExpr:
      // A literal that makes a new list is a collection and stays empty here; otherwise its
      // elements are part of the value and are merged.
      if (info.resolution == NodeResolution::NewList) return {};
      return mergedSummary(state, childList(context.tree, id));
    case NodeKind::MapExpr:
      if (info.resolution == NodeResolution::NewMap) return {};
      return mergedSummary(state, secondChildList(context.tree, id));
    case NodeKind::TupleExpr: return tupleSummary(state, id);
    default: return opaqueSummary();
  }
}

AccessSummary getFunctionAccessSummary(AccessState& state, Id<Function> id) {
  if (const AccessSummary* known = state.results.find(id)) return *known;
  const Function& function = state.context.functions[id];
  AccessSummary result;
  if (function.hasBody) {
    // A function that returns its own result is opaque.
    state.results.add(id, opaqueSummary());
    // localSummary reads both fields, so they must describe the function whose return values are
    // being walked. With the caller's fields left in place, parameter bits would be checked
    // against the wrong parameter list.
    Id<Function> caller = std::exchange(state.function, id);
    Map<Id<Local>, AccessSummary> callerLocals = std::exchange(state.locals, {});
    // A result that cannot hold an interface value needs no summaries of the locals, which saves a
    // walk over the body.
    if (mayHoldInterface(state, function.resultType)) summarizeLocals(state);
    for (Id<SyntaxNode> value : function.returnValues) {
      if (value) mergeAccessSummary(result, summarizeValue(state, value));
    }
    state.function = caller;
    state.locals = std::move(callerLocals);
  } else {
    result = parseAccessSummary(state, id);
  }
  // Replaces the opaque entry that stood in during the walk. If a function met on the way returned
  // the result of this one, it read that entry and keeps its own summary, opaque part included.
  state.results[id] = result;
  return result;
}

// A call whose callee is not a member expression has no receiver; summarizeValue turns the null id
// into an opaque summary.
Id<SyntaxNode> methodCallReceiver(const CompilationContext& context, Id<SyntaxNode> call) {
  const SyntaxNode& callee = context.tree.nodes[nodeChildA(context, call)];
  return callee.kind == NodeKind::MemberExpr ? callee.childA : Id<SyntaxNode>{};
}

// The child list holds argument nodes, so the value is one step further down. Takes the first
// argument as written; without arguments the id is null.
Id<SyntaxNode> firstArgumentValue(const CompilationContext& context, Id<SyntaxNode> call) {
  std::span<const Id<SyntaxNode>> arguments = childList(context.tree, call);
  return arguments.empty() ? Id<SyntaxNode>{} : nodeChildA(context, arguments.front());
}

}  // namespace rung
