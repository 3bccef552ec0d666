/*
 * Gives the parts of a module their places: addresses to globals, table slots to functions whose
 * address is taken, and numbers and types to imports and functions. All results go into the shared
 * WasmEmitter, where layoutWasmModule first sizes the columns that the other steps index. A unit
 * gets only imports, types and the list of its defined functions. For a whole page the order
 * matters: the scan of uses must be over before functions get signatures and numbers, since it
 * decides which are wide and how many imports stand before them. Problems are collected as errors,
 * and the layout goes on.
 */
#include <algorithm>

#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/side_column.h"
#include "support/text.h"
#include "web/wasm_emitter.h"

namespace rung {
namespace {

// Rounds up to a multiple, for values from zero on: with an alignment of 16, 17 becomes 32 and 32
// stays. The alignment must not be zero, as it is a divisor.
int64_t alignUp(int64_t value, int64_t alignment) {
  return (value + alignment - 1) / alignment * alignment;
}

/// The length of the location table depends on the code, so it stands behind everything else.
void layoutGlobals(WasmEmitter& emitter) {
  int64_t end = wasmDataStart;
  for (Id<LirGlobal> id : emitter.module.globals.ids()) {
    const LirGlobal& global = emitter.module.globals[id];
    if (global.name == locationTableName) {
      emitter.locationTable = id;
      // Holds the place, so that there is one address for each global in the order of ids. The
      // real one is set at the end.
      emitter.addresses.add(0);
      continue;
    }
    // An alignment of zero counts as one.
    int64_t start = alignUp(end, std::max<int64_t>(global.alignment, 1));
    emitter.addresses.add(start);
    end = start + int64_t(global.bytes.size()) + global.zeroFill;
  }
  // With an end of 1037, the data ends at 1040. The location table starts there, and its own
  // length is not part of `dataEnd`.
  emitter.dataEnd = alignUp(end, 16);
  if (emitter.locationTable) emitter.addresses[emitter.locationTable] = emitter.dataEnd;
}

/// The first call decides what the function of the page takes and gives.
void declareImport(WasmEmitter& emitter, const LirNode& call, Id<LirExternal> id) {
  // A reference into the column, so the assignment below also records the number. A negative one
  // means that the external has no import yet; later calls find it set and add nothing.
  int32_t& import = emitter.importOfExternal[id];
  if (import >= 0) return;
  const LirExternal& external = emitter.module.externals[id];
  if (external.library != wasmHostModule && !emitter.isUnit) {  // the linker sees what is used
    emitter.errors.push_back(joinTexts("a page cannot call '", external.name, "' of the library '",
                                       external.library, "'"));
  }
  WasmSignature signature;
  for (Id<LirNode> argument : lirOperands(emitter.module, call)) {
    signature.parameters.push_back(wasmTypeOf(emitter.module.nodes[argument].type));
  }
  if (hasValue(call)) signature.results.push_back(wasmTypeOf(call.type));
  import = int32_t(emitter.imports.size());
  // Must follow the assignment of the number, which is the position that this entry gets in the
  // list.
  emitter.imports.push_back({id, internWasmType(emitter, signature)});
}

void assignTableSlot(WasmEmitter& emitter, Id<LirSymbol> id) {
  const LirSymbol& symbol = emitter.module.symbols[id];
  if (symbol.kind != LirSymbolKind::Function) return;
  Id<LirFunction> function{symbol.row};
  WasmFunction& row = emitter.functions[function];
  // Zero means that the function has no slot. Slots are counted after the function is added, so
  // the first is 1 and `table[0]` belongs to slot 1.
  if (row.tableSlot != 0) return;
  emitter.table.push_back(function);
  row.tableSlot = int32_t(emitter.table.size());
  // Functions that pointers can lead to get the wide signature, the same that wideSignatureOf
  // derives from a call alone.
  row.isWide = emitter.module.functions[function].convention == LirCallConvention::Own;
}

/// Whether the function has code: that of its blocks, or the start of a task.
bool isDefined(const LowIrModule& module, Id<LirFunction> function) {
  return !module.functions[function].blocks.empty() || function == module.fiberEntryRoutine;
}

// Visits in the order of functions, blocks and nodes, which therefore decides the order of imports
// and of the slots given during the scan.
template <typename Visit>
void forEachNode(const LowIrModule& module, Visit visit) {
  for (const LirFunction& function : module.functions) {
    for (Id<LirBlock> block : function.blocks) {
      for (Id<LirNode> node : module.blocks[block].nodes) visit(module.nodes[node]);
    }
  }
}

void declareCalledImport(WasmEmitter& emitter, const LirNode& node) {
  if (node.kind != LirOpKind::Call) return;
  const LirSymbol& symbol = emitter.module.symbols[node.symbol];
  if (symbol.kind == LirSymbolKind::External) declareImport(emitter, node, {symbol.row});
}

/// Finds the imports, the functions whose address is taken, and how often each is called.
SideColumn<LirFunction, int32_t> scanUses(WasmEmitter& emitter) {
  const LowIrModule& module = emitter.module;
  // Counts the places that call a function directly, not how often they run.
  SideColumn<LirFunction, int32_t> callCounts(module.functions.size(), 0);
  for (const LirGlobal& global : module.globals) {
    for (const LirRelocation& relocation : global.relocations) {
      // Targets that are not functions are passed over there. Functions in the data get their
      // slots before those that code takes the address of.
      assignTableSlot(emitter, relocation.target);
    }
  }
  forEachNode(module, [&](const LirNode& node) {
    if (node.kind == LirOpKind::SymbolAddress) assignTableSlot(emitter, node.symbol);
    declareCalledImport(emitter, node);
    if (node.kind != LirOpKind::Call) return;
    const LirSymbol& symbol = module.symbols[node.symbol];
    if (symbol.kind == LirSymbolKind::Function) callCounts[Id<LirFunction>{symbol.row}]++;
  });
  return callCounts;
}

/// All functions keep their own types: the linker makes adapters for those that pointers lead to.
void layoutUnit(WasmEmitter& emitter) {
  const LowIrModule& module = emitter.module;
  forEachNode(module, [&](const LirNode& node) { declareCalledImport(emitter, node); });
  for (Id<LirFunction> id : module.functions.ids()) {
    if (isDefined(module, id)) emitter.defined.push_back(id);
    // Functions without code get a type as well. No slots were given here, so none was made wide
    // by assignTableSlot.
    emitter.functions[id].type = internWasmType(emitter, wasmSignatureOf(emitter, id));
  }
}

}  // namespace

WasmType wasmTypeOf(LirValueType type) {
  switch (type) {
    case LirValueType::Int8:
    case LirValueType::Int16:
    case LirValueType::Int32: return WasmType::I32;
    case LirValueType::Float32: return WasmType::F32;
    case LirValueType::Float64: return WasmType::F64;
    case LirValueType::None:
    case LirValueType::Int64:
    // Pointers have 64 bits here. Integers below 32 bits use I32, because WebAssembly has no
    // smaller type for values.
    case LirValueType::Pointer: return WasmType::I64;
    case LirValueType::FloatPair:
    case LirValueType::ShortPair:
    case LirValueType::ShortQuad: break;
  }
  failCheck("unknown type of a value");
}

std::string wasmTypeKey(const WasmSignature& signature) {
  std::string key;
  for (WasmType type : signature.parameters) key += char(type);
  // Keeps parameters and results apart: without it, a function that takes one I64 and one that
  // gives one I64 would have the same key.
  key += ':';
  for (WasmType type : signature.results) key += char(type);
  return key;
}

int32_t internWasmType(WasmEmitter& emitter, const WasmSignature& signature) {
  Text text(wasmTypeKey(signature));
  // Equal signatures share one entry, so the numbers of two types are equal exactly when their
  // keys are.
  if (const int32_t* known = emitter.typeOfKey.find(text)) return *known;
  auto type = int32_t(emitter.types.size());
  emitter.types.push_back(signature);
  emitter.typeOfKey.add(text, type);
  return type;
}

WasmSignature wasmSignatureOf(const WasmEmitter& emitter, Id<LirFunction> id) {
  const LirFunction& function = emitter.module.functions[id];
  bool isWide = emitter.functions[id].isWide;
  auto typeOf = [&](LirValueType type) {
    // `isWide` has to be final by now. A wide function that takes Int32 and Float32 has I64 and
    // F64; otherwise it has I32 and F32.
    if (isWide) return isFloat(type) ? WasmType::F64 : WasmType::I64;
    return wasmTypeOf(type);
  };
  WasmSignature signature;
  for (LirValueType type : function.parameterTypes) signature.parameters.push_back(typeOf(type));
  // A wide function has a result even when its type is None, as wideSignatureOf expects one of
  // every call.
  if (isWide || function.resultType != LirValueType::None) {
    signature.results.push_back(typeOf(function.resultType));
  }
  return signature;
}

WasmSignature wideSignatureOf(const LowIrModule& module, const LirNode& call) {
  WasmSignature signature;
  for (Id<LirNode> argument : lirOperands(module, call)) {
    signature.parameters.push_back(isFloat(module.nodes[argument].type) ? WasmType::F64
                                                                        : WasmType::I64);
  }
  signature.results.push_back(isFloat(call.type) ? WasmType::F64 : WasmType::I64);
  return signature;
}

// The address of a function is its table slot, that of a global its place in memory. For anything
// else it records an error and returns zero, so that the caller can go on.
int64_t wasmSymbolAddress(WasmEmitter& emitter, Id<LirSymbol> id) {
  const LirSymbol& symbol = emitter.module.symbols[id];
  if (symbol.kind == LirSymbolKind::Global && symbol.row >= 0) {
    return emitter.addresses[Id<LirGlobal>{symbol.row}];
  }
  if (symbol.kind == LirSymbolKind::Function) {
    return emitter.functions[Id<LirFunction>{symbol.row}].tableSlot;
  }
  emitter.errors.push_back(joinTexts("a page cannot take the address of '", symbol.name, "'"));
  return 0;
}

void layoutWasmModule(WasmEmitter& emitter) {
  const LowIrModule& module = emitter.module;
  emitter.functions.growTo(module.functions.size(), {});
  emitter.importOfExternal.growTo(module.externals.size(), -1);
  if (emitter.isUnit) return layoutUnit(emitter);
  layoutGlobals(emitter);
  // Has to come before the loops below: it completes the imports, and sets `isWide`, which the
  // signatures depend on.
  SideColumn<LirFunction, int32_t> callCounts = scanUses(emitter);

  for (Id<LirFunction> id : module.functions.ids()) {
    if (isDefined(module, id)) emitter.defined.push_back(id);
  }
  // Small numbers take fewer bytes.
  std::ranges::sort(emitter.defined, {},
                    [&](Id<LirFunction> id) { return std::pair(-callCounts[id], id); });
  for (size_t i = 0; i < emitter.defined.size(); i++) {
    Id<LirFunction> id = emitter.defined[i];
    // WebAssembly counts imports and functions together, imports first. With three imports, the
    // function with the most calls gets number 3; among equals the lower id goes first.
    emitter.functions[id].number = int32_t(emitter.imports.size() + i);
    emitter.functions[id].type = internWasmType(emitter, wasmSignatureOf(emitter, id));
  }
  for (Id<LirFunction> id : emitter.table) {
    // Only defined functions were numbered, so a negative number means that an address was taken
    // of a function without code.
    if (emitter.functions[id].number >= 0) continue;
    emitter.errors.push_back(
        joinTexts("the function '", module.functions[id].linkName, "' does not exist on a page"));
  }
}

}  // namespace rung
