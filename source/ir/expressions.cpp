/*
 * Turns expression nodes of the syntax tree into IR nodes at the current block. A result is an
 * IrValue, either borrowed from where it lives or a temporary that its user has to release or take
 * over. lowerExpression chooses by node kind, lowerExpressionAs adds the conversion to a wanted
 * type, and lowerExpressionAsOwned gives a value that can be stored or handed over. Values that
 * wait while others are evaluated are pinned from a mark until the last one is ready. Lowering can
 * open blocks and move the current one, so code after a nested call continues wherever that call
 * ended.
 */
#include "ir/expressions.h"

#include <algorithm>
#include <iterator>

#include "ir/analysis_state.h"
#include "ir/calls.h"
#include "ir/conditions.h"
#include "ir/conversions.h"
#include "ir/emit.h"
#include "ir/ir_functions.h"
#include "ir/parallel_calls.h"
#include "ir/parallel_loops.h"
#include "ir/places.h"
#include "model/builtins.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {

// Covers the binary tokens that have one IR operator. Tokens such as InKeyword or AsKeyword fail
// the check, so lowerBinary deals with them before it asks here.
IrOperator operatorOf(TokenKind token) {
  switch (token) {
    case TokenKind::Plus: return IrOperator::Add;
    case TokenKind::Minus: return IrOperator::Subtract;
    case TokenKind::Star: return IrOperator::Multiply;
    case TokenKind::Slash: return IrOperator::Divide;
    case TokenKind::SlashSlash: return IrOperator::FloorDivide;
    case TokenKind::Percent: return IrOperator::Remainder;
    case TokenKind::StarStar: return IrOperator::Power;
    case TokenKind::Ampersand: return IrOperator::And;
    case TokenKind::Bar: return IrOperator::Or;
    case TokenKind::Caret: return IrOperator::ExclusiveOr;
    case TokenKind::ShiftLeft: return IrOperator::ShiftLeft;
    case TokenKind::ShiftRight: return IrOperator::ShiftRight;
    case TokenKind::EqualEqual: return IrOperator::Equal;
    case TokenKind::NotEqual: return IrOperator::NotEqual;
    case TokenKind::Less: return IrOperator::Less;
    case TokenKind::LessEqual: return IrOperator::LessOrEqual;
    case TokenKind::Greater: return IrOperator::Greater;
    case TokenKind::GreaterEqual: return IrOperator::GreaterOrEqual;
    default: failCheck("no operator of the mid-level IR");
  }
}

namespace {

// Emits the stored result of a node that has been folded, so its operands are not lowered at all.
IrValue lowerFoldedConstant(LoweringState& state, Id<SyntaxNode> node) {
  const NodeInfo& info = infoOf(state, node);
  SourceLocation location = syntaxOf(state, node).location;
  const ConstantValue& constant = state.context.nodeInfo.constants[info.constant];
  switch (constant.tag) {
    case ConstantTag::Float:
      return borrowed(emitFloatConstant(state, info.type, constant.floating, location));
    case ConstantTag::String: return borrowed(emitStringConstant(state, constant.text, location));
    default: break;
  }
  // The tag describes the stored constant, not the type of the node. An integer constant 3 in a
  // node of a float type is emitted as 3.0.
  if (isFloatType(state.context, info.type)) {
    return borrowed(emitFloatConstant(state, info.type, double(constant.value), location));
  }
  return borrowed(emitIntConstant(state, info.type, constant.value, location));
}

// The sign comes in separately, so a literal under a minus becomes one constant. The value is kept
// unsigned because negation may then wrap: for 9223372036854775808, 0 - value is the same bit
// pattern, which as int64_t is the smallest number. A signed negation would overflow there.
IrValue lowerInteger(LoweringState& state, Id<SyntaxNode> literal, Id<Type> type, bool isNegated,
                     SourceLocation location) {
  uint64_t value = uint64_t(syntaxOf(state, literal).intValue);
  if (isFloatType(state.context, type)) {
    return borrowed(
        emitFloatConstant(state, type, isNegated ? -double(value) : double(value), location));
  }
  return borrowed(emitIntConstant(state, type, int64_t(isNegated ? 0 - value : value), location));
}

// Tries in turn a folded constant, an address recorded for the variable, the variable's own local
// and, for a boxed variable, the content of its box. A load through a recorded address is borrowed
// whatever mayBorrow says.
IrValue lowerName(LoweringState& state, Id<SyntaxNode> node, bool mayBorrow) {
  const NodeInfo& info = infoOf(state, node);
  if (info.resolution == NodeResolution::Constant) return lowerFoldedConstant(state, node);
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> type = state.context.locals[info.local].type;
  if (const Id<IrLocal>* address = state.addressOfLocal.find(info.local)) {
    return borrowed(emitLoad(state, *address, type, location));
  }
  if (!isBoxedVariable(state, info.local)) return borrowed(variableLocal(state, info.local));
  // What runs before the value is used may give a shared variable another value.
  Id<IrLocal> box = variableLocal(state, info.local);
  // A negative field index means that the content is reached through the address of the boxed
  // variable; otherwise it is read as field 0 of the box.
  Id<IrLocal> value =
      boxFieldIndex(state, irLocalType(state, box)) < 0
          ? emitLoad(state, emitBoxedVariableAddress(state, info.local, location), type, location)
          : emitField(state, box, 0, type, location);
  // Only a counted value needs a copy. Others are already in a local of their own, which a later
  // change of the box does not reach.
  if (mayBorrow || !isCounted(state, value)) return borrowed(value);
  return temporary(emitCopy(state, value, location));
}

// If the receiver is passed as an address, the value behind it is loaded and copied, so the user
// gets a temporary. Otherwise the receiver itself is lent out.
IrValue lowerReceiver(LoweringState& state, Id<SyntaxNode> node) {
  if (!state.receiverIsAddress) return borrowed(state.receiver);
  SourceLocation location = syntaxOf(state, node).location;
  Id<IrLocal> value = emitLoad(state, state.receiver, infoOf(state, node).type, location);
  return temporary(emitCopy(state, value, location));
}

// Indexing a string is an operation on its value; the other types are read through the place of
// the element.
IrValue lowerElement(LoweringState& state, Id<SyntaxNode> node, bool mayBorrow) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  if (kindOf(state, infoOf(state, syntax.childA).type) != TypeKind::String) {
    return loadThroughPlace(state, node, mayBorrow);
  }
  int32_t mark = pinMark(state);
  // The text is read before the index is evaluated. It may be borrowed only if the index has no
  // side effects, since these could replace the text in its variable.
  IrValue text = lowerExpression(state, syntax.childA, isSideEffectFree(state, syntax.childB));
  pinTemporary(state, text);
  IrValue index = lowerExpressionAs(state, syntax.childB, intType);
  unpinTemporariesTo(state, mark);
  Id<IrLocal> result = emitOperation(state, BuiltinOperation::StringAt, infoOf(state, node).type,
                                     {text.local, index.local}, syntax.location);
  releaseIfTemporary(state, text, syntax.location);
  return borrowed(result);
}

// The operators that do not calculate come first, then operator methods, then negated literals.
// What reaches the end is a plain negation or complement.
IrValue lowerUnary(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  const NodeInfo& info = infoOf(state, node);
  SourceLocation location = syntax.location;
  const NodeInfo& operandInfo = infoOf(state, syntax.childA);
  if (syntax.operation == TokenKind::Ampersand) {
    // The operand is already a reference, so it is the result and no second one is wrapped around
    // it.
    if (kindOf(state, operandInfo.type) == TypeKind::Reference) {
      return lowerExpressionValue(state, syntax.childA);
    }
    // The variable is already stored in the type that is asked for. Its own local is returned, so
    // changes through the reference and through the variable meet in the same storage; boxing a
    // copy would separate them.
    if (syntaxOf(state, syntax.childA).kind == NodeKind::NameExpr &&
        operandInfo.resolution == NodeResolution::Local &&
        state.context.locals[operandInfo.local].storageType == info.type) {
      return borrowed(variableLocal(state, operandInfo.local));
    }
    // Any other operand is moved into a new box, which needs a value of its own to keep.
    Id<IrLocal> value = lowerExpressionAsOwned(state, syntax.childA, operandInfo.type);
    return temporary(boxValue(state, info.type, value, location));
  }
  if (syntax.operation == TokenKind::Star) {
    if (!isSharedCellType(state.context, operandInfo.type)) {
      return loadThroughPlace(state, node, false);
    }
    IrValue cell = lowerExpression(state, syntax.childA, true);
    Id<IrLocal> value = emitField(state, cell.local, 0, info.type, location);
    // The copy has to be made before the cell is released: the release may end the cell and with
    // it the field.
    Id<IrLocal> copy = emitValueCopy(state, value, location);
    releaseIfTemporary(state, cell, location);
    return temporary(copy);
  }
  if (syntax.operation == TokenKind::At) {
    // Gives a constant 0 without lowering the operand, so side effects of the operand do not
    // happen.
    return borrowed(emitIntConstant(state, info.type, 0, location));
  }
  if (info.resolution == NodeResolution::FunctionCall) {
    return lowerOperatorMethodCall(state, info.function, syntax.childA, {}, location);
  }
  // Must be handled before the operand is lowered by itself, because the largest negated literal
  // does not fit as a positive number.
  if (syntax.operation == TokenKind::Minus &&
      syntaxOf(state, syntax.childA).kind == NodeKind::IntegerExpr) {
    return lowerInteger(state, syntax.childA, info.type, true, location);
  }
  IrValue value = lowerExpressionValue(state, syntax.childA);
  Id<IrLocal> result = newLocal(state, info.type);
  // The node is made without its operator, which is filled in through the returned id.
  Id<IrNode> unary = emitNode(state, IrNodeKind::Unary, result, {value.local}, location);
  state.program.nodes[unary].operation =
      syntax.operation == TokenKind::Minus ? IrOperator::Negate : IrOperator::Complement;
  return borrowed(result);
}

// The operand may be borrowed, since nothing else is evaluated before the cast uses it.
IrValue lowerCast(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  Id<Type> type = infoOf(state, node).type;
  IrValue value = lowerExpression(state, syntax.childA, true);
  Id<IrLocal> result = newLocal(state, type);
  Id<IrNode> cast = emitNode(state, IrNodeKind::Cast, result, {value.local}, syntax.location);
  // The result local has the type of the whole expression, while the node carries the type found
  // in its first slot as the one to cast to.
  state.program.nodes[cast].type = state.context.types[type].first;
  releaseIfTemporary(state, value, syntax.location);
  return temporary(result);
}

/// `x ** 2`, which a product gives faster and as exactly.
bool isSquare(const LoweringState& state, const SyntaxNode& power) {
  // Looks at the written exponent only: `x ** 2` and `x ** 2.0` match, but `x ** n` does not, even
  // if n is 2.
  if (power.operation != TokenKind::StarStar) return false;
  const SyntaxNode& exponent = syntaxOf(state, power.childB);
  return (exponent.kind == NodeKind::IntegerExpr && exponent.intValue == 2) ||
         (exponent.kind == NodeKind::FloatExpr && exponent.floatValue() == 2.0);
}

// Membership, identity, casts and comparisons are sent to their own functions before operator
// methods are looked at. After that come methods, text and finally plain arithmetic.
IrValue lowerBinary(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  const NodeInfo& info = infoOf(state, node);
  SourceLocation location = syntax.location;
  switch (syntax.operation) {
    case TokenKind::InKeyword: return borrowed(lowerMembershipValue(state, node, false));
    case TokenKind::IsKeyword: return borrowed(lowerIdentityComparison(state, node, false));
    case TokenKind::AsKeyword: return lowerCast(state, node);
    case TokenKind::EqualEqual:
    case TokenKind::NotEqual:
    case TokenKind::Less:
    case TokenKind::LessEqual:
    case TokenKind::Greater:
    case TokenKind::GreaterEqual: return borrowed(lowerComparison(state, node));
    default: break;
  }
  if (info.resolution == NodeResolution::FunctionCall) {
    return lowerOperatorMethodCall(state, info.function, syntax.childA, syntax.childB, location);
  }
  if (kindOf(state, info.type) == TypeKind::String) {
    // A longer sum is formatted in one step: `a + b + c` gives three parts and no text for `a + b`
    // in between. With two parts or fewer the operands are concatenated directly.
    std::vector<Id<SyntaxNode>> parts = partsOfText(state, node);
    if (parts.size() > 2) return joinParts(state, parts, location);
    auto [left, right] = lowerOperands(state, syntax);
    Id<IrLocal> result = emitOperation(state, BuiltinOperation::StringConcat, info.type,
                                       {left.local, right.local}, location);
    releaseIfTemporary(state, right, location);
    releaseIfTemporary(state, left, location);
    return temporary(result);
  }
  IrValue left = lowerExpressionValue(state, syntax.childA);
  // The operand is lowered once and used on both sides, so its side effects happen once. The
  // exponent is a literal and needs no code.
  if (isSquare(state, syntax)) {
    return borrowed(
        emitBinary(state, IrOperator::Multiply, info.type, left.local, left.local, location));
  }
  IrValue right = lowerExpressionValue(state, syntax.childB);
  return borrowed(emitBinary(state, operatorOf(syntax.operation), info.type, left.local,
                             right.local, location));
}

// The list is made first and pinned while its elements are evaluated in order. Every element is
// lowered as an owned value, and the push takes it over without a release here.
IrValue lowerList(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  const NodeInfo& info = infoOf(state, node);
  Id<IrLocal> list = emitOperation(state, BuiltinOperation::ListNew, info.type, {}, location);
  // With this resolution the child nodes are not elements, so the empty list is the result.
  if (info.resolution == NodeResolution::NewList) return temporary(list);
  int32_t mark = pinMark(state);
  pinTemporary(state, temporary(list));
  Id<Type> elementType = state.context.types[info.type].first;
  for (Id<SyntaxNode> element : childList(state.context.tree, node)) {
    Id<IrLocal> value = lowerExpressionAsOwned(state, element, elementType);
    emitOperation(state, BuiltinOperation::ListPush, {}, {list, value}, location);
    // Has to follow the push directly, since the node is recorded as the last one of the block.
    state.program.initialStores.add(lastNodeOfCurrentBlock(state));
  }
  unpinTemporariesTo(state, mark);
  return temporary(list);
}

// Keys and values come from two lists of the same order, so `position` ties value i to key i. The
// key is evaluated before its value, and each pair is set before the next one is evaluated.
IrValue lowerMap(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  const NodeInfo& info = infoOf(state, node);
  Id<IrLocal> map = emitOperation(state, BuiltinOperation::MapNew, info.type, {}, location);
  if (info.resolution == NodeResolution::NewMap) return temporary(map);
  int32_t mark = pinMark(state);
  pinTemporary(state, temporary(map));
  const Type& type = state.context.types[info.type];
  std::span<const Id<SyntaxNode>> values = secondChildList(state.context.tree, node);
  size_t position = 0;
  for (Id<SyntaxNode> keyNode : childList(state.context.tree, node)) {
    Id<IrLocal> key = lowerExpressionAsOwned(state, keyNode, type.first);
    // The key waits while its value is lowered and gets a mark of its own. Unpinning to that mark
    // frees the key for MapSet and leaves the map pinned for the following pairs.
    int32_t keyMark = pinMark(state);
    pinTemporary(state, temporary(key));
    Id<IrLocal> value = lowerExpressionAsOwned(state, values[position++], type.second);
    unpinTemporariesTo(state, keyMark);
    emitOperation(state, BuiltinOperation::MapSet, {}, {map, key, value}, location);
    state.program.initialStores.add(lastNodeOfCurrentBlock(state));
  }
  unpinTemporariesTo(state, mark);
  return temporary(map);
}

IrValue lowerArray(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> arrayType = infoOf(state, node).type;
  std::span<const Id<SyntaxNode>> elements = childList(state.context.tree, node);
  // Two or more children are the elements themselves. A single child is a value that fills the
  // whole array.
  if (elements.size() > 1) return lowerArrayOf(state, arrayType, elements, location);
  Id<IrLocal> array = emitDefault(state, arrayType, {}, location);
  fillArray(state, node, emitLocalAddress(state, array, location));
  return temporary(array);
}

// A tuple is built like a record: first a default value, then one store per element through the
// address of the local. The default lets the tuple be pinned as a complete value while elements
// are still being evaluated.
IrValue lowerTuple(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> type = infoOf(state, node).type;
  Id<IrLocal> tuple = emitDefault(state, type, {}, location);
  Id<IrLocal> address = emitLocalAddress(state, tuple, location);
  const Declaration& declaration =
      state.context.declarations[state.context.types[type].declaration];
  int32_t pins = pinMark(state);
  pinTemporary(state, temporary(tuple));
  size_t position = 0;
  for (Id<SyntaxNode> element : childList(state.context.tree, node)) {
    const Member& member = state.context.members[declaration.members[position++]];
    // Temporaries of one element are released right after its store and do not pile up until the
    // tuple is complete.
    int32_t mark = statementMark(state);
    Id<IrLocal> value = lowerExpressionAsOwned(state, element, member.type);
    emitStore(state, emitFieldAddress(state, address, member.position, member.type, location),
              value, location);
    releaseTemporariesTo(state, mark, location);
  }
  unpinTemporariesTo(state, pins);
  return temporary(tuple);
}

/// `on name`: is a handler attached?
IrValue lowerEventTest(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<Function> event = infoOf(state, node).function;
  // The answer is known while lowering, so the result is a constant 0 and no member is loaded.
  if (hasNoHandlers(state, event)) return borrowed(emitIntConstant(state, boolType, 0, location));
  Id<IrLocal> member = loadMember(state, state.receiver, handlerTestMember(state, event), location);
  return borrowed(emitIsSet(state, member, location));
}

}  // namespace

// mayBorrow is a promise of the caller: nothing that runs before the value is used changes the
// place it is read from. It is passed on to names, members and elements; the other kinds decide
// for themselves whether the result is a temporary.
IrValue lowerExpression(LoweringState& state, Id<SyntaxNode> node, bool mayBorrow) {
  // A node with a replaced value emits nothing and gives the stored value, whatever its kind.
  if (const IrValue* known = state.replacedValues.find(node)) return *known;
  const SyntaxNode& syntax = syntaxOf(state, node);
  const NodeInfo& info = infoOf(state, node);
  SourceLocation location = syntax.location;
  switch (syntax.kind) {
    case NodeKind::IntegerExpr: return lowerInteger(state, node, info.type, false, location);
    case NodeKind::FloatExpr:
      return borrowed(emitFloatConstant(state, info.type, syntax.floatValue(), location));
    case NodeKind::StringExpr: return borrowed(emitStringConstant(state, syntax.text, location));
    case NodeKind::FormatStringExpr: return joinParts(state, partsOfText(state, node), location);
    case NodeKind::BoolExpr:
      return borrowed(emitIntConstant(state, info.type, syntax.intValue, location));
    case NodeKind::NullExpr: return borrowed(emitZeroConstant(state, info.type, location));
    case NodeKind::NameExpr: return lowerName(state, node, mayBorrow);
    case NodeKind::SelfExpr: return lowerReceiver(state, node);
    case NodeKind::MemberExpr:
      // Members, elements and calls may have been folded. This is tested first, because lowering
      // them normally would emit code for their operands.
      if (info.resolution == NodeResolution::Constant) return lowerFoldedConstant(state, node);
      return loadThroughPlace(state, node, mayBorrow);
    case NodeKind::IndexExpr:
      if (info.resolution == NodeResolution::Constant) return lowerFoldedConstant(state, node);
      return lowerElement(state, node, mayBorrow);
    case NodeKind::CallExpr:
      if (info.resolution == NodeResolution::Constant) return lowerFoldedConstant(state, node);
      return lowerCall(state, node, {});
    case NodeKind::UnaryExpr: return lowerUnary(state, node);
    case NodeKind::BinaryExpr: return lowerBinary(state, node);
    case NodeKind::NotInExpr: return borrowed(lowerMembershipValue(state, node, true));
    case NodeKind::IsNotExpr: return borrowed(lowerIdentityComparison(state, node, true));
    case NodeKind::AndExpr:
    case NodeKind::OrExpr: return borrowed(lowerConditionValue(state, node));
    case NodeKind::NotExpr:
      return borrowed(
          emitLogicalNot(state, lowerExpressionValue(state, syntax.childA).local, location));
    case NodeKind::ConditionalExpr: return lowerConditionalValue(state, node, info.type);
    case NodeKind::ListExpr: return lowerList(state, node);
    case NodeKind::MapExpr: return lowerMap(state, node);
    case NodeKind::RepeatExpr: return lowerArray(state, node);
    case NodeKind::TupleExpr: return lowerTuple(state, node);
    case NodeKind::EventTestExpr: return lowerEventTest(state, node);
    case NodeKind::ParallelExpr: return lowerParallelCall(state, node);
    case NodeKind::ParallelLoopExpr: return lowerParallelLoop(state, node);
    default: break;
  }
  // Kinds without a case give an integer 0, so the caller still gets a usable local.
  return borrowed(emitIntConstant(state, intType, 0, location));
}

// Starts from a default array and stores the elements one by one: three elements go to the indices
// 0, 1 and 2. The array is pinned meanwhile, and the stores take over the owned values. The caller
// gets the array as a temporary.
IrValue lowerArrayOf(LoweringState& state, Id<Type> arrayType,
                     std::span<const Id<SyntaxNode>> elements, SourceLocation location) {
  Id<Type> elementType = state.context.types[arrayType].first;
  Id<IrLocal> array = emitDefault(state, arrayType, {}, location);
  Id<IrLocal> address = emitLocalAddress(state, array, location);
  int32_t mark = pinMark(state);
  pinTemporary(state, temporary(array));
  int64_t position = 0;
  for (Id<SyntaxNode> element : elements) {
    Id<IrLocal> value = lowerExpressionAsOwned(state, element, elementType);
    Id<IrLocal> index = emitIntConstant(state, intType, position++, location);
    emitStore(state,
              emitElementAddress(state, address, index, arrayType, elementType, true, location),
              value, location);
  }
  unpinTemporariesTo(state, mark);
  return temporary(array);
}

// A single child means a value to repeat; with more children lowerArray stores them separately, so
// such an array cannot be merged into an outer fill.
bool isFilledArray(const LoweringState& state, Id<SyntaxNode> node) {
  return syntaxOf(state, node).kind == NodeKind::RepeatExpr &&
         childList(state.context.tree, node).size() == 1;
}

// Writes through the address into storage that the caller has set to its default. The node must
// have a child, as the first one is read without a test.
void fillArray(LoweringState& state, Id<SyntaxNode> node, Id<IrLocal> address) {
  // Arrays of arrays are filled at once.
  Id<SyntaxNode> element = childList(state.context.tree, node)[0];
  Id<Type> type = state.context.types[infoOf(state, node).type].first;
  // Goes down through nested fills while the types agree. For 3 rows of 4 zeros, the type moves
  // from row to number and the element from the inner array to the zero, so one fill covers all
  // 12. An inner array with listed elements ends the walk and is itself the value that is
  // repeated.
  while (isFilledArray(state, element) && infoOf(state, element).type == type) {
    type = state.context.types[type].first;
    element = childList(state.context.tree, element)[0];
  }
  Id<IrLocal> value = lowerExpressionAsOwned(state, element, type);
  // A new zero adds nothing to storage that already holds its default, so the fill is left out.
  if (isNewZero(state, value)) return;
  emitOperation(state, BuiltinOperation::ArrayFill, {}, {address, value},
                syntaxOf(state, node).location);
  state.program.initialStores.add(lastNodeOfCurrentBlock(state));
}

// For values that have to outlast code running before their use.
IrValue lowerExpressionValue(LoweringState& state, Id<SyntaxNode> node) {
  return lowerExpression(state, node, false);
}

// An empty type means no wish, and the expression keeps its own. The three special cases need the
// wanted type before lowering; everything else is lowered first and converted afterwards. The
// result can still be borrowed if no conversion is needed.
IrValue lowerExpressionAs(LoweringState& state, Id<SyntaxNode> node, Id<Type> type) {
  if (!type) return lowerExpressionValue(state, node);
  const SyntaxNode& syntax = syntaxOf(state, node);
  const NodeInfo& info = infoOf(state, node);
  // The zero of the nullable type is emitted directly, so null needs no value of its own that is
  // then converted.
  if (syntax.kind == NodeKind::NullExpr && kindOf(state, type) == TypeKind::Nullable) {
    return temporary(emitZeroConstant(state, type, syntax.location));
  }
  if (syntax.kind == NodeKind::CallExpr && info.resolution == NodeResolution::Failure &&
      kindOf(state, type) == TypeKind::Outcome) {
    return lowerCall(state, node, type);
  }
  // Passing the type down converts inside each branch, where that branch's own type is known.
  if (syntax.kind == NodeKind::ConditionalExpr && info.type != type) {
    return lowerConditionalValue(state, node, type);
  }
  IrValue value = lowerExpressionValue(state, node);
  if (!needsConversion(state, info.type, type)) return value;
  // The conversion takes over its input, so a borrowed value is made owned first and no release
  // follows.
  Id<IrLocal> owned = ownValue(state, value, syntax.location);
  return temporary(lowerConversion(state, owned, info.type, type, syntax.location));
}

// For places that store or hand over the value. The conversion comes before the owning step, so
// what is owned already has the wanted type.
Id<IrLocal> lowerExpressionAsOwned(LoweringState& state, Id<SyntaxNode> node, Id<Type> type) {
  return ownValue(state, lowerExpressionAs(state, node, type), syntaxOf(state, node).location);
}

// Protects a borrowed record or array from the expressions evaluated after it. In `a == f()` with
// a record `a`, `a` is copied unless f() is known to have no side effects. Temporaries and other
// kinds are returned unchanged.
IrValue keepWhile(LoweringState& state, IrValue value, std::span<const Id<SyntaxNode>> evaluated,
                  SourceLocation location) {
  TypeKind kind = kindOf(state, irLocalType(state, value.local));
  if (value.isTemporary || (kind != TypeKind::Struct && kind != TypeKind::Array) ||
      allSideEffectFree(state, evaluated)) {
    return value;
  }
  return temporary(emitCopy(state, value.local, location));
}

// The left operand is borrowed only if its type contains no struct and the right one has no side
// effects; the right operand, evaluated last, needs just the first condition. Both come back
// unpinned, and the caller releases them.
std::pair<IrValue, IrValue> lowerOperands(LoweringState& state, const SyntaxNode& syntax) {
  // The functions that compare records may replace a borrowed operand.
  bool mayBorrow = !containsStructType(state.context, infoOf(state, syntax.childA).type);
  int32_t mark = pinMark(state);
  IrValue left =
      lowerExpression(state, syntax.childA, mayBorrow && isSideEffectFree(state, syntax.childB));
  left = keepWhile(state, left, {&syntax.childB, 1}, syntax.location);
  pinTemporary(state, left);
  IrValue right = lowerExpression(state, syntax.childB, mayBorrow);
  unpinTemporariesTo(state, mark);
  return {left, right};
}

// childC is the condition, childA the value if it holds and childB the other one. Both branches
// assign the same result local, which is made before the branching so that it can be read after
// the join.
IrValue lowerConditionalValue(LoweringState& state, Id<SyntaxNode> node, Id<Type> type,
                              Id<IrLocal> (*lowerChosen)(LoweringState&, Id<SyntaxNode>,
                                                         Id<Type>)) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  Id<IrLocal> result = newLocal(state, type);
  int32_t thenBlock = newBlock(state);
  int32_t elseBlock = newBlock(state);
  int32_t join = newBlock(state);
  lowerCondition(state, syntax.childC, thenBlock, elseBlock);
  for (auto [block, value] : {std::pair{thenBlock, syntax.childA}, {elseBlock, syntax.childB}}) {
    state.block = block;
    // Each branch has its own mark: a temporary of one branch was never made on the other path, so
    // it cannot be released after the join.
    int32_t mark = statementMark(state);
    // lowerChosen must return an owned value, because the result is handed out as a temporary.
    emitAssign(state, result, lowerChosen(state, value, type), location);
    releaseTemporariesTo(state, mark, location);
    emitJump(state, join, location);
  }
  state.block = join;
  return temporary(result);
}

// The left operand is the receiver of the method and the right one its argument; a unary operator
// passes an empty right node and has no arguments.
IrValue lowerOperatorMethodCall(LoweringState& state, Id<Function> function, Id<SyntaxNode> left,
                                Id<SyntaxNode> right, SourceLocation location) {
  // Taken before any operand is lowered, so everything they add lies behind the marks that
  // emitFunctionCall gets.
  CallMarks marks = callMarks(state);
  // What the other operand may change is read before, and an operator changes no operand itself.
  bool mayUsePlace =
      isSideEffectFree(state, right) && !state.context.functions[function].mayChangeReceiver();
  // The method works on the operand's own place if neither the other operand nor the method can
  // change it, and on a copy otherwise.
  IrArgument receiver{.place =
                          mayUsePlace ? placeOfReceiver(state, left) : placeOfCopy(state, left)};
  std::vector<IrArgument> arguments;
  if (right) {
    Id<Parameter> parameter = state.context.functions[function].parameters.at(0);
    arguments.push_back(lowerArgument(state, right, parameter));
    pinTemporary(state, arguments[0].value);
  }
  return emitFunctionCall(state, function, receiver, arguments, marks, location);
}

// Takes over the value: a temporary is released here, and the caller owns the text. A record with
// a method named by toTextName is shown by that method, everything else by the ToText operation.
Id<IrLocal> convertToText(LoweringState& state, IrValue value, Id<Type> type,
                          SourceLocation location) {
  if (kindOf(state, type) == TypeKind::String) return ownValue(state, value, location);
  // References to value records, and addresses of them, have the text of the record.
  bool isRecordReference = isValueRecordReference(state.context, type);
  Id<Type> recordType = isRecordReference ? structTypeOf(state.context, type) : type;
  Id<IrLocal> address{};
  if (isRecordReference) {
    // A record reference arrives in two forms: as an address, used directly, or as a reference,
    // whose payload address is calculated.
    address = kindOf(state, irLocalType(state, value.local)) == TypeKind::Address
                  ? value.local
                  : payloadAddress(state, value.local, type, location);
  }
  Id<Function> method{};
  if (kindOf(state, recordType) == TypeKind::Struct) {
    method =
        findMethodByName(state.context, state.context.types[recordType].declaration, toTextName);
  }
  Id<IrLocal> text;
  if (method) {
    if (!address) {
      // A function that changes its receiver works on a value of its own.
      if (!value.isTemporary && state.context.functions[method].mayChangeReceiver()) {
        // A temporary belongs to this call alone and can be changed in place. The copy replaces
        // `value`, so the release at the end covers it too.
        value = temporary(emitCopy(state, value.local, location));
      }
      address = emitLocalAddress(state, value.local, location);
    }
    text = emitDirectCall(state, irFunctionOf(state, method), stringType, {address}, location);
  } else {
    // The operation shows the record and not the reference, so the record is loaded from its
    // address first.
    Id<IrLocal> shown =
        isRecordReference ? emitLoad(state, address, recordType, location) : value.local;
    text = emitOperation(state, BuiltinOperation::ToText, stringType, {shown}, location);
  }
  // Only now, because the address given to the method may point into the value.
  releaseIfTemporary(state, value, location);
  return text;
}

Id<IrLocal> lowerAsText(LoweringState& state, Id<SyntaxNode> node) {
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> type = infoOf(state, node).type;
  if (!isInlineStructOperand(state, node)) {
    return convertToText(state, lowerExpressionValue(state, node), type, location);
  }
  // An inline record is shown through its address, without a copy of the whole record. The address
  // is passed as borrowed, and what was made to calculate it is released once the text exists.
  int32_t mark = statementMark(state);
  Id<IrLocal> text = convertToText(state, borrowed(addressOfValue(state, node)), type, location);
  releaseTemporariesTo(state, mark, location);
  return text;
}

// Sums lean to the left, so `a + b + c` is walked down the left side and collected as c, b, a; the
// second loop turns that round. Format strings are replaced by their own parts.
std::vector<Id<SyntaxNode>> partsOfText(const LoweringState& state, Id<SyntaxNode> node) {
  constexpr size_t maximumOperands = 32;  // the first of a longer sum is the text of the rest
  std::vector<Id<SyntaxNode>> operands;
  // The walk stops at an operator method, since its result is not a plain joining of texts. With
  // 40 operands it collects the last 31, and the node for the first 9 becomes the first part,
  // which is split when it is lowered itself.
  while (operands.size() + 1 < maximumOperands &&
         syntaxOf(state, node).kind == NodeKind::BinaryExpr &&
         syntaxOf(state, node).operation == TokenKind::Plus &&
         infoOf(state, node).resolution == NodeResolution::None &&
         kindOf(state, infoOf(state, node).type) == TypeKind::String) {
    operands.push_back(syntaxOf(state, node).childB);
    node = syntaxOf(state, node).childA;
  }
  operands.push_back(node);
  std::vector<Id<SyntaxNode>> parts;
  for (size_t i = operands.size(); i-- > 0;) {
    if (syntaxOf(state, operands[i]).kind != NodeKind::FormatStringExpr) {
      parts.push_back(operands[i]);
      continue;
    }
    std::ranges::copy_if(childList(state.context.tree, operands[i]), std::back_inserter(parts),
                         [&state](Id<SyntaxNode> part) {
                           const SyntaxNode& syntax = syntaxOf(state, part);
                           // Empty constants add no text and are dropped. An empty format string
                           // therefore gives no parts, and joinParts formats an empty list.
                           return !isTextConstant(syntax) || !syntax.text.empty();
                         });
  }
  return parts;
}

// Showing a value of another type may call its text method, so such a part is not quiet even if
// the expression has no side effects.
bool isQuietPart(const LoweringState& state, Id<SyntaxNode> part) {
  Id<Type> type = infoOf(state, part).type;
  return isTextConstant(syntaxOf(state, part)) ||
         (isSideEffectFree(state, part) &&
          (kindOf(state, type) == TypeKind::String || isScalarKind(state.context, type)));
}

// Evaluates the parts from left to right, keeps the results pinned and formats them in one
// operation. A single part needs no Format: a constant is emitted as it is, anything else is
// turned into text by itself.
IrValue joinParts(LoweringState& state, std::span<const Id<SyntaxNode>> parts,
                  SourceLocation location) {
  if (parts.size() == 1 && isTextConstant(syntaxOf(state, parts[0]))) {
    return borrowed(emitStringConstant(state, syntaxOf(state, parts[0]).text, location));
  }
  auto typeOfPart = [&state](Id<SyntaxNode> part) { return infoOf(state, part).type; };
  if (parts.size() == 1) return temporary(lowerAsText(state, parts[0]));
  // For a text s, a call f() with side effects, a text t and a constant, the loop ends at 2. Then
  // s may not be borrowed, as f() could change it, while the parts from index 1 on may be.
  size_t noisyEnd = parts.size();  // behind the last part that could change the texts that wait
  while (noisyEnd > 0 && isQuietPart(state, parts[noisyEnd - 1])) noisyEnd--;
  int32_t mark = pinMark(state);
  std::vector<IrValue> values;
  for (size_t i = 0; i < parts.size(); i++) {
    const SyntaxNode& syntax = syntaxOf(state, parts[i]);
    // Lets a number written as an explicit conversion to text be formatted directly, without
    // making that text first.
    Id<SyntaxNode> shown = shownValue(state, parts[i]);
    if (isTextConstant(syntax)) {
      values.push_back(borrowed(emitStringConstant(state, syntax.text, syntax.location)));
    } else if (isIntegerType(state.context, typeOfPart(shown))) {
      // Integers go into the operation as numbers; they are marked as borrowed because there is
      // nothing to release.
      values.push_back(borrowed(lowerExpressionValue(state, shown).local));
    } else if (kindOf(state, typeOfPart(parts[i])) == TypeKind::String) {
      values.push_back(lowerExpression(state, parts[i], i + 1 >= noisyEnd));
    } else {
      values.push_back(temporary(lowerAsText(state, parts[i])));
    }
    pinTemporary(state, values.back());
  }
  unpinTemporariesTo(state, mark);
  Id<IrLocal> result =
      emitOperation(state, BuiltinOperation::Format, stringType, localsOf(values), location);
  // The operation reads the values without taking them over, so the temporaries among them end
  // here, after the result exists.
  releaseTemporaries(state, values, location);
  return temporary(result);
}

// Both kinds carry their characters in the node, so callers can read the text without lowering it.
bool isTextConstant(const SyntaxNode& node) {
  return node.kind == NodeKind::StringExpr || node.kind == NodeKind::FormatTextExpr;
}

// These are the types for which shownValue may skip the conversion to text.
bool isAppendedAtOnce(const LoweringState& state, Id<SyntaxNode> value) {
  Id<Type> type = infoOf(state, value).type;
  return isIntegerType(state.context, type) || kindOf(state, type) == TypeKind::Char;
}

// For a ToText call on an integer n the result is the node n; for a call on a type that is not
// appended at once it is the call itself. One conversion is looked through, not a chain of them.
Id<SyntaxNode> shownValue(const LoweringState& state, Id<SyntaxNode> value) {
  if (syntaxOf(state, value).kind != NodeKind::CallExpr ||
      infoOf(state, value).builtin != Builtin::ToText) {
    return value;
  }
  Id<SyntaxNode> shown = argumentValueNodes(state, value).at(0);
  return isAppendedAtOnce(state, shown) ? shown : value;
}

}  // namespace rung
