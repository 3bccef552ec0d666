#pragma once

namespace rung {

struct CodegenUnit;

/// Compiles all functions of an optimised program in their order. Those that the unit's `codeCache`
/// has from an earlier build are copied instead.
void compileFunctionsCached(CodegenUnit& unit);

}  // namespace rung
