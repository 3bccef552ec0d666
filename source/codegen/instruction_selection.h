/*
 * Turns each node of a block into calls of the back end's own functions. emitBlocks walks the
 * nodes in order and can hand each to selectInstruction, which passes over values left to their
 * users and sends the rest on by kind. Control flow is decided here in common: phi moves are
 * written before the jump that needs them, and redirects, early ways and block order settle which
 * jumps remain. The generator has to serve as a FunctionPlan as well, because the questions about
 * the plan are asked with it.
 */
#pragma once

#include <algorithm>
#include <bit>

#include "codegen/early_return.h"
#include "codegen/function_plan.h"

// What the back ends do alike for each node. `Generator` is the state of one of them; its header
// declares the functions that are called here.
namespace rung {

/// Calls `visit` with the offset and size of each piece of at most `largest` bytes.
template <typename Visit>
void forEachPiece(int64_t count, int64_t largest, Visit visit) {
  for (int64_t offset = 0; offset < count;) {
    // Each piece is the largest power of two that fits what is left: 13 bytes with a largest of 8
    // give 8 at 0, 4 at 8 and 1 at 12. `largest` has to be at least 1, or the offset would never
    // grow; a count of 0 gives no piece.
    int size = int(std::bit_floor(uint64_t(std::min(count - offset, largest))));
    visit(int32_t(offset), size);
    offset += size;
  }
}

/// Loads what the function returns into the first register of its kind.
template <typename Generator>
void loadReturnedValue(Generator& generator, Id<LirNode> value) {
  isFloatNode(generator.at(value)) ? loadFloat(generator, 0, value)
                                   : loadInteger(generator, 0, value);
}

template <typename Generator>
void selectConditionalBranch(Generator& generator, const LirNode& node) {
  const EarlyReturn& early = generator.earlyReturn;
  // One outcome of this test belongs to the early return, so only the other way is left and no
  // condition is tested here.
  if (early.test == generator.currentBlock) {
    return emitJumpToBlock(generator, early.returnsWhenTrue ? node.falseTarget : node.target);
  }
  // Different targets can end in the same block once empty blocks are passed; the condition then
  // decides nothing.
  if (generator.redirects[node.target] == generator.redirects[node.falseTarget]) {
    return emitJumpToBlock(generator, node.target);
  }
  // These are the moves from the way to the block behind it. They run whichever way control takes,
  // and have to stand before the jump because threadJumps may let it pass the way's block.
  if (Id<LirBlock> way = generator.earlyWays[generator.currentBlock]) {
    emitPhiMoves(generator, way, generator.at(generator.module.blocks[way].nodes.back()).target);
  }
  BranchOrder order = branchOrder(generator, node);
  emitJumpWhen(generator, node.a, order.jumpsWhenTrue, order.jump);
  emitJumpToBlock(generator, order.other);
}

/// For groups of numbers. The processor that has them declares functions of its own, which come
/// first.
template <typename Generator>
void selectJoinedFloats(Generator&, Id<LirNode>) {
  // Reached only without a better match: a function for the concrete generator type wins over this
  // template.
  failCheck("this processor has no groups of numbers");
}
template <typename Generator>
void selectGroupItem(Generator&, Id<LirNode>) {
  failCheck("this processor has no groups of numbers");
}
template <typename Generator>
void selectEachInteger(Generator&, Id<LirNode>) {
  failCheck("this processor has no groups of numbers");
}

/// Hands the node to the function of its kind.
template <typename Generator>
void selectInstruction(Generator& generator, Id<LirNode> id) {
  // Comes before the switch, since a folded sum or compare would otherwise be computed here and
  // again by its user.
  if (isLeftToUsers(generator, id)) return;
  const LirNode& node = generator.at(id);
  // There is no default, so a new kind without a case would get no code and no error here.
  switch (node.kind) {
    case LirOpKind::Parameter:
    case LirOpKind::IntConstant:
    case LirOpKind::FloatConstant:
    case LirOpKind::SymbolAddress:
    case LirOpKind::StackSlot:
    // A phi needs nothing in its own block: the blocks that lead here write it with emitPhiMoves.
    case LirOpKind::Phi: return;
    case LirOpKind::Load: return selectLoad(generator, id);
    case LirOpKind::Store: return selectStore(generator, node);
    case LirOpKind::Copy: return selectCopy(generator, node);
    case LirOpKind::Fill: return selectFill(generator, node);
    case LirOpKind::Offset:
    case LirOpKind::Add:
    case LirOpKind::Subtract:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor: return selectSum(generator, id);
    case LirOpKind::Multiply: return selectProduct(generator, id);
    case LirOpKind::SignedDivide:
    case LirOpKind::UnsignedDivide:
    case LirOpKind::SignedRemainder:
    case LirOpKind::UnsignedRemainder: return selectDivision(generator, id);
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight: return selectShift(generator, id);
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide: return selectFloatOperation(generator, id);
    case LirOpKind::Negate:
    case LirOpKind::Not: return selectUnary(generator, id);
    case LirOpKind::FloatNegate: return selectFloatNegate(generator, id);
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare: return selectCompare(generator, id);
    case LirOpKind::Truncate: return selectTruncate(generator, id);
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend: return selectExtension(generator, id);
    case LirOpKind::FloatToSigned:
    case LirOpKind::FloatToUnsigned: return selectFloatToInteger(generator, id);
    case LirOpKind::SignedToFloat:
    case LirOpKind::UnsignedToFloat: return selectIntegerToFloat(generator, id);
    case LirOpKind::FloatExtend:
    case LirOpKind::FloatTruncate: return selectFloatConversion(generator, id);
    case LirOpKind::BitCast: return selectBitCast(generator, id);
    case LirOpKind::Select: return selectSelect(generator, id);
    case LirOpKind::JoinFloats: return selectJoinedFloats(generator, id);
    case LirOpKind::GroupItem: return selectGroupItem(generator, id);
    case LirOpKind::EachInteger: return selectEachInteger(generator, id);
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return selectCall(generator, id);
    case LirOpKind::Intrinsic: return selectIntrinsic(generator, id);
    case LirOpKind::Branch:
      // The moves come first in all cases, as the repeated test or return behind them may read the
      // phis.
      emitPhiMoves(generator, generator.currentBlock, node.target);
      // No jump is needed then: emitBlocks asks the same questions after this node and selects the
      // last node of the target in this place. The two can't both hold, as one wants a conditional
      // branch there and the other a return.
      if (repeatedTest(generator, node) || returnBehindFrame(generator, node)) return;
      return emitJumpToBlock(generator, node.target);
    case LirOpKind::ConditionalBranch: return selectConditionalBranch(generator, node);
    case LirOpKind::Return: return selectReturn(generator, node);
    case LirOpKind::Unreachable: return emitTrap(generator.emitter);
    case LirOpKind::Switch: return selectSwitch(generator, node);
  }
}

}  // namespace rung
