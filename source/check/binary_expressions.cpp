/*
 * Works out the type of a binary expression and reports operands that do not go together. The
 * forms with as, in and is, and comparisons with a record name, are sorted out first, because they
 * do not follow the common rules for operands. For the rest, checkOperands settles the types of
 * both sides, letting number literals adapt, and only then does the check for equality, ordering
 * or arithmetic compare the stored types. Records reach their own functions through
 * checkOperatorMethod, which also notes the function on the node. An operand that is already
 * invalid ends the work without a further report.
 */
#include "check/binary_expressions.h"

#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/index_expressions.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/type_expressions.h"

namespace rung {
namespace {

/// "shape as Circle": the value when it is one, else null.
Id<Type> checkDowncast(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  const SyntaxNode& row = nodeOf(state, node);
  Id<Type> value = checkValue(state, row.childA);
  TypeExprResult target = resolveTypeExpr(state, row.childB, TypeMode::Other);
  Id<Type> type = target.type;
  // Both sides have been looked at by now, so errors in each of them show up, and this adds no
  // more.
  if (isInvalid(state, value) || isInvalid(state, type)) return invalidType;
  if (!target.denotesType) {
    reportCheckError(state, nodeOf(state, row.childB).location, "'as' needs a type behind it");
    return invalidType;
  }
  if (!hasKind(state, value, TypeKind::Interface)) {
    reportCheckError(
        state, nodeOf(state, row.childA).location,
        joinTexts("'as' needs a value of an interface, not of ", typeName(context, value)));
    return invalidType;
  }
  const Type& wanted = rowOf(state, type);
  // From &Any every reference type is accepted, without a test that the two are related.
  if (isAnyReferenceType(context, value)) {
    if (wanted.kind != TypeKind::Reference) {
      reportCheckError(state, nodeOf(state, row.childB).location,
                       joinTexts("&Any holds references only, never ", typeName(context, type)));
      return invalidType;
    }
  } else {
    bool isRecord = wanted.kind == TypeKind::Reference || isValueRecordType(context, type);
    // Another interface is accepted unseen, since the record behind the value may have both. A
    // record has to inherit the interface of the value, or the cast could not succeed.
    bool isRelated = wanted.kind == TypeKind::Interface ||
                     (isRecord && anyParentInherits(context, wanted.declaration,
                                                    rowOf(state, value).declaration));
    // There is no return after this report: the result keeps its optional type, so uses of it are
    // checked as usual.
    if (!isRelated)
      reportCheckError(state, row.location,
                       joinTexts(typeName(context, type), " does not name the interface ",
                                 typeName(context, value), ", so the value is never one"));
  }
  return typeOver(state, TypeKind::Nullable, type);
}

bool takesFloat(const CheckerState& state, Id<Type> expected) {
  // One optional layer is looked through, so an optional float counts as a float. An empty type
  // gives false.
  if (hasKind(state, expected, TypeKind::Nullable)) expected = rowOf(state, expected).first;
  return expected && isFloatType(state.context, expected);
}

/// Whether arithmetic of literals has a part that only whole numbers have.
bool needsIntegers(const CheckerState& state, Id<SyntaxNode> node) {
  // Searches nested unary and binary nodes: ~1 + 2 needs whole numbers because of its left side,
  // although + itself does not.
  const SyntaxNode& row = nodeOf(state, node);
  if (row.kind == NodeKind::UnaryExpr) {
    return row.operation == TokenKind::Tilde || needsIntegers(state, row.childA);
  }
  return row.kind == NodeKind::BinaryExpr &&
         (isBitOperation(row.operation) || needsIntegers(state, row.childA) ||
          needsIntegers(state, row.childB));
}

/// What the function for an operator takes behind a record; none when there is no such function.
Id<Type> operandTypeOfMethod(CheckerState& state, TokenKind operation, Id<Type> left) {
  CompilationContext& context = state.context;
  // The two sides of a comparison have the same type, so the function gives no hint for them.
  if (isComparison(operation) || !hasKind(state, left, TypeKind::Struct)) return {};
  Id<Declaration> record = rowOf(state, left).declaration;
  Id<Function> function = findMethodByName(context, record, operatorMethodName(operation));
  // A function with the wrong number of parameters gives no hint either; it is reported later,
  // when checkOperatorMethod resolves the operator.
  if (!function || context.functions[function].parameters.size() != 1) return {};
  return context.parameters[context.functions[function].parameters[0]].type;
}

/// Number literals take their type from the other side.
void checkOperands(CheckerState& state, const SyntaxNode& row, Id<Type> expected) {
  const CompilationContext& context = state.context;
  bool leftAdapts = adaptsToNumericType(context, row.childA);
  // A shift whose count is a literal goes on to the common rules below.
  if (isShift(row.operation) && !isFoldableNumericShape(context, row.childB)) {
    // The count has a type of its own, so the left side looks further out.
    bool takesExpected = leftAdapts && !takesFloat(state, expected);
    // In 1 << n where a float is expected, the hint is withheld, because only whole numbers can be
    // shifted.
    checkValue(state, row.childA, takesExpected ? expected : Id<Type>{});
    checkValue(state, row.childB);
    return;
  }
  bool rightAdapts = adaptsToNumericType(context, row.childB);
  if (leftAdapts && rightAdapts) {
    bool hasFloat =
        containsFloatLiteral(state, row.childA) || containsFloatLiteral(state, row.childB);
    // The need for whole numbers is tested before the float literals, so a bit operation is not
    // turned into float arithmetic by its surroundings.
    if (isBitOperation(row.operation) || needsIntegers(state, row.childA) ||
        needsIntegers(state, row.childB)) {
      if (takesFloat(state, expected)) expected = {};  // float(1 << 3)
    } else if (hasFloat && !takesFloat(state, expected)) {
      expected = floatType;  // 2 * 1.5
    }
    Id<Type> left = checkValue(state, row.childA, expected);
    // The type that the left side really got is passed on, so that both literals end up with the
    // same one.
    checkValue(state, row.childB, left);
  } else if (leftAdapts) {
    // The right side goes first because it sets the type: in 2 * x with x a float, the 2 becomes a
    // float.
    Id<Type> right = checkValue(state, row.childB);
    checkValue(state, row.childA, right);
  } else {
    Id<Type> left = checkValue(state, row.childA);
    Id<Type> wanted = operandTypeOfMethod(state, row.operation, left);
    // The parameter of the record's function has priority: in v * 2 with a function that takes a
    // float, the 2 becomes a float. Otherwise a literal or null takes the type of the left side,
    // which is why checkEquality can meet null with equal types.
    if (!wanted && (rightAdapts || isKind(state, row.childB, NodeKind::NullExpr))) wanted = left;
    checkValue(state, row.childB, wanted);
  }
}

/// The name of a record stands where a value is compared: "shape == Circle".
bool isRecordName(CheckerState& state, Id<SyntaxNode> node) {
  Id<Declaration> declaration = declarationOfNameNode(state, node);
  return declaration && isRecordKind(state.context.declarations[declaration].kind);
}

void reportRecordTest(CheckerState& state, Id<SyntaxNode> name) {
  const SyntaxNode& row = nodeOf(state, name);
  Id<Diagnostic> error =
      reportCheckError(state, row.location, joinTexts("'", row.text, "' is a type, not a value"));
  addCheckNote(state, error,
               joinTexts("'if name := value as ", row.text,
                         ":' runs when the value of an interface is one"));
}

bool isWeakComparison(const CheckerState& state, Id<Type> weak, Id<Type> other) {
  // Only the first argument is tested for being weak, so the caller asks twice with the sides
  // swapped.
  return hasKind(state, weak, TypeKind::Weak) &&
         (weak == other || rowOf(state, weak).first == other);
}

Id<Type> checkEquality(CheckerState& state, Id<SyntaxNode> node, Id<Type> left, Id<Type> right) {
  CompilationContext& context = state.context;
  if (isNullComparison(state, left, right) || isWeakComparison(state, left, right) ||
      isWeakComparison(state, right, left))
    return boolType;
  const SyntaxNode& row = nodeOf(state, node);
  if (left == right) {
    TypeKind kind = rowOf(state, left).kind;
    bool hasNull = isKind(state, row.childA, NodeKind::NullExpr) ||
                   isKind(state, row.childB, NodeKind::NullExpr);
    // An optional can be compared with a literal null whatever it holds. Two optional values need
    // a type that has equality itself.
    if (kind == TypeKind::Reference || isAnyReferenceType(context, left) ||
        (kind == TypeKind::Nullable && hasNull))
      return boolType;
    // The record's own function goes before the built-in equality, and the call stores it on the
    // node.
    if (kind == TypeKind::Struct && checkOperatorMethod(state, node, left)) return boolType;
    if (isEqualityComparableType(context, left)) return boolType;
    if (kind == TypeKind::Interface || kind == TypeKind::Registration) {
      Id<Diagnostic> error =
          reportCheckError(state, row.location,
                           joinTexts("values of ", typeName(context, left), " have no equality"));
      addCheckNote(state, error, "'is' tells whether two values are the same object");
      return boolType;
    }
  }
  return reportOperandMismatch(state, node, left, right);
}

Id<Type> checkOrdering(CheckerState& state, Id<SyntaxNode> node, Id<Type> left, Id<Type> right) {
  // Types must match exactly: an int variable < a float variable is reported, not converted.
  if (left != right || !isOrderedType(state.context, left))
    return reportOperandMismatch(state, node, left, right);
  // Tuples are of the Struct kind too but have no function to look up. For other records the call
  // is made for what it stores on the node; the result is bool in any case.
  if (hasKind(state, left, TypeKind::Struct) && !isTupleType(state.context, left))
    checkOperatorMethod(state, node, left);
  return boolType;
}

Id<Type> checkArithmetic(CheckerState& state, Id<SyntaxNode> node, Id<Type> left, Id<Type> right) {
  CompilationContext& context = state.context;
  TokenKind operation = nodeOf(state, node).operation;
  // Shifts come first because their sides may be different integer types; the result has the type
  // of the left one.
  if (isShift(operation)) {
    if (isIntegerType(context, left) && isIntegerType(context, right)) return left;
    return reportOperandMismatch(state, node, left, right);
  }
  bool isBitwise = isBitOperation(operation);
  if (left == right) {
    if (isBitwise ? isIntegerType(context, left) : isNumericType(context, left)) return left;
    if (left == stringType && operation == TokenKind::Plus) return left;
  }
  // Only the left side is asked for a function, so v * 2 can resolve where 2 * v does not.
  if (!isBitwise && hasKind(state, left, TypeKind::Struct)) {
    if (Id<Type> result = checkOperatorMethod(state, node, left)) return result;
  }
  return reportOperandMismatch(state, node, left, right);
}

}  // namespace

Id<Type> checkBinaryExpression(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  const SyntaxNode& row = nodeOf(state, node);
  if (row.operation == TokenKind::AsKeyword) return checkDowncast(state, node);
  if (row.operation == TokenKind::InKeyword) return checkMembership(state, node);
  bool isTest = isComparison(row.operation);
  // This has to come before the operands are checked, since the name of a type is no value and
  // needs the advice about as instead.
  if ((isTest || row.operation == TokenKind::IsKeyword) && isRecordName(state, row.childB)) {
    checkExpression(state, row.childA);
    reportRecordTest(state, row.childB);
    return boolType;
  }
  if (row.operation == TokenKind::IsKeyword) return checkIdentity(state, node);
  // The expected type describes the result, and for a test that says nothing about its operands.
  checkOperands(state, row, isTest ? Id<Type>{} : expected);
  Id<Type> left = typeOf(state, row.childA);
  Id<Type> right = typeOf(state, row.childB);
  // A test still counts as bool when a side is invalid, so that a condition around it causes no
  // further error.
  if (isInvalid(state, left) || isInvalid(state, right)) return isTest ? boolType : invalidType;
  if (isEquality(row.operation)) return checkEquality(state, node, left, right);
  if (isTest) return checkOrdering(state, node, left, right);
  return checkArithmetic(state, node, left, right);
}

}  // namespace rung
