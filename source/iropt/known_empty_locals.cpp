/*
 * Removes releases and default values that have no effect because the local holds nothing counted
 * at that point. A cheap test first drops releases of locals that can only hold constants. Then a
 * forward search over the blocks works out which locals are empty at the end of each block, with
 * one bit per followed local. A local counts as empty at the start of a block only if it is so on
 * all edges into it. Nodes are marked as deleted only after these facts have settled.
 */
#include "iropt/known_empty_locals.h"

#include <algorithm>

#include "iropt/reference_queries.h"

namespace rung {
namespace {

constexpr size_t maximumWords = size_t(1) << 22;  // for all blocks together

struct EmptyLocals {
  ReferenceState& state;
  std::vector<int32_t> numberOf{};    // by local; -1: not followed
  std::vector<LocationBits> atEnd{};  // by block: locals that hold nothing there
};

/// Follows the block. At last it marks what is needless.
void walkBlock(EmptyLocals& search, int32_t block, LocationBits& empty, bool removes) {
  ReferenceState& state = search.state;
  auto numberOf = [&](Id<IrLocal> local) { return search.numberOf[size_t(local.index)]; };
  for (Id<IrNode> id : irBlockNodes(state.program, state.currentFunction, block)) {
    if (state.nodeDeleted[id]) continue;
    const IrNode& node = state.program.nodes[id];
    if (node.kind == IrNodeKind::Release || node.kind == IrNodeKind::Default) {
      // A default names its local as the destination, a release as its operand.
      Id<IrLocal> local = node.destination ? node.destination : irOperand(state.program, id, 0);
      int32_t number = numberOf(local);
      if (number < 0) continue;
      // The bit is tested before this node sets it, so a default is needless only if the local was
      // empty before. A release leaves the bit as it is: only a default or a move that clears its
      // source empties a local.
      if (removes && testBit(empty, number)) state.nodeDeleted[id] = true;
      if (node.kind == IrNodeKind::Default) setBit(empty, number);
      continue;
    }
    if (node.destination && numberOf(node.destination) >= 0) {
      clearBit(empty, numberOf(node.destination));
    }
    if (state.nodeMarks[id].clearsSource) {
      int32_t number = numberOf(irOperand(state.program, id, 0));
      if (number >= 0) setBit(empty, number);
    }
  }
}

/// Constants are not counted.
bool holdsOnlyConstants(const ReferenceState& state, Id<IrLocal> local) {
  // Bounds the locals found so far plus the definitions of the next one: one local with seven
  // definitions passes, with eight it fails. Locals are not checked for duplicates, so copies in a
  // circle also end here, with false.
  constexpr size_t mostLocals = 8;
  std::vector<Id<IrLocal>> locals{local};
  for (size_t next = 0; next < locals.size(); next++) {
    const std::vector<Id<IrNode>>& definitions = state.localDefinitions[size_t(locals[next].index)];
    if (isParameter(state, locals[next]) ||
        state.localMarks[size_t(locals[next].index)].isEscaped ||
        locals.size() + definitions.size() > mostLocals) {
      return false;
    }
    for (Id<IrNode> id : definitions) {
      IrNodeKind kind = state.program.nodes[id].kind;
      if (kind == IrNodeKind::Copy) {
        locals.push_back(irOperand(state.program, id, 0));
      } else if (kind != IrNodeKind::Constant && kind != IrNodeKind::Default) {
        return false;
      }
    }
  }
  return true;
}

}  // namespace

void removeReleasesOfNothing(ReferenceState& state) {
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      if (state.program.nodes[id].kind == IrNodeKind::Release &&
          holdsOnlyConstants(state, irOperand(state.program, id, 0))) {
        state.nodeDeleted[id] = true;
      }
    }
  }
  // Only locals that are emptied at some place can be empty at another.
  EmptyLocals search{state};
  int32_t count = 0;
  for (size_t i = 0; i < state.localMarks.size(); i++) {
    auto empties = [&](Id<IrNode> node) {
      return state.program.nodes[node].kind == IrNodeKind::Default;
    };
    auto moves = [&](Id<IrNode> node) { return state.nodeMarks[node].clearsSource; };
    const std::vector<Id<IrNode>>& definitions = state.localDefinitions[i];
    const std::vector<Id<IrNode>>& uses = state.localUses[i];
    bool isFollowed = int32_t(i) >= state.firstLocal && !state.localMarks[i].isEscaped &&
                      (std::any_of(definitions.begin(), definitions.end(), empties) ||
                       std::any_of(uses.begin(), uses.end(), moves));
    search.numberOf.push_back(isFollowed ? count++ : -1);
  }
  size_t blocks = state.successors.size();
  // Rounds up to whole words: 64 followed locals need one word, 65 need two.
  size_t words = (size_t(count) + 63) / 64;
  if (count == 0 || words * blocks > maximumWords) return;

  // All locals are empty when the function begins.
  LocationBits all(words, ~uint64_t(0));
  // Starting with all bits set lets a local stay empty around a loop, as the edge back takes
  // nothing away before its block has been walked.
  search.atEnd.assign(blocks, all);
  auto atStart = [&](int32_t block) {
    LocationBits empty = all;
    for (int32_t from : state.predecessors[size_t(block)]) {
      LocationBits before = search.atEnd[size_t(from)];
      // A branch can show that a local is null on this edge alone, so the bit is set in a copy and
      // not in `atEnd`.
      Id<IrLocal> local = nullOnEdge(state, from, block);
      if (local && search.numberOf[size_t(local.index)] >= 0) {
        setBit(before, search.numberOf[size_t(local.index)]);
      }
      for (size_t i = 0; i < words; i++) empty[i] &= before[i];
    }
    return empty;
  };
  std::vector<int32_t> pending;
  std::vector<bool> isPending(blocks, true);
  // Pushed from the last to the first, so that block 0 is taken first.
  for (int32_t block = int32_t(blocks); block-- > 0;) pending.push_back(block);
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    isPending[size_t(block)] = false;
    LocationBits empty = atStart(block);
    walkBlock(search, block, empty, false);
    // Bits only vanish from one round to the next, so the search ends. Successors can be skipped
    // here because each block was pending at the start.
    if (empty == search.atEnd[size_t(block)]) continue;
    search.atEnd[size_t(block)] = std::move(empty);
    for (int32_t next : state.successors[size_t(block)]) {
      if (isPending[size_t(next)]) continue;
      isPending[size_t(next)] = true;
      pending.push_back(next);
    }
  }
  // Removal needs a walk of its own: during the search a bit may still be set that a later round
  // clears.
  for (int32_t block = 0; block < int32_t(blocks); block++) {
    LocationBits empty = atStart(block);
    walkBlock(search, block, empty, true);
  }
}

}  // namespace rung
