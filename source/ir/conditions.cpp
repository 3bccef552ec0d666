/*
 * Turns conditions and comparisons of the syntax tree into IR, in two forms: control flow that
 * ends in a jump to a true or a false block, and a bool held in a local. The first form splits
 * `and`, `or`, `not` and short membership tests into branches; lowerConditionValue turns it back
 * into the second by joining both blocks. Everything works on `state.block`, the block being
 * filled, so after a condition is lowered the caller must set it before emitting more. Temporaries
 * made on the way are released back to a mark taken beforehand, so that neither target block
 * inherits them.
 */
#include "ir/conditions.h"

#include "ir/analysis_state.h"
#include "ir/builtin_calls.h"
#include "ir/calls.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/places.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The limit is inclusive: a literal of 16 elements is still compared one by one, one of 17 goes
// through the container operation in lowerMembershipValue.
constexpr size_t maximumComparedElements = 16;

/// Whether a membership test is a few comparisons with the elements of a list literal.
bool isMembershipOfFew(const LoweringState& state, Id<SyntaxNode> node) {
  // The literal must be free of side effects because the comparisons stop at the first match and
  // the remaining elements are then not evaluated. The element type is limited to kinds that one
  // emitted Equal can decide. The kind of the node is tested first, since only for a list literal
  // are the children read as its elements.
  Id<SyntaxNode> list = syntaxOf(state, node).childB;
  if (syntaxOf(state, list).kind != NodeKind::ListExpr ||
      infoOf(state, list).resolution == NodeResolution::NewList) {
    return false;
  }
  std::span<const Id<SyntaxNode>> elements = childList(state.context.tree, list);
  Id<Type> type = state.context.types[infoOf(state, list).type].first;
  TypeKind kind = kindOf(state, type);
  return elements.size() <= maximumComparedElements && allSideEffectFree(state, elements) &&
         (isIntegerType(state.context, type) || kind == TypeKind::Char || kind == TypeKind::Bool ||
          kind == TypeKind::String);
}

// Emits a chain of equality tests. For `x in [3, 5]`, x is evaluated once, then compared with 3; a
// match goes to `found`, otherwise a new block compares with 5, and the last `next` block means no
// match. With no elements, x is still evaluated and control goes to falseBlock. A caller gets `not
// in` by swapping the two targets.
void lowerMembershipOfFew(LoweringState& state, Id<SyntaxNode> node, int32_t trueBlock,
                          int32_t falseBlock) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  Id<Type> type = state.context.types[infoOf(state, syntax.childB).type].first;
  int32_t mark = statementMark(state);
  IrValue needle = lowerExpressionAs(state, syntax.childA, type);
  int32_t found = newBlock(state);
  for (Id<SyntaxNode> element : childList(state.context.tree, syntax.childB)) {
    IrValue value = lowerExpressionAs(state, element, type);
    Id<IrLocal> isEqual =
        emitCompare(state, IrOperator::Equal, needle.local, value.local, location);
    // The element is released before the branch, so one release serves both the match and the next
    // comparison.
    releaseIfTemporary(state, value, location);
    int32_t next = newBlock(state);
    emitBranch(state, isEqual, found, next, location);
    state.block = next;
  }
  // Both ends of the chain must release the needle and the same statement temporaries, but only
  // one of them runs. Releasing also changes the list in the state, so the list is saved here and
  // put back for each end; otherwise the second end would find it already emptied and emit no
  // releases.
  std::vector<Id<IrLocal>> temporaries = state.statementTemporaries;
  for (auto [block, target] : {std::pair{state.block, falseBlock}, {found, trueBlock}}) {
    state.block = block;
    state.statementTemporaries = temporaries;
    releaseIfTemporary(state, needle, location);
    releaseTemporariesTo(state, mark, location);
    emitJump(state, target, location);
  }
}

// Tests a nullable or a weak reference and, when it holds a value, puts that value in the variable
// before entering trueBlock. The variable is assigned on that path alone, so code reached through
// falseBlock must not rely on it.
void lowerBindingCondition(LoweringState& state, Id<SyntaxNode> branch, int32_t trueBlock,
                           int32_t falseBlock) {
  SourceLocation location = syntaxOf(state, branch).location;
  Id<SyntaxNode> tested = syntaxOf(state, branch).childA;
  Id<Local> variable = infoOf(state, branch).local;
  Id<Type> testedType = infoOf(state, tested).type;
  int32_t mark = statementMark(state);
  IrValue nullable;
  // A weak reference is first turned into a nullable strong one, which is then tested and
  // unpacked. The test and the variable thus use the same reference, and the weak one is no longer
  // needed after the conversion.
  if (kindOf(state, testedType) == TypeKind::Weak) {
    IrValue weak = lowerExpression(state, tested, true);
    Id<Type> type = nullableType(state, state.context.types[testedType].first);
    nullable = temporary(
        emitOperation(state, BuiltinOperation::WeakToReference, type, {weak.local}, location));
    releaseIfTemporary(state, weak, location);
  } else {
    nullable = lowerExpressionValue(state, tested);
  }
  Id<IrLocal> hasValue = emitHasValue(state, nullable.local, location);
  // Released before the branch, so that the path to falseBlock, which goes straight to its target,
  // needs no cleanup of its own.
  releaseTemporariesTo(state, mark, location);
  int32_t present = newBlock(state);
  emitBranch(state, hasValue, present, falseBlock, location);
  state.block = present;
  // The reference of a temporary moves into the variable; an empty one holds nothing.
  Id<IrLocal> payload =
      emitPayload(state, nullable.local, state.context.locals[variable].type, location);
  // A borrowed nullable still belongs to its owner, so the variable needs a copy of its own.
  if (!nullable.isTemporary) payload = emitCopy(state, payload, location);
  assignVariable(state, variable, payload, true, location);
  emitJump(state, trueBlock, location);
}

bool isWeak(const LoweringState& state, Id<SyntaxNode> node) {
  return kindOf(state, infoOf(state, node).type) == TypeKind::Weak;
}

// The emitters below compute the positive answer, such as equal or contained; the negated
// operators are made by inverting it here.
Id<IrLocal> negateIf(LoweringState& state, bool isNegated, Id<IrLocal> condition,
                     SourceLocation location) {
  return isNegated ? emitLogicalNot(state, condition, location) : condition;
}

/// Whether a nullable holds a value, or whether it is null.
Id<IrLocal> emitNullTest(LoweringState& state, Id<SyntaxNode> node, bool testsNull,
                         SourceLocation location) {
  IrValue value = lowerExpression(state, node, true);
  Id<IrLocal> result;
  if (isWeak(state, node)) {
    // There is no has-value test for a weak reference here, so it is compared with an empty one.
    // That answers "is null" rather than "has a value", the opposite of the other branch, which is
    // why testsNull is flipped: for `w is null` it becomes false and the result is used as it is.
    Id<IrLocal> empty = emitZeroConstant(state, infoOf(state, node).type, location);
    result = emitOperation(state, BuiltinOperation::WeakEquals, boolType, {value.local, empty},
                           location);
    testsNull = !testsNull;
  } else {
    result = emitHasValue(state, value.local, location);
  }
  releaseIfTemporary(state, value, location);
  return negateIf(state, testsNull, result, location);
}

/// A weak reference against a weak reference, an object, or the address of a record.
Id<IrLocal> lowerWeakComparison(LoweringState& state, const SyntaxNode& syntax) {
  // The operations take the weak operand first, whichever side it was written on. If both sides
  // are weak, the left one takes this role and the other is compared by WeakEquals.
  Id<SyntaxNode> weakNode = isWeak(state, syntax.childA) ? syntax.childA : syntax.childB;
  Id<SyntaxNode> otherNode = weakNode == syntax.childA ? syntax.childB : syntax.childA;
  int32_t mark = statementMark(state);
  int32_t pins = pinMark(state);
  // Borrowing is allowed only when lowering the other operand has no side effects, since those
  // could replace the reference while it is still needed.
  IrValue weak = lowerExpression(state, weakNode, isSideEffectFree(state, otherNode));
  pinTemporary(state, weak);
  IrValue other;
  BuiltinOperation operation = BuiltinOperation::WeakIsReference;
  // A record stored inline has no reference to compare, so its address is passed instead. It is
  // borrowed, and the release below leaves it alone.
  if (isInlineStructOperand(state, otherNode)) {
    operation = BuiltinOperation::WeakIsValue;
    other = borrowed(addressOfValue(state, otherNode));
  } else {
    if (isWeak(state, otherNode)) operation = BuiltinOperation::WeakEquals;
    other = lowerExpression(state, otherNode, true);
  }
  unpinTemporariesTo(state, pins);
  Id<IrLocal> result =
      emitOperation(state, operation, boolType, {weak.local, other.local}, syntax.location);
  releaseIfTemporary(state, other, syntax.location);
  releaseIfTemporary(state, weak, syntax.location);
  // Comes after the comparison, because the address of a record may point into a temporary of this
  // statement.
  releaseTemporariesTo(state, mark, syntax.location);
  return result;
}

/// A record supplies == and <; the other operators are made from them.
Id<IrLocal> lowerRecordComparison(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  Id<Function> function = infoOf(state, node).function;
  Id<Parameter> parameter = state.context.functions[function].parameters.at(0);
  // With `<` alone, `a > b` becomes `b < a`, `a <= b` becomes `not (b < a)` and `a >= b` becomes
  // `not (a < b)`. For two records of which neither is less, `<=` and `>=` are therefore both
  // true. `!=` is the inverse of `==`.
  bool isNegated = syntax.operation == TokenKind::NotEqual ||
                   syntax.operation == TokenKind::LessEqual ||
                   syntax.operation == TokenKind::GreaterEqual;
  // Taken before either operand is lowered, so that emitFunctionCall releases everything made for
  // both of them.
  CallMarks marks = callMarks(state);
  IrArgument receiver;
  IrArgument argument;
  if (syntax.operation == TokenKind::LessEqual || syntax.operation == TokenKind::Greater) {
    // The operands change places in the call, but are evaluated from left to right all the same.
    argument = lowerArgument(state, syntax.childA, parameter);
    // The left operand is evaluated first but used only in the call, so its value must survive the
    // evaluation of the right one.
    argument.value = keepWhile(state, argument.value, {&syntax.childB, 1}, location);
    pinTemporary(state, argument.value);
    receiver.place = placeOfReceiver(state, syntax.childB);
  } else {
    // The receiver is passed by place, so side effects of the right operand could change the left
    // record before the call reads it. In that case a copy is taken first.
    receiver.place = isSideEffectFree(state, syntax.childB) ? placeOfReceiver(state, syntax.childA)
                                                            : placeOfCopy(state, syntax.childA);
    argument = lowerArgument(state, syntax.childB, parameter);
  }
  Id<IrLocal> result =
      emitFunctionCall(state, function, receiver, {argument}, marks, location).local;
  return negateIf(state, isNegated, result, location);
}

bool isEmptyText(const LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  return syntax.kind == NodeKind::StringExpr && syntax.text.view().empty();
}

/// Whether the expression is a text of one ASCII character.
bool isLetterText(const LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  // The size counts bytes, so a character encoded in several bytes does not qualify and is
  // searched for as a text.
  return syntax.kind == NodeKind::StringExpr && syntax.text.view().size() == 1;
}

/// What `in` looks for in the container.
IrValue lowerNeedle(LoweringState& state, const SyntaxNode& syntax, Id<Type> containerType) {
  // For a list or an array this is the element type, for a map the key type; the needle is
  // converted to it so that both sides of the comparison agree.
  if (kindOf(state, containerType) != TypeKind::String)
    return lowerExpressionAs(state, syntax.childA, state.context.types[containerType].first);
  // A needle in a string keeps its own type, character or text, and lowerMembershipValue picks the
  // operation by it. A literal such as `"a"` becomes a character constant, which selects the
  // search for a single character.
  if (!isLetterText(state, syntax.childA)) return lowerExpressionValue(state, syntax.childA);
  char letter = syntaxOf(state, syntax.childA).text.view()[0];
  return {emitIntConstant(state, builtinType(TypeKind::Char), letter, syntax.location)};
}

}  // namespace

void lowerCondition(LoweringState& state, Id<SyntaxNode> node, int32_t trueBlock,
                    int32_t falseBlock) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  switch (syntax.kind) {
    case NodeKind::AndExpr: {
      // The right operand gets its own block, reached only if the left one is true; a false left
      // operand jumps straight to falseBlock. For `or` the roles of the targets are reversed.
      int32_t next = newBlock(state);
      lowerCondition(state, syntax.childA, next, falseBlock);
      state.block = next;
      return lowerCondition(state, syntax.childB, trueBlock, falseBlock);
    }
    case NodeKind::OrExpr: {
      int32_t next = newBlock(state);
      lowerCondition(state, syntax.childA, trueBlock, next);
      state.block = next;
      return lowerCondition(state, syntax.childB, trueBlock, falseBlock);
    }
    // Negation costs no instruction: the operand is lowered with its targets exchanged.
    case NodeKind::NotExpr: return lowerCondition(state, syntax.childA, falseBlock, trueBlock);
    case NodeKind::BoolExpr:
      return emitJump(state, syntax.intValue == 1 ? trueBlock : falseBlock, syntax.location);
    case NodeKind::NotInExpr:
      // A break leads to the general path below, which computes the whole test as a bool and
      // branches on it.
      if (!isMembershipOfFew(state, node)) break;
      return lowerMembershipOfFew(state, node, falseBlock, trueBlock);
    case NodeKind::BinaryExpr:
      if (syntax.operation != TokenKind::InKeyword || !isMembershipOfFew(state, node)) break;
      return lowerMembershipOfFew(state, node, trueBlock, falseBlock);
    default: break;
  }
  int32_t mark = statementMark(state);
  IrValue value = lowerExpressionValue(state, node);
  // The branch needs only the bool, so the temporaries go before it and both targets start without
  // them.
  releaseTemporariesTo(state, mark, syntax.location);
  emitBranch(state, value.local, trueBlock, falseBlock, syntax.location);
}

void lowerIfCondition(LoweringState& state, Id<SyntaxNode> branch, int32_t trueBlock,
                      int32_t falseBlock) {
  const SyntaxNode& syntax = syntaxOf(state, branch);
  // The text of the branch is the name it binds; without one this is an ordinary condition.
  if (syntax.text.empty()) return lowerCondition(state, syntax.childA, trueBlock, falseBlock);
  lowerBindingCondition(state, branch, trueBlock, falseBlock);
}

Id<IrLocal> lowerConditionValue(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  // The local is created before the control flow splits, because both blocks assign it, 1 or 0,
  // and the join block reads it.
  Id<IrLocal> result = newLocal(state, boolType);
  int32_t trueBlock = newBlock(state);
  int32_t falseBlock = newBlock(state);
  int32_t join = newBlock(state);
  lowerCondition(state, node, trueBlock, falseBlock);
  for (auto [block, value] : {std::pair{trueBlock, 1}, {falseBlock, 0}}) {
    state.block = block;
    emitAssign(state, result, emitIntConstant(state, boolType, value, location), location);
    emitJump(state, join, location);
  }
  state.block = join;
  return result;
}

// The order of the cases matters. A comparison resolved to a function of a record comes first,
// then identity, then the short forms for empty texts and slices; what remains is one compare
// instruction.
Id<IrLocal> lowerComparison(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  if (infoOf(state, node).resolution == NodeResolution::FunctionCall) {
    return lowerRecordComparison(state, node);
  }
  Id<Type> leftType = infoOf(state, syntax.childA).type;
  Id<Type> rightType = infoOf(state, syntax.childB).type;
  if (isEquality(syntax.operation)) {
    // `==` and `!=` mean identity when both sides are references, when either is `null` or weak,
    // or when the left one is a plain reference. Ordering operators skip this.
    bool comparesObjects = (isAnyReferenceType(state.context, leftType) &&
                            isAnyReferenceType(state.context, rightType)) ||
                           syntaxOf(state, syntax.childA).kind == NodeKind::NullExpr ||
                           syntaxOf(state, syntax.childB).kind == NodeKind::NullExpr ||
                           isWeak(state, syntax.childA) || isWeak(state, syntax.childB) ||
                           kindOf(state, leftType) == TypeKind::Reference;
    if (comparesObjects) {
      return lowerIdentityComparison(state, node, syntax.operation == TokenKind::NotEqual);
    }
  }
  // Comparing with an empty literal on the right needs only the length: `s != ""` becomes length
  // != 0. The text can be released before the compare, since the length is a number of its own.
  if (isEquality(syntax.operation) && kindOf(state, leftType) == TypeKind::String &&
      isEmptyText(state, syntax.childB)) {
    IrValue text = lowerExpression(state, syntax.childA, true);
    Id<IrLocal> length =
        emitOperation(state, BuiltinOperation::StringLength, intType, {text.local}, location);
    Id<IrLocal> zero = emitIntConstant(state, intType, 0, location);
    releaseIfTemporary(state, text, location);
    return emitCompare(state, operatorOf(syntax.operation), length, zero, location);
  }
  if (isEquality(syntax.operation) && comparesSlice(state, syntax)) {
    return negateIf(state, syntax.operation == TokenKind::NotEqual,
                    lowerSliceComparison(state, syntax), location);
  }
  auto [left, right] = lowerOperands(state, syntax);
  Id<IrLocal> result =
      emitCompare(state, operatorOf(syntax.operation), left.local, right.local, location);
  releaseIfTemporary(state, right, location);
  releaseIfTemporary(state, left, location);
  return result;
}

Id<IrLocal> lowerIdentityComparison(LoweringState& state, Id<SyntaxNode> node, bool isNegated) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  if (syntaxOf(state, syntax.childB).kind == NodeKind::NullExpr) {
    // The second argument asks whether to test for null, so `a is null` passes true and `a is not
    // null` passes false.
    return emitNullTest(state, syntax.childA, !isNegated, location);
  }
  if (syntaxOf(state, syntax.childA).kind == NodeKind::NullExpr) {
    return emitNullTest(state, syntax.childB, !isNegated, location);
  }
  if (isWeak(state, syntax.childA) || isWeak(state, syntax.childB)) {
    return negateIf(state, isNegated, lowerWeakComparison(state, syntax), location);
  }
  Id<IrLocal> result = newLocal(state, boolType);
  // One inline record is enough to compare addresses on both sides. The temporaries are released
  // only after Same has used the addresses.
  if (isInlineStructOperand(state, syntax.childA) || isInlineStructOperand(state, syntax.childB)) {
    int32_t mark = statementMark(state);
    Id<IrLocal> left = addressOfValue(state, syntax.childA);
    Id<IrLocal> right = addressOfValue(state, syntax.childB);
    emitNode(state, IrNodeKind::Same, result, {left, right}, location);
    releaseTemporariesTo(state, mark, location);
  } else {
    int32_t mark = pinMark(state);
    IrValue left = lowerExpressionValue(state, syntax.childA);
    // The left value stays pinned while the right operand is lowered, and is unpinned before the
    // comparison and its release.
    pinTemporary(state, left);
    IrValue right = lowerExpressionValue(state, syntax.childB);
    unpinTemporariesTo(state, mark);
    emitNode(state, IrNodeKind::Same, result, {left.local, right.local}, location);
    releaseIfTemporary(state, left, location);
    releaseIfTemporary(state, right, location);
  }
  return negateIf(state, isNegated, result, location);
}

Id<IrLocal> lowerMembershipValue(LoweringState& state, Id<SyntaxNode> node, bool isNegated) {
  // The negation is not lost here: lowerCondition reads it from the kind of the node and swaps the
  // targets for `not in`.
  if (isMembershipOfFew(state, node)) return lowerConditionValue(state, node);
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  Id<Type> containerType = infoOf(state, syntax.childB).type;
  TypeKind kind = kindOf(state, containerType);
  int32_t mark = pinMark(state);
  IrValue needle = lowerNeedle(state, syntax, containerType);
  // The needle is evaluated before the container, so it has to outlast whatever evaluating the
  // container does.
  needle = keepWhile(state, needle, {&syntax.childB, 1}, location);
  pinTemporary(state, needle);
  // The functions that compare elements or keys may replace a borrowed list or map.
  bool mayBorrow = kind == TypeKind::Map ? !hasOwnKeyComparison(state.context, containerType)
                                         : !containsStructType(state.context, containerType);
  IrValue container = lowerExpression(state, syntax.childB, mayBorrow);
  unpinTemporariesTo(state, mark);
  Id<IrLocal> operand = container.local;
  // MapHas stands unless the container is a string, an array or a list.
  BuiltinOperation operation = BuiltinOperation::MapHas;
  if (kind == TypeKind::String) {
    bool isCharacter = kindOf(state, irLocalType(state, needle.local)) == TypeKind::Char;
    operation =
        isCharacter ? BuiltinOperation::StringContainsChar : BuiltinOperation::StringContains;
  } else if (kind == TypeKind::Array) {
    operation = BuiltinOperation::ArrayContains;
    // An array is handed over by address, unlike the other containers, whose local is passed
    // directly.
    operand = emitLocalAddress(state, operand, location);
  } else if (kind == TypeKind::List) {
    operation = BuiltinOperation::ListContains;
  }
  Id<IrLocal> result = emitOperation(state, operation, boolType, {operand, needle.local}, location);
  releaseIfTemporary(state, container, location);
  releaseIfTemporary(state, needle, location);
  return negateIf(state, isNegated, result, location);
}

}  // namespace rung
