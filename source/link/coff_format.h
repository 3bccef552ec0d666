#pragma once

#include <cstdint>

#include "model/target.h"
#include "support/kind_table.h"

namespace rung {

// Object files, executables and libraries of Windows have these records in common.

struct CoffFileHeader {
  uint16_t machine = 0;
  uint16_t sectionCount = 0;
  uint32_t timestamp = 0;
  uint32_t symbolTable = 0;
  uint32_t symbolCount = 0;
  uint16_t optionalHeaderSize = 0;
  uint16_t characteristics = 0;
};
static_assert(sizeof(CoffFileHeader) == 20);

struct CoffSectionHeader {
  char name[8] = {};
  uint32_t virtualSize = 0;
  uint32_t virtualAddress = 0;
  uint32_t rawDataSize = 0;
  uint32_t rawData = 0;  // places in the file
  uint32_t relocations = 0;
  uint32_t lineNumbers = 0;
  uint16_t relocationCount = 0;
  uint16_t lineNumberCount = 0;
  uint32_t characteristics = 0;
};
static_assert(sizeof(CoffSectionHeader) == 40);

enum CoffSectionFlag : uint32_t {
  CoffCode = 0x20,
  CoffInitializedData = 0x40,
  CoffUninitializedData = 0x80,
  CoffDiscardable = 0x2000000,
  CoffExecutable = 0x20000000,
  CoffReadable = 0x40000000,
  CoffWritable = 0x80000000,
};

constexpr KindTable<Architecture, uint16_t> coffMachines({
    {Architecture::X64, 0x8664},
    {Architecture::X86, 0x14c},
    {Architecture::Arm64, 0xaa64},
    {Architecture::Wasm32, 0},
});

}  // namespace rung
