/*
 * Reports declarations that offer other modules a type which those could not use.
 * checkPackageExports runs two separate checks: in the root module of a package, fields and
 * functions of records and interfaces must not need a type internal to the package; in whichever
 * module it is given, functions on offer must not take or return values of foreign code. Both hand
 * one type after the other to a reporting helper, which returns silently when there is nothing to
 * report.
 */
#include "analysis/package_exports.h"

#include <algorithm>

#include "frontend/contextual_words.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

std::string functionLabel(const CompilationContext& context, Id<Declaration> owner,
                          Id<Function> function) {
  return joinTexts("the function '", context.declarations[owner].name, memberSeparator,
                   context.functions[function].name, "'");
}

bool isDeclaredType(DeclarationKind kind) {
  return isRecordKind(kind) || kind == DeclarationKind::Interface;
}

// Reports the type when findTypeDependency finds a declaration in it that is internal to the
// module's package. `label` starts the error and ends a note, so it must read as a noun phrase, as
// "the field ..." does.
void reportPackageTypeLeak(const CompilationContext& context, Id<Module> module,
                           SourceLocation location, Id<Type> type, const std::string& label) {
  Id<Declaration> internal = findTypeDependency(context, type, module);
  if (!internal) return;
  const Declaration& declaration = context.declarations[internal];
  DiagnosticStore& diagnostics = context.diagnostics;
  Id<Diagnostic> error =
      reportError(diagnostics, location,
                  joinTexts(label, " needs ", declaration.name, ", which only the package ",
                            context.modules[module].name, " can see"));
  addHelp(diagnostics, error,
          joinTexts(declaration.name, " is declared in ",
                    diagnostics.files[fileOf(declaration.location)].name,
                    ", an internal file of the package"));
  addNote(diagnostics, error,
          joinTexts("other packages could not name ", declaration.name, " when they use ", label));
  addNote(diagnostics, error, packageTypesNote);
}

/// What the root file of a package declares is there for other packages.
void checkPackageRootExports(const CompilationContext& context, Id<Module> module) {
  for (Id<Declaration> id : context.modules[module].declarations) {
    const Declaration& declaration = context.declarations[id];
    if (!isDeclaredType(declaration.kind)) continue;
    for (Id<Member> member : declaration.members) {
      const Member& field = context.members[member];
      if (field.addedByModule) continue;
      reportPackageTypeLeak(
          context, module, field.location, field.type,
          joinTexts("the field '", declaration.name, memberSeparator, field.name, "'"));
    }
    for (Id<Function> function : declaration.functions) {
      // A function in package scope is not on offer to other packages, so its signature may use
      // internal types.
      if (isPackageScopedFunction(context, function)) continue;
      const Function& row = context.functions[function];
      std::string label = functionLabel(context, id, function);
      // A parameter is reported at its own place and the result at the place of the function, so
      // one function can give several errors.
      for (Id<Parameter> parameter : row.parameters) {
        const Parameter& given = context.parameters[parameter];
        reportPackageTypeLeak(context, module, given.location, given.type, label);
      }
      reportPackageTypeLeak(context, module, row.location, row.resultType, label);
    }
  }
}

void checkObjectLikeExport(const CompilationContext& context, Id<Module> module,
                           SourceLocation location, Id<Type> type, const std::string& help) {
  if (!type || !holdsForeignValue(context, type)) return;
  // holdsForeignValue judges the whole type, but the error names what is inside the wrappers: for
  // a list of lists of handles the loop unwraps twice and names the handle. It ends when
  // wrappedType gives none.
  Id<Type> inner = type;  // as it stands inside lists and the like
  while (Id<Type> next = wrappedType(context, inner)) inner = next;
  Id<Declaration> declaration = context.types[inner].declaration;
  std::string text = declaration && !isTupleType(context, inner)
                         ? qualifiedName(context, declaration)
                         : typeName(context, inner);
  DiagnosticStore& diagnostics = context.diagnostics;
  Id<Diagnostic> error =
      reportError(diagnostics, location,
                  joinTexts(text, " belongs to foreign code, functions that others can call in ",
                            context.modules[module].name, " cannot pass it on"));
  addHelp(diagnostics, error, help);
  addNote(diagnostics, error,
          "pass a record that makes it and keeps it in a field, or work with it in an internal "
          "file of a package");
}

/// The function of a record that foreign code calls: the callback says what it takes.
bool isCallbackFunction(const CompilationContext& context, const Declaration& record,
                        const Function& function) {
  // Both parts are needed: another record may have a function of this name, and a record with a
  // callback interface can have further functions, which are still checked.
  return function.name == bindingFunctionName &&
         std::ranges::any_of(record.interfaces, [&](Id<Declaration> interface) {
           return declarationKindOf(context, interface) == DeclarationKind::Callback;
         });
}

}  // namespace

void checkPackageExports(const CompilationContext& context, Id<Module> module) {
  if (isPackageRootModule(context, module)) checkPackageRootExports(context, module);
  for (Id<Declaration> id : context.modules[module].declarations) {
    const Declaration& declaration = context.declarations[id];
    // A PublicBlock counts as offered whatever its scope; records and interfaces count only
    // outside package scope.
    bool isOffered = declaration.kind == DeclarationKind::PublicBlock ||
                     (isDeclaredType(declaration.kind) && !isInPackageScope(context, id));
    if (!isOffered) continue;
    for (Id<Function> function : declaration.functions) {
      const Function& row = context.functions[function];
      // A callback function has to take the types that foreign code hands it, so the rule cannot
      // apply to it.
      if (row.name == destructorName || isPackageScopedFunction(context, function) ||
          isCallbackFunction(context, declaration, row)) {
        continue;
      }
      std::string label = functionLabel(context, id, function);
      // The help text continues the label and says whether a parameter or the result is meant,
      // because the error itself names only the type and the module.
      for (Id<Parameter> parameter : row.parameters) {
        const Parameter& given = context.parameters[parameter];
        checkObjectLikeExport(context, module, given.location, given.type,
                              label + " has a parameter of this type");
      }
      checkObjectLikeExport(context, module, row.location, row.resultType,
                            label + " returns this type");
    }
  }
}

}  // namespace rung
