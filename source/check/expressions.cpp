/*
 * Gives expressions their types and reports those that break the rules. checkExpression hands a
 * node to checkByKind, which picks the rule for its kind, and then stores the resulting type in
 * the node; rules call back into checkExpression for their operands, so results come up from the
 * leaves. An expected type travels down as a hint for literals, lists, maps and the like, and
 * requireAssignable is what enforces it. invalidType stands for a mistake, and the rules here test
 * for it to avoid a second message. Facts and resolutions written to a node are read by later
 * steps, so an operand must be checked before they are used.
 */
#include "check/expressions.h"

#include "check/array_literals.h"
#include "check/assignability.h"
#include "check/binary_expressions.h"
#include "check/builtin_methods.h"
#include "check/call_expressions.h"
#include "check/checker_services.h"
#include "check/extension_members.h"
#include "check/index_expressions.h"
#include "check/member_access.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/parallel_loops.h"
#include "check/type_advice.h"
#include "check/type_expressions.h"
#include "check/type_names.h"
#include "check/unary_expressions.h"
#include "model/builtins.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "model/type_parts.h"

namespace rung {
namespace {

// checkElements uses elementLabel when the context set the element type and furtherElementLabel
// when the first element did, so the message tells where the demand comes from.
constexpr std::string_view elementLabel = "the element";
constexpr std::string_view furtherElementLabel = "like the first element, this one";
constexpr std::string_view keyLabel = "the key";
constexpr std::string_view valueLabel = "the value";

/// The numeric type that an expected type asks for, also through a nullable; none otherwise.
Id<Type> numericExpectedType(const CheckerState& state, Id<Type> expected) {
  // One layer of nullable is taken off, so a literal for a nullable integer is checked as that
  // integer. An empty result lets callers fall back to their own default.
  if (hasKind(state, expected, TypeKind::Nullable)) expected = rowOf(state, expected).first;
  return expected && isNumericType(state.context, expected) ? expected : Id<Type>{};
}

// The pieces of plain text hold nothing to check. Each other part is checked without an expected
// type and must have a text. The result is a string even after an error, so the code around it is
// still checked normally.
Id<Type> checkFormatString(CheckerState& state, Id<SyntaxNode> node) {
  for (Id<SyntaxNode> part : childList(state.context.tree, node)) {
    if (isKind(state, part, NodeKind::FormatTextExpr)) continue;
    requireDisplayable(state, part, checkExpression(state, part));
  }
  return stringType;
}

Id<Type> checkReceiver(CheckerState& state, Id<SyntaxNode> node) {
  if (!state.position.function || !state.position.isMethod) {
    reportCheckError(state, nodeOf(state, node).location,
                     "'self' is allowed only in the functions of a record");
    return invalidType;
  }
  setNodeResolution(state, node, NodeResolution::Receiver);
  return state.context.declarations[state.position.owner].valueType;
}

/// 'and', 'or' and 'not'. Where a value is wanted, other languages choose one by them, as in
/// "name or default".
Id<Type> checkConnective(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                         std::string_view label) {
  const SyntaxNode& row = nodeOf(state, node);
  // With two operands and no demand for bool, the operands are checked without a hint, so that
  // "name or default" keeps its real types and gets the message about choosing. 'not' has no
  // childB, so it wants bool at once, and its missing right side counts as bool.
  bool mayChoose = row.childB && expected != boolType;
  Id<Type> wanted = mayChoose ? Id<Type>{} : boolType;
  Id<Type> left = checkValue(state, row.childA, wanted);
  Id<Type> right = row.childB ? checkValue(state, row.childB, wanted) : boolType;
  // The left operand has had its message already, so a second one about choosing is held back.
  if (mayChoose && isInvalid(state, left)) return invalidType;
  // The right operand shows whether a choice was meant: in "count or 5" it is an integer, so the
  // advice on choosing follows. If it is bool, a wrong left operand is left to the plain bool
  // check below.
  if (mayChoose && !isInvalid(state, right) && right != boolType) {
    std::string_view word = row.kind == NodeKind::OrExpr ? "or" : "and";
    Id<Diagnostic> error = reportCheckError(
        state, row.location, joinTexts("'", word, "' joins conditions; it chooses no value"));
    addCheckNote(state, error,
                 hasKind(state, left, TypeKind::Nullable)
                     ? "value.or_default(other) gives another value for null"
                     : "a choice is written 'a if condition else b'");
    return invalidType;
  }
  // A nullable behind 'not' gets its own note, because a test for null is likely meant. The result
  // is still bool, as the type of a condition is known whatever its operand.
  if (row.kind == NodeKind::NotExpr && hasKind(state, left, TypeKind::Nullable)) {
    Id<Diagnostic> error =
        reportCheckError(state, nodeOf(state, row.childA).location,
                         joinTexts(label, " must be bool, not ", typeName(state.context, left)));
    addCheckNote(state, error, "write 'value == null'");
    return boolType;
  }
  // The right operand is held against bool only when the left one passed, so two wrong operands
  // give one message.
  if (requireAssignable(state, row.childA, boolType, label) && row.childB) {
    requireAssignable(state, row.childB, boolType, label);
  }
  return boolType;
}

Id<Type> checkConditional(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  const SyntaxNode& row = nodeOf(state, node);
  checkExpressionAs(state, row.childC, boolType, "the condition");
  Id<Type> first = checkExpression(state, row.childA, expected);
  // Without an expected type, the first value guides the second: in "1.5 if c else 2" the first is
  // a float, so the literal 2 becomes a float too and both agree.
  Id<Type> second = checkExpression(state, row.childB, expected ? expected : first);
  // When both values fit the expected type, that type is the result, even if the two have no
  // common type of their own, as with two records behind one interface.
  if (expected && isAssignable(state.context, first, expected) &&
      isAssignable(state.context, second, expected)) {
    // A value that is already invalid needs no boxing mark. Returning the expected type keeps the
    // error from spreading outwards.
    if (isInvalid(state, first) || isInvalid(state, second)) return expected;
    markInterfaceBoxing(state.context, first, expected);
    markInterfaceBoxing(state.context, second, expected);
    return expected;
  }
  // Reached also with an expected type that one of the values does not fit; the common type then
  // goes back to the caller, which can compare it with what it wanted.
  if (Id<Type> common = unifyBranchTypes(state.context, first, second)) return common;
  // requireStorableType reports the branch that gives nothing and returns invalidType, which is
  // more exact than the message about different types.
  if (first == nothingType || second == nothingType) {
    return requireStorableType(state, first == nothingType ? row.childA : row.childB, nothingType);
  }
  reportCheckError(
      state, row.location,
      joinTexts("the two values have different types: ", typeName(state.context, first), " and ",
                typeName(state.context, second)));
  return invalidType;
}

// Brackets are read in three ways: empty ones are an error, a single type makes a new list of that
// type, and anything else is a list of its elements.
Id<Type> checkList(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  std::span<const Id<SyntaxNode>> elements = childList(state.context.tree, node);
  if (elements.empty()) {
    Id<Diagnostic> error = reportCheckError(state, nodeOf(state, node).location,
                                            "an empty list needs the type of its elements");
    // The note shows the expected list type where there is one, so it can be copied as it stands;
    // [int] is just a sample.
    std::string type = hasKind(state, expected, TypeKind::List) ? typeName(state.context, expected)
                                                                : std::string("[int]");
    addCheckNote(state, error, joinTexts("write the type in the brackets: ", type));
    return invalidType;
  }
  // A comma behind a single element marks it as a value, so the brackets are not taken as a type.
  bool trailingComma = hasNodeFlag(nodeOf(state, node), NodeFlag::TrailingComma);
  if (elements.size() == 1 && !trailingComma && isTypeExpr(state, elements[0])) {
    Id<Type> element = resolveTypeExpr(state, elements[0], TypeMode::Other).type;
    // This records that the brackets hold a type, not an element, since the list type of the node
    // alone does not show it.
    setNodeResolution(state, node, NodeResolution::NewList);
    return typeOver(state, TypeKind::List, element);
  }
  // If no element type is expected, the empty id makes checkElements take it from the first
  // element.
  return typeOver(
      state, TypeKind::List,
      checkElements(state, elements, expectedElementType(state, expected, TypeKind::List)));
}

// An invalid key type has been reported before and passes in silence.
void checkKeyType(CheckerState& state, Id<SyntaxNode> key, Id<Type> type) {
  if (isInvalid(state, type) || isHashableType(state.context, type)) return;
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, key).location,
                       joinTexts(typeName(state.context, type), " cannot be the key of a map"));
  addCheckNote(state, error,
               "keys are bool, integers, char, string, and tuples or records of these");
}

// The types of key and value come from a pair of types, from the expected map, or from the first
// pair, in this order. The node must hold at least one pair, as keys[0] is read without a test.
Id<Type> checkMap(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  std::span<const Id<SyntaxNode>> keys = childList(state.context.tree, node);
  std::span<const Id<SyntaxNode>> values = secondChildList(state.context.tree, node);
  Id<Type> key;
  Id<Type> value;
  size_t next = 0;
  if (isTypeExpr(state, node)) {
    key = resolveTypeExpr(state, keys[0], TypeMode::Other).type;
    value = resolveTypeExpr(state, values[0], TypeMode::Other).type;
    setNodeResolution(state, node, NodeResolution::NewMap);
    // The first pair named the types and is no entry, so the loop below must skip it.
    next = 1;
  } else if (expectedElementType(state, expected, TypeKind::Map)) {
    // The expected type may be a nullable around the map, while the key and value types stand in
    // the row of the map itself.
    const Type& wanted = rowOf(state, expected);
    const Type& map = wanted.kind == TypeKind::Nullable ? rowOf(state, wanted.first) : wanted;
    key = map.first;
    value = map.second;
  } else {
    // The first pair fixes both types, so it must not be null or nothing: {"a": 1, "b": 2} gives
    // string and int, and the loop starts at the second pair.
    key = requireStorableType(state, keys[0], checkExpression(state, keys[0]));
    value = requireStorableType(state, values[0], checkExpression(state, values[0]));
    next = 1;
  }
  // With an expected map, next is still 0, so the first pair is held against the wanted types like
  // the others.
  for (; next < keys.size(); next++) {
    checkExpressionAs(state, keys[next], key, keyLabel);
    checkExpressionAs(state, values[next], value, valueLabel);
  }
  // The key type is the same for the whole map, so one test at the first key is enough and gives
  // one message.
  checkKeyType(state, keys[0], key);
  return typeOver(state, TypeKind::Map, key, value);
}

Id<Type> checkTuple(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  if (hasKind(state, expected, TypeKind::Nullable)) expected = rowOf(state, expected).first;
  std::vector<Id<Type>> elements;
  if (expected && isTupleType(state.context, expected))
    elements = memberTypesOf(state.context, expected);
  // Hints are used only when the counts match. If a pair is expected and three elements are
  // written, the hints are dropped and each element finds its own type.
  if (elements.size() != childList(state.context.tree, node).size()) elements.clear();
  return checkTupleExpression(state, node, elements);
}

/// "on clicked" as a value: whether a handler is attached to the own event.
Id<Type> checkEventTest(CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  // Passing this test also proves that the position has an owner, which the search for the event
  // needs. The result is bool on each path, so an error here does not disturb the condition around
  // it.
  if (!requireReferenceMethod(state, row.location, "'on' with an event")) return boolType;
  Id<Function> event = findEventByName(state, state.position.owner, row.text);
  if (event) {
    factsOf(state, node).function = event;
  } else {
    reportMissingEvent(state, row.location, state.position.owner, row.text);
  }
  return boolType;
}

// Reads the stored type of the receiver, so the call must have been checked before. An invalid
// receiver is passed over.
void checkParallelReceiver(CheckerState& state, Id<SyntaxNode> receiver) {
  Id<Type> type = typeOf(state, receiver);
  if (isInvalid(state, type) || isTransferableType(state.context, type, true, false)) return;
  // A reference is named as a whole; for other types the message names the part inside that stands
  // in the way.
  std::string what = hasKind(state, type, TypeKind::Reference)
                         ? joinTexts(typeName(state.context, type), ", a reference,")
                         : untransferablePart(state.context, type);
  Id<Diagnostic> error = reportCheckError(state, nodeOf(state, receiver).location,
                                          joinTexts(what, " cannot go to another thread"));
  addCheckNote(state, error, "a parallel call works on copies of its object and its arguments");
  if (isKind(state, receiver, NodeKind::SelfExpr)) {
    addCheckNote(state, error,
                 joinTexts("a function that uses no fields needs no object: parallel ",
                           state.context.declarations[state.position.owner].name, ".name(...)"));
  }
}

/// "parallel Name(...)" makes an object on a thread of its own, "parallel object.function(...)"
/// calls on another thread.
Id<Type> checkParallel(CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  Id<SyntaxNode> call = row.childA;
  if (!state.position.function) {
    reportCheckError(state, row.location, "'parallel' is allowed only inside functions");
    return invalidType;
  }
  constexpr std::string_view callNote =
      "write parallel Name(...) for an object or parallel value.function(...) for a call";
  if (!isKind(state, call, NodeKind::CallExpr)) {
    // The operand is checked even though it is no call, so that a mistake inside it is reported
    // instead of the complaint about 'parallel'.
    if (isInvalid(state, checkExpression(state, call))) return invalidType;
    Id<Diagnostic> error = reportCheckError(state, row.location, "'parallel' needs a call");
    addCheckNote(state, error, callNote);
    return invalidType;
  }
  // The call is in the set just while it is being checked, so it must be added before and removed
  // after, ahead of the early return.
  state.parallelOperands.add(call);
  Id<Type> type = checkExpression(state, call);
  state.parallelOperands.remove(call);
  if (isInvalid(state, type)) return invalidType;

  CompilationContext& context = state.context;
  // The resolution is filled in while the call is checked, so it has a meaning only from here on.
  const NodeInfo& facts = factsOf(state, call);
  // Arguments are tested only if the record has a constructor. The result is a parallel object
  // type made from the reference type, not the reference type itself.
  if (facts.resolution == NodeResolution::ConstructorCall) {
    if (Id<Function> constructor = context.declarations[facts.declaration].constructor)
      checkParallelArguments(state, constructor, call, "a parallel object");
    return hasKind(state, type, TypeKind::Reference) ? internParallelObjectType(context, type)
                                                     : invalidType;
  }
  if (facts.resolution == NodeResolution::FunctionCall) {
    if (context.parallelObjectCalls.contains(call)) {
      Id<Diagnostic> error = reportCheckError(
          state, row.location, "a call on a parallel object is written without 'parallel'");
      addCheckNote(state, error, "the object already lives on a thread of its own");
      return invalidType;
    }
    // The childA of the call is what is called, and the childA of that is the object in front of
    // the dot. A static call has no object to copy to the other thread.
    if (!hasNodeFact(facts, NodeFact::StaticCall))
      checkParallelReceiver(state, nodeOf(state, nodeOf(state, call).childA).childA);
    checkParallelArguments(state, facts.function, call, "a parallel call");
    checkParallelResult(state, type, nodeOf(state, call).location, "a parallel call");
    context.parallelCalls.push_back(call);
    return type;
  }
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, call).location, "this call cannot run in parallel");
  addCheckNote(state, error,
               facts.resolution == NodeResolution::InterfaceCall
                   ? "a function that is called through an interface is not known in advance"
                   : "only the functions of records run in parallel");
  return invalidType;
}

Id<Type> checkByKind(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  const SyntaxNode& row = nodeOf(state, node);
  switch (row.kind) {
    // The false says that no minus belongs to the literal, which matters for the range check.
    case NodeKind::IntegerExpr: return checkIntegerLiteral(state, node, expected, false);
    // A float literal takes the expected type only if that is a float type. Where an integer is
    // wanted it stays a float, so the mismatch shows up in the caller's check.
    case NodeKind::FloatExpr: {
      Id<Type> wanted = numericExpectedType(state, expected);
      return wanted && isFloatType(state.context, wanted) ? wanted : floatType;
    }
    case NodeKind::StringExpr: return stringType;
    case NodeKind::FormatStringExpr: return checkFormatString(state, node);
    case NodeKind::BoolExpr: return boolType;
    // null takes on the nullable type that is expected. Without one it gets nullType, which
    // requireStorableType refuses.
    case NodeKind::NullExpr:
      return hasKind(state, expected, TypeKind::Nullable) ? expected : nullType;
    case NodeKind::NameExpr: return checkIdentifier(state, node);
    case NodeKind::SelfExpr: return checkReceiver(state, node);
    case NodeKind::MemberExpr: return checkMemberAccess(state, node);
    case NodeKind::CallExpr: return checkCallExpression(state, node, expected);
    case NodeKind::IndexExpr: return checkIndexExpression(state, node);
    case NodeKind::UnaryExpr: return checkUnaryExpression(state, node, expected);
    case NodeKind::BinaryExpr: return checkBinaryExpression(state, node, expected);
    case NodeKind::NotInExpr: return checkMembership(state, node);
    case NodeKind::IsNotExpr: return checkIdentity(state, node);
    case NodeKind::AndExpr: return checkConnective(state, node, expected, "an operand of 'and'");
    case NodeKind::OrExpr: return checkConnective(state, node, expected, "an operand of 'or'");
    case NodeKind::NotExpr: return checkConnective(state, node, expected, "the operand of 'not'");
    case NodeKind::ConditionalExpr: return checkConditional(state, node, expected);
    case NodeKind::ListExpr: return checkList(state, node, expected);
    case NodeKind::MapExpr: return checkMap(state, node, expected);
    case NodeKind::RepeatExpr: return checkArrayRepeatLiteral(state, node, expected);
    case NodeKind::TupleExpr: return checkTuple(state, node, expected);
    case NodeKind::RangeExpr:
      reportCheckError(state, row.location, "a range with '..' is allowed only behind 'case'");
      return invalidType;
    case NodeKind::EventTestExpr: return checkEventTest(state, node);
    case NodeKind::ParallelExpr: return checkParallel(state, node);
    case NodeKind::ParallelLoopExpr: return checkParallelLoop(state, node);
    default: return invalidType;
  }
}

}  // namespace

Id<Type> checkExpression(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  // Set before the rules run, because a node may belong to another file than the one checked last.
  setCurrentFileFromNode(state, node);
  Id<Type> type = checkByKind(state, node, expected);
  setNodeType(state, node, type);
  return type;
}

// Only a call that gives nothing is refused here; a plain null passes. The node is then marked
// invalid, so that later reads of its type agree with the returned one.
Id<Type> checkValue(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected) {
  if (checkExpression(state, node, expected) == nothingType) {
    setNodeType(state, node, requireStorableType(state, node, nothingType));
  }
  return typeOf(state, node);
}

// The expected type serves twice, as a hint during the check and as a demand after it. The
// returned type is the one stored in the node, which may differ from the expected one.
Id<Type> checkExpressionAs(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                           std::string_view label) {
  checkExpression(state, node, expected);
  requireAssignable(state, node, expected, label);
  return typeOf(state, node);
}

// Returns the type unchanged if a variable or element can have it. Otherwise it reports why not
// and returns invalidType, so callers need no message of their own.
Id<Type> requireStorableType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  if (isInvalid(state, type)) return invalidType;
  SourceLocation location = nodeOf(state, node).location;
  const Type& row = rowOf(state, type);
  if (row.kind == TypeKind::Nothing) {
    Id<Diagnostic> error = reportCheckError(state, location, "this call returns nothing");
    const NodeInfo& facts = factsOf(state, node);
    // A builtin that changes its receiver is easily mistaken for one that returns the changed
    // value, so the note names it.
    if (facts.resolution == NodeResolution::BuiltinMethod && changesReceiver(facts.builtin)) {
      addCheckNote(state, error,
                   joinTexts("'", builtinName(facts.builtin),
                             "' changes the value itself; call it on a line of its own"));
    }
  } else if (row.kind == TypeKind::Null) {
    Id<Diagnostic> error = reportCheckError(state, location, "null needs a type here");
    addCheckNote(state, error, "write null(int) for an int that is missing");
  } else if (row.kind == TypeKind::Outcome && !row.first) {
    Id<Diagnostic> error = reportCheckError(state, location, "this failure needs a type");
    addCheckNote(state, error, "return it from a function with the result outcome(T)");
  } else {
    return type;
  }
  return invalidType;
}

namespace {

/// The value itself, or the first of its elements that has no text.
Id<Type> partWithoutText(const CompilationContext& context, Id<Type> type) {
  const TypeKind kind = context.types[type].kind;
  const bool showsParts = kind == TypeKind::List || kind == TypeKind::Array ||
                          kind == TypeKind::Nullable || kind == TypeKind::Map ||
                          isTupleType(context, type);
  Id<Type> found = type;
  if (showsParts) {
    // The search stops at the first part without a text and goes on inside it: for a list of lists
    // of channels it ends at the channel, which is what the advice must speak of.
    anyPart(context, type, [&](Id<Type> part) {
      if (isDisplayableType(context, part)) return false;
      found = partWithoutText(context, part);
      return true;
    });
  }
  return found;
}

/// How a value that has no text can be shown all the same.
std::string_view adviceForText(const CheckerState& state, Id<Type> type) {
  constexpr std::string_view ofRecords =
      "a record has the text that its function 'to_text() -> string' returns";
  // These two are recognised by their own tests and not by a kind, so they come before the switch.
  if (isSharedCellType(state.context, type)) return "write *cell for a copy of the shared value";
  if (isValueRecordReference(state.context, type)) return ofRecords;
  switch (rowOf(state, type).kind) {
    case TypeKind::Outcome: return "value() gives what is inside, error() the text of the failure";
    case TypeKind::Weak: return "'if object := value:' gives the object a name when it is there";
    case TypeKind::Reference:
      // Having to_text() does not make a reference displayable by itself, so the advice is to call
      // it. Without that function the advice for interfaces applies.
      if (findMethodByName(state.context, rowOf(state, type).declaration, toTextName)) {
        return "only a call shows an object of this kind: object.to_text()";
      }
      [[fallthrough]];
    case TypeKind::Interface: return "print its fields, or call a function that returns a text";
    case TypeKind::Channel: return "receive() takes a value out of the channel";
    case TypeKind::Pool: return "go over its objects with 'for'";
    default: return ofRecords;
  }
}

}  // namespace

void requireDisplayable(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  if (isInvalid(state, type) || isDisplayableType(state.context, type)) return;
  // Null, nothing and a failure without a type have a more exact message in requireStorableType,
  // so it goes first and ends the check if it reports.
  if (isInvalid(state, requireStorableType(state, node, type))) return;
  Id<Diagnostic> error = reportCheckError(state, nodeOf(state, node).location,
                                          joinTexts(typeName(state.context, type), " has no text"));
  std::string note = partsOfResult(state.context, type);
  // The error names the whole type, but the advice is about the inner part: for a list of channels
  // it explains how to take a value out of a channel.
  if (note.empty()) note = adviceForText(state, partWithoutText(state.context, type));
  addCheckNote(state, error, note);
}

// Without an expected type there must be at least one element, since the first one sets the type.
// That type is returned even if later elements do not fit.
Id<Type> checkElements(CheckerState& state, std::span<const Id<SyntaxNode>> elements,
                       Id<Type> expected) {
  Id<Type> element = expected;
  if (!expected) {
    element = requireStorableType(state, elements[0], checkExpression(state, elements[0]));
    elements = elements.subspan(1);
  }
  bool fits = true;  // the first one that does not stands for all
  for (Id<SyntaxNode> next : elements) {
    // Each element is checked even after a mismatch, so it gets its type and its own errors. In
    // [1, "a", "b"] only "a" is reported as not fitting.
    checkExpression(state, next, element);
    if (fits) {
      fits = requireAssignable(state, next, element, expected ? elementLabel : furtherElementLabel);
    }
  }
  return element;
}

// Gives the literal the expected numeric type, or int, and checks its range. The type is returned
// even after an error, so the number does not cause further messages.
Id<Type> checkIntegerLiteral(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                             bool negated) {
  CompilationContext& context = state.context;
  Id<Type> type = numericExpectedType(state, expected);
  if (!type) type = intType;
  SyntaxNode& row = nodeOf(state, node);
  // Stored here as well, since a direct caller does not go through checkExpression. A float type
  // ends the work below, as the range check is for integers.
  setNodeType(state, node, type);
  if (!isIntegerType(context, type)) return type;

  uint64_t value = uint64_t(row.intValue);
  int width = integerBitWidth(context, type);
  // For 8 bits, most is 255 and half is 128. Width 64 is handled apart because shifting a 64-bit
  // value by 64 is undefined.
  uint64_t most = width == 64 ? ~uint64_t{0} : (uint64_t{1} << width) - 1;
  uint64_t half = uint64_t{1} << (width - 1);
  bool overflow = hasNodeFlag(row, NodeFlag::IntegerOverflow);
  if (!overflow) {
    bool fits;
    // The literal holds no sign, so the minus shifts the limit: 8 signed bits take up to 127 plain
    // but 128 behind a minus, for -128. Unsigned types allow a minus only before 0.
    if (isUnsignedIntegerType(context, type)) {
      fits = negated ? value == 0 : value <= most;
    } else {
      fits = negated ? value <= half : value < half;
    }
    if (fits) return type;
  }
  NodeInfo& facts = factsOf(state, node);
  // A literal may be checked more than once. After the rewrite below, its stored value no longer
  // passes the range test, so the mark must be looked at first.
  if (hasNodeFact(facts, NodeFact::ReinterpretedLiteral)) return type;
  // A literal with a base prefix may spell out the bits of a signed type, so 0xFF is accepted for
  // 8 signed bits, while 255 is not.
  if (hasNodeFlag(row, NodeFlag::PrefixedBase) && !negated && !overflow &&
      isSignedIntegerType(context, type) && value <= most) {
    // Fills the bits above the width with ones, so the stored 64-bit number has the right sign:
    // for 8 bits 0xFF becomes -1 and 0x80 becomes -128. At 64 bits the pattern is already
    // complete.
    if (width < 64 && (value & half) != 0) row.intValue = int64_t(value | ~most);
    setNodeFact(facts, NodeFact::ReinterpretedLiteral);
    return type;
  }
  // After an overflow the stored value is not the number that was written, so it is not quoted.
  std::string number = overflow ? "the number" : std::to_string(value);
  reportCheckError(
      state, row.location,
      joinTexts(negated ? "-" : "", number, " does not fit into ", typeName(context, type)));
  return type;
}

// Reports the error itself, with form as the start of the sentence, so callers just stop on false.
// The owner is tested before it is used to look up the declaration.
bool requireReferenceMethod(CheckerState& state, SourceLocation location, std::string_view form) {
  const CheckerPosition& position = state.position;
  if (position.isMethod && position.owner &&
      state.context.declarations[position.owner].kind == DeclarationKind::ReferenceRecord)
    return true;
  reportCheckError(state, location,
                   joinTexts(form, " is allowed only in the functions of a reference record"));
  return false;
}

// Returns the empty id if the declaration has no event of this name; callers must test for it.
Id<Function> findEventByName(const CheckerState& state, Id<Declaration> declaration, Text name) {
  for (Id<Function> event : state.context.declarations[declaration].events)
    if (state.context.functions[event].name == name) return event;
  return {};
}

Id<Diagnostic> reportMissingEvent(CheckerState& state, SourceLocation location,
                                  Id<Declaration> declaration, Text name) {
  Id<Diagnostic> error = reportCheckError(
      state, location,
      joinTexts(qualifiedName(state.context, declaration), " has no event '", name, "'"));
  // A function of the same name suggests that the two were confused, so the note shows how an
  // event is declared.
  if (findMethodByName(state.context, declaration, name))
    addCheckNote(
        state, error,
        joinTexts("'", name, "' is a function; an event is declared with 'event ", name, "(...)'"));
  std::vector<Text> known;
  for (Id<Function> event : state.context.declarations[declaration].events)
    known.push_back(state.context.functions[event].name);
  // The help is left out when the record has no events, as the list would be empty. The returned
  // id lets callers add notes of their own.
  if (!known.empty()) addCheckHelp(state, error, joinTexts("its events are ", joinNames(known)));
  return error;
}

}  // namespace rung
