#pragma once

#include <cstdint>
#include <string_view>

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
  CoffInformation = 0x200,
  CoffLeftOut = 0x800,
  CoffOneOfMany = 0x1000,           // other objects may bring the same section
  CoffMoreRelocations = 0x1000000,  // see `manyRelocations`
  CoffDiscardable = 0x2000000,
  CoffExecutable = 0x20000000,
  CoffReadable = 0x40000000,
  CoffWritable = 0x80000000,
};

/// The first 2^16 relocations less one have their number in the header of the section. Of more, the
/// first record holds the number, itself included.
constexpr uint16_t manyRelocations = 0xffff;

struct [[gnu::packed, gnu::aligned(2)]] CoffRelocation {
  uint32_t offset = 0;
  uint32_t symbol = 0;
  uint16_t type = 0;
};
static_assert(sizeof(CoffRelocation) == 10);

enum class CoffStorage : uint8_t { External = 2, Static = 3, Section = 104, WeakExternal = 105 };

/// Symbols are counted with the records that follow some of them.
struct [[gnu::packed, gnu::aligned(2)]] CoffSymbol {
  char name[8] = {};  // four zeros and a place in the table of names when it is longer
  uint32_t value = 0;
  int16_t section = 0;  // 1 is the first one
  uint16_t type = 0;
  CoffStorage storage = CoffStorage::External;
  uint8_t furtherRecords = 0;
};
static_assert(sizeof(CoffSymbol) == 18);

/// Objects with more than 65,279 sections have a header of their own and longer symbols.
struct CoffWideFileHeader {
  uint16_t noMachine = 0;
  uint16_t marker = 0xffff;
  uint16_t version = 2;
  uint16_t machine = 0;
  uint32_t timestamp = 0;
  uint8_t kind[16] = {0xc7, 0xa1, 0xba, 0xd1, 0xee, 0xba, 0xa9, 0x4b,
                      0xaf, 0x20, 0xfa, 0xf6, 0x6a, 0xa4, 0xdc, 0xb8};
  uint32_t unused[4] = {};
  uint32_t sectionCount = 0;
  uint32_t symbolTable = 0;
  uint32_t symbolCount = 0;
};
static_assert(sizeof(CoffWideFileHeader) == 56);

struct CoffWideSymbol {
  char name[8] = {};
  uint32_t value = 0;
  int32_t section = 0;
  uint16_t type = 0;
  CoffStorage storage = CoffStorage::External;
  uint8_t furtherRecords = 0;
};
static_assert(sizeof(CoffWideSymbol) == 20);

/// A member of an import library that stands for one function. Its name and that of the DLL follow.
struct ShortImport {
  uint16_t noMachine = 0;
  uint16_t marker = 0xffff;
  uint16_t version = 0;  // 0, unlike other members that begin like this
  uint16_t machine = 0;
  uint32_t timestamp = 0;
  uint32_t dataSize = 0;
  uint16_t hint = 0;
  uint16_t type = 0;  // 4: code by its name; 8: without the first character
};
static_assert(sizeof(ShortImport) == 20);

constexpr int16_t coffUndefined = 0;
constexpr int16_t coffAbsolute = -1;
constexpr uint16_t coffFunctionType = 0x20;

constexpr KindTable<Architecture, uint16_t> coffMachines({
    {Architecture::X64, 0x8664},
    {Architecture::X86, 0x14c},
    {Architecture::Arm64, 0xaa64},
    {Architecture::Wasm32, 0},
});

/// On 32-bit x86 the names of C stand behind this.
constexpr std::string_view x86NamePrefix = "_";

}  // namespace rung
