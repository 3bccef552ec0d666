#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// Opens the body of a function; nothing of the last one is left. `source` is none for bodies that
/// no function of the program has.
void beginFunctionBody(LoweringState& state, Id<IrFunction> function, Id<Declaration> declaration,
                       Id<Function> source);

/// The constructors, functions and helpers of a declaration.
void lowerDeclarationBodies(LoweringState& state, Id<Declaration> declaration);
/// The helper that ends a record: `type` is none for the record's own type.
void lowerDestroyHelper(LoweringState& state, Id<Declaration> declaration, Id<Type> type);
/// The block of a "start:" statement.
void lowerStartBody(LoweringState& state, Id<NestedBody> body);
/// The block of an "on" statement.
void lowerHandlerBody(LoweringState& state, Id<NestedBody> body);
/// Puts the value of the record into an object of its own.
void lowerAllocatingConstructorBody(LoweringState& state, Id<Declaration> declaration);
/// `pool`: the parameter that holds the pool, none for the plain constructor.
void lowerConstructorBody(LoweringState& state, Id<Declaration> declaration,
                          Id<IrFunction> function, Id<IrLocal> pool);

}  // namespace rung
