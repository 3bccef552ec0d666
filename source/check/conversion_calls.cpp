/*
 * Checks calls that convert one unnamed argument to a number type or to char. Arithmetic on
 * literals is checked directly in the target type and folded to a constant if possible. Other
 * values are checked in their own type, and the call is recorded as a conversion. The target char
 * has its own path, because it also takes texts.
 */
#include "check/conversion_calls.h"

#include "check/arguments.h"
#include "check/checker_services.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/node_access.h"
#include "frontend/word_advice.h"
#include "support/utf8.h"

namespace rung {
namespace {

Id<Type> recordConversion(CheckerState& state, Id<SyntaxNode> call, Id<Type> target) {
  setNodeResolution(state, call, NodeResolution::Conversion);
  factsOf(state, call).otherType = target;
  return target;
}

Id<Type> checkCharacterConversion(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> value) {
  const SyntaxNode& row = nodeOf(state, value);
  if (row.kind == NodeKind::StringExpr) {
    checkExpression(state, value);
    std::string_view text = row.text.view();
    DecodedCharacter decoded = text.empty() ? DecodedCharacter{} : decodeCharacter(text, 0);
    // The length is that of the first character in bytes. It equals the size of the text when
    // nothing follows: a two-byte UTF-8 character passes, while "ab" has length 1 and size 2.
    // Empty text is sorted out first, since it has no character to decode.
    if (text.empty() || size_t(decoded.length) != text.size()) {
      reportCheckError(state, row.location, "char(...) takes a text of exactly one character");
      return invalidType;
    }
    ConstantValue constant{
        .tag = ConstantTag::Character, .type = charType, .value = int64_t(decoded.character)};
    return recordConstantValue(state, constant, call, charType);
  }
  Id<Type> type = checkValue(state, value, intType);
  // An invalid type is let through as well, so that one mistake does not lead to a second report.
  if (isInvalid(state, type) || hasKind(state, type, TypeKind::String) ||
      isIntegerType(state.context, type))
    return recordConversion(state, call, charType);
  reportCheckError(
      state, row.location,
      joinTexts("char(...) takes a text or a whole number, not ", typeName(state.context, type)));
  return invalidType;
}

}  // namespace

Id<Type> checkBuiltinConversionCall(CheckerState& state, Id<SyntaxNode> call, Id<Type> target) {
  CompilationContext& context = state.context;
  std::string_view word = nodeOf(state, nodeOf(state, call).childA).text;
  if (!rejectNamedArguments(state, call, word)) {
    checkArgumentValues(state, call);
    return invalidType;
  }
  if (!checkArgumentCount(state, call, 1, 1, word)) return invalidType;
  Id<SyntaxNode> value = nodeOf(state, callArguments(state, call)[0]).childA;
  if (target == charType) return checkCharacterConversion(state, call, value);

  bool toInteger = isIntegerType(context, target);
  // u8(100 + 100) is checked as u8 and becomes the constant 200. int(2.7) must not come this way,
  // because the float literal would be checked against an integer type; it is converted below from
  // its own type.
  if (isFoldableNumericShape(context, value) &&
      !(toInteger && containsFloatLiteral(state, value))) {
    checkExpression(state, value, target);
    ConstantValue constant = foldConstant(context, value);
    // Literal arithmetic may have no known value, as in a division by zero; the call then stays a
    // conversion.
    return constant ? recordConstantValue(state, constant, call, target)
                    : recordConversion(state, call, target);
  }
  Id<Type> type = checkValue(state, value);
  recordConversion(state, call, target);
  // The call names its result type, so surrounding code can go on with it even though the value is
  // invalid.
  if (isInvalid(state, type)) return target;
  SourceLocation location = nodeOf(state, call).location;
  // Numbers convert to any number type, but a char converts to whole numbers only.
  if (isNumericType(context, type) || (type == charType && toInteger)) {
    // A needless conversion is a warning, and its type stands.
    if (type == target)
      reportCheckWarning(state, location,
                         joinTexts("the value is ", typeName(context, target),
                                   " already; the conversion does nothing"));
    return target;
  }
  Id<Diagnostic> error = reportCheckError(
      state, location, joinTexts(word, "(...) cannot convert ", typeName(context, type)));
  if (type == stringType) addCheckNote(state, error, numberInTextNote);
  if (type == boolType) addCheckNote(state, error, "write 1 if value else 0");
  if (hasKind(state, type, TypeKind::Nullable)) addCheckNote(state, error, nullableNote);
  return invalidType;
}

}  // namespace rung
