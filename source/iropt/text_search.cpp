#include "iropt/text_search.h"

#include <algorithm>

#include "model/type_queries.h"

namespace rung {

void openFunction(TextSearch& search, Id<IrFunction> function) {
  buildDefUseLists(search.state, function);
  placeNodes(search.state, function);
}

Id<Type> placeType(TextSearch& search) {
  return internType(search.state.context.types, {.kind = TypeKind::Address, .first = stringType});
}

bool isOnlyAppendedTo(const TextSearch& search, Id<IrLocal> address) {
  return std::ranges::all_of(search.usesOf(address), [&](Id<IrNode> use) {
    return search.isAppend(use) && search.operand(use, 0) == address &&
           search.operand(use, 1) != address;
  });
}

}  // namespace rung
