#pragma once

#include <span>
#include <utility>

#include "liropt/lir_optimizer.h"

// Small operations that all passes share.
namespace rung {

/// Gives new nodes and blocks their rows in the columns of the optimiser.
void growNodeTables(LirOptimizer& optimizer);
/// Reads the edges between the blocks of the current function. A conditional branch whose targets
/// are the same becomes a plain one.
void buildBlockGraph(LirOptimizer& optimizer);
/// Keeps the graph up to date when an edge of `source` is led elsewhere.
void moveEdge(BlockGraph& graph, int source, int from, int to);
void setCurrentFunction(LirOptimizer& optimizer, Id<LirFunction> function);
/// Replaces the blocks of the current function.
void setBlocks(LirOptimizer& optimizer, std::vector<Id<LirBlock>> blocks);
/// Appends blocks to the current function.
void addBlocks(LirOptimizer& optimizer, LirList<Id<LirBlock>> added);
inline const std::vector<Id<LirBlock>>& currentBlocks(const LirOptimizer& optimizer) {
  return optimizer.module.functions[optimizer.function].blocks;
}

inline LirNode& nodeAt(LirOptimizer& optimizer, Id<LirNode> node) {
  return optimizer.module.nodes[node];
}
inline const LirNode& nodeAt(const LirOptimizer& optimizer, Id<LirNode> node) {
  return optimizer.module.nodes[node];
}
inline std::vector<Id<LirNode>>& nodesOf(LirOptimizer& optimizer, Id<LirBlock> block) {
  return optimizer.module.blocks[block].nodes;
}
/// The nodes of the block at this position in the graph.
inline std::vector<Id<LirNode>>& nodesAt(LirOptimizer& optimizer, int position) {
  return optimizer.module.blocks[optimizer.graph.blocks[size_t(position)]].nodes;
}
inline const std::vector<Id<LirNode>>& nodesAt(const LirOptimizer& optimizer, int position) {
  return optimizer.module.blocks[optimizer.graph.blocks[size_t(position)]].nodes;
}

/// Calls `visit` with each node of the current function. The lists of nodes must not change.
template <typename Visit>
void forEachNode(LirOptimizer& optimizer, Visit visit) {
  lirForEachNode(optimizer.module, optimizer.module.functions[optimizer.function], visit);
}

/// Calls `visit` with each value that a node of the current function uses, and with the node.
template <typename Visit>
void forEachUse(LirOptimizer& optimizer, Visit visit) {
  forEachNode(optimizer, [&](Id<LirNode> node) {
    for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, node))) {
      visit(value, node);
    }
  });
}

/// What stands for the value now. None stays none.
inline Id<LirNode> resolveValue(const LirOptimizer& optimizer, Id<LirNode> value) {
  while (value && value.index < optimizer.replacement.size() && optimizer.replacement[value]) {
    value = optimizer.replacement[value];
  }
  return value;
}

// --- Constants ---

inline bool isIntConstant(const LirOptimizer& optimizer, Id<LirNode> value) {
  return value && nodeAt(optimizer, value).kind == LirOpKind::IntConstant;
}
inline int bitsOf(LirValueType type) { return sizeOf(type) * 8; }
/// The number as its type reads it with a sign.
int64_t signedConstant(const LirOptimizer& optimizer, Id<LirNode> constant);
bool isConstant(const LirOptimizer& optimizer, Id<LirNode> value, int64_t number);
/// These stand in no block until `placeNewConstants`.
Id<LirNode> makeIntConstant(LirOptimizer& optimizer, LirValueType type, int64_t value);
Id<LirNode> makeFloatConstant(LirOptimizer& optimizer, LirValueType type, double value);
/// Puts the constants at the start of the function.
void placeNewConstants(LirOptimizer& optimizer);
/// Puts nodes behind the parameters and stack slots of the function.
void insertAtEntry(LirOptimizer& optimizer, std::span<const Id<LirNode>> added);
/// For blocks that control may soon go past.
void moveConstantsToEntry(LirOptimizer& optimizer, std::span<const Id<LirBlock>> blocks);

// --- Terminators and phis ---

/// None for a block without nodes.
inline Id<LirNode> blockTerminator(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return nodes.empty() ? Id<LirNode>{} : nodes.back();
}
/// The terminator when it is of this kind.
Id<LirNode> terminatorOf(const LirOptimizer& optimizer, Id<LirBlock> block, LirOpKind kind);
/// Whether the block does nothing but end the program without naming a place: it does not matter
/// which of several such failures comes first, nor what is in memory then, unless the module
/// `isCalledAtEnd`.
bool isPlainFailure(const LirOptimizer& optimizer, Id<LirBlock> block);
bool startsWithPhis(const LirOptimizer& optimizer, Id<LirBlock> block);
/// Every edge of the terminator that leads to `from` now leads to `to`.
inline void replaceTarget(LirOptimizer& optimizer, Id<LirNode> terminator, Id<LirBlock> from,
                          Id<LirBlock> to) {
  lirReplaceTarget(optimizer.module, terminator, from, to);
}
/// Whether an edge of the block can lead to `target` instead. The phis there tell edges apart by
/// the blocks from which they come.
bool canRedirect(const LirOptimizer& optimizer, Id<LirBlock> from, Id<LirBlock> target);
/// A new block that holds nothing but a branch.
Id<LirBlock> newForwardingBlock(LirOptimizer& optimizer, Id<LirBlock> target);
/// The same on the way from a block to another one. It is not yet part of the function.
Id<LirBlock> splitEdge(LirOptimizer& optimizer, Id<LirBlock> from, Id<LirBlock> to);
Id<LirBlock> newBlock(LirOptimizer& optimizer, std::vector<Id<LirNode>> nodes);
// These stand in no block yet.
Id<LirNode> newSlot(LirOptimizer& optimizer, int64_t size, int64_t alignment);
Id<LirNode> newBranch(LirOptimizer& optimizer, Id<LirBlock> target);
Id<LirNode> newChoice(LirOptimizer& optimizer, Id<LirNode> condition, Id<LirBlock> whenTrue,
                      Id<LirBlock> whenFalse);
Id<LirNode> newCompare(LirOptimizer& optimizer, LirCompareCode code, Id<LirNode> a, Id<LirNode> b);

/// Writes nodes to the end of a list: that of a new block, or one that gets its place later.
struct NodeWriter {
  LirOptimizer& optimizer;
  std::vector<Id<LirNode>>* nodes = nullptr;

  Id<LirNode> write(LirOpKind kind, LirValueType type, Id<LirNode> a = {}, Id<LirNode> b = {});
  /// A number of 64 bits.
  Id<LirNode> compute(LirOpKind kind, Id<LirNode> a, Id<LirNode> b) {
    return write(kind, LirValueType::Int64, a, b);
  }
  Id<LirNode> number(int64_t value) {
    return makeIntConstant(optimizer, LirValueType::Int64, value);
  }
  Id<LirNode> compare(LirCompareCode code, Id<LirNode> a, Id<LirNode> b);
  /// One of two numbers of 64 bits.
  Id<LirNode> select(LirCompareCode code, Id<LirNode> a, Id<LirNode> b, Id<LirNode> whenTrue,
                     Id<LirNode> whenFalse);
  /// Ends the block.
  void choose(LirCompareCode code, Id<LirNode> a, Id<LirNode> b, Id<LirBlock> whenTrue,
              Id<LirBlock> whenFalse);
};

/// Writes blocks that lead from one to the next as long as tests hold.
struct PathWriter : NodeWriter {
  Id<LirBlock> otherwise{};  // where control goes when one does not
  Id<LirBlock> block{};
  std::vector<Id<LirBlock>> added{};

  /// Goes on at the end of a block of the function.
  void enter(Id<LirBlock> next);
  /// Goes on in a new block.
  void begin(Id<LirBlock> next);
  void require(LirCompareCode code, Id<LirNode> a, Id<LirNode> b);
  void require(Id<LirNode> condition, bool expected);
};

/// Puts the phi at the start of the block.
void insertPhi(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> phi);
void replacePhiBlock(LirOptimizer& optimizer, Id<LirNode> phi, Id<LirBlock> from, Id<LirBlock> to);
/// The same for all phis of a block.
void replacePhiBlocks(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirBlock> from,
                      Id<LirBlock> to);
/// The phis behind the terminator of `to` learn that control now comes from there.
void replaceSuccessorPhiBlocks(LirOptimizer& optimizer, Id<LirBlock> from, Id<LirBlock> to);
void setPhiIncoming(LirOptimizer& optimizer, Id<LirNode> phi, LirList<Id<LirBlock>> blocks,
                    LirValues values);
void addPhiIncoming(LirOptimizer& optimizer, Id<LirNode> phi, Id<LirBlock> block,
                    Id<LirNode> value);
/// Takes out what comes from blocks for which `isGone` is true.
template <typename Predicate>
void removePhiIncomingIf(LirOptimizer& optimizer, Id<LirNode> phi, const Predicate& isGone) {
  LirNode& node = nodeAt(optimizer, phi);
  std::span<Id<LirBlock>> blocks = lirBlocks(optimizer.module, node);
  std::span<Id<LirNode>> values = lirOperands(optimizer.module, node);
  int32_t kept = 0;
  for (size_t i = 0; i < blocks.size(); i++) {
    if (isGone(blocks[i])) continue;
    blocks[size_t(kept)] = blocks[i];
    values[size_t(kept)] = values[i];
    kept++;
  }
  node.blocks.count = node.operands.count = kept;
}
void removePhiIncoming(LirOptimizer& optimizer, Id<LirNode> phi, Id<LirBlock> block);
/// Lets the phis of `target` take from `source` what they take from `model`.
void addPhiIncomingLike(LirOptimizer& optimizer, Id<LirBlock> target, Id<LirBlock> model,
                        Id<LirBlock> source);
/// The phis of `target` learn that control no longer comes from the block.
void dropPhiIncoming(LirOptimizer& optimizer, Id<LirBlock> target, Id<LirBlock> block);

/// Tells which values have one user. Counts when it is first asked; what changes later does not
/// matter to those who ask.
class SingleUses {
 public:
  explicit SingleUses(LirOptimizer& optimizer) : optimizer_(optimizer) {}

  bool contains(Id<LirNode> value) {
    if (once_ == 0) count();
    return optimizer_.mark[value] == once_;
  }

 private:
  void count();

  LirOptimizer& optimizer_;
  int32_t once_ = 0;
};

// --- Calls and addresses ---

/// The function of the module that a direct call names; none for other nodes.
Id<LirFunction> calleeFunction(const LirOptimizer& optimizer, Id<LirNode> node);
/// Whether the node calls the function; never when that is none.
inline bool isCallOf(const LirOptimizer& optimizer, Id<LirNode> node, Id<LirFunction> function) {
  return function && calleeFunction(optimizer, node) == function;
}

struct SplitAddress {
  Id<LirNode> base{};
  int64_t offset = 0;

  bool operator==(const SplitAddress&) const = default;
};
/// Takes constant offsets off an address.
SplitAddress splitAddress(const LirOptimizer& optimizer, Id<LirNode> address);
/// Takes a constant off a sum.
std::pair<Id<LirNode>, int64_t> splitSum(const LirOptimizer& optimizer, Id<LirNode> value);
/// The address without any distance behind it.
Id<LirNode> addressRoot(const LirOptimizer& optimizer, Id<LirNode> address);
/// Whether the value is the count of a list or string, which is never negative.
bool isCount(const LirOptimizer& optimizer, Id<LirNode> value);

/// A node with the same content, in no block.
Id<LirNode> copyNode(LirOptimizer& optimizer, Id<LirNode> node);

/// Appends to `nodes` a copy of the load that reads as far behind `base` as the load does behind
/// the base of its own address.
Id<LirNode> copyLoad(LirOptimizer& optimizer, Id<LirNode> load, Id<LirNode> base,
                     std::vector<Id<LirNode>>& nodes);

/// What takes the place of some values in copies or behind a change.
using ValueMap = Map<Id<LirNode>, Id<LirNode>>;
/// Values that the map does not know stay.
inline Id<LirNode> mapped(const ValueMap& values, Id<LirNode> value) {
  return value ? values.valueOr(value, value) : value;
}
void mapOperands(LirOptimizer& optimizer, Id<LirNode> node, const ValueMap& values);

/// What stands for the values and blocks of a part of a function in a copy of it.
struct BlockCopies {
  ValueMap values{};
  Map<Id<LirBlock>, Id<LirBlock>> blocks{};
};
/// Copies the blocks. What `known` names already is not copied: the copies use what it says.
BlockCopies copyBlocks(LirOptimizer& optimizer, std::span<const Id<LirBlock>> blocks,
                       BlockCopies known = {});
/// The blocks of the current function once more, belonging to none.
std::vector<Id<LirBlock>> copyBody(LirOptimizer& optimizer);
/// Makes the copies part of the function, and lets all that stands behind the blocks take the
/// values of whichever copy ran. No edge may lead out of a copy where none leads out of its
/// original. Leaves an up-to-date block graph.
void mergeBehindCopies(LirOptimizer& optimizer, const BlockCopies& copies);

/// Moves what stands behind the call to a new block, which is returned, and takes the call out. The
/// old block needs a new end.
Id<LirBlock> splitAtCall(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call);

/// Appends nodes before the terminator of the block.
void insertBeforeTerminator(LirOptimizer& optimizer, Id<LirBlock> block,
                            std::span<const Id<LirNode>> nodes);

}  // namespace rung
