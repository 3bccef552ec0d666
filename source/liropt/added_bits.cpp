#include "liropt/passes.h"
#include "support/arithmetic.h"

// "x & 1 == 1 ? a + 1 : a" is "a + (x & 1)", which compares and chooses nothing. So is the letter
// of a bit: "1" follows "0". Whether a letter is one of a known text is such a bit, too.
namespace rung {
namespace {

/// The lowest bit of a value, and what a select gives for each state of it.
struct BitChoice {
  Id<LirNode> bit{};
  Id<LirNode> whenClear{};
  Id<LirNode> whenSet{};
  Id<LirNode> isInWord{};  // where the bit is one of a constant: else it counts as clear
};

BitChoice findBitChoice(const LirOptimizer& optimizer, Id<LirNode> condition, Id<LirNode> whenTrue,
                        Id<LirNode> whenFalse) {
  const LirNode& compare = nodeAt(optimizer, condition);
  if (compare.kind != LirOpKind::IntCompare || !isConstant(optimizer, compare.b, 0)) return {};
  const LirNode& bit = nodeAt(optimizer, compare.a);
  if (bit.kind != LirOpKind::And || !isConstant(optimizer, bit.b, 1)) return {};
  switch (compareCode(compare)) {
    case LirCompareCode::NotEqual: return {compare.a, whenFalse, whenTrue};
    case LirCompareCode::Equal: return {compare.a, whenTrue, whenFalse};
    default: return {};
  }
}

/// `letter in "aeiou"` asks for a bit of a word when the letter is near enough to the first one.
BitChoice findLetterChoice(const LirOptimizer& optimizer, const LirNode& select) {
  const LirNode& isIn = nodeAt(optimizer, select.a);
  if (isIn.kind != LirOpKind::Select || !isConstant(optimizer, isIn.c, 0)) return {};
  BitChoice choice = findBitChoice(optimizer, isIn.b, select.b, select.c);
  if (!choice.bit || choice.whenSet != select.b) return {};
  const LirNode& shift = nodeAt(optimizer, nodeAt(optimizer, choice.bit).a);
  bool isOfWord = shift.kind == LirOpKind::LogicalShiftRight && shift.type == LirValueType::Int64 &&
                  isIntConstant(optimizer, shift.a);
  choice.isInWord = isIn.a;
  return isOfWord ? choice : BitChoice{};
}

BitChoice findBitChoice(const LirOptimizer& optimizer, const LirNode& select) {
  if (select.kind != LirOpKind::Select || isFloat(select.type)) return {};
  BitChoice choice = findBitChoice(optimizer, select.a, select.b, select.c);
  return choice.bit ? choice : findLetterChoice(optimizer, select);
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

/// Reads the bit from an empty word when the letter is not in that of the constant.
Id<LirNode> readLetterBit(NodeWriter& writer, const BitChoice& choice) {
  const LirNode& bit = nodeAt(writer.optimizer, choice.bit);
  const LirNode& shift = nodeAt(writer.optimizer, bit.a);
  Id<LirNode> word = writer.write(LirOpKind::Select, LirValueType::Int64, choice.isInWord, shift.a);
  nodeAt(writer.optimizer, word).c = writer.number(0);
  return writer.compute(LirOpKind::And, writer.compute(LirOpKind::LogicalShiftRight, word, shift.b),
                        bit.b);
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
        Id<LirNode> bit = choice.isInWord ? readLetterBit(writer, choice) : choice.bit;
        bit = convertBit(writer, bit, nodeAt(optimizer, id).type);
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
  if (changed) placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
