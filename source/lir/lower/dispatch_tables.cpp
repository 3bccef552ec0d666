#include "lir/lower/dispatch_tables.h"

#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/record_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

std::string dispatchTableName(CodegenState& state, Id<IrImplementation> id) {
  const IrImplementation& row = state.program.implementations[id];
  return joinTexts(dispatchTablePrefix, typeSymbolText(state.context, row.type), '.',
                   typeSymbolText(state.context, state.program.interfaces[row.interface].type));
}

/// Interface functions get an object; those of value records want the address of the value in it.
Id<LirFunction> newReceiverAdapter(CodegenState& state, Text name, Id<Function> slot,
                                   Id<IrFunction> target) {
  LowIrModule& module = state.module;
  const Function& signature = state.context.functions[slot];
  bool hasResult = !isNoValue(state, signature.resultType);
  bool isHidden = hasResult && valueClass(state, signature.resultType) == ValueClass::Address;
  std::vector<LirValueType> types(isHidden ? 2 : 1, Pointer);
  for (Id<Parameter> parameter : signature.parameters) {
    types.push_back(valueClassType(state, state.context.parameters[parameter].type));
  }
  LirValueType resultType = hasResult ? valueClassType(state, signature.resultType) : None;
  Id<LirFunction> adapter = beginHelperFunction(state, name, types, resultType);
  std::vector<Id<LirNode>> parameters;
  for (size_t i = 0; i < types.size(); i++) {
    parameters.push_back(lirParam(module, int64_t(i), types[i]));
  }
  size_t receiver = isHidden ? 1 : 0;
  parameters[receiver] = lirAddOffset(module, parameters[receiver], Object::firstField);
  Id<LirNode> result = callIrFunction(state, target, std::span(parameters).subspan(receiver),
                                      isHidden ? parameters[0] : Id<LirNode>{});
  lirReturn(module, hasResult ? result : Id<LirNode>{});
  endHelperFunction(state);
  return adapter;
}

}  // namespace

Id<LirSymbol> dispatchTable(CodegenState& state, Id<IrImplementation> id) {
  LowIrModule& module = state.module;
  std::string tableName = dispatchTableName(state, id);
  Text name(tableName);
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  const IrImplementation& row = state.program.implementations[id];
  const IrInterface& interface = state.program.interfaces[row.interface];

  Bytes zeros(8 * (interface.slots.size() + 1));
  Id<LirGlobal> global = newNamedData(state, name, std::move(zeros));
  module.dispatchTables[row.interface.index].push_back(global);

  Id<IrRecord> record = recordOf(state, row.type);
  if (record && state.program.records[record].recordClass != IrRecordClass::Other) {
    lirAddGlobalRelocation(module, global, DispatchTableLayout::descriptor,
                           recordDescriptor(state, record));
  }
  bool takesObject = typeKindOf(state.context, row.type) == TypeKind::Reference &&
                     !isBoxedRecordType(state, row.type);
  std::string_view adapterSuffix = std::string_view(tableName).substr(dispatchTablePrefix.size());
  for (size_t slot = 0; slot < row.functions.size(); slot++) {
    Id<IrFunction> function = row.functions[slot];
    if (!function) continue;
    Id<LirFunction> target =
        takesObject
            ? declareLirFunction(state, function)
            : newReceiverAdapter(state, Text(joinTexts(adapterPrefix, adapterSuffix, '.', slot)),
                                 interface.slots[slot], function);
    lirAddGlobalRelocation(module, global, DispatchTableLayout::function(int64_t(slot)),
                           module.functions[target].symbol);
  }
  return module.globals[global].symbol;
}

Id<IrImplementation> findImplementation(CodegenState& state, Id<IrInterface> interface,
                                        Id<Type> type) {
  IrProgram& program = state.program;
  std::pair<Id<IrInterface>, Id<Type>> key{interface, type};
  for (Id<IrImplementation> id : program.implementations.idsFrom(state.knownImplementations)) {
    const IrImplementation& row = program.implementations[id];
    state.implementations.add({row.interface, row.type}, id);
  }
  state.knownImplementations = program.implementations.size();
  if (const Id<IrImplementation>* known = state.implementations.find(key)) return *known;
  IrImplementation made{.interface = interface, .type = type};
  Id<Declaration> declaration = state.context.types[type].declaration;
  for (Id<Function> slot : program.interfaces[interface].slots) {
    Id<Function> method =
        findMethodByName(state.context, declaration, state.context.functions[slot].name);
    made.functions.push_back(method ? program.functionBySource.valueOr(method, {})
                                    : Id<IrFunction>{});
  }
  return program.implementations.add(std::move(made));
}

}  // namespace rung
