#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "link/elf_records.h"
#include "link/image_layout.h"

namespace rung {

/// Where the tables for the dynamic loader stand in the read-only data and in the data.
struct ElfDynamicTables {
  struct Entry {
    int64_t tag = 0;
    int64_t value = 0;
    bool isTable = false;  // the value is a place in the read-only data
  };
  int64_t interpreter = 0;
  int64_t interpreterSize = 0;
  int64_t strings = 0;
  int64_t stringsSize = 0;
  int64_t symbols = 0;
  int64_t symbolCount = 0;
  int64_t hash = 0;
  int64_t hashSize = 0;
  int64_t relocations = 0;
  int64_t relocationsSize = 0;
  int64_t dynamic = 0;  // in the data
  std::vector<Entry> entries;
  std::vector<AddressField> movingAddresses;  // of a shared object
};

/// Whether the loader has to write into this section.
bool movesAddressesIn(const ElfDynamicTables& tables, SectionKind section);

struct ElfWriter {
  ImageLayout& image;
  Architecture architecture = Architecture::X64;
  int64_t entryOffset = 0;  // in the code

  bool isSharedObject = false;
  std::string sharedName;
  std::vector<ImageExport> exports;

  ElfDynamicTables tables;

  const ElfMachine& machine() const { return elfMachines[architecture]; }
  ElfWidth width() const { return machine().width; }
};

/// An executable or a shared object; it is of no use when there are errors.
Bytes writeElfImage(ElfWriter& writer);

}  // namespace rung
