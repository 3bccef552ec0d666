/*
 * Checks calls of built-in functions and gives the type of their result. The entry function
 * records the built-in on the call node, refuses named arguments, and then picks the rule by a
 * switch. The helpers before it settle the types of the arguments: a common number type, float
 * types alone, or something with an order. Invalid types pass through the helpers without a new
 * error, so one mistake is not reported twice.
 */
#include "check/builtin_functions.h"

#include "check/arguments.h"
#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/expressions.h"
#include "check/node_access.h"
#include "model/builtins.h"

namespace rung {
namespace {

/// Tuples and records have an order for '<' and sort() alone.
void noteOrder(CheckerState& state, Id<Diagnostic> error, Id<Type> compared) {
  // Called after the error is reported; for other types than structs the error stays without a
  // note.
  if (!hasKind(state, compared, TypeKind::Struct)) return;
  addCheckNote(state, error,
               "a loop that compares by '<' finds it, or sort() puts it at an end of the list");
}

/// The common type of arguments that may be any numbers.
Id<Type> checkNumericArguments(CheckerState& state, Id<SyntaxNode> call, Id<Type> expected,
                               std::string_view name) {
  // The fallback starts as the expected type if that is numeric, otherwise as int. A float literal
  // in an argument turns a fallback that is no float type into float: max(1, 2.5) with nothing
  // expected goes from int to float, while an expected f32 stays f32.
  Id<Type> fallback = expected && isNumericType(state.context, expected) ? expected : intType;
  for (Id<SyntaxNode> argument : callArguments(state, call)) {
    Id<SyntaxNode> value = nodeOf(state, argument).childA;
    if (containsFloatLiteral(state, value) && !isFloatType(state.context, fallback))
      fallback = floatType;
  }
  return unifyArgumentTypes(state, call, fallback, joinTexts("the argument of ", name));
}

// Gives the type back when it is numeric or invalid already, and reports an error and gives the
// invalid type otherwise.
Id<Type> requireNumeric(CheckerState& state, Id<SyntaxNode> call, Id<Type> type,
                        std::string_view name) {
  if (isInvalid(state, type) || isNumericType(state.context, type)) return type;
  reportCheckError(state, nodeOf(state, call).location,
                   joinTexts(name, " takes numbers, not ", typeName(state.context, type)));
  return invalidType;
}

Id<Type> checkFloatArguments(CheckerState& state, Id<SyntaxNode> call, std::string_view name) {
  Id<Type> type = unifyArgumentTypes(state, call, floatType, joinTexts("the argument of ", name));
  if (isInvalid(state, type) || isFloatType(state.context, type)) return type;
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, call).location,
                       joinTexts(name, " takes float or f32, not ", typeName(state.context, type)));
  // Whole numbers are not converted silently. For sqrt of an int the note reads "convert the
  // value: sqrt(float(value))".
  if (isIntegerType(state.context, type))
    addCheckNote(state, error, joinTexts("convert the value: ", name, "(float(value))"));
  return invalidType;
}

/// Numbers, characters and texts, which `min` and `max` can compare.
bool isComparedByMinimum(const CheckerState& state, Id<Type> type) {
  // A struct may have an order for '<' and still be refused here.
  return isOrderedType(state.context, type) && !hasKind(state, type, TypeKind::Struct);
}

// One argument must be a list or an array, and the result is its element type; two or more are
// compared with each other, and the result is their common type. So min over a list of int and
// min(3, 4) both give int.
Id<Type> checkMinimum(CheckerState& state, Id<SyntaxNode> call, Id<Type> expected,
                      std::string_view name) {
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  SourceLocation location = nodeOf(state, call).location;
  if (arguments.empty()) {
    reportCheckError(state, location, joinTexts(name, " takes a list, or two or more values"));
    return invalidType;
  }
  if (arguments.size() == 1) {
    Id<Type> type = checkValue(state, nodeOf(state, arguments[0]).childA);
    if (isInvalid(state, type)) return type;
    const Type& row = rowOf(state, type);
    if ((row.kind == TypeKind::List || row.kind == TypeKind::Array) &&
        isComparedByMinimum(state, row.first))
      return row.first;
    Id<Diagnostic> error =
        reportCheckError(state, location,
                         joinTexts(name, " takes a list of numbers, characters or texts, not ",
                                   typeName(state.context, type)));
    // Only a list gets the note, because sort() is part of the advice; noteOrder then drops
    // elements that are no structs.
    if (row.kind == TypeKind::List) noteOrder(state, error, row.first);
    return invalidType;
  }
  // The common type is settled before it is tested for an order, so the error names one type for
  // all the arguments.
  Id<Type> type = checkNumericArguments(state, call, expected, name);
  if (isInvalid(state, type) || isComparedByMinimum(state, type)) return type;
  Id<Diagnostic> error = reportCheckError(
      state, location, joinTexts(name, " cannot compare ", typeName(state.context, type)));
  noteOrder(state, error, type);
  return invalidType;
}

// The caller must have made sure that there is one argument, as the first is read without a test.
// The result is int even after an error, so the expression around the call can still be checked.
Id<Type> checkLength(CheckerState& state, Id<SyntaxNode> call) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> argument = callArguments(state, call)[0];
  Id<SyntaxNode> value = nodeOf(state, argument).childA;
  Id<Type> type = checkValue(state, value);
  if (isInvalid(state, type)) return intType;
  // The tree itself is changed: the argument now points to the node for the value in the cell. The
  // type is read again from that node, so the length test looks at the content and not at the
  // cell.
  if (isSharedCellType(context, type)) {
    value = valueOfSharedCell(state, value);
    nodeOf(state, argument).childA = value;
    type = typeOf(state, value);
  }
  TypeKind kind = rowOf(state, type).kind;
  bool hasLength = kind == TypeKind::String || kind == TypeKind::Array ||
                   isCollectionType(context, type) || isTupleType(context, type);
  if (!hasLength) {
    Id<Diagnostic> error = reportCheckError(state, nodeOf(state, call).location,
                                            joinTexts(typeName(context, type), " has no length"));
    if (kind == TypeKind::Nullable) addCheckNote(state, error, nullableNote);
    if (kind == TypeKind::Outcome) addCheckNote(state, error, outcomeNote);
  }
  return intType;
}

/// "success(value)" and "failure(text)": the expected outcome gives the type.
Id<Type> checkOutcome(CheckerState& state, Id<SyntaxNode> call, Builtin builtin,
                      Id<Type> expected) {
  // Reads the first argument untested; the caller has checked the count.
  Id<SyntaxNode> value = nodeOf(state, callArguments(state, call)[0]).childA;
  Id<Type> element;
  if (hasKind(state, expected, TypeKind::Outcome)) element = rowOf(state, expected).first;
  if (builtin == Builtin::Success) {
    setNodeResolution(state, call, NodeResolution::Success);
    if (element) {
      checkExpressionAs(state, value, element, "the value");
    } else {
      // With no outcome expected, the value's own type becomes the element, so it must be one that
      // can be stored. A bool value gives an outcome of bool.
      element = requireStorableType(state, value, checkExpression(state, value));
      if (isInvalid(state, element)) return invalidType;
    }
  } else {
    setNodeResolution(state, call, NodeResolution::Failure);
    checkExpressionAs(state, value, stringType, "the text of a failure");
  }
  // A failure with no outcome expected leaves the element empty: the text of the failure tells
  // nothing about the type of a value.
  return internType(state.context.types, {.kind = TypeKind::Outcome, .first = element});
}

}  // namespace

// The result is the invalid type after a wrong count, except for to_text, which gives a text in
// any case.
Id<Type> checkBuiltinFunctionCall(CheckerState& state, Id<SyntaxNode> call, Builtin builtin,
                                  Id<Type> expected) {
  std::string_view name = builtinName(builtin);
  SourceLocation location = nodeOf(state, call).location;
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  // The built-in is recorded before the arguments are looked at, so the node carries it even when
  // the call is refused below.
  setNodeResolution(state, call, NodeResolution::BuiltinFunction);
  factsOf(state, call).builtin = builtin;
  // False means that an error was reported. The note for print is attached to the last diagnostic,
  // so nothing that reports may come between the two.
  if (!rejectNamedArguments(state, call, name)) {
    if (builtin == Builtin::Print) {
      addCheckNote(state, lastDiagnostic(state),
                   "Console.write(text) writes without a new line: from console import Console");
    }
    checkArgumentValues(state, call);
    return invalidType;
  }
  // The same number is the lower and the upper bound, so the count must be met exactly.
  const auto hasCount = [&](int count) {
    return checkArgumentCount(state, call, count, count, name);
  };
  // A wrong count gives the invalid type, but an argument of a wrong type still gives nothingType,
  // since the result does not depend on it.
  const auto takesOne = [&](Id<Type> type) {
    if (!hasCount(1)) return invalidType;
    checkExpressionAs(state, nodeOf(state, arguments[0]).childA, type,
                      joinTexts("the argument of ", name));
    return nothingType;
  };
  switch (builtin) {
    case Builtin::Print:
      // Print has no test of the count, so a call without arguments passes.
      for (Id<SyntaxNode> argument : arguments) {
        Id<SyntaxNode> value = nodeOf(state, argument).childA;
        requireDisplayable(state, value, checkExpression(state, value));
      }
      return nothingType;
    case Builtin::Length: return hasCount(1) ? checkLength(state, call) : invalidType;
    case Builtin::Range:
      reportCheckError(state, location, "range(...) is allowed only as what a 'for' goes over");
      checkArgumentValues(state, call);
      return invalidType;
    case Builtin::Min:
    case Builtin::Max: return checkMinimum(state, call, expected, name);
    case Builtin::Abs: {
      if (!hasCount(1)) return invalidType;
      Id<Type> type =
          requireNumeric(state, call, checkNumericArguments(state, call, expected, name), name);
      // For a u32 this is a warning and no error, and the call keeps the type u32.
      if (!isInvalid(state, type) && isUnsignedIntegerType(state.context, type))
        reportCheckWarning(
            state, location,
            joinTexts("abs does nothing: ", typeName(state.context, type), " is never negative"));
      return type;
    }
    case Builtin::Round:
      // Two arguments get a message of their own with advice about decimals. Other counts fall
      // through, and hasCount(1) refuses round() and round(1, 2, 3).
      if (arguments.size() == 2) {
        Id<Diagnostic> error = reportCheckError(state, location, "round takes 1 argument, not 2");
        addCheckNote(state, error, "Texts.fixed(value, 2) of the module texts gives decimals");
        checkArgumentValues(state, call);
        return invalidType;
      }
      [[fallthrough]];
    case Builtin::Sqrt:
    case Builtin::Sin:
    case Builtin::Cos:
    case Builtin::Tan:
    case Builtin::Floor:
    case Builtin::Ceil:
    case Builtin::Exp:
    case Builtin::Log: return hasCount(1) ? checkFloatArguments(state, call, name) : invalidType;
    case Builtin::Atan2: return hasCount(2) ? checkFloatArguments(state, call, name) : invalidType;
    case Builtin::Blend: return hasCount(3) ? checkFloatArguments(state, call, name) : invalidType;
    case Builtin::Clamp:
      if (!hasCount(3)) return invalidType;
      // The three arguments share one type: clamp(x, 0, 1.5) with nothing expected asks for float
      // because of the literal.
      return requireNumeric(state, call, checkNumericArguments(state, call, expected, name), name);
    case Builtin::Success:
    case Builtin::Failure:
      return hasCount(1) ? checkOutcome(state, call, builtin, expected) : invalidType;
    case Builtin::Fail: return takesOne(stringType);
    case Builtin::Exit: return takesOne(intType);
    case Builtin::Sleep: return takesOne(floatType);
    case Builtin::ToText:
      if (hasCount(1)) {
        Id<SyntaxNode> value = nodeOf(state, arguments[0]).childA;
        requireDisplayable(state, value, checkExpression(state, value));
      }
      return stringType;
    default: failCheck("no built-in function");
  }
}

}  // namespace rung
