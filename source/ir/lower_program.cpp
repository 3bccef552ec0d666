/*
 * Turns the checked context into program tables and function bodies, in phases that share one
 * LoweringState. Rows for records, interfaces and callbacks are entered first, keyed by type or
 * declaration, so that bodies can look them up. Bodies of declarations, shared helpers and nested
 * bodies follow. Lowering them may queue workers and constructors or intern new types, so rows,
 * helpers and queued bodies are worked through again until the type table stops growing. The
 * marking passes and the choice of the entry come last, because they read what the earlier phases
 * have made.
 */
#include "ir/lower_program.h"

#include "ir/calls.h"
#include "ir/emit.h"
#include "ir/foreign_libraries.h"
#include "ir/function_bodies.h"
#include "ir/ir_functions.h"
#include "ir/parallel_loops.h"
#include "ir/release_free.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The row is keyed by the value type, so asking again for the same type changes nothing.
// addCallback relies on this when it asks for interfaces that may have had their turn already.
void addInterfaceRow(LoweringState& state, Id<Declaration> id) {
  const Declaration& declaration = state.context.declarations[id];
  if (state.program.interfaceByType.contains(declaration.valueType)) return;
  IrInterface row{.name = Text(qualifiedName(state.context, id)),
                  .displayName = Text(irFunctionDisplayName(state, id)),
                  .type = declaration.valueType,
                  .declaration = id};
  // The slots are filled while the row is still local, because the row is moved into the table
  // right after.
  collectMethods(state, id, row.slots);
  state.program.interfaceByType.add(declaration.valueType,
                                    state.program.interfaces.add(std::move(row)));
}

void addCallback(LoweringState& state, Id<Declaration> id) {
  const Declaration& declaration = state.context.declarations[id];
  // Makes sure that the lookup of the value type just below finds a row; without one the callback
  // would be left with an empty interface id.
  addInterfaceRow(state, id);
  IrCallback row{.name = Text(qualifiedName(state.context, id)),
                 .displayName = Text(irFunctionDisplayName(state, id)),
                 .interface = state.program.interfaceByType.valueOr(declaration.valueType, {})};
  // The interface may come later in the declarations than this callback, so its row is made before
  // a slot in it is asked for. When its own turn comes, the row is kept as it is.
  if (declaration.callbackInterface) {
    addInterfaceRow(state, declaration.callbackInterface);
    row.function = declaration.callbackFunction;
    row.slot = dispatchSlotOf(state, declaration.callbackInterface,
                              state.context.functions[row.function].name);
  } else {
    // A callback without an interface needs at least one function of its own, and the first one
    // counts.
    row.function = declaration.functions.at(0);
  }
  // Text encoding and calling convention are options of the enclosing declaration. A callback
  // without a parent keeps the defaults of the row.
  if (declaration.parent) {
    const BlockOptions& options = state.context.declarations[declaration.parent].options;
    row.utf16Texts = options.utf16;
    row.systemConvention = options.systemConvention;
  }
  state.program.callbackByDeclaration.add(id, state.program.callbacks.add(row));
}

void collectDeclaration(LoweringState& state, Id<Declaration> id) {
  const Declaration& declaration = state.context.declarations[id];
  switch (declaration.kind) {
    case DeclarationKind::Record:
    case DeclarationKind::ReferenceRecord:
    case DeclarationKind::ForeignStruct: return addRecordRow(state, id);
    case DeclarationKind::Interface: return addInterfaceRow(state, id);
    case DeclarationKind::Callback: return addCallback(state, id);
    case DeclarationKind::ForeignBlock:
      for (Id<Declaration> nested : declaration.nested) collectDeclaration(state, nested);
      // Other static libraries may need this one, even when the program does not call it.
      if (classifyLibrary(state.context.target.platform, declaration.options.tag) ==
          ForeignLibraryClass::StaticFile) {
        foreignLibraryRow(state, id);
      }
      return;
    // Tuples are not entered from here: lowerProgram takes them from the context's own list.
    default: return;
  }
}

/// Anything may ask for objects of a value record. For those of a package that the build cache has
/// it is enough to know the types that something asked for.
void internObjectTypes(LoweringState& state, const std::vector<Id<Declaration>>& declarations) {
  for (Id<Declaration> id : declarations) {
    const Declaration& declaration = state.context.declarations[id];
    // A cached record with fields, no interfaces and no boxing is on demand and is passed over
    // below. If it implements an interface or is boxed for one, it is treated like a record of a
    // module that is not cached.
    bool isOnDemand = state.context.modules[declaration.module].isCached &&
                      declaration.interfaces.empty() && !declaration.isBoxedForInterface;
    if (declaration.kind == DeclarationKind::Record && declaration.node && declaration.valueType &&
        !isOnDemand && (!declaration.members.empty() || declaration.isBoxedForInterface)) {
      // Called for its effect on the type table: addReferenceRows finds the object types by
      // scanning that table, so the result is not needed here.
      referenceTypeOf(state.context, declaration.valueType);
    }
  }
}

/// Objects of value records: &Name needs a record row and a destroy helper of its own. Looks at the
/// types from `first` on.
std::vector<Id<Type>> addReferenceRows(LoweringState& state, int32_t first) {
  std::vector<Id<Type>> types;
  int32_t count = state.context.types.size();
  for (int32_t i = first; i < count; i++) {
    Id<Type> type{i};
    if (!state.context.types[type].declaration || !isValueRecordReference(state.context, type))
      continue;
    Id<Declaration> id = state.context.types[type].declaration;
    const Declaration& declaration = state.context.declarations[id];
    if (!declaration.node) continue;
    // Listed before the test for an existing row, so that the caller also makes the destroy helper
    // of a type whose row was entered earlier.
    types.push_back(type);
    if (state.program.recordByType.contains(type)) continue;
    IrRecord row{.recordClass = IrRecordClass::Reference,
                 .name = Text("&" + qualifiedName(state.context, id)),
                 .displayName = Text(irFunctionDisplayName(state, id) + "_Object"),
                 .type = type,
                 .declaration = id,
                 .module = declaration.module};
    state.program.recordByType.add(type, state.program.records.add(row));
  }
  return types;
}

/// Every unit that uses the record makes this helper itself.
void lowerSharedRecordHelper(LoweringState& state, Id<Declaration> declaration, Id<Type> type) {
  lowerDestroyHelper(state, declaration, type);
  if (!type) type = state.context.declarations[declaration].valueType;
  const Id<IrRecord>* record = state.program.recordByType.find(type);
  check(record != nullptr, "the type has a record row");
  state.program.functions[state.program.records[*record].destroy].isEmittedOnUse = true;
}

/// Workers of parallel loops and constructors that something asked for. Their bodies may ask for
/// more.
void lowerPendingBodies(LoweringState& state) {
  size_t workers = 0;
  size_t allocating = 0;
  size_t pools = 0;
  // The queues can grow while they are worked off, hence indices instead of iterators. If a
  // worker's body queues a constructor and that constructor's body queues another worker, the
  // outer loop goes round a second time for it.
  while (workers < state.pendingWorkers.size() ||
         allocating < state.pendingAllocatingConstructors.size() ||
         pools < state.pendingPoolConstructors.size()) {
    while (workers < state.pendingWorkers.size()) {
      // Taken as a copy: lowering the body may append to the vector and move its elements, which
      // would leave a reference dangling.
      PendingWorker worker = state.pendingWorkers[workers++];
      lowerWorkerBody(state, worker);
    }
    while (allocating < state.pendingAllocatingConstructors.size()) {
      lowerAllocatingConstructorBody(state, state.pendingAllocatingConstructors[allocating++]);
    }
    while (pools < state.pendingPoolConstructors.size()) {
      Id<Declaration> declaration = state.pendingPoolConstructors[pools++];
      lowerConstructorBody(state, declaration, poolConstructor(state, declaration), {0});
    }
  }
}

// Marks only structs that are themselves a parameter or the result of an exported function.
// References to them and the types of their fields are not followed, and a struct without a row is
// passed over.
void markExportedRecords(LoweringState& state) {
  auto mark = [&](Id<Type> type) {
    if (kindOf(state, type) != TypeKind::Struct) return;
    if (const Id<IrRecord>* record = state.program.recordByType.find(type)) {
      state.program.records[*record].inExportSignature = true;
    }
  };
  for (Id<IrFunction> id : state.program.exportedFunctions) {
    const IrFunction& function = state.program.functions[id];
    // Parameters are the first locals of a function: with a parameterCount of 2 these are locals 0
    // and 1.
    for (int32_t i = 0; i < function.parameterCount; i++) mark(function.locals[size_t(i)].type);
    mark(function.resultType);
  }
}

}  // namespace

void addRecordRow(LoweringState& state, Id<Declaration> id) {
  const Declaration& declaration = state.context.declarations[id];
  Id<Type> type = declaration.valueType;
  bool isReference = declaration.kind == DeclarationKind::ReferenceRecord;
  // A declaration without a value type gets one interned here, since the row is keyed by type.
  if (!type) {
    type = internType(
        state.context.types,
        {.kind = isReference ? TypeKind::Reference : TypeKind::Struct, .declaration = id});
  }
  if (state.program.recordByType.contains(type)) return;
  bool isTuple = declaration.kind == DeclarationKind::Tuple;
  // Tuples and plain records are values and reference records are references; what remains, such
  // as foreign structs, is Other and counts as part of an export signature from the start.
  IrRecordClass recordClass = isReference ? IrRecordClass::Reference
                              : isTuple || declaration.kind == DeclarationKind::Record
                                  ? IrRecordClass::Value
                                  : IrRecordClass::Other;
  IrRecord row{
      .recordClass = recordClass,
      .usedAsInterface = declaration.isBoxedForInterface,
      .inExportSignature = recordClass == IrRecordClass::Other,
      .name = Text(isTuple ? typeName(state.context, type) : qualifiedName(state.context, id)),
      .displayName = Text(irFunctionDisplayName(state, id)),
      .type = type,
      .declaration = id,
      .module = declaration.module};
  state.program.recordByType.add(type, state.program.records.add(row));
}

void lowerProgram(LoweringState& state) {
  std::vector<Id<Declaration>> declarations;
  for (Id<Module> module : state.context.moduleOrder) {
    const std::vector<Id<Declaration>>& own = state.context.modules[module].declarations;
    declarations.insert(declarations.end(), own.begin(), own.end());
  }
  for (Id<Declaration> declaration : declarations) collectDeclaration(state, declaration);
  for (Id<Declaration> tuple : state.context.tupleRecords) addRecordRow(state, tuple);
  // Copying the ids fixes the set: the records that get rows here are the ones that get helpers
  // below, even if the context gains more in between.
  std::vector<Id<Declaration>> synthetic;
  for (Id<Declaration> record : state.context.syntheticRecords) synthetic.push_back(record);
  for (Id<Declaration> record : synthetic) addRecordRow(state, record);
  // Has to come before the first scan for reference rows, which would otherwise miss the types
  // interned here.
  internObjectTypes(state, declarations);
  int32_t typesWithRows = 0;
  std::vector<Id<Type>> referenceTypes = addReferenceRows(state, typesWithRows);
  typesWithRows = state.context.types.size();
  // Grouped by record before the first body is lowered, so that the list of a record is complete
  // whenever lowering consults it.
  for (Id<NestedBody> body : state.context.nestedBodies.ids()) {
    state.bodiesOfRecord[state.context.nestedBodies[body].declaration].push_back(body);
  }

  for (Id<Declaration> declaration : declarations) lowerDeclarationBodies(state, declaration);
  for (Id<Declaration> record : synthetic) lowerSharedRecordHelper(state, record, {});
  for (Id<Type> type : referenceTypes) {
    lowerSharedRecordHelper(state, state.context.types[type].declaration, type);
  }
  for (Id<NestedBody> body : state.context.nestedBodies.ids()) {
    if (state.context.nestedBodies[body].isHandler()) {
      lowerHandlerBody(state, body);
    } else {
      lowerStartBody(state, body);
    }
  }
  lowerPendingBodies(state);
  // Each round handles only the types added since the last one. With typesWithRows at 120 and 125
  // types, the scan starts at 120 and the mark moves to 125 before it runs. If the helpers and
  // bodies then intern two more, another round starts at 125; the loop ends when a round adds
  // none.
  while (typesWithRows < state.context.types.size()) {
    referenceTypes =
        addReferenceRows(state, std::exchange(typesWithRows, state.context.types.size()));
    for (Id<Type> type : referenceTypes) {
      lowerSharedRecordHelper(state, state.context.types[type].declaration, type);
    }
    lowerPendingBodies(state);
  }
  markReleaseFreeFunctions(state);
  // Needs the rows of all rounds, as a struct whose row came later would stay unmarked.
  markExportedRecords(state);
  // A library gets no entry. Otherwise it is the value constructor of the main module's reference
  // record called entryName; a declaration of another kind with that name is ignored.
  if (state.buildLibrary) return;
  for (Id<Declaration> id : state.context.modules[mainModule(state.context)].declarations) {
    const Declaration& declaration = state.context.declarations[id];
    if (declaration.kind == DeclarationKind::ReferenceRecord && declaration.name == entryName) {
      state.program.entry = valueConstructor(state, id);
    }
  }
}

}  // namespace rung
