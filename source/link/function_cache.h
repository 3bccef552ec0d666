#pragma once

#include <span>

#include "lir/low_ir_module.h"

namespace rung {

struct CodegenUnit;

/// Compiles the functions. Those of an optimised program that the unit's `codeCache` has from an
/// earlier build are copied instead.
void compileFunctionsCached(CodegenUnit& unit, std::span<const Id<LirFunction>> functions);

}  // namespace rung
