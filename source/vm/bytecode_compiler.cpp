/*
 * Turns the low-level IR of one function at a time into words of bytecode appended to a shared
 * code vector. Planning comes first: stack objects get offsets, uses are noted, each value gets a
 * state, and slots are assigned. Only then are instructions selected block by block, and jumps are
 * filled in once the blocks have their positions. The remaining functions emit constants and
 * answer questions about operands. Planning relies on some of these answers, so selection must
 * treat operands the same way, or it would look for a constant in a slot that was never filled.
 */
#include "vm/bytecode_compiler.h"

#include <algorithm>

#include "support/arithmetic.h"
#include "support/text.h"
#include "vm/program_image.h"

namespace rung {
namespace {

constexpr int scratchSlots = 3;
constexpr int64_t maximumSlots = 8191;
constexpr int maximumEntryConstants = 1000;  // each keeps its slot for the whole function

// Holds from -32768 to 32767, the values that survive the cast to 16 bits.
bool isSmallConstant(const LirNode& node) {
  return node.kind == LirOpKind::IntConstant && node.immediate == int16_t(node.immediate);
}

/// Gives every block its place and every stack object its offset.
void placeObjects(BytecodeCompiler& compiler, const LirFunction& function,
                  BytecodeFunction& result) {
  const LowIrModule& module = compiler.module;
  int32_t index = 0;
  int64_t top = 0;
  for (Id<LirBlock> block : function.blocks) {
    compiler.blocks[block] = {.index = index++};
    for (Id<LirNode> id : module.blocks[block].nodes) {
      const LirNode& node = module.nodes[id];
      if (node.kind != LirOpKind::StackSlot) continue;
      // An alignment of 0 counts as 1, which also avoids a division by zero. After an object of 5
      // bytes, one with alignment 8 starts at (5 + 7) / 8 * 8 = 8.
      int64_t alignment = std::max(node.code, 1);
      top = (top + alignment - 1) / alignment * alignment;
      compiler.values[id].objectOffset = int32_t(top);
      top += node.immediate;
    }
  }
  result.objectBytes = (top + 15) / 16 * 16;
}

// Adds what one user tells about its operands, so the flags are complete only after the whole
// function was visited.
void noteUses(BytecodeCompiler& compiler, const LirNode& node) {
  bool isPhi = node.kind == LirOpKind::Phi;
  int immediate = immediateOperand(compiler.module, node);
  int index = 0;
  for (Id<LirNode> value : lirUsedValues(compiler.module, node)) {
    uint8_t& uses = compiler.values[value].uses;
    // `UsedOnce` stays set when `UsedAgain` is added, so it means at least one use.
    uses |= uses & UsedOnce ? UsedAgain : UsedOnce;
    if (!isPhi && index != immediate) uses |= UsedFromSlot;
    // Operand 1 of a store is the address, operand 0 the stored value. Storing a pointer is
    // therefore a plain use and keeps its addition from being folded.
    bool isAddress = (node.kind == LirOpKind::Load && index == 0) ||
                     (node.kind == LirOpKind::Store && index == 1);
    if (!isAddress) uses |= UsedAsPlainValue;
    index++;
  }
}

// An integer constant needs a slot only if some instruction reads it from there; uses by phis
// alone do not count. An addition is folded when it is 8 bytes wide, adds a small constant and
// serves only as the address of loads and stores.
BytecodeValueState stateOf(const LowIrModule& module, const LirNode& node, uint8_t uses) {
  switch (node.kind) {
    case LirOpKind::IntConstant:
      return uses & UsedFromSlot ? BytecodeValueState::Computed : BytecodeValueState::Immediate;
    case LirOpKind::FloatConstant:
    case LirOpKind::SymbolAddress:
      return uses & UsedOnce ? BytecodeValueState::Computed : BytecodeValueState::Immediate;
    case LirOpKind::Add:
    case LirOpKind::Offset:
      return sizeOf(node.type) == 8 && isSmallConstant(module.nodes[node.b]) && uses & UsedOnce &&
                     !(uses & UsedAsPlainValue)
                 ? BytecodeValueState::FoldedAddress
                 : BytecodeValueState::Computed;
    default: return BytecodeValueState::Computed;
  }
}

/// Decides how the instructions get at each value. The constants that move to the start.
std::vector<Id<LirNode>> decideStates(BytecodeCompiler& compiler, const LirFunction& function,
                                      const FunctionShape& shape) {
  const LowIrModule& module = compiler.module;
  std::vector<Id<LirNode>> entryConstants;
  for (size_t block = 0; block < function.blocks.size(); block++) {
    for (Id<LirNode> id : module.blocks[function.blocks[block]].nodes) {
      const LirNode& node = module.nodes[id];
      BytecodeValue& value = compiler.values[id];
      value.state = stateOf(module, node, value.uses);
      // Constants in loops move to the start so that they are not loaded in each round. Beyond the
      // limit they stay where they are.
      if (value.state == BytecodeValueState::Computed && isConstant(node.kind) &&
          shape.loopDepth[block] > 0 && entryConstants.size() < maximumEntryConstants) {
        value.state = BytecodeValueState::EntryConstant;
        entryConstants.push_back(id);
      }
    }
  }
  return entryConstants;
}

/// Gives every value its place. The number of slots.
int64_t planValues(BytecodeCompiler& compiler, const FunctionShape& shape,
                   std::vector<Id<LirNode>>& entryConstants) {
  const LowIrModule& module = compiler.module;
  Id<LirFunction> id = compiler.currentFunction;
  const LirFunction& function = module.functions[id];
  beginRegisterAllocation(compiler.allocator, id);
  // Must come before `placeObjects`, which already writes offsets into the values.
  compiler.values.restart({});
  placeObjects(compiler, function, compiler.functions[id]);
  // Uses in all blocks are noted before a state is decided, since a later block may still need the
  // value in a slot.
  for (Id<LirBlock> block : function.blocks) {
    for (Id<LirNode> node : module.blocks[block].nodes) noteUses(compiler, module.nodes[node]);
  }
  entryConstants = decideStates(compiler, function, shape);
  return assignBytecodeSlots(compiler, shape);
}

}  // namespace

void loadConstant(BytecodeCompiler& compiler, Id<LirNode> id) {
  const LirNode& node = compiler.module.nodes[id];
  int64_t slot = slotOf(compiler, id);
  if (node.kind == LirOpKind::SymbolAddress) {
    emitBytecodeWord(compiler, BytecodeOpcode::Constant, slot);
    emitSymbolWord(compiler, node.symbol, false);
  } else {
    emitConstant(compiler, slot, node.immediate);
  }
}

// Does nothing for a function without blocks. Limits that are exceeded are reported, but the code
// is still emitted, so the caller has to look at `errors`.
void compileBytecodeFunction(BytecodeCompiler& compiler, Id<LirFunction> id) {
  const LowIrModule& module = compiler.module;
  const LirFunction& function = module.functions[id];
  BytecodeFunction& result = compiler.functions[id];
  if (function.blocks.empty()) return;
  // Set before the planning, which reads it, as does `reportBytecodeError`.
  compiler.currentFunction = id;
  FunctionShape shape = analyzeShape(module, id);
  std::vector<Id<LirNode>> entryConstants;
  int64_t slots = planValues(compiler, shape, entryConstants);
  // 8188 slots still fit, as the 3 scratch slots make it 8191. With more, the module itself is
  // changed and planned again with the same `shape`, whose loop depths go by block position, so
  // the blocks must keep their order.
  if (slots + scratchSlots > maximumSlots) {
    keepValuesInMemory(compiler.module, id);
    slots = planValues(compiler, shape, entryConstants);
  }
  compiler.frameBytes = slots * 8;
  result.slotCount = slots + scratchSlots;
  if (result.slotCount > maximumSlots) {
    reportBytecodeError(
        compiler, joinTexts("the function needs ", result.slotCount,
                            " values at once, the virtual machine has room for ", maximumSlots));
  }
  if (result.objectBytes > maximumObjectBytes) {
    reportBytecodeError(compiler,
                        joinTexts("the variables of the function take ", result.objectBytes,
                                  " bytes, the virtual machine has room for ", maximumObjectBytes));
  }
  result.codeStart = int64_t(compiler.code.size());
  // These loads stand before the start of the first block, so a jump back to that block does not
  // repeat them.
  for (Id<LirNode> constant : entryConstants) loadConstant(compiler, constant);
  for (size_t i = 0; i < function.blocks.size(); i++) {
    compiler.currentBlock = function.blocks[i];
    compiler.nextBlock = i + 1 < function.blocks.size() ? function.blocks[i + 1] : Id<LirBlock>{};
    compiler.blocks[compiler.currentBlock].codeStart = int64_t(compiler.code.size());
    for (Id<LirNode> node : module.blocks[compiler.currentBlock].nodes) {
      selectBytecode(compiler, node);
    }
  }
  // A jump forward is emitted before the position of its target is known, so the targets are
  // filled in here. Each is an index into the whole code vector, not relative to the function, and
  // its site is kept in `jumpSites`.
  for (const PendingJump& jump : compiler.pendingJumps) {
    compiler.code[size_t(jump.site)] = uint64_t(compiler.blocks[jump.target].codeStart);
    compiler.jumpSites.push_back(jump.site);
  }
  compiler.pendingJumps.clear();
  result.codeEnd = int64_t(compiler.code.size());
}

void reportBytecodeError(BytecodeCompiler& compiler, std::string_view message) {
  compiler.errors.push_back(
      joinTexts(compiler.module.functions[compiler.currentFunction].linkName, ": ", message));
}

// 2147483647 still fits into the single word, 2147483648 takes a second one.
void emitConstant(BytecodeCompiler& compiler, int64_t slot, int64_t value) {
  if (value == int32_t(value)) {
    compiler.code.push_back(bytecodeWideWord(BytecodeOpcode::SmallConstant, slot, value));
  } else {
    emitBytecodeWord(compiler, BytecodeOpcode::Constant, slot);
    emitRawWord(compiler, value);
  }
}

void emitSymbolWord(BytecodeCompiler& compiler, Id<LirSymbol> symbol, bool isCallee) {
  // The position is taken before the word is added, so it is the index of that word.
  compiler.relocations.push_back(
      {.position = int64_t(compiler.code.size()), .symbol = symbol, .isCallee = isCallee});
  emitRawWord(compiler, 0);
}

// False only means that it is not known. A phi counts if its incoming values do, but a phi among
// them does not, so the test cannot run in circles through a loop. Code for loads and comparisons
// has to leave the upper bits zero.
bool isZeroExtended(const LowIrModule& module, Id<LirNode> value) {
  auto isWhole = [&module](Id<LirNode> id) {
    const LirNode& node = module.nodes[id];
    switch (node.kind) {
      case LirOpKind::IntCompare:
      case LirOpKind::FloatCompare:
      case LirOpKind::Load: return true;
      case LirOpKind::IntConstant: return node.immediate >= 0;
      default: return false;
    }
  };
  const LirNode& node = module.nodes[value];
  if (node.kind != LirOpKind::Phi) return isWhole(value);
  std::span<const Id<LirNode>> incoming = lirOperands(module, node);
  return std::all_of(incoming.begin(), incoming.end(), isWhole);
}

// The result may be the slot of the value itself, so a caller must not write to it. Two operands
// widened for one instruction need different `scratch` numbers.
int64_t widenValue(BytecodeCompiler& compiler, Id<LirNode> value, bool isSigned, int scratch) {
  int64_t slot = slotOf(compiler, value);
  if (!isSigned && isZeroExtended(compiler.module, value)) return slot;
  BytecodeOpcode opcode = BytecodeOpcode::Move;
  switch (sizeOf(compiler.module.nodes[value].type)) {
    case 1: opcode = isSigned ? BytecodeOpcode::SignExtend8 : BytecodeOpcode::ZeroExtend8; break;
    case 2: opcode = isSigned ? BytecodeOpcode::SignExtend16 : BytecodeOpcode::ZeroExtend16; break;
    case 4: opcode = isSigned ? BytecodeOpcode::SignExtend32 : BytecodeOpcode::ZeroExtend32; break;
    default: return slot;
  }
  emitBytecodeWord(compiler, opcode, scratchSlot(compiler, scratch), slot);
  return scratchSlot(compiler, scratch);
}

bool keepsLowHalf(const LowIrModule& module, const LirNode& node) {
  const LirNode& mask = module.nodes[node.b];
  return node.kind == LirOpKind::And && mask.kind == LirOpKind::IntConstant &&
         sizeOf(node.type) == 8 && mask.immediate == int64_t(UINT32_MAX);
}

// Gives 0 for `a`, 1 for `b`. If both operands of an addition are small constants, only `b` goes
// into the instruction and `a` needs a slot.
int immediateOperand(const LowIrModule& module, const LirNode& node) {
  auto isSmall = [&module](Id<LirNode> value) { return isSmallConstant(module.nodes[value]); };
  switch (node.kind) {
    case LirOpKind::And:
      // The mask 4294967295 is no small constant, yet it needs no slot either.
      if (keepsLowHalf(module, node)) return 1;
      [[fallthrough]];
    case LirOpKind::Add:
    case LirOpKind::Multiply:
    case LirOpKind::Or:
    case LirOpKind::Xor: return isSmall(node.b) ? 1 : isSmall(node.a) ? 0 : noImmediate;
    case LirOpKind::Offset:
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight: return isSmall(node.b) ? 1 : noImmediate;
    case LirOpKind::Subtract:
      // -32768 is left out because its negation, 32768, does not fit into 16 bits.
      return isSmall(node.b) && module.nodes[node.b].immediate != INT16_MIN ? 1 : noImmediate;
    case LirOpKind::SignedDivide:
    case LirOpKind::SignedRemainder:
      // A divisor of zero is read from a slot like one that is not constant.
      return isSmall(node.b) && module.nodes[node.b].immediate != 0 ? 1 : noImmediate;
    case LirOpKind::IntCompare:
      if (isUnsignedCompare(compareCode(node))) return noImmediate;
      if (isSmall(node.a) == isSmall(node.b)) return noImmediate;
      return isSmall(node.b) ? 1 : 0;
    default: return noImmediate;
  }
}

// Call it only after `immediateOperand` gave 0 or 1, for anything but 0 reads `b`. The constant
// takes the width of the other operand: 200 beside an 8-bit value becomes -56.
int64_t immediateValue(const LowIrModule& module, const LirNode& node, int operand) {
  const LirNode& constant = module.nodes[operand == 0 ? node.a : node.b];
  const LirNode& other = module.nodes[operand == 0 ? node.b : node.a];
  return truncateSigned(constant.immediate, sizeOf(other.type) * 8);
}

// The comparison must stand right before the branch and have no other use, since a second user
// would need its result in a slot. The flags come from `noteUses`, so this holds only after
// planning.
bool isFusedCompare(const BytecodeCompiler& compiler, Id<LirBlock> block, Id<LirNode> compare) {
  const std::vector<Id<LirNode>>& nodes = compiler.module.blocks[block].nodes;
  if (nodes.size() < 2 || nodes[nodes.size() - 2] != compare) return false;
  const LirNode& last = compiler.module.nodes[nodes.back()];
  return last.kind == LirOpKind::ConditionalBranch && last.a == compare &&
         compiler.module.nodes[compare].kind == LirOpKind::IntCompare &&
         !(compiler.values[compare].uses & UsedAgain);
}

}  // namespace rung
