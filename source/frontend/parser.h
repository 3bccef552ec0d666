#pragma once

#include <span>

#include "frontend/lexer.h"
#include "frontend/syntax_tree.h"

namespace rung {

/// A stretch of a source file, and the line on which it begins.
struct SourcePart {
  std::string_view text;
  int64_t firstLine = 1;
};

/// Parses a module into the tree and returns its ModuleRoot. The first error of every broken
/// statement is reported; parsing goes on with the next statement. The token table is room to work
/// in: callers keep it from file to file.
Id<SyntaxNode> parseModule(DiagnosticStore& diagnostics, SyntaxTree& tree, Id<SourceFile> file,
                           TokenTable& tokens);
/// The same for parts of a file, which begin and end between items.
Id<SyntaxNode> parseModuleParts(DiagnosticStore& diagnostics, SyntaxTree& tree, Id<SourceFile> file,
                                std::span<const SourcePart> parts, TokenTable& tokens);

}  // namespace rung
