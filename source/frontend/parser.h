#pragma once

#include "frontend/lexer.h"
#include "frontend/syntax_tree.h"

namespace rung {

/// Parses the tokens of one module into the tree and returns its ModuleRoot. The first error of
/// every broken statement is reported; parsing goes on with the next statement.
Id<SyntaxNode> parseModule(DiagnosticStore& diagnostics, SyntaxTree& tree, const TokenTable& tokens,
                           Id<SourceFile> file);

}  // namespace rung
