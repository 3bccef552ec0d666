#pragma once

#include <vector>

#include "lir/lower/codegen_state.h"
#include "lir/runtime_functions.h"

namespace rung {

/// A string or a nullable string.
bool isStringLikeType(const CodegenState& state, Id<Type> type);
bool isNoValue(const CodegenState& state, Id<Type> type);
bool needsRefCounting(const CodegenState& state, Id<Type> type);
/// What C sees as wide as a pointer: pointer-sized integers and handles.
bool isPointerWordType(const CodegenState& state, Id<Type> type);

/// A source location as a value of the program. Its file index is that of the unit; the linker
/// changes it, so no other number may go this way.
Id<LirNode> int64Const(CodegenState& state, SourceLocation location);

// Nullables, given by their address

Id<LirNode> nullableHasValue(CodegenState& state, Id<Type> type, Id<LirNode> address);
Id<LirNode> nullablePayloadAddress(CodegenState& state, Id<Type> type, Id<LirNode> address);
/// Calls a function whose last parameter is the place of a value, and which returns whether there
/// is one; the destination of the node, a nullable, receives both.
void callRuntimeIntoNullable(CodegenState& state, const IrNode& node, RuntimeFunction function,
                             LirValues arguments);

/// A new object for a value of the type.
Id<LirNode> allocateRecordObject(CodegenState& state, Id<Type> type);

/// Remembers the layout of something that the library and the program share.
void recordTypeHash(CodegenState& state, Text name, uint64_t hash);
uint64_t structuralTypeHash(CodegenState& state, Id<Type> type);

/// Where C puts the members of a struct.
struct CStructLayout {
  std::vector<int64_t> offsets;
  int64_t size = 0;
  int64_t alignment = 1;
};
CStructLayout cStructLayout(CodegenState& state, Id<Type> type);

/// Asks the library's own resolver for its functions; the truth value whether all were found. The
/// context value may be none.
Id<LirNode> loadLibrarySymbols(CodegenState& state, Id<ForeignLibrary> library,
                               Id<LirNode> contextValue);
void lowerMathOperation(CodegenState& state, const IrNode& node);

/// Web: marks the calls that may suspend, and adds the functions that save their state.
void markAuxiliaryStackCalls(CodegenState& state);

}  // namespace rung
