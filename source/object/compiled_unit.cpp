#include "object/compiled_unit.h"

#include "lir/symbol_names.h"

namespace rung {
namespace {

constexpr std::string_view magic = "OBJ1";

// Every number is a varint of its zigzag form, so that small ones of either sign take one byte.

struct UnitWriter {
  ByteWriter out;

  void number(int64_t value) { out.writeUnsignedLeb(uint64_t(value) << 1 ^ uint64_t(value >> 63)); }
  void raw(std::span<const uint8_t> bytes) {
    number(int64_t(bytes.size()));
    out.writeRaw(bytes);
  }
  void text(std::string_view value) { raw(bytesOf(value)); }
  void texts(const std::vector<std::string>& values) {
    each(values, [&](const std::string& value) { text(value); });
  }
  void numbers(const std::vector<int64_t>& values) {
    each(values, [&](int64_t value) { number(value); });
  }
  template <size_t count>
  void lists(const std::array<std::vector<int64_t>, count>& values) {
    for (const std::vector<int64_t>& list : values) numbers(list);
  }
  template <typename Row, typename Write>
  void each(const std::vector<Row>& rows, Write write) {
    number(int64_t(rows.size()));
    for (const Row& row : rows) write(row);
  }
};

struct UnitReader {
  ByteReader in;

  int64_t number() {
    uint64_t value = in.readUnsignedLeb();
    return int64_t(value >> 1 ^ (0 - (value & 1)));
  }
  bool flag() { return number() != 0; }
  /// A number from 0 to `last`; anything else makes the unit unsound.
  int64_t within(int64_t first, int64_t last) {
    int64_t value = number();
    if (value >= first && value <= last) return value;
    in.failed = true;
    return first;
  }
  /// Every entry takes a byte or more, so a count cannot exceed the bytes that remain.
  size_t count() {
    int64_t value = number();
    if (value >= 0 && uint64_t(value) <= in.remaining()) return size_t(value);
    in.failed = true;
    return 0;
  }
  Bytes raw() {
    std::span<const uint8_t> bytes = in.readRaw(count());
    return {bytes.begin(), bytes.end()};
  }
  std::string text() { return std::string(textOf(in.readRaw(count()))); }
  std::vector<std::string> texts() {
    return rows<std::string>([&] { return text(); });
  }
  std::vector<int64_t> numbers() {
    return rows<int64_t>([&] { return number(); });
  }
  template <size_t count>
  void lists(std::array<std::vector<int64_t>, count>& values) {
    for (std::vector<int64_t>& list : values) list = numbers();
  }
  template <typename Row, typename Read>
  std::vector<Row> rows(Read read) {
    std::vector<Row> result;
    for (size_t left = count(); left > 0 && !in.failed; left--) result.push_back(read());
    return result;
  }
};

void writeExtension(UnitWriter& writer, const UnitExtension& extension) {
  writer.each(extension.functions, [&](const UnitExtension::Function& row) {
    writer.number(row.symbol);
    writer.number(row.emitterValue);
    writer.number(row.ownConvention);
    writer.text(row.text);
    writer.raw(row.code);
    writer.lists(row.tables);
  });
  writer.each(extension.tableEntries,
              [&](const UnitExtension::TableEntry& row) { writer.lists(row.lists); });
  writer.each(extension.globals, [&](const UnitExtension::Global& row) {
    writer.number(row.symbol);
    writer.raw(row.bytes);
    writer.number(row.zeroFill);
    writer.number(row.alignment);
    writer.lists(row.relocations);
  });
  writer.each(extension.externals, [&](const UnitExtension::External& row) {
    writer.number(row.emitterIndex);
    writer.number(row.externalIndex);
    writer.text(row.glue);
    writer.number(row.flag);
  });
  writer.texts(extension.pairNames);
  writer.texts(extension.pairTexts);
  writer.numbers(extension.exportSymbols);
  writer.texts(extension.exportNames);
}

UnitExtension readExtension(UnitReader& reader) {
  UnitExtension extension;
  extension.functions = reader.rows<UnitExtension::Function>([&] {
    UnitExtension::Function row;
    row.symbol = reader.number();
    row.emitterValue = reader.number();
    row.ownConvention = reader.flag();
    row.text = reader.text();
    row.code = reader.raw();
    reader.lists(row.tables);
    return row;
  });
  extension.tableEntries = reader.rows<UnitExtension::TableEntry>([&] {
    UnitExtension::TableEntry row;
    reader.lists(row.lists);
    return row;
  });
  extension.globals = reader.rows<UnitExtension::Global>([&] {
    UnitExtension::Global row;
    row.symbol = reader.number();
    row.bytes = reader.raw();
    row.zeroFill = reader.number();
    row.alignment = reader.number();
    reader.lists(row.relocations);
    return row;
  });
  extension.externals = reader.rows<UnitExtension::External>([&] {
    UnitExtension::External row;
    row.emitterIndex = reader.number();
    row.externalIndex = reader.number();
    row.glue = reader.text();
    row.flag = reader.flag();
    return row;
  });
  extension.pairNames = reader.texts();
  extension.pairTexts = reader.texts();
  extension.exportSymbols = reader.numbers();
  extension.exportNames = reader.texts();
  return extension;
}

void writeModule(UnitWriter& writer, const ObjectModule& module) {
  writer.raw(module.code);
  writer.raw(module.readOnlyData);
  writer.raw(module.data);
  writer.number(module.zeroInitSize);
  writer.each(module.symbols, [&](const ObjectSymbol& symbol) {
    writer.number(int64_t(symbol.section));
    writer.number(symbol.offset);
  });
  writer.each(module.relocations, [&](const ObjectRelocation& relocation) {
    writer.number(int64_t(relocation.section));
    writer.number(relocation.offset);
    writer.number(int64_t(relocation.kind));
    writer.number(relocation.target.index);
    writer.number(relocation.addend);
  });
  writer.each(module.functions, [&](const EmittedFunction& function) {
    writer.number(function.start);
    writer.number(function.end);
    writer.text(function.text);
    writer.text(function.linkName);
  });
  writer.each(module.callSites, [&](const CallSite& site) {
    writer.number(site.offset);
    writer.number(int64_t(site.location.bits));
  });
}

ObjectModule readModule(UnitReader& reader) {
  ObjectModule module;
  module.code = reader.raw();
  module.readOnlyData = reader.raw();
  module.data = reader.raw();
  module.zeroInitSize = reader.within(0, INT32_MAX);
  module.symbols = reader.rows<ObjectSymbol>([&] {
    auto section = SectionKind(reader.within(-1, int64_t(SectionKind::ZeroInit)));
    return ObjectSymbol{section, reader.number()};
  });
  module.relocations = reader.rows<ObjectRelocation>([&] {
    ObjectRelocation row;
    row.section = SectionKind(reader.within(0, int64_t(SectionKind::Data)));
    row.offset = reader.number();
    row.kind = RelocationKind(reader.within(0, int64_t(RelocationKind::GotRelative32)));
    row.target = {int32_t(reader.within(0, INT32_MAX))};
    row.addend = reader.number();
    return row;
  });
  module.functions = reader.rows<EmittedFunction>([&] {
    EmittedFunction row;
    row.start = reader.number();
    row.end = reader.number();
    row.text = reader.text();
    row.linkName = reader.text();
    return row;
  });
  module.callSites = reader.rows<CallSite>([&] {
    CallSite row;
    row.offset = reader.number();
    row.location = {uint64_t(reader.number())};
    return row;
  });
  return module;
}

/// Whether every offset lies in its section, so that the linker may rely on it.
bool isSound(const CompiledUnit& unit) {
  const ObjectModule& module = unit.module;
  const int64_t sizes[] = {int64_t(module.code.size()), int64_t(module.readOnlyData.size()),
                           int64_t(module.data.size()), module.zeroInitSize};
  const int64_t symbolCount = int64_t(unit.symbols.size());
  if (int64_t(module.symbols.size()) > symbolCount) return false;
  for (const ObjectSymbol& symbol : module.symbols) {
    if (symbol.section == SectionKind::Undefined) continue;
    if (symbol.offset < 0 || symbol.offset > sizes[int(symbol.section)]) return false;
  }
  for (const ObjectRelocation& relocation : module.relocations) {
    int64_t size = sizes[int(relocation.section)];
    if (relocation.target.index >= symbolCount || relocation.offset < 0 ||
        relocation.offset > size - 4) {
      return false;
    }
  }
  return unit.entrySymbol >= -1 && unit.entrySymbol < symbolCount;
}

}  // namespace

CompiledUnit makeCompiledUnit(const LowIrModule& lir, ObjectModule module,
                              std::vector<std::string> fileNames, Id<LirFunction> entry) {
  CompiledUnit unit;
  unit.fileNames = std::move(fileNames);
  for (Text library : lir.libraries) unit.libraries.push_back(library.string());
  unit.fixedDataExports = lir.fixedDataExports;
  if (entry) unit.entrySymbol = lir.functions[entry].symbol.index;
  for (const LirSymbol& symbol : lir.symbols) {
    UnitSymbol row{.name = symbol.name.string(), .kind = symbol.kind, .linkage = symbol.linkage};
    if (symbol.kind == LirSymbolKind::External) {
      const LirExternal& external = lir.externals[{symbol.row}];
      row.external = int64_t(unit.externals.size());
      unit.externals.push_back({external.library.string(), external.name.string(), external.weak});
    } else if (symbol.kind == LirSymbolKind::Global && symbol.row >= 0 &&
               symbol.name == locationWordsName) {
      unit.fixedGlobalWords = int64_t(lir.globals[{symbol.row}].bytes.size() / 8);
    }
    unit.symbols.push_back(std::move(row));
  }
  unit.module = std::move(module);
  return unit;
}

Bytes serializeCompiledUnit(const CompiledUnit& unit) {
  UnitWriter writer;
  writer.out.writeRaw(bytesOf(magic));
  writer.each(unit.symbols, [&](const UnitSymbol& symbol) { writer.text(symbol.name); });
  writer.each(unit.symbols, [&](const UnitSymbol& symbol) {
    writer.number(int64_t(symbol.kind));
    writer.number(int64_t(symbol.linkage));
    writer.number(symbol.external);
  });
  writer.each(unit.externals, [&](const UnitExternal& row) { writer.text(row.library); });
  writer.each(unit.externals, [&](const UnitExternal& row) { writer.text(row.name); });
  writer.each(unit.externals, [&](const UnitExternal& row) { writer.number(row.weak); });
  writer.number(unit.fixedGlobalWords);
  writer.texts(unit.fileNames);
  writer.texts(unit.libraries);
  writer.number(unit.fixedDataExports);
  writer.number(unit.entrySymbol);
  writeModule(writer, unit.module);
  writer.number(unit.extension.has_value());
  if (unit.extension) writeExtension(writer, *unit.extension);
  return std::move(writer.out.bytes);
}

std::optional<CompiledUnit> deserializeCompiledUnit(std::span<const uint8_t> bytes, size_t offset) {
  if (offset > bytes.size() || !textOf(bytes.subspan(offset)).starts_with(magic)) {
    return std::nullopt;
  }
  UnitReader reader{{.bytes = bytes.subspan(offset + magic.size())}};
  CompiledUnit unit;
  std::vector<std::string> names = reader.texts();
  unit.symbols = reader.rows<UnitSymbol>([&] {
    UnitSymbol row;
    row.kind = LirSymbolKind(reader.within(0, int64_t(LirSymbolKind::Library)));
    row.linkage = LirLinkage(reader.within(0, int64_t(LirLinkage::Internal)));
    row.external = reader.number();
    return row;
  });
  std::vector<std::string> externalLibraries = reader.texts();
  std::vector<std::string> externalNames = reader.texts();
  std::vector<int64_t> externalFlags = reader.numbers();
  if (names.size() != unit.symbols.size() || externalNames.size() != externalLibraries.size() ||
      externalFlags.size() != externalLibraries.size()) {
    return std::nullopt;
  }
  for (size_t i = 0; i < externalNames.size(); i++) {
    unit.externals.push_back({externalLibraries[i], externalNames[i], externalFlags[i] != 0});
  }
  for (size_t i = 0; i < names.size(); i++) {
    UnitSymbol& symbol = unit.symbols[i];
    symbol.name = std::move(names[i]);
    bool isExternal = symbol.kind == LirSymbolKind::External;
    int64_t last = int64_t(unit.externals.size()) - 1;
    if (isExternal ? symbol.external < 0 || symbol.external > last : symbol.external != -1) {
      return std::nullopt;
    }
  }
  unit.fixedGlobalWords = reader.number();
  unit.fileNames = reader.texts();
  unit.libraries = reader.texts();
  unit.fixedDataExports = reader.flag();
  unit.entrySymbol = reader.number();
  unit.module = readModule(reader);
  if (reader.flag()) unit.extension = readExtension(reader);
  if (reader.in.failed || !isSound(unit)) return std::nullopt;
  return unit;
}

}  // namespace rung
