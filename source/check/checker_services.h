#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/diagnostics.h"
#include "frontend/node_kind.h"
#include "support/spelling.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct CompilationContext;
struct Declaration;
struct Function;
struct Local;
struct SyntaxNode;
struct Type;

inline constexpr std::string_view weakNote =
    "'if name := value:' gives the object of a weak reference while it lives";
inline constexpr std::string_view outcomeNote =
    "an outcome may be a failure; 'if name := outcome.value():' gives its value a name when it is "
    "not";
inline constexpr std::string_view sharedCellNote =
    "'*' in front of a shared value gives a copy of it";
inline constexpr std::string_view nullableNote =
    "the value may be null; 'if name := value:' gives it a name when it is not";

Id<Diagnostic> reportCheckError(CheckerState& state, SourceLocation location, std::string message);
Id<Diagnostic> reportCheckWarning(CheckerState& state, SourceLocation location,
                                  std::string message);
/// For callers of functions that report, which know more about the error.
Id<Diagnostic> lastDiagnostic(const CheckerState& state);
void addCheckNote(CheckerState& state, Id<Diagnostic> diagnostic, std::string_view text);
/// "did you mean 'x'?" when the name `meant` of one of the rows is like the written one.
template <typename Row, typename NameOf>
bool addSimilarNameNote(CheckerState& state, Id<Diagnostic> diagnostic, Text written,
                        const std::vector<Row>& rows, const NameOf& nameOf) {
  for (const Row& row : rows) {
    Text name = nameOf(row);
    if (!isMisspelling(written, name)) continue;
    addCheckNote(state, diagnostic, joinTexts("did you mean '", name, "'?"));
    return true;
  }
  return false;
}
/// "line 3", with the name of the file when the diagnostic stands in another one.
std::string placeText(const CheckerState& state, Id<Diagnostic> diagnostic,
                      SourceLocation location);
/// Says where `what` is declared, seen from the diagnostic's place; nothing for what has no place.
void addPlaceNote(CheckerState& state, Id<Diagnostic> diagnostic, std::string_view what,
                  SourceLocation location);
void addCheckHelp(CheckerState& state, Id<Diagnostic> diagnostic, std::string_view text);
/// "a, b, c", each between two quotes.
std::string joinNames(std::span<const Text> names, std::string_view quote = "");
std::string joinMemberNames(const CompilationContext& context, Id<Declaration> record);
/// A name that something else has already; `earlier` is where that is declared, or nothing.
Id<Diagnostic> reportTakenName(CheckerState& state, SourceLocation location, Text name,
                               SourceLocation earlier);
/// "the KIND 'name' RULE".
Id<Diagnostic> reportNamingError(CheckerState& state, SourceLocation location,
                                 std::string_view kind, Text name, std::string_view rule);

/// The file of the node decides which imports name lookups see.
void setCurrentFileFromNode(CheckerState& state, Id<SyntaxNode> node);
void markNameUsedInFile(CheckerState& state, Text name);

/// A new node of the tree, with room for its facts.
Id<SyntaxNode> addSyntheticNode(CheckerState& state, NodeKind kind, SourceLocation location);
/// For the value of a shared cell a new node that reads what is in the cell, else the node itself.
/// The caller puts the result where the node stood.
Id<SyntaxNode> valueOfSharedCell(CheckerState& state, Id<SyntaxNode> node);

/// A fractional literal anywhere in arithmetic.
bool containsFloatLiteral(const CheckerState& state, Id<SyntaxNode> node);
/// Says why an expression that looks constant, and must be one of the type, is none.
void addConstantNote(CheckerState& state, Id<Diagnostic> diagnostic, Id<SyntaxNode> node,
                     Id<Type> type);
/// A call of a built-in function that ends the program.
bool isNoReturnBuiltinCall(const CheckerState& state, Id<SyntaxNode> node);
/// Whether the type that holds any reference stands in the type.
bool containsAnyReference(const CheckerState& state, Id<Type> type);

}  // namespace rung
