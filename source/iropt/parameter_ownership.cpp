#include "iropt/parameter_ownership.h"

#include <algorithm>

#include "iropt/known_calls.h"
#include "iropt/node_changes.h"
#include "iropt/reference_queries.h"
#include "iropt/value_receivers.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"
#include "support/side_column.h"

namespace rung {
namespace {

constexpr int maximumSteps = 3;       // from a copy to the place that keeps it
constexpr int maximumDepth = 12;      // from a value to what it was read from
constexpr int maximumDistance = 100;  // from a call to the release of its argument
constexpr size_t maximumUses = 100;   // of a variable that gets a copy

/// How a call can come to a reference that it hands on.
enum class Supply : uint8_t {
  Copy,       // it has to make one
  Constant,   // nobody counts it
  Release,    // the caller releases its own behind the call
  Parameter,  // of the caller, which may own it
};

struct Argument {
  Supply supply = Supply::Copy;
  Id<IrNode> release{};
  Id<IrNode> last{};  // the copy that is released, when the variable gets another value first
  Id<IrLocal> local{};
  bool isCopied = false;  // the caller has made its reference from another one, and may not need it
};

struct CallSite {
  Id<IrFunction> caller{};
  Id<IrNode> call{};
  std::vector<Argument> arguments;
};

struct OwnershipSearch {
  OwnershipSearch(ReferenceState& references, int32_t functions)
      : state(references),
        isCandidate(functions, false),
        callSites(functions, {}),
        keptAt(functions, {}) {}

  ReferenceState& state;
  SideColumn<IrFunction, bool> isCandidate;
  SideColumn<IrFunction, std::vector<CallSite>> callSites;
  /// By parameter: the nodes at which an owned one is handed on.
  SideColumn<IrFunction, std::vector<std::vector<Id<IrNode>>>> keptAt;
};

const IrNode& nodeOf(const ReferenceState& state, Id<IrNode> id) { return state.program.nodes[id]; }

void findCandidates(OwnershipSearch& search) {
  ReferenceState& state = search.state;
  const IrProgram& program = state.program;
  search.isCandidate = findFunctionsWithKnownCalls(state);
  for (Id<IrFunction> id : program.functions.ids()) {
    const IrFunction& function = program.functions[id];
    if (function.kind != IrFunctionKind::Ordinary) search.isCandidate[id] = false;
    search.keptAt[id].resize(size_t(function.parameterCount));
  }
}

/// The function begins with a reference of its own to a parameter that it changes.
Id<IrNode> ownRetain(const ReferenceState& state, Id<IrLocal> parameter) {
  const std::vector<Id<IrNode>>& uses = state.localUses[size_t(parameter.index)];
  bool isOwn = !uses.empty() && nodeOf(state, uses[0]).kind == IrNodeKind::Retain;
  return isOwn ? uses[0] : Id<IrNode>{};
}

/// The value is that of the local, a part of it, or the address of one.
bool leadsTo(const ReferenceState& state, Id<IrLocal> value, Id<IrLocal> local) {
  for (int depth = 0; depth < maximumDepth; depth++) {
    if (value == local) return true;
    Id<IrNode> definition = findSoleDefinition(state, value);
    if (isParameter(state, value) || !definition ||
        !passesValueOn(state, nodeOf(state, definition))) {
      return false;
    }
    value = irOperand(state.program, definition, 0);
  }
  return true;
}

/// Finds the release, behind the call, of what the argument's local held, with nothing between that
/// needs the value.
void findLaterRelease(const ReferenceState& state, Id<IrNode> call, Argument& argument) {
  const std::vector<Id<IrNode>>& nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[call]);
  size_t first = size_t(state.nodePosition[call]) + 1;
  Id<IrLocal> held = argument.local;
  bool isReplaced = false;
  for (size_t i = first; i < std::min(nodes.size(), first + maximumDistance); i++) {
    const IrNode& node = nodeOf(state, nodes[i]);
    std::span<const Id<IrLocal>> operands = irOperands(state.program, nodes[i]);
    if (node.kind == IrNodeKind::Release && operands[0] == held) {
      if (isReplaced == bool(argument.last)) argument.release = nodes[i];
      return;
    }
    if (node.kind == IrNodeKind::Copy && operands[0] == argument.local && !argument.last &&
        state.localUses[size_t(node.destination.index)].size() == 1) {
      argument.last = nodes[i];
      held = node.destination;
      continue;
    }
    bool readsIt = !isReplaced && std::ranges::any_of(operands, [&](Id<IrLocal> operand) {
      return leadsTo(state, operand, argument.local);
    });
    if (readsIt) return;
    if (node.destination != argument.local) continue;
    if (!argument.last) return;
    isReplaced = true;
  }
}

/// The only value that the local gets comes from something else that holds it.
bool isCopied(const ReferenceState& state, Id<IrLocal> local) {
  Id<IrNode> definition = findSoleDefinition(state, local);
  for (int depth = 0; definition && depth < maximumDepth; depth++) {
    IrNodeKind kind = nodeOf(state, definition).kind;
    if (kind != IrNodeKind::Copy) return kind == IrNodeKind::CopyRetain;
    definition = findSoleDefinition(state, irOperand(state.program, definition, 0));
  }
  return false;
}

Argument findSupply(const ReferenceState& state, Id<IrNode> call, size_t position) {
  std::span<const Id<IrLocal>> operands = irOperands(state.program, call);
  Argument argument{.local = operands[position]};
  bool isSingle = std::ranges::count_if(operands, [&](Id<IrLocal> operand) {
                    return leadsTo(state, operand, argument.local);
                  }) == 1;
  if (isParameter(state, argument.local) && !ownRetain(state, argument.local)) {
    if (isSingle) argument.supply = Supply::Parameter;
    return argument;
  }
  const std::vector<Id<IrNode>>& definitions = state.localDefinitions[size_t(argument.local.index)];
  if (definitions.size() == 1 && nodeOf(state, definitions[0]).kind == IrNodeKind::Constant) {
    argument.supply = Supply::Constant;
  } else if (isSingle) {
    findLaterRelease(state, call, argument);
    if (argument.release) argument.supply = Supply::Release;
    argument.isCopied = isCopied(state, argument.local);
  }
  return argument;
}

/// Looks at every caller once, for all its calls.
void findCallSites(OwnershipSearch& search) {
  ReferenceState& state = search.state;
  for (Id<IrFunction> caller : state.program.functions.ids()) {
    buildDefUseLists(state, caller);
    placeNodes(state, caller);
    for (Id<IrBlock> block : state.program.functions[caller].blocks) {
      for (Id<IrNode> id : state.program.blocks[block].nodes) {
        const IrNode& node = nodeOf(state, id);
        if (node.kind != IrNodeKind::Call || !search.isCandidate[{node.target}]) continue;
        CallSite site{caller, id};
        for (size_t i = 0; i < irOperands(state.program, id).size(); i++) {
          site.arguments.push_back(findSupply(state, id, i));
        }
        search.callSites[{node.target}].push_back(std::move(site));
      }
    }
  }
}

/// The node takes over the local's reference, and does nothing else with the local.
bool takesOnly(const ReferenceState& state, Id<IrNode> id, Id<IrLocal> local) {
  const IrNode& node = nodeOf(state, id);
  if (node.kind == IrNodeKind::Builtin && operationFacts(node.builtin).keepsCounts) return false;
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  auto isDerived = [&](Id<IrLocal> operand) { return leadsTo(state, operand, local); };
  if (std::ranges::count_if(operands, isDerived) != 1) return false;
  size_t position = size_t(std::find(operands.begin(), operands.end(), local) - operands.begin());
  return takesOperand(state.program, node, position);
}

/// The variable needs a value of its own: it is changed, or its value goes somewhere else.
bool needsOwnValue(const ReferenceState& state, Id<IrLocal> variable, int steps) {
  auto isWritten = [&](Id<IrNode> id) {
    const IrNode& node = nodeOf(state, id);
    if (node.kind != IrNodeKind::LocalAddress) return false;
    return std::ranges::any_of(
        state.localUses[size_t(node.destination.index)], [&](Id<IrNode> part) {
          return nodeOf(state, part).kind == IrNodeKind::FieldAddress &&
                 std::ranges::any_of(
                     state.localUses[size_t(nodeOf(state, part).destination.index)],
                     [&](Id<IrNode> use) { return nodeOf(state, use).kind == IrNodeKind::Store; });
        });
  };
  const std::vector<Id<IrNode>>& uses = state.localUses[size_t(variable.index)];
  return steps <= maximumSteps && uses.size() <= maximumUses &&
         std::ranges::any_of(uses, [&](Id<IrNode> use) {
           const IrNode& node = nodeOf(state, use);
           return takesOnly(state, use, variable) || isWritten(use) ||
                  (node.kind == IrNodeKind::Copy &&
                   state.localUses[size_t(node.destination.index)].size() == 1 &&
                   needsOwnValue(state, node.destination, steps + 1));
         });
}

/// All that happens to the copy is that it goes to a place that keeps it.
bool isKept(const ReferenceState& state, Id<IrLocal> copy, int steps = 0) {
  const std::vector<Id<IrNode>>& uses = state.localUses[size_t(copy.index)];
  if (steps > maximumSteps || uses.size() != 1 ||
      state.localDefinitions[size_t(copy.index)].size() != 1) {
    return false;
  }
  const IrNode& node = nodeOf(state, uses[0]);
  if (node.kind == IrNodeKind::Copy) return needsOwnValue(state, node.destination, steps + 1);
  if (!takesOnly(state, uses[0], copy)) return false;
  bool isWrapped = node.kind == IrNodeKind::Wrap || node.kind == IrNodeKind::ToInterface;
  return !isWrapped || isKept(state, node.destination, steps + 1);
}

/// Reads a number of a record, which is there even when its references have gone elsewhere.
bool readsNumbers(const ReferenceState& state, Id<IrNode> id) {
  const IrNode& node = nodeOf(state, id);
  if (node.kind == IrNodeKind::Load) {
    return !isRefCountedType(state.context, currentLocalType(state, node.destination));
  }
  return (node.kind == IrNodeKind::LocalAddress || node.kind == IrNodeKind::FieldAddress) &&
         std::ranges::all_of(state.localUses[size_t(node.destination.index)],
                             [&](Id<IrNode> use) { return readsNumbers(state, use); });
}

/// Every way through the function comes to one of the nodes, and none needs the parameter later.
bool areLastUsesOnAllPaths(const ReferenceState& state, const std::vector<Id<IrNode>>& lastUses,
                           Id<IrLocal> parameter) {
  const IrFunction& function = state.program.functions[state.currentFunction];
  size_t count = function.blocks.size();
  std::vector<int32_t> lastUseAt(count, -1);  // by block: position
  std::vector<int32_t> following;
  for (Id<IrNode> use : lastUses) {
    auto home = size_t(state.nodeBlock[use]);
    if (std::exchange(lastUseAt[home], state.nodePosition[use]) >= 0) return false;
    std::ranges::copy(irSuccessors(state.program, function, int32_t(home)),
                      std::back_inserter(following));
  }
  // 1: reached before such a node, 2: reached after one.
  std::vector<uint8_t> reached(count);
  auto spread = [&](std::vector<int32_t> pending, uint8_t mark) {
    while (!pending.empty()) {
      auto block = size_t(pending.back());
      pending.pop_back();
      if ((reached[block] & mark) != 0) continue;
      reached[block] |= mark;
      if (mark == 1 && lastUseAt[block] >= 0) continue;
      for (int32_t next : irSuccessors(state.program, function, int32_t(block))) {
        pending.push_back(next);
      }
    }
  };
  spread({0}, 1);
  spread(std::move(following), 2);
  for (size_t block = 0; block < count; block++) {
    if (lastUseAt[block] >= 0 ? (reached[block] & 2) != 0 : (reached[block] & 1) != 0) {
      const std::vector<Id<IrNode>>& nodes =
          irBlockNodes(state.program, state.currentFunction, int32_t(block));
      bool returns = !nodes.empty() && nodeOf(state, nodes.back()).kind == IrNodeKind::Return;
      if (returns || lastUseAt[block] >= 0) return false;
    }
  }
  return std::ranges::none_of(state.localUses[size_t(parameter.index)], [&](Id<IrNode> other) {
    auto block = size_t(state.nodeBlock[other]);
    bool isLater = (reached[block] & 2) != 0 ||
                   (lastUseAt[block] >= 0 && state.nodePosition[other] > lastUseAt[block]);
    return isLater && !readsNumbers(state, other);
  });
}

/// The nodes at which a parameter of the current function is handed on for good, one on each way.
std::vector<Id<IrNode>> findKeepingUses(const ReferenceState& state, Id<IrLocal> parameter) {
  if (Id<IrNode> retain = ownRetain(state, parameter)) return {retain};
  if (!state.localDefinitions[size_t(parameter.index)].empty()) return {};
  std::vector<Id<IrNode>> found;
  for (Id<IrNode> use : state.localUses[size_t(parameter.index)]) {
    const IrNode& node = nodeOf(state, use);
    bool keeps = node.kind == IrNodeKind::CopyRetain
                     ? isKept(state, node.destination)
                     : node.kind == IrNodeKind::Call && takesOnly(state, use, parameter);
    if (keeps) found.push_back(use);
  }
  if (found.empty() || !areLastUsesOnAllPaths(state, found, parameter)) return {};
  return found;
}

bool passesOwnReference(const OwnershipSearch& search, const CallSite& site, size_t position) {
  const Argument& argument = site.arguments[position];
  if (argument.supply != Supply::Parameter) return false;
  const std::vector<Id<IrNode>>& kept = search.keptAt[site.caller][size_t(argument.local.index)];
  return std::ranges::find(kept, site.call) != kept.end();
}

/// Most callers have a reference to give. Whoever passes its own parameter on may get one.
bool isWorthwhile(const OwnershipSearch& search, Id<IrFunction> function, size_t position) {
  int64_t gain = 0;
  int64_t cost = 0;
  for (const CallSite& site : search.callSites[function]) {
    const Argument& argument = site.arguments[position];
    (argument.supply == Supply::Copy || argument.isCopied ? cost : gain)++;
  }
  return cost <= gain;
}

/// True when a parameter has become owned.
bool findOwnedParametersOf(OwnershipSearch& search, Id<IrFunction> id) {
  ReferenceState& state = search.state;
  IrFunction& function = state.program.functions[id];
  bool isPrepared = false;
  bool hasChanged = false;
  for (int32_t i = function.hasReceiver ? 1 : 0; i < function.parameterCount; i++) {
    Id<Type> type = function.locals[size_t(i)].type;
    if (isOwnedParameter(function, size_t(i)) || !isReferenceOrRecordType(state.context, type) ||
        !isWorthwhile(search, id, size_t(i)) || !hasPlainRelease(state, type)) {
      continue;
    }
    if (!std::exchange(isPrepared, true)) {
      buildDefUseLists(state, id);
      placeNodes(state, id);
    }
    std::vector<Id<IrNode>> uses = findKeepingUses(state, {i});
    if (uses.empty()) continue;
    function.ownedParameters.resize(size_t(function.parameterCount));
    function.ownedParameters[size_t(i)] = true;
    search.keptAt[id][size_t(i)] = std::move(uses);
    hasChanged = true;
  }
  return hasChanged;
}

/// Lets callers hand their references on, and functions keep what they get.
void rewriteCalls(OwnershipSearch& search) {
  IrProgram& program = search.state.program;
  NodeChanges changes;
  Set<Id<IrFunction>> callers;
  for (Id<IrFunction> id : program.functions.ids()) {
    const IrFunction& function = program.functions[id];
    for (size_t i = 0; i < function.ownedParameters.size(); i++) {
      if (!function.ownedParameters[i]) continue;
      for (Id<IrNode> use : search.keptAt[id][i]) {
        IrNode& node = program.nodes[use];
        if (node.kind == IrNodeKind::CopyRetain) node.kind = IrNodeKind::Copy;
        if (node.kind != IrNodeKind::Retain) continue;
        changes.removed.add(use);
        callers.add(id);
      }
      for (const CallSite& site : search.callSites[id]) {
        const Argument& argument = site.arguments[i];
        if (argument.supply == Supply::Constant || passesOwnReference(search, site, i)) continue;
        callers.add(site.caller);
        if (argument.supply == Supply::Release) {
          changes.removed.add(argument.release);
          if (argument.last) changes.removed.add(argument.last);
          continue;
        }
        Id<IrLocal> copy =
            addIrLocal(program, site.caller, irLocalType(program, site.caller, argument.local), {});
        Id<IrNode> node =
            newIrNode(program, IrNodeKind::CopyRetain, copy, program.nodes[site.call].location);
        setIrOperands(program, node, {&argument.local, 1});
        std::span<const Id<IrLocal>> old = irOperands(program, site.call);
        std::vector<Id<IrLocal>> operands(old.begin(), old.end());
        operands[i] = copy;
        setIrOperands(program, site.call, operands);
        changes.inserted[site.call].push_back(node);
      }
    }
  }
  for (Id<IrFunction> caller : callers) changeNodes(program, caller, changes);
}

}  // namespace

void findOwnedParameters(ReferenceState& state) {
  OwnershipSearch search(state, state.program.functions.size());
  findCandidates(search);
  takeReceiversByValue(state, search.isCandidate);
  findCallSites(search);
  // An owned parameter lets others become owned: those that are handed on to it, and those that its
  // function hands it on to.
  std::vector<Id<IrFunction>> pending;
  SideColumn<IrFunction, bool> isPending(state.program.functions.size(), false);
  auto examine = [&](Id<IrFunction> function) {
    if (!search.isCandidate[function] || search.callSites[function].empty()) return;
    if (!std::exchange(isPending[function], true)) pending.push_back(function);
  };
  for (Id<IrFunction> function : state.program.functions.ids()) examine(function);
  for (size_t next = 0; next < pending.size(); next++) {
    Id<IrFunction> function = pending[next];
    isPending[function] = false;
    if (!findOwnedParametersOf(search, function)) continue;
    for (const CallSite& site : search.callSites[function]) examine(site.caller);
    for (const std::vector<Id<IrNode>>& uses : search.keptAt[function]) {
      for (Id<IrNode> use : uses) {
        if (nodeOf(state, use).kind == IrNodeKind::Call) examine({nodeOf(state, use).target});
      }
    }
  }
  rewriteCalls(search);
}

}  // namespace rung
