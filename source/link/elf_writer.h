#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "link/elf_records.h"
#include "link/image_layout.h"
#include "link/shared_imports.h"

namespace rung {

/// Where the tables for the dynamic loader stand in the read-only data and in the data.
struct ElfDynamicTables {
  struct Entry {
    int64_t tag = 0;
    int64_t value = 0;
    bool isTable = false;  // the value is a place in the read-only data
  };
  struct Symbol {
    std::string_view name;
    uint8_t info = 0;
    Id<LirSymbol> offered{};  // of an export
    ObjectSymbol place{};     // of a copied variable
    int64_t size = 0;
    std::string_view library;  // of an import or a copied variable
    std::string_view version;  // that it has to have there
    bool isImport() const { return !offered && place.section == SectionKind::Undefined; }
  };
  /// A field that the loader writes.
  struct Relocation {
    SectionKind section = SectionKind::Data;
    int64_t offset = 0;
    int64_t type = 0;
    int64_t symbol = 0;  // 0: the address in the field moves
    int64_t addend = 0;
  };
  int64_t interpreter = 0;
  int64_t interpreterSize = 0;
  int64_t strings = 0;
  int64_t stringsSize = 0;
  int64_t symbolTable = 0;
  int64_t hash = 0;
  int64_t hashSize = 0;
  int64_t relocationTable = 0;
  int64_t versions = 0;
  int64_t versionNeeds = 0;
  int64_t versionNeedCount = 0;
  int64_t dynamic = 0;  // in the data
  std::vector<Entry> entries;
  std::vector<Symbol> symbols{{}};  // the first one is empty
  std::vector<Relocation> relocations;
};

/// Whether the loader has to write into this section.
bool writesInto(const ElfDynamicTables& tables, SectionKind section);

struct ElfWriter {
  ImageLayout& image;
  Architecture architecture = Architecture::X64;
  int64_t entryOffset = 0;  // in the code

  bool isSharedObject = false;
  std::string sharedName;
  std::vector<ImageExport> exports;
  SharedImports imports{};

  ElfDynamicTables tables;

  const ElfMachine& machine() const { return elfMachines[architecture]; }
  ElfWidth width() const { return machine().width; }
};

/// An executable or a shared object; it is of no use when there are errors. Takes the code out of
/// the module.
Bytes writeElfImage(ElfWriter& writer);

}  // namespace rung
