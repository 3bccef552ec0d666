/*
 * Checks the expressions that read an element with [...], test membership with 'in' or compare
 * objects with 'is'. Indexing and membership first send the operand that holds the elements
 * through checkContainer, which looks behind a shared cell, and then choose their rules by the
 * kind of the type. After an error the remaining operands are in general still checked, so that
 * their own mistakes show up too. The two tests give bool even after an error, while an index
 * gives invalidType where no element type is known.
 */
#include "check/index_expressions.h"

#include "check/arguments.h"
#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/for_statements.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/type_names.h"

namespace rung {
namespace {

constexpr std::string_view keyLabel = "the key";

/// The element that a constant index selects.
Id<Type> checkTupleIndex(CheckerState& state, Id<SyntaxNode> node, Id<Type> tuple) {
  // The elements of a tuple can differ in type, so the position must be known while checking. The
  // tuple's elements are the members of its declaration, in order.
  CompilationContext& context = state.context;
  Id<SyntaxNode> index = nodeOf(state, node).childB;
  if (isInvalid(state, checkExpression(state, index, intType))) return invalidType;
  SourceLocation location = nodeOf(state, index).location;
  ConstantValue constant = foldConstant(context, index);
  if (constant.tag != ConstantTag::Integer) {
    Id<Diagnostic> error =
        reportCheckError(state, location, "the position in a tuple must be a constant");
    addCheckHelp(state, error, "a list has positions that are computed");
    return invalidType;
  }
  const std::vector<Id<Member>>& members =
      context.declarations[rowOf(state, tuple).declaration].members;
  int64_t count = int64_t(members.size());
  // A negative position counts from the end. With three elements -1 becomes 2 and -3 becomes 0,
  // while -4 becomes -1 and is refused, as is 3. The message shows the position as it was written.
  int64_t position = constant.value < 0 ? constant.value + count : constant.value;
  if (position < 0 || position >= count) {
    reportCheckError(
        state, location,
        joinTexts("there is no position ", constant.value, " in ", typeName(context, tuple),
                  ", which has ", count, count == 1 ? " element" : " elements"));
    return invalidType;
  }
  Id<Member> member = members[size_t(position)];
  // The expression is recorded as access to a field, with the member that was selected, so later
  // steps need not work out the position again.
  setNodeResolution(state, node, NodeResolution::Field);
  factsOf(state, node).member = member;
  return context.members[member].type;
}

/// Checks the operand that holds elements; the value behind a shared cell takes the cell's place.
/// After an error the other operand is checked for its own errors.
Id<Type> checkContainer(CheckerState& state, Id<SyntaxNode>& container, Id<SyntaxNode> other) {
  Id<Type> type = checkValue(state, container);
  if (isInvalid(state, type)) {
    if (!isTypeExpr(state, other)) checkExpression(state, other);
    return invalidType;
  }
  if (!isSharedCellType(state.context, type)) return type;
  // The container is a reference to the parent's child slot, so this assignment changes the tree:
  // the parent now holds the node for the value inside the cell.
  container = valueOfSharedCell(state, container);
  return typeOf(state, container);
}

bool isReferenceLike(const CheckerState& state, Id<Type> type) {
  // One level of nullable is taken off first, so an object that may be null can be compared like
  // the object itself.
  if (hasKind(state, type, TypeKind::Nullable)) type = rowOf(state, type).first;
  TypeKind kind = rowOf(state, type).kind;
  return kind == TypeKind::Reference || kind == TypeKind::Interface ||
         kind == TypeKind::Registration || isCollectionType(state.context, type);
}

}  // namespace

Id<Type> checkIndexExpression(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  SyntaxNode& row = nodeOf(state, node);
  // A type name such as int in front of brackets is caught before it is checked as a value, so
  // that the note can show how lists and arrays are written. A local with the same name is not
  // affected.
  if (isNonLocalName(state, row.childA)) {
    Text name = nodeOf(state, row.childA).text;
    if (context.builtinNames.types.contains(name)) {
      Id<Diagnostic> error = reportCheckError(
          state, row.location, joinTexts("'", name, "' is a type, which has no elements"));
      addCheckNote(state, error,
                   joinTexts("a list is written [", name, "], an array [", name, "; 10]"));
      return invalidType;
    }
  }
  Id<Type> base = checkContainer(state, row.childA, row.childB);
  if (isInvalid(state, base)) return invalidType;
  // Must come before the switch, because a tuple's result depends on the position and not only on
  // the type.
  if (isTupleType(context, base)) return checkTupleIndex(state, node, base);
  const Type& container = rowOf(state, base);
  switch (container.kind) {
    case TypeKind::String:
    case TypeKind::List:
    case TypeKind::Array: {
      // A position of the wrong type is reported, but the element type is still returned, so the
      // surrounding expression can be checked as usual.
      Id<Type> index = checkExpression(state, row.childB, intType);
      if (!isInvalid(state, index) && !isIntegerType(context, index)) {
        Id<Diagnostic> error = reportCheckError(
            state, nodeOf(state, row.childB).location,
            joinTexts("the position must be a whole number, not ", typeName(context, index)));
        if (hasKind(state, index, TypeKind::Nullable)) addCheckNote(state, error, nullableNote);
      }
      return container.kind == TypeKind::String ? charType : container.first;
    }
    case TypeKind::Map:
      // For a map, first is the type of the keys and second that of the values.
      checkExpressionAs(state, row.childB, container.first, keyLabel);
      return container.second;
    default:
      checkExpression(state, row.childB);
      reportCheckError(state, row.location,
                       joinTexts(typeName(context, base), " has no elements to read with [...]"));
      return invalidType;
  }
}

Id<Type> checkMembership(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  SyntaxNode& row = nodeOf(state, node);
  // A range is no container here, so it is handled before checkContainer. The left operand and the
  // arguments of the range are still checked for errors.
  if (isRangeCall(state, row.childB)) {
    reportCheckError(state, row.location,
                     "'in range(...)' stands behind 'for' only; write first <= x and x < end");
    checkExpression(state, row.childA);
    checkArgumentValues(state, row.childB);
    return boolType;
  }
  Id<Type> type = checkContainer(state, row.childB, row.childA);
  if (isInvalid(state, type)) return boolType;
  const Type& container = rowOf(state, type);
  switch (container.kind) {
    case TypeKind::String: {
      // Checked without an expected type, because both a character and a text are allowed on the
      // left.
      Id<Type> item = checkExpression(state, row.childA);
      if (!isInvalid(state, item) && item != stringType && item != charType)
        reportCheckError(
            state, nodeOf(state, row.childA).location,
            joinTexts("a text holds characters and texts, not ", typeName(context, item)));
      break;
    }
    case TypeKind::List:
    case TypeKind::Array:
      checkExpression(state, row.childA, container.first);
      // Here the elements are references to objects while the left side is a plain value of the
      // same record. This is caught before requireAssignable, so the note can show the comparison
      // that was meant, and the general checks are skipped.
      if (isValueRecordReference(context, container.first) &&
          typeOf(state, row.childA) == structTypeOf(context, container.first)) {
        Id<Diagnostic> error =
            reportCheckError(state, nodeOf(state, row.childA).location,
                             joinTexts("a value is never in ", typeName(context, type)));
        addCheckNote(state, error, "a loop finds the object with an equal one: *object == value");
        break;
      }
      requireAssignable(state, row.childA, container.first, "the element");
      // Membership compares the value with the elements, so a fitting type is not enough: the
      // elements must also support equality.
      if (!isEqualityComparableType(context, container.first))
        reportCheckError(
            state, row.location,
            joinTexts("the elements of ", typeName(context, type), " cannot be compared"));
      break;
    case TypeKind::Map: checkExpressionAs(state, row.childA, container.first, keyLabel); break;
    default:
      checkExpression(state, row.childA);
      reportCheckError(state, nodeOf(state, row.childB).location,
                       joinTexts("nothing can be 'in' ", typeName(context, type)));
  }
  return boolType;
}

Id<Type> checkIdentity(CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  // A record name on the right is a test of the type, not of identity. It is caught before it is
  // checked as a value, so the note can offer the 'as' form.
  Id<Declaration> record = declarationOfNameNode(state, row.childB);
  if (record && state.context.declarations[record].valueType) {
    Id<Diagnostic> error = reportCheckError(state, nodeOf(state, row.childB).location,
                                            "'is' compares two objects, not a type");
    addCheckNote(state, error,
                 joinTexts("'if name := value as ", state.context.declarations[record].name,
                           ":' runs when the value is one"));
    checkExpression(state, row.childA);
    return boolType;
  }
  Id<Type> left = checkValue(state, row.childA);
  // The left type is passed on as the expected one, which can give a null literal on the right the
  // nullable type of the left side.
  Id<Type> right = checkValue(state, row.childB, left);
  if (isInvalid(state, left) || isInvalid(state, right) || isNullComparison(state, left, right) ||
      (isReferenceLike(state, left) && isReferenceLike(state, right)))
    return boolType;
  // For that case isNullComparison does not match, since neither side has the kind Null any more.
  // The literal itself shows that this is a test for null, provided that both types are the same
  // nullable.
  bool hasNull = isKind(state, row.childA, NodeKind::NullExpr) ||
                 isKind(state, row.childB, NodeKind::NullExpr);
  if (hasNull && left == right && hasKind(state, left, TypeKind::Nullable)) return boolType;
  Id<Diagnostic> error =
      reportCheckError(state, row.location,
                       joinTexts("'is' compares objects, not ", typeName(state.context, left),
                                 " and ", typeName(state.context, right)));
  bool isWeak = hasKind(state, left, TypeKind::Weak) || hasKind(state, right, TypeKind::Weak);
  addCheckNote(state, error, isWeak ? weakNote : "'==' compares values");
  return boolType;
}

// Holds when one side is nullable and the other is null, in either order. Two nullables do not
// match, nor do two nulls.
bool isNullComparison(const CheckerState& state, Id<Type> a, Id<Type> b) {
  return (hasKind(state, a, TypeKind::Nullable) && hasKind(state, b, TypeKind::Null)) ||
         (hasKind(state, a, TypeKind::Null) && hasKind(state, b, TypeKind::Nullable));
}

}  // namespace rung
