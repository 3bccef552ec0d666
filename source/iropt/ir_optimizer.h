#pragma once

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

/// Puts numbers in place of fields and parameters that never get another one.
void replaceSteadyNumbers(CompilationContext& context, IrProgram& program);

/// Leaves out work on reference counts that cannot be seen: the program prints the same, and its
/// objects end in the same order.
void optimizeIr(CompilationContext& context, IrProgram& program);

/// Puts lists that belong to one record alone into the record. Runs behind `optimizeIr`.
void rewriteFieldUpdates(CompilationContext& context, IrProgram& program);

}  // namespace rung
