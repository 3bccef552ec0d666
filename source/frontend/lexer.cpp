/*
 * Turns source text into a run of tokens in a shared table, reporting errors and going on behind
 * them. scanTokens sets up one LexerState, and scanToken then picks a scanner by the character at
 * the cursor; each scanner moves the cursor past what it has read. Line feeds outside brackets
 * give Newline tokens and lead to the indentation of the next line, which opens and closes blocks
 * as Indent and Dedent. Expressions in format strings are kept as source text in segments. The
 * state remembers broken lines and odd indentation to avoid a second report of one mistake.
 */
#include "frontend/lexer.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <string>
#include <vector>

#include "support/utf8.h"

namespace rung {
namespace {

// Two bytes in UTF-8. Code that steps over it or measures it must count it as one column.
constexpr std::string_view noBreakSpace = "\u00a0";

// An entry lives from openBracket until the fitting closer, or until giveUpLine drops it. The
// bracket's own token is the one at `token - 1`.
struct OpenBracket {
  char character;
  int64_t line;
  int32_t token;  // the one behind it
};

struct LexerState {
  DiagnosticStore& diagnostics;
  TokenTable& table;
  std::string_view text;  // valid UTF-8
  Id<SourceFile> file{};
  int64_t line = 1;
  // Added to the columns of the first line only, for a text that begins in the middle of a line;
  // beginLine sets it back to 0.
  int64_t columnAdjust = 0;
  // A piece of a line, such as an expression from a format string. It gives no Newline, Indent or
  // Dedent tokens.
  bool fragment = false;
  // Tokens before this index were in the table when the scan began, so looking back must stop
  // here.
  int32_t firstToken = 0;
  size_t cursor = 0;
  size_t lineStart = 0;
  // The 0 at the bottom stays: no width is below it, so the loop that closes blocks ends there at
  // the latest.
  std::vector<int64_t> indents{0};  // widths of the open blocks, outermost first
  std::vector<OpenBracket> brackets{};
  std::string buffer{};        // digits of a number, characters of a string
  int64_t brokenLine = 0;      // the last line with characters that no token can hold
  char strayCharacter = '\0';  // the last of them
  size_t irregularLevel = 0;   // of `indents`, opened by a line that fits no block; 0 for none
  int64_t strayWidth = 0;      // of the line above when it stands between two blocks
  bool afterBadIndentation = false;  // the last line with code was not indented with blanks
  bool hasOpenString = false;        // the last string that was not closed waits for its end
  int64_t tabWidth = 0;              // of tabs in front of lines; 0 as long as it is unknown

  bool atEnd() const { return cursor >= text.size(); }
  /// The byte `ahead` of the cursor, 0 behind the end.
  char peek(size_t ahead = 0) const {
    // A zero byte in the text looks the same as the end, so loops that must tell them apart ask
    // atEnd().
    return cursor + ahead < text.size() ? text[cursor + ahead] : '\0';
  }
  int64_t column() const { return int64_t(cursor - lineStart) + 1 + columnAdjust; }
  SourceLocation locate(int64_t length) const { return newLocation(file, line, column(), length); }
};

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isNameStart(char c) {
  // Bytes from 0x80 on are parts of longer UTF-8 characters. Taking them all as letters keeps such
  // a character whole inside a name.
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || uint8_t(c) >= 0x80;
}
bool isNamePart(char c) { return isNameStart(c) || isDigit(c); }

/// 16 for a character that is no digit in any base.
int digitValue(char c) {
  if (isDigit(c)) return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return 16;
}

void reportLexError(LexerState& state, SourceLocation location, std::string message) {
  reportError(state.diagnostics, location, std::move(message));
}

/// The character at the cursor as messages show it.
std::string quotedCharacter(const LexerState& state) {
  DecodedCharacter decoded = decodeCharacter(state.text, state.cursor);
  if (decoded.character >= 0x20 && decoded.character != 0x7f) {
    return joinTexts('\'', state.text.substr(state.cursor, size_t(decoded.length)), '\'');
  }
  // Only control characters and 0x7f come here, so two digits are enough: 0x7f gives 'U+007F'.
  constexpr char digits[] = "0123456789ABCDEF";
  return joinTexts("'U+00", digits[decoded.character >> 4], digits[decoded.character & 15], '\'');
}

Token& addToken(LexerState& state, Token token) {
  // Marks tokens of a line that already has an error, so that a reader of the table can tell them
  // from sound ones.
  token.isReported = state.line == state.brokenLine;
  return state.table.tokens[state.table.tokens.add(token)];
}
Token& addToken(LexerState& state, TokenKind kind, SourceLocation location) {
  return addToken(state, Token{.location = location, .kind = kind});
}

void emitToken(LexerState& state, TokenKind kind, int length) {
  addToken(state, kind, state.locate(length));
  state.cursor += size_t(length);
}

/// `longer` when `second` follows the character at the cursor, else `shorter`.
void emitOperator(LexerState& state, char second, TokenKind longer, TokenKind shorter) {
  bool isLonger = state.peek(1) == second;
  emitToken(state, isLonger ? longer : shorter, isLonger ? 2 : 1);
}

/// An operator that begins with a doubled character: with or without "=" behind it.
void emitDoubled(LexerState& state, TokenKind assignment, TokenKind plain) {
  // For "**=" the character two behind the cursor is "=", which makes a token of 3 characters;
  // "**" alone has 2.
  bool isAssignment = state.peek(2) == '=';
  emitToken(state, isAssignment ? assignment : plain, isAssignment ? 3 : 2);
}

bool lastTokenIsReal(const LexerState& state) {
  // Nothing of this scan is there yet. Together with the kinds below, this keeps lines without
  // code from giving a Newline token.
  if (state.table.tokens.size() == state.firstToken) return false;
  TokenKind kind = state.table.tokens.last().kind;
  return kind != TokenKind::Newline && kind != TokenKind::Indent && kind != TokenKind::Dedent;
}

void beginLine(LexerState& state) {
  state.line++;
  // The cursor must already stand behind the line feed, as columns are counted from here.
  state.lineStart = state.cursor;
  state.columnAdjust = 0;
}

void skipComment(LexerState& state) {
  size_t end = state.text.find('\n', state.cursor);
  // Stops on the line feed and not behind it, so that the caller still ends the line and counts
  // it.
  state.cursor = end == std::string_view::npos ? state.text.size() : end;
}

// --- Indentation ---

/// Whether the line above ends with a colon.
bool isBlockExpected(const LexerState& state) {
  int32_t size = state.table.tokens.size();
  // The last token is the Newline of the line above, so the colon is looked for one before it.
  // Both must belong to this scan.
  return size >= state.firstToken + 2 && state.table.tokens[{size - 2}].kind == TokenKind::Colon;
}

int64_t measureIndentation(std::string_view indentation, int64_t tabWidth) {
  int64_t width = 0;
  for (char c : indentation) {
    if (c == '\t') {
      // A tab reaches to the next multiple of its width: with a width of 4, one blank and a tab
      // measure 1 + 3 = 4.
      width += tabWidth - width % tabWidth;
    } else if (c == ' ' || c == noBreakSpace.front()) {
      width++;
    }
  }
  return width;
}

/// The width of an indentation with tabs. They are taken for as wide as makes the first line that
/// has one fit the lines above it.
int64_t measureTabs(LexerState& state, std::string_view indentation) {
  // Below a line that ends with a colon, one level more is expected. If that line is indented by
  // 4, a single tab should reach 8: a width of 4 does not fit, 8 does, and 8 then holds for the
  // rest of the text.
  int64_t expected = state.indents.back() + (isBlockExpected(state) ? 4 : 0);
  for (int64_t width : {4, 8}) {
    if (state.tabWidth == 0 && measureIndentation(indentation, width) == expected) {
      state.tabWidth = width;
    }
  }
  // As long as neither width has fitted, 4 is taken for this line only, and the next line with a
  // tab tries again.
  return measureIndentation(indentation, state.tabWidth == 0 ? 4 : state.tabWidth);
}

/// Opens or closes blocks for the line whose code begins at the cursor. `fault` says what else than
/// blanks the indentation holds; it is empty when there is nothing else.
void applyIndentWidth(LexerState& state, int64_t width, std::string_view fault) {
  // Covers the blanks from column 1 on, and at least one column when there are none.
  SourceLocation indentation =
      newLocation(state.file, state.line, 1, std::max(state.column() - 1, int64_t(1)));
  // One report stands for all the lines of a run.
  if (!fault.empty() && !state.afterBadIndentation) {
    reportLexError(state, indentation, std::string(fault));
  }
  state.afterBadIndentation = !fault.empty();
  std::vector<int64_t>& indents = state.indents;
  if (width > indents.back()) {
    int64_t expected = indents.back() + 4;
    // What stands below a line that is indented wrongly is measured against that line in vain.
    bool isWrong = fault.empty() && width != expected;
    if (isWrong && state.irregularLevel == 0) {
      reportLexError(
          state, indentation,
          joinTexts(
              "expected an indentation of ", expected, " spaces, but found ", width,
              isBlockExpected(state) ? "" : joinTexts("; the line above has ", indents.back())));
      // The index that the new block gets in `indents`. While it is set, further wrong steps
      // inwards stay silent. With `indents` {0} and a width of 2 it becomes 1, and it is cleared
      // once that block is closed and the size is 1 again.
      state.irregularLevel = indents.size();
    }
    // The width that was found is kept even when it is wrong, so that the next lines with the same
    // width belong to this block and fit.
    indents.push_back(width);
    addToken(state, TokenKind::Indent, indentation).isReported = !fault.empty() || isWrong;
    return;
  }
  while (width < indents.back()) {
    // There are at least two entries here, because the width is below the last one and the first
    // is 0.
    int64_t outer = indents[indents.size() - 2];
    if (width > outer) {  // the line counts as one of the inner block
      if (fault.empty() && width != state.strayWidth) {
        reportLexError(state, indentation,
                       joinTexts("an indentation of ", width, " spaces fits no block above; use ",
                                 outer, " or ", indents.back()));
      }
      // With blocks at 0 and 4, a line at 2 is reported and stays in the block at 4. Remembering
      // the 2 keeps the next line at 2 silent.
      state.strayWidth = width;
      state.brokenLine = state.line;
      return;
    }
    indents.pop_back();
    if (state.irregularLevel == indents.size()) state.irregularLevel = 0;
    // One Dedent for each block that closes, so that they pair up with the Indent tokens.
    addToken(state, TokenKind::Dedent, state.locate(1));
  }
  state.strayWidth = 0;
}

/// Skips blank lines and comments, then opens or closes blocks for the line that follows.
void processLineIndentation(LexerState& state) {
  while (true) {
    size_t begin = state.cursor;
    std::string_view fault;
    bool hasTab = false;
    while (true) {
      if (state.peek() == '\t') {
        fault = "this line is indented with a tab; indent with 4 spaces for each level";
        hasTab = true;
      } else if (state.text.substr(state.cursor).starts_with(noBreakSpace)) {
        fault = "this line is indented with no-break spaces; write plain ones, which look the same";
        // Steps to the last byte of the no-break space; the step that all blanks share below takes
        // that one.
        state.cursor += noBreakSpace.size() - 1;
      } else if (state.peek() != ' ') {
        break;
      }
      state.cursor++;
    }
    // Blanks at the very end open or close nothing; finishText closes the blocks that are left.
    if (state.atEnd()) return;
    char next = state.peek();
    // A line with only blanks or a comment does not touch the blocks, however it is indented. A
    // '\r' counts as the end of such a line.
    if (next != '\n' && next != '\r' && next != '#') {
      std::string_view indentation = state.text.substr(begin, state.cursor - begin);
      return applyIndentWidth(
          state, hasTab ? measureTabs(state, indentation) : measureIndentation(indentation, 4),
          fault);
    }
    skipComment(state);
    if (state.atEnd()) return;
    state.cursor++;
    beginLine(state);
  }
}

// --- Numbers ---

/// Reads digits of the base with "_" between them into the buffer, without the "_".
void readDigits(LexerState& state, int base) {
  bool afterSeparator = false, hasDigit = false;
  while (true) {
    char c = state.peek();
    if (c == '_') {
      // Catches "1__0" at its second '_' and "0x_1" at its first. The '_' is skipped all the same,
      // and the digits go on.
      if (afterSeparator || !hasDigit) {
        reportLexError(state, state.locate(1), "a '_' in a number must stand between two digits");
      }
      afterSeparator = true;
      state.cursor++;
      continue;
    }
    int value = digitValue(c);
    // In base 10 a letter ends the number, which leaves the "e" of an exponent to scanNumber. In
    // base 2 or 8 it is read on as a wrong digit, so "0b12" stays one number with one report.
    if (value == 16 || (base == 10 && value > 9)) break;
    if (value >= base) {
      reportLexError(state, state.locate(1),
                     joinTexts('\'', c, "' is not a digit of a number in base ", base));
    }
    state.buffer += c;
    hasDigit = true;
    afterSeparator = false;
    state.cursor++;
  }
  if (afterSeparator) {
    reportLexError(state, state.locate(1), "a number must not end with '_'");
  }
}

void digitsToInteger(Token& token, std::string_view digits, uint64_t base) {
  uint64_t value = 0;
  for (char c : digits) {
    auto digit = uint64_t(digitValue(c));
    // readDigits leaves wrong digits in the buffer and has reported them, so here they count as 0.
    if (digit >= base) digit = 0;
    // Asked before the multiplication, which would wrap around. In base 16, sixteen "F" fill all
    // 64 bits, and a seventeenth digit sets the flag. The value is then only what is left after
    // wrapping.
    if (value > (UINT64_MAX - digit) / base) token.integerOverflow = true;
    value = value * base + digit;
  }
  token.value = value;
}

double textToFloat(const std::string& text) {
  double value = 0;
  std::from_chars_result result = std::from_chars(text.data(), text.data() + text.size(), value);
  // Out of range: infinity or the nearest number to zero, which from_chars does not tell apart.
  if (result.ec == std::errc::result_out_of_range) return std::strtod(text.c_str(), nullptr);
  return value;
}

int numberBase(char prefix) {
  switch (prefix) {
    case 'b':
    case 'B': return 2;
    case 'o':
    case 'O': return 8;
    case 'x':
    case 'X': return 16;
    default: return 10;
  }
}

void scanNumber(LexerState& state) {
  SourceLocation location = state.locate(1);
  int64_t start = state.column();
  size_t begin = state.cursor;
  Token token{.location = location, .kind = TokenKind::IntegerLiteral};
  bool isEmpty = false;
  state.buffer.clear();
  // Only a leading 0 can begin a prefix; 10 stands for a number without one.
  if (int base = state.peek() == '0' ? numberBase(state.peek(1)) : 10; base != 10) {
    state.cursor += 2;
    readDigits(state, base);
    isEmpty = state.buffer.empty();
    if (isEmpty) {
      reportLexError(
          state, location,
          joinTexts("digits are missing behind '", state.text.substr(state.cursor - 2, 2), '\''));
    }
    digitsToInteger(token, state.buffer, uint64_t(base));
    token.prefixedBase = true;
  } else {
    readDigits(state, 10);
    bool isFloat = false;
    // The digit behind the point is required, so "1..5" gives 1, ".." and 5, and "1.name" gives a
    // number, a point and a name.
    if (state.peek() == '.' && isDigit(state.peek(1))) {
      isFloat = true;
      state.buffer += '.';
      state.cursor++;
      readDigits(state, 10);
    }
    if (state.peek() == 'e' || state.peek() == 'E') {
      // Kept to go back to when no digits follow the "e". In "2em" the "e" is returned to the
      // text, and the check for letters behind the number reports it.
      size_t mark = state.cursor, length = state.buffer.size();
      state.buffer += 'e';
      state.cursor++;
      if (state.peek() == '+' || state.peek() == '-') {
        state.buffer += state.peek();
        state.cursor++;
      }
      size_t exponent = state.buffer.size();
      readDigits(state, 10);
      if (state.buffer.size() > exponent) {
        isFloat = true;
      } else {
        state.cursor = mark;
        state.buffer.resize(length);
      }
    }
    if (isFloat) {
      token.kind = TokenKind::FloatLiteral;
      // The bits of the double share the field that holds whole numbers; the kind of the token
      // says how to read them.
      token.value = std::bit_cast<uint64_t>(textToFloat(state.buffer));
    } else {
      if (state.buffer.size() > 1 && state.buffer.front() == '0') {
        // In "1,000" the comma has already become a token, and "000" arrives here as a number of
        // its own. A digit and a comma directly before it show that thousands were meant.
        bool isGroup = begin >= 2 && state.text[begin - 1] == ',' && isDigit(state.text[begin - 2]);
        reportLexError(state, location,
                       isGroup ? "a number holds no ','; write '_' between its thousands: 1_000"
                               : "a whole number must not begin with '0'; one of base 8 begins "
                                 "with '0o'");
      }
      // The value is still read in base 10 after the error, so "010" is 10.
      digitsToInteger(token, state.buffer, 10);
    }
  }
  // Letters that stick to a number are swallowed with it, so "12abc" gives one error and one
  // token. When digits were missing behind a prefix, the error is already there and only the
  // skipping is done.
  if (isNamePart(state.peek())) {
    if (!isEmpty) {
      reportLexError(state, state.locate(1),
                     joinTexts(quotedCharacter(state), " must not follow a number directly"));
    }
    while (isNamePart(state.peek())) state.cursor++;
  }
  token.location = newLocation(state.file, state.line, start, state.column() - start);
  addToken(state, token);
}

// --- Strings ---

/// "\u{...}" behind the "u". Appends the character to the buffer.
void scanCodePoint(LexerState& state, SourceLocation escape) {
  constexpr std::string_view malformed =
      "a character number is written \\u{1F600}, with 1 to 6 digits of base 16";
  if (state.peek() != '{') return reportLexError(state, escape, std::string(malformed));
  state.cursor++;
  uint32_t value = 0;
  int count = 0;
  // Reads on beyond six digits, so that all of a number that is too long is consumed. The value
  // may wrap around then, but the count turns it down below.
  for (; digitValue(state.peek()) < 16; state.cursor++, count++) {
    value = value * 16 + uint32_t(digitValue(state.peek()));
  }
  if (state.peek() != '}' || count < 1 || count > 6) {
    return reportLexError(state, escape, std::string(malformed));
  }
  state.cursor++;
  // The highest character number is 0x10FFFF, and 0xD800 to 0xDFFF are surrogates, which UTF-8
  // does not encode.
  if (value >= 0x11'0000 || (value >= 0xd800 && value <= 0xdfff)) {
    return reportLexError(state, escape, "there is no character with this number");
  }
  appendCharacter(state.buffer, value);
}

constexpr std::string_view numberAdvice =
    "a character is written by its number of base 16, as in \\u{1b}";

/// An escape; the cursor stands on the backslash, which is not the last character of the text.
void scanEscape(LexerState& state, bool isTriple) {
  SourceLocation escape = state.locate(2);
  state.cursor++;
  char c = state.peek();
  if (c == '\n' || c == '\r') {
    // Without the triple quotes the end of the line is an error of its own.
    if (isTriple) reportLexError(state, escape, "a line of a string must not end with a '\\'");
    // The cursor stays on the line end, so scanString handles it as it does without a backslash.
    return;
  }
  // The same order as in the text that is indexed below: "t" is at place 1, and so is the tab
  // there. A new letter must go into both at the same place.
  constexpr std::string_view letters = "ntr\\\"0";
  if (size_t place = letters.find(c); place != std::string_view::npos) {
    state.buffer += "\n\t\r\\\"\0"[place];
    state.cursor++;
  } else if (c == 'u') {
    state.cursor++;
    scanCodePoint(state, escape);
  } else if (c == 'x' || c == 'e') {
    reportLexError(state, escape, std::string(numberAdvice));
    state.cursor++;
  } else if (c == '{' || c == '}') {
    reportLexError(state, escape,
                   "a brace needs no '\\' before it; a format string has it twice: '{{', '}}'");
    // A doubled brace is skipped as a pair. Otherwise the second one would be taken for the start
    // or end of an expression in a format string.
    state.cursor += state.text.substr(state.cursor, 2) == std::string(2, c) ? 2 : 1;
  } else {
    reportLexError(
        state, escape,
        joinTexts(quotedCharacter(state),
                  " has no meaning behind a '\\'; write '\\\\' for the backslash itself"));
    // Steps over the whole character, as one byte would leave the rest of a longer one behind.
    state.cursor += size_t(decodeCharacter(state.text, state.cursor).length);
  }
}

void addSegment(LexerState& state, Token& token, FormatSegment segment) {
  // The segments of a token stand side by side in the table, so only the first index and the count
  // are kept: the index in the lower 32 bits, the count above. Two segments from index 7 give 7 |
  // 2 << 32. No other segments may be added while a token still collects its own.
  int32_t first = token.segmentCount() == 0 ? state.table.segments.size() : token.firstSegment();
  token.value = uint64_t(first) | uint64_t(token.segmentCount() + 1) << 32;
  state.table.segments.add(segment);
}

void addTextSegment(LexerState& state, Token& token, SourceLocation location) {
  // No segment is made for empty text, so "{a}{b}" gives two expressions and nothing between them.
  if (state.buffer.empty()) return;
  addSegment(state, token, {.text = internText(state.buffer), .location = location});
  state.buffer.clear();
}

/// A string that its line does not close has swallowed what follows, such as the ")" of a call.
void giveUpLine(LexerState& state) {
  // Brackets opened in this line are dropped, since their closers may be inside the string. Those
  // from earlier lines stay open and can still be closed further down.
  while (!state.brackets.empty() && state.brackets.back().line == state.line) {
    state.brackets.pop_back();
  }
  state.brokenLine = state.line;
}

// Declared early because strings and expressions contain each other: this function and
// skipInnerString call each other, with a level that grows by one for each nested format string.
bool skipSegmentExpression(LexerState& state, int level = 0);

/// Steps over a string inside such an expression. The cursor ends on its closing quote, or on the
/// last character of a line that does not close it.
void skipInnerString(LexerState& state, int level) {
  // Bounds the recursion. Below this level a format string is stepped over like a plain one.
  constexpr int deepestLevel = 100;
  size_t start = state.cursor++;
  // The "f" counts only when it stands alone: in a name such as elf before the quote it is just
  // the last letter.
  bool isFormat = level < deepestLevel && start > 0 && state.text[start - 1] == 'f' &&
                  (start == 1 || !isNamePart(state.text[start - 2]));
  while (!state.atEnd() && state.peek() != '"' && state.peek() != '\n') {
    bool isPair = isFormat && state.peek() == '{' && state.peek(1) == '{';
    // A backslash at the end of a line is no escape here, so that the loop still sees the line
    // feed and stops.
    bool isEscape = state.peek() == '\\' && state.peek(1) != '\n';
    if (isFormat && state.peek() == '{' && !isPair) {
      state.cursor++;
      // On success the cursor is on the "}" of the inner expression, and the step below takes it.
      // On failure the line has ended.
      if (!skipSegmentExpression(state, level + 1)) break;
    }
    state.cursor += (isPair || isEscape) && state.cursor + 1 < state.text.size() ? 2 : 1;
  }
  // The caller's loop moves on by one. Stepping back lets it meet the line feed or the end itself
  // and return false.
  if (state.peek() != '"') state.cursor--;
}

/// Steps over the expression behind a "{" up to its "}". False when the line ends first.
bool skipSegmentExpression(LexerState& state, int level) {
  for (int64_t depth = 0; !state.atEnd(); state.cursor++) {
    switch (state.peek()) {
      case '\n': return false;
      case '"': skipInnerString(state, level); break;
      case '(':
      case '[':
      // Inner braces are counted, as in { {1: 2}[1]}: the first "}" brings the depth from 1 back
      // to 0, and only the last one ends the expression.
      case '{': depth++; break;
      case ')':
      case ']': depth--; break;
      case '}':
        if (depth == 0) return true;
        depth--;
        break;
      default: break;
    }
  }
  return false;
}

/// "{expression}" in a format string; the cursor stands on the "{". False when it is not closed.
bool scanSegmentExpression(LexerState& state, Token& token) {
  state.cursor++;
  SourceLocation begin = state.locate(1);
  size_t start = state.cursor;
  // Taken before the expression is skipped, to place the segment at its first character.
  int64_t column = state.column();
  if (!skipSegmentExpression(state)) {
    reportLexError(state, begin,
                   "the '{' is not closed in this line; write '{{' for the brace itself");
    giveUpLine(state);
    return false;
  }
  std::string_view expression = state.text.substr(start, state.cursor - start);
  SourceLocation location = newLocation(state.file, state.line, column, int64_t(expression.size()));
  if (expression.find_first_not_of(' ') == std::string_view::npos) {
    reportLexError(state, location, "an expression is missing between '{' and '}'");
  }
  // The expression is not scanned here. It is stored as text with its location, even when it is
  // blank and was reported, so the segments keep the order of the source.
  addSegment(state, token, {.isExpression = true, .source = expression, .location = location});
  state.cursor++;
  return true;
}

bool isSpecialInString(char c, bool isFormat) {
  switch (c) {
    case '"':
    case '\n':
    case '\r':
    case '\\': return true;
    case '{':
    case '}': return isFormat;
    default: return false;
  }
}

/// The cursor stands on the opening quote; `begin` and `startColumn` are those of the literal.
void scanString(LexerState& state, bool isFormat, SourceLocation begin, int64_t startColumn) {
  auto atTripleQuote = [&] {
    return state.peek() == '"' && state.peek(1) == '"' && state.peek(2) == '"';
  };
  // An empty string "" is not mistaken for triple quotes, since all three characters are checked;
  // its second quote then closes it.
  bool isTriple = atTripleQuote();
  state.cursor += isTriple ? 3 : 1;
  Token token{.location = begin,
              .kind = isFormat ? TokenKind::FormatStringLiteral : TokenKind::StringLiteral};
  int64_t startLine = state.line;
  SourceLocation segmentBegin = state.locate(1);
  size_t beginOfText = state.cursor;
  state.buffer.clear();
  while (true) {
    size_t run = state.cursor;
    while (run < state.text.size() && !isSpecialInString(state.text[run], isFormat)) run++;
    state.buffer += state.text.substr(state.cursor, run - state.cursor);
    state.cursor = run;
    char c = state.peek();
    // A lone backslash at the end of the text is caught here, because scanEscape needs a character
    // behind it.
    if (state.atEnd() || (c == '\\' && state.cursor + 1 == state.text.size())) {
      state.cursor = state.text.size();
      reportLexError(state, begin,
                     joinTexts("this string is not closed; write '", isTriple ? "\"\"\"" : "\"",
                               "' behind it"));
      break;
    }
    if (c == '"') {
      // Inside triple quotes, one or two quotes in a row are plain text.
      if (!isTriple || atTripleQuote()) {
        state.cursor += isTriple ? 3 : 1;
        break;
      }
      state.buffer += c;
      state.cursor++;
    } else if (c == '\n') {
      if (!isTriple) {
        // A lone quote at the end of a line closes the string that was broken above.
        bool closesEarlier = state.hasOpenString && state.cursor == beginOfText;
        state.hasOpenString = !closesEarlier;
        if (!closesEarlier) {
          reportLexError(
              state, begin,
              "this string is not closed in its line; one over several lines needs triple quotes");
        }
        // The cursor stays on the line feed, so the main loop ends this line as usual.
        giveUpLine(state);
        break;
      }
      state.buffer += c;
      state.cursor++;
      // Must follow the step over the line feed, and keeps the line number right for errors and
      // segments further down.
      beginLine(state);
    } else if (c == '\r') {
      // Dropped, so a string over several lines has the same value with "\r\n" as with "\n".
      state.cursor++;
    } else if (c == '\\') {
      scanEscape(state, isTriple);
    } else if (state.peek(1) == c) {
      state.buffer += c;
      state.cursor += 2;
    } else if (c == '}') {
      reportLexError(state, state.locate(1),
                     "this '}' closes nothing; write '}}' for the brace itself");
      state.cursor++;
    } else {
      // The text before the brace must be stored first, or it would come behind the expression.
      addTextSegment(state, token, segmentBegin);
      if (!scanSegmentExpression(state, token)) break;
      segmentBegin = state.locate(1);
    }
  }
  if (isFormat) {
    addTextSegment(state, token, segmentBegin);
  } else {
    token.text = internText(state.buffer);
  }
  // A string in one line is located as a whole, with its "f" if it has one. One over several lines
  // keeps the location of its first character, as a length cannot reach across lines.
  if (state.line == startLine) {
    token.location = newLocation(state.file, startLine, startColumn, state.column() - startColumn);
  }
  addToken(state, token);
}

// --- Names, operators and the main loop ---

void scanName(LexerState& state) {
  size_t end = state.cursor + 1;
  while (end < state.text.size() && isNamePart(state.text[end])) end++;
  std::string_view name = state.text.substr(state.cursor, end - state.cursor);
  // Keywords carry their meaning in the kind; only plain names need their text stored.
  TokenKind kind = keywordKind(name);
  Token& token = addToken(state, kind, state.locate(int64_t(name.size())));
  if (kind == TokenKind::Name) token.text = internText(name);
  state.cursor = end;
}

void openBracket(LexerState& state, TokenKind kind) {
  // Emitted before the entry is pushed, so the size of the table is the index behind the bracket
  // and the character is one before the cursor.
  emitToken(state, kind, 1);
  state.brackets.push_back({state.text[state.cursor - 1], state.line, state.table.tokens.size()});
}

void closeBracket(LexerState& state, TokenKind kind, char opener) {
  bool fits = !state.brackets.empty() && state.brackets.back().character == opener;
  if (fits) {
    Token& open = state.table.tokens[{state.brackets.back().token - 1}];
    // The opening token gets the index of its closer, which is the next one to be added. In "(a)"
    // at the start of an empty table, without a block before it, that is 2. A reader can jump over
    // the brackets with it.
    open.value = uint64_t(state.table.tokens.size());
    state.brackets.pop_back();
  } else if (state.brackets.empty()) {
    reportLexError(
        state, state.locate(1),
        joinTexts("this '", state.peek(), "' closes nothing: there is no open '", opener, '\''));
  } else {
    // The open bracket is not removed, so in "[ ) ]" only the ")" is reported and the "]" still
    // fits.
    reportLexError(
        state, state.locate(1),
        joinTexts("this '", state.peek(), "' does not fit the open '",
                  state.brackets.back().character, "' of line ", state.brackets.back().line));
  }
  emitToken(state, kind, 1);
  state.table.tokens.last().isReported = !fits;
}

/// Reports the character at the cursor, once for each line.
void reportStrayCharacter(LexerState& state, std::string message) {
  // A run such as "$$$" gives one report. Another character in the same line is reported as well.
  if (state.line != state.brokenLine || state.peek() != state.strayCharacter) {
    reportLexError(state, state.locate(1), std::move(message));
  }
  state.brokenLine = state.line;
  state.strayCharacter = state.peek();
}

void rejectCharacter(LexerState& state, std::string message) {
  reportStrayCharacter(state, std::move(message));
  // One byte is enough, because characters beyond ASCII are scanned as names and do not come here.
  state.cursor++;
}

/// Whether a value ends directly before the cursor.
bool isBehindValue(const LexerState& state) {
  // Only the byte directly before counts: "a?" stands behind a value, "a ?" does not, and at the
  // start of a line a blank is assumed.
  char previous = state.cursor > state.lineStart ? state.text[state.cursor - 1] : ' ';
  return isNamePart(previous) || previous == ')' || previous == ']';
}

void rejectQuestionMark(LexerState& state) {
  bool endsCall = state.cursor > state.lineStart && state.text[state.cursor - 1] == ')';
  switch (isBehindValue(state) ? state.peek(1) : ' ') {
    case ')':
    case ',':
    case ']':
    case ':':
    case '\n':
      if (endsCall) {
        return rejectCharacter(state,
                               "'?' has no meaning here; write 'if not result.succeeded():' and "
                               "'return failure(result.error())' below it");
      }
      return rejectCharacter(state,
                             "'?' has no meaning here; a value that may be missing is "
                             "written null(int)");
    case '.':
      return rejectCharacter(state,
                             "'?' has no meaning here; 'if name := value:' gives a value "
                             "that may be null a name when it is not");
    default:
      return rejectCharacter(
          state, state.peek(1) == '?'
                     ? "'\?\?' has no meaning here; value.or_default(other) replaces null, and "
                       "map.get(key).or_default(other) what a missing key would give"
                     : "'?' has no meaning here; a choice is written 'a if condition else b'");
  }
}

void scanOperator(LexerState& state) {
  char next = state.peek(1);
  switch (state.peek()) {
    case '(': return openBracket(state, TokenKind::LeftParen);
    case '[': return openBracket(state, TokenKind::LeftBracket);
    case '{': return openBracket(state, TokenKind::LeftBrace);
    case ')': return closeBracket(state, TokenKind::RightParen, '(');
    case ']': return closeBracket(state, TokenKind::RightBracket, '[');
    case '}': return closeBracket(state, TokenKind::RightBrace, '{');
    case '+': return emitOperator(state, '=', TokenKind::PlusAssign, TokenKind::Plus);
    case '-':
      // Tested before "-=" and "-", as the arrow would otherwise fall apart into a minus and a
      // greater sign.
      if (next == '>') return emitToken(state, TokenKind::Arrow, 2);
      return emitOperator(state, '=', TokenKind::MinusAssign, TokenKind::Minus);
    case '*':
      // Doubled characters are tested first, so that "**=" becomes one token and not "*" and "*=".
      if (next == '*') return emitDoubled(state, TokenKind::StarStarAssign, TokenKind::StarStar);
      return emitOperator(state, '=', TokenKind::StarAssign, TokenKind::Star);
    case '/':
      if (next == '/') {
        return emitDoubled(state, TokenKind::SlashSlashAssign, TokenKind::SlashSlash);
      }
      return emitOperator(state, '=', TokenKind::SlashAssign, TokenKind::Slash);
    case '%': return emitOperator(state, '=', TokenKind::PercentAssign, TokenKind::Percent);
    case '&': return emitOperator(state, '=', TokenKind::AmpersandAssign, TokenKind::Ampersand);
    case '|': return emitOperator(state, '=', TokenKind::BarAssign, TokenKind::Bar);
    case '^': return emitOperator(state, '=', TokenKind::CaretAssign, TokenKind::Caret);
    case '<':
      if (next == '<') return emitDoubled(state, TokenKind::ShiftLeftAssign, TokenKind::ShiftLeft);
      return emitOperator(state, '=', TokenKind::LessEqual, TokenKind::Less);
    case '>':
      if (next == '>') {
        return emitDoubled(state, TokenKind::ShiftRightAssign, TokenKind::ShiftRight);
      }
      return emitOperator(state, '=', TokenKind::GreaterEqual, TokenKind::Greater);
    case '=': return emitOperator(state, '=', TokenKind::EqualEqual, TokenKind::Assign);
    case ':':
      emitOperator(state, '=', TokenKind::ColonAssign, TokenKind::Colon);
      // A format that somebody wrote behind the expression of a format string is no code.
      if (state.fragment && state.brackets.empty()) state.cursor = state.text.size();
      return;
    case ',': return emitToken(state, TokenKind::Comma, 1);
    case '~': return emitToken(state, TokenKind::Tilde, 1);
    case '@': return emitToken(state, TokenKind::At, 1);
    case '!':
      if (next == '=') return emitToken(state, TokenKind::NotEqual, 2);
      if (next == '(') return rejectCharacter(state, "'!' has no meaning here; leave it out");
      // "name!" gets the advice about null, while "!name" and "a!b", with a name behind the mark,
      // get the one about "not".
      return rejectCharacter(state, isBehindValue(state) && !isNamePart(next)
                                        ? "'!' has no meaning here; or_fail(\"text\") takes a "
                                          "value that may be null"
                                        : "'!' has no meaning alone; write 'not'");
    case '.':
      // Tested before the digits, so that the points between two numbers are not taken for a
      // fraction without its 0.
      if (next == '.') return emitToken(state, TokenKind::DotDot, 2);
      if (isDigit(next) && isBehindValue(state)) {
        return rejectCharacter(state, "an element is read by its number in brackets: value[0]");
      }
      if (isDigit(next)) {
        return rejectCharacter(state, "a number must not begin with '.'; write '0' before it");
      }
      return emitToken(state, TokenKind::Dot, 1);
    case ';':
      // Inside brackets the token is passed on without a report. Outside, the report comes first
      // and marks the line, so the token is marked as reported too.
      if (state.brackets.empty()) {
        reportStrayCharacter(state,
                             "a ';' is not needed: every statement stands on a line of its own");
      }
      return emitToken(state, TokenKind::Semicolon, 1);
    case '\'': {
      // The distance to the next quote or line end, so 'a' gives 1 and an escape such as '\n'
      // gives 2.
      size_t length = state.text.substr(state.cursor + 1).find_first_of("'\n");
      bool isCharacter = length == 1 || (length == 2 && state.peek(1) == '\\');
      rejectCharacter(state, isCharacter
                                 ? "a character is written char(\"a\"), and a string \"text\""
                                 : "a string stands between double quotes: \"text\"");
      // What stands between two such quotes is no code.
      if (state.text.substr(state.cursor).substr(0, length + 1).ends_with('\'')) {
        state.cursor += length + 1;
      }
      return;
    }
    case '\\':
      return rejectCharacter(state,
                             "a '\\' belongs in strings only; a line goes on inside '(' and ')'");
    case '?': return rejectQuestionMark(state);
    case '$':
    case '`':
      return rejectCharacter(state,
                             joinTexts(quotedCharacter(state),
                                       " has no meaning here; f\"{value}\" puts a value into "
                                       "a text"));
    default:
      return rejectCharacter(state, joinTexts(quotedCharacter(state), " has no meaning here"));
  }
}

void scanLineFeed(LexerState& state) {
  // Inside brackets a line simply goes on: there is no Newline token, and the indentation of the
  // next line does not matter.
  bool continues = !state.brackets.empty() || state.fragment;
  if (!continues && lastTokenIsReal(state)) {
    int64_t column = int64_t(state.cursor - state.lineStart) + 1;
    addToken(state, TokenKind::Newline, newLocation(state.file, state.line, column, 1));
  }
  state.cursor++;
  beginLine(state);
  // Comes after beginLine, because the errors and tokens for the indentation belong to the new
  // line.
  if (!continues) processLineIndentation(state);
}

void scanToken(LexerState& state) {
  char c = state.peek();
  if (c == ' ' || c == '\r') {
    state.cursor++;
  } else if (c == '\n') {
    // Must come before the test for names, which would take the "f" as a name. The position is
    // taken at the "f", so the literal includes it.
    scanLineFeed(state);
  } else if (c == 'f' && state.peek(1) == '"') {
    SourceLocation begin = state.locate(1);
    int64_t column = state.column();
    state.cursor++;
    scanString(state, true, begin, column);
  } else if (isNameStart(c)) {
    scanName(state);
  } else if (isDigit(c)) {
    scanNumber(state);
  } else if (c == '"') {
    scanString(state, false, state.locate(1), state.column());
  } else if (c == '#') {
    skipComment(state);
  } else if (c == '\t') {
    rejectCharacter(state, "a tab is not allowed here; write spaces");
  } else {
    scanOperator(state);
  }
}

void finishText(LexerState& state) {
  SourceLocation end = state.locate(1);
  if (!state.fragment) {
    // A last line without a line feed is ended here, so that it looks like the others in the
    // table.
    if (lastTokenIsReal(state)) addToken(state, TokenKind::Newline, end);
    // Begins at 1, since the 0 at the bottom was not opened by an Indent.
    for (size_t i = 1; i < state.indents.size(); i++) addToken(state, TokenKind::Dedent, end);
  }
  if (!state.brackets.empty()) {
    // Only the innermost open bracket is reported, at the place where it was opened.
    const OpenBracket& open = state.brackets.back();
    reportLexError(state, state.table.tokens[{open.token - 1}].location,
                   joinTexts("this '", open.character, "' is never closed"));
  }
  addToken(state, TokenKind::EndOfInput, end);
}

}  // namespace

TokenRange scanTokens(DiagnosticStore& diagnostics, const LexerInput& input, TokenTable& table) {
  std::string_view text = input.text;
  // The table owns the repaired text, because a local copy would be gone when this function
  // returns. Everything below relies on valid UTF-8.
  if (!isUtf8(text)) text = table.repairedText = repairText(text);
  LexerState state{.diagnostics = diagnostics,
                   .table = table,
                   .text = text,
                   .file = input.file,
                   .line = input.firstLine,
                   .columnAdjust = input.columnAdjust,
                   .fragment = input.fragment,
                   .firstToken = table.tokens.size()};
  // Skips the byte order mark, which has 3 bytes. The line start moves too, so the first character
  // behind it is in column 1.
  if (text.starts_with("\ufeff")) state.cursor = state.lineStart = 3;
  // The first line has no line feed before it, so its indentation is handled here.
  if (!state.fragment) processLineIndentation(state);
  while (!state.atEnd()) scanToken(state);
  finishText(state);
  int32_t end = table.tokens.size();
  // The last token is EndOfInput, so the range is not empty. When a bracket stays open,
  // `unclosedFrom` is the token behind the outermost one: with that bracket at index 3 it is 4.
  // Otherwise it is the index behind the range.
  return {.first = state.firstToken,
          .last = end - 1,
          .unclosedFrom = state.brackets.empty() ? end : state.brackets.front().token};
}

}  // namespace rung
