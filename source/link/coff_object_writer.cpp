/*
 * Turns a finished module into the bytes of a COFF object, so that another linker can take in the
 * program as a library. writeCoffLibraryObject copies the parts of the module into sections, has
 * addSymbols number the symbols that exports or relocations need, and then moves the relocations
 * over, with each addend written into the copied bytes. writeCoffObject lays the result out as a
 * file. Long names gather in one table of the object on the way, which is why that table goes out
 * last.
 */
#include "link/coff_object_writer.h"

#include <algorithm>
#include <optional>

#include "lir/symbol_names.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view localPrefix = "local.";
constexpr std::string_view neededLibraries = "/DEFAULTLIB:kernel32.lib ";
constexpr uint32_t alignedTo16 = 0x500000;

/// Short names stand in the record, longer ones in the table.
template <typename Record>
void storeName(CoffObject& object, std::string_view name, Record& record) {
  // A name that fills the field exactly has no zero behind it.
  if (name.size() <= sizeof(record.name)) {
    std::ranges::copy(name, record.name);
    return;
  }
  // The table begins with its own size in four bytes, so the first long name gets place 4.
  auto place = uint32_t(object.names.size());
  appendCString(object.names, name);
  // In a symbol the first four bytes stay zero, which tells a place in the table from a short
  // name. A section says it in text: "/4" for the name at 4.
  if constexpr (std::is_same_v<Record, CoffSymbol>) {
    std::memcpy(record.name + 4, &place, sizeof(place));
  } else {
    std::ranges::copy(joinTexts('/', place), record.name);
  }
}

/// How a linker of Windows computes a field.
struct CoffFieldType {
  uint16_t type = 0;
  int size = 4;  // in bytes; 0 for a part of an instruction
};

// The numbers differ by machine: PcRelative32 is 20 for X86, 4 for X64 and 17 for Arm64. Without a
// value the format cannot express the kind, and writeCoffLibraryObject reports it.
std::optional<CoffFieldType> fieldType(Architecture architecture, RelocationKind kind) {
  using enum RelocationKind;
  bool isNarrow = architecture == Architecture::X86;
  if (architecture != Architecture::Arm64) {
    switch (kind) {
      case PcRelative32: return CoffFieldType{uint16_t(isNarrow ? 20 : 4)};
      case Absolute64: return CoffFieldType{1, 8};
      case ImageRelative32: return CoffFieldType{uint16_t(isNarrow ? 7 : 3)};
      case Absolute32: return CoffFieldType{uint16_t(isNarrow ? 6 : 2)};
      default: return std::nullopt;
    }
  }
  switch (kind) {
    case PcRelative32: return CoffFieldType{17};
    case Absolute64: return CoffFieldType{14, 8};
    case ImageRelative32: return CoffFieldType{2};
    case Absolute32: return CoffFieldType{1};
    case Arm64Branch26: return CoffFieldType{3, 0};
    case Arm64Page21: return CoffFieldType{4, 0};
    case Arm64AddLow12: return CoffFieldType{6, 0};
    case Arm64Load64Low12:
    case Arm64AccessLow12: return CoffFieldType{7, 0};
    case Arm64Immediate19: return CoffFieldType{15, 0};
    case Arm64Immediate14: return CoffFieldType{16, 0};
    case Arm64Adr21: return CoffFieldType{5, 0};
    case GotRelative32:
    case Arm64TableLoad:
    case WasmFunction:
    case WasmType:
    case WasmAddress64:
    case WasmAddress32: return std::nullopt;
  }
  failCheck("unknown kind of relocation");
}

/// The addend has no place but the field itself. False when it does not fit.
bool storeAddend(Bytes& bytes, const ObjectRelocation& relocation, CoffFieldType field) {
  int64_t addend = relocation.addend;
  if (field.size > 0) {
    patchLittleEndian(bytes, relocation.offset, addend, field.size);
    return true;
  }
  // An instruction that takes a page takes the addend in bytes.
  bool isPage = relocation.kind == RelocationKind::Arm64Page21;
  // As Arm64Adr21 the 21 bits hold the addend itself: 0x1234 is stored as 0x1234, not as page 1.
  // They reach from -0x100000 to 0xfffff, hence the test below.
  RelocationKind kind = isPage ? RelocationKind::Arm64Adr21 : relocation.kind;
  return patchArm64Instruction(bytes, relocation.offset, kind, addend, 0) &&
         (!isPage || (addend >= -0x100000 && addend < 0x100000));
}

/// The symbols of the program, by their number there; -1: none. Linkers want a definition of all
/// that stand there, so what nothing refers to is left out.
std::vector<int64_t> addSymbols(CoffObject& object, const LowIrModule& lir,
                                const ObjectModule& module,
                                const std::vector<ImageExport>& exports) {
  // -1 stays for symbols that nothing needs and for those without a place. A relocation to one of
  // the latter ends as an "undefined symbol" error.
  std::vector<int64_t> indexes(size_t(lir.symbols.size()), -1);
  Set<Id<LirSymbol>> needed;
  for (const ImageExport& entry : exports) needed.add(entry.symbol);
  for (const ObjectRelocation& relocation : module.relocations) needed.add(relocation.target);
  for (Id<LirSymbol> id : lir.symbols.ids()) {
    if (!needed.contains(id)) continue;
    const LirSymbol& symbol = lir.symbols[id];
    int64_t& index = indexes[size_t(id.index)];
    if (symbol.kind == LirSymbolKind::External) {
      index = object.addSymbol(lir.externals[Id<LirExternal>{symbol.row}].linkName, {});
    } else if (symbol.kind == LirSymbolKind::Library) {
      // The prefix is cut off by its length without a test, so symbols of this kind have to start
      // with it.
      index = object.addSymbol(symbol.name.view().substr(cNamePrefix.size()), {});
    } else if (const ObjectSymbol& place = module.symbols[size_t(id.index)];
               place.section != SectionKind::Undefined) {
      bool isFunction = symbol.kind == LirSymbolKind::Function;
      // COFF counts sections from 1, so the kind with the value 0 becomes section 1.
      CoffSymbol row{.value = uint32_t(place.offset),
                     .section = int16_t(int(place.section) + 1),
                     .type = isFunction ? coffFunctionType : uint16_t(0),
                     .storage = CoffStorage::Static};
      auto entry = std::ranges::find(exports, id, &ImageExport::symbol);
      if (entry == exports.end()) {
        // The number keeps these names apart within the object, and Static keeps them from
        // clashing with those of other objects.
        index = object.addSymbol(joinTexts(localPrefix, id.index), row);
      } else {
        row.storage = CoffStorage::External;
        index = object.addSymbol(coffName(object.architecture, entry->name), row);
      }
    }
  }
  return indexes;
}

}  // namespace

std::string coffName(Architecture architecture, std::string_view name) {
  return joinTexts(architecture == Architecture::X86 ? x86NamePrefix : "", name);
}

uint32_t CoffObject::addSymbol(std::string_view name, CoffSymbol symbol) {
  storeName(*this, name, symbol);
  appendRecord(symbols, symbol);
  // Counts records from 0: the third one added gets 2. Relocations hold this number, so records
  // may only be appended.
  return uint32_t(symbols.size() / sizeof(CoffSymbol) - 1);
}

Bytes writeCoffObject(CoffObject& object) {
  size_t sectionCount = object.sections.size();
  // The headers stay zero at first. Each one is written once the offsets of its section are known.
  Bytes file(sizeof(CoffFileHeader) + sectionCount * sizeof(CoffSectionHeader));
  for (size_t i = 0; i < sectionCount; i++) {
    const CoffObjectSection& section = object.sections[i];
    CoffSectionHeader header{.characteristics = section.flags};
    storeName(object, section.name, header);
    header.rawDataSize = uint32_t(section.size < 0 ? section.contents.size() : section.size);
    if (!section.contents.empty()) header.rawData = uint32_t(file.size());
    file.insert(file.end(), section.contents.begin(), section.contents.end());
    size_t count = section.relocations.size();
    if (count > 0) header.relocations = uint32_t(file.size());
    // From manyRelocations on, the field stays at that number, a flag is set, and an extra first
    // record holds the true count, itself included: 70001 for 70000 relocations. Exactly
    // manyRelocations needs this too, as readers take that number together with the flag as the
    // sign.
    header.relocationCount = uint16_t(std::min<size_t>(count, manyRelocations));
    if (count >= manyRelocations) {
      header.characteristics |= CoffMoreRelocations;
      appendRecord(file, CoffRelocation{.offset = uint32_t(count + 1)});
    }
    for (const CoffRelocation& relocation : section.relocations) appendRecord(file, relocation);
    writeRecord(file, sizeof(CoffFileHeader) + i * sizeof(CoffSectionHeader), header);
  }
  writeRecord(file, 0,
              CoffFileHeader{.machine = coffMachines[object.architecture],
                             .sectionCount = uint16_t(sectionCount),
                             .symbolTable = uint32_t(file.size()),
                             .symbolCount = uint32_t(object.symbols.size() / sizeof(CoffSymbol))});
  // The names have to follow the symbols directly, because readers compute their place from the
  // end of the symbols. Their size counts its own four bytes and is final only now that the names
  // of the sections are in.
  file.insert(file.end(), object.symbols.begin(), object.symbols.end());
  patchU32(object.names, 0, uint32_t(object.names.size()));
  file.insert(file.end(), object.names.begin(), object.names.end());
  return file;
}

Bytes writeCoffLibraryObject(const LowIrModule& lir, const ObjectModule& module,
                             Architecture architecture, const std::vector<ImageExport>& exports,
                             std::vector<std::string>& errors) {
  constexpr uint32_t data = CoffInitializedData | CoffReadable | alignedTo16;
  // The linker of MinGW looks at the first one only, and complains about what it does not know.
  constexpr uint32_t directive = CoffInformation | CoffLeftOut | 0x100000;
  CoffObject object{.architecture = architecture};
  // The contents are copies, which storeAddend may patch while the module stays as it is. The
  // first four sections have to stand in the order of SectionKind: addSymbols and the loop below
  // turn a kind straight into a position here.
  object.sections = {
      {".text", CoffCode | CoffExecutable | CoffReadable | alignedTo16, module.code},
      {".rdata", data, module.readOnlyData},
      {".data", data | CoffWritable, module.data},
      {".bss",
       CoffUninitializedData | CoffReadable | CoffWritable | alignedTo16,
       {},
       module.zeroInitSize},
      {".drectve", directive},
      {".drectve", directive, Bytes(neededLibraries.begin(), neededLibraries.end())}};
  if (architecture == Architecture::X86) {  // its exception handlers are known, for there are none
    object.addSymbol("@feat.00",
                     {.value = 1, .section = coffAbsolute, .storage = CoffStorage::Static});
  }
  std::vector<int64_t> indexes = addSymbols(object, lir, module, exports);

  // What cannot be written adds an error and is left out, and the loop goes on to find the others.
  // The object is returned even then, so the caller has to look at the errors.
  for (const ObjectRelocation& relocation : module.relocations) {
    CoffObjectSection& section = object.sections[size_t(relocation.section)];
    std::string_view name = lir.symbols[relocation.target].name;
    int64_t symbol = indexes[size_t(relocation.target.index)];
    std::optional<CoffFieldType> field = fieldType(architecture, relocation.kind);
    if (symbol < 0) {
      errors.push_back(joinTexts("undefined symbol ", name));
    } else if (!field || !storeAddend(section.contents, relocation, *field)) {
      errors.push_back(joinTexts("an object file cannot refer to ", name, " in this way"));
    } else {
      section.relocations.push_back({uint32_t(relocation.offset), uint32_t(symbol), field->type});
    }
  }
  return writeCoffObject(object);
}

}  // namespace rung
