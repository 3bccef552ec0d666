#include "ir/ownership_verifier.h"

#include <algorithm>

#include "ir/lowering_state.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// A value is what one local got at one place, and what was copied from there. The search goes
// through the blocks with the count of references that the function holds on each value, and
// remembers every state in which it has entered a block. Locals that nobody reads any more drop out
// of the state, so different paths soon look alike.

constexpr size_t maximumStates = 64;  // for one block; further ones are taken as checked
constexpr int32_t noValue = -1;       // null, zero, or not counted
constexpr int32_t nullValue = -2;     // in tests: a nullable that is null on this path

struct TrackedValue {
  int count = 0;            // references that the function holds
  bool isOwn = false;       // made by the function; others are borrowed from somewhere
  bool isHandedOn = false;  // somebody else holds it, too
};

struct PathState {
  std::vector<int32_t> values;  // by local
  std::vector<TrackedValue> tracked;
  /// Bools that tell whether a nullable value is there; negative when they tell that it is not.
  Map<Id<IrLocal>, std::pair<int32_t, bool>> tests{};
  Map<Id<IrLocal>, int32_t> loaded{};  // what an address was last read to hold
};

struct Search {
  const CompilationContext& context;
  const IrProgram& program;
  const IrFunction& function;
  std::vector<bool> isCounted{};                // by local
  std::vector<Id<IrLocal>> addressedLocal{};    // by local: the local that an address points into
  std::vector<std::vector<bool>> liveLocals{};  // by block, at its start
  std::vector<bool> neverReturns{};             // by block: nobody has to release anything
  std::vector<std::vector<std::vector<int32_t>>> seen{};  // by block: states as numbers
  std::optional<OwnershipFault> fault{};
};

const IrNode& nodeOf(const Search& search, Id<IrNode> node) { return search.program.nodes[node]; }

std::span<const Id<IrNode>> nodesOf(const Search& search, int32_t block) {
  return search.program.blocks[search.function.blocks[size_t(block)]].nodes;
}

void findLiveLocals(Search& search) {
  size_t blocks = search.function.blocks.size();
  search.liveLocals.assign(blocks, std::vector<bool>(search.function.locals.size()));
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (int32_t block = int32_t(blocks) - 1; block >= 0; block--) {
      std::vector<bool> live(search.function.locals.size());
      for (int32_t next : irSuccessors(search.program, search.function, block)) {
        for (size_t i = 0; i < live.size(); i++) {
          live[i] = live[i] || search.liveLocals[size_t(next)][i];
        }
      }
      std::span<const Id<IrNode>> nodes = nodesOf(search, block);
      for (size_t i = nodes.size(); i-- > 0;) {
        if (Id<IrLocal> target = nodeOf(search, nodes[i]).destination) {
          live[size_t(target.index)] = false;
        }
        for (Id<IrLocal> operand : irOperands(search.program, nodes[i])) {
          live[size_t(operand.index)] = true;
          // Whoever has an address reads and writes the local behind it.
          if (Id<IrLocal> base = search.addressedLocal[size_t(operand.index)]) {
            live[size_t(base.index)] = true;
          }
        }
      }
      if (live == search.liveLocals[size_t(block)]) continue;
      search.liveLocals[size_t(block)] = std::move(live);
      hasChanged = true;
    }
  }
}

/// Blocks from where no way returns end the program or go round for ever.
void findReturns(Search& search) {
  int32_t blocks = int32_t(search.function.blocks.size());
  search.neverReturns.assign(size_t(blocks), true);
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (int32_t block = blocks - 1; block >= 0; block--) {
      std::span<const Id<IrNode>> nodes = nodesOf(search, block);
      if (nodes.empty() || !search.neverReturns[size_t(block)]) continue;
      std::vector<int32_t> next = irSuccessors(search.program, search.function, block);
      bool returns = nodeOf(search, nodes.back()).kind == IrNodeKind::Return ||
                     std::any_of(next.begin(), next.end(), [&](int32_t successor) {
                       return !search.neverReturns[size_t(successor)];
                     });
      search.neverReturns[size_t(block)] = !returns;
      hasChanged |= returns;
    }
  }
}

void findAddressedLocals(Search& search) {
  search.addressedLocal.resize(search.function.locals.size());
  for (size_t block = 0; block < search.function.blocks.size(); block++) {
    for (Id<IrNode> id : nodesOf(search, int32_t(block))) {
      const IrNode& node = nodeOf(search, id);
      Id<IrLocal> base{};
      if (node.kind == IrNodeKind::LocalAddress) {
        base = irOperand(search.program, id, 0);
      } else if (node.kind == IrNodeKind::FieldAddress || node.kind == IrNodeKind::ElementAddress) {
        base = search.addressedLocal[size_t(irOperand(search.program, id, 0).index)];
      }
      if (base) search.addressedLocal[size_t(node.destination.index)] = base;
    }
  }
}

void report(Search& search, Id<IrNode> node, std::string text) {
  if (!search.fault) search.fault = OwnershipFault{node, std::move(text)};
}

int32_t valueOf(const PathState& state, Id<IrLocal> local) {
  return state.values[size_t(local.index)];
}

void setValue(const Search& search, PathState& state, Id<IrLocal> local, int32_t value) {
  if (search.isCounted[size_t(local.index)]) state.values[size_t(local.index)] = value;
}

int32_t newValue(PathState& state, bool isOwn) {
  state.tracked.push_back({.count = isOwn, .isOwn = isOwn});
  return int32_t(state.tracked.size()) - 1;
}

/// Gives a local a value that nothing else has yet.
void setNewValue(const Search& search, PathState& state, Id<IrLocal> local, bool isOwn) {
  if (search.isCounted[size_t(local.index)]) setValue(search, state, local, newValue(state, isOwn));
}

/// Gives one reference of the local's value away.
void takeReference(Search& search, PathState& state, Id<IrNode> node, Id<IrLocal> local,
                   bool isRelease) {
  int32_t value = valueOf(state, local);
  if (value == noValue || !search.isCounted[size_t(local.index)]) return;
  TrackedValue& tracked = state.tracked[size_t(value)];
  if (tracked.count == 0) {
    report(search, node,
           joinTexts(isRelease ? "releases" : "hands on",
                     " a reference that the function does not "
                     "hold, in %",
                     local.index));
    return;
  }
  tracked.count--;
  tracked.isHandedOn |= !isRelease;
}

/// Something was written through an address: the local behind it holds references now.
void fillAddressedLocal(const Search& search, PathState& state, Id<IrLocal> address) {
  Id<IrLocal> base = search.addressedLocal[size_t(address.index)];
  if (!base || !search.isCounted[size_t(base.index)] || valueOf(state, base) != noValue) return;
  setValue(search, state, base, newValue(state, true));
}

void checkOperands(Search& search, const PathState& state, Id<IrNode> node) {
  for (Id<IrLocal> operand : irOperands(search.program, node)) {
    int32_t value = valueOf(state, operand);
    if (value == noValue) continue;
    const TrackedValue& tracked = state.tracked[size_t(value)];
    if (tracked.isOwn && tracked.count == 0 && !tracked.isHandedOn) {
      report(search, node, joinTexts("uses %", operand.index, " after its last release"));
    }
  }
}

void followBuiltin(Search& search, PathState& state, Id<IrNode> id) {
  const IrNode& node = nodeOf(search, id);
  std::span<const Id<IrLocal>> operands = irOperands(search.program, id);
  for (size_t i = 0; i < operands.size(); i++) {
    if (takesOperand(search.program, node, i)) takeReference(search, state, id, operands[i], false);
    fillAddressedLocal(search, state, operands[i]);
  }
  if (node.destination) {
    setNewValue(search, state, node.destination, !lendsResult(node));
  }
}

void followNode(Search& search, PathState& state, Id<IrNode> id) {
  const IrNode& node = nodeOf(search, id);
  std::span<const Id<IrLocal>> operands = irOperands(search.program, id);
  checkOperands(search, state, id);
  Id<IrLocal> result = node.destination;
  switch (node.kind) {
    // Null, zero or a string constant, whose count never changes.
    case IrNodeKind::Constant:
    case IrNodeKind::Default: return setValue(search, state, result, noValue);
    case IrNodeKind::Copy:
    case IrNodeKind::Wrap:
    case IrNodeKind::ToInterface:
    case IrNodeKind::Payload:
    case IrNodeKind::CopyRetain: {
      bool isTracked = search.isCounted[size_t(operands[0].index)];
      int32_t value = isTracked ? valueOf(state, operands[0]) : newValue(state, false);
      if ((node.kind == IrNodeKind::CopyRetain || takesFromPlace(node)) && value != noValue) {
        state.tracked[size_t(value)].count++;
      }
      return setValue(search, state, result, value);
    }
    case IrNodeKind::Retain:
      if (int32_t value = valueOf(state, operands[0]); value != noValue) {
        state.tracked[size_t(value)].count++;
      }
      return;
    case IrNodeKind::Release: return takeReference(search, state, id, operands[0], true);
    case IrNodeKind::Load:
      if (!search.isCounted[size_t(result.index)]) return;
      setNewValue(search, state, result, false);
      state.loaded[operands[0]] = valueOf(state, result);
      return;
    case IrNodeKind::Store:
      if (node.integer == 1) return;
      takeReference(search, state, id, operands[1], false);
      // The place gives up what it held; whoever has read it has to release it.
      if (const int32_t* old = state.loaded.find(operands[0])) {
        state.tracked[size_t(*old)].count++;
        state.loaded.remove(operands[0]);
      }
      return fillAddressedLocal(search, state, operands[0]);
    case IrNodeKind::Call:
      for (size_t i = 0; i < operands.size(); i++) {
        if (takesOperand(search.program, node, i))
          takeReference(search, state, id, operands[i], false);
      }
      [[fallthrough]];
    case IrNodeKind::Allocate:
    case IrNodeKind::Cast:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::CallValue:
      for (Id<IrLocal> operand : operands) fillAddressedLocal(search, state, operand);
      if (result) setNewValue(search, state, result, true);
      return;
    case IrNodeKind::Builtin: return followBuiltin(search, state, id);
    case IrNodeKind::HasValue: {
      int32_t value = valueOf(state, operands[0]);
      bool isNull = value == noValue && search.isCounted[size_t(operands[0].index)];
      state.tests[result] = {isNull ? nullValue : value, true};
      return;
    }
    case IrNodeKind::Unary:
      if (const auto* test = state.tests.find(operands[0])) {
        std::pair<int32_t, bool> inverse{test->first, !test->second};
        state.tests[result] = inverse;
      }
      return;
    case IrNodeKind::Return:
      if (!operands.empty()) takeReference(search, state, id, operands[0], false);
      for (const TrackedValue& value : state.tracked) {
        if (value.count != 0) report(search, id, "returns with a reference that is not released");
      }
      return;
    default: break;
  }
  if (result) setNewValue(search, state, result, false);
}

/// On the way where a nullable is null it holds nothing. None for the way where one that is null
/// has a value.
std::optional<PathState> alongEdge(const PathState& state, Id<IrLocal> condition, bool isTrue) {
  PathState next = state;
  const std::pair<int32_t, bool>* test = state.tests.find(condition);
  if (test == nullptr) return next;
  if (test->first == nullValue && test->second == isTrue) return {};
  if (test->second == isTrue || test->first < 0) return next;
  next.tracked[size_t(test->first)] = {};
  for (int32_t& value : next.values) {
    if (value == test->first) value = noValue;
  }
  return next;
}

/// Forgets what is not read any more and numbers the values anew. The numbers that are left tell
/// states apart.
std::vector<int32_t> normalise(Search& search, PathState& state, int32_t block, Id<IrNode> from) {
  const std::vector<bool>& live = search.liveLocals[size_t(block)];
  std::vector<int32_t> numbers(state.tracked.size(), noValue);
  std::vector<TrackedValue> tracked;
  std::vector<int32_t> key;
  for (size_t i = 0; i < state.values.size(); i++) {
    int32_t& value = state.values[i];
    if (!live[i]) value = noValue;
    if (value != noValue) {
      int32_t& number = numbers[size_t(value)];
      if (number == noValue) {
        number = int32_t(tracked.size());
        tracked.push_back(state.tracked[size_t(value)]);
      }
      value = number;
    }
    key.push_back(value);
  }
  for (size_t i = 0; i < numbers.size() && !search.neverReturns[size_t(block)]; i++) {
    if (numbers[i] == noValue && state.tracked[i].count != 0) {
      report(search, from, "leaves its block with a reference that nobody releases");
    }
  }
  for (const TrackedValue& value : tracked) {
    key.push_back(value.count * 4 + value.isOwn * 2 + value.isHandedOn);
  }
  state.tracked = std::move(tracked);
  state.loaded.clear();
  state.tests.clear();
  return key;
}

void followPaths(Search& search, PathState start) {
  std::vector<std::pair<int32_t, PathState>> pending;
  pending.emplace_back(0, std::move(start));
  while (!pending.empty() && !search.fault) {
    auto [block, state] = std::move(pending.back());
    pending.pop_back();
    std::span<const Id<IrNode>> nodes = nodesOf(search, block);
    for (Id<IrNode> node : nodes) {
      followNode(search, state, node);
      if (search.fault) return;
    }
    if (nodes.empty() || !isIrTerminator(nodeOf(search, nodes.back()).kind)) {
      if (!nodes.empty()) report(search, nodes.back(), "is the last of a block without an end");
      continue;
    }
    const IrNode& last = nodeOf(search, nodes.back());
    for (int32_t next : irSuccessors(search.program, search.function, block)) {
      std::optional<PathState> entered = state;
      if (last.kind == IrNodeKind::Branch) {
        entered =
            alongEdge(state, irOperand(search.program, nodes.back(), 0), next == last.thenBlock);
      }
      if (!entered) continue;
      std::vector<int32_t> key = normalise(search, *entered, next, nodes.back());
      std::vector<std::vector<int32_t>>& seen = search.seen[size_t(next)];
      if (seen.size() >= maximumStates || std::find(seen.begin(), seen.end(), key) != seen.end()) {
        continue;
      }
      seen.push_back(std::move(key));
      pending.emplace_back(next, std::move(*entered));
    }
  }
}

}  // namespace

std::optional<OwnershipFault> findOwnershipFault(const CompilationContext& context,
                                                 const IrProgram& program, Id<IrFunction> id) {
  const IrFunction& function = program.functions[id];
  // Destroy helpers release what belongs to the object, not to them.
  if (function.blocks.empty() || function.kind == IrFunctionKind::Destroy) return {};
  Search search{context, program, function};
  PathState start;
  for (const IrLocal& local : function.locals) {
    search.isCounted.push_back(local.name != scratchLocalName &&
                               isRefCountedType(context, local.type));
    start.values.push_back(noValue);
  }
  for (int32_t i = 0; i < function.parameterCount; i++) {
    setValue(search, start, {i}, newValue(start, isOwnedParameter(function, size_t(i))));
  }
  findAddressedLocals(search);
  findLiveLocals(search);
  findReturns(search);
  search.seen.resize(function.blocks.size());
  followPaths(search, std::move(start));
  return std::move(search.fault);
}

}  // namespace rung
