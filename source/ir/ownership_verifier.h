#pragma once

#include <optional>
#include <string>

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

struct OwnershipFault {
  Id<IrNode> node{};
  std::string text;
};

/// Follows the references of a function on all of its paths.
std::optional<OwnershipFault> findOwnershipFault(const CompilationContext& context,
                                                 const IrProgram& program, Id<IrFunction> function);

}  // namespace rung
