#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "link/codegen_unit.h"
#include "link/elf_reader.h"
#include "link/static_libraries.h"

namespace rung {

/// How a field of an object uses its symbol.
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

/// Null for relocations that are not supported.
const FieldType* fieldType(Architecture architecture, uint32_t type);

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
};

extern const ObjectFormat elfObjectFormat;

struct ElfLinker {
  CodegenUnit& unit;
  bool isSharedObject = false;
  bool linksFrames = false;  // of the stack, for exceptions
  bool needsFrames = false;
  StaticLibraries libraries{elfObjectFormat, unit.target.architecture};
  Table<LoadedObject> objects{};
  Map<Id<LibraryMember>, Id<LoadedObject>> objectOf{};
  Set<std::string_view> groups{};  // of which a copy has been taken
  Column<LibraryName, NameTarget> targets{};
  Map<std::pair<SectionKind, int64_t>, int64_t> tableEntries{};  // by what they point to

  Architecture architecture() const { return unit.target.architecture; }
  ElfWidth width() const { return elfMachines[architecture()].width; }
};

/// Chooses what is linked of a member, and enters what it defines and needs.
void loadObject(ElfLinker& linker, Id<LibraryMember> member);

/// Whether the section tells how exceptions find their way up the stack.
bool isFrameSection(const LoadedObject& object, const ElfInputSection& section);
bool isRelocationTable(const ElfInputSection& section);

// Instead of a section, for symbols that have none.
constexpr uint32_t undefinedSection = 0;
constexpr uint32_t absoluteSection = 0xfffffff1;
constexpr uint32_t commonSection = 0xfffffff2;
constexpr uint32_t invalidSection = 0xffffffff;

/// The section of a symbol, or one of the numbers above.
uint32_t sectionOf(const LoadedObject& object, const ElfInputSymbol& symbol, int64_t index);
/// The name of a symbol; those of sections have the name of the section.
std::string_view symbolText(const LoadedObject& object, int64_t index);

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

}  // namespace rung
