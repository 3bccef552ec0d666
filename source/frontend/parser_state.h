#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/parser.h"

// What the files of the parser share. Every parse function returns the node that it read, or none
// when it failed; a failure has been reported then.

namespace rung {

/// Deeper nesting is an error: later phases follow the tree by recursion.
constexpr int32_t maximumNesting = 10'000;

constexpr std::string_view arrowMessage =
    "'=>' has no meaning here: functions stand in records and begin with their name";

constexpr std::string_view continuationHint =
    "; an expression goes on in the next line inside '(' and ')' only";

struct ParserState {
  DiagnosticStore& diagnostics;
  SyntaxTree& tree;
  TokenTable& tokens;
  TokenRange range;  // of the text that is parsed
  Id<SourceFile> file{};
  int32_t position = 0;
  bool panic = false;      // an error was reported, and the broken statement is not skipped yet
  bool isSegment = false;  // the tokens stand between the braces of a format string
  int32_t nesting = 0;     // expressions, blocks and declarations around the current token
  int32_t height = 0;      // levels of nodes in the expression that was read last
  std::vector<Id<SyntaxNode>> pending{};  // the open node lists, one behind the other

  SyntaxNode& node(Id<SyntaxNode> id) { return tree.nodes[id]; }
};

// --- Tokens ---

inline const Token& currentToken(const ParserState& state) {
  return state.tokens.tokens[{state.position}];
}
inline TokenKind currentKind(const ParserState& state) { return currentToken(state).kind; }
inline SourceLocation currentLocation(const ParserState& state) {
  return currentToken(state).location;
}
inline SourceLocation previousLocation(const ParserState& state) {
  return state.tokens.tokens[{std::max(state.position - 1, state.range.first)}].location;
}
/// The token `ahead` places on, at most the last one.
inline const Token& tokenAhead(const ParserState& state, int32_t ahead) {
  return state.tokens.tokens[{std::min(state.position + ahead, state.range.last)}];
}
inline TokenKind peekToken(const ParserState& state, int32_t ahead) {
  return tokenAhead(state, ahead).kind;
}
/// Never moves past the last token.
inline void advance(ParserState& state) {
  if (state.position < state.range.last) state.position++;
}
inline bool atToken(const ParserState& state, TokenKind kind) { return currentKind(state) == kind; }
inline bool acceptToken(ParserState& state, TokenKind kind) {
  if (!atToken(state, kind)) return false;
  advance(state);
  return true;
}
inline bool isNameTextAt(const ParserState& state, std::string_view text, int32_t ahead = 0) {
  const Token& token = tokenAhead(state, ahead);
  return token.kind == TokenKind::Name && token.text == text;
}
inline bool atStatementEnd(const ParserState& state) {
  TokenKind kind = currentKind(state);
  return kind == TokenKind::Newline || kind == TokenKind::Dedent || kind == TokenKind::EndOfInput;
}
bool atNameToken(const ParserState& state, bool allowNull);
/// Consumes the current token, a name or a keyword, and returns its text.
Text takeNameText(ParserState& state);
/// The current token as messages name it: "name 'total'", "':'".
std::string describeToken(const ParserState& state);
/// Whether two tokens stand side by side without a blank, like an operator of another language. The
/// second one is at the position.
bool areJoined(const ParserState& state, int32_t position, TokenKind first, TokenKind second);

/// Names that follow one another, as in "private int size", from the token so far ahead on. The
/// last is the one that is meant.
struct NamesInRow {
  std::string words;      // those before the last, with blanks between them
  std::string_view type;  // the one before the last
  int32_t last = 0;       // how far ahead the last one is
};
NamesInRow readNamesInRow(const ParserState& state, int32_t ahead);

// --- Errors ---

/// Reports unless an earlier error of the same statement was reported.
void reportErrorAt(ParserState& state, SourceLocation location, std::string message);
void reportParseError(ParserState& state, std::string message);
/// Skips the rest of the broken statement and a block that belongs to it. `first` is the position
/// where it began: its other branches go with a broken "if".
void recoverStatement(ParserState& state, int32_t first = -1);

/// Reads lines up to the end of the block. `parseLine` reads one; a broken one is skipped.
template <typename ParseLine>
void parseLines(ParserState& state, const ParseLine& parseLine) {
  while (!atToken(state, TokenKind::Dedent) && !atToken(state, TokenKind::EndOfInput)) {
    int32_t first = state.position;
    parseLine();
    if (state.panic) recoverStatement(state, first);
  }
  acceptToken(state, TokenKind::Dedent);
}

// --- Expectations: each reports when it fails ---

bool expectToken(ParserState& state, TokenKind kind);
bool expectTokenWithMessage(ParserState& state, TokenKind kind, std::string_view message);
/// The empty text when there is no name.
Text expectName(ParserState& state, std::string_view description, bool allowNull = false);
bool expectEndOfStatement(ParserState& state);
/// Reports the word at a position when it explains why the statement does not go on: one of another
/// language, or a misspelt keyword. False when it explains nothing.
bool reportForeignWord(ParserState& state, int32_t at);
/// The bracket behind the last element of a list.
bool expectListEnd(ParserState& state, TokenKind kind);
bool expectColon(ParserState& state);
/// The colon, the end of the line and the indentation that begin a body.
bool expectBlockStart(ParserState& state, std::string_view message);

/// Whether a colon outside of brackets stands in the line, behind the current token.
bool hasOuterColon(const ParserState& state);

// --- Nodes ---

inline Id<SyntaxNode> newNode(ParserState& state, NodeKind kind, SourceLocation location) {
  return addTreeNode(state.tree, kind, location);
}
/// A node at a name, which becomes its text.
Id<SyntaxNode> newNamedNode(ParserState& state, NodeKind kind, std::string_view description);
/// None when an operand is missing.
Id<SyntaxNode> makeBinaryNode(ParserState& state, NodeKind kind, TokenKind operation,
                              Id<SyntaxNode> left, Id<SyntaxNode> right);

/// Counts a level of nesting for as long as it lives.
class Nesting {
 public:
  explicit Nesting(ParserState& state) : state_(state) { state.nesting++; }
  ~Nesting() { state_.nesting--; }
  Nesting(const Nesting&) = delete;
  Nesting& operator=(const Nesting&) = delete;
  /// False, with an error, when there are too many levels.
  bool isAllowed();

 private:
  ParserState& state_;
};

/// Collects the nodes of a list. Lists are filled in the order of the calls that read them: while a
/// list lives, only the newest one grows.
class NodeList {
 public:
  explicit NodeList(ParserState& state) : state_(state), start_(state.pending.size()) {}
  ~NodeList() { state_.pending.resize(start_); }
  NodeList(const NodeList&) = delete;
  NodeList& operator=(const NodeList&) = delete;

  void add(Id<SyntaxNode> node) { state_.pending.push_back(node); }
  /// Adds the expression that was read last.
  void addExpression(Id<SyntaxNode> node) {
    height_ = std::max(height_, state_.height);
    add(node);
  }
  std::span<const Id<SyntaxNode>> nodes() const {
    return std::span(state_.pending).subspan(start_);
  }
  bool empty() const { return state_.pending.size() == start_; }
  /// Levels of nodes in the highest expression of the list.
  int32_t height() const { return height_; }

 private:
  ParserState& state_;
  size_t start_;
  int32_t height_ = 0;
};

// --- Expressions ---

Id<SyntaxNode> parseExpression(ParserState& state);
/// The one or two names behind "for".
void parseLoopNames(ParserState& state, SyntaxNode& loop);
Id<SyntaxNode> parsePostfix(ParserState& state);

// --- Statements ---

/// A colon, a new line and an indented run of statements.
Id<SyntaxNode> parseBlock(ParserState& state);
Id<SyntaxNode> parseStatement(ParserState& state);
/// An expression or an assignment; the statement gets the location.
Id<SyntaxNode> parseAssignmentOrExpressionStatement(ParserState& state, SourceLocation location);
/// The patterns behind "case".
bool parseCasePatterns(ParserState& state, Id<SyntaxNode> branch);
/// The branches of an indented block, up to its end. False when one of them is broken.
template <typename ParseBranch>
bool parseCaseBranches(ParserState& state, Id<SyntaxNode> match, ParseBranch parseBranch) {
  NodeList branches(state);
  bool failed = false;
  while (!atToken(state, TokenKind::Dedent) && !atToken(state, TokenKind::EndOfInput)) {
    if (Id<SyntaxNode> branch = parseBranch(state)) {
      branches.add(branch);
    } else {
      // Recovering here keeps the other branches from being taken for statements of their own.
      recoverStatement(state);
      failed = true;
    }
  }
  acceptToken(state, TokenKind::Dedent);
  setChildList(state.tree, match, branches.nodes());
  return !failed;
}

// --- Declarations ---

Id<SyntaxNode> parseTopLevelItem(ParserState& state);
/// A package or a dependency line.
Id<SyntaxNode> parsePackageLine(ParserState& state, NodeKind kind, std::string_view word);
/// One member; a member that succeeds is added to the list.
void parseDeclarationMember(ParserState& state, Id<SyntaxNode> declaration, NodeList& list);
void parseForeignBlockItem(ParserState& state, NodeList& list);

// --- Imports and compile-time conditionals ---

Id<SyntaxNode> parseImport(ParserState& state, bool seenDeclaration);
/// Names joined by full stops; the empty text when one is missing.
Text parseDottedName(ParserState& state);

/// Whether a "when" among members begins a conditional, and is not the name of a member.
bool opensConditional(const ParserState& state);
/// Reports a "when" among lines that cannot depend on one. False when there is none.
bool rejectConditional(ParserState& state);

/// Where a compile-time conditional stands, and so what its bodies hold.
enum class ConditionalContext : uint8_t { Statements, Module, DeclarationMembers, ForeignBlock };
/// `declaration` is the one whose members are parsed.
Id<SyntaxNode> parseCompileTimeConditional(ParserState& state, ConditionalContext context,
                                           Id<SyntaxNode> declaration = {});

struct ConditionalContents {
  bool hasImports = false;
  bool hasOtherItems = false;
};
ConditionalContents classifyConditionalItems(const SyntaxTree& tree, Id<SyntaxNode> conditional);

}  // namespace rung
