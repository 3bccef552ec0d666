/*
 * Works out which of rcx, rdx, r10 and r11 the code for a node overwrites, and emits nothing
 * itself. clobbersOf picks a rule by the kind of the node; many rules count the scratch registers
 * the operands need, depending on where they live, and takenBits turns the count into a mask.
 * planClobbers keeps the results for the allocator, while changeableRegisters adds registers that
 * count as changed for every node. The counts have to match what the emitting code takes: with one
 * too few, a value kept in such a register would be lost.
 */
#include "codegen/constant_division.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

// rax is not listed, since changeableRegisters counts it as changed for every node.
constexpr uint32_t allGuarded =
    integerBit(rcx) | integerBit(rdx) | integerBit(r10) | integerBit(r11);
/// Of `emitBlockRoutineCall`.
constexpr uint32_t blockRegisters = integerBit(rcx) | integerBit(r10) | integerBit(r11);

/// The guarded registers among the next `count` that `scratch` hands out.
uint32_t takenBits(int count, int taken = 0) {
  // Starting at `taken` leaves out that many registers from the front. Registers that are not
  // guarded are dropped at the end, so the mask can have fewer bits than `count`.
  OperandScratch scratch{taken};
  uint32_t bits = 0;
  for (int i = 0; i < count; i++) bits |= integerBit(scratch.take());
  return bits & allGuarded;
}

/// These count the registers that `integerIn` and `memoryOperand` take.
int countForValue(const FunctionPlan& plan, Id<LirNode> value) {
  // One for a value that must first be loaded, none for a value in a register.
  return plan.locations[value].kind != LocationKind::Register;
}

// Follows an address that is folded into its users down to its base, and adds up what the parts
// need.
int countForAddress(const FunctionPlan& plan, Id<LirNode> address) {
  const LirNode& node = plan.at(address);
  ValueLocation location = plan.locations[address];
  // These fit into the memory operand itself and need no register of their own.
  if (location.kind == LocationKind::StackObject || node.kind == LirOpKind::SymbolAddress) {
    return 0;
  }
  if (location.kind != LocationKind::Address) return countForValue(plan, address);
  int count = countForAddress(plan, node.a);
  // A constant goes into the displacement and costs nothing.
  if (isImmediate(plan, node.b)) return count;
  Id<LirNode> base = node.a;
  while (plan.locations[base].kind == LocationKind::Address) base = plan.at(base).a;
  // A memory operand based on a symbol has no room for an index, so the address of the symbol
  // takes a register. If the index is not in a register either, the count is 0 + 1 + 1 = 2.
  if (plan.at(base).kind == LirOpKind::SymbolAddress) count++;
  // Positive data marks a scaled index: node.b is then the scaling, and its first operand is the
  // value that has to be in a register.
  return count + countForValue(plan, location.data > 0 ? plan.at(node.b).a : node.b);
}

/// For the second operand of a sum, which can also be a constant or stand in memory.
int countForSecond(const FunctionPlan& plan, Id<LirNode> value) {
  // The instruction reads the value from memory by itself, so only the parts of the address take
  // registers.
  if (isLoadedByUser(plan, value)) return countForAddress(plan, plan.at(value).a);
  bool isDirect = isImmediate(plan, value) || plan.locations[value].kind == LocationKind::Slot;
  return isDirect ? 0 : countForValue(plan, value);
}

uint32_t compareClobbers(const FunctionPlan& plan, const LirNode& compare) {
  if (compare.kind != LirOpKind::IntCompare || testsUpdate(plan, compare)) return 0;
  // The operands may have changed sides, so from here on `ordered` counts and not the node.
  IntegerCompare ordered = orderedCompare(plan, compare);
  if (isLoadedByUser(plan, ordered.a)) {
    return takenBits(countForAddress(plan, plan.at(ordered.a).a));
  }
  int count = countForValue(plan, ordered.a);
  int size = sizeOf(plan.at(ordered.a).type);
  bool isConstant = plan.at(ordered.b).kind == LirOpKind::IntConstant;
  if (ordered.testsBits && isConstant) return takenBits(count);
  // Two-byte operands take a scratch register each, even when they already live in registers; a
  // constant takes none.
  if (size == 2) return takenBits(isConstant ? 1 : 2);
  // Bytes are compared in registers, so a second operand in a slot costs one here, while
  // countForSecond below would let it stand in memory.
  if (size == 1) return takenBits(count + (isConstant ? 0 : countForValue(plan, ordered.b)));
  return takenBits(count + countForSecond(plan, ordered.b));
}

uint32_t conditionClobbers(const FunctionPlan& plan, Id<LirNode> condition) {
  if (isLoadedByUser(plan, condition)) {
    return takenBits(countForAddress(plan, plan.at(condition).a));
  }
  // Only a comparison left in the flags is emitted by its user. One with a location of its own is
  // counted at its own node.
  if (plan.locations[condition].kind != LocationKind::Flags) return 0;
  return compareClobbers(plan, plan.at(condition));
}

uint32_t intrinsicClobbers(LirIntrinsicKind kind) {
  switch (kind) {
    case LirIntrinsicKind::CopyMemory:
    case LirIntrinsicKind::MoveMemory:
    case LirIntrinsicKind::FillMemory: return blockRegisters;
    case LirIntrinsicKind::SetThreadBlock:
    case LirIntrinsicKind::EnterThreadBlock:
    case LirIntrinsicKind::LeaveThreadBlock: return allGuarded;
    case LirIntrinsicKind::AtomicAdd: return integerBit(r10);
    case LirIntrinsicKind::AtomicCompareAndSwap: return integerBit(r10) | integerBit(r11);
    // No value lives in these registers across a system call.
    case LirIntrinsicKind::SystemCall:
    case LirIntrinsicKind::SquareRoot:
    case LirIntrinsicKind::Floor:
    case LirIntrinsicKind::Ceiling:
    case LirIntrinsicKind::Truncate:
    case LirIntrinsicKind::FrameAddress:
    case LirIntrinsicKind::StackAddress:
    case LirIntrinsicKind::Trap:
    case LirIntrinsicKind::ReadThreadBlock:
    case LirIntrinsicKind::MemoryFence: return 0;
  }
  failCheck("unknown intrinsic");
}

/// Whether the node turns a value by a number of bits that is only known at run time.
bool isVariableRotation(const FunctionPlan& plan, const LirNode& node) {
  // Both halves have no location, which means that they are emitted as part of this node and not
  // by themselves.
  return node.kind == LirOpKind::Or && plan.locations[node.a].kind == LocationKind::None &&
         plan.locations[node.b].kind == LocationKind::None && rotationOf(plan, node).count;
}

/// Of what adds 1 to a number when the truth value holds.
RegisterClobbers countClobbers(const FunctionPlan& plan, Id<LirNode> truth) {
  int forTruth = isLoadedByUser(plan, truth) ? countForAddress(plan, plan.at(truth).a)
                                             : countForValue(plan, truth);
  // One register on top of what the truth value takes: if it is loaded through an address of two
  // parts, three are counted.
  return {takenBits(1 + forTruth), forTruth > 1};
}

RegisterClobbers clobbersOf(const FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  LocationKind where = plan.locations[id].kind;
  // A result that does not live in a register is built in a scratch register first, which counts
  // as one.
  int forResult = where != LocationKind::Register;
  switch (node.kind) {
    case LirOpKind::Load: return {takenBits(countForAddress(plan, node.a))};
    case LirOpKind::SignExtend:
    case LirOpKind::BitCast:
      if (!isLoadedByUser(plan, node.a)) return {};
      return {takenBits(countForAddress(plan, plan.at(node.a).a))};
    case LirOpKind::Store: {
      // Of an update: what it adds.
      Id<LirNode> value =
          plan.locations[node.a].kind == LocationKind::None ? plan.at(node.a).b : node.a;
      // A float to be stored is not in an integer register, and a constant is part of the
      // instruction.
      bool isDirect = isFloatNode(node) || isImmediate(plan, value);
      int forValue = isDirect ? 0 : countForValue(plan, value);
      return {takenBits(countForAddress(plan, node.b) + forValue)};
    }
    case LirOpKind::Copy:
      // Longer blocks go through the block routine with its fixed registers. Shorter ones are
      // copied inline, and there the count starts behind the first scratch register.
      if (node.immediate > unrolledBytes) return {blockRegisters};
      return {takenBits(countForAddress(plan, node.a) + countForAddress(plan, node.b), 1)};
    case LirOpKind::Fill:
      if (node.immediate > unrolledBytes) return {blockRegisters};
      return {takenBits(countForAddress(plan, node.a), 1)};
    case LirOpKind::Offset:
    case LirOpKind::Add:
    case LirOpKind::Subtract:
    case LirOpKind::Multiply:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor:
      // Such a node emits nothing by itself; its users count its parts.
      if (where == LocationKind::None || where == LocationKind::Address) return {};
      // A rotation by a variable number takes that number from cl.
      if (isVariableRotation(plan, node)) return {integerBit(rcx), true};
      if (CountedTruth count = countedTruth(plan, node); count.truth) {
        return countClobbers(plan, count.truth);
      }
      if (isScaledSum(plan, node)) {
        return {takenBits(countForAddress(plan, node.a) + countForValue(plan, plan.at(node.b).a))};
      }
      if (isLoadedByUser(plan, node.b)) {
        // The address may need the register of the result. While it is put together from two
        // registers, the result already holds the other operand.
        int forAddress = countForSecond(plan, node.b);
        return {takenBits(1 + forAddress), forAddress > 1};
      }
      return {takenBits(forResult + countForSecond(plan, node.b))};
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide:
    case LirOpKind::JoinFloats:
      if (!isLoadedByUser(plan, node.b)) return {};
      return {takenBits(countForAddress(plan, plan.at(node.b).a))};
    case LirOpKind::SignedDivide:
    case LirOpKind::UnsignedDivide:
    case LirOpKind::SignedRemainder:
    case LirOpKind::UnsignedRemainder: {
      if (shiftedQuotient(plan, node) > 0) return {};
      bool isConstant = constantDivisor(plan, node).has_value();
      // rdx is lost in both cases, as a divide and a widening multiply write it. rcx joins when
      // the operand asked about here cannot be used where it is.
      if (!isDividedInPlace(plan, node, isConstant ? node.a : node.b)) {
        return {integerBit(rcx) | integerBit(rdx)};
      }
      // What is left of a constant division comes from the dividend, in fewer steps elsewhere.
      return {integerBit(rdx), isConstant && isRemainder(node.kind)};
    }
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight:
      // A constant count is part of the instruction, while any other has to be in cl.
      if (plan.at(node.b).kind == LirOpKind::IntConstant) return {};
      return {integerBit(rcx), true};
    case LirOpKind::IntCompare:
      // The user of the flags emits the comparison, and conditionClobbers counts it there.
      if (where == LocationKind::Flags) return {};
      return {compareClobbers(plan, node)};
    case LirOpKind::FloatCompare: return {where == LocationKind::Flags ? 0 : integerBit(rcx)};
    case LirOpKind::FloatToUnsigned: return {integerBit(rcx) | integerBit(r11)};
    case LirOpKind::UnsignedToFloat: return {integerBit(rcx)};
    case LirOpKind::Select: {
      if (isAbsoluteValue(plan, node)) return {};
      if (CountedTruth count = countedTruth(plan, node); count.truth) {
        return countClobbers(plan, count.truth);
      }
      uint32_t forCondition = conditionClobbers(plan, node.a);
      // The truth value is the result itself, so only the comparison costs registers.
      if (isTruthNumber(plan, node)) return {forCondition};
      // A conditional move takes no constant, so rdx is needed when one of the two values must be
      // brought into a register first.
      bool needsMove = countForSecond(plan, node.b) + countForSecond(plan, node.c) > 0 ||
                       isImmediate(plan, node.b) || isImmediate(plan, node.c);
      return {integerBit(r11) | (needsMove ? integerBit(rdx) : 0) | forCondition, true};
    }
    case LirOpKind::ConditionalBranch: return {conditionClobbers(plan, node.a)};
    case LirOpKind::Switch: return {integerBit(r11)};
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: {
      // On Windows the arguments wait in their places while the stack changes.
      bool isForeign = LirCallConvention(node.code) != LirCallConvention::Own;
      // Zero speaks only of setting up the call. What has to outlive the call is saved by
      // selectCall and selectPlatformCall.
      return {plan.isWindows() && isForeign ? allGuarded : 0};
    }
    case LirOpKind::Intrinsic: return {intrinsicClobbers(intrinsicKind(node))};
    // There is no default case, so a compiler can warn when a new kind is missing from the list.
    case LirOpKind::Parameter:
    case LirOpKind::IntConstant:
    case LirOpKind::FloatConstant:
    case LirOpKind::SymbolAddress:
    case LirOpKind::StackSlot:
    case LirOpKind::Negate:
    case LirOpKind::Not:
    case LirOpKind::FloatNegate:
    case LirOpKind::Truncate:
    case LirOpKind::ZeroExtend:
    case LirOpKind::FloatToSigned:
    case LirOpKind::SignedToFloat:
    case LirOpKind::FloatExtend:
    case LirOpKind::FloatTruncate:
    case LirOpKind::GroupItem:
    case LirOpKind::EachInteger:
    case LirOpKind::Branch:
    case LirOpKind::Return:
    case LirOpKind::Unreachable:
    case LirOpKind::Phi: return {};
  }
  failCheck("unknown kind");
}

}  // namespace

// rax, xmm0 and xmm1 are added whatever the node is, so no caller may expect a value to stay in
// them across a node.
uint32_t changeableRegisters(const FunctionPlan& plan, Id<LirNode> node) {
  return clobbersOf(plan, node).registers | integerBit(rax) | integerBit(rsp) | floatBit(0) |
         floatBit(1);
}

void planClobbers(FunctionPlan& plan) {
  // The answers hold for the locations of this moment. If a value moves or is folded into its user
  // afterwards, they have to be worked out again.
  forEachNode(plan,
              [&plan](Id<LirNode> id) { plan.allocator.clobbers[id] = clobbersOf(plan, id); });
}

}  // namespace rung
