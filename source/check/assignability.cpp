/*
 * Compares the types of checked values with the types wanted at their place, and finds the record
 * function that an operator stands for. The comparison reads the type stored on the node, so an
 * expression has to be checked before requireAssignable sees it. A misfit gives one diagnostic
 * with notes attached, and a variable of optional type is then made invalid. For operators, the
 * token is mapped to a method name, that name is looked up in the record, and the outcome is
 * stored in the node's facts before parameter count and right side are judged.
 */
#include "check/assignability.h"

#include "check/arguments.h"
#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/method_calls.h"
#include "check/type_advice.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// A variable whose value may be missing was used as if it never were: said once, not at each use.
void forgetOptionalType(CompilationContext& context, Id<SyntaxNode> node) {
  if (nodeKind(context, node) != NodeKind::NameExpr) return;
  const NodeInfo& info = context.nodeInfo[node];
  if (info.resolution != NodeResolution::Local) return;
  // Bound by reference, so the write below changes the variable's own row and later look-ups see
  // the invalid type.
  Id<Type>& type = context.locals[info.local].type;
  if (typeKindOf(context, type) == TypeKind::Nullable) type = invalidType;
}

}  // namespace

// Related tokens share one function: != uses the one for ==, and <=, > and >= use the one for <.
std::string_view operatorMethodName(TokenKind operation) {
  switch (operation) {
    case TokenKind::Plus: return addName;
    case TokenKind::Minus: return subtractName;
    case TokenKind::Star: return multiplyName;
    case TokenKind::Slash: return divideName;
    case TokenKind::EqualEqual:
    case TokenKind::NotEqual: return equalsName;
    case TokenKind::Less:
    case TokenKind::LessEqual:
    case TokenKind::Greater:
    case TokenKind::GreaterEqual: return lessThanName;
    default: return {};
  }
}

bool requireAssignable(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                       std::string_view label) {
  CompilationContext& context = state.context;
  Id<Type> actual = nodeType(context, node);
  if (isAssignable(context, actual, expected)) {
    // Either side may be invalid here; boxing is recorded only between two real types.
    if (!isInvalidType(context, actual) && !isInvalidType(context, expected)) {
      markInterfaceBoxing(context, actual, expected);
    }
    return true;
  }
  // A value of this type is left to requireStorableType, so no "must be" message is added to it.
  if (actual == nothingType) {
    requireStorableType(state, node, actual);
    return false;
  }
  Id<Diagnostic> error = reportCheckError(state, nodeLocation(context, node),
                                          joinTexts(label, " must be ", typeName(context, expected),
                                                    ", not ", typeName(context, actual)));
  noteMismatch(state, error, node, expected);
  forgetOptionalType(context, node);
  return false;
}

Id<Type> unifyArgumentTypes(CheckerState& state, Id<SyntaxNode> call, Id<Type> fallback,
                            std::string_view label) {
  CompilationContext& context = state.context;
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  Id<Type> common;
  bool hasNumber = false;
  // The first pass only looks for the common type. For (1, x) with x a float, the 1 is skipped, x
  // gives float, and the second pass then checks the 1 as a float.
  for (Id<SyntaxNode> argument : arguments) {
    Id<SyntaxNode> value = nodeChildA(context, argument);
    if (adaptsToNumericType(context, value)) {
      hasNumber = true;
    } else if (!common) {
      common = checkExpression(state, value);
    }
  }
  // Number literals never become a text or the like: then it is the text that is wrong.
  if (!common ||
      (hasNumber && !isInvalidType(context, common) && !isNumericType(context, common))) {
    // Reached for (1, 2) too, where no argument set a type. For ("a", 1) the string is dropped in
    // favour of the fallback, and the second pass reports "a".
    common = fallback;
  }
  for (Id<SyntaxNode> argument : arguments) {
    Id<SyntaxNode> value = nodeChildA(context, argument);
    // The argument that gave the common type already has a type and is not checked twice.
    if (!nodeType(context, value)) checkExpression(state, value, common);
    requireAssignable(state, value, common, label);
  }
  return common;
}

bool requireOperatorForm(CheckerState& state, Id<Function> id, size_t parameterCount,
                         SourceLocation use) {
  const Function& function = state.context.functions[id];
  if (function.parameters.size() == parameterCount) return true;
  // A function already in this set was reported at an earlier use, so this one fails silently.
  if (!state.faultyOperators.add(id)) return false;
  Id<Diagnostic> error =
      reportCheckError(state, function.location,
                       joinTexts("the operator function '", function.name, "' must have ",
                                 parameterCount == 0 ? "no parameters" : "exactly one parameter"));
  addCheckHelp(state, error, joinTexts("an operator calls it in ", placeText(state, error, use)));
  return false;
}

Id<Type> checkOperatorMethod(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  CompilationContext& context = state.context;
  Id<Declaration> record = context.types[type].declaration;
  const SyntaxNode& syntax = context.tree.nodes[node];
  Id<Function> id = findMethodByName(context, record, operatorMethodName(syntax.operation));
  // Empty means that there is no such function, which callers treat differently from the invalid
  // type returned below for a function of the wrong form.
  if (!id) return {};
  NodeInfo& info = context.nodeInfo[node];
  info.resolution = NodeResolution::FunctionCall;
  info.function = id;
  info.declaration = record;
  if (!requireOperatorForm(state, id, 1, syntax.location)) return invalidType;
  const Function& function = context.functions[id];
  // Both sides of a comparison are such records. A function that takes another type has an error.
  if (!isComparison(syntax.operation)) {
    // The right side must have been checked by now, because only its stored type is compared.
    requireAssignable(state, syntax.childB, context.parameters[function.parameters[0]].type,
                      joinTexts("the right side of ", tokenKindText(syntax.operation)));
  }
  Id<Type> result = functionResultType(state, id, syntax.location);
  return isComparison(syntax.operation) ? boolType : result;
}

Id<Type> reportOperandMismatch(CheckerState& state, Id<SyntaxNode> node, Id<Type> left,
                               Id<Type> right) {
  CompilationContext& context = state.context;
  const SyntaxNode& syntax = context.tree.nodes[node];
  Id<Diagnostic> error = reportCheckError(
      state, syntax.location,
      joinTexts("the operator ", tokenKindText(syntax.operation), " does not take ",
                typeName(context, left), " and ", typeName(context, right)));
  noteOperandMismatch(state, error, syntax, left, right);
  // Either operand may be the variable with the optional type, so both are looked at.
  for (Id<SyntaxNode> side : {syntax.childA, syntax.childB}) forgetOptionalType(context, side);
  return invalidType;
}

}  // namespace rung
