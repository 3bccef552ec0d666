/*
 * Turns the interface lists of the records round into a map from interface to records; an
 * interface that no record has gets no entry.
 */
#include "analysis/implementors.h"

#include "model/declaration_queries.h"

namespace rung {

Implementors findImplementors(const CompilationContext& context) {
  Implementors result;
  for (Id<Declaration> id : context.declarations.ids()) {
    DeclarationKind kind = declarationKindOf(context, id);
    if (kind != DeclarationKind::Record && kind != DeclarationKind::ReferenceRecord) continue;
    for (Id<Declaration> interface : allInterfaces(context, id)) result[interface].push_back(id);
  }
  return result;
}

}  // namespace rung
