#pragma once

#include <string_view>

#include "support/table.h"
#include "support/text.h"

// Reports declarations that are written as in other languages, and says how they are written here.
namespace rung {

struct ParserState;
struct SyntaxNode;

/// "def name" and "func name". True when they stand here.
bool rejectUnsupportedWordPair(ParserState& state);

/// What begins no parameter, as "self" and "*args". True when it stands here.
bool rejectParameterStart(ParserState& state);
/// The current token follows the name of a parameter in place of "=".
void reportParameterForm(ParserState& state, Id<SyntaxNode> function, Text name);
/// What a parameter has behind its value, as "x=int=5". True when it stands here.
bool rejectParameterEnd(ParserState& state, Text name, Id<SyntaxNode> value);

/// A ':' behind the header of a function that has no body.
void reportBodilessFunction(ParserState& state, std::string_view message);

/// The current token begins no member of a record.
void reportMemberForm(ParserState& state);
/// "int abs(int x)" and "struct size:", copied from a header of C. True when they stand here.
bool rejectCForm(ParserState& state);

}  // namespace rung
