#pragma once

#include <string_view>

#include "lir/lower/codegen_state.h"

// Calls of functions in foreign blocks whose tag stands for something else than a library.
namespace rung {

/// Of a block with the tag `intrinsic`.
void lowerIntrinsicCall(CodegenState& state, const IrNode& node, std::string_view name);
/// Of a service of the virtual machine's host, which `library` provides.
void lowerExternalCall(CodegenState& state, const IrNode& node, std::string_view library);
/// Of a function of the web host.
void lowerHostImportCall(CodegenState& state, const IrNode& node);

}  // namespace rung
