/*
 * Checks array literals that state their length, such as "[u8; 4]" or "[0; 4]", and returns their
 * type. The length is settled first, because it is part of the type. Then a type standing alone as
 * the element is recorded as its empty value, while other elements are checked against the element
 * type that the context expects. A bad length is replaced by 1, so that the elements are still
 * checked.
 */
#include "check/array_literals.h"

#include "check/checker_services.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/extension_members.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/type_expressions.h"
#include "check/type_names.h"

namespace rung {
namespace {

// This is 16777216, the number that the error message spells out, so the two must change together.
constexpr int64_t maximumArrayLength = 0x1000000;

int64_t checkLength(CheckerState& state, Id<SyntaxNode> node) {
  checkExpression(state, node, intType);
  // An invalid type gets no second message about constants.
  if (isInvalid(state, typeOf(state, node))) return 1;
  ConstantValue length = foldConstant(state.context, node);
  SourceLocation location = nodeOf(state, node).location;
  if (length.tag != ConstantTag::Integer) {
    Id<Diagnostic> error =
        reportCheckError(state, location, "the length of an array must be a constant whole number");
    addConstantNote(state, error, node, intType);
    addCheckNote(state, error, "a list has any length");
    return 1;
  }
  if (length.value >= 1 && length.value <= maximumArrayLength) return length.value;
  reportCheckError(state, location, "an array has 1 to 16777216 elements");
  return 1;
}

// Only the tag depends on the type, and the value itself keeps its defaults. Types that match no
// test, such as handles, stay with the integer tag.
ConstantValue defaultValueOf(const CheckerState& state, Id<Type> type) {
  ConstantValue value{.tag = ConstantTag::Integer, .type = type};
  if (isFloatType(state.context, type)) value.tag = ConstantTag::Float;
  if (type == boolType) value.tag = ConstantTag::Bool;
  if (type == charType) value.tag = ConstantTag::Character;
  if (type == stringType) value.tag = ConstantTag::String;
  return value;
}

/// The type in "[u8; 4]", which stands for its empty value. Handles have no other value that could
/// stand in a foreign struct.
Id<Type> elementTypeAlone(CheckerState& state, Id<SyntaxNode> element) {
  const CompilationContext& context = state.context;
  if (declarationKindOf(context, state.position.lookupDeclaration) ==
          DeclarationKind::ForeignStruct &&
      isTypeExpr(state, element)) {
    return resolveTypeExpr(state, element, TypeMode::Other).type;
  }
  // Outside foreign structs only the name of a built-in type counts. A local name that is spelled
  // the same is an ordinary value.
  if (!isNonLocalName(state, element)) return {};
  const TypeKind* kind = context.builtinNames.types.find(nodeOf(state, element).text);
  if (kind == nullptr) return {};
  checkPointerSizedTypeUse(state, builtinType(*kind), element);
  return builtinType(*kind);
}

}  // namespace

Id<Type> checkArrayRepeatLiteral(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  CompilationContext& context = state.context;
  std::span<const Id<SyntaxNode>> elements = childList(context.tree, node);
  int64_t length = checkLength(state, nodeOf(state, node).childB);
  const auto arrayOf = [&](Id<Type> element) {
    if (isInvalid(state, element)) return invalidType;
    return internType(context.types, {.kind = TypeKind::Array, .first = element, .count = length});
  };

  // In "[u8; 4]" the element becomes an integer constant of type u8, and the result is an array of
  // four u8. Two or more elements never take this path.
  if (Id<Type> type = elements.size() == 1 ? elementTypeAlone(state, elements[0]) : Id<Type>{}) {
    recordConstantValue(state, defaultValueOf(state, type), elements[0], type);
    setNodeType(state, elements[0], type);
    return arrayOf(type);
  }
  Id<Type> element =
      checkElements(state, elements, expectedElementType(state, expected, TypeKind::Array));
  // A single element is repeated to fill the array, so "[0; 4]" is accepted. Several must match
  // the length: "[1, 2; 4]" is reported, but its type still has the length 4.
  if (elements.size() > 1 && int64_t(elements.size()) != length)
    reportCheckError(
        state, nodeOf(state, node).location,
        joinTexts("the array has ", elements.size(), " elements, but the length ", length));
  return arrayOf(element);
}

}  // namespace rung
