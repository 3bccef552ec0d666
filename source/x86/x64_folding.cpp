/*
 * Decides, before registers are given out, which values need a place of their own and which their
 * users work out inside their own instructions. foldValues counts the uses of the nodes, gives
 * each a first location, and lets the fold functions change it where an address, mask, compare,
 * load or sum can go into its user. What a folded address, mask or compare still reads goes into
 * the allocator's ties. Addresses are folded from users back to definitions, the rest forward
 * through each block, with the results of calls last.
 */
#include "x86/x64_generator.h"

namespace rung {
namespace {

// A sum at depth 10 is not folded, so one address gathers ten constants at most: 10 * 16777216 =
// 167772160, well inside a signed 32-bit displacement.
constexpr int maximumDepth = 10;
constexpr int64_t maximumDisplacement = 1 << 24;  // so that sums of them fit into an instruction

const std::vector<Id<LirBlock>>& blocksOf(const X64Generator& generator) {
  return generator.module.functions[generator.function].blocks;
}

/// The exponent when the node multiplies by 2, 4 or 8; else 0.
int scaleOf(const X64Generator& generator, const LirNode& node) {
  // Only the second operand is tried as the constant. A shift by 3 and a product with 8 both give
  // 3; a factor of 1 gives 0, as there is nothing to scale.
  if (!node.b || generator.at(node.b).kind != LirOpKind::IntConstant) return 0;
  int64_t value = generator.at(node.b).immediate;
  if (node.kind == LirOpKind::ShiftLeft && value >= 1 && value <= 3) return int(value);
  if (node.kind != LirOpKind::Multiply) return 0;
  return value == 2 ? 1 : value == 4 ? 2 : value == 8 ? 3 : 0;
}

// Depth and index flag keep the worst case over the users, since a folded address has to fit into
// the instruction of each of them.
void noteAddressUse(X64Generator& generator, Id<LirNode> address, int depth = 0,
                    bool isIndexed = false) {
  X64Uses& uses = generator.uses[address];
  uses.asAddress++;
  uses.depth = std::max(uses.depth, int8_t(depth));
  uses.isIndexed |= isIndexed;
}

/// Lets loads and stores compute the address themselves. All its users have been visited.
void foldAddress(X64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  X64Uses uses = generator.uses[id];
  // A sum that is also needed as a plain number has more uses than address uses and keeps its own
  // place. So does one with a user not visited yet.
  if (uses.asAddress != uses.count || uses.count == 0 || uses.depth == maximumDepth) return;
  X64Location& location = generator.locations[id];
  if (isImmediate(generator, node.b)) {
    if (std::abs(generator.at(node.b).immediate) > maximumDisplacement) return;
    location = {X64LocationKind::Address};
    generator.allocator.ties[id] = {node.a, {}};
    // This node is one use of its base, however many users it has itself, so asAddress stays
    // comparable with count. That way (p + 8) + 16 can fold down to p.
    return noteAddressUse(generator, node.a, uses.depth + 1, uses.isIndexed);
  }
  // An x86 address has room for a base and one scaled index, so a second sum of two registers on
  // the same path stays a value.
  if (uses.count != 1 || uses.isIndexed) return;
  const LirNode& index = generator.at(node.b);
  // The address is computed in 64 bits, while a narrower shift drops the bits that pass its width.
  // A shift with other users is made anyway and serves as a plain index.
  bool foldsScale = scaleOf(generator, index) > 0 && generator.uses[node.b].count == 1 &&
                    index.type == LirValueType::Int64;
  // For p + (i << 3) the location holds the exponent 3, the ties are p and i, and the shift gets
  // no location.
  location = {X64LocationKind::Address, foldsScale ? scaleOf(generator, index) : 0};
  generator.allocator.ties[id] = {node.a, foldsScale ? index.a : node.b};
  if (foldsScale) generator.locations[node.b] = {};
  noteAddressUse(generator, node.a, uses.depth + 1, true);
}

/// Goes from users to what they use.
void foldAddresses(X64Generator& generator) {
  const std::vector<Id<LirBlock>>& blocks = blocksOf(generator);
  for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
    const std::vector<Id<LirNode>>& nodes = generator.module.blocks[*block].nodes;
    for (auto id = nodes.rbegin(); id != nodes.rend(); ++id) {
      const LirNode& node = generator.at(*id);
      // A narrower sum wraps at its own width, which a 64-bit address would not do.
      bool isWordSum = node.kind == LirOpKind::Add && node.type == LirValueType::Int64;
      if (node.kind == LirOpKind::Load) noteAddressUse(generator, node.a);
      if (node.kind == LirOpKind::Store) noteAddressUse(generator, node.b);
      if (node.kind == LirOpKind::Offset || isWordSum) foldAddress(generator, *id);
    }
  }
}

/// Lets the compare test the bits of a mask itself.
void foldMask(X64Generator& generator, const LirNode& compare) {
  // For (x & 12) == 0 a test of x with 12 sets the flags that answer it, so x is tied in place of
  // the And. A second user of the And would still need its result.
  bool isEquality = compareCode(compare) <= LirCompareCode::NotEqual;
  const LirNode& zero = generator.at(compare.b);
  const LirNode& mask = generator.at(compare.a);
  if (!isEquality || zero.kind != LirOpKind::IntConstant || zero.immediate != 0 ||
      mask.kind != LirOpKind::And || generator.uses[compare.a].count != 1 ||
      !isImmediate(generator, mask.b)) {
    return;
  }
  generator.locations[compare.a] = {};
  generator.allocator.ties[compare.a] = {mask.a, {}};
}

/// Lets the only user of a compare make it, when it needs nothing but its condition.
void foldCompare(X64Generator& generator, Id<LirNode> compare) {
  const LirNode& node = generator.at(compare);
  // A NaN shows in the parity flag, so float equality cannot be read from a single condition as
  // the ordered compares can.
  bool isOrdered =
      node.kind == LirOpKind::FloatCompare && compareCode(node) >= LirCompareCode::FloatLess;
  if (generator.uses[compare].count != 1 || (node.kind != LirOpKind::IntCompare && !isOrdered))
    return;
  // Flags do not outlast the instructions in between, so the compare is made at its user, and both
  // operands are tied because they are read only there.
  generator.locations[compare] = {X64LocationKind::Flags};
  generator.allocator.ties[compare] = {node.a, node.b};
}

/// Whether the instruction takes the value as it comes in rax or xmm0.
bool readsResult(const X64Generator& generator, const LirNode& user, Id<LirNode> value) {
  switch (user.kind) {
    case LirOpKind::ConditionalBranch: {
      // A compare folded into the branch has no code of its own: the branch reads its operands,
      // and the result must be the one that orderedCompare puts first.
      const LirNode& condition = generator.at(user.a);
      return user.a == value || (condition.kind == LirOpKind::IntCompare &&
                                 generator.locations[user.a].kind == X64LocationKind::Flags &&
                                 orderedCompare(generator, condition).a == value);
    }
    // These commute, so the result may be either operand; a difference can take it only as the
    // first.
    case LirOpKind::Add:
    case LirOpKind::Multiply:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor: return user.a == value || user.b == value;
    case LirOpKind::Subtract:
    case LirOpKind::Negate:
    case LirOpKind::Not:
    case LirOpKind::Truncate:
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend:
    case LirOpKind::Return: return user.a == value;
    case LirOpKind::Store: return user.a == value && !isFloatNode(user);
    default: return false;
  }
}

/// Leaves a value where it comes when the next instruction is its only user: the results of calls,
/// and what the function returns.
void foldResult(X64Generator& generator, const std::vector<Id<LirNode>>& nodes, size_t i) {
  Id<LirNode> value = nodes[i];
  X64Location& location = generator.locations[value];
  LirOpKind kind = generator.at(value).kind;
  if (location.kind != X64LocationKind::Slot || generator.uses[value].count != 1 ||
      kind == LirOpKind::Parameter || kind == LirOpKind::Phi) {
    return;
  }
  // Constants and folded nodes stand in the list but make no code here, so the search for the next
  // instruction passes over them. Nodes without a value, such as stores, end it.
  auto emitsNothing = [&generator](Id<LirNode> id) {
    return hasValue(generator.at(id)) && generator.locations[id].kind != X64LocationKind::Slot &&
           generator.locations[id].kind != X64LocationKind::Result;
  };
  do i++;
  while (i < nodes.size() && emitsNothing(nodes[i]));
  if (i == nodes.size()) return;
  const LirNode& user = generator.at(nodes[i]);
  if ((isCall(kind) || user.kind == LirOpKind::Return) && readsResult(generator, user, value)) {
    location = {X64LocationKind::Result};
  }
}

// Loads are left out: moving one load past another changes nothing, while these kinds may write
// what was loaded.
bool mayTouchMemory(LirOpKind kind) {
  return kind == LirOpKind::Store || kind == LirOpKind::Copy || kind == LirOpKind::Fill ||
         kind == LirOpKind::Intrinsic || isCall(kind);
}

/// Turns "load, add a constant, store to the same place" into one instruction: the load and the sum
/// get no location.
void foldMemorySum(X64Generator& generator, const std::vector<Id<LirNode>>& nodes, size_t i) {
  const LirNode& store = generator.at(nodes[i]);
  if (store.kind != LirOpKind::Store || isFloat(store.type)) return;
  const LirNode& sum = generator.at(store.a);
  if (sum.kind != LirOpKind::Add || generator.uses[store.a].count != 1 || sum.type != store.type ||
      !isImmediate(generator, sum.b)) {
    return;
  }
  // Load and store must name the same address node and type, so that one instruction reads and
  // writes the same bytes. Other users of the load or sum would miss the value.
  const LirNode& load = generator.at(sum.a);
  if (load.kind != LirOpKind::Load || generator.uses[sum.a].count != 1 || load.a != store.b ||
      load.type != store.type) {
    return;
  }
  while (i > 0 && nodes[i - 1] != sum.a && !mayTouchMemory(generator.at(nodes[i - 1]).kind)) i--;
  // Stopping at anything but the load means that memory may have changed since, or that the load
  // is in another block; then it cannot move down to the store.
  if (i == 0 || nodes[i - 1] != sum.a) return;
  generator.locations[sum.a] = generator.locations[store.a] = {};
}

// Slot only means here that the value needs a place; assignRegisters later turns most such places
// into registers where it can. An unused parameter needs none.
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

}  // namespace

void foldValues(X64Generator& generator) {
  const LowIrModule& module = generator.module;
  // Cleared in a pass of its own, because a phi can use a value that is defined further down, and
  // clearing it there would lose that count.
  for (Id<LirBlock> block : blocksOf(generator)) {
    for (Id<LirNode> id : module.blocks[block].nodes) generator.uses[id] = {};
  }
  for (Id<LirBlock> block : blocksOf(generator)) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      for (Id<LirNode> value : lirUsedValues(module, generator.at(id))) {
        generator.uses[value].count++;
      }
    }
  }
  for (Id<LirBlock> block : blocksOf(generator)) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      generator.locations[id] = firstLocation(generator.at(id), generator.uses[id].count);
      generator.allocator.ties[id] = {};
    }
  }
  foldAddresses(generator);
  for (Id<LirBlock> block : blocksOf(generator)) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    for (size_t i = 0; i < nodes.size(); i++) {
      const LirNode& node = generator.at(nodes[i]);
      if (node.kind == LirOpKind::IntCompare) foldMask(generator, node);
      if (node.kind == LirOpKind::ConditionalBranch || node.kind == LirOpKind::Select) {
        foldCompare(generator, node.a);
      }
      foldMemorySum(generator, nodes, i);
    }
    // Needs the whole block folded first: a compare between a call and its branch gets Flags only
    // when the first loop reaches the branch.
    for (size_t i = 0; i < nodes.size(); i++) foldResult(generator, nodes, i);
  }
}

}  // namespace rung
