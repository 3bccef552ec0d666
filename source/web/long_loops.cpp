#include "web/long_loops.h"

#include <algorithm>
#include <vector>

#include "lir/control_flow.h"
#include "lir/liveness.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/side_column.h"
#include "support/text.h"

// What becomes of such a loop: its function stores all values that the loop reads in a block of its
// frame, and calls the new function, which comes back after 1 round, then after 2, 4, 8 and so on,
// until the loop has ended. The result says which way control left the loop, or 0 when it goes on.
// In between, the values that a round hands on to the next one are in the block, too.
namespace rung {
namespace {

using enum LirValueType;

constexpr std::string_view loopSuffix = " loop ";

/// The blocks of one function and how they hang together.
struct FunctionGraph {
  std::vector<Id<LirBlock>> blocks;
  BlockEdges successors;
  BlockEdges predecessors;
  DominatorTree tree;
  std::vector<NaturalLoop> loops;

  FunctionGraph(const LowIrModule& module, Id<LirFunction> function)
      : blocks(module.functions[function].blocks),
        successors(blockSuccessors(module, function)),
        predecessors(reversedEdges(successors)),
        tree(computeDominators(successors, predecessors)),
        loops(findLoops(tree, successors, predecessors)) {}
};

/// Calls `visit(function, node)` for the functions that the node calls or names otherwise.
template <typename Visit>
void visitFunctions(const LowIrModule& module, Id<LirBlock> block, Visit visit) {
  for (Id<LirNode> id : module.blocks[block].nodes) {
    const LirNode& node = module.nodes[id];
    if (!node.symbol) continue;
    const LirSymbol& symbol = module.symbols[node.symbol];
    if (symbol.kind == LirSymbolKind::Function) visit(Id<LirFunction>{symbol.row}, node);
  }
}

/// The functions that run once: those that start the program, and what they call outside loops.
std::vector<Id<LirFunction>> findSingleRuns(const LowIrModule& module) {
  SideColumn<LirFunction, int32_t> uses(module.functions.size(),
                                        0);  // that are not known as single
  for (const LirFunction& function : module.functions) {
    for (Id<LirBlock> block : function.blocks) {
      visitFunctions(module, block,
                     [&](Id<LirFunction> callee, const LirNode&) { uses[callee]++; });
    }
  }
  for (const LirGlobal& global : module.globals) {
    for (const LirRelocation& relocation : global.relocations) {
      const LirSymbol& symbol = module.symbols[relocation.target];
      if (symbol.kind == LirSymbolKind::Function) uses[Id<LirFunction>{symbol.row}]++;
    }
  }
  std::vector<Id<LirFunction>> found;
  for (const LirExport& row : module.exports) {
    Text name = module.functions[row.function].linkName;
    if (name == programEntryName || name == workerEntryName) found.push_back(row.function);
  }
  for (size_t next = 0; next < found.size(); next++) {
    FunctionGraph graph(module, found[next]);
    std::vector<bool> isInLoop(graph.blocks.size());
    for (const NaturalLoop& loop : graph.loops) {
      for (int block : loop.blocks) isInLoop[size_t(block)] = true;
    }
    for (size_t block = 0; block < graph.blocks.size(); block++) {
      if (isInLoop[block]) continue;
      visitFunctions(module, graph.blocks[block], [&](Id<LirFunction> callee, const LirNode& node) {
        bool isCall = node.kind == LirOpKind::Call;
        if (isCall && --uses[callee] == 0) found.push_back(callee);
      });
    }
  }
  return found;
}

/// Waiting functions are rewritten as a whole, and the frame belongs to the old function.
bool canMove(const LowIrModule& module, const FunctionGraph& graph, const NaturalLoop& loop) {
  if (loop.header == 0) return false;
  for (int block : loop.blocks) {
    for (Id<LirNode> id : module.blocks[graph.blocks[size_t(block)]].nodes) {
      const LirNode& node = module.nodes[id];
      bool readsFrame = node.kind == LirOpKind::Intrinsic &&
                        (intrinsicKind(node) == LirIntrinsicKind::FrameAddress ||
                         intrinsicKind(node) == LirIntrinsicKind::StackAddress);
      if (readsFrame || node.kind == LirOpKind::Switch || lirCallMaySuspend(module, node)) {
        return false;
      }
    }
  }
  return true;
}

/// A way out of a loop.
struct LoopExit {
  int from = 0;  // positions of the blocks
  int to = 0;
  std::vector<size_t> results{};  // numbers of those that may be read behind it
};

/// A loop on its way into a function of its own.
struct MovedLoop {
  const NaturalLoop& loop;
  Id<LirBlock> header{};
  Id<LirBlock> before{};            // through which control comes to the header
  std::vector<Id<LirNode>> phis{};  // of the header
  std::vector<Id<LirNode>> firstValues{};
  std::vector<Id<LirNode>> results{};  // values of the loop that are read elsewhere
  std::vector<LoopExit> exits{};
  Id<LirFunction> inner{};
  Id<LirNode> innerFrame{};
  std::vector<Id<LirNode>> cells{};  // what the block of the frame holds: phis, results, the others
};

/// The loops of one function, and where everything stood before they moved.
struct LoopMover {
  LowIrModule& module;
  const Id<LirFunction> outer;
  const FunctionGraph& graph;
  std::vector<MovedLoop> loops{};
  std::vector<int> loopOf{};  // by the position of a block: the number of its loop or -1
  Map<Id<LirBlock>, int> positions{};
  Map<Id<LirNode>, int> homes{};  // positions of the blocks that make the values
  Map<Id<LirNode>, size_t> resultNumbers{};
  Map<Id<LirNode>, Id<LirNode>> loaded{};  // results of the loops, in the outer function

  /// The number of the loop that makes the value; -1 for others of the function, -2 for new values.
  int makerOf(Id<LirNode> value) const {
    const int* home = homes.find(value);
    return home == nullptr ? -2 : loopOf[size_t(*home)];
  }
  /// Control comes to other loops through a block of their own.
  Id<LirBlock> targetOf(const LoopExit& exit) const {
    int loop = loopOf[size_t(exit.to)];
    return loop < 0 ? graph.blocks[size_t(exit.to)] : loops[size_t(loop)].before;
  }
};

Id<LirNode> cellAddress(LowIrModule& module, Id<LirNode> frame, size_t number) {
  return lirAddOffset(module, frame, int64_t(number) * 8);
}

Id<LirNode> endOf(const LowIrModule& module, Id<LirBlock> block) {
  return module.blocks[block].nodes.back();
}

/// What a phi gets from several blocks: the value of the only one, or a new phi in the current
/// block, to which they all lead.
Id<LirNode> joinIncoming(LowIrModule& module, Id<LirNode> phi,
                         const std::vector<Id<LirBlock>>& blocks) {
  std::vector<Id<LirNode>> values;
  for (Id<LirBlock> block : blocks) {
    values.push_back(lirPhiValueFor(module, module.nodes[phi], block));
  }
  if (values.size() == 1) return values.front();
  Id<LirNode> joined = lirAppendPhi(module, module.nodes[phi].type, blocks, values);
  module.blocks[module.currentBlock].nodes.push_back(joined);
  return joined;
}

/// Opens a new block through which control comes to the header from the blocks before it that are
/// in the loop, or from the others. Gives what the phis get there.
std::vector<Id<LirNode>> openWayToHeader(LoopMover& state, int number, bool fromLoop) {
  LowIrModule& module = state.module;
  const MovedLoop& loop = state.loops[size_t(number)];
  std::vector<Id<LirBlock>> blocks;
  for (int before : state.graph.predecessors[size_t(loop.loop.header)]) {
    bool isInLoop = state.loopOf[size_t(before)] == number;
    if (isInLoop == fromLoop) blocks.push_back(state.graph.blocks[size_t(before)]);
  }
  module.currentBlock = lirNewBlock(module);
  std::vector<Id<LirNode>> values;
  for (Id<LirNode> phi : loop.phis) values.push_back(joinIncoming(module, phi, blocks));
  for (Id<LirBlock> block : blocks) {
    lirReplaceTarget(module, endOf(module, block), loop.header, module.currentBlock);
  }
  return values;
}

/// Chooses the loops that stand in no other one.
void chooseLoops(LoopMover& state) {
  const LowIrModule& module = state.module;
  const FunctionGraph& graph = state.graph;
  std::vector<int> depth(graph.blocks.size());
  for (const NaturalLoop& loop : graph.loops) {
    for (int block : loop.blocks) depth[size_t(block)]++;
  }
  state.loopOf.assign(graph.blocks.size(), -1);
  for (const NaturalLoop& loop : graph.loops) {
    if (depth[size_t(loop.header)] > 1 || !canMove(module, graph, loop)) continue;
    Id<LirBlock> header = graph.blocks[size_t(loop.header)];
    std::span<const Id<LirNode>> phis = lirBlockPhis(module, header);
    for (int block : loop.blocks) state.loopOf[size_t(block)] = int(state.loops.size());
    state.loops.push_back({.loop = loop, .header = header, .phis = {phis.begin(), phis.end()}});
  }
}

/// Gives each loop one way in.
void openLoops(LoopMover& state) {
  state.module.currentFunction = state.outer;
  for (size_t i = 0; i < state.loops.size(); i++) {
    state.loops[i].firstValues = openWayToHeader(state, int(i), false);
    state.loops[i].before = state.module.currentBlock;
  }
}

/// Where a value of a loop is read outside of it.
struct ResultRead {
  size_t result = 0;  // its number
  int block = 0;
  bool isAtEnd = false;  // for a phi behind the block

  friend auto operator<=>(const ResultRead&, const ResultRead&) = default;
};

/// Finds the ways out of a loop, and which results they have to hand over: those that live behind
/// them, and what phis take right there. `reads` holds all others.
void findExits(LoopMover& state, int number, std::vector<ResultRead>& reads, Liveness& live) {
  const FunctionGraph& graph = state.graph;
  MovedLoop& loop = state.loops[size_t(number)];
  for (int from : loop.loop.blocks) {
    for (int to : graph.successors[size_t(from)]) {
      if (state.loopOf[size_t(to)] != number) loop.exits.push_back({from, to});
    }
  }
  std::ranges::sort(reads);
  auto read = reads.begin();
  for (size_t first = 0; first < loop.results.size(); first += livenessBatch) {
    size_t end = std::min(first + livenessBatch, loop.results.size());
    beginBatch(live);
    for (size_t i = first; i < end; i++) {
      liveBitsAt(live, *state.homes.find(loop.results[i])).defined |= uint64_t(1) << (i - first);
    }
    for (; read != reads.end() && read->result < end; ++read) {
      LiveBits& bits = liveBitsAt(live, read->block);
      (read->isAtEnd ? bits.out : bits.in) |= uint64_t(1) << (read->result - first);
    }
    spreadLiveness(live);
    for (LoopExit& exit : loop.exits) {
      for (uint64_t in = liveBitsOf(live, exit.to).in; in != 0; in &= in - 1) {
        exit.results.push_back(first + size_t(std::countr_zero(in)));
      }
    }
  }
  for (LoopExit& exit : loop.exits) {
    for (Id<LirNode> phi : lirBlockPhis(state.module, graph.blocks[size_t(exit.to)])) {
      const LirNode& node = state.module.nodes[phi];
      Id<LirNode> value = lirPhiValueFor(state.module, node, graph.blocks[size_t(exit.from)]);
      if (state.makerOf(value) != number) continue;
      size_t result = *state.resultNumbers.find(value);
      auto place = std::ranges::lower_bound(exit.results, result);
      if (place == exit.results.end() || *place != result) exit.results.insert(place, result);
    }
  }
}

/// Notes where all values are made, and which ones of a loop are read outside.
void findResults(LoopMover& state) {
  const LowIrModule& module = state.module;
  const FunctionGraph& graph = state.graph;
  for (size_t i = 0; i < graph.blocks.size(); i++) {
    state.positions.add(graph.blocks[i], int(i));
    for (Id<LirNode> id : module.blocks[graph.blocks[i]].nodes) state.homes.add(id, int(i));
  }
  std::vector<std::vector<ResultRead>> reads(state.loops.size());
  for (size_t i = 0; i < graph.blocks.size(); i++) {
    for (Id<LirNode> id : module.blocks[graph.blocks[i]].nodes) {
      const LirNode& node = module.nodes[id];
      bool isPhi = node.kind == LirOpKind::Phi;
      size_t next = 0;
      for (Id<LirNode> value : lirUsedValues(module, node)) {
        size_t operand = next++;
        int maker = state.makerOf(value);
        if (maker < 0 || maker == state.loopOf[i]) continue;
        std::vector<Id<LirNode>>& results = state.loops[size_t(maker)].results;
        if (state.resultNumbers.add(value, results.size())) results.push_back(value);
        int at = isPhi ? *state.positions.find(lirBlocks(module, node)[operand]) : int(i);
        if (state.loopOf[size_t(at)] == maker) continue;  // a phi right behind the loop
        reads[size_t(maker)].push_back({*state.resultNumbers.find(value), at, isPhi});
      }
    }
  }
  Liveness live(graph.predecessors, graph.tree.order);
  for (size_t i = 0; i < state.loops.size(); i++) findExits(state, int(i), reads[i], live);
}

/// Ends each round: the next one begins, or the function comes back with the values for it.
void countRounds(LoopMover& state, int number, Id<LirBlock> entry,
                 const std::vector<Id<LirNode>>& startValues, Id<LirNode> limit) {
  LowIrModule& module = state.module;
  MovedLoop& loop = state.loops[size_t(number)];
  std::vector<Id<LirNode>> nextValues = openWayToHeader(state, number, true);
  Id<LirNode> left = lirAppendPhi(module, Int64, {}, {});
  Id<LirNode> leftNext =
      lirNewNode(module, LirOpKind::Subtract, Int64, left, lirIntConst(module, Int64, 1));
  Id<LirNode> isLast =
      lirIntCompare(module, LirCompareCode::Equal, leftNext, lirIntConst(module, Int64, 0));
  Id<LirBlock> pause = lirNewBlock(module), next = lirNewBlock(module);
  lirCondBranch(module, isLast, pause, next);
  module.currentBlock = next;
  lirBranch(module, loop.header);
  auto setIncoming = [&](Id<LirNode> phi, Id<LirNode> first, Id<LirNode> later) {
    lirSetBlocks(module, phi, {entry, next});
    lirSetOperands(module, phi, {first, later});
  };
  for (size_t i = 0; i < loop.phis.size(); i++) {
    setIncoming(loop.phis[i], startValues[i], nextValues[i]);
  }
  setIncoming(left, limit, leftNext);
  std::vector<Id<LirNode>>& headerNodes = module.blocks[loop.header].nodes;
  headerNodes.insert(headerNodes.begin(), left);
  module.currentBlock = pause;
  for (size_t i = 0; i < loop.phis.size(); i++) {
    lirStore(module, module.nodes[loop.phis[i]].type, nextValues[i],
             cellAddress(module, loop.innerFrame, i));
  }
  lirReturn(module, lirIntConst(module, Int64, 0));
}

/// Each way out stores the results that may be read behind it, and says its number.
void leaveThroughExits(LoopMover& state, MovedLoop& loop) {
  LowIrModule& module = state.module;
  const FunctionGraph& graph = state.graph;
  size_t firstResult = loop.cells.size();
  for (Id<LirNode> value : loop.results) loop.cells.push_back(value);
  for (size_t i = 0; i < loop.exits.size(); i++) {
    const LoopExit& exit = loop.exits[i];
    module.currentBlock = lirNewBlock(module);
    lirReplaceTarget(module, endOf(module, graph.blocks[size_t(exit.from)]), state.targetOf(exit),
                     module.currentBlock);
    for (size_t result : exit.results) {
      Id<LirNode> value = loop.results[result];
      lirStore(module, module.nodes[value].type, value,
               cellAddress(module, loop.innerFrame, firstResult + result));
    }
    lirReturn(module, lirIntConst(module, Int64, int64_t(i) + 1));
  }
}

/// Makes the values from outside available in the new function.
void fetchOutsideValues(LoopMover& state, int number, Id<LirBlock> entry) {
  LowIrModule& module = state.module;
  MovedLoop& loop = state.loops[size_t(number)];
  Map<Id<LirNode>, Id<LirNode>> copies;
  module.currentBlock = entry;
  auto copyOf = [&](Id<LirNode> value) {
    int maker = state.makerOf(value);
    if (maker == number || maker < -1) return value;
    if (const Id<LirNode>* known = copies.find(value)) return *known;
    const LirNode row = module.nodes[value];
    Id<LirNode> copy{};
    if (isConstant(row.kind)) {
      copy = lirNewNode(module, row.kind, row.type);
      module.nodes[copy] = row;
    } else {
      copy = lirLoad(module, row.type, cellAddress(module, loop.innerFrame, loop.cells.size()));
      loop.cells.push_back(value);
    }
    copies.add(value, copy);
    return copy;
  };
  for (Id<LirBlock> block : module.functions[loop.inner].blocks) {
    if (block == entry) continue;
    for (Id<LirNode> id : module.blocks[block].nodes) lirReplaceUsedValues(module, id, copyOf);
  }
}

/// The new function goes on from the first values, or from those of the last round.
void makeLoopFunction(LoopMover& state, int number) {
  LowIrModule& module = state.module;
  const FunctionGraph& graph = state.graph;
  MovedLoop& loop = state.loops[size_t(number)];
  const LirFunction& old = module.functions[state.outer];
  loop.inner = lirNewFunction(module, Text(joinTexts(old.linkName, loopSuffix, number + 1)),
                              {Pointer, Int64}, Int64, old.text);
  lirSetFunction(module, loop.inner);
  Id<LirBlock> entry = module.currentBlock;
  loop.innerFrame = lirParam(module, 0, Pointer);
  Id<LirNode> limit = lirParam(module, 1, Int64);
  std::vector<Id<LirNode>> startValues;
  for (Id<LirNode> phi : loop.phis) {
    Id<LirNode> place = cellAddress(module, loop.innerFrame, loop.cells.size());
    startValues.push_back(lirLoad(module, module.nodes[phi].type, place));
    loop.cells.push_back(phi);
  }
  for (int position : loop.loop.blocks) {
    module.functions[loop.inner].blocks.push_back(graph.blocks[size_t(position)]);
  }
  countRounds(state, number, entry, startValues, limit);
  leaveThroughExits(state, loop);
  fetchOutsideValues(state, number, entry);
  module.currentBlock = entry;
  lirBranch(module, loop.header);
}

/// Calls the new function until the loop has ended, with twice the rounds each time. Gives the
/// number of the way out.
Id<LirNode> callUntilDone(LoopMover& state, int number) {
  LowIrModule& module = state.module;
  const MovedLoop& loop = state.loops[size_t(number)];
  Id<LirNode> frame = lirNewStackSlot(module, int64_t(loop.cells.size()) * 8, 8);
  module.currentBlock = loop.before;
  for (size_t i = 0; i < loop.cells.size(); i++) {
    bool isFirst = i < loop.phis.size();
    if (!isFirst && state.makerOf(loop.cells[i]) == number) continue;  // a result
    Id<LirNode> value = isFirst ? loop.firstValues[i] : loop.cells[i];
    lirStore(module, module.nodes[value].type, value, cellAddress(module, frame, i));
  }
  Id<LirNode> one = lirIntConst(module, Int64, 1);
  Id<LirBlock> round = lirNewBlock(module), more = lirNewBlock(module);
  Id<LirBlock> behind = lirNewBlock(module);
  lirBranch(module, round);
  module.currentBlock = round;
  Id<LirNode> length = lirAppendPhi(module, Int64, {}, {});
  module.blocks[round].nodes.push_back(length);
  Id<LirNode> exit = lirCallFunction(module, loop.inner, {frame, length});
  Id<LirNode> goesOn =
      lirIntCompare(module, LirCompareCode::Equal, exit, lirIntConst(module, Int64, 0));
  lirCondBranch(module, goesOn, more, behind);
  module.currentBlock = more;
  Id<LirNode> longer = lirNewNode(module, LirOpKind::Add, Int64, length, length);
  lirBranch(module, round);
  lirSetBlocks(module, length, {loop.before, more});
  lirSetOperands(module, length, {one, longer});
  module.currentBlock = behind;
  size_t cell = loop.phis.size();
  for (Id<LirNode> value : loop.results) {
    Id<LirNode> place = cellAddress(module, frame, cell++);
    state.loaded.add(value, lirLoad(module, module.nodes[value].type, place));
  }
  return exit;
}

/// Takes the place of the loop in the outer function.
void callLoopFunction(LoopMover& state, int number) {
  LowIrModule& module = state.module;
  const MovedLoop& loop = state.loops[size_t(number)];
  module.currentFunction = state.outer;
  Id<LirNode> exit = callUntilDone(state, number);
  if (loop.exits.empty()) lirUnreachable(module);  // it never ends
  for (size_t i = 0; i < loop.exits.size(); i++) {
    Id<LirBlock> way = lirNewBlock(module);
    if (i + 1 < loop.exits.size()) {
      Id<LirBlock> others = lirNewBlock(module);
      Id<LirNode> isThis = lirIntCompare(module, LirCompareCode::Equal, exit,
                                         lirIntConst(module, Int64, int64_t(i) + 1));
      lirCondBranch(module, isThis, way, others);
      module.currentBlock = others;
    } else {
      lirBranch(module, way);
    }
    Id<LirBlock> last = std::exchange(module.currentBlock, way);
    Id<LirBlock> target = state.targetOf(loop.exits[i]);
    lirBranch(module, target);
    module.currentBlock = last;
    Id<LirBlock> from = state.graph.blocks[size_t(loop.exits[i].from)];
    for (Id<LirNode> phi : lirBlockPhis(module, target)) {
      std::ranges::replace(lirBlocks(module, module.nodes[phi]), from, way);
    }
  }
}

void moveLoops(LowIrModule& module, Id<LirFunction> function) {
  FunctionGraph graph(module, function);
  LoopMover state{module, function, graph};
  chooseLoops(state);
  if (state.loops.empty()) return;
  findResults(state);
  openLoops(state);
  std::vector<Id<LirBlock>>& blocks = module.functions[function].blocks;
  std::erase_if(blocks, [&](Id<LirBlock> block) {
    const int* position = state.positions.find(block);
    return position != nullptr && state.loopOf[size_t(*position)] >= 0;
  });
  for (int i = 0; i < int(state.loops.size()); i++) {
    makeLoopFunction(state, i);
    callLoopFunction(state, i);
  }
  for (Id<LirBlock> block : blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      lirReplaceUsedValues(module, id,
                           [&](Id<LirNode> value) { return state.loaded.valueOr(value, value); });
    }
  }
}

}  // namespace

void separateLongLoops(LowIrModule& module) {
  for (Id<LirFunction> function : findSingleRuns(module)) {
    // Those of the library are short. The program's `init` may have been copied into the entry.
    Text name = module.functions[function].linkName;
    if (!name.view().starts_with(runtimePrefix) || name == programEntryName) {
      moveLoops(module, function);
    }
  }
}

}  // namespace rung
