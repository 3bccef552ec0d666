/*
 * Checks one function body at a time and, separately, what the main module must offer as a program
 * or as a library. checkFunctionBody moves the checker's position into the function, checks the
 * block and then runs the reports that need the finished block: unused locals, result type,
 * missing return and the signatures that the language calls. Their order counts, because
 * inferResultType writes the resultType that the next two read. Where inference fails it stores
 * invalidType, which those two let pass without a second report.
 */
#include "check/function_bodies.h"

#include <algorithm>

#include "check/assignability.h"
#include "check/blocks.h"
#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/library_names.h"
#include "check/nested_bodies.h"
#include "check/scopes.h"
#include "frontend/contextual_words.h"
#include "model/language_words.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Whether callbacks end with a value of this type, or with the objects that it keeps.
bool keepsCallbacks(const CompilationContext& context, Id<Type> type, Set<Id<Declaration>>& seen) {
  // Goes through the parts of the type and, for a part with a declaration, on into the types of
  // its members. The set stops the recursion on records that contain each other: a second
  // encounter answers false, and the encounter that added the record still reports a hit among its
  // members.
  return bool(findInside(context, type, [&](Id<Type> part) {
    if (part == registrationType) return true;
    Id<Declaration> record = context.types[part].declaration;
    if (!record || !seen.add(record)) return false;
    return std::ranges::any_of(context.declarations[record].members, [&](Id<Member> member) {
      return keepsCallbacks(context, context.members[member].type, seen);
    });
  }));
}

/// Why a local may seem to be used that is not.
std::string adviceForUnusedLocal(const CheckerState& state, const Local& local) {
  const CompilationContext& context = state.context;
  Text name = local.name;
  // The first advice that fits is given, so the order runs from the most specific case to the
  // general one. A local that shares its name with a member of the owner comes first.
  if (state.position.owner && findMemberByName(context, state.position.owner, name)) {
    return joinTexts("write self.", name, " to change the field");
  }
  // For a local named total the search is for the exact text {total} in the string literals of the
  // body. A literal with "sum {total}" matches, one with "{total + 1}" does not.
  std::string shown = joinTexts('{', name, '}');
  bool isInText = anyNode(context, context.functions[state.position.function].bodyNode,
                          [&](const SyntaxNode& node) {
                            return node.kind == NodeKind::StringExpr &&
                                   node.text.view().find(shown) != std::string_view::npos;
                          });
  if (isInText) return joinTexts("only a string that begins with f\" shows the value of ", shown);
  Set<Id<Declaration>> seen;
  if (keepsCallbacks(context, local.type, seen)) {
    return joinTexts("call it _", name, "; its callbacks end when it does");
  }
  return joinTexts("remove it, or call it _", name);
}

/// Whether the program reads the local when it is built for another system.
bool isReadInDiscardedCode(const CompilationContext& context, Id<Local> local,
                           Id<Function> function) {
  // Discarded code is matched by name and place, not by a resolved local: a name expression counts
  // when it stands behind the local and before the end of the function's body. Another variable of
  // the same name in that range therefore also silences the report.
  const Local& row = context.locals[local];
  SourceLocation end = context.tree.nodes[context.functions[function].bodyNode].secondLocation;
  return isNamedInDiscardedCode(context, row.name, [&](const SyntaxNode& node) {
    return node.kind == NodeKind::NameExpr && row.location < node.location && node.location < end;
  });
}

// Reads the isUsed marks, so it must run after the whole block has been checked, and while
// state.position still belongs to the function whose locals it lists.
void checkUnusedLocals(CheckerState& state) {
  CompilationContext& context = state.context;
  for (Id<Local> id : state.position.functionLocals) {
    const Local& local = context.locals[id];
    std::string_view name = local.name;
    // Parameters, locals of invalid type and names with the unused or generated prefix are passed
    // over. The search through discarded code stands last, so it runs only for locals that the
    // cheap tests leave over.
    if (local.isUsed || local.isParameter || isInvalidType(context, local.type) ||
        name.starts_with(unusedPrefix) || name.starts_with(generatedPrefix) ||
        isReadInDiscardedCode(context, id, state.position.function)) {
      continue;
    }
    Id<Diagnostic> error =
        reportCheckError(state, local.location, joinTexts("the local '", name, "' is never used"));
    addCheckNote(state, error, adviceForUnusedLocal(state, local));
  }
}

/// Finds the result type from the returned values.
void inferResultType(CheckerState& state, Function& function) {
  // Folds the returned values, in their order, into one common type, and then holds each value
  // against the final type. An empty id among the values stands for a return without a value.
  CompilationContext& context = state.context;
  Id<Type> result;
  bool returnsValue = false;
  bool returnsBare = false;
  bool hasConflict = false;
  for (Id<SyntaxNode> value : function.returnValues) {
    if (!value) {
      returnsBare = true;
      continue;
    }
    Id<Type> type = nodeType(context, value);
    if (!returnsValue) {
      result = type;
      returnsValue = true;
      continue;
    }
    // The common type replaces the one found so far. When there is none, the earlier type stays,
    // so each later value is still compared with it and gets a report of its own if it does not
    // fit.
    if (Id<Type> common = unifyBranchTypes(context, result, type)) {
      result = common;
      continue;
    }
    Id<Diagnostic> error =
        reportCheckError(state, nodeLocation(context, value),
                         joinTexts("this returns ", typeName(context, type),
                                   ", an earlier return gives ", typeName(context, result)));
    addCheckNote(state, error, "all returned values need one type; write it behind '->'");
    hasConflict = true;
  }
  auto report = [&](std::string_view text) {
    reportCheckError(state, function.location,
                     joinTexts("the function '", function.name, "' ", text));
  };
  // This report leaves hasConflict unset, so the type of the returned values is kept as the result
  // and they are still checked against it.
  if (returnsBare && returnsValue) report("returns a value in some places and none in others");
  // Covers a body without any return as well as one with bare returns only.
  if (!returnsValue) result = nothingType;
  // A lone null, or an outcome without a success type, says nothing about the value that a caller
  // would get. Such a type cannot serve as a result, so the function needs a written one.
  const Type& type = context.types[result];
  if (type.kind == TypeKind::Null) {
    report("returns only null; write its result type");
    result = invalidType;
  } else if (type.kind == TypeKind::Outcome && !type.first) {
    report("returns only failures; write its result type");
    result = invalidType;
  }
  function.resultType = hasConflict ? invalidType : result;
  if (hasConflict) return;
  // A second pass is needed because the type can change while the values are folded: the first
  // value was accepted when only its own type was known, and must now also fit the final one.
  for (Id<SyntaxNode> value : function.returnValues) {
    if (value) requireAssignable(state, value, result, "the returned value");
  }
}

void checkMissingReturn(CheckerState& state, const Function& function) {
  const CompilationContext& context = state.context;
  // Needs the final result type, inferred or written. A function that returns nothing may run off
  // its end, and one with an invalid result has its error already, so both leave before the block
  // is searched.
  Id<Type> result = function.resultType;
  if (isInvalidType(context, result) || result == nothingType ||
      blockHasTerminatingStatement(state, function.bodyNode)) {
    return;
  }
  Id<Diagnostic> error =
      reportCheckError(state, function.location,
                       joinTexts("the function '", function.name, "' can end without returning ",
                                 typeName(context, result)));
  addCheckNote(state, error, "every path needs a return; a match needs 'case _:' for that");
}

/// Functions that the language calls for values of the record, also inside lists and maps.
void checkCalledSignature(CheckerState& state, Id<Function> id) {
  // Only functions of a plain Record are held to these signatures; the same names in another kind
  // of declaration are left alone.
  CompilationContext& context = state.context;
  const Function& function = context.functions[id];
  const Declaration& record = context.declarations[function.owner];
  bool givesText = function.name == toTextName;
  bool compares = function.name == equalsName || function.name == lessThanName;
  if (record.kind != DeclarationKind::Record || (!givesText && !compares)) return;
  // An invalid type counts as fitting, so an error in a written type does not bring a second one
  // about the signature.
  auto hasType = [&](Id<Type> type, Id<Type> wanted) {
    return isInvalidType(context, type) || type == wanted;
  };
  // A text function takes no parameter and gives string; a comparison takes one and gives bool.
  bool fits = hasType(function.resultType, givesText ? stringType : boolType) &&
              function.parameters.size() == (givesText ? 0 : 1);
  // The test of fits comes first because it proves that there is exactly one parameter, which
  // makes reading parameters[0] valid.
  if (fits && compares) {
    fits = hasType(context.parameters[function.parameters[0]].type, record.valueType);
  }
  // Adding to the set gives false for a function that is already in it, so a faulty signature is
  // reported once even if another check has recorded it before.
  if (fits || !state.faultyOperators.add(id)) return;
  Id<Diagnostic> error =
      reportCheckError(state, function.location,
                       givesText ? std::string("'to_text' must be written to_text() -> string")
                                 : joinTexts("'", function.name, "' must be written ",
                                             function.name, "(other=", record.name, ") -> bool"));
  addCheckNote(state, error, "the language calls this function itself");
}

/// The constructor of the entry record takes the program's arguments.
bool isEntryConstructor(CompilationContext& context, Id<Function> id) {
  // A record without a constructor arrives here as an empty id and does not fit.
  if (!id) return false;
  const Function& function = context.functions[id];
  if (function.parameters.size() != 1) return false;
  const Parameter& parameter = context.parameters[function.parameters[0]];
  // Interning gives the same id for the same type, so the list of strings can be compared by id
  // below. A parameter of invalid type is accepted; otherwise name and type must match and the
  // parameter must not be required.
  Id<Type> strings = internType(context.types, {.kind = TypeKind::List, .first = stringType});
  return isInvalidType(context, parameter.type) ||
         (parameter.name == entryParameterName && parameter.type == strings &&
          !parameter.isRequired);
}

}  // namespace

void checkFunctionBody(CheckerState& state, Id<Function> id) {
  CompilationContext& context = state.context;
  Function& function = context.functions[id];
  if (function.bodyState != CheckState::Unchecked || !function.hasBody) return;
  // Set before the body is entered: when checking the body leads back to this function, as with
  // recursion, the test above finds Running and returns instead of descending again.
  function.bodyState = CheckState::Running;

  // From here on the position belongs to this function, and the saved one must be put back before
  // the method ends. An early return in between would leave the caller's check in the wrong
  // function.
  CheckerPosition saved = enterCheckerPosition(state, function.owner);
  CheckerPosition& position = state.position;
  position.function = id;
  position.owner = function.owner;
  // A function of a public block has an owner but is no method, so the names of the constructor
  // and the destructor have no special meaning there.
  position.isMethod = declarationKindOf(context, function.owner) != DeclarationKind::PublicBlock;
  position.isConstructor = position.isMethod && function.name == constructorName;
  position.isDestructor = position.isMethod && function.name == destructorName;
  position.extensionPosition = function.extensionPosition;
  // A function without a module of its own keeps the one that entering the owner has set.
  if (function.module) position.module = function.module;

  // Remembers where the table ends, so that the loop below visits only the nested bodies added
  // during this check.
  int32_t firstNestedBody = context.nestedBodies.size();
  pushScope(state);
  for (Id<Parameter> parameter : function.parameters) {
    if (Id<Local> local = context.parameters[parameter].local) addParameterToScope(state, local);
  }
  checkBlockWithReachability(state, function.bodyNode);
  popScope(state);

  // The scope is closed by now, but the position still names this function and its locals, which
  // the report and its advice read.
  checkUnusedLocals(state);
  if (!function.isResultKnown) inferResultType(state, function);
  checkMissingReturn(state, function);
  checkCalledSignature(state, id);
  for (Id<NestedBody> body : context.nestedBodies.idsFrom(firstNestedBody)) {
    // Checking this body can set off the check of another function, whose nested bodies land in
    // the same range; those are not finished here.
    if (context.nestedBodies[body].function == id) finishNestedBody(state, body);
  }
  // Functions are listed in the order in which their checks end: if the check of g starts while f
  // is running, g stands before f.
  state.checkedFunctions.push_back(id);
  restoreCheckerPosition(state, std::move(saved));
  function.bodyState = CheckState::Checked;
}

void checkEntrySignature(CheckerState& state) {
  CompilationContext& context = state.context;
  const Module& module = context.modules[mainModule(context)];
  Id<Declaration> entry;
  bool hasPublicBlock = false;
  // One pass finds the entry record and whether there is a public block; the block decides about
  // the library check and about the help given for a missing entry.
  for (Id<Declaration> id : module.declarations) {
    const Declaration& declaration = context.declarations[id];
    if (declaration.name == entryName) entry = id;
    hasPublicBlock |= declaration.kind == DeclarationKind::PublicBlock;
  }
  // Something that is missing has no place of its own, so these errors point to the start of the
  // main file.
  SourceLocation start = newLocation(module.file, 1, 1, 1);
  if (state.isLibraryBuild) {
    if (!hasPublicBlock) {
      Id<Diagnostic> error = reportCheckError(state, start, "a library needs a public block here");
      addCheckNote(state, error,
                   "it holds the functions that C programs call, and begins like "
                   "'public Shapes(\"shapes\", prefix=\"shapes_\"):'");
    }
    return checkLibraryNames(state);
  }
  if (!entry && module.names.contains(findText("main"))) return;  // its name is reported
  // An entry of another kind than a reference record is treated like a missing one.
  if (!entry || declarationKindOf(context, entry) != DeclarationKind::ReferenceRecord) {
    Id<Diagnostic> error =
        reportCheckError(state, start, joinTexts("the program has no record ", entryName));
    addCheckNote(state, error, "it begins with Main: and its function init(args=[string])");
    // With a public block the program was perhaps meant as a library. Without one, but with other
    // declarations, the file may be a module given on its own. An empty file gets neither help.
    if (hasPublicBlock) addCheckHelp(state, error, "--library makes a library for C programs");
    if (!hasPublicBlock && !module.declarations.empty()) {
      addCheckHelp(state, error,
                   joinTexts("a module is checked together with the file that has ", entryName));
    }
    return;
  }
  const Declaration& record = context.declarations[entry];
  if (isEntryConstructor(context, record.constructor)) return;
  // Points to the constructor with the wrong parameters, or to the record when it has none.
  SourceLocation location =
      record.constructor ? context.functions[record.constructor].location : record.location;
  Id<Diagnostic> error = reportCheckError(
      state, location, joinTexts(entryName, " needs the function init(args=[string])"));
  addCheckHelp(state, error, "the program's arguments arrive in args");
}

}  // namespace rung
