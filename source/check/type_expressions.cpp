/*
 * Works out the type meant by a syntax node in a place where a type may stand. resolveTypeExpr
 * tries the written forms in turn, from references and names to calls and tuples, and falls back
 * to taking the type of a value. It calls itself for the types nested inside these forms, with a
 * mode that says which forms are allowed there. Problems are reported where they are found and
 * mostly yield invalidType, which later steps pass on without a second message. The result also
 * carries how a parameter of a foreign function is passed.
 */
#include "check/type_expressions.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/expressions.h"
#include "check/named_calls.h"
#include "check/plain_data.h"
#include "check/reference_declarations.h"
#include "check/scopes.h"
#include "check/type_names.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

TypeExprResult denoteType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  recordDenotedType(state, node, type);
  return {.type = type, .denotesType = true};
}

/// Types that are shared already need no "&".
void helpWithSharedType(CheckerState& state, Id<Diagnostic> error, Id<Type> type) {
  const CompilationContext& context = state.context;
  if (isCollectionType(context, type) || typeKindOf(context, type) == TypeKind::Interface) {
    addCheckHelp(state, error,
                 joinTexts(typeName(context, type), " is shared by itself; write it without '&'"));
  }
}

/// &Name as a type.
TypeExprResult resolveReferenceType(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> operand = nodeChildA(context, node);
  if (isAnyReferenceName(state, operand)) {
    // The type is found by name, kind and core module together, not by a lookup in scope, so a
    // declaration of the same name in another module cannot take its place.
    for (Id<Declaration> id : context.declarations.ids()) {
      const Declaration& row = context.declarations[id];
      if (row.name == anyReferenceName && row.kind == DeclarationKind::Interface &&
          isCoreModule(context, row.module)) {
        return denoteType(state, node, declarationValueType(context, id));
      }
    }
    reportCheckError(state, nodeLocation(context, node), "the library has no type &Any");
    return denoteType(state, node, invalidType);
  }
  Id<Type> type = resolveTypeName(state, operand);
  if (!type) return denoteType(state, node, invalidType);
  // Both nodes get a type: the operand its record, and the whole expression the reference to it.
  recordDenotedType(state, operand, type);
  return denoteType(state, node, requireReferenceType(state, node, type, "'&'"));
}

/// The forms whose callee is a word: shared(T), out(T), inout(T), pointer(T), outcome(T). No type
/// in the result: the call is none of them.
TypeExprResult resolveTypeCall(CheckerState& state, Id<SyntaxNode> call, TypeMode mode) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> callee = nodeChildA(context, call);
  std::span<const Id<SyntaxNode>> arguments = childList(context.tree, call);
  if (nodeKind(context, callee) != NodeKind::NameExpr || arguments.size() != 1 ||
      !context.tree.nodes[arguments[0]].text.empty()) {
    return {};
  }
  Text word = context.tree.nodes[callee].text;
  Id<SyntaxNode> inner = nodeChildA(context, arguments[0]);
  bool isOutput = word == outputWord || word == inputOutputWord;
  bool isPointer = word == pointerWord;
  bool isOutcome = word == outcomeWord;
  bool isShared = word == sharedWord;
  // A name the program declares itself wins over the word: with a function called shared in scope,
  // shared(x) is an ordinary call.
  if ((!isOutput && !isPointer && !isOutcome && !isShared) || lookupName(state, word)) return {};
  SourceLocation location = nodeLocation(context, call);

  if (isShared) {
    // Here a value as argument means that this is no type form, and the caller goes on to check
    // the call as a value. The words below insist on a type instead.
    if (!isTypeExpr(state, inner)) return {};
    Id<Type> type = resolveTypeExpr(state, inner, TypeMode::Other).type;
    return denoteType(state, call, sharedCellType(state, type, location));
  }
  std::string_view example = isOutcome ? "T" : isPointer ? "Struct" : "i32";
  if (!requireTypeExpression(state, inner, joinTexts(word, "(...)"),
                             joinTexts(word, '(', example, ')'))) {
    return denoteType(state, call, invalidType);
  }
  if (isOutcome) {
    // The misplaced form is reported, but its type is still built, so checking continues with what
    // was written. The inner type is resolved as Other, so outcome(outcome(T)) is reported too.
    if (mode != TypeMode::Result) {
      reportCheckError(state, location, "outcome(T) is only allowed as the result of a function");
    }
    Id<Type> type = resolveTypeExpr(state, inner, TypeMode::Other).type;
    return denoteType(state, call,
                      internType(context.types, {.kind = TypeKind::Outcome, .first = type}));
  }
  if (mode != TypeMode::ForeignParameter) {
    reportCheckError(state, location,
                     joinTexts(word, "(T) is only allowed for parameters of foreign functions"));
  }
  // The inner mode is Parameter, not ForeignParameter, so these forms do not nest: out(pointer(T))
  // is reported at the inner call.
  TypeExprResult result = resolveTypeExpr(state, inner, TypeMode::Parameter);
  copyNodeFacts(state, call, inner);
  recordDenotedType(state, call, result.type);
  if (isPointer) {
    result.denotesType = true;
    result.isPointer = true;
  } else {
    result.isOutput = true;
    // An inout sets this for every type, an out only for a list. So out(i32) leaves it false.
    result.takesArgument =
        word == inputOutputWord || typeKindOf(context, result.type) == TypeKind::List;
  }
  return result;
}

TypeExprResult resolveTupleType(CheckerState& state, Id<SyntaxNode> node, TypeMode mode) {
  CompilationContext& context = state.context;
  // Only the result mode reaches the elements, which allows an outcome inside a tuple that a
  // function returns. For a tuple parameter of a foreign function the elements get Other, so
  // out(T) inside it is reported.
  TypeMode elementMode = mode == TypeMode::Result ? TypeMode::Result : TypeMode::Other;
  std::vector<Id<Type>> elements;
  TypeExprResult result;
  bool isValid = true;
  for (Id<SyntaxNode> element : childList(context.tree, node)) {
    TypeExprResult part = resolveTypeExpr(state, element, elementMode);
    // The loop goes on after an invalid element, so the remaining ones are still resolved and can
    // report their own errors. One invalid element makes the whole tuple invalid.
    isValid &= !isInvalidType(context, part.type);
    // A single element that denotes a type is enough to make the tuple denote one. With values
    // alone, as in (1, 2), it stays a value whose type is used.
    result.denotesType |= part.denotesType;
    elements.push_back(part.type);
  }
  result.type = isValid ? internTupleType(context, elements) : invalidType;
  if (result.denotesType) recordDenotedType(state, node, result.type);
  setNodeType(state, node, result.type);
  return result;
}

/// A value where a type may stand gives its type.
TypeExprResult resolveValueType(CheckerState& state, Id<SyntaxNode> node) {
  Id<Type> type = checkExpression(state, node);
  // An empty type is different from invalidType: it means that the expression has no type yet
  // because it leads back to itself, which is reported below.
  if (type) return {.type = requireStorableType(state, node, type)};
  reportCheckError(state, nodeLocation(state.context, node),
                   "the type of this value depends on the field itself");
  return {.type = invalidType};
}

}  // namespace

TypeExprResult resolveTypeExpr(CheckerState& state, Id<SyntaxNode> node, TypeMode mode) {
  CompilationContext& context = state.context;
  setCurrentFileFromNode(state, node);
  const SyntaxNode& syntax = context.tree.nodes[node];
  // The second test matters because '&' also stands in front of values. Such an expression
  // continues to the end and is checked as a value.
  if (syntax.kind == NodeKind::UnaryExpr && syntax.operation == TokenKind::Ampersand &&
      isTypeExpr(state, node)) {
    return resolveReferenceType(state, node);
  }
  if (syntax.kind == NodeKind::ParallelExpr && isTypeExpr(state, node)) {
    Id<Type> type = resolveTypeOperand(state, syntax.childA);
    type = type ? requireReferenceType(state, node, type, "'parallel'") : invalidType;
    // Only a valid reference is wrapped, so a failed operand stays invalidType instead of becoming
    // a parallel object of it.
    if (type != invalidType) type = internParallelObjectType(context, type);
    return denoteType(state, node, type);
  }
  if (Id<Type> type = resolveTypeName(state, node)) {
    const Type& row = context.types[type];
    // A bare name that already resolves to a reference belongs to a record that may not be used by
    // value, so the missing '&' is reported.
    if (row.kind == TypeKind::Reference && context.declarations[row.declaration].node) {
      Text name = context.declarations[row.declaration].name;
      Id<Diagnostic> error =
          reportCheckError(state, syntax.location,
                           joinTexts(name, " is used through references, because ",
                                     referenceReasonText(state, row.declaration)));
      addCheckNote(state, error,
                   mode == TypeMode::Local
                       ? joinTexts("write &", name, "(...), which makes an object")
                       : joinTexts("write &", name));
      // A local gives up here, since its advice is to make an object. The other modes carry on
      // with the reference type, which is what the name with '&' would have given.
      if (mode == TypeMode::Local) return denoteType(state, node, invalidType);
    }
    return denoteType(state, node, type);
  }
  if (syntax.kind == NodeKind::CallExpr) {
    TypeExprResult result = resolveTypeCall(state, node, mode);
    // An empty type means that the call is none of the type forms, so it drops through and is
    // checked as a value.
    if (result.type) return result;
  }
  if (syntax.kind == NodeKind::TupleExpr) return resolveTupleType(state, node, mode);
  return resolveValueType(state, node);
}

Id<Type> requireReferenceType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type,
                              std::string_view form) {
  CompilationContext& context = state.context;
  // Passed on silently, because whatever made the type invalid is not this function's to report
  // again.
  if (isInvalidType(context, type)) return invalidType;
  if (isValueRecordType(context, type)) return referenceTypeOf(context, type);
  const Type& row = context.types[type];
  // A reference to a record is returned unchanged, so '&' before a record that is used only
  // through references does not build a reference to a reference.
  if (row.kind == TypeKind::Reference &&
      isRecordKind(declarationKindOf(context, row.declaration))) {
    return type;
  }
  Id<Diagnostic> error =
      reportCheckError(state, nodeLocation(context, node),
                       joinTexts(form, " needs a record, not ", typeName(context, type)));
  helpWithSharedType(state, error, type);
  return invalidType;
}

Id<Type> optionalResultType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  // Refused before the type is built: with T already nullable, wrapping it again would leave two
  // kinds of null that cannot be told apart.
  if (typeKindOf(state.context, type) == TypeKind::Nullable) {
    reportCheckError(state, nodeLocation(state.context, node),
                     "the result would be null(null(T)), and nullable values do not nest");
    return invalidType;
  }
  return internType(state.context.types, {.kind = TypeKind::Nullable, .first = type});
}

}  // namespace rung
