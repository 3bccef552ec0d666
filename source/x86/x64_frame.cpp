#include <algorithm>

#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr int maximumSharedSlots = 512;

/// Integers first, then floats, by their numbers in either bank.
const RegisterLists allRegisters{
    .savedIntegers = {r15, r14, r13, r12, rdi, rsi, rbx},
    .savedFloats = {15, 14, 13, 12, 11, 10, 9, 8, 7, 6},
    .scratchIntegers = {r9, r8},
    .scratchFloats = {5, 4},
};

constexpr int32_t alignDown(int32_t value, int32_t alignment) { return value & -alignment; }

template <typename Visit>
void forEachNode(const X64Generator& generator, Visit visit) {
  for (Id<LirBlock> block : generator.module.functions[generator.function].blocks) {
    for (Id<LirNode> node : generator.module.blocks[block].nodes) visit(node);
  }
}

void countUses(X64Generator& generator) {
  Column<LirNode, X64Uses>& uses = generator.uses;
  forEachNode(generator, [&](Id<LirNode> id) { uses[id] = {}; });
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    for (Id<LirNode> value : lirUsedValues(generator.module, node)) uses[value].count++;
    for (Id<LirNode> value : lirOperands(generator.module, node)) uses[value].isPlain = true;
    bool readsAddress = node.kind == LirOpKind::Load;
    bool writesAddress = node.kind == LirOpKind::Store;
    if (node.a && !readsAddress) uses[node.a].isPlain = true;
    if (node.b && !writesAddress) uses[node.b].isPlain = true;
    if (node.c) uses[node.c].isPlain = true;
  });
}

/// The exponent when the node multiplies by 2, 4 or 8; else 0.
int scaleOf(const X64Generator& generator, const LirNode& node) {
  if (!node.b || generator.at(node.b).kind != LirOpKind::IntConstant) return 0;
  int64_t value = generator.at(node.b).immediate;
  if (node.kind == LirOpKind::ShiftLeft && value >= 1 && value <= 3) return int(value);
  if (node.kind != LirOpKind::Multiply) return 0;
  return value == 2 ? 1 : value == 4 ? 2 : value == 8 ? 3 : 0;
}

/// Lets loads and stores compute the address themselves.
void foldAddress(X64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  X64Uses uses = generator.uses[id];
  if (uses.isPlain || uses.count == 0) return;
  X64Location& location = generator.locations[id];
  if (isImmediate(generator, node.b)) {
    location = {X64LocationKind::Address};
    generator.allocator.ties[id] = {node.a, {}};
    return;
  }
  if (uses.count != 1) return;
  const LirNode& index = generator.at(node.b);
  bool foldsScale = scaleOf(generator, index) > 0 && generator.uses[node.b].count == 1 &&
                    index.type == LirValueType::Int64;
  location = {X64LocationKind::Address, foldsScale ? scaleOf(generator, index) : 0};
  generator.allocator.ties[id] = {node.a, foldsScale ? index.a : node.b};
  if (foldsScale) generator.locations[node.b] = {};
}

/// Lets the only user of a compare make it, when it needs nothing but its condition.
void foldCompare(X64Generator& generator, Id<LirNode> compare) {
  const LirNode& node = generator.at(compare);
  bool isOrdered =
      node.kind == LirOpKind::FloatCompare && compareCode(node) >= LirCompareCode::FloatLess;
  if (generator.uses[compare].count != 1 || (node.kind != LirOpKind::IntCompare && !isOrdered))
    return;
  generator.locations[compare] = {X64LocationKind::Flags};
  generator.allocator.ties[compare] = {node.a, node.b};
}

bool mayTouchMemory(LirOpKind kind) {
  return kind == LirOpKind::Store || kind == LirOpKind::Copy || kind == LirOpKind::Fill ||
         kind == LirOpKind::Intrinsic || isCall(kind);
}

/// Turns "load, add a constant, store to the same place" into one instruction: the load and the sum
/// get no location.
void foldMemorySums(X64Generator& generator, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = generator.module.blocks[block].nodes;
  for (size_t i = 2; i < nodes.size(); i++) {
    const LirNode& store = generator.at(nodes[i]);
    if (store.kind != LirOpKind::Store || isFloat(store.type)) continue;
    const LirNode& sum = generator.at(store.a);
    if (sum.kind != LirOpKind::Add || generator.uses[store.a].count != 1 ||
        sum.type != store.type || !isImmediate(generator, sum.b)) {
      continue;
    }
    const LirNode& load = generator.at(sum.a);
    if (load.kind != LirOpKind::Load || generator.uses[sum.a].count != 1 || load.a != store.b ||
        load.type != store.type) {
      continue;
    }
    size_t between = i;
    while (between > 0 && nodes[between - 1] != sum.a &&
           !mayTouchMemory(generator.at(nodes[between - 1]).kind)) {
      between--;
    }
    if (between == 0 || nodes[between - 1] != sum.a) continue;
    generator.locations[sum.a] = generator.locations[store.a] = {};
  }
}

/// The first decision for each value; `Slot` stands for "anywhere".
X64Location firstLocation(const LirNode& node, int32_t uses) {
  switch (node.kind) {
    case LirOpKind::Parameter: return {uses > 0 ? X64LocationKind::Slot : X64LocationKind::None};
    case LirOpKind::IntConstant:
    case LirOpKind::FloatConstant:
    case LirOpKind::SymbolAddress: return {X64LocationKind::Constant};
    case LirOpKind::StackSlot: return {X64LocationKind::StackObject};
    default: return {hasValue(node) ? X64LocationKind::Slot : X64LocationKind::None};
  }
}

void decideLocations(X64Generator& generator) {
  countUses(generator);
  forEachNode(generator, [&](Id<LirNode> id) {
    generator.locations[id] = firstLocation(generator.at(id), generator.uses[id].count);
    generator.allocator.ties[id] = {};
  });
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    bool isWordSum = node.kind == LirOpKind::Add && node.type == LirValueType::Int64;
    if (node.kind == LirOpKind::Offset || isWordSum) foldAddress(generator, id);
    if (node.kind == LirOpKind::ConditionalBranch || node.kind == LirOpKind::Select) {
      foldCompare(generator, node.a);
    }
  });
  for (Id<LirBlock> block : generator.module.functions[generator.function].blocks) {
    foldMemorySums(generator, block);
  }
}

void saveRegister(X64Frame& frame, int number, bool isFloat) {
  if (isFloat) {
    if (number < 6) return;
    auto same = [number](const SavedRegister& saved) { return saved.number == number; };
    if (std::none_of(frame.savedFloats.begin(), frame.savedFloats.end(), same)) {
      frame.savedFloats.push_back({.number = number});
    }
  } else if (number != r8 && number != r9 &&
             std::find(frame.pushed.begin(), frame.pushed.end(), number) == frame.pushed.end()) {
    frame.pushed.push_back(number);
  }
}

/// Gives the values registers; returns those that got none.
std::vector<Id<LirNode>> assignRegisters(X64Generator& generator) {
  std::vector<Id<LirNode>> candidates;
  forEachNode(generator, [&](Id<LirNode> id) {
    if (generator.locations[id].kind != X64LocationKind::Slot) return;
    candidates.push_back(id);
    const LirNode& node = generator.at(id);
    bool staysInPlace = node.kind == LirOpKind::Parameter && !isFloatNode(node) &&
                        !generator.frame.usesPlatformConvention &&
                        (node.immediate == 2 || node.immediate == 3);
    generator.allocator.preferredRegisters[id] =
        int8_t(staysInPlace ? x64ArgumentRegisters[node.immediate] : noRegister);
  });
  RegisterLists registers = allRegisters;
  if (generator.keepsBlockInRegister()) {
    registers.savedIntegers.erase(registers.savedIntegers.begin());
  }
  std::vector<int> result = allocateRegisters(generator.allocator, generator.function,
                                              generator.shape, candidates, registers);
  std::vector<Id<LirNode>> left;
  for (size_t i = 0; i < candidates.size(); i++) {
    if (result[i] == noRegister) {
      left.push_back(candidates[i]);
      continue;
    }
    generator.locations[candidates[i]] = {X64LocationKind::Register, result[i]};
    saveRegister(generator.frame, result[i], isFloatNode(generator.at(candidates[i])));
  }
  return left;
}

/// Puts the values into slots, which they share when their lives do not overlap. Returns the new
/// end of the frame.
int32_t assignSlots(X64Generator& generator, std::vector<Id<LirNode>> values, int32_t end) {
  // Parameters have a slot above the frame.
  std::erase_if(values, [&generator](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    if (node.kind != LirOpKind::Parameter || generator.frame.usesPlatformConvention) return false;
    generator.locations[id].data = int32_t(16 + 8 * node.immediate);
    return true;
  });
  if (values.empty()) return end;
  RegisterLists slots;
  for (int i = 0; i < std::min(int(values.size()), maximumSharedSlots); i++) {
    slots.savedIntegers.push_back(i);
  }
  generator.allocator.singleClass = true;
  for (Id<LirNode> value : values) generator.allocator.preferredRegisters[value] = noRegister;
  std::vector<int> result =
      allocateRegisters(generator.allocator, generator.function, generator.shape, values, slots);
  generator.allocator.singleClass = false;
  int count = 0;
  for (int slot : result) count = std::max(count, slot + 1);
  for (size_t i = 0; i < values.size(); i++) {
    int slot = result[i] == noRegister ? count++ : result[i];
    generator.locations[values[i]].data = end - 8 * (slot + 1);
  }
  return end - 8 * count;
}

}  // namespace

bool isImmediate(const X64Generator& generator, Id<LirNode> value) {
  return value && generator.at(value).kind == LirOpKind::IntConstant &&
         fitsInt32(generator.at(value).immediate);
}

void planFrameX64(X64Generator& generator) {
  const LirFunction& function = generator.module.functions[generator.function];
  X64Frame& frame = generator.frame = {};
  frame.usesPlatformConvention =
      !generator.isWindows() && function.convention != LirCallConvention::Own;
  int32_t nodeCount = generator.module.nodes.size();
  generator.locations.growTo(nodeCount, {});
  generator.uses.growTo(nodeCount, {});
  growRegisterAllocator(generator.allocator);
  decideLocations(generator);
  std::vector<Id<LirNode>> spilled = assignRegisters(generator);
  if (frame.usesPlatformConvention && generator.keepsBlockInRegister()) {
    saveRegister(frame, r15, false);
  }

  // Displacements are negative: `end` is where the frame ends so far.
  int32_t end = -int32_t(frame.pushed.size()) * 8;
  if (frame.usesPlatformConvention) {
    end -= int32_t(function.parameterTypes.size()) * 8;
    frame.platformParameters = end;
  }
  int32_t argumentBytes = 32;
  int32_t platformBytes = 0;
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    if (node.kind == LirOpKind::StackSlot) {
      end = alignDown(end - int32_t(node.immediate), std::max(node.code, 1));
      generator.locations[id].data = end;
    } else if (isCall(node.kind)) {
      frame.makesCalls = true;
      argumentBytes = std::max(argumentBytes, 8 * node.operands.count);
      platformBytes = std::max(platformBytes, platformAreaSize(node));
    }
  });
  end = assignSlots(generator, std::move(spilled), alignDown(end, 8));
  for (SavedRegister& saved : frame.savedFloats) {
    end = alignDown(end - 16, 16);
    saved.displacement = end;
  }
  end -= platformBytes;
  frame.platformArea = end;
  frame.size = -alignDown(end - argumentBytes, 16);
}

}  // namespace rung
