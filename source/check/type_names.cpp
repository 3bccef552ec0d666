/*
 * Tells whether an expression stands for a type and finds that type. Two paths run side by side:
 * isTypeExpr answers yes or no from the written form, calling itself for the parts of lists, maps
 * and tuples, while resolveTypeName and resolveTypeOperand look a name up and return its type.
 * Both let a local variable hide a type of the same name and give names inside a foreign block a
 * meaning of their own, so a change to the lookup in one needs the same change in the other.
 */
#include "check/type_names.h"

#include "check/checker_services.h"
#include "check/expressions.h"
#include "check/local_declarations.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "check/type_expressions.h"
#include "model/language_words.h"

namespace rung {
namespace {

/// The foreign block around the code being checked, or none.
Id<Declaration> enclosingBlock(const CheckerState& state) {
  const Table<Declaration>& declarations = state.context.declarations;
  // The walk begins at the declaration being checked itself, so a block also encloses itself.
  // Running out of parents leaves an empty id, which is the answer "none".
  Id<Declaration> at = state.position.lookupDeclaration;
  while (at && declarations[at].kind != DeclarationKind::ForeignBlock) at = declarations[at].parent;
  return at;
}

/// "Name" in "Block.Name", when the first is a foreign block.
Id<Declaration> findInNamedBlock(CheckerState& state, const SyntaxNode& access) {
  if (!isNonLocalName(state, access.childA)) return {};
  Id<Declaration> block = lookupModuleName(state, nodeOf(state, access.childA).text);
  if (!block || state.context.declarations[block].kind != DeclarationKind::ForeignBlock) return {};
  return findNestedDeclaration(state.context, block, access.text);
}

// Built-in types are not excluded here. Both uses in isTypeExpr ask only after the same node has
// turned out to be no type, which rules them out.
bool isUndeclaredName(CheckerState& state, Id<SyntaxNode> node) {
  if (!isNonLocalName(state, node)) return false;
  Text name = nodeOf(state, node).text;
  return classifyModuleName(state, name) == NameScope::None &&
         !state.context.builtinNames.functions.contains(name);
}

Id<Type> typeOfDeclaration(CheckerState& state, Id<SyntaxNode> node, Id<Declaration> declaration) {
  factsOf(state, node).declaration = declaration;
  return namedDeclarationType(state, declaration, nodeOf(state, node).location);
}

// The first meaning found wins: local variable, registration word, built-in type, declaration in
// the enclosing foreign block, module declaration. A local ends the search with no type. If a
// block and the module both declare Handle, plain Handle inside the block is the block's own.
Id<Type> resolvePlainName(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  Text name = nodeOf(state, node).text;
  if (lookupName(state, name)) return {};
  if (name == registrationWord) return registrationType;
  if (const TypeKind* kind = context.builtinNames.types.find(name)) {
    // An error here does not stop the lookup; the type is returned all the same.
    checkPointerSizedTypeUse(state, builtinType(*kind), node);
    return builtinType(*kind);
  }
  if (Id<Declaration> block = enclosingBlock(state)) {
    if (Id<Declaration> nested = findNestedDeclaration(context, block, name))
      return typeOfDeclaration(state, node, nested);
  }
  Id<Declaration> declaration = lookupModuleName(state, name);
  return declaration ? typeOfDeclaration(state, node, declaration) : Id<Type>{};
}

}  // namespace

Id<Type> resolveTypeName(CheckerState& state, Id<SyntaxNode> node) {
  setCurrentFileFromNode(state, node);
  const SyntaxNode& row = nodeOf(state, node);
  if (row.kind == NodeKind::NameExpr) return resolvePlainName(state, node);
  if (row.kind != NodeKind::MemberExpr) return {};
  if (Id<Declaration> nested = findInNamedBlock(state, row))
    return typeOfDeclaration(state, node, nested);
  QualifiedName named = resolveQualifiedName(state, node);
  // The invalid type, not none: callers such as checkWeakForm take none as a reason to report an
  // error of their own.
  if (named.reported) return invalidType;
  return named.declaration ? typeOfDeclaration(state, node, named.declaration) : Id<Type>{};
}

// Other forms give none: for [int] resolveTypeName sees a list node and finds nothing.
Id<Type> resolveTypeOperand(CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  if (row.kind == NodeKind::UnaryExpr && row.operation == TokenKind::Ampersand)
    return resolveTypeExpr(state, node, TypeMode::Other).type;
  Id<Type> type = resolveTypeName(state, node);
  // A node without a type stays unmarked, because the caller may go on to check it as a value.
  if (type) recordDenotedType(state, node, type);
  return type;
}

bool requireTypeExpression(CheckerState& state, Id<SyntaxNode> node, std::string_view subject,
                           std::string_view hint) {
  // This judges the form only. Resolving the type afterwards can still fail.
  if (isTypeExpr(state, node)) return true;
  // What is wrong with the value itself says more than that it is no type.
  if (isInvalid(state, checkExpression(state, node))) return false;
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, node).location, joinTexts(subject, " needs a type"));
  addCheckNote(state, error, joinTexts("write ", hint));
  return false;
}

void checkPointerSizedTypeUse(CheckerState& state, Id<Type> type, Id<SyntaxNode> node) {
  // Types of other kinds pass silently, so callers need not test before they call.
  if (!isPointerSizedType(state.context, type) || enclosingBlock(state)) return;
  Id<Diagnostic> error = reportCheckError(
      state, nodeOf(state, node).location,
      joinTexts(typeName(state.context, type), " is allowed only inside a foreign block"));
  addCheckNote(state, error, "programs use int, which converts by itself");
}

bool isTypeExpr(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  const SyntaxNode& row = nodeOf(state, node);
  // No nodes give true, which is also the answer for a tuple without elements.
  const auto areTypes = [&](std::span<const Id<SyntaxNode>> nodes) {
    for (Id<SyntaxNode> element : nodes)
      if (!isTypeExpr(state, element)) return false;
    return true;
  };
  // Narrower than isTypeExpr: '&', '@' and parallel take a name or a member access, so &[int] is
  // not written like a type.
  const auto isTypeName = [&](Id<SyntaxNode> operand) {
    NodeKind kind = nodeOf(state, operand).kind;
    return (kind == NodeKind::NameExpr || kind == NodeKind::MemberExpr) &&
           isTypeExpr(state, operand);
  };
  // The comma tells a value from a type: [int] is a type, [int,] is not.
  bool trailingComma = hasNodeFlag(row, NodeFlag::TrailingComma);
  switch (row.kind) {
    case NodeKind::NameExpr: {
      if (lookupName(state, row.text)) return false;
      if (row.text == registrationWord || context.builtinNames.types.contains(row.text) ||
          classifyModuleName(state, row.text) == NameScope::Declaration)
        return true;
      Id<Declaration> block = enclosingBlock(state);
      return block && findNestedDeclaration(context, block, row.text);
    }
    case NodeKind::MemberExpr: {
      if (findInNamedBlock(state, row)) return true;
      QualifiedName named = resolveQualifiedName(state, node);
      // A name whose error is already out counts as a type, which keeps requireTypeExpression from
      // adding a second error.
      return named.declaration || named.reported;
    }
    case NodeKind::CallExpr: {
      std::span<const Id<SyntaxNode>> arguments = childList(context.tree, node);
      if (arguments.size() != 1 || !nodeOf(state, arguments[0]).text.empty()) return false;
      const SyntaxNode& callee = nodeOf(state, row.childA);
      // null has a node kind of its own, but the other three words are plain names and count only
      // when they pass isNonLocalName.
      bool isForm =
          callee.kind == NodeKind::NullExpr ||
          (isNonLocalName(state, row.childA) &&
           (callee.text == poolWord || callee.text == channelWord || callee.text == sharedWord));
      // The argument row only wraps the expression, which hangs below it as childA.
      return isForm && isTypeExpr(state, nodeOf(state, arguments[0]).childA);
    }
    case NodeKind::UnaryExpr:
      // This name need not be declared anywhere, so isTypeName could miss it.
      if (row.operation == TokenKind::Ampersand && isAnyReferenceName(state, row.childA))
        return true;
      return (row.operation == TokenKind::Ampersand || row.operation == TokenKind::At) &&
             isTypeName(row.childA);
    case NodeKind::ListExpr: {
      std::span<const Id<SyntaxNode>> elements = childList(context.tree, node);
      return elements.size() == 1 && !trailingComma && isTypeExpr(state, elements[0]);
    }
    case NodeKind::MapExpr: {
      if (childList(context.tree, node).size() != 1 || trailingComma) return false;
      Id<SyntaxNode> key = childList(context.tree, node)[0];
      // A map from int to an undeclared Foo is a type, and so is one from Foo to int. With two
      // undeclared names it remains a value.
      Id<SyntaxNode> value = secondChildList(context.tree, node)[0];
      // Beside a type, a name that nobody declares was meant as one.
      return isTypeExpr(state, key) ? isTypeExpr(state, value) || isUndeclaredName(state, value)
                                    : isTypeExpr(state, value) && isUndeclaredName(state, key);
    }
    case NodeKind::RepeatExpr: {
      std::span<const Id<SyntaxNode>> elements = childList(context.tree, node);
      return elements.size() == 1 && isTypeExpr(state, elements[0]);
    }
    case NodeKind::TupleExpr: return areTypes(childList(context.tree, node));
    case NodeKind::ParallelExpr: return isTypeName(row.childA);
    default: return false;
  }
}

// A module declaration with this name takes precedence and is then handled like any other name.
// The caller must have seen the '&' itself.
bool isAnyReferenceName(CheckerState& state, Id<SyntaxNode> node) {
  if (!isNonLocalName(state, node)) return false;
  Text name = nodeOf(state, node).text;
  return name == anyReferenceName && classifyModuleName(state, name) != NameScope::Declaration;
}

bool isModuleEntityExpr(CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  const auto kindOfName = [&](Text name) {
    // Call this only once classifyModuleName has answered Declaration; otherwise the lookup may
    // have no declaration to index the table with.
    return state.context.declarations[lookupModuleName(state, name)].kind;
  };
  switch (row.kind) {
    case NodeKind::TupleExpr:
      // One such element is enough, whereas a tuple type needs all its elements to be types.
      for (Id<SyntaxNode> element : childList(state.context.tree, node))
        if (isModuleEntityExpr(state, element)) return true;
      return false;
    case NodeKind::CallExpr:
      return isNonLocalName(state, row.childA) && nodeOf(state, row.childA).text == outcomeWord;
    case NodeKind::MemberExpr: {
      // Only the leftmost name decides: for a.b.c that is a. With an enumeration as the root the
      // answer is false, since Color.Red is a value.
      Id<SyntaxNode> root = row.childA;
      while (isKind(state, root, NodeKind::MemberExpr)) root = nodeOf(state, root).childA;
      if (!isNonLocalName(state, root)) return false;
      Text name = nodeOf(state, root).text;
      NameScope scope = classifyModuleName(state, name);
      return scope == NameScope::ModuleAlias ||
             (scope == NameScope::Declaration && kindOfName(name) == DeclarationKind::ForeignBlock);
    }
    case NodeKind::NameExpr: {
      if (lookupName(state, row.text)) return false;
      switch (classifyModuleName(state, row.text)) {
        case NameScope::None: return row.text == registrationWord;
        case NameScope::ModuleAlias: return false;
        case NameScope::Declaration: {
          DeclarationKind kind = kindOfName(row.text);
          // These three kinds are turned down when they stand alone, as is a module alias, though
          // an alias or a foreign block does count as the root of a member access.
          return kind != DeclarationKind::Enumeration && kind != DeclarationKind::ForeignBlock &&
                 kind != DeclarationKind::PublicBlock;
        }
      }
      return false;
    }
    default: return false;
  }
}

}  // namespace rung
