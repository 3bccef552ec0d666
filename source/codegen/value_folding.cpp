#include <bit>

#include "codegen/function_plan.h"

namespace rung {
namespace {

/// How many users may each add an index to an address themselves.
constexpr int maximumIndexedUses = 4;
/// How many users may each make a compare themselves.
constexpr int maximumConditionUses = 3;

/// The exponent when the node multiplies by a power of 2 that addresses can hold; else 0.
int scaleOf(const FunctionPlan& plan, const LirNode& node) {
  if (!node.b || plan.at(node.b).kind != LirOpKind::IntConstant) return 0;
  int64_t value = plan.at(node.b).immediate;
  if (node.kind == LirOpKind::Multiply) {
    value = std::has_single_bit(uint64_t(value)) ? std::countr_zero(uint64_t(value)) : 0;
  } else if (node.kind != LirOpKind::ShiftLeft) {
    return 0;
  }
  return value >= 1 && value <= plan.machine.maximumScale ? int(value) : 0;
}

/// Whether the integer is as wide as an address.
bool isWord(const FunctionPlan& plan, const LirNode& node) {
  return node.type == LirValueType::Int64 ||
         (plan.machine.registerBytes == 4 && node.type == LirValueType::Int32);
}

void noteAddressUse(FunctionPlan& plan, Id<LirNode> address, int depth = 0,
                    bool isIndexed = false) {
  ValueUses& uses = plan.uses[address];
  uses.asAddress++;
  uses.depth = std::max(uses.depth, int8_t(depth));
  uses.isIndexed |= isIndexed;
}

/// Lets loads and stores compute the address themselves. All its users have been visited.
void foldAddress(FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  ValueUses uses = plan.uses[id];
  const MachineRules& machine = plan.machine;
  if (uses.asAddress != uses.count || uses.count == 0 || uses.depth == machine.addressDepth) return;
  ValueLocation& location = plan.locations[id];
  if (plan.at(node.b).kind == LirOpKind::IntConstant) {
    int64_t offset = plan.at(node.b).immediate;
    if (offset < machine.minimumDisplacement || offset > machine.maximumDisplacement) return;
    location = {LocationKind::Address};
    plan.allocator.ties[id] = {node.a, {}};
    return noteAddressUse(plan, node.a, uses.depth + 1, uses.isIndexed);
  }
  if (uses.count > maximumIndexedUses || uses.isIndexed || machine.maximumScale < 0) return;
  const LirNode& index = plan.at(node.b);
  ValueUses& indexUses = plan.uses[node.b];
  bool foldsScale =
      scaleOf(plan, index) > 0 && indexUses.count <= maximumIndexedUses && isWord(plan, index);
  location = {LocationKind::Address, foldsScale ? scaleOf(plan, index) : 0};
  plan.allocator.ties[id] = {node.a, foldsScale ? index.a : node.b};
  // The product is computed only when somebody else needs it.
  if (foldsScale && ++indexUses.asAddress == indexUses.count) plan.locations[node.b] = {};
  noteAddressUse(plan, node.a, uses.depth + 1, true);
}

/// Goes from users to what they use.
void foldAddresses(FunctionPlan& plan) {
  const std::vector<Id<LirBlock>>& blocks = plan.blocks();
  for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
    const std::vector<Id<LirNode>>& nodes = plan.module.blocks[*block].nodes;
    for (auto id = nodes.rbegin(); id != nodes.rend(); ++id) {
      const LirNode& node = plan.at(*id);
      bool isWordSum = node.kind == LirOpKind::Add && isWord(plan, node);
      if (node.kind == LirOpKind::Load) noteAddressUse(plan, node.a);
      if (node.kind == LirOpKind::Store) noteAddressUse(plan, node.b);
      if (node.kind == LirOpKind::Offset || isWordSum) foldAddress(plan, *id);
    }
  }
}

/// Whether a compare can find out if the operands have a bit in common.
bool canTestBits(const FunctionPlan& plan, const LirNode& mask) {
  if (isImmediate(plan, mask.b)) return true;
  return plan.machine.testsCommonBits && sizeOf(mask.type) >= 4 &&
         plan.at(mask.a).kind != LirOpKind::IntConstant &&
         plan.at(mask.b).kind != LirOpKind::IntConstant;
}

/// Lets the compare test the bits of a mask itself.
void foldMask(FunctionPlan& plan, const LirNode& compare) {
  bool isEquality = isIntegerEquality(compareCode(compare));
  const LirNode& zero = plan.at(compare.b);
  const LirNode& mask = plan.at(compare.a);
  if (!isEquality || zero.kind != LirOpKind::IntConstant || zero.immediate != 0 ||
      mask.kind != LirOpKind::And || plan.uses[compare.a].count != 1 || !canTestBits(plan, mask)) {
    return;
  }
  plan.locations[compare.a] = {};
  plan.allocator.ties[compare.a] = {mask.a, isImmediate(plan, mask.b) ? Id<LirNode>{} : mask.b};
}

bool takesCondition(const LirNode& node) {
  return node.kind == LirOpKind::ConditionalBranch || node.kind == LirOpKind::Select;
}

/// Lets the few users of a compare make it, when they need nothing but its condition.
void foldCompare(FunctionPlan& plan, Id<LirNode> compare) {
  const LirNode& node = plan.at(compare);
  ValueUses uses = plan.uses[compare];
  bool takesEquality = plan.machine.testsFloatEquality ||
                       (plan.machine.jumpsOnFloatEquality && uses.asBranch == uses.count);
  bool canFold = node.kind == LirOpKind::IntCompare ||
                 (node.kind == LirOpKind::FloatCompare &&
                  (takesEquality || !isFloatEquality(compareCode(node))));
  if (uses.asCondition != uses.count || uses.count > maximumConditionUses || !canFold) return;
  plan.locations[compare] = {LocationKind::Flags};
  plan.allocator.ties[compare] = {node.a, node.b};
}

/// Whether the instruction takes the value as it comes in the register for results.
bool readsResult(const FunctionPlan& plan, const LirNode& user, Id<LirNode> value) {
  switch (user.kind) {
    case LirOpKind::ConditionalBranch: {
      const LirNode& condition = plan.at(user.a);
      return user.a == value || (condition.kind == LirOpKind::IntCompare &&
                                 plan.locations[user.a].kind == LocationKind::Flags &&
                                 orderedCompare(plan, condition).a == value);
    }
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

/// The next instruction behind the value at this position of the block, when that may be the only
/// one that reads it.
Id<LirNode> nextUser(const FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t i) {
  LirOpKind kind = plan.at(nodes[i]).kind;
  if (plan.locations[nodes[i]].kind != LocationKind::Slot || plan.uses[nodes[i]].count != 1 ||
      kind == LirOpKind::Parameter || kind == LirOpKind::Phi) {
    return {};
  }
  auto emitsNothing = [&plan](Id<LirNode> id) {
    LocationKind where = plan.locations[id].kind;
    return hasValue(plan.at(id)) && where != LocationKind::Slot && where != LocationKind::Result &&
           where != LocationKind::Register;
  };
  do i++;
  while (i < nodes.size() && emitsNothing(nodes[i]));
  if (i == nodes.size()) return {};
  const LirNode& user = plan.at(nodes[i]);
  bool isReadAgain = takesCondition(user) && plan.locations[user.a].kind == LocationKind::Flags &&
                     plan.uses[user.a].count > 1;
  // Addresses that multiply themselves read what the product is made of.
  isReadAgain |= scaleOf(plan, user) > 0 && plan.uses[nodes[i]].asAddress > 0;
  return isReadAgain ? Id<LirNode>{} : nodes[i];
}

/// Leaves a value where it comes when the next instruction is its only user: the results of calls,
/// and what the function returns.
void foldResult(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t i) {
  Id<LirNode> value = nodes[i];
  Id<LirNode> next = nextUser(plan, nodes, i);
  if (!next) return;
  const LirNode& user = plan.at(next);
  LirOpKind kind = plan.at(value).kind;
  auto readsMore = plan.machine.readsResult;
  bool staysThere = isCall(kind) || user.kind == LirOpKind::Return || readsMore != nullptr;
  bool isRead =
      readsResult(plan, user, value) || (readsMore != nullptr && readsMore(plan, user, value));
  if (staysThere && isRead) plan.locations[value] = {LocationKind::Result};
}

/// Whether the instruction can take the float as it comes in the register for results, perhaps with
/// its operands exchanged.
bool readsFloatResult(FunctionPlan& plan, Id<LirNode> id, Id<LirNode> value) {
  LirNode& user = plan.module.nodes[id];
  switch (user.kind) {
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatMultiply:
      if (user.b == value) std::swap(user.a, user.b);
      return user.a == value;
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatDivide:
      return user.a == value ||
             (user.b == value && plan.locations[id].kind == LocationKind::Register);
    case LirOpKind::FloatNegate:
    case LirOpKind::FloatExtend:
    case LirOpKind::FloatTruncate:
    case LirOpKind::Store: return user.a == value;
    default: return false;
  }
}

bool mayTouchMemory(LirOpKind kind) {
  return kind == LirOpKind::Store || kind == LirOpKind::Copy || kind == LirOpKind::Fill ||
         kind == LirOpKind::Intrinsic || isCall(kind);
}

/// Turns "load, add a constant, store to the same place" into one instruction: the load and the sum
/// get no location.
void foldMemorySum(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t i) {
  const LirNode& store = plan.at(nodes[i]);
  if (store.kind != LirOpKind::Store || isFloat(store.type)) return;
  const LirNode& sum = plan.at(store.a);
  if (sum.kind != LirOpKind::Add || plan.uses[store.a].count != 1 || sum.type != store.type ||
      !isImmediate(plan, sum.b)) {
    return;
  }
  const LirNode& load = plan.at(sum.a);
  if (load.kind != LirOpKind::Load || plan.uses[sum.a].count != 1 || load.a != store.b ||
      load.type != store.type) {
    return;
  }
  while (i > 0 && nodes[i - 1] != sum.a && !mayTouchMemory(plan.at(nodes[i - 1]).kind)) i--;
  if (i == 0 || nodes[i - 1] != sum.a) return;
  plan.locations[sum.a] = plan.locations[store.a] = {};
}

ValueLocation firstLocation(const LirNode& node, int32_t uses) {
  switch (node.kind) {
    case LirOpKind::Parameter: return {uses > 0 ? LocationKind::Slot : LocationKind::None};
    case LirOpKind::IntConstant:
    case LirOpKind::FloatConstant:
    case LirOpKind::SymbolAddress: return {LocationKind::Constant};
    case LirOpKind::StackSlot: return {LocationKind::StackObject};
    case LirOpKind::Offset:
    case LirOpKind::Add: return {uses > 0 ? LocationKind::Slot : LocationKind::None};
    default: return {hasValue(node) ? LocationKind::Slot : LocationKind::None};
  }
}

}  // namespace

void foldValues(FunctionPlan& plan) {
  const LowIrModule& module = plan.module;
  for (Id<LirBlock> block : plan.blocks()) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      for (Id<LirNode> value : lirUsedValues(module, plan.at(id))) {
        plan.uses[value].count++;
      }
      if (takesCondition(plan.at(id))) plan.uses[plan.at(id).a].asCondition++;
      if (plan.at(id).kind == LirOpKind::ConditionalBranch) plan.uses[plan.at(id).a].asBranch++;
    }
  }
  for (Id<LirBlock> block : plan.blocks()) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      plan.locations[id] = firstLocation(plan.at(id), plan.uses[id].count);
    }
  }
  foldAddresses(plan);
  for (Id<LirBlock> block : plan.blocks()) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    for (size_t i = 0; i < nodes.size(); i++) {
      const LirNode& node = plan.at(nodes[i]);
      if (node.kind == LirOpKind::IntCompare && plan.machine.testsMasks) foldMask(plan, node);
      if (takesCondition(node)) foldCompare(plan, node.a);
      if (plan.machine.addsInMemory) foldMemorySum(plan, nodes, i);
    }
  }
  if (plan.machine.foldOperands != nullptr) {
    for (Id<LirBlock> block : plan.blocks()) plan.machine.foldOperands(plan, block);
  }
  // Other blocks may have folded what reads a value here.
  for (Id<LirBlock> block : plan.blocks()) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    for (size_t i = 0; i < nodes.size(); i++) foldResult(plan, nodes, i);
  }
}

void foldSpilledResults(FunctionPlan& plan) {
  auto isDirect = [&plan](Id<LirNode> value) {
    LocationKind where = plan.locations[value].kind;
    return where == LocationKind::Register || where == LocationKind::Slot;
  };
  for (Id<LirBlock> block : plan.blocks()) {
    const std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
    for (size_t i = 0; i < nodes.size(); i++) {
      Id<LirNode> next = nextUser(plan, nodes, i);
      if (!next) continue;
      const LirNode& user = plan.at(next);
      // As a second operand it would change places with a first one that may need a register.
      bool isRead = isFloatNode(plan.at(nodes[i])) ? readsFloatResult(plan, next, nodes[i])
                                                   : readsResult(plan, user, nodes[i]) &&
                                                         (user.b != nodes[i] || isDirect(user.a));
      if (isRead) plan.locations[nodes[i]] = {LocationKind::Result};
    }
  }
}

}  // namespace rung
