/*
 * Provides the basic edits of the current function: building its block graph, making nodes and
 * blocks, rewiring edges and phis, taking addresses apart and copying code. A new node or block
 * takes effect only when it is put into a list, and new constants wait in `newConstants` for
 * `placeNewConstants`. Tables indexed by node or block must grow before they are asked about new
 * ones. Most edits leave `optimizer.graph` as it was, so `buildBlockGraph` has to follow before
 * positions are used again.
 */
#include "liropt/editing.h"

#include <algorithm>
#include <bit>

#include "lir/runtime_layout.h"
#include "support/arithmetic.h"

namespace rung {

// Must run after nodes or blocks are added and before their entries are read. New nodes start
// without a replacement and with mark 0, new blocks with position -1, which means not in the
// graph.
void growNodeTables(LirOptimizer& optimizer) {
  int32_t nodes = optimizer.module.nodes.size();
  optimizer.replacement.growTo(nodes, {});
  optimizer.mark.growTo(nodes, 0);
  optimizer.blockPosition.growTo(optimizer.module.blocks.size(), -1);
}

void setCurrentFunction(LirOptimizer& optimizer, Id<LirFunction> function) {
  optimizer.function = function;
  optimizer.countsRounds = false;
  // Constants still waiting are dropped here, so they must be placed before the switch to another
  // function.
  optimizer.newConstants.clear();
  buildBlockGraph(optimizer);
}

// Leaves the graph and the block positions as they were; they match the new list only after
// `buildBlockGraph`.
void setBlocks(LirOptimizer& optimizer, std::vector<Id<LirBlock>> blocks) {
  optimizer.module.functions[optimizer.function].blocks = std::move(blocks);
  growNodeTables(optimizer);
}

void addBlocks(LirOptimizer& optimizer, LirList<Id<LirBlock>> added) {
  std::vector<Id<LirBlock>>& blocks = optimizer.module.functions[optimizer.function].blocks;
  blocks.insert(blocks.end(), added.begin(), added.end());
  growNodeTables(optimizer);
}

// Every target of a terminator must be in the function's block list, since its position is used as
// an index. Besides reading the code, this simplifies branches whose two targets are the same.
void buildBlockGraph(LirOptimizer& optimizer) {
  growNodeTables(optimizer);
  BlockGraph& graph = optimizer.graph;
  // Blocks of the old graph may have left the function or belong to another one, so their
  // positions are reset before the list is replaced.
  for (Id<LirBlock> block : graph.blocks) optimizer.blockPosition[block] = -1;
  graph.blocks = currentBlocks(optimizer);
  auto size = graph.blocks.size();
  graph.predecessors.resize(size);
  graph.successors.resize(size);
  for (size_t i = 0; i < size; i++) {
    optimizer.blockPosition[graph.blocks[i]] = int32_t(i);
    graph.predecessors[i].clear();
    graph.successors[i].clear();
  }
  // A separate pass, because an edge can lead to a later block, whose position must be known and
  // whose lists must be cleared by then.
  for (int position = 0; position < int(size); position++) {
    Id<LirNode> last = blockTerminator(optimizer, graph.blocks[size_t(position)]);
    if (!last) continue;
    LirNode& node = nodeAt(optimizer, last);
    // Both ways lead to the same block, so the condition decides nothing. Clearing `a` also ends
    // this use of it.
    if (node.kind == LirOpKind::ConditionalBranch && node.target == node.falseTarget) {
      node.kind = LirOpKind::Branch;
      node.a = {};
      node.falseTarget = {};
    }
    std::vector<int>& successors = graph.successors[size_t(position)];
    for (Id<LirBlock> target : lirSuccessors(optimizer.module, node)) {
      int successor = optimizer.blockPosition[target];
      // A terminator can name a block more than once. Targets 4, 4 and 5 give the successors 4 and
      // 5, and block 4 lists this predecessor once.
      if (std::find(successors.begin(), successors.end(), successor) != successors.end()) continue;
      successors.push_back(successor);
      graph.predecessors[size_t(successor)].push_back(position);
    }
  }
}

// Updates the graph only; the terminator and the phis are the caller's task. `to` should not be a
// successor of `source` yet, or it would be listed twice.
void moveEdge(BlockGraph& graph, int source, int from, int to) {
  std::vector<int>& successors = graph.successors[size_t(source)];
  std::replace(successors.begin(), successors.end(), from, to);
  std::erase(graph.predecessors[size_t(from)], source);
  graph.predecessors[size_t(to)].push_back(source);
}

// Reads the immediate at the width of its type, so the upper bits do not matter: an 8-bit constant
// with immediate 255 is -1. `isConstant` therefore has to be asked for the signed number.
int64_t signedConstant(const LirOptimizer& optimizer, Id<LirNode> constant) {
  const LirNode& node = nodeAt(optimizer, constant);
  return truncateSigned(node.immediate, bitsOf(node.type));
}

bool isConstant(const LirOptimizer& optimizer, Id<LirNode> value, int64_t number) {
  return isIntConstant(optimizer, value) && signedConstant(optimizer, value) == number;
}

namespace {

// The constant stands in no block until `placeNewConstants` runs. The tables grow at once, so it
// can be marked or replaced before that.
Id<LirNode> makeConstant(LirOptimizer& optimizer, LirOpKind kind, LirValueType type, int64_t bits) {
  Id<LirNode> constant = lirAppendNode(optimizer.module, kind, type);
  nodeAt(optimizer, constant).immediate = bits;
  growNodeTables(optimizer);
  optimizer.newConstants.push_back(constant);
  return constant;
}

}  // namespace

Id<LirNode> makeIntConstant(LirOptimizer& optimizer, LirValueType type, int64_t value) {
  return makeConstant(optimizer, LirOpKind::IntConstant, type, value);
}

Id<LirNode> makeFloatConstant(LirOptimizer& optimizer, LirValueType type, double value) {
  // The immediate holds the bits of a double whatever the type is.
  return makeConstant(optimizer, LirOpKind::FloatConstant, type, std::bit_cast<int64_t>(value));
}

// Parameters and stack slots stay in front; the added nodes come right behind them, in their given
// order and ahead of the code that may use them. The function must have a block.
void insertAtEntry(LirOptimizer& optimizer, std::span<const Id<LirNode>> added) {
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, currentBlocks(optimizer)[0]);
  auto place = std::find_if(nodes.begin(), nodes.end(), [&optimizer](Id<LirNode> node) {
    LirOpKind kind = nodeAt(optimizer, node).kind;
    return kind != LirOpKind::Parameter && kind != LirOpKind::StackSlot;
  });
  nodes.insert(place, added.begin(), added.end());
}

// These nodes need no operands, so they can stand at the entry. They are collected from all blocks
// before being inserted, as the entry may be one of the blocks being searched.
void moveConstantsToEntry(LirOptimizer& optimizer, std::span<const Id<LirBlock>> blocks) {
  std::vector<Id<LirNode>> constants;
  for (Id<LirBlock> block : blocks) {
    std::erase_if(nodesOf(optimizer, block), [&](Id<LirNode> id) {
      LirOpKind kind = nodeAt(optimizer, id).kind;
      bool isConstant = kind == LirOpKind::IntConstant || kind == LirOpKind::FloatConstant ||
                        kind == LirOpKind::SymbolAddress;
      if (isConstant) constants.push_back(id);
      return isConstant;
    });
  }
  insertAtEntry(optimizer, constants);
}

void placeNewConstants(LirOptimizer& optimizer) {
  if (optimizer.newConstants.empty()) return;
  insertAtEntry(optimizer, optimizer.newConstants);
  // Without this, the next call would put the same nodes into the entry again.
  optimizer.newConstants.clear();
}

Id<LirNode> terminatorOf(const LirOptimizer& optimizer, Id<LirBlock> block, LirOpKind kind) {
  Id<LirNode> last = blockTerminator(optimizer, block);
  return last && nodeAt(optimizer, last).kind == kind ? last : Id<LirNode>{};
}

bool isPlainFailure(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return nodes.size() == 2 && terminatorOf(optimizer, block, LirOpKind::Unreachable) &&
         optimizer.module.compactCallTarget &&
         calleeFunction(optimizer, nodes[0]) == optimizer.module.compactCallTarget;
}

bool startsWithPhis(const LirOptimizer& optimizer, Id<LirBlock> block) {
  return !lirBlockPhis(optimizer.module, block).empty();
}

// The size is kept in `immediate` and the alignment in `code`. The caller puts the slot into a
// block.
Id<LirNode> newSlot(LirOptimizer& optimizer, int64_t size, int64_t alignment) {
  Id<LirNode> slot = lirAppendNode(optimizer.module, LirOpKind::StackSlot, LirValueType::Pointer);
  nodeAt(optimizer, slot).immediate = size;
  nodeAt(optimizer, slot).code = int32_t(alignment);
  return slot;
}

Id<LirNode> newBranch(LirOptimizer& optimizer, Id<LirBlock> target) {
  Id<LirNode> branch = lirAppendNode(optimizer.module, LirOpKind::Branch, LirValueType::None);
  nodeAt(optimizer, branch).target = target;
  return branch;
}

Id<LirNode> newChoice(LirOptimizer& optimizer, Id<LirNode> condition, Id<LirBlock> whenTrue,
                      Id<LirBlock> whenFalse) {
  Id<LirNode> choice =
      lirAppendNode(optimizer.module, LirOpKind::ConditionalBranch, LirValueType::None, condition);
  nodeAt(optimizer, choice).target = whenTrue;
  nodeAt(optimizer, choice).falseTarget = whenFalse;
  return choice;
}

// The result is an 8-bit value whatever the width of the operands.
Id<LirNode> newCompare(LirOptimizer& optimizer, LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
  Id<LirNode> compare =
      lirAppendNode(optimizer.module, LirOpKind::IntCompare, LirValueType::Int8, a, b);
  nodeAt(optimizer, compare).code = int32_t(code);
  return compare;
}

// Adds the block to the module, not to the function. `setBlocks` or `addBlocks` makes it part of
// the function and grows the position table.
Id<LirBlock> newBlock(LirOptimizer& optimizer, std::vector<Id<LirNode>> nodes) {
  return optimizer.module.blocks.add({std::move(nodes)});
}

// A phi tells its values apart by the block they come from, so a second edge between the same two
// blocks could not bring another value. Switches are refused because their targets are not just
// these two fields.
bool canRedirect(const LirOptimizer& optimizer, Id<LirBlock> from, Id<LirBlock> target) {
  const LirNode& last = nodeAt(optimizer, blockTerminator(optimizer, from));
  return last.kind != LirOpKind::Switch && last.target != target && last.falseTarget != target;
}

Id<LirBlock> newForwardingBlock(LirOptimizer& optimizer, Id<LirBlock> target) {
  return newBlock(optimizer, {newBranch(optimizer, target)});
}

// The phis in `to` must name the new block, because control now arrives from there. The caller
// still has to add that block to the function.
Id<LirBlock> splitEdge(LirOptimizer& optimizer, Id<LirBlock> from, Id<LirBlock> to) {
  Id<LirBlock> between = newForwardingBlock(optimizer, to);
  replaceTarget(optimizer, blockTerminator(optimizer, from), to, between);
  replacePhiBlocks(optimizer, to, from, between);
  return between;
}

Id<LirNode> NodeWriter::write(LirOpKind kind, LirValueType type, Id<LirNode> a, Id<LirNode> b) {
  return nodes->emplace_back(lirAppendNode(optimizer.module, kind, type, a, b));
}

Id<LirNode> NodeWriter::compare(LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
  return nodes->emplace_back(newCompare(optimizer, code, a, b));
}

Id<LirNode> NodeWriter::select(LirCompareCode code, Id<LirNode> a, Id<LirNode> b,
                               Id<LirNode> whenTrue, Id<LirNode> whenFalse) {
  Id<LirNode> choice = compute(LirOpKind::Select, compare(code, a, b), whenTrue);
  // The condition and the first value are the first two operands; the third has to be set
  // afterwards.
  nodeAt(optimizer, choice).c = whenFalse;
  return choice;
}

void NodeWriter::choose(LirCompareCode code, Id<LirNode> a, Id<LirNode> b, Id<LirBlock> whenTrue,
                        Id<LirBlock> whenFalse) {
  Id<LirNode> test = compare(code, a, b);
  nodes->push_back(newChoice(optimizer, test, whenTrue, whenFalse));
}

// Goes on writing in a block without recording it as new. `begin` also adds it to `added`, from
// which the new blocks can be collected.
void PathWriter::enter(Id<LirBlock> next) {
  block = next;
  nodes = &nodesOf(optimizer, next);
}

void PathWriter::begin(Id<LirBlock> next) {
  enter(next);
  added.push_back(next);
}

void PathWriter::require(LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
  require(compare(code, a, b), true);
}

// Ends the current block with a choice and goes on in a new one, where the condition is known to
// be as expected. For `expected` false, the true way leads to `otherwise` and the false way to the
// new block. Each call gives `otherwise` one more predecessor, which its phis must take into
// account.
void PathWriter::require(Id<LirNode> condition, bool expected) {
  Id<LirBlock> next = newBlock(optimizer, {});
  nodes->push_back(
      newChoice(optimizer, condition, expected ? next : otherwise, expected ? otherwise : next));
  begin(next);
}

// Phis stand together at the start of a block, and code that walks them stops at the first other
// node.
void insertPhi(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> phi) {
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  nodes.insert(nodes.begin(), phi);
}

void replacePhiBlock(LirOptimizer& optimizer, Id<LirNode> phi, Id<LirBlock> from, Id<LirBlock> to) {
  std::span<Id<LirBlock>> blocks = lirBlocks(optimizer.module, nodeAt(optimizer, phi));
  std::replace(blocks.begin(), blocks.end(), from, to);
}

void replacePhiBlocks(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirBlock> from,
                      Id<LirBlock> to) {
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, block)) {
    replacePhiBlock(optimizer, phi, from, to);
  }
}

// To be called when the terminator has already moved from `from` to `to`: the successors are read
// from `to`, while their phis still name `from`.
void replaceSuccessorPhiBlocks(LirOptimizer& optimizer, Id<LirBlock> from, Id<LirBlock> to) {
  Id<LirNode> last = blockTerminator(optimizer, to);
  if (!last) return;
  for (Id<LirBlock> target : lirSuccessors(optimizer.module, nodeAt(optimizer, last))) {
    replacePhiBlocks(optimizer, target, from, to);
  }
}

void setPhiIncoming(LirOptimizer& optimizer, Id<LirNode> phi, LirList<Id<LirBlock>> blocks,
                    LirValues values) {
  check(blocks.size() == values.size(), "a phi has a value for each block");
  lirSetBlocks(optimizer.module, phi, blocks);
  lirSetOperands(optimizer.module, phi, values);
}

// Blocks and values are matched by index, so both lists must grow together. It does not check
// whether the block already has an entry.
void addPhiIncoming(LirOptimizer& optimizer, Id<LirNode> phi, Id<LirBlock> block,
                    Id<LirNode> value) {
  LirNode& node = nodeAt(optimizer, phi);
  optimizer.module.blockPool.append(node.blocks, block);
  optimizer.module.operandPool.append(node.operands, value);
}

void removePhiIncoming(LirOptimizer& optimizer, Id<LirNode> phi, Id<LirBlock> block) {
  removePhiIncomingIf(optimizer, phi, [block](Id<LirBlock> from) { return from == block; });
}

// For a new edge from `source` that brings what the one from `model` brings: a phi with x from
// `model` also gets x from `source`. The entry for `model` must still be there.
void addPhiIncomingLike(LirOptimizer& optimizer, Id<LirBlock> target, Id<LirBlock> model,
                        Id<LirBlock> source) {
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, target)) {
    addPhiIncoming(optimizer, phi, source,
                   lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), model));
  }
}

void dropPhiIncoming(LirOptimizer& optimizer, Id<LirBlock> target, Id<LirBlock> block) {
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, target)) {
    removePhiIncoming(optimizer, phi, block);
  }
}

// Takes two marks, one for a single use and one for more. With `lastMark` at 7, the first use sets
// 8, the second 9, and further ones leave 9. Uses of a replaced value count for what replaces it.
// Asking is possible only while the marks are not overwritten.
void SingleUses::count() {
  once_ = optimizer_.lastMark + 1;
  optimizer_.lastMark += 2;
  forEachUse(optimizer_, [this](Id<LirNode> value, Id<LirNode>) {
    int32_t& mark = optimizer_.mark[resolveValue(optimizer_, value)];
    mark = mark < once_ ? once_ : once_ + 1;
  });
}

Id<LirFunction> calleeFunction(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind != LirOpKind::Call) return {};
  const LirSymbol& symbol = optimizer.module.symbols[node.symbol];
  return symbol.kind == LirSymbolKind::Function ? Id<LirFunction>{symbol.row} : Id<LirFunction>{};
}

// Adds up constant offsets: p + 16 + 8 gives base p and offset 24. After 16 steps the base may
// still be an offset node. The split is then still correct, but two different bases do not prove
// two different objects.
SplitAddress splitAddress(const LirOptimizer& optimizer, Id<LirNode> address) {
  SplitAddress result{address, 0};
  for (int steps = 0; steps < 16 && result.base; steps++) {
    const LirNode& node = nodeAt(optimizer, result.base);
    if (node.kind != LirOpKind::Offset || !isIntConstant(optimizer, node.b)) break;
    result.offset = addWrapping(result.offset, nodeAt(optimizer, node.b).immediate);
    result.base = node.a;
  }
  return result;
}

// Unlike `splitAddress`, this also passes offsets that are not constant and has no limit on steps,
// so it tells the object but not the place in it.
Id<LirNode> addressRoot(const LirOptimizer& optimizer, Id<LirNode> address) {
  while (nodeAt(optimizer, address).kind == LirOpKind::Offset)
    address = nodeAt(optimizer, address).a;
  return address;
}

// Takes off one addition, and only with the constant as second operand: x + 5 gives x and 5.
// Anything else comes back whole with 0.
std::pair<Id<LirNode>, int64_t> splitSum(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& sum = nodeAt(optimizer, value);
  if (sum.kind != LirOpKind::Add || !isIntConstant(optimizer, sum.b)) return {value, 0};
  return {sum.a, signedConstant(optimizer, sum.b)};
}

// Recognizes the load by its shape: a marked 64-bit load whose address is directly a constant
// offset of `ListObject::count`.
bool isCount(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& load = nodeAt(optimizer, value);
  if (load.kind != LirOpKind::Load || load.type != LirValueType::Int64 || !isMarked(load)) {
    return false;
  }
  const LirNode& address = nodeAt(optimizer, load.a);
  return address.kind == LirOpKind::Offset && isConstant(optimizer, address.b, ListObject::count);
}

Id<LirNode> copyNode(LirOptimizer& optimizer, Id<LirNode> id) {
  LowIrModule& module = optimizer.module;
  // A copy rather than a reference, because appending a node may move the others.
  LirNode node = module.nodes[id];
  Id<LirNode> copy = lirAppendNode(module, node.kind, node.type);
  module.nodes[copy] = node;
  module.nodeScopes[copy] = module.nodeScopes[id];
  // The copied node still refers to the operands and blocks of the original. It gets lists of its
  // own, so that mapping the values of one does not change the other.
  if (!node.operands.empty()) lirSetOperands(module, copy, module.operandPool[node.operands]);
  if (!node.blocks.empty()) lirSetBlocks(module, copy, module.blockPool[node.blocks]);
  return copy;
}

// Loads from the same offset as `load`, but from another base. The new nodes go to the end of
// `nodes`; a constant for the offset still has to be placed by `placeNewConstants`.
Id<LirNode> copyLoad(LirOptimizer& optimizer, Id<LirNode> load, Id<LirNode> base,
                     std::vector<Id<LirNode>>& nodes) {
  int64_t offset = splitAddress(optimizer, nodeAt(optimizer, load).a).offset;
  Id<LirNode> address = base;
  if (offset != 0) {
    address = lirAppendNode(optimizer.module, LirOpKind::Offset, LirValueType::Pointer, base,
                            makeIntConstant(optimizer, LirValueType::Int64, offset));
    nodes.push_back(address);
  }
  Id<LirNode> copy = copyNode(optimizer, load);
  nodeAt(optimizer, copy).a = address;
  nodes.push_back(copy);
  return copy;
}

void mapOperands(LirOptimizer& optimizer, Id<LirNode> node, const ValueMap& values) {
  lirReplaceUsedValues(optimizer.module, node,
                       [&values](Id<LirNode> value) { return mapped(values, value); });
}

// Copies in two passes, because a phi or a branch back can refer to something that is copied
// later. Ways out of the given blocks still lead to the original targets, whose phis get no
// entries for the copies; the caller adds those.
BlockCopies copyBlocks(LirOptimizer& optimizer, std::span<const Id<LirBlock>> blocks,
                       BlockCopies known) {
  for (Id<LirBlock> block : blocks) {
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      // The caller has already chosen a value for this node, so it is not copied, and its uses in
      // the copies get that value.
      if (known.values.contains(node)) continue;
      nodes.push_back(copyNode(optimizer, node));
      known.values.add(node, nodes.back());
    }
    known.blocks.add(block, newBlock(optimizer, std::move(nodes)));
  }
  // Blocks outside the copied set map to themselves. If A and B are copied, a branch from B to A
  // leads from copy to copy, while one from B to X still leads to X.
  auto mappedBlock = [&known](Id<LirBlock> block) { return known.blocks.valueOr(block, block); };
  for (Id<LirBlock> block : blocks) {
    for (Id<LirNode> id : nodesOf(optimizer, mappedBlock(block))) {
      mapOperands(optimizer, id, known.values);
      LirNode& node = nodeAt(optimizer, id);
      for (Id<LirBlock>* target : {&node.target, &node.falseTarget}) {
        if (*target) *target = mappedBlock(*target);
      }
      for (Id<LirBlock>& from : lirBlocks(optimizer.module, node)) from = mappedBlock(from);
    }
  }
  growNodeTables(optimizer);
  return known;
}

std::vector<Id<LirBlock>> copyBody(LirOptimizer& optimizer) {
  const std::vector<Id<LirBlock>>& body = currentBlocks(optimizer);
  BlockCopies copy = copyBlocks(optimizer, body);
  std::vector<Id<LirBlock>> copies;
  // Each block of the body was copied, so the lookup finds it. The copies keep the order of the
  // body and belong to no function yet.
  for (Id<LirBlock> block : body) copies.push_back(*copy.blocks.find(block));
  return copies;
}

// Splits a, call, b, return into a block with a and a new one with b and return. The call ends up
// in neither list, and the first block has no terminator until the caller adds one. The call must
// stand in the block.
Id<LirBlock> splitAtCall(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call) {
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  // Blocks with many calls are split from their end.
  auto behind = std::find(nodes.rbegin(), nodes.rend(), call).base();
  Id<LirBlock> rest = newBlock(optimizer, {behind, nodes.end()});
  nodes.erase(behind - 1, nodes.end());
  // Works only after the terminator is in `rest`, since the successors are found through it.
  replaceSuccessorPhiBlocks(optimizer, block, rest);
  return rest;
}

void insertBeforeTerminator(LirOptimizer& optimizer, Id<LirBlock> block,
                            std::span<const Id<LirNode>> nodes) {
  std::vector<Id<LirNode>>& list = nodesOf(optimizer, block);
  // The block must already end with its terminator; an empty list has no place before the last
  // node.
  list.insert(list.end() - 1, nodes.begin(), nodes.end());
}

}  // namespace rung
