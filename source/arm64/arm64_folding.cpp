/*
 * Marks products and shifts by a constant that the sum or logical operation using them can compute
 * in its own instruction. A folded value gives up its place, and `isFoldedOperand` later
 * recognizes it by that. The walk goes through a block in order, so an operand is a candidate only
 * if its node came earlier in the same block.
 */
#include "arm64/arm64_generator.h"

namespace rung {
namespace {

bool isSum(LirOpKind kind) {
  return kind == LirOpKind::Offset || kind == LirOpKind::Add || kind == LirOpKind::Subtract;
}

bool isLogical(LirOpKind kind) {
  return kind == LirOpKind::And || kind == LirOpKind::Or || kind == LirOpKind::Xor;
}

bool isProduct(const LirNode& node) { return node.kind == LirOpKind::Multiply; }

/// Shifts that the last operand of an instruction can go through.
bool isShifted(const FunctionPlan& plan, const LirNode& node) {
  bool isRight =
      node.kind == LirOpKind::LogicalShiftRight || node.kind == LirOpKind::ArithmeticShiftRight;
  // Bits above the width of a value are undefined, and a right shift would draw them in: shifting
  // a 2-byte value by 8 moves bits 16 to 23 into its upper byte. A left shift only moves them
  // further up.
  return (node.kind == LirOpKind::ShiftLeft || (isRight && sizeOf(node.type) == 8)) &&
         plan.at(node.b).kind == LirOpKind::IntConstant;
}

/// Lets the sum compute one of its operands.
void foldOperand(Arm64Generator& generator, Id<LirNode> sum, Id<LirBlock> block) {
  const LirNode& node = generator.at(sum);
  if (generator.locations[sum].kind != LocationKind::Slot) return;
  auto fold = [&](Id<LirNode> value) {
    const LirNode& operand = generator.at(value);
    if (generator.uses[value].count != 1 || generator.foldableIn[value] != block ||
        generator.locations[value].kind != LocationKind::Slot) {
      return false;
    }
    // Logical operations take shifted operands but no products, as there is no multiply form of
    // them.
    bool isFolded = (isSum(node.kind) && isProduct(operand)) || isShifted(generator, operand);
    if (!isFolded) return false;
    generator.locations[value] = {};
    generator.allocator.ties[value] = {operand.a, operand.b};
    return true;
  };
  // At most one operand is folded, and b goes first because only the last operand can be shifted.
  // For a subtraction, a stays as it is.
  if (!fold(node.b) && isCommutative(node.kind)) fold(node.a);
}

}  // namespace

bool isFoldedOperand(const Arm64Generator& generator, Id<LirNode> value) {
  const LirNode& node = generator.at(value);
  return generator.locations[value].kind == LocationKind::None &&
         (isProduct(node) || isShifted(generator, node));
}

void foldArm64Operands(FunctionPlan& plan, Id<LirBlock> block) {
  auto& generator = static_cast<Arm64Generator&>(plan);
  if (block == plan.blocks()[0]) {
    generator.foldableIn.restart({});
    generator.extendsSign.restart(false);
  }
  for (Id<LirNode> id : plan.module.blocks[block].nodes) {
    const LirNode& node = plan.at(id);
    if (isProduct(node) || isShifted(plan, node)) generator.foldableIn[id] = block;
    if (isSum(node.kind) || isLogical(node.kind)) foldOperand(generator, id, block);
    // The load itself extends the sign.
    if (node.kind == LirOpKind::SignExtend && plan.at(node.a).kind == LirOpKind::Load) {
      generator.extendsSign[node.a] = true;
    }
  }
}

}  // namespace rung
