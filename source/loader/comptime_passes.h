#pragma once

#include <string_view>

#include "support/table.h"

namespace rung {

struct CompilationContext;
struct SyntaxNode;

/// Evaluates the compile-time code of one file right after it was parsed. Conditionals give way to
/// the chosen body, properties and calls of `comptime` become literals. `firstNode` is the node
/// count from before the parse; the file's nodes are all from there on.
///
/// When the file's own condition is false, its `ModuleRoot` gets `intValue` 1 and loses its imports
/// and items.
void runComptimePasses(CompilationContext& context, std::string_view filePath,
                       Id<SyntaxNode> moduleRoot, int32_t firstNode);

}  // namespace rung
