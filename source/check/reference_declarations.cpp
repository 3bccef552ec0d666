/*
 * Decides which records become reference records and words the reason for messages.
 * markReferenceDeclarations changes the kind in the declaration table by looking at events,
 * functions and names; referenceReasonText searches for the cause again, since the mark itself
 * does not store it.
 */
#include "check/reference_declarations.h"

#include "check/node_access.h"
#include "model/language_words.h"

namespace rung {
namespace {

bool isEntry(const CompilationContext& context, const Declaration& declaration) {
  return declaration.name == entryName && declaration.module == mainModule(context);
}

}  // namespace

void markReferenceDeclarations(CheckerState& state) {
  CompilationContext& context = state.context;
  for (Declaration& declaration : context.declarations) {
    if (declaration.kind != DeclarationKind::Record || !declaration.node ||
        nodeKind(context, declaration.node) != NodeKind::TypeDecl)
      continue;
    // One event is enough, and so is being the entry, though that counts only outside a library
    // build.
    bool isReference =
        !declaration.events.empty() || (!state.isLibraryBuild && isEntry(context, declaration));
    for (Id<Function> function : declaration.functions)
      isReference = isReference || context.functions[function].name == destructorName ||
                    context.functions[function].hasNestedBody;
    if (isReference) declaration.kind = DeclarationKind::ReferenceRecord;
  }
}

std::string referenceReasonText(const CheckerState& state, Id<Declaration> declaration) {
  const CompilationContext& context = state.context;
  // A recorded text goes before everything that can be read off the declaration.
  if (const std::string* reason = context.records.referenceReasonTexts.find(declaration))
    return *reason;
  const Declaration& row = context.declarations[declaration];
  if (isEntry(context, row)) return "the program begins with it";
  if (!row.events.empty()) return "it has an event";
  for (Id<Function> function : row.functions)
    if (context.functions[function].name == destructorName) return "it has a 'destroy'";
  // A loop of its own, so that 'destroy' is named even when an earlier function has a nested body.
  for (Id<Function> function : row.functions) {
    const Function& method = context.functions[function];
    if (method.hasNestedBody)
      return joinTexts("its function '", method.name, "' uses '&self', 'start:' or 'on'");
  }
  return "its functions need a reference to it";
}

}  // namespace rung
