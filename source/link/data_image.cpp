#include "link/data_image.h"

#include <algorithm>

#include "link/program_data.h"
#include "lir/low_ir_builder.h"
#include "lir/runtime_functions.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "object/location_table.h"
#include "package/deflate.h"
#include "support/arithmetic.h"
#include "support/side_column.h"

namespace rung {
namespace {

// The library unpacks the image at start-up. The header tells it where the packed bytes stand and
// where they go; every pointer in them is an offset in a section, whose address the header has.

constexpr int64_t smallestImage = 4096;
// Unpacking touches every page of the image, while a program otherwise loads only those that it
// uses. Up to here that takes no longer than starts differ from each other; what goes beyond stays
// as it is.
constexpr int64_t largestImage = 16384;
constexpr int64_t headerSize = 80;
constexpr uint64_t lengthFactor = 1000003;
constexpr uint64_t maskFactor = DataImageLayout::maskFactor;

constexpr std::string_view neverPacked[] = {dataImageName, locationTableName, nameTableName,
                                            androidTableName};

int64_t sizeOf(const LirGlobal& global) { return int64_t(global.bytes.size()) + global.zeroFill; }

Id<LirGlobal> findGlobal(const LowIrModule& lir, std::string_view name) {
  for (Id<LirGlobal> id : lir.globals.ids()) {
    if (lir.globals[id].name == name) return id;
  }
  return {};
}

/// What unpacks the image may use tables of choices itself.
bool canPack(const CodegenUnit& unit, const LirGlobal& global) {
  if (std::ranges::find(neverPacked, global.name.view()) != std::end(neverPacked) ||
      global.name.view().starts_with(choiceTablePrefix)) {
    return false;
  }
  if (sizeOf(global) == 0 || (global.bytes.empty() && global.relocations.empty())) return false;
  return std::ranges::all_of(global.relocations, [&](const LirRelocation& relocation) {
    return unit.lir.symbols[relocation.target].kind == LirSymbolKind::Global ||
           unit.module.symbols[size_t(relocation.target.index)].section == SectionKind::Code;
  });
}

/// The unpacked bytes, and the places in them that hold addresses.
struct DataImage {
  struct Slot {
    int64_t offset = 0;
    SectionKind section = SectionKind::Code;  // of its target
  };
  Bytes bytes;
  std::vector<Slot> slots;

  void add(SectionKind section, int64_t offset, int64_t value) {
    slots.push_back({offset, section});
    patchLittleEndian(bytes, offset, value, 8);
  }
};

/// The functions that some others need, not counting what only `hidden` does.
struct FunctionReach {
  const LowIrModule& lir;
  Id<LirFunction> hidden{};
  SideColumn<LirFunction, bool> reached{lir.functions.size(), false};

  void reach(Id<LirSymbol> symbol) {
    const LirSymbol& row = lir.symbols[symbol];
    if (row.kind == LirSymbolKind::Function && row.row >= 0) enter({row.row});
  }
  void enter(Id<LirFunction> function) {
    if (function == hidden || std::exchange(reached[function], true)) return;
    lirForEachNode(lir, lir.functions[function], [this](Id<LirNode> node) {
      if (lir.nodes[node].symbol) reach(lir.nodes[node].symbol);
    });
  }
};

int64_t alignmentOf(const LirGlobal& global) { return std::max<int64_t>(global.alignment, 1); }

/// Gives every global its place in memory, and the table one behind them. Where the first stands.
int64_t placeData(CodegenUnit& unit, const std::vector<Id<LirGlobal>>& packed, Id<LirGlobal> table,
                  int64_t tableSize) {
  int64_t size = 0;
  int64_t alignment = 16;
  for (Id<LirGlobal> id : packed) {
    const LirGlobal& global = unit.lir.globals[id];
    size = alignUp(size, alignmentOf(global)) + sizeOf(global);
    alignment = std::max(alignment, alignmentOf(global));
  }
  size = alignUp(size, 8) + tableSize;
  int64_t region = reserveAligned(unit.module, size, alignment);
  int64_t offset = region;
  for (Id<LirGlobal> id : packed) {
    const LirGlobal& global = unit.lir.globals[id];
    offset = alignUp(offset, alignmentOf(global));
    defineSymbol(unit.module, global.symbol, SectionKind::ZeroInit, offset);
    offset += sizeOf(global);
  }
  if (table) {
    defineSymbol(unit.module, unit.lir.globals[table].symbol, SectionKind::ZeroInit,
                 region + size - tableSize);
  }
  return region;
}

/// Copies the data that has its place in the region, and the location table.
DataImage copyData(const CodegenUnit& unit, const std::vector<Id<LirGlobal>>& packed,
                   int64_t region, const Bytes& table) {
  DataImage image;
  auto placeOf = [&](Id<LirSymbol> symbol) { return unit.module.symbols[size_t(symbol.index)]; };
  for (Id<LirGlobal> id : packed) {
    const LirGlobal& global = unit.lir.globals[id];
    int64_t offset = placeOf(global.symbol).offset - region;
    image.bytes.resize(size_t(offset));
    image.bytes.insert(image.bytes.end(), global.bytes.begin(), global.bytes.end());
    image.bytes.resize(size_t(offset + sizeOf(global)));
    for (const LirRelocation& relocation : global.relocations) {
      ObjectSymbol target = placeOf(relocation.target);
      check(target.section != SectionKind::Undefined, "all other data has its place");
      image.add(target.section, offset + relocation.offset, target.offset + relocation.addend);
    }
  }
  if (!table.empty()) {  // its first word holds the address of the code
    int64_t offset = padToAlignment(image.bytes, 8);
    image.bytes.insert(image.bytes.end(), table.begin(), table.end());
    image.add(SectionKind::Code, offset, 0);
  }
  return image;
}

void appendSlotList(DataImage& image) {
  ByteWriter list;
  list.writeUnsignedLeb(image.slots.size());
  int64_t last = 0;
  for (const DataImage::Slot& slot : image.slots) {
    list.writeUnsignedLeb(uint64_t(slot.offset - last) << 2 | uint64_t(slot.section));
    last = slot.offset;
  }
  image.bytes.insert(image.bytes.end(), list.bytes.begin(), list.bytes.end());
}

/// The words by which the program finds the packed bytes, its sections, and where everything goes.
struct DataImageHeader {
  int64_t packedSize = 0;
  int64_t unpackedSize = 0;
  int64_t seed = 0;
  int64_t slotList = 0;  // in the unpacked bytes; 0: none
  Id<LirSymbol> first{};
};

void appendHeader(CodegenUnit& unit, const DataImageHeader& header, Id<LirFunction> entry) {
  ObjectModule& module = unit.module;
  Bytes& bytes = module.readOnlyData;
  Id<LirSymbol> own = unit.lir.globals[findGlobal(unit.lir, dataImageName)].symbol;
  defineSymbol(module, own, SectionKind::ReadOnlyData, padToAlignment(bytes, 8));
  auto append = [&](int64_t value) { appendLittleEndian(bytes, value, 8); };
  auto appendAddress = [&](Id<LirSymbol> symbol, int64_t addend) {
    addRelocation(module, {SectionKind::ReadOnlyData, int64_t(bytes.size()),
                           pointerRelocationKind(unit), symbol, addend});
    append(0);
  };
  auto appendSection = [&](Id<LirSymbol> symbol) {
    appendAddress(symbol, -module.symbols[size_t(symbol.index)].offset);
  };

  appendAddress(own, headerSize);
  append(header.packedSize);
  appendAddress(header.first, 0);
  append(header.unpackedSize);
  append(header.seed);
  append(header.slotList);
  appendSection(unit.lir.functions[entry].symbol);
  appendSection(own);
  auto written = std::ranges::find(module.symbols, SectionKind::Data, &ObjectSymbol::section);
  if (written == module.symbols.end()) {
    append(0);
  } else {
    appendSection({int32_t(written - module.symbols.begin())});
  }
  appendSection(header.first);
}

}  // namespace

std::vector<Id<LirFunction>> unpackingFunctions(const LowIrModule& lir) {
  Id<LirSymbol> symbol = lirFindSymbol(lir, findText(runtimeLinkName(RuntimeFunction::UnpackData)));
  if (!symbol || lir.functions[{lir.symbols[symbol].row}].blocks.empty()) return {};
  Id<LirFunction> unpacking{lir.symbols[symbol].row};
  FunctionReach others{lir, unpacking};
  for (const LirGlobal& global : lir.globals) {
    for (const LirRelocation& relocation : global.relocations) others.reach(relocation.target);
  }
  FunctionReach own{lir, {}};
  own.reach(symbol);
  for (Id<LirFunction> id : lir.functions.ids()) {
    if (!own.reached[id]) others.enter(id);
  }
  std::vector<Id<LirFunction>> functions{unpacking};
  for (Id<LirFunction> id : lir.functions.ids()) {
    if (id != unpacking && own.reached[id] && !others.reached[id]) functions.push_back(id);
  }
  return functions;
}

std::vector<Id<LirGlobal>> selectPackedGlobals(const CodegenUnit& unit,
                                               const std::vector<Id<LirGlobal>>& globals) {
  std::vector<Id<LirGlobal>> packed;
  if (!unit.packsData || !findGlobal(unit.lir, dataImageName)) return packed;
  int64_t size = 0;
  for (Id<LirGlobal> id : globals) {
    const LirGlobal& global = unit.lir.globals[id];
    if (size + sizeOf(global) > largestImage || !canPack(unit, global)) continue;
    packed.push_back(id);
    size += sizeOf(global);
  }
  if (size < smallestImage) packed.clear();
  return packed;
}

void packDataImage(CodegenUnit& unit, const std::vector<Id<LirGlobal>>& packed,
                   Id<LirFunction> entry) {
  ObjectModule& module = unit.module;
  Id<LirGlobal> tableGlobal = findGlobal(unit.lir, locationTableName);
  Bytes table = tableGlobal ? buildLocationTable(unit.lir, module) : Bytes();
  int64_t region = placeData(unit, packed, tableGlobal, int64_t(table.size()));
  DataImage image = copyData(unit, packed, region, table);
  int64_t slotList = image.slots.empty() ? 0 : int64_t(image.bytes.size());
  if (slotList > 0) appendSlotList(image);
  int64_t end = alignUp(region + int64_t(image.bytes.size()) + DataImageLayout::margin, 8);
  reserveAligned(module, end + DataImageLayout::workSpace - module.zeroInitSize, 1);

  Bytes data = unit.codeCache != nullptr ? deflateBytesCached(*unit.codeCache, image.bytes)
                                         : deflateBytes(image.bytes, 10);
  uint64_t seed = ((image.bytes.size() * lengthFactor + data.size() * maskFactor) & 0x7fffffff) | 1;
  for (size_t i = 0; i < data.size(); i++) data[i] ^= uint8_t((seed + i) * maskFactor);
  appendHeader(unit,
               {.packedSize = int64_t(data.size()),
                .unpackedSize = int64_t(image.bytes.size()),
                .seed = int64_t(seed),
                .slotList = slotList,
                .first = unit.lir.globals[packed.front()].symbol},
               entry);
  Bytes& bytes = module.readOnlyData;
  bytes.insert(bytes.end(), data.begin(), data.end());
  bytes.resize(bytes.size() + 16);  // words are read beyond the end
}

}  // namespace rung
