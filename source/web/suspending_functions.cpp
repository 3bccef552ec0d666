#include "web/suspending_functions.h"

#include <algorithm>
#include <vector>

#include "lir/control_flow.h"
#include "lir/low_ir_builder.h"
#include "lir/runtime_layout.h"
#include "support/side_column.h"

// What becomes of a function with calls that may wait:
//
//   - Behind such a call it looks at the state word. When the callee came back early, the function
//     saves the values that are still needed, and the number of the call, in a record on the save
//     stack, and comes back early itself.
//   - When the state word is set as the function begins, it is entered again. It goes to the call
//   with
//     the number in its record, fetches the values, and calls again with the same arguments.
//
// The way there leads through the headers of the loops around the call, so that every loop keeps a
// single entry. Stack slots keep what is in them: the stack pointer is the same when the function
// is entered again. Constants and parameters are not saved.
namespace rung {
namespace {

using enum LirValueType;

bool maySuspend(const LowIrModule& module, const LirNode& node,
                const SideColumn<LirFunction, bool>& suspends) {
  if (node.kind != LirOpKind::Call) return lirCallMaySuspend(module, node);
  const LirSymbol& symbol = module.symbols[node.symbol];
  bool suspendsInside =
      symbol.kind == LirSymbolKind::Function && suspends[Id<LirFunction>{symbol.row}];
  return suspendsInside || lirCallMaySuspend(module, node);
}

/// All functions with calls that may wait, and those that call them.
SideColumn<LirFunction, bool> findSuspendingFunctions(const LowIrModule& module) {
  SideColumn<LirFunction, bool> suspends(module.functions.size(), false);
  SideColumn<LirFunction, std::vector<Id<LirFunction>>> callers(module.functions.size(), {});
  std::vector<Id<LirFunction>> work;
  auto mark = [&](Id<LirFunction> function) {
    if (!std::exchange(suspends[function], true)) work.push_back(function);
  };
  for (Id<LirFunction> function : module.functions.ids()) {
    for (Id<LirBlock> block : module.functions[function].blocks) {
      for (Id<LirNode> id : module.blocks[block].nodes) {
        const LirNode& node = module.nodes[id];
        if (maySuspend(module, node, suspends)) mark(function);
        if (node.kind != LirOpKind::Call) continue;
        const LirSymbol& symbol = module.symbols[node.symbol];
        if (symbol.kind == LirSymbolKind::Function) {
          callers[Id<LirFunction>{symbol.row}].push_back(function);
        }
      }
    }
  }
  while (!work.empty()) {
    Id<LirFunction> function = work.back();
    work.pop_back();
    for (Id<LirFunction> caller : callers[function]) mark(caller);
  }
  return suspends;
}

/// A call that may wait. It stands alone in its block.
struct SuspendPoint {
  Id<LirNode> call{};
  Id<LirBlock> block{};
  Id<LirBlock> next{};     // where control goes on behind it
  Id<LirBlock> restore{};  // fetches the saved values and goes to the call
  std::vector<Id<LirNode>> saved{};
  std::vector<Id<LirBlock>> loops{};  // headers of the loops around it, the outermost first
};

struct Rewriter {
  LowIrModule& module;
  const Id<LirFunction> id;
  LirFunction& function;
  const SideColumn<LirFunction, bool>& suspends;

  Id<LirBlock> entry{};       // parameters, slots and constants, then the question whether to go on
  Id<LirBlock> firstBlock{};  // where the function began
  Id<LirBlock> resume{};      // the way to the call that waited
  Id<LirNode> stateWord{};    // its address
  Id<LirNode> zeros[int(Last) + 1];
  std::vector<SuspendPoint> points{};
  Set<Id<LirNode>> hoisted{};  // all values of `entry`

  // For saved values.
  Map<Id<LirNode>, Id<LirBlock>> definitions{};
  Map<std::pair<Id<LirNode>, Id<LirBlock>>, Id<LirNode>> reaching{};
  Map<Id<LirBlock>, std::vector<Id<LirBlock>>> predecessors{};
  std::vector<Id<LirNode>> newPhis{};
};

void goTo(Rewriter& state, Id<LirBlock> block) { state.module.currentBlock = block; }

/// A branch that the state word decides. Stands at the end of the current block.
void branchOnState(Rewriter& state, Id<LirBlock> whenSet, Id<LirBlock> otherwise) {
  LowIrModule& module = state.module;
  Id<LirNode> word = lirLoad(module, Int32, state.stateWord);
  Id<LirNode> isSet =
      lirIntCompare(module, LirCompareCode::NotEqual, word, state.zeros[int(Int32)]);
  lirCondBranch(module, isSet, whenSet, otherwise);
}

/// A new entry block takes all that a second run of the function needs again.
void makeEntry(Rewriter& state) {
  LowIrModule& module = state.module;
  state.firstBlock = state.function.blocks.front();
  std::vector<Id<LirNode>> parameters, slots, constants;
  for (Id<LirBlock> block : state.function.blocks) {
    std::erase_if(module.blocks[block].nodes, [&](Id<LirNode> id) {
      LirOpKind kind = module.nodes[id].kind;
      if (hasPlaceInBlock(kind)) return false;
      (kind == LirOpKind::Parameter   ? parameters
       : kind == LirOpKind::StackSlot ? slots
                                      : constants)
          .push_back(id);
      return true;
    });
  }
  state.entry = lirNewBlock(module);
  std::rotate(state.function.blocks.begin(), state.function.blocks.end() - 1,
              state.function.blocks.end());
  std::vector<Id<LirNode>>& nodes = module.blocks[state.entry].nodes;
  for (const auto* list : {&parameters, &slots, &constants}) {
    nodes.insert(nodes.end(), list->begin(), list->end());
  }
  goTo(state, state.entry);
  for (LirValueType type : {Int8, Int16, Int32, Int64, Pointer}) {
    state.zeros[int(type)] = lirIntConst(module, type, 0);
  }
  for (LirValueType type : {Float32, Float64}) {
    state.zeros[int(type)] = lirFloatConst(module, type, 0);
  }
  state.stateWord =
      lirAddOffset(module, lirGlobalAddress(module, module.unwindBlock), ThreadBlock::unwindState);
  for (Id<LirNode> id : nodes) state.hoisted.add(id);
  state.resume = lirNewBlock(module);
  branchOnState(state, state.resume, state.firstBlock);
}

/// What came from one block now comes from another one.
void replaceIncoming(Rewriter& state, Id<LirBlock> before, Id<LirBlock> after) {
  const LowIrModule& module = state.module;
  const LirNode& end = module.nodes[module.blocks[after].nodes.back()];
  for (Id<LirBlock> successor : lirSuccessors(module, end)) {
    for (Id<LirNode> phi : lirBlockPhis(module, successor)) {
      std::ranges::replace(state.module.blockPool[module.nodes[phi].blocks], before, after);
    }
  }
}

/// Every call that may wait gets a block of its own.
void splitAtCalls(Rewriter& state, const std::vector<Id<LirBlock>>& blocks) {
  LowIrModule& module = state.module;
  for (Id<LirBlock> block : blocks) {
    std::vector<Id<LirNode>> nodes = std::move(module.blocks[block].nodes);
    Id<LirBlock> piece = block;
    module.blocks[piece].nodes.clear();
    for (Id<LirNode> id : nodes) {
      if (!maySuspend(module, module.nodes[id], state.suspends)) {
        module.blocks[piece].nodes.push_back(id);
        continue;
      }
      SuspendPoint point{.call = id, .block = lirNewBlock(module), .next = lirNewBlock(module)};
      goTo(state, piece);
      lirBranch(module, point.block);
      module.blocks[point.block].nodes.push_back(id);
      goTo(state, point.block);
      lirBranch(module, point.next);
      piece = point.next;
      state.points.push_back(std::move(point));
    }
    if (piece != block) replaceIncoming(state, block, piece);
  }
}

/// A place from which a value is read that another block has made.
struct DistantUse {
  int value = 0;  // its number
  int block = 0;  // that needs it when it begins

  friend auto operator<=>(const DistantUse&, const DistantUse&) = default;
};

/// What each call has to save: what is needed behind it, and its own arguments. Follows each value
/// from its uses back to where it was made.
void findSavedValues(Rewriter& state) {
  const LowIrModule& module = state.module;
  const std::vector<Id<LirBlock>>& blocks = state.function.blocks;
  Map<Id<LirBlock>, int> positions;
  for (size_t i = 0; i < blocks.size(); i++) positions.add(blocks[i], int(i));
  std::vector<Id<LirNode>> values;
  std::vector<int> homes;  // positions of the blocks that make them
  Map<Id<LirNode>, int> numbers;
  for (size_t i = 0; i < blocks.size(); i++) {
    for (Id<LirNode> id : module.blocks[blocks[i]].nodes) {
      if (!hasValue(module.nodes[id]) || state.hoisted.contains(id)) continue;
      numbers.add(id, int(values.size()));
      values.push_back(id);
      homes.push_back(int(i));
    }
  }

  std::vector<DistantUse> uses;
  auto use = [&](Id<LirNode> id, int block) {
    const int* number = numbers.find(id);
    if (number && homes[size_t(*number)] != block) uses.push_back({*number, block});
  };
  for (size_t i = 0; i < blocks.size(); i++) {
    for (Id<LirNode> id : module.blocks[blocks[i]].nodes) {
      const LirNode& node = module.nodes[id];
      if (node.kind != LirOpKind::Phi) {
        for (Id<LirNode> used : lirUsedValues(module, node)) use(used, int(i));
        continue;
      }
      for (int32_t k = 0; k < node.operands.count; k++) {
        use(lirOperand(module, node, k), *positions.find(lirBlocks(module, node)[size_t(k)]));
      }
    }
  }
  std::ranges::sort(uses);

  BlockEdges before = reversedEdges(blockSuccessors(module, state.id));
  std::vector<int> pointBefore(blocks.size(), -1);  // whose `next` the block is
  for (size_t i = 0; i < state.points.size(); i++) {
    pointBefore[size_t(*positions.find(state.points[i].next))] = int(i);
  }
  std::vector<int> neededBy(blocks.size(), -1);  // the last value that was followed into the block
  std::vector<int> work;
  for (const DistantUse& distant : uses) {
    auto value = size_t(distant.value);
    auto need = [&](int block) {
      if (std::exchange(neededBy[size_t(block)], distant.value) != distant.value) {
        work.push_back(block);
      }
    };
    need(distant.block);
    while (!work.empty()) {
      auto block = size_t(work.back());
      work.pop_back();
      if (pointBefore[block] >= 0) {
        SuspendPoint& point = state.points[size_t(pointBefore[block])];
        if (values[value] != point.call) point.saved.push_back(values[value]);
      }
      for (int from : before[block]) {
        if (from != homes[value]) need(from);
      }
    }
  }
  // They are in the order of their blocks, which is the same in every build, unlike their ids.
  auto numberOf = [&](Id<LirNode> value) { return *numbers.find(value); };
  for (SuspendPoint& point : state.points) {
    for (Id<LirNode> used : lirUsedValues(module, module.nodes[point.call])) {
      if (!numbers.find(used)) continue;
      auto place = std::ranges::lower_bound(point.saved, numberOf(used), {}, numberOf);
      if (place == point.saved.end() || *place != used) point.saved.insert(place, used);
    }
  }
}

/// The address of a cell in a record: one for each saved value, then the number of the call.
Id<LirNode> recordCell(Rewriter& state, Id<LirNode> record, size_t cell) {
  return lirAddOffset(state.module, record, int64_t(cell) * 8);
}

Id<LirNode> recordSize(Rewriter& state, const SuspendPoint& point) {
  return lirIntConst(state.module, Int64, int64_t(point.saved.size() + 1) * 8);
}

/// Behind each call, the function saves its values when the callee came back early.
void saveValues(Rewriter& state) {
  LowIrModule& module = state.module;
  for (size_t i = 0; i < state.points.size(); i++) {
    const SuspendPoint& point = state.points[i];
    Id<LirBlock> save = lirNewBlock(module);
    module.blocks[point.block].nodes.pop_back();  // the branch
    goTo(state, point.block);
    branchOnState(state, save, point.next);
    goTo(state, save);
    Id<LirNode> record =
        lirCallFunction(module, module.unwindPushFunction, {recordSize(state, point)});
    for (size_t k = 0; k < point.saved.size(); k++) {
      lirStore(module, module.nodes[point.saved[k]].type, point.saved[k],
               recordCell(state, record, k));
    }
    lirStore(module, Int64, lirIntConst(module, Int64, int64_t(i)),
             recordCell(state, record, point.saved.size()));
    LirValueType result = state.function.resultType;
    lirReturn(module, result == None ? Id<LirNode>{} : state.zeros[int(result)]);
  }
}

/// Restore blocks do not lead anywhere yet, so the loops are those of the program.
void findLoopsAroundCalls(Rewriter& state) {
  BlockEdges successors = blockSuccessors(state.module, state.id);
  BlockEdges before = reversedEdges(successors);
  DominatorTree tree = computeDominators(successors, before);
  std::vector<NaturalLoop> loops = findLoops(tree, successors, before);
  std::ranges::sort(loops, {}, [](const NaturalLoop& loop) {
    return std::pair(-int64_t(loop.blocks.size()), loop.header);
  });
  const std::vector<Id<LirBlock>>& blocks = state.function.blocks;
  Map<Id<LirBlock>, SuspendPoint*> points;
  for (SuspendPoint& point : state.points) points.add(point.block, &point);
  for (const NaturalLoop& loop : loops) {
    for (int block : loop.blocks) {
      if (SuspendPoint** point = points.find(blocks[size_t(block)])) {
        (*point)->loops.push_back(blocks[size_t(loop.header)]);
      }
    }
  }
}

/// Takes control from a block of its own to the target, whose phis get zeros: nobody reads them.
Id<LirBlock> newWayTo(Rewriter& state, Id<LirBlock> target) {
  LowIrModule& module = state.module;
  Id<LirBlock> way = lirNewBlock(module);
  goTo(state, way);
  lirBranch(module, target);
  for (Id<LirNode> phi : lirBlockPhis(module, target)) {
    const LirNode& node = module.nodes[phi];
    auto oldBlocks = lirBlocks(module, node);
    auto oldValues = lirOperands(module, node);
    std::vector<Id<LirBlock>> blocks(oldBlocks.begin(), oldBlocks.end());
    std::vector<Id<LirNode>> values(oldValues.begin(), oldValues.end());
    blocks.push_back(way);
    values.push_back(state.zeros[int(node.type)]);
    lirSetBlocks(module, phi, blocks);
    lirSetOperands(module, phi, values);
  }
  return way;
}

/// From `from`, which is the start of the function or the header of a loop, control goes
/// to the next loop around the call that waited, or to the block that restores its values.
void dispatch(Rewriter& state, Id<LirBlock> from, Id<LirBlock> header) {
  LowIrModule& module = state.module;
  std::vector<std::pair<size_t, Id<LirBlock>>> targets;  // by the numbers of the calls
  for (size_t i = 0; i < state.points.size(); i++) {
    const SuspendPoint& point = state.points[i];
    auto next = point.loops.begin();
    if (header) {
      next = std::ranges::find(point.loops, header);
      if (next == point.loops.end()) continue;
      ++next;
    }
    targets.emplace_back(i, next == point.loops.end() ? point.restore : *next);
  }
  Id<LirBlock> last = targets.back().second;
  Map<Id<LirBlock>, Id<LirBlock>> ways;
  Id<LirBlock> lastWay = newWayTo(state, last);
  goTo(state, from);
  Id<LirNode> number{};
  for (const auto& [index, target] : targets) {
    if (target == last) continue;
    Id<LirBlock> current = module.currentBlock;
    Id<LirBlock>& way = ways[target];
    if (!way) way = newWayTo(state, target);
    Id<LirBlock> otherwise = lirNewBlock(module);
    goTo(state, current);
    if (!number) number = lirCallFunction(module, module.unwindPeekFunction, {});
    Id<LirNode> isThis = lirIntCompare(module, LirCompareCode::Equal, number,
                                       lirIntConst(module, Int64, int64_t(index)));
    lirCondBranch(module, isThis, way, otherwise);
    goTo(state, otherwise);
  }
  lirBranch(module, lastWay);
}

/// Headers of loops around calls look at the state word, too: control passes them on its way back.
void leadBack(Rewriter& state) {
  LowIrModule& module = state.module;
  for (SuspendPoint& point : state.points) point.restore = lirNewBlock(module);
  Map<Id<LirBlock>, Id<LirBlock>> dispatches;  // by the header
  for (const SuspendPoint& point : state.points) {
    for (Id<LirBlock> header : point.loops) {
      if (dispatches.find(header)) continue;
      std::vector<Id<LirNode>>& nodes = module.blocks[header].nodes;
      size_t phiCount = lirBlockPhis(module, header).size();
      Id<LirBlock> rest = lirNewBlock(module);
      module.blocks[rest].nodes.assign(nodes.begin() + ptrdiff_t(phiCount), nodes.end());
      nodes.resize(phiCount);
      replaceIncoming(state, header, rest);
      Id<LirBlock> inner = lirNewBlock(module);
      dispatches.add(header, inner);
      goTo(state, header);
      branchOnState(state, inner, rest);
    }
  }
  dispatch(state, state.resume, {});
  for (const auto& [header, block] : dispatches) dispatch(state, block, header);
}

/// The blocks that fetch the saved values.
void restoreValues(Rewriter& state) {
  LowIrModule& module = state.module;
  for (const SuspendPoint& point : state.points) {
    goTo(state, point.restore);
    Id<LirNode> record =
        lirCallFunction(module, module.unwindPopFunction, {recordSize(state, point)});
    for (size_t k = 0; k < point.saved.size(); k++) {
      Id<LirNode> value = point.saved[k];
      state.reaching[{value, point.restore}] =
          lirLoad(module, module.nodes[value].type, recordCell(state, record, k));
    }
    lirBranch(module, point.block);
  }
}

/// A phi for a saved value whose operands are being looked for.
struct OpenPhi {
  Id<LirNode> phi{};
  Id<LirBlock> block{};
  std::vector<Id<LirNode>> values{};  // from the first predecessors
};

/// Enters the phi, which has all its values, into its block.
void closePhi(Rewriter& state, const OpenPhi& open) {
  LowIrModule& module = state.module;
  lirSetBlocks(module, open.phi, state.predecessors[open.block]);
  lirSetOperands(module, open.phi, open.values);
  std::vector<Id<LirNode>>& nodes = module.blocks[open.block].nodes;
  nodes.insert(nodes.begin(), open.phi);
  state.newPhis.push_back(open.phi);
}

/// What a saved value is at the end of a block: itself, what was fetched for it, or a phi of both.
Id<LirNode> readValue(Rewriter& state, Id<LirNode> value, Id<LirBlock> block) {
  LowIrModule& module = state.module;
  LirValueType type = module.nodes[value].type;
  Id<LirBlock> home = *state.definitions.find(value);
  std::vector<OpenPhi> open;  // each needs the value that the next one gives
  while (true) {
    // Blocks with one predecessor have what that one has. A loop that nothing enters has no end.
    std::vector<Id<LirBlock>> path;
    auto known = [&] {
      return home == block ? value : state.reaching.valueOr(std::pair(value, block), {});
    };
    while (!known() && state.predecessors[block].size() == 1 &&
           path.size() < state.function.blocks.size()) {
      path.push_back(block);
      block = state.predecessors[block].front();
    }
    Id<LirNode> result = known();
    bool isPhi = !result && state.predecessors[block].size() > 1;
    if (isPhi) {
      result = lirAppendPhi(module, type, {}, {});
      state.reaching[{value, block}] = result;  // the phi may read itself
      open.push_back({result, block});
    } else if (!result) {
      result = state.zeros[int(type)];
    }
    for (Id<LirBlock> passed : path) state.reaching[{value, passed}] = result;
    if (!isPhi) {
      // The value goes to the phis that waited for it.
      while (!open.empty()) {
        open.back().values.push_back(result);
        if (open.back().values.size() < state.predecessors[open.back().block].size()) break;
        closePhi(state, open.back());
        result = open.back().phi;
        open.pop_back();
      }
      if (open.empty()) return result;
    }
    block = state.predecessors[open.back().block][open.back().values.size()];
  }
}

/// New phis that always have one value give way to it.
void removeTrivialPhis(Rewriter& state) {
  LowIrModule& module = state.module;
  Map<Id<LirNode>, Id<LirNode>> replacements;
  auto resolve = [&](Id<LirNode> id) {
    while (const Id<LirNode>* other = replacements.find(id)) id = *other;
    return id;
  };
  for (bool isChanged = true; isChanged;) {
    isChanged = false;
    for (Id<LirNode> phi : state.newPhis) {
      if (replacements.find(phi)) continue;
      Id<LirNode> only{};
      bool isTrivial = true;
      for (Id<LirNode> operand : lirOperands(module, module.nodes[phi])) {
        Id<LirNode> value = resolve(operand);
        if (value == phi || value == only) continue;
        isTrivial &= !only;
        only = value;
      }
      if (!isTrivial || !only) continue;
      replacements.add(phi, only);
      isChanged = true;
    }
  }
  for (Id<LirBlock> block : state.function.blocks) {
    std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    std::erase_if(nodes, [&](Id<LirNode> id) { return replacements.find(id) != nullptr; });
    for (Id<LirNode> id : nodes) lirReplaceUsedValues(module, id, resolve);
  }
}

/// Uses of saved values read what reaches them.
void repairUses(Rewriter& state) {
  LowIrModule& module = state.module;
  Set<Id<LirNode>> saved;
  for (const SuspendPoint& point : state.points) {
    for (Id<LirNode> value : point.saved) saved.add(value);
  }
  for (Id<LirBlock> block : state.function.blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    for (Id<LirNode> id : nodes) {
      if (saved.contains(id)) state.definitions.add(id, block);
    }
    for (Id<LirBlock> successor : lirSuccessors(module, module.nodes[nodes.back()])) {
      std::vector<Id<LirBlock>>& before = state.predecessors[successor];
      if (std::ranges::find(before, block) == before.end()) before.push_back(block);
    }
  }
  for (Id<LirBlock> block : state.function.blocks) {
    std::vector<Id<LirNode>> nodes = module.blocks[block].nodes;  // new phis need no repair
    for (Id<LirNode> id : nodes) {
      const LirNode& node = module.nodes[id];
      if (node.kind == LirOpKind::Phi) {
        for (int32_t i = 0; i < node.operands.count; i++) {
          Id<LirNode> value = lirOperand(module, node, i);
          if (!saved.contains(value)) continue;
          Id<LirNode> other = readValue(state, value, lirBlocks(module, node)[size_t(i)]);
          lirOperands(module, module.nodes[id])[size_t(i)] = other;
        }
      } else {
        lirReplaceUsedValues(module, id, [&](Id<LirNode> value) {
          return saved.contains(value) ? readValue(state, value, block) : value;
        });
      }
    }
  }
  removeTrivialPhis(state);
}

void rewriteFunction(LowIrModule& module, Id<LirFunction> id,
                     const SideColumn<LirFunction, bool>& suspends) {
  Rewriter state{module, id, module.functions[id], suspends};
  module.currentFunction = id;
  std::vector<Id<LirBlock>> blocks = state.function.blocks;
  makeEntry(state);
  splitAtCalls(state, blocks);
  findSavedValues(state);
  saveValues(state);
  findLoopsAroundCalls(state);
  leadBack(state);
  restoreValues(state);
  repairUses(state);
}

}  // namespace

void rewriteSuspendingFunctions(LowIrModule& module) {
  if (!module.unwindBlock) return;
  SideColumn<LirFunction, bool> suspends = findSuspendingFunctions(module);
  for (Id<LirFunction> id : module.functions.ids()) {
    if (suspends[id] && !module.functions[id].blocks.empty()) rewriteFunction(module, id, suspends);
  }
}

}  // namespace rung
