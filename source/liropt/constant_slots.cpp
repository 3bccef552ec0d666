/*
 * Turns stack slots that are filled with constants and then only read into read-only data, so that
 * the filling need not run. `makeConstantData` collects slots of the entry block, then visits the
 * nodes along the dominator tree; `visitNode` follows addresses through offsets and reports to
 * `noteRead` and `noteWrite`. They share one `SlotSearch`, and a use that can't be followed drops
 * the slot from it. Slots that are left at the end and were read lose their writes and are
 * replaced by the address of a symbol.
 */
#include <algorithm>
#include <bit>

#include "lir/symbol_names.h"
#include "liropt/passes.h"
#include "support/hash.h"

namespace rung {
namespace {

// Smaller ones are as quickly filled.
constexpr int64_t smallestSlot = 32;
// Also bounds a fill: a longer one fits no slot, and `visitNode` gives up before it builds a
// string of that length.
constexpr int64_t largestSlot = 4096;

/// A stack slot that may hold the same bytes whenever it is read.
struct ConstantSlot {
  // As long as the slot and zero at first, so bytes that no write covers are zero in the data.
  std::string bytes;
  int block = -1;  // the one that writes it
  std::vector<Id<LirNode>> writes;
  // Once set, a further write drops the slot, since reads before and after it could differ.
  bool isRead = false;
};

/// An address in a slot, at an offset that may be unknown.
struct SlotAddress {
  Id<LirNode> slot{};
  // 0 and without meaning when `isKnown` is false. A read may have such an offset, a write may
  // not.
  int64_t offset = 0;
  bool isKnown = true;
};

// A slot missing from `slots` was given up. Its entries in `addresses` stay, so whoever finds an
// address must still expect the slot to be gone.
struct SlotSearch {
  LirOptimizer& optimizer;
  DominatorTree tree;
  Map<Id<LirNode>, ConstantSlot> slots{};
  Map<Id<LirNode>, SlotAddress> addresses{};

  void giveUp(Id<LirNode> value) {
    if (const SlotAddress* address = addresses.find(value)) slots.remove(address->slot);
  }
};

// The writing block must dominate the reading one, else a path could reach the read without the
// writes. Within one block the order of visits takes care of this: a read ahead of the first write
// finds `block` at -1. The offset does not matter, as the whole slot is constant.
void noteRead(SlotSearch& search, Id<LirNode> from, int block) {
  const SlotAddress* address = search.addresses.find(from);
  if (address == nullptr) return;
  ConstantSlot* slot = search.slots.find(address->slot);
  if (slot == nullptr) return;
  slot->isRead = true;
  if (slot->block < 0 || !search.tree.dominates(slot->block, block)) search.giveUp(from);
}

/// Writes `size` bytes, all of them with `value` as it stands in memory.
void noteWrite(SlotSearch& search, Id<LirNode> node, Id<LirNode> to, std::string_view value,
               int block) {
  const SlotAddress* address = search.addresses.find(to);
  if (address == nullptr) return;
  ConstantSlot* slot = search.slots.find(address->slot);
  if (slot == nullptr) return;
  bool isFirst = slot->block < 0;
  // 8 bytes at offset 24 just fit a slot of 32, as 24 + 8 = 32; at offset 28 they would end at 36,
  // and the slot is dropped.
  bool fits = address->isKnown && address->offset >= 0 &&
              address->offset + int64_t(value.size()) <= int64_t(slot->bytes.size());
  // The writes have to share one block, so that no path runs some of them without the others.
  if (slot->isRead || !fits || (!isFirst && slot->block != block)) return search.giveUp(to);
  slot->block = block;
  slot->writes.push_back(node);
  // Writes come in the order of their block, so where two overlap the later one wins, as it would
  // at run time.
  std::copy(value.begin(), value.end(), slot->bytes.begin() + address->offset);
}

/// The bytes of a constant number; empty for other values.
std::string constantBytes(const LirNode& node) {
  Bytes bytes;
  // A Float32 is first converted to its own 32 bits. Other constants take `immediate` as it is,
  // cut to the size of the type.
  if (node.kind == LirOpKind::FloatConstant && node.type == LirValueType::Float32) {
    appendRecord(bytes, std::bit_cast<uint32_t>(float(lirFloatValue(node))));
  } else if (node.kind == LirOpKind::IntConstant || node.kind == LirOpKind::FloatConstant) {
    appendRecord(bytes, node.immediate);
  }
  return std::string(bytes.begin(), bytes.begin() + (bytes.empty() ? 0 : sizeOf(node.type)));
}

// An address must be visited before its uses, since a use that comes earlier finds no entry in
// `addresses` and goes unnoticed. Phis can't promise that and are left to `makeConstantData`.
void visitNode(SlotSearch& search, Id<LirNode> id, int block) {
  const LirOptimizer& optimizer = search.optimizer;
  const LirNode& node = nodeAt(optimizer, id);
  switch (node.kind) {
    case LirOpKind::Offset:
      if (const SlotAddress* base = search.addresses.find(node.a)) {
        bool isKnown = base->isKnown && isIntConstant(optimizer, node.b);
        int64_t offset = isKnown ? base->offset + signedConstant(optimizer, node.b) : 0;
        search.addresses.add(id, {base->slot, offset, isKnown});
      }
      return search.giveUp(node.b);
    case LirOpKind::Load: return noteRead(search, node.a, block);
    case LirOpKind::Store: {
      // Once the address itself is stored, it can be loaded again where this search does not
      // follow it.
      search.giveUp(node.a);
      std::string value = constantBytes(nodeAt(optimizer, node.a));
      return value.empty() ? search.giveUp(node.b) : noteWrite(search, id, node.b, value, block);
    }
    case LirOpKind::Fill: {
      if (node.immediate > largestSlot) return search.giveUp(node.a);
      return noteWrite(search, id, node.a, std::string(size_t(node.immediate), char(node.code)),
                       block);
    }
    case LirOpKind::Copy: search.giveUp(node.a); return noteRead(search, node.b, block);
    case LirOpKind::Phi: return;  // may use what comes later
    default:
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) search.giveUp(value);
  }
}

/// Read-only data with these bytes.
Id<LirSymbol> findConstantData(LowIrModule& module, const std::string& text, int32_t alignment) {
  Bytes bytes(text.begin(), text.end());
  // Equal data meets under one name. As different bytes can share a hash, the bytes are compared
  // too, and the alignment must suffice.
  Text name(joinTexts(constantDataPrefix, hashFnv1a(hashOffsetBasis, text)));
  if (Id<LirSymbol> known = lirFindSymbol(module, name)) {
    const LirGlobal& global = module.globals[{module.symbols[known].row}];
    if (global.bytes == bytes && global.alignment >= alignment) return known;
  }
  Id<LirGlobal> global = lirNewGlobal(module, name, bytes, 0, alignment, true);
  return module.globals[global].symbol;
}

}  // namespace

bool makeConstantData(LirOptimizer& optimizer) {
  SlotSearch search{optimizer, {}};
  for (Id<LirNode> id : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::StackSlot || node.immediate < smallestSlot ||
        node.immediate > largestSlot) {
      continue;
    }
    search.slots.add(id, {.bytes = std::string(size_t(node.immediate), '\0')});
    search.addresses.add(id, {id});
  }
  if (search.slots.empty()) return false;
  buildBlockGraph(optimizer);
  search.tree = computeDominators(optimizer);
  for (int block : search.tree.order) {
    for (Id<LirNode> node : nodesAt(optimizer, block)) {
      visitNode(search, node, block);
    }
  }
  // By now the addresses are known, including those that reach a phi along a back edge.
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, block)) {
      for (Id<LirNode> value : lirOperands(optimizer.module, nodeAt(optimizer, phi))) {
        search.giveUp(value);
      }
    }
  }
  std::vector<Id<LirNode>> added;
  for (const auto& [id, slot] : search.slots) {
    if (!slot.isRead || slot.block < 0) continue;
    const std::vector<Id<LirNode>>& writes = slot.writes;
    // The data can't be written, so the writes have to go before the slot's address becomes that
    // of the data.
    std::erase_if(nodesAt(optimizer, slot.block), [&writes](Id<LirNode> node) {
      return std::find(writes.begin(), writes.end(), node) != writes.end();
    });
    added.push_back(
        lirAppendNode(optimizer.module, LirOpKind::SymbolAddress, LirValueType::Pointer));
    nodeAt(optimizer, added.back()).symbol =
        findConstantData(optimizer.module, slot.bytes, nodeAt(optimizer, id).code);
    growNodeTables(optimizer);
    optimizer.replacement[id] = added.back();
  }
  if (added.empty()) return false;
  insertAtEntry(optimizer, added);
  return true;
}

}  // namespace rung
