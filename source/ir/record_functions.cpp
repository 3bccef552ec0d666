/*
 * Walks a type recursively and gathers the record functions that run when a value of it ends, is
 * turned into text, is compared or is ordered. A flag passed down the walk picks the list to fill:
 * own for the value itself, inner for what it holds. The end of a value starts with own; the other
 * uses start with inner, so their own list stays empty.
 */
#include "ir/record_functions.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "model/type_parts.h"

namespace rung {
namespace {

struct RecordSearch {
  CompilationContext& context;
  const IrProgram& program;
  RecordUse use;
  UsedRecordFunctions found{};
  Set<std::pair<Id<Type>, bool>> visited{};
};

Id<IrFunction> functionFor(const IrRecord& record, RecordUse use) {
  switch (use) {
    case RecordUse::End: return record.finalizer;
    case RecordUse::Text: return record.toText;
    case RecordUse::Equality: return record.equals;
    case RecordUse::Order: return record.lessThan;
  }
  failCheck("unknown use of a record");
}

// The flag is part of the visited key. For the end of a Node with a finalizer and a Node field,
// the first visit puts the finalizer in own, the field puts it in inner too, and the next visit
// stops.
void visitType(RecordSearch& search, Id<Type> type, bool isInner) {
  if (!type || !search.visited.add({type, isInner})) return;
  const Type row = search.context.types[type];
  bool isEnd = search.use == RecordUse::End;
  // What another thread does with its own objects changes nothing here.
  if (isParallelObjectType(search.context, type)) return;
  RecordFunctions& found = isInner ? search.found.inner : search.found.own;
  if (row.kind == TypeKind::Nullable) return visitType(search, row.first, isInner);
  if (row.kind == TypeKind::Interface && isEnd) {
    // Set before the search, so the answer is open even when no implementation in the program
    // fits.
    found.isOpen = true;
    const Id<IrInterface>* interface = search.program.interfaceByType.find(type);
    for (const IrImplementation& implementation : search.program.implementations) {
      if (interface && canStandBehind(search.context, search.program, implementation, *interface)) {
        visitType(search, implementation.type, isInner);
      }
    }
    return;
  }
  if (row.kind == TypeKind::Reference && !isEnd) {
    // Objects are equal when they are the same. The text of one with a value is that of the value.
    if (search.use == RecordUse::Text && isValueRecordReference(search.context, type)) {
      visitType(search, structTypeOf(search.context, type), true);
    }
    return;
  }
  const Id<IrRecord>* record = search.program.recordByType.find(type);
  if (Id<IrFunction> function =
          record ? functionFor(search.program.records[*record], search.use) : Id<IrFunction>{}) {
    if (std::find(found.functions.begin(), found.functions.end(), function) ==
        found.functions.end()) {
      found.functions.push_back(function);
    }
    // For text, equality and order, the record's function stands in for the walk through its
    // parts. At the end of a value the members are visited as well, with or without a finalizer.
    if (!isEnd) return;
  }
  if (row.kind == TypeKind::Reference) {
    for (Id<Type> member : memberTypesOf(search.context, type)) visitType(search, member, true);
  } else {
    forEachPart(search.context, type, [&](Id<Type> part) { visitType(search, part, true); });
  }
}

}  // namespace

UsedRecordFunctions findRecordFunctions(CompilationContext& context, const IrProgram& program,
                                        Id<Type> type, RecordUse use) {
  RecordSearch search{context, program, use};
  visitType(search, type, use != RecordUse::End);
  return std::move(search.found);
}

}  // namespace rung
