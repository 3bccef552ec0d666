#pragma once

#include <string>

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

/// The first fault of the program, or an empty text when it is well-formed: kinds and operands fit,
/// every block that can be reached ends in its only terminator, locals and targets exist, and on
/// every path each reference that a function gets is released or handed on exactly once.
std::string verifyIr(const CompilationContext& context, const IrProgram& program);

}  // namespace rung
