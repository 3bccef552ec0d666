#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// What a call passes for one parameter: a value, or the address of a place, which is made last.
struct IrArgument {
  IrValue value{};
  Id<IrPlace> place{};
};

/// `expected` gives the type of outcomes whose own type is not known.
IrValue lowerCall(LoweringState& state, Id<SyntaxNode> call, Id<Type> expected);
/// `&Name(...)` as a plain value, for a reader that needs no object.
IrValue lowerValueConstruction(LoweringState& state, Id<SyntaxNode> call);

/// The arguments in the order of the parameters, defaults in their place. Temporaries are pinned
/// until the caller unpins them.
std::vector<IrArgument> lowerCallArguments(LoweringState& state, Id<SyntaxNode> call,
                                           Id<Function> function);
IrArgument lowerArgument(LoweringState& state, Id<SyntaxNode> node, Id<Parameter> parameter);
/// The operands of a call; `receiver` may be none.
std::vector<Id<IrLocal>> operandsOf(LoweringState& state, Id<IrLocal> receiver,
                                    const std::vector<IrArgument>& arguments,
                                    SourceLocation location);
void releaseArguments(LoweringState& state, const std::vector<IrArgument>& arguments,
                      SourceLocation location);

/// What waits for its use when a call begins.
struct CallMarks {
  int32_t pinned;
  int32_t temporaries;
};
CallMarks callMarks(const LoweringState& state);
/// Calls a function of a record, and releases all that was made for it since the marks.
IrValue emitFunctionCall(LoweringState& state, Id<Function> function, const IrArgument& receiver,
                         const std::vector<IrArgument>& arguments, CallMarks marks,
                         SourceLocation location);

/// What the function of a call is called on: the list in `list.push(1)`.
Id<SyntaxNode> receiverNodeOf(const LoweringState& state, Id<SyntaxNode> call);
/// The value expressions of a call's arguments as they are written.
std::vector<Id<SyntaxNode>> argumentValueNodes(const LoweringState& state, Id<SyntaxNode> call);
/// Prepares for a constructor that may wait, and tells whether it may.
bool constructorExitCheck(LoweringState& state, Id<Declaration> declaration,
                          SourceLocation location);
/// The result of a call as a temporary; after one that may wait, the task may have to end.
IrValue finishCall(LoweringState& state, Id<IrLocal> result, bool mayWait, SourceLocation location);
int32_t dispatchSlotOf(const LoweringState& state, Id<Declaration> declaration, Text name);

}  // namespace rung
