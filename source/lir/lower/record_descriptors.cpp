#include "lir/lower/record_descriptors.h"

#include <algorithm>

#include "lir/lower/function_lowering.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/interface_casts.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// For records without a destroy function of their own: releases the value and frees the object.
Id<LirFunction> newDestroyFunction(CodegenState& state, Id<Type> type) {
  Text name(joinTexts(destroyPrefix, typeSymbolText(state.context, type)));
  Id<LirFunction> function = beginHelperFunction(state, name, {Pointer}, None);
  Id<LirNode> object = lirParam(state.module, 0, Pointer);
  releaseValueAt(state, type, lirAddOffset(state.module, object, ObjectLayout::fields));
  callRuntimeFunction(state, RuntimeFunction::ObjectFree, {object});
  endHelperFunction(state);
  return function;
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
  parameters[receiver] = lirAddOffset(module, parameters[receiver], ObjectLayout::fields);
  Id<LirNode> result = callIrFunction(state, target, std::span(parameters).subspan(receiver),
                                      isHidden ? parameters[0] : Id<LirNode>{});
  lirReturn(module, hasResult ? result : Id<LirNode>{});
  endHelperFunction(state);
  return adapter;
}

Id<IrRecord> recordOf(const CodegenState& state, Id<Type> type) {
  return state.program.recordByType.valueOr(type, {});
}

}  // namespace

Id<LirSymbol> recordTypeDescriptor(CodegenState& state, Id<IrRecord> id) {
  const IrRecord& record = state.program.records[id];
  Text name(joinTexts(recordDescriptorPrefix, typeSymbolText(state.context, record.type)));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirSymbol> descriptor;
  if (record.recordClass == IrRecordClass::Reference) {
    auto declare = [&](Id<IrFunction> function) {
      return function ? declareLirFunction(state, function) : Id<LirFunction>{};
    };
    Id<LirFunction> destroy = declare(record.destroy);
    descriptor = newRecordDescriptor(state, name, record.name, destroy, declare(record.finalizer),
                                     extendedObjectSize(state, record.type));
  } else {
    descriptor =
        newRecordDescriptor(state, name, record.name, newDestroyFunction(state, record.type), {},
                            boxedStructSize(state, record.type));
  }
  attachInterfaceList(state, descriptor, id);
  if (record.recordClass != IrRecordClass::Other &&
      isLibraryDeclaration(state.context, record.declaration)) {
    recordTypeHash(state, name, structuralTypeHash(state, record.type));
  }
  return descriptor;
}

Id<LirNode> recordTypeDescriptorAddress(CodegenState& state, Id<IrRecord> record) {
  if (!record) return lirIntConst(state.module, Pointer, 0);
  return lirGlobalAddress(state.module, recordTypeDescriptor(state, record));
}

std::string dispatchTableName(CodegenState& state, Id<IrImplementation> id) {
  const IrImplementation& row = state.program.implementations[id];
  return joinTexts(dispatchTablePrefix, typeSymbolText(state.context, row.type), '.',
                   typeSymbolText(state.context, state.program.interfaces[row.interface].type));
}

Id<LirSymbol> dispatchTable(CodegenState& state, Id<IrImplementation> id) {
  LowIrModule& module = state.module;
  std::string tableName = dispatchTableName(state, id);
  Text name(tableName);
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  const IrImplementation& row = state.program.implementations[id];
  const IrInterface& interface = state.program.interfaces[row.interface];

  Bytes zeros(8 * (interface.slots.size() + 1));
  Id<LirGlobal> global = lirNewGlobal(module, name, std::move(zeros), 0, 8, true);
  Id<LirSymbol> symbol = module.globals[global].symbol;
  state.namedSymbols.add(name, symbol);
  module.dispatchTables[row.interface.index].push_back(global);

  Id<IrRecord> record = recordOf(state, row.type);
  if (record && state.program.records[record].recordClass != IrRecordClass::Other) {
    lirAddGlobalRelocation(module, global, DispatchTableLayout::descriptor,
                           recordTypeDescriptor(state, record));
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
    lirAddGlobalRelocation(module, global, DispatchTableLayout::functions + 8 * int64_t(slot),
                           module.functions[target].symbol);
  }
  return symbol;
}

Id<LirNode> allocateRecordObject(CodegenState& state, Id<Type> type) {
  Id<LirNode> size = lirIntConst(state.module, Int64, extendedObjectSize(state, type));
  return callRuntimeFunction(state, RuntimeFunction::ObjectAlloc,
                             {size, recordTypeDescriptorAddress(state, recordOf(state, type))});
}

void recordTypeHash(CodegenState& state, Text name, uint64_t hash) {
  if (!state.context.hasEntryDeclaration && !state.context.separateCompilation) return;
  state.nameTableEntries[name] = hash;
  if (state.moduleIndex < 0) return;
  Bytes bytes;
  appendRecord(bytes, hash);
  Text globalName(joinTexts(layoutPrefix, name.view().substr(runtimePrefix.size())));
  lirNewGlobal(state.module, globalName, std::move(bytes), 0, 8, true);
}

uint64_t structuralTypeHash(CodegenState& state, Id<Type> type) {
  const CompilationContext& context = state.context;
  const Type& row = context.types[type];
  auto hashNumber = [](uint64_t running, int64_t number) {
    Bytes bytes;
    appendRecord(bytes, number);
    return hashFnv1a(running, textOf(bytes));
  };
  uint64_t hash = hashFnv1a(hashOffsetBasis, typeSymbolText(context, type));
  int64_t i = 0;
  for (Id<Member> id : context.declarations[row.declaration].members) {
    const Member& member = context.members[id];
    // Generated names may hold numbers that differ from build to build.
    bool isGenerated = member.name.view().starts_with(generatedPrefix);
    hash = hashFnv1a(hash, isGenerated ? generatedPrefix : member.name.view());
    hash = hashFnv1a(hash, typeSymbolText(context, member.type));
    hash = hashNumber(hash, fieldOffset(state, type, i++));
  }
  bool isObject = row.kind == TypeKind::Reference && !isBoxedRecordType(state, type);
  hash = hashNumber(hash, isObject ? extendedObjectSize(state, type) : typeSizeOf(state, type));
  Id<IrRecord> record = recordOf(state, type);
  hash = hashNumber(hash, record && state.program.records[record].destroy ? 1 : 0);
  std::vector<std::string> interfaces;
  collectIncludedDeclarationTexts(context, row.declaration, interfaces);
  std::sort(interfaces.begin(), interfaces.end());
  for (const std::string& text : interfaces) hash = hashFnv1a(hash, text);
  return hash;
}

}  // namespace rung
