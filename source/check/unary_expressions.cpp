/*
 * Works out the types of unary and tuple expressions and reports operands that do not fit.
 * checkUnaryExpression hands '&', '*' and '@' to functions that check the operand themselves; '-'
 * and '~' share a path that first checks it as a value, with the expected type as a hint. An
 * operand that is already invalid ends the work without another error. Besides returning a type,
 * the functions leave facts on nodes and mark changed locals.
 */
#include "check/unary_expressions.h"

#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/expressions.h"
#include "check/method_calls.h"
#include "check/node_access.h"
#include "check/places.h"
#include "check/reference_declarations.h"
#include "check/type_advice.h"
#include "check/type_expressions.h"
#include "check/type_names.h"
#include "model/language_words.h"

namespace rung {
namespace {

/// "&value": a reference to a variable or to a new object.
Id<Type> checkReferenceOf(CheckerState& state, Id<SyntaxNode> node, Id<SyntaxNode> operand) {
  CompilationContext& context = state.context;
  NodeKind kind = nodeOf(state, operand).kind;
  bool isCall = kind == NodeKind::CallExpr;
  // The mark lasts only while the operand is checked. It is removed before the test for an invalid
  // type, so a failed call leaves nothing behind in the shared set.
  if (isCall) state.parallelOperands.add(operand);
  Id<Type> type = checkValue(state, operand);
  if (isCall) state.parallelOperands.remove(operand);
  if (isInvalid(state, type)) return type;

  // Read this only after checkValue, which settles how the call was resolved. A new object or self
  // may have a reference type already and is then returned unchanged.
  bool isNewObject = factsOf(state, operand).resolution == NodeResolution::ConstructorCall;
  if (hasKind(state, type, TypeKind::Reference) && (isNewObject || kind == NodeKind::SelfExpr))
    return type;
  if (isValueRecordType(context, type)) {
    bool isPlaceForm = kind == NodeKind::NameExpr || kind == NodeKind::SelfExpr ||
                       kind == NodeKind::MemberExpr || kind == NodeKind::IndexExpr;
    // These forms name existing storage that can be changed through the reference, so the local at
    // the root is marked as mutated. Other forms, such as a call that returns a record, have no
    // such local and skip this.
    if (isPlaceForm) {
      PlaceResult place = analyzePlace(state, operand, true);
      if (!place.isPlace) return invalidType;
      markLocalMutated(state, place.rootLocal, place.isPlainReceiver);
    }
    return referenceTypeOf(context, type);
  }
  std::string text = typeName(context, type);
  Id<Diagnostic> error = reportCheckError(state, nodeOf(state, node).location,
                                          joinTexts("'&' makes no reference to ", text));
  if (hasKind(state, type, TypeKind::Reference))
    addCheckHelp(state, error, "the value is a reference already; leave out the '&'");
  if (isCollectionType(context, type) || hasKind(state, type, TypeKind::Interface))
    addCheckHelp(state, error, joinTexts(text, " is shared already; leave out the '&'"));
  return invalidType;
}

/// "*reference" and "*cell": a copy of the value behind.
Id<Type> checkDereference(CheckerState& state, Id<SyntaxNode> node, Id<SyntaxNode> operand) {
  CompilationContext& context = state.context;
  Id<Type> type = checkValue(state, operand);
  if (isInvalid(state, type)) return type;
  // Only the two kinds that hold a value behind them pass: a reference to a value record gives the
  // record type, a shared cell gives the type of its content.
  if (isValueRecordReference(context, type)) return structTypeOf(context, type);
  if (isSharedCellType(context, type)) return firstMemberType(context, type);
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, node).location,
                       joinTexts("'*' copies no value out of ", typeName(context, type)));
  if (isValueRecordType(context, type))
    addCheckNote(state, error, "a record is copied when it is assigned; leave the '*' out");
  Id<Declaration> record = rowOf(state, type).declaration;
  // The kind is tested first because other types may have no declaration to look up.
  if (hasKind(state, type, TypeKind::Reference) && context.declarations[record].node)
    addCheckHelp(state, error,
                 joinTexts(context.declarations[record].name, " is a reference record, because ",
                           referenceReasonText(state, record)));
  return invalidType;
}

/// "@Name": the empty weak reference.
Id<Type> checkWeakForm(CheckerState& state, Id<SyntaxNode> node, Id<SyntaxNode> operand) {
  Id<Type> type = resolveTypeOperand(state, operand);
  if (!type) {
    // The operand is no type, so it is checked as a value; if that fails, its own error is enough.
    if (isInvalid(state, checkExpression(state, operand))) return invalidType;
    reportCheckError(state, nodeOf(state, node).location, "'@' needs the name of a record");
    return invalidType;
  }
  // The weak type is built over the reference type, not over the record itself.
  type = requireReferenceType(state, node, type, "'@'");
  return typeOver(state, TypeKind::Weak, type);
}

Id<Type> checkNegation(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  CompilationContext& context = state.context;
  SourceLocation location = nodeOf(state, node).location;
  if (hasKind(state, type, TypeKind::Struct)) {
    Id<Declaration> record = rowOf(state, type).declaration;
    // A record with a negate method turns '-' into a call: the function and the record are stored
    // on the node, and the result type is the method's. Without one, the record falls through to
    // the errors below.
    if (Id<Function> function = findMethodByName(context, record, negateName)) {
      setNodeResolution(state, node, NodeResolution::FunctionCall);
      factsOf(state, node).function = function;
      factsOf(state, node).declaration = record;
      if (!requireOperatorForm(state, function, 0, location)) return invalidType;
      return functionResultType(state, function, location);
    }
  }
  // Tested before isNumericType, so that unsigned numbers are refused with their own message.
  if (isUnsignedIntegerType(context, type)) {
    reportCheckError(state, location,
                     joinTexts("a value of ", typeName(context, type), " cannot be negated"));
    return invalidType;
  }
  if (isNumericType(context, type)) return type;
  Id<Diagnostic> error = reportCheckError(
      state, location, joinTexts("'-' needs a number, not ", typeName(context, type)));
  if (hasKind(state, type, TypeKind::Nullable)) addCheckNote(state, error, nullableNote);
  if (hasKind(state, type, TypeKind::Outcome)) addCheckNote(state, error, outcomeNote);
  if (isSharedCellType(context, type)) addCheckNote(state, error, sharedCellNote);
  noteOperatorMethod(state, error, type, negateName);
  return invalidType;
}

}  // namespace

Id<Type> checkUnaryExpression(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  CompilationContext& context = state.context;
  const SyntaxNode& row = nodeOf(state, node);
  Id<SyntaxNode> operand = row.childA;
  switch (row.operation) {
    case TokenKind::Ampersand: return checkReferenceOf(state, node, operand);
    case TokenKind::Star: return checkDereference(state, node, operand);
    case TokenKind::At: return checkWeakForm(state, node, operand);
    default: break;
  }
  // Sign and digits are judged together, because the lowest value has no positive partner: -128
  // fits into eight signed bits, 128 does not.
  if (row.operation == TokenKind::Minus && isKind(state, operand, NodeKind::IntegerExpr))
    return checkIntegerLiteral(state, operand, expected, true);
  bool isNegation = row.operation == TokenKind::Minus;
  // Where null(T) is expected, the operand is checked against T.
  if (hasKind(state, expected, TypeKind::Nullable)) expected = context.types[expected].first;
  // With a float expected, the 0 in ~0 could become a float, which '~' refuses.
  if (!isNegation && expected && isFloatType(context, expected)) expected = {};  // float(~0)
  Id<Type> type = checkValue(state, operand, expected);
  if (isInvalid(state, type)) return type;
  if (isNegation) return checkNegation(state, node, type);
  if (isIntegerType(context, type)) return type;
  reportCheckError(state, row.location,
                   joinTexts("'~' needs a whole number, not ", typeName(context, type)));
  return invalidType;
}

Id<Type> checkTupleExpression(CheckerState& state, Id<SyntaxNode> node,
                              std::span<const Id<Type>> expectedElements) {
  CompilationContext& context = state.context;
  std::span<const Id<SyntaxNode>> elements = childList(context.tree, node);
  std::vector<Id<Type>> types;
  bool failed = false;
  for (size_t i = 0; i < elements.size(); i++) {
    // With two expected types and three elements, the third is checked without a hint.
    Id<Type> expected = i < expectedElements.size() ? expectedElements[i] : Id<Type>{};
    Id<Type> type = checkExpression(state, elements[i], expected);
    // An assignable element takes on the expected type, with boxing noted while both types are
    // known. One that does not fit keeps its own type and causes no error here.
    if (!isInvalid(state, expected) && !isInvalid(state, type) && expected != type &&
        isAssignable(context, type, expected)) {
      markInterfaceBoxing(context, type, expected);
      type = expected;
    }
    type = requireStorableType(state, elements[i], type);
    // The loop goes on after a failure, so that errors in later elements are reported too.
    failed |= isInvalid(state, type);
    types.push_back(type);
  }
  return failed ? invalidType : internTupleType(context, types);
}

}  // namespace rung
