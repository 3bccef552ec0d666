#include "link/coff_libraries.h"

#include <algorithm>
#include <charconv>

#include "link/coff_object_writer.h"
#include "link/static_libraries.h"
#include "link/windows_libraries.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/side_column.h"
#include "support/text.h"

// Objects know two names for a function of a DLL: "f" is code that jumps to it, "__imp_f" a word
// that holds its address. Objects that expected a DLL and got a static library have the same two
// names.

namespace rung {
namespace {

constexpr int64_t maximumSize = int64_t(1) << 31;
constexpr int64_t maximumAlignment = 8192;
constexpr int64_t commonAlignment = 32;  // at least
constexpr uint32_t alignmentFlags = 0xf00000;

/// Sections for stack traces and for tools, which programs do without.
constexpr std::string_view droppedPrefixes[] = {
    ".debug", ".pdata", ".xdata", ".sxdata", ".voltbl", ".eh_frame", ".gcc_except_table", ".llvm"};
constexpr std::string_view constructorPrefixes[] = {".CRT$X", ".ctors", ".dtors"};
constexpr std::string_view threadLocalPrefix = ".tls";
constexpr std::string_view linkerOptions = ".drectve";
constexpr std::string_view importTablePrefix = ".idata$";

bool startsWithAny(std::string_view name, std::span<const std::string_view> prefixes) {
  return std::ranges::any_of(prefixes,
                             [&](std::string_view prefix) { return name.starts_with(prefix); });
}

enum class ComdatSelection : uint8_t { None = 0, Associative = 5 };

using enum RelocationKind;

struct FieldType {
  uint16_t type = 0;
  RelocationKind kind{};
  int size = 4;
  int fromEnd = 0;  // bytes between the field and the place that its distance counts from
};
constexpr FieldType x64Fields[] = {
    {1, Absolute64, 8},      {2, Absolute32},         {3, ImageRelative32},
    {4, PcRelative32},       {5, PcRelative32, 4, 1}, {6, PcRelative32, 4, 2},
    {7, PcRelative32, 4, 3}, {8, PcRelative32, 4, 4}, {9, PcRelative32, 4, 5}};
constexpr FieldType x86Fields[] = {{6, Absolute32}, {7, ImageRelative32}, {20, PcRelative32}};
constexpr FieldType arm64Fields[] = {
    {1, Absolute32},        {2, ImageRelative32},   {3, Arm64Branch26},    {4, Arm64Page21},
    {5, Arm64Adr21},        {6, Arm64AddLow12},     {7, Arm64AccessLow12}, {14, Absolute64, 8},
    {15, Arm64Immediate19}, {16, Arm64Immediate14}, {17, PcRelative32}};

const FieldType* fieldType(Architecture architecture, uint16_t type) {
  std::span<const FieldType> rows = architecture == Architecture::X64 ? std::span(x64Fields)
                                    : architecture == Architecture::X86
                                        ? std::span<const FieldType>(x86Fields)
                                        : arm64Fields;
  auto row = std::ranges::find(rows, type, &FieldType::type);
  return row == rows.end() ? nullptr : &*row;
}

struct InputSection {
  CoffSectionHeader header;
  std::string_view name;
  std::span<const uint8_t> bytes;        // none when it is filled with zeros
  std::span<const uint8_t> relocations;  // whole records
  ComdatSelection selection{};
  uint32_t associated = 0;  // the section that decides
  int64_t leader = -1;      // the symbol by which copies are known
  ObjectSymbol place{};     // undefined: not linked
};

struct LoadedObject {
  Id<LibraryMember> member{};
  std::vector<InputSection> sections{};  // the first one is number 1
  std::span<const uint8_t> symbols{};
  size_t symbolSize = sizeof(CoffSymbol);
  std::string_view strings{};
  std::vector<Id<LibraryName>> names{};               // by symbol, of those that other members see
  Map<std::string_view, int64_t> commonAlignments{};  // that are larger than usual

  int64_t symbolCount() const { return int64_t(symbols.size() / symbolSize); }
  std::span<const uint8_t> recordAt(int64_t index) const {
    return symbols.subspan(size_t(index) * symbolSize, symbolSize);
  }
  CoffWideSymbol symbolAt(int64_t index) const {
    if (symbolSize == sizeof(CoffWideSymbol)) return readRecord<CoffWideSymbol>(recordAt(index), 0);
    auto symbol = readRecord<CoffSymbol>(recordAt(index), 0);
    return {.value = symbol.value,
            .section = symbol.section,
            .type = symbol.type,
            .storage = symbol.storage,
            .furtherRecords = symbol.furtherRecords};
  }
};

struct NameTarget {
  ObjectSymbol place{};    // also of a stub
  Id<LirSymbol> import{};  // the word that the system fills
  bool isResolved = false;
};

struct CoffLinker {
  CodegenUnit& unit;
  StaticLibraries libraries;
  WindowsLibraries system{};
  Table<LoadedObject> objects{};
  Map<Id<LibraryMember>, Id<LoadedObject>> objectOf{};
  Set<std::string_view> groups{};  // names of sections with copies, of which one has been taken
  SideColumn<LibraryName, NameTarget> targets{};

  Architecture architecture() const { return unit.target.architecture; }
  bool isX86() const { return architecture() == Architecture::X86; }
};

// --- Objects ---

/// The text up to its end or to a zero.
std::string_view textFrom(std::string_view table, size_t offset) {
  if (offset >= table.size()) return {};
  std::string_view text = table.substr(offset);
  return text.substr(0, text.find('\0'));
}

/// A short name stands in the table of symbols itself.
std::string_view symbolText(const LoadedObject& object, int64_t index) {
  std::span<const uint8_t> record = object.recordAt(index);
  if (readRecord<uint32_t>(record, 0) == 0) {
    return textFrom(object.strings, readRecord<uint32_t>(record, 4));
  }
  return textFrom(textOf(record.first(8)), 0);
}

std::string_view sectionName(const LoadedObject& object, std::span<const uint8_t> header) {
  std::string_view name = textFrom(textOf(header.first(8)), 0);
  if (!name.starts_with('/')) return name;
  size_t place = 0;
  std::from_chars(name.data() + 1, name.data() + name.size(), place);
  return textFrom(object.strings, place);
}

enum class MemberKind : uint8_t { Object, WideObject, Import, Other };

MemberKind kindOf(std::span<const uint8_t> member) {
  auto start = readRecord<ShortImport>(member, 0);
  if (start.noMachine != 0 || start.marker != 0xffff) return MemberKind::Object;
  if (start.version == 0) return MemberKind::Import;
  auto header = readRecord<CoffWideFileHeader>(member, 0);
  bool isWide = std::ranges::equal(header.kind, CoffWideFileHeader{}.kind);
  return isWide ? MemberKind::WideObject : MemberKind::Other;
}

/// False when the file ends too early.
bool readObject(std::span<const uint8_t> file, LoadedObject& object) {
  auto part = [&](uint64_t offset, uint64_t size, std::span<const uint8_t>& result) {
    if (offset > file.size() || size > file.size() - offset) return false;
    result = file.subspan(offset, size);
    return true;
  };
  CoffWideFileHeader header;
  size_t at = sizeof(CoffWideFileHeader);
  if (kindOf(file) == MemberKind::WideObject) {
    header = readRecord<CoffWideFileHeader>(file, 0);
    object.symbolSize = sizeof(CoffWideSymbol);
  } else {
    auto narrow = readRecord<CoffFileHeader>(file, 0);
    header.sectionCount = narrow.sectionCount;
    header.symbolTable = narrow.symbolTable;
    header.symbolCount = narrow.symbolCount;
    at = sizeof(CoffFileHeader) + narrow.optionalHeaderSize;
  }
  uint64_t symbolBytes = uint64_t(header.symbolCount) * object.symbolSize;
  if (!part(header.symbolTable, symbolBytes, object.symbols)) return false;
  uint64_t strings = header.symbolTable + symbolBytes;
  std::span<const uint8_t> names;
  if (symbolBytes > 0 && !part(strings, readRecord<uint32_t>(file, strings), names)) return false;
  object.strings = textOf(names);

  for (uint32_t i = 0; i < header.sectionCount; i++, at += sizeof(CoffSectionHeader)) {
    InputSection section;
    std::span<const uint8_t> record;
    if (!part(at, sizeof(CoffSectionHeader), record)) return false;
    section.header = readRecord<CoffSectionHeader>(record, 0);
    section.name = sectionName(object, record);
    const CoffSectionHeader& row = section.header;
    bool isZeroFilled = (row.characteristics & CoffUninitializedData) != 0 || row.rawData == 0;
    if (!isZeroFilled && !part(row.rawData, row.rawDataSize, section.bytes)) return false;
    uint64_t count = row.relocationCount;
    uint64_t relocations = row.relocations;
    if ((row.characteristics & CoffMoreRelocations) != 0 && count == manyRelocations) {
      count = readRecord<CoffRelocation>(file, relocations).offset;
      if (count-- == 0) return false;
      relocations += sizeof(CoffRelocation);
    }
    if (count > 0 && !part(relocations, count * sizeof(CoffRelocation), section.relocations)) {
      return false;
    }
    object.sections.push_back(section);
  }
  return true;
}

/// Calls `visit` with the number and the record of every symbol. False when one is damaged.
template <typename Visit>
bool visitSymbols(const LoadedObject& object, Visit visit) {
  for (int64_t i = 0; i < object.symbolCount();) {
    CoffWideSymbol symbol = object.symbolAt(i);
    if (i + symbol.furtherRecords >= object.symbolCount()) return false;
    if (symbol.section > int64_t(object.sections.size()) || !visit(i, symbol)) return false;
    i += 1 + symbol.furtherRecords;
  }
  return true;
}

bool isObject(std::span<const uint8_t> member, Architecture architecture) {
  MemberKind kind = kindOf(member);
  uint16_t machine = kind == MemberKind::Object ? readRecord<CoffFileHeader>(member, 0).machine
                                                : readRecord<ShortImport>(member, 0).machine;
  return kind != MemberKind::Other && machine == coffMachines[architecture];
}

std::vector<std::string_view> definedNames(std::span<const uint8_t> member, bool onlyValues) {
  std::vector<std::string_view> names;
  if (kindOf(member) == MemberKind::Import) {
    if (!onlyValues) names.push_back(textFrom(textOf(member), sizeof(ShortImport)));
    return names;
  }
  LoadedObject object;
  if (!readObject(member, object)) return {};
  visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    bool hasValue = symbol.section != coffUndefined && symbol.type != coffFunctionType;
    bool isDefined = symbol.section != coffUndefined || symbol.value > 0;
    if (symbol.storage == CoffStorage::External && (onlyValues ? hasValue : isDefined)) {
      names.push_back(symbolText(object, i));
    }
    return true;
  });
  return names;
}

// --- Loading ---

/// The function or variable that stands there, for messages.
std::string_view textAt(const LoadedObject& object, int64_t section, int64_t offset) {
  std::string_view text = object.sections[size_t(section - 1)].name;
  visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    bool isNamed = symbol.storage == CoffStorage::External ||
                   (symbol.storage == CoffStorage::Static && symbol.furtherRecords == 0);
    if (!isNamed || symbol.section != section || symbol.value != offset) return true;
    text = symbolText(object, i);
    return false;
  });
  return text;
}

/// The first function that a list of constructors names.
std::string_view constructorText(const LoadedObject& object, const InputSection& list) {
  auto row = readRecord<CoffRelocation>(list.relocations, 0);
  if (list.relocations.empty() || row.symbol >= object.symbolCount()) return list.name;
  CoffWideSymbol symbol = object.symbolAt(row.symbol);
  bool isSection = symbol.furtherRecords > 0 && symbol.section > 0 &&
                   symbol.section <= int64_t(object.sections.size());
  return isSection ? textAt(object, symbol.section, readRecord<uint32_t>(list.bytes, row.offset))
                   : symbolText(object, row.symbol);
}

/// Finds out which sections may have copies in other members.
bool findCopies(LoadedObject& object) {
  return visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    if (symbol.section <= 0) return true;
    InputSection& section = object.sections[size_t(symbol.section - 1)];
    if ((section.header.characteristics & CoffOneOfMany) == 0) return true;
    if (symbol.storage == CoffStorage::Static && symbol.furtherRecords > 0 && symbol.value == 0) {
      std::span<const uint8_t> record = object.recordAt(i + 1);
      section.selection = ComdatSelection(readRecord<uint8_t>(record, 14));
      section.associated = readRecord<uint16_t>(record, 12);
      return section.associated <= object.sections.size();
    }
    if (section.leader < 0 && symbol.storage == CoffStorage::External) section.leader = i;
    return true;
  });
}

/// Whether another member has brought the section already.
std::vector<bool> findRepeatedSections(CoffLinker& linker, const LoadedObject& object) {
  std::vector<bool> isRepeated(object.sections.size());
  for (size_t i = 0; i < isRepeated.size(); i++) {
    const InputSection& section = object.sections[i];
    isRepeated[i] = section.selection != ComdatSelection::Associative && section.leader >= 0 &&
                    !linker.groups.add(symbolText(object, section.leader));
  }
  for (size_t i = 0; i < isRepeated.size(); i++) {
    const InputSection* section = &object.sections[i];
    // One that decides may depend on another one. Damaged files have rings.
    for (int depth = 0;
         depth < 8 && section->selection == ComdatSelection::Associative && section->associated > 0;
         depth++) {
      isRepeated[i] = isRepeated[section->associated - 1];
      section = &object.sections[section->associated - 1];
    }
  }
  return isRepeated;
}

int64_t alignmentOf(const InputSection& section) {
  int64_t power = (section.header.characteristics & alignmentFlags) >> 20;
  return power == 0 ? 1 : int64_t(1) << (power - 1);
}

bool chooseSections(CoffLinker& linker, LoadedObject& object) {
  if (!findCopies(object)) return false;
  std::vector<bool> isRepeated = findRepeatedSections(linker, object);
  auto refuse = [&](std::string_view what, std::string_view problem) {
    reportMember(linker.libraries, object.member, joinTexts(" cannot be linked: ", what, problem));
  };
  for (size_t i = 0; i < object.sections.size(); i++) {
    InputSection& section = object.sections[i];
    uint32_t flags = section.header.characteristics;
    if (isRepeated[i] || (flags & (CoffLeftOut | CoffInformation)) != 0 ||
        startsWithAny(section.name, droppedPrefixes)) {
      continue;
    }
    int64_t size = section.header.rawDataSize;
    if (size >= maximumSize || alignmentOf(section) > maximumAlignment) return false;
    if (size > 0 && startsWithAny(section.name, constructorPrefixes)) {
      refuse(constructorText(object, section), " would have to run before or after the program");
    } else if (size > 0 && section.name.starts_with(threadLocalPrefix)) {
      refuse(textAt(object, int64_t(i) + 1, 0), " is thread-local data");
    } else {
      section.place.section = section.bytes.empty() && size > 0 ? SectionKind::ZeroInit
                              : (flags & CoffCode) != 0         ? SectionKind::Code
                              : (flags & CoffWritable) != 0     ? SectionKind::Data
                                                                : SectionKind::ReadOnlyData;
      takeRoom(linker.libraries, object.member, size, alignmentOf(section));
    }
  }
  return true;
}

/// Which symbols the linked sections refer to. False when the object is damaged.
bool findUses(CoffLinker& linker, const LoadedObject& object, std::vector<bool>& uses) {
  for (const InputSection& section : object.sections) {
    if (!isLinked(section.place)) continue;
    for (size_t at = 0; at < section.relocations.size(); at += sizeof(CoffRelocation)) {
      auto row = readRecord<CoffRelocation>(section.relocations, at);
      if (row.symbol >= uses.size()) return false;
      if (row.type == 0) continue;
      const FieldType* type = fieldType(linker.architecture(), row.type);
      if (type == nullptr) {
        reportMember(linker.libraries, object.member,
                     joinTexts(" cannot be linked: it refers to ", symbolText(object, row.symbol),
                               " in an unknown way (type ", row.type, ')'));
      } else if (uint64_t(row.offset) + uint64_t(type->size) > section.bytes.size()) {
        return false;
      }
      uses[row.symbol] = true;
    }
  }
  return true;
}

/// Without the word for a function of a DLL, the function itself is what the member needs.
void useImportedName(CoffLinker& linker, std::string_view text, Id<LibraryMember> user,
                     bool isWeak) {
  StaticLibraries& libraries = linker.libraries;
  if (!text.starts_with(importPrefix) || libraries.names[nameOf(libraries, text)].provider) return;
  std::string_view function = text.substr(importPrefix.size());
  if (libraries.names[nameOf(libraries, function)].provider) {
    useName(libraries, function, user, isWeak);
  }
}

/// Compilers of MinGW leave the alignment of common variables to the linker: -aligncomm:"room",6
void readCommonAlignments(LoadedObject& object) {
  constexpr std::string_view option = "-aligncomm:\"";
  for (const InputSection& section : object.sections) {
    if (section.name != linkerOptions) continue;
    std::string_view text = textOf(section.bytes);
    for (size_t at; (at = text.find(option)) != std::string_view::npos;) {
      text.remove_prefix(at + option.size());
      std::string_view name = text.substr(0, text.find('"'));
      text.remove_prefix(std::min(name.size() + 2, text.size()));
      int power = 0;
      std::from_chars(text.data(), text.data() + text.size(), power);
      int64_t alignment = int64_t(1) << std::clamp(power, 0, 13);
      if (alignment > commonAlignment) object.commonAlignments.add(name, alignment);
    }
  }
}

bool enterNames(CoffLinker& linker, LoadedObject& object, const std::vector<bool>& uses) {
  StaticLibraries& libraries = linker.libraries;
  object.names.resize(uses.size());
  auto usesLeft = std::ranges::count(uses, true);
  bool isWhole = visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    if (uses[size_t(i)]) usesLeft--;
    const InputSection* section =
        symbol.section > 0 ? &object.sections[size_t(symbol.section - 1)] : nullptr;
    bool hasPlace = section != nullptr && isLinked(section->place);
    if (hasPlace && symbol.value > section->header.rawDataSize) return false;
    bool isWeak = symbol.storage == CoffStorage::WeakExternal;
    if (symbol.storage != CoffStorage::External && !isWeak) return true;
    std::string_view text = symbolText(object, i);
    Id<LibraryName> name = nameOf(libraries, text);
    object.names[size_t(i)] = name;
    bool isCommon = !isWeak && symbol.section == coffUndefined && symbol.value > 0;
    if (isCommon) {
      if (int64_t(symbol.value) >= maximumSize) return false;
      defineName(libraries, name,
                 {DefinitionStrength::Common, object.member, i, symbol.value,
                  object.commonAlignments.valueOr(text, commonAlignment)});
    } else if (isWeak) {
      if (symbol.furtherRecords == 0 ||
          readRecord<uint32_t>(object.recordAt(i + 1), 0) >= uses.size()) {
        return false;
      }
      defineName(libraries, name, {DefinitionStrength::Weak, object.member, i});
    } else if (hasPlace || symbol.section == coffAbsolute) {
      defineName(libraries, name, {DefinitionStrength::Strong, object.member, i});
    }
    if (uses[size_t(i)]) {
      useName(libraries, text, object.member, isWeak);
      useImportedName(linker, text, object.member, isWeak);
    }
    return true;
  });
  return isWhole && usesLeft == 0;  // others refer to the middle of a symbol
}

/// A function that a DLL of the system has.
struct SystemFunction {
  std::string_view library;  // empty: none has it
  std::string name;
};

SystemFunction findSystemFunction(CoffLinker& linker, std::string_view name) {
  if (linker.isX86()) {  // _Sleep@4
    if (name.starts_with(x86NamePrefix)) name.remove_prefix(x86NamePrefix.size());
    if (size_t end = name.find('@'); end != 0) name = name.substr(0, end);
  }
  SystemFunction function{.name = std::string(name == "atexit" ? "_crt_atexit" : name)};
  auto find = [&] {
    function.library = findWindowsFunction(linker.system, function.name, linker.libraries.errors);
  };
  find();
  if (function.library.empty()) {
    function.name.insert(0, "_");  // open, and others whose plain names are old
    find();
  }
  return function;
}

/// The member stands for something in a DLL. What members need of the system is imported without
/// its help; the program has to name the DLL.
void passImport(CoffLinker& linker, Id<LibraryMember> member) {
  StaticLibraries& libraries = linker.libraries;
  for (std::string_view name : definedNames(libraries.members[member].bytes, false)) {
    if (libraries.names[nameOf(libraries, name)].programSymbol) break;
    if (name.starts_with(importPrefix)) name.remove_prefix(importPrefix.size());
    if (!findSystemFunction(linker, name).library.empty()) return;
  }
  reportMember(libraries, member, " belongs to a DLL: name the DLL itself in the program");
}

void loadObject(CoffLinker& linker, Id<LibraryMember> member) {
  std::span<const uint8_t> bytes = linker.libraries.members[member].bytes;
  if (kindOf(bytes) == MemberKind::Import) return passImport(linker, member);
  Id<LoadedObject> id = linker.objects.add({.member = member});
  linker.objectOf.add(member, id);
  LoadedObject& object = linker.objects[id];
  auto load = [&] {
    if (!readObject(bytes, object)) return false;
    if (std::ranges::any_of(object.sections, [](const InputSection& section) {
          return section.name.starts_with(importTablePrefix);
        })) {
      object.sections.clear();
      passImport(linker, member);
      return true;
    }
    readCommonAlignments(object);
    std::vector<bool> uses(size_t(object.symbolCount()));
    return chooseSections(linker, object) && findUses(linker, object, uses) &&
           enterNames(linker, object, uses);
  };
  if (!load()) reportMember(linker.libraries, member, " is damaged");
}

void placeSections(CoffLinker& linker) {
  for (LoadedObject& object : linker.objects) {
    for (InputSection& section : object.sections) {
      if (!isLinked(section.place)) continue;
      section.place = placeBytes(linker.unit.module, section.place.section, section.bytes,
                                 section.header.rawDataSize, alignmentOf(section));
    }
  }
}

// --- Names ---

ObjectSymbol appendCode(ObjectModule& module, std::initializer_list<int> code) {
  ObjectSymbol place{SectionKind::Code, padToAlignment(module.code, 16)};
  for (int value : code) module.code.push_back(uint8_t(value));
  return place;
}

/// Code that goes on at the address in the word of the import, if asked for with 0 as the second
/// argument.
ObjectSymbol appendStub(CoffLinker& linker, Id<LirSymbol> import, bool clearsSecond = false) {
  ObjectModule& module = linker.unit.module;
  if (linker.architecture() != Architecture::Arm64) {
    ObjectSymbol place = clearsSecond
                             ? appendCode(module, {0x31, 0xd2, 0xff, 0x25})  // xor edx, edx
                             : appendCode(module, {0xff, 0x25});             // jmp [word]
    addRelocation(module, {place.section, int64_t(module.code.size()),
                           linker.isX86() ? Absolute32 : PcRelative32, import});
    appendRecord<uint32_t>(module.code, 0);
    return place;
  }
  ObjectSymbol place = appendCode(module, {});
  if (clearsSecond) appendRecord<uint32_t>(module.code, 0xd2800001);  // mov x1, 0
  auto offset = int64_t(module.code.size());
  addRelocation(module, {place.section, offset, Arm64Page21, import});
  addRelocation(module, {place.section, offset + 4, Arm64Load64Low12, import});
  appendRecord<uint32_t>(module.code, 0x90000010);  // adrp x16, word
  appendRecord<uint32_t>(module.code, 0xf9400210);  // ldr x16, [x16, word]
  appendRecord<uint32_t>(module.code, 0xd61f0200);  // br x16
  return place;
}

ObjectSymbol placeOfName(CoffLinker& linker, std::string_view text);

/// Names that compilers use by themselves, and that every C program brings along.
ObjectSymbol makeCompilerName(CoffLinker& linker, std::string_view text) {
  ObjectModule& module = linker.unit.module;
  if (text == "_fltused" || text == "__fltused") {
    return {SectionKind::ZeroInit, reserveAligned(module, 8, 8)};
  }
  std::string_view cookie = linker.isX86() ? "___security_cookie" : "__security_cookie";
  if (text == cookie || text == coffName(linker.architecture(), "__stack_chk_guard")) {
    ObjectSymbol place{SectionKind::Data, padToAlignment(module.data, 8)};
    appendU64(module.data, linker.isX86() ? 0xbb40e64e : 0x2b992ddfa232);
    return place;
  }
  if (text == coffName(linker.architecture(), "__stack_chk_fail")) {
    if (linker.architecture() != Architecture::Arm64) {
      return appendCode(module, {0xb9, 2, 0, 0, 0, 0xcd, 0x29});  // mov ecx, 2; int 0x29
    }
    return appendCode(module, {0x40, 0, 0x80, 0x52, 0x60, 0, 0x3e, 0xd4});  // mov w0, 2; brk 0xf003
  }
  if (text == (linker.isX86() ? "@__security_check_cookie@4" : "__security_check_cookie")) {
    ObjectSymbol value = placeOfName(linker, cookie);
    Id<LirSymbol> data = sectionStart(linker.libraries, linker.unit.lir, module, value.section);
    if (linker.architecture() == Architecture::Arm64) {
      ObjectSymbol place{SectionKind::Code, padToAlignment(module.code, 16)};
      addRelocation(module, {place.section, place.offset, Arm64Page21, data, value.offset});
      addRelocation(module,
                    {place.section, place.offset + 4, Arm64Load64Low12, data, value.offset});
      for (uint32_t word : {0x90000010U,     // adrp x16, cookie
                            0xf9400210U,     // ldr x16, [x16, cookie]
                            0xeb10001fU,     // cmp x0, x16
                            0x54000041U,     // b.ne 1f
                            0xd65f03c0U,     // ret
                            0x52800040U,     // 1: mov w0, 2
                            0xd43e0060U}) {  // brk 0xf003
        appendRecord(module.code, word);
      }
      return place;
    }
    // cmp rcx, [cookie]; jne 1f; ret; 1: mov ecx, 2; int 0x29
    ObjectSymbol place = appendCode(
        module, {0x48, 0x3b, 0x0d, 0, 0, 0, 0, 0x75, 1, 0xc3, 0xb9, 2, 0, 0, 0, 0xcd, 0x29});
    addRelocation(module, {place.section, place.offset + 3,
                           linker.isX86() ? Absolute32 : PcRelative32, data, value.offset});
    if (linker.isX86()) place.offset++;  // without the prefix for 64 bits
    return place;
  }
  if (text != "___chkstk_ms") return {};
  // Touches every page below the stack pointer that the caller is about to take.
  if (linker.isX86()) {
    return appendCode(module, {0x51,                                // push ecx
                               0x50,                                // push eax
                               0x8d, 0x4c, 0x24, 0x0c,              // lea ecx, [esp+12]
                               0x3d, 0x00, 0x10, 0x00, 0x00,        // 1: cmp eax, 4096
                               0x72, 0x10,                          // jb 2f
                               0x81, 0xe9, 0x00, 0x10, 0x00, 0x00,  // sub ecx, 4096
                               0x83, 0x09, 0x00,                    // or dword [ecx], 0
                               0x2d, 0x00, 0x10, 0x00, 0x00,        // sub eax, 4096
                               0xeb, 0xe9,                          // jmp 1b
                               0x29, 0xc1,                          // 2: sub ecx, eax
                               0x83, 0x09, 0x00,                    // or dword [ecx], 0
                               0x58, 0x59, 0xc3});                  // pop eax; pop ecx; ret
  }
  return appendCode(module, {0x51,                                      // push rcx
                             0x50,                                      // push rax
                             0x48, 0x8d, 0x4c, 0x24, 0x18,              // lea rcx, [rsp+24]
                             0x48, 0x3d, 0x00, 0x10, 0x00, 0x00,        // 1: cmp rax, 4096
                             0x72, 0x12,                                // jb 2f
                             0x48, 0x81, 0xe9, 0x00, 0x10, 0x00, 0x00,  // sub rcx, 4096
                             0x83, 0x09, 0x00,                          // or dword [rcx], 0
                             0x48, 0x2d, 0x00, 0x10, 0x00, 0x00,        // sub rax, 4096
                             0xeb, 0xe6,                                // jmp 1b
                             0x48, 0x29, 0xc1,                          // 2: sub rcx, rax
                             0x83, 0x09, 0x00,                          // or dword [rcx], 0
                             0x58, 0x59, 0xc3});                        // pop rax; pop rcx; ret
}

/// The word of a function that a DLL of the system has; none when no DLL has it.
Id<LirSymbol> importFunction(CoffLinker& linker, std::string_view name) {
  SystemFunction function = findSystemFunction(linker, name);
  if (function.library.empty()) return {};
  return lirDeclareExternal(linker.unit.lir, Text(function.library), Text(function.name));
}

/// A word that holds the address of something in the program.
ObjectSymbol appendAddress(CoffLinker& linker, const ObjectSymbol& target) {
  ObjectModule& module = linker.unit.module;
  int64_t size = linker.isX86() ? 4 : 8;
  ObjectSymbol place{SectionKind::Data, padToAlignment(module.data, size)};
  appendLittleEndian(module.data, 0, size);
  addRelocation(module, {place.section, place.offset, linker.isX86() ? Absolute32 : Absolute64,
                         sectionStart(linker.libraries, linker.unit.lir, module, target.section),
                         target.offset});
  return place;
}

void resolveMissingName(CoffLinker& linker, const LibraryName& name, NameTarget& target) {
  std::string_view text = name.text;
  if (text.starts_with(importPrefix)) {
    std::string_view function = text.substr(importPrefix.size());
    Id<LibraryName>* own = linker.libraries.nameOfText.find(function);
    if (own != nullptr &&
        linker.libraries.names[*own].definition.strength != DefinitionStrength::None) {
      target.place = appendAddress(linker, placeOfName(linker, function));
      return;
    }
    target.import = importFunction(linker, function);
  } else {
    target.place = makeCompilerName(linker, text);
    if (isLinked(target.place)) return;
    // Without a frame `longjmp` only restores the registers. It would otherwise unwind the stack by
    // tables that programs do not have.
    bool isJumpTarget = !linker.isX86() && (text == "_setjmp" || text == "_setjmpex");
    if (Id<LirSymbol> import = importFunction(linker, isJumpTarget ? "__intrinsic_setjmpex" : text))
      target.place = appendStub(linker, import, isJumpTarget);
  }
  if (target.import || isLinked(target.place)) return;
  if (!name.isNeeded) {
    target.place = {SectionKind::Absolute, 0};
    return;
  }
  std::string hint;
  if (linker.system.libraryOf.empty()) {
    hint = joinTexts(" (", windowsFolderVariable, " can name a folder with the DLLs of Windows)");
  } else if (text.find("__mingw_") != std::string_view::npos) {
    hint = " (libmingwex.a or libmingw32.a of MinGW has it)";
  }
  reportUndefined(linker.libraries, name, hint);
}

NameTarget resolveName(CoffLinker& linker, Id<LibraryName> id, int depth = 0);

/// Where a symbol of the object stands, if its section is linked.
NameTarget resolveSymbol(CoffLinker& linker, const LoadedObject& object, int64_t index,
                         int depth = 0) {
  CoffWideSymbol symbol = object.symbolAt(index);
  if (symbol.section == coffAbsolute) return {{SectionKind::Absolute, symbol.value}};
  if (symbol.section > 0) {
    const ObjectSymbol& place = object.sections[size_t(symbol.section - 1)].place;
    if (!isLinked(place)) return {};
    return {{place.section, place.offset + symbol.value}};
  }
  Id<LibraryName> name = object.names[size_t(index)];
  // A name may stand for another one, and damaged files have rings.
  return name && depth < 8 ? resolveName(linker, name, depth + 1) : NameTarget{};
}

NameTarget resolveName(CoffLinker& linker, Id<LibraryName> id, int depth) {
  if (linker.targets[id].isResolved) return linker.targets[id];
  const LibraryName& name = linker.libraries.names[id];
  const LibraryDefinition& definition = name.definition;
  NameTarget target;
  switch (definition.strength) {
    case DefinitionStrength::None: resolveMissingName(linker, name, target); break;
    case DefinitionStrength::Common:
      target.place = placeBytes(linker.unit.module, SectionKind::ZeroInit, {}, definition.size,
                                definition.alignment);
      break;
    case DefinitionStrength::Weak: {
      const LoadedObject& object = linker.objects[*linker.objectOf.find(definition.member)];
      auto other = readRecord<uint32_t>(object.recordAt(definition.symbol + 1), 0);
      target = resolveSymbol(linker, object, other, depth);
      if (!isLinked(target.place) && !target.import) target.place = {SectionKind::Absolute, 0};
      break;
    }
    case DefinitionStrength::Strong: {
      const LoadedObject& object = linker.objects[*linker.objectOf.find(definition.member)];
      target = resolveSymbol(linker, object, definition.symbol);
      break;
    }
  }
  target.isResolved = true;
  linker.targets[id] = target;
  if (name.programSymbol && isLinked(target.place)) {
    defineSymbol(linker.unit.module, name.programSymbol, target.place.section, target.place.offset);
  }
  return target;
}

ObjectSymbol placeOfName(CoffLinker& linker, std::string_view text) {
  Id<LibraryName> id = nameOf(linker.libraries, text);
  linker.targets.growTo(linker.libraries.names.size(), {});
  return resolveName(linker, id).place;
}

void resolveNames(CoffLinker& linker) {
  linker.targets.growTo(linker.libraries.names.size(), {});
  for (Id<LibraryName> id : linker.libraries.names.ids()) {
    if (linker.libraries.names[id].isUsed) resolveName(linker, id);
  }
}

// --- Relocations ---

/// The addend stands in the field itself.
int64_t readAddend(std::span<const uint8_t> bytes, size_t offset, const FieldType& type) {
  if (type.size == 8) return readRecord<int64_t>(bytes, offset);
  auto word = readRecord<uint32_t>(bytes, offset);
  auto field = [&](int start, int width) {
    return int64_t(uint64_t(word) << (64 - start - width)) >> (64 - width);
  };
  int64_t unsignedLow = word >> 10 & 0xfff;
  switch (type.kind) {
    case Arm64Branch26: return field(0, 26) * 4;
    case Arm64Immediate19: return field(5, 19) * 4;
    case Arm64Immediate14: return field(5, 14) * 4;
    case Arm64Page21:
    case Arm64Adr21: return field(5, 19) * 4 + (word >> 29 & 3);
    case Arm64AddLow12: return unsignedLow;
    case Arm64AccessLow12: {
      bool is128Bits = (word & 0x4800000) == 0x4800000 && word >> 30 == 0;
      return unsignedLow << (is128Bits ? 4 : word >> 30);
    }
    default: return int32_t(word) - type.fromEnd;
  }
}

void relocateSection(CoffLinker& linker, const LoadedObject& object, const InputSection& section) {
  CodegenUnit& unit = linker.unit;
  for (size_t at = 0; at < section.relocations.size(); at += sizeof(CoffRelocation)) {
    auto row = readRecord<CoffRelocation>(section.relocations, at);
    const FieldType* type = fieldType(linker.architecture(), row.type);
    if (row.type == 0 || type == nullptr) continue;
    auto refuse = [&](std::string_view problem) {
      reportMember(linker.libraries, object.member,
                   joinTexts(" cannot be linked: ", problem, symbolText(object, row.symbol)));
    };
    Id<LibraryName> name = object.names[row.symbol];
    NameTarget target = name ? linker.targets[name] : resolveSymbol(linker, object, row.symbol);
    if (!target.import && !isLinked(target.place)) {
      refuse("it refers to a part that is left out: ");
      continue;
    }
    bool isAbsolute = !target.import && target.place.section == SectionKind::Absolute;
    if (type->kind == Absolute32 && !linker.isX86() && !isAbsolute) {
      refuse("it has no room for the address of ");
      continue;
    }
    ObjectRelocation relocation{section.place.section, section.place.offset + row.offset,
                                type->kind, target.import,
                                readAddend(section.bytes, row.offset, *type)};
    if (!target.import) {
      relocation.target =
          sectionStart(linker.libraries, unit.lir, unit.module, target.place.section);
      relocation.addend += target.place.offset;
    }
    addRelocation(unit.module, relocation);
  }
}

}  // namespace

void linkCoffLibraries(CodegenUnit& unit) {
  CoffLinker linker{unit, {{isObject, definedNames}, unit.target.architecture}};
  StaticLibraries& libraries = linker.libraries;
  openStaticLibraries(libraries, unit.lir, unit.module);
  while (Id<LibraryMember> member = takeMember(libraries)) loadObject(linker, member);
  if (libraries.errors.empty()) {
    placeSections(linker);
    resolveNames(linker);
  }
  if (libraries.errors.empty()) {
    for (const LoadedObject& object : linker.objects) {
      for (const InputSection& section : object.sections) {
        if (isLinked(section.place)) relocateSection(linker, object, section);
      }
    }
  }
  unit.errors.insert(unit.errors.end(), libraries.errors.begin(), libraries.errors.end());
}

}  // namespace rung
