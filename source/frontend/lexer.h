#pragma once

#include <bit>
#include <cstdint>
#include <string>
#include <string_view>

#include "frontend/diagnostics.h"
#include "frontend/token_kind.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct Token {
  SourceLocation location{};
  /// IntegerLiteral: the value modulo 2^64; FloatLiteral: see floatValue();
  /// FormatStringLiteral: the first segment in the low half, their number in the high half;
  /// an opening bracket: the position of its closing bracket, 0 when there is none.
  uint64_t value = 0;
  Text text{};  // Name: the name; StringLiteral: the characters, escapes resolved
  TokenKind kind = TokenKind::EndOfInput;
  bool integerOverflow = false;  // the literal does not fit into 64 unsigned bits
  bool prefixedBase = false;     // written as 0x, 0b or 0o
  bool isReported = false;       // an error stands here or before it on the line: parsers add none

  double floatValue() const { return std::bit_cast<double>(value); }
  int32_t firstSegment() const { return int32_t(value & 0xffff'ffff); }
  int32_t segmentCount() const { return int32_t(value >> 32); }
};

/// A piece of a format string.
struct FormatSegment {
  bool isExpression = false;
  Text text{};              // plain text, escapes resolved
  std::string_view source;  // of the expression between the braces
  SourceLocation location{};
};

/// Room for the tokens of a file and, behind them, of the expressions in its format strings.
struct TokenTable {
  Table<Token> tokens;
  Table<FormatSegment> segments;
  std::string repairedText;  // stands for a file with ill-formed UTF-8
};

/// The tokens of one text.
struct TokenRange {
  int32_t first = 0;
  int32_t last = 0;  // the EndOfInput
  /// The first token behind the outermost bracket that is never closed, which was reported. No line
  /// ends behind it, so that the parser has nothing to add. Behind `last` when all is well.
  int32_t unclosedFrom = 0;
};

/// A source text and where it begins in its file.
struct LexerInput {
  Id<SourceFile> file{};
  std::string_view text;
  int64_t firstLine = 1;
  int64_t columnAdjust = 0;  // added to the columns of the first line
  bool fragment = false;     // an expression of a format string: no Newline, Indent or Dedent
};

/// Adds the tokens of the text to the table. Errors are reported, and the scan goes on behind them,
/// so that one run finds every lexical error. The text must live as long as the tokens.
TokenRange scanTokens(DiagnosticStore& diagnostics, const LexerInput& input, TokenTable& table);

}  // namespace rung
