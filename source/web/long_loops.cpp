#include "web/long_loops.h"

#include <algorithm>
#include <vector>

#include "lir/control_flow.h"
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

bool isConstant(LirOpKind kind) {
  return kind == LirOpKind::IntConstant || kind == LirOpKind::FloatConstant ||
         kind == LirOpKind::SymbolAddress;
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

struct LoopMover {
  LowIrModule& module;
  const Id<LirFunction> outer;
  const FunctionGraph& graph;
  const NaturalLoop& loop;
  Id<LirBlock> header = graph.blocks[size_t(loop.header)];

  Id<LirFunction> inner{};
  Id<LirNode> innerFrame{};
  Map<Id<LirBlock>, int> inside{};   // positions of the loop's blocks
  Map<Id<LirNode>, int> homes{};     // positions of the blocks that make the loop's values
  Set<Id<LirNode>> outside{};        // all other values of the function
  std::vector<Id<LirNode>> cells{};  // the values in the block of the frame

  Id<LirNode> cell(Id<LirNode> frame, size_t number) {
    return lirAddOffset(module, frame, int64_t(number) * 8);
  }
  size_t addCell(Id<LirNode> value) {
    cells.push_back(value);
    return cells.size() - 1;
  }
};

template <typename Replace>
void replaceOperands(LowIrModule& module, Id<LirNode> id, Replace replace) {
  LirNode& node = module.nodes[id];
  for (Id<LirNode>* operand : {&node.a, &node.b, &node.c}) {
    if (*operand) *operand = replace(*operand);
  }
  for (Id<LirNode>& operand : lirOperands(module, node)) operand = replace(operand);
}

void replaceTarget(LirNode& end, Id<LirBlock> before, Id<LirBlock> after) {
  if (end.target == before) end.target = after;
  if (end.falseTarget == before) end.falseTarget = after;
}

LirNode& endOf(LowIrModule& module, Id<LirBlock> block) {
  return module.nodes[module.blocks[block].nodes.back()];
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

/// Opens a new block through which control comes from `blocks` to the header.
Id<LirBlock> newWayToHeader(LoopMover& state, const std::vector<Id<LirBlock>>& blocks,
                            std::vector<Id<LirNode>>& values) {
  LowIrModule& module = state.module;
  Id<LirBlock> way = lirNewBlock(module);
  module.currentBlock = way;
  for (Id<LirNode> phi : lirBlockPhis(module, state.header)) {
    values.push_back(joinIncoming(module, phi, blocks));
  }
  for (Id<LirBlock> block : blocks) replaceTarget(endOf(module, block), state.header, way);
  return way;
}

/// Makes the values from outside available in the new function.
void fetchOutsideValues(LoopMover& state, Id<LirBlock> entry) {
  LowIrModule& module = state.module;
  Map<Id<LirNode>, Id<LirNode>> copies;
  module.currentBlock = entry;
  auto copyOf = [&](Id<LirNode> value) {
    if (!state.outside.contains(value)) return value;
    if (const Id<LirNode>* known = copies.find(value)) return *known;
    const LirNode row = module.nodes[value];
    Id<LirNode> copy{};
    if (isConstant(row.kind)) {
      copy = lirNewNode(module, row.kind, row.type);
      module.nodes[copy] = row;
    } else {
      copy = lirLoad(module, row.type, state.cell(state.innerFrame, state.addCell(value)));
    }
    copies.add(value, copy);
    return copy;
  };
  for (Id<LirBlock> block : module.functions[state.inner].blocks) {
    if (block == entry) continue;
    for (Id<LirNode> id : module.blocks[block].nodes) replaceOperands(module, id, copyOf);
  }
}

/// A way out of the loop.
struct LoopExit {
  int from = 0;  // position of the block
  Id<LirBlock> target{};
};

/// Gives the block that calls the new function.
Id<LirBlock> moveLoop(LoopMover& state, int number) {
  LowIrModule& module = state.module;
  const FunctionGraph& graph = state.graph;
  for (int position : state.loop.blocks) {
    Id<LirBlock> block = graph.blocks[size_t(position)];
    state.inside.add(block, position);
    for (Id<LirNode> id : module.blocks[block].nodes) state.homes.add(id, position);
  }
  for (Id<LirBlock> block : graph.blocks) {
    if (state.inside.find(block)) continue;
    for (Id<LirNode> id : module.blocks[block].nodes) state.outside.add(id);
  }
  std::vector<Id<LirBlock>> entries, latches;
  for (int before : graph.predecessors[size_t(state.loop.header)]) {
    Id<LirBlock> block = graph.blocks[size_t(before)];
    (state.inside.find(block) ? latches : entries).push_back(block);
  }
  std::vector<LoopExit> exits;
  for (int position : state.loop.blocks) {
    for (int next : graph.successors[size_t(position)]) {
      Id<LirBlock> target = graph.blocks[size_t(next)];
      if (!state.inside.find(target)) exits.push_back({position, target});
    }
  }
  auto phiSpan = lirBlockPhis(module, state.header);
  const std::vector<Id<LirNode>> phis(phiSpan.begin(), phiSpan.end());

  // Before the loop.
  module.currentFunction = state.outer;
  std::vector<Id<LirNode>> firstValues;
  Id<LirBlock> before = newWayToHeader(state, entries, firstValues);

  // The new function. It goes on from the first values, or from those of the last round.
  const LirFunction& old = module.functions[state.outer];
  Text name(joinTexts(old.linkName, loopSuffix, number));
  Text text = old.text;
  state.inner = lirNewFunction(module, name, {Pointer, Int64}, Int64, text);
  lirSetFunction(module, state.inner);
  Id<LirBlock> entry = module.currentBlock;
  state.innerFrame = lirParam(module, 0, Pointer);
  Id<LirNode> limit = lirParam(module, 1, Int64);
  std::vector<Id<LirNode>> startValues;
  for (Id<LirNode> phi : phis) {
    Id<LirNode> place = state.cell(state.innerFrame, state.addCell(phi));
    startValues.push_back(lirLoad(module, module.nodes[phi].type, place));
  }
  std::vector<Id<LirBlock>>& innerBlocks = module.functions[state.inner].blocks;
  for (int position : state.loop.blocks) innerBlocks.push_back(graph.blocks[size_t(position)]);
  std::erase_if(module.functions[state.outer].blocks,
                [&](Id<LirBlock> block) { return state.inside.find(block) != nullptr; });

  // Behind each round.
  std::vector<Id<LirNode>> nextValues;
  newWayToHeader(state, latches, nextValues);
  Id<LirNode> left = lirAppendPhi(module, Int64, {}, {});
  Id<LirNode> leftNext =
      lirNewNode(module, LirOpKind::Subtract, Int64, left, lirIntConst(module, Int64, 1));
  Id<LirNode> isLast =
      lirIntCompare(module, LirCompareCode::Equal, leftNext, lirIntConst(module, Int64, 0));
  Id<LirBlock> pause = lirNewBlock(module), next = lirNewBlock(module);
  lirCondBranch(module, isLast, pause, next);
  module.currentBlock = next;
  lirBranch(module, state.header);
  for (size_t i = 0; i < phis.size(); i++) {
    lirSetBlocks(module, phis[i], {entry, next});
    lirSetOperands(module, phis[i], {startValues[i], nextValues[i]});
  }
  lirSetBlocks(module, left, {entry, next});
  lirSetOperands(module, left, {limit, leftNext});
  std::vector<Id<LirNode>>& headerNodes = module.blocks[state.header].nodes;
  headerNodes.insert(headerNodes.begin(), left);
  module.currentBlock = pause;
  for (size_t i = 0; i < phis.size(); i++) {
    lirStore(module, module.nodes[phis[i]].type, nextValues[i], state.cell(state.innerFrame, i));
  }
  lirReturn(module, lirIntConst(module, Int64, 0));

  // Values of the loop that are read behind it.
  Map<Id<LirNode>, size_t> results;
  for (Id<LirBlock> block : module.functions[state.outer].blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      for (Id<LirNode> used : lirUsedValues(module, module.nodes[id])) {
        if (used && state.homes.find(used) && !results.find(used)) {
          results.add(used, state.addCell(used));
        }
      }
    }
  }
  for (size_t i = 0; i < exits.size(); i++) {
    Id<LirBlock> from = graph.blocks[size_t(exits[i].from)];
    module.currentBlock = lirNewBlock(module);
    replaceTarget(endOf(module, from), exits[i].target, module.currentBlock);
    for (const auto& [value, cell] : results) {
      if (!graph.tree.dominates(*state.homes.find(value), exits[i].from)) continue;
      lirStore(module, module.nodes[value].type, value, state.cell(state.innerFrame, cell));
    }
    lirReturn(module, lirIntConst(module, Int64, int64_t(i) + 1));
  }
  fetchOutsideValues(state, entry);
  module.currentBlock = entry;
  lirBranch(module, state.header);

  // The calls.
  module.currentFunction = state.outer;
  Id<LirNode> frame = lirNewStackSlot(module, int64_t(state.cells.size()) * 8, 8);
  module.currentBlock = before;
  for (size_t i = 0; i < state.cells.size(); i++) {
    Id<LirNode> value = i < phis.size() ? firstValues[i] : state.cells[i];
    if (i >= phis.size() && state.homes.find(value)) continue;  // a result
    lirStore(module, module.nodes[value].type, value, state.cell(frame, i));
  }
  Id<LirNode> one = lirIntConst(module, Int64, 1);
  Id<LirBlock> round = lirNewBlock(module), more = lirNewBlock(module);
  Id<LirBlock> behind = lirNewBlock(module);
  lirBranch(module, round);
  module.currentBlock = round;
  Id<LirNode> length = lirAppendPhi(module, Int64, {}, {});
  module.blocks[round].nodes.push_back(length);
  Id<LirNode> exit = lirCallFunction(module, state.inner, {frame, length});
  Id<LirNode> goesOn =
      lirIntCompare(module, LirCompareCode::Equal, exit, lirIntConst(module, Int64, 0));
  lirCondBranch(module, goesOn, more, behind);
  module.currentBlock = more;
  Id<LirNode> longer = lirNewNode(module, LirOpKind::Add, Int64, length, length);
  lirBranch(module, round);
  lirSetBlocks(module, length, {before, more});
  lirSetOperands(module, length, {one, longer});

  module.currentBlock = behind;
  Map<Id<LirNode>, Id<LirNode>> replacements;
  for (const auto& [value, cell] : results) {
    replacements.add(value, lirLoad(module, module.nodes[value].type, state.cell(frame, cell)));
  }
  for (Id<LirBlock> block : module.functions[state.outer].blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      replaceOperands(module, id,
                      [&](Id<LirNode> value) { return replacements.valueOr(value, value); });
    }
  }
  for (size_t i = 0; i < exits.size(); i++) {
    Id<LirBlock> way = lirNewBlock(module);
    if (i + 1 < exits.size()) {
      Id<LirBlock> others = lirNewBlock(module);
      Id<LirNode> isThis = lirIntCompare(module, LirCompareCode::Equal, exit,
                                         lirIntConst(module, Int64, int64_t(i) + 1));
      lirCondBranch(module, isThis, way, others);
      module.currentBlock = others;
    } else {
      lirBranch(module, way);
    }
    Id<LirBlock> last = std::exchange(module.currentBlock, way);
    lirBranch(module, exits[i].target);
    module.currentBlock = last;
    Id<LirBlock> from = graph.blocks[size_t(exits[i].from)];
    for (Id<LirNode> phi : lirBlockPhis(module, exits[i].target)) {
      std::ranges::replace(lirBlocks(module, module.nodes[phi]), from, way);
    }
  }
  return round;
}

/// The first loop that stands in no other one and can move; -1 when there is none.
int findOutermostLoop(const LowIrModule& module, const FunctionGraph& graph,
                      const Set<Id<LirBlock>>& done) {
  for (size_t i = 0; i < graph.loops.size(); i++) {
    int header = graph.loops[i].header;
    bool isInner = std::ranges::any_of(graph.loops, [&](const NaturalLoop& other) {
      return other.header != header &&
             std::ranges::find(other.blocks, header) != other.blocks.end();
    });
    bool isNew = !done.contains(graph.blocks[size_t(header)]);
    if (!isInner && isNew && canMove(module, graph, graph.loops[i])) return int(i);
  }
  return -1;
}

}  // namespace

void separateLongLoops(LowIrModule& module) {
  for (Id<LirFunction> function : findSingleRuns(module)) {
    if (module.functions[function].linkName.view().starts_with(runtimePrefix)) continue;
    Set<Id<LirBlock>> done;  // headers of the loops that call
    for (int number = 1;; number++) {
      FunctionGraph graph(module, function);
      int loop = findOutermostLoop(module, graph, done);
      if (loop < 0) break;
      LoopMover state{module, function, graph, graph.loops[size_t(loop)]};
      done.add(moveLoop(state, number));
    }
  }
}

}  // namespace rung
