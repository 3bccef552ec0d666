#pragma once

#include <utility>
#include <vector>

#include "model/compilation_context.h"

namespace rung {

struct FunctionCall {
  Id<Function> caller{};
  Id<Function> callee{};
};

/// Spreads a mark from functions to all that call them, directly or through others.
void spreadMarkToCallers(CompilationContext& context, const std::vector<FunctionCall>& calls,
                         bool Function::*mark);

}  // namespace rung
