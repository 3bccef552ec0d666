#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// start object.call(...)
void lowerStartCall(LoweringState& state, Id<SyntaxNode> statement);
/// start: and a block
void lowerStartBlock(LoweringState& state, Id<SyntaxNode> statement);
/// emit event(...)
void lowerEmit(LoweringState& state, Id<SyntaxNode> statement);
/// on object.event(...): and a block
void lowerOn(LoweringState& state, Id<SyntaxNode> statement);
/// off object.event
void lowerOff(LoweringState& state, Id<SyntaxNode> statement);
/// Removes the handler of an object's event, if there is one.
void detachHandler(LoweringState& state, Id<IrLocal> object, Id<Function> event,
                   SourceLocation location);

}  // namespace rung
