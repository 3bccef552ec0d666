#pragma once

#include <vector>

#include "model/compilation_context.h"

namespace rung {

using Implementors = Map<Id<Declaration>, std::vector<Id<Declaration>>>;

/// For each interface the records that have it, directly or through other interfaces.
Implementors findImplementors(const CompilationContext& context);

}  // namespace rung
