/*
 * Checks calls whose callee is a plain name and gives the type of the result, or invalidType once
 * an error is reported. The name is tried in a fixed order: built-in functions, built-in types as
 * conversions, the words for pools, channels and shared cells, words that are types alone, foreign
 * blocks around the code, then the names of the module and file. The first match decides, so a
 * built-in hides a declaration of the same name. The checks for the three words write a
 * NodeResolution on the call node, and do so after the operands have passed.
 */
#include "check/named_calls.h"

#include "check/arguments.h"
#include "check/builtin_functions.h"
#include "check/call_expressions.h"
#include "check/checker_services.h"
#include "check/construction_calls.h"
#include "check/conversion_calls.h"
#include "check/expressions.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/type_expressions.h"
#include "check/type_names.h"
#include "model/language_words.h"

namespace rung {
namespace {

/// The nested declaration of that name in the foreign blocks around the code being checked.
Id<Declaration> findInEnclosingBlocks(const CheckerState& state, Text name) {
  // The walk goes from the innermost declaration outward, so the nearest block that has the name
  // wins. Other kinds of declaration are stepped over without ending the walk.
  const Table<Declaration>& declarations = state.context.declarations;
  for (Id<Declaration> at = state.position.lookupDeclaration; at; at = declarations[at].parent) {
    if (declarations[at].kind != DeclarationKind::ForeignBlock) continue;
    if (Id<Declaration> nested = findNestedDeclaration(state.context, at, name)) return nested;
  }
  return {};
}

// The operand has to be a type expression that names a record. requireReferenceType then turns it
// into the reference type that the pool type is built over, so the element type of the result is
// not the bare type that was written.
Id<Type> checkPoolCall(CheckerState& state, Id<SyntaxNode> call) {
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  if (arguments.size() != 1) {
    reportCheckError(state, nodeOf(state, call).location,
                     "pool(...) takes the name of one record: pool(Name)");
    return invalidType;
  }
  Id<SyntaxNode> operand = nodeOf(state, arguments[0]).childA;
  if (!requireTypeExpression(state, operand, "pool(...)", "pool(Name)")) return invalidType;
  Id<Type> type = resolveTypeOperand(state, operand);
  if (!type) {
    reportCheckError(state, nodeOf(state, operand).location, "a pool holds objects of one record");
    return invalidType;
  }
  type = requireReferenceType(state, call, type, "pool(...)");
  if (isInvalid(state, type)) return invalidType;
  setNodeResolution(state, call, NodeResolution::NewPool);
  return typeOver(state, TypeKind::Pool, type);
}

Id<Type> checkChannelCall(CheckerState& state, Id<SyntaxNode> call) {
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  bool accepted = arguments.size() == 1 || arguments.size() == 2;
  // The count alone is not enough: one argument node with text of its own makes the whole call
  // wrong, even with one or two arguments.
  for (Id<SyntaxNode> argument : arguments) accepted &= nodeOf(state, argument).text.empty();
  if (!accepted) {
    Id<Diagnostic> error = reportCheckError(state, nodeOf(state, call).location,
                                            "channel(...) takes a type and a capacity");
    addCheckNote(state, error, "channel(int) or channel(int, 8)");
    // The values are still checked after the error, so that mistakes inside them are reported in
    // the same run. Type expressions are left out, since a type is no value and would give a
    // second error.
    for (Id<SyntaxNode> argument : arguments) {
      Id<SyntaxNode> value = nodeOf(state, argument).childA;
      if (!isTypeExpr(state, value)) checkExpression(state, value);
    }
    return invalidType;
  }
  Id<SyntaxNode> operand = nodeOf(state, arguments[0]).childA;
  bool hasType = requireTypeExpression(state, operand, "channel(...)", "channel(int)");
  // A bad type does not end the check here. The capacity is checked first, so a call with two
  // mistakes reports both, and the test for an invalid type comes after that.
  Id<Type> type = hasType ? resolveTypeExpr(state, operand, TypeMode::Result).type : invalidType;
  if (arguments.size() == 2)
    checkExpressionAs(state, nodeOf(state, arguments[1]).childA, intType, "the capacity");
  if (isInvalid(state, type)) return invalidType;
  setNodeResolution(state, call, NodeResolution::NewChannel);
  return typeOver(state, TypeKind::Channel, type);
}

Id<Type> checkSharedCall(CheckerState& state, Id<SyntaxNode> call) {
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  if (arguments.size() != 1 || !nodeOf(state, arguments[0]).text.empty()) {
    Id<Diagnostic> error =
        reportCheckError(state, nodeOf(state, call).location, "shared(...) takes one value");
    addCheckNote(state, error, "shared([2, 3, 5])");
    checkArgumentValues(state, call);
    return invalidType;
  }
  Id<SyntaxNode> value = nodeOf(state, arguments[0]).childA;
  // The three steps build on each other: the value gets its type, the type must be storable, and
  // sharedCellType wraps it or refuses it. An invalid type passes through that last step without
  // another report.
  Id<Type> type = requireStorableType(state, value, checkExpression(state, value));
  type = sharedCellType(state, type, nodeOf(state, value).location);
  if (!isInvalid(state, type)) setNodeResolution(state, call, NodeResolution::NewSharedCell);
  return type;
}

/// Words that are written like functions in types only, and what to write instead.
std::string_view adviceForTypeWord(Text name) {
  // An empty result means that the name is none of these words, and checkNamedCall then goes on
  // with its search. The words for string and bool get here because the conversion branch of
  // checkNamedCall leaves out those two kinds.
  if (name == stringWord) return "write to_text(value)";
  if (name == boolWord) return "write a comparison, such as value != 0";
  if (name == outcomeWord) return "it is the result type of a function; make one with success(...)";
  if (name == registrationWord) return "it is the result type of foreign functions";
  if (name == outputWord || name == inputOutputWord || name == pointerWord)
    return "it stands in the parameters of foreign functions";
  return {};
}

}  // namespace

Id<Type> checkNamedCall(CheckerState& state, Id<SyntaxNode> call, Id<Type> expected) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> callee = nodeOf(state, call).childA;
  Text name = nodeOf(state, callee).text;
  if (const Builtin* builtin = context.builtinNames.functions.find(name))
    return checkBuiltinFunctionCall(state, call, *builtin, expected);
  const TypeKind* kind = context.builtinNames.types.find(name);
  // Bool and String are built-in types without a conversion call. They fall through to the advice
  // below with kind still set.
  if (kind && *kind != TypeKind::Bool && *kind != TypeKind::String) {
    checkPointerSizedTypeUse(state, builtinType(*kind), call);
    return checkBuiltinConversionCall(state, call, builtinType(*kind));
  }
  if (name == poolWord) return checkPoolCall(state, call);
  if (name == channelWord) return checkChannelCall(state, call);
  if (name == sharedWord) return checkSharedCall(state, call);
  std::string_view advice = adviceForTypeWord(name);
  if (!advice.empty()) {
    Id<Diagnostic> error = reportCheckError(state, nodeOf(state, call).location,
                                            joinTexts("'", name, "' is a type and makes no value"));
    addCheckNote(state, error, advice);
    // A kind that is still set here is Bool or String, as the others have returned above. Those
    // calls look like conversions of a value, so their arguments are checked as values; the other
    // words can have types between the parentheses.
    if (kind) checkArgumentValues(state, call);
    return invalidType;
  }
  // Foreign blocks come before module names, so a nested declaration hides one of the same name in
  // the module.
  if (Id<Declaration> nested = findInEnclosingBlocks(state, name))
    return checkConstructorCall(state, call, nested);
  if (classifyModuleName(state, name) == NameScope::Declaration)
    return checkConstructorCall(state, call, lookupModuleName(state, name));

  // The last argument says that the name is called, which changes the advice: no enumeration
  // members are offered, but methods of built-in values are.
  reportUndeclaredName(state, nodeOf(state, callee).location, name, true);
  checkArgumentValues(state, call);
  return invalidType;
}

Id<Type> sharedCellType(CheckerState& state, Id<Type> type, SourceLocation location) {
  CompilationContext& context = state.context;
  // An invalid type already has its error, so it is handed on silently.
  if (isInvalid(state, type)) return invalidType;
  if (isTransferableType(context, type, false, false)) return internSharedCellType(context, type);
  // The message names the part that stands in the way when there is one, and the whole type
  // otherwise.
  std::string part = untransferablePart(context, type);
  Id<Diagnostic> error = reportCheckError(state, location,
                                          joinTexts(part.empty() ? typeName(context, type) : part,
                                                    " cannot be shared between threads"));
  addCheckNote(state, error, transferNote);
  return invalidType;
}

}  // namespace rung
