/*
 * Turns single nodes of the low-level representation into WebAssembly instructions.
 * `emitInstruction` chooses by the node's kind, and the operands go through `emitValue` and its
 * variants, which write an operand's own instruction in place, read a local or use what the stack
 * already holds, as `state.places` says. Thus a tree of nodes is written by recursion, operands
 * before operators. The same code also runs dry while `state.reads` is set: then it notes the
 * order of reads and writes no bytes, so both runs have to take the same path through the
 * operands. Addresses are split into a part on the stack and a constant that memory instructions
 * add themselves.
 */
#include <algorithm>
#include <optional>

#include "lir/low_ir_builder.h"
#include "support/float_bits.h"
#include "support/text.h"
#include "web/function_emitter.h"

// Integers of 8, 16 and 32 bits and truth values are 32-bit values of the machine; the upper bits
// of narrow ones mean nothing unless `isZeroExtended` says that they are 0, which they are in every
// argument and result. Pointers are 64-bit values, but addresses have 32 bits.

namespace rung {
namespace {

using enum WasmOp;

/// Copies and zero fills up to this size are written as loads and stores: for larger ones the
/// engine leaves the compiled code.
constexpr int64_t largestUnrolledSize = 64;

void addError(FunctionEmitter& state, std::string_view text) {
  // A dry run stays silent, so that going over the same node again to write it does not repeat the
  // message.
  if (state.reads) return;
  state.emitter.errors.push_back(joinTexts("the function '", state.function.linkName, "' ", text));
}

// The alignment is a power of two and only a hint to the machine; 0 promises nothing and fits
// every address. The offset is written without a sign, so it must not be negative.
void emitMemoryOp(FunctionEmitter& state, WasmOp op, int alignment, int64_t offset) {
  emitOp(state, op);
  emitUnsigned(state, uint64_t(alignment));
  emitUnsigned(state, uint64_t(offset));
}

/// Leaves room for a number that the linker knows.
void emitField(FunctionEmitter& state, RelocationKind kind, Id<LirSymbol> target, int64_t addend) {
  if (state.reads) return;
  Bytes& code = state.code.bytes;
  // Recorded before the code grows, because the offset is where the field begins.
  state.relocations.push_back(
      {.offset = int64_t(code.size()), .kind = kind, .target = target, .addend = addend});
  code.resize(code.size() + size_t(fieldSize(kind)));
}

void emitFunctionNumber(FunctionEmitter& state, Id<LirSymbol> symbol, int32_t number) {
  // In a unit the relocation names the symbol and `number` is ignored, so it may still be -1
  // there.
  if (state.emitter.isUnit) return emitField(state, RelocationKind::WasmFunction, symbol, 0);
  emitUnsigned(state, uint64_t(number));
}

void emitI64(FunctionEmitter& state, int64_t value) {
  emitOp(state, I64Const);
  if (!state.reads) state.code.writeSignedLeb(value);
}

bool isNarrow(LirValueType type) {
  return type == LirValueType::Int8 || type == LirValueType::Int16;
}

/// The bits of a narrow or 32-bit constant, extended as asked.
int64_t constantBits(const LirNode& node, bool isSigned) {
  // An Int8 constant with the bits 0xff gives -1 when signed and 255 when not. Wider constants
  // come back unchanged, and `emitI32` cuts them to 32 bits.
  switch (node.type) {
    case LirValueType::Int8: return isSigned ? int8_t(node.immediate) : uint8_t(node.immediate);
    case LirValueType::Int16: return isSigned ? int16_t(node.immediate) : uint16_t(node.immediate);
    default: return node.immediate;
  }
}

void emitFloat(FunctionEmitter& state, const LirNode& node) {
  // The dry run needs to know that an instruction stands here, not which form it has.
  if (state.reads) return emitOp(state, F64Const);
  double value = lirFloatValue(node);
  auto narrow = float(value);
  // Most constants fit into the shorter form.
  bool isShort = node.type == LirValueType::Float32 || double(narrow) == value;
  emitOp(state, isShort ? F32Const : F64Const);
  if (isShort) {
    state.code.writeU32(uint32_t(encodeFloat32Bits(narrow)));
    if (node.type == LirValueType::Float64) emitOp(state, F64PromoteF32);
  } else {
    state.code.writeU64(encodeFloat64Bits(value));
  }
}

void convert(FunctionEmitter& state, WasmType from, WasmType to) {
  if (from == to) return;
  if (from == WasmType::I64 && to == WasmType::I32) {
    emitOp(state, I32WrapI64);
  } else if (from == WasmType::I32 && to == WasmType::I64) {
    // The upper half is filled with zeros. Whoever needs the sign has to extend before, as
    // `emitExtension` does.
    emitOp(state, I64ExtendUnsigned);
  } else if (from == WasmType::F32 && to == WasmType::F64) {
    emitOp(state, F64PromoteF32);
  } else if (from == WasmType::F64 && to == WasmType::F32) {
    emitOp(state, F32DemoteF64);
  } else {
    addError(state, "mixes integers and floats");
  }
}

/// With the upper bits that the sign, or its absence, asks for.
void emitExtended(FunctionEmitter& state, Id<LirNode> id, bool isSigned) {
  const LirNode& node = state.module.nodes[id];
  // Constants are extended here and now, which saves the instructions for it.
  if (node.kind == LirOpKind::IntConstant && isNarrow(node.type)) {
    return emitI32(state, constantBits(node, isSigned));
  }
  emitValue(state, id);
  if (!isNarrow(node.type)) return;
  bool isByte = node.type == LirValueType::Int8;
  if (isSigned) {
    bool isTruthValue = node.kind == LirOpKind::IntCompare || node.kind == LirOpKind::FloatCompare;
    // Compares leave 0 or 1, so the sign bit of the narrow type is 0 and extending would change
    // nothing.
    if (!isTruthValue) emitOp(state, isByte ? I32Extend8Signed : I32Extend16Signed);
  } else if (!state.places[id].isZeroExtended) {
    emitI32(state, isByte ? 0xff : 0xffff);
    emitOp(state, I32And);
  }
}

/// Opcodes of the 32-bit form; those of the 64-bit form stand 18 behind.
WasmOp arithmeticOp(const LirNode& node) {
  // The sums rely on the machine's order of opcodes: add, subtract, multiply, signed and unsigned
  // divide, signed and unsigned remainder, and, or, xor, shift left, then the arithmetic and the
  // logical shift right.
  switch (node.kind) {
    case LirOpKind::Add: return I32Add;
    case LirOpKind::Subtract: return I32Subtract;
    case LirOpKind::Multiply: return I32Add + 2;
    case LirOpKind::SignedDivide: return I32Add + (hasNonNegativeDividend(node) ? 4 : 3);
    case LirOpKind::UnsignedDivide: return I32Add + 4;
    case LirOpKind::SignedRemainder: return I32Add + (hasNonNegativeDividend(node) ? 6 : 5);
    case LirOpKind::UnsignedRemainder: return I32Add + 6;
    case LirOpKind::And: return I32And;
    case LirOpKind::Or: return I32And + 1;
    case LirOpKind::Xor: return I32Xor;
    case LirOpKind::ShiftLeft: return I32Xor + 1;
    case LirOpKind::ArithmeticShiftRight: return I32Xor + 2;
    case LirOpKind::LogicalShiftRight: return I32Xor + 3;
    default: failCheck("no arithmetic of integers");
  }
}
constexpr int wideArithmetic = int(I64Add) - int(I32Add);

/// The low 32 bits of a 64-bit value that is computed here, when they need only those of its parts.
bool emitLowHalf(FunctionEmitter& state, Id<LirNode> id) {
  // When the result is false, nothing has been written, and `emitValueAs` falls back to the whole
  // value and a wrap. Sums, products and bitwise operations qualify because their low 32 bits
  // depend on the low 32 bits of the operands alone. Right shifts and divisions are refused, as
  // upper bits move down in them.
  const LirNode& node = state.module.nodes[id];
  if (wasmTypeOf(node.type) != WasmType::I64) return false;
  if (node.kind == LirOpKind::IntConstant) {
    emitI32(state, node.immediate);
    return true;
  }
  // A value that is not written inside its user is already computed elsewhere; it is read and
  // wrapped instead of computed again.
  if (!state.places[id].isPartOfUser) return false;
  switch (node.kind) {
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend:
      if (wasmTypeOf(state.module.nodes[node.a].type) == WasmType::I64) return false;
      // The step to 64 bits falls away; what remains is to extend a source of 8 or 16 bits within
      // the 32.
      emitExtended(state, node.a, node.kind == LirOpKind::SignExtend);
      return true;
    case LirOpKind::ShiftLeft: {
      const LirNode& distance = state.module.nodes[node.b];
      // The 32-bit shift takes its distance modulo 32. A shift by 40 would become one by 8,
      // although the low half of the result is 0.
      if (distance.kind != LirOpKind::IntConstant || distance.immediate >= 32) return false;
      break;
    }
    case LirOpKind::Offset:
    case LirOpKind::Add:
    case LirOpKind::Subtract:
    case LirOpKind::Multiply:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor: break;
    default: return false;
  }
  // Each operand may in turn be narrowed, so a whole 64-bit address computation can become 32-bit
  // code.
  emitValueAs(state, node.a, WasmType::I32);
  emitValueAs(state, node.b, WasmType::I32);
  emitOp(state, node.kind == LirOpKind::Offset ? I32Add : arithmeticOp(node));
  return true;
}

/// Puts the address, without the constant that is the result, on the operand stack.
int64_t emitAddress(FunctionEmitter& state, Id<LirNode> id) {
  // The caller must add the result, either in the offset of a memory instruction or as
  // `emitWholeAddress` does. Otherwise slots, globals and folded offsets lead to the wrong place.
  const LirNode& node = state.module.nodes[id];
  const ValuePlace& place = state.places[id];
  if (node.kind == LirOpKind::StackSlot) {
    emitLocal(state, LocalGet, state.frameLocal);
    return place.offset;
  }
  if (node.kind == LirOpKind::SymbolAddress &&
      state.module.symbols[node.symbol].kind == LirSymbolKind::Global) {
    // The linker puts the full address into the constant, so nothing is left to add.
    if (state.emitter.isUnit) {
      emitAddressI32(state, node.symbol, 0);
      return 0;
    }
    // The address itself becomes the offset of the memory instruction, on top of a base of 0.
    emitI32(state, 0);
    return state.reads ? 0 : wasmSymbolAddress(state.emitter, node.symbol);
  }
  // Nothing is computed for a folded offset: a stack slot at 16 with a folded constant of 8 leaves
  // the frame's address on the stack and returns 24.
  if (place.isFoldedAddress) {
    return emitAddress(state, node.a) + state.module.nodes[node.b].immediate;
  }
  emitValueAs(state, id, WasmType::I32);
  return 0;
}

// For users without an offset field of their own, such as the bulk memory instructions and the
// value of a stack slot.
void emitWholeAddress(FunctionEmitter& state, Id<LirNode> id) {
  int64_t offset = emitAddress(state, id);
  if (offset == 0) return;
  emitI32(state, offset);
  emitOp(state, I32Add);
}

struct MemoryPiece {
  int64_t size = 0;
  int alignment = 0;  // its power of two
  WasmOp load{};
  WasmOp store{};
};
// Ordered from large to small, because `forEachPiece` takes as many of each size as fit before it
// goes on. The narrow loads may fill up with zeros, since the matching stores take the low bits
// alone.
constexpr MemoryPiece memoryPieces[] = {{8, 3, I64Load, I64Store},
                                        {4, 2, I32Load, I32Store},
                                        {2, 1, I32Load16U, I32Store16},
                                        {1, 0, I32Load8U, I32Store8}};

/// Calls `emit(piece, offset)` for pieces that make up the size.
template <typename Emit>
void forEachPiece(int64_t size, Emit emit) {
  // A size of 15 gives 8 bytes at 0, 4 at 8, 2 at 12 and 1 at 14. A size of 0 gives no piece.
  int64_t offset = 0;
  for (const MemoryPiece& piece : memoryPieces) {
    for (; size - offset >= piece.size; offset += piece.size) emit(piece, offset);
  }
}

/// `pushAddress` puts an address on the stack and gives the constant that is still to be added.
template <typename PushAddress>
void emitZeroStores(FunctionEmitter& state, int64_t size, PushAddress pushAddress) {
  forEachPiece(size, [&](const MemoryPiece& piece, int64_t offset) {
    // Every store consumes its address, so it is pushed again for each piece; `pushAddress` must
    // be fit to run repeatedly.
    int64_t start = pushAddress();
    emitZero(state, piece.size == 8 ? WasmType::I64 : WasmType::I32);
    emitMemoryOp(state, piece.store, 0, start + offset);
  });
}

void emitLoad(FunctionEmitter& state, const LirNode& node) {
  int64_t offset = emitAddress(state, node.a);
  // Loads of 8 and 16 bits fill the upper bits of the 32-bit value with zeros. The last case takes
  // the remaining types, which are 64 bits wide in the machine.
  switch (node.type) {
    case LirValueType::Int8: return emitMemoryOp(state, I32Load8U, 0, offset);
    case LirValueType::Int16: return emitMemoryOp(state, I32Load16U, 1, offset);
    case LirValueType::Int32: return emitMemoryOp(state, I32Load, 2, offset);
    case LirValueType::Float32: return emitMemoryOp(state, F32Load, 2, offset);
    case LirValueType::Float64: return emitMemoryOp(state, F64Load, 3, offset);
    default: return emitMemoryOp(state, I64Load, 3, offset);
  }
}

/// The 64-bit value in a local of which the store takes the low part.
Id<LirNode> widerValue(const FunctionEmitter& state, Id<LirNode> value) {
  const LirNode& node = state.module.nodes[value];
  if (node.kind != LirOpKind::Truncate || !state.places[value].isPartOfUser) return {};
  const LirNode& source = state.module.nodes[node.a];
  // The source must be kept outside its user. If it were computed as part of the truncation,
  // `emitValueAs` could narrow that computation instead.
  bool isKept = hasPlaceInBlock(source.kind) && !state.places[node.a].isPartOfUser;
  return isKept && wasmTypeOf(source.type) == WasmType::I64 ? node.a : Id<LirNode>{};
}

void emitStore(FunctionEmitter& state, const LirNode& node) {
  int64_t offset = emitAddress(state, node.b);
  // The narrow stores of the I64 group take the low bits of the wide value, which saves the wrap.
  // Their opcodes follow each other by size, so the alignment of 0, 1 or 2 also selects the store.
  if (Id<LirNode> wide = widerValue(state, node.a)) {
    int alignment = sizeOf(node.type) / 2;  // of 1, 2 and 4 bytes
    emitValue(state, wide);
    return emitMemoryOp(state, I64Store8 + alignment, alignment, offset);
  }
  // Unknown upper bits do no harm here, as a narrow store ignores them.
  emitValueAs(state, node.a, wasmTypeOf(node.type));
  switch (node.type) {
    case LirValueType::Int8: return emitMemoryOp(state, I32Store8, 0, offset);
    case LirValueType::Int16: return emitMemoryOp(state, I32Store16, 1, offset);
    case LirValueType::Int32: return emitMemoryOp(state, I32Store, 2, offset);
    case LirValueType::Float32: return emitMemoryOp(state, F32Store, 2, offset);
    case LirValueType::Float64: return emitMemoryOp(state, F64Store, 3, offset);
    default: return emitMemoryOp(state, I64Store, 3, offset);
  }
}

void emitCopyMemory(FunctionEmitter& state) {
  emitExtendedOp(state, WasmExtendedOp::CopyMemory);
  // The two zeros are the numbers of the target's and the source's memory.
  emitUnsigned(state, 0);
  emitUnsigned(state, 0);
}

void emitFillMemory(FunctionEmitter& state) {
  emitExtendedOp(state, WasmExtendedOp::FillMemory);
  emitUnsigned(state, 0);
}

void emitCopy(FunctionEmitter& state, const LirNode& node) {
  // The bulk instruction takes target, source and size in this order and has no offset fields,
  // hence the whole addresses.
  if (node.immediate > largestUnrolledSize) {
    emitWholeAddress(state, node.a);
    emitWholeAddress(state, node.b);
    emitI32(state, node.immediate);
    return emitCopyMemory(state);
  }
  forEachPiece(node.immediate, [&](const MemoryPiece& piece, int64_t offset) {
    // The target's address goes first, to lie below the loaded value when the store takes both. 12
    // bytes become one I64 piece and one I32 piece.
    int64_t target = emitAddress(state, node.a);
    int64_t source = emitAddress(state, node.b);
    emitMemoryOp(state, piece.load, 0, source + offset);
    emitMemoryOp(state, piece.store, 0, target + offset);
  });
}

void emitFill(FunctionEmitter& state, const LirNode& node) {
  // The unrolled form can write nothing but zeros; any other byte takes the bulk instruction even
  // for a small size.
  if (node.code == 0 && node.immediate <= largestUnrolledSize) {
    return emitZeroStores(state, node.immediate, [&] { return emitAddress(state, node.a); });
  }
  emitWholeAddress(state, node.a);
  emitI32(state, uint8_t(node.code));
  emitI32(state, node.immediate);
  emitFillMemory(state);
}

void emitArithmetic(FunctionEmitter& state, const LirNode& node) {
  WasmType type = wasmTypeOf(node.type);
  // Division and right shifts let upper bits reach the result, so narrow operands are extended
  // first. The other operations get the low bits right regardless: for Int8, 200 + 100 = 300,
  // whose low 8 bits are 44 as they should be.
  switch (node.kind) {
    case LirOpKind::SignedDivide:
    case LirOpKind::SignedRemainder:
    case LirOpKind::UnsignedDivide:
    case LirOpKind::UnsignedRemainder: {
      bool isSigned = isSignedDivision(node.kind);
      emitExtended(state, node.a, isSigned);
      emitExtended(state, node.b, isSigned);
      break;
    }
    case LirOpKind::ArithmeticShiftRight:
    case LirOpKind::LogicalShiftRight:
      emitExtended(state, node.a, node.kind == LirOpKind::ArithmeticShiftRight);
      emitValueAs(state, node.b, type);
      break;
    default: emitValueAs(state, node.a, type); emitValueAs(state, node.b, type);
  }
  emitOp(state, arithmeticOp(node) + (type == WasmType::I64 ? wideArithmetic : 0));
}

/// How far behind `I32Equal` and `I64Equal` the compare stands.
int compareOffset(LirCompareCode code) {
  using enum LirCompareCode;
  // These numbers follow the machine's order of compares, which is the same for both widths, so
  // one table serves I32 and I64.
  switch (code) {
    case Equal: return 0;
    case NotEqual: return 1;
    case SignedLess: return 2;
    case UnsignedLess: return 3;
    case SignedGreater: return 4;
    case UnsignedGreater: return 5;
    case SignedLessOrEqual: return 6;
    case UnsignedLessOrEqual: return 7;
    case SignedGreaterOrEqual: return 8;
    case UnsignedGreaterOrEqual: return 9;
    default: failCheck("no compare of integers");
  }
}

/// A condition may be any number; a value is 0 or 1.
void emitIntCompare(FunctionEmitter& state, const LirNode& node, LirCompareCode code,
                    bool isCondition) {
  const LirNode& other = state.module.nodes[node.b];
  bool isWide = wasmTypeOf(state.module.nodes[node.a].type) == WasmType::I64;
  bool isSigned = isSignedCompare(code);
  // The machine compares all 32 bits, so unknown upper bits would make equal narrow values differ.
  emitExtended(state, node.a, isSigned);
  if (other.kind == LirOpKind::IntConstant && constantBits(other, false) == 0) {
    if (code == LirCompareCode::Equal) return emitOp(state, isWide ? I64IsZero : I32IsZero);
    // The number itself serves as the condition, being nonzero exactly when the compare holds. As
    // a value, 5 != 0 must give 1, and a wide number cannot be a condition, because the machine
    // wants an I32 there.
    if (code == LirCompareCode::NotEqual && isCondition && !isWide) return;
  }
  emitExtended(state, node.b, isSigned);
  emitOp(state, (isWide ? I64Equal : I32Equal) + compareOffset(code));
}

void emitFloatCompare(FunctionEmitter& state, const LirNode& node) {
  emitValue(state, node.a);
  emitValue(state, node.b);
  // The width comes from an operand, since the node's own type is that of the truth value.
  bool isWide = state.module.nodes[node.a].type == LirValueType::Float64;
  int offset = 0;
  switch (compareCode(node)) {
    case LirCompareCode::FloatEqual: offset = 0; break;
    case LirCompareCode::FloatNotEqual: offset = 1; break;
    case LirCompareCode::FloatLess: offset = 2; break;
    case LirCompareCode::FloatGreater: offset = 3; break;
    case LirCompareCode::FloatLessOrEqual: offset = 4; break;
    case LirCompareCode::FloatGreaterOrEqual: offset = 5; break;
    default: failCheck("no compare of floats");
  }
  emitOp(state, (isWide ? F64Equal : F32Equal) + offset);
}

/// Loads extend by themselves.
void emitExtendingLoad(FunctionEmitter& state, const LirNode& load, WasmType type, bool isSigned) {
  int alignment = sizeOf(load.type) / 2;  // of 1, 2 and 4 bytes
  int64_t offset = emitAddress(state, load.a);
  // From the 8-bit signed load, each larger size stands two opcodes further and the unsigned form
  // one more: 16 bits unsigned is 2 * 1 + 1 = 3 behind. A load of 4 bytes must widen to I64, as
  // the I32 group ends with 16 bits.
  WasmOp first = type == WasmType::I64 ? I64Load8Signed : I32Load8Signed;
  emitMemoryOp(state, first + 2 * alignment + (isSigned ? 0 : 1), alignment, offset);
}

void emitExtension(FunctionEmitter& state, const LirNode& node) {
  bool isSigned = node.kind == LirOpKind::SignExtend;
  const LirNode& source = state.module.nodes[node.a];
  // The load is merged only when it is written inside this node. A value that was loaded at its
  // own place must not be read from memory a second time.
  if (source.kind == LirOpKind::Load && state.places[node.a].isPartOfUser &&
      sizeOf(source.type) < 8) {
    return emitExtendingLoad(state, source, wasmTypeOf(node.type), isSigned);
  }
  WasmType from = wasmTypeOf(source.type);
  // Two steps: first the narrow bits are extended within 32 bits, then the value grows to 64. An
  // Int8 of 0xff with its sign becomes -1 as I32 and stays -1 as I64; towards a 32-bit type the
  // first step is enough.
  emitExtended(state, node.a, isSigned);
  if (from == WasmType::I32 && wasmTypeOf(node.type) == WasmType::I64) {
    emitOp(state, isSigned ? I64ExtendSigned : I64ExtendUnsigned);
  }
}

void emitFloatToInt(FunctionEmitter& state, const LirNode& node) {
  emitValue(state, node.a);
  // The numbers 0 to 7 are the saturating conversions: Float64 to an unsigned 64-bit integer is 4
  // + 2 + 1 = 7. They do not trap; a value out of range becomes the nearest limit, and NaN becomes
  // 0.
  int kind = (wasmTypeOf(node.type) == WasmType::I64 ? 4 : 0) +
             (state.module.nodes[node.a].type == LirValueType::Float64 ? 2 : 0) +
             (node.kind == LirOpKind::FloatToUnsigned ? 1 : 0);
  emitExtendedOp(state, WasmExtendedOp(kind));
}

void emitIntToFloat(FunctionEmitter& state, const LirNode& node) {
  bool isSigned = node.kind == LirOpKind::SignedToFloat;
  // The conversion reads all bits of the machine's type, so narrow integers need proper upper bits
  // first.
  emitExtended(state, node.a, isSigned);
  bool isWide = wasmTypeOf(state.module.nodes[node.a].type) == WasmType::I64;
  WasmOp first = node.type == LirValueType::Float32 ? F32ConvertI32Signed : F64ConvertI32Signed;
  // Behind the signed I32 form stand unsigned I32, signed I64 and unsigned I64, so an unsigned
  // 64-bit source is 2 + 1 = 3 further.
  emitOp(state, first + (isWide ? 2 : 0) + (isSigned ? 0 : 1));
}

void emitBitCast(FunctionEmitter& state, const LirNode& node) {
  emitValue(state, node.a);
  WasmType from = wasmTypeOf(state.module.nodes[node.a].type);
  WasmType to = wasmTypeOf(node.type);
  // Types that share a machine type, such as a pointer and a 64-bit integer, already have the same
  // bits on the stack.
  if (from == to) return;
  if (to == WasmType::I32) return emitOp(state, I32ReinterpretF32);
  if (to == WasmType::I64) return emitOp(state, I64ReinterpretF64);
  emitOp(state, to == WasmType::F32 ? F32ReinterpretI32 : F64ReinterpretI64);
}

/// Makes the call's value of what the callee left on the stack, if anything.
void emitCallResult(FunctionEmitter& state, const LirNode& call,
                    const std::vector<WasmType>& results) {
  // Keeps the operand stack balanced when call and callee disagree: an unwanted result is dropped,
  // and a missing one is replaced by zero.
  if (!hasValue(call)) {
    if (!results.empty()) emitOp(state, Drop);
  } else if (results.empty()) {
    emitZero(state, wasmTypeOf(call.type));
  } else {
    convert(state, results.front(), wasmTypeOf(call.type));
  }
}

// Has to run after the arguments are written and right before the call's opcode, because the
// position in the code is what is recorded.
void recordCallSite(FunctionEmitter& state, Id<LirNode> id) {
  if (state.reads) return;
  state.callSites.push_back({int64_t(state.code.bytes.size()), state.module.nodes[id].location,
                             state.module.nodeScopes[id]});
}

void emitCall(FunctionEmitter& state, Id<LirNode> id) {
  const LirNode& node = state.module.nodes[id];
  const LirSymbol& symbol = state.module.symbols[node.symbol];
  int32_t number = -1;
  int32_t type = -1;
  if (symbol.kind == LirSymbolKind::External) {
    number = state.emitter.importOfExternal[Id<LirExternal>{symbol.row}];
    type = state.emitter.imports[size_t(number)].type;
  } else if (symbol.kind == LirSymbolKind::Function) {
    number = state.emitter.functions[Id<LirFunction>{symbol.row}].number;
    type = state.emitter.functions[Id<LirFunction>{symbol.row}].type;
  }
  // Both numbers start at -1, for "not found". A unit can do without the function's number, which
  // a relocation supplies, but the type is needed to pass the arguments.
  if (type < 0 || (number < 0 && !state.emitter.isUnit)) {
    addError(state, joinTexts("calls '", symbol.name, "', which does not exist on a page"));
    // After this instruction the machine accepts any stack, so the code behind it stays valid
    // although no result was pushed.
    return emitOp(state, Unreachable);
  }
  const WasmSignature& signature = state.emitter.types[size_t(type)];
  std::span<const Id<LirNode>> arguments = lirOperands(state.module, node);
  check(arguments.size() == signature.parameters.size(), "a call has all its arguments");
  for (size_t i = 0; i < arguments.size(); i++) {
    // Arguments must have their upper bits cleared, since the callee may count on it.
    emitWholeValueAs(state, arguments[i], signature.parameters[i]);
  }
  recordCallSite(state, id);
  emitOp(state, Call);
  emitFunctionNumber(state, node.symbol, number);
  emitCallResult(state, node, signature.results);
}

void emitIndirectCall(FunctionEmitter& state, Id<LirNode> id) {
  const LirNode& node = state.module.nodes[id];
  // No callee is known here, so the signature is derived from the call itself.
  WasmSignature signature = wideSignatureOf(state.module, node);
  std::span<const Id<LirNode>> arguments = lirOperands(state.module, node);
  for (size_t i = 0; i < arguments.size(); i++) {
    emitWholeValueAs(state, arguments[i], signature.parameters[i]);
  }
  // The number of the function in the table goes on top, behind the arguments, and is 32 bits
  // wide.
  emitValueAs(state, node.a, WasmType::I32);
  recordCallSite(state, id);
  emitOp(state, CallIndirect);
  // Interning may add a type to the shared emitter, which a dry run must not do.
  if (!state.reads) {
    int32_t type = internWasmType(state.emitter, signature);
    if (state.emitter.isUnit) {
      emitField(state, RelocationKind::WasmType, state.function.symbol, type);
    } else {
      emitUnsigned(state, uint64_t(type));
    }
  }
  // The number of the table, which stands behind the type.
  emitUnsigned(state, 0);
  emitCallResult(state, node, signature.results);
}

void emitIntrinsic(FunctionEmitter& state, const LirNode& node) {
  std::span<const Id<LirNode>> operands = lirOperands(state.module, node);
  bool isDouble = node.type == LirValueType::Float64;
  auto roundFloat = [&](WasmOp op) {
    emitValue(state, operands[0]);
    // Both float groups list these operations in the same order, so the distance between the two
    // negations fits the others too.
    emitOp(state, op + (isDouble ? int(F64Negate) - int(F32Negate) : 0));
  };
  auto pushOperands = [&] {
    for (Id<LirNode> operand : operands) emitValueAs(state, operand, WasmType::I32);
  };
  switch (intrinsicKind(node)) {
    case LirIntrinsicKind::SquareRoot: return roundFloat(F32SquareRoot);
    case LirIntrinsicKind::Floor: return roundFloat(F32Floor);
    case LirIntrinsicKind::Ceiling: return roundFloat(F32Ceiling);
    case LirIntrinsicKind::Truncate: return roundFloat(F32Truncate);
    case LirIntrinsicKind::FrameAddress: return emitI64(state, 0);
    case LirIntrinsicKind::StackAddress:
      emitOp(state, GlobalGet);
      // Global 0 holds a 32-bit address, which is widened because pointers have 64 bits here.
      emitUnsigned(state, 0);
      return emitOp(state, I64ExtendUnsigned);
    case LirIntrinsicKind::Trap: return emitOp(state, Unreachable);
    case LirIntrinsicKind::CopyMemory:
    // The machine's copy also handles areas that overlap, so one instruction serves both kinds.
    case LirIntrinsicKind::MoveMemory: pushOperands(); return emitCopyMemory(state);
    case LirIntrinsicKind::FillMemory: pushOperands(); return emitFillMemory(state);
    case LirIntrinsicKind::SystemCall:
    case LirIntrinsicKind::ReadThreadBlock:
    case LirIntrinsicKind::SetThreadBlock:
    case LirIntrinsicKind::EnterThreadBlock:
    case LirIntrinsicKind::LeaveThreadBlock:
    case LirIntrinsicKind::AtomicAdd:
    case LirIntrinsicKind::AtomicCompareAndSwap:
    case LirIntrinsicKind::MemoryFence:
      addError(state, "uses an operation that does not exist on a page");
      emitOp(state, Unreachable);
  }
}

void emitSelect(FunctionEmitter& state, const LirNode& node) {
  // The machine's select takes both values and then the condition, and yields the first when that
  // is not 0. Both are computed in any case. The condition needs no normal form, so
  // `emitCondition` may leave any number.
  emitValueAs(state, node.b, wasmTypeOf(node.type));
  emitValueAs(state, node.c, wasmTypeOf(node.type));
  emitCondition(state, node.a, false);
  emitOp(state, Select);
}

}  // namespace

void emitOp(FunctionEmitter& state, WasmOp op) {
  if (!state.reads) return state.code.writeU8(uint8_t(op));
  // Several instructions in a row leave one empty id: reading x, two operations and reading y give
  // x, empty, y.
  if (state.reads->empty() || state.reads->back()) state.reads->push_back({});
}

void emitExtendedOp(FunctionEmitter& state, WasmExtendedOp op) {
  emitOp(state, Extended);
  emitUnsigned(state, uint64_t(op));
}

void emitUnsigned(FunctionEmitter& state, uint64_t value) {
  if (!state.reads) state.code.writeUnsignedLeb(value);
}

void emitI32(FunctionEmitter& state, int64_t value) {
  emitOp(state, I32Const);
  // Brings the number into the signed 32-bit range that the constant is written in: 4294967295
  // becomes -1, which has the same bits.
  if (!state.reads) state.code.writeSignedLeb(int32_t(value));
}

void emitAddressI32(FunctionEmitter& state, Id<LirSymbol> data, int64_t offset) {
  if (!state.emitter.isUnit) {
    return emitI32(state, wasmSymbolAddress(state.emitter, data) + offset);
  }
  emitOp(state, I32Const);
  emitField(state, RelocationKind::WasmAddress32, data, offset);
}

// Writes the bare call: the caller must have put the arguments on the stack and has to deal with
// any result.
void emitCallOf(FunctionEmitter& state, Id<LirFunction> function) {
  emitOp(state, Call);
  emitFunctionNumber(state, state.module.functions[function].symbol,
                     state.emitter.functions[function].number);
}

void emitLocal(FunctionEmitter& state, WasmOp op, int32_t local) {
  emitOp(state, op);
  // The position is taken behind the opcode, where the final number of the local is to be
  // inserted.
  if (!state.reads) state.localUses.push_back({state.code.bytes.size(), local});
}

int32_t newLocal(FunctionEmitter& state, WasmType type) {
  state.locals.push_back(type);
  return int32_t(state.locals.size()) - 1;
}

void emitZero(FunctionEmitter& state, WasmType type) {
  if (type == WasmType::I32) return emitI32(state, 0);
  if (type == WasmType::I64) return emitI64(state, 0);
  emitOp(state, type == WasmType::F32 ? F32Const : F64Const);
  if (state.reads) return;
  // Zero has no bit set in either float format, so a Float64 is simply two empty halves.
  state.code.writeU32(0);
  if (type == WasmType::F64) state.code.writeU32(0);
}

// Needs `frameLocal` to hold the frame's address already. Small frames get separate stores, each
// with the address pushed anew; larger ones take one fill with address, byte and size.
void clearFrame(FunctionEmitter& state) {
  auto pushFrame = [&] {
    emitLocal(state, LocalGet, state.frameLocal);
    return int64_t{0};
  };
  if (state.frameSize <= largestUnrolledSize) {
    return emitZeroStores(state, state.frameSize, pushFrame);
  }
  pushFrame();
  emitI32(state, 0);
  emitI32(state, state.frameSize);
  emitFillMemory(state);
}

void emitValue(FunctionEmitter& state, Id<LirNode> id) {
  const LirNode& node = state.module.nodes[id];
  const ValuePlace& place = state.places[id];
  // Constants and addresses of symbols and slots are written again at each use and need no local.
  switch (node.kind) {
    case LirOpKind::IntConstant:
      // Narrow constants are written with zeros in the upper bits.
      return wasmTypeOf(node.type) == WasmType::I32 ? emitI32(state, constantBits(node, false))
                                                    : emitI64(state, node.immediate);
    case LirOpKind::FloatConstant: return emitFloat(state, node);
    case LirOpKind::SymbolAddress:
      if (!state.emitter.isUnit) {
        // A dry run does not ask for the address, which has no influence on the order of reads.
        return emitI64(state, state.reads ? 0 : wasmSymbolAddress(state.emitter, node.symbol));
      }
      emitOp(state, I64Const);
      return emitField(state, RelocationKind::WasmAddress64, node.symbol, 0);
    case LirOpKind::StackSlot: emitWholeAddress(state, id); return emitOp(state, I64ExtendUnsigned);
    default: break;
  }
  if (place.isPartOfUser) return emitInstruction(state, id);
  // Comes before the questions about stack and local, since the recorded reads are what those
  // decisions are based on.
  if (state.reads) return state.reads->push_back(id);
  // The value was left on the stack where it was computed, and its reader finds it there in the
  // right order.
  if (place.staysOnStack) return;
  // Good for one read: the mark is cleared, and a later read of the same value goes to its local.
  if (state.valueOnStack == id) {
    state.valueOnStack = {};
    return;
  }
  check(place.local >= 0, "a value has a place");
  emitLocal(state, LocalGet, place.local);
}

void emitValueAs(FunctionEmitter& state, Id<LirNode> id, WasmType type) {
  // Tried first, because it avoids computing 64 bits just to throw half of them away.
  if (type == WasmType::I32 && emitLowHalf(state, id)) return;
  emitValue(state, id);
  convert(state, wasmTypeOf(state.module.nodes[id].type), type);
}

void emitWholeValueAs(FunctionEmitter& state, Id<LirNode> id, WasmType type) {
  emitExtended(state, id, false);
  convert(state, wasmTypeOf(state.module.nodes[id].type), type);
}

void emitCondition(FunctionEmitter& state, Id<LirNode> id, bool isInverted) {
  const LirNode& node = state.module.nodes[id];
  if (node.kind == LirOpKind::IntCompare && state.places[id].isPartOfUser) {
    LirCompareCode code = compareCode(node);
    // Inverting the compare itself saves a separate test for zero behind it.
    return emitIntCompare(state, node, isInverted ? negatedCompare(code) : code, true);
  }
  // Unknown upper bits would make a narrow 0 look true, so they are cleared first.
  emitExtended(state, id, false);
  // Conditions of the machine are I32, so a wide number has to go through a compare with 0.
  if (wasmTypeOf(node.type) == WasmType::I64) {
    if (isInverted) return emitOp(state, I64IsZero);
    emitI64(state, 0);
    emitOp(state, I64Equal + compareOffset(LirCompareCode::NotEqual));
  } else if (isInverted) {
    emitOp(state, I32IsZero);
  }
}

void emitInstruction(FunctionEmitter& state, Id<LirNode> id) {
  const LirNode& node = state.module.nodes[id];
  WasmType type = wasmTypeOf(node.type);
  bool isDouble = type == WasmType::F64;
  switch (node.kind) {
    case LirOpKind::Load: return emitLoad(state, node);
    case LirOpKind::Store: return emitStore(state, node);
    case LirOpKind::Copy: return emitCopy(state, node);
    case LirOpKind::Fill: return emitFill(state, node);
    case LirOpKind::Offset:
      emitValueAs(state, node.a, WasmType::I64);
      emitValueAs(state, node.b, WasmType::I64);
      return emitOp(state, I64Add);
    case LirOpKind::Add:
    case LirOpKind::Subtract:
    case LirOpKind::Multiply:
    case LirOpKind::SignedDivide:
    case LirOpKind::UnsignedDivide:
    case LirOpKind::SignedRemainder:
    case LirOpKind::UnsignedRemainder:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor:
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight: return emitArithmetic(state, node);
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide:
      emitValue(state, node.a);
      emitValue(state, node.b);
      // Relies on the four float kinds standing in the same order as the machine's opcodes: add,
      // subtract, multiply, divide. Reordering the enumeration would select wrong instructions.
      return emitOp(state,
                    (isDouble ? F64Add : F32Add) + (int(node.kind) - int(LirOpKind::FloatAdd)));
    case LirOpKind::Negate:
      // The machine has no negation of integers, so the value is subtracted from 0, which must lie
      // below it on the stack.
      emitZero(state, type);
      emitValueAs(state, node.a, type);
      return emitOp(state, type == WasmType::I64 ? I64Subtract : I32Subtract);
    case LirOpKind::Not:
      emitValueAs(state, node.a, type);
      if (type == WasmType::I64) {
        // A number with all bits set flips every bit of the value.
        emitI64(state, -1);
        return emitOp(state, I64Xor);
      }
      emitI32(state, -1);
      return emitOp(state, I32Xor);
    case LirOpKind::FloatNegate:
      emitValue(state, node.a);
      return emitOp(state, isDouble ? F64Negate : F32Negate);
    case LirOpKind::IntCompare: return emitIntCompare(state, node, compareCode(node), false);
    case LirOpKind::FloatCompare: return emitFloatCompare(state, node);
    // Writes at most a wrap from 64 to 32 bits. From Int32 to Int8 nothing is added: the upper
    // bits just stop having a meaning, and readers that need them clean extend the value.
    case LirOpKind::Truncate: return emitValueAs(state, node.a, type);
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend: return emitExtension(state, node);
    case LirOpKind::FloatToSigned:
    case LirOpKind::FloatToUnsigned: return emitFloatToInt(state, node);
    case LirOpKind::SignedToFloat:
    case LirOpKind::UnsignedToFloat: return emitIntToFloat(state, node);
    // The types on both sides decide in `convert` whether this is a promotion or a demotion.
    case LirOpKind::FloatExtend:
    case LirOpKind::FloatTruncate: return emitValueAs(state, node.a, type);
    case LirOpKind::BitCast: return emitBitCast(state, node);
    case LirOpKind::Select: return emitSelect(state, node);
    case LirOpKind::Call: return emitCall(state, id);
    case LirOpKind::CallIndirect: return emitIndirectCall(state, id);
    case LirOpKind::Intrinsic: return emitIntrinsic(state, node);
    default:
      addError(state, "has an operation that does not exist on a page");
      emitOp(state, Unreachable);
  }
}

}  // namespace rung
