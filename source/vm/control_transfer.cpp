/*
 * Writes the bytecode that ends a block: jumps, switches, returns and traps. A plain branch first
 * moves the values for the phis of its target and then goes there by falling through, by repeating
 * a short target block in place or by a jump. Each jump target is written as a zero word and noted
 * in `pendingJumps` with its position and block. The state that steers this, above all
 * `currentBlock`, `nextBlock` and `isCopying`, lies in the compiler.
 */
#include "codegen/parallel_moves.h"
#include "vm/bytecode_compiler.h"

namespace rung {
namespace {

// Bounds the walk, since empty blocks may lead to each other in a circle.
constexpr int maximumForwarding = 8;
constexpr int maximumCopied = 6;

/// Whether nothing has to be done on the way from `from` to the phis of `to`.
bool needsNoMoves(const BytecodeCompiler& compiler, Id<LirBlock> from, Id<LirBlock> to) {
  const LowIrModule& module = compiler.module;
  for (Id<LirNode> phi : lirBlockPhis(module, to)) {
    Id<LirNode> value = lirPhiValueFor(module, module.nodes[phi], from);
    // A constant must be loaded into the slot of the phi, and a value in another slot must be
    // moved; only a value that already shares the slot costs nothing.
    if (value && (compiler.values[value].state == BytecodeValueState::Immediate ||
                  slotOf(compiler, value) != slotOf(compiler, phi))) {
      return false;
    }
  }
  return true;
}

/// Skips blocks that only lead on to another one.
Id<LirBlock> resolveJumpTarget(const BytecodeCompiler& compiler, Id<LirBlock> block) {
  const LowIrModule& module = compiler.module;
  for (int i = 0; i < maximumForwarding; i++) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    if (nodes.size() != 1) break;
    const LirNode& only = module.nodes[nodes[0]];
    if (only.kind != LirOpKind::Branch || only.target == block ||
        !needsNoMoves(compiler, block, only.target)) {
      break;
    }
    block = only.target;
  }
  return block;
}

void emitJumpTarget(BytecodeCompiler& compiler, Id<LirBlock> block) {
  // The position is taken before the word is written, so `site` is the index of the zero word
  // itself.
  compiler.pendingJumps.push_back(
      {.site = int64_t(compiler.code.size()), .target = resolveJumpTarget(compiler, block)});
  emitRawWord(compiler, 0);
}

// Phis take their values all at once, so one may read a slot that another writes. The moves
// therefore go through `emitInOrder`, with a scratch slot at hand.
void emitPhiMoves(BytecodeCompiler& compiler, Id<LirBlock> target) {
  const LowIrModule& module = compiler.module;
  std::vector<ParallelMove<int64_t>> moves;
  std::vector<std::pair<int64_t, int64_t>> constants;
  for (Id<LirNode> phi : lirBlockPhis(module, target)) {
    Id<LirNode> value = lirPhiValueFor(module, module.nodes[phi], compiler.currentBlock);
    if (!value) continue;
    if (compiler.values[value].state == BytecodeValueState::Immediate) {
      constants.emplace_back(slotOf(compiler, phi), module.nodes[value].immediate);
    } else {
      moves.push_back({slotOf(compiler, phi), slotOf(compiler, value)});
    }
  }
  emitInOrder(std::move(moves), scratchSlot(compiler, 2), [&](const auto& move) {
    emitBytecodeWord(compiler, BytecodeOpcode::Move, move.to, move.from);
  });
  // Constants read no slot, so they come last; written earlier, one could overwrite a slot that a
  // move still has to read.
  for (auto [slot, value] : constants) emitConstant(compiler, slot, value);
}

/// Whether a copy of the block may stand in place of a jump to it.
bool isShort(const BytecodeCompiler& compiler, Id<LirBlock> block) {
  const LowIrModule& module = compiler.module;
  int count = 0;
  for (Id<LirNode> id : module.blocks[block].nodes) {
    LirOpKind kind = module.nodes[id].kind;
    if (isCall(kind) || kind == LirOpKind::Switch) return false;
    bool isCode =
        kind != LirOpKind::Phi && compiler.values[id].state == BytecodeValueState::Computed;
    // The seventh computed node makes the block too long; phis and values in a state other than
    // `Computed` do not count.
    if (isCode && ++count > maximumCopied) return false;
  }
  return true;
}

// The nodes are selected as if their own block were being written, so its phi moves look up the
// right source. `nextBlock` stays, because the code after the copy is still the same. `isCopying`
// keeps a branch in the copy from copying again, which could go on without end in a loop.
void copyBlock(BytecodeCompiler& compiler, Id<LirBlock> block) {
  Id<LirBlock> current = std::exchange(compiler.currentBlock, block);
  compiler.isCopying = true;
  for (Id<LirNode> node : compiler.module.blocks[block].nodes) selectBytecode(compiler, node);
  compiler.isCopying = false;
  compiler.currentBlock = current;
}

void emitJumpUnlessNext(BytecodeCompiler& compiler, Id<LirBlock> target) {
  Id<LirBlock> block = resolveJumpTarget(compiler, target);
  if (block == compiler.nextBlock) return;
  if (!compiler.isCopying && isShort(compiler, block)) return copyBlock(compiler, block);
  emitBytecodeWord(compiler, BytecodeOpcode::Jump);
  emitJumpTarget(compiler, target);
}

// No phi moves are written here, so neither target may need any.
void selectConditionalBranch(BytecodeCompiler& compiler, const LirNode& node) {
  auto isNext = [&compiler](Id<LirBlock> block) {
    return resolveJumpTarget(compiler, block) == compiler.nextBlock;
  };
  auto leadsBack = [&compiler](Id<LirBlock> block) {
    // A block that leads to itself has an equal index and counts as a way back.
    return compiler.blocks[block].index <= compiler.blocks[compiler.currentBlock].index;
  };
  // Where neither target follows, the jump back into a loop is the likely one.
  bool skipsTrue = isNext(node.target) || (!isNext(node.falseTarget) &&
                                           leadsBack(node.falseTarget) && !leadsBack(node.target));
  if (isFusedCompare(compiler, compiler.currentBlock, node.a)) {
    selectCompare(compiler, compiler.module.nodes[node.a], -1, skipsTrue);
  } else {
    emitBytecodeWord(compiler, skipsTrue ? BytecodeOpcode::JumpIfFalse : BytecodeOpcode::JumpIfTrue,
                     widenValue(compiler, node.a, false, 0));
  }
  // The target word has to stand directly behind the compare or conditional jump it belongs to.
  emitJumpTarget(compiler, skipsTrue ? node.falseTarget : node.target);
  emitJumpUnlessNext(compiler, skipsTrue ? node.target : node.falseTarget);
}

// Lays out the switch word with selector and number of cases, the raw immediate, the word for
// `node.target` and one word for each case in order, so three cases take six words.
void selectSwitch(BytecodeCompiler& compiler, const LirNode& node) {
  std::span<const Id<LirBlock>> cases = lirBlocks(compiler.module, node);
  int64_t selector = widenValue(compiler, node.a, true, 0);
  compiler.code.push_back(
      bytecodeWideWord(BytecodeOpcode::Switch, selector, int64_t(cases.size())));
  emitRawWord(compiler, node.immediate);
  emitJumpTarget(compiler, node.target);
  for (Id<LirBlock> block : cases) emitJumpTarget(compiler, block);
}

}  // namespace

void selectTransfer(BytecodeCompiler& compiler, const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Branch:
      emitPhiMoves(compiler, node.target);
      return emitJumpUnlessNext(compiler, node.target);
    case LirOpKind::ConditionalBranch: return selectConditionalBranch(compiler, node);
    case LirOpKind::Switch: return selectSwitch(compiler, node);
    case LirOpKind::Return:
      if (!node.a) return emitBytecodeWord(compiler, BytecodeOpcode::ReturnNothing);
      return emitBytecodeWord(compiler, BytecodeOpcode::Return, slotOf(compiler, node.a));
    case LirOpKind::Unreachable: return emitBytecodeWord(compiler, BytecodeOpcode::Trap);
    default: failCheck("not a terminator");
  }
}

}  // namespace rung
