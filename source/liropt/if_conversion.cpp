#include <algorithm>

#include "lir/runtime_layout.h"
#include "liropt/dominators.h"
#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumArmCost = 4;      // of both arms together
constexpr size_t maximumPhis = 3;      // each becomes a select
constexpr size_t maximumEntries = 64;  // of the block where the arms meet

/// A conditional branch whose ways do nothing but compute values before they meet again.
struct Choice {
  Id<LirNode> branch{};
  std::vector<Id<LirBlock>> arms;
  Id<LirBlock> join{};
  Id<LirBlock> whenTrue{};  // from which control comes to the join; the branch's block or an arm
  Id<LirBlock> whenFalse{};
};

/// Where an arm leads that nothing but the branch's block enters; none when it is no such arm.
Id<LirBlock> armTarget(const LirOptimizer& optimizer, Id<LirBlock> arm, int source) {
  const std::vector<int>& predecessors =
      optimizer.graph.predecessors[size_t(optimizer.blockPosition[arm])];
  Id<LirNode> last = terminatorOf(optimizer, arm, LirOpKind::Branch);
  if (!last || predecessors.size() != 1 || predecessors[0] != source) return {};
  return nodeAt(optimizer, last).target;
}

bool onlyComputes(const LirOptimizer& optimizer, const std::vector<Id<LirBlock>>& arms) {
  int cost = 0;
  for (Id<LirBlock> arm : arms) {
    const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[arm].nodes;
    for (size_t i = 0; i + 1 < nodes.size(); i++) {
      if (!isNumberable(optimizer, nodes[i])) return false;
      if (!isConstant(nodeAt(optimizer, nodes[i]).kind) && ++cost > maximumArmCost) return false;
    }
  }
  return true;
}

/// Marks the values from which addresses to read from are computed. The processor guesses where a
/// branch leads and reads on from there; behind a select it would have to wait. What a loop
/// computes for reads behind it may wait: that happens once.
int32_t markAddresses(LirOptimizer& optimizer) {
  LoopNest nest = findLoopNest(optimizer, findLoops(optimizer, computeDominators(optimizer)));
  int32_t places = markPlaces(optimizer);
  int32_t marked = ++optimizer.lastMark;
  std::vector<std::pair<Id<LirNode>, int>> work;  // with the position of the block
  auto mark = [&](Id<LirNode> value, int user) {
    if (!value || optimizer.mark[value] < places || optimizer.mark[value] == marked) return;
    int position = optimizer.mark[value] - places;
    int loop = nest.innermost[size_t(position)];
    if (loop >= 0 && !nest.isInLoop(user, loop)) return;
    optimizer.mark[value] = marked;
    work.emplace_back(value, position);
  };
  for (int block = 0; block < optimizer.graph.size(); block++) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Load) mark(resolveValue(optimizer, node.a), block);
    }
  }
  while (!work.empty()) {
    auto [id, position] = work.back();
    work.pop_back();
    const LirNode& node = nodeAt(optimizer, id);
    switch (node.kind) {
      case LirOpKind::Offset:
      case LirOpKind::Add:
      case LirOpKind::Subtract:
      case LirOpKind::Multiply:
      case LirOpKind::ShiftLeft:
      case LirOpKind::And:
      case LirOpKind::Select:
      case LirOpKind::Phi:
        for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
          mark(resolveValue(optimizer, value), position);
        }
        break;
      default: break;
    }
  }
  return marked;
}

/// What the phi takes when control comes from the block.
Id<LirNode> valueFrom(const LirOptimizer& optimizer, Id<LirNode> phi, Id<LirBlock> source) {
  return resolveValue(optimizer, lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source));
}

/// Whether the choice is between the two floats that its condition compares. Machines have
/// instructions for the smaller and the larger one, but no others to select floats.
bool selectsExtreme(const LirOptimizer& optimizer, const Choice& choice, Id<LirNode> phi) {
  const LirNode& compare =
      nodeAt(optimizer, resolveValue(optimizer, nodeAt(optimizer, choice.branch).a));
  LirCompareCode code = compareCode(compare);
  if (compare.kind != LirOpKind::FloatCompare ||
      (code != LirCompareCode::FloatLess && code != LirCompareCode::FloatGreater)) {
    return false;
  }
  Id<LirNode> a = resolveValue(optimizer, compare.a);
  Id<LirNode> b = resolveValue(optimizer, compare.b);
  Id<LirNode> whenTrue = valueFrom(optimizer, phi, choice.whenTrue);
  Id<LirNode> whenFalse = valueFrom(optimizer, phi, choice.whenFalse);
  return (whenTrue == a && whenFalse == b) || (whenTrue == b && whenFalse == a);
}

/// The place from which an index was counted, by constants alone.
Id<LirNode> originOf(const LirOptimizer& optimizer, Id<LirNode> value, int depth = 0) {
  constexpr int maximumDepth = 6;
  constexpr size_t maximumWays = 3;
  value = resolveValue(optimizer, value);
  const LirNode& node = nodeAt(optimizer, value);
  if (depth == maximumDepth) return value;
  switch (node.kind) {
    case LirOpKind::Add:
    case LirOpKind::Multiply:
    case LirOpKind::ShiftLeft:
      if (!isIntConstant(optimizer, resolveValue(optimizer, node.b))) return value;
      return originOf(optimizer, node.a, depth + 1);
    case LirOpKind::Select: {
      Id<LirNode> origin = originOf(optimizer, node.b, depth + 1);
      return origin == originOf(optimizer, node.c, depth + 1) ? origin : value;
    }
    case LirOpKind::Phi: {
      std::span<const Id<LirNode>> ways = lirOperands(optimizer.module, node);
      if (ways.size() > maximumWays) return value;
      Id<LirNode> common;
      for (Id<LirNode> operand : ways) {
        Id<LirNode> origin = originOf(optimizer, operand, depth + 1);
        if (common && origin != common) return value;
        common = origin;
      }
      return common;
    }
    default: return value;
  }
}

/// Whether the choice compares two elements to go on from one place to one of two others, as on the
/// way down a heap. Nobody can guess these, and what is read behind it has to wait anyway. Whether
/// to go on at all is easier to guess.
bool choosesWay(const LirOptimizer& optimizer, const Choice& choice, Id<LirNode> phi) {
  const LirNode& compare =
      nodeAt(optimizer, resolveValue(optimizer, nodeAt(optimizer, choice.branch).a));
  auto comparesElements = [&optimizer](Id<LirNode> value) {
    const LirNode& node = nodeAt(optimizer, resolveValue(optimizer, value));
    auto isRead = [&](Id<LirNode> operand) {
      return nodeAt(optimizer, resolveValue(optimizer, operand)).kind == LirOpKind::Load;
    };
    return (node.kind == LirOpKind::IntCompare || node.kind == LirOpKind::FloatCompare) &&
           isRead(node.a) && isRead(node.b);
  };
  // A function that compares records may do so in several places.
  bool isFine = compare.kind == LirOpKind::Phi
                    ? std::ranges::all_of(lirOperands(optimizer.module, compare), comparesElements)
                    : comparesElements(nodeAt(optimizer, choice.branch).a);
  if (!isFine) return false;
  Id<LirNode> whenTrue = valueFrom(optimizer, phi, choice.whenTrue);
  Id<LirNode> whenFalse = valueFrom(optimizer, phi, choice.whenFalse);
  Id<LirNode> origin = originOf(optimizer, whenTrue);
  return origin == originOf(optimizer, whenFalse) && origin != whenTrue && origin != whenFalse;
}

/// Whether both values come from the same object, as the children of a node in a search tree.
bool choosesChild(const LirOptimizer& optimizer, const Choice& choice, Id<LirNode> phi) {
  auto objectFrom = [&](Id<LirBlock> source) -> Id<LirNode> {
    const LirNode& value = nodeAt(optimizer, valueFrom(optimizer, phi, source));
    if (value.kind != LirOpKind::Load) return {};
    return splitAddress(optimizer, resolveValue(optimizer, value.a)).base;
  };
  Id<LirNode> object = objectFrom(choice.whenTrue);
  return object && object == objectFrom(choice.whenFalse);
}

/// Whether one of the values that the phi hands on is this one. Only other phis and selects count
/// as ways there.
bool comesFrom(const LirOptimizer& optimizer, Id<LirNode> phi, Id<LirNode> value, int depth = 0) {
  constexpr int maximumDepth = 4;
  if (phi == value) return true;
  const LirNode& node = nodeAt(optimizer, phi);
  if (depth < maximumDepth && node.kind == LirOpKind::Select) {
    return comesFrom(optimizer, resolveValue(optimizer, node.b), value, depth + 1) ||
           comesFrom(optimizer, resolveValue(optimizer, node.c), value, depth + 1);
  }
  return depth < maximumDepth && node.kind == LirOpKind::Phi &&
         std::ranges::any_of(lirOperands(optimizer.module, node), [&](Id<LirNode> operand) {
           return comesFrom(optimizer, resolveValue(optimizer, operand), value, depth + 1);
         });
}

/// Whether the choice is about elements that are as good as the best that a loop has found so far,
/// and of which another comparison decides. The best one rarely changes, which is easy to guess;
/// with selects each round would have to wait for the one before.
bool breaksTie(const LirOptimizer& optimizer, const Choice& choice, int position) {
  const std::vector<int>& before = optimizer.graph.predecessors[size_t(position)];
  if (before.size() != 1) return false;
  Id<LirNode> first = terminatorOf(optimizer, optimizer.graph.blocks[size_t(before[0])],
                                   LirOpKind::ConditionalBranch);
  if (!first) return false;
  const LirNode& compare = nodeAt(optimizer, resolveValue(optimizer, nodeAt(optimizer, first).a));
  if (compare.kind != LirOpKind::IntCompare || (compareCode(compare) != LirCompareCode::Equal &&
                                                compareCode(compare) != LirCompareCode::NotEqual)) {
    return false;
  }
  auto isBest = [&](Id<LirNode> value) {
    value = resolveValue(optimizer, value);
    return nodeAt(optimizer, value).kind == LirOpKind::Phi &&
           std::ranges::any_of(lirBlockPhis(optimizer.module, choice.join), [&](Id<LirNode> phi) {
             return (valueFrom(optimizer, phi, choice.whenTrue) == value ||
                     valueFrom(optimizer, phi, choice.whenFalse) == value) &&
                    comesFrom(optimizer, value, phi);
           });
  };
  return isBest(compare.a) || isBest(compare.b);
}

/// The cycles from one value to another that is computed from it; -1 when it is not. Only the last
/// steps count.
int delayBetween(const LirOptimizer& optimizer, Id<LirNode> start, Id<LirNode> end, int depth = 0) {
  constexpr int maximumDepth = 5;
  constexpr int multiplication = 3;
  end = resolveValue(optimizer, end);
  if (start == end) return 0;
  if (depth == maximumDepth || !isNumberable(optimizer, end)) return -1;
  const LirNode& node = nodeAt(optimizer, end);
  int longest = -1;
  for (Id<LirNode> used : lirUsedValues(optimizer.module, node)) {
    if (used) longest = std::max(longest, delayBetween(optimizer, start, used, depth + 1));
  }
  if (longest < 0) return -1;
  return longest + (node.kind == LirOpKind::Multiply ? multiplication : 1);
}

/// Whether the condition tells letters of some kind from others, as in
///   letter >= char("0") and letter <= char("9")
/// These come in an order that is easy to guess, while numbers above a limit may stand anywhere.
bool asksForLetters(const LirOptimizer& optimizer, Id<LirNode> condition) {
  const LirNode& compare = nodeAt(optimizer, resolveValue(optimizer, condition));
  if (compare.kind != LirOpKind::IntCompare) return false;
  const LirNode& tested = nodeAt(optimizer, resolveValue(optimizer, compare.a));
  Id<LirNode> other = resolveValue(optimizer, compare.b);
  if (!isIntConstant(optimizer, other)) return false;
  switch (compareCode(compare)) {
    case LirCompareCode::Equal:
    case LirCompareCode::NotEqual:
      // A 0 or a 1 is more likely to be a flag.
      return nodeAt(optimizer, other).immediate > 1 &&
             (tested.kind == LirOpKind::Load || tested.kind == LirOpKind::ZeroExtend ||
              tested.kind == LirOpKind::Phi);
    case LirCompareCode::UnsignedLess:
    case LirCompareCode::UnsignedLessOrEqual:
    case LirCompareCode::UnsignedGreater:
    case LirCompareCode::UnsignedGreaterOrEqual:
      return (tested.kind == LirOpKind::Add || tested.kind == LirOpKind::Subtract) &&
             isIntConstant(optimizer, resolveValue(optimizer, tested.b));
    default: return false;
  }
}

/// Whether some rounds of a loop compute values from their last ones while the others keep them, as
/// in
///   if letter >= char("0") and letter <= char("9"): number = number * 10 + int(letter) - 48
/// With selects each round would have to wait until this is computed.
bool delaysRounds(const LirOptimizer& optimizer, const Choice& choice) {
  if (!asksForLetters(optimizer, nodeAt(optimizer, choice.branch).a)) return false;
  auto delayWhenKeptFrom = [&](Id<LirBlock> keeping, Id<LirBlock> changing) {
    int delay = 0;
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, choice.join)) {
      Id<LirNode> kept = valueFrom(optimizer, phi, keeping);
      Id<LirNode> changed = valueFrom(optimizer, phi, changing);
      if (kept == changed) continue;
      if (nodeAt(optimizer, kept).kind != LirOpKind::Phi || !comesFrom(optimizer, kept, phi)) {
        return 0;
      }
      delay += std::max(delayBetween(optimizer, kept, changed), 1);
    }
    return delay;
  };
  return delayWhenKeptFrom(choice.whenFalse, choice.whenTrue) > 1 ||
         delayWhenKeptFrom(choice.whenTrue, choice.whenFalse) > 1;
}

/// Whether the choice is between few values that take little to compute. `fits` tells whether a
/// select may take the place of a phi.
template <typename Fits>
bool isSmallChoice(const LirOptimizer& optimizer, const Choice& choice, Fits fits) {
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, choice.join);
  return !phis.empty() && phis.size() <= maximumPhis && std::ranges::all_of(phis, fits) &&
         lirBlocks(optimizer.module, nodeAt(optimizer, phis[0])).size() <= maximumEntries &&
         onlyComputes(optimizer, choice.arms);
}

/// The same when a select is no disadvantage.
bool isWorthwhile(const LirOptimizer& optimizer, const Choice& choice, int32_t addressMark) {
  return isSmallChoice(optimizer, choice, [&](Id<LirNode> phi) {
    if (isFloat(nodeAt(optimizer, phi).type)) return selectsExtreme(optimizer, choice, phi);
    return optimizer.mark[phi] != addressMark || choosesWay(optimizer, choice, phi) ||
           choosesChild(optimizer, choice, phi);
  });
}

/// Without a join when the block ends in no choice.
Choice findChoice(const LirOptimizer& optimizer, int position) {
  Id<LirBlock> block = optimizer.graph.blocks[size_t(position)];
  Id<LirNode> branch = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!branch) return {};
  const LirNode& node = nodeAt(optimizer, branch);
  if (node.target == node.falseTarget || node.immediate == 1) return {};
  Id<LirBlock> trueTarget = armTarget(optimizer, node.target, position);
  Id<LirBlock> falseTarget = armTarget(optimizer, node.falseTarget, position);
  Choice choice{branch, {}, {}, block, block};
  if (trueTarget && (trueTarget == falseTarget || trueTarget == node.falseTarget)) {
    choice.arms.push_back(choice.whenTrue = node.target);
    choice.join = trueTarget;
  }
  if (falseTarget && falseTarget == (choice.join ? choice.join : node.target)) {
    choice.arms.push_back(choice.whenFalse = node.falseTarget);
    choice.join = falseTarget;
  }
  return choice.join == block ? Choice{} : choice;
}

void convert(LirOptimizer& optimizer, int position, const Choice& choice) {
  LowIrModule& module = optimizer.module;
  Id<LirBlock> block = optimizer.graph.blocks[size_t(position)];
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  nodes.pop_back();
  std::vector<int>& entries =
      optimizer.graph.predecessors[size_t(optimizer.blockPosition[choice.join])];
  for (Id<LirBlock> arm : choice.arms) {
    std::vector<Id<LirNode>> moved = std::exchange(nodesOf(optimizer, arm), {});
    nodes.insert(nodes.end(), moved.begin(), moved.end() - 1);
    std::erase(entries, optimizer.blockPosition[arm]);
  }
  std::erase(entries, position);
  bool hasOtherEntries = !entries.empty();
  entries.push_back(position);

  std::span<const Id<LirNode>> found = lirBlockPhis(module, choice.join);
  for (Id<LirNode> phi : std::vector(found.begin(), found.end())) {
    Id<LirNode> result = valueFrom(optimizer, phi, choice.whenTrue);
    Id<LirNode> otherwise = valueFrom(optimizer, phi, choice.whenFalse);
    if (result != otherwise) {
      Id<LirNode> select = lirAppendNode(module, LirOpKind::Select, nodeAt(optimizer, phi).type,
                                         nodeAt(optimizer, choice.branch).a, result);
      nodeAt(optimizer, select).c = otherwise;
      nodes.push_back(result = select);
    }
    if (hasOtherEntries) {
      removePhiIncoming(optimizer, phi, choice.whenTrue);
      removePhiIncoming(optimizer, phi, choice.whenFalse);
      addPhiIncoming(optimizer, phi, block, result);
    } else {
      growNodeTables(optimizer);
      optimizer.replacement[phi] = result;
      std::vector<Id<LirNode>>& joined = nodesOf(optimizer, choice.join);
      joined.erase(std::find(joined.begin(), joined.end(), phi));
    }
  }
  nodes.push_back(newBranch(optimizer, choice.join));
  growNodeTables(optimizer);
}

/// The block before this one, which may be an arm of it now that it is straight; -1 when there are
/// several.
int onlyPredecessor(const LirOptimizer& optimizer, int position) {
  const std::vector<int>& predecessors = optimizer.graph.predecessors[size_t(position)];
  return predecessors.size() == 1 ? predecessors[0] : -1;
}

/// Knows what is the same in each round of a loop.
struct SteadyValues {
  const LirOptimizer& optimizer;
  LoopNest nest;
  int32_t firstMark = 0;  // see `markPlaces`

  bool contains(Id<LirNode> value, int loop, int depth = 0) const {
    constexpr int maximumDepth = 6;
    value = resolveValue(optimizer, value);
    int place = optimizer.mark[value] - firstMark;  // negative for new selects
    if (place >= 0 && !nest.isInLoop(place, loop)) return true;
    const LirNode& node = nodeAt(optimizer, value);
    if (isConstant(node.kind)) return true;
    if (depth == maximumDepth || !isNumberable(optimizer, value)) return false;
    for (Id<LirNode> used : lirUsedValues(optimizer.module, node)) {
      if (used && !contains(used, loop, depth + 1)) return false;
    }
    return true;
  }
  /// Whether the choice is always the same one, so that it can be made in front of the loop.
  bool areChosen(const Choice& choice, int loop) const {
    return contains(nodeAt(optimizer, choice.branch).a, loop) &&
           isSmallChoice(optimizer, choice, [&](Id<LirNode> phi) {
             return !isFloat(nodeAt(optimizer, phi).type) &&
                    contains(valueFrom(optimizer, phi, choice.whenTrue), loop) &&
                    contains(valueFrom(optimizer, phi, choice.whenFalse), loop);
           });
  }
};

/// The text whose length the branch compares with a short one.
Id<LirNode> textOfLengthTest(const LirOptimizer& optimizer, Id<LirNode> branch) {
  const LirNode& compare = nodeAt(optimizer, resolveValue(optimizer, nodeAt(optimizer, branch).a));
  if (compare.kind != LirOpKind::IntCompare || compareCode(compare) != LirCompareCode::Equal ||
      !isIntConstant(optimizer, resolveValue(optimizer, compare.b))) {
    return {};
  }
  const LirNode& size = nodeAt(optimizer, resolveValue(optimizer, compare.a));
  if (size.kind != LirOpKind::Load || size.type != LirValueType::Int64 || !isMarked(size))
    return {};
  SplitAddress address = splitAddress(optimizer, size.a);
  return address.offset == TextObject::size ? address.base : Id<LirNode>{};
}

/// Whether the block reads nothing but the first eight bytes of the text, which every text has.
bool readsOnlyStart(const LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> text) {
  Id<LirNode> data{};
  std::span<const Id<LirNode>> nodes = optimizer.module.blocks[block].nodes;
  return std::ranges::all_of(nodes.first(nodes.size() - 1), [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Load) return isNumberable(optimizer, id);
    SplitAddress address = splitAddress(optimizer, node.a);
    if (!isMarked(node)) return false;
    if (node.type == LirValueType::Pointer && address.base == text) {
      data = id;
      return address.offset == TextObject::data;
    }
    return data && address.base == data && address.offset >= 0 &&
           address.offset + sizeOf(node.type) <= 8;
  });
}

/// `x if text == "ab" else y` compares the length first and the letters only when it fits. To
/// choose between values, both compares become one.
bool joinTextCompare(LirOptimizer& optimizer, int position, int32_t addressMark) {
  LowIrModule& module = optimizer.module;
  Id<LirBlock> block = optimizer.graph.blocks[size_t(position)];
  Id<LirNode> length = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!length) return false;
  Id<LirNode> text = textOfLengthTest(optimizer, length);
  Id<LirBlock> letters = nodeAt(optimizer, length).target;
  Id<LirBlock> differs = nodeAt(optimizer, length).falseTarget;
  Id<LirNode> last = terminatorOf(optimizer, letters, LirOpKind::ConditionalBranch);
  if (!text || !last || nodeAt(optimizer, last).falseTarget != differs) return false;
  auto entries = [&](Id<LirBlock> of) -> std::vector<int>& {
    return optimizer.graph.predecessors[size_t(optimizer.blockPosition[of])];
  };
  int lettersAt = optimizer.blockPosition[letters];
  Id<LirBlock> same = nodeAt(optimizer, last).target;
  if (same == differs || entries(letters).size() != 1 ||
      !readsOnlyStart(optimizer, letters, text)) {
    return false;
  }
  Choice choice{last, {}, armTarget(optimizer, same, lettersAt), letters, letters};
  if (choice.join) choice.arms.push_back(choice.whenTrue = same);
  if (choice.join != differs) {
    Id<LirNode> end = terminatorOf(optimizer, differs, LirOpKind::Branch);
    if (!end || entries(differs).size() != 2 || !lirBlockPhis(module, differs).empty())
      return false;
    Id<LirBlock> target = nodeAt(optimizer, end).target;
    if (target != (choice.join ? choice.join : same)) return false;
    choice.join = target;
    choice.arms.push_back(choice.whenFalse = differs);
  }
  std::span<const Id<LirNode>> phis = lirBlockPhis(module, differs);
  bool isSame = std::ranges::all_of(phis, [&](Id<LirNode> phi) {
    return valueFrom(optimizer, phi, block) == valueFrom(optimizer, phi, letters);
  });
  if (!isSame || choice.join == block || !isWorthwhile(optimizer, choice, addressMark))
    return false;

  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  std::vector<Id<LirNode>> moved = std::exchange(nodesOf(optimizer, letters), {});
  nodes.pop_back();
  nodes.insert(nodes.end(), moved.begin(), moved.end() - 1);
  Id<LirNode> both = lirAppendNode(module, LirOpKind::And, LirValueType::Int8,
                                   nodeAt(optimizer, length).a, nodeAt(optimizer, last).a);
  nodes.push_back(both);
  nodes.push_back(newChoice(optimizer, both, same, differs));
  growNodeTables(optimizer);
  dropPhiIncoming(optimizer, differs, letters);
  std::erase(entries(differs), lettersAt);
  replacePhiBlocks(optimizer, same, letters, block);
  std::ranges::replace(entries(same), lettersAt, position);
  return true;
}

/// Where a way leads that does nothing before, and from which block it gets there.
struct IdleWay {
  Id<LirBlock> from{};
  Id<LirBlock> to{};
};

IdleWay idleWay(const LirOptimizer& optimizer, Id<LirBlock> block, Id<LirBlock> target) {
  Id<LirNode> last = terminatorOf(optimizer, target, LirOpKind::Branch);
  if (!last || optimizer.module.blocks[target].nodes.size() != 1) return {block, target};
  return {target, nodeAt(optimizer, last).target};
}

/// The only phi that takes something else from the second way than from the first; none when that
/// is not 1 and 0.
Id<LirNode> findTruth(const LirOptimizer& optimizer, const IdleWay& whenTrue,
                      const IdleWay& whenFalse) {
  Id<LirNode> found;
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, whenTrue.to)) {
    if (lirBlocks(optimizer.module, nodeAt(optimizer, phi)).size() > maximumEntries) return {};
    Id<LirNode> a = valueFrom(optimizer, phi, whenTrue.from);
    Id<LirNode> b = valueFrom(optimizer, phi, whenFalse.from);
    if (a == b) continue;
    bool isTruth = (isConstant(optimizer, a, 1) && isConstant(optimizer, b, 0)) ||
                   (isConstant(optimizer, a, 0) && isConstant(optimizer, b, 1));
    if (found || !isTruth || isFloat(nodeAt(optimizer, phi).type)) return {};
    found = phi;
  }
  return found;
}

}  // namespace

bool selectTruths(LirOptimizer& optimizer) {
  Set<Id<LirNode>> tested;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::ConditionalBranch) tested.add(resolveValue(optimizer, node.a));
  });
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
    if (!last) continue;
    const LirNode branch = nodeAt(optimizer, last);
    IdleWay whenTrue = idleWay(optimizer, block, branch.target);
    IdleWay whenFalse = idleWay(optimizer, block, branch.falseTarget);
    if (whenTrue.to != whenFalse.to || whenTrue.from == whenFalse.from || whenTrue.to == block) {
      continue;
    }
    Id<LirNode> truth = findTruth(optimizer, whenTrue, whenFalse);
    if (!truth || tested.contains(truth)) continue;
    Id<LirNode> select =
        lirAppendNode(optimizer.module, LirOpKind::Select, nodeAt(optimizer, truth).type, branch.a,
                      valueFrom(optimizer, truth, whenTrue.from));
    nodeAt(optimizer, select).c = valueFrom(optimizer, truth, whenFalse.from);
    growNodeTables(optimizer);
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, whenTrue.to)) {
      Id<LirNode> value = phi == truth ? select : valueFrom(optimizer, phi, whenTrue.from);
      removePhiIncoming(optimizer, phi, block);
      addPhiIncoming(optimizer, phi, block, value);
    }
    nodesOf(optimizer, block).back() = select;
    nodesOf(optimizer, block).push_back(newBranch(optimizer, whenTrue.to));
    growNodeTables(optimizer);
    changed = true;
  }
  return changed;
}

bool convertBranchesToSelects(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  int32_t addressMark = markAddresses(optimizer);
  bool changed = false;
  for (int start = 0; start < optimizer.graph.size(); start++) {
    for (int position = start; position >= 0;) {
      changed |= joinTextCompare(optimizer, position, addressMark);
      Choice choice = findChoice(optimizer, position);
      if (!choice.join || !isWorthwhile(optimizer, choice, addressMark) ||
          breaksTie(optimizer, choice, position) || delaysRounds(optimizer, choice)) {
        break;
      }
      convert(optimizer, position, choice);
      changed = true;
      position = onlyPredecessor(optimizer, position);
    }
  }
  return changed;
}

bool selectSteadyValues(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  SteadyValues steady{optimizer,
                      findLoopNest(optimizer, findLoops(optimizer, computeDominators(optimizer))),
                      markPlaces(optimizer)};
  bool changed = false;
  for (int start = 0; start < optimizer.graph.size(); start++) {
    int loop = steady.nest.innermost[size_t(start)];
    for (int position = start; loop >= 0 && position >= 0;) {
      Choice choice = findChoice(optimizer, position);
      if (!choice.join || !steady.areChosen(choice, loop)) break;
      convert(optimizer, position, choice);
      changed = true;
      position = onlyPredecessor(optimizer, position);
    }
  }
  return changed;
}

}  // namespace rung
