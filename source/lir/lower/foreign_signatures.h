#pragma once

#include <vector>

#include "lir/lower/codegen_state.h"

// How aggregates travel by the conventions of the platforms. They lie in memory as C lays them out.
namespace rung {

/// The values that carry one argument.
struct LoweredArgument {
  std::vector<Id<LirNode>> values;
  bool inMemory = false;  // on the stack, whatever registers are left
  Id<LirNode> memory{};   // of several equal floats: where they lie
  int64_t size = 0;
  Id<LirNode> narrow{};  // an integer before it was extended for a register
};
/// The same argument as it lies on the stack.
std::vector<Id<LirNode>> loadStackWords(CodegenState& state, const LoweredArgument& argument);

/// Hands out the registers of a call by the platform's convention. An aggregate goes there whole or
/// not at all; Arm64 then uses no further register of that kind, x64 still does.
struct ArgumentRegisters {
  explicit ArgumentRegisters(TargetAbi abi);
  /// False when the argument has to go to the stack.
  bool take(int ownIntegers, int ownFloats);

  bool decide = false;  // the other conventions have no such choice
  bool closesEarly = false;
  int integers = 0;  // that are left
  int floats = 0;
};

/// Fills in how a result that is an aggregate travels.
void classifyForeignResult(CodegenState& state, Id<Type> type, LirSignature& signature);
LoweredArgument splitAggregateArgument(CodegenState& state, Id<Type> type, Id<LirNode> address);
/// Whether a call needs more than the types of its arguments.
bool isSignatureNeeded(const LirSignature& signature);

/// What one register, or one place on the stack, has of an aggregate.
struct ForeignPiece {
  LirValueType type = LirValueType::None;
  int64_t offset = 0;
};
/// The pieces of an argument. None when it travels as one integer, or by address.
std::vector<ForeignPiece> aggregatePieces(CodegenState& state, Id<Type> type);
/// As many pieces of the type as cover the size.
std::vector<ForeignPiece> equalPieces(LirValueType type, int64_t size);
/// `None` when there is no such integer.
LirValueType integerOfSize(int64_t size);

}  // namespace rung
