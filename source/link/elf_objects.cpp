/*
 * Takes a member of a static library, a relocatable ELF object, into the link. It picks the
 * sections that go into the program, records how they use each symbol, and enters the names that
 * the object defines and needs. Each of these steps reads what the one before has left: first the
 * places of the sections, then the uses by symbol. A step that returns false ends the loading, and
 * the member is reported as damaged. Well-formed input that cannot be linked is reported on the
 * spot, and the work goes on.
 */
#include "link/elf_objects.h"

#include <algorithm>

#include "support/text.h"

namespace rung {
namespace {

constexpr int weakBinding = 2;
constexpr uint32_t groupType = 17;
constexpr uint32_t firstConstructorType = 14;  // of three: before the program, behind it, earlier
constexpr uint32_t lastConstructorType = 16;
constexpr uint32_t sectionNumbersType = 18;
constexpr uint64_t threadLocalFlag = 0x400;
constexpr uint64_t maximumAlignment = 0x10000;
constexpr int64_t maximumSize = int64_t(1) << 31;
// Far below the limit of 64 bits, so that a value and an addend can be added without overflow:
// twice 2^47 is only 2^48.
constexpr int64_t maximumAddend = int64_t(1) << 47;

/// Sections for tools, which programs do without.
constexpr std::string_view toolPrefixes[] = {".note", ".sframe"};
// How exceptions find their way up the stack. Only C++ asks for that; other programs save the
// space.
constexpr std::string_view frameSection = ".eh_frame";
constexpr std::string_view handlerPrefix = ".gcc_except_table";
constexpr std::string_view handlerReferences = ".DW.ref.";
constexpr std::string_view handlerSuffix = "_personality_v0";
constexpr uint32_t frameType = 0x70000001;  // some compilers use it
constexpr std::string_view threadLocalProblem = " is thread-local data";
constexpr std::string_view constructorSections[] = {".ctors", ".dtors", ".init", ".fini"};

using enum RelocationKind;

// A row holds the relocation number, the kind of field, the use of the symbol and the size in
// bytes, which is 4 where it is left out. Several numbers may share a kind and a use, as 9, 41 and
// 42 do here.
constexpr FieldType x64Fields[] = {
    {1, Absolute64, FieldUse::Address, 8}, {2, PcRelative32, FieldUse::Address},
    {4, PcRelative32, FieldUse::Call},     {9, PcRelative32, FieldUse::Entry},
    {10, Absolute32, FieldUse::Address},   {11, Absolute32, FieldUse::Address},
    {41, PcRelative32, FieldUse::Entry},   {42, PcRelative32, FieldUse::Entry}};
// The kind alone does not tell what is wanted: GotRelative32 stands both for the symbol itself (9)
// and for the place that holds its address (3 and 43). Number 10 asks only for the table, so it
// does not make its symbol needed.
constexpr FieldType x86Fields[] = {
    {1, Absolute32, FieldUse::Address},    {2, PcRelative32, FieldUse::Address},
    {3, GotRelative32, FieldUse::Entry},   {4, PcRelative32, FieldUse::Call},
    {9, GotRelative32, FieldUse::Address}, {10, PcRelative32, FieldUse::Table},
    {43, GotRelative32, FieldUse::Entry}};
// The five numbers with Arm64AccessLow12 belong to loads and stores of different widths, which the
// row does not tell apart.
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
    {312, Arm64Load64Low12, FieldUse::Entry},   {313, Arm64TableLoad, FieldUse::Entry},
    {314, PcRelative32, FieldUse::Call}};

// Any architecture other than X64 and X86 gets the Arm64 rows. The span is spelled out because
// arrays of different lengths have no common type in a conditional expression.
std::span<const FieldType> fieldTypes(Architecture architecture) {
  if (architecture == Architecture::X64) return x64Fields;
  return architecture == Architecture::X86 ? std::span<const FieldType>(x86Fields) : arm64Fields;
}

/// 0 says as little as 1.
bool isAlignment(uint64_t number) {
  // A power of two has a single bit, which the number below it lacks: 16 & 15 is 0, but 24 & 23 is
  // 16, so 24 is refused.
  return number <= maximumAlignment && (number & (number - 1)) == 0;
}

/// For sums: more is too much in any case.
int64_t countedSize(uint64_t size) { return int64_t(std::min(size, uint64_t(maximumSize))); }

/// Larger numbers come from damaged files.
bool isAddend(int64_t number) { return number < maximumAddend && number > -maximumAddend; }

bool isObject(std::span<const uint8_t> member, Architecture architecture) {
  return isElfFile(member, ElfFileType::Object, elfMachines[architecture]);
}

// With `onlyValues`, just the variables count that are neither weak nor common. The names are
// views into the bytes of the member and last no longer than those. A member that cannot be read
// gives an empty list, not an error.
std::vector<std::string_view> definedNames(std::span<const uint8_t> member, bool onlyValues) {
  ElfInput file;
  // No architecture is passed in, so the width comes from the file itself: byte 4 of an ELF header
  // is 2 for 64 bits.
  ElfWidth width{readRecord<uint8_t>(member, 4) == 2 ? 64 : 32};
  const ElfInputSection* symbols = nullptr;
  if (readElfSections(member, width, file)) symbols = file.find(ElfSectionType::SymbolTable);
  if (symbols == nullptr || symbols->link >= file.sections.size()) return {};
  std::string_view strings = textOf(file.sections[symbols->link].bytes);
  std::vector<std::string_view> names;
  // Entry 0 of an ELF symbol table is reserved and names nothing, so the loops over symbols begin
  // at 1.
  for (int64_t i = 1; i < file.symbolCount(*symbols); i++) {
    ElfInputSymbol symbol = file.symbolAt(*symbols, i);
    // Binding 0 is local: other members cannot see such a symbol.
    bool isDefined = symbol.binding() != 0 && symbol.section != undefinedSection;
    // The section number is still the raw one of 16 bits here, not one from sectionOf, so the
    // constant is cut to match: 0xfffffff2 becomes 0xfff2.
    bool hasValue = symbol.type() == ElfSymbolType::Variable && symbol.binding() != weakBinding &&
                    symbol.section != uint16_t(commonSection);
    if (isDefined && (hasValue || !onlyValues)) names.push_back(cStringAt(strings, symbol.name));
  }
  return names;
}

/// The function or variable that stands there, for messages.
std::string_view textAt(const LoadedObject& object, uint32_t section, int64_t offset) {
  // Only a symbol that begins exactly at the offset counts, and the first one wins. Without one,
  // the name of the section has to do.
  for (int64_t i = 1; i < object.file.symbolCount(*object.symbols); i++) {
    ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, i);
    std::string_view text = cStringAt(object.strings, symbol.name);
    // Compilers for Arm64 add names of their own, such as $x and .LANCHOR0.
    bool isNamed = symbol.type() != ElfSymbolType::Section && !text.empty() && text[0] != '$' &&
                   !text.starts_with(".L");
    if (isNamed && symbol.value == offset && sectionOf(object, symbol, i) == section) return text;
  }
  return object.file.nameOf(object.file.sections[section]);
}

/// The first function that a list of constructors names.
std::string_view constructorText(const LoadedObject& object, uint32_t list) {
  // This stays the answer when no relocation fills the list.
  std::string_view text = object.file.nameOf(object.file.sections[list]);
  for (const ElfInputSection& table : object.file.sections) {
    if (!isRelocationTable(table) || table.info != list) continue;
    visitRelocations(object, table, [&](const InputRelocation& row) {
      ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, row.symbol);
      uint32_t section = sectionOf(object, symbol, row.symbol);
      // A relocation may name just a section and put the position into the addend. With the
      // section symbol of .text and addend 0x40, the function wanted is the one whose value is
      // 0x40 there.
      text = symbol.type() == ElfSymbolType::Section && section < object.file.sections.size()
                 ? textAt(object, section, row.addend)
                 : symbolText(object, row.symbol);
      // One row is enough. False only stops the visit here and does not mean damage, which is why
      // the result of visitRelocations is not looked at.
      return false;
    });
  }
  return text;
}

/// Marks the sections of groups that another member has brought already.
std::vector<bool> findRepeatedSections(ElfLinker& linker, const LoadedObject& object) {
  // Also enters the groups of this object in `linker.groups`, so it may run only once for an
  // object: a second run would find its own groups taken and mark their sections as repeated.
  std::vector<bool> isRepeated(object.file.sections.size());
  for (const ElfInputSection& group : object.file.sections) {
    bool sharesCopies = (readRecord<uint32_t>(group.bytes, 0) & 1) != 0;
    if (group.type != groupType || !sharesCopies) continue;
    if (linker.groups.add(symbolText(object, group.info))) continue;
    // The first four bytes are the flags; section numbers of four bytes each follow. A group of 12
    // bytes thus lists two sections, at 4 and 8.
    for (size_t at = 4; at + 4 <= group.bytes.size(); at += 4) {
      auto section = readRecord<uint32_t>(group.bytes, at);
      if (section < isRepeated.size()) isRepeated[section] = true;
    }
  }
  return isRepeated;
}

// The references to handlers are looked for anywhere in the name, the other texts only at its
// start.
bool isLeftOut(const ElfLinker& linker, std::string_view name) {
  auto startsWith = [&](std::string_view prefix) { return name.starts_with(prefix); };
  if (std::ranges::any_of(toolPrefixes, startsWith)) return true;
  return !linker.linksFrames && (startsWith(frameSection) || startsWith(handlerPrefix) ||
                                 name.find(handlerReferences) != std::string_view::npos);
}

// The dot keeps longer words apart: .ctors.100 is a list, .initial is not. For the same reason
// .init_array does not match .init by name and is recognized by its type.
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
  // Section 0 is reserved in ELF. A section that is passed over keeps its empty place, which means
  // that it is not linked.
  for (uint32_t i = 1; i < object.places.size(); i++) {
    const ElfInputSection& section = object.file.sections[i];
    std::string_view name = object.file.nameOf(section);
    bool isZeroFilled = section.type == uint32_t(ElfSectionType::ZeroFilled);
    bool isProgram = isZeroFilled || section.type == uint32_t(ElfSectionType::Program) ||
                     section.type == frameType;
    // Without the Alloc flag a section takes no memory in the running program, as with debug
    // information.
    if ((section.flags & ElfSectionAlloc) == 0 || isRepeated[i] || isLeftOut(linker, name)) {
      continue;
    }
    // An empty list has nothing to run, so it is no error and is treated like other sections.
    if (section.size > 0 && isConstructorList(section, name)) {
      reportMember(linker.libraries, object.member,
                   joinTexts(" cannot be linked: ", constructorText(object, i),
                             " would have to run before or after the program"));
    } else if (section.size > 0 && (section.flags & threadLocalFlag) != 0) {
      reportMember(linker.libraries, object.member,
                   joinTexts(" cannot be linked: ", textAt(object, i, 0), threadLocalProblem));
    } else if (isProgram) {
      if (!isAlignment(section.alignment)) return false;
      // The order decides: zero-filled sections are usually writable too and must not end up in
      // Data, and a section that is both executable and writable counts as code.
      SectionKind kind = isZeroFilled                               ? SectionKind::ZeroInit
                         : (section.flags & ElfSectionExecute) != 0 ? SectionKind::Code
                         : (section.flags & ElfSectionWrite) != 0   ? SectionKind::Data
                                                                    : SectionKind::ReadOnlyData;
      object.places[i].section = kind;
      takeRoom(linker.libraries, object.member, countedSize(section.size),
               int64_t(section.alignment));
    }
  }
  return true;
}

/// Which symbols the linked sections refer to, and how. False when the object is damaged.
bool findUses(ElfLinker& linker, LoadedObject& object, std::vector<uint8_t>& uses) {
  for (const ElfInputSection& table : object.file.sections) {
    if (!isRelocationTable(table)) continue;
    // Has to come before the visit, since visitRelocations takes `table.info` as an index without
    // checking it.
    if (table.info >= object.places.size()) return false;
    if (!isLinked(object.places[table.info])) continue;
    auto room = int64_t(object.file.sections[table.info].bytes.size());
    bool isWhole = visitRelocations(object, table, [&](const InputRelocation& row) {
      if (row.symbol >= uses.size() || !isAddend(row.addend)) return false;
      const FieldType* type = fieldType(linker.architecture(), row.type);
      if (type != nullptr) {
        uses[row.symbol] |= uint8_t(type->use);
        // visitRelocations has checked only the first byte of the field; this checks its end. An
        // 8-byte field at offset 12 of a 16-byte section would end at 20 and counts as damage.
        return int64_t(row.offset) + type->size <= room;
      }
      std::string_view symbol = symbolText(object, row.symbol);
      ElfInputSymbol target = object.file.symbolAt(*object.symbols, row.symbol);
      uint32_t section = sectionOf(object, target, row.symbol);
      // The numbers for absolute, common and invalid symbols lie beyond all sections, so they must
      // not be used as an index.
      if (section < object.file.sections.size() &&
          (object.file.sections[section].flags & threadLocalFlag) != 0) {
        return true;  // an error already
      }
      // Catches thread-local symbols that another member defines, which have no section here to
      // tell by.
      if (target.type() == ElfSymbolType::ThreadLocal) {
        reportMember(linker.libraries, object.member,
                     joinTexts(" cannot be linked: ", symbol, threadLocalProblem));
      } else if (row.type != 0) {
        // Relocation type 0 asks for nothing and passes silently. After a report the visit goes
        // on, so that further problems of the member are named as well.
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

/// An old version of a name that no member has is one of the system's, whose present one will do.
std::string_view referredName(StaticLibraries& libraries, std::string_view text) {
  // With no provider for `open@V1`, the reference becomes one to `open`. If a member has the
  // versioned name, the reference keeps it.
  size_t version = text.find('@');
  if (version == std::string_view::npos || libraries.names[nameOf(libraries, text)].provider) {
    return text;
  }
  return text.substr(0, version);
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
    // A value equal to the size is fine, as a symbol may mark the end of its section. The cast
    // turns a negative value into a huge one, so that it is refused too. Local symbols are checked
    // as well.
    if (section == invalidSection ||
        (hasPlace && uint64_t(symbol.value) > object.file.sections[section].size)) {
      return false;
    }
    std::string_view text = plainName(libraries, cStringAt(object.strings, symbol.name));
    if (section == undefinedSection) text = referredName(libraries, text);
    if (symbol.binding() == 0 || text.empty()) continue;
    // The mere mention of such a name is enough, whether it is defined here or only referred to.
    if (text.ends_with(handlerSuffix)) linker.needsFrames = true;
    bool isWeak = symbol.binding() == weakBinding;
    Id<LibraryName> name = nameOf(libraries, text);
    object.names[size_t(i)] = name;
    LibraryDefinition definition{isWeak ? DefinitionStrength::Weak : DefinitionStrength::Strong,
                                 object.member, i};
    // A common symbol has no place yet: its value is the alignment, not an offset. Value 8 and
    // size 40 ask for 40 bytes at a multiple of 8. The strength becomes Common even if the binding
    // is weak.
    if (section == commonSection) {
      if (!isAlignment(uint64_t(symbol.value))) return false;
      definition.strength = DefinitionStrength::Common;
      definition.size = countedSize(uint64_t(symbol.size));
      definition.alignment = std::max<int64_t>(symbol.value, 1);
    }
    if (section == absoluteSection && !isAddend(symbol.value)) return false;
    // A symbol in a section that is not linked, such as a repeated copy of a group, defines
    // nothing. Its uses are still entered below by name, and so can lead to the copy that was
    // taken.
    if (hasPlace || section == commonSection || section == absoluteSection) {
      defineName(libraries, name, definition);
    }
    // Table alone does not need the symbol. Together with another use, as in 8 | 1, the name is
    // needed.
    if (uses[size_t(i)] == 0 || uses[size_t(i)] == uint8_t(FieldUse::Table)) continue;
    // Only a reference can be weak in this sense; using a weak definition of the object's own is
    // an ordinary use.
    useName(libraries, text, object.member, isWeak && section == undefinedSection);
    // nameOf may have added names since the last round, so the column has to grow before it is
    // indexed.
    linker.targets.growTo(libraries.names.size(), {});
    linker.targets[name].uses |= uses[size_t(i)];
  }
  return true;
}

}  // namespace

const ObjectFormat elfObjectFormat{isObject, definedNames, "Linux", "@@"};

// Searches the rows of one architecture, as the same number means different things on each. The
// pointer leads into a constant table and stays valid.
const FieldType* fieldType(Architecture architecture, uint32_t type) {
  for (const FieldType& row : fieldTypes(architecture)) {
    if (row.type == type) return &row;
  }
  return nullptr;
}

// Widens the 16-bit number so that special values cannot be mistaken for real sections in very
// large files: 0xfff1 becomes 0xfffffff1, which is absoluteSection. Other special values are
// invalid.
uint32_t sectionOf(const LoadedObject& object, const ElfInputSymbol& symbol, int64_t index) {
  constexpr uint32_t firstSpecial = 0xff00;
  constexpr uint32_t standsElsewhere = 0xffff;
  uint32_t section = symbol.section;
  if (section == standsElsewhere) {
    // The real number did not fit into 16 bits and stands in a separate table with four bytes for
    // each symbol, so that of symbol 5 is at byte 20. It may itself be above 0xff00 and is then an
    // ordinary section.
    section = readRecord<uint32_t>(object.symbolSectionNumbers, size_t(index) * 4);
  } else if (section >= firstSpecial) {
    section |= 0xffff0000;
    return section == absoluteSection || section == commonSection ? section : invalidSection;
  }
  return section < object.file.sections.size() ? section : invalidSection;
}

bool isRelocationTable(const ElfInputSection& section) {
  return section.type == uint32_t(ElfSectionType::Relocations) ||
         section.type == uint32_t(ElfSectionType::RelocationsWithAddend);
}

// Compares the whole name, while isLeftOut goes by the start of it.
bool isFrameSection(const LoadedObject& object, const ElfInputSection& section) {
  return object.file.nameOf(section) == frameSection;
}

std::string_view symbolText(const LoadedObject& object, int64_t index) {
  ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, index);
  uint32_t section = sectionOf(object, symbol, index);
  bool isSection = symbol.type() == ElfSymbolType::Section && section < object.file.sections.size();
  return isSection ? object.file.nameOf(object.file.sections[section])
                   : cStringAt(object.strings, symbol.name);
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
    // Points into `file.sections`, so no section may be added or removed from here on.
    object.symbols = file.find(ElfSectionType::SymbolTable);
    if (object.symbols == nullptr || object.symbols->link >= file.sections.size()) return false;
    object.strings = textOf(file.sections[object.symbols->link].bytes);
    if (const ElfInputSection* numbers = file.find(sectionNumbersType)) {
      object.symbolSectionNumbers = numbers->bytes;
    }
    // One set of FieldUse bits for each symbol; it is needed only while loading.
    std::vector<uint8_t> uses(size_t(file.symbolCount(*object.symbols)));
    return chooseSections(linker, object) && findUses(linker, object, uses) &&
           enterNames(linker, id, uses);
  };
  if (!load()) reportMember(linker.libraries, member, " is damaged");
}

}  // namespace rung
