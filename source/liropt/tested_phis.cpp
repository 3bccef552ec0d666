/*
 * Lets control skip blocks that do nothing but test one of their phis, on ways whose incoming
 * value already settles the branch. First, computations that just one side of such a test needs
 * are moved to that side, which can bring the block into the bare form. Then a bounded number of
 * rounds rebuild the block graph, gather the tests, record where their values are used, and
 * redirect edges while patching the phis on both ends. Uses and dominators are computed once in a
 * round, so blocks touched by a redirect are marked as outdated and tests that involve them are
 * left alone until the next round.
 */
#include <algorithm>
#include <array>

#include "liropt/passes.h"

namespace rung {
namespace {

// A redirect changes the phis and edges that other tests see, so another round can find more; the
// bound ends this even if each round still changes something.
constexpr int maximumRounds = 4;
constexpr size_t maximumWays = 100;  // each is looked up among all of them

/// A block that only tests what its first phis give it.
struct PhiTest {
  int block = -1;
  std::vector<Id<LirNode>> phis{};
  std::vector<Id<LirNode>> constants{};
  // For a phi p, a comparison of p with 5 and a branch on its result, this is p and not the
  // comparison.
  Id<LirNode> tested{};
  Id<LirNode> compare{};  // of `tested` with a constant; none: the branch asks for the phi itself
  // Set once the whole block has the expected form, so it doubles as the answer to whether this is
  // a test at all.
  Id<LirNode> branch{};
};

struct Use {
  Id<LirNode> user{};
  int block = -1;  // in a phi, the block from which the value comes
};

/// Something that a block with a test computes.
struct TestValue {
  int block = -1;
  std::vector<Use> uses{};
};

struct Search {
  LirOptimizer& optimizer;
  DominatorTree tree{};
  Map<Id<LirNode>, TestValue> values{};
  std::vector<uint8_t> isOutdated{};  // by block: this search no longer knows enough about it

  const LirNode& node(Id<LirNode> id) const { return nodeAt(optimizer, id); }
  Id<LirBlock> block(int position) const { return optimizer.graph.blocks[size_t(position)]; }
  const std::vector<int>& predecessors(int position) const {
    return optimizer.graph.predecessors[size_t(position)];
  }
  int positionOf(Id<LirBlock> id) const { return optimizer.blockPosition[id]; }
  // The value must have been added to `values` before: the lookup is not checked for a miss.
  const std::vector<Use>& usesOf(Id<LirNode> value) const { return values.find(value)->uses; }
  /// Whether only this way leads to the block.
  bool leadsOnlyTo(int from, int to) const {
    return predecessors(to).size() == 1 && predecessors(to)[0] == from;
  }
};

bool isNumber(const LirOptimizer& optimizer, Id<LirNode> value) {
  LirOpKind kind = nodeAt(optimizer, value).kind;
  return kind == LirOpKind::IntConstant || kind == LirOpKind::FloatConstant;
}

/// Whether the node compares something with a constant.
bool comparesWithNumber(const LirOptimizer& optimizer, Id<LirNode> id) {
  // The constant has to be the right operand; a comparison with the constant on the left does not
  // count.
  const LirNode& node = nodeAt(optimizer, id);
  return (node.kind == LirOpKind::IntCompare || node.kind == LirOpKind::FloatCompare) &&
         isNumber(optimizer, node.b);
}

/// Without a branch when the block is of another form.
PhiTest phiTestAt(const Search& search, int position) {
  // The nodes must come in this order: phis, constants, at most one comparison, the branch. `next`
  // walks over them, and any node that does not fit leaves `branch` empty.
  PhiTest test{.block = position};
  const std::vector<Id<LirNode>>& nodes = nodesAt(search.optimizer, position);
  size_t next = 0;
  for (; next < nodes.size() && search.node(nodes[next]).kind == LirOpKind::Phi; next++) {
    test.phis.push_back(nodes[next]);
  }
  for (; next < nodes.size() && isNumber(search.optimizer, nodes[next]); next++) {
    test.constants.push_back(nodes[next]);
  }
  // Also keeps `nodes[next]` below within the block.
  if (test.phis.empty() || next == nodes.size()) return test;
  // Starts from the condition of the last node. If that is the comparison standing here, the value
  // of interest is its left operand.
  test.tested = search.node(nodes.back()).a;
  if (test.tested == nodes[next] && comparesWithNumber(search.optimizer, nodes[next])) {
    test.compare = nodes[next++];
    test.tested = search.node(test.compare).a;
  }
  // The branch must be the last node left, and the tested value must be a phi of this very block:
  // any other value would be the same on each way into it.
  if (next + 1 == nodes.size() && search.node(nodes[next]).kind == LirOpKind::ConditionalBranch &&
      std::ranges::find(test.phis, test.tested) != test.phis.end()) {
    test.branch = nodes[next];
  }
  return test;
}

/// Whether the block reads what is at the address: then this is not 0.
bool readsAt(const Search& search, int position, Id<LirNode> address) {
  // The split drops the distance, so a load from 16 bytes behind the address counts as well as one
  // from the address itself.
  return std::ranges::any_of(nodesAt(search.optimizer, position), [&](Id<LirNode> id) {
    const LirNode& node = search.node(id);
    return node.kind == LirOpKind::Load && splitAddress(search.optimizer, node.a).base == address;
  });
}

/// Where the test leads when control comes from the block; -1 when that is not known.
int knownTarget(const Search& search, const PhiTest& test, int from) {
  const LirOptimizer& optimizer = search.optimizer;
  const LirNode& branch = search.node(test.branch);
  // This is what the tested phi would become if control came from this block. If it is 0 and the
  // test asks for NotEqual to 0, `holds` stays false and the result is the position of
  // `falseTarget`.
  Id<LirNode> value =
      lirPhiValueFor(optimizer.module, search.node(test.tested), search.block(from));
  bool holds = false;
  if (!test.compare) {
    // Without a comparison the branch takes `target` for any value but 0, so just an integer
    // constant can settle it.
    if (!isIntConstant(optimizer, value)) return -1;
    holds = !isConstant(optimizer, value, 0);
  } else {
    const LirNode& compare = search.node(test.compare);
    LirCompareCode code = compareCode(compare);
    if (search.node(value).kind == LirOpKind::FloatConstant) {
      holds = compareFloats(code, lirFloatValue(search.node(value)),
                            lirFloatValue(search.node(compare.b)));
    } else if (isIntConstant(optimizer, value)) {
      holds = compareNumbers(code, search.node(value).immediate, search.node(compare.b).immediate,
                             bitsOf(search.node(value).type));
    } else if (isIntegerEquality(code) && isConstant(optimizer, compare.b, 0) &&
               readsAt(search, from, value)) {
      holds = code == LirCompareCode::NotEqual;
    } else {
      return -1;
    }
  }
  return search.positionOf(holds ? branch.target : branch.falseTarget);
}

/// Whether the way from the block to the test can be led past it to `target`.
bool canLeadPast(const Search& search, int from, int target) {
  // The sign is checked first because -1 from `knownTarget` must not be used as a position.
  return target >= 0 && !isLoopHeader(search.optimizer, search.tree, target) &&
         canRedirect(search.optimizer, search.block(from), search.block(target));
}

/// Some block that leads here brings the outcome along.
bool isDecidedBefore(const Search& search, const PhiTest& test) {
  // The branch is checked first, since `knownTarget` reads it and blocks of another form have
  // none.
  return test.branch && search.predecessors(test.block).size() <= maximumWays &&
         std::ranges::any_of(search.predecessors(test.block),
                             [&](int from) { return knownTarget(search, test, from) >= 0; });
}

// Records uses for the values already in `values` and passes over the others, so they have to be
// added before this runs.
void collectUses(Search& search) {
  LirOptimizer& optimizer = search.optimizer;
  for (int position = 0; position < optimizer.graph.size(); position++) {
    for (Id<LirNode> user : nodesAt(optimizer, position)) {
      const LirNode& node = search.node(user);
      std::span<const Id<LirBlock>> from = lirBlocks(optimizer.module, node);
      size_t i = 0;
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        // The values and blocks of a phi run in parallel, so `i` must advance for values that are
        // not looked for, too. A phi needs its value at the end of the block it comes from, so
        // that block is the place of the use.
        int place = node.kind == LirOpKind::Phi ? search.positionOf(from[i++]) : position;
        if (TestValue* known = search.values.find(value)) known->uses.push_back({user, place});
      }
    }
  }
}

/// Whether all uses stand where control comes by one of the two ways of the test alone.
bool canSeparateUses(const Search& search, const PhiTest& test) {
  // Once ways pass the test, its phis are no longer computed on all ways to the blocks behind it.
  // A use can be served if it stays with the test or lies behind a target that the test alone
  // leads to, where a new phi can merge the values.
  const LirNode& branch = search.node(test.branch);
  auto isBehind = [&](const Use& use) {
    return use.block == test.block ||
           std::ranges::any_of(std::array{branch.target, branch.falseTarget}, [&](auto target) {
             int position = search.positionOf(target);
             return search.leadsOnlyTo(test.block, position) &&
                    search.tree.dominates(position, use.block);
           });
  };
  // The comparison is not computed on ways led past the block, and it gets no phi behind it, so
  // the branch must be its one user.
  if (test.compare && search.usesOf(test.compare).size() != 1) return false;
  return std::ranges::all_of(test.phis, [&](Id<LirNode> phi) {
    return std::ranges::all_of(search.usesOf(phi), isBehind);
  });
}

/// Gives `target` phis of its own for those of the test, for which other blocks can bring values.
void separateUses(Search& search, const PhiTest& test, int target) {
  LirOptimizer& optimizer = search.optimizer;
  // `canSeparateUses` has accepted no use on account of such a target, so there is nothing to
  // rewrite behind it.
  if (!search.leadsOnlyTo(test.block, target)) return;
  for (Id<LirNode> phi : test.phis) {
    Id<LirNode> own{};
    for (const Use& use : search.usesOf(phi)) {
      // Uses placed in the test's block keep the old phi, among them phis of the targets that take
      // it from there. Uses behind the other target are left to the call for that one.
      if (use.block == test.block || !search.tree.dominates(target, use.block)) continue;
      // Made at the first use that needs it. It begins with the value from the test alone;
      // `leadPast` adds one more for each way that is led here.
      if (!own) {
        own = lirAppendNode(optimizer.module, LirOpKind::Phi, search.node(phi).type);
        growNodeTables(optimizer);
        addPhiIncoming(optimizer, own, search.block(test.block), phi);
      }
      LirNode& user = nodeAt(optimizer, use.user);
      // Other nodes use all their operands in one place, so each occurrence can be replaced at
      // once.
      if (user.kind != LirOpKind::Phi) {
        lirReplaceUsedValues(optimizer.module, use.user,
                             [&](Id<LirNode> value) { return value == phi ? own : value; });
        continue;
      }
      std::span<Id<LirNode>> values = lirOperands(optimizer.module, user);
      std::span<Id<LirBlock>> from = lirBlocks(optimizer.module, user);
      // Just the entries that come from the place of this use change. The same phi may also come
      // in from a block where another definition counts.
      for (size_t i = 0; i < values.size(); i++) {
        if (values[i] == phi && search.positionOf(from[i]) == use.block) values[i] = own;
      }
    }
    if (own) insertPhi(optimizer, search.block(target), own);
  }
}

void leadPast(Search& search, const PhiTest& test, int from, int target) {
  LirOptimizer& optimizer = search.optimizer;
  Id<LirBlock> source = search.block(from);
  Id<LirBlock> tested = search.block(test.block);
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, search.block(target))) {
    // The target's phi gets the same value from `source` as from the test. If that is a phi of the
    // test, it is not computed on the new way, so what it would take from `source` stands in. With
    // p = 3 from `source` and q = p from the test, q gains 3 from `source`.
    Id<LirNode> value = lirPhiValueFor(optimizer.module, search.node(phi), tested);
    if (std::ranges::find(test.phis, value) != test.phis.end()) {
      value = lirPhiValueFor(optimizer.module, search.node(value), source);
    }
    addPhiIncoming(optimizer, phi, source, value);
    // This new use is not among those collected, so the block that computes the value can't be
    // judged by them any more.
    if (const TestValue* known = search.values.find(value)) {
      search.isOutdated[size_t(known->block)] = 1;
    }
  }
  // Has to follow the loop above, which still reads the values that these phis take from `source`.
  for (Id<LirNode> phi : test.phis) removePhiIncoming(optimizer, phi, source);
  // Branch and graph change together, so that later questions about predecessors in this round get
  // the new edges.
  replaceTarget(optimizer, blockTerminator(optimizer, source), tested, search.block(target));
  moveEdge(optimizer.graph, from, test.block, target);
}

bool leadAllPast(Search& search, const PhiTest& test) {
  LirOptimizer& optimizer = search.optimizer;
  const LirNode& branch = search.node(test.branch);
  const int targets[] = {search.positionOf(branch.target), search.positionOf(branch.falseTarget)};
  auto isOutdated = [&](int block) { return search.isOutdated[size_t(block)] != 0; };
  // Asks without changing anything whether at least one way qualifies, because the steps below are
  // not undone.
  bool canLead = std::ranges::any_of(search.predecessors(test.block), [&](int from) {
    return canLeadPast(search, from, knownTarget(search, test, from));
  });
  // A loop header is refused because a way from outside, led past it, could enter the loop at a
  // second place.
  if (!canLead || isLoopHeader(optimizer, search.tree, test.block) || isOutdated(test.block) ||
      std::ranges::any_of(targets, isOutdated) || !canSeparateUses(search, test)) {
    return false;
  }
  // Must come before the first redirect: it works on targets that the test alone leads to, which a
  // redirect ends. The new phis must also be there when `leadPast` adds the values of each way.
  for (int target : targets) separateUses(search, test, target);
  // Walks a copy, since `leadPast` takes edges out of this very list.
  for (int from : std::vector(search.predecessors(test.block))) {
    int target = knownTarget(search, test, from);
    if (canLeadPast(search, from, target)) leadPast(search, test, from, target);
  }
  // What stands behind the test may need these on other ways, too.
  std::erase_if(nodesAt(optimizer, test.block), [&](Id<LirNode> node) {
    return std::ranges::find(test.constants, node) != test.constants.end();
  });
  // From the entry block they reach the comparison left behind as well as the users on the new
  // ways.
  insertAtEntry(optimizer, test.constants);
  // Recorded uses, predecessors and dominators no longer fit these three, so later tests in this
  // round that involve them are turned down.
  for (int block : {test.block, targets[0], targets[1]}) search.isOutdated[size_t(block)] = 1;
  return true;
}

/// Leads ways past the tests whose outcome they bring along.
bool leadPastTests(LirOptimizer& optimizer) {
  Search search{optimizer};
  std::vector<PhiTest> tests;
  for (int position = 1; position < optimizer.graph.size(); position++) {
    PhiTest test = phiTestAt(search, position);
    if (!isDecidedBefore(search, test)) continue;
    // Registered before `collectUses`, which ignores values it does not find here.
    for (Id<LirNode> phi : test.phis) search.values.add(phi, {position});
    if (test.compare) search.values.add(test.compare, {position});
    tests.push_back(std::move(test));
  }
  if (tests.empty()) return false;
  search.tree = computeDominators(optimizer);
  collectUses(search);
  search.isOutdated.resize(optimizer.graph.blocks.size());
  bool changed = false;
  // The operator does not cut evaluation short, so the remaining tests are tried after a change,
  // too.
  for (const PhiTest& test : tests) changed |= leadAllPast(search, test);
  return changed;
}

/// The first phi of a block that ends by testing it; none for other blocks.
Id<LirNode> findTestedPhi(const LirOptimizer& optimizer, Id<LirBlock> block) {
  // Asks for less than `phiTestAt`: other nodes may stand between the phis and the branch, as
  // these are what `leaveToWays` tries to move.
  Id<LirNode> choice = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!choice) return {};
  Id<LirNode> tested = nodeAt(optimizer, choice).a;
  if (comparesWithNumber(optimizer, tested)) tested = nodeAt(optimizer, tested).a;
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, block);
  return std::ranges::find(phis, tested) != phis.end() ? tested : Id<LirNode>{};
}

/// Moves what only one way behind the test of a phi needs there: nothing else may stand in the
/// block of a test that ways are led past.
bool leaveToWays(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  Search search{optimizer};
  auto canMove = [&](Id<LirNode> node) {
    // Constants may stay, since `phiTestAt` allows them and `leadAllPast` brings them to the
    // entry.
    return isNumberable(optimizer, node) && !isNumber(optimizer, node);
  };
  std::vector<int> tests;
  for (int position = 1; position < optimizer.graph.size(); position++) {
    Id<LirNode> phi = findTestedPhi(optimizer, search.block(position));
    // Without a constant among the values of the phi, nothing but a load through one of them could
    // settle the test.
    if (!phi || std::ranges::none_of(lirOperands(optimizer.module, search.node(phi)),
                                     [&](auto value) { return isNumber(optimizer, value); })) {
      continue;
    }
    for (Id<LirNode> node : nodesAt(optimizer, position)) {
      if (canMove(node)) search.values.add(node, {position});
    }
    tests.push_back(position);
  }
  if (search.values.empty()) return false;
  search.tree = computeDominators(optimizer);
  collectUses(search);
  bool changed = false;
  for (int test : tests) {
    std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, test);
    const LirNode& branch = search.node(nodes.back());
    const int ways[] = {search.positionOf(branch.target), search.positionOf(branch.falseTarget)};
    // Goes backwards so that users come before what they use. If b uses a, and just one side needs
    // b, then b moves first, its use of a now counts there, and a can follow. Erasing also leaves
    // the positions still to be visited unchanged.
    for (size_t i = nodes.size(); i-- > 0;) {
      Id<LirNode> moved = nodes[i];
      if (!canMove(moved)) continue;
      const std::vector<Use>& uses = search.usesOf(moved);
      auto isOnlyUser = [&](int way) {
        // A use in a phi of the target counts in the test's block, which the target does not
        // dominate, so such a node stays.
        return search.leadsOnlyTo(test, way) && std::ranges::all_of(uses, [&](const Use& use) {
                 return search.tree.dominates(way, use.block);
               });
      };
      const int* way = std::ranges::find_if(ways, isOnlyUser);
      // Without uses, the condition above would hold for any way that the test alone leads to.
      if (uses.empty() || way == std::end(ways)) continue;
      nodes.erase(nodes.begin() + ptrdiff_t(i));
      std::vector<Id<LirNode>>& behind = nodesAt(optimizer, *way);
      auto phis = ptrdiff_t(lirBlockPhis(optimizer.module, search.block(*way)).size());
      // Nodes arrive last to first, so placing each right behind the phis puts it in front of its
      // users that moved earlier.
      behind.insert(behind.begin() + phis, moved);
      for (Id<LirNode> value : lirUsedValues(optimizer.module, search.node(moved))) {
        TestValue* known = search.values.find(value);
        if (known == nullptr) continue;
        // Keeps the recorded places true for the operands, which this walk may reach next.
        for (Use& use : known->uses) {
          if (use.user == moved) use.block = *way;
        }
      }
      changed = true;
    }
  }
  return changed;
}

}  // namespace

bool decidePhiTests(LirOptimizer& optimizer) {
  bool changed = leaveToWays(optimizer);
  for (int round = 0; round < maximumRounds; round++) {
    // Redirects and removed blocks make the graph of the previous round stale.
    buildBlockGraph(optimizer);
    if (!leadPastTests(optimizer)) break;
    // A test that all ways now pass has no predecessors left and goes away here.
    removeUnreachableBlocks(optimizer);
    changed = true;
  }
  return changed;
}

}  // namespace rung
