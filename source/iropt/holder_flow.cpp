/*
 * Follows one new reference from the node that makes it through the blocks of a function until it
 * is released or handed to a map. followHolder first spreads the holding local from block to
 * block, then checks that ways which meet agree about it, and at last collects the nodes during
 * which the value must stay. Blocks and nodes count as part of a search when their mark equals the
 * state's lastMark, so the alias and derived marks have to be set for that mark before. All
 * searches, isUnusedAfter included, draw on the same stepsLeft and give the careful answer when it
 * runs out.
 */
#include "iropt/holder_flow.h"

#include <algorithm>

#include "iropt/reference_queries.h"

namespace rung {
namespace {

struct Walk {
  ReferenceState& state;
  HolderFlow& flow;
  Id<IrNode> candidate;

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  std::span<const Id<IrNode>> blockNodes(int32_t block) const {
    return irBlockNodes(state.program, state.currentFunction, block);
  }
  // Rows of earlier candidates stay in the table. Only the mark tells whether a row belongs to
  // this search, so its other fields mean nothing until the mark has been compared.
  HolderBlock* reachedBlock(int32_t block) const {
    HolderBlock& row = flow.blocks[size_t(block)];
    return row.mark == state.lastMark ? &row : nullptr;
  }
};

// Same leaves the reference where it is, Moves makes the node's destination the new holder, Ends
// leaves no holder, and Fails gives up the whole search.
enum class Step : uint8_t { Same, Moves, Ends, Fails };

/// What a node does to the reference in `holder`.
Step stepOver(const Walk& walk, Id<IrNode> id, Id<IrLocal> holder) {
  const IrNode& node = walk.node(id);
  // Nodes are only asked about while there is a holder, so a return met here would leave the
  // function with the reference still held. This has to come before the test of the mark, which
  // would let such a return pass.
  if (node.kind == IrNodeKind::Return) return Step::Fails;
  if (walk.state.nodeMarks[id].aliasMark != walk.state.lastMark) return Step::Same;
  // Writing over the holder would lose the reference before anything has released it.
  if (node.destination == holder) return Step::Fails;
  std::span<const Id<IrLocal>> operands = irOperands(walk.state.program, id);
  if (std::find(operands.begin(), operands.end(), holder) == operands.end()) return Step::Same;
  switch (node.kind) {
    case IrNodeKind::Copy: return walk.state.nodeMarks[id].isLoan ? Step::Same : Step::Moves;
    case IrNodeKind::Payload:
      // The payload takes the reference over only if nothing uses the old holder afterwards. A
      // later release of the old holder counts as such a use, and then the old one remains the
      // holder.
      return isUnusedAfter(walk.state, walk.flow, id, holder, false) ? Step::Moves : Step::Same;
    case IrNodeKind::Release: return Step::Ends;
    default: break;
  }
  if (takesKey(walk.state, id, holder)) return Step::Ends;
  return isBorrowingUse(walk.state, id, holder) ? Step::Same : Step::Fails;
}

// A release does not count as a read: it needs the reference, but nobody looks at the value any
// more. Other nodes count as soon as one operand is marked as derived from the value.
bool readsValue(const Walk& walk, Id<IrNode> id) {
  if (walk.node(id).kind == IrNodeKind::Release) return false;
  for (Id<IrLocal> operand : irOperands(walk.state.program, id)) {
    if (walk.state.localMarks[size_t(operand.index)].derivedMark == walk.state.lastMark)
      return true;
  }
  return false;
}

/// Goes through a block with what holds the reference at its start. False when that cannot be
/// followed.
bool walkBlock(Walk& walk, int32_t block) {
  HolderFlow& flow = walk.flow;
  HolderBlock& row = flow.blocks[size_t(block)];
  Id<IrLocal> holder = row.entered;
  row.first = flow.nodes.size();
  std::span<const Id<IrNode>> nodes = walk.blockNodes(block);
  size_t i = 0;
  // Without an entered holder this is the first walk of the candidate's own block, and what stands
  // before the candidate does not concern the reference.
  if (!holder) i = size_t(walk.state.nodePosition[walk.candidate]);
  for (; i < nodes.size(); i++) {
    Id<IrNode> id = nodes[i];
    if (--flow.stepsLeft < 0) return false;
    if (walk.state.nodeDeleted[id]) continue;
    if (id == walk.candidate) {
      // A loop has come back to the candidate while the last reference is still held, so two would
      // be alive at once.
      if (holder) return false;
      holder = walk.node(id).destination;
      continue;
    }
    if (!holder) {
      // Only the candidate can bring a holder back.
      if (walk.state.nodeBlock[walk.candidate] != block ||
          size_t(walk.state.nodePosition[walk.candidate]) < i) {
        break;
      }
      // The loop adds one again. With the reference released at 2 and the candidate at 6, i is 3
      // here, becomes 5, and the next round looks at 6.
      i = size_t(walk.state.nodePosition[walk.candidate]) - 1;
      continue;
    }
    Step step = stepOver(walk, id, holder);
    if (step == Step::Fails) return false;
    flow.nodes.push_back({id, readsValue(walk, id), step == Step::Ends});
    if (step == Step::Moves) holder = walk.node(id).destination;
    if (step == Step::Ends) holder = {};
  }
  // A second walk of the block has moved `first` to its own records. Those of the first walk stay
  // in the list, but no row refers to them.
  row.end = flow.nodes.size();
  row.left = holder;
  return true;
}

/// What holds the reference on the way from one block to the next. A null holds nothing.
Id<IrLocal> holderOnEdge(const Walk& walk, int32_t from, int32_t to) {
  Id<IrLocal> holder = walk.flow.blocks[size_t(from)].left;
  return holder && nullOnEdge(walk.state, from, to) == holder ? Id<IrLocal>{} : holder;
}

// Walks a block again only when its entered holder becomes known. That happens once for each
// block, so only the candidate's block can be walked twice: first from the candidate, then from
// its start if a loop brings the reference back.
bool spreadHolders(Walk& walk) {
  HolderFlow& flow = walk.flow;
  int32_t start = walk.state.nodeBlock[walk.candidate];
  flow.reached.assign(1, start);
  flow.blocks[size_t(start)] = {.mark = walk.state.lastMark};
  std::vector<int32_t> pending{start};
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    if (!walkBlock(walk, block)) return false;
    for (int32_t next : walk.state.successors[size_t(block)]) {
      Id<IrLocal> holder = holderOnEdge(walk, block, next);
      if (!holder) continue;
      HolderBlock& row = flow.blocks[size_t(next)];
      if (row.mark != walk.state.lastMark) {
        row = {.mark = walk.state.lastMark};
        flow.reached.push_back(next);
      }
      if (row.entered == holder) continue;
      // Two ways bring the reference in different locals, and no single local could be followed
      // from here.
      if (row.entered) return false;
      row.entered = holder;
      pending.push_back(next);
    }
  }
  return true;
}

/// Marks what can run after the candidate.
bool findReach(Walk& walk) {
  HolderFlow& flow = walk.flow;
  std::vector<int32_t> pending{walk.state.nodeBlock[walk.candidate]};
  flow.reachMarks[size_t(pending[0])] = walk.state.lastMark;
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    if (--flow.stepsLeft < 0) return false;
    for (int32_t next : walk.state.successors[size_t(block)]) {
      if (std::exchange(flow.reachMarks[size_t(next)], walk.state.lastMark) !=
          walk.state.lastMark) {
        pending.push_back(next);
      }
    }
  }
  return true;
}

/// The block ends with a reference in the local that the function has got there, or with none.
bool bringsOwnReference(const Walk& walk, int32_t block, Id<IrLocal> local) {
  std::span<const Id<IrNode>> nodes = walk.blockNodes(block);
  // The reference is meant for one successor only, so a block that ends with anything but a jump
  // is turned down.
  if (walk.node(nodes.back()).kind != IrNodeKind::Jump) return false;
  // Going backwards, the first write that is not deleted decides what the local holds at the end.
  // Without one in this block the answer is no, even if an earlier block has written it.
  for (size_t i = nodes.size(); i-- > 0;) {
    if (--walk.flow.stepsLeft < 0) return false;
    const IrNode& node = walk.node(nodes[i]);
    if (node.destination != local || walk.state.nodeDeleted[nodes[i]]) continue;
    if (walk.state.nodeMarks[nodes[i]].isLoan) return false;
    if (node.kind == IrNodeKind::Copy) {
      return isFreshReferenceLocal(walk.state, irOperand(walk.state.program, nodes[i], 0));
    }
    // A constant or default value brings no reference that would be missing later, so it is as
    // good as a new one.
    return node.kind == IrNodeKind::Constant || node.kind == IrNodeKind::Default ||
           makesReference(walk.state.program, nodes[i]);
  }
  return false;
}

/// Where ways meet, all of them have to bring the reference, or one of their own.
bool checkMeetings(Walk& walk) {
  HolderFlow& flow = walk.flow;
  bool isReachKnown = false;
  for (int32_t block : flow.reached) {
    Id<IrLocal> holder = flow.blocks[size_t(block)].entered;
    if (!holder) continue;
    for (int32_t from : walk.state.predecessors[size_t(block)]) {
      if (const HolderBlock* row = walk.reachedBlock(from)) {
        if (holderOnEdge(walk, from, block)) continue;  // the same, or the search has failed
        if (row->left == holder) continue;              // it is null and needs no release
      } else {
        // Finding the reach costs steps, so it waits until a predecessor turns up that no holder
        // reaches. Such a block must be able to run after the candidate; otherwise there is a way
        // to the meeting that has nothing to do with it.
        if (!isReachKnown && !findReach(walk)) return false;
        isReachKnown = true;
        if (flow.reachMarks[size_t(from)] != walk.state.lastMark) return false;
      }
      if (!bringsOwnReference(walk, from, holder)) return false;
      flow.merges.add(from, holder);
    }
  }
  return true;
}

/// The value may end before its reference is released, once nobody reads it any more: finds the
/// nodes that run before the last read.
void findNeededRange(Walk& walk) {
  HolderFlow& flow = walk.flow;
  // Higher block numbers go first, because needs spread backwards. The order only saves rounds:
  // the loop below repeats until nothing changes.
  std::sort(flow.reached.rbegin(), flow.reached.rend());
  std::vector<bool> isNeeded(flow.nodes.size());
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (int32_t block : flow.reached) {
      HolderBlock& row = flow.blocks[size_t(block)];
      bool needed = false;
      for (int32_t next : walk.state.successors[size_t(block)]) {
        const HolderBlock* after = walk.reachedBlock(next);
        needed = needed || (row.left && after != nullptr && after->isNeeded);
      }
      for (size_t i = row.end; i-- > row.first;) {
        // For the nodes read, other, read, other, release, with nothing needed behind them, this
        // gives true, true, true, false, false. An end cuts off needs from behind it, which belong
        // to a later reference. The read is tested after that, so an end that also reads the value
        // is still needed.
        isNeeded[i] = needed || flow.nodes[i].readsValue;
        if (flow.nodes[i].isEnd) needed = false;
        if (flow.nodes[i].readsValue) needed = true;
      }
      if (needed && !std::exchange(row.isNeeded, true)) hasChanged = true;
    }
  }
  for (int32_t block : flow.reached) {
    const HolderBlock& row = flow.blocks[size_t(block)];
    for (size_t i = row.first; i < row.end; i++) {
      if (isNeeded[i]) flow.range.push_back(flow.nodes[i].id);
    }
  }
}

}  // namespace

// The caller has to size the tables of blocks and set stepsLeft, which is not filled up here.
// After a false result the lists may be partly filled and must not be used.
bool followHolder(ReferenceState& state, HolderFlow& flow, Id<IrNode> candidate, bool isPlain) {
  Walk walk{state, flow, candidate};
  flow.nodes.clear();
  flow.range.clear();
  flow.ends.clear();
  flow.merges.clear();
  if (!spreadHolders(walk) || !checkMeetings(walk)) return false;
  for (int32_t block : flow.reached) {
    const HolderBlock& row = flow.blocks[size_t(block)];
    for (size_t i = row.first; i < row.end; i++) {
      const HolderFlow::Node& node = flow.nodes[i];
      if (node.isEnd) flow.ends.push_back(node.id);
      // When the end of the value can be noticed, it has to stay for as long as the reference is
      // held, so all nodes on the way count except the releases themselves. A map that takes the
      // key still counts.
      bool isRelease = node.isEnd && walk.node(node.id).kind == IrNodeKind::Release;
      if (!isPlain && !isRelease) flow.range.push_back(node.id);
    }
  }
  // A reference that is never given up, as in an endless loop, offers no release to work with.
  if (flow.ends.empty()) return false;
  if (isPlain) findNeededRange(walk);
  return true;
}

bool isUnusedAfter(const ReferenceState& state, HolderFlow& flow, Id<IrNode> start,
                   Id<IrLocal> local, bool mayRelease) {
  // Most temporaries live within one block and need no search.
  const std::vector<Id<IrNode>>& definitions = state.localDefinitions[size_t(local.index)];
  const std::vector<Id<IrNode>>& uses = state.localUses[size_t(local.index)];
  int32_t home = definitions.size() == 1 ? state.nodeBlock[definitions[0]] : -1;
  // With one definition and all uses behind it in the same block, every way to a use passes the
  // definition first, so positions are enough to decide.
  if (home >= 0 && uses.size() < 64 && std::all_of(uses.begin(), uses.end(), [&](Id<IrNode> use) {
        return state.nodeBlock[use] == home &&
               state.nodePosition[use] > state.nodePosition[definitions[0]];
      })) {
    if (home != state.nodeBlock[start] ||
        state.nodePosition[start] < state.nodePosition[definitions[0]]) {
      return true;
    }
    // With the definition at 3 and uses at 5 and 9, a start at 9 gives true and a start at 5 gives
    // false. If the use at 9 is a release and mayRelease is set, a start at 5 gives true as well.
    return std::all_of(uses.begin(), uses.end(), [&](Id<IrNode> use) {
      return state.nodePosition[use] <= state.nodePosition[start] || state.nodeDeleted[use] ||
             (mayRelease && state.program.nodes[use].kind == IrNodeKind::Release);
    });
  }
  struct Place {
    int32_t block;
    size_t position;
  };
  std::vector<Place> pending{{state.nodeBlock[start], size_t(state.nodePosition[start]) + 1}};
  // The first block is not entered here, so a loop can lead back to it and have it searched from
  // its beginning, including the nodes before the start.
  Set<int32_t> met;
  while (!pending.empty()) {
    Place place = pending.back();
    pending.pop_back();
    std::span<const Id<IrNode>> nodes =
        irBlockNodes(state.program, state.currentFunction, place.block);
    bool goesOn = true;
    for (size_t i = place.position; i < nodes.size() && goesOn; i++) {
      if (--flow.stepsLeft < 0) return false;
      if (state.nodeDeleted[nodes[i]]) continue;
      const IrNode& node = state.program.nodes[nodes[i]];
      std::span<const Id<IrLocal>> operands = irOperands(state.program, nodes[i]);
      // Operands are tested before the destination, since a node that reads the local and writes
      // it again still uses the old value.
      if (std::find(operands.begin(), operands.end(), local) != operands.end()) {
        if (!mayRelease || node.kind != IrNodeKind::Release) return false;
        goesOn = false;
      }
      if (node.destination == local) goesOn = false;
    }
    if (!goesOn) continue;
    for (int32_t next : state.successors[size_t(place.block)]) {
      if (met.add(next)) pending.push_back({next, 0});
    }
  }
  return true;
}

}  // namespace rung
