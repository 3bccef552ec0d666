#pragma once

#include <string>
#include <vector>

#include "lir/lower/codegen_state.h"

// Calls of functions that the system's loader or the linker finds, by the platform's convention.
namespace rung {

void lowerForeignCall(CodegenState& state, const IrNode& node);

/// The values that carry one argument.
struct LoweredArgument {
  std::vector<Id<LirNode>> values;
  bool inMemory = false;  // on the stack, whatever registers are left
};

/// How an aggregate result travels; fills in its pieces.
LirResultClass classifyForeignResult(CodegenState& state, Id<Type> type, LirSignature& signature);
LoweredArgument splitAggregateArgument(CodegenState& state, Id<Type> type, Id<LirNode> address);

/// A number or address inside an aggregate.
struct ForeignLeaf {
  int64_t offset = 0;
  int64_t size = 0;
  bool isFloat = false;
};
std::vector<ForeignLeaf> flattenAggregate(CodegenState& state, Id<Type> type);
/// For each 8 bytes of the aggregate: `Float64` when only floats stand there, else `Int64`.
std::vector<LirValueType> systemVWordClasses(CodegenState& state, Id<Type> type);
/// The type of the members when there are one to four equal floats and nothing else, else `None`.
LirValueType homogeneousFloatKind(CodegenState& state, Id<Type> type);
/// The size that C gives the type.
int64_t foreignSizeOf(CodegenState& state, Id<Type> type);
int64_t pointerSize(const CodegenState& state);
/// The name under which 32-bit Windows knows a function with these arguments.
std::string decoratedName(CodegenState& state, std::string_view name, LirValues arguments,
                          LirCallConvention convention);
/// A C string with the text of the value, kept by the scope `token`.
Id<LirNode> cStringArgument(CodegenState& state, Id<LirNode> string, bool utf16, Id<LirNode> token);
/// A C array with the elements of the list, kept by the scope; null for an empty list.
Id<LirNode> listArgument(CodegenState& state, Id<Type> type, Id<LirNode> list, bool utf16,
                         Id<LirNode> token, SourceLocation location);

}  // namespace rung
