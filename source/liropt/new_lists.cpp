#include <algorithm>

#include "lir/runtime_layout.h"
#include "liropt/appending_loops.h"

// A new list mostly gets its first elements one after the other, as in [1, 2, 3]. It asks once for
// their room, and then stores them without a call for each.
namespace rung {
namespace {

using enum LirValueType;

constexpr size_t fewestPushes = 3;
constexpr int64_t smallestCapacity = 4;  // what the first push alone would ask for
constexpr size_t maximumWaiting = 64;    // elements that are kept until they are stored together
constexpr size_t maximumLists = 256;  // in a block: for tables of more rows, calls take less room

/// A list that nobody has seen but the pushes to it.
struct NewList {
  Id<LirNode> list{};
  std::vector<Id<LirNode>> pushes{};
  size_t passed = 0;  // pushes whose elements are there
  size_t stored = 0;
};

/// Whether a call may stand between the pushes: if the program or the task ended there, nobody
/// would miss the elements.
bool mayComeBetween(const LirOptimizer& optimizer, Id<LirNode> id) {
  if (!isCall(nodeAt(optimizer, id).kind)) return true;
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && (callee == optimizer.known.listNew || optimizer.facts[callee].isPure ||
                    optimizer.facts[callee].pushedBytes > 0 || fillsOwnSlot(optimizer, id));
}

/// The lists of the block that get enough elements there.
std::vector<NewList> findNewLists(const LirOptimizer& optimizer, Id<LirBlock> block) {
  std::vector<NewList> lists;
  Map<Id<LirNode>, size_t> unseen;  // those that nothing has read yet, with their place
  size_t firstOpen = 0;             // nothing more is known of those before it
  for (Id<LirNode> id : optimizer.module.blocks[block].nodes) {
    if (!mayComeBetween(optimizer, id)) firstOpen = lists.size();
    Id<LirNode> target =
        pushedBytes(optimizer, id) > 0 ? argumentOf(optimizer, id, 0) : Id<LirNode>{};
    bool isTarget = bool(target);  // the list itself is no element
    for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
      if (value != target || !std::exchange(isTarget, false)) unseen.remove(value);
    }
    if (target) {
      const size_t* place = unseen.find(target);
      if (place != nullptr && *place >= firstOpen) lists[*place].pushes.push_back(id);
    } else if (calleeFunction(optimizer, id) == optimizer.known.listNew) {
      unseen.add(id, lists.size());
      lists.push_back({id});
    }
  }
  std::erase_if(lists, [](const NewList& list) { return list.pushes.size() < fewestPushes; });
  return lists;
}

/// A call that asks for room, and whether it is needed: a new list may have the buffer of an old
/// one.
struct Request {
  Id<LirNode> call{};
  Id<LirNode> isNeeded{};
};

/// Appends to the current block what makes room for all elements.
Request askForRoom(LirOptimizer& optimizer, const NewList& list) {
  LowIrModule& module = optimizer.module;
  auto count = int64_t(list.pushes.size());
  Id<LirNode> wanted = lirIntConst(module, Int64, std::max(count, smallestCapacity));
  Id<LirNode> capacity =
      lirRawLoad(module, Int64, lirAddOffset(module, list.list, ListObject::capacity));
  Id<LirNode> isNeeded = lirIntCompare(module, LirCompareCode::SignedLess, capacity, wanted);
  return {lirCallFunction(module, optimizer.known.listReserve, {list.list, wanted}), isNeeded};
}

/// Appends to the current block what stores the elements that wait.
void storeWaiting(LirOptimizer& optimizer, NewList& list) {
  LowIrModule& module = optimizer.module;
  Id<LirNode> data = lirRawLoad(module, Pointer, lirAddOffset(module, list.list, ListObject::data));
  for (; list.stored < list.passed; list.stored++) {
    Id<LirNode> push = list.pushes[list.stored];
    int64_t bytes = int64_t(list.stored) * pushedBytes(optimizer, push);
    storePushed(optimizer, push, lirAddOffset(module, data, bytes));
  }
  if (list.stored < list.pushes.size()) return;
  lirHeaderStore(module, Int64, lirIntConst(module, Int64, int64_t(list.stored)),
                 lirAddOffset(module, list.list, ListObject::count));
}

/// Leads past the calls of the block that are not needed. The last one comes first.
void branchPastRequests(LirOptimizer& optimizer, Id<LirBlock> block,
                        std::span<const Request> requests) {
  for (size_t i = requests.size(); i-- > 0;) {
    const auto [call, isNeeded] = requests[i];
    Id<LirBlock> rest = splitAtCall(optimizer, block, call);
    Id<LirBlock> asks = newBlock(optimizer, {call, newBranch(optimizer, rest)});
    nodesOf(optimizer, block).push_back(newChoice(optimizer, isNeeded, asks, rest));
    addBlocks(optimizer, std::vector{asks, rest});
  }
}

}  // namespace

bool fillNewLists(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  if (!optimizer.known.listNew || !optimizer.known.listReserve) return false;
  Id<LirFunction> currentFunction = std::exchange(module.currentFunction, optimizer.function);
  Id<LirBlock> currentBlock = module.currentBlock;
  bool changed = false;
  for (Id<LirBlock> block : std::vector(currentBlocks(optimizer))) {
    std::vector<NewList> lists = findNewLists(optimizer, block);
    if (lists.empty() || lists.size() > maximumLists) continue;
    Map<Id<LirNode>, NewList*> listOf;
    for (NewList& list : lists) {
      for (Id<LirNode> push : list.pushes) listOf.add(push, &list);
    }
    module.currentBlock = block;
    std::vector<Request> requests;
    for (Id<LirNode> node : std::exchange(nodesOf(optimizer, block), {})) {
      NewList* list = listOf.valueOr(node, nullptr);
      if (list == nullptr) {
        nodesOf(optimizer, block).push_back(node);
        continue;
      }
      list->passed++;
      bool isLast = list->passed == list->pushes.size();
      if (!isLast && list->passed - list->stored < maximumWaiting) continue;
      if (list->stored == 0) requests.push_back(askForRoom(optimizer, *list));
      storeWaiting(optimizer, *list);
    }
    growNodeTables(optimizer);
    branchPastRequests(optimizer, block, requests);
    changed = true;
  }
  module.currentFunction = currentFunction;
  module.currentBlock = currentBlock;
  growNodeTables(optimizer);
  return changed;
}

}  // namespace rung
