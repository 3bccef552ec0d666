#include "link/elf_libraries.h"

#include <algorithm>
#include <array>
#include <bit>

#include "link/elf_reader.h"
#include "link/static_libraries.h"
#include "lir/low_ir_builder.h"
#include "support/text.h"

// How code reaches what another file defines depends on the flags of its compiler:
//
// - Calls go to the function, or to a stub that jumps through the slot of an import.
// - Code for any address (-fPIC) reads addresses from a table. An import needs no entry there: its
//   slot holds what the code wants.
// - Other code has the address built in. An imported function then has the address of its stub, for
//   everybody, so that comparisons hold. A variable is copied into the program, and the loader
//   makes its library use the copy.

namespace rung {
namespace {

constexpr uint32_t groupType = 17;
constexpr uint32_t firstConstructorType = 14;  // of three: before the program, behind it, earlier
constexpr uint32_t lastConstructorType = 16;
constexpr uint32_t sectionNumbersType = 18;
constexpr uint64_t threadLocalFlag = 0x400;
constexpr uint64_t maximumAlignment = 0x10000;
constexpr int64_t maximumSize = int64_t(1) << 31;
constexpr int64_t maximumAddend = int64_t(1) << 47;

// Section numbers of symbols that have no section.
constexpr uint32_t undefinedSection = 0;
constexpr uint32_t firstSpecialSection = 0xff00;
constexpr uint32_t absoluteSection = 0xfff1;
constexpr uint32_t commonSection = 0xfff2;
constexpr uint32_t numberElsewhere = 0xffff;
constexpr uint32_t invalidSection = 0xffffffff;

/// Sections for stack traces and for tools, which programs do without.
constexpr std::string_view droppedPrefixes[] = {".eh_frame", ".gcc_except_table", ".note",
                                                ".sframe"};
constexpr std::string_view threadLocalProblem = " is thread-local data";
constexpr std::string_view exceptionReferences = ".DW.ref.";  // only `.eh_frame` needs them
constexpr std::string_view constructorSections[] = {".ctors", ".dtors", ".init", ".fini"};

enum class FieldUse : uint8_t {
  Address = 1,  // of the symbol itself
  Call = 2,
  Entry = 4,  // the place that holds the address
  Table = 8,  // where those places begin; the symbol does not matter
};

struct FieldType {
  uint32_t type = 0;
  RelocationKind kind{};
  FieldUse use{};
  int size = 4;
};

using enum RelocationKind;

constexpr FieldType x64Fields[] = {
    {1, Absolute64, FieldUse::Address, 8}, {2, PcRelative32, FieldUse::Address},
    {4, PcRelative32, FieldUse::Call},     {9, PcRelative32, FieldUse::Entry},
    {10, Absolute32, FieldUse::Address},   {11, Absolute32, FieldUse::Address},
    {41, PcRelative32, FieldUse::Entry},   {42, PcRelative32, FieldUse::Entry}};
constexpr FieldType x86Fields[] = {
    {1, Absolute32, FieldUse::Address},    {2, PcRelative32, FieldUse::Address},
    {3, GotRelative32, FieldUse::Entry},   {4, PcRelative32, FieldUse::Call},
    {9, GotRelative32, FieldUse::Address}, {10, PcRelative32, FieldUse::Table},
    {43, GotRelative32, FieldUse::Entry}};
constexpr FieldType arm64Fields[] = {
    {257, Absolute64, FieldUse::Address, 8},    {258, Absolute32, FieldUse::Address},
    {261, PcRelative32, FieldUse::Address},     {273, Arm64Immediate19, FieldUse::Address},
    {274, Arm64Adr21, FieldUse::Address},       {275, Arm64Page21, FieldUse::Address},
    {276, Arm64Page21, FieldUse::Address},      {277, Arm64AddLow12, FieldUse::Address},
    {278, Arm64AccessLow12, FieldUse::Address}, {279, Arm64Immediate14, FieldUse::Address},
    {280, Arm64Immediate19, FieldUse::Address}, {282, Arm64Branch26, FieldUse::Call},
    {283, Arm64Branch26, FieldUse::Call},       {284, Arm64AccessLow12, FieldUse::Address},
    {285, Arm64AccessLow12, FieldUse::Address}, {286, Arm64AccessLow12, FieldUse::Address},
    {299, Arm64AccessLow12, FieldUse::Address}, {311, Arm64Page21, FieldUse::Entry},
    {312, Arm64Load64Low12, FieldUse::Entry},   {314, PcRelative32, FieldUse::Call}};

std::span<const FieldType> fieldTypes(Architecture architecture) {
  if (architecture == Architecture::X64) return x64Fields;
  return architecture == Architecture::X86 ? std::span<const FieldType>(x86Fields) : arm64Fields;
}

const FieldType* fieldType(Architecture architecture, uint32_t type) {
  for (const FieldType& row : fieldTypes(architecture)) {
    if (row.type == type) return &row;
  }
  return nullptr;
}

struct InputRelocation {
  uint64_t offset = 0;
  uint32_t symbol = 0;
  uint32_t type = 0;
  int64_t addend = 0;
};

struct LoadedObject {
  Id<LibraryMember> member{};
  ElfInput file{};
  std::span<const uint8_t> symbolSectionNumbers{};
  const ElfInputSection* symbols = nullptr;
  std::string_view strings{};
  std::vector<ObjectSymbol> places{};    // by section; undefined: not linked
  std::vector<Id<LibraryName>> names{};  // by symbol, of those that other members see
};

/// Where a name leads.
struct NameTarget {
  uint8_t uses = 0;         // a set of `FieldUse`
  ObjectSymbol place{};     // also of a stub or a copy
  Id<LirSymbol> import{};   // the external, if the system has the name
  bool isVariable = false;  // of an import
  bool isResolved = false;
};

struct ElfLinker {
  CodegenUnit& unit;
  bool isSharedObject = false;
  StaticLibraries libraries{};
  Table<LoadedObject> objects{};
  Map<Id<LibraryMember>, Id<LoadedObject>> objectOf{};
  Set<std::string_view> groups{};  // of which a copy has been taken
  Column<LibraryName, NameTarget> targets{};
  Map<std::pair<SectionKind, int64_t>, int64_t> tableEntries{};  // by what they point to

  Architecture architecture() const { return unit.target.architecture; }
  ElfWidth width() const { return elfMachines[architecture()].width; }
};

/// Larger numbers come from damaged files.
bool isAddend(int64_t number) { return number < maximumAddend && number > -maximumAddend; }

bool isLinked(const ObjectSymbol& place) { return place.section != SectionKind::Undefined; }

// --- Objects ---

bool isObject(std::span<const uint8_t> member, Architecture architecture) {
  return isElfFile(member, ElfFileType::Object, elfMachines[architecture]);
}

std::vector<std::string_view> definedNames(std::span<const uint8_t> member) {
  ElfInput file;
  ElfWidth width{readRecord<uint8_t>(member, 4) == 2 ? 64 : 32};
  const ElfInputSection* symbols = nullptr;
  if (readElfSections(member, width, file)) symbols = file.find(ElfSectionType::SymbolTable);
  if (symbols == nullptr || symbols->link >= file.sections.size()) return {};
  std::string_view strings = textOf(file.sections[symbols->link].bytes);
  std::vector<std::string_view> names;
  for (int64_t i = 1; i < file.symbolCount(*symbols); i++) {
    ElfInputSymbol symbol = file.symbolAt(*symbols, i);
    bool isDefined = symbol.binding() != 0 && symbol.section != undefinedSection;
    if (isDefined) names.push_back(elfText(strings, symbol.name));
  }
  return names;
}

/// The section of a symbol, or one of the special numbers.
uint32_t sectionOf(const LoadedObject& object, const ElfInputSymbol& symbol, int64_t index) {
  uint32_t section = symbol.section;
  if (section == numberElsewhere) {
    section = readRecord<uint32_t>(object.symbolSectionNumbers, size_t(index) * 4);
  } else if (section >= firstSpecialSection) {
    return section == absoluteSection || section == commonSection ? section : invalidSection;
  }
  return section < object.file.sections.size() ? section : invalidSection;
}

bool isRelocationTable(const ElfInputSection& section) {
  return section.type == uint32_t(ElfSectionType::Relocations) ||
         section.type == uint32_t(ElfSectionType::RelocationsWithAddend);
}

/// Calls `visit` for every relocation of the table. False when one reaches out of its section.
template <typename Visit>
bool visitRelocations(const LoadedObject& object, const ElfInputSection& table, Visit visit) {
  std::span<const uint8_t> target = object.file.sections[table.info].bytes;
  bool hasAddend = table.type == uint32_t(ElfSectionType::RelocationsWithAddend);
  bool is64 = object.file.width.is64();
  size_t size = (is64 ? 16 : 8) + (hasAddend ? (is64 ? 8 : 4) : 0);
  for (size_t at = 0; at + size <= table.bytes.size(); at += size) {
    InputRelocation row;
    if (is64) {
      row.offset = readRecord<uint64_t>(table.bytes, at);
      row.type = readRecord<uint32_t>(table.bytes, at + 8);
      row.symbol = readRecord<uint32_t>(table.bytes, at + 12);
    } else {
      row.offset = readRecord<uint32_t>(table.bytes, at);
      row.type = readRecord<uint8_t>(table.bytes, at + 4);
      row.symbol = readRecord<uint32_t>(table.bytes, at + 4) >> 8;
    }
    if (row.offset >= target.size()) return false;
    if (hasAddend) {
      row.addend = is64 ? readRecord<int64_t>(table.bytes, at + 16)
                        : readRecord<int32_t>(table.bytes, at + 8);
    } else if (!is64) {
      row.addend = readRecord<int32_t>(target, row.offset);
    }
    if (!visit(row)) return false;
  }
  return true;
}

// --- Loading ---

/// The text of a symbol; sections name themselves.
std::string_view symbolText(const LoadedObject& object, int64_t index) {
  ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, index);
  uint32_t section = sectionOf(object, symbol, index);
  bool isSection = symbol.type() == ElfSymbolType::Section && section < object.file.sections.size();
  return isSection ? object.file.nameOf(object.file.sections[section])
                   : elfText(object.strings, symbol.name);
}

/// The function or variable that stands there, for messages.
std::string_view textAt(const LoadedObject& object, uint32_t section, int64_t offset) {
  for (int64_t i = 1; i < object.file.symbolCount(*object.symbols); i++) {
    ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, i);
    bool isNamed = symbol.type() != ElfSymbolType::Section && symbol.name != 0;
    if (isNamed && symbol.value == offset && sectionOf(object, symbol, i) == section) {
      return elfText(object.strings, symbol.name);
    }
  }
  return object.file.nameOf(object.file.sections[section]);
}

/// The first function that a list of constructors names.
std::string_view constructorText(const LoadedObject& object, uint32_t list) {
  std::string_view text = object.file.nameOf(object.file.sections[list]);
  for (const ElfInputSection& table : object.file.sections) {
    if (!isRelocationTable(table) || table.info != list) continue;
    visitRelocations(object, table, [&](const InputRelocation& row) {
      ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, row.symbol);
      uint32_t section = sectionOf(object, symbol, row.symbol);
      text = symbol.type() == ElfSymbolType::Section && section < object.file.sections.size()
                 ? textAt(object, section, row.addend)
                 : symbolText(object, row.symbol);
      return false;
    });
  }
  return text;
}

/// Marks the sections of groups that another member has brought already.
std::vector<bool> findRepeatedSections(ElfLinker& linker, const LoadedObject& object) {
  std::vector<bool> isRepeated(object.file.sections.size());
  for (const ElfInputSection& group : object.file.sections) {
    bool sharesCopies = (readRecord<uint32_t>(group.bytes, 0) & 1) != 0;
    if (group.type != groupType || !sharesCopies) continue;
    if (linker.groups.add(symbolText(object, group.info))) continue;
    for (size_t at = 4; at + 4 <= group.bytes.size(); at += 4) {
      auto section = readRecord<uint32_t>(group.bytes, at);
      if (section < isRepeated.size()) isRepeated[section] = true;
    }
  }
  return isRepeated;
}

bool isDropped(std::string_view name) {
  return std::ranges::any_of(droppedPrefixes,
                             [&](std::string_view prefix) { return name.starts_with(prefix); }) ||
         name.find(exceptionReferences) != std::string_view::npos;
}

bool isConstructorList(const ElfInputSection& section, std::string_view name) {
  return (section.type >= firstConstructorType && section.type <= lastConstructorType) ||
         std::ranges::any_of(constructorSections, [&](std::string_view known) {
           return name == known || name.starts_with(joinTexts(known, '.'));
         });
}

/// Chooses what is linked and where it goes. False when the object is damaged.
bool chooseSections(ElfLinker& linker, LoadedObject& object) {
  std::vector<bool> isRepeated = findRepeatedSections(linker, object);
  object.places.resize(object.file.sections.size());
  for (uint32_t i = 1; i < object.places.size(); i++) {
    const ElfInputSection& section = object.file.sections[i];
    std::string_view name = object.file.nameOf(section);
    bool isZeroFilled = section.type == uint32_t(ElfSectionType::ZeroFilled);
    bool isProgram = isZeroFilled || section.type == uint32_t(ElfSectionType::Program);
    if ((section.flags & ElfSectionAlloc) == 0 || isRepeated[i] || isDropped(name)) continue;
    if (section.size > 0 && isConstructorList(section, name)) {
      reportMember(linker.libraries, object.member,
                   joinTexts(" cannot be linked: ", constructorText(object, i),
                             " would have to run before or after the program"));
    } else if (section.size > 0 && (section.flags & threadLocalFlag) != 0) {
      reportMember(linker.libraries, object.member,
                   joinTexts(" cannot be linked: ", textAt(object, i, 0), threadLocalProblem));
    } else if (isProgram) {
      if (section.size >= uint64_t(maximumSize) || section.alignment > maximumAlignment ||
          (section.alignment & (section.alignment - 1)) != 0) {
        return false;
      }
      SectionKind kind = isZeroFilled                               ? SectionKind::ZeroInit
                         : (section.flags & ElfSectionExecute) != 0 ? SectionKind::Code
                         : (section.flags & ElfSectionWrite) != 0   ? SectionKind::Data
                                                                    : SectionKind::ReadOnlyData;
      object.places[i].section = kind;
    }
  }
  return true;
}

/// Which symbols the linked sections refer to, and how. False when the object is damaged.
bool findUses(ElfLinker& linker, LoadedObject& object, std::vector<uint8_t>& uses) {
  for (const ElfInputSection& table : object.file.sections) {
    if (!isRelocationTable(table)) continue;
    if (table.info >= object.places.size()) return false;
    if (!isLinked(object.places[table.info])) continue;
    auto room = int64_t(object.file.sections[table.info].bytes.size());
    bool isWhole = visitRelocations(object, table, [&](const InputRelocation& row) {
      if (row.symbol >= uses.size() || !isAddend(row.addend)) return false;
      const FieldType* type = fieldType(linker.architecture(), row.type);
      if (type != nullptr) {
        uses[row.symbol] |= uint8_t(type->use);
        return int64_t(row.offset) + type->size <= room;
      }
      std::string_view symbol = symbolText(object, row.symbol);
      if (object.file.symbolAt(*object.symbols, row.symbol).type() == ElfSymbolType::ThreadLocal) {
        reportMember(linker.libraries, object.member,
                     joinTexts(" cannot be linked: ", symbol, threadLocalProblem));
      } else if (row.type != 0) {
        reportMember(linker.libraries, object.member,
                     joinTexts(" cannot be linked: it refers to ", symbol,
                               " in a way that is not supported (relocation ", row.type, ')'));
      }
      return true;
    });
    if (!isWhole) return false;
  }
  return true;
}

/// Enters what the object defines and needs. False when it is damaged.
bool enterNames(ElfLinker& linker, Id<LoadedObject> id, const std::vector<uint8_t>& uses) {
  LoadedObject& object = linker.objects[id];
  StaticLibraries& libraries = linker.libraries;
  object.names.resize(uses.size());
  for (int64_t i = 1; i < int64_t(uses.size()); i++) {
    ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, i);
    uint32_t section = sectionOf(object, symbol, i);
    bool hasPlace = section < object.places.size() && isLinked(object.places[section]);
    if (section == invalidSection ||
        (hasPlace && uint64_t(symbol.value) > object.file.sections[section].size)) {
      return false;
    }
    std::string_view text = elfText(object.strings, symbol.name);
    if (symbol.binding() == 0 || text.empty()) continue;
    bool isWeak = symbol.binding() == 2;
    Id<LibraryName> name = nameOf(libraries, text);
    object.names[size_t(i)] = name;
    LibraryDefinition definition{isWeak ? DefinitionStrength::Weak : DefinitionStrength::Strong,
                                 object.member, i};
    if (section == commonSection) {
      if (uint64_t(symbol.size) >= uint64_t(maximumSize) ||
          uint64_t(symbol.value) > maximumAlignment ||
          !std::has_single_bit(uint64_t(symbol.value))) {
        return false;
      }
      definition.strength = DefinitionStrength::Common;
      definition.size = symbol.size;
      definition.alignment = symbol.value;
    }
    if (section == absoluteSection && !isAddend(symbol.value)) return false;
    if (hasPlace || section == commonSection || section == absoluteSection) {
      defineName(libraries, name, definition);
    }
    if (uses[size_t(i)] == 0 || uses[size_t(i)] == uint8_t(FieldUse::Table)) continue;
    useName(libraries, text, object.member, isWeak && section == undefinedSection);
    linker.targets.growTo(libraries.names.size(), {});
    linker.targets[name].uses |= uses[size_t(i)];
  }
  return true;
}

void loadObject(ElfLinker& linker, Id<LibraryMember> member) {
  Id<LoadedObject> id = linker.objects.add({.member = member});
  linker.objectOf.add(member, id);
  LoadedObject& object = linker.objects[id];
  auto load = [&] {
    ElfInput& file = object.file;
    if (!readElfSections(linker.libraries.members[member].bytes, linker.width(), file)) {
      return false;
    }
    object.symbols = file.find(ElfSectionType::SymbolTable);
    if (object.symbols == nullptr || object.symbols->link >= file.sections.size()) return false;
    object.strings = textOf(file.sections[object.symbols->link].bytes);
    if (const ElfInputSection* numbers = file.find(sectionNumbersType)) {
      object.symbolSectionNumbers = numbers->bytes;
    }
    std::vector<uint8_t> uses(size_t(file.symbolCount(*object.symbols)));
    return chooseSections(linker, object) && findUses(linker, object, uses) &&
           enterNames(linker, id, uses);
  };
  if (!load()) reportMember(linker.libraries, member, " is damaged");
}

// --- Placing ---

int64_t alignmentOf(const ElfInputSection& section) {
  return std::max<int64_t>(int64_t(section.alignment), 1);
}

void placeSections(ElfLinker& linker) {
  ObjectModule& module = linker.unit.module;
  std::array<size_t, 3> room{};
  auto visit = [&](auto action) {
    for (LoadedObject& object : linker.objects) {
      for (size_t i = 0; i < object.places.size(); i++) {
        if (isLinked(object.places[i])) action(object.file.sections[i], object.places[i]);
      }
    }
  };
  visit([&](const ElfInputSection& section, const ObjectSymbol& place) {
    if (place.section == SectionKind::ZeroInit) return;
    room[size_t(place.section)] += section.bytes.size() + size_t(alignmentOf(section));
  });
  for (size_t i = 0; i < room.size(); i++) {
    Bytes& bytes = sectionBytes(module, SectionKind(i));
    bytes.reserve(bytes.size() + room[i]);
  }
  visit([&](const ElfInputSection& section, ObjectSymbol& place) {
    int64_t alignment = alignmentOf(section);
    raiseAlignment(module, place.section, alignment);
    if (place.section == SectionKind::ZeroInit) {
      place.offset = reserveAligned(module, int64_t(section.size), alignment);
      return;
    }
    Bytes& bytes = sectionBytes(module, place.section);
    place.offset = padToAlignment(bytes, alignment);
    bytes.insert(bytes.end(), section.bytes.begin(), section.bytes.end());
  });
}

// --- Names ---

/// Functions that C programs get from the static part of the C library: they call another one with
/// zeros behind the arguments that they were given.
struct ForwardedFunction {
  std::string_view name;
  std::string_view target;
  int given = 0;
  int zeros = 0;
};
constexpr ForwardedFunction forwardedFunctions[] = {{"atexit", "__cxa_atexit", 1, 2},
                                                    {"at_quick_exit", "__cxa_at_quick_exit", 1, 1},
                                                    {"pthread_atfork", "__register_atfork", 3, 1},
                                                    {"__stack_chk_fail_local", "__stack_chk_fail"}};

constexpr std::string_view tableName = "_GLOBAL_OFFSET_TABLE_";
constexpr std::string_view libraryHandleName = "__dso_handle";

struct StubWriter {
  ObjectModule& module;
  Id<LirSymbol> import;

  void bytes(std::initializer_list<int> values) {
    for (int value : values) module.code.push_back(uint8_t(value));
  }
  void slot(RelocationKind kind) {
    addRelocation(module, {SectionKind::Code, int64_t(module.code.size()), kind, import});
    appendRecord<uint32_t>(module.code, 0);
  }
  void arm64Word(uint32_t instruction, RelocationKind kind) {
    addRelocation(module, {SectionKind::Code, int64_t(module.code.size()), kind, import});
    appendRecord<uint32_t>(module.code, instruction);
  }
};

void appendX86Call(StubWriter& stub, int given, int zeros) {
  // The caller left the stack 4 bytes below a multiple of 16; the callee wants the same.
  int words = given + zeros;
  int gap = (12 - words * 4) & 15;
  if (gap > 0) stub.bytes({0x83, 0xec, gap});             // sub esp, gap
  for (int i = 0; i < zeros; i++) stub.bytes({0x6a, 0});  // push 0
  for (int i = 0; i < given; i++) {
    stub.bytes({0xff, 0x74, 0x24, gap + words * 4});  // push [esp + ...]
  }
  stub.bytes({0xff, 0x15});  // call [slot]
  stub.slot(Absolute32);
  stub.bytes({0x83, 0xc4, gap + words * 4, 0xc3});  // add esp, ...; ret
}

/// Code that goes on at the address in the slot of the import.
ObjectSymbol appendStub(ElfLinker& linker, Id<LirSymbol> import, int given = 0, int zeros = 0) {
  ObjectModule& module = linker.unit.module;
  ObjectSymbol place{SectionKind::Code, padToAlignment(module.code, 16)};
  StubWriter stub{module, import};
  switch (linker.architecture()) {
    case Architecture::X64: {
      constexpr int clearArgument[][2] = {{0x31, 0xff}, {0x31, 0xf6}, {0x31, 0xd2}, {0x31, 0xc9}};
      for (int i = given; i < given + zeros; i++) {
        stub.bytes({clearArgument[i][0], clearArgument[i][1]});  // xor edi..ecx, the same
      }
      stub.bytes({0xff, 0x25});  // jmp [rip + slot]
      stub.slot(PcRelative32);
      break;
    }
    case Architecture::X86:
      if (zeros > 0) {
        appendX86Call(stub, given, zeros);
      } else {
        stub.bytes({0xff, 0x25});  // jmp [slot]
        stub.slot(Absolute32);
      }
      break;
    default:
      for (int i = given; i < given + zeros; i++) {
        appendRecord<uint32_t>(module.code, 0xd2800000 | uint32_t(i));  // mov xi, 0
      }
      stub.arm64Word(0x90000010, Arm64Page21);          // adrp x16, slot
      stub.arm64Word(0xf9400211, Arm64Load64Low12);     // ldr x17, [x16, slot]
      appendRecord<uint32_t>(module.code, 0xd61f0220);  // br x17
  }
  return place;
}

/// Where the table of addresses begins. Its entries stand behind it.
Id<LirSymbol> addressTable(ElfLinker& linker) {
  ObjectModule& module = linker.unit.module;
  if (!module.gotBaseSymbol) {
    module.gotBaseSymbol =
        lirAddSymbol(linker.unit.lir, Text(tableName), LirSymbolKind::Global, -1);
    int64_t place = padToAlignment(module.data, 8);
    appendU64(module.data, 0);
    defineSymbol(module, module.gotBaseSymbol, SectionKind::Data, place);
  }
  return module.gotBaseSymbol;
}

Id<LirSymbol> importName(ElfLinker& linker, std::string_view library, std::string_view name,
                         bool isNeeded) {
  LowIrModule& lir = linker.unit.lir;
  Id<LirSymbol> symbol = lirDeclareExternal(lir, Text(library), Text(name));
  LirExternal& external = lir.externals[Id<LirExternal>{lir.symbols[symbol].row}];
  external.weak = !isNeeded;
  return symbol;
}

/// Takes over a variable of a shared library with everybody who uses it.
ObjectSymbol copyVariable(ElfLinker& linker, const SystemDefinition& found) {
  SharedImports& imports = linker.unit.imports;
  std::vector<std::string_view> names = namesOfVariable(imports.system, found);
  for (const CopiedVariable& known : imports.variables) {
    if (known.names == names) return {SectionKind::ZeroInit, known.offset};
  }
  constexpr int64_t alignment = 32;  // of the largest variables that C libraries have
  raiseAlignment(linker.unit.module, SectionKind::ZeroInit, alignment);
  int64_t offset = reserveAligned(linker.unit.module, found.symbol.size, alignment);
  imports.variables.push_back(
      {found.library, std::move(names), found.symbol.version, offset, found.symbol.size});
  return {SectionKind::ZeroInit, offset};
}

/// A name that no member defines.
void resolveMissingName(ElfLinker& linker, const LibraryName& name, NameTarget& target) {
  auto uses = [&](FieldUse use) { return (target.uses & uint8_t(use)) != 0; };
  SystemLibraries& system = linker.unit.imports.system;
  if (name.text == tableName) {
    target.place = linker.unit.module.symbols[size_t(addressTable(linker).index)];
    return;
  }
  if (name.text == libraryHandleName) {
    target.place = {SectionKind::ZeroInit, reserveAligned(linker.unit.module, 8, 8)};
    return;
  }
  for (const ForwardedFunction& function : forwardedFunctions) {
    if (function.name != name.text) continue;
    SystemDefinition found = findSystemDefinition(system, function.target);
    if (found.library.empty()) break;
    Id<LirSymbol> import = importName(linker, found.library, function.target, true);
    target.place = appendStub(linker, import, function.given, function.zeros);
    return;
  }

  SystemDefinition found = findSystemDefinition(system, name.text);
  bool isCalledVariable = name.programSymbol && found.symbol.isData;
  if (found.library.empty() || isCalledVariable) {
    if (name.isNeeded) return reportUndefined(linker.libraries, name);
    target.place = {SectionKind::Absolute, 0};
    return;
  }
  target.isVariable = found.symbol.isData;
  if (target.isVariable && !linker.isSharedObject && uses(FieldUse::Address)) {
    target.place = copyVariable(linker, found);
    return;
  }
  target.import = importName(linker, found.library, name.text, name.isNeeded);
  bool needsStub = uses(FieldUse::Address) || uses(FieldUse::Call) || name.programSymbol;
  if (needsStub && !target.isVariable) target.place = appendStub(linker, target.import);
}

void resolveName(ElfLinker& linker, Id<LibraryName> id) {
  const LibraryName& name = linker.libraries.names[id];
  NameTarget& target = linker.targets[id];
  const LibraryDefinition& definition = name.definition;
  if (definition.strength == DefinitionStrength::None) {
    resolveMissingName(linker, name, target);
  } else if (definition.strength == DefinitionStrength::Common) {
    ObjectModule& module = linker.unit.module;
    raiseAlignment(module, SectionKind::ZeroInit, definition.alignment);
    target.place = {SectionKind::ZeroInit,
                    reserveAligned(module, definition.size, definition.alignment)};
  } else {
    const LoadedObject& object = linker.objects[*linker.objectOf.find(definition.member)];
    ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, definition.symbol);
    uint32_t section = sectionOf(object, symbol, definition.symbol);
    if (symbol.type() == ElfSymbolType::ChosenFunction) {
      reportMember(linker.libraries, definition.member,
                   joinTexts(" cannot be linked: it chooses the code of ", name.text,
                             " when the program starts (ifunc)"));
    } else if (section == absoluteSection) {
      target.place = {SectionKind::Absolute, symbol.value};
    } else {
      target.place = {object.places[section].section, object.places[section].offset + symbol.value};
    }
  }
  if (name.programSymbol && isLinked(target.place)) {
    defineSymbol(linker.unit.module, name.programSymbol, target.place.section, target.place.offset);
  }
}

void resolveNames(ElfLinker& linker) {
  linker.targets.growTo(linker.libraries.names.size(), {});
  for (Id<LibraryName> id : linker.libraries.names.ids()) {
    if (linker.libraries.names[id].isUsed) resolveName(linker, id);
  }
}

// --- Relocations ---

struct FieldTarget {
  Id<LirSymbol> symbol{};
  int64_t offset = 0;
};

FieldTarget targetAt(ElfLinker& linker, const ObjectSymbol& place) {
  CodegenUnit& unit = linker.unit;
  return {sectionStart(linker.libraries, unit.lir, unit.module, place.section), place.offset};
}

/// The place in the table that holds this address.
FieldTarget tableEntry(ElfLinker& linker, const ObjectSymbol& place) {
  ObjectModule& module = linker.unit.module;
  addressTable(linker);
  int64_t& entry = linker.tableEntries[{place.section, place.offset}];
  if (entry == 0) {
    int64_t word = linker.width().wordSize();
    entry = padToAlignment(module.data, word);
    FieldTarget target = targetAt(linker, place);
    appendLittleEndian(module.data, 0, word);
    addRelocation(module, {SectionKind::Data, entry, word == 8 ? Absolute64 : Absolute32,
                           target.symbol, target.offset});
  }
  return targetAt(linker, {SectionKind::Data, entry});
}

/// Without a base register the field holds the address of the entry itself.
bool hasBaseRegister(std::span<const uint8_t> code, uint64_t offset) {
  return offset == 0 || (code[offset - 1] & 0xc7) != 0x05;
}

struct Relocator {
  ElfLinker& linker;
  const LoadedObject& object;
  const ElfInputSection& section;
  ObjectSymbol place;  // of the section

  void report(const InputRelocation& row, std::string_view problem) const {
    reportMember(linker.libraries, object.member,
                 joinTexts(" cannot be linked: ", problem, symbolText(object, row.symbol)));
  }

  void add(const InputRelocation& row, RelocationKind kind, FieldTarget target) const {
    int64_t fromEnd = kind == PcRelative32 ? 4 : 0;
    addRelocation(linker.unit.module, {place.section, place.offset + int64_t(row.offset), kind,
                                       target.symbol, target.offset + row.addend + fromEnd});
  }

  void relocate(const InputRelocation& row) const {
    const FieldType* type = fieldType(linker.architecture(), row.type);
    if (type == nullptr) return;  // reported, or nothing to do
    RelocationKind kind = type->kind;
    if (type->use == FieldUse::Table) return add(row, kind, {addressTable(linker)});
    if (kind == GotRelative32) addressTable(linker);

    Id<LibraryName> name = object.names[row.symbol];
    NameTarget target;
    if (name) {
      target = linker.targets[name];
    } else if (row.symbol != 0) {
      ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, row.symbol);
      uint32_t number = sectionOf(object, symbol, row.symbol);
      if (number == absoluteSection) {
        target.place = {SectionKind::Absolute, symbol.value};
      } else if (number < object.places.size() && isLinked(object.places[number])) {
        target.place = {object.places[number].section, object.places[number].offset + symbol.value};
      } else {
        return report(row, "it refers to a part that is left out: ");
      }
    } else {
      target.place = {SectionKind::Absolute, 0};
    }

    if (type->use == FieldUse::Entry) {
      // Everybody has to see the same address.
      bool hasOwnAddress = !target.import || (!linker.isSharedObject && isLinked(target.place) &&
                                              (target.uses & uint8_t(FieldUse::Address)) != 0);
      if (hasOwnAddress && !isLinked(target.place)) return;  // undefined, and reported
      bool isPlain = kind == GotRelative32 && !hasBaseRegister(section.bytes, row.offset);
      return add(row, isPlain ? Absolute32 : kind,
                 hasOwnAddress ? tableEntry(linker, target.place) : FieldTarget{target.import});
    }
    if (linker.isSharedObject && type->use == FieldUse::Address) {
      bool isNarrow = kind == Absolute32 && linker.width().is64();
      if (isNarrow || (target.isVariable && kind != Absolute64 && kind != Absolute32)) {
        return report(row, "compile it with -fPIC; it has no room for the address of ");
      }
      if (target.import && (kind == Absolute64 || kind == Absolute32)) {
        const LirSymbol& import = linker.unit.lir.symbols[target.import];
        linker.unit.imports.fields.push_back(
            {place.section, place.offset + int64_t(row.offset), {import.row}, row.addend});
        return;
      }
    }
    if (isLinked(target.place)) add(row, kind, targetAt(linker, target.place));
  }
};

void relocateObjects(ElfLinker& linker) {
  for (const LoadedObject& object : linker.objects) {
    for (const ElfInputSection& table : object.file.sections) {
      if (!isRelocationTable(table) || !isLinked(object.places[table.info])) continue;
      Relocator relocator{linker, object, object.file.sections[table.info],
                          object.places[table.info]};
      visitRelocations(object, table, [&](const InputRelocation& row) {
        relocator.relocate(row);
        return true;
      });
    }
  }
}

}  // namespace

void linkElfLibraries(CodegenUnit& unit, bool isSharedObject) {
  ElfLinker linker{unit, isSharedObject};
  StaticLibraries& libraries = linker.libraries;
  openStaticLibraries(libraries, unit.lir, unit.module, unit.target.architecture,
                      {isObject, definedNames});
  while (Id<LibraryMember> member = takeMember(libraries)) loadObject(linker, member);
  if (libraries.errors.empty()) {
    placeSections(linker);
    resolveNames(linker);
  }
  if (libraries.errors.empty()) relocateObjects(linker);
  unit.errors.insert(unit.errors.end(), libraries.errors.begin(), libraries.errors.end());
}

}  // namespace rung
