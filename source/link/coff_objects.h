#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "link/codegen_unit.h"
#include "link/coff_format.h"
#include "link/static_libraries.h"
#include "link/windows_libraries.h"
#include "support/side_column.h"

namespace rung {

/// How a field of an object is computed.
struct CoffField {
  uint16_t type = 0;
  RelocationKind kind{};
  int size = 4;
  int fromEnd = 0;  // bytes between the field and the place that its distance counts from
};

/// Null for types that are not supported.
const CoffField* coffField(Architecture architecture, uint16_t type);

enum class ComdatSelection : uint8_t { None = 0, Associative = 5 };

struct CoffInputSection {
  CoffSectionHeader header;
  std::string_view name;
  std::span<const uint8_t> bytes;        // none when it is filled with zeros
  std::span<const uint8_t> relocations;  // whole records
  ComdatSelection selection{};
  uint32_t associated = 0;  // the section that decides
  int64_t leader = -1;      // the symbol by which copies are known
  ObjectSymbol place{};     // undefined: not linked
};

/// An object of a static library.
struct CoffInput {
  Id<LibraryMember> member{};
  std::vector<CoffInputSection> sections{};  // the first one is number 1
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

/// Where a name leads.
struct CoffTarget {
  ObjectSymbol place{};    // also of a stub
  Id<LirSymbol> import{};  // the word that the system fills
  bool isResolved = false;
};

extern const ObjectFormat coffObjectFormat;

struct CoffLinker {
  CodegenUnit& unit;
  StaticLibraries libraries{coffObjectFormat, unit.target.architecture};
  WindowsLibraries system{};
  Table<CoffInput> objects{};
  Map<Id<LibraryMember>, Id<CoffInput>> objectOf{};
  Set<std::string_view> groups{};  // names of sections with copies, of which one has been taken
  SideColumn<LibraryName, CoffTarget> targets{};

  Architecture architecture() const { return unit.target.architecture; }
  bool isX86() const { return architecture() == Architecture::X86; }
};

/// Chooses what is linked of a member, and enters what it defines and needs.
void loadObject(CoffLinker& linker, Id<LibraryMember> member);

int64_t alignmentOf(const CoffInputSection& section);
std::string_view symbolText(const CoffInput& object, int64_t index);

}  // namespace rung
