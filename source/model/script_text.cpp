#include "model/script_text.h"

#include <algorithm>
#include <span>
#include <string>

namespace rung {
namespace {

constexpr std::string_view awaitWord = "await";
constexpr std::string_view returnWord = "return";
constexpr std::string_view functionWord = "function";
constexpr std::string_view statementMarkers[] = {"\n", ";", "return "};
constexpr std::string_view statementWords[] = {"const",  "do",    "for", "if",  "let",  "return",
                                               "switch", "throw", "try", "var", "while"};
/// Behind these a slash begins a regular expression; behind other words it divides.
constexpr std::string_view operatorWords[] = {"await",  "case",   "delete", "do",
                                              "else",   "in",     "of",     "instanceof",
                                              "return", "typeof", "throw",  "void"};
constexpr std::string_view binaryWords[] = {"in", "instanceof"};
constexpr std::string_view blanks = " \t\r\n";

bool isOneOf(std::string_view word, std::span<const std::string_view> words) {
  return std::ranges::find(words, word) != words.end();
}

bool isWordLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '$' || uint8_t(c) >= 0x80;
}

std::string_view firstWord(std::string_view text) {
  return text.substr(0, size_t(std::ranges::find_if_not(text, isWordLetter) - text.begin()));
}

std::string_view trim(std::string_view text, std::string_view atEnd) {
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text.substr(0, text.find_last_not_of(atEnd) + 1);
}

/// The code without comments, with a quotation mark in place of each text and regular expression.
struct Outline {
  std::string_view code;
  size_t place = 0;
  size_t end = 0;           // behind all but blanks, semicolons and comments
  std::string open{};       // brackets around the place; ` is code in a template, > a function's
  std::string text{};       // of all code
  std::string ownText{};    // of what stands outside of functions
  std::string outerText{};  // of what stands outside of brackets
};

void append(Outline& outline, char c) {
  outline.text += c;
  if (outline.open.find('>') == std::string::npos) outline.ownText += c;
  if (outline.open.empty()) outline.outerText += c;
}

/// Whether an expression must begin or go on here, so that a slash begins a regular expression.
bool expectsValue(const Outline& outline) {
  std::string_view before = trim(outline.text, blanks);
  if (before.empty()) return true;
  if (before.ends_with("++") || before.ends_with("--")) return false;
  if (!isWordLetter(before.back())) {
    return std::string_view(")]}\"").find(before.back()) == std::string_view::npos;
  }
  size_t start = before.size();
  while (start > 0 && isWordLetter(before[start - 1])) start--;
  return isOneOf(before.substr(start), operatorWords);
}

/// Passes the rest of a text, of a regular expression, or of a template up to its next code. False
/// when it has no end.
bool passText(Outline& outline, char quote) {
  bool isInClass = false;  // the letters in [] of a regular expression
  while (outline.place < outline.code.size()) {
    char c = outline.code[outline.place++];
    if (c == '\\') {
      outline.place++;
    } else if (c == quote && !isInClass) {
      return true;
    } else if (quote == '`') {
      if (c != '$' || !outline.code.substr(outline.place).starts_with('{')) continue;
      outline.place++;
      outline.open += quote;
      return true;
    } else if (c == '\n') {
      return false;
    } else if (quote == '/') {
      isInClass = c == '[' || (isInClass && c != ']');
    }
  }
  return false;
}

bool passComment(Outline& outline, std::string_view end) {
  outline.place = outline.code.find(end, outline.place + 1);
  if (outline.place != std::string_view::npos) return true;
  outline.place = outline.code.size();
  return end == "\n";
}

/// What follows the place, without the blanks and comments before it.
std::string_view nextCode(const Outline& outline) {
  Outline ahead{.code = outline.code, .place = outline.place};
  while (true) {
    ahead.place = std::min(ahead.code.find_first_not_of(blanks, ahead.place), ahead.code.size());
    std::string_view rest = ahead.code.substr(ahead.place);
    bool isBlock = rest.starts_with("/*");
    if (!isBlock && !rest.starts_with("//")) return rest;
    ahead.place++;
    if (!passComment(ahead, isBlock ? "*/" : "\n")) return {};
    if (isBlock) ahead.place += 2;
  }
}

/// Whether the end of the line here is the end of a statement: what follows cannot go on with it.
bool endsStatement(const Outline& outline) {
  if (expectsValue(outline)) return false;
  std::string_view next = nextCode(outline);
  if (next.empty()) return false;
  if (isWordLetter(next.front())) return !isOneOf(firstWord(next), binaryWords);
  if (next.starts_with("++") || next.starts_with("--")) return true;
  if (next.front() == '!') return !next.starts_with("!=");
  return std::string_view("\"'{~").find(next.front()) != std::string_view::npos;
}

bool closeBracket(Outline& outline, char bracket) {
  if (outline.open.empty()) return false;
  char opened = outline.open.back();
  outline.open.pop_back();
  if (opened == '`') return bracket == '}' && passText(outline, '`');
  append(outline, bracket);
  return bracket == (opened == '(' ? ')' : opened == '[' ? ']' : '}');
}

bool hasWord(std::string_view text, std::string_view word) {
  for (size_t at = text.find(word); at != std::string_view::npos; at = text.find(word, at + 1)) {
    bool begins = at == 0 || (!isWordLetter(text[at - 1]) && text[at - 1] != '.');
    if (begins && firstWord(text.substr(at)) == word) return true;
  }
  return false;
}

/// Whether a brace that follows the code begins the body of a function.
bool endsFunctionHead(std::string_view code) {
  code = trim(code, blanks);
  return code.ends_with("=>") ||
         (code.ends_with(')') && hasWord(code.substr(code.find_last_of(";{}") + 1), functionWord));
}

/// False when quotes or brackets do not close.
bool readOutline(Outline& outline) {
  while (outline.place < outline.code.size()) {
    char c = outline.code[outline.place++];
    std::string_view rest = outline.code.substr(outline.place);
    if (c == '/' && rest.starts_with('/')) {
      if (!passComment(outline, "\n")) return false;
      continue;
    }
    if (c == '/' && rest.starts_with('*')) {
      if (!passComment(outline, "*/")) return false;
      outline.place += 2;
      continue;
    }
    if (c == '"' || c == '\'' || c == '`' || (c == '/' && expectsValue(outline))) {
      append(outline, '"');
      if (!passText(outline, c)) return false;
    } else if (c == '(' || c == '[' || c == '{') {
      bool isFunction = c == '{' && endsFunctionHead(outline.text);
      append(outline, c);
      outline.open += isFunction ? '>' : c;
    } else if (c == ')' || c == ']' || c == '}') {
      if (!closeBracket(outline, c)) return false;
    } else if (c == '\n' && !endsStatement(outline)) {
      append(outline, ' ');
    } else {
      append(outline, c);
    }
    if (c != ';' && blanks.find(c) == std::string_view::npos) outline.end = outline.place;
  }
  return outline.open.empty();
}

bool hasStatementMarker(std::string_view code) {
  return std::ranges::any_of(statementMarkers, [&](std::string_view marker) {
    return code.find(marker) != std::string_view::npos;
  });
}

/// Whether what begins with a brace is an object: its first name has a colon and is no label.
bool beginsObject(std::string_view text) {
  text = trim(text.substr(1), blanks);
  std::string_view behind = text.substr(text.starts_with('"') ? 1 : firstWord(text).size());
  behind = trim(behind, blanks);
  return behind.starts_with(':') &&
         !isOneOf(firstWord(trim(behind.substr(1), blanks)), statementWords);
}

bool isExpression(const Outline& outline) {
  std::string_view text = trim(outline.outerText, " \t\r\n;");
  if (text.empty() || isOneOf(firstWord(text), statementWords)) return false;
  if (text.starts_with('{') && !beginsObject(trim(outline.text, blanks))) {
    return !hasStatementMarker(outline.code);
  }
  std::string_view declared = text.starts_with("async ") ? text.substr(6) : text;
  if (firstWord(declared) == functionWord || firstWord(declared) == "class") {
    return text.find('}') == text.size() - 1;  // else something follows the declaration
  }
  return !hasStatementMarker(text);
}

}  // namespace

ScriptText readScriptText(std::string_view code) {
  Outline outline{.code = code};
  if (!readOutline(outline)) {
    return {.code = code,
            .isExpression = !hasStatementMarker(code),
            .waits = code.find(awaitWord) != std::string_view::npos,
            .givesValue = true};
  }
  bool isValue = isExpression(outline);
  return {.code = isValue ? code.substr(0, outline.end) : code,
          .isExpression = isValue,
          .waits = hasWord(outline.text, awaitWord),
          .givesValue = isValue || hasWord(outline.ownText, returnWord)};
}

}  // namespace rung
