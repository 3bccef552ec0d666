#pragma once

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

/// Puts the number in place of each field that always holds the one it begins with.
void replaceSteadyFields(CompilationContext& context, IrProgram& program);

/// Leaves out work on reference counts that cannot be seen: the program prints the same, and its
/// objects end in the same order.
void optimizeIr(CompilationContext& context, IrProgram& program);

/// Puts lists that belong to one record alone into the record. Runs behind `optimizeIr`.
void rewriteFieldUpdates(CompilationContext& context, IrProgram& program);

}  // namespace rung
