/*
 * Parses the statements of a body by recursive descent. parseStatement picks a parser by the first
 * token, and statements with a body go on to parseBlock, which calls parseStatement for each line.
 * Words such as 'emit' and 'on' are plain names to the lexer, so parseNameStatement looks at the
 * tokens behind them first. A parser that fails reports an error and returns an empty id or false,
 * which its callers pass on. Much of the code recognises habits from other languages in order to
 * give fitting advice.
 */
#include "frontend/contextual_words.h"
#include "frontend/parser_state.h"
#include "frontend/word_advice.h"

namespace rung {
namespace {

// Used by parseEmit and by expectEndOfExpression, since a badly formed 'emit' can end up in
// either.
constexpr const char* eventCallMessage =
    "'emit' needs the name of an event of this record and its arguments: emit name(...)";

constexpr const char* innerFunctionMessage =
    "a function cannot stand inside another one; write it beside it";
constexpr const char* innerRecordMessage =
    "a record cannot stand inside a function; write it at the beginning of a line";

// Looks at the first character without a length test, so the name must not be empty. It only
// steers the choice of a message.
bool isRecordName(Text name) {
  char first = name.view().front();
  return first >= 'A' && first <= 'Z';
}

/// "let x = 1", "int x" and "final int x = 1". The current token follows the first word.
bool rejectWordsBeforeName(ParserState& state, Text first) {
  // The first word is already consumed, so reading starts one token back, and names.last counts
  // from the current token. In "let x = 1" that token is 'x' and '=' stands right behind it.
  // Without '=' only a common type in front is enough: "int x" is rejected here, while "foo x" is
  // left to the caller's hint about calls.
  if (!atToken(state, TokenKind::Name)) return false;
  NamesInRow names = readNamesInRow(state, -1);
  if (peekToken(state, names.last + 1) != TokenKind::Assign && !isCommonType(first)) return false;
  reportParseError(state, joinTexts("leave out '", names.words, "': the first assignment '",
                                    tokenAhead(state, names.last).text,
                                    " = ...' declares a variable", noteForNumber(names.type)));
  return true;
}

/// The end of a line that holds a value alone. A name before it suggests what was meant.
bool expectEndOfExpression(ParserState& state, const SyntaxNode& value) {
  // "add(a, b):" and "add(a, b) -> int:" parse as a call with a ':' or an arrow left over, which
  // is how the head of a function without its first word looks.
  if (value.kind == NodeKind::CallExpr &&
      (atToken(state, TokenKind::Colon) || atToken(state, TokenKind::Arrow))) {
    reportParseError(state, innerFunctionMessage);
    return false;
  }
  // The hints below quote the value as a single name, so anything else, a name in parentheses
  // included, only has to end its line.
  if (value.kind != NodeKind::NameExpr || hasNodeFlag(value, NodeFlag::Parenthesised)) {
    return expectEndOfStatement(state);
  }
  // parseNameStatement takes 'emit' only before a name and '('. Forms such as "emit changed" and
  // "emit self.changed(1)" are therefore parsed as a plain name and are caught here.
  if ((atToken(state, TokenKind::Name) || atToken(state, TokenKind::SelfKeyword)) &&
      value.text == emitWord) {
    reportParseError(state, eventCallMessage);
    return false;
  }
  // These words are ordinary names to the lexer, so "def f(x):" arrives as the value 'def'
  // followed by the name 'f'. They are tested before rejectWordsBeforeName, which would take them
  // for words in front of a variable.
  if (atToken(state, TokenKind::Name) && (value.text == "def" || value.text == "func")) {
    reportParseError(state, innerFunctionMessage);
    return false;
  }
  if (atToken(state, TokenKind::Name) && value.text == "class") {
    reportParseError(state, innerRecordMessage);
    return false;
  }
  if (rejectWordsBeforeName(state, value.text)) return false;
  // position - 1 is the token of the name itself, which holds because the value is one bare name.
  // A name alone on its line is not looked up.
  if (!atStatementEnd(state) && reportForeignWord(state, state.position - 1)) return false;
  // Two values side by side: "show x" is answered with the advice to write "show(...)".
  switch (currentKind(state)) {
    case TokenKind::Name:
    case TokenKind::IntegerLiteral:
    case TokenKind::FloatLiteral:
    case TokenKind::StringLiteral:
    case TokenKind::FormatStringLiteral:
    case TokenKind::SelfKeyword:
      reportParseError(state, joinTexts("found ", describeToken(state), " behind '", value.text,
                                        "'; a call needs parentheses: ", value.text, "(...)"));
      return false;
    // Three readings of a ':' behind a name: "count: int" is a declared type, "Point:" with a
    // capital letter the head of a record, and "loop:" a block that no statement begins.
    case TokenKind::Colon:
      reportParseError(
          state,
          peekToken(state, 1) == TokenKind::Name
              ? joinTexts("leave out ': ", tokenAhead(state, 1).text, "': the first assignment '",
                          value.text, " = ...' declares a variable",
                          noteForNumber(tokenAhead(state, 1).text))
          : isRecordName(value.text)
              ? innerRecordMessage
              : joinTexts("'", value.text, "' is no statement that begins a block"));
      return false;
    default: return expectEndOfStatement(state);
  }
}

/// One expression, or a tuple without parentheses: what stands behind "=" and "return".
Id<SyntaxNode> parseExpressionList(ParserState& state) {
  Id<SyntaxNode> first = parseExpression(state);
  if (!first || !atToken(state, TokenKind::Comma)) return first;
  NodeList elements(state);
  elements.add(first);
  while (acceptToken(state, TokenKind::Comma) && !atStatementEnd(state)) {
    Id<SyntaxNode> element = parseExpression(state);
    if (!element) return {};
    elements.add(element);
  }
  Id<SyntaxNode> tuple = newNode(
      state, NodeKind::TupleExpr,
      joinLocations(state.node(first).location, state.node(elements.nodes().back()).location));
  setChildList(state.tree, tuple, elements.nodes());
  return tuple;
}

/// The node when its line ends here.
Id<SyntaxNode> endStatement(ParserState& state, Id<SyntaxNode> node) {
  return expectEndOfStatement(state) ? node : Id<SyntaxNode>{};
}

// For statements that are one keyword and nothing more. The caller takes the location before the
// keyword is consumed.
Id<SyntaxNode> parseKeywordStatement(ParserState& state, NodeKind kind, SourceLocation location) {
  advance(state);
  return expectEndOfStatement(state) ? newNode(state, kind, location) : Id<SyntaxNode>{};
}

/// The value behind the "=" of an assignment, which ends its line.
bool parseAssignedValue(ParserState& state, Id<SyntaxNode>& value) {
  value = parseExpressionList(state);
  if (!value) return false;
  // parseExpressionList stops at a second '=', as in "a = b = 1". An '=' that touches a '>' is
  // read as an arrow from another language and gets its own message.
  if (atToken(state, TokenKind::Assign)) {
    reportParseError(
        state,
        std::string(areJoined(state, state.position + 1, TokenKind::Assign, TokenKind::Greater)
                        ? arrowMessage
                        : "one statement assigns once; write the second '=' on a line of its own"));
    return false;
  }
  return expectEndOfStatement(state);
}

// Entered with the current token on the first comma. In "a, b = b, a" the targets a and b become
// the children and the tuple of b and a becomes childA. In an AssignStmt childA is the target and
// childB the value, so the two kinds must be read differently.
Id<SyntaxNode> parseMultipleAssignment(ParserState& state, SourceLocation location,
                                       Id<SyntaxNode> first) {
  NodeList targets(state);
  targets.add(first);
  // A comma right before the '=' is allowed: "a, = pair" has one target.
  while (acceptToken(state, TokenKind::Comma) && !atToken(state, TokenKind::Assign)) {
    Id<SyntaxNode> target = parseExpression(state);
    if (!target) return {};
    targets.add(target);
  }
  if (!expectTokenWithMessage(state, TokenKind::Assign,
                              "values between commas are the targets of an assignment here; an "
                              "'=' must follow them")) {
    return {};
  }
  Id<SyntaxNode> assignment = newNode(state, NodeKind::MultipleAssignStmt, location);
  setChildList(state.tree, assignment, targets.nodes());
  return parseAssignedValue(state, state.node(assignment).childA) ? assignment : Id<SyntaxNode>{};
}

// --- Conditions and loops ---

/// "name := value" or a condition, and the body.
Id<SyntaxNode> parseConditionBranch(ParserState& state) {
  // Shared by 'if', 'elif' and 'while'. childA holds the condition and childB the body; text and
  // secondLocation are set only when ':=' names the value.
  Id<SyntaxNode> branch = newNode(state, NodeKind::ConditionBranch, currentLocation(state));
  SyntaxNode& node = state.node(branch);
  // ':=' is recognised only as the second token, behind a name that begins the condition. One that
  // comes later is left for the check below.
  if (atNameToken(state, false) && peekToken(state, 1) == TokenKind::ColonAssign) {
    node.secondLocation = currentLocation(state);
    node.text = takeNameText(state);
    advance(state);
  }
  node.childA = parseExpression(state);
  if (!node.childA) return {};
  // In "a := b := c" and "x and y := f()" the ':=' would name only a part of the condition, so a
  // second 'if' is advised. In "a.b := f()" the trouble is the target, which is no plain name.
  if (atToken(state, TokenKind::ColonAssign)) {
    NodeKind kind = state.node(node.childA).kind;
    bool isPart = !node.text.empty() || kind == NodeKind::AndExpr || kind == NodeKind::OrExpr;
    reportParseError(state, isPart ? "':=' takes the whole condition; put a second 'if' inside"
                                   : "only a new name can stand before ':='");
    return {};
  }
  // "a => b" gets the advice to write '>='. "a = b" could mean a comparison or a name for a value,
  // so both '==' and ':=' are offered; "a = 3" and "a.b = c" get '==' alone.
  if (atToken(state, TokenKind::Assign)) {
    bool isName =
        state.node(node.childA).kind == NodeKind::NameExpr &&
        (peekToken(state, 1) == TokenKind::Name || peekToken(state, 1) == TokenKind::SelfKeyword);
    reportParseError(
        state, areJoined(state, state.position + 1, TokenKind::Assign, TokenKind::Greater)
                   ? "write '>=' for '=>'"
               : isName
                   ? "'=' assigns a value; write '==' to compare, or ':=' to name what may be null"
                   : "'=' assigns a value; write '==' to compare");
    return {};
  }
  // parseBlock consumes the ':' itself, so it must not be taken here.
  node.childB = parseBlock(state);
  return node.childB ? branch : Id<SyntaxNode>{};
}

Id<SyntaxNode> parseIf(ParserState& state, SourceLocation location) {
  advance(state);
  Id<SyntaxNode> statement = newNode(state, NodeKind::IfStmt, location);
  NodeList branches(state);
  // 'if' and 'elif' have the same form, so one loop reads both, and each becomes a ConditionBranch
  // in the child list.
  do {
    Id<SyntaxNode> branch = parseConditionBranch(state);
    if (!branch) return {};
    branches.add(branch);
  } while (acceptToken(state, TokenKind::ElifKeyword));
  if (acceptToken(state, TokenKind::ElseKeyword)) {
    // Caught before parseBlock, which would only ask for a ':' at the 'if'.
    if (atToken(state, TokenKind::IfKeyword)) {
      reportParseError(state, "write 'elif' for 'else if'");
      return {};
    }
    // The 'else' has no condition and hangs on childC of the statement, not in the list of
    // branches.
    setNodeFlag(state.node(statement), NodeFlag::HasElse);
    state.node(statement).childC = parseBlock(state);
    if (!state.node(statement).childC) return {};
  }
  setChildList(state.tree, statement, branches.nodes());
  return statement;
}

Id<SyntaxNode> parseWhile(ParserState& state, SourceLocation location) {
  advance(state);
  Id<SyntaxNode> statement = newNode(state, NodeKind::WhileStmt, location);
  // The loop keeps both its condition and its body inside this one branch node, so childB of the
  // statement stays unset.
  state.node(statement).childA = parseConditionBranch(state);
  return state.node(statement).childA ? statement : Id<SyntaxNode>{};
}

// The loop names go into the node through parseLoopNames, the values into childA and the body into
// childB.
Id<SyntaxNode> parseFor(ParserState& state, SourceLocation location) {
  advance(state);
  Id<SyntaxNode> statement = newNode(state, NodeKind::ForStmt, location);
  SyntaxNode& node = state.node(statement);
  if (atToken(state, TokenKind::LeftParen)) {
    reportParseError(state, "a loop is written 'for name in values:', without parentheses");
    return {};
  }
  parseLoopNames(state, node);
  if (atToken(state, TokenKind::Assign)) {
    reportParseError(state, joinTexts("a loop over numbers is written 'for ", node.text,
                                      " in range(first, end):'"));
  }
  // 'each' is a valid loop name in "for each in items:"; only another name behind it shows that it
  // was meant as a word of the loop.
  if (node.text == "each" && atToken(state, TokenKind::Name)) {
    reportParseError(state, "leave out 'each': a loop is written 'for name in values:'");
  }
  // parseLoopNames has no result that is used, and the two reports above do not return, so
  // state.panic is tested here to end all of them in one place.
  if (state.panic || !expectToken(state, TokenKind::InKeyword)) return {};
  node.childA = parseExpression(state);
  if (!node.childA) return {};
  node.childB = parseBlock(state);
  return node.childB ? statement : Id<SyntaxNode>{};
}

// --- Branches ---

Id<SyntaxNode> parseCaseBranch(ParserState& state) {
  // Comes first, because a 'when' among the branches would otherwise get the plain "expected
  // 'case'".
  if (rejectConditional(state)) return {};
  if (!atToken(state, TokenKind::CaseKeyword)) {
    reportParseError(state, isNameTextAt(state, "default") || atToken(state, TokenKind::ElseKeyword)
                                ? "the branch for all other values is written 'case _:'"
                                : joinTexts("expected 'case', but found ", describeToken(state)));
    return {};
  }
  Id<SyntaxNode> branch = newNode(state, NodeKind::CaseBranch, currentLocation(state));
  advance(state);
  if (!parseCasePatterns(state, branch)) return {};
  state.node(branch).childB = parseBlock(state);
  return state.node(branch).childB ? branch : Id<SyntaxNode>{};
}

// The ':', the newline and the indent are consumed here and not by parseBlock, because the lines
// below are branches and not statements. parseCaseBranches then starts at the first of them and
// calls parseCaseBranch for each.
Id<SyntaxNode> parseMatch(ParserState& state, SourceLocation location) {
  advance(state);
  Id<SyntaxNode> statement = newNode(state, NodeKind::MatchStmt, location);
  Id<SyntaxNode> value = parseExpression(state);
  if (!value || !expectColon(state) || !expectToken(state, TokenKind::Newline) ||
      !expectTokenWithMessage(state, TokenKind::Indent,
                              "the 'case' lines of a 'match' must be indented by 4 spaces")) {
    return {};
  }
  state.node(statement).childA = value;
  return parseCaseBranches(state, statement, parseCaseBranch) ? statement : Id<SyntaxNode>{};
}

// --- Statements that begin with a word ---

Id<SyntaxNode> parseStart(ParserState& state, SourceLocation location) {
  // "start:" runs a block, kept in childB; any other form takes an expression, kept in childA, and
  // must end its line. The two have different node kinds.
  advance(state);
  if (atToken(state, TokenKind::Colon)) {
    Id<SyntaxNode> statement = newNode(state, NodeKind::StartBlockStmt, location);
    state.node(statement).childB = parseBlock(state);
    return state.node(statement).childB ? statement : Id<SyntaxNode>{};
  }
  Id<SyntaxNode> statement = newNode(state, NodeKind::StartCallStmt, location);
  state.node(statement).childA = parseExpression(state);
  return state.node(statement).childA ? endStatement(state, statement) : Id<SyntaxNode>{};
}

/// The kind of a call's callee; none, with an error, when the expression is no such call.
bool isCallOf(ParserState& state, Id<SyntaxNode> expression, NodeKind callee,
              std::string_view message) {
  // childA is read as the callee only after the kind is known to be a call. With NameExpr, "f(1)"
  // passes, while "f(1).g(2)" fails because its outer callee is a member. The error points at the
  // expression, since the cursor is already behind it.
  const SyntaxNode& node = state.node(expression);
  if (node.kind == NodeKind::CallExpr && state.node(node.childA).kind == callee) return true;
  reportErrorAt(state, node.location, std::string(message));
  return false;
}

// parseNameStatement has seen a name and '(' behind the word, so the check is for what follows the
// call, as in "emit f(1) + 2".
Id<SyntaxNode> parseEmit(ParserState& state, SourceLocation location) {
  advance(state);
  Id<SyntaxNode> call = parseExpression(state);
  if (!call || !isCallOf(state, call, NodeKind::NameExpr, eventCallMessage)) {
    return {};
  }
  Id<SyntaxNode> statement = newNode(state, NodeKind::EmitStmt, location);
  state.node(statement).childA = call;
  return endStatement(state, statement);
}

// The parameters of the handler are parsed as the arguments of a call: "on button.clicked(x):"
// gives a CallExpr on the member 'clicked' in childA and the body in childB.
Id<SyntaxNode> parseOn(ParserState& state, SourceLocation location) {
  advance(state);
  Id<SyntaxNode> call = parseExpression(state);
  if (!call ||
      !isCallOf(state, call, NodeKind::MemberExpr,
                "'on' needs an object, its event and the parameters: on object.event(...):")) {
    return {};
  }
  Id<SyntaxNode> statement = newNode(state, NodeKind::OnStmt, location);
  state.node(statement).childA = call;
  state.node(statement).childB = parseBlock(state);
  return state.node(statement).childB ? statement : Id<SyntaxNode>{};
}

Id<SyntaxNode> parseOff(ParserState& state, SourceLocation location) {
  advance(state);
  Id<SyntaxNode> member = parseExpression(state);
  if (!member) return {};
  // The event is named without parentheses here. "off a.b(x)" is a call around the member and is
  // therefore refused.
  if (state.node(member).kind != NodeKind::MemberExpr) {
    reportErrorAt(state, state.node(member).location,
                  "'off' needs an object and its event: off object.event");
    return {};
  }
  Id<SyntaxNode> statement = newNode(state, NodeKind::OffStmt, location);
  state.node(statement).childA = member;
  return endStatement(state, statement);
}

/// A statement that begins with a name, which can be one of the words with a meaning there.
Id<SyntaxNode> parseNameStatement(ParserState& state, SourceLocation location) {
  TokenKind next = peekToken(state, 1);
  switch (next) {
    case TokenKind::Name:
    case TokenKind::SelfKeyword:
    case TokenKind::Ampersand:
    case TokenKind::Colon: {
      std::string_view word = currentToken(state).text;
      bool isObject = next == TokenKind::Name || next == TokenKind::SelfKeyword;
      if (word == startWord) return parseStart(state, location);
      if (word == emitWord && next == TokenKind::Name &&
          peekToken(state, 2) == TokenKind::LeftParen) {
        return parseEmit(state, location);
      }
      if (word == onWord && isObject) return parseOn(state, location);
      if (word == offWord && isObject) return parseOff(state, location);
      break;
    }
    default: break;
  }
  return parseAssignmentOrExpressionStatement(state, location);
}

/// Whether the statement assigns to a keyword that can be no name.
bool assignsToKeyword(const ParserState& state) {
  if (peekToken(state, 1) != TokenKind::Assign || !isKeyword(currentKind(state))) return false;
  switch (currentKind(state)) {
    case TokenKind::SelfKeyword:
    case TokenKind::NullKeyword:
    case TokenKind::TrueKeyword:
    case TokenKind::FalseKeyword: return false;  // values, which the checker knows better
    default: return !atNameToken(state, false);
  }
}

/// "when" at the start of a statement: a name when something follows that only a name can have.
bool isConditionalWord(const ParserState& state) {
  TokenKind next = peekToken(state, 1);
  switch (next) {
    case TokenKind::Assign:
    case TokenKind::Dot:
    case TokenKind::Comma: return false;
    case TokenKind::LeftBracket:
    case TokenKind::LeftParen: return hasOuterColon(state);
    default: return !isAugmentedAssignment(next);
  }
}

}  // namespace

// Consumes the ':', the newline and the indent before the lines. An empty id means that this head
// was wrong or the nesting too deep. A statement that fails is only left out of the list, so a
// returned block can lack lines.
Id<SyntaxNode> parseBlock(ParserState& state) {
  // Blocks and statements call each other, so this bounds the recursion; the object must live
  // until the block is finished.
  Nesting nesting(state);
  if (!nesting.isAllowed() || !expectColon(state)) return {};
  SourceLocation location = currentLocation(state);
  if (!expectTokenWithMessage(state, TokenKind::Newline,
                              "a new line must follow the ':'; the block stands below it, indented "
                              "by 4 spaces")) {
    return {};
  }
  Id<SyntaxNode> block = newNode(state, NodeKind::Block, location);
  if (!expectTokenWithMessage(state, TokenKind::Indent,
                              "expected a block here, 4 spaces deeper; write 'pass' when there is "
                              "nothing to do")) {
    return {};
  }
  NodeList statements(state);
  parseLines(state, [&] {
    if (Id<SyntaxNode> statement = parseStatement(state)) statements.add(statement);
  });
  setChildList(state.tree, block, statements.nodes());
  return block;
}

// Serves the branches of 'match' and those of a compile-time conditional. The ':' is left for the
// body's parser. A wildcard branch has the CatchAll flag and gets no child list, and "_, 1" fails
// at the comma, where the body expects its ':'.
bool parseCasePatterns(ParserState& state, Id<SyntaxNode> branch) {
  if (isNameTextAt(state, wildcardName)) {
    advance(state);
    setNodeFlag(state.node(branch), NodeFlag::CatchAll);
    return true;
  }
  NodeList patterns(state);
  do {
    Id<SyntaxNode> pattern = parseExpression(state);
    // "1..5" becomes a RangeExpr over 1 and 5. The test for an empty pattern stands behind this
    // step, so it covers a missing first value as well as an empty result of makeBinaryNode.
    if (pattern && acceptToken(state, TokenKind::DotDot)) {
      pattern = makeBinaryNode(state, NodeKind::RangeExpr, TokenKind::DotDot, pattern,
                               parseExpression(state));
    }
    if (!pattern) return false;
    // "case 1 or 2:" parses as one expression, so without this test it would be stored as a single
    // pattern.
    if (state.node(pattern).kind == NodeKind::OrExpr) {
      reportErrorAt(state, state.node(pattern).location,
                    "the values of one 'case' stand between commas: case 1, 2:");
      return false;
    }
    patterns.add(pattern);
  } while (acceptToken(state, TokenKind::Comma));
  setChildList(state.tree, branch, patterns.nodes());
  return true;
}

// Parses an expression first and lets the token behind it decide what the statement is. Whether
// the target can be assigned to is not checked here: "f() = 1" gives an AssignStmt.
Id<SyntaxNode> parseAssignmentOrExpressionStatement(ParserState& state, SourceLocation location) {
  Id<SyntaxNode> target = parseExpression(state);
  if (!target) return {};
  TokenKind kind = currentKind(state);
  if (kind == TokenKind::Comma) return parseMultipleAssignment(state, location, target);
  if (kind == TokenKind::Assign) {
    advance(state);
    Id<SyntaxNode> assignment = newNode(state, NodeKind::AssignStmt, location);
    state.node(assignment).childA = target;
    return parseAssignedValue(state, state.node(assignment).childB) ? assignment : Id<SyntaxNode>{};
  }
  if (isAugmentedAssignment(kind)) {
    advance(state);
    Id<SyntaxNode> assignment = newNode(state, NodeKind::AugmentedAssignStmt, location);
    SyntaxNode& node = state.node(assignment);
    node.childA = target;
    // For "a += 2" the node keeps the plain operator, with a and 2 as its children. The value is
    // one expression and no list, so "a += 1, 2" fails at the comma.
    node.operation = plainOperator(kind);
    node.childB = parseExpression(state);
    return node.childB ? endStatement(state, assignment) : Id<SyntaxNode>{};
  }
  if (kind == TokenKind::ColonAssign) {
    reportParseError(state, "':=' belongs in 'if' and 'while' only; write '='");
    return {};
  }
  Id<SyntaxNode> statement = newNode(state, NodeKind::ExpressionStmt, location);
  state.node(statement).childA = target;
  return expectEndOfExpression(state, state.node(target)) ? statement : Id<SyntaxNode>{};
}

Id<SyntaxNode> parseStatement(ParserState& state) {
  SourceLocation location = currentLocation(state);
  // Must run before the switch, which would send "if = 1" to parseIf and report a broken
  // condition.
  if (assignsToKeyword(state)) {
    reportParseError(state,
                     joinTexts("the keyword ", describeToken(state), " cannot name a variable"));
    return {};
  }
  switch (currentKind(state)) {
    case TokenKind::IfKeyword: return parseIf(state, location);
    case TokenKind::WhileKeyword: return parseWhile(state, location);
    case TokenKind::ForKeyword: return parseFor(state, location);
    case TokenKind::MatchKeyword: return parseMatch(state, location);
    // 'when' can also be a variable, so the tokens behind it choose between the conditional and an
    // ordinary statement.
    case TokenKind::WhenKeyword:
      return isConditionalWord(state)
                 ? parseCompileTimeConditional(state, ConditionalContext::Statements)
                 : parseAssignmentOrExpressionStatement(state, location);
    case TokenKind::BreakKeyword:
      return parseKeywordStatement(state, NodeKind::BreakStmt, location);
    case TokenKind::ContinueKeyword:
      return parseKeywordStatement(state, NodeKind::ContinueStmt, location);
    case TokenKind::PassKeyword: return parseKeywordStatement(state, NodeKind::PassStmt, location);
    case TokenKind::PauseKeyword:
      if (peekToken(state, 1) == TokenKind::Newline || peekToken(state, 1) == TokenKind::Dedent ||
          peekToken(state, 1) == TokenKind::EndOfInput) {
        return parseKeywordStatement(state, NodeKind::PauseStmt, location);
      }
      // Moves on to the token behind 'pause' first, so that the report concerns the text that is
      // too much.
      advance(state);
      reportParseError(state, "nothing may follow 'pause' on its line");
      return {};
    case TokenKind::ReturnKeyword: {
      advance(state);
      Id<SyntaxNode> statement = newNode(state, NodeKind::ReturnStmt, location);
      // A bare 'return' leaves childA unset; "return a, b" stores a tuple there.
      if (!atStatementEnd(state)) {
        Id<SyntaxNode> value = parseExpressionList(state);
        if (!value) return {};
        state.node(statement).childA = value;
      }
      return endStatement(state, statement);
    }
    // parseIf and parseCompileTimeConditional take the 'elif' and 'else' that follow their blocks,
    // so one that arrives here belongs to neither.
    case TokenKind::ElifKeyword:
      reportParseError(state, "this 'elif' follows no 'if'; both must be indented alike");
      return {};
    case TokenKind::ElseKeyword:
      reportParseError(state, "this 'else' follows no 'if'; both must be indented alike");
      return {};
    case TokenKind::CaseKeyword:
      reportParseError(state, "a 'case' must stand below a 'match', indented by 4 spaces");
      return {};
    case TokenKind::Indent: {
      TokenKind next = peekToken(state, 1);
      // A line such as "+ b" or ".size" looks like the rest of the expression above it, so the
      // hint is about continued lines and not about alignment.
      bool continuesExpression = isOperator(next) || next == TokenKind::Dot ||
                                 next == TokenKind::AndKeyword || next == TokenKind::OrKeyword;
      reportParseError(state, joinTexts("this line is indented, but no block begins here",
                                        continuesExpression ? continuationHint
                                                            : "; align it with the line above"));
      return {};
    }
    case TokenKind::Name: return parseNameStatement(state, location);
    default: return parseAssignmentOrExpressionStatement(state, location);
  }
}

}  // namespace rung
