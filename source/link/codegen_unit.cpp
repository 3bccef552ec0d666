#include "link/codegen_unit.h"

#include <algorithm>

#include "link/elf_writer.h"
#include "lir/symbol_names.h"
#include "object/location_table.h"
#include "support/text.h"
#include "x86/x64_target.h"

namespace rung {
namespace {

RelocationKind pointerRelocationKind(const CodegenUnit& unit) {
  return unit.codeTarget->pointerBits() == 32 ? RelocationKind::Absolute32
                                              : RelocationKind::Absolute64;
}

bool isOwnFunction(const CodegenUnit& unit, std::string_view linkName) {
  return std::ranges::any_of(unit.ownModules, [&](const std::string& module) {
    std::string start = joinTexts(programPrefix, module);
    return linkName.starts_with(start + "_") || linkName.starts_with(start + ".") ||
           linkName.find(joinTexts('.', module, '.')) != std::string_view::npos;
  });
}

/// Orders globals by the first function that uses them.
struct GlobalOrder {
  const LowIrModule& lir;
  std::vector<Id<LirGlobal>> order;
  Column<LirGlobal, uint8_t> isPlaced;

  bool place(Id<LirSymbol> symbol) {
    const LirSymbol& row = lir.symbols[symbol];
    if (row.kind != LirSymbolKind::Global || row.row < 0) return false;
    Id<LirGlobal> global{row.row};
    if (isPlaced[global]) return false;
    isPlaced[global] = true;
    order.push_back(global);
    return true;
  }

  /// Places the global, and everything that its data points to behind it.
  void placeWithTargets(Id<LirSymbol> symbol) {
    if (!place(symbol)) return;
    std::vector<Id<LirGlobal>> pending{order.back()};
    while (!pending.empty()) {
      Id<LirGlobal> global = pending.back();
      pending.pop_back();
      size_t first = order.size();
      for (const LirRelocation& relocation : lir.globals[global].relocations) {
        place(relocation.target);
      }
      pending.insert(pending.end(), order.rbegin(), order.rend() - ptrdiff_t(first));
    }
  }
};

void compileFunctions(CodegenUnit& unit) {
  if (!unit.lir.compactCalls) return compileAllFunctions(*unit.codeTarget, unit.lir);
  for (Id<LirFunction> function : functionOrder(unit)) unit.codeTarget->compileFunction(function);
  unit.codeTarget->finishCode();
}

/// The first word of the table holds the address of the code.
void emitLocationTable(CodegenUnit& unit, Id<LirSymbol> symbol, Id<LirFunction> entry) {
  ObjectModule& module = unit.module;
  int64_t offset = padToAlignment(module.readOnlyData, 8);
  defineSymbol(module, symbol, SectionKind::ReadOnlyData, offset);
  Bytes table = buildLocationTable(unit.lir, module);
  module.readOnlyData.insert(module.readOnlyData.end(), table.begin(), table.end());
  Id<LirSymbol> entrySymbol = unit.lir.functions[entry].symbol;
  addRelocation(module, {SectionKind::ReadOnlyData, offset, pointerRelocationKind(unit),
                         entrySymbol, -module.symbols[size_t(entrySymbol.index)].offset});
}

/// Adds what is known only once all code and data have their place.
void linkProgram(CodegenUnit& unit, Id<LirFunction> entry) {
  for (const LirGlobal& global : unit.lir.globals) {
    if (global.name == locationTableName) emitLocationTable(unit, global.symbol, entry);
  }
  for (Text library : unit.lir.libraries) {
    unit.errors.push_back(
        joinTexts("cannot link ", library, ": static libraries are not supported yet"));
  }
}

void placeGlobals(CodegenUnit& unit, Id<LirFunction> entry) {
  for (Id<LirGlobal> global : orderGlobals(unit)) {
    if (unit.lir.globals[global].name != locationTableName) emitGlobal(unit, global);
  }
  linkProgram(unit, entry);
}

std::unique_ptr<CodeTarget> newCodeTarget(CodegenUnit& unit) {
  check(unit.target.architecture == Architecture::X64, "the driver refuses other targets");
  return newX64Target(unit.lir, unit.module, unit.target.platform);
}

}  // namespace

CodegenUnit::CodegenUnit(LowIrModule& program, TargetPair pair)
    : lir(program),
      target(pair),
      module(newObjectModule(program.symbols.size())),
      codeTarget(newCodeTarget(*this)) {}

std::vector<Id<LirFunction>> functionOrder(const CodegenUnit& unit) {
  const LowIrModule& lir = unit.lir;
  std::vector<Id<LirFunction>> order;
  for (Id<LirFunction> id : lir.functions.ids()) {
    if (!lir.compactCalls || !lir.functions[id].blocks.empty()) order.push_back(id);
  }
  if (!lir.compactCalls) return order;
  auto own = std::partition(order.begin(), order.end(), [&](Id<LirFunction> id) {
    return !isOwnFunction(unit, lir.functions[id].linkName);
  });
  auto key = [&](Id<LirFunction> id) { return std::pair(lir.functions[id].linkName.view(), id); };
  std::ranges::sort(order.begin(), own, {}, key);
  std::ranges::sort(own, order.end(), {}, key);
  return order;
}

std::vector<Id<LirGlobal>> orderGlobals(const CodegenUnit& unit) {
  const LowIrModule& lir = unit.lir;
  GlobalOrder globals{.lir = lir, .isPlaced = {lir.globals.size(), false}};
  if (lir.compactCalls) {
    for (Id<LirFunction> function : functionOrder(unit)) {
      for (Id<LirBlock> block : lir.functions[function].blocks) {
        for (Id<LirNode> node : lir.blocks[block].nodes) {
          if (lir.nodes[node].symbol) globals.placeWithTargets(lir.nodes[node].symbol);
        }
      }
    }
  }
  for (Id<LirGlobal> global : lir.globals.ids()) {
    if (!globals.isPlaced[global]) globals.order.push_back(global);
  }
  return std::move(globals.order);
}

void emitGlobal(CodegenUnit& unit, Id<LirGlobal> id) {
  const LirGlobal& global = unit.lir.globals[id];
  int64_t alignment = std::max<int64_t>(global.alignment, 1);
  if (!global.readOnly && global.bytes.empty() && global.relocations.empty()) {
    defineSymbol(unit.module, global.symbol, SectionKind::ZeroInit,
                 reserveAligned(unit.module, global.zeroFill, alignment));
    return;
  }
  SectionKind section = global.readOnly ? SectionKind::ReadOnlyData : SectionKind::Data;
  Bytes& bytes = global.readOnly ? unit.module.readOnlyData : unit.module.data;
  int64_t offset = padToAlignment(bytes, alignment);
  defineSymbol(unit.module, global.symbol, section, offset);
  bytes.insert(bytes.end(), global.bytes.begin(), global.bytes.end());
  bytes.resize(bytes.size() + size_t(global.zeroFill));
  for (const LirRelocation& relocation : global.relocations) {
    addRelocation(unit.module, {section, offset + relocation.offset, pointerRelocationKind(unit),
                                relocation.target, relocation.addend});
  }
}

void generateNativeCode(CodegenUnit& unit, Id<LirFunction> entry) {
  compileFunctions(unit);
  placeGlobals(unit, entry);
}

Bytes linkPrebuiltModule(CodegenUnit& unit, Id<LirFunction> entry) {
  placeGlobals(unit, entry);
  return writeExecutableImage(unit, entry);
}

Bytes writeExecutableImage(CodegenUnit& unit, Id<LirFunction> entry) {
  if (!unit.errors.empty()) return {};
  ElfWriter writer{.lir = unit.lir,
                   .module = unit.module,
                   .machine = elfMachineOf(unit.target.architecture),
                   .width = {unit.codeTarget->pointerBits()}};
  writer.entryOffset = unit.codeTarget->emitEntryThunk(entry);
  Bytes image = writeElfImage(writer);
  unit.codeOffset = elfSectionAddress(writer, SectionKind::Code) - writer.baseAddress;
  unit.errors.insert(unit.errors.end(), writer.errors.begin(), writer.errors.end());
  return image;
}

}  // namespace rung
