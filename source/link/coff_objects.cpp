/*
 * Reads COFF members of static libraries and decides what each one adds to the program. loadObject
 * finds out the kind of a member, cuts it into sections and symbols that still point into its
 * bytes, chooses the sections to link, collects the symbols these refer to, and enters the names
 * in the table that the libraries share. The later steps rely on the earlier ones: a section that
 * was not chosen neither uses nor defines a name. A false on the way means a damaged member, while
 * intact things that cannot be linked are reported on the spot.
 */
#include "link/coff_objects.h"

#include <algorithm>
#include <charconv>

#include "lir/symbol_names.h"
#include "support/text.h"

namespace rung {
namespace {

// The flags of a section can ask for up to 16384. chooseSections takes a member that does so for
// damaged.
constexpr int64_t maximumAlignment = 8192;
constexpr int64_t commonAlignment = 32;  // at least
constexpr uint32_t alignmentFlags = 0xf00000;

/// Sections for stack traces and for tools, which programs do without.
constexpr std::string_view droppedPrefixes[] = {
    ".debug", ".pdata", ".xdata", ".sxdata", ".voltbl", ".eh_frame", ".gcc_except_table", ".llvm"};
// Lists of functions that would run before or after the program. Empty ones pass, others are
// refused.
constexpr std::string_view constructorPrefixes[] = {".CRT$X", ".ctors", ".dtors"};
constexpr std::string_view threadLocalPrefix = ".tls";
constexpr std::string_view linkerOptions = ".drectve";
// Sections that build an import table. A member with one of them describes a DLL, and loadObject
// treats it that way.
constexpr std::string_view importTablePrefix = ".idata$";

bool startsWithAny(std::string_view name, std::span<const std::string_view> prefixes) {
  return std::ranges::any_of(prefixes,
                             [&](std::string_view prefix) { return name.starts_with(prefix); });
}

using enum RelocationKind;

// The last number in a row counts the bytes of the instruction behind the field. The processor
// counts from the end of the instruction, so readAddend takes them off: with 4 such bytes, an
// addend of 0 becomes -4.
constexpr CoffField x64Fields[] = {
    {1, Absolute64, 8},      {2, Absolute32},         {3, ImageRelative32},
    {4, PcRelative32},       {5, PcRelative32, 4, 1}, {6, PcRelative32, 4, 2},
    {7, PcRelative32, 4, 3}, {8, PcRelative32, 4, 4}, {9, PcRelative32, 4, 5}};
constexpr CoffField x86Fields[] = {{6, Absolute32}, {7, ImageRelative32}, {20, PcRelative32}};
constexpr CoffField arm64Fields[] = {
    {1, Absolute32},        {2, ImageRelative32},   {3, Arm64Branch26},    {4, Arm64Page21},
    {5, Arm64Adr21},        {6, Arm64AddLow12},     {7, Arm64AccessLow12}, {14, Absolute64, 8},
    {15, Arm64Immediate19}, {16, Arm64Immediate14}, {17, PcRelative32}};

// A name like "/4" is a place in the table of strings, so readObject has to set `strings` before
// it reads the sections.
std::string_view sectionName(const CoffInput& object, std::span<const uint8_t> header) {
  std::string_view name = cStringAt(textOf(header.first(8)), 0);
  if (!name.starts_with('/')) return name;
  size_t place = 0;
  std::from_chars(name.data() + 1, name.data() + name.size(), place);
  return cStringAt(object.strings, place);
}

enum class MemberKind : uint8_t { Object, WideObject, Import, Other };

// An ordinary object starts with its machine and its number of sections. Machine 0 followed by
// 0xffff announces another layout, which the version and then the bytes of `kind` tell apart.
MemberKind kindOf(std::span<const uint8_t> member) {
  auto start = readRecord<ShortImport>(member, 0);
  if (start.noMachine != 0 || start.marker != 0xffff) return MemberKind::Object;
  if (start.version == 0) return MemberKind::Import;
  auto header = readRecord<CoffWideFileHeader>(member, 0);
  bool isWide = std::ranges::equal(header.kind, CoffWideFileHeader{}.kind);
  return isWide ? MemberKind::WideObject : MemberKind::Other;
}

/// These three are false when the file ends too early.
bool takePart(std::span<const uint8_t> file, uint64_t offset, uint64_t size,
              std::span<const uint8_t>& part) {
  // A sum of both could wrap around: 10 plus 2^64 - 5 is 5 and would pass. The subtraction cannot,
  // as the first test has already bounded the offset.
  if (offset > file.size() || size > file.size() - offset) return false;
  part = file.subspan(offset, size);
  return true;
}

bool readSection(std::span<const uint8_t> file, size_t at, CoffInput& object) {
  std::span<const uint8_t> record;
  if (!takePart(file, at, sizeof(CoffSectionHeader), record)) return false;
  CoffInputSection section{.header = readRecord<CoffSectionHeader>(record, 0),
                           .name = sectionName(object, record)};
  const CoffSectionHeader& row = section.header;
  // Such a section keeps its size but has no bytes, and by that chooseSections knows it later.
  bool isZeroFilled = (row.characteristics & CoffUninitializedData) != 0 || row.rawData == 0;
  if (!isZeroFilled && !takePart(file, row.rawData, row.rawDataSize, section.bytes)) return false;
  uint64_t count = row.relocationCount;
  uint64_t relocations = row.relocations;
  // The 16 bits of the header are used up, so the first record holds the count, itself included:
  // 70001 means 70000 relocations that start one record later. A count of 0 is damage, as the
  // record would not count itself.
  if ((row.characteristics & CoffMoreRelocations) != 0 && count == manyRelocations) {
    count = readRecord<CoffRelocation>(file, relocations).offset;
    if (count-- == 0) return false;
    relocations += sizeof(CoffRelocation);
  }
  if (count > 0 &&
      !takePart(file, relocations, count * sizeof(CoffRelocation), section.relocations)) {
    return false;
  }
  object.sections.push_back(section);
  return true;
}

// Both layouts are brought into the wide header, so that everything after it needs one path only.
bool readObject(std::span<const uint8_t> file, CoffInput& object) {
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
  // Computed in 64 bits, since the product can be too large for 32.
  uint64_t symbolBytes = uint64_t(header.symbolCount) * object.symbolSize;
  if (!takePart(file, header.symbolTable, symbolBytes, object.symbols)) return false;
  if (symbolBytes > 0) {
    // The table of strings has no offset of its own. It follows the symbols and starts with its
    // size, which counts itself, so the first string stands at 4.
    uint64_t strings = header.symbolTable + symbolBytes;
    std::span<const uint8_t> names;
    if (!takePart(file, strings, readRecord<uint32_t>(file, strings), names)) return false;
    object.strings = textOf(names);
  }
  // A count that is too high ends at the first header outside the file.
  for (uint32_t i = 0; i < header.sectionCount; i++, at += sizeof(CoffSectionHeader)) {
    if (!readSection(file, at, object)) return false;
  }
  return true;
}

/// Calls `visit` with the number and the record of every symbol. False when one is damaged.
template <typename Visit>
bool visitSymbols(const CoffInput& object, Visit visit) {
  // Further records take up numbers too: behind a symbol at 3 with 2 of them comes the one at 6.
  // The tests let `visit` read the further records and use a positive section number as an index
  // without checks of its own. When `visit` returns false, the walk ends with the same result as
  // for damage.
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
  // The headers of imports and of wide objects agree up to the machine, so ShortImport serves for
  // both.
  uint16_t machine = kind == MemberKind::Object ? readRecord<CoffFileHeader>(member, 0).machine
                                                : readRecord<ShortImport>(member, 0).machine;
  return kind != MemberKind::Other && machine == coffMachines[architecture];
}

// The names point into the bytes of the member, not into the object, which ends with this
// function. A symbol without a section but with a value is a common variable, and the value is its
// size. `onlyValues` leaves out those as well as functions and imports.
std::vector<std::string_view> definedNames(std::span<const uint8_t> member, bool onlyValues) {
  std::vector<std::string_view> names;
  if (kindOf(member) == MemberKind::Import) {
    if (!onlyValues) names.push_back(cStringAt(textOf(member), sizeof(ShortImport)));
    return names;
  }
  CoffInput object;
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
std::string_view textAt(const CoffInput& object, int64_t section, int64_t offset) {
  // Sections count from 1 here. The name of the section remains as the answer when no named symbol
  // stands exactly at the offset.
  std::string_view text = object.sections[size_t(section - 1)].name;
  visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    bool isSection = symbol.furtherRecords > 0 && symbol.type != coffFunctionType;
    bool isNamed = symbol.storage == CoffStorage::External ||
                   (symbol.storage == CoffStorage::Static && !isSection);
    if (!isNamed || symbol.section != section || symbol.value != offset) return true;
    text = symbolText(object, i);
    return false;
  });
  return text;
}

/// The first function that a list of constructors names.
std::string_view constructorText(const CoffInput& object, const CoffInputSection& list) {
  auto row = readRecord<CoffRelocation>(list.relocations, 0);
  if (list.relocations.empty() || row.symbol >= object.symbolCount()) return list.name;
  CoffWideSymbol symbol = object.symbolAt(row.symbol);
  // An entry may refer to a whole section and keep the offset in the list itself: .text with 0x40
  // there means the function at 0x40 of .text.
  bool isSection = symbol.furtherRecords > 0 && symbol.section > 0 &&
                   symbol.section <= int64_t(object.sections.size());
  return isSection ? textAt(object, symbol.section, readRecord<uint32_t>(list.bytes, row.offset))
                   : symbolText(object, row.symbol);
}

/// Finds out which sections may have copies in other members.
bool findCopies(CoffInput& object) {
  // Two symbols matter for a section with CoffOneOfMany. Its own one has a further record that
  // says how to choose and which section it hangs on. The first external one becomes the leader,
  // whose name the copies share.
  return visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    if (symbol.section <= 0) return true;
    CoffInputSection& section = object.sections[size_t(symbol.section - 1)];
    if ((section.header.characteristics & CoffOneOfMany) == 0) return true;
    if (symbol.storage == CoffStorage::Static && symbol.furtherRecords > 0 && symbol.value == 0) {
      std::span<const uint8_t> record = object.recordAt(i + 1);
      section.selection = ComdatSelection(readRecord<uint8_t>(record, 14));
      section.associated = readRecord<uint16_t>(record, 12);
      // Wide objects keep the upper half of the number apart: 1 at 12 and 1 at 16 make section
      // 65537.
      if (record.size() == sizeof(CoffWideSymbol)) {
        section.associated |= uint32_t(readRecord<uint16_t>(record, 16)) << 16;
      }
      // findRepeatedSections uses the number as an index without another test; 0 means none.
      return section.associated <= object.sections.size();
    }
    if (section.leader < 0 && symbol.storage == CoffStorage::External) section.leader = i;
    return true;
  });
}

/// Whether another member has brought the section already.
std::vector<bool> findRepeatedSections(CoffLinker& linker, const CoffInput& object) {
  // The first member that brings the name of a leader wins; sizes and contents are not compared.
  // The names stay in `groups`, so this may run only once for an object: a second run would take
  // its own sections for copies.
  std::vector<bool> isRepeated(object.sections.size());
  for (size_t i = 0; i < isRepeated.size(); i++) {
    const CoffInputSection& section = object.sections[i];
    isRepeated[i] = section.selection != ComdatSelection::Associative && section.leader >= 0 &&
                    !linker.groups.add(symbolText(object, section.leader));
  }
  // An associative section shares the fate of the one it hangs on. That one may have a higher
  // number, hence the second pass. With 5 on 4 and 4 on 2, section 5 gets the answer for 2.
  for (size_t i = 0; i < isRepeated.size(); i++) {
    const CoffInputSection* section = &object.sections[i];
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

// Sets only the kind of the place; placeSections finds the offset after all members are loaded. A
// section that is passed over stays unlinked, and the later steps skip it. A refused one is an
// error but no damage, so the result is still true.
bool chooseSections(CoffLinker& linker, CoffInput& object) {
  if (!findCopies(object)) return false;
  std::vector<bool> isRepeated = findRepeatedSections(linker, object);
  auto refuse = [&](std::string_view what, std::string_view problem) {
    reportMember(linker.libraries, object.member, joinTexts(" cannot be linked: ", what, problem));
  };
  for (size_t i = 0; i < object.sections.size(); i++) {
    CoffInputSection& section = object.sections[i];
    uint32_t flags = section.header.characteristics;
    if (isRepeated[i] || (flags & (CoffLeftOut | CoffInformation)) != 0 ||
        startsWithAny(section.name, droppedPrefixes)) {
      continue;
    }
    int64_t size = section.header.rawDataSize;
    if (alignmentOf(section) > maximumAlignment) return false;
    if (size > 0 && startsWithAny(section.name, constructorPrefixes)) {
      refuse(constructorText(object, section), " would have to run before or after the program");
    } else if (size > 0 && section.name.starts_with(threadLocalPrefix)) {
      refuse(textAt(object, int64_t(i) + 1, 0), " is thread-local data");
    } else {
      // Zero-filled data is writable too and would land in Data if the flags came first. The size
      // is tested because an empty section has no bytes either.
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
bool findUses(CoffLinker& linker, const CoffInput& object, std::vector<bool>& uses) {
  for (const CoffInputSection& section : object.sections) {
    if (!isLinked(section.place)) continue;
    for (size_t at = 0; at < section.relocations.size(); at += sizeof(CoffRelocation)) {
      auto row = readRecord<CoffRelocation>(section.relocations, at);
      // relocateSection relies on this test and the one for the field below: it uses the symbol as
      // an index and reads the addend without asking again. A field of 4 bytes at offset 14 of 16
      // bytes is damage.
      if (row.symbol >= uses.size()) return false;
      if (row.type == 0) continue;
      const CoffField* type = coffField(linker.architecture(), row.type);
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
  // A weak name stands for another symbol as long as nobody defines it.
  return visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    if (symbol.storage != CoffStorage::WeakExternal) return true;
    if (symbol.furtherRecords == 0) return false;
    // The further record starts with the number of the other symbol. Marking it as used makes
    // enterNames ask for its name, and resolveName follows the same record later.
    auto other = readRecord<uint32_t>(object.recordAt(i + 1), 0);
    if (other < uses.size()) uses[other] = true;
    return other < uses.size();
  });
}

/// Without the word for a function of a DLL, the function itself is what the member needs.
void useImportedName(CoffLinker& linker, std::string_view text, Id<LibraryMember> user,
                     bool isWeak) {
  // When no member provides "__imp_f" but one provides "f", the use of "f" brings that member in.
  // resolveMissingName then makes a word with the address of "f".
  StaticLibraries& libraries = linker.libraries;
  if (!text.starts_with(importPrefix) || libraries.names[nameOf(libraries, text)].provider) return;
  std::string_view function = text.substr(importPrefix.size());
  if (libraries.names[nameOf(libraries, function)].provider) {
    useName(libraries, function, user, isWeak);
  }
}

/// Compilers of MinGW leave the alignment of common variables to the linker: -aligncomm:"room",6
void readCommonAlignments(CoffInput& object) {
  constexpr std::string_view option = "-aligncomm:\"";
  for (const CoffInputSection& section : object.sections) {
    if (section.name != linkerOptions) continue;
    std::string_view text = textOf(section.bytes);
    for (size_t at; (at = text.find(option)) != std::string_view::npos;) {
      text.remove_prefix(at + option.size());
      std::string_view name = text.substr(0, text.find('"'));
      // Takes off the name, the quote and the comma: 6 characters for "room". Without a closing
      // quote the name is the whole rest, and the minimum stops at its end.
      text.remove_prefix(std::min(name.size() + 2, text.size()));
      int power = 0;
      std::from_chars(text.data(), text.data() + text.size(), power);
      // The 6 of the example gives 64. The clamp keeps the shift in range and the result at 8192
      // or less.
      int64_t alignment = int64_t(1) << std::clamp(power, 0, 13);
      if (alignment > commonAlignment) object.commonAlignments.add(name, alignment);
    }
  }
}

bool enterNames(CoffLinker& linker, CoffInput& object, const std::vector<bool>& uses) {
  StaticLibraries& libraries = linker.libraries;
  // Counted by record, like the symbols of relocations. An entry stays empty for a symbol private
  // to the object, which resolveSymbol finds by its section.
  object.names.resize(uses.size());
  // Each used number has to turn up as the start of a symbol. The number of a further record never
  // does, so the count stays above 0 and the object is taken for damaged.
  auto usesLeft = std::ranges::count(uses, true);
  bool isWhole = visitSymbols(object, [&](int64_t i, const CoffWideSymbol& symbol) {
    if (uses[size_t(i)]) usesLeft--;
    const CoffInputSection* section =
        symbol.section > 0 ? &object.sections[size_t(symbol.section - 1)] : nullptr;
    bool hasPlace = section != nullptr && isLinked(section->place);
    // A symbol may stand right behind the last byte, so only a larger value is damage.
    if (hasPlace && symbol.value > section->header.rawDataSize) return false;
    bool isWeak = symbol.storage == CoffStorage::WeakExternal;
    if (symbol.storage != CoffStorage::External && !isWeak) return true;
    std::string_view text = symbolText(object, i);
    Id<LibraryName> name = nameOf(libraries, text);
    object.names[size_t(i)] = name;
    bool isCommon = !isWeak && symbol.section == coffUndefined && symbol.value > 0;
    if (isCommon) {
      defineName(libraries, name,
                 {DefinitionStrength::Common, object.member, i, symbol.value,
                  object.commonAlignments.valueOr(text, commonAlignment)});
    } else if (isWeak) {
      defineName(libraries, name, {DefinitionStrength::Weak, object.member, i});
    } else if (hasPlace || symbol.section == coffAbsolute) {
      // A symbol in a section that was left out defines nothing. Its name is entered all the same,
      // so references to it reach the copy that another member brought.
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

/// The member stands for something in a DLL. What members need of the system is imported without
/// its help; the program has to name the DLL.
void passImport(CoffLinker& linker, Id<LibraryMember> member) {
  StaticLibraries& libraries = linker.libraries;
  // A name that the program itself declares leads straight to the error. Otherwise one function
  // that a DLL of the system has is enough: the member adds no definition, and resolveMissingName
  // imports the function when it is needed.
  for (std::string_view name : definedNames(libraries.members[member].bytes, false)) {
    if (libraries.names[nameOf(libraries, name)].programSymbol) break;
    if (name.starts_with(importPrefix)) name.remove_prefix(importPrefix.size());
    WindowsFunction function =
        findWindowsFunction(linker.system, linker.architecture(), name, libraries.errors);
    if (!function.library.empty()) return;
  }
  reportMember(libraries, member, " belongs to a DLL: name the DLL itself in the program");
}

}  // namespace

const ObjectFormat coffObjectFormat{isObject, definedNames, "Windows"};

const CoffField* coffField(Architecture architecture, uint16_t type) {
  std::span<const CoffField> rows = architecture == Architecture::X64 ? std::span(x64Fields)
                                    : architecture == Architecture::X86
                                        ? std::span<const CoffField>(x86Fields)
                                        : arm64Fields;
  // Null stands for an unknown type, which findUses reports.
  auto row = std::ranges::find(rows, type, &CoffField::type);
  return row == rows.end() ? nullptr : &*row;
}

int64_t alignmentOf(const CoffInputSection& section) {
  // The bits hold the power plus one: 0x500000 gives 5 and so 16. With 0 the section asks for
  // nothing, and 1 will do.
  int64_t power = (section.header.characteristics & alignmentFlags) >> 20;
  return power == 0 ? 1 : int64_t(1) << (power - 1);
}

/// A short name stands in the table of symbols itself.
std::string_view symbolText(const CoffInput& object, int64_t index) {
  // Four zero bytes at the start mean that the next four hold a place in the strings. A short name
  // of 8 characters has no zero behind it, so the text must end with the field.
  std::span<const uint8_t> record = object.recordAt(index);
  if (readRecord<uint32_t>(record, 0) == 0) {
    return cStringAt(object.strings, readRecord<uint32_t>(record, 4));
  }
  return cStringAt(textOf(record.first(8)), 0);
}

void loadObject(CoffLinker& linker, Id<LibraryMember> member) {
  std::span<const uint8_t> bytes = linker.libraries.members[member].bytes;
  if (kindOf(bytes) == MemberKind::Import) return passImport(linker, member);
  Id<CoffInput> id = linker.objects.add({.member = member});
  // resolveName finds the object of a definition through this entry. The object stays in the list
  // when loading fails, but the error then keeps linkCoffLibraries from placing anything.
  linker.objectOf.add(member, id);
  CoffInput& object = linker.objects[id];
  auto load = [&] {
    if (!readObject(bytes, object)) return false;
    if (std::ranges::any_of(object.sections, [](const CoffInputSection& section) {
          return section.name.starts_with(importTablePrefix);
        })) {
      // Without sections nothing of the member is placed or relocated. passImport reads the names
      // from the bytes again.
      object.sections.clear();
      passImport(linker, member);
      return true;
    }
    // Has to come before enterNames, which looks up the alignments.
    readCommonAlignments(object);
    std::vector<bool> uses(size_t(object.symbolCount()));
    return chooseSections(linker, object) && findUses(linker, object, uses) &&
           enterNames(linker, object, uses);
  };
  if (!load()) reportMember(linker.libraries, member, " is damaged");
}

}  // namespace rung
