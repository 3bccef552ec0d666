#include "lir/lower/foreign_signatures.h"

#include "lir/lower/foreign_layout.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"
#include "support/kind_table.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr int64_t registerPairSize = 16;

/// A number or an address inside an aggregate.
struct ForeignLeaf {
  int64_t offset = 0;
  int64_t size = 0;
  bool isFloat = false;
};

void appendLeaves(CodegenState& state, Id<Type> type, int64_t offset,
                  std::vector<ForeignLeaf>& leaves) {
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Struct) {
    CStructLayout layout = cStructLayout(state, type);
    std::vector<Id<Type>> members = memberTypesOf(state.context, type);
    for (size_t i = 0; i < members.size(); i++) {
      appendLeaves(state, members[i], offset + layout.offsets[i], leaves);
    }
  } else if (row.kind == TypeKind::Array) {
    int64_t size =
        isPointerWordType(state, row.first) ? pointerSize(state) : foreignSizeOf(state, row.first);
    for (int64_t i = 0; i < row.count; i++) {
      appendLeaves(state, row.first, offset + i * size, leaves);
    }
  } else if (isScalarKeyType(state, type) && !isPointerWordType(state, type)) {
    leaves.push_back({offset, typeSizeOf(state, type), isFloatType(state.context, type)});
  } else {
    leaves.push_back({offset, pointerSize(state), false});
  }
}

std::vector<ForeignLeaf> flattenAggregate(CodegenState& state, Id<Type> type) {
  std::vector<ForeignLeaf> leaves;
  appendLeaves(state, type, 0, leaves);
  return leaves;
}

std::vector<Id<LirNode>> loadWords(CodegenState& state, Id<LirNode> address, LirValueType type,
                                   int64_t count) {
  std::vector<Id<LirNode>> words;
  for (int64_t i = 0; i < count; i++) {
    words.push_back(
        lirLoad(state.module, type, lirAddOffset(state.module, address, i * sizeOf(type))));
  }
  return words;
}

/// A copy with room for whole registers behind it.
Id<LirNode> copyPadded(CodegenState& state, Id<LirNode> address, int64_t size) {
  LowIrModule& module = state.module;
  int64_t padded = alignUp(size, registerPairSize);
  Id<LirNode> slot = lirNewStackSlot(module, padded, registerPairSize);
  lirFill(module, slot, padded, 0);
  lirCopy(module, slot, address, size);
  return slot;
}

LoweredArgument passAddressOfCopy(CodegenState& state, Id<LirNode> address, int64_t size) {
  Id<LirNode> slot = lirNewStackSlot(state.module, size, registerPairSize);
  lirCopy(state.module, slot, address, size);
  return {{slot}};
}

LirValueType integerOfSize(int64_t size) {
  return size == 1 ? Int8 : size == 2 ? Int16 : size == 4 ? Int32 : size == 8 ? Int64 : None;
}

}  // namespace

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
  if (closesEarly) (ownFloats > floats ? floats : integers) = 0;
  return false;
}

std::vector<Id<LirNode>> loadStackWords(CodegenState& state, const LoweredArgument& argument) {
  return loadWords(state, copyPadded(state, argument.memory, argument.size), Int64,
                   (argument.size + 7) / 8);
}

std::vector<LirValueType> systemVWordClasses(CodegenState& state, Id<Type> type) {
  std::vector<LirValueType> classes(size_t((foreignSizeOf(state, type) + 7) / 8), Float64);
  for (const ForeignLeaf& leaf : flattenAggregate(state, type)) {
    if (!leaf.isFloat) classes[size_t(leaf.offset / 8)] = Int64;
  }
  return classes;
}

LirValueType homogeneousFloatKind(CodegenState& state, Id<Type> type) {
  std::vector<ForeignLeaf> leaves = flattenAggregate(state, type);
  if (leaves.empty() || leaves.size() > 4) return None;
  for (const ForeignLeaf& leaf : leaves) {
    if (!leaf.isFloat || leaf.size != leaves[0].size) return None;
  }
  return leaves[0].size == 4 ? Float32 : Float64;
}

LirResultClass classifyForeignResult(CodegenState& state, Id<Type> type, LirSignature& signature) {
  int64_t size = foreignSizeOf(state, type);
  auto addPieces = [&](LirValueType piece, int64_t count) {
    for (int64_t i = 0; i < count; i++) {
      signature.pieceTypes.push_back(piece);
      signature.pieceOffsets.push_back(i * sizeOf(piece));
    }
    return LirResultClass::Registers;
  };
  auto inMemory = [&](LirResultClass resultClass) {
    signature.resultClass = resultClass;
    return resultClass;
  };
  switch (targetAbi(state)) {
    case TargetAbi::Arm64:
      if (LirValueType member = homogeneousFloatKind(state, type); member != None) {
        return addPieces(member, size / sizeOf(member));
      }
      if (size > registerPairSize) return inMemory(LirResultClass::HiddenRegister);
      return addPieces(Int64, (size + 7) / 8);
    case TargetAbi::X64Windows:
      return integerOfSize(size) == None ? inMemory(LirResultClass::HiddenPointer)
                                         : LirResultClass::Registers;
    case TargetAbi::X64SystemV:
      if (size > registerPairSize) return inMemory(LirResultClass::HiddenPointer);
      for (LirValueType word : systemVWordClasses(state, type)) {
        signature.pieceOffsets.push_back(8 * int64_t(signature.pieceTypes.size()));
        signature.pieceTypes.push_back(word);
      }
      return LirResultClass::Registers;
    case TargetAbi::X86Windows:
      if (size == 8) return addPieces(Int32, 2);
      return integerOfSize(size) == None ? inMemory(LirResultClass::HiddenPointer)
                                         : LirResultClass::Registers;
    case TargetAbi::X86SystemV: return inMemory(LirResultClass::HiddenPointerX86);
  }
  failCheck("unknown convention");
}

LoweredArgument splitAggregateArgument(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  LowIrModule& module = state.module;
  int64_t size = foreignSizeOf(state, type);
  switch (targetAbi(state)) {
    case TargetAbi::X64Windows: {
      LirValueType whole = integerOfSize(size);
      if (whole == None) return passAddressOfCopy(state, address, size);
      return {{lirLoad(module, whole, address)}};
    }
    case TargetAbi::X64SystemV: {
      Id<LirNode> copy = copyPadded(state, address, size);
      if (size > registerPairSize) {
        return {loadWords(state, copy, Int64, (size + 7) / 8), true};
      }
      LoweredArgument argument;
      for (LirValueType word : systemVWordClasses(state, type)) {
        int64_t offset = 8 * int64_t(argument.values.size());
        argument.values.push_back(lirLoad(module, word, lirAddOffset(module, copy, offset)));
      }
      return argument;
    }
    case TargetAbi::Arm64:
      if (LirValueType member = homogeneousFloatKind(state, type); member != None) {
        return {.values = loadWords(state, address, member, size / sizeOf(member)),
                .memory = address,
                .size = size};
      }
      if (size > registerPairSize) return passAddressOfCopy(state, address, size);
      return {loadWords(state, copyPadded(state, address, size), Int64, (size + 7) / 8)};
    case TargetAbi::X86Windows:
    case TargetAbi::X86SystemV:
      return {loadWords(state, copyPadded(state, address, size), Int32, (size + 3) / 4)};
  }
  failCheck("unknown convention");
}

}  // namespace rung
