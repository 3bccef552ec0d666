/*
 * Turns the tokens of a source file into a module root with two child lists, items and imports,
 * and supplies the token, error and recovery helpers that the parse functions share.
 * parseModuleParts scans one part at a time into the token table, reads what may stand first in a
 * file, then reads item after item up to the end of input. ParserState carries the position and
 * the panic flag through these calls. An error sets the flag, which silences further reports until
 * recoverStatement clears it and skips the broken statement, so a caller that sees panic must
 * recover before reading on.
 */
#include "frontend/parser.h"

#include "frontend/contextual_words.h"
#include "frontend/parser_state.h"
#include "frontend/word_advice.h"

namespace rung {

// Three keywords pass as names, which is why 'when = 1' can assign to something named 'when'.
// 'null' passes only where the caller asks for it, as for a member of an enumeration.
bool atNameToken(const ParserState& state, bool allowNull) {
  switch (currentKind(state)) {
    case TokenKind::Name:
    case TokenKind::HandleKeyword:
    case TokenKind::IsKeyword:
    case TokenKind::WhenKeyword: return true;
    case TokenKind::NullKeyword: return allowNull;
    default: return false;
  }
}

Text takeNameText(ParserState& state) {
  const Token& token = currentToken(state);
  advance(state);
  // The reference is still valid here, since advance() moves the position and leaves the table
  // alone. A keyword gets its text back from its kind.
  return token.kind == TokenKind::Name ? token.text : internText(keywordText(token.kind));
}

std::string describeToken(const ParserState& state) {
  constexpr size_t longestName = 60;
  const Token& token = currentToken(state);
  std::string_view kind = tokenKindText(token.kind);
  // Inside a format string the tokens end where the closing brace stands, so the message names
  // that brace.
  if (state.isSegment && token.kind == TokenKind::EndOfInput) return "'}'";
  // A name of 60 bytes is still quoted; one of 61 is described by its kind alone, which keeps
  // messages short.
  if (token.kind != TokenKind::Name || token.text.view().size() > longestName) {
    return std::string(kind);
  }
  return joinTexts(kind, " '", token.text, '\'');
}

bool areJoined(const ParserState& state, int32_t position, TokenKind first, TokenKind second) {
  if (position <= state.range.first || position > state.range.last) return false;
  const Token& a = state.tokens.tokens[{position - 1}];
  const Token& b = state.tokens.tokens[{position}];
  // The second token must start in the column where the first one ends: '/' in column 5 with
  // length 1 and '*' in column 6 give 5 + 1 == 6, while a blank between them would put '*' in
  // column 7.
  return a.kind == first && b.kind == second && lineOf(a.location) == lineOf(b.location) &&
         columnOf(a.location) + lengthOf(a.location) == columnOf(b.location);
}

NamesInRow readNamesInRow(const ParserState& state, int32_t ahead) {
  NamesInRow names{.last = ahead};
  // For "private int size" with `ahead` at "private", the first round sets both type and words to
  // "private", the second sets type to "int" and words to "private int", and `last` ends two
  // places further on, at "size". The caller must know that a name stands at `ahead`, because only
  // the tokens behind it are checked.
  while (peekToken(state, names.last + 1) == TokenKind::Name) {
    names.type = tokenAhead(state, names.last).text;
    names.words += joinTexts(names.words.empty() ? "" : " ", names.type);
    names.last++;
  }
  return names;
}

void reportErrorAt(ParserState& state, SourceLocation location, std::string message) {
  if (state.panic) return;
  state.panic = true;
  // Panic is set before this check, so an error from unclosedFrom on gets no message, but its
  // statement is still skipped.
  if (state.position >= state.range.unclosedFrom) return;
  reportError(state.diagnostics, location, std::move(message));
}

void reportParseError(ParserState& state, std::string message) {
  // A token that already has its message raises panic first, so reportErrorAt stays silent and
  // only the recovery is left to do.
  state.panic |= currentToken(state).isReported;
  reportErrorAt(state, currentLocation(state), std::move(message));
}

namespace {

void skipStatement(ParserState& state) {
  // `depth` counts the blocks entered while skipping. For a broken "if a = 1:" the Newline is
  // followed by an Indent, so the loop goes through the body and stops behind its Dedent, at an
  // "else" or the next statement.
  for (int64_t depth = 0; !atToken(state, TokenKind::EndOfInput);) {
    TokenKind kind = currentKind(state);
    // This Dedent closes the block around the statement. It must stay unread, because parseLines
    // ends its block on it.
    if (kind == TokenKind::Dedent && depth == 0) return;
    advance(state);
    if (kind == TokenKind::Indent) {
      depth++;
    } else if (kind == TokenKind::Dedent) {
      depth--;
      if (depth == 0 && !atToken(state, TokenKind::Indent)) return;
    } else if (kind == TokenKind::Newline && depth == 0 && !atToken(state, TokenKind::Indent)) {
      return;
    }
  }
}

/// Whether the current line is a further branch of the broken statement that began at `first`, one
/// of another language, too.
bool atFurtherBranch(const ParserState& state, int32_t first) {
  // recoverStatement passes -1 by default, which means that no further branches are looked for.
  if (first < 0) return false;
  const Token& begin = state.tokens.tokens[{first}];
  bool atElse = atToken(state, TokenKind::ElseKeyword);
  switch (begin.kind) {
    case TokenKind::IfKeyword:
    case TokenKind::ElifKeyword:
    case TokenKind::WhenKeyword: return atElse || atToken(state, TokenKind::ElifKeyword);
    case TokenKind::Name:
      // Skipping the body of a "do" leaves its "while" line, which would otherwise be read as a
      // loop of its own.
      if (begin.text == "do") return atToken(state, TokenKind::WhileKeyword);
      return begin.text == "try" &&
             (atElse || isNameTextAt(state, "except") || isNameTextAt(state, "catch") ||
              isNameTextAt(state, "finally"));
    default: return false;
  }
}

}  // namespace

// Each round skips one branch: with `first` at a broken "if", the second round can take its "elif"
// and the third its "else", which would otherwise be parsed as statements of their own. Clearing
// panic lets the next statement report again.
void recoverStatement(ParserState& state, int32_t first) {
  state.panic = false;
  do {
    skipStatement(state);
  } while (atFurtherBranch(state, first));
}

bool expectToken(ParserState& state, TokenKind kind) {
  if (acceptToken(state, kind)) return true;
  reportParseError(
      state, joinTexts("expected ", tokenKindText(kind), ", but found ", describeToken(state)));
  return false;
}

bool expectTokenWithMessage(ParserState& state, TokenKind kind, std::string_view message) {
  if (acceptToken(state, kind)) return true;
  reportParseError(state, std::string(message));
  return false;
}

namespace {

/// Whether the current token, a keyword, stands where a name was meant, not where one is missing.
bool isKeywordAsName(const ParserState& state) {
  if (!isKeyword(currentKind(state))) return false;
  // The token behind the keyword decides. In "if = 1" the '=' shows that "if" was meant as the
  // name; before a token that is not listed here, the keyword more likely belongs to the code that
  // follows a missing name.
  switch (peekToken(state, 1)) {
    case TokenKind::Assign:
    case TokenKind::LeftParen:
    case TokenKind::RightParen:
    case TokenKind::Comma:
    case TokenKind::Colon:
    case TokenKind::Newline:
    case TokenKind::InKeyword:
    case TokenKind::AsKeyword: return true;
    default: return false;
  }
}

/// Whether "//" or "/*" stands before the current token in its line.
bool isInForeignComment(const ParserState& state) {
  int64_t line = lineOf(currentLocation(state));
  // In "a = b // some words" the expression takes '//' as an operator and "some" as its operand,
  // and fails at "words". Walking back from there finds the '//' on the same line, which earns the
  // hint about '#'.
  for (int32_t at = state.position - 1; at >= state.range.first; at--) {
    const Token& token = state.tokens.tokens[{at}];
    if (lineOf(token.location) != line) return false;
    if (token.kind == TokenKind::SlashSlash) return true;
    if (areJoined(state, at, TokenKind::Slash, TokenKind::Star)) return true;
  }
  return false;
}

}  // namespace

Text expectName(ParserState& state, std::string_view description, bool allowNull) {
  if (atNameToken(state, allowNull)) return takeNameText(state);
  reportParseError(state,
                   isKeywordAsName(state)
                       ? joinTexts("the keyword ", describeToken(state), " cannot be ", description)
                       : joinTexts("expected ", description, ", but found ", describeToken(state)));
  return {};
}

bool reportForeignWord(ParserState& state, int32_t at) {
  if (at < state.range.first) return false;
  const Token& word = state.tokens.tokens[{at}];
  // Behind a '.' the word names a member, so it needs no advice.
  bool isMember = at > state.range.first && state.tokens.tokens[{at - 1}].kind == TokenKind::Dot;
  if (word.kind != TokenKind::Name || isMember) return false;
  std::string advice = adviceForWord(word.text);
  if (advice.empty()) return false;
  state.panic |= word.isReported;
  reportErrorAt(state, word.location, joinTexts("unknown word '", word.text, "': ", advice));
  // The result is true even when panic held the message back: the word explains the failure, and
  // callers must not add another reason.
  return true;
}

namespace {

constexpr std::string_view braceMessage =
    "a block begins with ':', not with '{', and stands on indented lines";

/// What was meant by a line that goes on although its statement is complete.
std::string_view adviceForLineEnd(const ParserState& state) {
  int32_t at = state.position;
  auto kindAt = [&](int32_t place) {
    // Places before the first token count as line ends, because the check for a cast looks three
    // tokens back.
    return place < state.range.first ? TokenKind::Newline : state.tokens.tokens[{place}].kind;
  };
  switch (currentKind(state)) {
    case TokenKind::LeftBrace: return braceMessage;
    case TokenKind::Arrow:
      return "'->' stands only before the result of a function, which belongs in a record";
    case TokenKind::StringLiteral:
      if (areJoined(state, at, TokenKind::Name, TokenKind::StringLiteral)) {
        return "only an 'f' can stand before a string; a '\\' inside is written '\\\\'";
      }
      return {};
    case TokenKind::Name:
    case TokenKind::IntegerLiteral:
    case TokenKind::FloatLiteral:
    case TokenKind::SelfKeyword:
      // For "(int) value" the position is at "value", with ')', "int" and '(' one, two and three
      // tokens back. The '(' is found before the text at `at - 2` is read, so that index lies
      // inside the range.
      if (kindAt(at - 1) == TokenKind::RightParen && kindAt(at - 3) == TokenKind::LeftParen &&
          kindAt(at - 2) == TokenKind::Name && isCommonType(state.tokens.tokens[{at - 2}].text)) {
        return "a value is converted by a call: int(value)";
      }
      return {};
    default: return {};
  }
}

}  // namespace

bool expectEndOfStatement(ParserState& state) {
  if (acceptToken(state, TokenKind::Newline) || atStatementEnd(state)) return true;
  // A word of another language can pass as a complete expression, so the trouble shows only at the
  // token behind it. That is why the word before the position is tried first.
  if (reportForeignWord(state, state.position - 1)) return false;
  // Words like "instanceof", and signs that were copied from somewhere, which are names, too.
  if (atToken(state, TokenKind::Name) && !adviceForForeignWord(currentToken(state).text).empty() &&
      reportForeignWord(state, state.position)) {
    return false;
  }
  if (std::string_view advice = adviceForLineEnd(state); !advice.empty()) {
    reportParseError(state, std::string(advice));
    return false;
  }
  reportParseError(state, joinTexts("found ", describeToken(state),
                                    " where the statement should end with its line",
                                    isInForeignComment(state) ? "; a comment begins with '#'" : ""));
  return false;
}

bool expectListEnd(ParserState& state, TokenKind kind) {
  if (acceptToken(state, kind)) return true;
  if (reportForeignWord(state, state.position - 1)) return false;
  reportParseError(state, joinTexts("expected ',' or ", tokenKindText(kind), ", but found ",
                                    describeToken(state)));
  return false;
}

bool expectColon(ParserState& state) {
  if (atToken(state, TokenKind::LeftBrace)) {
    reportParseError(state, std::string(braceMessage));
    return false;
  }
  if (atToken(state, TokenKind::DotDot)) {
    reportParseError(state, "'..' stands in 'case' lines only; a loop goes over range(first, end)");
    return false;
  }
  return !reportForeignWord(state, state.position) && expectToken(state, TokenKind::Colon);
}

bool expectBlockStart(ParserState& state, std::string_view message) {
  bool hasColon = expectColon(state);
  // The missing colon has been reported by now. Going on keeps the body from being skipped, and
  // errors inside it are still found.
  if (!hasColon && atToken(state, TokenKind::Newline) && peekToken(state, 1) == TokenKind::Indent) {
    state.panic = false;  // only the colon is missing: the body stands there
    hasColon = true;
  }
  return hasColon &&
         expectTokenWithMessage(state, TokenKind::Newline,
                                "a new line must follow the ':'; the body stands below it, "
                                "indented by 4 spaces") &&
         expectTokenWithMessage(state, TokenKind::Indent, message);
}

Id<SyntaxNode> newNamedNode(ParserState& state, NodeKind kind, std::string_view description) {
  // The location is taken before expectName moves on, and the node is made only once there is a
  // name, so a failure leaves no empty node in the tree.
  SourceLocation location = currentLocation(state);
  Text name = expectName(state, description);
  if (name.empty()) return {};
  Id<SyntaxNode> node = newNode(state, kind, location);
  state.node(node).text = name;
  return node;
}

Id<SyntaxNode> makeBinaryNode(ParserState& state, NodeKind kind, TokenKind operation,
                              Id<SyntaxNode> left, Id<SyntaxNode> right) {
  if (!left || !right) return {};
  return state.tree.nodes.add(
      {.kind = kind,
       .operation = operation,
       .location = joinLocations(state.node(left).location, state.node(right).location),
       .childA = left,
       .childB = right});
}

bool Nesting::isAllowed() {
  // The constructor has already counted this level, so 10,000 levels pass and the next one fails.
  if (state_.nesting <= maximumNesting) return true;
  reportParseError(state_, joinTexts("the code is nested more than ", maximumNesting,
                                     " levels deep here; split it up"));
  return false;
}

bool hasOuterColon(const ParserState& state) {
  int64_t depth = 0;
  // In "when (a\n):" the colon counts, since the bracket is closed again by then; colons and line
  // ends inside brackets are passed over. The loop relies on EndOfInput as the last token, because
  // peekToken repeats the last one for places beyond it.
  for (int32_t ahead = 1;; ahead++) {
    switch (peekToken(state, ahead)) {
      case TokenKind::LeftParen:
      case TokenKind::LeftBracket:
      case TokenKind::LeftBrace: depth++; break;
      case TokenKind::RightParen:
      case TokenKind::RightBracket:
      case TokenKind::RightBrace: depth--; break;
      case TokenKind::Colon:
        if (depth == 0) return true;
        break;
      case TokenKind::Newline:
        if (depth == 0) return false;
        break;
      case TokenKind::EndOfInput: return false;
      default: break;
    }
  }
}

namespace {

/// "when CONDITION" on the first line, without a colon: switches the whole file. None when the line
/// is a compile-time conditional.
Id<SyntaxNode> parseModuleCondition(ParserState& state) {
  // Nothing is consumed here, so parseModuleItem meets the same 'when' again and reads it as a
  // conditional.
  if (hasOuterColon(state)) return {};
  advance(state);
  Id<SyntaxNode> condition = parseExpression(state);
  return condition && expectEndOfStatement(state) ? condition : Id<SyntaxNode>{};
}

void skipNewlines(ParserState& state) {
  while (acceptToken(state, TokenKind::Newline)) {
  }
}

Id<SyntaxNode> parsePackageHeader(ParserState& state) {
  Id<SyntaxNode> header = parsePackageLine(state, NodeKind::PackageHeader, packageWord);
  if (state.panic) recoverStatement(state);
  NodeList dependencies(state);
  skipNewlines(state);
  // "requires" is an ordinary name unless another name follows it, so an item that is called
  // "requires" still parses.
  while (isNameTextAt(state, requiresWord) && peekToken(state, 1) == TokenKind::Name) {
    Id<SyntaxNode> line = parsePackageLine(state, NodeKind::PackageDependency, requiresWord);
    if (line) dependencies.add(line);
    if (state.panic) recoverStatement(state);
    skipNewlines(state);
  }
  // The list must be attached while `dependencies` lives, as its destructor takes the nodes off
  // the shared pending stack. Without a header the lines have still been read and checked, but
  // their nodes are dropped.
  if (header) setChildList(state.tree, header, dependencies.nodes());
  return header;
}

/// Skips the rest of a broken item and the indented lines that belong to it.
void recoverTopLevelItem(ParserState& state, int32_t first) {
  do {
    // `first` is not passed on, because a Dedent can stand between the broken body and its "else";
    // branches are looked for only once those are consumed.
    recoverStatement(state);
    // There is no block around the items that a "Dedent" could close.
    while (acceptToken(state, TokenKind::Dedent)) {
    }
  } while (atFurtherBranch(state, first));
}

/// The items of a module, in the two lists of its root.
struct ModuleItems {
  std::vector<Id<SyntaxNode>> items;
  std::vector<Id<SyntaxNode>> imports;
  bool seenDeclaration = false;
};

void parseModuleConditional(ParserState& state, ModuleItems& module) {
  SourceLocation location = currentLocation(state);
  Id<SyntaxNode> conditional = parseCompileTimeConditional(state, ConditionalContext::Module);
  if (!conditional) return;
  ConditionalContents contents = classifyConditionalItems(state.tree, conditional);
  if (contents.hasImports && contents.hasOtherItems) {
    // The conditional itself parsed well, so this goes straight to the diagnostics: panic stays
    // unset and nothing is skipped. A mixed conditional lands in neither list.
    reportError(state.diagnostics, location,
                "imports and declarations need a 'when' of their own each: one 'when' cannot hold "
                "both");
  } else if (contents.hasImports) {
    if (module.seenDeclaration) {
      reportError(state.diagnostics, location,
                  "a 'when' with imports must stand before all declarations");
    }
    module.imports.push_back(conditional);
  } else {
    module.items.push_back(conditional);
    // A conditional that holds neither kind goes into the items, but does not forbid imports
    // behind it.
    module.seenDeclaration |= contents.hasOtherItems;
  }
}

void parseModuleItem(ParserState& state, ModuleItems& module) {
  int32_t first = state.position;
  switch (currentKind(state)) {
    case TokenKind::Newline:
    case TokenKind::Dedent:  // of a line whose indentation was reported
      return advance(state);
    case TokenKind::ImportKeyword:
    case TokenKind::FromKeyword:
      if (Id<SyntaxNode> import = parseImport(state, module.seenDeclaration)) {
        module.imports.push_back(import);
      }
      break;
    case TokenKind::WhenKeyword: parseModuleConditional(state, module); break;
    default:
      if (Id<SyntaxNode> item = parseTopLevelItem(state)) {
        module.items.push_back(item);
        module.seenDeclaration = true;
      }
  }
  if (state.panic) recoverTopLevelItem(state, first);
}

/// What stands before all imports and items.
void parseModuleHead(ParserState& state, Id<SyntaxNode> root) {
  skipNewlines(state);
  if (atToken(state, TokenKind::WhenKeyword)) {
    // The right side of '=' is evaluated first since C++17, so the reference from node(root) is
    // taken only after parsing has added its nodes.
    state.node(root).childA = parseModuleCondition(state);
    if (state.panic) recoverStatement(state);
    skipNewlines(state);
  }
  if (isNameTextAt(state, packageWord) && peekToken(state, 1) == TokenKind::Name) {
    state.node(root).childC = parsePackageHeader(state);
  }
}

}  // namespace

Id<SyntaxNode> parseModule(DiagnosticStore& diagnostics, SyntaxTree& tree, Id<SourceFile> file,
                           TokenTable& tokens) {
  SourcePart whole{diagnostics.files[file].contents};
  return parseModuleParts(diagnostics, tree, file, {&whole, 1}, tokens);
}

Id<SyntaxNode> parseModuleParts(DiagnosticStore& diagnostics, SyntaxTree& tree, Id<SourceFile> file,
                                std::span<const SourcePart> parts, TokenTable& tokens) {
  Id<SyntaxNode> root = addTreeNode(tree, NodeKind::ModuleRoot, newLocation(file, 1, 1, 1));
  // Shared by all parts: a declaration in one part makes an import in a later part an error.
  ModuleItems module;
  for (const SourcePart& part : parts) {
    // The table is reused for each part, so no reference to a token may outlive its round.
    tokens.tokens.clear();
    tokens.segments.clear();
    LexerInput input{.file = file, .text = part.text, .firstLine = part.firstLine};
    TokenRange range = scanTokens(diagnostics, input, tokens);
    ParserState state{.diagnostics = diagnostics,
                      .tree = tree,
                      .tokens = tokens,
                      .range = range,
                      .file = file,
                      .position = range.first};
    if (part.firstLine == 1) parseModuleHead(state, root);
    while (!atToken(state, TokenKind::EndOfInput)) parseModuleItem(state, module);
  }
  setChildList(tree, root, module.items);
  setSecondChildList(tree, root, module.imports);
  return root;
}

}  // namespace rung
