#pragma once

#include <algorithm>
#include <array>

#include "liropt/passes.h"
#include "liropt/tracked_slots.h"

// Numbers that go to neighbouring places, and come from the same operations, can be computed at
// once, each in its part of a register. A tree of such groups hangs at each group of stores. What
// the sides do not have in common is joined first; what others need is taken out of the groups.
namespace rung {

/// Numbers of one type; a place that the groups of the pass do not have is none.
using Sides = std::array<Id<LirNode>, 4>;

/// Values of the block that become one.
struct Group {
  enum class Form : uint8_t { Join, Phis, Load, Operation };

  Sides sides{};
  Form form = Form::Join;
  /// Of an operation: sides that no other group computes, each once; the others are none. From here
  /// the rest of the function takes them.
  Sides own{};
  int a = -1;  // of an operation: the groups that it takes
  int b = -1;
  Id<LirNode> node{};

  // It comes in front of the node at `place`.
  bool isPlaced = false;
  bool isVisited = false;
  int place = 0;
  int checkedPlace = -1;  // that suits all who read a side
};

/// What takes a group, perhaps from another block: stores side by side, in the order of their
/// places, or phis of a loop. Or the values of a group that nothing takes as a whole.
struct Taker {
  Sides nodes{};
  bool areValues = false;
  Id<LirNode> last{};      // of stores: in the order in which they run
  Id<LirBlock> block{};    // that has them
  Id<LirBlock> latch{};    // of phis: from which the values of the last round come
  bool isRefused = false;  // would save nothing
  int group = -1;          // that becomes their value; -1: the nodes stay
  size_t firstGroup = 0;   // that no earlier tree has
  Id<LirNode> phi{};       // that stands for all phis
};

/// One of the phis that a taker has.
struct PhiSide {
  int taker = -1;
  int32_t number = 0;
};

/// What the pass knows of a value.
struct GroupedValue {
  Id<LirBlock> block{};
  int32_t position = -1;     // in the current block; -1: elsewhere
  int32_t loops = 0;         // around it
  int32_t uses = 0;          // in its loop
  int32_t usesInGroups = 0;  // by what becomes a part of groups
  // The operation that computes it with others, who take it from there; of a store: its tree.
  int32_t group = -1;
};

struct GroupState {
  LirOptimizer& optimizer;
  const GroupShape& shape;
  SlotState slots{optimizer};
  FunctionColumn<GroupedValue> values{optimizer.functionNodes};
  Map<Id<LirBlock>, std::vector<Taker>> found{};  // by the block that computes the values
  Map<Id<LirBlock>, int32_t> loopsAround{};

  // Other blocks get these when all is done.
  std::vector<std::pair<Id<LirBlock>, Id<LirNode>>> newPhis{};
  std::vector<std::pair<Id<LirBlock>, std::vector<Id<LirNode>>>> behindPhis{};
  std::vector<std::pair<Id<LirBlock>, std::vector<Id<LirNode>>>> beforeEnds{};
  Map<Id<LirNode>, Id<LirBlock>> items{};  // taken out of groups, and where

  // The current block.
  Id<LirBlock> block{};
  std::vector<Id<LirNode>> nodes{};
  std::vector<Group> groups{};
  std::vector<int> order{};  // of the groups, those that others take first
  std::vector<Taker> takers{};
  Map<Id<LirNode>, PhiSide> phis{};  // of the takers
  int32_t loops = 0;                 // around it

  const LirNode& at(Id<LirNode> id) const { return nodeAt(optimizer, id); }
  std::span<const Id<LirNode>> used(const Sides& sides) const {
    return std::span(sides).first(size_t(shape.count));
  }
  int lastOf(const Sides& sides) const {
    int last = -1;
    for (Id<LirNode> side : used(sides)) last = std::max(last, values[side].position);
    return last;
  }
  bool holdsIntegers() const { return shape.item == LirValueType::Int32; }
};

/// Whether the sides are one value.
inline bool isOne(const GroupState& state, const Sides& sides) {
  return std::ranges::all_of(state.used(sides),
                             [&sides](Id<LirNode> side) { return side == sides[0]; });
}

/// What the node takes.
inline Id<LirNode> takenValue(const GroupState& state, const Taker& taker, Id<LirNode> node) {
  if (taker.areValues) return node;
  return taker.latch ? lirPhiValueFor(state.optimizer.module, state.at(node), taker.latch)
                     : state.at(node).a;
}

/// Writes the groups of the current block, and makes those who take them do so.
void writeGroupBlock(GroupState& state);
/// Gives the other blocks what they need. Nothing else may follow.
void finishGroups(GroupState& state);

}  // namespace rung
