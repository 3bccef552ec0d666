#include <algorithm>
#include <cstdlib>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumValues = 64;   // looked at to find what a value depends on
constexpr size_t maximumNodes = 24;    // that compute the result of a division
constexpr size_t maximumBlock = 4096;  // nodes: each division reads its block once
/// A product with a larger number soon overflows, and then nobody can guess its sign.
constexpr int64_t maximumFactor = int64_t(1) << 32;

/// Where the pass stands in the function.
struct DivisionState {
  LirOptimizer& optimizer;
  std::vector<Id<LirBlock>> blocks{};                     // up to the current one
  FunctionColumn<int32_t> uses{optimizer.functionNodes};  // before the pass
};

/// "a / b" and "a % b" with all that takes care of the signs.
struct Division {
  Id<LirNode> a{};
  Id<LirNode> b{};
  std::vector<Id<LirNode>> machine{};  // the divisions themselves
  std::vector<Id<LirNode>> results{};  // selects
};

bool contains(const std::vector<Id<LirNode>>& nodes, Id<LirNode> node) {
  return std::find(nodes.begin(), nodes.end(), node) != nodes.end();
}

bool isEqualToMinusOne(const LirOptimizer& optimizer, Id<LirNode> compare, Id<LirNode> value) {
  const LirNode& node = nodeAt(optimizer, compare);
  return node.kind == LirOpKind::IntCompare && compareCode(node) == LirCompareCode::Equal &&
         node.a == value && isConstant(optimizer, node.b, -1);
}

/// Whether the machine divides by this number, or by 1 in place of -1.
bool dividesBy(const LirOptimizer& optimizer, const LirNode& machine, Id<LirNode> divisor) {
  if (isIntConstant(optimizer, divisor)) {
    return machine.b == divisor && signedConstant(optimizer, divisor) > 0;
  }
  const LirNode& select = nodeAt(optimizer, machine.b);
  return select.kind == LirOpKind::Select && select.c == divisor &&
         isConstant(optimizer, select.b, 1) && isEqualToMinusOne(optimizer, select.a, divisor);
}

/// Whether the value is the remainder, or the remainder taken with the sign of the divisor.
bool isSignedRest(const LirOptimizer& optimizer, Id<LirNode> value, Id<LirNode> remainder,
                  Id<LirNode> divisor) {
  if (isIntConstant(optimizer, divisor)) return value == remainder;
  const LirNode& difference = nodeAt(optimizer, value);
  if (difference.kind != LirOpKind::Subtract) return false;
  const LirNode& turned = nodeAt(optimizer, difference.a);
  const LirNode& sign = nodeAt(optimizer, difference.b);
  return turned.kind == LirOpKind::Xor && turned.a == remainder && turned.b == difference.b &&
         sign.kind == LirOpKind::ArithmeticShiftRight && sign.a == divisor &&
         isConstant(optimizer, sign.b, 63);
}

/// The same for "((a ^ s) / d) ^ s", which rounds down when s is the sign of a and d a constant.
Division flooredDivisionBehind(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  const LirNode& machine = nodeAt(optimizer, node.a);
  if (machine.kind != LirOpKind::SignedDivide || !isIntConstant(optimizer, machine.b)) return {};
  const LirNode& turned = nodeAt(optimizer, machine.a);
  const LirNode& sign = nodeAt(optimizer, node.b);
  bool fits = turned.kind == LirOpKind::Xor && turned.b == node.b &&
              sign.kind == LirOpKind::ArithmeticShiftRight && sign.a == turned.a &&
              isConstant(optimizer, sign.b, 63) && signedConstant(optimizer, machine.b) > 0;
  return fits ? Division{turned.a, machine.b, {node.a}, {id}} : Division{};
}

/// The division whose result the select corrects: when the divisor is -1, or when what is left has
/// another sign than the divisor. Without operands for other selects.
Division divisionBehind(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& select = nodeAt(optimizer, id);
  if (select.type != LirValueType::Int64) return {};
  if (select.kind == LirOpKind::Xor) return flooredDivisionBehind(optimizer, id);
  if (select.kind != LirOpKind::Select) return {};
  const LirNode& compare = nodeAt(optimizer, select.a);
  const LirNode& corrected = nodeAt(optimizer, select.b);
  const LirNode& machine = nodeAt(optimizer, select.c);
  if (!isSignedDivision(machine.kind) || hasNonNegativeDividend(machine)) return {};
  Id<LirNode> divisor = isRemainder(machine.kind) ? corrected.b : compare.a;
  bool isRemainderSelect =
      corrected.kind == LirOpKind::Add && corrected.a == select.c &&
      compare.kind == LirOpKind::IntCompare && compareCode(compare) == LirCompareCode::SignedLess &&
      isConstant(optimizer, compare.b, 0) && isSignedRest(optimizer, compare.a, select.c, divisor);
  bool isQuotientSelect = corrected.kind == LirOpKind::Subtract && corrected.b == machine.a &&
                          isConstant(optimizer, corrected.a, 0) &&
                          isEqualToMinusOne(optimizer, select.a, divisor);
  bool fits = (isRemainder(machine.kind) ? isRemainderSelect : isQuotientSelect) &&
              dividesBy(optimizer, machine, divisor);
  return fits ? Division{machine.a, divisor, {select.c}, {id}} : Division{};
}

/// Whether the value is computed from what it was in the last round of a loop.
bool dependsOnItself(LirOptimizer& optimizer, Id<LirNode> value) {
  int32_t seen = ++optimizer.lastMark;
  std::vector<Id<LirNode>> work{value};
  for (size_t i = 0; i < work.size() && i < maximumValues; i++) {
    const LirNode& node = nodeAt(optimizer, work[i]);
    if (node.kind == LirOpKind::Load || isCall(node.kind)) continue;
    if (node.kind == LirOpKind::Multiply && isIntConstant(optimizer, node.b)) {
      int64_t factor = signedConstant(optimizer, node.b);
      if (factor > maximumFactor || factor < -maximumFactor) continue;
    }
    for (Id<LirNode> operand : lirUsedValues(optimizer.module, node)) {
      if (operand == value) return true;
      if (std::exchange(optimizer.mark[operand], seen) != seen) work.push_back(operand);
    }
  }
  return false;
}

/// Takes the quotient of the same numbers along whose signs only matter in later blocks.
Division withQuotient(const LirOptimizer& optimizer, Id<LirBlock> block, Division division) {
  const LirNode& remainder = nodeAt(optimizer, division.machine[0]);
  if (division.machine.size() != 1 || remainder.kind != LirOpKind::SignedRemainder) return division;
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  auto quotient = std::ranges::find_if(nodes, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    return node.kind == LirOpKind::SignedDivide && node.a == remainder.a && node.b == remainder.b;
  });
  if (quotient == nodes.end()) return division;
  division.machine.insert(division.machine.begin(), *quotient);
  division.results.insert(division.results.begin(), *quotient);
  return division;
}

/// The first division of the block whose signs cost much: by a value that may be negative, too, or
/// in a loop where it waits for its own last result.
Division findSlowDivision(LirOptimizer& optimizer, Id<LirBlock> block) {
  std::vector<Division> found;
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    Division division = divisionBehind(optimizer, id);
    if (!division.a) continue;
    auto same = std::find_if(found.begin(), found.end(), [&](const Division& other) {
      return other.a == division.a && other.b == division.b;
    });
    if (same == found.end()) {
      found.push_back(std::move(division));
    } else {
      // One instruction gives both when the quotient comes first.
      bool isFirst = !isRemainder(nodeAt(optimizer, division.machine[0]).kind);
      same->machine.insert(isFirst ? same->machine.begin() : same->machine.end(),
                           division.machine[0]);
      same->results.insert(isFirst ? same->results.begin() : same->results.end(), id);
    }
  }
  for (Division& division : found) {
    if (!isIntConstant(optimizer, division.b)) {
      return withQuotient(optimizer, block, std::move(division));
    }
    for (Id<LirNode> result : division.results) {
      if (dependsOnItself(optimizer, result)) return std::move(division);
    }
  }
  return {};
}

/// What takes the place of a division: a plain one when neither number is negative, and all of the
/// old computation for the other cases.
struct Rewrite {
  Division division{};
  std::vector<Id<LirNode>> computation{};  // copies of the old one
  ValueMap copies{};
  std::vector<Id<LirNode>> leftOver{};  // the old ones that need the division
};

/// Copies what computes the value from the operands of the division. None when it takes too much.
Id<LirNode> copyComputation(LirOptimizer& optimizer, Rewrite& rewrite, Id<LirNode> value) {
  if (isIntConstant(optimizer, value)) {
    return makeIntConstant(optimizer, nodeAt(optimizer, value).type,
                           signedConstant(optimizer, value));
  }
  if (value == rewrite.division.a || value == rewrite.division.b) return value;
  if (const Id<LirNode>* copy = rewrite.copies.find(value)) return *copy;
  if (rewrite.computation.size() >= maximumNodes ||
      (!isNumberable(optimizer, value) && !isDivision(nodeAt(optimizer, value).kind))) {
    return {};
  }
  ValueMap operands;
  for (Id<LirNode> operand : lirUsedValues(optimizer.module, nodeAt(optimizer, value))) {
    Id<LirNode> copy = copyComputation(optimizer, rewrite, operand);
    if (!copy) return {};
    operands.add(operand, copy);
  }
  Id<LirNode> copy = copyNode(optimizer, value);
  mapOperands(optimizer, copy, operands);
  rewrite.computation.push_back(copy);
  rewrite.copies.add(value, copy);
  return copy;
}

/// Finds what is left over. False when something else needs it.
bool findLeftOver(const DivisionState& state, Id<LirBlock> block, Rewrite& rewrite) {
  LirOptimizer& optimizer = state.optimizer;
  growNodeTables(optimizer);
  int32_t marked = ++optimizer.lastMark;
  auto isResult = [&](Id<LirNode> id) { return contains(rewrite.division.results, id); };
  auto countMarked = [&](Id<LirNode> id) {
    int64_t count = 0;
    for (Id<LirNode> operand : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
      count += optimizer.mark[operand] == marked && !isResult(operand);
    }
    return count;
  };
  for (Id<LirNode> node : rewrite.division.machine) optimizer.mark[node] = marked;
  int64_t otherUses = 0;
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    int64_t count = countMarked(id);
    bool isPart =
        optimizer.mark[id] == marked || (rewrite.copies.contains(id) && !isResult(id) && count > 0);
    if (isPart) {
      optimizer.mark[id] = marked;
      rewrite.leftOver.push_back(id);
    }
    if (isPart || isResult(id)) otherUses -= count;
  }
  for (Id<LirNode> id : rewrite.leftOver) {
    if (!isResult(id)) otherUses += state.uses[id];
  }
  auto isLeftOver = [&](Id<LirNode> id) { return contains(rewrite.leftOver, id); };
  const std::vector<Id<LirNode>>& machine = rewrite.division.machine;
  return otherUses == 0 && std::all_of(machine.begin(), machine.end(), isLeftOver);
}

/// Whether the number is a sum that mostly stays below twice the divisor: "(i + 1) % size". A sum
/// with a product of this block does not.
bool isWrappedSum(const LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> value,
                  int depth = 0) {
  constexpr int maximumDepth = 4;
  const LirNode& node = nodeAt(optimizer, value);
  if (node.kind != LirOpKind::Add) {
    bool isProduct = node.kind == LirOpKind::Multiply || node.kind == LirOpKind::ShiftLeft;
    return depth > 0 && !(isProduct && contains(optimizer.module.blocks[block].nodes, value));
  }
  return depth < maximumDepth && isWrappedSum(optimizer, block, node.a, depth + 1) &&
         isWrappedSum(optimizer, block, node.b, depth + 1);
}

/// Subtracts the divisor at most once in place of a division. Returns a block that does this and
/// goes on with the remainder `rest`, and else with `divides`.
Id<LirBlock> newSubtraction(LirOptimizer& optimizer, const Division& division, Id<LirBlock> next,
                            Id<LirBlock> divides, Id<LirNode>& rest) {
  LowIrModule& module = optimizer.module;
  auto isBelow = [&](Id<LirNode> value) {
    return newCompare(optimizer, LirCompareCode::UnsignedLess, value, division.b);
  };
  Id<LirNode> less =
      lirAppendNode(module, LirOpKind::Subtract, LirValueType::Int64, division.a, division.b);
  Id<LirNode> isRest = isBelow(division.a);
  rest = lirAppendNode(module, LirOpKind::Select, LirValueType::Int64, isRest, division.a);
  nodeAt(optimizer, rest).c = less;
  Id<LirNode> isEnough = isBelow(rest);
  return newBlock(optimizer,
                  {less, isRest, rest, isEnough, newChoice(optimizer, isEnough, next, divides)});
}

/// Ends the block before the division. The results become phis of the block behind it, which is
/// returned.
Id<LirBlock> branchToPlainDivision(DivisionState& state, Id<LirBlock> block, Rewrite& rewrite) {
  LirOptimizer& optimizer = state.optimizer;
  LowIrModule& module = optimizer.module;
  const Division& division = rewrite.division;
  Id<LirBlock> rest = splitAtCall(optimizer, block, rewrite.leftOver[0]);
  Id<LirNode> divisor = division.b;
  Id<LirNode> signs = division.a;
  bool isConstant = isIntConstant(optimizer, divisor);
  if (isConstant) {
    divisor = makeIntConstant(optimizer, LirValueType::Int64, signedConstant(optimizer, divisor));
  } else {
    signs = lirAppendNode(module, LirOpKind::Or, LirValueType::Int64, division.a, divisor);
    nodesOf(optimizer, block).push_back(signs);
  }
  Id<LirNode> arePlain = newCompare(optimizer, LirCompareCode::SignedGreaterOrEqual, signs,
                                    makeIntConstant(optimizer, LirValueType::Int64, 0));

  std::vector<Id<LirNode>> plain;
  for (Id<LirNode> machine : division.machine) {
    LirOpKind kind = nodeAt(optimizer, machine).kind;
    if (!isConstant) {
      kind = isRemainder(kind) ? LirOpKind::UnsignedRemainder : LirOpKind::UnsignedDivide;
    }
    plain.push_back(lirAppendNode(module, kind, LirValueType::Int64, division.a, divisor));
    nodeAt(optimizer, plain.back()).code = isConstant;
  }
  std::vector<Id<LirNode>> phis;
  growNodeTables(optimizer);
  Id<LirBlock> plainBlock = newBlock(optimizer, plain);
  Id<LirBlock> otherBlock = newBlock(optimizer, rewrite.computation);
  for (size_t i = 0; i < plain.size(); i++) {
    phis.push_back(lirAppendNode(module, LirOpKind::Phi, LirValueType::Int64));
    addPhiIncoming(optimizer, phis[i], plainBlock, plain[i]);
    addPhiIncoming(optimizer, phis[i], otherBlock, rewrite.copies[division.results[i]]);
  }
  nodesOf(optimizer, plainBlock).push_back(newBranch(optimizer, rest));
  nodesOf(optimizer, otherBlock).push_back(newBranch(optimizer, rest));
  std::vector<Id<LirBlock>> added{plainBlock, otherBlock};
  bool isRest = plain.size() == 1 && isRemainder(nodeAt(optimizer, plain[0]).kind);
  if (isRest && !isConstant && isWrappedSum(optimizer, block, division.a)) {
    Id<LirNode> value;
    added.insert(added.begin(), newSubtraction(optimizer, division, rest, plainBlock, value));
    addPhiIncoming(optimizer, phis[0], added[0], value);
  }
  Id<LirNode> choice = newChoice(optimizer, arePlain, added[0], otherBlock);
  nodesOf(optimizer, block).insert(nodesOf(optimizer, block).end(), {arePlain, choice});

  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, rest);
  std::erase_if(nodes, [&](Id<LirNode> id) {
    return contains(rewrite.leftOver, id) || contains(division.results, id);
  });
  nodes.insert(nodes.begin(), phis.begin(), phis.end());
  state.blocks.insert(state.blocks.end(), added.begin(), added.end());
  for (size_t i = 0; i < phis.size(); i++) optimizer.replacement[division.results[i]] = phis[i];
  return rest;
}

// --- Sums that wrap around at a constant ---

/// "(x - 1 + 300) % 300": mostly x - 1, which is `term` and `offset`.
struct WrappedSum {
  Id<LirNode> remainder{};
  Division division{};
  Id<LirNode> term{};
  int64_t offset = 0;
};

/// Of a remainder by a constant that is rounded down. Without operands for other nodes.
Division constantRemainderBehind(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.type != LirValueType::Int64) return {};
  if (node.kind == LirOpKind::SignedRemainder && hasNonNegativeDividend(node) &&
      isIntConstant(optimizer, node.b) && signedConstant(optimizer, node.b) > 0) {
    return {node.a, node.b};
  }
  if (node.kind != LirOpKind::Subtract) return {};
  const LirNode& product = nodeAt(optimizer, node.b);
  if (product.kind != LirOpKind::Multiply || !isIntConstant(optimizer, product.b)) return {};
  if (nodeAt(optimizer, product.a).kind != LirOpKind::Xor) return {};
  Division division = flooredDivisionBehind(optimizer, product.a);
  bool fits = division.a == node.a &&
              signedConstant(optimizer, division.b) == signedConstant(optimizer, product.b);
  return fits ? division : Division{};
}

/// The first one of the block. The sum holds the divisor, once or more often, and hardly anything
/// else that is constant: who writes that expects no other quotient.
WrappedSum findWrappedSum(const LirOptimizer& optimizer, Id<LirBlock> block) {
  constexpr int64_t largestShare = 8;
  for (Id<LirNode> id : optimizer.module.blocks[block].nodes) {
    Division division = constantRemainderBehind(optimizer, id);
    if (!division.a) continue;
    const LirNode& sum = nodeAt(optimizer, division.a);
    if (sum.kind != LirOpKind::Add || !isIntConstant(optimizer, sum.b)) continue;
    int64_t divisor = signedConstant(optimizer, division.b);
    int64_t added = signedConstant(optimizer, sum.b);
    if (added < divisor / 2 || added >= maximumFactor) continue;
    int64_t offset = added - (added + divisor / 2) / divisor * divisor;
    if (offset == added || std::abs(offset) * largestShare > divisor) continue;
    return {id, std::move(division), sum.a, offset};
  }
  return {};
}

/// Divides only when the term does not give the remainder. Returns the block behind that.
Id<LirBlock> branchAroundDivision(DivisionState& state, Id<LirBlock> block, const WrappedSum& sum,
                                  Rewrite& rewrite) {
  LirOptimizer& optimizer = state.optimizer;
  LowIrModule& module = optimizer.module;
  Id<LirBlock> rest = splitAtCall(optimizer, block, sum.remainder);
  auto number = [&](int64_t value) {
    return makeIntConstant(optimizer, LirValueType::Int64, value);
  };
  Id<LirNode> term = sum.term;
  if (sum.offset != 0) {
    term = lirAppendNode(module, LirOpKind::Add, LirValueType::Int64, term, number(sum.offset));
    nodesOf(optimizer, block).push_back(term);
  }
  Id<LirNode> isRemainder = newCompare(optimizer, LirCompareCode::UnsignedLess, term,
                                       number(signedConstant(optimizer, sum.division.b)));
  rewrite.computation.push_back(newBranch(optimizer, rest));
  std::vector<Id<LirBlock>> added{newForwardingBlock(optimizer, rest),
                                  newBlock(optimizer, rewrite.computation)};
  Id<LirNode> choice = newChoice(optimizer, isRemainder, added[0], added[1]);
  nodesOf(optimizer, block).insert(nodesOf(optimizer, block).end(), {isRemainder, choice});
  Id<LirNode> phi = lirAppendNode(module, LirOpKind::Phi, LirValueType::Int64);
  setPhiIncoming(optimizer, phi, {added[0], added[1]}, {term, rewrite.copies[sum.remainder]});
  insertPhi(optimizer, rest, phi);
  state.blocks.insert(state.blocks.end(), added.begin(), added.end());
  optimizer.replacement[sum.remainder] = phi;
  return rest;
}

/// Rewrites the first division of the block that is worth it. Returns what stands behind it; none
/// when nothing changed.
Id<LirBlock> rewriteFirstDivision(DivisionState& state, Id<LirBlock> block) {
  LirOptimizer& optimizer = state.optimizer;
  if (WrappedSum sum = findWrappedSum(optimizer, block); sum.remainder) {
    Rewrite wrapped{.division = sum.division};
    if (copyComputation(optimizer, wrapped, sum.remainder)) {
      return branchAroundDivision(state, block, sum, wrapped);
    }
  }
  Rewrite rewrite{.division = findSlowDivision(optimizer, block)};
  const auto& [a, b, machine, results] = rewrite.division;
  auto canCopy = [&](Id<LirNode> value) {
    return bool(copyComputation(optimizer, rewrite, value));
  };
  bool fits = !results.empty() && std::all_of(machine.begin(), machine.end(), canCopy) &&
              std::all_of(results.begin(), results.end(), canCopy) &&
              findLeftOver(state, block, rewrite);
  return fits ? branchToPlainDivision(state, block, rewrite) : Id<LirBlock>{};
}

}  // namespace

Id<LirNode> divisorOfRemainder(const LirOptimizer& optimizer, Id<LirNode> value) {
  Division division = divisionBehind(optimizer, value);
  bool matches = division.a && isRemainder(nodeAt(optimizer, division.machine[0]).kind);
  return matches ? division.b : Id<LirNode>{};
}

Id<LirNode> divisorOfQuotient(const LirOptimizer& optimizer, Id<LirNode> value) {
  if (nodeAt(optimizer, value).kind != LirOpKind::Select) return {};
  Division division = divisionBehind(optimizer, value);
  bool matches = division.a && !isRemainder(nodeAt(optimizer, division.machine[0]).kind);
  return matches ? division.b : Id<LirNode>{};
}

bool branchToPlainDivisions(LirOptimizer& optimizer) {
  DivisionState state{optimizer};
  optimizer.functionNodes.moveTo(optimizer.module, optimizer.function);
  state.uses.restart(0);
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode>) { state.uses[value]++; });
  for (Id<LirBlock> first : currentBlocks(optimizer)) {
    for (Id<LirBlock> block = first; block;) {
      state.blocks.push_back(block);
      if (nodesOf(optimizer, block).size() > maximumBlock) break;
      for (Id<LirNode> node : nodesOf(optimizer, block)) resolveOperands(optimizer, node);
      block = rewriteFirstDivision(state, block);
      growNodeTables(optimizer);
    }
  }
  bool changed = state.blocks.size() > currentBlocks(optimizer).size();
  setBlocks(optimizer, std::move(state.blocks));
  applyReplacements(optimizer);
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
