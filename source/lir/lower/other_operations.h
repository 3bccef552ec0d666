#pragma once

#include <string_view>

#include "lir/lower/codegen_state.h"

// What `lowerIrInstruction` and `lowerBuiltinOperation` hand on.
namespace rung {

/// Copies for other threads, parallel loops, and calls on other threads: from `CopyValue` on. None
/// when the operation has no value.
Id<LirNode> lowerRuntimeOperation(CodegenState& state, const IrNode& node);

/// A call of a function of a block with the tag `intrinsic`.
void lowerIntrinsicCall(CodegenState& state, const IrNode& node, std::string_view name);
/// Of a service of the virtual machine's host, which `library` provides.
void lowerExternalCall(CodegenState& state, const IrNode& node, std::string_view library);
/// Of a function of the web host.
void lowerHostImportCall(CodegenState& state, const IrNode& node);

}  // namespace rung
