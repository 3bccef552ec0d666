/*
 * Rewrites operands inside loops so that costly constants are read from a value computed earlier.
 * For each block in a loop, keepConstants climbs the dominator tree to a block outside all loops,
 * then goes through the nodes and asks keepOperand or keepFactor whether a constant is worth it.
 * Both get the value from one ConstantKeeper, which shares equal constants and limits their
 * number. Where it gives none, an operand stays as it was.
 */
#include "arm64/arm64_generator.h"
#include "codegen/constant_division.h"

// Constants that take several instructions are made before the loops that use them. There they are
// values like others: they get registers when there are enough, else slots.
namespace rung {
namespace {

// The limit holds for one run of keepConstants, thus for all loops of a function together.
constexpr size_t maximumKept = 16;

// The first four fields are the key. The block belongs to it because a value made in one block
// need not be available in loops that another block leads to.
struct KeptConstant {
  Id<LirBlock> block{};
  LirOpKind kind{};
  LirValueType type{};
  int64_t bits = 0;
  Id<LirNode> value{};
};

struct ConstantKeeper {
  Arm64Generator& generator;
  DominatorTree tree;
  std::vector<KeptConstant> kept{};

  /// The nearest block before all loops around the block at this position; -1: there is none.
  int blockBefore(int position) const {
    // Each step goes to the immediate dominator, which every path to the block passes, so a
    // constant made there is ready in the loop. With depths 0, 1, 2 along the chain, the walk from
    // the innermost block ends at the outermost. A block that is its own dominator is the root,
    // where the search fails.
    const std::vector<int>& depth = generator.shape.loopDepth;
    while (position >= 0 && depth[size_t(position)] > 0) {
      int next = tree.immediate[size_t(position)];
      if (next == position) return -1;
      position = next;
    }
    return position;
  }

  /// A value in the block that has the constant; none when there are too many.
  Id<LirNode> keep(Id<LirBlock> block, LirOpKind kind, LirValueType type, int64_t bits) {
    for (const KeptConstant& known : kept) {
      if (known.block == block && known.kind == kind && known.type == type && known.bits == bits) {
        return known.value;
      }
    }
    // The limit is tested after the search, so constants known already are still found when the
    // list is full.
    if (kept.size() == maximumKept) return {};
    LowIrModule& module = generator.module;
    Id<LirNode> constant = lirAppendNode(module, kind, type);
    module.nodes[constant].immediate = bits;
    // The cast to the same type gives a node that is not a constant itself, so keepOperand leaves
    // it alone if it meets it as an operand.
    Id<LirNode> value = lirAppendNode(module, LirOpKind::BitCast, type, constant);
    std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    // Both nodes go in front of the last one, which ends the block; the block must therefore not
    // be empty.
    nodes.insert(nodes.end() - 1, {constant, value});
    kept.push_back({block, kind, type, bits, value});
    return value;
  }
};

/// Whether the operation takes the integer as it is, or as cheaply from elsewhere.
bool isCheapFor(const LirNode& user, const LirNode& constant, bool isAddress) {
  int64_t value = constant.immediate;
  bool wide = sizeOf(user.type) == 8;
  switch (user.kind) {
    case LirOpKind::Offset:
    case LirOpKind::Add:
    case LirOpKind::Subtract:
      // An address has a wider range: 4097 is no immediate of an add, yet with a Pointer or Int64
      // result it still counts as cheap.
      return isAddImmediate(value) || (isAddress && value >= -32760 && value <= 32760);
    case LirOpKind::IntCompare: return isAddImmediate(value);
    case LirOpKind::And:
    case LirOpKind::Or:
    // Zero has no logical encoding, but the zero register provides it.
    case LirOpKind::Xor: return isLogicalImmediate(value, wide) || value == 0;
    // A product with a power of two plus one becomes an add with a shift, so its factor needs no
    // register.
    case LirOpKind::Multiply: return shiftForProduct(constant).has_value();
    case LirOpKind::Store:
    case LirOpKind::Select: return movImmediateLength(value) == 1;
    default: return true;
  }
}

bool takesFloats(LirOpKind kind) {
  return lirOpGroups[kind] == LirOpGroup::Floats || kind == LirOpKind::FloatCompare ||
         kind == LirOpKind::Select;
}

void keepOperand(ConstantKeeper& keeper, Id<LirBlock> before, const LirNode& user,
                 Id<LirNode>& operand) {
  if (!operand) return;
  const LirNode constant = keeper.generator.at(operand);
  Id<LirNode> value{};
  if (constant.kind == LirOpKind::IntConstant) {
    bool isAddress = user.type == LirValueType::Pointer || user.type == LirValueType::Int64;
    // Integers below four bytes are left where they are.
    bool isNarrow = sizeOf(constant.type) < 4;
    if (isNarrow || isCheapFor(user, constant, isAddress)) return;
    value = keeper.keep(before, constant.kind, constant.type, constant.immediate);
  } else if (constant.kind == LirOpKind::FloatConstant && takesFloats(user.kind)) {
    // The compare has a form with a built-in zero. Only the bits of +0.0 are all zero, so -0.0
    // does not take this way.
    if (constant.immediate == 0 && user.kind == LirOpKind::FloatCompare) return;
    value = keeper.keep(before, constant.kind, constant.type, constant.immediate);
  }
  if (value) operand = value;
}

/// Gives a division by a constant the factor with which it multiplies.
void keepFactor(ConstantKeeper& keeper, Id<LirBlock> before, LirNode& node) {
  std::optional<int64_t> divisor = constantDivisor(keeper.generator, node);
  // A power of two, such as 8, needs no factor. Neither does a divisor that is not constant.
  if (!divisor || std::has_single_bit(uint64_t(*divisor))) return;
  int64_t factor = isWideUnsigned(node) ? int64_t(wideDivisionFactor(*divisor).factor)
                                        : divisionFactor(*divisor).factor;
  // The factor becomes a third operand of the division. It is none when the keeper is full.
  node.c = keeper.keep(before, LirOpKind::IntConstant, LirValueType::Int64, factor);
}

}  // namespace

std::optional<int> shiftForProduct(const LirNode& factor) {
  // For 9 the power is 8 and the result 3, as x * 9 is x + (x << 3). The test for more than 2
  // excludes 2, whose power would be 1, as well as zero and negative factors.
  auto power = uint64_t(factor.immediate) - 1;
  bool isOne =
      factor.kind == LirOpKind::IntConstant && factor.immediate > 2 && std::has_single_bit(power);
  return isOne ? std::optional(std::countr_zero(power)) : std::nullopt;
}

void keepConstants(Arm64Generator& generator) {
  const FunctionShape& shape = generator.shape;
  // Without loops there is nothing to move, and the dominators need not be computed.
  if (std::ranges::count(shape.loopDepth, 0) == std::ssize(shape.loopDepth)) return;
  ConstantKeeper keeper{generator,
                        computeDominators(shape.successors, reversedEdges(shape.successors))};
  const std::vector<Id<LirBlock>>& blocks = generator.blocks();
  for (size_t i = 0; i < blocks.size(); i++) {
    int position = shape.loopDepth[i] > 0 ? keeper.blockBefore(int(i)) : -1;
    if (position < 0) continue;
    Id<LirBlock> before = blocks[size_t(position)];
    // New nodes go into a block of depth 0, never into this one, so the list does not change while
    // it is walked.
    for (Id<LirNode> id : generator.module.blocks[blocks[i]].nodes) {
      LirNode& node = generator.module.nodes[id];
      switch (node.kind) {
        case LirOpKind::SignedDivide:
        case LirOpKind::UnsignedDivide:
        case LirOpKind::SignedRemainder:
        case LirOpKind::UnsignedRemainder: keepFactor(keeper, before, node); break;
        case LirOpKind::Store: keepOperand(keeper, before, node, node.a); break;
        default:
          // The operands of a phi belong to the edges into the block and not to a place in it.
          // Those of a call are brought into fixed places anyway.
          if (isCall(node.kind) || node.kind == LirOpKind::Phi) break;
          for (Id<LirNode>* operand : {&node.a, &node.b, &node.c}) {
            keepOperand(keeper, before, node, *operand);
          }
      }
    }
  }
}

}  // namespace rung
