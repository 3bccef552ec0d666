#include "link/elf_dynamic_tables.h"

#include <algorithm>

#include "link/elf_writer.h"
#include "lir/symbol_names.h"
#include "support/map.h"

namespace rung {
namespace {

enum ElfDynamicTag : int64_t {
  NeededLibrary = 1,
  HashTable = 4,
  StringTable = 5,
  DynamicSymbols = 6,
  RelocationsWithAddend = 7,
  RelocationsWithAddendSize = 8,
  RelocationWithAddendSize = 9,
  StringTableSize = 10,
  SymbolSize = 11,
  SharedName = 14,
  Relocations = 17,
  RelocationsSize = 18,
  RelocationSize = 19,
  Debug = 21,
  TextRelocations = 22,
  BindNow = 24,
  Flags = 30,
};

constexpr int64_t textRelocationsFlag = 4;
constexpr int64_t bindNowFlag = 8;
constexpr uint8_t globalFunction = 0x12;
constexpr uint8_t weakFunction = 0x22;

uint32_t hashName(std::string_view name) {
  uint32_t hash = 0;
  for (char character : name) {
    hash = (hash << 4) + uint8_t(character);
    uint32_t top = hash & 0xf0000000;
    hash = (hash ^ top >> 24) & ~top;
  }
  return hash;
}

/// The places of texts in the string table.
struct ElfStrings {
  std::vector<int64_t> libraries;
  std::vector<int64_t> symbols;  // imports, then exports
  int64_t sharedName = 0;
};

ElfStrings appendStrings(ElfWriter& writer) {
  Bytes& bytes = writer.image.module.readOnlyData;
  ElfDynamicTables& tables = writer.tables;
  ElfStrings strings;
  tables.strings = int64_t(bytes.size());
  auto append = [&](std::string_view text) {
    int64_t place = int64_t(bytes.size()) - tables.strings;
    appendCString(bytes, text);
    return place;
  };
  append("");
  std::vector<std::string_view> libraries;
  for (const LirExternal& external : writer.image.lir.externals) {
    std::string_view library = external.library;
    if (library.starts_with(libraryMarker)) library.remove_prefix(libraryMarker.size());
    if (std::ranges::find(libraries, library) != libraries.end()) continue;
    libraries.push_back(library);
    strings.libraries.push_back(append(library));
  }
  if (writer.isSharedObject) strings.sharedName = append(writer.sharedName);
  for (const LirExternal& external : writer.image.lir.externals) {
    strings.symbols.push_back(append(external.name));
  }
  for (const ImageExport& offered : writer.exports) strings.symbols.push_back(append(offered.name));
  tables.stringsSize = int64_t(bytes.size()) - tables.strings;
  return strings;
}

void appendSymbols(ElfWriter& writer, const ElfStrings& strings) {
  Bytes& bytes = writer.image.module.readOnlyData;
  writer.tables.symbols = padToAlignment(bytes, 8);
  writer.tables.symbolCount = int64_t(strings.symbols.size()) + 1;
  appendElfSymbol(bytes, writer.width(), 0, 0, 0);
  size_t next = 0;
  for (const LirExternal& external : writer.image.lir.externals) {
    uint8_t info = external.weak ? weakFunction : globalFunction;
    appendElfSymbol(bytes, writer.width(), strings.symbols[next++], info, 0);
  }
  for (; next < strings.symbols.size(); next++) {
    appendElfSymbol(bytes, writer.width(), strings.symbols[next], globalFunction, 1);
  }
}

void appendHashTable(ElfWriter& writer) {
  Bytes& bytes = writer.image.module.readOnlyData;
  std::vector<std::string_view> names{""};
  for (const LirExternal& external : writer.image.lir.externals) names.push_back(external.name);
  for (const ImageExport& offered : writer.exports) names.push_back(offered.name);

  size_t count = names.size();
  std::vector<uint32_t> buckets(count);
  std::vector<uint32_t> chain(count);
  for (size_t i = 1; i < count; i++) {
    uint32_t& bucket = buckets[hashName(names[i]) % count];
    chain[i] = bucket;
    bucket = uint32_t(i);
  }
  writer.tables.hash = padToAlignment(bytes, 8);
  appendRecord(bytes, uint32_t(count));
  appendRecord(bytes, uint32_t(count));
  for (uint32_t symbol : buckets) appendRecord(bytes, symbol);
  for (uint32_t symbol : chain) appendRecord(bytes, symbol);
  writer.tables.hashSize = int64_t(bytes.size()) - writer.tables.hash;
}

void appendRelocations(ElfWriter& writer) {
  Bytes& bytes = writer.image.module.readOnlyData;
  writer.tables.relocations = padToAlignment(bytes, 8);
  for (int64_t i = 0; i < writer.image.lir.externals.size(); i++) {
    appendElfRelocation(bytes, writer.width(), 0, i + 1, writer.machine().importType);
  }
  for (size_t i = 0; i < writer.tables.movingAddresses.size(); i++) {
    appendElfRelocation(bytes, writer.width(), 0, 0, writer.machine().movingAddressType);
  }
  writer.tables.relocationsSize = int64_t(bytes.size()) - writer.tables.relocations;
}

void listEntries(ElfWriter& writer, const ElfStrings& strings) {
  ElfDynamicTables& tables = writer.tables;
  bool is64 = writer.width().is64();
  auto add = [&](int64_t tag, int64_t value) { tables.entries.push_back({tag, value}); };
  auto addTable = [&](int64_t tag, int64_t place) { tables.entries.push_back({tag, place, true}); };

  for (int64_t library : strings.libraries) add(NeededLibrary, library);
  if (writer.isSharedObject) add(SharedName, strings.sharedName);
  addTable(HashTable, tables.hash);
  addTable(StringTable, tables.strings);
  addTable(DynamicSymbols, tables.symbols);
  add(StringTableSize, tables.stringsSize);
  add(SymbolSize, writer.width().symbolSize());
  addTable(is64 ? RelocationsWithAddend : Relocations, tables.relocations);
  add(is64 ? RelocationsWithAddendSize : RelocationsSize, tables.relocationsSize);
  add(is64 ? RelocationWithAddendSize : RelocationSize, writer.width().relocationSize());
  add(BindNow, 0);
  bool changesCode = movesAddressesIn(tables, SectionKind::Code);
  if (changesCode) add(TextRelocations, 0);
  add(Flags, changesCode ? bindNowFlag | textRelocationsFlag : bindNowFlag);
  if (!writer.isSharedObject) add(Debug, 0);
  add(0, 0);
}

}  // namespace

void buildElfDynamicTables(ElfWriter& writer) {
  appendImportSlots(writer.image, writer.width().wordSize());
  Bytes& readOnly = writer.image.module.readOnlyData;
  ElfDynamicTables& tables = writer.tables;
  if (!writer.isSharedObject) {
    tables.interpreter = padToAlignment(readOnly, 8);
    appendCString(readOnly, writer.machine().loader);
    tables.interpreterSize = int64_t(readOnly.size()) - tables.interpreter;
  }
  padToAlignment(readOnly, 8);
  ElfStrings strings = appendStrings(writer);
  appendSymbols(writer, strings);
  appendHashTable(writer);
  appendRelocations(writer);
  listEntries(writer, strings);
  Bytes& data = writer.image.module.data;
  tables.dynamic = padToAlignment(data, 8);
  data.resize(data.size() + tables.entries.size() * size_t(writer.width().wordSize()) * 2);
}

void patchElfDynamicTables(ElfWriter& writer) {
  Bytes& readOnly = writer.image.module.readOnlyData;
  Bytes& data = writer.image.module.data;
  const ElfDynamicTables& tables = writer.tables;
  int64_t word = writer.width().wordSize();

  int64_t relocation = tables.relocations;
  for (int64_t slot : writer.image.importSlots) {
    patchLittleEndian(readOnly, relocation, sectionAddress(writer.image, SectionKind::Data) + slot,
                      word);
    relocation += writer.width().relocationSize();
  }
  for (const auto& address : tables.movingAddresses) {
    patchLittleEndian(readOnly, relocation,
                      sectionAddress(writer.image, address.section) + address.offset, word);
    if (writer.width().is64()) {
      const Bytes& section = sectionBytes(writer.image.module, address.section);
      patchU64(readOnly, relocation + 16, readRecord<uint64_t>(section, size_t(address.offset)));
    }
    relocation += writer.width().relocationSize();
  }

  int64_t symbol =
      tables.symbols + (1 + writer.image.lir.externals.size()) * writer.width().symbolSize();
  for (const ImageExport& offered : writer.exports) {
    patchLittleEndian(readOnly, symbol + word, symbolAddress(writer.image, offered.symbol), word);
    symbol += writer.width().symbolSize();
  }

  int64_t place = tables.dynamic;
  for (const ElfDynamicTables::Entry& entry : tables.entries) {
    int64_t base = entry.isTable ? sectionAddress(writer.image, SectionKind::ReadOnlyData) : 0;
    patchLittleEndian(data, place, entry.tag, word);
    patchLittleEndian(data, place + word, base + entry.value, word);
    place += word * 2;
  }
}

}  // namespace rung
