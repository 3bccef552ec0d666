#pragma once

#include <string>

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

/// The whole program as text, for people.
std::string printIr(const CompilationContext& context, const IrProgram& program);
std::string printIrFunction(const CompilationContext& context, const IrProgram& program,
                            Id<IrFunction> function);
/// One line of a function.
std::string printIrNode(const CompilationContext& context, const IrProgram& program,
                        Id<IrFunction> function, Id<IrNode> node);

}  // namespace rung
