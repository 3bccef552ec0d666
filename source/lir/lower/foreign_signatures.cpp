/*
 * Splits aggregates into the pieces that registers or stack places carry under each platform's
 * convention, and emits the loads for them. `aggregatePieces` makes the central choice;
 * `classifyForeignResult` applies it to results and `splitAggregateArgument` to arguments. An
 * empty list of pieces means that the aggregate travels as one integer or by address. Sizes and
 * offsets are those of C, not those of the language. `ArgumentRegisters` counts down over one
 * call, so its answers depend on the order in which arguments are offered.
 */
#include "lir/lower/foreign_signatures.h"

#include <algorithm>

#include "lir/lower/foreign_layout.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirValueType;

// Two registers of 8 bytes. The same number serves as the padding unit and the alignment of the
// stack copies below.
constexpr int64_t registerPairSize = 16;

/// A number or an address inside an aggregate.
struct ForeignLeaf {
  int64_t offset = 0;
  int64_t size = 0;
  bool isFloat = false;
};

// Walks nested structs and arrays and adds up offsets, so each leaf is placed from the start of
// the outermost aggregate. A Float32 followed by an array of two Float32 gives leaves at 0, 4 and
// 8.
void appendLeaves(CodegenState& state, Id<Type> type, int64_t offset,
                  std::vector<ForeignLeaf>& leaves) {
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Struct) {
    CStructLayout layout = cStructLayout(state, type);
    std::vector<Id<Type>> members = memberTypesOf(state.context, type);
    for (size_t i = 0; i < members.size(); i++) {
      appendLeaves(state, members[i], offset + layout.offsets[i], leaves);
    }
    if (members.empty()) leaves.push_back({offset, 1, false});  // a byte in C
  } else if (row.kind == TypeKind::Array) {
    int64_t size = foreignSizeOf(state, row.first);
    for (int64_t i = 0; i < row.count; i++) {
      appendLeaves(state, row.first, offset + i * size, leaves);
    }
  } else if (isScalarKeyType(state, type) && !isPointerWordType(state, type)) {
    leaves.push_back({offset, typeSizeOf(state, type), isFloatType(state.context, type)});
  } else {
    // What is left, such as texts and callbacks, lies in C memory as one address.
    leaves.push_back({offset, pointerSize(state), false});
  }
}

std::vector<ForeignLeaf> flattenAggregate(CodegenState& state, Id<Type> type) {
  std::vector<ForeignLeaf> leaves;
  appendLeaves(state, type, 0, leaves);
  return leaves;
}

/// For each 8 bytes of the aggregate a float when only floats stand there, else an integer.
std::vector<ForeignPiece> systemVPieces(CodegenState& state, Id<Type> type) {
  // Each piece starts as a float, and a single leaf that is no float turns its 8 bytes into an
  // integer. Float64 then Int32 has size 16 and gives Float64 at 0 and Int64 at 8; Float32 then
  // Int32 shares 8 bytes and gives one Int64.
  std::vector<ForeignPiece> pieces = equalPieces(Float64, foreignSizeOf(state, type));
  for (const ForeignLeaf& leaf : flattenAggregate(state, type)) {
    if (!leaf.isFloat) pieces[size_t(leaf.offset / 8)].type = Int64;
  }
  return pieces;
}

/// The type of the members when there are one to four equal floats and nothing else, else `None`.
LirValueType homogeneousFloatKind(CodegenState& state, Id<Type> type) {
  std::vector<ForeignLeaf> leaves = flattenAggregate(state, type);
  if (leaves.empty() || leaves.size() > 4) return None;
  for (const ForeignLeaf& leaf : leaves) {
    if (!leaf.isFloat || leaf.size != leaves[0].size) return None;
  }
  return leaves[0].size == 4 ? Float32 : Float64;
}

std::vector<Id<LirNode>> loadPieces(CodegenState& state, Id<LirNode> address,
                                    std::span<const ForeignPiece> pieces) {
  std::vector<Id<LirNode>> values;
  for (const ForeignPiece& piece : pieces) {
    values.push_back(
        lirLoad(state.module, piece.type, lirAddOffset(state.module, address, piece.offset)));
  }
  return values;
}

/// A copy with room for whole registers behind it.
Id<LirNode> copyPadded(CodegenState& state, Id<LirNode> address, int64_t size) {
  // Pieces are loaded whole, so an aggregate of 12 bytes read as two Int64 touches 16. The copy
  // has 16 bytes, the last four zero. The fill has to come before the copy, or it would wipe the
  // value.
  LowIrModule& module = state.module;
  int64_t padded = alignUp(size, registerPairSize);
  Id<LirNode> slot = lirNewStackSlot(module, padded, registerPairSize);
  lirFill(module, slot, padded, 0);
  lirCopy(module, slot, address, size);
  return slot;
}

// The callee gets the address of a copy, so its writes do not reach the caller's value.
LoweredArgument passAddressOfCopy(CodegenState& state, Id<LirNode> address, int64_t size) {
  Id<LirNode> slot = lirNewStackSlot(state.module, size, registerPairSize);
  lirCopy(state.module, slot, address, size);
  return {{slot}};
}

}  // namespace

// Members are initialized in the order of their declaration, so `closesEarly` has to stay declared
// before `integers`, which reads it.
ArgumentRegisters::ArgumentRegisters(TargetAbi abi)
    : decide(abi == TargetAbi::X64SystemV || abi == TargetAbi::Arm64),
      closesEarly(abi == TargetAbi::Arm64),
      integers(closesEarly ? 8 : 6),
      floats(8) {}

bool ArgumentRegisters::take(int ownIntegers, int ownFloats) {
  if (!decide) return true;
  if (ownIntegers <= integers && ownFloats <= floats) {
    integers -= ownIntegers;
    floats -= ownFloats;
    return true;
  }
  // Only the kind that ran short is closed. With one integer register left and two needed, Arm64
  // drops to 0, while x64 keeps the one for a later, smaller argument.
  if (closesEarly) (ownFloats > floats ? floats : integers) = 0;
  return false;
}

// Needs `memory` and `size`, which `splitAggregateArgument` sets only for equal floats on Arm64.
// Three Float32 lie packed in 12 bytes and become two Int64 words, not three separate places.
std::vector<Id<LirNode>> loadStackWords(CodegenState& state, const LoweredArgument& argument) {
  return loadPieces(state, copyPadded(state, argument.memory, argument.size),
                    equalPieces(Int64, argument.size));
}

std::vector<ForeignPiece> equalPieces(LirValueType type, int64_t size) {
  std::vector<ForeignPiece> pieces;
  // Rounds up: size 12 in Int64 gives offsets 0 and 8, the second reaching past the end. Callers
  // that load such pieces go through `copyPadded`.
  for (int64_t offset = 0; offset < size; offset += sizeOf(type)) pieces.push_back({type, offset});
  return pieces;
}

std::vector<ForeignPiece> aggregatePieces(CodegenState& state, Id<Type> type) {
  int64_t size = foreignSizeOf(state, type);
  switch (targetAbi(state)) {
    case TargetAbi::Arm64:
      // Tested before the size limit, because four Float64 take 32 bytes and still travel in float
      // registers.
      if (LirValueType member = homogeneousFloatKind(state, type); member != None) {
        return equalPieces(member, size);
      }
      if (size > registerPairSize) return {};
      return equalPieces(Int64, size);
    case TargetAbi::X64Windows: return {};
    case TargetAbi::X64SystemV:
      // Above 16 bytes the words go to the stack, so their kind does not matter and plain integers
      // do.
      return size > registerPairSize ? equalPieces(Int64, size) : systemVPieces(state, type);
    case TargetAbi::X86Windows:
    case TargetAbi::X86SystemV: return equalPieces(Int32, size);
  }
  failCheck("unknown convention");
}

LirValueType integerOfSize(int64_t size) {
  return size == 1 ? Int8 : size == 2 ? Int16 : size == 4 ? Int32 : size == 8 ? Int64 : None;
}

bool isSignatureNeeded(const LirSignature& signature) {
  // `inMemory` holds one flag for each entry, and a single 1 is enough to need the signature.
  return signature.resultClass != LirResultClass::Registers || !signature.pieceTypes.empty() ||
         std::find(signature.inMemory.begin(), signature.inMemory.end(), 1) !=
             signature.inMemory.end();
}

void classifyForeignResult(CodegenState& state, Id<Type> type, LirSignature& signature) {
  int64_t size = foreignSizeOf(state, type);
  bool isInteger = integerOfSize(size) != None;
  std::vector<ForeignPiece> pieces = aggregatePieces(state, type);
  switch (targetAbi(state)) {
    case TargetAbi::Arm64:
      if (pieces.empty()) signature.resultClass = LirResultClass::HiddenRegister;
      break;
    case TargetAbi::X64SystemV:
      if (size > registerPairSize) signature.resultClass = LirResultClass::HiddenPointer;
      break;
    case TargetAbi::X64Windows:
    case TargetAbi::X86Windows:
      if (!isInteger) signature.resultClass = LirResultClass::HiddenPointer;
      // This matters for 32-bit Windows: a result of 1, 2 or 4 bytes is one plain integer and
      // needs no pieces, while 8 bytes keep two Int32 pieces.
      if (size < 8) pieces.clear();
      break;
    case TargetAbi::X86SystemV: signature.resultClass = LirResultClass::HiddenPointerX86; break;
  }
  // A result behind a hidden address is written to memory, so its pieces are not recorded even
  // when some were computed.
  if (signature.resultClass != LirResultClass::Registers) return;
  for (const ForeignPiece& piece : pieces) {
    signature.pieceTypes.push_back(piece.type);
    signature.pieceOffsets.push_back(piece.offset);
  }
}

LoweredArgument splitAggregateArgument(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  int64_t size = foreignSizeOf(state, type);
  TargetAbi abi = targetAbi(state);
  std::vector<ForeignPiece> pieces = aggregatePieces(state, type);
  if (pieces.empty()) {
    // On x64 Windows, sizes 1, 2, 4 and 8 are loaded as one integer. Others, such as 3 or 16, go
    // by address, as do aggregates without pieces on Arm64.
    LirValueType whole = abi == TargetAbi::X64Windows ? integerOfSize(size) : None;
    if (whole == None) return passAddressOfCopy(state, address, size);
    return {{lirLoad(state.module, whole, address)}};
  }
  if (abi == TargetAbi::Arm64 && isFloat(pieces[0].type)) {
    // Equal floats cover the size exactly, so they can be loaded without a padded copy. The
    // address is kept in case the registers run out and the argument has to be repacked as stack
    // words.
    return {.values = loadPieces(state, address, pieces), .memory = address, .size = size};
  }
  return {.values = loadPieces(state, copyPadded(state, address, size), pieces),
          .inMemory = abi == TargetAbi::X64SystemV && size > registerPairSize};
}

}  // namespace rung
