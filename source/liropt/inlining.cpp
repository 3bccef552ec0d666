#include <algorithm>
#include <optional>
#include <utility>

#include "lir/symbol_names.h"
#include "liropt/module_passes.h"
#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int64_t maximumSingleSiteCost = 200;
constexpr int64_t maximumForeignCost = 50;  // the same of a function of the library in the program
constexpr int maximumCallsBesideForeign = 36;  // in a loop of a program where that does not count
constexpr int maximumCallsBesideAppend = 8;
constexpr int64_t maximumPairCost = 50;
constexpr int64_t maximumRecordCost = 100;
constexpr int maximumRecordCalls = 20;       // of which each becomes a copy of that cost
constexpr int64_t maximumGroupedCost = 300;  // the same where several numbers are computed at once
constexpr int maximumGroupedCalls = 4;
constexpr int64_t maximumDoomedCost = 2;
constexpr int64_t maximumRareCost = 8;  // in functions that run once at most
constexpr int64_t maximumRecursiveCost = 60;
constexpr int maximumRecursiveCalls = 3;
constexpr int maximumForwarding = 8;
constexpr int64_t maximumFrameSize = 128;  // the caller, which may call itself, takes it over

/// What the current function looks like around a call.
struct CallPlace {
  Id<LirBlock> block{};
  size_t index = 0;  // of the call in the block
  bool isFirstBlock = false;
  bool inLoop = false;
  bool isDoomed = false;    // every path from here ends in a failure
  int calls = 1;            // that the function makes of the same callee
  int allCalls = 0;         // of any callee, but for those in and behind copies
  bool isRepeated = false;  // the function calls itself
  bool isPair = false;      // this call and another one, perhaps in a loop, are all of the callee
};

/// Skips blocks that only lead on to another one.
Id<LirBlock> followBranches(const LirOptimizer& optimizer, Id<LirBlock> block) {
  for (int i = 0; i < maximumForwarding; i++) {
    Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::Branch);
    if (!last || optimizer.module.blocks[block].nodes.size() != 1) break;
    block = nodeAt(optimizer, last).target;
  }
  return block;
}

bool isBareReturn(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::Return);
  return last && optimizer.module.blocks[block].nodes.size() == 1 && !nodeAt(optimizer, last).a;
}

/// Whether the call's value takes the way of a result: into a variable, out of it, and back.
bool returnsByVariable(const LirOptimizer& optimizer, const CallPlace& place) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[place.block].nodes;
  if (place.index + 3 >= nodes.size()) return false;
  const LirNode& store = nodeAt(optimizer, nodes[place.index + 1]);
  const LirNode& load = nodeAt(optimizer, nodes[place.index + 2]);
  const LirNode& end = nodeAt(optimizer, nodes[place.index + 3]);
  return store.kind == LirOpKind::Store && store.a == nodes[place.index] &&
         load.kind == LirOpKind::Load && load.a == store.b && end.kind == LirOpKind::Return &&
         end.a == nodes[place.index + 2];
}

bool isInTailPosition(const LirOptimizer& optimizer, const CallPlace& place) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[place.block].nodes;
  if (place.isFirstBlock || place.index + 1 >= nodes.size()) return false;
  if (returnsByVariable(optimizer, place)) return true;
  const LirNode& next = nodeAt(optimizer, nodes[place.index + 1]);
  if (next.kind == LirOpKind::Return) {
    return !next.a || resolveValue(optimizer, next.a) == nodes[place.index];
  }
  return next.kind == LirOpKind::Branch &&
         optimizer.module.functions[optimizer.function].resultType == LirValueType::None &&
         isBareReturn(optimizer, followBranches(optimizer, next.target));
}

/// Whether the function belongs to the program, whose start often has all of it inside.
bool isOwn(const LirOptimizer& optimizer, Id<LirFunction> id) {
  const LirFunction& function = optimizer.module.functions[id];
  return !function.text.empty() || function.linkName == programEntryName;
}

int countCalls(const LirOptimizer& optimizer, Id<LirBlock> block) {
  return int(std::ranges::count_if(optimizer.module.blocks[block].nodes, [&](Id<LirNode> node) {
    return isCall(nodeAt(optimizer, node).kind);
  }));
}

int countCalls(const LirOptimizer& optimizer) {
  int calls = 0;
  for (Id<LirBlock> block : currentBlocks(optimizer)) calls += countCalls(optimizer, block);
  return calls;
}

/// Whether a copy leaves nothing behind: no other call, no address, no other unit, no copies of the
/// caller. Loops of a function that makes few calls may do little else than what this one does.
bool isOnlyUse(const LirOptimizer& optimizer, Id<LirFunction> callee, const CallPlace& place) {
  const FunctionFacts& facts = optimizer.facts[callee];
  if (optimizer.function == optimizer.known.stringAt || facts.callSites != 1 ||
      facts.addressTaken || facts.cost > maximumSingleSiteCost ||
      optimizer.module.functions[callee].keepInUnit) {
    return false;
  }
  return facts.cost <= maximumForeignCost || !isOwn(optimizer, optimizer.function) ||
         isOwn(optimizer, callee) || (place.inLoop && place.allCalls <= maximumCallsBesideForeign);
}

/// Whether the function calls the current one. With its copy inside, that one calls itself.
bool callsBack(const LirOptimizer& optimizer, Id<LirFunction> callee) {
  const LowIrModule& module = optimizer.module;
  bool found = false;
  if (!optimizer.facts[optimizer.function].isInCircle) return false;
  lirForEachNode(module, module.functions[callee], [&](Id<LirNode> node) {
    found |= calleeFunction(optimizer, node) == optimizer.function;
  });
  return found;
}

/// Whether the function does nothing but compute a record. Where it is used its fields are values.
bool computesRecord(const LirOptimizer& optimizer, Id<LirFunction> callee) {
  const LirFunction& function = optimizer.module.functions[callee];
  const FunctionFacts& facts = optimizer.facts[callee];
  return facts.isLeaf && !facts.mayFail && function.blocks.size() == 1 &&
         function.resultType == LirValueType::Pointer;
}

/// Whether the function computes such a record with nothing but numbers of 32 bits, as products of
/// small matrices are. A loop that keeps them in registers can compute four at once.
bool computesShortNumbers(const LirOptimizer& optimizer, Id<LirFunction> callee) {
  const MemoryWrites& writes = optimizer.facts[callee].writes;
  return optimizer.options.groupsValues && !writes.isUnknown && hasShortNumbers(writes.types) &&
         computesRecord(optimizer, callee);
}

bool shouldInline(const LirOptimizer& optimizer, Id<LirFunction> callee, const CallPlace& place) {
  const FunctionFacts& facts = optimizer.facts[callee];
  const InlineThresholds& limits = optimizer.options.thresholds;
  if (facts.cost < 0 || callee == optimizer.known.unpackData) return false;
  int64_t mostHere = place.isDoomed                                          ? maximumDoomedCost
                     : optimizer.module.functions[optimizer.function].isRare ? maximumRareCost
                                                                             : INT64_MAX;
  if (facts.cost > mostHere && !isOnlyUse(optimizer, callee, place)) return false;
  // See `inlineTextReads`; the search for a letter stays beside what mostly runs.
  if (callee == optimizer.known.stringAt || callee == optimizer.known.stringFindChar) return false;
  if (callee == optimizer.known.stringAppendChar && place.inLoop &&
      place.allCalls <= maximumCallsBesideAppend) {
    return false;  // see `shortenAppends`
  }
  // Most of its code is for the longer ones of the numbers that it takes.
  if (callee == optimizer.known.numberLetters &&
      (place.inLoop || optimizer.module.functions[optimizer.function].text.empty())) {
    return true;
  }
  if (facts.cost <= limits.any &&
      (facts.isLeaf || place.inLoop || facts.cost <= maximumDoomedCost)) {
    return true;
  }
  if (facts.isLeaf && facts.mayFail && !isOnlyUse(optimizer, callee, place)) {
    // There are many of these: whatever reads an element of a list. Whoever looks around a place
    // asks for each neighbour, and the copies have much in common.
    constexpr int fewestNeighbours = 4;
    constexpr int mostNeighbours = 12;
    bool mayBeLarge = (place.inLoop || place.isRepeated || place.calls >= fewestNeighbours) &&
                      place.calls <= mostNeighbours;
    return facts.cost <= (mayBeLarge        ? limits.leaf
                          : place.inLoop    ? limits.leafLoop
                          : facts.readsText ? limits.any * 5
                                            : limits.any * 3);
  }
  if (facts.isLeaf && facts.cost <= limits.leaf) return true;
  if (facts.cost <= maximumRecordCost && place.calls <= maximumRecordCalls &&
      computesRecord(optimizer, callee)) {
    return true;
  }
  if (place.inLoop && facts.cost <= maximumGroupedCost && place.calls <= maximumGroupedCalls &&
      computesShortNumbers(optimizer, callee)) {
    return true;
  }
  if (facts.isQuick && facts.cost <= limits.any * 2) return true;
  if (place.inLoop && facts.cost <= (facts.isLeaf ? limits.leafLoop : limits.loop)) return true;
  // A parser asks for the part in front of a loop over signs, and for those behind them.
  if (place.isPair && facts.cost <= maximumPairCost && !isInTailPosition(optimizer, place))
    return true;
  return isOnlyUse(optimizer, callee, place) &&
         (!isInTailPosition(optimizer, place) || callsBack(optimizer, callee));
}

/// Whether the function begins with a cheap test that lets it return at once.
bool hasEarlyReturnGuard(const LirOptimizer& optimizer, Id<LirFunction> callee) {
  const LirFunction& function = optimizer.module.functions[callee];
  if (function.blocks.size() < 3 || function.resultType != LirValueType::None) return false;
  int counted = 0;
  for (Id<LirNode> id : optimizer.module.blocks[function.blocks[0]].nodes) {
    const LirNode& node = nodeAt(optimizer, id);
    switch (node.kind) {
      case LirOpKind::Parameter:
      case LirOpKind::IntConstant: break;
      case LirOpKind::Offset:
      case LirOpKind::Load:
      case LirOpKind::IntCompare:
        if (++counted > 3) return false;
        break;
      case LirOpKind::ConditionalBranch:
        return isBareReturn(optimizer, node.target) != isBareReturn(optimizer, node.falseTarget);
      default: return false;
    }
  }
  return false;
}

// --- Expansion ---

/// What the copies add to the current function. It is put there when all calls are done.
struct AddedParts {
  std::vector<Id<LirNode>> slots;
  std::vector<Id<LirBlock>> blocks;  // behind the block of the calls, from the last to the first

  void moveBlocksTo(std::vector<Id<LirBlock>>& all) {
    all.insert(all.end(), blocks.rbegin(), blocks.rend());
    blocks.clear();
  }
};

/// One copy of a function in place of a call.
struct Expansion {
  LirOptimizer& optimizer;
  AddedParts& parts;
  Id<LirNode> call{};
  Id<LirFunction> callee{};
  Id<LirBlock> rest{};
  ValueMap values;
  Map<Id<LirBlock>, Id<LirBlock>> blocks;
  std::vector<Id<LirNode>> copies;
  std::vector<Id<LirBlock>> returnBlocks;
  std::vector<Id<LirNode>> returnValues;
  Id<LirLocationRecord> scope{};  // stands for this call
  Map<Id<LirLocationRecord>, Id<LirLocationRecord>> scopes;

  Id<LirBlock> mappedBlock(Id<LirBlock> block) const {
    return block ? blocks.valueOr(block, block) : block;
  }
};

/// The chain of inlined functions with this call at its end.
Id<LirLocationRecord> rebaseScope(Expansion& expansion, Id<LirLocationRecord> record) {
  if (!record) return expansion.scope;
  if (const Id<LirLocationRecord>* known = expansion.scopes.find(record)) return *known;
  LowIrModule& module = expansion.optimizer.module;
  LirLocationRecord row = module.locationRecords[record];
  Id<LirLocationRecord> copy =
      lirAddLocationRecord(module, row.function, row.location, rebaseScope(expansion, row.parent));
  expansion.scopes.add(record, copy);
  return copy;
}

void copyCalleeBlock(Expansion& expansion, Id<LirBlock> block) {
  LirOptimizer& optimizer = expansion.optimizer;
  std::vector<Id<LirNode>> nodes;
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Parameter) {
      const LirNode& call = nodeAt(optimizer, expansion.call);
      Id<LirNode> argument = lirOperand(optimizer.module, call, node.immediate);
      expansion.values.add(id, resolveValue(optimizer, argument));
    } else if (node.kind == LirOpKind::Return) {
      expansion.returnBlocks.push_back(expansion.blocks[block]);
      expansion.returnValues.push_back(node.a);
      nodes.push_back(newBranch(optimizer, expansion.rest));
    } else {
      Id<LirNode> copy = copyNode(optimizer, id);
      expansion.values.add(id, copy);
      expansion.copies.push_back(copy);
      (node.kind == LirOpKind::StackSlot ? expansion.parts.slots : nodes).push_back(copy);
    }
  }
  nodesOf(optimizer, expansion.blocks[block]) = std::move(nodes);
}

/// Lets the copy refer to the other copies, and a call to the place that it now stands for.
void connectCopy(Expansion& expansion, Id<LirNode> id) {
  LowIrModule& module = expansion.optimizer.module;
  LirNode& node = module.nodes[id];
  mapOperands(expansion.optimizer, id, expansion.values);
  node.target = expansion.mappedBlock(node.target);
  node.falseTarget = expansion.mappedBlock(node.falseTarget);
  for (Id<LirBlock>& block : lirBlocks(module, node)) block = expansion.mappedBlock(block);
  if (!isCall(node.kind)) return;
  const LirNode& call = module.nodes[expansion.call];
  if (module.functions[expansion.callee].text.empty()) {
    node.location = call.location;
    module.nodeScopes[id] = module.nodeScopes[expansion.call];
    return;
  }
  if (!expansion.scope) {
    expansion.scope = lirAddLocationRecord(module, expansion.callee, call.location,
                                           module.nodeScopes[expansion.call]);
  }
  module.nodeScopes[id] = rebaseScope(expansion, module.nodeScopes[id]);
}

/// The sum of a call's value and a number that is known before the call.
struct CallSum {
  Id<LirNode> sum{};
  Id<LirNode> start{};
  const Set<Id<LirNode>>* carriers = nullptr;  // of the callee
};

/// Lets the copy begin its sum with a number from outside, which its result then holds, too.
void startSum(Expansion& expansion, const CallSum& sum) {
  LirOptimizer& optimizer = expansion.optimizer;
  auto withStart = [&](Id<LirNode> value, Id<LirBlock> block) {
    if (isConstant(optimizer, value, 0)) return sum.start;
    Id<LirNode> added = lirAppendNode(optimizer.module, LirOpKind::Add,
                                      nodeAt(optimizer, value).type, value, sum.start);
    growNodeTables(optimizer);
    insertBeforeTerminator(optimizer, block, std::vector{added});
    return added;
  };
  for (Id<LirNode> carrier : *sum.carriers) {
    if (nodeAt(optimizer, carrier).kind != LirOpKind::Phi) continue;
    for (int i = 0; i < nodeAt(optimizer, carrier).operands.count; i++) {
      if (sum.carriers->contains(lirOperand(optimizer.module, nodeAt(optimizer, carrier), i)))
        continue;
      const LirNode copy = nodeAt(optimizer, mapped(expansion.values, carrier));
      Id<LirNode> value = withStart(lirOperand(optimizer.module, copy, i),
                                    lirBlocks(optimizer.module, copy)[size_t(i)]);
      lirOperands(optimizer.module, copy)[size_t(i)] = value;
    }
  }
  for (size_t i = 0; i < expansion.returnValues.size(); i++) {
    Id<LirNode>& value = expansion.returnValues[i];
    if (!sum.carriers->contains(value))
      value = withStart(mapped(expansion.values, value), expansion.returnBlocks[i]);
  }
}

/// `bodies` are the blocks of the callee.
void inlineCall(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call,
                Id<LirFunction> callee, const std::vector<Id<LirBlock>>& bodies, AddedParts& parts,
                const CallSum& sum = {}) {
  LowIrModule& module = optimizer.module;
  Id<LirBlock> rest = splitAtCall(optimizer, block, call);
  Expansion expansion{optimizer, parts, call, callee, rest, {}, {}, {}, {}, {}, {}, {}};
  std::vector<Id<LirBlock>> added;
  for (Id<LirBlock> body : bodies) {
    added.push_back(newBlock(optimizer, {}));
    expansion.blocks.add(body, added.back());
  }
  for (Id<LirBlock> body : bodies) copyCalleeBlock(expansion, body);
  for (Id<LirNode> copy : expansion.copies) connectCopy(expansion, copy);
  nodesOf(optimizer, block).push_back(newBranch(optimizer, added[0]));
  growNodeTables(optimizer);

  if (sum.sum) startSum(expansion, sum);
  LirValueType type = nodeAt(optimizer, call).type;
  if (type != LirValueType::None && !expansion.returnBlocks.empty() && expansion.returnValues[0]) {
    for (Id<LirNode>& value : expansion.returnValues) value = mapped(expansion.values, value);
    Id<LirNode> phi = lirAppendPhi(module, type, expansion.returnBlocks, expansion.returnValues);
    insertPhi(optimizer, rest, phi);
    optimizer.replacement[sum.sum ? sum.sum : call] = phi;
  }
  parts.blocks.push_back(rest);
  parts.blocks.insert(parts.blocks.end(), added.rbegin(), added.rend());
}

/// What the function adds to a number that it gathers from round to round: nodes that all hold that
/// number and what came to it. Empty when it does anything else with it.
Set<Id<LirNode>> findSumCarriers(const LirOptimizer& optimizer,
                                 const std::vector<Id<LirBlock>>& body) {
  const LowIrModule& module = optimizer.module;
  auto carriesOnly = [&](Id<LirNode> first, Set<Id<LirNode>>& carriers) {
    carriers.add(first);
    bool returns = false;
    for (bool grows = true; std::exchange(grows, false);) {
      for (Id<LirBlock> block : body) {
        for (Id<LirNode> id : module.blocks[block].nodes) {
          const LirNode& node = module.nodes[id];
          int uses = 0;
          for (Id<LirNode> value : lirUsedValues(module, node)) uses += carriers.contains(value);
          if (uses == 0) continue;
          returns |= node.kind == LirOpKind::Return;
          bool isSum = node.kind == LirOpKind::Add && uses == 1;
          if (!isSum && node.kind != LirOpKind::Phi && node.kind != LirOpKind::Return) return false;
          if (node.kind != LirOpKind::Return) grows |= carriers.add(id);
        }
      }
    }
    return returns;
  };
  Set<Id<LirNode>> most;
  for (Id<LirBlock> block : body) {
    for (Id<LirNode> phi : lirBlockPhis(module, block)) {
      std::span<const Id<LirNode>> values = lirOperands(module, module.nodes[phi]);
      bool startsWithNothing = std::ranges::any_of(
          values, [&](Id<LirNode> value) { return isConstant(optimizer, value, 0); });
      Set<Id<LirNode>> carriers;
      if (startsWithNothing && carriesOnly(phi, carriers) && carriers.size() > most.size())
        most = std::move(carriers);
    }
  }
  return most;
}

/// For own calls whose values are only added to a number that is known before.
Map<Id<LirNode>, CallSum> findCallSums(LirOptimizer& optimizer, const Set<Id<LirNode>>& carriers) {
  buildBlockGraph(optimizer);
  DominatorTree tree = computeDominators(optimizer);
  int32_t firstPlace = markPlaces(optimizer);
  Map<Id<LirNode>, Id<LirNode>> users;  // none: several
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode> user) {
    if (isOwnCall(optimizer, value)) users[value] = users.contains(value) ? Id<LirNode>{} : user;
  });
  auto isKnownBefore = [&](Id<LirNode> value, Id<LirNode> call) {
    int place = optimizer.mark[value] - firstPlace;
    int callPlace = optimizer.mark[call] - firstPlace;
    if (place != callPlace) return tree.dominates(place, callPlace);
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, place);
    return std::ranges::find(nodes, value) < std::ranges::find(nodes, call);
  };
  Map<Id<LirNode>, CallSum> sums;
  Set<Id<LirNode>> taken;
  for (auto [call, user] : users) {
    if (!user || nodeAt(optimizer, user).kind != LirOpKind::Add) continue;
    const LirNode& sum = nodeAt(optimizer, user);
    Id<LirNode> start = sum.a == call ? sum.b : sum.a;
    if (isKnownBefore(start, call) && taken.add(user)) sums.add(call, {user, start, &carriers});
  }
  return sums;
}

/// Copies the first test of the callee in front of the call, which is then often skipped.
void hoistCallGuard(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call,
                    Id<LirFunction> callee, AddedParts& parts) {
  Id<LirBlock> rest = splitAtCall(optimizer, block, call);
  std::vector<Id<LirNode>>& before = nodesOf(optimizer, block);
  Id<LirBlock> callBlock = newBlock(optimizer, {call, newBranch(optimizer, rest)});
  ValueMap values;
  Id<LirBlock> first = optimizer.module.functions[callee].blocks[0];
  for (Id<LirNode> id : nodesOf(optimizer, first)) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Parameter) {
      Id<LirNode> argument = lirOperand(optimizer.module, nodeAt(optimizer, call), node.immediate);
      values.add(id, resolveValue(optimizer, argument));
      continue;
    }
    Id<LirNode> copy = copyNode(optimizer, id);
    values.add(id, copy);
    mapOperands(optimizer, copy, values);
    LirNode& row = nodeAt(optimizer, copy);
    for (Id<LirBlock>* target : {&row.target, &row.falseTarget}) {
      if (*target) *target = isBareReturn(optimizer, *target) ? rest : callBlock;
    }
    before.push_back(copy);
  }
  growNodeTables(optimizer);
  parts.blocks.push_back(rest);
  parts.blocks.push_back(callBlock);
}

}  // namespace

/// Whether the block only searches for a letter that does not stand at its index.
static bool searchesText(const LirOptimizer& optimizer, const std::vector<Id<LirNode>>& nodes) {
  return nodes.size() == 2 && isCall(nodeAt(optimizer, nodes[0]).kind) &&
         !mayWriteMemory(optimizer, nodes[0]) && nodeAt(optimizer, nodes[1]).isSlowPath;
}

int64_t estimateFunctionCost(LirOptimizer& optimizer, Id<LirFunction> id) {
  const LowIrModule& module = optimizer.module;
  const LirFunction& function = module.functions[id];
  FunctionFacts& facts = optimizer.facts[id];
  facts.isLeaf = true;
  facts.mayFail = false;
  facts.readsText = false;
  if (function.blocks.empty() || function.signature ||
      function.convention != LirCallConvention::Own || isSpecialFunction(module, id) ||
      id == module.suspendFunction) {
    return -1;
  }
  // Passes look for calls of these.
  const KnownFunctions& known = optimizer.known;
  if (id == known.stringAppend || id == known.listNew || id == known.listGrow ||
      facts.pushedBytes > 0 || id == known.sine || id == known.cosine) {
    return -1;
  }
  int64_t cost = 0;
  int64_t frameSize = 0;
  bool returns = false;
  facts.isQuick = function.blocks.size() > 1;
  for (Id<LirBlock> block : function.blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    bool fails =
        block != function.blocks[0] && module.nodes[nodes.back()].kind == LirOpKind::Unreachable;
    facts.mayFail |= fails;
    if (searchesText(optimizer, nodes)) {
      facts.mayFail = facts.readsText = true;
      continue;
    }
    for (Id<LirNode> node : nodes) {
      switch (module.nodes[node].kind) {
        case LirOpKind::StackSlot:
          if (module.nodes[node].immediate > maximumFrameSize - frameSize) return -1;
          frameSize += module.nodes[node].immediate;
          break;
        case LirOpKind::Parameter:
        case LirOpKind::IntConstant:
        case LirOpKind::FloatConstant:
        case LirOpKind::SymbolAddress:
        case LirOpKind::Branch:
        case LirOpKind::Phi: continue;
        case LirOpKind::Return:
          if (std::exchange(returns, true)) continue;
          break;
        case LirOpKind::Intrinsic: {
          LirIntrinsicKind kind = intrinsicKind(module.nodes[node]);
          if (kind == LirIntrinsicKind::FrameAddress || kind == LirIntrinsicKind::StackAddress) {
            return -1;
          }
          if (lirIntrinsicEffects[kind] != LirIntrinsicEffect::None)
            facts.isLeaf = facts.isQuick = false;
          break;
        }
        case LirOpKind::Call:
        case LirOpKind::CallIndirect: {
          if (fails) break;
          if (isTextRead(optimizer, node)) {  // mostly a load
            facts.mayFail = facts.readsText = true;
            facts.isQuick = false;
            break;
          }
          facts.isLeaf = false;
          bool returnsNext =
              node == nodes.end()[-2] && module.nodes[nodes.back()].kind == LirOpKind::Return;
          facts.isQuick &= returnsNext && block != function.blocks[0];
          break;
        }
        case LirOpKind::Unreachable:
          if (fails) continue;
          facts.isLeaf = false;
          break;
        default: break;
      }
      cost++;
    }
  }
  if (!returns) facts.isLeaf = facts.isQuick = false;
  return cost;
}

bool callMatchesSignature(const LirOptimizer& optimizer, Id<LirNode> call, Id<LirFunction> callee) {
  const std::vector<LirValueType>& types = optimizer.module.functions[callee].parameterTypes;
  std::span<const Id<LirNode>> arguments = lirOperands(optimizer.module, nodeAt(optimizer, call));
  if (arguments.size() != types.size()) return false;
  auto isWord = [](LirValueType type) {
    return type == LirValueType::Int64 || type == LirValueType::Pointer;
  };
  for (size_t i = 0; i < types.size(); i++) {
    LirValueType type = nodeAt(optimizer, resolveValue(optimizer, arguments[i])).type;
    bool fits =
        type == types[i] || (optimizer.options.rotateLoops && isWord(type) && isWord(types[i]));
    if (!fits) return false;
  }
  return true;
}

bool isOwnCall(const LirOptimizer& optimizer, Id<LirNode> node) {
  return calleeFunction(optimizer, node) == optimizer.function &&
         callMatchesSignature(optimizer, node, optimizer.function);
}

/// Whether the function searches a map, where equal calls may first become one, or appends a number
/// to a text, where more may first be known of the number. Or it looks at an end of a text for
/// another one, which the program may know.
static bool isCopiedLast(const LirOptimizer& optimizer, Id<LirFunction> function) {
  const KnownFunctions& known = optimizer.known;
  return function == known.mapFindWord || function == known.mapFindPair ||
         function == known.stringStartsWith || function == known.stringEndsWith ||
         function == known.stringAppendInt || function == known.stringAppendUint ||
         function == known.numberLetters;
}

/// Whether the call helps to add a letter for which the buffer of `gatherLetters` has no room.
static bool isBesideBuffer(const LirOptimizer& optimizer, Id<LirNode> call,
                           Id<LirFunction> callee) {
  const KnownFunctions& known = optimizer.known;
  return nodeAt(optimizer, call).isSlowPath &&
         (callee == known.stringInsert || callee == known.stringInsertChar ||
          callee == known.stringFromInt || callee == known.stringFromUint);
}

static bool canInline(const LirOptimizer& optimizer, Id<LirNode> call, Id<LirFunction> callee) {
  return callee && callee != optimizer.function && callee != optimizer.known.stringEquals &&
         callee != optimizer.known.stringContainsChar &&
         optimizer.copiesLast == isCopiedLast(optimizer, callee) &&
         callMatchesSignature(optimizer, call, callee) && !isBesideBuffer(optimizer, call, callee);
}

/// Whether two calls in the function are all of the callee.
static bool isCalledTwiceHere(const LirOptimizer& optimizer, Id<LirFunction> callee, int calls) {
  const FunctionFacts& facts = optimizer.facts[callee];
  const LirFunction& function = optimizer.module.functions[callee];
  return calls == 2 && facts.callSites == 2 && !facts.addressTaken && !function.keepInUnit &&
         !function.text.empty();
}

struct ChosenCall {
  Id<LirNode> call{};
  Id<LirFunction> callee{};
};

/// Puts copies in place of calls in the block. When there are none to make, puts the guards of
/// other callees in front of their calls.
static void changeCalls(LirOptimizer& optimizer, Id<LirBlock> block,
                        const std::vector<ChosenCall>& inlined,
                        const std::vector<ChosenCall>& guarded, AddedParts& parts) {
  // From the last to the first, so that the earlier calls stay in the block.
  std::for_each(inlined.rbegin(), inlined.rend(), [&](const ChosenCall& chosen) {
    inlineCall(optimizer, block, chosen.call, chosen.callee,
               optimizer.module.functions[chosen.callee].blocks, parts);
  });
  if (!inlined.empty()) return;
  std::for_each(guarded.rbegin(), guarded.rend(), [&](const ChosenCall& chosen) {
    hoistCallGuard(optimizer, block, chosen.call, chosen.callee, parts);
  });
}

struct InlinedCalls {
  bool any = false;
  bool movedOthers = false;  // from a function that only a loop calls into this loop
};

static InlinedCalls inlineCallsOnce(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  std::vector<uint8_t> inLoop = findLoopBlocks(optimizer);
  bool hasLoop = std::ranges::find(inLoop, 1) != inLoop.end();
  std::vector<uint8_t> doomed = findDoomedBlocks(optimizer);
  Map<Id<LirFunction>, int> calls;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    if (Id<LirFunction> callee = calleeFunction(optimizer, node)) calls[callee]++;
  });
  std::vector<Id<LirBlock>> blocks;
  AddedParts parts;
  InlinedCalls result;
  int allCalls = countCalls(optimizer);
  bool callsItself = countOwnCalls(optimizer) > 0;
  for (size_t position = 0; position < inLoop.size(); position++) {
    CallPlace place{.block = optimizer.graph.blocks[position],
                    .isFirstBlock = position == 0,
                    .inLoop = inLoop[position] != 0,
                    .isDoomed = doomed[position] != 0,
                    .allCalls = allCalls,
                    .isRepeated = callsItself};
    std::vector<ChosenCall> inlined;
    std::vector<ChosenCall> guarded;
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, place.block);
    for (; place.index < nodes.size(); place.index++) {
      Id<LirNode> call = nodes[place.index];
      Id<LirFunction> callee = calleeFunction(optimizer, call);
      if (!canInline(optimizer, call, callee)) continue;
      place.calls = calls[callee];
      place.isPair = hasLoop && isCalledTwiceHere(optimizer, callee, place.calls);
      if (shouldInline(optimizer, callee, place)) {
        inlined.push_back({call, callee});
        result.movedOthers |= place.inLoop && !place.isDoomed && !optimizer.facts[callee].isLeaf &&
                              isOnlyUse(optimizer, callee, place);
      } else if (place.inLoop && !place.isDoomed && hasEarlyReturnGuard(optimizer, callee)) {
        guarded.push_back({call, callee});
      }
    }
    allCalls -= countCalls(optimizer, place.block);
    changeCalls(optimizer, place.block, inlined, guarded, parts);
    allCalls += countCalls(optimizer, place.block);
    blocks.push_back(place.block);
    parts.moveBlocksTo(blocks);
  }
  result.any = blocks.size() > inLoop.size();
  insertAtEntry(optimizer, parts.slots);
  setBlocks(optimizer, std::move(blocks));
  return result;
}

bool inlineCalls(LirOptimizer& optimizer) {
  InlinedCalls first = inlineCallsOnce(optimizer);
  if (first.movedOthers) {
    applyReplacements(optimizer);
    bool copiesLast = std::exchange(optimizer.copiesLast, false);
    inlineCallsOnce(optimizer);
    optimizer.copiesLast = copiesLast;
  }
  return first.any;
}

bool readsTexts(LirOptimizer& optimizer) {
  bool found = false;
  if (optimizer.known.stringAt && optimizer.function != optimizer.known.stringAt) {
    forEachNode(optimizer, [&](Id<LirNode> node) { found |= isTextRead(optimizer, node); });
  }
  return found;
}

bool inlineTextReads(LirOptimizer& optimizer, TextReads reads) {
  Id<LirFunction> reader = optimizer.known.stringAt;
  auto isRead = [&](Id<LirNode> node) {
    return isTextRead(optimizer, node) && callMatchesSignature(optimizer, node, reader);
  };
  buildBlockGraph(optimizer);
  const std::vector<Id<LirBlock>> before = currentBlocks(optimizer);
  std::vector<uint8_t> isLeftOut = findDoomedBlocks(optimizer);
  if (reads == TextReads::InLoops) {
    std::vector<uint8_t> inLoop = findLoopBlocks(optimizer);
    std::ranges::transform(isLeftOut, inLoop, isLeftOut.begin(),
                           [](uint8_t isDoomed, uint8_t loops) { return isDoomed || !loops; });
  }
  std::vector<Id<LirBlock>> blocks;
  AddedParts parts;
  for (size_t position = 0; position < before.size(); position++) {
    blocks.push_back(before[position]);
    if (isLeftOut[position]) continue;
    std::vector<Id<LirNode>> calls;
    std::ranges::copy_if(nodesOf(optimizer, before[position]), std::back_inserter(calls), isRead);
    while (!calls.empty()) {
      inlineCall(optimizer, before[position], calls.back(), reader,
                 optimizer.module.functions[reader].blocks, parts);
      calls.pop_back();
    }
    for (Id<LirBlock> block : parts.blocks) {
      const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
      Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::Branch);
      bool searches = last && nodes.size() > 1 && isCall(nodeAt(optimizer, nodes.end()[-2]).kind);
      if (searches && !isRead(nodes.end()[-2])) nodeAt(optimizer, last).isSlowPath = true;
    }
    parts.moveBlocksTo(blocks);
  }
  bool changed = blocks.size() > before.size();
  setBlocks(optimizer, std::move(blocks));
  return changed;
}

bool inlineSingleAppend(LirOptimizer& optimizer) {
  Id<LirFunction> append = optimizer.known.stringAppendChar;
  if (!append || optimizer.facts[append].cost < 0) return false;
  if (!isOnlyUse(optimizer, append, {.inLoop = true, .allCalls = countCalls(optimizer)})) {
    return false;
  }
  buildBlockGraph(optimizer);
  std::vector<uint8_t> inLoop = findLoopBlocks(optimizer);
  std::vector<Id<LirBlock>> blocks;
  AddedParts parts;
  for (size_t position = 0; position < inLoop.size(); position++) {
    Id<LirBlock> block = optimizer.graph.blocks[position];
    blocks.push_back(block);
    if (inLoop[position] == 0) continue;
    auto isAppend = [&](Id<LirNode> node) {
      return calleeFunction(optimizer, node) == append && !nodeAt(optimizer, node).isSlowPath &&
             callMatchesSignature(optimizer, node, append);
    };
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    auto call = std::ranges::find_if(nodes, isAppend);
    if (call == nodes.end()) continue;
    inlineCall(optimizer, block, *call, append, optimizer.module.functions[append].blocks, parts);
    parts.moveBlocksTo(blocks);
  }
  bool changed = blocks.size() > inLoop.size();
  if (!changed) return false;
  insertAtEntry(optimizer, parts.slots);
  setBlocks(optimizer, std::move(blocks));
  return true;
}

int countOwnCalls(LirOptimizer& optimizer) {
  int calls = 0;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    calls += isOwnCall(optimizer, node) && !nodeAt(optimizer, node).isSlowPath;
  });
  return calls;
}

bool canHoldItself(LirOptimizer& optimizer) {
  int64_t cost = estimateFunctionCost(optimizer, optimizer.function);
  if (cost < 0 || cost > maximumRecursiveCost || optimizer.countsRounds) return false;
  int calls = countOwnCalls(optimizer);
  return calls >= 1 && calls <= maximumRecursiveCalls;
}

std::vector<Id<LirBlock>> copyRecursiveBody(LirOptimizer& optimizer) {
  if (!canHoldItself(optimizer)) return {};
  return copyBody(optimizer);
}

bool inlineRecursiveCalls(LirOptimizer& optimizer, const std::vector<Id<LirBlock>>& body) {
  std::vector<Id<LirBlock>> blocks;
  AddedParts parts;
  Set<Id<LirNode>> carriers = findSumCarriers(optimizer, body);
  Map<Id<LirNode>, CallSum> sums;
  if (!carriers.empty()) sums = findCallSums(optimizer, carriers);
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>> calls;
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      if (isOwnCall(optimizer, node) && !nodeAt(optimizer, node).isSlowPath) calls.push_back(node);
    }
    while (!calls.empty()) {
      inlineCall(optimizer, block, calls.back(), optimizer.function, body, parts,
                 sums.valueOr(calls.back(), {}));
      calls.pop_back();
    }
    blocks.push_back(block);
    parts.moveBlocksTo(blocks);
  }
  insertAtEntry(optimizer, parts.slots);
  bool changed = blocks.size() > currentBlocks(optimizer).size();
  setBlocks(optimizer, std::move(blocks));
  if (!sums.empty()) removeReplacedNodes(optimizer);  // the sums, whose calls are gone
  return changed;
}

}  // namespace rung
