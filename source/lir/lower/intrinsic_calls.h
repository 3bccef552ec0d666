#pragma once

#include <string_view>

#include "lir/lower/codegen_state.h"

namespace rung {

/// Of a block with the tag `intrinsic`.
void lowerIntrinsicCall(CodegenState& state, const IrNode& node, std::string_view name);

}  // namespace rung
