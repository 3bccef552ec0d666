#pragma once

#include "frontend/lexer.h"
#include "frontend/syntax_tree.h"

namespace rung {

/// Parses a module into the tree and returns its ModuleRoot. The first error of every broken
/// statement is reported; parsing goes on with the next statement. The token table is room to work
/// in: callers keep it from file to file.
Id<SyntaxNode> parseModule(DiagnosticStore& diagnostics, SyntaxTree& tree, Id<SourceFile> file,
                           TokenTable& tokens);

}  // namespace rung
