#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// `parallel call(...)`: the call runs on another thread; or makes an object that lives there.
IrValue lowerParallelCall(LoweringState& state, Id<SyntaxNode> node);
/// A call of a function of a parallel object.
IrValue lowerParallelObjectCall(LoweringState& state, Id<SyntaxNode> call);

}  // namespace rung
