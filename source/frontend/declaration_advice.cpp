/*
 * Turns declarations written in the manner of other languages into errors that show the right
 * form. The functions that begin with "reject" test for a known mistake and return true once they
 * have reported it, so that a false leaves the text to the caller. Those that begin with "report"
 * are for text already known to be wrong, and only choose its message. They look at tokens by
 * their offset from the current one, so a call is right only at the token that the function
 * expects.
 */
#include "frontend/declaration_advice.h"

#include "frontend/contextual_words.h"
#include "frontend/parser_state.h"
#include "frontend/word_advice.h"

namespace rung {
namespace {

constexpr std::string_view constWord = "const";
constexpr std::string_view foreignPointerMessage =
    "write 'text=string' for 'const char *text', and 'values=[i32]' for 'int *values'";

/// The type that has this name in C.
std::string_view foreignType(Text name) {
  // C's 'double' is called 'float' here, and 'int' gets its width spelled out; other names pass
  // through unchanged.
  return name == "int" ? "i32" : name == "double" ? "float" : name.view();
}

/// "name: type = value".
std::string adviceForExtraType(Text type, std::string_view place) {
  return joinTexts("leave out ': ", type, "': the default gives the ", place, " its type",
                   noteForNumber(type));
}

/// "name: type" for a field; the current token is the name.
std::string adviceForTypedField(const ParserState& state) {
  Text name = currentToken(state).text;
  // From the name, the colon is at 1, the type at 2 and what follows at 3: 'items: list<int>' has
  // '<' there, while 'count: int' gets the advice 'count = int'.
  const Token& type = tokenAhead(state, 2);
  if (type.kind != TokenKind::Name) return joinTexts("write '=' for the ':' behind '", name, '\'');
  TokenKind next = peekToken(state, 3);
  if (next == TokenKind::Assign) return adviceForExtraType(type.text, "field");
  if (next == TokenKind::Less || next == TokenKind::LeftBracket) {
    return std::string(containerTypesNote);
  }
  return joinTexts("write '", name, " = ", type.text, "' for '", name, ": ", type.text, '\'');
}

/// "name: type" for a parameter; the current token is the colon.
std::string adviceForTypedParameter(const ParserState& state, Text name) {
  const Token& type = tokenAhead(state, 1);
  if (type.kind != TokenKind::Name) return joinTexts("write '=' for the ':' behind '", name, '\'');
  switch (peekToken(state, 2)) {
    case TokenKind::Assign: return adviceForExtraType(type.text, "parameter");
    case TokenKind::Less: return std::string(containerTypesNote);
    case TokenKind::LeftBracket:
      // Empty brackets make a list, so 'names: string[]' gives 'names=[string]'; with something
      // between them the type is taken for a container.
      if (peekToken(state, 3) != TokenKind::RightBracket) return std::string(containerTypesNote);
      return joinTexts("a list is written with its type in brackets: '", name, "=[", type.text,
                       "]'");
    default: break;
  }
  std::string_view advice = adviceForForeignWord(type.text);
  return advice.empty()
             ? joinTexts("write '", name, '=', type.text, "' for '", name, ": ", type.text, '\'')
             : joinTexts("write '=' for the ':' behind '", name, "'; ", advice);
}

/// "type name" or "name type" for a parameter; the current token is the second word.
std::string adviceForTwoWords(const ParserState& state, Text first, bool isForeign) {
  Text second = currentToken(state).text;
  // The second word is the type only when it is a common one: 'count int' and 'int count' both
  // give 'count=int', while 'Point p' gives 'p=Point'. With isForeign set, 'int' becomes 'i32'.
  bool isTypeSecond = isCommonType(second);
  Text type = isTypeSecond ? second : first;
  return joinTexts("write '", isTypeSecond ? first : second, '=',
                   isForeign ? foreignType(type) : type.view(), "' for '", first, ' ', second,
                   '\'');
}

/// "private count = 0", "static int size():". The current token is a name, and so is the next.
bool rejectWordsBeforeMember(ParserState& state) {
  NamesInRow names = readNamesInRow(state, 0);
  TokenKind end = peekToken(state, names.last + 1);
  // In 'static int size():' the last name is at 2 and the parenthesis at 3. Any other ending is
  // left to the caller without a report.
  if (end != TokenKind::Assign && end != TokenKind::LeftParen) return false;
  bool isField = end == TokenKind::Assign;
  reportParseError(state,
                   joinTexts("leave out '", names.words, "': a ", isField ? "field" : "function",
                             " begins with its name, '", tokenAhead(state, names.last).text, '\'',
                             isField ? noteForNumber(names.type) : std::string_view()));
  return true;
}

}  // namespace

bool rejectUnsupportedWordPair(ParserState& state) {
  if (!isNameTextAt(state, "def") && !isNameTextAt(state, "func")) return false;
  TokenKind next = peekToken(state, 1);
  bool isSpecial = next == TokenKind::InitKeyword || next == TokenKind::DestroyKeyword;
  // 'def' before anything else stays an ordinary name, so nothing is reported. The two keywords
  // are tested apart because they are not Name tokens.
  if (next != TokenKind::Name && !isSpecial) return false;
  std::string_view name = isSpecial ? keywordText(next) : tokenAhead(state, 1).text.view();
  reportParseError(state,
                   joinTexts("leave out '", currentToken(state).text,
                             "': a function begins with its name, as in '", name, "(...):'"));
  return true;
}

bool rejectParameterStart(ParserState& state) {
  std::string message;
  if (atToken(state, TokenKind::SelfKeyword)) {
    message = "leave out 'self': every function of a record has it anyway";
  } else if (areJoined(state, state.position + 1, TokenKind::DotDot, TokenKind::Dot) &&
             peekToken(state, 2) == TokenKind::RightParen) {
    message =
        "'...' stands for no parameters; C functions with a variable list of arguments cannot be "
        "called";
  } else if (atToken(state, TokenKind::Star) || atToken(state, TokenKind::StarStar) ||
             atToken(state, TokenKind::DotDot)) {
    message =
        "the number of parameters is fixed; a list holds any number of values: "
        "'values=[string]', called as f([a, b])";
  } else if (isLiteral(currentKind(state))) {
    message = joinTexts("expected the name of a parameter, but found ", describeToken(state),
                        "; calls belong in the body of a function");
  }
  if (message.empty()) return false;
  reportParseError(state, std::move(message));
  return true;
}

void reportParameterForm(ParserState& state, Id<SyntaxNode> function, Text name) {
  std::string message;
  if (atToken(state, TokenKind::Colon)) {
    message = adviceForTypedParameter(state, name);
  } else if (atToken(state, TokenKind::Star) || name == constWord) {
    // This has to come before the test for a name: in 'const char *text' a name follows 'const',
    // and the pair would be taken for a type and its parameter.
    message = foreignPointerMessage;
  } else if (atToken(state, TokenKind::Name)) {
    bool isForeign = hasNodeFlag(state.node(function), NodeFlag::BlockFunction);
    message = adviceForTwoWords(state, name, isForeign);
  } else if (atToken(state, TokenKind::LeftBracket) && peekToken(state, 2) == TokenKind::Name) {
    Text second = tokenAhead(state, 2).text;
    message = joinTexts("write '", second, "=[", name, "]' for '", name, "[] ", second, '\'');
  } else {
    // 'count' is offered 'count=int' or 'count=0', and 'args' only 'args=[string]'.
    message =
        joinTexts("the parameter '", name, "' needs a type or a default: '", name,
                  name == entryParameterName ? "=[string]'" : joinTexts("=int' or '", name, "=0'"));
  }
  state.panic |= currentToken(state).isReported;
  reportErrorAt(state, previousLocation(state), std::move(message));
}

bool rejectParameterEnd(ParserState& state, Text name, Id<SyntaxNode> value) {
  const SyntaxNode& type = state.node(value);
  if (atToken(state, TokenKind::Name) && type.text == constWord) {
    reportParseError(state, std::string(foreignPointerMessage));
    return true;
  }
  // In 'count=int = 0' the value 'int' has been read and the second '=' is current; a type and a
  // default cannot both stand.
  if (!atToken(state, TokenKind::Assign)) return false;
  std::string_view note =
      type.kind == NodeKind::NameExpr ? noteForNumber(type.text) : std::string_view();
  reportParseError(
      state, joinTexts("write '", name, "=value': the default gives the parameter its type", note));
  return true;
}

void reportBodilessFunction(ParserState& state, std::string_view message) {
  // Expects the colon as the current token: 'area(): float' gives '-> float'. Without a name
  // behind it the caller's message is used.
  const Token& type = tokenAhead(state, 1);
  reportParseError(state, type.kind == TokenKind::Name
                              ? joinTexts("write '-> ", type.text, "' for ': ", type.text, '\'')
                              : std::string(message));
}

void reportMemberForm(ParserState& state) {
  auto report = [&](const auto&... parts) { reportParseError(state, joinTexts(parts...)); };
  TokenKind next = peekToken(state, 1);
  if (isKeyword(currentKind(state)) &&
      (next == TokenKind::Assign || next == TokenKind::LeftParen)) {
    return report("the keyword ", describeToken(state), " cannot name a ",
                  next == TokenKind::Assign ? "field" : "function");
  }
  if (atToken(state, TokenKind::At)) return report("there are no decorators; leave the line out");
  if (atToken(state, TokenKind::Name)) {
    Text name = currentToken(state).text;
    // A colon at the end of the line has no type behind it, so it is not answered as a typed
    // field.
    bool endsHere = peekToken(state, 2) == TokenKind::Newline;
    if (next == TokenKind::Colon && !endsHere) return report(adviceForTypedField(state));
    if (next == TokenKind::Name) {
      Text second = tokenAhead(state, 1).text;
      // Only a common type is turned round here, as in 'int count'; 'event changed' has to get
      // past to the message about parentheses.
      if (endsHere && isCommonType(name)) {
        return report("write '", second, " = ", name, "' for '", name, ' ', second, '\'');
      }
      if (rejectWordsBeforeMember(state)) return;
      if (name == eventWord) {
        return report("the parameters of an event stand in parentheses: 'event ", second, "()'");
      }
    }
    // Offset 3 is the comma in 'pair<A, B>(' and offset 4 the parenthesis in 'first<T>('.
    if ((next == TokenKind::Less || next == TokenKind::LeftBracket) &&
        peekToken(state, 2) == TokenKind::Name &&
        (peekToken(state, 3) == TokenKind::Comma || peekToken(state, 4) == TokenKind::LeftParen)) {
      return report("a function has no types as parameters");
    }
    if (next == TokenKind::Newline) {
      return report("the field '", name, "' needs a type or a default: '", name, " = int' or '",
                    name, " = 0'");
    }
  }
  // Every way through ends in a report; this one is for what no test above knows.
  report("expected a field 'name = value' or a function 'name():', but found ",
         describeToken(state));
}

bool rejectCForm(ParserState& state) {
  if (!atToken(state, TokenKind::Name) || peekToken(state, 1) != TokenKind::Name) return false;
  Text first = currentToken(state).text;
  Text second = tokenAhead(state, 1).text;
  if (peekToken(state, 2) == TokenKind::LeftParen) {
    // 'int add(...)' gives 'add(...) -> i32'; 'void' has no result type to name and is just left
    // out.
    reportParseError(
        state, first == "void"
                   ? joinTexts("leave out 'void': a function begins with its name, '", second, '\'')
                   : joinTexts("write '", second, "(...) -> ", foreignType(first), "' for '", first,
                               ' ', second, "(...)'"));
    return true;
  }
  if (first != "struct") return false;
  reportParseError(state,
                   joinTexts("leave out 'struct': it begins with its name, '", second, ":'"));
  return true;
}

}  // namespace rung
