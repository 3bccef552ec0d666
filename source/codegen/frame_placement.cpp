#include <algorithm>

#include "codegen/function_plan.h"

namespace rung {
namespace {

bool contains(const std::vector<int>& numbers, int number) {
  return std::ranges::find(numbers, number) != numbers.end();
}

/// Whether the value stands in the frame, or in a register that the frame keeps for the caller.
/// Slots above the frame are always there.
bool isPlacedInFrame(const FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  ValueLocation location = plan.locations[id];
  if (location.kind == LocationKind::Register) {
    const RegisterLists& registers = plan.machine.registers;
    return contains(isFloatNode(node) ? registers.savedFloats : registers.savedIntegers,
                    location.data);
  }
  return location.kind == LocationKind::Slot && location.data < 0;
}

bool readsFrame(const FunctionPlan& plan, const LirNode& node) {
  auto isInFrame = [&plan](Id<LirNode> value, const auto& self) -> bool {
    return isPlacedInFrame(plan, value) || plan.locations[value].kind == LocationKind::StackObject ||
           std::ranges::any_of(plan.allocator.ties[value],
                               [&](Id<LirNode> tied) { return tied && self(tied, self); });
  };
  for (Id<LirNode> value : lirUsedValues(plan.module, node)) {
    if (isInFrame(value, isInFrame)) return true;
  }
  return false;
}

bool worksWithoutFrame(const LirNode& intrinsic) {
  switch (intrinsicKind(intrinsic)) {
    case LirIntrinsicKind::FrameAddress:
    case LirIntrinsicKind::StackAddress:
    case LirIntrinsicKind::SystemCall:
    case LirIntrinsicKind::SetThreadBlock:
    case LirIntrinsicKind::EnterThreadBlock:
    case LirIntrinsicKind::LeaveThreadBlock: return false;
    case LirIntrinsicKind::SquareRoot:
    case LirIntrinsicKind::Floor:
    case LirIntrinsicKind::Ceiling:
    case LirIntrinsicKind::Truncate:
    case LirIntrinsicKind::Trap:
    case LirIntrinsicKind::CopyMemory:
    case LirIntrinsicKind::MoveMemory:
    case LirIntrinsicKind::FillMemory:
    case LirIntrinsicKind::ReadThreadBlock:
    case LirIntrinsicKind::AtomicAdd:
    case LirIntrinsicKind::AtomicCompareAndSwap:
    case LirIntrinsicKind::MemoryFence: return true;
  }
  failCheck("unknown intrinsic");
}

/// Whether the call can have a frame for itself: making one takes time.
bool canFrameCall(const FunctionPlan& plan, size_t block, const LirNode& call) {
  return LirCallConvention(call.code) == LirCallConvention::Own &&
         call.operands.count <= int32_t(plan.machine.argumentRegisters.size()) &&
         plan.shape.rarity[block] > plan.shape.loopDepth[block];
}

/// Whether the call itself, made in this block, takes the frame of the function.
bool needsFrame(const FunctionPlan& plan, size_t block, Id<LirNode> call) {
  return !canReturnByJump(plan, call) && !canFrameCall(plan, block, plan.at(call));
}

/// Given the locations of the values.
bool needsFrame(FunctionPlan& plan, size_t block) {
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[plan.blocks()[block]].nodes;
  for (size_t i = 0; i < nodes.size(); i++) {
    plan.nextNode = i + 1 < nodes.size() ? nodes[i + 1] : Id<LirNode>{};
    const LirNode& node = plan.at(nodes[i]);
    if (isPlacedInFrame(plan, nodes[i])) return true;
    if (isCall(node.kind) && needsFrame(plan, block, nodes[i])) return true;
    if (node.kind == LirOpKind::Phi || isLeftToUsers(plan, nodes[i])) continue;
    if (node.kind == LirOpKind::Intrinsic && !worksWithoutFrame(node)) return true;
    if (readsFrame(plan, node)) return true;
  }
  return false;
}

/// The blocks that run with the frame.
struct FramePlacement {
  FunctionPlan& plan;
  BlockEdges predecessors = reversedEdges(plan.shape.successors);
  std::vector<uint8_t> isFramed = std::vector<uint8_t>(plan.blocks().size());
  std::vector<int> added{};

  void add(int block) {
    if (!std::exchange(isFramed[size_t(block)], uint8_t(1))) added.push_back(block);
  }
};

/// The phis of the block are written on the ways there.
bool hasFramedPhi(const FunctionPlan& plan, Id<LirBlock> block) {
  return std::ranges::any_of(lirBlockPhis(plan.module, block),
                             [&plan](Id<LirNode> phi) { return isPlacedInFrame(plan, phi); });
}

/// What comes behind a block with the frame has one, too, and then all ways there. Only the ends of
/// the function can do without: the frame is removed before.
void spreadFrame(FramePlacement& placement) {
  const FunctionPlan& plan = placement.plan;
  while (!placement.added.empty()) {
    int block = placement.added.back();
    placement.added.pop_back();
    const std::vector<int>& successors = plan.shape.successors[size_t(block)];
    bool hasTable = plan.at(plan.module.blocks[plan.blocks()[size_t(block)]].nodes.back()).kind ==
                    LirOpKind::Switch;
    for (int successor : successors) {
      bool isEnd = plan.shape.successors[size_t(successor)].empty();
      if (isEnd && !hasTable && !placement.isFramed[size_t(successor)]) continue;
      placement.add(successor);
      for (int before : placement.predecessors[size_t(successor)]) placement.add(before);
    }
  }
  for (size_t block = 0; block < placement.isFramed.size(); block++) {
    const std::vector<int>& before = placement.predecessors[block];
    placement.isFramed[block] |= !before.empty() && std::ranges::all_of(before, [&](int from) {
      return placement.isFramed[size_t(from)] != 0;
    });
  }
}

bool returns(const FunctionPlan& plan, size_t block) {
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[plan.blocks()[block]].nodes;
  return !nodes.empty() && plan.at(nodes.back()).kind == LirOpKind::Return;
}

// --- Values that live on where the frame starts ---

/// What the function has computed before it makes a frame moves into other registers there when it
/// has to survive a call. Those of the caller then need no saving before.
struct ValueMoves {
  FramePlacement placement;
  std::vector<int> starts = std::vector<int>(placement.isFramed.size(), -1);  // of the frame, by block
  std::vector<uint8_t> isBehindCall = std::vector<uint8_t>(placement.isFramed.size());
  Set<Id<LirNode>> early{};  // values
  std::vector<Map<Id<LirNode>, Id<LirNode>>> moved{};  // by start
};

/// Before there are any locations.
bool makesFrame(FunctionPlan& plan, size_t block) {
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[plan.blocks()[block]].nodes;
  for (size_t i = 0; i < nodes.size(); i++) {
    plan.nextNode = i + 1 < nodes.size() ? nodes[i + 1] : Id<LirNode>{};
    const LirNode& node = plan.at(nodes[i]);
    if (isCall(node.kind) && needsFrame(plan, block, nodes[i])) return true;
    if (node.kind == LirOpKind::Intrinsic && !worksWithoutFrame(node)) return true;
    for (Id<LirNode> value : lirUsedValues(plan.module, node)) {
      if (plan.at(value).kind == LirOpKind::StackSlot) return true;
    }
  }
  return false;
}

std::span<const Id<LirNode>> nodesOf(const FunctionPlan& plan, int block) {
  return plan.module.blocks[plan.blocks()[size_t(block)]].nodes;
}

/// False when a block can be reached from two places where the frame starts.
bool findStarts(ValueMoves& moves) {
  const FramePlacement& placement = moves.placement;
  const BlockEdges& successors = placement.plan.shape.successors;
  std::vector<int> waiting;
  for (int block = 0; block < int(successors.size()); block++) {
    if (!placement.isFramed[size_t(block)] ||
        placement.isFramed[size_t(placement.predecessors[size_t(block)][0])]) {
      continue;
    }
    moves.starts[size_t(block)] = block;
    waiting.push_back(block);
    while (!waiting.empty()) {
      int from = waiting.back();
      waiting.pop_back();
      for (int successor : successors[size_t(from)]) {
        if (!placement.isFramed[size_t(successor)]) continue;
        int& start = moves.starts[size_t(successor)];
        if (start >= 0 && start != block) return false;
        if (start < 0) waiting.push_back(successor);
        start = block;
      }
    }
  }
  return true;
}

bool hasCall(FunctionPlan& plan, size_t block) {
  std::span<const Id<LirNode>> nodes = nodesOf(plan, int(block));
  for (size_t i = 0; i < nodes.size(); i++) {
    plan.nextNode = i + 1 < nodes.size() ? nodes[i + 1] : Id<LirNode>{};
    if (isCall(plan.at(nodes[i]).kind) && needsFrame(plan, block, nodes[i])) return true;
  }
  return false;
}

void findBlocksBehindCalls(ValueMoves& moves) {
  FunctionPlan& plan = moves.placement.plan;
  std::vector<int> waiting;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    if (moves.placement.isFramed[block] && hasCall(plan, block)) waiting.push_back(int(block));
  }
  while (!waiting.empty()) {
    int block = waiting.back();
    waiting.pop_back();
    for (int successor : plan.shape.successors[size_t(block)]) {
      if (!std::exchange(moves.isBehindCall[size_t(successor)], uint8_t(1))) {
        waiting.push_back(successor);
      }
    }
  }
}

/// Calls `use` with each value that a block with the frame reads: the block, the value, and whether
/// a call lies between the start of the frame and there.
template <typename Use>
void forEachFramedRead(ValueMoves& moves, Use use) {
  FunctionPlan& plan = moves.placement.plan;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    bool isFramed = moves.placement.isFramed[block] != 0;
    bool isBehindCall = moves.isBehindCall[block] != 0;
    std::span<const Id<LirNode>> nodes = nodesOf(plan, int(block));
    for (size_t i = 0; i < nodes.size(); i++) {
      const LirNode& node = plan.at(nodes[i]);
      if (node.kind == LirOpKind::Phi) continue;
      for (Id<LirNode> value : lirUsedValues(plan.module, node)) {
        use(int(block), nodes[i], value, isBehindCall);
      }
      plan.nextNode = i + 1 < nodes.size() ? nodes[i + 1] : Id<LirNode>{};
      if (isFramed && isCall(node.kind)) isBehindCall |= needsFrame(plan, block, nodes[i]);
    }
    for (int successor : plan.shape.successors[block]) {
      for (Id<LirNode> phi : lirBlockPhis(plan.module, plan.blocks()[size_t(successor)])) {
        use(int(block), phi, lirPhiValueFor(plan.module, plan.at(phi), plan.blocks()[block]),
            isBehindCall);
      }
    }
  }
}

/// Sums of a value and a constant cost users nothing, as long as they can be computed anew.
bool isDistance(const FunctionPlan& plan, const LirNode& node) {
  return (node.kind == LirOpKind::Offset || node.kind == LirOpKind::Add) &&
         plan.at(node.b).kind == LirOpKind::IntConstant;
}

Id<LirNode> copyInto(ValueMoves& moves, int start, Id<LirNode> value,
                     std::vector<Id<LirNode>>& copies) {
  LowIrModule& module = moves.placement.plan.module;
  if (!moves.early.contains(value)) return value;
  const Id<LirNode>* known = moves.moved[size_t(start)].find(value);
  if (known != nullptr && *known) return *known;
  const LirNode& node = module.nodes[value];
  Id<LirNode> copy{};
  if (isDistance(moves.placement.plan, node)) {
    Id<LirNode> base = copyInto(moves, start, node.a, copies);
    copy = lirAppendNode(module, module.nodes[value].kind, module.nodes[value].type, base, module.nodes[value].b);
  } else {
    copy = lirAppendNode(module, LirOpKind::BitCast, node.type, value);
  }
  moves.moved[size_t(start)][value] = copy;
  copies.push_back(copy);
  return copy;
}

}  // namespace

void moveValuesIntoFrame(FunctionPlan& plan) {
  plan.allocator.frames.clear();
  if (plan.machine.registers.scratchIntegers.empty() || plan.frame.usesPlatformConvention) return;
  if (getenv("NOSPLIT")) return;
  ValueMoves moves{{plan}};
  FramePlacement& placement = moves.placement;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    if (makesFrame(plan, block)) placement.add(int(block));
  }
  auto note = [&] { for (size_t b = 0; b < placement.isFramed.size(); b++) plan.allocator.frames.push_back(!placement.isFramed[b] ? BlockFrame::None : !placement.isFramed[placement.predecessors[b][0]] ? BlockFrame::Starts : BlockFrame::Made); };
  if (placement.added.empty()) return note();
  bool dbg = getenv("DBG");
  auto say = [&](const char* what) { if (dbg) fprintf(stderr, "SPLIT %s %s\n", what, std::string(plan.module.functions[plan.function].linkName.view()).c_str()); };
  spreadFrame(placement);
  if (placement.isFramed[0]) return say("entry");
  bool returnsEarly = false;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    returnsEarly |= !placement.isFramed[block] && returns(plan, block);
  }
  if (!returnsEarly) return say("noreturn");
  if (!findStarts(moves)) return say("conflict");
  findBlocksBehindCalls(moves);
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    bool isStart = moves.starts[block] == int(block);
    if ((placement.isFramed[block] && !isStart) || plan.shape.successors[block].empty()) continue;
    for (Id<LirNode> id : nodesOf(plan, int(block))) {
      const LirNode& node = plan.at(id);
      if (isStart && node.kind != LirOpKind::Phi) break;
      if (hasValue(node) && !isConstant(node.kind) && node.kind != LirOpKind::StackSlot) {
        moves.early.add(id);
      }
    }
  }
  bool isPossible = true; const LowIrModule& module0 = plan.module;
  moves.moved.resize(plan.blocks().size());
  std::vector<Set<Id<LirNode>>> taken(plan.blocks().size());
  forEachFramedRead(moves, [&](int block, Id<LirNode>, Id<LirNode> value, bool isBehindCall) {
    if (moves.starts[size_t(block)] >= 0 && moves.early.contains(value) && !isDistance(plan, plan.at(value))) taken[size_t(moves.starts[size_t(block)])].add(value);
    if (!isBehindCall || !moves.early.contains(value)) return;
    int start = moves.starts[size_t(block)];
    if (start < 0) {
      isPossible = false;
    } else if (moves.moved[size_t(start)].find(value) == nullptr) {
      moves.moved[size_t(start)].add(value, Id<LirNode>{});
    }
  });
  if (!isPossible) { if (dbg) for (size_t b = 0; b < plan.blocks().size(); b++) { fprintf(stderr, "B%d id%d framed%d behind%d start%d rar%d:", int(b), plan.blocks()[b].index, placement.isFramed[b], moves.isBehindCall[b], moves.starts[b], plan.shape.rarity[b]); for (auto id : nodesOf(plan, int(b))) { auto& n = plan.at(id); fprintf(stderr, " %d=k%d(%d,%d", id.index, int(n.kind), n.a.index, n.b.index); for (auto o : lirOperands(module0, n)) fprintf(stderr, ",%d", o.index); fprintf(stderr, ")"); } fprintf(stderr, " ->"); for (int s : plan.shape.successors[b]) fprintf(stderr, " %d", s); fprintf(stderr, "\n"); } return say("end"); }
  size_t room = plan.machine.registers.scratchIntegers.size() + plan.machine.registers.guardedIntegers.size();
  for (auto& set : taken) if (size_t(set.size()) > room) return say("pressure");
  say("yes");
  note();
  LowIrModule& module = plan.module;
  std::vector<std::vector<Id<LirNode>>> copies(plan.blocks().size());
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    std::vector<Id<LirNode>> values;
    for (const auto& entry : moves.moved[block]) values.push_back(entry.key);
    for (Id<LirNode> value : values) copyInto(moves, int(block), value, copies[block]);
  }
  forEachFramedRead(moves, [&](int block, Id<LirNode> user, Id<LirNode> value, bool) {
    int start = moves.starts[size_t(block)];
    if (start < 0) return;
    const Id<LirNode>* copy = moves.moved[size_t(start)].find(value);
    if (copy == nullptr) return;
    LirNode& node = module.nodes[user];
    if (node.kind != LirOpKind::Phi) {
      lirReplaceUsedValues(module, user, [&](Id<LirNode> used) { return used == value ? *copy : used; });
      return;
    }
    std::span<const Id<LirBlock>> ways = lirBlocks(module, node);
    lirOperands(module, node)[size_t(std::ranges::find(ways, plan.blocks()[size_t(block)]) - ways.begin())] = *copy;
  });
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    std::vector<Id<LirNode>>& nodes = module.blocks[plan.blocks()[block]].nodes;
    auto place = ptrdiff_t(lirBlockPhis(module, plan.blocks()[block]).size());
    nodes.insert(nodes.begin() + place, copies[block].begin(), copies[block].end());
  }
}

void placeFrame(FunctionPlan& plan, bool mayBeLate) {
  const std::vector<Id<LirBlock>>& blocks = plan.blocks();
  plan.frames.growTo(plan.module.blocks.size(), BlockFrame::Made);
  for (Id<LirBlock> block : blocks) plan.frames[block] = BlockFrame::Made;
  constexpr int32_t largestLateFrame = 4000;  // it needs no look at the pages of the stack
  if (!mayBeLate || plan.frame.usesPlatformConvention || plan.frame.size > largestLateFrame) return;
  if (needsFrame(plan, 0)) return;
  FramePlacement placement{plan};
  for (size_t block = 0; block < blocks.size(); block++) {
    if (needsFrame(plan, block)) placement.add(int(block));
    if (!hasFramedPhi(plan, blocks[block])) continue;
    for (int before : placement.predecessors[block]) placement.add(before);
  }
  spreadFrame(placement);
  if (placement.isFramed[0]) return;
  bool returnsEarly = false;
  for (size_t block = 0; block < blocks.size(); block++) {
    returnsEarly |= !placement.isFramed[block] && returns(plan, block);
  }
  bool isAnyFramed = std::ranges::count(placement.isFramed, 1) > 0;
  if (isAnyFramed && !returnsEarly) return;
  for (size_t block = 0; block < blocks.size(); block++) {
    const std::vector<int>& before = placement.predecessors[block];
    plan.frames[blocks[block]] = !placement.isFramed[block] ? BlockFrame::None
                                 : placement.isFramed[size_t(before[0])]
                                     ? BlockFrame::Made
                                     : BlockFrame::Starts;
  }
}

}  // namespace rung
