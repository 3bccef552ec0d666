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
  SymbolVersions = 0x6ffffff0,
  NeededVersions = 0x6ffffffe,
  NeededVersionsCount = 0x6fffffff,
};

constexpr int64_t textRelocationsFlag = 4;
constexpr int64_t bindNowFlag = 8;
constexpr uint8_t globalVariable = 0x11;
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

std::string_view withoutMarker(std::string_view library) {
  return library.starts_with(libraryMarker) ? library.substr(libraryMarker.size()) : library;
}

/// Imports, exports, copied variables.
void listSymbols(ElfWriter& writer) {
  std::vector<ElfDynamicTables::Symbol>& symbols = writer.tables.symbols;
  for (const LirExternal& external : writer.image.lir.externals) {
    std::string_view library = withoutMarker(external.library);
    const SystemSymbol* known =
        openSystemLibrary(writer.imports.system, library).symbols.find(external.name.view());
    symbols.push_back({.name = external.name,
                       .info = external.weak ? weakFunction : globalFunction,
                       .library = library,
                       .version = known == nullptr ? "" : known->version});
  }
  for (const ImageExport& offered : writer.exports) {
    symbols.push_back({.name = offered.name, .info = globalFunction, .offered = offered.symbol});
  }
  for (const CopiedVariable& variable : writer.imports.variables) {
    for (std::string_view name : variable.names) {
      symbols.push_back({.name = name,
                         .info = globalVariable,
                         .place = {SectionKind::ZeroInit, variable.offset},
                         .size = variable.size,
                         .library = variable.library,
                         .version = variable.version});
    }
  }
}

/// What the loader writes: import slots, copied variables, and fields with addresses.
void listRelocations(ElfWriter& writer) {
  std::vector<ElfDynamicTables::Relocation>& rows = writer.tables.relocations;
  const ElfMachine& machine = writer.machine();
  int64_t symbol = 1;
  for (int64_t slot : writer.image.importSlots) {
    rows.push_back({writer.image.importSection, slot, machine.importType, symbol++});
  }
  symbol += int64_t(writer.exports.size());
  for (const CopiedVariable& variable : writer.imports.variables) {
    rows.push_back({SectionKind::ZeroInit, variable.offset, machine.copyType, symbol});
    symbol += int64_t(variable.names.size());
  }
  int64_t addressType = writer.width().is64() ? machine.absolute64Type : machine.absolute32Type;
  for (const ImportField& field : writer.imports.fields) {
    rows.push_back(
        {field.section, field.offset, addressType, field.external.index + 1, field.addend});
  }
  if (!writer.isSharedObject) return;
  for (const AddressField& field : addressFields(writer.image.module)) {
    rows.push_back({field.section, field.offset, machine.movingAddressType});
  }
}

/// The places of texts in the string table.
struct ElfStrings {
  int64_t start = 0;
  Map<std::string_view, int64_t> places{};

  int64_t add(Bytes& bytes, std::string_view text) {
    if (const int64_t* known = places.find(text)) return *known;
    int64_t place = int64_t(bytes.size()) - start;
    appendCString(bytes, text);
    places.add(text, place);
    return place;
  }
  int64_t at(std::string_view text) const { return *places.find(text); }
};

/// The libraries in the order in which the program first names them. Those of C come last, so that
/// others can have functions of the same names.
std::vector<std::string_view> neededLibraries(const ElfWriter& writer) {
  std::vector<std::string_view> libraries;
  for (bool isOfC : {false, true}) {
    for (const ElfDynamicTables::Symbol& symbol : writer.tables.symbols) {
      if (symbol.library.empty() || isCompilerLibrary(symbol.library) != isOfC) continue;
      bool isNew = std::ranges::find(libraries, symbol.library) == libraries.end();
      if (isNew) libraries.push_back(symbol.library);
    }
  }
  return libraries;
}

void appendStrings(ElfWriter& writer, ElfStrings& strings) {
  Bytes& bytes = writer.image.module.readOnlyData;
  strings.start = int64_t(bytes.size());
  strings.add(bytes, "");
  for (std::string_view library : neededLibraries(writer)) strings.add(bytes, library);
  if (writer.isSharedObject) strings.add(bytes, writer.sharedName);
  for (const ElfDynamicTables::Symbol& symbol : writer.tables.symbols) {
    strings.add(bytes, symbol.name);
    strings.add(bytes, symbol.version);
  }
  writer.tables.strings = strings.start;
  writer.tables.stringsSize = int64_t(bytes.size()) - strings.start;
}

void appendSymbols(ElfWriter& writer, const ElfStrings& strings) {
  Bytes& bytes = writer.image.module.readOnlyData;
  writer.tables.symbolTable = padToAlignment(bytes, 8);
  for (const ElfDynamicTables::Symbol& symbol : writer.tables.symbols) {
    appendElfSymbol(bytes, writer.width(), strings.at(symbol.name), symbol.info,
                    symbol.isImport() ? 0 : 1, 0, symbol.size);
  }
}

void appendHashTable(ElfWriter& writer) {
  Bytes& bytes = writer.image.module.readOnlyData;
  const std::vector<ElfDynamicTables::Symbol>& symbols = writer.tables.symbols;
  size_t count = symbols.size();
  std::vector<uint32_t> buckets(count);
  std::vector<uint32_t> chain(count);
  for (size_t i = 1; i < count; i++) {
    uint32_t& bucket = buckets[hashName(symbols[i].name) % count];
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

struct VersionNeeds {
  uint16_t format = 1, count = 0;
  uint32_t library = 0, versions = 16, next = 0;  // places count from this record
};
static_assert(sizeof(VersionNeeds) == 16);

struct VersionNeed {
  uint32_t hash = 0;
  uint16_t flags = 0, number = 0;
  uint32_t name = 0, next = 0;
};
static_assert(sizeof(VersionNeed) == 16);

/// Which versions of its imports the program wants. Most programs have no need of this.
void appendVersions(ElfWriter& writer, const ElfStrings& strings) {
  constexpr uint16_t anyVersion = 1;
  constexpr uint16_t optionalVersion = 2;
  struct Need {
    std::string_view library;
    std::string_view version;
    bool isOptional = true;
  };
  std::vector<Need> needs;
  std::vector<uint16_t> numbers;
  for (const ElfDynamicTables::Symbol& symbol : writer.tables.symbols) {
    if (symbol.version.empty()) {
      numbers.push_back(numbers.empty() ? 0 : anyVersion);
      continue;
    }
    auto need = std::ranges::find_if(needs, [&](const Need& row) {
      return row.library == symbol.library && row.version == symbol.version;
    });
    if (need == needs.end()) need = needs.insert(need, {symbol.library, symbol.version});
    if (symbol.info != weakFunction) need->isOptional = false;
    numbers.push_back(uint16_t(anyVersion + 1 + (need - needs.begin())));
  }
  if (needs.empty()) return;

  Bytes& bytes = writer.image.module.readOnlyData;
  ElfDynamicTables& tables = writer.tables;
  tables.versions = padToAlignment(bytes, 8);
  for (uint16_t number : numbers) appendRecord(bytes, number);
  tables.versionNeeds = padToAlignment(bytes, 8);
  int64_t last = -1;
  for (std::string_view library : neededLibraries(writer)) {
    std::vector<VersionNeed> rows;
    for (size_t i = 0; i < needs.size(); i++) {
      if (needs[i].library != library) continue;
      rows.push_back({.hash = hashName(needs[i].version),
                      .flags = needs[i].isOptional ? optionalVersion : uint16_t(0),
                      .number = uint16_t(anyVersion + 1 + i),
                      .name = uint32_t(strings.at(needs[i].version)),
                      .next = sizeof(VersionNeed)});
    }
    if (rows.empty()) continue;
    rows.back().next = 0;
    if (last >= 0) patchU32(bytes, last + 12, uint32_t(int64_t(bytes.size()) - last));
    last = int64_t(bytes.size());
    appendRecord(bytes, VersionNeeds{.count = uint16_t(rows.size()),
                                     .library = uint32_t(strings.at(library))});
    for (const VersionNeed& row : rows) appendRecord(bytes, row);
    tables.versionNeedCount++;
  }
}

void listEntries(ElfWriter& writer, const ElfStrings& strings) {
  ElfDynamicTables& tables = writer.tables;
  bool is64 = writer.width().is64();
  auto add = [&](int64_t tag, int64_t value) { tables.entries.push_back({tag, value}); };
  auto addTable = [&](int64_t tag, int64_t place) { tables.entries.push_back({tag, place, true}); };

  for (std::string_view library : neededLibraries(writer)) add(NeededLibrary, strings.at(library));
  if (writer.isSharedObject) add(SharedName, strings.at(writer.sharedName));
  addTable(HashTable, tables.hash);
  addTable(StringTable, tables.strings);
  addTable(DynamicSymbols, tables.symbolTable);
  add(StringTableSize, tables.stringsSize);
  add(SymbolSize, writer.width().symbolSize());
  int64_t size = writer.width().relocationSize();
  addTable(is64 ? RelocationsWithAddend : Relocations, tables.relocationTable);
  add(is64 ? RelocationsWithAddendSize : RelocationsSize,
      int64_t(tables.relocations.size()) * size);
  add(is64 ? RelocationWithAddendSize : RelocationSize, size);
  if (tables.versionNeedCount > 0) {
    addTable(SymbolVersions, tables.versions);
    addTable(NeededVersions, tables.versionNeeds);
    add(NeededVersionsCount, tables.versionNeedCount);
  }
  add(BindNow, 0);
  bool changesCode = writesInto(tables, SectionKind::Code);
  if (changesCode) add(TextRelocations, 0);
  add(Flags, changesCode ? bindNowFlag | textRelocationsFlag : bindNowFlag);
  if (!writer.isSharedObject) add(Debug, 0);
  add(0, 0);
}

void patchRelocations(ElfWriter& writer) {
  Bytes& readOnly = writer.image.module.readOnlyData;
  Bytes rows;
  for (const ElfDynamicTables::Relocation& row : writer.tables.relocations) {
    int64_t addend = row.addend;
    if (row.symbol == 0 && writer.width().is64()) {
      const Bytes& section = sectionBytes(writer.image.module, row.section);
      addend = readRecord<int64_t>(section, size_t(row.offset));
    }
    appendElfRelocation(rows, writer.width(),
                        sectionAddress(writer.image, row.section) + row.offset, row.symbol,
                        row.type, addend);
  }
  std::ranges::copy(rows, readOnly.begin() + writer.tables.relocationTable);
}

}  // namespace

void buildElfDynamicTables(ElfWriter& writer) {
  appendImportSlots(writer.image, writer.width().wordSize());
  listSymbols(writer);
  listRelocations(writer);

  Bytes& readOnly = writer.image.module.readOnlyData;
  ElfDynamicTables& tables = writer.tables;
  if (!writer.isSharedObject) {
    tables.interpreter = padToAlignment(readOnly, 8);
    appendCString(readOnly, writer.machine().loader);
    tables.interpreterSize = int64_t(readOnly.size()) - tables.interpreter;
  }
  padToAlignment(readOnly, 8);
  ElfStrings strings;
  appendStrings(writer, strings);
  appendSymbols(writer, strings);
  appendHashTable(writer);
  appendVersions(writer, strings);
  tables.relocationTable = padToAlignment(readOnly, 8);
  readOnly.resize(readOnly.size() +
                  tables.relocations.size() * size_t(writer.width().relocationSize()));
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
  patchRelocations(writer);

  int64_t row = tables.symbolTable;
  for (const ElfDynamicTables::Symbol& symbol : tables.symbols) {
    if (!symbol.isImport()) {
      int64_t address =
          symbol.offered ? symbolAddress(writer.image, symbol.offered)
                         : sectionAddress(writer.image, symbol.place.section) + symbol.place.offset;
      patchLittleEndian(readOnly, row + word, address, word);
    }
    row += writer.width().symbolSize();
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
