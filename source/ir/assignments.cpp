/*
 * Emits the IR for plain, multiple and augmented assignments. lowerAssignment first tries to
 * change a text in place, then handles variables, map entries and other places in that order. The
 * special forms test the syntax before they emit a node, so one that does not fit falls through to
 * the general path. That path fixes the place, evaluates the value and makes the address last,
 * because evaluating may move memory. Marks taken at the beginning of a statement bound the
 * temporaries released at its end, and pins cover values that wait while others are evaluated.
 */
#include "ir/assignments.h"

#include <algorithm>
#include <functional>

#include "ir/calls.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/frames.h"
#include "ir/places.h"
#include "model/builtins.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Two expressions that surely denote the same value.
bool isSameOperand(const LoweringState& state, Id<SyntaxNode> first, Id<SyntaxNode> second) {
  // The answer errs towards false, which costs a faster form but not correctness. `self.count`
  // matches itself, while `other.count` does not, since nothing here proves that the object before
  // the dot is the same.
  const SyntaxNode& a = syntaxOf(state, first);
  const SyntaxNode& b = syntaxOf(state, second);
  if (a.kind != b.kind) return false;
  const NodeInfo& infoA = infoOf(state, first);
  const NodeInfo& infoB = infoOf(state, second);
  switch (a.kind) {
    case NodeKind::NameExpr:
      return infoA.resolution == NodeResolution::Local &&
             infoB.resolution == NodeResolution::Local && infoA.local && infoA.local == infoB.local;
    case NodeKind::MemberExpr:
      return syntaxOf(state, a.childA).kind == NodeKind::SelfExpr &&
             syntaxOf(state, b.childA).kind == NodeKind::SelfExpr &&
             infoA.resolution == NodeResolution::Field &&
             infoB.resolution == NodeResolution::Field && a.text == b.text;
    case NodeKind::IntegerExpr:
    case NodeKind::BoolExpr: return a.intValue == b.intValue;
    case NodeKind::StringExpr: return a.text == b.text;
    default: return false;
  }
}

/// Whether a value is built from literals, names and reads of `map[key]` that have a default, as in
/// `counts.get(word).or_default(0) + 1`. Adds the reads to `reads`.
bool isSimpleOperand(const LoweringState& state, Id<SyntaxNode> node, Id<SyntaxNode> map,
                     Id<SyntaxNode> key, std::vector<Id<SyntaxNode>>& reads) {
  // For `counts.get(word).or_default(0) + 1` the sum leads to both sides: the call is checked
  // below and becomes the one read, and the 1 is a literal. `reads` may have grown even when the
  // answer is false, so it means something only after true.
  const SyntaxNode& syntax = syntaxOf(state, node);
  const NodeInfo& info = infoOf(state, node);
  switch (syntax.kind) {
    case NodeKind::IntegerExpr:
    case NodeKind::FloatExpr:
    case NodeKind::BoolExpr: return true;
    case NodeKind::NameExpr:
      return info.resolution == NodeResolution::Local ||
             info.resolution == NodeResolution::Constant;
    case NodeKind::UnaryExpr:
      // An operator that is a function of a record could run code that changes the map, so it is
      // refused, here and for two operands.
      return info.resolution != NodeResolution::FunctionCall &&
             isSimpleOperand(state, syntax.childA, map, key, reads);
    case NodeKind::BinaryExpr:
      return info.resolution != NodeResolution::FunctionCall &&
             isSimpleOperand(state, syntax.childA, map, key, reads) &&
             isSimpleOperand(state, syntax.childB, map, key, reads);
    case NodeKind::CallExpr: break;
    default: return false;
  }
  if (info.builtin != Builtin::NullableOrDefault ||
      syntaxOf(state, syntax.childA).kind != NodeKind::MemberExpr) {
    return false;
  }
  Id<SyntaxNode> lookup = syntaxOf(state, syntax.childA).childA;
  const SyntaxNode& lookupSyntax = syntaxOf(state, lookup);
  if (lookupSyntax.kind != NodeKind::CallExpr || infoOf(state, lookup).builtin != Builtin::MapGet ||
      syntaxOf(state, lookupSyntax.childA).kind != NodeKind::MemberExpr) {
    return false;
  }
  // Map and key must be those of the target, and the default must be constant-like, since the
  // update evaluates it before the search and not where the read stands.
  std::vector<Id<SyntaxNode>> arguments = argumentValueNodes(state, lookup);
  if (arguments.size() != 1 ||
      !isSameOperand(state, syntaxOf(state, lookupSyntax.childA).childA, map) ||
      !isSameOperand(state, arguments[0], key) ||
      !isConstantLike(state, argumentValueNodes(state, node).at(0))) {
    return false;
  }
  reads.push_back(node);
  return true;
}

// A key and who owns it. An owned key is handed over to the map operation; the stores below emit
// no release of their own for it.
struct MapKey {
  Id<IrLocal> local{};
  bool isBorrowed = false;  // the map retains it when it keeps it
};

/// The key of a store. A text is borrowed from its variable when `isUsedAtOnce`: searching for it
/// runs no code of the program that could change the variable.
MapKey lowerMapKey(LoweringState& state, Id<SyntaxNode> key, Id<Type> mapType, bool isUsedAtOnce) {
  Id<Type> type = state.context.types[mapType].first;
  IrValue value = lowerExpressionAs(state, key, type);
  // A temporary is left out because no variable holds it. In `m[name] = 1` the key can be borrowed
  // from `name`, while a text joined just for the key is owned.
  if (isUsedAtOnce && !value.isTemporary && kindOf(state, type) == TypeKind::String) {
    return {value.local, true};
  }
  return {ownValue(state, value, syntaxOf(state, key).location)};
}

/// `map[key] = ... map.get(key).or_default(x) ...` with one search of the map. False, and nothing
/// is emitted, when the statement is not of this form.
bool lowerMapEntryUpdate(LoweringState& state, Id<SyntaxNode> target, Id<SyntaxNode> value) {
  Id<SyntaxNode> map = syntaxOf(state, target).childA;
  Id<SyntaxNode> key = syntaxOf(state, target).childB;
  Id<Type> type = infoOf(state, target).type;
  std::vector<Id<SyntaxNode>> reads;
  // Comparing map and key with themselves asks whether they are of a kind that isSameOperand
  // accepts at all. With two reads, as in `m[k] = m.get(k).or_default(0) +
  // m.get(k).or_default(1)`, the plain store is taken, because one entry with one default cannot
  // stand for both.
  if (!isScalarKind(state.context, type) || !isConstantLike(state, key) ||
      !isSameOperand(state, map, map) || !isSameOperand(state, key, key) ||
      !isSimpleOperand(state, value, map, key, reads) || reads.size() != 1) {
    return false;
  }
  SourceLocation location = syntaxOf(state, target).location;
  Id<Type> mapType = infoOf(state, map).type;
  int32_t mark = statementMark(state);
  Id<IrPlace> place = placeOf(state, map);
  MapKey usedKey = lowerMapKey(state, key, mapType, true);
  Id<IrLocal> defaultValue =
      lowerExpressionAsOwned(state, argumentValueNodes(state, reads[0]).at(0), type);
  Id<IrLocal> mapValue = loadContainer(state, place, mapType, location);
  // The operation gives the address of the value in the map. It gets the default so that the load
  // below finds a value for a new key too.
  Id<IrLocal> entry = emitOperation(state, BuiltinOperation::MapEntry, pointerTypeOf(state, type),
                                    {mapValue, usedKey.local, defaultValue}, location);
  state.program.nodes[lastNodeOfCurrentBlock(state)].integer = usedKey.isBorrowed;
  Id<IrLocal> current = emitLoad(state, entry, type, location);
  // While the read is registered here, lowering it gives the loaded value instead of a second
  // search. It is removed right after, so that the local does not stand for this node any longer.
  state.replacedValues.add(reads[0], borrowed(current));
  Id<IrLocal> result = lowerExpressionAsOwned(state, value, type);
  state.replacedValues.remove(reads[0]);
  // For a new word in `counts[word] = counts.get(word).or_default(0) + 1` the load gives 0 and
  // this writes 1. The address still holds, as isSimpleOperand let no function of the program into
  // the value, and a scalar needs no release of the old one.
  emitStore(state, entry, result, location);
  releaseTemporariesTo(state, mark, location);
  return true;
}

void lowerMapStore(LoweringState& state, Id<SyntaxNode> target, Id<SyntaxNode> value) {
  Id<SyntaxNode> map = syntaxOf(state, target).childA;
  SourceLocation location = syntaxOf(state, target).location;
  Id<Type> mapType = infoOf(state, map).type;
  int32_t mark = statementMark(state);
  int32_t pins = pinMark(state);
  Id<IrPlace> place = placeOf(state, map);
  // The key is evaluated before the value. In `m[name] = change()` the call could assign `name`
  // while the key waits, so the key is borrowed only when the value is constant-like.
  MapKey key =
      lowerMapKey(state, syntaxOf(state, target).childB, mapType, isConstantLike(state, value));
  if (!key.isBorrowed) pinTemporary(state, temporary(key.local));
  Id<IrLocal> stored = lowerExpressionAsOwned(state, value, infoOf(state, target).type);
  unpinTemporariesTo(state, pins);
  // The map is loaded after the value, so that the store goes to the map that the place holds by
  // then.
  Id<IrLocal> mapValue = loadContainer(state, place, mapType, location);
  emitOperation(state, BuiltinOperation::MapSet, {}, {mapValue, key.local, stored}, location);
  state.program.nodes[lastNodeOfCurrentBlock(state)].integer = key.isBorrowed;
  releaseTemporariesTo(state, mark, location);
}

// True for `rows[i]` and `rows[i].name.first`, false for `self.name`: the walk goes down the
// members to what they start from. An index into a map counts as well.
bool isInElement(const LoweringState& state, Id<SyntaxNode> place) {
  while (syntaxOf(state, place).kind == NodeKind::MemberExpr) place = syntaxOf(state, place).childA;
  return syntaxOf(state, place).kind == NodeKind::IndexExpr;
}

/// Whether the text is always a single character, whatever a condition in it chooses.
bool isOneCharacter(const LoweringState& state, Id<SyntaxNode> text) {
  const SyntaxNode& syntax = syntaxOf(state, text);
  // The size counts bytes, so a letter with an accent, which takes two or more in UTF-8, is no
  // single character here.
  if (isTextConstant(syntax)) return syntax.text.view().size() == 1;
  if (syntax.kind == NodeKind::ConditionalExpr) {
    return isOneCharacter(state, syntax.childA) && isOneCharacter(state, syntax.childB);
  }
  return infoOf(state, shownValue(state, text)).type == charType;
}

// A condition that picks between characters is singled out because it can be added as a character,
// without making a text for either choice.
bool isChosenCharacter(const LoweringState& state, Id<SyntaxNode> text) {
  return syntaxOf(state, text).kind == NodeKind::ConditionalExpr && isOneCharacter(state, text);
}

/// The character of which such a text consists.
Id<IrLocal> lowerCharacter(LoweringState& state, Id<SyntaxNode> text, Id<Type> /*type*/) {
  // Expects a text for which isOneCharacter holds. It passes itself to lowerConditionalValue for
  // the branches, so nested conditions work, and that is why it has a type parameter that it does
  // not use. The text "A" becomes the constant 65.
  const SyntaxNode& syntax = syntaxOf(state, text);
  if (isTextConstant(syntax)) {
    return emitIntConstant(state, charType, syntax.text.view()[0], syntax.location);
  }
  if (syntax.kind == NodeKind::ConditionalExpr) {
    return lowerConditionalValue(state, text, charType, lowerCharacter).local;
  }
  return lowerExpressionValue(state, shownValue(state, text)).local;
}

/// Whether nobody but the statements that name the variable can see it.
bool isOwnVariable(const LoweringState& state, Id<SyntaxNode> target) {
  // A boxed variable, or one whose address is taken, can change through other code, so a call in
  // the same statement might alter it unnoticed.
  Id<Local> variable = infoOf(state, target).local;
  return syntaxOf(state, target).kind == NodeKind::NameExpr && variable &&
         !isBoxedVariable(state, variable) && !state.addressOfLocal.contains(variable);
}

/// Whether the values can be appended while others are still to be evaluated: those do not see it.
bool growsUnseen(const LoweringState& state, Id<SyntaxNode> target,
                 std::span<const Id<SyntaxNode>> values) {
  // Names are compared by their text, so another variable of the same name also prevents the early
  // append; that errs on the careful side.
  auto isTarget = [&](const SyntaxNode& node) {
    return node.kind == NodeKind::NameExpr && node.text == syntaxOf(state, target).text;
  };
  return isOwnVariable(state, target) && std::ranges::none_of(values, [&](Id<SyntaxNode> value) {
           return anyNode(state.context, value, isTarget);
         });
}

/// What waits to be appended to a text while other parts are still to be evaluated.
struct AppendedPart {
  Id<IrLocal> local;
  BuiltinOperation operation = BuiltinOperation::StringAppend;
  bool isOwned = false;
};

AppendedPart lowerAppendedPart(LoweringState& state, Id<SyntaxNode> value,
                               SourceLocation location) {
  const SyntaxNode& syntax = syntaxOf(state, value);
  if (isTextConstant(syntax)) return {emitStringConstant(state, syntax.text, location)};
  if (isChosenCharacter(state, value)) {
    return {lowerCharacter(state, value, charType), BuiltinOperation::StringAppendInt};
  }
  Id<SyntaxNode> node = shownValue(state, value);
  if (!isAppendedAtOnce(state, node)) {
    return {lowerAsText(state, node), BuiltinOperation::StringAppend, true};
  }
  // The copy keeps the value of this moment: in `text += f"{n}{next()}"` the call may change `n`
  // before anything is appended.
  Id<IrLocal> number = emitCopy(state, lowerExpressionValue(state, node).local, location);
  return {number, BuiltinOperation::StringAppendInt};
}

void appendParts(LoweringState& state, Id<IrPlace> place, std::span<const Id<SyntaxNode>> values,
                 SourceLocation location) {
  // All parts are evaluated before the first is appended, so a part that reads the text still sees
  // the old one. The address is made after them because evaluating may have moved the place.
  std::vector<AppendedPart> parts;
  int32_t pins = pinMark(state);
  for (Id<SyntaxNode> value : values) {
    parts.push_back(lowerAppendedPart(state, value, location));
    if (parts.back().isOwned) pinTemporary(state, temporary(parts.back().local));
  }
  unpinTemporariesTo(state, pins);
  Id<IrLocal> address = placeAddress(state, place, location);
  for (const AppendedPart& part : parts) {
    emitOperation(state, part.operation, {}, {address, part.local}, location);
  }
  for (const AppendedPart& part : parts) {
    if (part.isOwned) emitReleaseIfRefCounted(state, part.local, location);
  }
}

/// Appends a single text, or the character or number that it shows.
void appendText(LoweringState& state, Id<IrPlace> place, Id<SyntaxNode> text,
                SourceLocation location) {
  // A different node means that the text merely shows a character or number, which is then
  // appended directly, without a text in between.
  Id<SyntaxNode> value = shownValue(state, text);
  auto operation =
      value == text ? BuiltinOperation::StringAppend : BuiltinOperation::StringAppendInt;
  IrValue added = lowerExpressionValue(state, value);
  emitOperation(state, operation, {}, {placeAddress(state, place, location), added.local},
                location);
  releaseIfTemporary(state, added, location);
}

/// The place of a text that the statement reads, at `read`, before it evaluates anything else.
Id<IrPlace> readPlace(LoweringState& state, Id<SyntaxNode> target, Id<SyntaxNode> read) {
  Id<IrPlace> place = placeOf(state, target);
  if (!isInElement(state, read)) return place;
  // The element may not be there.
  Id<IrLocal> address = placeAddress(state, place, syntaxOf(state, read).location);
  // The address found now stands for the element from here on, so later steps do not look it up
  // again. That holds because an element is no own variable, and for such targets the callers
  // accept only parts that leave the place alone.
  return state.places.add(
      {.kind = IrPlaceKind::AtAddress, .local = address, .type = infoOf(state, read).type});
}

/// Two expressions that surely denote the same variable, field or element.
bool isSamePlace(const LoweringState& state, Id<SyntaxNode> first, Id<SyntaxNode> second) {
  // Unlike isSameOperand, this follows whole chains: `self.lines[i].text` matches itself because
  // each link does.
  const SyntaxNode& a = syntaxOf(state, first);
  const SyntaxNode& b = syntaxOf(state, second);
  if (a.kind != b.kind) return false;
  switch (a.kind) {
    case NodeKind::SelfExpr: return true;
    case NodeKind::NameExpr: return isSameOperand(state, first, second);
    case NodeKind::MemberExpr:
      return infoOf(state, first).resolution == NodeResolution::Field &&
             infoOf(state, second).resolution == NodeResolution::Field && a.text == b.text &&
             isSamePlace(state, a.childA, b.childA);
    case NodeKind::IndexExpr:
      // Elements of maps are left out, and the index of a list must be something that
      // isSameOperand accepts, such as a local or a literal: `rows[i]` qualifies, `rows[i + 1]`
      // does not.
      return kindOf(state, infoOf(state, a.childA).type) == TypeKind::List &&
             isSamePlace(state, a.childA, b.childA) && isSameOperand(state, a.childB, b.childB);
    default: return false;
  }
}

/// Puts what the parts make up in front of the text.
void lowerStringPrepend(LoweringState& state, Id<SyntaxNode> target,
                        std::span<const Id<SyntaxNode>> parts) {
  SourceLocation location = syntaxOf(state, target).location;
  int32_t mark = statementMark(state);
  Id<IrPlace> place = placeOf(state, target);
  IrValue added = parts.size() == 1 && isOneCharacter(state, parts[0])
                      ? borrowed(lowerCharacter(state, parts[0], charType))
                      : joinParts(state, parts, location);
  // Position 0 puts the new text in front: with "c" in the place and the parts "a" and "b", "ab"
  // is inserted and "abc" results.
  Id<IrLocal> start = emitIntConstant(state, intType, 0, location);
  emitOperation(state, BuiltinOperation::StringInsert, {},
                {placeAddress(state, place, location), start, added.local}, location);
  releaseIfTemporary(state, added, location);
  releaseTemporariesTo(state, mark, location);
}

/// Whether the assignment only adds to the text, with these parts of the new one:
/// `text = text + a + b`, `text = f"{text}{a}{b}"` or `text = a + b + text`.
bool addsToText(const LoweringState& state, Id<SyntaxNode> target,
                std::span<const Id<SyntaxNode>> parts) {
  // The check at the end leaves out the text itself, with the bool as offset. Three parts give
  // subspan(1, 2) for `text + a + b` and subspan(0, 2) for `a + b + text`, which is `a` and `b`
  // both times.
  if (parts.size() < 2) return false;
  bool isAppended = isSamePlace(state, target, parts.front());
  if (!isAppended && (isInElement(state, target) || !isSamePlace(state, target, parts.back()))) {
    return false;
  }
  // The text is read before the values are evaluated, which must not change it.
  return isOwnVariable(state, target) ||
         std::ranges::all_of(parts.subspan(isAppended, parts.size() - 1),
                             [&](Id<SyntaxNode> part) { return isQuietPart(state, part); });
}

/// Whether the expression is `text.slice(...)` of the text in the place.
bool isSliceOf(const LoweringState& state, Id<SyntaxNode> place, Id<SyntaxNode> value) {
  return syntaxOf(state, value).kind == NodeKind::CallExpr &&
         infoOf(state, value).builtin == Builtin::StringSlice &&
         isSamePlace(state, place, receiverNodeOf(state, value));
}

/// Whether the assignment leaves a part of the text in its place: `text = text.slice(1, 5)`. The
/// text is read before the positions are evaluated, which must not change it.
bool keepsPart(const LoweringState& state, Id<SyntaxNode> target, Id<SyntaxNode> value) {
  return isSliceOf(state, target, value) &&
         (isOwnVariable(state, target) ||
          allSideEffectFree(state, argumentValueNodes(state, value)));
}

void lowerKeptPart(LoweringState& state, Id<SyntaxNode> target, Id<SyntaxNode> slice) {
  SourceLocation location = syntaxOf(state, target).location;
  int32_t mark = statementMark(state);
  // A missing element has to be noticed here, before the positions are evaluated, as the written
  // `text.slice(...)` reads the text first.
  Id<IrPlace> place = readPlace(state, target, receiverNodeOf(state, slice));
  std::vector<Id<SyntaxNode>> positions = argumentValueNodes(state, slice);
  Id<IrLocal> start = lowerExpressionAsOwned(state, positions.at(0), intType);
  Id<IrLocal> end = lowerExpressionAsOwned(state, positions.at(1), intType);
  emitOperation(state, BuiltinOperation::StringKeepPart, {},
                {placeAddress(state, place, location), start, end}, location);
  releaseTemporariesTo(state, mark, location);
}

/// Whether the assignment replaces a part of the text, with these parts of the new one:
/// `text = text.slice(0, i) + a + b + text.slice(j, length(text))`.
bool replacesPart(const LoweringState& state, Id<SyntaxNode> target,
                  std::span<const Id<SyntaxNode>> parts) {
  // Two parts are enough: `text = text.slice(0, i) + text.slice(j, length(text))` cuts a piece out
  // and puts nothing in.
  if (parts.size() < 2 || !isSliceOf(state, target, parts.front()) ||
      !isSliceOf(state, target, parts.back())) {
    return false;
  }
  std::vector<Id<SyntaxNode>> first = argumentValueNodes(state, parts.front());
  std::vector<Id<SyntaxNode>> last = argumentValueNodes(state, parts.back());
  const SyntaxNode& start = syntaxOf(state, first[0]);
  // The first slice must start at a literal 0 and the last one end at the length of the same text.
  // Otherwise the new text would also lose its beginning or its end, which replacing one part
  // cannot express.
  if (start.kind != NodeKind::IntegerExpr || start.intValue != 0 ||
      infoOf(state, last[1]).builtin != Builtin::Length ||
      !isSamePlace(state, target, argumentValueNodes(state, last[1]).at(0))) {
    return false;
  }
  // Other code cannot reach an own variable, so there the parts may have side effects. For other
  // places the two inner positions and the parts between the slices must leave the text alone.
  return isOwnVariable(state, target) ||
         (isSideEffectFree(state, first[1]) && isSideEffectFree(state, last[0]) &&
          std::ranges::all_of(parts.subspan(1, parts.size() - 2),
                              [&](Id<SyntaxNode> part) { return isQuietPart(state, part); }));
}

void lowerReplacedPart(LoweringState& state, Id<SyntaxNode> target,
                       std::span<const Id<SyntaxNode>> parts) {
  SourceLocation location = syntaxOf(state, target).location;
  int32_t mark = statementMark(state);
  int32_t pins = pinMark(state);
  Id<IrPlace> place = readPlace(state, target, receiverNodeOf(state, parts.front()));
  // The range to replace runs from the second argument of the first slice to the first argument of
  // the last one. They are evaluated before and after the middle parts, so that effects keep the
  // order of the source.
  Id<IrLocal> start =
      lowerExpressionAsOwned(state, argumentValueNodes(state, parts.front())[1], intType);
  // Without middle parts an empty text goes in, so one operation serves for cutting and for
  // replacing.
  IrValue added = parts.size() == 2
                      ? borrowed(emitStringConstant(state, {}, location))
                      : joinParts(state, parts.subspan(1, parts.size() - 2), location);
  pinTemporary(state, added);
  Id<IrLocal> end =
      lowerExpressionAsOwned(state, argumentValueNodes(state, parts.back())[0], intType);
  unpinTemporariesTo(state, pins);
  emitOperation(state, BuiltinOperation::StringReplacePart, {},
                {placeAddress(state, place, location), start, end, added.local}, location);
  releaseIfTemporary(state, added, location);
  releaseTemporariesTo(state, mark, location);
}

/// An assignment whose new text is made of the old one changes that. False, and nothing is emitted,
/// for other assignments.
bool lowerTextChange(LoweringState& state, Id<SyntaxNode> target, Id<SyntaxNode> value) {
  if (kindOf(state, infoOf(state, target).type) != TypeKind::String) return false;
  std::vector<Id<SyntaxNode>> parts = partsOfText(state, value);
  if (keepsPart(state, target, value)) {
    lowerKeptPart(state, target, value);
  } else if (replacesPart(state, target, parts)) {
    lowerReplacedPart(state, target, parts);
  } else if (!addsToText(state, target, parts)) {
    return false;
  } else if (isSamePlace(state, target, parts.front())) {
    // If the text stands at both ends, as in `text = text + a + text`, this branch is taken, and
    // the last part is evaluated before the text grows.
    lowerStringAppend(state, target, std::span(parts).subspan(1), parts.front());
  } else {
    lowerStringPrepend(state, target, std::span(parts).first(parts.size() - 1));
  }
  return true;
}

Id<IrLocal> lowerAugmentedValue(LoweringState& state, Id<SyntaxNode> statement, Id<IrLocal> current,
                                Id<Type> type) {
  const SyntaxNode& syntax = syntaxOf(state, statement);
  SourceLocation location = syntax.location;
  Id<Function> method = infoOf(state, statement).function;
  if (!method) {
    // The amount of a shift keeps its own type, while for the other operators the right side is
    // brought to the type of the target.
    IrValue value = isShift(syntax.operation) ? lowerExpressionValue(state, syntax.childB)
                                              : lowerExpressionAs(state, syntax.childB, type);
    return emitBinary(state, operatorOf(syntax.operation), type, current, value.local, location);
  }
  CallMarks marks = callMarks(state);
  IrArgument argument =
      lowerArgument(state, syntax.childB, state.context.functions[method].parameters.at(0));
  pinTemporary(state, argument.value);
  // The receiver goes by address, so a function that changes its receiver changes `current`. The
  // caller therefore passes a separate local in that case, not the variable.
  IrArgument receiver{.value = borrowed(emitLocalAddress(state, current, location))};
  return emitFunctionCall(state, method, receiver, {argument}, marks, location).local;
}

/// a, b = x, y without a tuple: each target takes its value over. The assignments read them as
/// elements of the hidden local.
void assignElements(LoweringState& state, Id<SyntaxNode> tuple,
                    std::span<const Id<SyntaxNode>> assignments) {
  const Type& type = state.context.types[infoOf(state, tuple).type];
  const std::vector<Id<Member>>& members = state.context.declarations[type.declaration].members;
  int32_t pins = pinMark(state);
  std::vector<IrValue> values;
  // The elements are all evaluated before a target is written: `a, b = b, a` with 1 and 2 first
  // sets 2 and 1 aside and then stores them, so the values are swapped.
  for (Id<SyntaxNode> element : childList(state.context.tree, tuple)) {
    int32_t mark = statementMark(state);
    Id<Type> elementType = state.context.members[members[values.size()]].type;
    values.push_back(temporary(lowerExpressionAsOwned(state, element, elementType)));
    releaseTemporariesTo(state, mark, syntaxOf(state, element).location);
    pinTemporary(state, values.back());
  }
  unpinTemporariesTo(state, pins);
  auto valueOf = [&](Id<SyntaxNode> assignment) {
    Id<SyntaxNode> element = syntaxOf(state, assignment).childB;
    // The index in the element's syntax picks the value. Taking it out leaves an empty one, so
    // what remains in `values` belongs to no assignment and ends with the statement.
    return std::exchange(values[size_t(syntaxOf(state, syntaxOf(state, element).childB).intValue)],
                         {});
  };
  std::vector<IrValue> assigned;
  for (Id<SyntaxNode> assignment : assignments) assigned.push_back(valueOf(assignment));
  for (IrValue discarded : values) {
    if (discarded) state.statementTemporaries.push_back(discarded.local);
  }
  // Those that wait longest lie at the bottom.
  for (size_t i = assigned.size(); i-- > 0;) pinTemporary(state, assigned[i]);
  for (size_t i = 0; i < assigned.size(); i++) {
    Id<SyntaxNode> element = syntaxOf(state, assignments[i]).childB;
    // lowerAssignment meets the element as an ordinary right side and gets the value set aside for
    // it instead of a read of the tuple.
    state.replacedValues.add(element, assigned[i]);
    lowerAssignment(state, assignments[i]);
    state.replacedValues.remove(element);
    // Drops the pin of the value just assigned. With three values, two pins remain after the first
    // round, one after the second and none after the third, which is why they were pinned in
    // reverse.
    unpinTemporariesTo(state, pins + int32_t(assigned.size() - 1 - i));
  }
}

}  // namespace

void lowerStringAppend(LoweringState& state, Id<SyntaxNode> target,
                       std::span<const Id<SyntaxNode>> values, Id<SyntaxNode> read) {
  // A function that makes a text can append it when nothing else is evaluated in between.
  auto call = std::ranges::find_if(values, [&](Id<SyntaxNode> value) {
    return infoOf(state, value).resolution == NodeResolution::FunctionCall;
  });
  // Counts the values up to and including the first call. For `text += a + make() + b` that is 2,
  // so `a` and `make()` are appended first and `b` in a second round. Without a call it is one
  // more than the size, and nothing is split.
  size_t first = size_t(call - values.begin()) + 1;
  if (first < values.size() && growsUnseen(state, target, values)) {
    // No `read` is passed on: an own variable is a plain name, so there is no element that could
    // be missing.
    lowerStringAppend(state, target, values.first(first));
    return lowerStringAppend(state, target, values.subspan(first));
  }
  SourceLocation location = syntaxOf(state, target).location;
  int32_t mark = statementMark(state);
  Id<IrPlace> place = read ? readPlace(state, target, read) : placeOf(state, target);
  if (values.size() == 1 && kindOf(state, infoOf(state, values[0]).type) == TypeKind::String &&
      !isChosenCharacter(state, values[0])) {
    appendText(state, place, values[0], location);
  } else {
    appendParts(state, place, values, location);
  }
  releaseTemporariesTo(state, mark, location);
}

void lowerAssignment(LoweringState& state, Id<SyntaxNode> statement) {
  const SyntaxNode& syntax = syntaxOf(state, statement);
  Id<SyntaxNode> target = syntax.childA;
  const SyntaxNode& targetSyntax = syntaxOf(state, target);
  const NodeInfo& info = infoOf(state, statement);
  SourceLocation location = syntax.location;
  // A declaration is left out since its variable has no old text to change.
  if (!info.local && syntax.childB && lowerTextChange(state, target, syntax.childB)) return;
  if (targetSyntax.kind == NodeKind::NameExpr) {
    Id<Local> variable = info.local ? info.local : infoOf(state, target).local;
    if (!variable) {  // the discard name
      releaseIfTemporary(state, lowerExpressionValue(state, syntax.childB), location);
      return;
    }
    bool isDeclaration = bool(info.local);
    variableLocal(state, variable);
    Id<Type> type = state.context.locals[variable].type;
    if (hasNodeFact(info, NodeFact::WithoutValue)) {
      // A boxed variable gets a default at its declaration even without a value; for others
      // nothing is emitted.
      if (!isBoxedVariable(state, variable)) return;
      assignVariable(state, variable, emitDefault(state, type, {}, location), true, location);
      return;
    }
    Id<IrLocal> value = lowerExpressionAsOwned(state, syntax.childB, type);
    assignVariable(state, variable, value, isDeclaration, location);
    return;
  }
  if (targetSyntax.kind == NodeKind::IndexExpr &&
      kindOf(state, infoOf(state, targetSyntax.childA).type) == TypeKind::Map) {
    if (!lowerMapEntryUpdate(state, target, syntax.childB)) {
      lowerMapStore(state, target, syntax.childB);
    }
    return;
  }
  int32_t mark = statementMark(state);
  Id<IrPlace> place = placeOf(state, target);
  Id<Type> type = infoOf(state, target).type;
  Id<IrLocal> value = lowerExpressionAsOwned(state, syntax.childB, type);
  // The address is made after the value: in `rows[0] = grow(rows)` the call may move the elements.
  storeReleasingOld(state, placeAddress(state, place, location), value, type, location);
  releaseTemporariesTo(state, mark, location);
}

void lowerMultipleAssignment(LoweringState& state, Id<SyntaxNode> statement) {
  std::span<const Id<SyntaxNode>> parts = secondChildList(state.context.tree, statement);
  Id<SyntaxNode> value = syntaxOf(state, statement).childA;
  if (syntaxOf(state, value).kind == NodeKind::TupleExpr) {
    // With a tuple written out, the first part, which would fill the hidden local, is skipped.
    return assignElements(state, value, parts.subspan(1));
  }
  // The hidden local with the tuple ends with the statement.
  pushFrame(state, {.kind = IrFrameKind::Scope, .scope = statement});
  SourceLocation location = syntaxOf(state, statement).location;
  for (Id<SyntaxNode> part : parts) {
    int32_t mark = statementMark(state);
    lowerAssignment(state, part);
    releaseTemporariesTo(state, mark, location);
  }
  leaveFrame(state, location);
}

void lowerAugmentedAssignment(LoweringState& state, Id<SyntaxNode> statement) {
  const SyntaxNode& syntax = syntaxOf(state, statement);
  Id<SyntaxNode> target = syntax.childA;
  const NodeInfo& targetInfo = infoOf(state, target);
  SourceLocation location = syntax.location;
  Id<Type> type = targetInfo.type;
  if (kindOf(state, type) == TypeKind::String && syntax.operation == TokenKind::Plus &&
      !infoOf(state, statement).function) {
    return lowerStringAppend(state, target, partsOfText(state, syntax.childB));
  }
  int32_t mark = statementMark(state);
  // A function for the operator works on the variable itself only when nobody can tell.
  Id<Function> method = infoOf(state, statement).function;
  // A function that changes its receiver would change the variable before the result is assigned,
  // and a right side with side effects could do so while the old value is still needed.
  bool needsCopy = method && (state.context.functions[method].mayChangeReceiver() ||
                              !isSideEffectFree(state, syntax.childB));
  if (!needsCopy && isOwnVariable(state, target) && !isRefCountedType(state.context, type)) {
    Id<IrLocal> variable = variableLocal(state, targetInfo.local);
    emitAssign(state, variable, lowerAugmentedValue(state, statement, variable, type), location);
    releaseTemporariesTo(state, mark, location);
    return;
  }
  Id<IrPlace> place = placeOf(state, target);
  Id<IrLocal> address = placeAddress(state, place, location);
  Id<IrLocal> current = emitLoad(state, address, type, location);
  // Evaluating the right side may replace what the place holds and release it; the copy keeps the
  // old value alive until the result is there.
  if (isCounted(state, current)) current = emitCopy(state, current, location);
  int32_t pins = pinMark(state);
  pinTemporary(state, temporary(current));
  Id<IrLocal> result = lowerAugmentedValue(state, statement, current, type);
  unpinTemporariesTo(state, pins);
  emitReleaseIfRefCounted(state, current, location);
  // The value may have moved the place: its address is made again. A map would be searched again.
  bool stays = isScalarKind(state.context, type) && isConstantLike(state, syntax.childB) && !method;
  // `counts[word] += 1` stores through the first address, while `counts[word] += f()` makes a new
  // one after the call.
  if (!stays) address = placeAddress(state, place, location);
  storeReleasingOld(state, address, result, type, location);
  releaseTemporariesTo(state, mark, location);
}

}  // namespace rung
