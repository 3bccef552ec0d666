#pragma once

#include "lir/lower/codegen_state.h"
#include "lir/lower/type_helpers.h"

namespace rung {

/// (value): retains or releases every counted part of an aggregate.
Id<LirFunction> retainReleaseHelper(CodegenState& state, Id<Type> type, RefCountChange change);

/// Makes the value independent of all others, reusing what nobody else refers to. False, and no
/// code, when the type holds nothing that is counted.
bool deepCopyInPlace(CodegenState& state, Id<Type> type, Id<LirNode> address);
Id<LirFunction> deepCopyHelper(CodegenState& state, Id<Type> type);
Id<LirNode> deepCopyHelperAddress(CodegenState& state, Id<Type> type);
/// For a channel that another thread gets: what goes through it is made independent from now on.
void shareChannelAt(CodegenState& state, Id<Type> type, Id<LirNode> address);

void readValueFromStream(CodegenState& state, Id<Type> type, Id<LirNode> stream,
                         Id<LirNode> address);
/// The code of the type's helper for reading.
void readHelperBody(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> address);
/// Whether values can travel to another thread.
bool isTransferableType(const CodegenState& state, Id<Type> type);

}  // namespace rung
