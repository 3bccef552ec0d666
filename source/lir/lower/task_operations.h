#pragma once

#include <vector>

#include "lir/lower/codegen_state.h"
#include "lir/runtime_layout.h"

namespace rung {

/// Channels, tasks, checks, and calls into other threads. The value of the operation; none when it
/// has none or has stored it itself.
Id<LirNode> lowerTaskOperation(CodegenState& state, const IrNode& node);

/// What a call into another thread does.
enum class TaskCallMode : int64_t { PrivateCopy, Construction, ParallelObject };

/// The arguments of a call into another thread, and where they stand in its record.
struct TaskCall {
  Id<IrFunction> function{};
  TaskCallMode mode = TaskCallMode::PrivateCopy;
  std::vector<Id<Type>> types{};
  std::vector<int64_t> offsets{};
  int64_t resultOffset = TaskRecordLayout::arguments;
};

}  // namespace rung
