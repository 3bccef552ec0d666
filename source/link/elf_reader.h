#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "link/elf_records.h"

namespace rung {

/// A section as its file describes it. Nothing but the place of its bytes has been checked.
struct ElfInputSection {
  uint32_t name = 0;
  uint32_t type = 0;
  uint64_t flags = 0;
  uint64_t size = 0;  // of a zero-filled section, which has no bytes
  uint32_t link = 0;
  uint32_t info = 0;
  uint64_t alignment = 0;
  std::span<const uint8_t> bytes;
};

enum class ElfSymbolType : uint8_t {
  None = 0,
  Variable = 1,
  Function = 2,
  Section = 3,
  ThreadLocal = 6,
  ChosenFunction = 10,  // gives the address of the function that is meant
};

struct ElfInputSymbol {
  uint32_t name = 0;
  uint8_t info = 0;
  uint16_t section = 0;
  int64_t value = 0;
  int64_t size = 0;

  int binding() const { return info >> 4; }
  ElfSymbolType type() const { return ElfSymbolType(info & 15); }
};

/// An object or a shared library, which may be damaged. Reading past an end gives zeros.
struct ElfInput {
  ElfWidth width{};
  std::vector<ElfInputSection> sections;
  std::string_view sectionNames;

  std::string_view nameOf(const ElfInputSection& section) const;
  /// The first section of the type; null when there is none.
  const ElfInputSection* find(uint32_t type) const;
  const ElfInputSection* find(ElfSectionType type) const { return find(uint32_t(type)); }
  int64_t symbolCount(const ElfInputSection& table) const {
    return int64_t(table.bytes.size()) / width.symbolSize();
  }
  ElfInputSymbol symbolAt(const ElfInputSection& table, int64_t index) const;
};

enum class ElfFileType : uint16_t { Object = 1, SharedLibrary = 3 };

bool isElfFile(std::span<const uint8_t> file, ElfFileType type, const ElfMachine& machine);
/// False when the file cannot have the sections that it names.
bool readElfSections(std::span<const uint8_t> file, ElfWidth width, ElfInput& input);

}  // namespace rung
