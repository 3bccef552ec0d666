#include "analysis/implementors.h"

namespace rung {

Implementors findImplementors(const CompilationContext& context) {
  Implementors result;
  for (Id<Declaration> id : context.declarations.ids()) {
    const Declaration& record = context.declarations[id];
    if (record.kind != DeclarationKind::Record && record.kind != DeclarationKind::ReferenceRecord) {
      continue;
    }
    std::vector<Id<Declaration>> pending = record.interfaces;
    Set<Id<Declaration>> visited;
    while (!pending.empty()) {
      Id<Declaration> interface = pending.back();
      pending.pop_back();
      if (!visited.add(interface)) continue;
      result[interface].push_back(id);
      const std::vector<Id<Declaration>>& bases = context.declarations[interface].interfaces;
      pending.insert(pending.end(), bases.begin(), bases.end());
    }
  }
  return result;
}

}  // namespace rung
