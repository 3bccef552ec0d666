/*
 * Carries out calls to 'comptime': questions about defines, errors raised by the program, and
 * files read into it. comptimeCall picks the action by the path of the call and, for defines and
 * file contents, rewrites the node of the call in the syntax tree. The two define functions also
 * serve expressions whose value is needed while the call stays in place. A define is written
 * straight into the literal of its default, so a later visit can meet a literal that has already
 * changed. User errors depend on selectedRanges, which must be filled before they are handled.
 */
#include <algorithm>
#include <charconv>

#include "loader/comptime_state.h"
#include "support/arithmetic.h"
#include "support/utf8.h"

namespace rung {
namespace {

// The names are compared with what comptimePath gives, which has no leading 'comptime.'; messages
// add that part themselves.
constexpr std::string_view definedCall = "defined";
constexpr std::string_view valueCall = "value";
constexpr std::string_view errorCall = "error";
constexpr std::string_view readTextCall = "read_text";
constexpr std::string_view readBytesCall = "read_bytes";
constexpr std::string_view embedCall = "embed_directory";

/// The string method that gives the bytes of a text.
constexpr std::string_view bytesMethod = "bytes";

std::span<const Id<SyntaxNode>> argumentsOf(const ComptimeState& state, Id<SyntaxNode> call) {
  return childList(state.tree, call);
}

/// The value of an argument without a name; none for other arguments.
Id<SyntaxNode> positionalValue(const ComptimeState& state, Id<SyntaxNode> argument) {
  // A named argument carries its name in the text of the node, so a text that is not empty rules
  // it out.
  const SyntaxNode& node = state.tree.nodes[argument];
  return node.text.empty() ? node.childA : Id<SyntaxNode>{};
}

/// The string literal that must come first; empty after a report.
Text stringLiteralArgument(ComptimeState& state, Id<SyntaxNode> call, std::string_view callName) {
  std::span<const Id<SyntaxNode>> arguments = argumentsOf(state, call);
  Id<SyntaxNode> value =
      arguments.empty() ? Id<SyntaxNode>{} : positionalValue(state, arguments[0]);
  bool isString = value && state.tree.nodes[value].kind == NodeKind::StringExpr;
  // An empty literal is refused like a missing one, so an empty result tells callers that the
  // fault has been reported.
  if (isString && !state.tree.nodes[value].text.empty()) return state.tree.nodes[value].text;
  comptimeError(state, call, joinTexts("comptime.", callName, " needs a name in quotes first"));
  return {};
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }

/// A number as programs read it from a text: blanks around it, one sign, and single underscores
/// between digits are allowed. Every full stop stands between digits, too.
template <typename Number>
std::optional<Number> parseNumber(std::string_view text) {
  // Trimming " 42 " finds the first digit at 1 and the last at 2, which leaves 2 + 1 - 1 = 2
  // characters.
  constexpr std::string_view blanks = " \t\r\n";
  size_t first = text.find_first_not_of(blanks);
  if (first == std::string_view::npos) return {};
  text = text.substr(first, text.find_last_not_of(blanks) + 1 - first);
  std::string plain;
  if (text[0] == '-') plain = "-";
  // A plus is dropped because std::from_chars does not accept one; a minus was kept in 'plain'
  // before.
  if (text[0] == '-' || text[0] == '+') text.remove_prefix(1);
  for (size_t i = 0; i < text.size(); i++) {
    bool isMark = text[i] == '_' || text[i] == '.';
    bool isBetweenDigits =
        i > 0 && i + 1 < text.size() && isDigit(text[i - 1]) && isDigit(text[i + 1]);
    // The first character after the sign must be a digit, which refuses ".5", "+-5" and "inf". In
    // "1__0" each underscore has another underscore beside it, so that is refused as well, while
    // "1_000" goes on as "1000".
    if ((i == 0 && !isDigit(text[0])) || (isMark && !isBetweenDigits)) return {};
    if (text[i] != '_') plain += text[i];
  }
  Number value{};
  const char* end = plain.data() + plain.size();
  auto [last, error] = std::from_chars(plain.data(), end, value);
  // The whole text must be used up: "1.5" read as an integer stops at the full stop and gives
  // none. A lone sign and a number out of range end here through the error code.
  if (error != std::errc() || last != end) return {};
  return value;
}

/// Writes the value of a define into the literal that stands for its default. False when the text
/// does not fit it.
bool setLiteralFromDefine(ComptimeState& state, Id<SyntaxNode> id, Text text, Text name) {
  SyntaxNode& literal = state.tree.nodes[id];
  std::string_view expected;
  switch (literal.kind) {
    case NodeKind::IntegerExpr:
      if (std::optional<int64_t> value = parseNumber<int64_t>(text)) {
        // Flags of the old default, such as an overflow or a prefixed base, would change how
        // evalInteger judges the new number.
        literal.flags = 0;
        // The literal holds the size of the number and a minus node holds the sign: "-5" becomes 5
        // below a minus. The lowest integer wraps to itself, a pattern that isLowestInteger
        // recognises under the minus.
        literal.intValue = *value < 0 ? negateWrapping(*value) : *value;
        if (*value < 0) negateLiteralNode(state, id);
        return true;
      }
      expected = "a whole number";
      break;
    case NodeKind::FloatExpr:
      if (std::optional<double> value = parseNumber<double>(text)) {
        literal.setFloatValue(*value < 0 ? -*value : *value);
        if (*value < 0) negateLiteralNode(state, id);
        return true;
      }
      expected = "a number";
      break;
    case NodeKind::BoolExpr:
      // The comparison is exact, so blanks around the word are refused here, although numbers may
      // have them.
      if (text == trueText || text == falseText) {
        literal.intValue = text == trueText;
        return true;
      }
      expected = "true or false";
      break;
    case NodeKind::StringExpr: literal.text = Text(repairText(text)); return true;
    // Callers must pass a plain literal; comptimeDefineValue first removes a minus that stands in
    // its place.
    default: failCheck("not a literal");
  }
  comptimeError(state, id, joinTexts("the define '", name, "=", text, "' must be ", expected));
  return false;
}

bool isLiteral(const ComptimeState& state, Id<SyntaxNode> node) {
  switch (state.tree.nodes[node].kind) {
    case NodeKind::IntegerExpr:
    case NodeKind::FloatExpr:
    case NodeKind::StringExpr:
    case NodeKind::BoolExpr: return true;
    default: return false;
  }
}

/// The literal of a default, which may stand in a conversion. A minus before a number comes from a
/// negative define that an earlier evaluation wrote here: it gives way to a plain literal.
Id<SyntaxNode> literalOfDefault(ComptimeState& state, Id<SyntaxNode> value) {
  // For a default such as a conversion around 1, the result is the inner 1, so a define changes
  // the number and leaves the conversion around it.
  Id<SyntaxNode> literal = value;
  if (state.tree.nodes[value].kind == NodeKind::CallExpr && argumentsOf(state, value).size() == 1) {
    literal = state.tree.nodes[argumentsOf(state, value)[0]].childA;
  }
  const SyntaxNode& node = state.tree.nodes[literal];
  bool isNegative = node.kind == NodeKind::UnaryExpr && node.operation == TokenKind::Minus;
  // A minus node is returned itself, not its operand, because the caller must overwrite the minus
  // to get rid of an old sign.
  if (!isNegative) return isLiteral(state, literal) ? literal : Id<SyntaxNode>{};
  NodeKind kind = state.tree.nodes[node.childA].kind;
  return kind == NodeKind::IntegerExpr || kind == NodeKind::FloatExpr ? literal : Id<SyntaxNode>{};
}

void reportUserError(ComptimeState& state, Id<SyntaxNode> call) {
  // Each range holds node indexes from its first up to, but not including, its second: 10 to 20
  // covers a call at 19 and not one at 20.
  bool isChosen = std::any_of(
      state.selectedRanges.begin(), state.selectedRanges.end(),
      [call](auto range) { return range.first <= call.index && call.index < range.second; });
  if (!isChosen) {
    comptimeError(state, call, "comptime.error can only stand in the body of a 'when'");
    return;
  }
  std::span<const Id<SyntaxNode>> arguments = argumentsOf(state, call);
  if (arguments.size() != 1) {
    comptimeError(state, call, "comptime.error takes one argument, the message");
    return;
  }
  ComptimeValue value = evalComptime(state, state.tree.nodes[arguments[0]].childA);
  // Without a value there is no message to show, and evalComptime has dealt with the fault.
  if (value) comptimeError(state, call, comptimeValueText(value));
}

/// The call becomes the contents as a string literal, or the method call that gives their bytes.
void readFile(ComptimeState& state, Id<SyntaxNode> call, std::string_view path) {
  std::optional<std::string> contents = readComptimeFile(state, call, path);
  if (!contents) return;
  if (path == readTextCall) {
    // The check comes first because a string literal must hold valid UTF-8; the bytes path below
    // skips it and takes the contents as they are.
    if (isUtf8(*contents)) return replaceWithLiteral(state, call, comptimeString(*contents));
    comptimeError(state, call, "the file holds no text in UTF-8",
                  "comptime.read_bytes reads any file");
    return;
  }
  SourceLocation location = state.tree.nodes[call].location;
  Id<SyntaxNode> literal = addTreeNode(state.tree, NodeKind::StringExpr, location);
  state.tree.nodes[literal].text = Text(*contents);
  Id<SyntaxNode> method = addTreeNode(state.tree, NodeKind::MemberExpr, location);
  state.tree.nodes[method].childA = literal;
  state.tree.nodes[method].text = Text(bytesMethod);
  state.tree.nodes[method].secondLocation = location;
  // The node stays a call, but its callee is now the method on the new literal and its old
  // arguments are gone, so it reads as the contents followed by .bytes().
  state.tree.nodes[call].childA = method;
  state.tree.nodes[call].list = {};
}

}  // namespace

// Each name accepted here has a branch in comptimeCall; a new call has to be added to both.
bool isComptimeCall(std::string_view path) {
  return path == definedCall || path == valueCall || path == errorCall || path == readTextCall ||
         path == readBytesCall || path == embedCall;
}

bool isErrorCall(std::string_view path) { return path == errorCall; }

void comptimeCall(ComptimeState& state, Id<SyntaxNode> call) {
  std::string path = comptimePath(state, state.tree.nodes[call].childA);
  if (path == definedCall) {
    ComptimeValue value = comptimeDefined(state, call);
    if (value) replaceWithLiteral(state, call, value);
  } else if (path == valueCall) {
    if (comptimeDefineValue(state, call)) {
      // The define already stands inside the second argument, so copying that argument brings the
      // new value along with any conversion around it. A result from comptimeDefineValue proves
      // that there are two arguments.
      copyTreeNode(state, call, state.tree.nodes[argumentsOf(state, call)[1]].childA);
    }
  } else if (path == errorCall) {
    reportUserError(state, call);
  } else if (path == readTextCall || path == readBytesCall) {
    readFile(state, call, path);
  } else if (path == embedCall) {
    comptimeFileCall(state, call, path);
  }
}

ComptimeValue comptimeDefined(ComptimeState& state, Id<SyntaxNode> call) {
  Text name = stringLiteralArgument(state, call, definedCall);
  if (name.empty()) return {};
  // The name is recorded before the lookup, since the answer 'false' depends on the define just as
  // much.
  state.context.target.definesRead[Text(state.filePath)].add(name);
  return comptimeBool(state.context.target.defineValues.contains(name));
}

Id<SyntaxNode> comptimeDefineValue(ComptimeState& state, Id<SyntaxNode> call) {
  Text name = stringLiteralArgument(state, call, valueCall);
  if (name.empty()) return {};
  std::span<const Id<SyntaxNode>> arguments = argumentsOf(state, call);
  Id<SyntaxNode> value =
      arguments.size() == 2 ? positionalValue(state, arguments[1]) : Id<SyntaxNode>{};
  if (!value) {
    comptimeError(state, call, "comptime.value takes a name and a default value");
    return {};
  }
  Id<SyntaxNode> literal = literalOfDefault(state, value);
  if (!literal) {
    comptimeError(state, value, "the default value must be a number, a string, true or false");
    return {};
  }
  TargetRecord& target = state.context.target;
  // Recorded even when the define is not set and the default stays, but not when the arguments
  // themselves are faulty.
  target.definesRead[Text(state.filePath)].add(name);
  const Text* text = target.defineValues.find(name);
  // Without a define the default stands as written, with any minus it has.
  if (text == nullptr) return literal;
  if (!target.definedWithValue.valueOr(name, false)) {
    comptimeError(
        state, call,
        joinTexts("the define '", name, "' has no value: give it as -D ", name, "=VALUE"));
    return {};
  }
  // After an earlier evaluation with -5 the node is a minus above 5. Copying the 5 over the minus
  // makes it a plain integer again, which setLiteralFromDefine needs; it then writes the sign
  // anew.
  if (state.tree.nodes[literal].kind == NodeKind::UnaryExpr) {
    copyTreeNode(state, literal, state.tree.nodes[literal].childA);
  }
  return setLiteralFromDefine(state, literal, *text, name) ? literal : Id<SyntaxNode>{};
}

}  // namespace rung
