#pragma once

#include "ir/ir_program.h"

namespace rung {

struct CompilationContext;

/// Finds the nullable fields that no reachable code gives a value. They are null for ever, so every
/// test of such a field becomes the constant false.
void foldDecidedBranches(const CompilationContext& context, IrProgram& program);

}  // namespace rung
