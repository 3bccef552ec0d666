#pragma once

#include "liropt/passes.h"

// Which loops append to strings and lists, and what else they do with them.
namespace rung {

constexpr size_t maximumAppends = 16;  // in a loop; outside of such loops, in a function

struct AppendCall {
  Id<LirBlock> block{};
  Id<LirNode> call{};
};

/// What a loop does with a string variable or list that it appends to and leaves alone otherwise.
struct AppendingLoop {
  const NaturalLoop* loop = nullptr;
  Id<LirNode> object{};  // the address of the variable, or the list
  bool isText = false;
  std::vector<AppendCall> calls;
  // Of a loop that pushes so often in each of its rounds, from `start` up to `limit`.
  int64_t pushesEachRound = 0;
  Id<LirNode> counter{};
  Id<LirNode> start{};
  Id<LirNode> limit{};
  Id<LirNode> limitingList{};   // whose length the limit is, when the loop reads that in each round
  bool isTestedBehind = false;  // the first round comes without a test
  int filler = -1;              // the byte that makes up what it pushes, when it does nothing else
  bool hasRoom = false;         // each round finds room for its push; see `writeRounds`
  int64_t firstCount = -1;      // how many elements the list has before the loop; -1: unknown
  // Of a new list, in all rounds, when that is known: it then gets room for them before the loop.
  int64_t allPushes = -1;

  bool testsRoom() const { return !hasRoom && allPushes < 0; }
  /// Whether the loop runs for as many rounds as there is room, and then comes back.
  bool stopsForRoom() const { return hasRoom && allPushes < 0; }
};

/// How often a loop runs that counts from one constant to another, and where its rounds end.
struct FixedRounds {
  int64_t count = -1;  // -1: unknown
  int latch = -1;
};

struct AppendState {
  LirOptimizer& optimizer;
  LowIrModule& module;
  DominatorTree tree;
  std::vector<NaturalLoop> loops;
  LoopNest nest{};
  std::vector<uint8_t> doomed{};  // blocks from which the program ends
  int32_t firstMark = 0;          // the mark of a node is this and the position of its block
  /// For lists that this function makes: the blocks where others may learn of them.
  Map<Id<LirNode>, std::vector<int>> sharedIn{};
  Set<Id<LirNode>> sharedSlots{};     // which others may know
  std::vector<FixedRounds> rounds{};  // of each loop
  std::vector<uint8_t> isKept{};      // loops around which the state of what they append to is kept

  int positionOf(Id<LirNode> node) const { return optimizer.mark[node] - firstMark; }
  bool isInLoop(int block, int loop) const { return nest.isInLoop(block, loop); }
  int entryOf(int loop) const {
    return findBlockBefore(optimizer, tree, loops[size_t(loop)].header);
  }
  bool isInKeptLoop(int loop) const {
    while (loop >= 0 && !isKept[size_t(loop)]) loop = nest.parent[size_t(loop)];
    return loop >= 0;
  }
};

/// The bytes of the element that the call pushes; 0 for other nodes.
int pushedBytes(const LirOptimizer& optimizer, Id<LirNode> call);

Id<LirNode> argumentOf(const LirOptimizer& optimizer, Id<LirNode> call, int64_t index);

/// Appends to the current block what stores the element of such a call at the address.
void storePushed(LirOptimizer& optimizer, Id<LirNode> call, Id<LirNode> place);

/// Whether the call appends a character to a text.
bool appendsCharacter(const LirOptimizer& optimizer, Id<LirNode> call);

/// Whether the call appends a number to a text.
bool appendsNumber(const LirOptimizer& optimizer, Id<LirNode> call);

/// The short text that the call appends, all ASCII; empty when it is none.
std::string_view appendedText(const LirOptimizer& optimizer, Id<LirNode> call);

/// The ASCII letter that the call appends as a text of its own; -1 for others.
int appendedLetter(const LirOptimizer& optimizer, Id<LirNode> call);

/// Whether the node uses the slot without telling anybody where it lies for longer than a call of
/// the library.
bool keepsPrivate(const LirOptimizer& optimizer, Id<LirNode> id, Id<LirNode> slot);

/// Takes constants off an address, also where it was computed as a number.
SplitAddress placeInObject(const LirOptimizer& optimizer, Id<LirNode> address);

/// Finds the lists that this function makes, and where others may learn of them: wherever their
/// addresses are used but at loads, stores to their own words, compares, returns and pushes.
void findSharedLists(AppendState& state);

/// Finds the stack slots whose addresses others may know.
void findSharedSlots(AppendState& state);

/// The pushes to lists that surely have room, since something was taken out before.
Set<Id<LirNode>> findPushesWithRoom(const LirOptimizer& optimizer);

/// The lists that loops push to in a known number of rounds, but use otherwise, too.
std::vector<AppendingLoop> findGrowingLists(const AppendState& state,
                                            std::span<const AppendCall> calls);

/// Most functions have none.
std::vector<AppendCall> findAppends(const LirOptimizer& optimizer);

/// The loops around which the state is kept, each with all that it appends to. Larger ones come
/// first: they take the calls of those inside them along.
std::vector<std::vector<AppendingLoop>> chooseLoops(AppendState& state,
                                                    std::span<const AppendCall> calls);

}  // namespace rung
