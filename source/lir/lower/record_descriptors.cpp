/*
 * Builds the static descriptors that heap objects are allocated with: the allocation size, the
 * shown name, the functions that end an object and, for records that implement interfaces, a list
 * of dispatch tables. Descriptors and interface identities are looked up by symbol name first, so
 * repeated requests get the same symbol. newObject ties this to allocation by passing the
 * descriptor's address to the runtime along with the size. Records and interfaces from libraries,
 * and the built-in objects, also have a layout hash remembered under the same name.
 */
#include "lir/lower/record_descriptors.h"

#include "lir/lower/dispatch_tables.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/name_table.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"
#include "support/kind_table.h"

namespace rung {
namespace {

using enum LirValueType;

struct BuiltinObjectRow {
  // Joined to `builtinDescriptorPrefix` to form the symbol name, which also enters the layout
  // hash. Changing a key therefore changes both, while `text` affects only what is shown.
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

/// The name that the program shows for what the data named `owner` describes.
Id<LirSymbol> newShownName(CodegenState& state, Text owner, std::string_view text) {
  return newTextData(state, Text(joinTexts(owner, nameSuffix)), text);
}

/// A new `RecordDescription`; functions may be none.
Id<LirSymbol> newRecordDescriptor(CodegenState& state, Text name, Text text,
                                  Id<LirFunction> destroy, Id<LirFunction> finalizer,
                                  int64_t allocationSize) {
  LowIrModule& module = state.module;
  Bytes bytes = Bytes(size_t(RecordDescription::ownSize));
  // The size is the one field written as plain bytes. The name and the functions are addresses not
  // known yet, so they are added as relocations.
  writeRecord(bytes, size_t(RecordDescription::size), allocationSize);
  Id<LirGlobal> descriptor = newNamedData(state, name, std::move(bytes));
  lirAddGlobalRelocation(module, descriptor, RecordDescription::name,
                         newShownName(state, name, text));
  auto setFunction = [&](int64_t offset, Id<LirFunction> function) {
    // Without a function no relocation is added, and the slot keeps its initial bytes.
    if (!function) return;
    lirAddGlobalRelocation(module, descriptor, offset, module.functions[function].symbol);
  };
  setFunction(RecordDescription::endFunction, destroy);
  setFunction(RecordDescription::finaliser, finalizer);
  return module.globals[descriptor].symbol;
}

/// Gives the descriptor the list of the interfaces that the record implements.
void attachInterfaceList(CodegenState& state, Id<LirSymbol> descriptor, Id<IrRecord> record) {
  LowIrModule& module = state.module;
  const IrRecord& row = state.program.records[record];
  // This check comes first, so the declaration is read only for records of the other classes.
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
  // The list is a header followed by one pair per interface: two interfaces take `first` + 2 *
  // `pairSize` bytes. The count stands at offset 0.
  int64_t size =
      InterfaceListLayout::first + InterfaceListLayout::pairSize * int64_t(implemented.size());
  Bytes bytes = Bytes(size_t(size));
  writeRecord(bytes, 0, int64_t(implemented.size()));
  Text name(joinTexts(module.globals[described].name, interfacesSuffix));
  Id<LirGlobal> list = lirNewGlobal(module, name, std::move(bytes), 0, 8, true);
  for (size_t i = 0; i < implemented.size(); i++) {
    // Each pair holds the interface's identity and then, at `table`, the dispatch table of this
    // record for it. Pair 1 starts at `first` + `pairSize`.
    int64_t pair = InterfaceListLayout::first + InterfaceListLayout::pairSize * int64_t(i);
    lirAddGlobalRelocation(module, list, pair, interfaceIdentityGlobal(state, implemented[i]));
    lirAddGlobalRelocation(
        module, list, pair + InterfaceListLayout::table,
        dispatchTable(state, findImplementation(state, implemented[i], row.type)));
  }
  lirAddGlobalRelocation(module, described, RecordDescription::interfaces,
                         module.globals[list].symbol);
}

/// For records without a destroy function of their own: releases the value and frees the object.
Id<LirFunction> newDestroyFunction(CodegenState& state, Id<Type> type) {
  Text name(joinTexts(destroyPrefix, typeSymbolText(state.context, type)));
  // The body is built between the begin and end calls. The value lies inside the object, behind
  // its header, so it must be released before the object's memory is freed.
  Id<LirFunction> function = beginHelperFunction(state, name, {Pointer}, None);
  Id<LirNode> object = lirParam(state.module, 0, Pointer);
  releaseValueAt(state, type, lirAddOffset(state.module, object, Object::firstField));
  callRuntimeFunction(state, RuntimeFunction::ObjectFree, {object});
  endHelperFunction(state);
  return function;
}

}  // namespace

// Reference records bring their own destroy function and finalizer, either of which may be absent.
// For other records a destroy function is generated, there is no finalizer, and the size is that
// of the boxed value.
Id<LirSymbol> recordDescriptor(CodegenState& state, Id<IrRecord> id) {
  const IrRecord& record = state.program.records[id];
  Text name(joinTexts(recordDescriptorPrefix, typeSymbolText(state.context, record.type)));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirSymbol> descriptor;
  if (record.recordClass == IrRecordClass::Reference) {
    auto declare = [&](Id<IrFunction> function) {
      return function ? declareLirFunction(state, function) : Id<LirFunction>{};
    };
    // Declared in its own statement because C++ does not fix the order of arguments; two
    // declarations inside the call below could happen in either order.
    Id<LirFunction> destroy = declare(record.destroy);
    descriptor = newRecordDescriptor(state, name, record.name, destroy, declare(record.finalizer),
                                     extendedObjectSize(state, record.type));
  } else {
    descriptor =
        newRecordDescriptor(state, name, record.name, newDestroyFunction(state, record.type), {},
                            boxedStructSize(state, record.type));
  }
  // The list is attached through the descriptor's symbol and takes its name from the descriptor,
  // so the descriptor must exist first.
  attachInterfaceList(state, descriptor, id);
  if (record.recordClass != IrRecordClass::Other &&
      isLibraryDeclaration(state.context, record.declaration)) {
    rememberLayoutHash(state, name, recordLayoutHash(state, record.type));
  }
  return descriptor;
}

Id<LirNode> recordDescriptorAddress(CodegenState& state, Id<IrRecord> record) {
  // Types without a record end up here through newObject, which then passes a null descriptor to
  // the allocation.
  if (!record) return nullPointer(state);
  return lirGlobalAddress(state.module, recordDescriptor(state, record));
}

Id<LirNode> newObject(CodegenState& state, Id<Type> type, int64_t size) {
  offerToOptimizer(state, RuntimeFunction::ObjectTake);
  return callRuntimeFunction(
      state, RuntimeFunction::ObjectAlloc,
      {constInt64(state, size), recordDescriptorAddress(state, recordOf(state, type))});
}

// Takes the same size that recordDescriptor writes for reference records, so the call and the
// descriptor agree. Boxed values have a different size and need newObject with that size.
Id<LirNode> allocateRecordObject(CodegenState& state, Id<Type> type) {
  return newObject(state, type, extendedObjectSize(state, type));
}

Id<LirSymbol> builtinDescriptor(CodegenState& state, BuiltinObject object) {
  const BuiltinObjectRow& row = builtinObjects[object];
  Text name(joinTexts(builtinDescriptorPrefix, row.key));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirFunction> destroy = findRuntimeFunction(state, row.destroy);
  // Built-in objects have no finalizer, and their descriptor gives 0 as the allocation size.
  Id<LirSymbol> symbol = newRecordDescriptor(state, name, Text(row.text), destroy, {}, 0);
  rememberLayoutHash(state, name, hashFnv1a(layoutHash(state), name.view()));
  return symbol;
}

Id<LirNode> builtinDescriptorAddress(CodegenState& state, BuiltinObject object) {
  return lirGlobalAddress(state.module, builtinDescriptor(state, object));
}

// The address of this global stands for the interface in the lists above, so the lookup by name
// matters: a second global for the same interface would be a second identity.
Id<LirSymbol> interfaceIdentityGlobal(CodegenState& state, Id<IrInterface> id) {
  const IrInterface& interface = state.program.interfaces[id];
  Text name(joinTexts(interfacePrefix, typeSymbolText(state.context, interface.type)));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  // The eight bytes hold one pointer, filled by the relocation to the shown name. The symbol name
  // comes from the type but the shown name from the declaration, so types sharing a declaration
  // show the same text.
  Id<LirGlobal> identity = newNamedData(state, name, Bytes(8));
  if (isLibraryDeclaration(state.context, interface.declaration)) {
    rememberLayoutHash(state, name, interfaceHash(state, interface));
  }
  Text shown = state.context.declarations[interface.declaration].name;
  lirAddGlobalRelocation(state.module, identity, 0, newShownName(state, name, shown));
  return state.module.globals[identity].symbol;
}

}  // namespace rung
