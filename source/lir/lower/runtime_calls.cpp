#include "lir/lower/runtime_calls.h"

#include "lir/lower/aggregate_helpers.h"
#include "lir/lower/interface_casts.h"
#include "lir/lower/module_lowering.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_copies.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"
#include "support/kind_table.h"

namespace rung {
namespace {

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

void changeCountAt(CodegenState& state, Id<Type> type, Id<LirNode> address, RefCountChange change) {
  if (!needsRefCounting(state, type)) return;
  if (isObjectPointerType(state, type) || isInterfaceValueType(state, type)) {
    Id<LirNode> object = lirLoad(state.module, LirValueType::Pointer, address);
    callRuntimeFunction(
        state,
        change == RefCountChange::Retain ? RuntimeFunction::Retain : RuntimeFunction::Release,
        {object});
    return;
  }
  lirCallFunction(state.module, retainReleaseHelper(state, type, change), {address});
}

}  // namespace

Id<LirFunction> findLibraryFunction(CodegenState& state, std::string_view name) {
  Id<IrFunction> function = state.runtimeFunctions.valueOr(findText(name), {});
  if (!function) failCheck(joinTexts("the library has no function ", name).c_str());
  return declareLirFunction(state, function);
}

Id<LirFunction> findRuntimeFunction(CodegenState& state, RuntimeFunction function) {
  Id<LirFunction>& known = state.runtimeLirFunctions[size_t(function)];
  if (!known) known = findLibraryFunction(state, runtimeKey(function));
  return known;
}

Id<LirNode> callRuntimeFunction(CodegenState& state, RuntimeFunction function, LirValues arguments,
                                SourceLocation location) {
  const RuntimeSignature& signature = runtimeSignature(function);
  bool isWebTaskCall = function == RuntimeFunction::TaskCall && state.context.target.extraPassWeb;
  check(arguments.size() ==
            size_t(signature.parameterCount) + (isWebTaskCall ? webTaskCallParameters : 0),
        "a run-time function gets its arguments");
  bool isInHelper = !state.savedPositions.empty();  // which serves many places
  if (location == SourceLocation{} && !isInHelper) location = state.currentLocation;
  return lirCallFunction(state.module, findRuntimeFunction(state, function), arguments, location);
}

void retainValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  changeCountAt(state, type, address, RefCountChange::Retain);
}

void releaseValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  changeCountAt(state, type, address, RefCountChange::Release);
}

void storeZero(CodegenState& state, Id<LirNode> address, Id<Type> type) {
  LirValueType valueType = lirTypeOf(state, type);
  if (valueType == LirValueType::None) {
    lirFill(state.module, address, typeSizeOf(state, type), 0);
    return;
  }
  Id<LirNode> zero = isFloat(valueType) ? lirFloatConst(state.module, valueType, 0)
                                        : lirIntConst(state.module, valueType, 0);
  lirStore(state.module, valueType, zero, address);
}

void applyToFields(CodegenState& state, Id<Type> type, Id<LirNode> address, Id<LirNode> stream,
                   bool read) {
  CompilationContext& context = state.context;
  auto apply = [&](Id<Type> field, int64_t offset) {
    Id<LirNode> place = lirAddOffset(state.module, address, offset);
    if (read) {
      readValueFromStream(state, field, stream, place);
      return;
    }
    serializeValue(state, field, place, stream);
    releaseValueAt(state, field, place);
    // The record stays behind and must not refer to what was released.
    storeZero(state, place, field);
  };
  if (isBoxedRecordType(state, type)) {
    apply(declaredStructTypeOf(context, type), ObjectLayout::fields);
    return;
  }
  int64_t i = 0;
  for (Id<Member> member : context.declarations[context.types[type].declaration].members) {
    apply(context.members[member].type, fieldOffset(state, type, i++));
  }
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

bool returnsViaHiddenPointer(CodegenState& state, Id<IrFunction> function) {
  Id<Type> result = state.program.functions[function].resultType;
  return !isNoValue(state, result) && valueClass(state, result) == ValueClass::Address;
}

}  // namespace rung
