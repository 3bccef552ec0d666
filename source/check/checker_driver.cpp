/*
 * Runs the phases of the check over the modules of a program and holds helpers that record node
 * facts and move the checker's position. Names and imports are bound first, then come
 * declarations, then checks of records as wholes, then function bodies. The phases share
 * CheckerState and its context, so their order matters.
 */
#include <algorithm>

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/declaration_checks.h"
#include "check/function_bodies.h"
#include "check/imports.h"
#include "check/interface_checks.h"
#include "check/member_types.h"
#include "check/naming_conventions.h"
#include "check/reference_declarations.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Enters the declarations of a module under their names. The first one of a name keeps it.
void nameDeclarations(CheckerState& state, Id<Module> id) {
  Module& module = state.context.modules[id];
  for (Id<Declaration> declaration : module.declarations) {
    const Declaration& row = state.context.declarations[declaration];
    if (!module.names.add(row.name, declaration)) {
      reportTakenName(state, row.location, row.name,
                      state.context.declarations[*module.names.find(row.name)].location);
    }
  }
}

/// Without `init` nothing can give a value to a field that has no default.
void checkMissingConstructor(CheckerState& state, const Declaration& record) {
  if (record.constructor) return;
  for (Id<Member> id : record.members) {
    const Member& member = state.context.members[id];
    if (!member.isRequired || isInvalidType(state.context, member.type)) continue;
    Id<Diagnostic> error = reportCheckError(
        state, member.location, joinTexts("nothing gives the field '", member.name, "' a value"));
    addCheckNote(state, error,
                 joinTexts("write a function init that sets self.", member.name,
                           ", or give the field a default"));
    // One error per record is enough, since an init has to set the other fields too.
    return;
  }
}

}  // namespace

void checkProgram(CheckerState& state) {
  CompilationContext& context = state.context;
  growNodeInfo(context);
  // Each source file needs its entry before names are looked up: markNameUsedInFile ignores a file
  // without one.
  context.fileNames.growTo(context.diagnostics.files.size(), {});
  for (Id<Module> module : context.moduleOrder) {
    nameDeclarations(state, module);
    for (int i = 0; i < int(context.modules[module].imports.size()); i++) {
      bindImport(state, module, i);
    }
  }
  markReferenceDeclarations(state);

  // A copy in module order. The loops below walk it and not the modules' own lists, so a list that
  // grows during a check does not disturb them.
  std::vector<Id<Declaration>> declarations;
  for (Id<Module> module : context.moduleOrder) {
    const std::vector<Id<Declaration>>& list = context.modules[module].declarations;
    declarations.insert(declarations.end(), list.begin(), list.end());
  }
  for (Id<Declaration> declaration : declarations) checkDeclaration(state, declaration);
  checkHoldingCycles(state);
  for (Id<Declaration> declaration : declarations) {
    const Declaration& row = context.declarations[declaration];
    if (row.kind != DeclarationKind::Record && row.kind != DeclarationKind::ReferenceRecord)
      continue;
    checkMissingConstructor(state, row);
    checkInterfaceImplementations(state, declaration);
  }
  checkEntrySignature(state);
  // Bodies wait until the loops above have gone through all declarations, so a body can use what
  // is declared further down or in a later module.
  for (Id<Declaration> declaration : declarations) {
    const Declaration& row = context.declarations[declaration];
    if (row.kind == DeclarationKind::Interface || row.kind == DeclarationKind::ForeignBlock)
      continue;
    for (Id<Function> function : row.functions) checkFunctionBody(state, function);
  }
  // An import may be used in a body alone, so this has to follow the last body.
  checkUnusedImports(state);
  checkNamingConventions(state);
}

void recordDenotedType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  NodeInfo& info = state.context.nodeInfo[node];
  info.resolution = NodeResolution::Type;
  info.otherType = type;
  info.type = type;
}

Id<Type> recordConstantValue(CheckerState& state, const ConstantValue& constant,
                             Id<SyntaxNode> node, Id<Type> type) {
  // The type is changed in a copy, so the caller's constant keeps its own. The node's type field
  // is not set here; the type is returned instead.
  ConstantValue value = constant;
  value.type = type;
  NodeInfo& info = state.context.nodeInfo[node];
  info.resolution = NodeResolution::Constant;
  info.constant = state.context.nodeInfo.constants.add(value);
  return type;
}

CheckerPosition enterCheckerPosition(CheckerState& state, Id<Declaration> declaration) {
  const Declaration& row = state.context.declarations[declaration];
  // Fields not named here take their defaults: no function, no scopes, loop depth 0, extension
  // position -1. Nested positions must be restored in reverse order, each with the value returned
  // here.
  return std::exchange(
      state.position,
      {.module = row.module, .lookupDeclaration = declaration, .file = fileOf(row.location)});
}

void restoreCheckerPosition(CheckerState& state, CheckerPosition saved) {
  state.position = std::move(saved);
}

}  // namespace rung
