/*
 * Compiles the functions of a module to bytecode and joins the code, the globals and the imports
 * into one program image. Places that need an address known only later are recorded as fixups,
 * while calls name functions by index. The steps share one state and depend on order: all
 * functions are compiled first, then the globals are laid out, and the code comes last because its
 * fixups read the offsets of the globals. Errors are collected along the way and decide at the end
 * whether there is an image.
 */
#include <algorithm>

#include "lir/symbol_names.h"
#include "object/location_table.h"
#include "support/side_column.h"
#include "support/text.h"
#include "vm/bytecode_compiler.h"
#include "vm/host_functions.h"
#include "vm/virtual_machine.h"

namespace rung {
namespace {

// `globalOffsets` is empty until `addData` has placed the globals; `resolveImageSymbol` must not
// be asked for a global before that.
struct ImageState {
  const BytecodeCompiler& compiler;
  const LowIrModule& module;
  std::vector<std::string>& errors;
  ProgramImage image;
  SideColumn<LirGlobal, int64_t> globalOffsets;
};

// Functions without code get an entry too, with a `codeStart` of -1, so that an entry's index in
// the image equals the function's index in the module. Calls, function fixups and the entry
// function rely on this.
void addFunctions(ImageState& state) {
  for (Id<LirFunction> id : state.module.functions.ids()) {
    const LirFunction& function = state.module.functions[id];
    const BytecodeFunction& code = state.compiler.functions[id];
    state.image.functions.push_back({.codeStart = code.codeStart,
                                     .frameBytes = code.slotCount * 8,
                                     .objectBytes = code.objectBytes,
                                     .name = function.linkName.string(),
                                     .parameterCount = int64_t(function.parameterTypes.size())});
  }
  // The library takes the address of the one without a body to start its fibers there.
  Id<LirFunction> fiberStart = state.module.fiberEntryRoutine;
  Id<LirFunction> fiberMain = state.module.fiberMainFunction;
  // The entry keeps its own name and parameter count but runs the code of the other function, so
  // it needs that function's frame sizes as well.
  if (fiberStart && fiberMain) {
    ImageFunction& entry = state.image.functions[size_t(fiberStart.index)];
    const ImageFunction& main = state.image.functions[size_t(fiberMain.index)];
    entry.codeStart = main.codeStart;
    entry.frameBytes = main.frameBytes;
    entry.objectBytes = main.objectBytes;
  }
}

void addImports(ImageState& state) {
  for (const LirExternal& external : state.module.externals) {
    if (external.library != hostLibrary && external.library != systemLibrary) {
      state.errors.push_back(joinTexts("the virtual machine cannot call '", external.name,
                                       "' of the library '", external.library, "'"));
    }
    // Added even after an error, so that the imports keep the order and the indices of the
    // module's externals.
    state.image.imports.push_back(
        {.library = external.library.string(), .name = external.name.string()});
  }
}

Bytes locationTable(const ImageState& state) {
  ObjectModule object;
  for (Id<LirFunction> id : state.module.functions.ids()) {
    const BytecodeFunction& code = state.compiler.functions[id];
    if (code.codeStart < 0) continue;
    const LirFunction& function = state.module.functions[id];
    // Code positions count words of 8 bytes, the table counts bytes: a function that starts at
    // word 10 starts at byte 80.
    object.functions.push_back({.start = code.codeStart * 8,
                                .end = code.codeEnd * 8,
                                .text = function.text,
                                .linkName = function.linkName});
  }
  object.callSites = state.compiler.callSites;
  return buildLocationTable(state.module, object);
}

// For a global, the addend is added to its offset in the data: offset 32 and addend 8 give 40. For
// a function it is passed on beside the index.
ImageFixup resolveImageSymbol(ImageState& state, int64_t site, Id<LirSymbol> id, int64_t addend) {
  const LirSymbol& symbol = state.module.symbols[id];
  if (symbol.kind == LirSymbolKind::Function) {
    return {site, ImageFixupKind::FunctionEntry, symbol.row, addend};
  }
  if (symbol.kind == LirSymbolKind::Global && symbol.row >= 0) {
    return {site, ImageFixupKind::DataAddress, 0,
            state.globalOffsets[Id<LirGlobal>{symbol.row}] + addend};
  }
  state.errors.push_back(
      joinTexts("the virtual machine cannot take the address of '", symbol.name, "'"));
  // Callers store the result unchecked, so a fixup comes back in this case too; the reported error
  // keeps the image from being returned.
  return {site};
}

void addData(ImageState& state) {
  Bytes table = locationTable(state);
  auto bytesOfGlobal = [&table](const LirGlobal& global) -> const Bytes& {
    return global.name == locationTableName ? table : global.bytes;
  };
  // The first pass places every global before the second resolves relocations, since a relocation
  // may name a global that comes later.
  int64_t end = 0;
  for (const LirGlobal& global : state.module.globals) {
    int64_t alignment = std::max<int64_t>(global.alignment, 1);
    // Rounds up to the alignment: an end of 13 with alignment 8 gives (13 + 7) / 8 * 8 = 16. The
    // minimum of 1 above avoids a division by zero.
    int64_t start = (end + alignment - 1) / alignment * alignment;
    state.globalOffsets.add(start);
    end = start + int64_t(bytesOfGlobal(global).size());
    if (global.name != locationTableName) end += global.zeroFill;
  }
  state.image.data.resize(size_t(end + 15) / 16 * 16);
  for (Id<LirGlobal> id : state.module.globals.ids()) {
    const LirGlobal& global = state.module.globals[id];
    int64_t start = state.globalOffsets[id];
    const Bytes& bytes = bytesOfGlobal(global);
    std::copy(bytes.begin(), bytes.end(), state.image.data.begin() + start);
    if (global.name == locationTableName) {
      state.image.dataFixups.push_back({start, ImageFixupKind::CodeAddress});
    }
    for (const LirRelocation& relocation : global.relocations) {
      state.image.dataFixups.push_back(resolveImageSymbol(state, start + relocation.offset,
                                                          relocation.target, relocation.addend));
    }
  }
}

void addCode(ImageState& state) {
  state.image.code = state.compiler.code;
  state.image.jumpTargetSites = state.compiler.jumpSites;
  for (const BytecodeRelocation& relocation : state.compiler.relocations) {
    const LirSymbol& symbol = state.module.symbols[relocation.symbol];
    // A direct call holds the function's index in its word and needs no address. Any other symbol
    // goes through a fixup, or ends as an error.
    if (relocation.isCallee && symbol.kind == LirSymbolKind::Function) {
      state.image.code[size_t(relocation.position)] = uint64_t(symbol.row);
      state.image.functionRefSites.push_back(relocation.position);
    } else {
      state.image.codeFixups.push_back(
          resolveImageSymbol(state, relocation.position, relocation.symbol, 0));
    }
  }
}

ProgramImage compileBytecodeModule(LowIrModule& module, Id<LirFunction> entryFunction,
                                   std::vector<std::string>& errors) {
  BytecodeCompiler compiler{module, errors};
  compiler.functions.growTo(module.functions.size(), {});
  compiler.blocks.growTo(module.blocks.size(), {});
  for (Id<LirFunction> function : module.functions.ids()) {
    compileBytecodeFunction(compiler, function);
  }
  ImageState state{compiler, module, errors, {}, {}};
  state.image.platform = imagePlatform;
  state.image.architecture = imageArchitecture;
  state.image.entryFunction = entryFunction.index;
  addFunctions(state);
  addImports(state);
  // Must come before `addCode`, which needs the offsets of the globals.
  addData(state);
  addCode(state);
  return std::move(state.image);
}

}  // namespace

std::optional<ProgramImage> compileBytecodeImage(BytecodeJob& job, Id<LirFunction> entryFunction) {
  ProgramImage image = compileBytecodeModule(job.module, entryFunction, job.errors);
  // Errors that were in the job before this call also suppress the image.
  if (!job.errors.empty()) return {};
  return image;
}

}  // namespace rung
