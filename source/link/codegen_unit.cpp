/*
 * Takes a program from low-level IR to machine code, placed data and an executable file. The
 * `CodegenUnit` is the state that all steps share: compiling fills its object module, linking adds
 * to it, and the writer of the platform lays it out. `generateNativeCode` has to run before
 * `writeExecutableImage`, while `linkPrebuiltModule` does both jobs for code that is there
 * already. Errors of linking and writing gather in the unit.
 */
#include "link/codegen_unit.h"

#include <algorithm>

#include "arm64/arm64_target.h"
#include "link/coff_libraries.h"
#include "link/data_image.h"
#include "link/elf_libraries.h"
#include "link/elf_writer.h"
#include "link/function_cache.h"
#include "link/function_packing.h"
#include "link/macho_writer.h"
#include "link/pe_writer.h"
#include "link/program_data.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/text.h"
#include "x86/x64_target.h"
#include "x86/x86_target.h"

namespace rung {
namespace {

// The character after the module's name must be `_` or `.`, so that module `Main` does not claim
// the functions of `Main2`. The name between two dots counts anywhere in the link name.
bool isOwnFunction(const CodegenUnit& unit, std::string_view linkName) {
  return std::ranges::any_of(unit.ownModules, [&](const std::string& module) {
    std::string start = joinTexts(programPrefix, module);
    return linkName.starts_with(start + "_") || linkName.starts_with(start + ".") ||
           linkName.find(joinTexts('.', module, '.')) != std::string_view::npos;
  });
}

/// Returns the data that the program carries packed. What the back end adds to the data comes last,
/// and what nobody uses goes; so does the code that unpacks, when there is nothing to unpack.
std::vector<Id<LirGlobal>> compileFunctions(CodegenUnit& unit,
                                            std::vector<Id<LirGlobal>>& globals) {
  LowIrModule& lir = unit.lir;
  // Globals from here on are not in the list yet. Compiling can append more, and `addNewGlobals`
  // picks up each of them once.
  Id<LirGlobal> next{lir.globals.size()};
  auto addNewGlobals = [&] {
    for (; next.index < lir.globals.size(); next.index++) globals.push_back(next);
  };
  // These functions wait, since only the compiled rest of the program shows whether any data is
  // left to pack.
  std::vector<Id<LirFunction>> unpacking = unpackingFunctions(lir);
  std::vector<Id<LirFunction>> functions = functionOrder(unit);
  std::erase_if(functions, [&unpacking](Id<LirFunction> function) {
    return std::ranges::find(unpacking, function) != unpacking.end();
  });
  compileFunctionsCached(unit, functions);
  if (lir.compactCalls) packFunctions(unit);
  addNewGlobals();
  // Dropping comes before the selection, so that unused data is not packed.
  dropUnusedGlobals(unit, unpacking, globals);
  std::vector<Id<LirGlobal>> packed = selectPackedGlobals(unit, globals);
  // With nothing to unpack, the first function stays with an empty body, the others are not
  // compiled, and the global of the image goes.
  if (packed.empty() && !unpacking.empty()) {
    unpacking.resize(1);
    lirEmptyFunction(lir, unpacking[0]);
    std::erase_if(globals, [&](Id<LirGlobal> id) { return lir.globals[id].name == dataImageName; });
  }
  compileFunctionsCached(unit, unpacking);
  unit.codeTarget->finishCode();
  // Globals that come with the unpacking code or with `finishCode` are listed after the selection,
  // so they are never packed.
  addNewGlobals();
  return packed;
}

/// Adds the table that is known only once all code and data have their place.
void placeLocationTable(CodegenUnit& unit, Id<LirFunction> entry) {
  for (const LirGlobal& global : unit.lir.globals) {
    // A table whose symbol has a section already is left as it is.
    bool isPlaced =
        unit.module.symbols[size_t(global.symbol.index)].section != SectionKind::Undefined;
    if (global.name == locationTableName && !isPlaced)
      emitLocationTable(unit, global.symbol, entry);
  }
}

// Null for Wasm32, so `generateNativeCode`, which calls the target, is not for that architecture.
std::unique_ptr<CodeTarget> newCodeTarget(CodegenUnit& unit) {
  Platform platform = unit.target.platform;
  switch (unit.target.architecture) {
    case Architecture::X64: return newX64Target(unit.lir, unit.module, platform);
    case Architecture::Arm64: return newArm64Target(unit.lir, unit.module, platform);
    case Architecture::X86: return newX86Target(unit.lir, unit.module, platform);
    case Architecture::Wasm32: return nullptr;
  }
  failCheck("unknown architecture");
}

Bytes writeImage(CodegenUnit& unit, ImageLayout& image, Id<LirFunction> entry) {
  switch (unit.target.platform) {
    case Platform::Linux:
    case Platform::Android: {
      // The imports move out of the unit, so they serve for one file only.
      ElfWriter writer{.image = image,
                       .architecture = unit.target.architecture,
                       .imports = std::move(unit.imports)};
      // The thunk adds code to the module and therefore has to come before the image is written.
      writer.entryOffset = unit.codeTarget->emitEntryThunk(entry);
      return writeElfImage(writer);
    }
    case Platform::Windows: {
      PeWriter writer{.image = image,
                      .architecture = unit.target.architecture,
                      .entry = unit.lir.functions[entry].symbol};
      return writePeImage(writer);
    }
    case Platform::MacOs: {
      Id<LirSymbol> symbol = unit.lir.functions[entry].symbol;
      MachOWriter writer{.image = image,
                         .architecture = unit.target.architecture,
                         .entryOffset = unit.module.symbols[size_t(symbol.index)].offset};
      return writeMachOImage(writer);
    }
    case Platform::Web: break;
  }
  failCheck("no writer of programs for this target");
}

}  // namespace

CodegenUnit::CodegenUnit(LowIrModule& program, TargetPair pair)
    : lir(program),
      target(pair),
      module(newObjectModule(program.symbols.size())),
      codeTarget(newCodeTarget(*this)),
      imports{.system = {.target = pair}} {}

std::vector<Id<LirFunction>> functionOrder(const CodegenUnit& unit) {
  const LowIrModule& lir = unit.lir;
  std::vector<Id<LirFunction>> order;
  for (Id<LirFunction> id : lir.functions.ids()) {
    if (!lir.compactCalls || !lir.functions[id].blocks.empty()) order.push_back(id);
  }
  if (!lir.compactCalls) return order;
  // Functions of other modules come first, then the program's own. Partitioning may shuffle both
  // parts, but sorting by link name and then by id makes the order definite again.
  auto own = std::partition(order.begin(), order.end(), [&](Id<LirFunction> id) {
    return !isOwnFunction(unit, lir.functions[id].linkName);
  });
  auto key = [&](Id<LirFunction> id) { return std::pair(lir.functions[id].linkName.view(), id); };
  std::ranges::sort(order.begin(), own, {}, key);
  std::ranges::sort(own, order.end(), {}, key);
  return order;
}

void generateNativeCode(CodegenUnit& unit, Id<LirFunction> entry) {
  // Compiling changes the order of blocks, which functions from a cache do not go through.
  std::vector<Id<LirGlobal>> globals = orderGlobals(unit);
  std::vector<Id<LirGlobal>> packed = compileFunctions(unit, globals);
  Set<Id<LirGlobal>> isPacked;
  for (Id<LirGlobal> id : packed) isPacked.add(id);
  for (Id<LirGlobal> id : globals) {
    Text name = unit.lir.globals[id].name;
    // The image is held back only if there is packed data to fill it with; `packDataImage` then
    // takes care of it.
    bool comesLater = name == locationTableName || (name == dataImageName && !packed.empty());
    if (!comesLater && !isPacked.contains(id)) emitGlobal(unit, id);
  }
  if (!packed.empty()) packDataImage(unit, packed, entry);
  placeLocationTable(unit, entry);
}

void linkLibraries(CodegenUnit& unit, bool isSharedObject) {
  // Without libraries this succeeds on every platform, also on those that fail below.
  if (unit.lir.libraries.empty()) return;
  switch (unit.target.platform) {
    case Platform::Linux:
    case Platform::Android: return linkElfLibraries(unit, isSharedObject);
    case Platform::Windows: return linkCoffLibraries(unit);
    case Platform::MacOs:
    case Platform::Web: break;
  }
  failCheck("no static libraries on this system");
}

Bytes linkPrebuiltModule(CodegenUnit& unit, Id<LirFunction> entry) {
  // Globals look up their symbols here by index, so there must be an entry for each symbol of the
  // program. The table never shrinks.
  unit.module.symbols.resize(std::max(unit.module.symbols.size(), size_t(unit.lir.symbols.size())));
  for (Id<LirGlobal> global : unit.lir.globals.ids()) {
    if (unit.lir.globals[global].name != locationTableName) emitGlobal(unit, global);
  }
  placeLocationTable(unit, entry);
  return writeExecutableImage(unit, entry);
}

Bytes writeExecutableImage(CodegenUnit& unit, Id<LirFunction> entry) {
  // Libraries can bring code and imports, which must be in the unit before the image is laid out.
  linkLibraries(unit);
  if (!unit.errors.empty()) return {};
  ImageLayout image{.lir = unit.lir, .module = unit.module};
  Bytes file = writeImage(unit, image, entry);
  // Sections have their addresses only once the image is written. A base of 0x400000 and code at
  // 0x401000 give 0x1000.
  unit.codeOffset = sectionAddress(image, SectionKind::Code) - image.baseAddress;
  // The file is returned even when the writer reports errors, so callers have to look at `errors`
  // and not only for an empty result.
  unit.errors.insert(unit.errors.end(), image.errors.begin(), image.errors.end());
  return file;
}

}  // namespace rung
