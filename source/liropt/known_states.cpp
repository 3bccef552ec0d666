/*
 * Finds ways through a loop on which a number brought by a phi decides a later branch, and gives
 * the blocks that bring it a copy of the way that ends at the known target. readStates gathers the
 * facts: dominators, loops, numbers implied by tests, and the phis that get different numbers.
 * branchToNumbers may first turn selects into branches, after which the facts are read again. Then
 * leadToKnownState tries each block of a loop as a start, findWay searches from there, and WayCopy
 * writes the copy. While copies are made the block graph is rebuilt, but of the facts only the
 * loop of each new block is added.
 */
#include "liropt/dominators.h"
#include "liropt/passes.h"
#include "liropt/two_definitions.h"

// A loop that goes on by the number in which the last round left it asks for this number again,
// though each arm has said it. Control goes straight to the next arm, through a copy of what stands
// between the two.
namespace rung {
namespace {

constexpr int maximumCopies = 24;      // in a function
constexpr size_t maximumBlocks = 600;  // of a function: each copy reads all of it
constexpr size_t maximumLength = 12;   // of a way, in blocks
constexpr size_t maximumNodes = 32;    // on a way
constexpr size_t maximumPhis = 64;     // of a block on a way
constexpr int maximumChoices = 4;      // on a way before the one that is known

/// From a block to behind a choice whose outcome is known.
struct KnownWay {
  // In the order in which control takes them; the target is not among them.
  std::vector<Id<LirBlock>> blocks{};
  Id<LirBlock> target{};
  // Phis and integer constants do not count, but the end of each block does.
  size_t nodes = 0;

  // Sources whose ways are alike can share one copy.
  bool leadsLike(const KnownWay& other) const {
    return target == other.target && blocks == other.blocks;
  }
};

/// What phis take from a block when control has come there by a test for just this number.
using KnownIncoming = Map<std::pair<Id<LirNode>, Id<LirBlock>>, int64_t>;

/// The loops as they were before the first copy.
struct Loops {
  // Has no entry for a block outside of loops. The number is an index into `parent` and `headers`.
  Map<Id<LirBlock>, int> innermost{};
  std::vector<int> parent{};
  std::vector<Id<LirBlock>> headers{};

  bool contains(Id<LirBlock> block) const { return innermost.contains(block); }
  // Climbs from the innermost loop outwards, so a block of an inner loop is in the outer ones,
  // too. Callers pass a real loop: -1 would match every block.
  bool isInLoop(Id<LirBlock> block, int loop) const {
    int around = innermost.valueOr(block, -1);
    while (around >= 0 && around != loop) around = parent[size_t(around)];
    return around == loop;
  }
};

struct WaySearch {
  LirOptimizer& optimizer;
  const Loops& loops;
  const KnownIncoming& incoming;
  const Set<Id<LirNode>>& states;  // phis that different arms give different numbers
  // The way so far. findWay uses it and `known` as stacks and takes its own entries off again
  // before it returns.
  std::vector<Id<LirBlock>> blocks{};
  std::vector<std::pair<Id<LirNode>, int64_t>> known{};
  int loop = -1;
  // When set, a way counts only if it passes the header of the loop.
  bool onlyNextRound = false;
};

bool isNumber(LirValueType type) {
  return type == LirValueType::Int8 || type == LirValueType::Int32 || type == LirValueType::Int64;
}

std::optional<int64_t> knownNumber(const WaySearch& search, Id<LirNode> value) {
  if (!value) return {};
  if (isIntConstant(search.optimizer, value)) return signedConstant(search.optimizer, value);
  for (auto it = search.known.rbegin(); it != search.known.rend(); ++it) {
    if (it->first == value) return it->second;
  }
  return {};
}

/// Learns what the node computes from what is known. Returns whether it may stand on a way.
bool learn(WaySearch& search, Id<LirNode> id) {
  const LirNode& node = nodeAt(search.optimizer, id);
  if (node.kind == LirOpKind::Call || node.kind == LirOpKind::CallIndirect ||
      node.kind == LirOpKind::Intrinsic || node.kind == LirOpKind::Copy) {
    return false;
  }
  // Sums are followed in 64 bits alone, where the unsigned arithmetic below wraps as the type
  // does; a narrower sum would have to be cut to its width. Nodes whose result stays unknown may
  // still be copied.
  bool isSum = node.kind == LirOpKind::Add || node.kind == LirOpKind::Subtract;
  if (node.kind != LirOpKind::IntCompare && !(isSum && node.type == LirValueType::Int64))
    return true;
  std::optional<int64_t> a = knownNumber(search, node.a);
  std::optional<int64_t> b = knownNumber(search, node.b);
  if (!a || !b) return true;
  int64_t result = 0;
  if (isSum) {
    result = int64_t(node.kind == LirOpKind::Add ? uint64_t(*a) + uint64_t(*b)
                                                 : uint64_t(*a) - uint64_t(*b));
  } else {
    // The width comes from the operand, as the type of the compare itself is that of its outcome.
    int bits = bitsOf(nodeAt(search.optimizer, node.a).type);
    result = compareNumbers(compareCode(node), *a, *b, bits);
  }
  search.known.emplace_back(id, result);
  return true;
}

/// Learns which numbers the phis of the block have when control comes from the other one.
void learnPhis(WaySearch& search, Id<LirBlock> from, Id<LirBlock> block) {
  LirOptimizer& optimizer = search.optimizer;
  // If x takes y and y takes x, both must read the numbers from before the block. Adding x to
  // `known` at once would give y the new one.
  std::vector<std::pair<Id<LirNode>, int64_t>> phis;  // they all change at once
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, block)) {
    // On the first block just the states are learned, so that a way starts from a number that
    // differs between arms and not from one that happens to be constant.
    if (!isNumber(nodeAt(optimizer, phi).type) ||
        (search.blocks.empty() && !search.states.contains(phi))) {
      continue;
    }
    Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), from);
    std::optional<int64_t> number = knownNumber(search, value);
    // A number from a test helps where the incoming value itself is not known.
    if (const int64_t* tested = search.incoming.find(std::pair{phi, from}); tested && !number) {
      number = *tested;
    }
    if (number) phis.emplace_back(phi, *number);
  }
  search.known.insert(search.known.end(), phis.begin(), phis.end());
}

// Extends the way by `block` and goes on through its end. `count` holds the nodes so far,
// `choices` the open branches that may still be crossed, and `isDecided` forbids open branches
// once a known one has been met in the next round. None means that no known branch was reached
// within the limits.
std::optional<KnownWay> findWay(WaySearch& search, Id<LirBlock> from, Id<LirBlock> block,
                                size_t count, int choices, bool isDecided) {
  LirOptimizer& optimizer = search.optimizer;
  // The way stays in one innermost loop and does not enter a block twice, so the search ends even
  // where blocks form a circle.
  if (search.loops.innermost.valueOr(block, -1) != search.loop ||
      search.blocks.size() == maximumLength ||
      std::ranges::find(search.blocks, block) != search.blocks.end()) {
    return {};
  }
  if (lirBlockPhis(optimizer.module, block).size() > maximumPhis) return {};
  size_t before = search.known.size();
  learnPhis(search, from, block);
  search.blocks.push_back(block);
  // Each return from here on must go through this, or the other side of an open branch would start
  // with blocks and numbers that are not its own.
  auto finish = [&](std::optional<KnownWay> way) {
    search.blocks.pop_back();
    search.known.resize(before);
    return way;
  };
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    LirOpKind kind = nodeAt(optimizer, id).kind;
    if (kind == LirOpKind::Phi || kind == LirOpKind::IntConstant) continue;
    if (!learn(search, id) || ++count > maximumNodes) return finish({});
  }
  const LirNode last = nodeAt(optimizer, blockTerminator(optimizer, block));
  if (last.kind == LirOpKind::Branch)
    return finish(findWay(search, block, last.target, count, choices, isDecided));
  if (last.kind != LirOpKind::ConditionalBranch) return finish({});
  // With the state known as 2, a compare with 2 for equality was learned as 1, so control takes
  // the target. A condition that is itself a constant is not counted as a find; it is treated as
  // an open branch.
  if (std::optional<int64_t> number = knownNumber(search, last.a);
      number && !isIntConstant(optimizer, last.a)) {
    Id<LirBlock> target = *number != 0 ? last.target : last.falseTarget;
    // What is known before the next round begins may be all that stands between the two.
    bool isNextRound =
        std::ranges::find(search.blocks, search.loops.headers[size_t(search.loop)]) !=
        search.blocks.end();
    // A longer way is preferred, as it skips a further decision. Behind the header it must reach
    // that decision without an open branch, or the way ends here.
    std::optional<KnownWay> longer = findWay(search, block, target, count, choices, isNextRound);
    if (longer) return finish(longer);
    return finish(isNextRound || !search.onlyNextRound
                      ? std::optional(KnownWay{search.blocks, target, count})
                      : std::nullopt);
  }
  // Each open branch doubles the search, so the budget of four allows at most 16 ends.
  if (isDecided || choices == 0) return finish({});
  std::optional<KnownWay> best;
  for (Id<LirBlock> target : {last.target, last.falseTarget}) {
    std::optional<KnownWay> way = findWay(search, block, target, count, choices - 1, false);
    // The way with fewer nodes wins, since it is cheaper to copy; on a tie it is the one through
    // `target`.
    if (way && (!best || way->nodes < best->nodes)) best = std::move(way);
  }
  return finish(best);
}

/// The number that the value surely has when control comes from one block to the next by its end.
std::optional<int64_t> numberBehind(const LirOptimizer& optimizer, Id<LirNode> value,
                                    Id<LirBlock> from, Id<LirBlock> to) {
  const LirNode& last = nodeAt(optimizer, blockTerminator(optimizer, from));
  if (last.kind != LirOpKind::ConditionalBranch) return {};
  bool holds = last.target == to;
  // On the false side the condition is 0. On the true side it is just known not to be 0, unless it
  // is a flag and so must be 1.
  if (last.a == value) {
    if (!holds) return 0;
    return isFlag(optimizer, value) ? std::optional<int64_t>(1) : std::nullopt;
  }
  const LirNode& test = nodeAt(optimizer, last.a);
  // Equality is known on the true side of `x == 5` and on the false side of `x != 5`; both give 5.
  // The constant has to be the second operand.
  if (test.kind != LirOpKind::IntCompare || test.a != value || !isIntConstant(optimizer, test.b) ||
      compareCode(test) != (holds ? LirCompareCode::Equal : LirCompareCode::NotEqual)) {
    return {};
  }
  return signedConstant(optimizer, test.b);
}

/// The number that the value surely has at the end of the block when control goes on to `next`.
std::optional<int64_t> numberAtEnd(const LirOptimizer& optimizer, const DominatorTree& tree,
                                   Id<LirNode> value, Id<LirBlock> block, Id<LirBlock> next) {
  constexpr int maximumSteps = 24;
  if (isIntConstant(optimizer, value)) return signedConstant(optimizer, value);
  // The edge to `next` is asked first, then the edges by which control must have come, upwards in
  // the dominator tree.
  std::optional<int64_t> number = numberBehind(optimizer, value, block, next);
  int at = optimizer.blockPosition[block];
  for (int step = 0; step < maximumSteps && at > 0 && !number; step++) {
    int before = tree.immediate[size_t(at)];
    if (before < 0 || before == at) break;
    // With one predecessor, that block is also the immediate dominator, so control surely took the
    // edge between the two. Where several edges meet, the branch above does not tell which side
    // was taken.
    if (optimizer.graph.predecessors[size_t(at)].size() == 1) {
      number = numberBehind(optimizer, value, optimizer.graph.blocks[size_t(before)],
                            optimizer.graph.blocks[size_t(at)]);
    }
    at = before;
  }
  return number;
}

KnownIncoming findKnownIncoming(const LirOptimizer& optimizer, const DominatorTree& tree,
                                const Loops& loops) {
  KnownIncoming found;
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    if (!loops.contains(block)) continue;
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, block)) {
      const LirNode& node = nodeAt(optimizer, phi);
      if (!isNumber(node.type)) continue;
      std::span<const Id<LirBlock>> sources = lirBlocks(optimizer.module, node);
      for (size_t i = 0; i < sources.size(); i++) {
        Id<LirNode> value = lirOperands(optimizer.module, node)[i];
        // Constants are left out, as learnPhis and findStates read them from the phi itself.
        if (!loops.contains(sources[i]) || isIntConstant(optimizer, value)) continue;
        std::optional<int64_t> number = numberAtEnd(optimizer, tree, value, sources[i], block);
        if (number) found.add({phi, sources[i]}, *number);
      }
    }
  }
  return found;
}

/// Phis that hand on what others of them bring, and the first number that one of them gets.
struct PhiFamilies {
  struct Member {
    // Empty for the leader of a family. The two fields below count for a leader alone, so join has
    // to carry them over.
    Id<LirNode> leader{};
    std::optional<int64_t> number{};
    bool hasSeveral = false;
  };
  Map<Id<LirNode>, Member> members{};

  Id<LirNode> leaderOf(Id<LirNode> phi) {
    for (Member* member = members.find(phi); member != nullptr && member->leader;
         member = members.find(phi)) {
      // The next search is half as long.
      const Member* next = members.find(member->leader);
      if (next != nullptr && next->leader) member->leader = next->leader;
      phi = member->leader;
    }
    return phi;
  }
  void addNumber(Id<LirNode> phi, int64_t number) {
    Member& member = members[leaderOf(phi)];
    // The first number stays and later ones are compared with it: 1 and 1 leave the flag as it is,
    // a 2 after them sets it.
    if (!member.number) member.number = number;
    member.hasSeveral |= *member.number != number;
  }
  void join(Id<LirNode> a, Id<LirNode> b) {
    Id<LirNode> first = leaderOf(a);
    Id<LirNode> second = leaderOf(b);
    if (first == second) return;
    const Member joined = members[second];
    // From here on lookups for the second family end at the first, which therefore takes over its
    // number and its flag. If they had 1 and 2, addNumber sees the difference.
    members[second].leader = first;
    if (joined.number) addNumber(first, *joined.number);
    members[first].hasSeveral |= joined.hasSeveral;
  }
};

/// The phis of loops whose families get at least two different numbers there.
Set<Id<LirNode>> findStates(const LirOptimizer& optimizer, const Loops& loops,
                            const KnownIncoming& incoming) {
  PhiFamilies families;
  std::vector<Id<LirNode>> phis;
  auto addValue = [&](Id<LirNode> phi, Id<LirNode> value) {
    if (isIntConstant(optimizer, value)) {
      families.addNumber(phi, signedConstant(optimizer, value));
    } else if (nodeAt(optimizer, value).kind == LirOpKind::Phi) {
      families.join(phi, value);
    }
  };
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    if (!loops.contains(block)) continue;
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, block)) {
      const LirNode& node = nodeAt(optimizer, phi);
      if (!isNumber(node.type)) continue;
      phis.push_back(phi);
      std::span<const Id<LirBlock>> sources = lirBlocks(optimizer.module, node);
      for (size_t i = 0; i < sources.size(); i++) {
        // Numbers from outside the loops say where the first round starts, not what an arm chose.
        if (!loops.contains(sources[i])) continue;
        Id<LirNode> value = lirOperands(optimizer.module, node)[i];
        const int64_t* tested = incoming.find(std::pair{phi, sources[i]});
        if (tested != nullptr) families.addNumber(phi, *tested);
        // A select counts with both of its values, so one that picks 1 or 2 is enough to make the
        // phi a state.
        const LirNode& select = nodeAt(optimizer, value);
        if (select.kind != LirOpKind::Select) {
          addValue(phi, value);
          continue;
        }
        addValue(phi, select.b);
        addValue(phi, select.c);
      }
    }
  }
  Set<Id<LirNode>> states;
  for (Id<LirNode> phi : phis) {
    // Asked after the last value was added, as a later join can still bring a second number to the
    // family.
    if (families.members[families.leaderOf(phi)].hasSeveral) states.add(phi);
  }
  return states;
}

Loops readLoops(const LirOptimizer& optimizer, const DominatorTree& tree) {
  Loops loops;
  std::vector<NaturalLoop> natural = findLoops(optimizer, tree);
  LoopNest nest = findLoopNest(optimizer, natural);
  for (int i = 0; i < optimizer.graph.size(); i++) {
    int loop = nest.innermost[size_t(i)];
    if (loop >= 0) loops.innermost.add(optimizer.graph.blocks[size_t(i)], loop);
  }
  loops.parent = nest.parent;
  for (const NaturalLoop& loop : natural) {
    loops.headers.push_back(optimizer.graph.blocks[size_t(loop.header)]);
  }
  return loops;
}

// Returns a list of its own, so that the caller can change the phis while it goes through them.
std::vector<Id<LirNode>> phisOf(const LirOptimizer& optimizer, Id<LirBlock> block) {
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, block);
  return {phis.begin(), phis.end()};
}

/// What the search for ways knows of a function.
struct StateFacts {
  DominatorTree tree{};
  Loops loops{};
  KnownIncoming incoming{};
  Set<Id<LirNode>> states{};
};

// Each step needs the ones before it. Without a loop the states stay empty, and leadToKnownStates
// then stops.
StateFacts readStates(const LirOptimizer& optimizer) {
  StateFacts facts{.tree = computeDominators(optimizer)};
  facts.loops = readLoops(optimizer, facts.tree);
  if (facts.loops.headers.empty()) return facts;
  facts.incoming = findKnownIncoming(optimizer, facts.tree, facts.loops);
  facts.states = findStates(optimizer, facts.loops, facts.incoming);
  return facts;
}

/// A phi that a select behind this block gives one of two numbers.
struct ChosenNumber {
  Id<LirNode> phi{};
  Id<LirBlock> block{};  // of the phi
  Id<LirBlock> source{};
};

/// Whether the select asks for the state itself: short arms that were computed side by side, so
/// that nobody has to guess which one it will be.
bool choosesByState(const LirOptimizer& optimizer, const StateFacts& facts, const LirNode& select) {
  const LirNode& test = nodeAt(optimizer, select.a);
  return facts.states.contains(test.kind == LirOpKind::IntCompare ? test.a : select.a);
}

/// Whether the next round begins at another place for one value of the select than for the other.
bool leadsApart(LirOptimizer& optimizer, const StateFacts& facts, const ChosenNumber& chosen,
                const LirNode& select) {
  // Tries each value of the select as if it were the incoming number. A value without a known
  // number or way leaves its target empty, so one known way is enough to differ, while two unknown
  // ones are alike.
  Id<LirBlock> targets[2];
  for (int i = 0; i < 2; i++) {
    std::optional<int64_t> number = numberAtEnd(optimizer, facts.tree, i == 0 ? select.b : select.c,
                                                chosen.source, chosen.block);
    if (!number) continue;
    KnownIncoming trial;
    trial.add({chosen.phi, chosen.source}, *number);
    WaySearch search{optimizer, facts.loops, trial, facts.states};
    search.loop = facts.loops.innermost.valueOr(chosen.block, -1);
    search.onlyNextRound = true;
    std::optional<KnownWay> way =
        findWay(search, chosen.source, chosen.block, 0, maximumChoices, false);
    if (way) targets[i] = way->target;
  }
  return targets[0] != targets[1];
}

std::vector<ChosenNumber> findChosenNumbers(LirOptimizer& optimizer, const StateFacts& facts) {
  std::vector<ChosenNumber> found;
  Set<Id<LirBlock>> seen;
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    int loop = facts.loops.innermost.valueOr(block, -1);
    if (loop < 0) continue;
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, block)) {
      if (!facts.states.contains(phi)) continue;
      std::span<const Id<LirBlock>> sources = lirBlocks(optimizer.module, nodeAt(optimizer, phi));
      for (size_t i = 0; i < sources.size(); i++) {
        ChosenNumber chosen{phi, block, sources[i]};
        const LirNode& select =
            nodeAt(optimizer, lirOperands(optimizer.module, nodeAt(optimizer, phi))[i]);
        // The source must end with a plain branch, which branchToNumbers can replace by a choice.
        // That happens once for a source, hence `seen`, and from inside the loop. The costly
        // search of leadsApart comes last.
        if (select.kind == LirOpKind::Select && facts.loops.isInLoop(chosen.source, loop) &&
            terminatorOf(optimizer, chosen.source, LirOpKind::Branch) &&
            !seen.contains(chosen.source) && !choosesByState(optimizer, facts, select) &&
            leadsApart(optimizer, facts, chosen, select)) {
          seen.add(chosen.source);
          found.push_back(chosen);
        }
      }
    }
  }
  return found;
}

/// Branches where a select chooses the number by which the next round begins.
bool branchToNumbers(LirOptimizer& optimizer, const StateFacts& facts) {
  const std::vector<ChosenNumber> found = findChosenNumbers(optimizer, facts);
  for (const ChosenNumber& chosen : found) {
    Id<LirBlock> source = chosen.source;
    const LirNode select =
        nodeAt(optimizer, lirPhiValueFor(optimizer.module, nodeAt(optimizer, chosen.phi), source));
    // Two blocks between source and phi keep the two numbers apart, since an incoming value is
    // found by the block it comes from.
    Id<LirBlock> ways[] = {newForwardingBlock(optimizer, chosen.block),
                           newForwardingBlock(optimizer, chosen.block)};
    for (Id<LirNode> phi : phisOf(optimizer, chosen.block)) {
      Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source);
      const LirNode other = nodeAt(optimizer, value);
      // Selects on the same condition split along with the chosen one. With p = c ? 2 : 5 and q =
      // c ? x : y, the first block brings 2 and x, the second 5 and y; any other value comes from
      // both.
      bool isChosen = other.kind == LirOpKind::Select && other.a == select.a;
      removePhiIncoming(optimizer, phi, source);
      addPhiIncoming(optimizer, phi, ways[0], isChosen ? other.b : value);
      addPhiIncoming(optimizer, phi, ways[1], isChosen ? other.c : value);
    }
    Id<LirNode> choice = newChoice(optimizer, select.a, ways[0], ways[1]);
    nodeAt(optimizer, choice).immediate = 1;
    // Takes the place of the plain branch at the end of the source, which findChosenNumbers has
    // checked.
    nodesOf(optimizer, source).back() = choice;
    growNodeTables(optimizer);
    addBlocks(optimizer, std::vector{ways[0], ways[1]});
  }
  // The facts of the caller are outdated after this, so it reads them again.
  if (!found.empty()) buildBlockGraph(optimizer);
  return !found.empty();
}

/// Writes the copy of a way that control from some blocks takes.
struct WayCopy {
  LirOptimizer& optimizer;
  const KnownWay& way;
  const std::vector<Id<LirBlock>>& sources;
  std::vector<Id<LirBlock>> blocks{};
  TwoDefinitions definitions{optimizer};

  Id<LirNode> copyPhi(Id<LirNode> phi, size_t place, const KnownIncoming& incoming) {
    Id<LirNode> copy = lirAppendNode(optimizer.module, LirOpKind::Phi, nodeAt(optimizer, phi).type);
    // Behind the first block the copy is entered from the copy before it alone. The value still
    // names the original; repairUses sorts this out once the whole way is written.
    if (place > 0) {
      Id<LirBlock> before = way.blocks[place - 1];
      addPhiIncoming(optimizer, copy, blocks[place - 1],
                     lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), before));
      return copy;
    }
    for (Id<LirBlock> source : sources) {
      // A number known from a test is written as a constant, so that the copy shows what the
      // original value did not.
      const int64_t* number = incoming.find(std::pair{phi, source});
      addPhiIncoming(optimizer, copy, source,
                     number != nullptr
                         ? makeIntConstant(optimizer, nodeAt(optimizer, phi).type, *number)
                         : lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source));
    }
    return copy;
  }

  /// The end of a copy leads to the next one, and where the outcome is known to nothing else.
  Id<LirNode> copyEnd(size_t place) {
    Id<LirBlock> original = way.blocks[place];
    // The outcome of the last block is known, so a plain branch replaces its choice. The phis of
    // the target get for the copy what they get for the original.
    if (place + 1 == way.blocks.size()) {
      addPhiIncomingLike(optimizer, way.target, original, blocks[place]);
      return newBranch(optimizer, way.target);
    }
    Id<LirNode> end = blockTerminator(optimizer, original);
    const LirNode last = nodeAt(optimizer, end);
    if (last.kind != LirOpKind::ConditionalBranch) return newBranch(optimizer, blocks[place + 1]);
    // What is known of a choice before the last one shows in the phis.
    Id<LirBlock> next = way.blocks[place + 1];
    // An open branch inside the way keeps its other side, which leaves the copy for the original
    // blocks and needs entries in their phis.
    addPhiIncomingLike(optimizer, last.target == next ? last.falseTarget : last.target, original,
                       blocks[place]);
    Id<LirNode> copy = copyNode(optimizer, end);
    replaceTarget(optimizer, copy, next, blocks[place + 1]);
    return copy;
  }

  void write(const KnownIncoming& incoming) {
    // All blocks are made before any is filled, as the end of one names the next.
    for (size_t i = 0; i < way.blocks.size(); i++) blocks.push_back(newBlock(optimizer, {}));
    for (size_t i = 0; i < way.blocks.size(); i++) {
      std::vector<Id<LirNode>> nodes = nodesOf(optimizer, way.blocks[i]);
      // Drops the old end from the list; copyEnd writes the new one.
      nodes.pop_back();
      for (Id<LirNode>& id : nodes) {
        const LirNode node = nodeAt(optimizer, id);
        Id<LirNode> copy =
            node.kind == LirOpKind::Phi ? copyPhi(id, i, incoming) : copyNode(optimizer, id);
        // A value now has two definitions, and uses behind the way may be reached from either.
        // Nodes without a result have no uses to repair.
        if (node.type != LirValueType::None && node.kind != LirOpKind::Store) {
          definitions.add(id, way.blocks[i], blocks[i], copy);
        }
        id = copy;
      }
      nodes.push_back(copyEnd(i));
      nodesOf(optimizer, blocks[i]) = std::move(nodes);
    }
  }
};

void leadThroughCopy(LirOptimizer& optimizer, const KnownWay& way,
                     const std::vector<Id<LirBlock>>& sources, StateFacts& facts) {
  // Done before copying, so that constants of the way are not defined twice.
  moveConstantsToEntry(optimizer, way.blocks);
  WayCopy copy{optimizer, way, sources};
  // Has to come before the sources are taken out of the phis below, because copyPhi still reads
  // what they bring.
  copy.write(facts.incoming);
  for (Id<LirBlock> source : sources) {
    replaceTarget(optimizer, blockTerminator(optimizer, source), way.blocks[0], copy.blocks[0]);
    dropPhiIncoming(optimizer, way.blocks[0], source);
  }
  growNodeTables(optimizer);
  int loop = *facts.loops.innermost.find(way.blocks[0]);
  // The loops are not computed again, so the copies join the loop of the original here and later
  // ways can lead through them.
  for (Id<LirBlock> block : copy.blocks) facts.loops.innermost.add(block, loop);
  addBlocks(optimizer, copy.blocks);
  buildBlockGraph(optimizer);
  // If no other block led to the start of the way, originals may now be out of reach. Uses are
  // repaired last, on the graph that remains.
  removeUnreachableBlocks(optimizer);
  buildBlockGraph(optimizer);
  copy.definitions.repairUses();
}

/// Leads some of the blocks that bring a number to this one past what they decide.
bool leadToKnownState(LirOptimizer& optimizer, Id<LirBlock> start, StateFacts& facts) {
  int position = optimizer.blockPosition[start];
  // Earlier copies may have removed the block, and its recorded position may then be out of range
  // or belong to another one.
  if (position < 0 || position >= optimizer.graph.size() ||
      optimizer.graph.blocks[size_t(position)] != start) {
    return false;  // nothing leads here any more
  }
  int loop = *facts.loops.innermost.find(start);
  KnownWay found;
  std::vector<Id<LirBlock>> sources;
  for (int before : optimizer.graph.predecessors[size_t(position)]) {
    Id<LirBlock> source = optimizer.graph.blocks[size_t(before)];
    // True when the source brings a number for a state, as a constant or by a test; without one
    // the search would have nothing to start from.
    auto bringsNumber = [&](Id<LirNode> phi) {
      return facts.states.contains(phi) &&
             (facts.incoming.contains(std::pair{phi, source}) ||
              isIntConstant(optimizer,
                            lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source)));
    };
    if (!facts.loops.isInLoop(source, loop) ||
        std::ranges::none_of(lirBlockPhis(optimizer.module, start), bringsNumber)) {
      continue;
    }
    WaySearch search{optimizer, facts.loops, facts.incoming, facts.states};
    search.loop = loop;
    std::optional<KnownWay> way = findWay(search, source, start, 0, maximumChoices, false);
    // The first source with a way sets the pattern, and others join if theirs is the same. Those
    // with another way wait for the next call, which the caller makes as long as this returns
    // true.
    if (!way || (!sources.empty() && !way->leadsLike(found))) continue;
    found = *way;
    sources.push_back(source);
  }
  if (!sources.empty()) leadThroughCopy(optimizer, found, sources, facts);
  return !sources.empty();
}

}  // namespace

bool leadToKnownStates(LirOptimizer& optimizer) {
  // Control will come into the loops at each arm.
  if (optimizer.options.keepLoopHeaders) return false;
  buildBlockGraph(optimizer);
  // Without an edge that leads back there is no loop to improve.
  if (optimizer.graph.blocks.size() > maximumBlocks || !hasReturningEdge(optimizer.graph)) {
    return false;
  }
  constexpr int maximumSelects = 4;  // behind each other
  StateFacts facts = readStates(optimizer);
  bool changed = false;
  // A select behind another may show its numbers only after the first was split, so the facts are
  // read again after each change.
  for (int i = 0; i < maximumSelects && branchToNumbers(optimizer, facts); i++) {
    facts = readStates(optimizer);
    changed = true;
  }
  if (facts.states.empty()) return changed;
  // A list of its own, because the graph is rebuilt with each copy. Copies are not starts
  // themselves.
  std::vector<Id<LirBlock>> starts;
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    if (facts.loops.contains(block)) starts.push_back(block);
  }
  int copies = 0;
  for (Id<LirBlock> start : starts) {
    // One start can need several copies, one for each group of sources with the same way. The
    // limit is shared by all starts, so the earlier ones in block order are served first.
    while (copies < maximumCopies && leadToKnownState(optimizer, start, facts)) {
      copies++;
    }
  }
  // Needed after the last copy, as copyPhi uses the constants it makes without putting them into a
  // block.
  placeNewConstants(optimizer);
  return changed || copies > 0;
}

}  // namespace rung
