#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "link/elf_records.h"
#include "lir/low_ir_module.h"
#include "object/object_module.h"

namespace rung {

struct ElfExport {
  std::string name;
  Id<LirSymbol> symbol{};
};

/// Where the tables for the dynamic loader stand in the read-only data and in the data.
struct ElfDynamicTables {
  struct Entry {
    int64_t tag = 0;
    int64_t value = 0;
    bool isTable = false;  // the value is a place in the read-only data
  };
  /// An absolute address that moves with a shared object.
  struct MovingAddress {
    SectionKind section = SectionKind::Data;
    int64_t offset = 0;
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
  std::vector<MovingAddress> movingAddresses;
};

/// Whether the loader has to write into this section.
bool movesAddressesIn(const ElfDynamicTables& tables, SectionKind section);

/// Writes one file. The module grows by what the dynamic loader needs, and its fields are patched,
/// so it cannot be written again.
struct ElfWriter {
  const LowIrModule& lir;
  ObjectModule& module;
  uint16_t machine = elfMachineX64;
  ElfWidth width{};
  int64_t entryOffset = 0;  // in the code

  bool isSharedObject = false;
  std::string sharedName;
  std::vector<ElfExport> exports;

  std::vector<std::string> errors;

  int64_t baseAddress = 0;
  std::array<int64_t, 4> sectionAddresses{};  // by `SectionKind`
  std::vector<int64_t> importSlots;           // by external: its slot in the data
  ElfDynamicTables tables;
};

/// The file; it is of no use when there are errors.
Bytes writeElfImage(ElfWriter& writer);

/// Only while the file is written. For an external the address of its slot.
int64_t elfSymbolAddress(ElfWriter& writer, Id<LirSymbol> symbol);
int64_t elfSectionAddress(const ElfWriter& writer, SectionKind section);

}  // namespace rung
