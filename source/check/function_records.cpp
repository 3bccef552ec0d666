/*
 * Deals with types where functions meet C code, in both directions. For a foreign function that
 * hands back more than one plain result, addResultRecord builds a finished struct type and makes
 * it the function's result, so that calls can treat it like other records. For functions of a
 * public block, checkPublicType reports the types that cannot cross. The two do not call each
 * other.
 */
#include "check/function_records.h"

#include "check/checker_services.h"
#include "check/node_access.h"
#include "check/plain_data.h"
#include "model/language_words.h"

namespace rung {

void addResultRecord(CheckerState& state, Id<Declaration> owner, Id<Function> function) {
  CompilationContext& context = state.context;
  Function& row = context.functions[function];
  // A function needs the record when it has an output parameter, or when it both keeps callbacks
  // and has a result. One that keeps callbacks but has neither result nor output leaves here with
  // its resultType unchanged.
  bool hasResult = row.declaredResultType != nothingType;
  bool hasOutput = false;
  for (Id<Parameter> parameter : row.parameters)
    hasOutput |= context.parameters[parameter].isOutput;
  if (!hasOutput && !(row.keepsCallbacks && hasResult)) return;

  const Declaration& block = context.declarations[owner];
  Id<Declaration> record = addDeclaration(context, DeclarationKind::ResultRecord,
                                          internText(joinTexts(row.name, resultRecordSuffix)),
                                          row.location, {}, block.module);
  Declaration& made = context.declarations[record];
  made.parent = owner;
  made.orderPosition = block.orderPosition;
  const auto add = [&](Text name, SourceLocation location, Id<Type> type) {
    context.members[addMember(context, record, name, location, {})].type = type;
  };
  // The members are added in a fixed order: the registration, the result, then the outputs in the
  // order of the parameters.
  if (row.keepsCallbacks) add(internText(registrationMemberName), row.location, registrationType);
  if (hasResult) add(internText(resultMemberName), row.location, row.declaredResultType);
  for (Id<Parameter> parameter : row.parameters) {
    const Parameter& output = context.parameters[parameter];
    if (!output.isOutput) continue;
    // The two reserved names are taken only if their member was added above, so an output may use
    // the result's name when the function has no result.
    if (findMemberByName(context, record, output.name) &&
        (output.name == registrationMemberName || output.name == resultMemberName))
      reportCheckError(
          state, output.location,
          joinTexts("the name '", output.name, "' is taken by the result record of ", row.name));
    add(output.name, output.location, output.type);
  }
  // The members already have their types, so the record is marked as checked at once. The declared
  // result type stays in its own field; only resultType changes.
  made.checkState = CheckState::Checked;
  made.valueType = internType(context.types, {.kind = TypeKind::Struct, .declaration = record});
  row.resultType = made.valueType;
  row.resultRecord = record;
}

void checkPublicType(CheckerState& state, Id<Type> type, SourceLocation location) {
  if (isInvalid(state, type)) return;
  TypeKind kind = rowOf(state, type).kind;
  // Shared cells and parallel objects are references too, but are left out here and so get the
  // report.
  bool isObject = kind == TypeKind::Reference && !isSharedCellType(state.context, type) &&
                  !isParallelObjectType(state.context, type);
  if (kind == TypeKind::Nothing || kind == TypeKind::String || isObject ||
      isScalarKind(state.context, type) || isPlainDataStruct(state, type))
    return;
  Id<Diagnostic> error = reportCheckError(
      state, location,
      joinTexts("a public function cannot take or return ", typeName(state.context, type)));
  addCheckHelp(state, error,
               "numbers, bool, char, string, references, and records of numbers can cross");
}

}  // namespace rung
