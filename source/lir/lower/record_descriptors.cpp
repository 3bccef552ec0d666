#include "lir/lower/record_descriptors.h"

#include "lir/lower/dispatch_tables.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/name_table.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"
#include "support/kind_table.h"

namespace rung {
namespace {

using enum LirValueType;

struct BuiltinObjectRow {
  std::string_view key;
  std::string_view text;  // the name that the program's own listings show
  RuntimeFunction destroy = RuntimeFunction::StringDestroy;
};

constexpr KindTable<BuiltinObject, BuiltinObjectRow> builtinObjects({
    {BuiltinObject::String, {"string", "string", RuntimeFunction::StringDestroy}},
    {BuiltinObject::List, {"list", "list", RuntimeFunction::ListDestroy}},
    {BuiltinObject::Map, {"map", "map", RuntimeFunction::MapDestroy}},
    {BuiltinObject::Registration,
     {"registration", "Registration", RuntimeFunction::RegistrationDestroy}},
    {BuiltinObject::Channel, {"channel", "Channel", RuntimeFunction::ChannelDestroy}},
    {BuiltinObject::Pool, {"pool", "Pool", RuntimeFunction::PoolDestroy}},
});

/// Read-only text data with a zero byte at its end.
Id<LirSymbol> newNameText(CodegenState& state, Text owner, std::string_view text) {
  Bytes bytes(text.begin(), text.end());
  bytes.push_back(0);
  Id<LirGlobal> global =
      lirNewGlobal(state.module, Text(joinTexts(owner, nameSuffix)), std::move(bytes), 0, 1, true);
  return state.module.globals[global].symbol;
}

/// A new `RecordDescriptor`; functions may be none.
Id<LirSymbol> newRecordDescriptor(CodegenState& state, Text name, Text text,
                                  Id<LirFunction> destroy, Id<LirFunction> finalizer,
                                  int64_t allocationSize) {
  LowIrModule& module = state.module;
  Bytes bytes{};
  bytes.resize(size_t(RecordDescriptorLayout::size));
  writeRecord(bytes, size_t(RecordDescriptorLayout::objectSize), allocationSize);
  Id<LirGlobal> descriptor = lirNewGlobal(module, name, std::move(bytes), 0, 8, true);
  Id<LirSymbol> symbol = module.globals[descriptor].symbol;
  state.namedSymbols[name] = symbol;
  lirAddGlobalRelocation(module, descriptor, RecordDescriptorLayout::name,
                         newNameText(state, name, text));
  if (destroy) {
    lirAddGlobalRelocation(module, descriptor, RecordDescriptorLayout::destroy,
                           module.functions[destroy].symbol);
  }
  if (finalizer) {
    lirAddGlobalRelocation(module, descriptor, RecordDescriptorLayout::finalizer,
                           module.functions[finalizer].symbol);
  }
  return symbol;
}

/// Gives the descriptor the list of the interfaces that the record implements.
void attachInterfaceList(CodegenState& state, Id<LirSymbol> descriptor, Id<IrRecord> record) {
  LowIrModule& module = state.module;
  const IrRecord& row = state.program.records[record];
  if (row.recordClass == IrRecordClass::Other) return;
  std::vector<Id<IrInterface>> implemented;
  for (Id<IrInterface> interface : state.program.interfaces.ids()) {
    Id<Declaration> declaration = state.program.interfaces[interface].declaration;
    if (anyParentInherits(state.context, row.declaration, declaration)) {
      implemented.push_back(interface);
    }
  }
  if (implemented.empty()) return;

  Id<LirGlobal> described{module.symbols[descriptor].row};
  int64_t size =
      InterfaceListLayout::first + InterfaceListLayout::pairSize * int64_t(implemented.size());
  Bytes bytes{};
  bytes.resize(size_t(size));
  writeRecord(bytes, 0, int64_t(implemented.size()));
  Text name(joinTexts(module.globals[described].name, interfacesSuffix));
  Id<LirGlobal> list = lirNewGlobal(module, name, std::move(bytes), 0, 8, true);
  for (size_t i = 0; i < implemented.size(); i++) {
    int64_t pair = InterfaceListLayout::first + InterfaceListLayout::pairSize * int64_t(i);
    lirAddGlobalRelocation(module, list, pair, interfaceIdentityGlobal(state, implemented[i]));
    lirAddGlobalRelocation(
        module, list, pair + InterfaceListLayout::table,
        dispatchTable(state, findImplementation(state, implemented[i], row.type)));
  }
  lirAddGlobalRelocation(module, described, RecordDescriptorLayout::interfaces,
                         module.globals[list].symbol);
}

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

}  // namespace

Id<IrRecord> recordOf(const CodegenState& state, Id<Type> type) {
  return state.program.recordByType.valueOr(type, {});
}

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

Id<LirNode> newObject(CodegenState& state, Id<Type> type, int64_t size) {
  Id<IrRecord> record = state.program.recordByType.valueOr(type, {});
  return callRuntimeFunction(state, RuntimeFunction::ObjectAlloc,
                             {constInt64(state, size), recordTypeDescriptorAddress(state, record)});
}

Id<LirNode> allocateRecordObject(CodegenState& state, Id<Type> type) {
  Id<LirNode> size = lirIntConst(state.module, Int64, extendedObjectSize(state, type));
  return callRuntimeFunction(state, RuntimeFunction::ObjectAlloc,
                             {size, recordTypeDescriptorAddress(state, recordOf(state, type))});
}

Id<LirSymbol> staticNameObject(CodegenState& state, BuiltinObject object) {
  const BuiltinObjectRow& row = builtinObjects[object];
  Text name(joinTexts(builtinDescriptorPrefix, row.key));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirFunction> destroy = findRuntimeFunction(state, row.destroy);
  Id<LirSymbol> symbol = newRecordDescriptor(state, name, Text(row.text), destroy, {}, 0);
  recordTypeHash(state, name, hashFnv1a(layoutHash(state), name.view()));
  return symbol;
}

Id<LirNode> staticNameObjectAddress(CodegenState& state, BuiltinObject object) {
  return lirGlobalAddress(state.module, staticNameObject(state, object));
}

Id<LirSymbol> interfaceIdentityGlobal(CodegenState& state, Id<IrInterface> id) {
  const IrInterface& interface = state.program.interfaces[id];
  Text name(joinTexts(interfacePrefix, typeSymbolText(state.context, interface.type)));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirGlobal> identity = lirNewGlobal(state.module, name, Bytes(8), 0, 8, true);
  Id<LirSymbol> symbol = state.module.globals[identity].symbol;
  state.namedSymbols[name] = symbol;
  if (isLibraryDeclaration(state.context, interface.declaration)) {
    recordTypeHash(state, name, interfaceHash(state, interface));
  }
  Text displayed = state.context.declarations[interface.declaration].name;
  lirAddGlobalRelocation(state.module, identity, 0, newNameText(state, name, displayed));
  return symbol;
}

}  // namespace rung
