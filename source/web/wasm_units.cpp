#include "web/wasm_units.h"

#include <algorithm>

#include "support/text.h"
#include "web/suspending_functions.h"
#include "web/wasm_emitter.h"

// The code of a unit names functions, types and data by relocations, in fields that hold any
// number. All functions take and give values of their own types. A pointer leads to an adapter for
// those that pointers call with wide values.

namespace rung {
namespace {

constexpr std::string_view adapterPrefix = "pointer to ";

UnitExtension buildUnitExtension(const WasmEmitter& emitter) {
  const LowIrModule& lir = emitter.module;
  UnitExtension extension;
  for (const WasmSignature& type : emitter.types) extension.types.push_back(wasmTypeKey(type));
  for (Id<LirFunction> id : emitter.defined) {
    bool isOwn = lir.functions[id].convention == LirCallConvention::Own;
    extension.functions.push_back({emitter.functions[id].type, isOwn});
  }
  for (const LirSymbol& symbol : lir.symbols) {
    if (symbol.kind != LirSymbolKind::External) continue;
    const LirExternal& external = lir.externals[{symbol.row}];
    int32_t import = emitter.importOfExternal[{symbol.row}];
    extension.externals.push_back({.type = import < 0 ? -1 : emitter.imports[size_t(import)].type,
                                   .namePair = external.importIndex,
                                   .glue = external.glue.string(),
                                   .maySuspend = external.maySuspend});
  }
  for (const LirNamePair& pair : lir.namePairs) {
    extension.pairNames.push_back(pair.name.string());
    extension.pairTexts.push_back(pair.text.string());
  }
  for (const LirExport& row : lir.exports) {
    extension.exportSymbols.push_back(lir.functions[row.function].symbol.index);
    extension.exportNames.push_back(row.name.string());
  }
  return extension;
}

WasmSignature signatureOf(std::string_view key) {
  WasmSignature signature;
  size_t middle = std::min(key.find(':'), key.size());
  for (char code : key.substr(0, middle)) signature.parameters.push_back(WasmType(code));
  for (char code : key.substr(std::min(middle + 1, key.size()))) {
    signature.results.push_back(WasmType(code));
  }
  return signature;
}

struct WasmLinker {
  WasmEmitter emitter;
  ObjectModule& object;
  std::array<int64_t, 4> addresses{};  // of the sections
  /// The function at each symbol, if any.
  SideColumn<LirSymbol, Id<LirFunction>> functionOfSymbol{};
  SideColumn<LirFunction, int32_t> tableSlots{};
};

void addFunction(WasmLinker& linker, LirFunction row, int32_t type) {
  WasmEmitter& emitter = linker.emitter;
  auto number = int32_t(emitter.imports.size() + emitter.defined.size());
  emitter.defined.push_back(emitter.module.functions.add(std::move(row)));
  emitter.functions.growTo(emitter.module.functions.size(), {});
  emitter.functions[emitter.defined.back()] = {.number = number, .type = type};
}

void defineImports(WasmLinker& linker, const UnitExtension& extension) {
  WasmEmitter& emitter = linker.emitter;
  for (Id<LirExternal> id : emitter.module.externals.ids()) {
    const LirExternal& external = emitter.module.externals[id];
    auto type = int32_t(extension.externals[size_t(id.index)].type);
    if (type < 0) {
      emitter.errors.push_back(joinTexts("a page cannot call '", external.name,
                                         "' of the library '", external.library, "'"));
    }
    emitter.imports.push_back({id, std::max(type, 0)});
  }
}

void defineFunctions(WasmLinker& linker, const UnitExtension& extension) {
  const ObjectModule& object = linker.object;
  size_t first = linker.emitter.defined.size();
  for (size_t i = 0; i < object.functions.size(); i++) {
    const EmittedFunction& row = object.functions[i];
    addFunction(linker, {.linkName = Text(row.linkName), .text = Text(row.text)},
                int32_t(extension.functions[i].type));
  }
  for (const ObjectSymbol& symbol : object.symbols) {
    Id<LirFunction> function{};
    if (symbol.section == SectionKind::Code) {
      auto found =
          std::ranges::lower_bound(object.functions, symbol.offset, {}, &EmittedFunction::start);
      check(found != object.functions.end() && found->start == symbol.offset,
            "a symbol names a whole function");
      function = linker.emitter.defined[first + size_t(found - object.functions.begin())];
    }
    linker.functionOfSymbol.add(function);
  }
}

/// A function that takes and gives 64-bit values for one that does not.
void makeWasmAdapter(WasmLinker& linker, Id<LirFunction> id) {
  using enum WasmOp;
  WasmEmitter& emitter = linker.emitter;
  const WasmSignature inner = emitter.types[size_t(emitter.functions[id].type)];
  WasmSignature wide;
  auto widen = [](WasmType type) {
    bool isFloat = type == WasmType::F32 || type == WasmType::F64;
    return isFloat ? WasmType::F64 : WasmType::I64;
  };
  for (WasmType type : inner.parameters) wide.parameters.push_back(widen(type));
  wide.results = {inner.results.empty() ? WasmType::I64 : widen(inner.results.front())};

  ByteWriter code;
  auto write = [&](WasmOp op) { code.writeU8(uint8_t(op)); };
  code.writeU8(0);  // no locals
  for (size_t i = 0; i < inner.parameters.size(); i++) {
    write(LocalGet);
    code.writeUnsignedLeb(i);
    if (inner.parameters[i] == WasmType::I32) write(I32WrapI64);
    if (inner.parameters[i] == WasmType::F32) write(F32DemoteF64);
  }
  write(Call);
  code.writeUnsignedLeb(uint64_t(emitter.functions[id].number));
  if (inner.results.empty()) {
    write(I64Const);
    code.writeU8(0);
  } else if (inner.results.front() == WasmType::I32) {
    write(I64ExtendUnsigned);
  } else if (inner.results.front() == WasmType::F32) {
    write(F64PromoteF32);
  }
  write(End);

  Text name(joinTexts(adapterPrefix, emitter.module.functions[id].linkName));
  addFunction(linker, {.linkName = name}, internWasmType(emitter, wide));
  emitter.bodies.push_back({.code = std::move(code.bytes)});
}

/// Gives slots of the table to the functions that pointers lead to.
void fillTable(WasmLinker& linker, const UnitExtension& extension) {
  WasmEmitter& emitter = linker.emitter;
  linker.tableSlots.growTo(emitter.module.functions.size(), 0);
  int32_t first = emitter.defined.empty() ? 0 : emitter.defined.front().index;
  for (const ObjectRelocation& relocation : linker.object.relocations) {
    Id<LirFunction> function = linker.functionOfSymbol[relocation.target];
    bool isCall = relocation.kind == RelocationKind::WasmFunction;
    if (!function || isCall || relocation.kind == RelocationKind::WasmType) continue;
    if (linker.tableSlots[function] != 0) continue;
    emitter.table.push_back(function);
    linker.tableSlots[function] = int32_t(emitter.table.size());
  }
  for (Id<LirFunction>& function : emitter.table) {
    if (!extension.functions[size_t(function.index - first)].ownConvention) continue;
    const WasmSignature& type = emitter.types[size_t(emitter.functions[function].type)];
    auto isWide = [](WasmType value) { return value == WasmType::I64 || value == WasmType::F64; };
    if (type.results.size() == 1 && isWide(type.results.front()) &&
        std::ranges::all_of(type.parameters, isWide)) {
      continue;
    }
    makeWasmAdapter(linker, function);
    function = emitter.defined.back();
  }
}

int64_t addressOf(WasmLinker& linker, const ObjectRelocation& relocation) {
  if (Id<LirFunction> function = linker.functionOfSymbol[relocation.target]) {
    return linker.tableSlots[function];
  }
  const ObjectSymbol& symbol = linker.object.symbols[size_t(relocation.target.index)];
  check(symbol.section != SectionKind::Undefined, "the linker has found all data");
  return linker.addresses[size_t(symbol.section)] + symbol.offset + relocation.addend;
}

int64_t numberOf(WasmLinker& linker, const ObjectRelocation& relocation) {
  if (relocation.kind == RelocationKind::WasmType) return relocation.addend;
  Id<LirFunction> function = linker.functionOfSymbol[relocation.target];
  if (function) return linker.emitter.functions[function].number;
  return linker.emitter.module.symbols[relocation.target].row;  // an external, in their order
}

void patchFields(WasmLinker& linker) {
  for (const ObjectRelocation& relocation : linker.object.relocations) {
    Bytes& bytes = sectionBytes(linker.object, relocation.section);
    bool isNumber = relocation.kind == RelocationKind::WasmFunction ||
                    relocation.kind == RelocationKind::WasmType;
    int64_t value = isNumber ? numberOf(linker, relocation) : addressOf(linker, relocation);
    if (relocation.kind == RelocationKind::Absolute64) {
      patchU64(bytes, relocation.offset, uint64_t(value));
      continue;
    }
    int64_t size = fieldSize(relocation.kind);
    for (int64_t i = 0; i < size; i++, value >>= 7) {
      bool isLast = i + 1 == size;
      bytes[size_t(relocation.offset + i)] = uint8_t((value & 0x7f) | (isLast ? 0 : 0x80));
    }
  }
}

/// The bodies stand before those of the adapters.
void cutBodies(WasmLinker& linker) {
  std::vector<WasmBody> bodies;
  const ObjectModule& object = linker.object;
  auto site = object.callSites.begin();
  for (const EmittedFunction& function : object.functions) {
    WasmBody& body = bodies.emplace_back();
    body.code.assign(object.code.begin() + function.start, object.code.begin() + function.end);
    for (; site != object.callSites.end() && site->offset < function.end; ++site) {
      body.callSites.push_back({site->offset - function.start, site->location});
    }
  }
  std::vector<WasmBody>& all = linker.emitter.bodies;
  all.insert(all.begin(), std::make_move_iterator(bodies.begin()),
             std::make_move_iterator(bodies.end()));
}

}  // namespace

UnitExtension compileWasmUnit(LowIrModule& lir, ObjectModule& object,
                              std::vector<std::string>& errors) {
  rewriteSuspendingFunctions(lir);
  WasmEmitter emitter{.module = lir, .errors = errors, .isUnit = true};
  layoutWasmModule(emitter);
  emitter.places.growTo(lir.nodes.size(), {});
  for (Id<LirFunction> id : emitter.defined) {
    WasmBody body = emitWasmFunction(emitter, id);
    const LirFunction& function = lir.functions[id];
    auto start = int64_t(object.code.size());
    object.code.insert(object.code.end(), body.code.begin(), body.code.end());
    defineSymbol(object, function.symbol, SectionKind::Code, start);
    object.functions.push_back({.start = start,
                                .end = int64_t(object.code.size()),
                                .text = function.text,
                                .linkName = function.linkName});
    for (ObjectRelocation relocation : body.relocations) {
      relocation.offset += start;
      addRelocation(object, relocation);
    }
    for (const CallSite& site : body.callSites) {
      object.callSites.push_back({site.offset + start, site.location});
    }
  }
  return buildUnitExtension(emitter);
}

Bytes linkWasmUnits(const LinkedUnits& units, const WasmOptions& options,
                    std::vector<std::string>& errors) {
  ObjectModule& object = units.object;
  WasmLinker linker{.emitter = {.module = units.lir, .errors = errors}, .object = object};
  WasmEmitter& emitter = linker.emitter;
  for (const std::string& key : units.extension.types) internWasmType(emitter, signatureOf(key));
  defineImports(linker, units.extension);
  defineFunctions(linker, units.extension);
  for (size_t i = 0; i < units.extension.exportNames.size(); i++) {
    Id<LirSymbol> symbol{int32_t(units.extension.exportSymbols[i])};
    units.lir.exports.push_back(
        {Text(units.extension.exportNames[i]), linker.functionOfSymbol[symbol]});
  }

  int64_t end = wasmDataStart;
  auto place = [&](SectionKind section, int64_t size) {
    linker.addresses[size_t(section)] = end;
    end = (end + size + 15) / 16 * 16;
  };
  place(SectionKind::ReadOnlyData, int64_t(object.readOnlyData.size()));
  place(SectionKind::Data, int64_t(object.data.size()));
  place(SectionKind::ZeroInit, object.zeroInitSize);
  emitter.dataEnd = end;
  emitter.locationTable = units.locationTable;
  if (units.locationTable) {
    linker.object.symbols[size_t(units.lir.globals[units.locationTable].symbol.index)] = {
        SectionKind::ZeroInit, end - linker.addresses[size_t(SectionKind::ZeroInit)]};
  }

  fillTable(linker, units.extension);
  if (!errors.empty()) return {};
  patchFields(linker);
  cutBodies(linker);
  Bytes image(size_t(end - wasmDataStart));
  for (auto section : {SectionKind::ReadOnlyData, SectionKind::Data}) {
    int64_t start = linker.addresses[size_t(section)] - wasmDataStart;
    std::ranges::copy(sectionBytes(object, section), image.begin() + start);
  }
  return writeWasmModule(emitter, options, std::move(image));
}

}  // namespace rung
