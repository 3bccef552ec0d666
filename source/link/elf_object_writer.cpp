/*
 * Turns a compiled module into a relocatable ELF object file, so that another linker can finish
 * the program. writeElfObject copies the module's code, read-only data and data into an ElfObject,
 * then builds the symbol table: first the symbols local to the file, then exports and names to be
 * found elsewhere. symbolIndex maps the program's symbols to entries of that table, so it has to
 * be filled before addRelocations translates the module's relocations through it. writeFile lays
 * out the result last, when the sizes of the contents are settled. Problems are added to
 * writer.errors, and bytes are returned all the same.
 */
#include "link/elf_object_writer.h"

#include <array>
#include <optional>

#include "lir/symbol_names.h"
#include "support/arithmetic.h"
#include "support/text.h"

namespace rung {
namespace {

// The prefixes keep local names apart from the plain names of exports and externals. An external
// `puts` gives an undefined symbol `puts` and a local one `slot.puts`.
constexpr std::string_view localPrefix = "local.";
constexpr std::string_view slotPrefix = "slot.";
// In the order of the module's sections; index 1, the read-only data, is named as data that holds
// addresses, because the loader may have to write those before it protects the pages.
constexpr std::array<std::string_view, 4> sectionNames{".text", ".data.rel.ro", ".data", ".bss"};

// Symbol types and bindings, as they stand in one byte.
enum ElfSymbolInfo : uint8_t {
  // The upper four bits hold the binding and the lower four the type: 0x12 is binding 1 (global)
  // with type 2 (function).
  LocalObject = 1,
  LocalFunction = 2,
  LocalSection = 3,
  GlobalUntyped = 0x10,
  GlobalFunction = 0x12,
};

constexpr uint32_t infoLinkFlag = 0x40;  // `info` names the section that the relocations concern

// The type is the machine's own ELF number, and the addend counts from the start of the field, as
// ELF wants it.
struct ElfRelocationType {
  int64_t type = 0;
  int64_t addend = 0;
};

/// Loads and stores of AArch64 scale their offset by the size of the access.
int64_t arm64AccessType(uint32_t instruction) {
  constexpr int64_t bySize[] = {278, 284, 285, 286};
  // The top two bits give the size of the access. For 0xf9400211, a 64-bit load, they are 3, which
  // selects 286.
  uint32_t size = instruction >> 30;
  bool isVector = (instruction >> 26 & 1) != 0;
  // 128-bit vector accesses carry size 0 like bytes and differ from them only by bit 23. Without
  // this test they would get the type for bytes, whose offset is not scaled.
  bool is128Bits = isVector && size == 0 && (instruction >> 23 & 1) != 0;
  return is128Bits ? 299 : bySize[size];
}

// Gives no value when the machine has no type for this kind of reference; the caller turns that
// into an error.
std::optional<ElfRelocationType> relocationType(const ElfObjectWriter& writer, const Bytes& section,
                                                const ObjectRelocation& relocation) {
  const ElfMachine& machine = writer.machine();
  int64_t addend = relocation.addend;
  // Captures the addend by reference, so a change made in a case below reaches the result.
  auto typed = [&](int64_t type) -> std::optional<ElfRelocationType> {
    if (type == 0) return std::nullopt;
    return ElfRelocationType{type, addend};
  };
  using enum RelocationKind;
  switch (relocation.kind) {
    // The module counts from the end of the 4-byte field and ELF from its start, so an addend of 0
    // becomes -4.
    case PcRelative32: addend -= 4; return typed(machine.relative32Type);  // from the field's end
    case Absolute64: return typed(machine.absolute64Type);
    case Absolute32: return typed(machine.absolute32Type);
    case Arm64Branch26: return typed(283);
    case Arm64Page21: return typed(275);
    case Arm64AddLow12: return typed(277);
    case Arm64Load64Low12: return typed(286);
    // One kind covers accesses of all sizes, so the instruction at the place decides; it must
    // already stand in the section.
    case Arm64AccessLow12: return typed(arm64AccessType(readU32(section, relocation.offset)));
    case Arm64Immediate19: return typed(280);
    case Arm64Immediate14: return typed(279);
    case Arm64Adr21: return typed(274);
    default: return std::nullopt;
  }
}

/// The file under construction. Sections are numbered as in the object module; in the file each has
/// one more.
struct ElfObject {
  ElfObjectWriter& writer;
  std::array<Bytes, 3> sections{};
  std::array<Bytes, 3> relocations{};
  Bytes symbols{};
  // Begins with a zero byte, so that offset 0 is the empty name that addSymbol gives to nameless
  // symbols.
  Bytes strings{0};
  int64_t symbolCount = 0;
  std::vector<int64_t> symbolIndex{};  // by symbol of the program; -1: none

  int64_t addString(std::string_view text) {
    int64_t offset = int64_t(strings.size());
    appendCString(strings, text);
    return offset;
  }

  // Returns the index of the new entry, which is what relocations store. Callers must add all
  // local symbols before the first global one.
  int64_t addSymbol(std::string_view name, int64_t value, uint8_t info, int64_t section) {
    int64_t nameOffset = name.empty() ? 0 : addString(name);
    appendElfSymbol(symbols, writer.width(), nameOffset, info, section, value);
    return symbolCount++;
  }

  /// With wide records the place itself becomes 0, where it holds data; narrow ones keep the addend
  /// there.
  void addRelocation(size_t section, int64_t offset, int64_t symbol, ElfRelocationType type) {
    appendElfRelocation(relocations[section], writer.width(), offset, symbol, type.type,
                        type.addend);
    // Narrow records have no room for an addend, so the linker reads it from the field itself.
    if (!writer.width().is64()) {
      patchLittleEndian(sections[section], offset, type.addend, 4);
    } else if (writer.architecture != Architecture::Arm64) {
      // On x64 type 1 is the 8-byte address, and the other types used here fill 4 bytes. Arm64 is
      // left out because its fields are bits inside instructions, which zeros would destroy.
      patchLittleEndian(sections[section], offset, 0, type.type == 1 ? 8 : 4);
    }
  }
};

/// The symbols that only this file sees come first.
void addLocalSymbols(ElfObject& object, const std::vector<ImageExport>& exports) {
  const LowIrModule& lir = object.writer.lir;
  // ELF reserves entry 0 for an empty symbol; real symbols therefore start at 1.
  object.addSymbol({}, 0, 0, 0);
  for (int64_t section = 1; section <= 4; section++) {
    object.addSymbol({}, 0, LocalSection, section);
  }
  // Exports are left out here because they get a global entry later.
  Set<Id<LirSymbol>> exported;
  for (const ImageExport& entry : exports) exported.add(entry.symbol);
  for (Id<LirSymbol> id : lir.symbols.ids()) {
    const LirSymbol& symbol = lir.symbols[id];
    const ObjectSymbol& place = object.writer.module.symbols[size_t(id.index)];
    bool isDefined = symbol.kind == LirSymbolKind::Function || symbol.kind == LirSymbolKind::Global;
    // A symbol skipped here keeps -1 unless a later step gives it an entry.
    if (!isDefined || exported.contains(id) || place.section == SectionKind::Undefined) continue;
    object.symbolIndex[size_t(id.index)] =
        object.addSymbol(joinTexts(localPrefix, symbol.name), place.offset,
                         symbol.kind == LirSymbolKind::Function ? LocalFunction : LocalObject,
                         int64_t(place.section) + 1);
  }
}

/// Each external has a slot in the data that holds its address.
std::vector<int64_t> addImportSlots(ElfObject& object) {
  Bytes& data = object.sections[size_t(SectionKind::Data)];
  int64_t word = object.writer.width().wordSize();
  // Slots go behind the existing data, so offsets into that data stay valid. With 8-byte words, 13
  // bytes of data put the first slot at 16.
  data.resize(size_t(alignUp(int64_t(data.size()), word)));
  std::vector<int64_t> offsets;
  for (const LirExternal& external : object.writer.lir.externals) {
    offsets.push_back(int64_t(data.size()));
    data.resize(data.size() + size_t(word));
    // The external's symbol is mapped to its slot, not to the function or variable itself: code
    // that refers to an import expects the place where its address is kept.
    object.symbolIndex[size_t(external.symbol.index)] =
        object.addSymbol(joinTexts(slotPrefix, external.name), offsets.back(), LocalObject,
                         int64_t(SectionKind::Data) + 1);
  }
  return offsets;
}

void addRelocations(ElfObject& object) {
  ElfObjectWriter& writer = object.writer;
  for (const ObjectRelocation& relocation : writer.module.relocations) {
    size_t section = size_t(relocation.section);
    int64_t symbol = object.symbolIndex[size_t(relocation.target.index)];
    std::string_view name = writer.lir.symbols[relocation.target].name;
    // No step has given this symbol an entry. The loop goes on, so one run reports every such
    // reference.
    if (symbol < 0) {
      writer.errors.push_back(joinTexts("undefined symbol ", name));
      continue;
    }
    std::optional<ElfRelocationType> type =
        relocationType(writer, object.sections[section], relocation);
    if (!type) {
      writer.errors.push_back(joinTexts("an object file cannot refer to ", name, " in this way"));
    }
    object.addRelocation(section, relocation.offset, symbol, type.value_or(ElfRelocationType{}));
  }
}

Bytes writeFile(const ElfObject& object, int64_t firstGlobal) {
  ElfWidth width = object.writer.width();
  // Room for the file header, which is filled in at the end, when the position of the section
  // headers is known.
  Bytes file(size_t(width.fileHeaderSize()));
  auto place = [&](const Bytes& bytes) {
    file.resize(size_t(alignUp(int64_t(file.size()), 16)));
    int64_t offset = int64_t(file.size());
    file.insert(file.end(), bytes.begin(), bytes.end());
    return offset;
  };

  // The order of the entries fixes their numbers, which are written out as constants below: 0 is
  // the empty header, 1 to 4 the contents, 5 to 7 the relocations, 8 the symbols, 9 their names,
  // 10 the section names. A header inserted in between would shift them.
  std::vector<ElfSection> headers{{.alignment = 0}};
  for (size_t i = 0; i < object.sections.size(); i++) {
    uint32_t flags = ElfSectionAlloc | (i == 0 ? ElfSectionExecute : ElfSectionWrite);
    headers.push_back({.name = sectionNames[i],
                       .type = ElfSectionType::Program,
                       .flags = flags,
                       .offset = place(object.sections[i]),
                       .size = int64_t(object.sections[i].size()),
                       .alignment = 16});
  }
  // Zero-filled data takes no bytes in the file; only its size is recorded.
  headers.push_back({.name = sectionNames[3],
                     .type = ElfSectionType::ZeroFilled,
                     .flags = ElfSectionAlloc | ElfSectionWrite,
                     .offset = headers.back().offset,
                     .size = object.writer.module.zeroInitSize,
                     .alignment = 16});
  std::array<std::string, 3> relocationNames;
  for (size_t i = 0; i < object.relocations.size(); i++) {
    relocationNames[i] = joinTexts(width.is64() ? ".rela" : ".rel", sectionNames[i]);
    headers.push_back(
        {.name = relocationNames[i],
         .type = width.is64() ? ElfSectionType::RelocationsWithAddend : ElfSectionType::Relocations,
         .flags = infoLinkFlag,
         .offset = place(object.relocations[i]),
         .size = int64_t(object.relocations[i].size()),
         .link = 8,
         .info = uint32_t(i + 1),
         .alignment = 8,
         .entrySize = width.relocationSize()});
  }
  // For a symbol table, `info` is the index of the first symbol that is not local, and `link`
  // names the section with its strings.
  headers.push_back({.name = ".symtab",
                     .type = ElfSectionType::SymbolTable,
                     .offset = place(object.symbols),
                     .size = int64_t(object.symbols.size()),
                     .link = 9,
                     .info = uint32_t(firstGlobal),
                     .alignment = 8,
                     .entrySize = width.symbolSize()});
  headers.push_back({.name = ".strtab",
                     .type = ElfSectionType::Strings,
                     .offset = place(object.strings),
                     .size = int64_t(object.strings.size())});
  headers.push_back({.name = ".shstrtab", .type = ElfSectionType::Strings});
  // An empty section of this name without the execute flag tells the linker that the code needs no
  // executable stack.
  headers.push_back({.name = ".note.GNU-stack", .type = ElfSectionType::Program});

  Bytes names{0};
  std::vector<int64_t> nameOffsets{0};
  // Runs after the last header has been added, since this table also holds its own name and that
  // of the stack note.
  for (size_t i = 1; i < headers.size(); i++) {
    nameOffsets.push_back(int64_t(names.size()));
    appendCString(names, headers[i].name);
  }
  headers[10].offset = headers[11].offset = place(names);
  headers[10].size = int64_t(names.size());
  file.resize(size_t(alignUp(int64_t(file.size()), 8)));
  int64_t headerOffset = int64_t(file.size());
  for (size_t i = 0; i < headers.size(); i++) {
    appendElfSectionHeader(file, width, headers[i], nameOffsets[i]);
  }

  bool is64 = width.is64();
  const uint8_t identity[] = {0x7f, 'E', 'L', 'F', uint8_t(is64 ? 2 : 1), 1, 1};
  std::copy(std::begin(identity), std::end(identity), file.begin());
  patchLittleEndian(file, 16, 1, 2);  // relocatable
  patchLittleEndian(file, 18, object.writer.machine().number, 2);
  patchLittleEndian(file, 20, 1, 4);
  // Positions in the file header differ by width because its address fields are 8 or 4 bytes wide.
  patchLittleEndian(file, is64 ? 40 : 32, headerOffset, width.wordSize());
  int64_t sizes = is64 ? 52 : 40;
  patchLittleEndian(file, sizes, width.fileHeaderSize(), 2);
  patchLittleEndian(file, sizes + 6, width.sectionHeaderSize(), 2);
  patchLittleEndian(file, sizes + 8, int64_t(headers.size()), 2);
  patchLittleEndian(file, sizes + 10, 10, 2);  // the names of the sections
  return file;
}

}  // namespace

Bytes writeElfObject(ElfObjectWriter& writer, const std::vector<ImageExport>& exports) {
  const LowIrModule& lir = writer.lir;
  const ObjectModule& module = writer.module;
  ElfObject object{writer};
  // These are copies, so the slots and patched fields leave the module unchanged.
  object.sections = {module.code, module.readOnlyData, module.data};
  object.symbolIndex.assign(module.symbols.size(), -1);

  addLocalSymbols(object, exports);
  std::vector<int64_t> slots = addImportSlots(object);
  // Must be read after the slots, whose symbols are local, and before the first export.
  int64_t firstGlobal = object.symbolCount;
  // Each export is written as a function in the code section, so its offset has to be one into the
  // code.
  for (const ImageExport& entry : exports) {
    object.symbolIndex[size_t(entry.symbol.index)] =
        object.addSymbol(entry.name, module.symbols[size_t(entry.symbol.index)].offset,
                         GlobalFunction, int64_t(SectionKind::Code) + 1);
  }
  std::vector<int64_t> externals;
  // Section 0 marks a symbol as undefined, to be found by the linker. The list runs parallel to
  // `slots`.
  for (const LirExternal& external : lir.externals) {
    externals.push_back(object.addSymbol(external.name, 0, GlobalUntyped, 0));
  }
  // Library names that still lack an entry become undefined symbols under their C name. The name
  // must be at least as long as the prefix, or substr throws.
  for (Id<LirSymbol> id : lir.symbols.ids()) {
    int64_t& index = object.symbolIndex[size_t(id.index)];
    if (lir.symbols[id].kind == LirSymbolKind::Library && index < 0) {
      std::string_view name = lir.symbols[id].name.view().substr(cNamePrefix.size());
      index = object.addSymbol(name, 0, GlobalUntyped, 0);
    }
  }

  addRelocations(object);
  const ElfMachine& machine = writer.machine();
  int64_t slotType = writer.width().is64() ? machine.absolute64Type : machine.absolute32Type;
  // Has the linker put the address of each external into its slot.
  for (size_t i = 0; i < slots.size(); i++) {
    object.addRelocation(size_t(SectionKind::Data), slots[i], externals[i], {slotType, 0});
  }
  return writeFile(object, firstGlobal);
}

}  // namespace rung
