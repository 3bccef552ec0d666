/*
 * Finds the nodes that run while one of a few locals holds what is read later. Each local gets a
 * bit; findLiveRange repeats walkBack until what is live at the start of the blocks stays the
 * same, and then walks once more to collect nodes. The uses, the places of nodes and the links
 * between blocks in the state have to fit the current function.
 */
#include "iropt/live_range.h"

#include <algorithm>

#include "iropt/reference_queries.h"

namespace rung {
namespace {

struct LiveBlock {
  uint64_t liveAtStart = 0;
  bool isPending = false;
};

struct LiveSearch {
  const ReferenceState& state;
  LiveRange& range;
  Map<Id<IrLocal>, uint64_t> bits{};
  Map<int32_t, LiveBlock> blocks{};  // that the search has met

  uint64_t liveAtStart(int32_t block) const {
    const LiveBlock* known = blocks.find(block);
    return known == nullptr ? 0 : known->liveAtStart;
  }
  uint64_t liveAtEnd(int32_t block) const {
    uint64_t live = 0;
    for (int32_t next : state.successors[size_t(block)]) live |= liveAtStart(next);
    return live;
  }
};

/// Goes back through the block and gives what is live at its start.
uint64_t walkBack(LiveSearch& search, int32_t block, bool collects) {
  const IrProgram& program = search.state.program;
  uint64_t live = search.liveAtEnd(block);
  const std::vector<Id<IrNode>>& nodes =
      program.blocks[program.functions[search.state.currentFunction].blocks[size_t(block)]].nodes;
  for (size_t i = nodes.size(); i-- > 0;) {
    if (search.state.nodeDeleted[nodes[i]]) continue;
    const IrNode& node = program.nodes[nodes[i]];
    uint64_t written = node.destination ? search.bits.valueOr(node.destination, 0) : 0;
    // Has to be tested before the next line clears the bit.
    if (node.kind == IrNodeKind::Default && (live & written) != 0) search.range.readsZero = true;
    live &= ~written;
    uint64_t read = 0;
    if (!search.range.ignoresReleases || node.kind != IrNodeKind::Release) {
      for (Id<IrLocal> operand : irOperands(program, nodes[i])) {
        read |= search.bits.valueOr(operand, 0);
      }
    }
    // A store reads first.
    if (collects && (live != 0 || (read != 0 && node.kind != IrNodeKind::Store))) {
      search.range.nodes.push_back(nodes[i]);
    }
    live |= read;
  }
  return live;
}

}  // namespace

bool addDerivedLocals(const ReferenceState& state, std::vector<Id<IrLocal>>& locals) {
  for (size_t i = 0; i < locals.size(); i++) {
    if (locals.size() > LiveRange::mostLocals) return false;
    for (Id<IrNode> use : state.localUses[size_t(locals[i].index)]) {
      const IrNode& node = state.program.nodes[use];
      if (state.nodeDeleted[use] || !node.destination ||
          irOperand(state.program, use, 0) != locals[i] || !passesValueOn(state, node) ||
          std::find(locals.begin(), locals.end(), node.destination) != locals.end()) {
        continue;
      }
      locals.push_back(node.destination);
    }
  }
  return true;
}

bool findLiveRange(const ReferenceState& state, HolderFlow& flow, LiveRange& range) {
  if (range.locals.size() > LiveRange::mostLocals) return false;
  LiveSearch search{state, range};
  std::vector<int32_t> pending;
  auto open = [&](int32_t block) {
    if (!std::exchange(search.blocks[block].isPending, true)) pending.push_back(block);
  };
  // 64 locals just fill the bits of the mask, so more are refused above.
  uint64_t bit = 1;
  for (Id<IrLocal> local : range.locals) {
    search.bits.add(local, bit);
    bit <<= 1;
    for (Id<IrNode> use : state.localUses[size_t(local.index)]) open(state.nodeBlock[use]);
  }
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    search.blocks[block].isPending = false;
    // The steps come out of the flow's budget and are not given back here.
    flow.stepsLeft -= int64_t(irBlockNodes(state.program, state.currentFunction, block).size());
    if (flow.stepsLeft < 0) return false;
    uint64_t live = walkBack(search, block, false);
    // Bits are only ever added, so this comes to an end.
    if (std::exchange(search.blocks[block].liveAtStart, live) == live) continue;
    for (int32_t before : state.predecessors[size_t(block)]) open(before);
  }
  // Collecting waits for the final result, as a node passed earlier may turn out to lie in the
  // range.
  for (const auto& row : search.blocks) walkBack(search, row.key, true);
  // What is live at the start of the first block is read on some path before the function writes
  // it.
  range.readsZero |= search.liveAtStart(0) != 0;
  return true;
}

}  // namespace rung
