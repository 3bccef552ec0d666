/*
 * Chooses which globals reach the object module, puts them in order and writes them into its
 * sections. orderGlobals yields a list of ids, dropUnusedGlobals strikes out of such a list what
 * nothing reaches, and emitGlobal turns one id into bytes, a symbol and relocations. The last two
 * functions that place or drop data also read the module: dropUnusedGlobals its relocations,
 * emitLocationTable the offset of the entry function, which must be defined by then.
 */
#include "link/program_data.h"

#include <algorithm>

#include "lir/low_ir_builder.h"
#include "object/location_table.h"
#include "support/side_column.h"

namespace rung {
namespace {

/// Orders globals by the first function that uses them.
struct GlobalOrder {
  const LowIrModule& lir;
  std::vector<Id<LirGlobal>> order;
  SideColumn<LirGlobal, uint8_t> isPlaced;

  bool place(Id<LirSymbol> symbol) {
    const LirSymbol& row = lir.symbols[symbol];
    // A symbol can be of the kind Global and still have row -1, as those of sectionStart do; it
    // has no entry in the table of globals.
    if (row.kind != LirSymbolKind::Global || row.row < 0) return false;
    Id<LirGlobal> global{row.row};
    // This also ends the walk when data points back to itself in a circle.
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
      // Pushed in reverse, so that the first target is popped first. If A points to B and C, and B
      // to D, the order becomes A, B, C, D: direct targets stand together, then come those of B,
      // then those of C.
      pending.insert(pending.end(), order.rbegin(), order.rend() - ptrdiff_t(first));
    }
  }
};

}  // namespace

RelocationKind pointerRelocationKind(const CodegenUnit& unit) {
  // Without a code target, addresses take 64 bits.
  return unit.codeTarget && unit.codeTarget->pointerBits() == 32 ? RelocationKind::Absolute32
                                                                 : RelocationKind::Absolute64;
}

std::vector<Id<LirGlobal>> orderGlobals(const CodegenUnit& unit) {
  const LowIrModule& lir = unit.lir;
  GlobalOrder globals{.lir = lir, .isPlaced = {lir.globals.size(), false}};
  if (lir.compactCalls) {
    for (Id<LirFunction> function : functionOrder(unit)) {
      lirForEachNode(lir, lir.functions[function], [&](Id<LirNode> node) {
        if (lir.nodes[node].symbol) globals.placeWithTargets(lir.nodes[node].symbol);
      });
    }
  }
  // What no function reached follows in the order of the table; without compactCalls that is all
  // of it.
  for (Id<LirGlobal> global : lir.globals.ids()) {
    if (!globals.isPlaced[global]) globals.order.push_back(global);
  }
  // A member of a local variable is not moved by a plain return, so the move is spelled out.
  return std::move(globals.order);
}

void dropUnusedGlobals(const CodegenUnit& unit, std::span<const Id<LirFunction>> functions,
                       std::vector<Id<LirGlobal>>& globals) {
  const LowIrModule& lir = unit.lir;
  SideColumn<LirGlobal, bool> isUsed(lir.globals.size(), false);
  std::vector<Id<LirGlobal>> pending;
  auto use = [&](Id<LirGlobal> global) {
    // Marking before queueing puts a global into the list once at most, so circles of pointers end
    // here, too.
    if (!std::exchange(isUsed[global], true)) pending.push_back(global);
  };
  auto useSymbol = [&](Id<LirSymbol> symbol) {
    const LirSymbol& row = lir.symbols[symbol];
    if (row.kind == LirSymbolKind::Global && row.row >= 0) use({row.row});
  };
  for (const ObjectRelocation& relocation : unit.module.relocations) useSymbol(relocation.target);
  for (Id<LirFunction> function : functions) {
    lirForEachNode(lir, lir.functions[function], [&](Id<LirNode> node) {
      if (lir.nodes[node].symbol) useSymbol(lir.nodes[node].symbol);
    });
  }
  for (Id<LirGlobal> global : globals) {
    // Code elsewhere can refer to these by name, so they count as used without any reference here.
    if (lir.symbols[lir.globals[global].symbol].linkage != LirLinkage::Internal) use(global);
  }
  while (!pending.empty()) {
    Id<LirGlobal> global = pending.back();
    pending.pop_back();
    for (const LirRelocation& relocation : lir.globals[global].relocations) {
      useSymbol(relocation.target);
    }
  }
  std::erase_if(globals, [&isUsed](Id<LirGlobal> global) { return !isUsed[global]; });
}

void emitGlobal(CodegenUnit& unit, Id<LirGlobal> id) {
  const LirGlobal& global = unit.lir.globals[id];
  int64_t alignment = std::max<int64_t>(global.alignment, 1);
  // Data that is read-only or holds addresses needs real bytes, even when all of them are zero so
  // far.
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
  // The zeros belong to the global: 3 bytes with a zeroFill of 5 take up 8.
  bytes.resize(bytes.size() + size_t(global.zeroFill));
  for (const LirRelocation& relocation : global.relocations) {
    // Relocations count from the start of their global, and the module wants places in the
    // section.
    addRelocation(unit.module, {section, offset + relocation.offset, pointerRelocationKind(unit),
                                relocation.target, relocation.addend});
  }
}

void emitLocationTable(CodegenUnit& unit, Id<LirSymbol> symbol, Id<LirFunction> entry) {
  ObjectModule& module = unit.module;
  int64_t offset = padToAlignment(module.readOnlyData, 8);
  defineSymbol(module, symbol, SectionKind::ReadOnlyData, offset);
  Bytes table = buildLocationTable(unit.lir, module);
  module.readOnlyData.insert(module.readOnlyData.end(), table.begin(), table.end());
  Id<LirSymbol> entrySymbol = unit.lir.functions[entry].symbol;
  // The addend takes the offset of the entry function away again, which leaves the start of its
  // section: with the function at 0x40, its address plus -0x40.
  addRelocation(module, {SectionKind::ReadOnlyData, offset, pointerRelocationKind(unit),
                         entrySymbol, -module.symbols[size_t(entrySymbol.index)].offset});
}

}  // namespace rung
