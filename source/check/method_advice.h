#pragma once

#include <string>

#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CompilationContext;
struct Type;

/// What to write for a function that the built-in type does not have; empty when nothing is known.
std::string adviceForMethod(const CompilationContext& context, Id<Type> type, Text written);

}  // namespace rung
