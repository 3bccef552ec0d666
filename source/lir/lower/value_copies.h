#pragma once

#include "lir/lower/codegen_state.h"

// Deep copies, and values on their way into a byte stream.
namespace rung {

/// Puts new strings, lists and maps in the place of those that the value holds; objects are shared
/// and counted. False, and no code, when the type holds none of them.
bool cloneValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);
Id<LirFunction> getCloneHelper(CodegenState& state, Id<Type> type);  // (value)
/// For the functions of the library that copy containers: the clone helper of their elements, or 0.
Id<LirNode> cloneHelperAddress(CodegenState& state, Id<Type> type);

enum class StreamDirection : uint8_t { Write, Read };

void serializeValue(CodegenState& state, Id<Type> type, Id<LirNode> address, Id<LirNode> writer);
/// Write: (value, writer). Read: (reader, value).
Id<LirFunction> getSerializeHelper(CodegenState& state, Id<Type> type, StreamDirection direction);

/// Moves the arguments and the result of a task between threads of the web target:
/// (argument block, stream, mode). The modes: 0 write and release the arguments, 1 read them,
/// 2 write the result, 3 read it, 4 write back and free what went by address, 5 retain.
Id<LirFunction> getMarshalHelper(CodegenState& state, Id<IrFunction> function,
                                 LirList<Id<Type>> argumentTypes, LirList<int64_t> offsets,
                                 int64_t resultOffset, int64_t number);

}  // namespace rung
