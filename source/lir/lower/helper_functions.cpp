#include "lir/lower/helper_functions.h"

#include <algorithm>

#include "lir/lower/function_lowering.h"
#include "lir/lower/module_lowering.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/value_primitives.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"

namespace rung {

Id<LirFunction> beginHelperFunction(CodegenState& state, Text name,
                                    LirList<LirValueType> parameterTypes, LirValueType resultType) {
  LowIrModule& module = state.module;
  state.savedPositions.push_back({module.currentFunction, module.currentBlock});
  Id<LirFunction> function = lirNewFunction(module, name, parameterTypes, resultType);
  state.helperFunctions[name] = function;
  lirSetFunction(module, function);
  return function;
}

void endHelperFunction(CodegenState& state) {
  lirReturn(state.module);
  check(!state.savedPositions.empty(), "a generated function ends where one began");
  SavedPosition position = state.savedPositions.back();
  state.savedPositions.pop_back();
  state.module.currentFunction = position.function;
  state.module.currentBlock = position.block;
}

Id<LirNode> constInt64(CodegenState& state, int64_t value) {
  return lirIntConst(state.module, LirValueType::Int64, value);
}

Id<LirNode> functionAddress(CodegenState& state, Id<LirFunction> function) {
  return lirGlobalAddress(state.module, state.module.functions[function].symbol);
}

Id<LirSymbol> interfaceGlobal(CodegenState& state, Id<IrCallback> callback) {
  Text name(joinTexts(callbackRegistryPrefix, interfaceTypeText(state, callback)));
  return getNamedGlobal(state, name, callbackRegistrySize);
}

void writeNameTable(CodegenState& state) {
  struct Entry {
    std::string name;
    Id<LirSymbol> symbol{};
    uint64_t value = 0;
  };
  std::vector<Entry> entries{
      {std::string(runtimeBlockName),
       getNamedGlobal(state, Text(runtimeBlockName), RuntimeBlockLayout::size)},
      {std::string(locationTableName), markerGlobal(state)},
      {std::string(fileNamesName), fileNameTable(state)},
  };

  std::vector<std::string_view> hashed;
  for (const auto& entry : state.nameTableEntries) {
    if (entry.key.view().starts_with(runtimePrefix)) hashed.push_back(entry.key.view());
  }
  std::sort(hashed.begin(), hashed.end());
  for (std::string_view name : hashed) {
    const Id<LirSymbol>* symbol = state.namedSymbols.find(Text(name));
    check(symbol != nullptr, "what has a layout hash has a symbol");
    entries.push_back({std::string(name), *symbol});
    entries.push_back({joinTexts(layoutPrefix, name.substr(runtimePrefix.size())),
                       {},
                       *state.nameTableEntries.find(Text(name))});
  }
  entries.push_back({std::string(layoutHashName), {}, layoutHash(state)});

  constexpr int64_t headerSize = 16;
  constexpr int64_t entrySize = 24;
  Bytes bytes;
  appendRecord(bytes, int64_t(entries.size()));
  appendRecord(bytes, int64_t(0));
  int64_t nameOffset = headerSize + entrySize * int64_t(entries.size());
  for (const Entry& entry : entries) {
    appendRecord(bytes, nameOffset);
    appendRecord(bytes, int64_t(entry.name.size()));
    appendRecord(bytes, entry.value);
    nameOffset += int64_t(entry.name.size());
  }
  for (const Entry& entry : entries) {
    std::span<const uint8_t> name = bytesOf(entry.name);
    bytes.insert(bytes.end(), name.begin(), name.end());
  }

  Id<LirGlobal> table{state.module.symbols[sharedZeroConstant(state)].row};
  state.module.globals[table].bytes = std::move(bytes);
  for (size_t i = 0; i < entries.size(); i++) {
    if (!entries[i].symbol) continue;
    int64_t valueOffset = headerSize + entrySize * int64_t(i) + 16;
    lirAddGlobalRelocation(state.module, table, valueOffset, entries[i].symbol);
  }
}

}  // namespace rung
