#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// `parallel [call for ... in ...]`: the list of results as a temporary, or nothing. The worker
/// gets its body later.
IrValue lowerParallelLoop(LoweringState& state, Id<SyntaxNode> node);
void lowerWorkerBody(LoweringState& state, const PendingWorker& worker);

}  // namespace rung
