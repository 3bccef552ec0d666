/*
 * Finds the 64-bit integers of a function of which only the lower 32 bits matter, and changes
 * their type to Int32. A first pass marks in needsUpperHalf the values that cannot be made narrow
 * or whose upper half a user reads. A worklist then carries the marks from results back to
 * operands, and what stays unmarked is narrowed. A sum used only as an offset becomes narrow; if
 * it is also compared, the sum and its 64-bit operands stay whole.
 */
#include "support/side_column.h"
#include "x86/x86_generator.h"

namespace rung {
namespace {

/// Whether the lower half of the result depends on nothing but the lower halves of the operands.
bool worksOnHalves(const FunctionPlan& plan, const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Add:
    case LirOpKind::Subtract:
    case LirOpKind::Multiply:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor:
    case LirOpKind::Negate:
    case LirOpKind::Not:
    case LirOpKind::Select:
    case LirOpKind::Phi: return true;
    case LirOpKind::ShiftLeft: {
      // Shifts of 32 bits take their count modulo 32: by 32 they would leave the value as it is,
      // where the lower half has to become 0. The cast makes negative counts huge, so they are
      // refused too.
      const LirNode& count = plan.at(node.b);
      return count.kind == LirOpKind::IntConstant && uint64_t(count.immediate) < 32;
    }
    default: return false;
  }
}

/// Whether the value can be made with 32 bits.
bool canBeNarrow(const FunctionPlan& plan, const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Parameter:
    case LirOpKind::Load:
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend: return true;
    case LirOpKind::BitCast: return !isFloatNode(plan.at(node.a));
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return LirCallConvention(node.code) == LirCallConvention::Own;
    default: return worksOnHalves(plan, node);
  }
}

// Whether the callee may read the upper half of the value. Only a pointer parameter of a known
// function with the program's own convention rules this out. A value can be passed more than once,
// so each place is checked. The target of an indirect call is not among the arguments and needs no
// upper half.
bool passesUpperHalf(const FunctionPlan& plan, const LirNode& call, Id<LirNode> value) {
  std::span<const Id<LirNode>> arguments = lirOperands(plan.module, call);
  const LirSymbol* symbol = call.symbol ? &plan.module.symbols[call.symbol] : nullptr;
  bool isKnown = symbol != nullptr && symbol->kind == LirSymbolKind::Function && symbol->row >= 0 &&
                 LirCallConvention(call.code) == LirCallConvention::Own;
  for (size_t i = 0; i < arguments.size(); i++) {
    if (arguments[i] != value) continue;
    if (!isKnown) return true;
    const std::vector<LirValueType>& types = plan.module.functions[{symbol->row}].parameterTypes;
    if (i >= types.size() || types[i] != LirValueType::Pointer) return true;
  }
  return false;
}

/// Whether the node reads the upper half of the value, whoever reads its own.
bool readsUpperHalf(const FunctionPlan& plan, const LirNode& user, Id<LirNode> value) {
  switch (user.kind) {
    case LirOpKind::Load:
    case LirOpKind::Copy:
    case LirOpKind::Fill:
    case LirOpKind::Offset:
    case LirOpKind::Truncate: return false;
    case LirOpKind::Store: return user.a == value && user.type == LirValueType::Int64;
    case LirOpKind::LogicalShiftRight:
    // Bits move down into the lower half: 0x100000000 shifted right by 4 is 0x10000000. The count
    // itself does not need its upper half.
    case LirOpKind::ArithmeticShiftRight: return user.a == value;
    case LirOpKind::ShiftLeft: return user.a == value && !worksOnHalves(plan, user);
    case LirOpKind::BitCast: return user.type != LirValueType::Pointer;
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return passesUpperHalf(plan, user, value);
    case LirOpKind::Return:
      return plan.module.functions[plan.function].resultType != LirValueType::Pointer;
    case LirOpKind::Intrinsic:
      switch (intrinsicKind(user)) {
        case LirIntrinsicKind::CopyMemory:
        case LirIntrinsicKind::MoveMemory:
        case LirIntrinsicKind::FillMemory:
        case LirIntrinsicKind::SystemCall: return false;
        default: return true;
      }
    // Operations on halves answer false here, because they need the upper half only if their own
    // result does; the worklist in narrowIntegers settles that.
    default: return !worksOnHalves(plan, user);
  }
}

}  // namespace

void narrowIntegers(X86Generator& generator) {
  LowIrModule& module = generator.module;
  SideColumn<LirNode, bool>& isWhole = generator.needsUpperHalf;
  isWhole.growTo(module.nodes.size(), false);
  std::vector<Id<LirNode>> pending;
  // The mark is set before the value is queued, so each value is queued at most once and cycles
  // through phis come to an end.
  auto keepWhole = [&](Id<LirNode> id) {
    if (isWhole[id] || !isWide(generator.at(id))) return;
    isWhole[id] = true;
    pending.push_back(id);
  };
  forEachNode(generator, [&](Id<LirNode> id) { isWhole[id] = false; });
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    if (!canBeNarrow(generator, node)) keepWhole(id);
    for (Id<LirNode> value : lirUsedValues(module, node)) {
      if (isWide(generator.at(value)) && readsUpperHalf(generator, node, value)) keepWhole(value);
    }
  });
  while (!pending.empty()) {
    const LirNode& node = generator.at(pending.back());
    pending.pop_back();
    if (!worksOnHalves(generator, node)) continue;
    for (Id<LirNode> value : lirUsedValues(module, node)) {
      // The count of a shift stays out, unless the same constant is also the shifted value, as in
      // 3 << 3.
      bool isCount = node.kind == LirOpKind::ShiftLeft && value == node.b && value != node.a;
      if (!isCount) keepWhole(value);
    }
  }
  forEachNode(generator, [&](Id<LirNode> id) {
    LirNode& node = module.nodes[id];
    if (isWide(node) && !isWhole[id] && hasValue(node)) node.type = LirValueType::Int32;
  });
}

}  // namespace rung
