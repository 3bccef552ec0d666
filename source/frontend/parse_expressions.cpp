/*
 * Reads an expression by recursive descent and adds its nodes to state.tree. Control runs from
 * parseExpression (the 'if ... else' form) through parseOperators (binary operators by level) and
 * parseUnary to parsePostfix, which reads a primary and then its members, calls and indexes;
 * brackets and arguments lead back to parseExpression. An empty Id means that the reading failed,
 * and callers pass it on at once, except that a format string puts a placeholder in place of a bad
 * segment. After a success state.height holds the levels of the expression just read, so a caller
 * with several operands must save it before it reads the next one.
 */
#include <utility>

#include "frontend/contextual_words.h"
#include "frontend/parser_state.h"
#include "frontend/word_advice.h"
#include "support/kind_table.h"

namespace rung {
namespace {

// Binary operators by how tightly they bind. Comparisons do not chain; "not" binds like them.
constexpr int orLevel = 1, andLevel = 2, comparisonLevel = 3, multiplicativeLevel = 9;

/// 0 when the current token is no binary operator.
int operatorLevel(const ParserState& state) {
  // A higher number binds tighter, and parseOperators compares these numbers with the level it was
  // called with. '**' is missing because parseUnary takes it before this function is asked.
  switch (currentKind(state)) {
    case TokenKind::OrKeyword: return orLevel;
    case TokenKind::AndKeyword: return andLevel;
    case TokenKind::EqualEqual:
    case TokenKind::NotEqual:
    case TokenKind::Less:
    case TokenKind::LessEqual:
    case TokenKind::Greater:
    case TokenKind::GreaterEqual:
    case TokenKind::InKeyword:
    case TokenKind::IsKeyword:
    case TokenKind::AsKeyword: return comparisonLevel;
    case TokenKind::NotKeyword:
      // Between two operands 'not' counts only as the first word of 'not in'. In "a not b" the
      // result is 0, so the expression ends after a.
      return peekToken(state, 1) == TokenKind::InKeyword ? comparisonLevel : 0;
    case TokenKind::Bar: return 4;
    case TokenKind::Caret: return 5;
    // The bit operators bind tighter than comparisons, unlike in C: "a & 1 == 0" has levels 6 and
    // 3 and is read as "(a & 1) == 0".
    case TokenKind::Ampersand: return 6;
    case TokenKind::ShiftLeft:
    case TokenKind::ShiftRight: return 7;
    case TokenKind::Plus:
    case TokenKind::Minus: return 8;
    case TokenKind::Star:
    case TokenKind::Slash:
    case TokenKind::SlashSlash:
    case TokenKind::Percent: return multiplicativeLevel;
    default: return 0;
  }
}

/// Counts a node above the expressions read so far, the highest of which has `other` levels.
bool addLevel(ParserState& state, int32_t other = 0) {
  // On entry state.height is the height of the part read last, and `other` that of the parts
  // before it. With a left operand of 4 levels and a right one of 2, the new node gets max(2, 4) +
  // 1 = 5. A height equal to maximumNesting still passes; one more is reported, and the callers
  // then return an empty Id.
  state.height = std::max(state.height, other) + 1;
  if (state.height <= maximumNesting) return true;
  reportParseError(
      state, joinTexts("this expression has more than ", maximumNesting, " levels; split it up"));
  return false;
}

// Widens the location of a node that was made before its last token was known. Calls and
// comprehensions start with the location of their first part and grow to the closing bracket.
void stretchTo(ParserState& state, Id<SyntaxNode> node, SourceLocation end) {
  SourceLocation& location = state.node(node).location;
  location = joinLocations(location, end);
}

// --- Literals, names and brackets ---

Id<SyntaxNode> parseAtom(ParserState& state) {
  // The token is read before advance, which makes the next one current. The node starts as a
  // NameExpr with the token's text, so a plain name needs no more work in the switch.
  const Token& token = currentToken(state);
  SyntaxNode node{.kind = NodeKind::NameExpr, .text = token.text, .location = token.location};
  switch (token.kind) {
    case TokenKind::IntegerLiteral:
      node.kind = NodeKind::IntegerExpr;
      node.intValue = int64_t(token.value);
      // An integer that is too large is no parse error here; the flag carries the fact along in
      // the tree, and the base prefix is kept in the same way.
      if (token.integerOverflow) setNodeFlag(node, NodeFlag::IntegerOverflow);
      if (token.prefixedBase) setNodeFlag(node, NodeFlag::PrefixedBase);
      break;
    case TokenKind::FloatLiteral:
      node.kind = NodeKind::FloatExpr;
      node.setFloatValue(token.floatValue());
      break;
    case TokenKind::StringLiteral: node.kind = NodeKind::StringExpr; break;
    case TokenKind::TrueKeyword:
    case TokenKind::FalseKeyword:
      node.kind = NodeKind::BoolExpr;
      node.intValue = token.kind == TokenKind::TrueKeyword ? 1 : 0;
      break;
    case TokenKind::NullKeyword: node.kind = NodeKind::NullExpr; break;
    case TokenKind::SelfKeyword: node.kind = NodeKind::SelfExpr; break;
    case TokenKind::Name: break;
    // parsePrimary also sends the keywords 'handle', 'is' and 'when' here. They stay NameExpr and
    // take their spelling from the keyword table, so at the start of a value they act as ordinary
    // names.
    default: node.text = internText(keywordText(token.kind));
  }
  advance(state);
  // A leaf counts as 0 levels. Without this line the height of an earlier expression would be
  // added to the next node above.
  state.height = 0;
  return state.tree.nodes.add(node);
}

/// The expression between the braces of a format string, read by a parser of its own. Its errors
/// start no recovery outside.
Id<SyntaxNode> parseSegmentExpression(ParserState& state, const FormatSegment& segment) {
  // The tokens of the segment are appended to the lists that the outer parser is still reading.
  // The sizes are noted first so that the lists can be cut back to them at the end.
  int32_t tokenCount = state.tokens.tokens.size();
  int32_t segmentCount = state.tokens.segments.size();
  // The scan starts from the segment's own line and column, so that errors inside the braces point
  // into the file. A segment at column 12 passes a columnAdjust of 11.
  TokenRange range = scanTokens(state.diagnostics,
                                {.file = state.file,
                                 .text = segment.source,
                                 .firstLine = lineOf(segment.location),
                                 .columnAdjust = columnOf(segment.location) - 1,
                                 .fragment = true},
                                state.tokens);
  // The inner parser shares the tree, the tokens and the diagnostics, but has its own range and
  // position. It takes over the nesting count, so format strings inside format strings cannot
  // start again at zero.
  ParserState inner{.diagnostics = state.diagnostics,
                    .tree = state.tree,
                    .tokens = state.tokens,
                    .range = range,
                    .file = state.file,
                    .position = range.first,
                    .isSegment = true,
                    .nesting = state.nesting};
  // A segment without an expression was reported by the lexer.
  bool isEmpty = segment.source.find_first_not_of(' ') == std::string_view::npos;
  Id<SyntaxNode> expression = isEmpty ? Id<SyntaxNode>{} : parseExpression(inner);
  // The new nodes belong to the outer tree, so their height must come back to the outer state,
  // where parseFormatString needs it for its list of parts.
  state.height = inner.height;
  if (!expression) {
    // An empty or unreadable segment becomes an empty-handed StringExpr at its place. The list of
    // parts keeps its length and the rest of the format string is still read.
    expression = newNode(state, NodeKind::StringExpr, segment.location);
  } else if (!atToken(inner, TokenKind::EndOfInput)) {
    // One expression has to use up the whole segment. "{value:2}" stops at the ':' and gets the
    // advice about formats, while "{a b}" stops at b and gets the general message. The expression
    // is returned in both cases.
    reportParseError(inner, atToken(inner, TokenKind::Colon)
                                ? "between '{' and '}' stands an expression only, no format; "
                                  "Texts.fixed(value, 2) of the module texts gives decimals, "
                                  "Texts.right(text, 8) a column"
                                : joinTexts("found ", describeToken(inner),
                                            " where the expression should end with '}'"));
  }
  // This comes last because the checks above still read the inner tokens. Segments inside segments
  // are cut off in reverse order of their scanning, so the sizes noted by the outer levels stay
  // right.
  state.tokens.tokens.shrinkTo(tokenCount);
  state.tokens.segments.shrinkTo(segmentCount);
  return expression;
}

// Turns the segments of one token into a list of children in source order: plain text becomes
// FormatTextExpr, and an expression is parsed on the spot. The token is passed over before the
// segments are read, since they are reached through its segment numbers and not through the
// position.
Id<SyntaxNode> parseFormatString(ParserState& state) {
  const Token& token = currentToken(state);
  Id<SyntaxNode> string = newNode(state, NodeKind::FormatStringExpr, token.location);
  advance(state);
  NodeList parts(state);
  for (int32_t i = 0; i < token.segmentCount(); i++) {
    const FormatSegment& segment = state.tokens.segments[{token.firstSegment() + i}];
    if (segment.isExpression) {
      parts.addExpression(parseSegmentExpression(state, segment));
    } else {
      Id<SyntaxNode> text = newNode(state, NodeKind::FormatTextExpr, segment.location);
      state.node(text).text = segment.text;
      parts.add(text);
    }
  }
  setChildList(state.tree, string, parts.nodes());
  // After the loop state.height belongs to the last expression only. The height kept by the list
  // replaces it before the string counts its own level.
  state.height = parts.height();
  return addLevel(state) ? string : Id<SyntaxNode>{};
}

// Reads "(a)", which gives a itself, or a tuple. A comma makes the tuple, so "(a,)" is a tuple of
// one element.
Id<SyntaxNode> parseParentheses(ParserState& state) {
  SourceLocation start = currentLocation(state);
  advance(state);
  if (atToken(state, TokenKind::RightParen)) {
    // The current token is ')', so for "() =>" the '=' is one token ahead and the '>' two.
    // areJoined is given the place of the second token of a pair, hence position + 2.
    bool isArrow = peekToken(state, 1) == TokenKind::Assign &&
                   areJoined(state, state.position + 2, TokenKind::Assign, TokenKind::Greater);
    reportParseError(state, std::string(isArrow ? arrowMessage
                                                : "an expression is missing between '(' and ')'"));
    return {};
  }
  Id<SyntaxNode> first = parseExpression(state);
  if (!first) return {};
  if (atToken(state, TokenKind::ColonAssign)) {
    reportParseError(state, "':=' takes no parentheses: if name := value:");
    return {};
  }
  if (!atToken(state, TokenKind::Comma)) {
    if (!expectToken(state, TokenKind::RightParen)) return {};
    // Single parentheses leave no node and add no level. The flag is the only trace of them, and
    // the location still covers just the expression inside.
    setNodeFlag(state.node(first), NodeFlag::Parenthesised);
    return first;
  }
  NodeList elements(state);
  elements.addExpression(first);
  // The comma is taken first and then the ')' is looked for, which is how a trailing comma ends
  // the list without asking for another element.
  while (acceptToken(state, TokenKind::Comma) && !atToken(state, TokenKind::RightParen)) {
    Id<SyntaxNode> element = parseExpression(state);
    if (!element) return {};
    elements.addExpression(element);
  }
  if (!expectListEnd(state, TokenKind::RightParen)) return {};
  Id<SyntaxNode> tuple =
      newNode(state, NodeKind::TupleExpr, joinLocations(start, previousLocation(state)));
  setChildList(state.tree, tuple, elements.nodes());
  state.height = elements.height();
  return addLevel(state) ? tuple : Id<SyntaxNode>{};
}

/// The rest of "[key: value, ...]"; the first key is read, and the current token follows its colon.
Id<SyntaxNode> parseMapLiteral(ParserState& state, SourceLocation start, Id<SyntaxNode> firstKey) {
  // One list for both keeps a single height for all keys and values; they are separated only at
  // the end.
  NodeList entries(state);  // keys and values in turn
  entries.addExpression(firstKey);
  bool hasTrailingComma = false;
  while (true) {
    Id<SyntaxNode> value = parseExpression(state);
    if (!value) return {};
    entries.addExpression(value);
    if (!acceptToken(state, TokenKind::Comma)) break;
    if (atToken(state, TokenKind::RightBracket)) {
      hasTrailingComma = true;
      break;
    }
    Id<SyntaxNode> key = parseExpression(state);
    if (!key || !expectToken(state, TokenKind::Colon)) return {};
    entries.addExpression(key);
  }
  if (!expectListEnd(state, TokenKind::RightBracket)) return {};
  Id<SyntaxNode> map =
      newNode(state, NodeKind::MapExpr, joinLocations(start, previousLocation(state)));
  if (hasTrailingComma) setNodeFlag(state.node(map), NodeFlag::TrailingComma);
  std::span<const Id<SyntaxNode>> pairs = entries.nodes();
  std::vector<Id<SyntaxNode>> keys, values;
  // Each pass of the loop above ends with a value, so the number of entries is even and pairs[i +
  // 1] exists. "[a: 1, b: 2]" is collected as a, 1, b, 2 and divided into the keys a, b and the
  // values 1, 2.
  for (size_t i = 0; i < pairs.size(); i += 2) {
    keys.push_back(pairs[i]);
    values.push_back(pairs[i + 1]);
  }
  setChildList(state.tree, map, keys);
  setSecondChildList(state.tree, map, values);
  state.height = entries.height();
  return addLevel(state) ? map : Id<SyntaxNode>{};
}

// The first element decides the form: a ':' behind it hands over to parseMapLiteral, and a ';'
// after the elements begins a count. "[0; 8]" becomes a RepeatExpr with the child 0 and the count
// 8 in childB, and "[1, 2]" a ListExpr with an empty childB.
Id<SyntaxNode> parseBracketLiteral(ParserState& state) {
  SourceLocation start = currentLocation(state);
  advance(state);
  if (acceptToken(state, TokenKind::RightBracket)) {
    // The empty list is a leaf, so its height is set to 0 here and not counted by addLevel.
    state.height = 0;
    return newNode(state, NodeKind::ListExpr, joinLocations(start, previousLocation(state)));
  }
  if (atToken(state, TokenKind::Colon)) {
    reportParseError(state, "an empty map needs the types of its keys and values: [string: int]");
    return {};
  }
  Id<SyntaxNode> element = parseExpression(state);
  if (!element) return {};
  if (acceptToken(state, TokenKind::Colon)) return parseMapLiteral(state, start, element);
  NodeList elements(state);
  elements.addExpression(element);
  bool hasTrailingComma = false;
  while (!hasTrailingComma && acceptToken(state, TokenKind::Comma)) {
    // A comma before ';' is accepted as a trailing one just like a comma before ']', so "[0,; 8]"
    // sets the flag too.
    if (atToken(state, TokenKind::RightBracket) || atToken(state, TokenKind::Semicolon)) {
      hasTrailingComma = true;
      break;
    }
    element = parseExpression(state);
    if (!element) return {};
    elements.addExpression(element);
  }
  Id<SyntaxNode> count;
  if (acceptToken(state, TokenKind::Semicolon)) {
    count = parseExpression(state);
    if (!count) return {};
  }
  // These two checks stand before the closing bracket is demanded, because the general message
  // about a missing ']' would hide the likely mistake.
  if (atToken(state, TokenKind::ForKeyword)) {
    reportParseError(state,
                     "fill a list in a loop with push(...); a 'for' stands in brackets only "
                     "behind 'parallel'");
    return {};
  }
  if (atToken(state, TokenKind::Assign)) {
    reportParseError(state, "a ':' stands between a key and its value: [key: value]");
    return {};
  }
  if (!(count ? expectToken : expectListEnd)(state, TokenKind::RightBracket)) return {};
  Id<SyntaxNode> list = newNode(state, count ? NodeKind::RepeatExpr : NodeKind::ListExpr,
                                joinLocations(start, previousLocation(state)));
  state.node(list).childB = count;
  if (hasTrailingComma) setNodeFlag(state.node(list), NodeFlag::TrailingComma);
  setChildList(state.tree, list, elements.nodes());
  // state.height is now that of the count, or of the last element if there is none, and the
  // elements bring their own maximum. The larger of the two goes into the new level.
  return addLevel(state, elements.height()) ? list : Id<SyntaxNode>{};
}

// --- Forms that begin with a word ---

/// Whether "parallel [" begins a comprehension: a "for" stands directly inside the brackets.
bool isComprehension(const ParserState& state) {
  // Only looks ahead and takes no token. The position is at 'parallel' and the next token is '[',
  // so the search begins two further on.
  for (int32_t at = state.position + 2; at < state.range.last; at++) {
    const Token& token = state.tokens.tokens[{at}];
    switch (token.kind) {
      case TokenKind::LeftParen:
      case TokenKind::LeftBracket:
        // The value of an opening bracket is the index of its partner, with 0 for none. The search
        // jumps to the partner and the loop steps past it, so in "parallel [f(x) for x in xs]" the
        // tokens of "(x)" are skipped, and a 'for' in inner brackets does not count.
        if (token.value == 0) return false;
        at = int32_t(token.value);
        break;
      case TokenKind::ForKeyword: return true;
      case TokenKind::RightParen:
      case TokenKind::RightBracket:
      case TokenKind::Newline: return false;
      default: break;
    }
  }
  return false;
}

// Reads "parallel [element for name in sequence]". The element goes to childB and the sequence to
// childA, although the element comes first in the source.
Id<SyntaxNode> parseComprehension(ParserState& state) {
  Id<SyntaxNode> comprehension = newNode(state, NodeKind::ParallelLoopExpr, currentLocation(state));
  SyntaxNode& node = state.node(comprehension);
  // Passes over 'parallel' and '['; parsePrimary has made sure of both.
  advance(state);
  advance(state);
  node.childB = parseExpression(state);
  int32_t elementHeight = state.height;
  if (!node.childB || !expectToken(state, TokenKind::ForKeyword)) return {};
  parseLoopNames(state, node);
  // parseLoopNames returns nothing, so its errors are seen only through state.panic.
  if (state.panic || !expectToken(state, TokenKind::InKeyword)) return {};
  node.childA = parseExpression(state);
  if (!node.childA || !expectToken(state, TokenKind::RightBracket)) return {};
  stretchTo(state, comprehension, previousLocation(state));
  return addLevel(state, elementHeight) ? comprehension : Id<SyntaxNode>{};
}

/// "parallel" and an expression.
Id<SyntaxNode> parseParallel(ParserState& state) {
  // In "parallel parallel f" this function calls itself through parsePostfix and parsePrimary
  // without passing parseExpression, so it has to count the nesting itself.
  Nesting nesting(state);
  if (!nesting.isAllowed()) return {};
  Id<SyntaxNode> prefixed = newNode(state, NodeKind::ParallelExpr, currentLocation(state));
  advance(state);
  // The operand takes its members, calls and indexes along but no binary operator: "parallel f(x)
  // + 1" is "(parallel f(x)) + 1", with the whole call f(x) below the 'parallel'.
  Id<SyntaxNode> operand = parsePostfix(state);
  if (!operand) return {};
  state.node(prefixed).childA = operand;
  stretchTo(state, prefixed, state.node(operand).location);
  return addLevel(state) ? prefixed : Id<SyntaxNode>{};
}

// Reads two names side by side. The node keeps the text of the second and the location of the
// first, and it is a leaf of height 0.
Id<SyntaxNode> parseEventTest(ParserState& state) {
  Id<SyntaxNode> name = newNode(state, NodeKind::EventTestExpr, currentLocation(state));
  advance(state);
  state.node(name).text = takeNameText(state);
  state.height = 0;
  return name;
}

constexpr std::string_view commentMessage = "a comment begins with '#' and ends with its line";

/// What two operators side by side mean in other languages.
struct ForeignOperator {
  TokenKind first;
  TokenKind second;
  std::string_view message;
};
// Each row holds two neighbouring tokens as they arrive here: '===' comes as '==' and '='. The
// first row that matches gives the message.
constexpr ForeignOperator foreignOperators[] = {
    {TokenKind::Bar, TokenKind::Bar, "write 'or' for '||'"},
    {TokenKind::Less, TokenKind::Greater, "write '!=' for '<>'"},
    {TokenKind::EqualEqual, TokenKind::Assign, "write '==' for '==='"},
    {TokenKind::NotEqual, TokenKind::Assign, "write '!=' for '!=='"},
    {TokenKind::Assign, TokenKind::Greater, arrowMessage},
    {TokenKind::Slash, TokenKind::Star, commentMessage},
    {TokenKind::Star, TokenKind::Slash, commentMessage},
};

// Chooses the most helpful message for a place where no value can begin. The special cases come
// first and the general message last, and each case returns, so one error is reported per call.
void reportMissingExpression(ParserState& state) {
  for (const ForeignOperator& row : foreignOperators) {
    // The first one can be taken already, or be the current token.
    if (areJoined(state, state.position, row.first, row.second) ||
        areJoined(state, state.position + 1, row.first, row.second)) {
      return reportParseError(state, std::string(row.message));
    }
  }
  // In "i--" the first '-' was taken as a binary operator and the second as a prefix, so both lie
  // behind the position and the pair ends at position - 1.
  if (areJoined(state, state.position - 1, TokenKind::Minus, TokenKind::Minus)) {
    return reportParseError(state, "there is no '--'; write '-= 1'");
  }
  // '//' is a division operator here. Behind a value it has already been taken, so the token
  // before is looked at too; the test against range.first keeps that look inside the parser's own
  // tokens.
  if (atToken(state, TokenKind::SlashSlash) ||
      (state.position > state.range.first && peekToken(state, -1) == TokenKind::SlashSlash)) {
    return reportParseError(state, "a comment begins with '#', not with '//'");
  }
  bool isImport = atToken(state, TokenKind::FromKeyword) && peekToken(state, 1) == TokenKind::Name;
  if (isImport || atToken(state, TokenKind::ImportKeyword)) {
    return reportParseError(state, "imports stand at the beginning of the file");
  }
  if (atToken(state, TokenKind::EnumKeyword) || atToken(state, TokenKind::InterfaceKeyword)) {
    return reportParseError(state,
                            joinTexts(tokenKindText(currentKind(state)),
                                      " begins a declaration, which stands outside of records"));
  }
  if (atToken(state, TokenKind::LeftBrace)) {
    return reportParseError(state, peekToken(state, 1) == TokenKind::RightBrace
                                       ? "'{' begins no value; an empty map is written with its "
                                         "types, [string: int]"
                                       : "'{' begins no value; a map is written [key: value]");
  }
  if (areJoined(state, state.position + 1, TokenKind::DotDot, TokenKind::Dot)) {
    return reportParseError(state,
                            "'...' has no meaning here; a block that does nothing holds 'pass'");
  }
  // In "T*" the '*' was read as a multiplication whose right side is missing, so the name and the
  // '*' are the two tokens before the position.
  if (areJoined(state, state.position - 1, TokenKind::Name, TokenKind::Star)) {
    return reportParseError(state,
                            "'*' makes no type of a pointer; one that C fills is out(T), one that "
                            "only C understands a 'handle'");
  }
  if (atToken(state, TokenKind::IfKeyword)) {
    return reportParseError(state, "a choice is written 'a if condition else b'");
  }
  // What follows a name, too.
  TokenKind next = peekToken(state, 1);
  bool standsForName = next == TokenKind::Newline || next == TokenKind::ColonAssign ||
                       next == TokenKind::RightParen || next == TokenKind::RightBracket ||
                       next == TokenKind::Comma || next == TokenKind::Dot;
  if (isKeyword(currentKind(state)) && standsForName) {
    return reportParseError(
        state, joinTexts("the keyword ", describeToken(state), " cannot name a variable"));
  }
  bool goesOn = atToken(state, TokenKind::Newline) && peekToken(state, 1) == TokenKind::Indent;
  reportParseError(state, joinTexts("expected an expression, but found ", describeToken(state),
                                    goesOn ? continuationHint : ""));
}

Id<SyntaxNode> parsePrimary(ParserState& state) {
  switch (currentKind(state)) {
    case TokenKind::Name: {
      TokenKind next = peekToken(state, 1);
      // The words in onWord and parallelWord are ordinary names unless the tokens behind them fit.
      // With a '.' or '(' after the second name the first is read as a plain name.
      if (next == TokenKind::Name && isNameTextAt(state, onWord)) {
        TokenKind second = peekToken(state, 2);
        if (second != TokenKind::Dot && second != TokenKind::LeftParen)
          return parseEventTest(state);
      }
      if ((next == TokenKind::Name || next == TokenKind::SelfKeyword) &&
          isNameTextAt(state, parallelWord)) {
        return parseParallel(state);
      }
      // "parallel[0]" has no 'for' in its brackets, so 'parallel' is a name there and parsePostfix
      // reads the index.
      if (next == TokenKind::LeftBracket && isNameTextAt(state, parallelWord) &&
          isComprehension(state)) {
        return parseComprehension(state);
      }
      return parseAtom(state);
    }
    case TokenKind::IntegerLiteral:
    case TokenKind::FloatLiteral:
    case TokenKind::StringLiteral:
    case TokenKind::HandleKeyword:
    case TokenKind::SelfKeyword:
    case TokenKind::IsKeyword:
    case TokenKind::NullKeyword:
    case TokenKind::TrueKeyword:
    case TokenKind::FalseKeyword:
    case TokenKind::WhenKeyword: return parseAtom(state);
    case TokenKind::FormatStringLiteral: return parseFormatString(state);
    case TokenKind::LeftParen: return parseParentheses(state);
    case TokenKind::LeftBracket: return parseBracketLiteral(state);
    case TokenKind::PauseKeyword:
      reportParseError(state,
                       "'pause' is a statement of its own and has no value; write it on a line of "
                       "its own");
      return {};
    default: reportMissingExpression(state); return {};
  }
}

// --- Members, calls and indexes ---

Id<SyntaxNode> parseMember(ParserState& state, Id<SyntaxNode> object) {
  // Keywords are allowed behind the '.', where no statement or operator can begin, so a member may
  // share its name with one.
  if (!atToken(state, TokenKind::Name) && !isKeyword(currentKind(state))) {
    if (state.node(object).kind == NodeKind::IntegerExpr) {
      reportParseError(state, "a digit must follow the '.' of a number, as in 5.0");
      return {};
    }
    reportParseError(state, joinTexts("expected the name of a member behind the '.', but found ",
                                      describeToken(state)));
    return {};
  }
  SourceLocation place = currentLocation(state);
  Id<SyntaxNode> member =
      newNode(state, NodeKind::MemberExpr, joinLocations(state.node(object).location, place));
  SyntaxNode& node = state.node(member);
  node.secondLocation = place;
  node.text = takeNameText(state);
  node.childA = object;
  // No expression was read since the object, so state.height is still the object's and needs no
  // saving.
  return addLevel(state) ? member : Id<SyntaxNode>{};
}

// hasNamed belongs to the whole call: parseCall passes the same variable for each argument, and
// once it is true an argument without a name is refused.
Id<SyntaxNode> parseArgument(ParserState& state, bool& hasNamed) {
  Id<SyntaxNode> argument = newNode(state, NodeKind::ArgumentExpr, currentLocation(state));
  SyntaxNode& node = state.node(argument);
  // Two tokens decide whether there is a name. "f(a == b)" has a single '==' token behind a, so it
  // is a plain value and not an argument named a.
  if (atNameToken(state, false) && peekToken(state, 1) == TokenKind::Assign) {
    node.secondLocation = currentLocation(state);
    node.text = takeNameText(state);
    advance(state);
    hasNamed = true;
  } else if (hasNamed) {
    reportParseError(state,
                     "arguments without a name must stand before those with a name (name=value)");
    return {};
  }
  Id<SyntaxNode> value = parseExpression(state);
  if (!value) return {};
  node.childA = value;
  // The location becomes that of the value alone; the name keeps its own in secondLocation. The
  // argument node adds no level, so a call counts one level above the values.
  node.location = state.node(value).location;
  return argument;
}

// Begins behind the '(' that parsePostfix took. The callee's height is saved first because the
// arguments overwrite state.height, and addLevel brings the two together at the end.
Id<SyntaxNode> parseCall(ParserState& state, Id<SyntaxNode> callee) {
  int32_t calleeHeight = state.height;
  Id<SyntaxNode> call = newNode(state, NodeKind::CallExpr, state.node(callee).location);
  state.node(call).childA = callee;
  NodeList arguments(state);
  bool hasNamed = false;
  while (!atToken(state, TokenKind::RightParen)) {
    Id<SyntaxNode> argument = parseArgument(state, hasNamed);
    if (!argument) return {};
    arguments.addExpression(argument);
    if (!acceptToken(state, TokenKind::Comma)) break;
  }
  // In "f(name: 1)" the name was read as a plain value and the loop stopped at the ':'. The report
  // stops the call through state.panic in the next test.
  if (atToken(state, TokenKind::Colon) && !arguments.empty()) {
    reportParseError(state, "the value of a named argument follows a '=': name=value");
  }
  if (state.panic || !expectListEnd(state, TokenKind::RightParen)) return {};
  setChildList(state.tree, call, arguments.nodes());
  stretchTo(state, call, previousLocation(state));
  state.height = arguments.height();
  return addLevel(state, calleeHeight) ? call : Id<SyntaxNode>{};
}

Id<SyntaxNode> parseIndex(ParserState& state, Id<SyntaxNode> object) {
  int32_t objectHeight = state.height;
  Id<SyntaxNode> index;
  // Asked before and after the index, so both "[:3]" and "[1:3]" get the advice about slices.
  // After an error in the index state.panic prevents a second report.
  auto atPart = [&] {
    return atToken(state, TokenKind::Colon) || atToken(state, TokenKind::DotDot);
  };
  if (!atPart()) index = parseExpression(state);
  if (atPart() && !state.panic) {
    reportParseError(state,
                     "brackets hold one position; text.slice(start, end) gives a part of a string, "
                     "a loop over range(start, end) the elements of a list");
    return {};
  }
  if (index && atToken(state, TokenKind::Comma)) {
    // "Name[a, b]" can be a container type from another language. If the name is known as a
    // foreign word, its advice is given at the name; otherwise the comma is reported.
    const SyntaxNode& name = state.node(object);
    std::string_view advice =
        name.kind == NodeKind::NameExpr ? adviceForForeignWord(name.text) : std::string_view();
    if (!advice.empty()) {
      reportErrorAt(state, name.location, joinTexts("unknown word '", name.text, "': ", advice));
      return {};
    }
    reportParseError(state, "brackets hold one position; a list in a list is read by [1][2]");
    return {};
  }
  if (!index || !expectToken(state, TokenKind::RightBracket)) return {};
  Id<SyntaxNode> node =
      newNode(state, NodeKind::IndexExpr,
              joinLocations(state.node(object).location, previousLocation(state)));
  state.node(node).childA = object;
  state.node(node).childB = index;
  return addLevel(state, objectHeight) ? node : Id<SyntaxNode>{};
}

// --- Operators ---

Id<SyntaxNode> parseUnary(ParserState& state) {
  TokenKind operation = currentKind(state);
  switch (operation) {
    case TokenKind::Plus:
      reportParseError(
          state, areJoined(state, state.position, TokenKind::Plus, TokenKind::Plus) ||
                         areJoined(state, state.position + 1, TokenKind::Plus, TokenKind::Plus)
                     ? "there is no '++'; write '+= 1'"
                 : areJoined(state, state.position, TokenKind::Assign, TokenKind::Plus)
                     ? "there is no '=+'; write '+=' to add to the variable"
                     : "there is no '+' before a single value; leave it out");
      return {};
    case TokenKind::Minus:
    case TokenKind::Tilde:
    case TokenKind::Ampersand:
    case TokenKind::Star:
    case TokenKind::At: {
      Nesting nesting(state);
      if (!nesting.isAllowed()) return {};
      SourceLocation location = currentLocation(state);
      advance(state);
      Id<SyntaxNode> operand = parseUnary(state);
      if (!operand || !addLevel(state)) return {};
      return state.tree.nodes.add(
          {.kind = NodeKind::UnaryExpr,
           .operation = operation,
           .location = joinLocations(location, state.node(operand).location),
           .childA = operand});
    }
    default: break;
  }
  Id<SyntaxNode> left = parsePostfix(state);
  if (!left || !acceptToken(state, TokenKind::StarStar)) return left;
  // The right side is read by parseUnary, which allows "2 ** -1" and groups from the right: "2 **
  // 3 ** 2" is "2 ** (3 ** 2)", or 512. Such a chain recurses, so it needs the nesting count.
  Nesting nesting(state);
  if (!nesting.isAllowed()) return {};
  int32_t leftHeight = state.height;
  Id<SyntaxNode> right = parseUnary(state);
  if (!right || !addLevel(state, leftHeight)) return {};
  return makeBinaryNode(state, NodeKind::BinaryExpr, TokenKind::StarStar, left, right);
}

Id<SyntaxNode> parseOperators(ParserState& state, int level);

Id<SyntaxNode> parseNot(ParserState& state) {
  Nesting nesting(state);
  if (!nesting.isAllowed()) return {};
  SourceLocation location = currentLocation(state);
  advance(state);
  // The operand includes a comparison but no 'and' or 'or': "not a == b and c" is read as "(not (a
  // == b)) and c".
  Id<SyntaxNode> operand = parseOperators(state, comparisonLevel);
  if (!operand || !addLevel(state)) return {};
  Id<SyntaxNode> node =
      newNode(state, NodeKind::NotExpr, joinLocations(location, state.node(operand).location));
  state.node(node).childA = operand;
  return node;
}

/// Takes the operator at the current token, which can be two words.
std::pair<NodeKind, TokenKind> takeOperator(ParserState& state) {
  TokenKind operation = currentKind(state);
  advance(state);
  switch (operation) {
    case TokenKind::OrKeyword: return {NodeKind::OrExpr, operation};
    case TokenKind::AndKeyword: return {NodeKind::AndExpr, operation};
    // operatorLevel lets 'not' through only with 'in' behind it, so the second advance passes over
    // that 'in'.
    case TokenKind::NotKeyword: advance(state); return {NodeKind::NotInExpr, operation};
    case TokenKind::IsKeyword:
      return {
          acceptToken(state, TokenKind::NotKeyword) ? NodeKind::IsNotExpr : NodeKind::BinaryExpr,
          operation};
    default: return {NodeKind::BinaryExpr, operation};
  }
}

/// Whether the current token closes a type as other languages write it: "list<int>".
bool isTypeArgument(const ParserState& state) {
  int32_t at = state.position;
  // The current token is the '>' of "list<int>", with 'int', '<' and 'list' at the three places
  // before it. The test on range.first ensures that the third place back is still in the range.
  // The token after the '>' must also fit a type, as in "list<int>(".
  if (areJoined(state, at, TokenKind::Name, TokenKind::Greater) && at - 2 > state.range.first &&
      areJoined(state, at - 2, TokenKind::Name, TokenKind::Less)) {
    switch (peekToken(state, 1)) {
      case TokenKind::LeftParen:
      case TokenKind::RightParen:
      case TokenKind::Comma:
      case TokenKind::Colon:
      case TokenKind::Newline:
      case TokenKind::Name: return true;
      default: return false;
    }
  }
  return false;
}

/// An expression of operators that bind at least as tightly as the level.
Id<SyntaxNode> parseOperators(ParserState& state, int level) {
  // 'not' is accepted at the beginning or as an operand of 'and' and 'or'. Operands of tighter
  // operators are read with a level above comparisonLevel, so "a + not b" ends in an error.
  Id<SyntaxNode> left = level <= comparisonLevel && atToken(state, TokenKind::NotKeyword)
                            ? parseNot(state)
                            : parseUnary(state);
  while (left) {
    int found = operatorLevel(state);
    if (found == 0 || found < level) break;
    int32_t leftHeight = state.height;
    auto [kind, operation] = takeOperator(state);
    // '&' is also a prefix, so without this test "a && b" would be read as "a & (&b)". With a gap,
    // "a & &b" has exactly that meaning.
    if (operation == TokenKind::Ampersand &&
        areJoined(state, state.position, operation, operation)) {
      reportParseError(state, "write 'and' for '&&'");
      return {};
    }
    // found + 1 keeps operators of the same level out of the right side, so they group from the
    // left. In "a - b - c" the right side of the first '-' is read with level 9 and stops after b;
    // the loop then puts "a - b" to the left of the second '-'.
    Id<SyntaxNode> right = parseOperators(state, found + 1);
    if (!right || !addLevel(state, leftHeight)) return {};
    left = makeBinaryNode(state, kind, operation, left, right);
    // The right side has stopped before any comparison, so one that follows here would be a chain,
    // such as "a < b < c".
    if (found == comparisonLevel && operatorLevel(state) == comparisonLevel) {
      std::string_view message = isTypeArgument(state)
                                     ? containerTypesNote
                                     : "comparisons cannot be chained; join two of them with 'and'";
      reportParseError(state, std::string(message));
      return {};
    }
  }
  return left;
}

}  // namespace

// Each step wraps the result so far: "a.b(c)[0]" becomes an index of a call of a member of a. The
// opening token is taken here, and the function called starts behind it.
Id<SyntaxNode> parsePostfix(ParserState& state) {
  Id<SyntaxNode> result = parsePrimary(state);
  while (result) {
    if (acceptToken(state, TokenKind::Dot)) {
      result = parseMember(state, result);
    } else if (acceptToken(state, TokenKind::LeftParen)) {
      result = parseCall(state, result);
    } else if (acceptToken(state, TokenKind::LeftBracket)) {
      result = parseIndex(state, result);
    } else {
      break;
    }
  }
  return result;
}

Id<SyntaxNode> parseExpression(ParserState& state) {
  Nesting nesting(state);
  if (!nesting.isAllowed()) return {};
  Id<SyntaxNode> value = parseOperators(state, orLevel);
  if (!value || !acceptToken(state, TokenKind::IfKeyword)) return value;
  int32_t height = state.height;
  // The condition is read without an 'if' form of its own, while the part after 'else' is a full
  // expression. "a if c else b if d else e" therefore groups as "a if c else (b if d else e)".
  Id<SyntaxNode> condition = parseOperators(state, orLevel);
  height = std::max(height, state.height);
  if (!condition ||
      !expectTokenWithMessage(state, TokenKind::ElseKeyword,
                              "a value with 'if' needs an 'else' too: a if condition else b")) {
    return {};
  }
  Id<SyntaxNode> otherwise = parseExpression(state);
  // height holds the larger of value and condition, and state.height that of the last part, so the
  // new level stands above all three.
  if (!otherwise || !addLevel(state, height)) return {};
  return state.tree.nodes.add(
      {.kind = NodeKind::ConditionalExpr,
       .location = joinLocations(state.node(value).location, state.node(otherwise).location),
       .childA = value,
       .childB = otherwise,
       .childC = condition});
}

// Fills the one or two names of a loop, for the comprehension above and for nodes of kind ForStmt.
// Nothing is returned: a caller has to look at state.panic, and secondText is left alone when
// there is one name.
void parseLoopNames(ParserState& state, SyntaxNode& loop) {
  loop.secondLocation = currentLocation(state);
  loop.text = expectName(state, "the name of a variable behind 'for'");
  if (loop.text.empty() || !acceptToken(state, TokenKind::Comma)) return;
  // A tuple is taken apart by the first statement that has it.
  std::string_view next =
      loop.kind == NodeKind::ForStmt ? ":', and below it '" : "', and in the function '";
  loop.setSecondNameLocation(currentLocation(state));
  if (atToken(state, TokenKind::LeftParen)) {
    return reportParseError(state, joinTexts("no '(' stands here; write 'for ", loop.text,
                                             ", row in rows", next, "a, b = row'"));
  }
  loop.secondText = expectName(state, "the name of a second variable");
  // A comma after the second name means a third one, which is refused with the advice to unpack a
  // row instead.
  if (loop.secondText.empty() || !atToken(state, TokenKind::Comma)) return;
  reportParseError(state, joinTexts("a loop takes 2 names at most; write 'for row in rows", next,
                                    loop.text, ", ", loop.secondText, ", ... = row'"));
}

}  // namespace rung
