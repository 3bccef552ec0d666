#include <bit>

#include "liropt/passes.h"

namespace rung {
namespace {

/// The number that is divided, and the constant by which it is divided.
using DivisionKey = std::pair<Id<LirNode>, int64_t>;

/// Of a division of 64 bits by a positive number that is no power of two, when the dividend may be
/// negative. Without a dividend for other nodes.
DivisionKey keyOf(const LirOptimizer& optimizer, Id<LirNode> id, LirOpKind kind) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind != kind || node.type != LirValueType::Int64 || hasNonNegativeDividend(node) ||
      !isIntConstant(optimizer, node.b)) {
    return {};
  }
  int64_t divisor = signedConstant(optimizer, node.b);
  bool fits = divisor > 0 && !std::has_single_bit(uint64_t(divisor));
  return fits ? DivisionKey{node.a, divisor} : DivisionKey{};
}

/// Whether the value says that this remainder is negative.
bool isNegativeRest(const LirOptimizer& optimizer, Id<LirNode> value, const DivisionKey& key) {
  const LirNode& compare = nodeAt(optimizer, value);
  return compare.kind == LirOpKind::IntCompare &&
         compareCode(compare) == LirCompareCode::SignedLess &&
         isConstant(optimizer, compare.b, 0) &&
         keyOf(optimizer, compare.a, LirOpKind::SignedRemainder) == key;
}

/// "a / d - (a % d < 0)".
DivisionKey flooredQuotient(const LirOptimizer& optimizer, const LirNode& node) {
  if (node.kind != LirOpKind::Subtract) return {};
  DivisionKey key = keyOf(optimizer, node.a, LirOpKind::SignedDivide);
  const LirNode& adjustment = nodeAt(optimizer, node.b);
  bool matches = key.first && adjustment.kind == LirOpKind::ZeroExtend &&
                 isNegativeRest(optimizer, adjustment.a, key);
  return matches ? key : DivisionKey{};
}

/// "r < 0 ? r + d : r" for the remainder r.
DivisionKey flooredRemainder(const LirOptimizer& optimizer, const LirNode& node) {
  if (node.kind != LirOpKind::Select) return {};
  DivisionKey key = keyOf(optimizer, node.c, LirOpKind::SignedRemainder);
  const LirNode& sum = nodeAt(optimizer, node.b);
  bool matches = key.first && sum.kind == LirOpKind::Add && sum.a == node.c &&
                 isConstant(optimizer, sum.b, key.second) && isNegativeRest(optimizer, node.a, key);
  return matches ? key : DivisionKey{};
}

}  // namespace

bool shortenFlooredDivisions(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  Set<DivisionKey> rounded;  // to zero: these quotients give their remainders, too
  bool found = false;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    bool isFloored = bool(flooredQuotient(optimizer, node).first);
    found = found || isFloored || flooredRemainder(optimizer, node).first;
    if (isFloored) return;
    for (Id<LirNode> value : lirUsedValues(module, node)) {
      DivisionKey key = keyOf(optimizer, value, LirOpKind::SignedDivide);
      if (key.first) rounded.add(key);
    }
  });
  if (!found) return false;
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      const LirNode node = nodeAt(optimizer, id);
      DivisionKey quotient = flooredQuotient(optimizer, node);
      DivisionKey key = quotient.first ? quotient : flooredRemainder(optimizer, node);
      if (!key.first || rounded.contains(key)) {
        nodes.push_back(id);
        continue;
      }
      // Rounding to zero is rounding down once a negative number has all its bits turned.
      NodeWriter writer{optimizer, &nodes};
      Id<LirNode> sign =
          writer.compute(LirOpKind::ArithmeticShiftRight, key.first, writer.number(63));
      Id<LirNode> turned = writer.compute(LirOpKind::Xor, key.first, sign);
      Id<LirNode> divided =
          writer.compute(LirOpKind::SignedDivide, turned, writer.number(key.second));
      nodeAt(optimizer, divided).code = 1;
      Id<LirNode> result = writer.compute(LirOpKind::Xor, divided, sign);
      if (!quotient.first) {
        result = writer.compute(LirOpKind::Multiply, result, writer.number(key.second));
        result = writer.compute(LirOpKind::Subtract, key.first, result);
      }
      growNodeTables(optimizer);
      optimizer.replacement[id] = result;
      changed = true;
    }
    nodesOf(optimizer, block) = std::move(nodes);
  }
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
