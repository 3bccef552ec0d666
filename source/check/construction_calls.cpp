/*
 * Checks calls whose callee is a declared type, and gives the type of the value they make.
 * checkConstructorCall tests whether the declaration is visible and has it checked, because the
 * later steps read its members, constructor and value type. Foreign structs then go to
 * checkStructValue, which sorts the arguments by field, and records to checkRecordValue, which
 * matches them with init. Other kinds are reported. Arguments are still checked after an error, so
 * that mistakes inside them come out in the same run.
 */
#include "check/construction_calls.h"

#include "check/arguments.h"
#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/declaration_checks.h"
#include "check/expressions.h"
#include "check/node_access.h"
#include "check/reference_declarations.h"
#include "check/visibility.h"

namespace rung {
namespace {

/// A foreign struct is made from its members.
Id<Type> checkStructValue(CheckerState& state, Id<SyntaxNode> call, Id<Declaration> declaration) {
  CompilationContext& context = state.context;
  const Declaration& record = context.declarations[declaration];
  setNodeResolution(state, call, NodeResolution::StructValue);
  factsOf(state, call).declaration = declaration;
  // One slot for each member; a slot that stays empty means that the call gave this field no
  // value.
  std::vector<Id<SyntaxNode>> slots(record.members.size());
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  for (size_t i = 0; i < arguments.size(); i++) {
    const SyntaxNode& argument = nodeOf(state, arguments[i]);
    Id<SyntaxNode> value = argument.childA;
    Id<Member> member;
    // A named argument finds its field by name, an unnamed one by its place in the call. If
    // neither finds a field, the argument is reported below.
    if (!argument.text.empty()) {
      member = findMemberByName(context, declaration, argument.text);
    } else if (i < record.members.size()) {
      member = record.members[i];
    }
    if (!member) {
      reportCheckError(
          state, nodeOf(state, value).location,
          joinTexts(qualifiedName(context, declaration), " has no field for this argument"));
      // No field supplies an expected type here, so the value is checked on its own.
      checkExpression(state, value);
      continue;
    }
    const Member& field = context.members[member];
    // Relies on position being the index of the field in record.members, since slots has exactly
    // that many entries.
    slots[size_t(field.position)] = value;
    checkExpressionAs(state, value, field.type, joinTexts("the field '", field.name, "'"));
  }
  for (Id<Member> member : record.members) {
    const Member& field = context.members[member];
    if (field.isRequired && !slots[size_t(field.position)])
      reportCheckError(
          state, nodeOf(state, call).location,
          joinTexts("missing field '", field.name, "' of ", qualifiedName(context, declaration)));
  }
  // Replaces the argument nodes by bare values in field order: with the fields x and y, a call
  // with y = 1, x = 2 leaves 2, 1. Optional fields that were left out remain as empty ids, which
  // readers of the list must expect. The loop above still needs the original arguments, so this
  // comes last.
  setCallArguments(context, call, slots);
  return record.valueType;
}

Id<Type> checkRecordValue(CheckerState& state, Id<SyntaxNode> call, Id<Declaration> declaration) {
  CompilationContext& context = state.context;
  const Declaration& record = context.declarations[declaration];
  bool isParallel = state.parallelOperands.contains(call);
  bool isReferenceRecord = record.kind == DeclarationKind::ReferenceRecord;
  // A reference record may be made without & if the call is listed in parallelOperands or
  // receiverCalls; both sets must be filled before the call is checked.
  if (isReferenceRecord && !isParallel && !state.receiverCalls.contains(call)) {
    Id<Diagnostic> error =
        reportCheckError(state, nodeOf(state, call).location,
                         joinTexts(record.name, " is a reference record, because ",
                                   referenceReasonText(state, declaration)));
    addCheckNote(state, error, joinTexts("write &", record.name, "(...)"));
  }
  // Also reached after the error above, so the call is resolved and its arguments are checked all
  // the same.
  setNodeResolution(state, call, NodeResolution::ConstructorCall);
  factsOf(state, call).declaration = declaration;
  if (record.constructor) {
    // Without init a call with no arguments is fine and needs no check.
    matchArguments(state, call, record.constructor);
  } else if (!callArguments(state, call).empty()) {
    reportMissingConstructor(state, call, declaration);
  }
  // As a parallel operand an ordinary record yields a reference to its value type. A reference
  // record gives its own value type in either case.
  return isParallel && !isReferenceRecord ? referenceTypeOf(context, record.valueType)
                                          : record.valueType;
}

}  // namespace

void reportMissingConstructor(CheckerState& state, Id<SyntaxNode> call, Id<Declaration> record) {
  Text name = state.context.declarations[record].name;
  for (Id<Member> member : state.context.declarations[record].members) {
    // That nothing gives the field a value is said there.
    if (state.context.members[member].isRequired) return checkArgumentValues(state, call);
  }
  // withoutConstructor remembers the records already reported, so a record that is called with
  // arguments in ten places gets one error, and the other nine calls have their arguments checked.
  if (!state.withoutConstructor.add(record)) return checkArgumentValues(state, call);
  Id<Diagnostic> error = reportCheckError(state, nodeOf(state, call).location,
                                          joinTexts(name, " takes no arguments: it has no 'init'"));
  addCheckNote(state, error, joinTexts("write 'init(...)' in ", name));
  checkArgumentValues(state, call);
}

Id<Type> checkConstructorCall(CheckerState& state, Id<SyntaxNode> call,
                              Id<Declaration> declaration) {
  const Declaration& row = state.context.declarations[declaration];
  if (!isDeclarationVisible(state, declaration)) {
    Text user = state.context.declarations[state.position.lookupDeclaration].name;
    Id<Diagnostic> error = reportCheckError(
        state, nodeOf(state, nodeOf(state, call).childA).location,
        joinTexts(row.name, " cannot be used in ", user, ", which is declared before it"));
    addCheckHelp(state, error, "two declarations cannot need each other");
    addCheckNote(state, error, joinTexts("move ", row.name, " up"));
  }
  // Returns at once if the declaration is checked or its check is running. In the second case
  // valueType is set already, so a record whose check leads back to itself still gets a type here.
  checkDeclaration(state, declaration);
  switch (row.kind) {
    case DeclarationKind::ForeignStruct: return checkStructValue(state, call, declaration);
    case DeclarationKind::Record:
    case DeclarationKind::ReferenceRecord: return checkRecordValue(state, call, declaration);
    case DeclarationKind::Interface:
    case DeclarationKind::Callback:
      reportCheckError(state, nodeOf(state, call).location,
                       joinTexts("no value of ", row.name,
                                 " can be made; make one of a record "
                                 "that names it in parentheses"));
      break;
    default: {
      Id<Diagnostic> error = reportCheckError(state, nodeOf(state, call).location,
                                              joinTexts(row.name, " cannot be called"));
      if (row.kind == DeclarationKind::Enumeration)
        addCheckNote(
            state, error,
            joinTexts(
                "its members are its values, and i32(number) is the member with that number"));
      if (row.kind == DeclarationKind::ForeignBlock)
        addCheckNote(state, error, joinTexts("its functions can: ", row.name, ".name(...)"));
    }
  }
  // Reached by the kinds of which no value can be made, after their report.
  checkArgumentValues(state, call);
  return invalidType;
}

}  // namespace rung
