/*
 * Turns "while" and "for" statements into blocks of nodes. A loop has a head that tests, a body, a
 * "next" block that steps, and an exit; the lowering moves state.block along these, so the order
 * of the emit calls decides what runs once and what runs in each pass. lowerFor picks a lowering
 * by the kind of iteration, and most of these hold their source in a frame for as long as the loop
 * runs. Loop variables get values of their own, while the counters stay hidden from the body.
 */
#include "ir/loops.h"

#include "ir/calls.h"
#include "ir/conditions.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/frames.h"
#include "ir/places.h"
#include "ir/statements.h"
#include "model/builtins.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Indexes of the blocks that the parts of a loop jump between. The lowerings create further blocks
// where a pass needs more tests, as for maps and ranges.
struct LoopBlocks {
  int32_t head;
  int32_t body;
  int32_t next;  // where "continue" leads
  int32_t exit;
};

// Ends the current block with a jump to the head and goes on there. What is emitted before this
// call runs once; what is emitted after it, up to the first branch, runs again before each pass.
// Start values must therefore be emitted first.
LoopBlocks newLoopBlocks(LoweringState& state, SourceLocation location) {
  LoopBlocks blocks{newBlock(state), newBlock(state), newBlock(state), newBlock(state)};
  emitJump(state, blocks.head, location);
  state.block = blocks.head;
  return blocks;
}

/// Lowers the body and stays in the block behind it.
void lowerLoopBody(LoweringState& state, const LoopBlocks& blocks, Id<SyntaxNode> body,
                   SourceLocation location) {
  // The frame tells "break" and "continue" in the body where to go. It is popped before the jump
  // to the next block, so that code after the body no longer belongs to this loop. The body starts
  // in the current block, which need not be blocks.body: a map loop has already moved on to
  // another one.
  pushFrame(state,
            {.kind = IrFrameKind::Loop, .breakBlock = blocks.exit, .continueBlock = blocks.next});
  lowerBlock(state, body, location);
  popFrame(state);
  emitJump(state, blocks.next, location);
  state.block = blocks.next;
}

// Expects to be in the next block, with the step already emitted. Goes back to the head and leaves
// the lowering in the exit block, where the code behind the loop follows.
void closeLoop(LoweringState& state, const LoopBlocks& blocks, SourceLocation location) {
  emitJump(state, blocks.head, location);
  state.block = blocks.exit;
}

/// Gives the variable of this pass an owned value. Loops over "_" have no variable.
void bindLoopVariable(LoweringState& state, Id<Local> variable, Id<IrLocal> value,
                      SourceLocation location) {
  // The value arrives owned, so someone has to take it over: the variable if there is one,
  // otherwise it is released at once. Dropping it without this release would leave a reference
  // that nobody gives back.
  if (variable) {
    assignVariable(state, variable, value, true, location);
  } else {
    emitReleaseIfRefCounted(state, value, location);
  }
}

// The index is one local that is changed in place, so the test in the head and the step in the
// next block see the same counter.
struct CountedLoop {
  LoopBlocks blocks;
  Id<IrLocal> index;
};

/// Goes on in the block while the index is smaller than the end.
void goOnBelow(LoweringState& state, const CountedLoop& loop, Id<IrLocal> end, int32_t block,
               SourceLocation location) {
  // The end itself is not reached: with an end of 3 the index passes for 0, 1 and 2. With an end
  // of 0 the first test already leads to the exit.
  emitBranch(state, emitCompare(state, IrOperator::Less, loop.index, end, location), block,
             loop.blocks.exit, location);
  state.block = block;
}

/// Counts from 0 to a bound, or to the length of a list, asked anew before each pass. Stays in the
/// body.
CountedLoop openCountedLoop(LoweringState& state, Id<IrLocal> bound, Id<IrLocal> list,
                            SourceLocation location) {
  // Emitted before the blocks are made, because a constant set in the head would put the index
  // back to 0 in each pass.
  Id<IrLocal> index = emitIntConstant(state, intType, 0, location);
  CountedLoop loop{newLoopBlocks(state, location), index};
  // Without a bound the length is read in the head, so a body that adds to or removes from the
  // list changes how many passes follow. A given bound was computed before the loop and stays as
  // it is.
  if (!bound) bound = emitOperation(state, BuiltinOperation::ListLength, intType, {list}, location);
  goOnBelow(state, loop, bound, loop.blocks.body, location);
  return loop;
}

// Must be called in the block where the body is to begin. The step lands in the next block, where
// "continue" leads as well; otherwise "continue" would repeat the same index for ever.
void closeCountedLoop(LoweringState& state, const CountedLoop& loop, Id<SyntaxNode> body,
                      SourceLocation location) {
  lowerLoopBody(state, loop.blocks, body, location);
  Id<IrLocal> one = emitIntConstant(state, intType, 1, location);
  emitNode(state, IrNodeKind::Binary, loop.index, {loop.index, one}, location);
  closeLoop(state, loop.blocks, location);
}

/// The element at the index of a counted loop, owned.
Id<IrLocal> loadElement(LoweringState& state, Id<IrLocal> container, Id<Type> type,
                        Id<IrLocal> index, SourceLocation location) {
  Id<Type> elementType = state.context.types[type].first;
  // An array lies in its local, so its elements are reached through the address of that local.
  // Other containers are passed on as they are.
  if (kindOf(state, type) == TypeKind::Array) {
    container = emitLocalAddress(state, container, location);
  }
  Id<IrLocal> address =
      emitElementAddress(state, container, index, type, elementType, true, location);
  // The copy gives the loop variable a reference of its own, which stays valid when the body
  // overwrites this element.
  return emitCopy(state, emitLoad(state, address, elementType, location), location);
}

/// The step of a range when it is written as a number.
std::optional<int64_t> literalStep(const LoweringState& state, Id<SyntaxNode> node) {
  // Recognizes 3 and -3, the latter as a minus applied to an integer node. Any other form, even a
  // sum of two numbers, gives no value, and the step is then examined at run time.
  const SyntaxNode& syntax = syntaxOf(state, node);
  if (syntax.kind == NodeKind::IntegerExpr) return syntax.intValue;
  if (syntax.kind != NodeKind::UnaryExpr || syntax.operation != TokenKind::Minus) return {};
  const SyntaxNode& operand = syntaxOf(state, syntax.childA);
  if (operand.kind != NodeKind::IntegerExpr) return {};
  return -operand.intValue;
}

// The unsigned type of the same width. Types that are not listed come back unchanged, which tells
// the caller that no conversion is needed.
Id<Type> unsignedType(const LoweringState& state, Id<Type> type) {
  switch (kindOf(state, type)) {
    case TypeKind::I8: return builtinType(TypeKind::U8);
    case TypeKind::I16: return builtinType(TypeKind::U16);
    case TypeKind::I32: return builtinType(TypeKind::U32);
    case TypeKind::I64: return builtinType(TypeKind::U64);
    case TypeKind::Word: return builtinType(TypeKind::UWord);
    default: return type;
  }
}

/// Leaves the loop when the next step would reach the end or run past it, so that the counter never
/// leaves its type.
void leaveBeforeEnd(LoweringState& state, Id<IrLocal> counter, Id<IrLocal> end, Id<IrLocal> step,
                    bool isUp, int32_t exit, int32_t add, SourceLocation location) {
  Id<Type> type = irLocalType(state, counter);
  // The counter has passed the head test, so the distance is above 0. In i8, with counter 100, end
  // 127 and step 50, it is 27; as 27 is not more than 50, the loop ends instead of computing 150.
  Id<IrLocal> distance =
      isUp ? emitBinary(state, IrOperator::Subtract, type, end, counter, location)
           : emitBinary(state, IrOperator::Subtract, type, counter, end, location);
  // Downwards, the step is negative, so its size is needed: a step of -3 is compared as 3.
  if (!isUp) {
    Id<IrLocal> zero = emitIntConstant(state, type, 0, location);
    step = emitBinary(state, IrOperator::Subtract, type, zero, step, location);
  }
  // A distance can be too large for the signed type. From -100 to 100 in i8 it is 200, whose bits
  // read as -56; compared as signed, that would be below any upward step and end the loop too
  // early. As u8 it is 200 again.
  Id<Type> wide = unsignedType(state, type);
  if (wide != type) {
    distance = emitConvert(state, distance, wide, location);
    step = emitConvert(state, step, wide, location);
  }
  emitBranch(state, emitCompare(state, IrOperator::LessOrEqual, distance, step, location), exit,
             add, location);
}

// Start, end and step are evaluated once, in this order, before the head. One argument is the end,
// counted from 0; two are start and end; a third is the step, which is 1 otherwise. The value of a
// literal step is also known here, which saves tests at run time.
void lowerRangeLoop(LoweringState& state, Id<SyntaxNode> statement) {
  const SyntaxNode& syntax = syntaxOf(state, statement);
  SourceLocation location = syntax.location;
  Id<Type> type = infoOf(state, statement).otherType;
  std::vector<Id<SyntaxNode>> arguments = argumentValueNodes(state, syntax.childA);
  auto evaluate = [&](size_t argument) {
    // Each value is copied into a local of its own, since the counter is changed in place and the
    // end must not follow a variable that the body assigns to.
    return emitCopy(state, lowerExpressionAs(state, arguments.at(argument), type).local, location);
  };
  Id<IrLocal> counter =
      arguments.size() == 1 ? emitIntConstant(state, type, 0, location) : evaluate(0);
  Id<IrLocal> end = evaluate(arguments.size() == 1 ? 0 : 1);
  std::optional<int64_t> known = 1;
  if (arguments.size() == 3) known = literalStep(state, arguments[2]);
  Id<IrLocal> step =
      arguments.size() == 3 ? evaluate(2) : emitIntConstant(state, type, 1, location);
  releaseTemporariesTo(state, 0, location);

  // A step of 0 would never move the counter. A step written as 0 gets the same test and fails at
  // run time, before the first pass; for other literals the test is left out.
  if (!known || *known == 0) {
    Id<IrLocal> zero = emitIntConstant(state, type, 0, location);
    int32_t failure = newBlock(state);
    int32_t valid = newBlock(state);
    emitBranch(state, emitCompare(state, IrOperator::Equal, step, zero, location), failure, valid,
               location);
    state.block = failure;
    emitNode(state, IrNodeKind::Fail, {},
             {emitStringConstant(state, Text("the step must not be 0"), location)}, location);
    emitNode(state, IrNodeKind::Unreachable, {}, {}, location);
    state.block = valid;
  }
  // Stays empty when the step is a literal, and forDirection goes by that. Otherwise the direction
  // is found once, before the loop.
  Id<IrLocal> isUp{};
  if (!known) {
    Id<IrLocal> zero = emitIntConstant(state, type, 0, location);
    isUp = emitCompare(state, IrOperator::Greater, step, zero, location);
  }

  // A direction that is not known is tested before each pass and before each step.
  auto forDirection = [&](auto emitFor) {
    // With a known direction emitFor runs once, in the current block. Otherwise it runs twice, in
    // two new blocks, so it has to end its block with a branch each time, and the caller has to
    // set state.block afterwards. Only the tests are doubled, not the body.
    if (!isUp) return emitFor(*known > 0);
    int32_t up = newBlock(state);
    int32_t down = newBlock(state);
    emitBranch(state, isUp, up, down, location);
    state.block = up;
    emitFor(true);
    state.block = down;
    emitFor(false);
  };
  LoopBlocks blocks = newLoopBlocks(state, location);
  forDirection([&](bool goesUp) {
    IrOperator operation = goesUp ? IrOperator::Less : IrOperator::Greater;
    emitBranch(state, emitCompare(state, operation, counter, end, location), blocks.body,
               blocks.exit, location);
  });
  state.block = blocks.body;
  // The variable gets a copy, so that assigning to it in the body does not disturb the counting.
  bindLoopVariable(state, infoOf(state, statement).local, emitPlainCopy(state, counter, location),
                   location);
  lowerLoopBody(state, blocks, syntax.childB, location);
  // Steps of 1 and -1 need no test before the step: the counter has not reached the end yet, so
  // one more gets there at most and stays within the type. For a range from 0 to 10 by 3, the test
  // ends the loop at 9, where the distance 1 is not more than 3.
  if (!known || (*known != 1 && *known != -1)) {
    int32_t add = newBlock(state);
    forDirection([&](bool goesUp) {
      leaveBeforeEnd(state, counter, end, step, goesUp, blocks.exit, add, location);
    });
    state.block = add;
  }
  emitNode(state, IrNodeKind::Binary, counter, {counter, step}, location);
  closeLoop(state, blocks, location);
}

// The value is owned before the temporaries back to the mark are released, as it may depend on one
// of them. The frame stays open, so the caller must close it with leaveFrame behind the loop.
Id<IrLocal> holdValue(LoweringState& state, IrValue value, int32_t mark, SourceLocation location) {
  Id<IrLocal> owned = ownValue(state, value, location);
  releaseTemporariesTo(state, mark, location);
  pushFrame(state, {.kind = IrFrameKind::HeldValue, .held = owned});
  return owned;
}

/// The type of the source, or of an array in place of a short list that only the loop sees.
Id<Type> elementLoopType(LoweringState& state, Id<SyntaxNode> source) {
  constexpr size_t longestArray = 32;
  const NodeInfo& info = infoOf(state, source);
  // Only a list written out in the loop itself can become an array, and only up to 32 elements:
  // [4, 5, 6] becomes an array with a count of 3.
  if (syntaxOf(state, source).kind != NodeKind::ListExpr ||
      info.resolution == NodeResolution::NewList) {
    return info.type;
  }
  size_t count = childList(state.context.tree, source).size();
  if (count > longestArray) return info.type;
  return internType(state.context.types, {.kind = TypeKind::Array,
                                          .first = state.context.types[info.type].first,
                                          .count = int64_t(count)});
}

/// Lists and arrays; `hasIndex` for indexed().
void lowerElementLoop(LoweringState& state, Id<SyntaxNode> statement, Id<SyntaxNode> source,
                      bool hasIndex) {
  SourceLocation location = syntaxOf(state, statement).location;
  const NodeInfo& info = infoOf(state, statement);
  Id<Type> type = elementLoopType(state, source);
  bool isArray = kindOf(state, type) == TypeKind::Array;
  int32_t mark = statementMark(state);
  // Equal types mean that elementLoopType kept the source as it is, so it is lowered like any
  // expression. Otherwise the elements go straight into an array and no list is made.
  IrValue value = type == infoOf(state, source).type
                      ? lowerExpressionValue(state, source)
                      : lowerArrayOf(state, type, childList(state.context.tree, source), location);
  Id<IrLocal> container = holdValue(state, value, mark, location);
  Id<IrLocal> count{};
  // The count of an array is part of its type and thus constant. For a list it stays empty, which
  // makes openCountedLoop ask for the length.
  if (isArray) count = emitIntConstant(state, intType, state.context.types[type].count, location);
  CountedLoop loop = openCountedLoop(state, count, container, location);
  Id<IrLocal> element = loadElement(state, container, type, loop.index, location);
  if (hasIndex) {
    bindLoopVariable(state, info.local, emitPlainCopy(state, loop.index, location), location);
    bindLoopVariable(state, info.secondLocal, element, location);
  } else if (hasNodeFact(info, NodeFact::DestructuresPairs)) {
    std::vector<Id<Type>> types = memberTypesOf(state.context, state.context.types[type].first);
    int32_t field = 0;
    for (Id<Local> variable : {info.local, info.secondLocal}) {
      // A "_" gets no part, but the field number still moves on, so that the second variable takes
      // field 1 even when the first is missing.
      if (variable) {
        Id<IrLocal> part = emitField(state, element, field, types.at(size_t(field)), location);
        bindLoopVariable(state, variable, emitCopy(state, part, location), location);
      }
      field++;
    }
    // The parts were copied, so the pair they came from is no longer needed.
    emitReleaseIfRefCounted(state, element, location);
  } else {
    bindLoopVariable(state, info.local, element, location);
  }
  closeCountedLoop(state, loop, syntaxOf(state, statement).childB, location);
  // Stands in the exit block, which both the normal end and "break" reach, so the container is let
  // go on either way.
  leaveFrame(state, location);
}

void lowerStringLoop(LoweringState& state, Id<SyntaxNode> statement) {
  const SyntaxNode& syntax = syntaxOf(state, statement);
  SourceLocation location = syntax.location;
  Id<IrLocal> text = holdLoopValue(state, syntax.childA);
  Id<IrLocal> count =
      emitOperation(state, BuiltinOperation::StringLength, intType, {text}, location);
  Id<IrLocal> end = emitOperation(state, BuiltinOperation::StringSize, intType, {text}, location);
  // When there are as many characters as units of size, each character takes exactly one. This is
  // found once before the loop and handed to each decoding: length 5 and size 5 are plain, length
  // 4 and size 5 are not.
  Id<IrLocal> isPlain = emitCompare(state, IrOperator::Equal, count, end, location);
  Id<IrLocal> cursor = emitIntConstant(state, intType, 0, location);
  CountedLoop loop{newLoopBlocks(state, location), cursor};
  goOnBelow(state, loop, end, loop.blocks.body, location);
  // StringDecode gets the address of the cursor and moves it on past the character. That is why
  // the loop is closed without a step of its own, and why "continue" needs none either.
  Id<IrLocal> address = emitLocalAddress(state, cursor, location);
  Id<IrLocal> character = emitOperation(state, BuiltinOperation::StringDecode, charType,
                                        {text, address, isPlain}, location);
  bindLoopVariable(state, infoOf(state, statement).local, character, location);
  lowerLoopBody(state, loop.blocks, syntax.childB, location);
  closeLoop(state, loop.blocks, location);
  leaveFrame(state, location);
}

/// `for part in text.split(separator)` makes its parts one by one.
void lowerSplitLoop(LoweringState& state, Id<SyntaxNode> statement) {
  const SyntaxNode& syntax = syntaxOf(state, statement);
  SourceLocation location = syntaxOf(state, syntax.childA).location;
  Id<IrLocal> text = holdLoopValue(state, receiverNodeOf(state, syntax.childA));
  Id<IrLocal> separator = holdLoopValue(state, argumentValueNodes(state, syntax.childA).at(0));
  // Starts at 0, so the test in the head lets the first pass through, and the body runs at least
  // once.
  Id<IrLocal> position = emitIntConstant(state, intType, 0, location);
  LoopBlocks blocks = newLoopBlocks(state, syntax.location);
  Id<IrLocal> zero = emitIntConstant(state, intType, 0, location);
  emitBranch(state, emitCompare(state, IrOperator::GreaterOrEqual, position, zero, location),
             blocks.body, blocks.exit, syntax.location);
  state.block = blocks.body;
  // StringNextPart keeps its place through this address. Nothing else changes the position, so the
  // loop ends once the call leaves a negative number there.
  Id<IrLocal> place = emitLocalAddress(state, position, location);
  Id<IrLocal> part = emitOperation(state, BuiltinOperation::StringNextPart, stringType,
                                   {text, separator, place}, location);
  bindLoopVariable(state, infoOf(state, statement).local, part, location);
  lowerLoopBody(state, blocks, syntax.childB, syntax.location);
  closeLoop(state, blocks, syntax.location);
  // Two values are held, the text and the separator, so two frames are to be closed, the
  // separator's first.
  leaveFrame(state, syntax.location);
  leaveFrame(state, syntax.location);
}

/// Each entry has a number of its own, and later ones have larger numbers. The loop goes by these:
/// it visits what was there when it began and still is, even when entries have moved meanwhile. As
/// a rule the position is the number less a shift. Where that is below 0, the library looks for the
/// next entry; `last` helps it, and is kept out of the way of the common case by its address.
void lowerMapLoop(LoweringState& state, Id<SyntaxNode> statement, Id<SyntaxNode> source,
                  bool hasValue) {
  SourceLocation location = syntaxOf(state, statement).location;
  const NodeInfo& info = infoOf(state, statement);
  Type type = state.context.types[infoOf(state, source).type];
  Id<IrLocal> map = holdLoopValue(state, source);
  auto operate = [&](BuiltinOperation operation, std::initializer_list<Id<IrLocal>> operands) {
    return emitOperation(state, operation, intType, operands, location);
  };
  // Read once before the loop. Entries added by the body get numbers from here on upwards and are
  // therefore not visited.
  Id<IrLocal> end = operate(BuiltinOperation::MapEnd, {map});
  Id<IrLocal> last = emitIntConstant(state, intType, 0, location);
  Id<IrLocal> number = operate(BuiltinOperation::MapStart, {map});
  CountedLoop loop{newLoopBlocks(state, location), number};
  goOnBelow(state, loop, end, newBlock(state), location);

  // Read anew in each pass, because the body may have made entries move. With number 7 and shift 5
  // the entry is at position 2.
  Id<IrLocal> shift = operate(BuiltinOperation::MapShift, {map});
  Id<IrLocal> position = emitBinary(state, IrOperator::Subtract, intType, number, shift, location);
  Id<IrLocal> zero = emitIntConstant(state, intType, 0, location);
  int32_t search = newBlock(state);
  emitBranch(state, emitCompare(state, IrOperator::Less, position, zero, location), search,
             loop.blocks.body, location);
  state.block = search;
  Id<IrLocal> lastAddress = emitLocalAddress(state, last, location);
  // Writes to the same local as the subtraction above, so the body finds the position there
  // whichever way it was reached.
  emitAssign(state, position, operate(BuiltinOperation::MapPlace, {map, lastAddress, number}),
             location);
  // The entry found may have a larger number than the one looked for. The counter takes that
  // number over, so that the step goes on from this entry, and it is tested against the end again.
  emitAssign(state, number, operate(BuiltinOperation::MapEntryNumber, {map, position}), location);
  goOnBelow(state, loop, end, loop.blocks.body, location);

  Id<IrLocal> isUsed =
      emitOperation(state, BuiltinOperation::MapEntryUsed, boolType, {map, position}, location);
  int32_t used = newBlock(state);
  // An entry that is no longer in use is skipped through the next block. Going to the head instead
  // would test the same number again without end.
  emitBranch(state, isUsed, used, loop.blocks.next, location);
  state.block = used;
  Id<IrLocal> key =
      emitOperation(state, BuiltinOperation::MapEntryKey, type.first, {map, position}, location);
  bindLoopVariable(state, info.local, key, location);
  if (hasValue) {
    Id<IrLocal> value = emitOperation(state, BuiltinOperation::MapEntryValue, type.second,
                                      {map, position}, location);
    bindLoopVariable(state, info.secondLocal, value, location);
  }
  closeCountedLoop(state, loop, syntaxOf(state, statement).childB, location);
  leaveFrame(state, location);
}

void lowerEnumerationLoop(LoweringState& state, Id<SyntaxNode> statement) {
  SourceLocation location = syntaxOf(state, statement).location;
  const NodeInfo& info = infoOf(state, statement);
  const std::vector<EnumerationMember>& members =
      state.context.declarations[info.declaration].enumerationMembers;
  // The values of the members need not follow each other, so they are put into an array and the
  // loop counts through its indexes. Members with the values 1, 4 and 9 are visited with the
  // indexes 0, 1 and 2.
  Id<Type> type =
      internType(state.context.types,
                 {.kind = TypeKind::Array, .first = i32Type, .count = int64_t(members.size())});
  Id<IrLocal> values = emitDefault(state, type, {}, location);
  Id<IrLocal> address = emitLocalAddress(state, values, location);
  for (size_t i = 0; i < members.size(); i++) {
    Id<IrLocal> index = emitIntConstant(state, intType, int64_t(i), location);
    Id<IrLocal> element = emitElementAddress(state, address, index, type, i32Type, true, location);
    emitStore(state, element, emitIntConstant(state, i32Type, members[i].value, location),
              location);
  }
  // The count is fixed, so no list is passed. Without members it is 0 and the body is never
  // entered. The array holds plain numbers and needs no frame to release it.
  Id<IrLocal> count = emitIntConstant(state, intType, int64_t(members.size()), location);
  CountedLoop loop = openCountedLoop(state, count, {}, location);
  bindLoopVariable(state, info.local, loadElement(state, values, type, loop.index, location),
                   location);
  closeCountedLoop(state, loop, syntaxOf(state, statement).childB, location);
}

void lowerPoolLoop(LoweringState& state, Id<SyntaxNode> statement) {
  const SyntaxNode& syntax = syntaxOf(state, statement);
  SourceLocation location = syntax.location;
  Id<Type> type = state.context.types[infoOf(state, syntax.childA).type].first;
  Id<IrLocal> pool = holdLoopValue(state, syntax.childA);
  // The object of the last pass is held until the next one is found: the body may have taken it out
  // of the pool, whose storage would move on.
  Id<IrLocal> current = emitZeroConstant(state, nullableType(state, type), location);
  pushFrame(state, {.kind = IrFrameKind::HeldValue, .held = current});
  LoopBlocks blocks = newLoopBlocks(state, location);
  // This stands in the head, so "continue" also moves on to the next object.
  Id<IrLocal> next = emitOperation(state, BuiltinOperation::PoolNext, nullableType(state, type),
                                   {pool, current}, location);
  emitReleaseIfRefCounted(state, current, location);
  emitAssign(state, current, next, location);
  emitBranch(state, emitHasValue(state, current, location), blocks.body, blocks.exit, location);
  state.block = blocks.body;
  // The loop variable gets a reference besides the one in `current`, so assigning to the variable
  // does not let go of the object that the search goes on from.
  Id<IrLocal> object = emitCopy(state, emitPayload(state, current, type, location), location);
  bindLoopVariable(state, infoOf(state, statement).local, object, location);
  lowerLoopBody(state, blocks, syntax.childB, location);
  closeLoop(state, blocks, location);
  // Closes the frames in reverse order: first the current object, then the pool it came from.
  leaveFrame(state, location);
  leaveFrame(state, location);
}

}  // namespace

// Evaluates the source of a loop once and keeps it until the caller calls leaveFrame. The mark is
// taken before the lowering, so that only temporaries of this expression are released.
Id<IrLocal> holdLoopValue(LoweringState& state, Id<SyntaxNode> node) {
  int32_t mark = statementMark(state);
  IrValue value = lowerExpressionValue(state, node);
  return holdValue(state, value, mark, syntaxOf(state, node).location);
}

// The condition and the body hang on a branch node below the statement, as for "if". The next
// block has no step here and only leads back to the head.
void lowerWhile(LoweringState& state, Id<SyntaxNode> statement) {
  SourceLocation location = syntaxOf(state, statement).location;
  Id<SyntaxNode> branch = syntaxOf(state, statement).childA;
  LoopBlocks blocks = newLoopBlocks(state, location);
  // Lowered in the head, so the condition is evaluated before each pass, the first one included.
  lowerIfCondition(state, branch, blocks.body, blocks.exit);
  state.block = blocks.body;
  lowerLoopBody(state, blocks, syntaxOf(state, branch).childB, location);
  closeLoop(state, blocks, location);
}

// Chooses the lowering by what was recorded about the statement; nothing is emitted when no kind
// of iteration was.
void lowerFor(LoweringState& state, Id<SyntaxNode> statement) {
  Id<SyntaxNode> source = syntaxOf(state, statement).childA;
  // The value that indexed() and entries() are called on.
  auto receiver = [&] { return receiverNodeOf(state, source); };
  switch (IterationKind(infoOf(state, statement).iteration)) {
    case IterationKind::None: return;
    case IterationKind::Range: return lowerRangeLoop(state, statement);
    case IterationKind::List:
      // A split that is looped over directly never becomes a list. Other lists go on to the
      // element loop, which they share with arrays.
      if (infoOf(state, source).builtin == Builtin::StringSplit) {
        return lowerSplitLoop(state, statement);
      }
      [[fallthrough]];
    case IterationKind::Array: return lowerElementLoop(state, statement, source, false);
    // For indexed() and entries() the call itself is not lowered; the loop runs over the value
    // they are called on and fills the second variable as well.
    case IterationKind::IndexedList:
    case IterationKind::IndexedArray: return lowerElementLoop(state, statement, receiver(), true);
    case IterationKind::String: return lowerStringLoop(state, statement);
    case IterationKind::Map: return lowerMapLoop(state, statement, source, false);
    case IterationKind::MapEntries: return lowerMapLoop(state, statement, receiver(), true);
    case IterationKind::Enumeration: return lowerEnumerationLoop(state, statement);
    case IterationKind::Pool: return lowerPoolLoop(state, statement);
  }
}

}  // namespace rung
