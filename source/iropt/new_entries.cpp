/*
 * Turns a MapSet into a MapAdd where each way to it comes from a search that did not find the key.
 * For each candidate, addNewEntries starts a fresh EntrySearch, and isNew has findSearches walk
 * back through the predecessors to the failed searches, gathering the nodes that run in between.
 * These nodes, together with those where the locals behind the entry are live, are then checked
 * for changes to the key, the map or its growth. A set for which a check fails stays as it is.
 */
#include "iropt/new_entries.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/same_entries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr size_t mostBlocks = 60;  // between the search and the new entry
constexpr size_t mostSearches = 8;

/// The operation that gives the local its value at the end of the block; none for other nodes.
Id<IrNode> operationBehind(const ReferenceState& state, int32_t block, Id<IrLocal> local,
                           BuiltinOperation operation) {
  Id<IrNode> id = definitionOf(state, local);
  // findSearches takes the position of the search as one within this block, so a definition from
  // another block must not be returned.
  if (!id || state.nodeBlock[id] != block || state.nodeDeleted[id]) return {};
  const IrNode& node = state.program.nodes[id];
  bool isMeant = node.kind == IrNodeKind::Builtin && node.builtin == operation;
  return isMeant ? id : Id<IrNode>{};
}

/// The search that has found nothing when control comes from one block to the other.
Id<IrNode> failedSearch(const ReferenceState& state, int32_t from, int32_t to) {
  if (Id<IrLocal> null = nullOnEdge(state, from, to)) {
    return operationBehind(state, from, null, BuiltinOperation::MapGet);
  }
  Id<IrNode> id = irBlockNodes(state.program, state.currentFunction, from).back();
  const IrNode& branch = state.program.nodes[id];
  // When both ways lead to the same block, coming there says nothing about the condition.
  if (branch.kind != IrNodeKind::Branch || branch.thenBlock == branch.elseBlock) return {};
  Id<IrLocal> condition = irOperand(state.program, id, 0);
  bool isThere = branch.thenBlock == to;
  Id<IrNode> test = definitionOf(state, condition);
  // For `if not (key in map)`, the then edge starts with isThere = true; the Not flips it to
  // false, and its operand leads to the MapHas. On the else edge it becomes true, and no search is
  // returned.
  if (test && state.program.nodes[test].kind == IrNodeKind::Unary &&
      state.program.nodes[test].operation == IrOperator::Not && state.nodeBlock[test] == from) {
    condition = irOperand(state.program, test, 0);
    isThere = !isThere;
  }
  return isThere ? Id<IrNode>{} : operationBehind(state, from, condition, BuiltinOperation::MapHas);
}

// The work for a single set: findSearches fills both lists, isNew reads them.
struct EntrySearch {
  ReferenceState& state;
  HolderFlow& flow;
  Entry entry{};
  std::vector<Id<IrNode>> failed{};   // searches for the key without success
  std::vector<Id<IrNode>> between{};  // nodes that run from there on
};

/// Without a look at what runs between the search and the new entry.
bool seemsSame(EntrySearch& search, const Entry& entry) {
  // Dropped here; isNew gathers these locals again once all searches are known.
  std::vector<Id<IrLocal>> passed;
  return currentLocalType(search.state, entry.container) ==
             currentLocalType(search.state, search.entry.container) &&
         isSameEntry(search.state, findOrigins(search.state, entry, search.entry, passed));
}

/// Goes back on all ways to a search for the key that has failed. False when one has none.
bool findSearches(EntrySearch& search, Id<IrNode> set) {
  ReferenceState& state = search.state;
  // With no nodes given, seemsSame compares entries by their origins alone. isNew compares them
  // again with the real changes.
  collectChanges(state, {});
  int32_t home = state.nodeBlock[set];
  std::vector<int32_t> pending{home};
  // The home block is not in here at first: when a loop leads back to it, the whole block is
  // added, with the set itself and what follows it.
  Set<int32_t> met;
  auto addNodes = [&](int32_t block, size_t begin, size_t end) {
    std::span<const Id<IrNode>> nodes = irBlockNodes(state.program, state.currentFunction, block);
    search.flow.stepsLeft -= int64_t(nodes.size());
    std::ranges::copy_if(nodes.subspan(begin, end - begin), std::back_inserter(search.between),
                         [&](Id<IrNode> node) { return !state.nodeDeleted[node]; });
  };
  auto sizeOf = [&](int32_t block) {
    return irBlockNodes(state.program, state.currentFunction, block).size();
  };
  addNodes(home, 0, size_t(state.nodePosition[set]));
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    // Block 0 begins the function: a way that gets there has passed no failed search.
    if (block == 0 || search.flow.stepsLeft < 0) return false;
    for (int32_t before : state.predecessors[size_t(block)]) {
      Id<IrNode> failed = failedSearch(state, before, block);
      if (failed && seemsSame(search, entryOf(state, failed))) {
        search.failed.push_back(failed);
        // This way ends at the search, so only what follows it in its block counts.
        addNodes(before, size_t(state.nodePosition[failed]) + 1, sizeOf(before));
      } else if (met.add(before)) {
        pending.push_back(before);
        addNodes(before, 0, sizeOf(before));
      }
    }
    if (met.size() > int64_t(mostBlocks) || search.failed.size() > mostSearches) return false;
  }
  return !search.failed.empty();
}

bool isNew(EntrySearch& search, Id<IrNode> set) {
  ReferenceState& state = search.state;
  search.entry = entryOf(state, set);
  if (!findSearches(search, set)) return false;
  std::vector<EntryOrigins> origins;
  LiveRange range;
  for (Id<IrNode> failed : search.failed) {
    origins.push_back(findOrigins(state, entryOf(state, failed), search.entry, range.locals));
  }
  // Several searches may pass the same locals.
  std::ranges::sort(range.locals);
  range.locals.erase(std::unique(range.locals.begin(), range.locals.end()), range.locals.end());
  if (!findLiveRange(state, search.flow, range) || range.readsZero) return false;
  // The set's own entry must not count against it. This has to come before `between` is added: in
  // a loop that runs the set again without a new search, the set stays in that list and counts.
  std::erase(range.nodes, set);
  range.nodes.insert(range.nodes.end(), search.between.begin(), search.between.end());
  collectChanges(state, range.nodes);
  // Growth is asked for by the type of the map, not for this one map alone.
  return isLocationKept(state, growthLocation(currentLocalType(state, search.entry.container))) &&
         std::ranges::all_of(origins,
                             [&](const EntryOrigins& pair) { return isSameEntry(state, pair); });
}

/// No function of the program compares the keys, and what a search finds is never null.
bool canAdd(const ReferenceState& state, Id<IrNode> set) {
  // With nullable values a MapGet could give null for a key that is there, and failedSearch would
  // take the key for missing.
  const Type& map = state.context.types[currentLocalType(state, irOperand(state.program, set, 0))];
  return (map.first == stringType || isIntegerType(state.context, map.first)) &&
         analysisTypeKind(state, map.second) != TypeKind::Nullable;
}

}  // namespace

void addNewEntries(ReferenceState& state, HolderFlow& flow) {
  std::vector<Id<IrNode>> sets;
  bool searches = false;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& node = state.program.nodes[id];
      if (node.kind != IrNodeKind::Builtin || state.nodeDeleted[id]) continue;
      searches |=
          node.builtin == BuiltinOperation::MapHas || node.builtin == BuiltinOperation::MapGet;
      if (node.builtin == BuiltinOperation::MapSet && !returnsRecord(node) && canAdd(state, id)) {
        sets.push_back(id);
      }
    }
  }
  if (!searches) return;
  int64_t stepsForOthers = flow.stepsLeft;
  for (Id<IrNode> set : sets) {
    EntrySearch search{state, flow};
    if (isNew(search, set)) state.program.nodes[set].builtin = BuiltinOperation::MapAdd;
    if (flow.stepsLeft < 0) break;
  }
  // All sets draw on one budget; what they used is given back to those who use the flow later.
  flow.stepsLeft = stepsForOthers;
}

}  // namespace rung
