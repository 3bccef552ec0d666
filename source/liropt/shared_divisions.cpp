#include <algorithm>
#include <bit>
#include <cstdlib>

#include "liropt/passes.h"

namespace rung {
namespace {

/// A division and where it stands.
struct Division {
  Id<LirNode> node{};
  int block = 0;  // its position
  size_t index = 0;
  bool hasRemainder = false;  // right behind it
};

/// The numbers, and whether they have signs.
using DivisionKey = std::tuple<Id<LirNode>, Id<LirNode>, bool>;
DivisionKey keyOf(const LirNode& division) {
  return {division.a, division.b, isSignedDivision(division.kind)};
}

/// Remainders by these need no division.
bool isPowerOfTwo(const LirOptimizer& optimizer, Id<LirNode> divisor) {
  if (!isIntConstant(optimizer, divisor)) return false;
  int64_t value = signedConstant(optimizer, divisor);
  return std::has_single_bit(value < 0 ? -uint64_t(value) : uint64_t(value));
}

/// Puts a quotient and what corrects it beside the remainder: there both can take a short way where
/// neither number is negative.
std::vector<Id<LirNode>> writeBoth(LirOptimizer& optimizer, Id<LirNode> quotient,
                                   Id<LirNode> remainder, Id<LirNode> correction) {
  std::vector<Id<LirNode>> nodes{quotient, remainder};
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> dividend = nodeAt(optimizer, quotient).a;
  Id<LirNode> divisor = divisorOfQuotient(optimizer, correction);
  Id<LirNode> turned = writer.compute(LirOpKind::Subtract, writer.number(0), dividend);
  Id<LirNode> result =
      writer.select(LirCompareCode::Equal, divisor, writer.number(-1), turned, quotient);
  growNodeTables(optimizer);
  optimizer.replacement[correction] = result;
  return nodes;
}

}  // namespace

bool shareDivisions(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  buildBlockGraph(optimizer);
  Map<DivisionKey, std::vector<Division>> quotients;
  std::vector<Division> remainders;
  Map<Id<LirNode>, Id<LirNode>> corrections;  // by the quotient
  for (int block = 0; block < optimizer.graph.size(); block++) {
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    for (size_t i = 0; i < nodes.size(); i++) {
      const LirNode& node = nodeAt(optimizer, nodes[i]);
      if (divisorOfQuotient(optimizer, nodes[i])) corrections[node.c] = nodes[i];
      if (!isDivision(node.kind) || isPowerOfTwo(optimizer, node.b)) continue;
      (isRemainder(node.kind) ? remainders : quotients[keyOf(node)])
          .push_back({nodes[i], block, i});
    }
  }
  if (remainders.empty() || quotients.empty()) return false;

  DominatorTree tree = computeDominators(optimizer);
  auto comesBefore = [&tree](const Division& a, const Division& b) {
    return a.block == b.block ? a.index <= b.index : tree.dominates(a.block, b.block);
  };
  // What takes the place of a division.
  Map<Id<LirNode>, std::vector<Id<LirNode>>> parts;
  for (const Division& remainder : remainders) {
    std::vector<Division>* found = quotients.find(keyOf(nodeAt(optimizer, remainder.node)));
    if (found == nullptr) continue;
    auto partner = std::find_if(found->begin(), found->end(), [&](const Division& quotient) {
      return comesBefore(quotient, remainder) || comesBefore(remainder, quotient);
    });
    if (partner == found->end()) continue;
    Division& quotient = *partner;
    bool moves = !comesBefore(quotient, remainder);
    // One instruction gives both when they are neighbours.
    bool areNeighbours = (moves || quotient.block == remainder.block) && !quotient.hasRemainder &&
                         !isIntConstant(optimizer, nodeAt(optimizer, quotient.node).b);
    std::vector<Id<LirNode>> nodes;
    // A choice may use one of them for some dividends only.
    bool isNeverNegative = hasNonNegativeDividend(nodeAt(optimizer, quotient.node)) &&
                           hasNonNegativeDividend(nodeAt(optimizer, remainder.node));
    if (moves) {
      Id<LirNode> earlier = copyNode(optimizer, quotient.node);
      growNodeTables(optimizer);
      optimizer.replacement[quotient.node] = earlier;
      const Id<LirNode>* correction = corrections.find(quotient.node);
      if (correction != nullptr && quotient.block != remainder.block) {
        nodeAt(optimizer, earlier).code = isNeverNegative;
        parts.add(remainder.node, writeBoth(optimizer, earlier, remainder.node, *correction));
        quotient = {earlier, remainder.block, remainder.index, true};
        continue;
      }
      quotient = {earlier, remainder.block, remainder.index, true};
      nodes.push_back(earlier);
    } else if (areNeighbours) {
      quotient.hasRemainder = true;
      Id<LirNode> earlier = copyNode(optimizer, remainder.node);
      growNodeTables(optimizer);
      optimizer.replacement[remainder.node] = earlier;
      parts.add(quotient.node, {quotient.node, earlier});
      continue;
    }
    nodeAt(optimizer, quotient.node).code = isNeverNegative;
    if (!areNeighbours) {
      LirNode& rest = nodeAt(optimizer, remainder.node);
      nodes.push_back(lirAppendNode(module, LirOpKind::Multiply, rest.type, quotient.node, rest.b));
      rest.kind = LirOpKind::Subtract;
      rest.b = nodes.back();
      rest.code = 0;
    }
    nodes.push_back(remainder.node);
    parts.add(remainder.node, std::move(nodes));
  }
  if (parts.empty()) return false;
  growNodeTables(optimizer);
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      if (const std::vector<Id<LirNode>>* found = parts.find(node)) {
        nodes.insert(nodes.end(), found->begin(), found->end());
      } else {
        nodes.push_back(node);
      }
    }
    nodesOf(optimizer, block) = std::move(nodes);
  }
  removeReplacedNodes(optimizer);
  placeNewConstants(optimizer);
  return true;
}

}  // namespace rung
