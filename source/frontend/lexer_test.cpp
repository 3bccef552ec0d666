/*
 * Runs short source texts through the scanner and compares the outcome, flattened to strings, with
 * tables of expected strings. A scan registers its text as a source file, fills a token table and
 * gathers the reported errors; rendering the table then gives one line that is easy to compare.
 * The first test holds well-formed texts, the second faulty ones with the tokens that still come
 * out, the third checks columns and lengths, which the rendered tokens leave out.
 */
#include "frontend/lexer.h"

#include <gtest/gtest.h>

#include <string>

namespace rung {
namespace {

// Scans in its constructor and keeps the store and the table alive for the checks. The text itself
// is only viewed, so it has to outlive the object: callers pass literals, or a temporary that
// lasts as long as the scan within one expression.
struct Scan {
  DiagnosticStore diagnostics;
  TokenTable table;
  std::string errors;  // "line:column message" of each, one on a line

  explicit Scan(std::string_view text, int64_t columnAdjust = 0, bool fragment = false) {
    Id<SourceFile> file = addSourceFile(diagnostics, "a.rg", "a.rg", std::string(text));
    scanTokens(diagnostics,
               {.file = file, .text = text, .columnAdjust = columnAdjust, .fragment = fragment},
               table);
    // Errors keep the order of the store, which need not be that of the text: for "(\n]" the one
    // at 2:1 comes before the one at 1:1.
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      errors += joinTexts(lineOf(diagnostic.location), ':', columnOf(diagnostic.location), ' ',
                          diagnostic.message, '\n');
    }
  }

  /// The tokens with their values: names and operators as written, "\n", ">", "<" for the layout.
  std::string tokens() const {
    std::string result;
    for (const Token& token : table.tokens) {
      if (!result.empty()) result += ' ';
      switch (token.kind) {
        case TokenKind::EndOfInput: result += '$'; break;
        // A backslash and an 'n', so that the end of a line differs from a line break inside a
        // string literal, which is printed raw.
        case TokenKind::Newline: result += "\\n"; break;
        case TokenKind::Indent: result += '>'; break;
        case TokenKind::Dedent: result += '<'; break;
        case TokenKind::Name: result += token.text; break;
        case TokenKind::IntegerLiteral:
          result += std::to_string(token.value);
          // 2^64 wraps to the value 0 and is printed as "0!", which tells it from a real 0.
          if (token.integerOverflow) result += '!';
          break;
        case TokenKind::FloatLiteral: appendText(result, std::to_string(token.floatValue())); break;
        case TokenKind::StringLiteral: result += joinTexts('"', token.text, '"'); break;
        case TokenKind::FormatStringLiteral:
          result += 'f';
          for (int32_t i = 0; i < token.segmentCount(); i++) {
            // The segments of one literal lie next to each other in the shared table, so the first
            // index and the count find them all. A literal without segments, f"", leaves just the
            // 'f'.
            const FormatSegment& segment = table.segments[{token.firstSegment() + i}];
            result += segment.isExpression ? joinTexts('{', segment.source, '}')
                                           : joinTexts('"', segment.text, '"');
          }
          break;
        default:
          result += isKeyword(token.kind) ? keywordText(token.kind) : operatorText(token.kind);
      }
    }
    return result;
  }
};

TEST(Lexer, ReadsTokensAndLayout) {
  // Blank lines and comment lines yield no layout, whatever their indentation, and going from 8
  // columns back to 0 yields two Dedents. Line breaks within brackets yield nothing. "..." splits
  // into ".." and ".", and "1..2" is a range, not a float. The literal after "\xbf" is split
  // because the hex escape would otherwise take in the 'a'.
  const struct {
    const char* text;
    const char* tokens;
  } cases[] = {
      {"", "$"},
      {"a", "a \\n $"},
      {"a\n", "a \\n $"},
      {"\xef\xbb\xbf"
       "a\r\n",
       "a \\n $"},
      {"a\n    b\n\n  # note\n        c\nd\n", "a \\n > b \\n > c \\n < < d \\n $"},
      {"    a", "> a \\n < $"},
      {"f(\n  a,\n\n b)\nc", "f ( a , b ) \\n c \\n $"},
      {"a **= b ** = c", "a **= b ** = c \\n $"},
      {"a->b...c:=d//=e<<=f", "a -> b .. . c := d //= e <<= f \\n $"},
      {"[0; 3]", "[ 0 ; 3 ] \\n $"},
      {"foreign if iff", "foreign if iff \\n $"},
      {"größe a\u00a0"
       "b",
       "größe a\u00a0"
       "b \\n $"},
      {"0x1F 0B101 1_000 0", "31 5 1000 0 \\n $"},
      {"1.5 1e2 1E+2 0e3 01.5 1..2 1. 2",
       "1.500000 100.000000 100.000000 0.000000 1.500000 1 .. 2 "
       "1 . 2 \\n $"},
      {"18446744073709551615 18446744073709551616", "18446744073709551615 0! \\n $"},
      {"1e999", "inf \\n $"},
      {R"("a\n\t\\\"\u{41}\u{1F600}")", "\"a\n\t\\\"A\U0001F600\" \\n $"},
      {"\"\"\"a\r\n\"b\"\r\n\"\"\" c", "\"a\n\"b\"\n\" c \\n $"},
      {"\"\" f\"\"", "\"\" f \\n $"},
      {R"(f"{{x}} {a}b{d["}"]}{ {1: 2} }")", R"(f"{x} "{a}"b"{d["}"]}{ {1: 2} } \n $)"},
  };
  for (const auto& c : cases) {
    // Names the text of the failing case, since the cases share the same two checks.
    SCOPED_TRACE(c.text);
    Scan scan(c.text);
    EXPECT_EQ(scan.tokens(), c.tokens);
    EXPECT_EQ(scan.errors, "");
  }
}

TEST(Lexer, ReportsAndGoesOn) {
  // A string left open ends with its line and takes the open brackets with it: in the case "[("
  // the line break counts again, and the ')' on the next line finds nothing to close.
  const struct {
    const char* text;
    // What recovery leaves. A digit too large for its base counts as 0: 0o78 gives 7 * 8 + 0 = 56,
    // and 0b12 gives 2. Letters directly behind a number are dropped, so "1e+" leaves 1 and the
    // operator '+'.
    const char* tokens;
    // Neighbouring lines with the same wrong indentation are reported once. At 6 columns, between
    // blocks at 4 and 8, both lines stay in the inner block, and two Dedents follow them.
    const char* errors;
  } cases[] = {
      {"a\n  b\nc", "a \\n > b \\n < c \\n $",
       "2:1 expected an indentation of 4 spaces, but found 2; the line above has 0\n"},
      {"a\n    b\n        c\n      d\n      e\nf", "a \\n > b \\n > c \\n d \\n e \\n < < f \\n $",
       "4:1 an indentation of 6 spaces fits no block above; use 4 or 8\n"},
      {"a\n\tb", "a \\n > b \\n < $",
       "2:1 this line is indented with a tab; indent with 4 spaces for each level\n"},
      {"a\n    b\n\tc\n\td\n        e", "a \\n > b \\n c \\n d \\n > e \\n < < $",
       "3:1 this line is indented with a tab; indent with 4 spaces for each level\n"},
      {"a\n  \u00a0 b", "a \\n > b \\n < $",
       "2:1 this line is indented with no-break spaces; write plain ones, which look the same\n"},
      {"a\n  b\n    c\n  d\ne", "a \\n > b \\n > c \\n < d \\n < e \\n $",
       "2:1 expected an indentation of 4 spaces, but found 2; the line above has 0\n"},
      {"a\tb", "a b \\n $", "1:2 a tab is not allowed here; write spaces\n"},
      {"a; b", "a ; b \\n $",
       "1:2 a ';' is not needed: every statement stands on a line of its own\n"},
      {"(\n]", "( ] \\n $",
       "2:1 this ']' does not fit the open '(' of line 1\n1:1 this '(' is never closed\n"},
      {".5 a!b", "5 a b \\n $",
       "1:1 a number must not begin with '.'; write '0' before it\n"
       "1:5 '!' has no meaning alone; write 'not'\n"},
      {"a\f", "a \\n $", "1:2 'U+000C' has no meaning here\n"},
      {"0b 0o78 0b12", "0 56 2 \\n $",
       "1:1 digits are missing behind '0b'\n1:7 '8' is not a digit of a number in base 8\n"
       "1:12 '2' is not a digit of a number in base 2\n"},
      {"1__0 1_ 0x_1", "10 1 1 \\n $",
       "1:3 a '_' in a number must stand between two digits\n1:8 a number must not end with '_'\n"
       "1:11 a '_' in a number must stand between two digits\n"},
      {"00 123abc 1e+", "0 123 1 + \\n $",
       "1:1 a whole number must not begin with '0'; one of base 8 begins with '0o'\n1:7 'a' must "
       "not follow a number directly\n"
       "1:12 'e' must not follow a number directly\n"},
      {"\"a\nb", "\"a\" \\n b \\n $",
       "1:1 this string is not closed in its line; one over several lines needs triple quotes\n"},
      {"[(\"a)\n)", "[ ( \"a)\" \\n ) \\n $",
       "1:3 this string is not closed in its line; one over several lines needs triple quotes\n"
       "2:1 this ')' closes nothing: there is no open '('\n"},
      {"\"\"\"a\nb\\", "\"a\nb\" \\n $",
       "1:1 this string is not closed; write '\"\"\"' behind it\n"},
      {R"("\q\u{D800}\u{1234567}\u")", "\"}\" \\n $",
       "1:2 'q' has no meaning behind a '\\'; write '\\\\' for the backslash itself\n"
       "1:4 there is no character with this number\n"
       "1:12 a character number is written \\u{1F600}, with 1 to 6 digits of base 16\n"
       "1:23 a character number is written \\u{1F600}, with 1 to 6 digits of base 16\n"},
      {"f\"a}b{ }\" f\"{a\nb", "f\"ab\"{ } f \\n b \\n $",
       "1:4 this '}' closes nothing; write '}}' for the brace itself\n"
       "1:7 an expression is missing between '{' and '}'\n"
       "1:14 the '{' is not closed in this line; write '{{' for the brace itself\n"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    Scan scan(c.text);
    EXPECT_EQ(scan.tokens(), c.tokens);
    EXPECT_EQ(scan.errors, c.errors);
  }
}

TEST(Lexer, LocatesInBytes) {
  auto columnOfLast = [](const Scan& scan) {
    // Behind the token in question stand only Newline and EndOfInput, hence the 3.
    return columnOf(scan.table.tokens[{scan.table.tokens.size() - 3}].location);
  };
  // The 'é' takes two bytes: quote 1, letter 2 and 3, quote 4, space 5, x 6.
  EXPECT_EQ(columnOfLast(Scan("\"é\" x")), 6);
  EXPECT_EQ(columnOfLast(Scan("\"\xff\" x")), 7);  // the replacement character takes three bytes
  // The location covers the rejected letters too, though the value is just 123.
  EXPECT_EQ(lengthOf(Scan("123abc").table.tokens[{0}].location), 6);
  // A name of 5000 bytes exceeds what a location can hold, so its length is capped.
  EXPECT_EQ(lengthOf(Scan(std::string(5000, 'a')).table.tokens[{0}].location), maximumLength);

  // The adjustment moves the first line only: 'a' goes from column 1 to 10, while 'b' on the
  // second line stays at 2.
  Scan fragment("a\n b", 9, true);
  EXPECT_EQ(fragment.tokens(), "a b $");
  EXPECT_EQ(columnOf(fragment.table.tokens[{0}].location), 10);
  EXPECT_EQ(columnOf(fragment.table.tokens[{1}].location), 2);
}

}  // namespace
}  // namespace rung
