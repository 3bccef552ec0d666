#pragma once

#include "ir/lowering_state.h"

namespace rung {

bool needsConversion(const LoweringState& state, Id<Type> from, Id<Type> to);
/// An owned value as another type, which the checker allowed. The result is owned, too.
Id<IrLocal> lowerConversion(LoweringState& state, Id<IrLocal> value, Id<Type> from, Id<Type> to,
                            SourceLocation location);
/// An independent copy that another thread may have. The value stays as it is.
Id<IrLocal> emitValueCopy(LoweringState& state, Id<IrLocal> value, SourceLocation location);
/// The same for a value that nobody needs any more when it is a temporary: what is not shared then
/// stays as it is.
Id<IrLocal> separateValue(LoweringState& state, IrValue value, SourceLocation location);
/// The operands for the parameters of the function, each an independent copy. Adds the copies to
/// `copies`; the caller releases them after the call and unpins them.
std::vector<Id<IrLocal>> lowerCopiedArguments(LoweringState& state, Id<SyntaxNode> call,
                                              Id<Function> function,
                                              std::vector<Id<IrLocal>>& copies);

}  // namespace rung
