/*
 * Translates nodes of the low-level representation into bytecode words at the end of
 * `compiler.code`. `selectBytecode` handles one node: it picks an opcode by kind and type, takes
 * operands from their slots and leaves the larger cases to the functions above it. A slot may hold
 * leftover bits above the width of a narrow integer, so operations that depend on those bits get
 * their operands through `widenValue`, which is given a scratch slot. Constants and folded
 * addresses go into the instruction itself where a form for that exists. `selectCompare` serves
 * both compares that store a value and conditional jumps.
 */
#include "support/text.h"
#include "vm/bytecode_compiler.h"

namespace rung {
namespace {

// Depends on the numbering: the opcodes of a group must follow each other in the same order as the
// widths, compare codes or node kinds that the offset is counted in.
BytecodeOpcode offsetOpcode(BytecodeOpcode first, int64_t offset) {
  return BytecodeOpcode(int64_t(first) + offset);
}

// How to compute an operation: the opcode for two slots, the one for a slot and a constant, and
// the operands to extend to the whole slot first. `isSigned` chooses between sign and zero
// extension.
struct BinaryForm {
  BytecodeOpcode plain = BytecodeOpcode::Nothing;
  BytecodeOpcode immediate = BytecodeOpcode::Nothing;
  bool widensFirst = false;  // the result depends on bits above the width of the first operand
  bool widensSecond = false;
  bool isSigned = false;
};

BinaryForm binaryForm(LirOpKind kind) {
  using enum BytecodeOpcode;
  switch (kind) {
    case LirOpKind::Offset:
    // Addition, multiplication and the bitwise operations need no widening, since the low bits of
    // the result depend only on the low bits of the operands. For 8-bit values with leftovers
    // above, 0x1ff + 0x301 is 0x500, and its low byte is 0 just as for 0xff + 0x01.
    case LirOpKind::Add: return {Add, AddImmediate};
    // x - 5 becomes x + -5. This works only for a constant on the right, as 5 - x has no such
    // form.
    case LirOpKind::Subtract: return {Subtract, AddImmediate};  // of the opposite number
    case LirOpKind::Multiply: return {Multiply, MultiplyImmediate};
    case LirOpKind::SignedDivide: return {DivideSigned, DivideImmediate, true, true, true};
    // Without an immediate opcode, `immediateOperand` has to answer `noImmediate` for this kind,
    // or `Nothing` would be emitted in place of the division.
    case LirOpKind::UnsignedDivide: return {DivideUnsigned, Nothing, true, true, false};
    case LirOpKind::SignedRemainder: return {RemainderSigned, RemainderImmediate, true, true, true};
    case LirOpKind::UnsignedRemainder: return {RemainderUnsigned, Nothing, true, true, false};
    case LirOpKind::And: return {And, AndImmediate};
    case LirOpKind::Or: return {Or, OrImmediate};
    case LirOpKind::Xor: return {Xor, XorImmediate};
    case LirOpKind::ShiftLeft: return {ShiftLeft, ShiftLeftImmediate};
    // A right shift brings the bits above the width down into the result. An 8-bit 0x10 held as
    // 0x310 and shifted by 4 would give 0x31 instead of 0x01.
    case LirOpKind::LogicalShiftRight: return {ShiftRight, ShiftRightImmediate, true, false, false};
    case LirOpKind::ArithmeticShiftRight:
      return {ShiftRightSigned, ShiftRightSignedImmediate, true, false, true};
    default: failCheck("not an operation with two operands");
  }
}

void selectBinary(BytecodeCompiler& compiler, Id<LirNode> id, const LirNode& node) {
  BinaryForm form = binaryForm(node.kind);
  int64_t destination = slotOf(compiler, id);
  // One zero extension of the first operand stands for the whole node here, and the second operand
  // is not read.
  if (keepsLowHalf(compiler.module, node)) {
    return emitBytecodeWord(compiler, BytecodeOpcode::ZeroExtend32, destination,
                            slotOf(compiler, node.a));
  }
  auto operandSlot = [&](Id<LirNode> value, bool widens, int scratch) {
    return widens ? widenValue(compiler, value, form.isSigned, scratch) : slotOf(compiler, value);
  };
  int immediate = immediateOperand(compiler.module, node);
  if (immediate == noImmediate) {
    // The scratch slots differ, so that widening the second operand cannot overwrite the widened
    // first one.
    int64_t a = operandSlot(node.a, form.widensFirst, 0);
    int64_t b = operandSlot(node.b, form.widensSecond, 1);
    emitBytecodeWord(compiler, form.plain, destination, a, b);
    return;
  }
  int64_t value = immediateValue(compiler.module, node, immediate);
  if (node.kind == LirOpKind::Subtract) value = -value;
  // 0 means that the constant is the first operand, so the slot comes from the second: 3 * x is
  // emitted as x times 3.
  int64_t a = operandSlot(immediate == 0 ? node.b : node.a, form.widensFirst, 0);
  emitBytecodeWord(compiler, form.immediate, destination, a, value);
}

/// A move that is not needed when both are the same slot.
void selectMove(BytecodeCompiler& compiler, int64_t destination, int64_t source) {
  if (destination != source) {
    emitBytecodeWord(compiler, BytecodeOpcode::Move, destination, source);
  }
}

void selectExtension(BytecodeCompiler& compiler, Id<LirNode> id, const LirNode& node) {
  using enum BytecodeOpcode;
  int64_t destination = slotOf(compiler, id);
  int64_t source = slotOf(compiler, node.a);
  bool isSigned = node.kind == LirOpKind::SignExtend;
  // Only a zero extension can be left out this way; a value with zeros above it may still need
  // copies of its sign bit there.
  if (!isSigned && isZeroExtended(compiler.module, node.a)) {
    return selectMove(compiler, destination, source);
  }
  // The width of the operand decides, and the type of the result plays no part. Eight bytes fill
  // the slot and leave nothing to extend.
  switch (sizeOf(compiler.module.nodes[node.a].type)) {
    case 1:
      return emitBytecodeWord(compiler, isSigned ? SignExtend8 : ZeroExtend8, destination, source);
    case 2:
      return emitBytecodeWord(compiler, isSigned ? SignExtend16 : ZeroExtend16, destination,
                              source);
    case 4:
      return emitBytecodeWord(compiler, isSigned ? SignExtend32 : ZeroExtend32, destination,
                              source);
    default: return selectMove(compiler, destination, source);
  }
}

// A `Float32` sits in its slot in the form of a 64-bit float, which is why `FloatExtend` is a
// plain move. A cast between it and an integer therefore has to convert to or from the 32-bit
// pattern, while other casts keep the slot as it is.
void selectBitCast(BytecodeCompiler& compiler, Id<LirNode> id, const LirNode& node) {
  int64_t destination = slotOf(compiler, id);
  int64_t source = slotOf(compiler, node.a);
  bool toFloat32 = node.type == LirValueType::Float32;
  bool fromFloat32 = compiler.module.nodes[node.a].type == LirValueType::Float32;
  if (toFloat32 == fromFloat32) return selectMove(compiler, destination, source);
  emitBytecodeWord(compiler,
                   toFloat32 ? BytecodeOpcode::BitsToFloat32 : BytecodeOpcode::Float32ToBits,
                   destination, source);
}

struct AddressOperand {
  int64_t slot = 0;
  int64_t offset = 0;
};

// Splits an address into a slot and a constant offset. A folded sum has no code of its own,
// because `selectBytecode` passes it over, so each load or store adds the constant itself: p + 16
// gives the slot of p and 16.
AddressOperand addressOperand(const BytecodeCompiler& compiler, Id<LirNode> address) {
  if (compiler.values[address].state != BytecodeValueState::FoldedAddress) {
    return {slotOf(compiler, address), 0};
  }
  const LirNode& sum = compiler.module.nodes[address];
  return {slotOf(compiler, sum.a), compiler.module.nodes[sum.b].immediate};
}

/// The opcode for a value of the type, from the five for 8, 16, 32 and 64 bits and 32-bit floats.
BytecodeOpcode accessOpcode(BytecodeOpcode first, LirValueType type) {
  // Has to come before the switch over sizes, which would treat the float as a 32-bit integer.
  if (type == LirValueType::Float32) return offsetOpcode(first, 4);
  switch (sizeOf(type)) {
    case 1: return first;
    case 2: return offsetOpcode(first, 1);
    case 4: return offsetOpcode(first, 2);
    default: return offsetOpcode(first, 3);
  }
}

void emitArguments(BytecodeCompiler& compiler, std::span<const Id<LirNode>> arguments) {
  // Packs four slot numbers of 16 bits into a word, the first in the lowest bits. Five arguments
  // take two words, with the fifth in the low bits of the second; without arguments no word is
  // added.
  for (size_t i = 0; i < arguments.size(); i += 4) {
    uint64_t word = 0;
    for (size_t k = i; k < std::min(i + 4, arguments.size()); k++) {
      word |= uint64_t(slotOf(compiler, arguments[k])) << (k - i) * 16;
    }
    compiler.code.push_back(word);
  }
}

void selectCall(BytecodeCompiler& compiler, Id<LirNode> id, const LirNode& node) {
  const LowIrModule& module = compiler.module;
  std::span<const Id<LirNode>> arguments = lirOperands(module, node);
  auto count = int64_t(arguments.size());
  // The instruction names a destination in any case, so a call without a value is given a scratch
  // slot.
  int64_t destination = hasValue(node) ? slotOf(compiler, id) : scratchSlot(compiler, 2);
  if (node.kind == LirOpKind::CallIndirect) {
    emitBytecodeWord(compiler, BytecodeOpcode::CallValue, destination, count,
                     slotOf(compiler, node.a));
  } else {
    const LirSymbol& symbol = module.symbols[node.symbol];
    // The fiber switch routine is a function by its symbol, but it is sent to the error below
    // instead of being called.
    bool isFunction = symbol.kind == LirSymbolKind::Function &&
                      Id<LirFunction>{symbol.row} != module.fiberSwitchRoutine;
    if (isFunction) {
      emitBytecodeWord(compiler, BytecodeOpcode::Call, destination, count);
      // Must follow the `Call` word directly: the validation of an image expects the function
      // reference there, and the argument words come after it.
      emitSymbolWord(compiler, node.symbol, true);
    } else if (symbol.kind == LirSymbolKind::External) {
      emitBytecodeWord(compiler, BytecodeOpcode::CallImport, destination, count);
      emitRawWord(compiler, symbol.row);
    } else {
      reportBytecodeError(compiler,
                          joinTexts("'", symbol.name, "' cannot be called in the virtual machine"));
      // The `Trap` takes the place of the call, so neither argument words nor a call site may
      // follow.
      return emitBytecodeWord(compiler, BytecodeOpcode::Trap);
    }
  }
  emitArguments(compiler, arguments);
  // Recorded after the arguments, so the offset is that of the word behind the whole call, in
  // bytes. A call at word 10 with a function word and one argument word ends before word 13, which
  // gives 104.
  compiler.callSites.push_back({.offset = int64_t(compiler.code.size()) * 8,
                                .location = node.location,
                                .scope = module.nodeScopes[id]});
}

void selectIntrinsic(BytecodeCompiler& compiler, Id<LirNode> id, const LirNode& node) {
  int64_t destination = slotOf(compiler, id);
  std::span<const Id<LirNode>> operands = lirOperands(compiler.module, node);
  auto operand = [&](size_t i) { return slotOf(compiler, operands[i]); };
  auto emit = [&compiler](BytecodeOpcode opcode, int64_t d = 0, int64_t a = 0, int64_t b = 0) {
    emitBytecodeWord(compiler, opcode, d, a, b);
  };
  switch (intrinsicKind(node)) {
    case LirIntrinsicKind::SquareRoot:
      emit(BytecodeOpcode::SquareRoot, destination, operand(0));
      // The opcode is the same for both float types, so a `Float32` result is rounded in place
      // afterwards.
      if (node.type == LirValueType::Float32) {
        emit(BytecodeOpcode::RoundToFloat32, destination, destination);
      }
      return;
    case LirIntrinsicKind::Floor: return emit(BytecodeOpcode::Floor, destination, operand(0));
    case LirIntrinsicKind::Ceiling: return emit(BytecodeOpcode::Ceiling, destination, operand(0));
    case LirIntrinsicKind::Truncate: return emit(BytecodeOpcode::Truncate, destination, operand(0));
    // The names cross here: the opcode `FrameAddress` belongs to the intrinsic `StackAddress` in
    // the next case, not to this one.
    case LirIntrinsicKind::FrameAddress: return emit(BytecodeOpcode::CallChain, destination);
    case LirIntrinsicKind::StackAddress: return emit(BytecodeOpcode::FrameAddress, destination);
    case LirIntrinsicKind::Trap: return emit(BytecodeOpcode::Trap);
    case LirIntrinsicKind::CopyMemory:
      // The memory operations use all three fields for operands; D holds the first of them and not
      // a result.
      return emit(BytecodeOpcode::Copy, operand(0), operand(1), operand(2));
    case LirIntrinsicKind::MoveMemory:
      return emit(BytecodeOpcode::MoveMemory, operand(0), operand(1), operand(2));
    case LirIntrinsicKind::FillMemory:
      return emit(BytecodeOpcode::Fill, operand(0), operand(1), operand(2));
    case LirIntrinsicKind::SystemCall:
      reportBytecodeError(compiler, "the virtual machine has no system calls");
      return emit(BytecodeOpcode::Trap);
    case LirIntrinsicKind::ReadThreadBlock:
    case LirIntrinsicKind::SetThreadBlock:
    case LirIntrinsicKind::EnterThreadBlock:
    case LirIntrinsicKind::LeaveThreadBlock:
    case LirIntrinsicKind::AtomicAdd:
    case LirIntrinsicKind::AtomicCompareAndSwap:
    case LirIntrinsicKind::MemoryFence:
      reportBytecodeError(compiler, joinTexts("the virtual machine has no intrinsic ", node.code));
  }
}

void selectSelect(BytecodeCompiler& compiler, Id<LirNode> id, const LirNode& node) {
  // The condition may be narrower than its slot, so the bits above it are cleared first. This can
  // emit an instruction, so it has to happen before the `Select` word.
  int64_t condition = widenValue(compiler, node.a, false, 0);
  emitBytecodeWord(compiler, BytecodeOpcode::Select, slotOf(compiler, id), condition,
                   slotOf(compiler, node.b));
  // The word has room for three slots only, so the fourth goes into a raw word right behind it.
  emitRawWord(compiler, slotOf(compiler, node.c));
}

}  // namespace

// Emits a compare that stores its result in `destination`, or a conditional jump if that is
// negative. A jump has its operands in D and A, and its target word is left for the caller to add.
void selectCompare(BytecodeCompiler& compiler, const LirNode& node, int64_t destination,
                   bool inverted) {
  LirCompareCode code = compareCode(node);
  // Turns a < b into a >= b, for a jump that is to be taken when the condition fails.
  if (inverted) code = negatedCompare(code);
  bool isSigned = !isUnsignedCompare(code);
  bool asJump = destination < 0;
  int immediate = immediateOperand(compiler.module, node);
  if (immediate == noImmediate) {
    int64_t a = widenValue(compiler, node.a, isSigned, 0);
    int64_t b = widenValue(compiler, node.b, isSigned, 1);
    if (asJump) {
      // Works because the compare codes and the opcodes of each of the four groups used here are
      // in the same order.
      emitBytecodeWord(compiler, offsetOpcode(BytecodeOpcode::JumpEqual, int(code)), a, b);
    } else {
      emitBytecodeWord(compiler, offsetOpcode(BytecodeOpcode::Equal, int(code)), destination, a, b);
    }
    return;
  }
  // The immediate forms have the constant on the right, so the compare is turned around: 5 < x
  // becomes x > 5. Unlike the negation above, this keeps the outcome.
  if (immediate == 0) code = mirroredCompare(code);
  int64_t value = immediateValue(compiler.module, node, immediate);
  int64_t a = widenValue(compiler, immediate == 0 ? node.b : node.a, isSigned, 0);
  if (asJump) {
    emitBytecodeWord(compiler, offsetOpcode(BytecodeOpcode::JumpEqualImmediate, int(code)), a,
                     value);
  } else {
    emitBytecodeWord(compiler, offsetOpcode(BytecodeOpcode::EqualImmediate, int(code)), destination,
                     a, value);
  }
}

void selectBytecode(BytecodeCompiler& compiler, Id<LirNode> id) {
  const LirNode& node = compiler.module.nodes[id];
  // A node in another state gets no code here. A folded address, for one, is worked into the loads
  // and stores that use it.
  if (compiler.values[id].state != BytecodeValueState::Computed) return;
  auto emit = [&](BytecodeOpcode opcode) {
    emitBytecodeWord(compiler, opcode, slotOf(compiler, id), slotOf(compiler, node.a));
  };
  auto emitWithTwo = [&](BytecodeOpcode opcode) {
    emitBytecodeWord(compiler, opcode, slotOf(compiler, id), slotOf(compiler, node.a),
                     slotOf(compiler, node.b));
  };
  bool isFloat32 = node.type == LirValueType::Float32;
  switch (node.kind) {
    // No instruction computes these; a parameter, for one, is already in its slot when the
    // function begins.
    case LirOpKind::Parameter:
    case LirOpKind::Phi: return;
    case LirOpKind::IntConstant:
    case LirOpKind::FloatConstant:
    case LirOpKind::SymbolAddress: return loadConstant(compiler, id);
    case LirOpKind::StackSlot:
      // The wide form leaves more than 16 bits for the offset of the object in the frame.
      compiler.code.push_back(bytecodeWideWord(BytecodeOpcode::ObjectAddress, slotOf(compiler, id),
                                               compiler.values[id].objectOffset));
      return;
    case LirOpKind::Load: {
      AddressOperand address = addressOperand(compiler, node.a);
      return emitBytecodeWord(compiler, accessOpcode(BytecodeOpcode::Load8, node.type),
                              slotOf(compiler, id), address.slot, address.offset);
    }
    case LirOpKind::Store: {
      AddressOperand address = addressOperand(compiler, node.b);
      // A store has no result, so D holds the slot of the value to be written.
      return emitBytecodeWord(compiler, accessOpcode(BytecodeOpcode::Store8, node.type),
                              slotOf(compiler, node.a), address.slot, address.offset);
    }
    case LirOpKind::Copy:
      emitBytecodeWord(compiler, BytecodeOpcode::CopyConstant, slotOf(compiler, node.a),
                       slotOf(compiler, node.b));
      // The size takes a raw word of its own and so is not limited to the 16 bits of a field.
      return emitRawWord(compiler, node.immediate);
    case LirOpKind::Fill:
      emitBytecodeWord(compiler, BytecodeOpcode::FillConstant, slotOf(compiler, node.a),
                       node.code & 0xff);
      return emitRawWord(compiler, node.immediate);
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide:
      return emitWithTwo(
          offsetOpcode(isFloat32 ? BytecodeOpcode::AddFloat32 : BytecodeOpcode::AddFloat,
                       int(node.kind) - int(LirOpKind::FloatAdd)));
    case LirOpKind::Negate: return emit(BytecodeOpcode::Negate);
    case LirOpKind::Not: return emit(BytecodeOpcode::Not);
    case LirOpKind::FloatNegate: return emit(BytecodeOpcode::NegateFloat);
    case LirOpKind::IntCompare:
      // Such a compare becomes part of the conditional jump that uses it, so no value is stored
      // for it.
      if (isFusedCompare(compiler, compiler.currentBlock, id)) return;
      return selectCompare(compiler, node, slotOf(compiler, id), false);
    case LirOpKind::FloatCompare:
      return emitWithTwo(
          offsetOpcode(BytecodeOpcode::EqualFloat, node.code - int(LirCompareCode::FloatEqual)));
    case LirOpKind::Truncate:
    case LirOpKind::FloatExtend:
      // Truncation leaves the bits above the new width where they are; `widenValue` deals with
      // them in front of operations that they would disturb.
      return selectMove(compiler, slotOf(compiler, id), slotOf(compiler, node.a));
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend: return selectExtension(compiler, id, node);
    case LirOpKind::FloatToSigned: return emit(BytecodeOpcode::FloatToSigned);
    case LirOpKind::FloatToUnsigned: return emit(BytecodeOpcode::FloatToUnsigned);
    case LirOpKind::SignedToFloat:
      // The conversion reads the whole slot, so a narrow integer needs its sign extended first: an
      // 8-bit -1 held as 0xff would otherwise become 255.
      return emitBytecodeWord(
          compiler, isFloat32 ? BytecodeOpcode::SignedToFloat32 : BytecodeOpcode::SignedToFloat,
          slotOf(compiler, id), widenValue(compiler, node.a, true, 0));
    case LirOpKind::UnsignedToFloat:
      return emitBytecodeWord(
          compiler, isFloat32 ? BytecodeOpcode::UnsignedToFloat32 : BytecodeOpcode::UnsignedToFloat,
          slotOf(compiler, id), widenValue(compiler, node.a, false, 0));
    case LirOpKind::FloatTruncate: return emit(BytecodeOpcode::RoundToFloat32);
    case LirOpKind::BitCast: return selectBitCast(compiler, id, node);
    case LirOpKind::Select: return selectSelect(compiler, id, node);
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return selectCall(compiler, id, node);
    case LirOpKind::Intrinsic: return selectIntrinsic(compiler, id, node);
    case LirOpKind::Branch:
    case LirOpKind::ConditionalBranch:
    case LirOpKind::Return:
    case LirOpKind::Unreachable:
    case LirOpKind::Switch: return selectTransfer(compiler, node);
    // A kind that is missing above ends up here too, and the check in `binaryForm` then fails.
    default: return selectBinary(compiler, id, node);  // `Offset` and integer arithmetic
  }
}

}  // namespace rung
