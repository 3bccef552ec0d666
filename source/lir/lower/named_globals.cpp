#include "lir/lower/named_globals.h"

#include "lir/lower/function_lowering.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

/// Data that was made under the name, or what `make` makes now.
template <typename Make>
Id<LirSymbol> getOrMake(CodegenState& state, Text name, Make make) {
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirSymbol> symbol = make();
  state.namedSymbols[name] = symbol;
  return symbol;
}

Bytes zeroTerminated(std::string_view text) {
  Bytes bytes(text.begin(), text.end());
  bytes.push_back(0);
  return bytes;
}

Id<LirSymbol> newGlobalSymbol(CodegenState& state, Text name, Bytes bytes, int64_t zeroFill,
                              int64_t alignment, bool readOnly) {
  Id<LirGlobal> global =
      lirNewGlobal(state.module, name, std::move(bytes), zeroFill, alignment, readOnly);
  return state.module.globals[global].symbol;
}

}  // namespace

Id<LirFunction> declareLirFunction(CodegenState& state, Id<IrFunction> function) {
  if (Id<LirFunction> known = state.lirFunctionOf[function]) return known;
  const IrFunction& row = state.program.functions[function];

  std::vector<LirValueType> parameterTypes;
  LirValueType resultType = LirValueType::None;
  if (returnsViaHiddenPointer(state, function)) {
    parameterTypes.push_back(LirValueType::Pointer);
    resultType = LirValueType::Pointer;
  } else if (!isNoValue(state, row.resultType)) {
    resultType = valueClassType(state, row.resultType);
  }
  int32_t first = hasEmptyStructReceiver(state, function) ? 1 : 0;
  for (int32_t i = first; i < row.parameterCount; i++) {
    parameterTypes.push_back(valueClassType(state, row.locals[size_t(i)].type));
  }

  bool inLibrary = isLibraryModule(state.context, row.module);
  std::string_view prefix = inLibrary ? runtimePrefix : programPrefix;
  Text linkName = inLibrary && row.displayName.view().starts_with(prefix)
                      ? row.displayName
                      : Text(joinTexts(prefix, row.displayName));
  Id<LirFunction> declared = lirNewFunction(state.module, linkName, parameterTypes, resultType,
                                            inLibrary ? Text{} : row.name);
  state.lirFunctionOf[function] = declared;
  LirFunction& lowered = state.module.functions[declared];
  lowered.location = row.location;
  if (row.isNestedBody) {
    lirSetSymbolFlag(state.module, lowered.symbol, LirLinkage::Internal);
  } else if (row.isEmittedOnUse) {
    lirSetSymbolFlag(state.module, lowered.symbol, LirLinkage::Shared);
  }
  if (!isDefinedElsewhere(state, function)) state.pendingFunctions.push_back(function);
  return declared;
}

bool isDefinedElsewhere(const CodegenState& state, Id<IrFunction> function) {
  const IrFunction& row = state.program.functions[function];
  if (state.moduleIndex < 0 || row.isEmittedOnUse) return false;
  return state.moduleUnits[size_t(row.module.index)] != state.moduleIndex;
}

void lowerQueuedFunctions(CodegenState& state) {
  while (!state.pendingFunctions.empty()) {
    Id<IrFunction> function = state.pendingFunctions.back();
    state.pendingFunctions.pop_back();
    lowerFunctionToLir(state, function);
  }
}

Id<LirNode> callIrFunction(CodegenState& state, Id<IrFunction> function, LirValues arguments,
                           Id<LirNode> resultSlot, SourceLocation location) {
  Id<LirFunction> callee = declareLirFunction(state, function);
  bool inMemory = returnsViaHiddenPointer(state, function);
  std::vector<Id<LirNode>> values;
  if (inMemory) {
    Id<Type> type = state.program.functions[function].resultType;
    if (!resultSlot) {
      resultSlot =
          lirNewStackSlot(state.module, typeSizeOf(state, type), typeAlignmentOf(state, type));
    }
    values.push_back(resultSlot);
  }
  size_t first = hasEmptyStructReceiver(state, function) ? 1 : 0;
  values.insert(values.end(), arguments.begin() + std::ptrdiff_t(first), arguments.end());
  Id<LirNode> call = lirCallFunction(state.module, callee, values, location);
  return inMemory ? resultSlot : call;
}

Id<LirSymbol> getNamedGlobal(CodegenState& state, Text name, int64_t size) {
  return getOrMake(state, name, [&] { return newGlobalSymbol(state, name, {}, size, 8, false); });
}

Id<LirSymbol> markerGlobal(CodegenState& state) {
  Text name(locationTableName);
  return getOrMake(state, name, [&] { return newGlobalSymbol(state, name, {}, 0, 8, true); });
}

Id<LirNode> cStringGlobal(CodegenState& state, std::string_view text) {
  Id<LirSymbol> symbol = getOrMake(state, Text(joinTexts('"', text)), [&] {
    Text name(joinTexts(cStringPrefix, state.namedSymbols.size()));
    Id<LirSymbol> made = newGlobalSymbol(state, name, zeroTerminated(text), 0, 1, true);
    lirSetSymbolFlag(state.module, made, LirLinkage::Internal);
    return made;
  });
  return lirGlobalAddress(state.module, symbol);
}

Id<LirSymbol> fileNameTable(CodegenState& state) {
  Text name(fileNamesName);
  return getOrMake(state, name, [&] {
    if (state.moduleIndex >= 0) return lirAddSymbol(state.module, name, LirSymbolKind::Global, -1);
    const Table<SourceFile>& files = state.context.diagnostics.files;
    Bytes bytes;
    appendRecord(bytes, int64_t(files.size()));
    bytes.resize(8 + 8 * size_t(files.size()));
    Id<LirGlobal> table = lirNewGlobal(state.module, name, std::move(bytes), 0, 8, true);
    for (Id<SourceFile> file : files.ids()) {
      Id<LirSymbol> entry = newGlobalSymbol(state, Text(joinTexts(fileNamePrefix, file.index)),
                                            zeroTerminated(files[file].name), 0, 1, true);
      lirAddGlobalRelocation(state.module, table, 8 + 8 * int64_t(file.index), entry);
    }
    return state.module.globals[table].symbol;
  });
}

Id<LirNode> runtimeBlockAddress(CodegenState& state) {
  if (state.module.threadContextMode) {
    return lirIntrinsic(state.module, LirIntrinsicKind::ReadContext, LirValueType::Pointer, {});
  }
  return lirGlobalAddress(state.module,
                          getNamedGlobal(state, Text(runtimeBlockName), RuntimeBlockLayout::size));
}

}  // namespace rung
