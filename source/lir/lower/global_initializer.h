#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The function that opens libraries when the program starts. Runs when all functions are lowered.
void generateGlobalInitializer(CodegenState& state);

/// Import slots hold the handles of libraries, by row, and behind them the addresses of declared
/// functions, by row.
Id<LirNode> importSlotAddress(CodegenState& state, int64_t slot);

/// The string object of a constant.
Id<LirNode> stringLiteralConstant(CodegenState& state, Id<IrString> string);

}  // namespace rung
