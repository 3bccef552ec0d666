#include "liropt/passes.h"
#include "support/arithmetic.h"

// "x & 1 == 1 ? a + 1 : a" is "a + (x & 1)", which compares and chooses nothing. So is the letter
// of a bit: "1" follows "0".
namespace rung {
namespace {

/// The lowest bit of a value, and what a select gives for each state of it.
struct BitChoice {
  Id<LirNode> bit{};
  Id<LirNode> whenClear{};
  Id<LirNode> whenSet{};
};

BitChoice findBitChoice(const LirOptimizer& optimizer, const LirNode& select) {
  if (select.kind != LirOpKind::Select || isFloat(select.type)) return {};
  const LirNode& compare = nodeAt(optimizer, select.a);
  if (compare.kind != LirOpKind::IntCompare || !isConstant(optimizer, compare.b, 0)) return {};
  const LirNode& bit = nodeAt(optimizer, compare.a);
  if (bit.kind != LirOpKind::And || !isConstant(optimizer, bit.b, 1)) return {};
  switch (compareCode(compare)) {
    case LirCompareCode::NotEqual: return {compare.a, select.c, select.b};
    case LirCompareCode::Equal: return {compare.a, select.b, select.c};
    default: return {};
  }
}

/// How much larger the one is than the other; 0 when that is not known.
int64_t knownDifference(const LirOptimizer& optimizer, Id<LirNode> larger, Id<LirNode> smaller) {
  if (isIntConstant(optimizer, larger) && isIntConstant(optimizer, smaller)) {
    return subtractWrapping(signedConstant(optimizer, larger), signedConstant(optimizer, smaller));
  }
  const LirNode& sum = nodeAt(optimizer, larger);
  bool isSum = sum.kind == LirOpKind::Add && sum.a == smaller && isIntConstant(optimizer, sum.b);
  return isSum ? signedConstant(optimizer, sum.b) : 0;
}

/// The bit as a number of the type, which may need a new node.
Id<LirNode> convertBit(NodeWriter& writer, Id<LirNode> bit, LirValueType type) {
  LirValueType from = nodeAt(writer.optimizer, bit).type;
  if (bitsOf(from) == bitsOf(type)) return bit;
  bool isWider = bitsOf(type) > bitsOf(from);
  return writer.write(isWider ? LirOpKind::ZeroExtend : LirOpKind::Truncate, type, bit);
}

}  // namespace

bool addLowestBits(LirOptimizer& optimizer) {
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>> nodes;
    NodeWriter writer{optimizer, &nodes};
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      BitChoice choice = findBitChoice(optimizer, nodeAt(optimizer, id));
      int64_t step = choice.bit ? knownDifference(optimizer, choice.whenSet, choice.whenClear) : 0;
      if (step == 1 || step == -1) {
        Id<LirNode> bit = convertBit(writer, choice.bit, nodeAt(optimizer, id).type);
        LirNode& sum = nodeAt(optimizer, id);
        sum.kind = step == 1 ? LirOpKind::Add : LirOpKind::Subtract;
        sum.a = choice.whenClear;
        sum.b = bit;
        sum.c = {};
        changed = true;
      }
      nodes.push_back(id);
    }
    if (changed) nodesOf(optimizer, block) = std::move(nodes);
  }
  return changed;
}

}  // namespace rung
