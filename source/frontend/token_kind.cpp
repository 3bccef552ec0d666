/*
 * Turns token kinds into text for messages and for spelling, and words back into keyword kinds.
 * One table of texts feeds it all: the spelling functions strip the quotes from its entries, and a
 * second table, built from the same spellings at compile time, finds a keyword with one probe and
 * one comparison. Much of this relies on the order of the enumerators, since keywords, operators
 * and augmented assignments are recognised as ranges.
 */
#include "frontend/token_kind.h"

#include <array>

#include "support/check.h"
#include "support/kind_table.h"

namespace rung {
namespace {

/// As messages show the kinds; keywords and operators are their own text between quotes.
constexpr KindTable<TokenKind, std::string_view> kindTexts({
    {TokenKind::EndOfInput, "end of input"},
    {TokenKind::Newline, "end of line"},
    {TokenKind::Indent, "indentation"},
    {TokenKind::Dedent, "end of indentation"},
    {TokenKind::Name, "name"},
    {TokenKind::IntegerLiteral, "whole number"},
    {TokenKind::FloatLiteral, "number with a fraction"},
    {TokenKind::StringLiteral, "string"},
    {TokenKind::FormatStringLiteral, "format string"},
    {TokenKind::ImportKeyword, "'import'"},
    {TokenKind::FromKeyword, "'from'"},
    {TokenKind::AsKeyword, "'as'"},
    {TokenKind::InterfaceKeyword, "'interface'"},
    {TokenKind::EnumKeyword, "'enum'"},
    {TokenKind::ForeignWord, "'foreign'"},
    {TokenKind::PublicKeyword, "'public'"},
    {TokenKind::HandleKeyword, "'handle'"},
    {TokenKind::CallbackKeyword, "'callback'"},
    {TokenKind::InitKeyword, "'init'"},
    {TokenKind::DestroyKeyword, "'destroy'"},
    {TokenKind::SelfKeyword, "'self'"},
    {TokenKind::IfKeyword, "'if'"},
    {TokenKind::ElifKeyword, "'elif'"},
    {TokenKind::ElseKeyword, "'else'"},
    {TokenKind::WhileKeyword, "'while'"},
    {TokenKind::ForKeyword, "'for'"},
    {TokenKind::InKeyword, "'in'"},
    {TokenKind::BreakKeyword, "'break'"},
    {TokenKind::ContinueKeyword, "'continue'"},
    {TokenKind::ReturnKeyword, "'return'"},
    {TokenKind::PassKeyword, "'pass'"},
    {TokenKind::MatchKeyword, "'match'"},
    {TokenKind::CaseKeyword, "'case'"},
    {TokenKind::AndKeyword, "'and'"},
    {TokenKind::OrKeyword, "'or'"},
    {TokenKind::NotKeyword, "'not'"},
    {TokenKind::IsKeyword, "'is'"},
    {TokenKind::NullKeyword, "'null'"},
    {TokenKind::TrueKeyword, "'true'"},
    {TokenKind::FalseKeyword, "'false'"},
    {TokenKind::PauseKeyword, "'pause'"},
    {TokenKind::WhenKeyword, "'when'"},
    {TokenKind::Plus, "'+'"},
    {TokenKind::Minus, "'-'"},
    {TokenKind::Star, "'*'"},
    {TokenKind::Slash, "'/'"},
    {TokenKind::SlashSlash, "'//'"},
    {TokenKind::Percent, "'%'"},
    {TokenKind::StarStar, "'**'"},
    {TokenKind::Tilde, "'~'"},
    {TokenKind::Ampersand, "'&'"},
    {TokenKind::Bar, "'|'"},
    {TokenKind::Caret, "'^'"},
    {TokenKind::ShiftLeft, "'<<'"},
    {TokenKind::ShiftRight, "'>>'"},
    {TokenKind::EqualEqual, "'=='"},
    {TokenKind::NotEqual, "'!='"},
    {TokenKind::Less, "'<'"},
    {TokenKind::LessEqual, "'<='"},
    {TokenKind::Greater, "'>'"},
    {TokenKind::GreaterEqual, "'>='"},
    {TokenKind::Assign, "'='"},
    {TokenKind::PlusAssign, "'+='"},
    {TokenKind::MinusAssign, "'-='"},
    {TokenKind::StarAssign, "'*='"},
    {TokenKind::SlashAssign, "'/='"},
    {TokenKind::SlashSlashAssign, "'//='"},
    {TokenKind::PercentAssign, "'%='"},
    {TokenKind::StarStarAssign, "'**='"},
    {TokenKind::AmpersandAssign, "'&='"},
    {TokenKind::BarAssign, "'|='"},
    {TokenKind::CaretAssign, "'^='"},
    {TokenKind::ShiftLeftAssign, "'<<='"},
    {TokenKind::ShiftRightAssign, "'>>='"},
    {TokenKind::ColonAssign, "':='"},
    {TokenKind::LeftParen, "'('"},
    {TokenKind::RightParen, "')'"},
    {TokenKind::LeftBracket, "'['"},
    {TokenKind::RightBracket, "']'"},
    {TokenKind::LeftBrace, "'{'"},
    {TokenKind::RightBrace, "'}'"},
    {TokenKind::Comma, "','"},
    {TokenKind::Colon, "':'"},
    {TokenKind::Dot, "'.'"},
    {TokenKind::DotDot, "'..'"},
    {TokenKind::Arrow, "'->'"},
    {TokenKind::Semicolon, "';'"},
    {TokenKind::At, "'@'"},
});

// Fits only kinds whose text stands between quotes: "end of line" would come out as "nd of lin".
// The checks in `keywordText` and `operatorText` keep such kinds away.
constexpr std::string_view withoutQuotes(TokenKind kind) {
  std::string_view quoted = kindTexts[kind];
  return quoted.substr(1, quoted.size() - 2);
}

/// Gives every keyword a place of its own; `KeywordPlaces` does not compile when two share one.
constexpr size_t keywordPlace(std::string_view word) {
  // The word must not be empty, as its first and last bytes are read. For "if" the sum is 2 + 105
  // * 8 + 102 = 944, and 944 & 127 gives place 48.
  return (word.size() + size_t(uint8_t(word.front())) * 8 + size_t(uint8_t(word.back()))) & 127;
}

struct KeywordPlaces {
  // Zero is `EndOfInput`, which no keyword has, so it marks a free place.
  std::array<TokenKind, 128> kinds{};

  consteval KeywordPlaces() {
    for (int kind = int(TokenKind::ImportKeyword); kind <= int(TokenKind::WhenKeyword); kind++) {
      // This kind lies inside the keyword range, but the lexer has to give "foreign" as a Name.
      // Without an entry here, `keywordKind` answers Name for it.
      if (TokenKind(kind) == TokenKind::ForeignWord) continue;
      TokenKind& place = kinds[keywordPlace(withoutQuotes(TokenKind(kind)))];
      if (place != TokenKind::EndOfInput) failCheck("two keywords share a place");
      place = TokenKind(kind);
    }
  }
};
constexpr KeywordPlaces keywordPlaces;

}  // namespace

// Uses the distance from `PlusAssign` as an index, so the array must follow the order of the
// assignment enumerators: `StarStarAssign` is 6 further on and finds `StarStar`. A fixed offset
// between the two ranges would not do, because `Tilde` stands between `StarStar` and `Ampersand`
// and has no assignment form.
TokenKind plainOperator(TokenKind assignment) {
  check(isAugmentedAssignment(assignment), "an assignment with an operator");
  constexpr TokenKind operators[] = {
      TokenKind::Plus,       TokenKind::Minus,   TokenKind::Star,      TokenKind::Slash,
      TokenKind::SlashSlash, TokenKind::Percent, TokenKind::StarStar,  TokenKind::Ampersand,
      TokenKind::Bar,        TokenKind::Caret,   TokenKind::ShiftLeft, TokenKind::ShiftRight,
  };
  return operators[int(assignment) - int(TokenKind::PlusAssign)];
}

std::string_view keywordText(TokenKind kind) {
  check(isKeyword(kind), "a keyword");
  return withoutQuotes(kind);
}

std::string_view tokenKindText(TokenKind kind) {
  // A value past the last enumerator, as a cast can make, must not reach the table as an index.
  return kind > TokenKind::Last ? "unknown token" : kindTexts[kind];
}

std::string_view operatorText(TokenKind kind) {
  // The range runs to the end of the enumeration, so assignments and brackets pass as well; all
  // texts in it are quoted.
  check(kind >= TokenKind::Plus && kind <= TokenKind::Last, "an operator");
  return withoutQuotes(kind);
}

TokenKind keywordKind(std::string_view word) {
  // `keywordPlace` reads the front and back of the word, which an empty one does not have.
  if (word.empty()) return TokenKind::Name;
  TokenKind kind = keywordPlaces.kinds[keywordPlace(word)];
  // The place alone proves nothing, since it depends only on length, first and last byte: "far"
  // lands on the place of "for" and is told apart by this comparison.
  return kind != TokenKind::EndOfInput && withoutQuotes(kind) == word ? kind : TokenKind::Name;
}

}  // namespace rung
