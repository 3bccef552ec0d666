#include <algorithm>

#include "liropt/module_passes.h"
#include "liropt/tracked_slots.h"

// Records travel as addresses. A function copies a record that it gets when it calls others, since
// these may change the original, and it makes its result in a slot of its own, since its caller may
// still read what stands where the result goes. Neither is needed while the memory lies in a slot
// of the caller that nobody else knows: the caller waits, and its slots outlive the call.
namespace rung {
namespace {

/// A slot that can be the memory behind a parameter.
struct SharedRecord {
  size_t index = 0;  // of the parameter
  Id<LirNode> parameter{};
  Id<LirNode> slot{};     // none: the function stores its result behind the parameter already
  bool isResult = false;  // copied to the parameter in the end, otherwise from it at first
  bool hasPrivateCall = false;
  bool isRefused = false;

  bool isShared() const { return hasPrivateCall && !isRefused; }
};

using RecordsOfFunctions = SideColumn<LirFunction, std::vector<SharedRecord>>;

/// A call that passes memory which others may know.
struct OpenCall {
  Id<LirNode> call{};
  const SharedRecord* record = nullptr;
};

// --- What functions do with their records ---

struct SlotUses {
  std::vector<int> writes;               // by slot
  Map<Id<LirNode>, int> ofParameters{};  // only of those that are addresses
};

SlotUses countUses(SlotState& state) {
  const LirOptimizer& optimizer = state.optimizer;
  SlotUses uses{countWrites(state)};
  forEachNode(state.optimizer, [&](Id<LirNode> id) {
    for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
      const LirNode& used = nodeAt(optimizer, value);
      if (used.kind == LirOpKind::Parameter && used.type == LirValueType::Pointer) {
        uses.ofParameters[value]++;
      }
    }
  });
  return uses;
}

SharedRecord recordOf(const LirOptimizer& optimizer, Id<LirNode> parameter,
                      const TrackedSlot& slot) {
  return {size_t(nodeAt(optimizer, parameter).immediate), parameter, slot.node};
}

/// Finds slots that hold what a parameter led to when the function was called, and nothing else.
void findArguments(SlotState& state, const SlotUses& uses, std::vector<SharedRecord>& records) {
  LirOptimizer& optimizer = state.optimizer;
  for (Id<LirNode> id : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    if (writesElsewhere(state, id)) return;
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Copy || uses.ofParameters.valueOr(node.b, 0) != 1) continue;
    const TrackedSlot* slot = state.findWhole(node.a, node.immediate);
    if (slot == nullptr || uses.writes[size_t(state.numberOf(slot))] != 1) continue;
    records.push_back(recordOf(optimizer, node.b, *slot));
  }
}

/// Finds the slot that each return copies to the parameter that it gives back.
void findResult(SlotState& state, const SlotUses& uses, std::vector<SharedRecord>& records) {
  LirOptimizer& optimizer = state.optimizer;
  const TrackedSlot* slot = nullptr;
  Id<LirNode> parameter{};
  int returns = 0;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    Id<LirNode> end = terminatorOf(optimizer, block, LirOpKind::Return);
    if (!end) continue;
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    if (nodes.size() < 2) return;
    const LirNode& copy = nodeAt(optimizer, nodes.end()[-2]);
    if (copy.kind != LirOpKind::Copy || copy.a != nodeAt(optimizer, end).a) return;
    const TrackedSlot* source = state.findWhole(copy.b, copy.immediate);
    if (source == nullptr || (returns > 0 && (source != slot || copy.a != parameter))) return;
    slot = source;
    parameter = copy.a;
    returns++;
  }
  if (returns == 0 || uses.ofParameters.valueOr(parameter, 0) != 2 * returns) return;
  if (std::any_of(records.begin(), records.end(),
                  [slot](const SharedRecord& record) { return record.slot == slot->node; })) {
    return;
  }
  records.push_back(recordOf(optimizer, parameter, *slot));
  records.back().isResult = true;
}

/// Of the current function.
std::vector<SharedRecord> findSharedRecords(LirOptimizer& optimizer) {
  SlotState state{optimizer};
  std::vector<SharedRecord> records;
  findSlots(state);
  if (!state.slots.empty()) {
    findEscapes(state);
    SlotUses uses = countUses(state);
    findArguments(state, uses, records);
    findResult(state, uses, records);
  }
  if (records.empty() || !records.back().isResult) {
    if (Id<LirNode> result = findStoredResult(optimizer)) {
      records.push_back({.index = size_t(nodeAt(optimizer, result).immediate),
                         .parameter = result,
                         .isResult = true});
    }
  }
  forgetSlots(state);
  return records;
}

// --- Where they are called ---

/// Whether nobody but the callee can touch the memory during the call.
bool isPrivate(SlotState& state, Id<LirNode> call, const SharedRecord& record) {
  const LirOptimizer& optimizer = state.optimizer;
  const TrackedSlot* slot =
      state.find(lirOperand(optimizer.module, nodeAt(optimizer, call), int64_t(record.index)));
  if (slot == nullptr) return false;
  bool isAlone = true;
  forEachArgument(optimizer, call, [&](size_t i, Id<LirNode> argument) {
    if (i == record.index || state.find(argument) != slot) return;
    isAlone &= !record.isResult && argumentFacts(optimizer, call, i).isOnlyRead;
  });
  return isAlone;
}

/// Looks at the calls in the current function. Returns those that pass other memory than private
/// one, in their order.
std::vector<OpenCall> judgeCalls(LirOptimizer& optimizer, RecordsOfFunctions& records) {
  std::vector<Id<LirNode>> calls;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    Id<LirFunction> callee = calleeFunction(optimizer, node);
    if (callee && !records[callee].empty()) calls.push_back(node);
  });
  if (calls.empty()) return {};
  SlotState state{optimizer};
  findSlots(state);
  findEscapes(state);
  std::vector<OpenCall> open;
  for (Id<LirNode> call : calls) {
    Id<LirFunction> callee = calleeFunction(optimizer, call);
    bool fits = callMatchesSignature(optimizer, call, callee);
    for (SharedRecord& record : records[callee]) {
      if (fits && isPrivate(state, call, record)) {
        record.hasPrivateCall = true;
      } else if (fits && !record.isResult) {
        open.push_back({call, &record});
      } else {
        record.isRefused = true;
      }
    }
  }
  forgetSlots(state);
  return open;
}

// --- The change ---

/// Passes copies of what others may know, made right before the calls.
void copyArguments(LirOptimizer& optimizer, const std::vector<OpenCall>& calls) {
  struct Copy {
    Id<LirNode> slot{};
    Id<LirNode> call{};  // the last one that got it
  };
  LowIrModule& module = optimizer.module;
  std::vector<Copy> copies;
  auto slotFor = [&](const OpenCall& open) {
    int64_t size = nodeAt(optimizer, open.record->slot).immediate;
    auto copy = std::find_if(copies.begin(), copies.end(), [&](const Copy& known) {
      return known.call != open.call && nodeAt(optimizer, known.slot).immediate == size;
    });
    if (copy == copies.end()) {
      copy = copies.insert(copy, {copyNode(optimizer, open.record->slot)});
    }
    copy->call = open.call;
    return copy->slot;
  };
  auto next = calls.begin();
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      for (; next != calls.end() && next->call == id; ++next) {
        if (!next->record->isShared()) continue;
        Id<LirNode> slot = slotFor(*next);
        Id<LirNode>& argument = lirOperands(module, nodeAt(optimizer, id))[next->record->index];
        nodes.push_back(lirAppendNode(module, LirOpKind::Copy, LirValueType::None, slot, argument));
        nodeAt(optimizer, nodes.back()).immediate = nodeAt(optimizer, slot).immediate;
        argument = slot;
      }
      nodes.push_back(id);
    }
    nodesOf(optimizer, block) = std::move(nodes);
  }
  std::vector<Id<LirNode>> slots;
  for (const Copy& copy : copies) slots.push_back(copy.slot);
  insertAtEntry(optimizer, slots);
  growNodeTables(optimizer);
}

/// Lets the current function work on the memory behind its parameters.
void useParameters(LirOptimizer& optimizer, const std::vector<SharedRecord>& records) {
  bool changed = false;
  for (const SharedRecord& record : records) {
    if (!record.isShared()) continue;
    std::vector<ParameterFacts>& facts = optimizer.facts[optimizer.function].parameters;
    if (record.isResult && record.index < facts.size()) facts[record.index].isPrivate = true;
    if (!record.slot) continue;
    optimizer.replacement[record.slot] = record.parameter;
    changed = true;
  }
  if (!changed) return;
  applyReplacements(optimizer);
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::erase_if(nodesOf(optimizer, block), [&optimizer](Id<LirNode> id) {
      const LirNode& node = nodeAt(optimizer, id);
      return node.kind == LirOpKind::Copy && node.a == node.b;
    });
  }
  removeDeadNodes(optimizer);  // the frame would keep the slots
}

}  // namespace

void shareRecordsWithCallers(LirOptimizer& optimizer) {
  countCallSites(optimizer);
  const LowIrModule& module = optimizer.module;
  auto forEachFunction = [&](auto visit) {
    for (Id<LirFunction> function : module.functions.ids()) {
      if (module.functions[function].blocks.empty()) continue;
      setCurrentFunction(optimizer, function);
      visit(function);
    }
  };
  RecordsOfFunctions records(module.functions.size(), {});
  forEachFunction([&](Id<LirFunction> function) {
    const FunctionFacts& facts = optimizer.facts[function];
    if (facts.callSites == 0 || facts.addressTaken || isRoot(module, function)) return;
    records[function] = findSharedRecords(optimizer);
  });
  SideColumn<LirFunction, std::vector<OpenCall>> openCalls(module.functions.size(), {});
  forEachFunction(
      [&](Id<LirFunction> function) { openCalls[function] = judgeCalls(optimizer, records); });
  forEachFunction([&](Id<LirFunction> function) {
    if (!openCalls[function].empty()) copyArguments(optimizer, openCalls[function]);
    useParameters(optimizer, records[function]);
  });
}

}  // namespace rung
