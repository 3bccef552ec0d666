#pragma once

#include <vector>

#include "lir/lower/codegen_state.h"

// How values lie in the memory of C.
namespace rung {

int64_t pointerSize(const CodegenState& state);
/// What C sees as wide as a pointer: pointer-sized integers, and handles, which may be null.
bool isPointerWordType(const CodegenState& state, Id<Type> type);

/// How C keeps a value of a type.
struct CValue {
  int64_t size = 0;
  int64_t alignment = 1;
  bool isSame = true;  // the language keeps the same bytes
};
CValue cValueOf(CodegenState& state, Id<Type> type);
bool needsForeignLayout(CodegenState& state, Id<Type> type);
int64_t foreignSizeOf(CodegenState& state, Id<Type> type);

/// Where C puts the members of a struct.
struct CStructLayout {
  std::vector<int64_t> offsets;
  int64_t size = 0;
  int64_t alignment = 1;
  bool isSame = true;  // the language keeps the same bytes
};
CStructLayout cStructLayout(CodegenState& state, Id<Type> type);

void storeTargetWord(CodegenState& state, Id<LirNode> value, Id<LirNode> address);
Id<LirNode> loadTargetPointer(CodegenState& state, Id<LirNode> address);
/// The 8 bytes that the language gives to a word of 4.
Id<LirNode> widenTargetWord(CodegenState& state, Id<LirNode> value, Id<Type> type);

}  // namespace rung
