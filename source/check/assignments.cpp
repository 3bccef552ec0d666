/*
 * Checks plain, augmented and destructuring assignments. A plain one either declares an unknown
 * name or holds the value to the type of the existing target; writes to variables set flags on
 * their rows, while fields and elements go through requirePlace. An augmented one checks its
 * target as an expression, then tries string, record function and number rules in that order. A
 * destructuring one is turned into synthetic plain assignments that read a hidden tuple, and those
 * go back through checkAssignment, so targets follow the same rules in both forms. After an error
 * the other side is still checked, and new names are declared with the invalid type.
 */
#include "check/assignments.h"

#include "check/arguments.h"
#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/local_declarations.h"
#include "check/method_calls.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/places.h"
#include "check/scopes.h"
#include "check/unary_expressions.h"
#include "frontend/contextual_words.h"
#include "model/language_words.h"

namespace rung {
namespace {

bool isDiscard(const SyntaxNode& target) {
  return target.kind == NodeKind::NameExpr && target.text == wildcardName;
}

// Parameters get a second flag here that other locals do not.
void markReassigned(CheckerState& state, Id<Local> local) {
  Local& row = state.context.locals[local];
  row.isReassigned = true;
  if (row.isParameter) row.isWritten = true;
}

/// After an error: the new names exist, so that their uses are no further errors.
void declareFailedTargets(CheckerState& state, std::span<const Id<SyntaxNode>> targets) {
  for (Id<SyntaxNode> target : targets) {
    const SyntaxNode& row = nodeOf(state, target);
    if (row.kind == NodeKind::TupleExpr || row.kind == NodeKind::ListExpr) {
      // Nested targets such as a, (b, c) are walked as well, so b and c get declared too.
      declareFailedTargets(state, childList(state.context.tree, target));
    } else if (row.kind != NodeKind::NameExpr) {
      checkExpression(state, target);
    } else if (!isDiscard(row) && !lookupName(state, row.text)) {
      // An existing variable keeps its type; only an unknown name gets a local with the invalid
      // type.
      declareLocal(state, row.text, row.location, invalidType);
    }
  }
}

/// After the error about a fraction for a whole number: "total = 0" was meant to hold it.
void noteLostFraction(CheckerState& state, Id<SyntaxNode> target, Id<SyntaxNode> value) {
  // The help is attached to the latest diagnostic, so this has to run right after the value was
  // compared with the target, before anything else can report. Elements are left out because the
  // advice speaks of a variable or field.
  if (isKind(state, target, NodeKind::IndexExpr) ||
      !isIntegerType(state.context, typeOf(state, target)) ||
      !isFloatType(state.context, typeOf(state, value))) {
    return;
  }
  addCheckHelp(state, lastDiagnostic(state),
               "a variable or field that begins with 0.0 keeps fractions");
}

/// Says why a target cannot be written, or remembers what is written.
bool requirePlace(CheckerState& state, Id<SyntaxNode> target) {
  PlaceResult place = analyzePlace(state, target, true);
  // A refused target leaves no mutation mark on its root variable.
  if (place.isPlace) markLocalMutated(state, place.rootLocal, place.isPlainReceiver);
  return place.isPlace;
}

}  // namespace

void checkAssignment(CheckerState& state, Id<SyntaxNode> statement) {
  Id<SyntaxNode> target = nodeOf(state, statement).childA;
  Id<SyntaxNode> value = nodeOf(state, statement).childB;
  const SyntaxNode& row = nodeOf(state, target);
  switch (row.kind) {
    case NodeKind::NameExpr: {
      if (isDiscard(row)) {
        // The value is dropped, but it still has to be of a type that could be stored.
        requireStorableType(state, value, checkExpression(state, value));
        return;
      }
      Id<Local> local = lookupName(state, row.text);
      // The first assignment to a name is its declaration, so the whole statement is handed over
      // with its value still unchecked.
      if (!local) return declareLocalByAssignment(state, statement);
      setNodeResolution(state, target, NodeResolution::Local);
      // The name does not pass through checkExpression here, so its resolution, local, type and
      // capture are recorded by hand.
      factsOf(state, target).local = local;
      Id<Type> type = state.context.locals[local].type;
      setNodeType(state, target, type);
      recordCapturedLocal(state, local, target);
      markReassigned(state, local);
      // The variable's type is handed down as the expected one before the comparison, so that a
      // number literal can adapt to it: with x a float, x = 2 checks the 2 as a float.
      checkValue(state, value, type);
      if (!requireAssignable(state, value, type, joinTexts("the value of '", row.text, "'"))) {
        addCheckHelp(state, lastDiagnostic(state), "a variable keeps the type that it began with");
        noteLostFraction(state, target, value);
      }
      return;
    }
    case NodeKind::SelfExpr:
      reportCheckError(state, row.location, "'self' cannot be replaced; assign to its fields");
      checkExpression(state, value);
      return;
    case NodeKind::MemberExpr:
    case NodeKind::IndexExpr: {
      Id<Type> type = checkExpression(state, target);
      // An invalid type already has its error, so a second one about writing to it is avoided.
      if (!isInvalid(state, type)) requirePlace(state, target);
      // An element of a string cannot be written at all. The value is checked for its own errors
      // but not compared, since a mismatch message would suggest that some other type could be
      // stored.
      if (row.kind == NodeKind::IndexExpr && typeOf(state, row.childA) == stringType) {
        checkExpression(state, value, type);  // no text takes it, whatever it is
      } else {
        checkExpressionAs(state, value, type, "the new value");
        noteLostFraction(state, target, value);
      }
      return;
    }
    default: {
      Id<Diagnostic> error = reportCheckError(
          state, row.location, "only a variable, a field or an element can stand before '='");
      // A name written with a dash, as in my-name = 1, reads as a subtraction and ends up here.
      if (row.kind == NodeKind::BinaryExpr && row.operation == TokenKind::Minus) {
        addCheckNote(state, error, "a name holds no '-'; write '_'");
      }
      // Done before the targets are declared, so a new name that also appears in the value is
      // still unknown there.
      checkExpression(state, value);
      if (row.kind == NodeKind::TupleExpr || row.kind == NodeKind::ListExpr) {
        addCheckNote(state, error,
                     joinTexts("several targets stand without ",
                               row.kind == NodeKind::TupleExpr ? "parentheses" : "brackets",
                               ": a, b = f()"));
        declareFailedTargets(state, childList(state.context.tree, target));
      }
    }
  }
}

namespace {

/// "total += step" for records: the operator is a function that gives the record's type.
bool checkOperatorAssignment(CheckerState& state, Id<SyntaxNode> statement, Id<Type> type) {
  CompilationContext& context = state.context;
  const SyntaxNode& row = nodeOf(state, statement);
  std::string_view name = operatorMethodName(row.operation);
  // False hands the statement back to the numeric rules of the caller. True means that the value
  // has been checked, even if an error was reported on the way.
  if (name.empty() || !hasKind(state, type, TypeKind::Struct)) return false;
  Id<Function> function = findMethodByName(context, rowOf(state, type).declaration, name);
  if (!function) return false;
  factsOf(state, statement).function = function;
  if (!requireOperatorForm(state, function, 1, row.location)) {
    // With the wrong number of parameters there is no type to expect, but errors inside the value
    // should still show.
    checkExpression(state, row.childB);
    return true;
  }
  Id<Parameter> parameter = context.functions[function].parameters[0];
  checkExpressionAs(state, row.childB, context.parameters[parameter].type,
                    "the value behind the operator");
  Id<Type> result = functionResultType(state, function, row.location);
  // The result goes back into the target, so the types have to be identical; a result that is
  // merely assignable is refused as well.
  if (result != type && !isInvalid(state, result)) {
    Id<Diagnostic> error =
        reportCheckError(state, row.location,
                         joinTexts("'", name, "' returns ", typeName(context, result), ", not ",
                                   typeName(context, type)));
    addCheckNote(state, error,
                 joinTexts("'", operatorText(row.operation), "=' stores the result in its target"));
  }
  return true;
}

}  // namespace

void checkAugmentedAssignment(CheckerState& state, Id<SyntaxNode> statement) {
  CompilationContext& context = state.context;
  const SyntaxNode& row = nodeOf(state, statement);
  Id<SyntaxNode> value = row.childB;
  // The old value is read too, so the target is checked like any expression, and an unknown name
  // is not declared as it would be by a plain assignment.
  Id<Type> type = checkExpression(state, row.childA);
  const NodeInfo& target = factsOf(state, row.childA);
  bool isWritable = !isInvalid(state, type);
  // A bare variable needs no analysis as a place. It is marked even when its type is invalid.
  if (target.resolution == NodeResolution::Local) {
    markReassigned(state, target.local);
  } else if (isWritable) {
    isWritable = requirePlace(state, row.childA);
  }
  if (!isWritable) {
    // The target is already at fault, so the value is not compared with it.
    checkUnusedValue(state, value);
    return;
  }
  // This has to come before the numeric rules, which would refuse a string target.
  if (type == stringType && row.operation == TokenKind::Plus) {
    checkExpressionAs(state, value, stringType, "the value behind '+='");
    return;
  }
  if (checkOperatorAssignment(state, statement, type)) return;

  // Bit operations need a whole number, the other operators any number: a float target passes for
  // *= but not for a bit operation.
  if (isBitOperation(row.operation) ? !isIntegerType(context, type)
                                    : !isNumericType(context, type)) {
    Id<Diagnostic> error = reportCheckError(
        state, row.location,
        joinTexts("'", operatorText(row.operation), "=' does not take ", typeName(context, type)));
    if (isSharedCellType(context, type)) {
      addCheckNote(state, error,
                   "a shared value cannot be changed; write *cell for a copy that can be changed");
    }
    if (row.operation == TokenKind::Plus && typeKindOf(context, type) == TypeKind::List) {
      addCheckNote(state, error, "push(...) adds an element to a list");
    }
    checkExpression(state, value);
  } else if (isShift(row.operation)) {
    // Only a literal count takes the target's type. Any other count keeps its own type and just
    // has to be a whole number, so target and count may be integers of different types.
    bool isLiteral = isFoldableNumericShape(context, value);
    Id<Type> count = checkExpression(state, value, isLiteral ? type : Id<Type>{});
    if (!isInvalid(state, count) && !isIntegerType(context, count))
      reportCheckError(
          state, nodeOf(state, value).location,
          joinTexts("the shift count must be a whole number, not ", typeName(context, count)));
  } else {
    checkExpressionAs(state, value, type, "the value behind the operator");
    // For count += 0.5 with count an int, this adds the advice about 0.0 to the mismatch.
    noteLostFraction(state, row.childA, value);
  }
}

namespace {

/// The type of a target when plain look-ups find it. The target is checked, with all its errors, in
/// an assignment of its own later.
Id<Type> findTargetType(CheckerState& state, Id<SyntaxNode> target) {
  // Reports nothing: an empty result only means that there is no hint for this position. It works
  // from the inside out, so for a.items[0] it finds the type of a, then that of the field items,
  // then that of its elements.
  const CompilationContext& context = state.context;
  const SyntaxNode& row = nodeOf(state, target);
  switch (row.kind) {
    case NodeKind::NameExpr: {
      Id<Local> local = lookupName(state, row.text);
      return local ? context.locals[local].type : Id<Type>{};
    }
    case NodeKind::SelfExpr:
      return state.position.isMethod ? context.declarations[state.position.owner].valueType
                                     : Id<Type>{};
    case NodeKind::MemberExpr: {
      Id<Type> object = findTargetType(state, row.childA);
      Id<Declaration> record = object ? rowOf(state, object).declaration : Id<Declaration>{};
      Id<Member> member = record ? findMemberByName(context, record, row.text) : Id<Member>{};
      return member ? context.members[member].type : Id<Type>{};
    }
    case NodeKind::IndexExpr: {
      Id<Type> container = findTargetType(state, row.childA);
      // A map keeps the type of its values in second, while lists and arrays keep their element
      // type in first.
      if (hasKind(state, container, TypeKind::Map)) return rowOf(state, container).second;
      bool hasElements =
          hasKind(state, container, TypeKind::List) || hasKind(state, container, TypeKind::Array);
      return hasElements ? rowOf(state, container).first : Id<Type>{};
    }
    default: return {};
  }
}

/// A name that stands for the hidden local with the tuple.
Id<SyntaxNode> newTemporaryName(CheckerState& state, Id<Local> local, SourceLocation location) {
  // Each use of the hidden local gets a node of its own, with local and type filled in at once.
  Id<SyntaxNode> node = addSyntheticNode(state, NodeKind::NameExpr, location);
  nodeOf(state, node).text = state.context.locals[local].name;
  setNodeResolution(state, node, NodeResolution::Local);
  factsOf(state, node).local = local;
  setNodeType(state, node, state.context.locals[local].type);
  return node;
}

Id<SyntaxNode> newAssignment(CheckerState& state, Id<SyntaxNode> target, Id<SyntaxNode> value,
                             SourceLocation location) {
  Id<SyntaxNode> node = addSyntheticNode(state, NodeKind::AssignStmt, location);
  nodeOf(state, node).childA = target;
  nodeOf(state, node).childB = value;
  return node;
}

}  // namespace

// For a, b = f() the result is hidden = f(), a = hidden[0], b = hidden[1]. The whole value is
// stored before the first target is written, so a, b = b, a swaps the two.
void checkDestructuringAssignment(CheckerState& state, Id<SyntaxNode> statement) {
  CompilationContext& context = state.context;
  std::span<const Id<SyntaxNode>> targets = childList(context.tree, statement);
  Id<SyntaxNode> value = nodeOf(state, statement).childA;
  SourceLocation location = nodeOf(state, statement).location;
  SourceLocation valueLocation = nodeOf(state, value).location;

  Id<Type> type;
  if (isKind(state, value, NodeKind::TupleExpr)) {
    std::vector<Id<Type>> expected;
    // The target types serve as hints by position. With x a float and y new, x, y = 1, 2 expects a
    // float for the 1 and has no hint for the 2.
    for (Id<SyntaxNode> target : targets) expected.push_back(findTargetType(state, target));
    // The tuple is checked directly, not through checkExpression, in order to pass the hints. That
    // is why the current file and the node's type are set here.
    setCurrentFileFromNode(state, value);
    type = checkTupleExpression(state, value, expected);
    setNodeType(state, value, type);
  } else {
    type = checkExpression(state, value);
  }
  if (isInvalid(state, type)) return declareFailedTargets(state, targets);
  if (!isTupleType(context, type)) {
    Id<Diagnostic> error =
        reportCheckError(state, valueLocation,
                         joinTexts("several targets need a tuple, not ", typeName(context, type)));
    addCheckNote(state, error,
                 hasKind(state, type, TypeKind::List)
                     ? "the elements of a list are read by their positions: list[0]"
                     : "a tuple is written (1, \"a\")");
    return declareFailedTargets(state, targets);
  }
  size_t count = context.declarations[rowOf(state, type).declaration].members.size();
  // A discarded position counts as a target too, so a, _ = f() needs a tuple of exactly two
  // elements.
  if (count != targets.size()) {
    reportCheckError(state, location,
                     joinTexts(typeName(context, type), " has ", count, " elements for ",
                               targets.size(), " targets"));
    return declareFailedTargets(state, targets);
  }

  // The index of the statement in the name keeps the hidden locals of different statements apart.
  Id<Local> temporary = addLocalRow(context, internText(joinTexts(targetsPrefix, statement.index)),
                                    valueLocation, type);
  addParameterToScope(state, temporary);
  Id<SyntaxNode> first =
      newAssignment(state, newTemporaryName(state, temporary, valueLocation), value, location);
  // This first assignment is not passed to checkAssignment: its value is already checked, and the
  // hidden local was created with the type of that value.
  factsOf(state, first).local = temporary;
  std::vector<Id<SyntaxNode>> assignments{first};
  for (size_t i = 0; i < targets.size(); i++) {
    const SyntaxNode& target = nodeOf(state, targets[i]);
    // Skipping writes nothing but does not shift the positions: a, _, c reads elements 0 and 2.
    if (isDiscard(target)) continue;
    Id<SyntaxNode> position = addSyntheticNode(state, NodeKind::IntegerExpr, target.location);
    nodeOf(state, position).intValue = int64_t(i);
    setNodeType(state, position, intType);
    Id<SyntaxNode> element = addSyntheticNode(state, NodeKind::IndexExpr, target.location);
    nodeOf(state, element).childA = newTemporaryName(state, temporary, target.location);
    nodeOf(state, element).childB = position;
    assignments.push_back(newAssignment(state, targets[i], element, target.location));
    // Checked in the order of the targets, so in i, items[i] = f() a new i is declared before the
    // second target uses it.
    checkAssignment(state, assignments.back());
  }
  // The element reads above need the hidden local, so it ends only after the last of them.
  endLocalWithStatement(state, temporary, statement);
  // The original targets stay in the first child list; the assignments that replace them go into
  // the second.
  setSecondChildList(context.tree, statement, assignments);
}

}  // namespace rung
