#pragma once

#include <cstdint>
#include <string_view>

namespace rung {

/// What the lexer produces. The operators are kept in the nodes of the syntax tree.
enum class TokenKind : uint8_t {
  EndOfInput,  // the last token of every table, exactly once
  Newline,     // the end of a logical line; never inside brackets
  Indent,
  Dedent,
  Name,
  IntegerLiteral,
  FloatLiteral,
  StringLiteral,
  FormatStringLiteral,  // f"..."

  ImportKeyword,     // import
  FromKeyword,       // from
  AsKeyword,         // as
  InterfaceKeyword,  // interface
  EnumKeyword,       // enum
  ForeignWord,       // foreign: a Name token with this text, never a token of this kind
  PublicKeyword,     // public
  HandleKeyword,     // handle; also serves as a name
  CallbackKeyword,   // callback
  InitKeyword,       // init
  DestroyKeyword,    // destroy
  SelfKeyword,       // self
  IfKeyword,         // if
  ElifKeyword,       // elif
  ElseKeyword,       // else
  WhileKeyword,      // while
  ForKeyword,        // for
  InKeyword,         // in
  BreakKeyword,      // break
  ContinueKeyword,   // continue
  ReturnKeyword,     // return
  PassKeyword,       // pass
  MatchKeyword,      // match
  CaseKeyword,       // case
  AndKeyword,        // and
  OrKeyword,         // or
  NotKeyword,        // not
  IsKeyword,         // is; also serves as a name
  NullKeyword,       // null
  TrueKeyword,       // true
  FalseKeyword,      // false
  PauseKeyword,      // pause
  WhenKeyword,       // when; also serves as a name

  Plus,
  Minus,
  Star,
  Slash,
  SlashSlash,
  Percent,
  StarStar,
  Tilde,
  Ampersand,
  Bar,
  Caret,
  ShiftLeft,
  ShiftRight,
  EqualEqual,
  NotEqual,
  Less,
  LessEqual,
  Greater,
  GreaterEqual,
  Assign,
  PlusAssign,
  MinusAssign,
  StarAssign,
  SlashAssign,
  SlashSlashAssign,
  PercentAssign,
  StarStarAssign,
  AmpersandAssign,
  BarAssign,
  CaretAssign,
  ShiftLeftAssign,
  ShiftRightAssign,
  ColonAssign,  // :=
  LeftParen,
  RightParen,
  LeftBracket,
  RightBracket,
  LeftBrace,
  RightBrace,
  Comma,
  Colon,
  Dot,
  DotDot,
  Arrow,  // ->
  Semicolon,
  At,
  Last = At,
};

constexpr bool isKeyword(TokenKind kind) {
  return kind >= TokenKind::ImportKeyword && kind <= TokenKind::WhenKeyword;
}

constexpr bool isShift(TokenKind kind) {
  return kind == TokenKind::ShiftLeft || kind == TokenKind::ShiftRight;
}

constexpr bool isDivision(TokenKind kind) {
  return kind == TokenKind::Slash || kind == TokenKind::SlashSlash || kind == TokenKind::Percent;
}

/// '&', '|', '^' and the shifts, which take whole numbers only.
constexpr bool isBitOperation(TokenKind kind) {
  return kind == TokenKind::Ampersand || kind == TokenKind::Bar || kind == TokenKind::Caret ||
         isShift(kind);
}

constexpr bool isEquality(TokenKind kind) {
  return kind == TokenKind::EqualEqual || kind == TokenKind::NotEqual;
}

constexpr bool isComparison(TokenKind kind) {
  return kind >= TokenKind::EqualEqual && kind <= TokenKind::GreaterEqual;
}

/// Between two values.
constexpr bool isOperator(TokenKind kind) {
  return kind >= TokenKind::Plus && kind <= TokenKind::GreaterEqual;
}

constexpr bool isLiteral(TokenKind kind) {
  return kind >= TokenKind::IntegerLiteral && kind <= TokenKind::FormatStringLiteral;
}

/// "+=" and the like.
constexpr bool isAugmentedAssignment(TokenKind kind) {
  return kind >= TokenKind::PlusAssign && kind <= TokenKind::ShiftRightAssign;
}

/// The operator of an augmented assignment: Plus for PlusAssign.
TokenKind plainOperator(TokenKind assignment);

/// The spelling of a keyword kind.
std::string_view keywordText(TokenKind kind);

/// How messages name a kind: "end of line", "'while'", "'+='".
std::string_view tokenKindText(TokenKind kind);

/// The spelling of an operator or of punctuation, without quotes.
std::string_view operatorText(TokenKind kind);

/// The keyword that a word is, or Name.
TokenKind keywordKind(std::string_view word);

}  // namespace rung
