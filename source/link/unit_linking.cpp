/*
 * Compiles one module to a relocatable unit and joins such units into a program. Linking cuts the
 * sections of each unit into pieces and starts from the entry and the exports. It follows
 * relocations through a list of pending pieces until nothing new is reached; only pieces marked
 * this way are copied. Marking has to end before placing begins, because a piece's `place` is
 * first a mark and then its offset in the program. MergedUnits holds the state that the steps
 * share, and LinkedUnit maps a unit's own numbers for symbols, files and types to those of the
 * program.
 */
#include "link/unit_linking.h"

#include <algorithm>

#include "link/codegen_unit.h"
#include "link/program_data.h"
#include "lir/file_names.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "object/location_table.h"
#include "support/arithmetic.h"
#include "support/side_column.h"
#include "support/text.h"
#include "web/wasm_units.h"

namespace rung {
namespace {

constexpr int sectionCount = 4;
// Has to be a power of two, because placePieces uses an alignment less one as a bit mask.
constexpr int64_t largestAlignment = 32;  // of pieces

// --- Compiling ---

/// Gives the files that a unit names numbers of its own.
struct UnitFiles {
  // Numbers are handed out in the order of first use, so `names` lists just the files that some
  // location mentions, and a number is an index into it.
  const Table<SourceFile>& files;
  SideColumn<SourceFile, int32_t> numbers{files.size(), -1};
  std::vector<std::string> names{};

  uint64_t renumber(uint64_t location) {
    Id<SourceFile> file = fileOf({location});
    // Location 0, a location without a file and one whose file is not in the table keep their
    // bits, and add no name.
    if (location == 0 || !file || file.index >= files.size()) return location;
    int32_t& number = numbers[file];
    if (number < 0) {
      number = int32_t(names.size());
      names.push_back(files[file].name);
    }
    return withFile(location, number);
  }

  static uint64_t withFile(uint64_t location, int32_t file) {
    // The old file bits have to be cleared first, or the new number would mix with them. File 3
    // adds 3 << 53, and the bits below keep the position in the file.
    return (location & ~noLocation.bits) | uint64_t(file) << 53;
  }
};

/// Changes the file of each location in a table of them.
template <typename Renumber>
void remapSourceFileIndices(Bytes& bytes, int64_t offset, int64_t count, Renumber renumber) {
  // Rewrites 8-byte words in place: offset 16 and count 3 change the words at 16, 24 and 32. The
  // caller has to make sure that they lie within the bytes.
  for (int64_t i = 0; i < count; i++) {
    size_t place = size_t(offset + i * 8);
    writeRecord(bytes, place, uint64_t(renumber(readRecord<uint64_t>(bytes, place))));
  }
}

// --- Linking ---

/// A function or a piece of data, which is linked or left out as a whole.
struct Piece {
  // The range is half open, from `start` up to but without `end`. The relocation numbers below are
  // such a range too, into the relocations of the piece's own section.
  int64_t start = 0;  // in the section of its unit
  int64_t end = 0;
  int64_t place = -1;     // in the program; -1: nothing refers to it
  int64_t alignment = 1;  // `start` keeps its place between multiples
  uint32_t firstRelocation = 0;
  uint32_t relocationEnd = 0;
};

// Refers to a unit of the job without owning it, so the job has to keep its units until this is
// gone. `symbols`, `files` and `types` are indexed by the unit's own numbers.
struct LinkedUnit {
  const CompiledUnit& unit;
  std::array<std::vector<Piece>, sectionCount> pieces{};
  std::array<std::span<const ObjectRelocation>, sectionCount> relocations{};
  std::vector<Id<LirSymbol>> symbols{};  // in the program; none: not used
  std::vector<int32_t> files{};          // in the program
  std::vector<int32_t> types{};          // the same of a web program; -1: not used
};

// Numbers in `units`, in the `pieces` of that unit and in the list of that section. They stay
// valid because the pieces are not reordered once mergeCompiledUnits has cut them.
struct PieceId {
  int32_t unit = 0;
  int32_t section = 0;
  size_t piece = 0;
};

// `symbol` is a row of the unit, and the same row number serves its `symbols` and its module's
// symbols.
struct Definition {
  int32_t unit = -1;  // -1: the linker makes it
  int32_t symbol = -1;
};

// `definitions` has one entry for a name, whichever unit refers to it. The views in `fileNames`
// and `typeNumbers` point into strings of the units, so they are of use only while the units
// exist.
struct MergedUnits {
  LinkJob& job;
  LowIrModule lir{};
  ObjectModule object{};
  std::vector<LinkedUnit> units{};
  Map<std::string_view, Definition> definitions{};
  std::vector<std::string_view> fileNames{};
  std::vector<PieceId> pending{};  // used, but what they refer to is not marked yet
  UnitExtension extension{};       // of a web program
  Map<std::string_view, int32_t> typeNumbers{};
};

/// Names that no unit defines, or not finally.
constexpr std::string_view linkerNames[] = {locationTableName, fileNamesName, nameTableName};

/// Of a unit or of the whole program.
int64_t sectionSize(const auto& contents, const ObjectModule& module, int section) {
  return section == int(SectionKind::ZeroInit)
             ? module.zeroInitSize
             : int64_t(sectionBytes(contents, SectionKind(section)).size());
}

/// What a symbol in data may need, as far as its place tells.
int64_t alignmentAt(int64_t place) {
  // The lowest set bit is the largest power of two that divides the place: 24 gives 8, and 64
  // gives 64, which is cut to 32. At 0 there is no such bit, so the largest alignment is taken.
  return place == 0 ? largestAlignment : std::min(place & -place, largestAlignment);
}

/// A piece begins at each symbol. Code is cut between functions, which may have several symbols.
void cutPieces(LinkedUnit& linked) {
  const ObjectModule& module = linked.unit.module;
  std::array<std::vector<int64_t>, sectionCount> starts;
  for (const ObjectSymbol& symbol : module.symbols) {
    if (symbol.section != SectionKind::Undefined) {
      starts[size_t(symbol.section)].push_back(symbol.offset);
    }
  }
  for (int section = 0; section < sectionCount; section++) {
    std::vector<int64_t>& places = starts[size_t(section)];
    std::vector<Piece>& pieces = linked.pieces[size_t(section)];
    std::ranges::sort(places);
    // Several symbols at one place share a piece. Without this, a piece with no bytes would come
    // before the real one.
    places.erase(std::unique(places.begin(), places.end()), places.end());
    if (section == int(SectionKind::Code)) {
      for (const EmittedFunction& function : module.functions) {
        pieces.push_back({.start = function.start,
                          .end = function.end,
                          .alignment = std::min(function.alignment, largestAlignment)});
      }
      // Finds the last function that starts at or before the place, which needs the functions
      // sorted by start. With functions at 0 to 40 and 48 to 80, place 16 is inside the first, but
      // 40 is not and gets a piece of its own.
      auto isInFunction = [&](int64_t place) {
        auto next = std::ranges::upper_bound(module.functions, place, {}, &EmittedFunction::start);
        return next != module.functions.begin() && place < std::prev(next)->end;
      };
      std::erase_if(places, isInFunction);
    }
    int64_t size = sectionSize(linked.unit, module, section);
    for (size_t i = 0; i < places.size(); i++) {
      // A piece reaches to the next symbol and the last one to the end of the section, so data
      // between two symbols goes with the symbol before it.
      pieces.push_back({.start = places[i],
                        .end = i + 1 < places.size() ? places[i + 1] : size,
                        .alignment = alignmentAt(places[i])});
    }
    std::ranges::sort(pieces, {}, &Piece::start);
    // Code outside functions was measured up to the next such place and may run across a function.
    // In the example above, the piece at 40 is cut to end at 48, so that no byte belongs to two
    // pieces.
    for (size_t i = 0; i + 1 < pieces.size(); i++) {
      pieces[i].end = std::min(pieces[i].end, pieces[i + 1].start);
    }
  }
}

/// The order in which units keep their relocations.
auto relocationOrder(const ObjectRelocation& row) { return std::pair(row.section, row.offset); }

// Relies on the order by section and offset that compileUnitToObject sorts into, and on the pieces
// being cut already. Each section takes its rows from the front of what is left, and one pass over
// pieces and rows then finds the ranges.
void assignRelocations(LinkedUnit& linked) {
  std::span<const ObjectRelocation> all = linked.unit.module.relocations;
  for (size_t section = 0; section < sectionCount; section++) {
    auto end = std::ranges::find_if(
        all, [&](const ObjectRelocation& row) { return size_t(row.section) != section; });
    std::span<const ObjectRelocation> rows = all.subspan(0, size_t(end - all.begin()));
    all = all.subspan(rows.size());
    linked.relocations[section] = rows;
    uint32_t next = 0;
    for (Piece& piece : linked.pieces[section]) {
      while (next < rows.size() && rows[next].offset < piece.start) next++;
      // Rows before the piece have been passed over. Those that lie in a gap between pieces belong
      // to none and are never followed or copied.
      piece.firstRelocation = next;
      while (next < rows.size() && rows[next].offset < piece.end) next++;
      piece.relocationEnd = next;
    }
  }
}

// The first definition of a name stands for it in the whole program, so the order of the units
// decides. A later one is reported only when its own linkage is Unique.
void collectDefinitions(MergedUnits& merged) {
  size_t count = std::size(linkerNames);
  for (const LinkedUnit& linked : merged.units) count += linked.unit.module.symbols.size();
  merged.definitions.reserve(count);
  // These go in first, with unit -1, so that a unit's definition of the same name cannot take
  // their place.
  for (std::string_view name : linkerNames) merged.definitions.add(name, {});
  for (size_t i = 0; i < merged.units.size(); i++) {
    const CompiledUnit& unit = merged.units[i].unit;
    for (size_t symbol = 0; symbol < unit.module.symbols.size(); symbol++) {
      const UnitSymbol& row = unit.symbols[symbol];
      if (unit.module.symbols[symbol].section == SectionKind::Undefined ||
          row.linkage == LirLinkage::Internal) {
        continue;
      }
      bool isFirst = merged.definitions.add(row.name, {int32_t(i), int32_t(symbol)});
      if (!isFirst && row.linkage == LirLinkage::Unique) {
        merged.job.errors.push_back(joinTexts(row.name, " is defined twice"));
      }
    }
  }
}

// The last piece that starts at or before the offset. With pieces at 0, 16 and 40, offset 20 gives
// piece 1.
size_t pieceAt(const std::vector<Piece>& pieces, int64_t offset) {
  auto next = std::ranges::upper_bound(pieces, offset, {}, &Piece::start);
  check(next != pieces.begin(), "a piece begins at each symbol");
  return size_t(next - pieces.begin()) - 1;
}

void usePiece(MergedUnits& merged, PieceId id) {
  Piece& piece = merged.units[size_t(id.unit)].pieces[size_t(id.section)][id.piece];
  // A marked piece is not queued again, so pieces that refer to each other in a circle still come
  // to an end.
  if (piece.place >= 0) return;
  piece.place = 0;  // given later
  merged.pending.push_back(id);
}

/// The number that a type of the unit has in the program.
int32_t useType(MergedUnits& merged, LinkedUnit& from, int64_t type) {
  // A type is looked up by its key once for a unit, and then found by its number. Units that have
  // the same key get the same number in the program.
  int32_t& known = from.types[size_t(type)];
  if (known >= 0) return known;
  const std::string& key = from.unit.extension->types[size_t(type)];
  auto number = int32_t(merged.extension.types.size());
  if (merged.typeNumbers.add(key, number)) merged.extension.types.push_back(key);
  return known = *merged.typeNumbers.find(key);
}

/// A function of the page. Behind its name stands a number that only its own unit knew it by.
Id<LirSymbol> declarePageFunction(MergedUnits& merged, LinkedUnit& from, size_t number) {
  LowIrModule& lir = merged.lir;
  const UnitExternal& external = from.unit.externals[number];
  const UnitExtension& extension = *from.unit.extension;
  const UnitExtension::External& row = extension.externals[number];
  Id<LirSymbol> symbol{};
  UnitExtension::External known;
  if (row.namePair < 0 || row.type < 0) {  // an error when the program is written
    symbol = lirDeclareExternal(lir, Text(external.library), Text(external.name));
  } else {
    int32_t pair = lirInternNamePair(lir, Text(extension.pairNames[size_t(row.namePair)]),
                                     Text(extension.pairTexts[size_t(row.namePair)]));
    std::string_view name(external.name);
    // Replaces the number behind the last dot by the count of externals so far, so that units that
    // used the same number do not collide: `log.4` becomes `log.7` when there are seven externals.
    Text unique(joinTexts(name.substr(0, name.rfind('.')), '.', lir.externals.size()));
    symbol = lirDeclareImport(lir, pair, unique, Text(row.glue), row.maySuspend);
    known.type = useType(merged, from, row.type);
  }
  // Keeps a row here for each external of the program, under the same number. A new row gets the
  // type found above, or none if the import was incomplete.
  merged.extension.externals.resize(size_t(lir.externals.size()), known);
  return symbol;
}

Id<LirSymbol> declareExternal(MergedUnits& merged, LinkedUnit& from, size_t row) {
  if (from.unit.extension) return declarePageFunction(merged, from, row);
  const UnitExternal& external = from.unit.externals[row];
  Id<LirSymbol> symbol =
      lirDeclareExternal(merged.lir, Text(external.library), Text(external.name));
  // Weak is only set and never taken back here, so a later use that is not weak leaves the
  // external weak.
  if (external.weak) merged.lir.externals[{merged.lir.symbols[symbol].row}].weak = true;
  return symbol;
}

/// The symbol in the program, and everything that comes with it.
Id<LirSymbol> useSymbol(MergedUnits& merged, Definition reference) {
  LinkedUnit& from = merged.units[size_t(reference.unit)];
  Id<LirSymbol>& known = from.symbols[size_t(reference.symbol)];
  // A symbol is resolved once for a unit. Later references, and all its relocations, use the
  // number kept here.
  if (known) return known;
  const UnitSymbol& row = from.unit.symbols[size_t(reference.symbol)];
  if (row.kind == LirSymbolKind::External) {
    return known = declareExternal(merged, from, size_t(row.external));
  }
  // An internal symbol stands for itself even if another unit has the same name. Others go through
  // the table of definitions, which may lead to a different unit.
  Definition definition = reference;
  if (row.linkage != LirLinkage::Internal) {
    const Definition* found = merged.definitions.find(row.name);
    if (found == nullptr) {
      // Of a static library, or of nobody, which shows when the program is written.
      return known = lirAddSymbol(merged.lir, Text(row.name), row.kind, -1);
    }
    definition = *found;
  }
  if (definition.unit < 0) {
    Text name(row.name);
    known = lirFindSymbol(merged.lir, name);
    if (!known) {
      // An empty global holds the place of a table that the linker makes. Its bytes come later,
      // when it is known what the program uses.
      Id<LirGlobal> global = lirNewGlobal(merged.lir, name, {}, 0, 8, true);
      known = merged.lir.globals[global].symbol;
    }
    return known;
  }
  LinkedUnit& home = merged.units[size_t(definition.unit)];
  // The number is kept in the defining unit as well as in the one that asks, so that units which
  // refer to the same definition share one symbol.
  Id<LirSymbol>& symbol = home.symbols[size_t(definition.symbol)];
  if (!symbol) {
    // Nobody asks for the name of what is defined.
    symbol = merged.lir.symbols.add({.kind = row.kind, .linkage = row.linkage});
    const ObjectSymbol& place = home.unit.module.symbols[size_t(definition.symbol)];
    size_t piece = pieceAt(home.pieces[size_t(place.section)], place.offset);
    usePiece(merged, {definition.unit, int32_t(place.section), piece});
  }
  return known = symbol;
}

// Looking up a target may mark further pieces, so the list can grow while it is worked off. The
// order of this does not affect the layout, which follows units and sections.
void usePendingPieces(MergedUnits& merged) {
  while (!merged.pending.empty()) {
    PieceId id = merged.pending.back();
    merged.pending.pop_back();
    const LinkedUnit& linked = merged.units[size_t(id.unit)];
    Piece piece = linked.pieces[size_t(id.section)][id.piece];
    for (uint32_t i = piece.firstRelocation; i < piece.relocationEnd; i++) {
      const ObjectRelocation& row = linked.relocations[size_t(id.section)][i];
      useSymbol(merged, {id.unit, row.target.index});
    }
  }
}

/// The names by which a program can find its own data, with the data's address or first word.
void buildNamedSymbolTable(MergedUnits& merged, Id<LirGlobal> table) {
  // Has either a symbol, whose address a relocation fills in, or a value that is known now.
  struct Entry {
    std::string_view name;
    Id<LirSymbol> symbol{};
    uint64_t value = 0;
  };
  std::vector<Entry> entries;
  auto addAddress = [&](std::string_view name, Definition definition) {
    entries.push_back({name, useSymbol(merged, definition)});
  };
  // Reads the word from the unit at link time and does not mark its piece. The word gets into the
  // table even when the data itself is left out.
  auto addWord = [&](std::string_view name, Definition definition) {
    const CompiledUnit& unit = merged.units[size_t(definition.unit)].unit;
    const ObjectSymbol& place = unit.module.symbols[size_t(definition.symbol)];
    std::span<const uint8_t> bytes = sectionBytes(unit, place.section);
    entries.push_back({name, {}, readRecord<uint64_t>(bytes, size_t(place.offset))});
  };
  if (merged.job.nameTable) {
    if (const Definition* block = merged.definitions.find(threadBlockName)) {
      addAddress(threadBlockName, *block);
    }
    for (std::string_view name : {locationTableName, fileNamesName}) {
      // Creates the global if no code refers to it, so the program gets these tables just because
      // the name table lists them. File names are therefore filled in after this.
      Id<LirSymbol> symbol = lirFindSymbol(merged.lir, Text(name));
      if (!symbol) {
        symbol = merged.lir.globals[lirNewGlobal(merged.lir, Text(name), {}, 0, 8, true)].symbol;
      }
      entries.push_back({name, symbol});
    }
    struct Pair {
      std::string_view name;
      std::string_view hashName;
      Definition data;
      Definition hash;
    };
    std::vector<Pair> pairs;
    for (const auto& [name, hash] : merged.definitions) {
      if (!name.starts_with(layoutPrefix)) continue;
      std::string data = joinTexts(runtimePrefix, name.substr(layoutPrefix.size()));
      const Definition* found = merged.definitions.find(data);
      if (found == nullptr) continue;
      const LinkedUnit& home = merged.units[size_t(found->unit)];
      // Takes the name from the defining symbol, because `data` is a temporary string and a view
      // of it would not outlive this round.
      pairs.push_back({home.unit.symbols[size_t(found->symbol)].name, name, *found, hash});
    }
    // Makes the table independent of the order in which the map gives its names.
    std::ranges::sort(pairs, {}, &Pair::name);
    for (const Pair& pair : pairs) {
      addAddress(pair.name, pair.data);
      addWord(pair.hashName, pair.hash);
    }
    if (const Definition* hash = merged.definitions.find(layoutHashName)) {
      addWord(layoutHashName, *hash);
    }
  }

  ByteWriter words;
  ByteWriter names;
  constexpr size_t headerSize = 16;
  constexpr size_t entrySize = 24;
  // The table is a count and a zero word, then 24 bytes for an entry (offset of the name, its
  // length, value), then the names. With two entries the names begin at 16 + 48 = 64. Without the
  // name table option, the count is 0 and only the header remains.
  words.writeU64(entries.size());
  words.writeU64(0);
  for (const Entry& entry : entries) {
    if (entry.symbol) {
      // Nothing of this entry is written yet, so 16 bytes on is its third word, the value. For the
      // first entry that is 16 + 16 = 32.
      lirAddGlobalRelocation(merged.lir, table, int64_t(words.bytes.size()) + 16, entry.symbol);
    }
    words.writeU64(headerSize + entrySize * entries.size() + names.bytes.size());
    words.writeU64(entry.name.size());
    words.writeU64(entry.value);
    names.writeRaw(bytesOf(entry.name));
  }
  words.writeRaw(names.bytes);
  merged.lir.globals[table].bytes = std::move(words.bytes);
}

// None when nothing used refers to the table, and then it is not made. A symbol of this name was
// created with a global, so its row is the number of that global.
Id<LirGlobal> linkerGlobal(const MergedUnits& merged, std::string_view name) {
  Id<LirSymbol> symbol = lirFindSymbol(merged.lir, findText(name));
  return symbol ? Id<LirGlobal>{merged.lir.symbols[symbol].row} : Id<LirGlobal>{};
}

// Files of the same name in different units become one. `files` gets an entry for each name,
// repeated or not, because the unit's numbers index it.
void mergeFileNames(MergedUnits& merged) {
  Map<std::string_view, int32_t> numbers;
  for (LinkedUnit& linked : merged.units) {
    for (const std::string& name : linked.unit.fileNames) {
      if (numbers.add(name, int32_t(merged.fileNames.size()))) merged.fileNames.push_back(name);
      linked.files.push_back(*numbers.find(name));
    }
  }
}

uint64_t programLocation(const LinkedUnit& linked, uint64_t location) {
  uint64_t file = location >> 53;
  // A file number beyond the unit's list is not one that UnitFiles gave out, so the location stays
  // as it is.
  if (location == 0 || file >= linked.files.size()) return location;
  return UnitFiles::withFile(location, linked.files[size_t(file)]);
}

/// Gives each used piece its place, and copies its bytes.
void placePieces(MergedUnits& merged, LinkedUnit& linked, int section) {
  auto kind = SectionKind(section);
  ObjectModule& object = merged.object;
  for (Piece& piece : linked.pieces[size_t(section)]) {
    if (piece.place < 0) continue;
    int64_t size = piece.end - piece.start;
    int64_t position = sectionSize(object, object, section);
    // Moves on to the next position with the same remainder as in the unit, since code may count
    // on its place between multiples. With start 20, alignment 16 and position 33, this adds 3 and
    // gives 36: both 20 and 36 leave 4.
    position += (piece.start - position) & (piece.alignment - 1);
    piece.place = position;
    if (kind == SectionKind::ZeroInit) {
      // Zeroed data has no bytes to copy; only its size grows.
      object.zeroInitSize = position + size;
      continue;
    }
    Bytes& bytes = sectionBytes(object, kind);
    std::span<const uint8_t> source = sectionBytes(linked.unit, kind);
    bytes.resize(size_t(position));
    bytes.insert(bytes.end(), source.begin() + piece.start, source.begin() + piece.end);
  }
}

void defineSymbols(MergedUnits& merged, const LinkedUnit& linked, int32_t unit) {
  const std::vector<ObjectSymbol>& places = linked.unit.module.symbols;
  for (size_t i = 0; i < places.size(); i++) {
    if (!linked.symbols[i] || places[i].section == SectionKind::Undefined) continue;
    const UnitSymbol& row = linked.unit.symbols[i];
    if (row.linkage != LirLinkage::Internal) {
      const Definition* definition = merged.definitions.find(row.name);
      // In a unit whose definition was not kept, the number leads to the symbol of the kept one.
      // Defining it here as well would move it to a piece that may not be in the program.
      if (definition->unit != unit || definition->symbol != int32_t(i)) continue;
    }
    const std::vector<Piece>& pieces = linked.pieces[size_t(places[i].section)];
    const Piece& piece = pieces[pieceAt(pieces, places[i].offset)];
    // Keeps the distance from the start of the piece: a symbol at 44 in a piece that went from 40
    // to 96 lands at 100.
    int64_t offset = piece.place + places[i].offset - piece.start;
    defineSymbol(merged.object, linked.symbols[i], places[i].section, offset);
    if (row.linkage == LirLinkage::Internal && row.name == locationWordsName) {
      // Changes the copy in the program and not the unit. The symbol is internal, so each unit's
      // words are translated once, with that unit's own files.
      remapSourceFileIndices(merged.object.readOnlyData, offset, linked.unit.fixedGlobalWords,
                             [&](uint64_t location) { return programLocation(linked, location); });
    }
  }
}

/// Fills in a field of the code that refers to code which has its place, as most do: the distance
/// stays the same wherever the code goes. False for all other fields.
bool fillNearField(ObjectModule& object, const ObjectRelocation& row) {
  const ObjectSymbol& target = object.symbols[size_t(row.target.index)];
  if (row.section != SectionKind::Code || target.section != SectionKind::Code) return false;
  int64_t place = target.offset + row.addend;
  if (row.kind == RelocationKind::PcRelative32) {
    // The distance counts from the end of the 4-byte field: a field at 40 that refers to 100 gets
    // 100 - 40 - 4 = 56.
    patchLittleEndian(object.code, row.offset, place - row.offset - 4, 4);
    return true;
  }
  return row.kind == RelocationKind::Arm64Branch26 &&
         patchArm64Instruction(object.code, row.offset, row.kind, place, row.offset);
}

// Needs the unit's pieces placed and its symbols defined. A reference to code of a later unit
// finds no place yet, so its relocation is kept for the final link.
void copyRelocations(MergedUnits& merged, LinkedUnit& linked) {
  for (size_t section = 0; section < sectionCount; section++) {
    for (const Piece& piece : linked.pieces[section]) {
      if (piece.place < 0) continue;
      for (uint32_t i = piece.firstRelocation; i < piece.relocationEnd; i++) {
        ObjectRelocation row = linked.relocations[section][i];
        row.offset += piece.place - piece.start;
        row.target = linked.symbols[size_t(row.target.index)];
        // Here the addend is the number of a type in the unit, which means nothing in the program
        // until it is translated.
        if (row.kind == RelocationKind::WasmType) row.addend = useType(merged, linked, row.addend);
        if (!fillNearField(merged.object, row)) merged.object.relocations.push_back(row);
      }
    }
  }
}

/// Functions and call sites follow the order of the code.
void copyFunctions(MergedUnits& merged, LinkedUnit& linked) {
  // Pieces, functions and call sites are walked side by side in one pass. Pieces that are left out
  // still move the iterators on, or their rows would be taken for those of the next piece.
  const ObjectModule& module = linked.unit.module;
  auto function = module.functions.begin();
  auto site = module.callSites.begin();
  for (const Piece& piece : linked.pieces[size_t(SectionKind::Code)]) {
    int64_t shift = piece.place - piece.start;
    for (; function != module.functions.end() && function->start < piece.end; ++function) {
      if (piece.place < 0) continue;
      merged.object.functions.push_back(*function);
      merged.object.functions.back().start += shift;
      merged.object.functions.back().end += shift;
      if (const auto& extension = linked.unit.extension) {
        // The extension describes functions in the order of the module, so the position of one
        // finds the other. The copies are added in step to keep that true for the program.
        size_t number = size_t(function - module.functions.begin());
        merged.extension.functions.push_back(extension->functions[number]);
        int64_t& type = merged.extension.functions.back().type;
        type = useType(merged, linked, type);
      }
    }
    // A call site is the place behind the call, which may be the end of the function.
    for (; site != module.callSites.end() && site->offset <= piece.end; ++site) {
      if (piece.place < 0) continue;
      merged.object.callSites.push_back(
          {site->offset + shift, {programLocation(linked, site->location.bits)}});
    }
  }
}

// Exports are starting points like the entry, so this has to run before usePendingPieces, or what
// only they refer to would be missing.
void useExports(MergedUnits& merged) {
  for (size_t unit = 0; unit < merged.units.size(); unit++) {
    const std::optional<UnitExtension>& extension = merged.units[unit].unit.extension;
    if (!extension) continue;
    for (size_t i = 0; i < extension->exportNames.size(); i++) {
      auto symbol = int32_t(extension->exportSymbols[i]);
      merged.extension.exportSymbols.push_back(useSymbol(merged, {int32_t(unit), symbol}).index);
      merged.extension.exportNames.push_back(extension->exportNames[i]);
    }
  }
}

/// The entry function of the program; none when no unit has one.
Id<LirSymbol> useEntry(MergedUnits& merged) {
  Id<LirSymbol> entry{};
  for (size_t i = 0; i < merged.units.size(); i++) {
    int64_t symbol = merged.units[i].unit.entrySymbol;
    // If several units have an entry, the last one is returned, but the pieces of the others are
    // marked as well.
    if (symbol >= 0) entry = useSymbol(merged, {int32_t(i), int32_t(symbol)});
  }
  if (!entry) merged.job.errors.emplace_back("no unit of the program has its entry");
  return entry;
}

void mergeCompiledUnits(MergedUnits& merged) {
  merged.units.reserve(merged.job.units.size());
  for (const CompiledUnit& unit : merged.job.units) {
    LinkedUnit& linked = merged.units.emplace_back(LinkedUnit{unit});
    linked.symbols.resize(unit.symbols.size());
    cutPieces(linked);
    assignRelocations(linked);
    // Starts at -1, because 0 is a valid number of a type.
    if (unit.extension) linked.types.resize(unit.extension->types.size(), -1);
    for (const std::string& library : unit.libraries) {
      Text name(library);
      if (std::ranges::find(merged.lir.libraries, name) == merged.lir.libraries.end()) {
        merged.lir.libraries.push_back(name);
      }
    }
    // One unit that asks for this decides it for the whole program.
    merged.lir.fixedDataExports |= unit.fixedDataExports;
  }
  collectDefinitions(merged);
  mergeFileNames(merged);
}

/// Room for all that is used and for the tables of the linker, so that nothing has to move while it
/// is put together. What stays free takes no memory.
void reserveUsedPieces(MergedUnits& merged) {
  std::array<size_t, sectionCount> sizes{};
  size_t relocations = 0;
  for (const LinkedUnit& linked : merged.units) {
    for (size_t section = 0; section < sectionCount; section++) {
      for (const Piece& piece : linked.pieces[section]) {
        if (piece.place < 0) continue;
        // Padding before a piece is less than its alignment, so adding the largest alignment
        // covers it.
        sizes[section] += size_t(piece.end - piece.start + largestAlignment);
        relocations += piece.relocationEnd - piece.firstRelocation;
      }
    }
  }
  size_t total = sizes[0] + sizes[1] + sizes[2];
  // Has to come before the size of code is raised. With 100 bytes counted for code, 50 for
  // read-only data and a total of 180, read-only data gets 150 and code 280.
  sizes[size_t(SectionKind::ReadOnlyData)] += sizes[size_t(SectionKind::Code)];
  sizes[size_t(SectionKind::Code)] += total;
  for (auto kind : {SectionKind::Code, SectionKind::ReadOnlyData, SectionKind::Data}) {
    sectionBytes(merged.object, kind).reserve(sizes[size_t(kind)]);
  }
  merged.object.relocations.reserve(relocations * 2);
  // Gives each symbol of the program a row before anything is placed, since fillNearField looks at
  // targets that may not be defined yet.
  merged.object.symbols.resize(size_t(merged.lir.symbols.size()));
}

// The order within a unit matters: symbols need the places of its pieces, and relocations need its
// symbols. Units are finished one after the other, so code can refer directly to what came before.
void placeUsedPieces(MergedUnits& merged) {
  reserveUsedPieces(merged);
  for (size_t i = 0; i < merged.units.size(); i++) {
    LinkedUnit& linked = merged.units[i];
    for (int section = 0; section < sectionCount; section++) placePieces(merged, linked, section);
    defineSymbols(merged, linked, int32_t(i));
    copyRelocations(merged, linked);
    copyFunctions(merged, linked);
  }
}

/// Data that no unit defines is an error here: there are no libraries to look into.
Bytes linkWebProgram(MergedUnits& merged) {
  LinkJob& job = merged.job;
  CodegenUnit unit(merged.lir, job.target);
  unit.module = std::move(merged.object);
  unit.module.symbols.resize(
      std::max(unit.module.symbols.size(), size_t(merged.lir.symbols.size())));
  Id<LirGlobal> locationTable = linkerGlobal(merged, locationTableName);
  for (Id<LirGlobal> global : merged.lir.globals.ids()) {
    // The location table is left to linkWasmUnits, which gets its number. That is also why it does
    // not count as undefined below.
    if (global != locationTable) emitGlobal(unit, global);
  }
  for (Id<LirSymbol> id : merged.lir.symbols.ids()) {
    const LirSymbol& symbol = merged.lir.symbols[id];
    bool isDefined = unit.module.symbols[size_t(id.index)].section != SectionKind::Undefined;
    bool isLate = locationTable && id == merged.lir.globals[locationTable].symbol;
    if (isDefined || isLate || symbol.kind == LirSymbolKind::External) continue;
    job.errors.push_back(joinTexts("undefined symbol ", symbol.name));
  }
  // Stops only after the loop, so that one run reports every undefined symbol.
  if (!job.errors.empty()) return {};
  Bytes code = linkWasmUnits({merged.lir, unit.module, merged.extension, locationTable},
                             {.debugNames = job.debugNames}, job.errors);
  job.lir = std::move(merged.lir);
  return code;
}

}  // namespace

CompiledUnit compileUnitToObject(LinkJob& job, LowIrModule& lir, const Table<SourceFile>& files,
                                 Id<LirFunction> entry) {
  bool isWeb = job.target.platform == Platform::Web;
  for (const LirExport& row : lir.exports) {
    if (!isWeb) job.errors.push_back(joinTexts("cannot export ", row.name, " from a unit"));
  }
  CodegenUnit unit(lir, job.target);
  std::optional<UnitExtension> extension;
  if (isWeb) {
    extension = compileWasmUnit(lir, unit.module, unit.errors);
  } else {
    compileAllFunctions(*unit.codeTarget, lir);
  }
  UnitFiles unitFiles{files};
  auto renumber = [&](uint64_t location) { return unitFiles.renumber(location); };
  // Call sites and location words go through the same numbering, so both use one list of files.
  // The words have to be changed before emitGlobal below puts the globals into the module.
  for (CallSite& site : unit.module.callSites) site.location.bits = renumber(site.location.bits);
  for (LirGlobal& global : lir.globals) {
    if (global.name != locationWordsName) continue;
    remapSourceFileIndices(global.bytes, 0, int64_t(global.bytes.size() / 8), renumber);
  }
  for (Id<LirGlobal> global : lir.globals.ids()) {
    // The location table belongs to the linker, which makes one for the whole program.
    if (lir.globals[global].name != locationTableName) emitGlobal(unit, global);
  }
  job.errors.insert(job.errors.end(), unit.errors.begin(), unit.errors.end());
  // assignRelocations takes the rows section by section and in rising offsets, and would miss rows
  // in any other order.
  std::ranges::sort(unit.module.relocations, {}, relocationOrder);
  CompiledUnit compiled =
      makeCompiledUnit(lir, std::move(unit.module), std::move(unitFiles.names), entry);
  compiled.extension = std::move(extension);
  // Nobody asks for the names of what only this unit sees.
  for (UnitSymbol& symbol : compiled.symbols) {
    // The location words keep their name although they are internal, because defineSymbols finds
    // them by it to translate their files.
    bool isNamed = symbol.linkage != LirLinkage::Internal || symbol.name == locationWordsName;
    if (!isNamed) symbol.name = {};
  }
  return compiled;
}

// Returns no bytes if the entry is missing or a name is defined twice. Other errors may turn up in
// `job.errors` later, so the caller has to look there too.
Bytes linkCompiledUnits(LinkJob& job) {
  MergedUnits merged{job};
  mergeCompiledUnits(merged);
  Id<LirSymbol> entry = useEntry(merged);
  useExports(merged);
  if (!job.errors.empty()) return {};
  usePendingPieces(merged);
  if (Id<LirGlobal> table = linkerGlobal(merged, nameTableName)) {
    buildNamedSymbolTable(merged, table);
    // The name table may refer to data that nothing else uses, so marking goes on from there
    // before anything is placed.
    usePendingPieces(merged);
  }
  if (Id<LirGlobal> table = linkerGlobal(merged, fileNamesName)) {
    fillFileNames(merged.lir, table, merged.fileNames);
  }
  merged.lir.usesThreads = job.usesThreads;
  if (const Definition* block = merged.definitions.find(threadBlockName)) {
    // Stays none if the program does not use the block. It has to be read before the units are
    // cleared.
    merged.lir.mainThreadBlock = merged.units[size_t(block->unit)].symbols[size_t(block->symbol)];
  }
  placeUsedPieces(merged);
  if (job.target.platform == Platform::Web) return linkWebProgram(merged);
  // The image can take the memory of what it has copied.
  merged.units.clear();
  job.units.clear();

  // Back ends name the entry by its function.
  Id<LirFunction> function = merged.lir.functions.add({.symbol = entry});
  // The entry's symbol was created without a row, as useSymbol does for what units define. This
  // ties it to the function that stands for it.
  merged.lir.symbols[entry].row = function.index;
  CodegenUnit unit(merged.lir, job.target);
  unit.module = std::move(merged.object);
  Bytes image = linkPrebuiltModule(unit, function);
  if (job.wantsSymbolMap) job.symbolMap = writeSymbolMap(unit.module, unit.codeOffset);
  job.errors.insert(job.errors.end(), unit.errors.begin(), unit.errors.end());
  return image;
}

}  // namespace rung
