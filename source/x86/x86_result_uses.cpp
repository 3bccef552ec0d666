/*
 * Decides whether a result may stay in edx:eax for the operation that reads it, instead of going
 * to a place of its own. The answers mirror the order in which the selecting functions load their
 * operands: a value qualifies only if nothing overwrites it first.
 */
#include "x86/x86_generator.h"

namespace rung {
namespace {

/// Whether no register is needed to get at the value.
bool isDirect(const FunctionPlan& plan, Id<LirNode> value) {
  LocationKind kind = plan.locations[value].kind;
  return kind == LocationKind::Slot || kind == LocationKind::Register ||
         plan.at(value).kind == LirOpKind::IntConstant;
}

bool comparesResult(const FunctionPlan& plan, const LirNode& compare, Id<LirNode> value) {
  if (compare.kind != LirOpKind::IntCompare) return false;
  IntegerCompare ordered = orderedCompare(plan, compare);
  if (ordered.a == value) return true;
  // As the second operand it qualifies only if the first needs no register and the value has at
  // least 32 bits; above a narrower one the bits are undefined.
  return ordered.b == value && isDirect(plan, ordered.a) && sizeOf(plan.at(value).type) >= 4;
}

}  // namespace

bool readsResult(const FunctionPlan& plan, const LirNode& user, Id<LirNode> value) {
  if (isFloatNode(plan.at(value))) return false;
  switch (user.kind) {
    case LirOpKind::ConditionalBranch:
    case LirOpKind::Select:
      if (plan.locations[user.a].kind != LocationKind::Flags) return user.a == value;
      // A condition in the flags has its compare emitted with this user, so the operands of the
      // compare are what is read here.
      return comparesResult(plan, plan.at(user.a), value);
    case LirOpKind::IntCompare: return comparesResult(plan, user, value);
    case LirOpKind::Store: return user.b == value && isDirect(plan, user.a);
    case LirOpKind::Offset:
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight:
    case LirOpKind::SignedDivide:
    case LirOpKind::UnsignedDivide:
    case LirOpKind::SignedRemainder:
    case LirOpKind::UnsignedRemainder: return user.a == value || user.b == value;
    case LirOpKind::Load:
    case LirOpKind::SignedToFloat:
    case LirOpKind::UnsignedToFloat:
    case LirOpKind::BitCast:
    case LirOpKind::Switch: return user.a == value;
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: {
      // The last argument is pushed first.
      if (LirCallConvention(user.code) != LirCallConvention::Own) return false;
      std::span<const Id<LirNode>> arguments = lirOperands(plan.module, user);
      return user.a == value || (!arguments.empty() && arguments.back() == value);
    }
    // Intrinsics belong here, too: block operations, for one, load eax before they read their
    // other operands.
    default: return false;
  }
}

}  // namespace rung
