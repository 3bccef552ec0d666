#pragma once

#include <cstdint>
#include <string_view>

#include "model/target.h"
#include "support/bytes.h"
#include "support/kind_table.h"

namespace rung {

// Files come in two widths. Most fields of the narrow one have 4 bytes, and some records have their
// fields in another order.
struct ElfWidth {
  int pointerBits = 64;

  bool is64() const { return pointerBits == 64; }
  int64_t wordSize() const { return is64() ? 8 : 4; }
  int64_t fileHeaderSize() const { return is64() ? 64 : 52; }
  int64_t programHeaderSize() const { return is64() ? 56 : 32; }
  int64_t sectionHeaderSize() const { return is64() ? 64 : 40; }
  int64_t symbolSize() const { return is64() ? 24 : 16; }
  int64_t relocationSize() const { return is64() ? 24 : 8; }
};

/// What differs between the processors.
struct ElfMachine {
  uint16_t number = 0;
  ElfWidth width{};
  std::string_view loader;  // the dynamic loader of Linux
  // Relocations that the dynamic loader applies.
  int64_t importType = 0;
  int64_t copyType = 0;
  int64_t movingAddressType = 0;
  // Relocations of object files. Other kinds than these concern single instructions.
  int64_t relative32Type = 0;
  int64_t absolute32Type = 0;
  int64_t absolute64Type = 0;  // 0: none
  int64_t threadBlockAlignment = 8;
};
extern const KindTable<Architecture, ElfMachine> elfMachines;

enum class ElfSegmentType : uint32_t {
  Load = 1,
  Dynamic = 2,
  Interpreter = 3,
  ProgramHeaders = 6,
  ThreadLocal = 7,
  FrameHeader = 0x6474e550,
  Stack = 0x6474e551,
};

enum ElfSegmentFlag : uint32_t { ElfExecutable = 1, ElfWritable = 2, ElfReadable = 4 };

struct ElfSegment {
  ElfSegmentType type{};
  uint32_t flags = ElfReadable;
  int64_t offset = 0;
  int64_t address = 0;
  int64_t fileSize = 0;
  int64_t memorySize = 0;
  int64_t alignment = 0;  // 0: the usual one of the type
};

enum class ElfSectionType : uint32_t {
  None = 0,
  Program = 1,
  SymbolTable = 2,
  Strings = 3,
  RelocationsWithAddend = 4,
  Hash = 5,
  Dynamic = 6,
  ZeroFilled = 8,
  Relocations = 9,
  DynamicSymbols = 11,
};

enum ElfSectionFlag : uint32_t { ElfSectionWrite = 1, ElfSectionAlloc = 2, ElfSectionExecute = 4 };

struct ElfSection {
  std::string_view name;
  ElfSectionType type{};
  uint32_t flags = 0;
  int64_t address = 0;
  int64_t offset = 0;
  int64_t size = 0;
  uint32_t link = 0;
  uint32_t info = 0;
  int64_t alignment = 1;
  int64_t entrySize = 0;
};

/// `name` is its place in the string table; `info` holds binding and type.
void appendElfSymbol(Bytes& bytes, ElfWidth width, int64_t name, uint8_t info, int64_t section,
                     int64_t value = 0, int64_t size = 0);
/// The narrow form keeps the addend where the relocation applies.
void appendElfRelocation(Bytes& bytes, ElfWidth width, int64_t offset, int64_t symbol, int64_t type,
                         int64_t addend = 0);
void appendElfProgramHeader(Bytes& bytes, ElfWidth width, const ElfSegment& segment);
void appendElfSectionHeader(Bytes& bytes, ElfWidth width, const ElfSection& section,
                            int64_t nameOffset);

}  // namespace rung
