/*
 * Turns the places of sections and symbols into addresses and writes these into the fields that
 * the relocations name. applyRelocations goes through the relocations of the module;
 * applyRelocation gets the target from symbolAddress and the place of the field from
 * sectionAddress, and the kind of relocation chooses the formula. The section addresses and import
 * slots must be in the layout by then. What fails becomes a text in `layout.errors` and the loop
 * goes on, so one run can report several errors.
 */
#include "link/image_layout.h"

#include "support/text.h"

namespace rung {
namespace {

/// False when no image can hold such a field.
bool applyRelocation(ImageLayout& layout, const ObjectRelocation& relocation) {
  Bytes& bytes = sectionBytes(layout.module, relocation.section);
  int64_t target = symbolAddress(layout, relocation.target) + relocation.addend;
  int64_t place = sectionAddress(layout, relocation.section) + relocation.offset;
  auto patch = [&](int64_t value, int64_t size) {
    patchLittleEndian(bytes, relocation.offset, value, size);
    return true;
  };
  switch (relocation.kind) {
    // The processor counts from the end of the field, which is 4 bytes long: a field at 0x1000
    // that refers to 0x1010 gets 0xc.
    case RelocationKind::PcRelative32: return patch(target - place - 4, 4);
    case RelocationKind::Absolute64: return patch(target, 8);
    case RelocationKind::Absolute32: return patch(target, 4);
    case RelocationKind::ImageRelative32: return patch(target - layout.baseAddress, 4);
    case RelocationKind::GotRelative32:
      return layout.module.gotBaseSymbol &&
             patch(target - symbolAddress(layout, layout.module.gotBaseSymbol), 4);
    case RelocationKind::Arm64TableLoad: {
      // The instruction counts words of 8 bytes from the start of the table's page, in 12 bits
      // from bit 10 on. So 0x1000 words, or 0x8000 bytes, are in reach. A distance of 0x18 becomes
      // 3 and goes in as 0xc00; the old bits must be cleared first because the new ones are
      // combined by `|`.
      int64_t table = symbolAddress(layout, layout.module.gotBaseSymbol) & ~int64_t(0xfff);
      constexpr int64_t reach = 0x8000;
      if (target - table < 0 || target - table >= reach) return false;
      uint32_t instruction = readU32(bytes, relocation.offset) & ~uint32_t(0xfff << 10);
      return patch(instruction | uint32_t(target - table) >> 3 << 10, 4);
    }
    default: return patchArm64Instruction(bytes, relocation.offset, relocation.kind, target, place);
  }
}

}  // namespace

std::vector<AddressField> addressFields(const ObjectModule& module) {
  std::vector<AddressField> fields;
  for (const ObjectRelocation& relocation : module.relocations) {
    auto target = size_t(relocation.target.index);
    // An absolute symbol keeps its value when the image moves. The index is checked first, since
    // the program may have more symbols than the object module.
    if (target < module.symbols.size() && module.symbols[target].section == SectionKind::Absolute) {
      continue;
    }
    if (relocation.kind == RelocationKind::Absolute64) {
      fields.push_back({relocation.section, relocation.offset, 8});
    } else if (relocation.kind == RelocationKind::Absolute32) {
      fields.push_back({relocation.section, relocation.offset, 4});
    }
  }
  return fields;
}

void appendImportSlots(ImageLayout& layout, int64_t wordSize) {
  Bytes& data = layout.module.data;
  padToAlignment(data, 8);
  // Slot i belongs to external i, which is how symbolAddress finds it by `row`.
  for (int64_t i = 0; i < layout.lir.externals.size(); i++) {
    layout.importSlots.push_back(int64_t(data.size()));
    appendLittleEndian(data, 0, wordSize);
  }
}

int64_t sectionAddress(const ImageLayout& layout, SectionKind section) {
  check(section != SectionKind::Undefined, "a place has a section");
  // The offset of an absolute symbol is its whole address, so nothing may be added to it.
  if (section == SectionKind::Absolute) return 0;
  return layout.sectionAddresses[size_t(section)];
}

int64_t symbolAddress(ImageLayout& layout, Id<LirSymbol> symbol) {
  const LirSymbol& lirSymbol = layout.lir.symbols[symbol];
  if (lirSymbol.kind == LirSymbolKind::External) {
    return sectionAddress(layout, layout.importSection) + layout.importSlots[size_t(lirSymbol.row)];
  }
  if (size_t(symbol.index) < layout.module.symbols.size()) {
    const ObjectSymbol& place = layout.module.symbols[size_t(symbol.index)];
    if (place.section != SectionKind::Undefined) {
      return sectionAddress(layout, place.section) + place.offset;
    }
  }
  layout.errors.push_back(joinTexts("undefined symbol ", lirSymbol.name));
  return 0;
}

void applyRelocations(ImageLayout& layout) {
  for (const ObjectRelocation& relocation : layout.module.relocations) {
    if (layout.isPlacedAnywhere && relocation.kind == RelocationKind::Absolute32) {
      layout.errors.push_back(joinTexts("an address of 32 bits cannot hold ",
                                        layout.lir.symbols[relocation.target].name,
                                        ": compile with -fPIC"));
    } else if (!applyRelocation(layout, relocation)) {
      layout.errors.push_back(joinTexts("cannot link a reference to ",
                                        layout.lir.symbols[relocation.target].name,
                                        ": unknown kind of relocation"));
    }
  }
}

}  // namespace rung
