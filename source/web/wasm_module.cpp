#include "web/wasm_module.h"

#include <algorithm>

#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "object/location_table.h"
#include "package/deflate.h"
#include "support/text.h"
#include "web/suspending_functions.h"
#include "web/wasm_emitter.h"

namespace rung {
namespace {

constexpr std::string_view sparseDataName = "data_sparse";
constexpr std::string_view packedDataName = "data_packed";
constexpr std::string_view functionNamesName = "name";  // of the standard
constexpr uint8_t functionNamesPart = 1;

constexpr int64_t pageSize = 0x10000;
constexpr int64_t firstHeapSize = 0x100000;

// The script checks and unmasks packed data with the same numbers.
constexpr uint64_t checkFactor = 1000003;
constexpr uint64_t maskFactor = 69069;
constexpr uint64_t checkBits = (uint64_t{1} << 30) - 1;
constexpr uint64_t maskBits = (uint64_t{1} << 24) - 1;

void writeName(ByteWriter& out, std::string_view name) {
  out.writeUnsignedLeb(name.size());
  out.writeRaw(bytesOf(name));
}

void writeSection(ByteWriter& out, WasmSection section, const ByteWriter& content) {
  out.writeU8(uint8_t(section));
  out.writeUnsignedLeb(content.bytes.size());
  out.writeRaw(content.bytes);
}

void writeTypes(ByteWriter& out, const WasmEmitter& emitter) {
  ByteWriter content;
  auto writeList = [&](const std::vector<WasmType>& types) {
    content.writeUnsignedLeb(types.size());
    for (WasmType type : types) content.writeU8(uint8_t(type));
  };
  content.writeUnsignedLeb(emitter.types.size());
  for (const WasmSignature& signature : emitter.types) {
    content.writeU8(wasmFunctionType);
    writeList(signature.parameters);
    writeList(signature.results);
  }
  writeSection(out, WasmSection::Types, content);
}

/// The script finds the functions of the page by the numbers of their externals.
void writeImports(ByteWriter& out, const WasmEmitter& emitter) {
  ByteWriter content;
  content.writeUnsignedLeb(emitter.imports.size());
  for (const WasmImport& import : emitter.imports) {
    writeName(content, wasmHostModule);
    writeName(content, joinTexts(import.external.index));
    content.writeU8(uint8_t(WasmExportKind::Function));
    content.writeUnsignedLeb(uint64_t(import.type));
  }
  writeSection(out, WasmSection::Imports, content);
}

void writeFunctions(ByteWriter& out, const WasmEmitter& emitter) {
  ByteWriter content;
  content.writeUnsignedLeb(emitter.defined.size());
  for (Id<LirFunction> function : emitter.defined) {
    content.writeUnsignedLeb(uint64_t(emitter.functions[function].type));
  }
  writeSection(out, WasmSection::Functions, content);
}

/// Slot 0 stays empty: a pointer to a function is never 0.
void writeTable(ByteWriter& out, const WasmEmitter& emitter) {
  ByteWriter content;
  content.writeU8(1);
  content.writeU8(wasmFunctionReference);
  content.writeU8(0);  // no upper limit
  content.writeUnsignedLeb(emitter.table.size() + 1);
  writeSection(out, WasmSection::Tables, content);
}

void writeMemory(ByteWriter& out, int64_t heapStart) {
  ByteWriter content;
  content.writeU8(1);
  content.writeU8(0);  // no upper limit
  content.writeUnsignedLeb(uint64_t((heapStart + firstHeapSize + pageSize - 1) / pageSize));
  writeSection(out, WasmSection::Memories, content);
}

void writeGlobals(ByteWriter& out, int64_t heapStart) {
  ByteWriter content;
  auto writeGlobal = [&](bool isMutable, int64_t value) {
    content.writeU8(uint8_t(WasmType::I32));
    content.writeU8(isMutable);
    content.writeU8(uint8_t(WasmOp::I32Const));
    content.writeSignedLeb(int32_t(value));
    content.writeU8(uint8_t(WasmOp::End));
  };
  content.writeU8(2);
  writeGlobal(true, wasmStackTop);
  writeGlobal(false, heapStart);
  writeSection(out, WasmSection::Globals, content);
}

void writeExports(ByteWriter& out, const WasmEmitter& emitter) {
  ByteWriter content;
  auto writeExport = [&](std::string_view name, WasmExportKind kind, int64_t number) {
    writeName(content, name);
    content.writeU8(uint8_t(kind));
    content.writeUnsignedLeb(uint64_t(number));
  };
  content.writeUnsignedLeb(emitter.module.exports.size() + 4);
  writeExport("memory", WasmExportKind::Memory, 0);
  writeExport("functions", WasmExportKind::Table, 0);
  writeExport("stack_pointer", WasmExportKind::Global, 0);
  writeExport("heap_start", WasmExportKind::Global, 1);
  for (const LirExport& row : emitter.module.exports) {
    writeExport(row.name, WasmExportKind::Function, emitter.functions[row.function].number);
  }
  writeSection(out, WasmSection::Exports, content);
}

void writeElements(ByteWriter& out, const WasmEmitter& emitter) {
  if (emitter.table.empty()) return;
  ByteWriter content;
  content.writeU8(1);
  content.writeU8(0);
  content.writeU8(uint8_t(WasmOp::I32Const));
  content.writeU8(1);  // the first slot
  content.writeU8(uint8_t(WasmOp::End));
  content.writeUnsignedLeb(emitter.table.size());
  for (Id<LirFunction> function : emitter.table) {
    content.writeUnsignedLeb(uint64_t(emitter.functions[function].number));
  }
  writeSection(out, WasmSection::Elements, content);
}

size_t lebSize(uint64_t value) {
  size_t size = 1;
  while (value >>= 7) size++;
  return size;
}

size_t codeSize(const WasmEmitter& emitter) {
  size_t size = lebSize(emitter.bodies.size());
  for (const WasmBody& body : emitter.bodies) size += lebSize(body.code.size()) + body.code.size();
  return size;
}

void writeCode(ByteWriter& out, const WasmEmitter& emitter) {
  out.writeU8(uint8_t(WasmSection::Code));
  out.writeUnsignedLeb(codeSize(emitter));
  out.writeUnsignedLeb(emitter.bodies.size());
  for (const WasmBody& body : emitter.bodies) {
    out.writeUnsignedLeb(body.code.size());
    out.writeRaw(body.code);
  }
}

/// Tells the library which places in the source the calls stand at. A stack trace of the browser
/// gives their offsets from the start of the file; `codeStart` is that of the section's content.
Bytes locationTable(const WasmEmitter& emitter, size_t codeStart) {
  ObjectModule object;
  size_t offset = codeStart + lebSize(emitter.bodies.size());
  for (size_t i = 0; i < emitter.bodies.size(); i++) {
    const WasmBody& body = emitter.bodies[i];
    const LirFunction& function = emitter.module.functions[emitter.defined[i]];
    offset += lebSize(body.code.size());
    object.functions.push_back({.start = int64_t(offset),
                                .end = int64_t(offset + body.code.size()),
                                .text = function.text,
                                .linkName = function.linkName});
    for (CallSite site : body.callSites) {
      site.offset += int64_t(offset);
      object.callSites.push_back(site);
    }
    offset += body.code.size();
  }
  return buildLocationTable(emitter.module, object);
}

Bytes dataImage(WasmEmitter& emitter) {
  Bytes image(size_t(emitter.dataEnd - wasmDataStart));
  const LowIrModule& module = emitter.module;
  for (Id<LirGlobal> id : module.globals.ids()) {
    if (id == emitter.locationTable) continue;
    const LirGlobal& global = module.globals[id];
    auto start = size_t(emitter.addresses[id] - wasmDataStart);
    std::ranges::copy(global.bytes, image.begin() + ptrdiff_t(start));
    for (const LirRelocation& relocation : global.relocations) {
      int64_t address = wasmSymbolAddress(emitter, relocation.target) + relocation.addend;
      writeRecord(image, start + size_t(relocation.offset), address);
    }
  }
  return image;
}

/// Only what is not 0: gaps and runs, in which no more than two zeros stand together.
void writeSparseData(ByteWriter& out, std::span<const uint8_t> image) {
  ByteWriter content;
  writeName(content, sparseDataName);
  content.writeUnsignedLeb(uint64_t(wasmDataStart));
  size_t end = 0;
  for (size_t start = 0;; start++) {
    while (start < image.size() && image[start] == 0) start++;
    if (start == image.size()) break;
    size_t runEnd = start + 1;
    for (size_t i = runEnd; i < image.size() && i < runEnd + 3; i++) {
      if (image[i] != 0) runEnd = i + 1;
    }
    content.writeUnsignedLeb(start - end);
    content.writeUnsignedLeb(runEnd - start);
    content.writeRaw(image.subspan(start, runEnd - start));
    end = runEnd;
    start = runEnd - 1;
  }
  writeSection(out, WasmSection::Custom, content);
}

/// A number made of both lengths.
uint64_t mixLengths(uint64_t rawSize, uint64_t packedSize, uint64_t bits) {
  uint64_t sum = (rawSize & bits) * checkFactor + (packedSize & bits) * maskFactor;
  return (sum | 1) & bits;
}

void writePackedData(ByteWriter& out, std::span<const uint8_t> image) {
  constexpr int bestLevel = 10;
  Bytes packed = deflateBytes(image, bestLevel);
  ByteWriter content;
  writeName(content, packedDataName);
  content.writeUnsignedLeb(uint64_t(wasmDataStart));
  content.writeUnsignedLeb(image.size());
  content.writeUnsignedLeb(mixLengths(image.size(), packed.size(), checkBits));
  uint64_t seed = mixLengths(image.size(), packed.size(), maskBits);
  for (size_t i = 0; i < packed.size(); i++) {
    content.writeU8(packed[i] ^ uint8_t(((i + seed) * maskFactor & maskBits) >> 16));
  }
  writeSection(out, WasmSection::Custom, content);
}

void writeFunctionNames(ByteWriter& out, const WasmEmitter& emitter) {
  const LowIrModule& module = emitter.module;
  ByteWriter names;
  names.writeUnsignedLeb(emitter.imports.size() + emitter.defined.size());
  for (size_t i = 0; i < emitter.imports.size(); i++) {
    names.writeUnsignedLeb(i);
    writeName(names, module.externals[emitter.imports[i].external].name);
  }
  for (Id<LirFunction> id : emitter.defined) {
    const LirFunction& function = module.functions[id];
    names.writeUnsignedLeb(uint64_t(emitter.functions[id].number));
    writeName(names, function.text.empty() ? function.linkName : function.text);
  }
  ByteWriter content;
  writeName(content, functionNamesName);
  content.writeU8(functionNamesPart);
  content.writeUnsignedLeb(names.bytes.size());
  content.writeRaw(names.bytes);
  writeSection(out, WasmSection::Custom, content);
}

}  // namespace

Bytes writeWasmModule(WasmEmitter& emitter, const WasmOptions& options, Bytes image) {
  // Its length does not depend on where the code begins.
  auto tableSize = int64_t(emitter.locationTable ? locationTable(emitter, 0).size() : 0);
  int64_t heapStart = (emitter.dataEnd + tableSize + 15) / 16 * 16;
  ByteWriter out;
  out.writeRaw(bytesOf(wasmHeader));
  writeTypes(out, emitter);
  writeImports(out, emitter);
  writeFunctions(out, emitter);
  writeTable(out, emitter);
  writeMemory(out, heapStart);
  writeGlobals(out, heapStart);
  writeExports(out, emitter);
  writeElements(out, emitter);
  size_t codeStart = out.bytes.size() + 1 + lebSize(codeSize(emitter));
  writeCode(out, emitter);
  if (emitter.locationTable) {
    Bytes table = locationTable(emitter, codeStart);
    image.insert(image.end(), table.begin(), table.end());
  }
  if (options.packData) {
    writePackedData(out, image);
  } else {
    writeSparseData(out, image);
  }
  if (options.debugNames) writeFunctionNames(out, emitter);
  return std::move(out.bytes);
}

Bytes buildWasmModule(LowIrModule& module, const WasmOptions& options,
                      std::vector<std::string>& errors) {
  rewriteSuspendingFunctions(module);
  WasmEmitter emitter{module, errors};
  layoutWasmModule(emitter);
  emitter.places.growTo(module.nodes.size(), {});
  for (Id<LirFunction> function : emitter.defined) {
    emitter.bodies.push_back(emitWasmFunction(emitter, function));
  }
  return writeWasmModule(emitter, options, dataImage(emitter));
}

}  // namespace rung
