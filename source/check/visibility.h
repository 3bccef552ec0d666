#pragma once

#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Module;

/// Whether the code being checked may name the declaration: declarations are visible to those that
/// come after them.
bool isDeclarationVisible(const CheckerState& state, Id<Declaration> declaration);

/// The current module when the name means something there or in the current file, which then counts
/// as using it; else none.
Id<Module> classifyNameAndMarkUsed(CheckerState& state, Text name);

}  // namespace rung
