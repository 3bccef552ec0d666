/*
 * Turns a compiled module into a `CompiledUnit`, and a unit into compact bytes and back. The
 * `transfer` overloads fix the order of the fields; `serializeCompiledUnit` runs them with a
 * `UnitWriter`, `deserializeCompiledUnit` with a `UnitReader`. The reader carries on after an
 * error and only marks its input as failed, which is looked at once at the end. Then `isSound`
 * compares numbers with the sizes of what they refer to, which are known only when everything is
 * read. A unit that was read keeps views into its input instead of copies of names and sections.
 */
#include "object/compiled_unit.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "lir/symbol_names.h"
#include "support/packed_writer.h"

namespace rung {
namespace {

// Stands in front of each unit, and bytes that start otherwise are refused. If the fields in
// `transfer` change while this stays, older bytes pass this test and are read in the wrong order.
constexpr std::string_view magic = "OBJ3";

// Every number is a varint of its zigzag form, so that small ones of either sign take one byte.
// `transfer` names the fields of a struct once; the writer and the reader below offer it the same
// functions, and so cannot drift apart.

struct UnitWriter {
  PackedWriter out;

  void number(int64_t value) { out.writeUnsignedLeb(foldSign(value)); }
  /// One of a list whose neighbours are alike.
  void next(int64_t value, int64_t& last) {
    // Writes the distance from the former value, so 100, 104, 112 become 100, 4, 8 when `last`
    // starts at 0. The subtraction is unsigned because a signed one could overflow; the reader's
    // addition wraps back to the same value.
    number(int64_t(uint64_t(value) - uint64_t(std::exchange(last, value))));
  }
  void next(uint64_t value, int64_t& last) { next(int64_t(value), last); }
  void flag(bool value) { number(int64_t(value)); }
  /// A number or an enumerator from `first` to `last`.
  template <typename Kind>
  void within(Kind value, Kind, Kind) {
    // The bounds matter to the reader alone, which refuses numbers outside them.
    number(int64_t(value));
  }
  void raw(std::span<const uint8_t> value) {
    number(int64_t(value.size()));
    out.writeRaw(value);
  }
  void text(std::string_view value) { raw(bytesOf(value)); }
  // Asks `sectionBytes` instead of the module, so a unit that was read can be written again.
  void section(const CompiledUnit& unit, SectionKind kind) { raw(sectionBytes(unit, kind)); }
  template <typename Row, typename Transfer>
  void each(const std::vector<Row>& rows, Transfer transferRow) {
    number(int64_t(rows.size()));
    for (const Row& row : rows) transferRow(row);
  }
};

struct UnitReader {
  ByteReader in;

  int64_t read() { return unfoldSign(in.readUnsignedLeb()); }
  void number(int64_t& value) { value = read(); }
  void next(int64_t& value, int64_t& last) {
    value = last = int64_t(uint64_t(last) + uint64_t(read()));
  }
  void next(uint64_t& value, int64_t& last) {
    // Passing `last` twice picks the signed overload and leaves the new value in it, whose bits
    // are then taken as unsigned.
    next(last, last);
    value = uint64_t(last);
  }
  void flag(bool& value) { value = read() != 0; }
  template <typename Kind>
  void within(Kind& value, Kind first, Kind last) {
    int64_t number = read();
    // A number out of range, or an earlier failure, leaves the first enumerator, so the field
    // holds a valid one in either case.
    if (number < int64_t(first) || number > int64_t(last)) in.failed = true;
    value = in.failed ? first : Kind(number);
  }
  /// Every entry takes a byte or more, so a count cannot exceed the bytes that remain.
  size_t count() {
    int64_t value = read();
    if (value >= 0 && uint64_t(value) <= in.remaining()) return size_t(value);
    in.failed = true;
    return 0;
  }
  void raw(Bytes& bytes) {
    std::span<const uint8_t> read = in.readRaw(count());
    bytes.assign(read.begin(), read.end());
  }
  void text(std::string& value) { value = textOf(in.readRaw(count())); }
  // Makes a view into the input, unlike the overload for `std::string`, which copies. Names of
  // symbols therefore need the input to stay alive.
  void text(std::string_view& value) { value = textOf(in.readRaw(count())); }
  void section(CompiledUnit& unit, SectionKind kind) {
    // Also a view, so the code and data of a unit are not copied.
    unit.storedSections[size_t(kind)] = in.readRaw(count());
  }
  template <typename Row, typename Transfer>
  void each(std::vector<Row>& rows, Transfer transferRow) {
    size_t total = count();
    rows.reserve(total);
    // Stops at the first failure, so damaged input does not fill the list with as many empty rows
    // as it announces.
    for (size_t left = total; left > 0 && !in.failed; left--) transferRow(rows.emplace_back());
  }
};

/// `Row` is the struct itself for the reader and a constant one for the writer.
template <typename Row, typename Struct>
concept RowOf = std::same_as<std::remove_const_t<Row>, Struct>;

void transfer(auto& stream, RowOf<int64_t> auto& value) { stream.number(value); }
void transfer(auto& stream, RowOf<std::string> auto& text) { stream.text(text); }

template <typename Stream>
void transferAll(Stream& stream, auto& rows) {
  // The overload is looked up by the types of the arguments when this is instantiated, so those
  // declared further down are found too.
  stream.each(rows, [&](auto& row) { transfer(stream, row); });
}

void transfer(auto& stream, RowOf<UnitSymbol> auto& symbol) {
  stream.text(symbol.name);
  stream.within(symbol.kind, LirSymbolKind::Function, LirSymbolKind::Library);
  stream.within(symbol.linkage, LirLinkage{}, LirLinkage::Internal);
  stream.number(symbol.external);
  stream.flag(symbol.isLeftOut);
}

void transfer(auto& stream, RowOf<UnitExternal> auto& external) {
  stream.text(external.library);
  stream.text(external.name);
  stream.flag(external.weak);
}

void transfer(auto& stream, RowOf<ObjectSymbol> auto& symbol) {
  // `isSound` uses the section as an index into its four sizes and relies on this range.
  stream.within(symbol.section, SectionKind::Undefined, SectionKind::ZeroInit);
  stream.number(symbol.offset);
}

void transfer(auto& stream, RowOf<EmittedFunction> auto& function) {
  stream.number(function.start);
  stream.number(function.end);
  stream.text(function.text);
  stream.text(function.linkName);
  stream.number(function.alignment);
}

/// All but the sections.
void transfer(auto& stream, RowOf<ObjectModule> auto& module) {
  stream.within(module.zeroInitSize, int64_t(0), int64_t(INT32_MAX));
  transferAll(stream, module.symbols);
  int64_t offset = 0;
  stream.each(module.relocations, [&](auto& relocation) {
    stream.within(relocation.section, SectionKind::Code, SectionKind::Data);
    stream.next(relocation.offset, offset);
    stream.within(relocation.kind, RelocationKind{}, RelocationKind::Last);
    // Negative positions are refused here, so `isSound` tests only the upper end, against the
    // number of symbols.
    stream.within(relocation.target.index, 0, INT32_MAX);
    stream.number(relocation.addend);
  });
  transferAll(stream, module.functions);
  // Call sites are a list of their own, so their distances start from 0 again and not from the
  // last relocation.
  offset = 0;
  int64_t location = 0;
  stream.each(module.callSites, [&](auto& site) {
    stream.next(site.offset, offset);
    stream.next(site.location.bits, location);
  });
}

void transfer(auto& stream, RowOf<UnitExtension::Function> auto& function) {
  stream.number(function.type);
  stream.flag(function.ownConvention);
}

void transfer(auto& stream, RowOf<UnitExtension::External> auto& external) {
  stream.number(external.type);
  stream.number(external.namePair);
  stream.text(external.glue);
  stream.flag(external.maySuspend);
}

void transfer(auto& stream, RowOf<UnitExtension> auto& extension) {
  transferAll(stream, extension.types);
  transferAll(stream, extension.functions);
  transferAll(stream, extension.externals);
  transferAll(stream, extension.pairNames);
  transferAll(stream, extension.pairTexts);
  transferAll(stream, extension.exportSymbols);
  transferAll(stream, extension.exportNames);
}

/// All but the extension.
void transfer(auto& stream, RowOf<CompiledUnit> auto& unit) {
  transferAll(stream, unit.symbols);
  transferAll(stream, unit.externals);
  stream.number(unit.fixedGlobalWords);
  transferAll(stream, unit.fileNames);
  transferAll(stream, unit.libraries);
  stream.flag(unit.fixedDataExports);
  stream.number(unit.entrySymbol);
  for (auto kind : {SectionKind::Code, SectionKind::ReadOnlyData, SectionKind::Data}) {
    stream.section(unit, kind);
  }
  transfer(stream, unit.module);
}

/// Whether every number in the extension names something.
bool isSound(const CompiledUnit& unit, const UnitExtension& extension) {
  auto isBelow = [](int64_t number, size_t end) { return number >= 0 && number < int64_t(end); };
  auto isSound = [&](const UnitExtension::External& row) {
    // There is no test for the lower end because -1 stands for none in both fields.
    return row.type < int64_t(extension.types.size()) &&
           row.namePair < int64_t(extension.pairNames.size());
  };
  // These lists belong together entry by entry, so their lengths have to agree before an index of
  // one is used in the other.
  if (extension.functions.size() != unit.module.functions.size() ||
      extension.externals.size() != unit.externals.size() ||
      extension.pairNames.size() != extension.pairTexts.size() ||
      extension.exportNames.size() != extension.exportSymbols.size() ||
      !std::ranges::all_of(extension.externals, isSound)) {
    return false;
  }
  int64_t end = 0;
  for (size_t i = 0; i < extension.functions.size(); i++) {
    const EmittedFunction& function = unit.module.functions[i];
    // Functions must be in ascending order and must not overlap: after one that ends at 40, the
    // next may start at 40 but not at 36. As `end` begins at 0, no start is negative either.
    if (!isBelow(extension.functions[i].type, extension.types.size()) || function.start < end ||
        function.end < function.start) {
      return false;
    }
    end = function.end;
  }
  // Since the ends ascend, comparing the last one with the size of the code covers all functions.
  return end <= int64_t(unit.storedSections[0].size()) &&
         std::ranges::all_of(extension.exportSymbols,
                             [&](int64_t symbol) { return isBelow(symbol, unit.symbols.size()); });
}

/// Whether every offset lies in its section, so that the linker may rely on it.
bool isSound(const CompiledUnit& unit) {
  const ObjectModule& module = unit.module;
  const auto& [code, readOnlyData, data] = unit.storedSections;
  // The order is that of the section numbers, which are used as the index below.
  const int64_t sizes[] = {int64_t(code.size()), int64_t(readOnlyData.size()), int64_t(data.size()),
                           module.zeroInitSize};
  const int64_t symbolCount = int64_t(unit.symbols.size());
  const int64_t typeCount = unit.extension ? int64_t(unit.extension->types.size()) : 0;
  if (unit.extension && !isSound(unit, *unit.extension)) return false;
  // Symbol i of the module takes its name from symbol i of the unit, so the module may have fewer
  // symbols but not more.
  if (int64_t(module.symbols.size()) > symbolCount) return false;
  for (const UnitSymbol& symbol : unit.symbols) {
    bool isExternal = symbol.kind == LirSymbolKind::External;
    int64_t last = int64_t(unit.externals.size()) - 1;
    // An external symbol needs a position in `externals`, and any other symbol must have -1. With
    // two externals, 0 and 1 pass; with none, no external symbol does.
    if (isExternal ? symbol.external < 0 || symbol.external > last : symbol.external != -1) {
      return false;
    }
  }
  for (const ObjectSymbol& symbol : module.symbols) {
    // An undefined symbol lies in no section, so it must be skipped before its section serves as
    // an index.
    if (symbol.section == SectionKind::Undefined) continue;
    // An offset equal to the size is allowed and marks the end of the section.
    if (symbol.offset < 0 || symbol.offset > sizes[int(symbol.section)]) return false;
  }
  for (const EmittedFunction& function : module.functions) {
    // Alignments are powers of two: 16 passes, 12 does not. The test for less than 1 is needed
    // because the lowest negative number, taken as unsigned, has a single bit as well.
    if (function.start < 0 || function.end < function.start || function.end > sizes[0] ||
        function.alignment < 1 || !std::has_single_bit(uint64_t(function.alignment))) {
      return false;
    }
  }
  for (const ObjectRelocation& relocation : module.relocations) {
    int64_t size = sizes[int(relocation.section)];
    // The whole field has to fit: in a section of 100 bytes, a field of 4 may start at 96 at most.
    // The field size is subtracted from the section size, since adding it to a huge offset could
    // overflow.
    if (relocation.target.index >= symbolCount || relocation.offset < 0 ||
        relocation.offset > size - fieldSize(relocation.kind)) {
      return false;
    }
    bool isType = relocation.kind == RelocationKind::WasmType;
    // The addend of this kind is a position in the extension's types. Without an extension
    // `typeCount` is 0, so such a relocation is refused.
    if (isType && (relocation.addend < 0 || relocation.addend >= typeCount)) return false;
  }
  // -1 means that the unit has no entry.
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
    // The row holds a view of the name, so the text behind it has to outlive the unit.
    UnitSymbol row{.name = symbol.name, .kind = symbol.kind, .linkage = symbol.linkage};
    if (symbol.kind == LirSymbolKind::External) {
      const LirExternal& external = lir.externals[{symbol.row}];
      // Taken before the entry is appended, so it is the position that the entry gets. Externals
      // are thus numbered in the order of their symbols, not by their rows in `lir`.
      row.external = int64_t(unit.externals.size());
      unit.externals.push_back({external.library.string(), external.name.string(), external.weak});
    } else if (symbol.kind == LirSymbolKind::Global && symbol.row >= 0 &&
               symbol.name == locationWordsName) {
      // Counted in words of 8 bytes, so 24 bytes give 3.
      unit.fixedGlobalWords = int64_t(lir.globals[{symbol.row}].bytes.size() / 8);
    }
    // Each symbol gets a row, whatever its kind, because `entrySymbol` and the object module refer
    // to symbols by position.
    unit.symbols.push_back(row);
  }
  unit.module = std::move(module);
  return unit;
}

std::span<const uint8_t> sectionBytes(const CompiledUnit& unit, SectionKind section) {
  std::span<const uint8_t> stored = unit.storedSections[size_t(section)];
  // A new unit has its bytes in the module, one that was read has them in `storedSections`. The
  // array has room for code, read-only data and data, so no other section may be asked for.
  return stored.empty() ? std::span(sectionBytes(unit.module, section)) : stored;
}

Bytes serializeCompiledUnit(const CompiledUnit& unit) {
  UnitWriter writer;
  writer.out.writeRaw(bytesOf(magic));
  transfer(writer, unit);
  writer.flag(unit.extension.has_value());
  if (unit.extension) transfer(writer, *unit.extension);
  // Cuts the buffer to the length written, so that no spare bytes at its end become part of the
  // unit.
  writer.out.bytes.resize(writer.out.length);
  return std::move(writer.out.bytes);
}

std::optional<CompiledUnit> deserializeCompiledUnit(std::span<const uint8_t> bytes, size_t offset) {
  // The offset is tested first because a subspan that starts beyond the end is undefined
  // behaviour.
  if (offset > bytes.size() || !textOf(bytes.subspan(offset)).starts_with(magic)) {
    return std::nullopt;
  }
  UnitReader reader{{.bytes = bytes.subspan(offset + magic.size())}};
  CompiledUnit unit;
  transfer(reader, unit);
  bool hasExtension = false;
  reader.flag(hasExtension);
  if (hasExtension) transfer(reader, unit.extension.emplace());
  // The order matters: `isSound` uses sections as indices, and their ranges hold only for what was
  // read without failure.
  if (reader.in.failed || !isSound(unit)) return std::nullopt;
  return unit;
}

}  // namespace rung
