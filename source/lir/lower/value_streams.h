#pragma once

#include "lir/lower/codegen_state.h"

// Values on their way to other threads of the web target, which share no memory.
namespace rung {

struct TaskCall;

/// Whether values can travel.
bool canTravelInStream(const CodegenState& state, Id<Type> type);

void writeValueToStream(CodegenState& state, Id<Type> type, Id<LirNode> address,
                        Id<LirNode> writer);
void readValueFromStream(CodegenState& state, Id<Type> type, Id<LirNode> stream,
                         Id<LirNode> address);

/// Whether a copy of an object does in a thread that only reads its fields. It has none of what ends
/// or listens with the object.
bool canTravelAsCopy(const CodegenState& state, Id<Type> type);
void writeCopyToStream(CodegenState& state, Id<Type> type, Id<LirNode> object, Id<LirNode> writer);
/// Stores the new object, or null, at the address.
void readCopyFromStream(CodegenState& state, Id<Type> type, Id<LirNode> stream,
                        Id<LirNode> address);

enum class StreamDirection : uint8_t { Write, Read };
/// Write: (value, writer). Read: (reader, value).
Id<LirFunction> getStreamHelper(CodegenState& state, Id<Type> type, StreamDirection direction);

/// Moves the arguments and the result of a call: (record, stream, a `MarshalStep`).
Id<LirFunction> getMarshalHelper(CodegenState& state, const TaskCall& call);

}  // namespace rung
