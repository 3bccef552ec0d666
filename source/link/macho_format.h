#pragma once

#include <cstdint>

#include "support/bytes.h"

namespace rung {

struct MachOHeader {
  uint32_t magic = 0xfeedfacf;
  uint32_t cpuType = 0;
  uint32_t cpuSubtype = 0;
  uint32_t fileType = 2;  // an executable
  uint32_t commandCount = 0;
  uint32_t commandsSize = 0;
  uint32_t flags = 0;
  uint32_t reserved = 0;
};
static_assert(sizeof(MachOHeader) == 32);

enum MachOHeaderFlag : uint32_t {
  MachONoUndefined = 1,
  MachODynamicLink = 4,
  MachOTwoLevelNames = 0x80,
  MachOPlacedAnywhere = 0x200000,
};

enum class MachOCommand : uint32_t {
  SymbolTable = 2,
  DynamicSymbolTable = 11,
  LoadLibrary = 12,
  LoadDynamicLoader = 14,
  Segment = 25,
  Uuid = 27,
  CodeSignature = 29,
  BuildVersion = 50,
  LoaderTables = 0x80000022,
  Main = 0x80000028,
};

/// The command, its length, a segment, and its sections behind it.
struct MachOSegment {
  MachOCommand command = MachOCommand::Segment;
  uint32_t size = 0;
  char name[16] = {};
  uint64_t address = 0;
  uint64_t memorySize = 0;
  uint64_t offset = 0;
  uint64_t fileSize = 0;
  uint32_t maximalProtection = 0;
  uint32_t protection = 0;
  uint32_t sectionCount = 0;
  uint32_t flags = 0;
};
static_assert(sizeof(MachOSegment) == 72);

enum MachOProtection : uint32_t { MachOReadable = 1, MachOWritable = 2, MachOExecutable = 4 };

struct MachOSection {
  char name[16] = {};
  char segment[16] = {};
  uint64_t address = 0;
  uint64_t size = 0;
  uint32_t offset = 0;
  uint32_t alignment = 4;  // a power of two
  uint32_t relocations = 0;
  uint32_t relocationCount = 0;
  uint32_t flags = 0;
  uint32_t reserved[3] = {};
};
static_assert(sizeof(MachOSection) == 80);

constexpr uint32_t machOZeroFilled = 1;
constexpr uint32_t machOInstructions = 0x80000400;

// The opcodes by which the dynamic loader moves addresses and fills in imports. The low half of the
// byte is an operand.
enum MachORebase : uint8_t {
  RebaseDone = 0,
  RebaseSetType = 0x10,
  RebaseSetSegment = 0x20,  // and an offset in it
  RebaseTimes = 0x50,
};
enum MachOBind : uint8_t {
  BindDone = 0,
  BindSetLibrary = 0x10,
  BindSetFarLibrary = 0x20,  // and its number
  BindSetSymbol = 0x40,      // and its name; operand 1: it may be missing
  BindSetType = 0x50,
  BindSetSegment = 0x70,  // and an offset in it
  BindNext = 0x90,
};
constexpr uint8_t machOPointer = 1;

// The signature has the most significant byte of each number first.
using Big32 = BigEndian<uint32_t>;
using Big64 = BigEndian<uint64_t>;

struct MachOSignature {
  Big32 magic = 0xfade0cc0;
  Big32 size;
  Big32 partCount = 1;
  Big32 partType = 0;  // the code directory
  Big32 partOffset = 20;
};
static_assert(sizeof(MachOSignature) == 20);

/// Behind it the identifier and the hash of each page. Offsets count from here.
struct MachOCodeDirectory {
  Big32 magic = 0xfade0c02;
  Big32 size;
  Big32 version = 0x20400;
  Big32 flags = 0x20002;  // without a certificate, signed by the linker
  Big32 hashOffset;
  Big32 identifierOffset = 88;
  Big32 specialHashCount;
  Big32 hashCount;
  Big32 codeLimit;  // where the signature begins
  uint8_t hashSize = 32;
  uint8_t hashType = 2;  // SHA-256
  uint8_t platform = 0;
  uint8_t pageSize = 12;  // a power of two
  Big32 reserved;
  Big32 scatterOffset;
  Big32 teamOffset;
  Big32 reserved2;
  Big64 longCodeLimit;
  Big64 executableOffset;
  Big64 executableSize;
  Big64 executableFlags = 1;  // the main program
};
static_assert(sizeof(MachOCodeDirectory) == 88);

}  // namespace rung
