#pragma once

#include <vector>

#include "lir/lower/codegen_state.h"

// How values lie in the memory of C.
namespace rung {

int64_t pointerSize(const CodegenState& state);
/// What C sees as wide as a pointer: pointer-sized integers and handles.
bool isPointerWordType(const CodegenState& state, Id<Type> type);
/// A struct of a foreign block that C lays out in another way.
bool needsForeignLayout(CodegenState& state, Id<Type> type);

/// Where C puts the members of a struct.
struct CStructLayout {
  std::vector<int64_t> offsets;
  int64_t size = 0;
  int64_t alignment = 1;
};
CStructLayout cStructLayout(CodegenState& state, Id<Type> type);
/// The size that C gives the type.
int64_t foreignSizeOf(CodegenState& state, Id<Type> type);

void storeTargetWord(CodegenState& state, Id<LirNode> value, Id<LirNode> address);
Id<LirNode> widenTargetWord(CodegenState& state, Id<LirNode> value, Id<Type> type);
/// Turns the C layout of a struct into that of the language.
void convertForeignStruct(CodegenState& state, Id<Type> type, Id<LirNode> source,
                          Id<LirNode> destination);

}  // namespace rung
