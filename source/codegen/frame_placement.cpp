#include <algorithm>

#include "codegen/function_plan.h"

// What returns before the function calls anything needs no frame: it starts only where a block
// needs it, perhaps at several places, and goes at the ends of the function.
namespace rung {
namespace {

using ValueCopies = Map<Id<LirNode>, Id<LirNode>>;

std::span<const Id<LirNode>> nodesOf(const FunctionPlan& plan, size_t block) {
  return plan.module.blocks[plan.blocks()[block]].nodes;
}

LirOpKind endOf(const FunctionPlan& plan, size_t block) {
  std::span<const Id<LirNode>> nodes = nodesOf(plan, block);
  return nodes.empty() ? LirOpKind::Unreachable : plan.at(nodes.back()).kind;
}

/// Calls `visit` with each node of the block while `nextNode` is the one behind it, until it
/// returns true. Whether it did.
template <typename Visit>
bool findNode(FunctionPlan& plan, size_t block, Visit visit) {
  std::span<const Id<LirNode>> nodes = nodesOf(plan, block);
  for (size_t i = 0; i < nodes.size(); i++) {
    plan.nextNode = i + 1 < nodes.size() ? nodes[i + 1] : Id<LirNode>{};
    if (visit(nodes[i])) return true;
  }
  return false;
}

// --- What needs a frame ---

/// Whether the call takes the frame of the function. Others make one for themselves, which takes
/// time: with `isFramed`, when the function has one in any case, they are rarer still.
bool takesFrame(const FunctionPlan& plan, size_t block, Id<LirNode> id, bool isFramed) {
  const LirNode& call = plan.at(id);
  if (!isCall(call.kind) || canReturnByJump(plan, id)) return false;
  return LirCallConvention(call.code) != LirCallConvention::Own ||
         call.operands.count > int32_t(plan.machine.argumentRegisters.size()) ||
         plan.shape.rarity[block] <= plan.shape.loopDepth[block] + int(isFramed);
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

/// Wherever its values will be.
bool needsFrame(const FunctionPlan& plan, size_t block, Id<LirNode> id, bool isFramed) {
  const LirNode& node = plan.at(id);
  if (takesFrame(plan, block, id, isFramed)) return true;
  if (node.kind == LirOpKind::Intrinsic && !worksWithoutFrame(node)) return true;
  for (Id<LirNode> value : lirUsedValues(plan.module, node)) {
    if (plan.at(value).kind == LirOpKind::StackSlot) return true;
  }
  return false;
}

/// Whether the value stands in the frame, or in a register that the frame keeps for the caller.
/// Slots above the frame are always there.
bool isInFrame(const FunctionPlan& plan, Id<LirNode> value) {
  ValueLocation location = plan.locations[value];
  if (location.kind == LocationKind::Slot) return location.data < 0 || !plan.machine.hasHomes;
  const RegisterLists& registers = plan.machine.registers;
  const std::vector<int>& saved =
      isFloatNode(plan.at(value)) ? registers.savedFloats : registers.savedIntegers;
  return location.kind == LocationKind::Register &&
         std::ranges::find(saved, location.data) != saved.end();
}

/// Whether the operation reads such a value, perhaps to compute one that is left to it.
bool readsFrame(const FunctionPlan& plan, const LirNode& node) {
  auto visit = [&plan](Id<LirNode> value, const auto& self) -> bool {
    return isInFrame(plan, value) || plan.locations[value].kind == LocationKind::StackObject ||
           std::ranges::any_of(plan.allocator.ties[value],
                               [&](Id<LirNode> tied) { return tied && self(tied, self); });
  };
  for (Id<LirNode> value : lirUsedValues(plan.module, node)) {
    if (visit(value, visit)) return true;
  }
  return false;
}

/// The phis of the block are written on the ways there.
bool hasPhiInFrame(const FunctionPlan& plan, size_t block) {
  return std::ranges::any_of(lirBlockPhis(plan.module, plan.blocks()[block]),
                             [&plan](Id<LirNode> phi) { return isInFrame(plan, phi); });
}

// --- Where it is ---

struct FramedBlocks {
  const BlockEdges& successors;
  BlockEdges predecessors = reversedEdges(successors);
  std::vector<uint8_t> isFramed = std::vector<uint8_t>(successors.size());
  std::vector<int> added{};

  void add(int block) {
    if (!std::exchange(isFramed[size_t(block)], uint8_t(1))) added.push_back(block);
  }
  bool isEnd(int block) const { return successors[size_t(block)].empty(); }
};

/// What comes behind a block with the frame has one, too, and so do all ways there. Only the ends
/// of the function can do without: the frame goes before.
void spreadFrame(const FunctionPlan& plan, FramedBlocks& blocks) {
  std::vector<uint8_t> isReached(blocks.successors.size());  // with the frame, so all ways have it
  while (!blocks.added.empty()) {
    int block = blocks.added.back();
    blocks.added.pop_back();
    bool hasTable = endOf(plan, size_t(block)) == LirOpKind::Switch;
    for (int successor : blocks.successors[size_t(block)]) {
      if (blocks.isEnd(successor) && !hasTable && !blocks.isFramed[size_t(successor)]) continue;
      if (std::exchange(isReached[size_t(successor)], uint8_t(1))) continue;
      blocks.add(successor);
      for (int before : blocks.predecessors[size_t(successor)]) blocks.add(before);
    }
  }
  for (size_t block = 0; block < blocks.successors.size(); block++) {
    const std::vector<int>& before = blocks.predecessors[block];
    blocks.isFramed[block] |= !before.empty() && std::ranges::all_of(before, [&](int from) {
      return blocks.isFramed[size_t(from)] != 0;
    });
  }
}

/// Given the blocks that need the frame. Empty when the function makes it at once, since there is
/// no early end.
std::vector<BlockFrame> findFrames(const FunctionPlan& plan, FramedBlocks& blocks) {
  bool hasFrame = !blocks.added.empty();
  spreadFrame(plan, blocks);
  bool endsEarly = false;
  std::vector<BlockFrame> frames;
  for (size_t block = 0; block < blocks.successors.size(); block++) {
    bool isFramed = blocks.isFramed[block] != 0;
    if (isFramed && block == 0) return {};
    endsEarly |= !isFramed && endOf(plan, block) == LirOpKind::Return;
    frames.push_back(!isFramed ? BlockFrame::None
                     : blocks.isFramed[size_t(blocks.predecessors[block][0])] != 0
                         ? BlockFrame::Made
                         : BlockFrame::Starts);
  }
  return hasFrame && !endsEarly ? std::vector<BlockFrame>{} : frames;
}

/// Whether a call takes the frame although that is made as late as possible.
bool hasFrequentCall(FunctionPlan& plan) {
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    if (findNode(plan, block, [&](Id<LirNode> id) { return takesFrame(plan, block, id, false); })) {
      return true;
    }
  }
  return false;
}

// --- Values that live on behind the start of the frame ---

struct FrameCrossings {
  FunctionPlan& plan;
  const std::vector<BlockFrame>& frames;
  bool isFramed = false;                                          // see `takesFrame`
  std::vector<int> starts = std::vector<int>(frames.size(), -1);  // of the frame, for each block
  std::vector<uint8_t> isBehindCall = std::vector<uint8_t>(frames.size());
  Set<Id<LirNode>> early{};              // values from before the frame
  std::vector<ValueCopies> copies{};     // by start
  std::vector<Set<Id<LirNode>>> read{};  // early values, by start
};

/// False when a block can be reached from two starts.
bool findStarts(FrameCrossings& crossings) {
  const BlockEdges& successors = crossings.plan.shape.successors;
  for (int start = 0; start < int(successors.size()); start++) {
    if (crossings.frames[size_t(start)] != BlockFrame::Starts) continue;
    crossings.starts[size_t(start)] = start;
    std::vector<int> waiting{start};
    while (!waiting.empty()) {
      int block = waiting.back();
      waiting.pop_back();
      for (int successor : successors[size_t(block)]) {
        int& known = crossings.starts[size_t(successor)];
        if (crossings.frames[size_t(successor)] == BlockFrame::None || known == start) continue;
        if (known >= 0) return false;
        known = start;
        waiting.push_back(successor);
      }
    }
  }
  return true;
}

void findBlocksBehindCalls(FrameCrossings& crossings) {
  FunctionPlan& plan = crossings.plan;
  std::vector<int> waiting;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    bool hasCall = crossings.starts[block] >= 0 && findNode(plan, block, [&](Id<LirNode> id) {
                     return takesFrame(plan, block, id, crossings.isFramed);
                   });
    if (hasCall) waiting.push_back(int(block));
  }
  while (!waiting.empty()) {
    int block = waiting.back();
    waiting.pop_back();
    for (int successor : plan.shape.successors[size_t(block)]) {
      if (std::exchange(crossings.isBehindCall[size_t(successor)], uint8_t(1))) continue;
      waiting.push_back(successor);
    }
  }
}

/// The ends of the function keep their values to themselves.
void findEarlyValues(FrameCrossings& crossings) {
  const FunctionPlan& plan = crossings.plan;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    BlockFrame frame = crossings.frames[block];
    if (frame == BlockFrame::Made || plan.shape.successors[block].empty()) continue;
    for (Id<LirNode> id : nodesOf(plan, block)) {
      const LirNode& node = plan.at(id);
      if (frame == BlockFrame::Starts && node.kind != LirOpKind::Phi) break;
      bool hasPlace = !isConstant(node.kind) && node.kind != LirOpKind::StackSlot;
      if (hasValue(node) && hasPlace) crossings.early.add(id);
    }
  }
}

/// Calls `use` with each early value that a block reads, for itself or for a phi behind it: the
/// block, the reader, the value, and whether a call lies between the start of the frame and there.
template <typename Use>
void forEachEarlyRead(FrameCrossings& crossings, Use use) {
  FunctionPlan& plan = crossings.plan;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    bool isBehindCall = crossings.isBehindCall[block] != 0;
    if (crossings.starts[block] < 0 && !isBehindCall) continue;
    auto read = [&](Id<LirNode> user, Id<LirNode> value) {
      if (value && crossings.early.contains(value)) use(int(block), user, value, isBehindCall);
    };
    findNode(plan, block, [&](Id<LirNode> id) {
      if (plan.at(id).kind == LirOpKind::Phi) return false;
      for (Id<LirNode> value : lirUsedValues(plan.module, plan.at(id))) read(id, value);
      isBehindCall |= takesFrame(plan, block, id, crossings.isFramed);
      return false;
    });
    for (int successor : plan.shape.successors[block]) {
      for (Id<LirNode> phi : lirBlockPhis(plan.module, plan.blocks()[size_t(successor)])) {
        read(phi, lirPhiValueFor(plan.module, plan.at(phi), plan.blocks()[block]));
      }
    }
  }
}

/// Whether users compute the value themselves, as part of an address.
bool isDistance(const FunctionPlan& plan, const LirNode& node) {
  return (node.kind == LirOpKind::Offset || node.kind == LirOpKind::Add) &&
         plan.at(node.b).kind == LirOpKind::IntConstant;
}

/// Finds what has to survive a call. False when that cannot get another register, or when there are
/// too many values for those that need no frame.
bool findCopiedValues(FrameCrossings& crossings) {
  const FunctionPlan& plan = crossings.plan;
  const RegisterLists& registers = plan.machine.registers;
  size_t most = registers.scratchIntegers.size() + registers.guardedIntegers.size();
  crossings.copies.resize(plan.blocks().size());
  crossings.read.resize(plan.blocks().size());
  bool isPossible = true;
  forEachEarlyRead(crossings, [&](int block, Id<LirNode>, Id<LirNode> value, bool isBehindCall) {
    int start = crossings.starts[size_t(block)];
    if (start < 0) {
      isPossible = false;
      return;
    }
    Set<Id<LirNode>>& read = crossings.read[size_t(start)];
    if (!isDistance(plan, plan.at(value))) read.add(value);
    isPossible &= size_t(read.size()) <= most;
    ValueCopies& copies = crossings.copies[size_t(start)];
    if (isBehindCall && copies.find(value) == nullptr) copies.add(value, {});
  });
  return isPossible;
}

/// Makes a copy of the value for the blocks behind the start, unless there is one.
Id<LirNode> copyOf(FrameCrossings& crossings, int start, Id<LirNode> value,
                   std::vector<Id<LirNode>>& made) {
  LowIrModule& module = crossings.plan.module;
  ValueCopies& copies = crossings.copies[size_t(start)];
  const Id<LirNode>* known = copies.find(value);
  if (known != nullptr && *known) return *known;
  LirNode node = module.nodes[value];
  bool isFarther =
      crossings.early.contains(node.a) && !isDistance(crossings.plan, module.nodes[node.a]);
  Id<LirNode> copy = isFarther && isDistance(crossings.plan, node)
                         ? lirAppendNode(module, node.kind, node.type,
                                         copyOf(crossings, start, node.a, made), node.b)
                         : lirAppendNode(module, LirOpKind::BitCast, node.type, value);
  made.push_back(copy);
  copies[value] = copy;
  return copy;
}

void replaceRead(LowIrModule& module, Id<LirBlock> block, Id<LirNode> user, Id<LirNode> value,
                 Id<LirNode> copy) {
  const LirNode& node = module.nodes[user];
  if (node.kind != LirOpKind::Phi) {
    return lirReplaceUsedValues(module, user,
                                [&](Id<LirNode> used) { return used == value ? copy : used; });
  }
  std::span<const Id<LirBlock>> ways = lirBlocks(module, node);
  lirOperands(module, node)[size_t(std::ranges::find(ways, block) - ways.begin())] = copy;
}

void copyValues(FrameCrossings& crossings) {
  FunctionPlan& plan = crossings.plan;
  std::vector<std::vector<Id<LirNode>>> made(plan.blocks().size());
  for (size_t start = 0; start < made.size(); start++) {
    std::vector<Id<LirNode>> values;
    for (const auto& entry : crossings.copies[start]) values.push_back(entry.key);
    for (Id<LirNode> value : values) copyOf(crossings, int(start), value, made[start]);
  }
  forEachEarlyRead(crossings, [&](int block, Id<LirNode> user, Id<LirNode> value, bool) {
    const ValueCopies& copies = crossings.copies[size_t(crossings.starts[size_t(block)])];
    const Id<LirNode>* copy = copies.find(value);
    if (copy != nullptr) {
      replaceRead(plan.module, plan.blocks()[size_t(block)], user, value, *copy);
    }
  });
  for (size_t start = 0; start < made.size(); start++) {
    Id<LirBlock> block = plan.blocks()[start];
    auto place = ptrdiff_t(lirBlockPhis(plan.module, block).size());
    std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
    nodes.insert(nodes.begin() + place, made[start].begin(), made[start].end());
  }
}

}  // namespace

void separateEarlyValues(FunctionPlan& plan) {
  plan.allocator.frames.clear();
  if (plan.machine.registers.scratchIntegers.empty() || plan.frame.usesPlatformConvention) return;
  bool isFramed = hasFrequentCall(plan);
  FramedBlocks blocks{plan.shape.successors};
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    bool isNeeded = findNode(plan, block,
                             [&](Id<LirNode> id) { return needsFrame(plan, block, id, isFramed); });
    if (isNeeded) blocks.add(int(block));
  }
  std::vector<BlockFrame> frames = findFrames(plan, blocks);
  if (frames.empty()) return;
  if (std::ranges::count(frames, BlockFrame::Starts) > 0) {
    FrameCrossings crossings{plan, frames, isFramed};
    if (!findStarts(crossings)) return;
    findBlocksBehindCalls(crossings);
    findEarlyValues(crossings);
    if (!findCopiedValues(crossings)) return;
    copyValues(crossings);
  }
  plan.allocator.frames = std::move(frames);
}

bool onlySavesRegisters(FunctionPlan& plan) {
  const FunctionFrame& frame = plan.frame;
  if (frame.usesPlatformConvention || !frame.savedFloats.empty() || frame.hasObjects) return false;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    bool isLast = plan.shape.successors[block].empty();
    bool needsMore = findNode(plan, block, [&](Id<LirNode> id) {
      const LirNode& node = plan.at(id);
      LocationKind where = plan.locations[id].kind;
      bool isOnStack = node.kind == LirOpKind::Parameter && where != LocationKind::None &&
                       plan.parameterPlaces[size_t(node.immediate)].reg < 0;
      if (isOnStack || where == LocationKind::Slot) return true;
      if (node.kind == LirOpKind::Intrinsic) return !worksWithoutFrame(node);
      return isCall(node.kind) && !canReturnByJump(plan, id) &&
             (!isLast || takesFrame(plan, block, id, false));
    });
    if (needsMore) return false;
  }
  return true;
}

void placeFrame(FunctionPlan& plan, bool mayBeLate) {
  plan.frames.growTo(plan.module.blocks.size(), BlockFrame::Made);
  for (Id<LirBlock> block : plan.blocks()) plan.frames[block] = BlockFrame::Made;
  constexpr int32_t largestLateFrame = 4000;  // it needs no look at the pages of the stack
  if (!mayBeLate || plan.frame.usesPlatformConvention || plan.frame.size > largestLateFrame) return;
  bool isFramed = hasFrequentCall(plan);
  FramedBlocks blocks{plan.shape.successors};
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    bool isNeeded = findNode(plan, block, [&](Id<LirNode> id) {
      const LirNode& node = plan.at(id);
      if (isInFrame(plan, id)) return true;
      if (node.kind == LirOpKind::Phi || isLeftToUsers(plan, id)) return false;
      return needsFrame(plan, block, id, isFramed) || readsFrame(plan, node);
    });
    if (isNeeded) blocks.add(int(block));
    if (!hasPhiInFrame(plan, block)) continue;
    for (int before : blocks.predecessors[block]) blocks.add(before);
  }
  std::vector<BlockFrame> frames = findFrames(plan, blocks);
  for (size_t block = 0; block < frames.size(); block++) {
    plan.frames[plan.blocks()[block]] = frames[block];
  }
}

}  // namespace rung
