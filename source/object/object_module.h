#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "frontend/source_files.h"
#include "support/bytes.h"
#include "support/table.h"

namespace rung {

struct LirSymbol;
struct LirLocationRecord;

enum class SectionKind : int8_t {
  Undefined = -1,
  Code = 0,
  ReadOnlyData = 1,
  Data = 2,
  ZeroInit = 3,  // has a size but no bytes
  Absolute = 4,  // no section: the offset is the address
};

/// How a field is computed: S is the address of the target symbol, A the addend, T = S + A, and P
/// the address of the field. From `Arm64Branch26` to `Arm64Adr21` the field is a part of an
/// instruction, which `patchArm64Instruction` writes.
enum class RelocationKind : int8_t {
  PcRelative32 = 0,       // T - (P + 4)
  Absolute64 = 1,         // T
  ImageRelative32 = 2,    // T minus the image base
  Absolute32 = 3,         // T
  Arm64Branch26 = 4,      // B, BL
  Arm64Page21 = 5,        // ADRP
  Arm64AddLow12 = 6,      // ADD
  Arm64Load64Low12 = 7,   // LDR of 64 bits
  Arm64AccessLow12 = 8,   // loads and stores, scaled by the size of the access
  Arm64Immediate19 = 9,   // B.cond, CBZ, CBNZ, LDR of a literal
  Arm64Immediate14 = 10,  // TBZ, TBNZ
  Arm64Adr21 = 11,        // ADR
  GotRelative32 = 12,     // T minus the address of `gotBaseSymbol`
  Arm64TableLoad = 13,    // LDR of 64 bits: T minus the start of the page of `gotBaseSymbol`
  // WebAssembly: numbers that take all the bytes that they may need, so that none has to move.
  WasmFunction = 14,   // the number of the function, 5 bytes
  WasmType = 15,       // the number of a type, which is the addend, 5 bytes
  WasmAddress64 = 16,  // T, 10 bytes
  WasmAddress32 = 17,  // T, 5 bytes
  Last = WasmAddress32,
};

/// How many bytes a field has at least.
constexpr int64_t fieldSize(RelocationKind kind) {
  switch (kind) {
    case RelocationKind::Absolute64: return 8;
    case RelocationKind::WasmAddress64: return 10;
    case RelocationKind::WasmFunction:
    case RelocationKind::WasmType:
    case RelocationKind::WasmAddress32: return 5;
    case RelocationKind::PcRelative32:
    case RelocationKind::ImageRelative32:
    case RelocationKind::Absolute32:
    case RelocationKind::Arm64Branch26:
    case RelocationKind::Arm64Page21:
    case RelocationKind::Arm64AddLow12:
    case RelocationKind::Arm64Load64Low12:
    case RelocationKind::Arm64AccessLow12:
    case RelocationKind::Arm64Immediate19:
    case RelocationKind::Arm64Immediate14:
    case RelocationKind::Arm64Adr21:
    case RelocationKind::GotRelative32:
    case RelocationKind::Arm64TableLoad: return 4;
  }
  failCheck("unknown kind of relocation");
}

struct ObjectSymbol {
  SectionKind section = SectionKind::Undefined;
  int64_t offset = -1;

  friend bool operator==(const ObjectSymbol&, const ObjectSymbol&) = default;
};

/// Patches a field in the code, the read-only data or the data.
struct ObjectRelocation {
  SectionKind section = SectionKind::Code;
  int64_t offset = 0;
  RelocationKind kind = RelocationKind::PcRelative32;
  Id<LirSymbol> target{};
  int64_t addend = 0;

  friend bool operator==(const ObjectRelocation&, const ObjectRelocation&) = default;
};

/// A function in the code section, the stub of its stack check included. Its texts belong to the
/// text pool, or to the bytes of a stored unit.
struct EmittedFunction {
  int64_t start = 0;
  int64_t end = 0;
  std::string_view text;  // its name in the source
  std::string_view linkName;
  int64_t alignment = 16;  // wherever the function goes, `start` keeps its place between multiples

  friend bool operator==(const EmittedFunction&, const EmittedFunction&) = default;
};

struct CallSite {
  int64_t offset = 0;  // the return address: code offset behind the call
  SourceLocation location{};
  Id<LirLocationRecord> scope{};  // the innermost inlined function that the call stands in

  friend bool operator==(const CallSite&, const CallSite&) = default;
};

/// The object file in memory: back ends and readers of libraries fill it, writers of images patch
/// and write it. Symbols have the numbers that they have in the `LowIrModule`; readers of libraries
/// add theirs behind them. Functions and call sites stand in the order of the code.
struct ObjectModule {
  Bytes code;
  Bytes readOnlyData;
  Bytes data;
  int64_t zeroInitSize = 0;
  std::array<int64_t, 4> alignments{16, 16, 16, 16};  // at least, by `SectionKind`
  std::vector<ObjectSymbol> symbols;
  std::vector<ObjectRelocation> relocations;
  std::vector<EmittedFunction> functions;
  std::vector<CallSite> callSites;
  Id<LirSymbol> gotBaseSymbol{};
};

/// All symbols are undefined.
ObjectModule newObjectModule(int64_t symbolCount);

/// Makes room for the symbol when there are fewer. The last definition counts.
void defineSymbol(ObjectModule& module, Id<LirSymbol> symbol, SectionKind section, int64_t offset);
void addRelocation(ObjectModule& module, ObjectRelocation relocation);
/// From now on the section starts at a multiple of this, too.
void raiseAlignment(ObjectModule& module, SectionKind section, int64_t alignment);
/// Takes `size` bytes in the zero-initialised section and returns their offset.
int64_t reserveAligned(ObjectModule& module, int64_t size, int64_t alignment);
/// Appends zeros up to the next multiple of the alignment and returns the new length.
int64_t padToAlignment(Bytes& bytes, int64_t alignment);

/// The bytes of a section that has some.
Bytes& sectionBytes(ObjectModule& module, SectionKind section);
const Bytes& sectionBytes(const ObjectModule& module, SectionKind section);
/// The eight bytes that the symbol has when the program starts; 0 when it has fewer or none.
int64_t readSymbolInitialU64(const ObjectModule& module, Id<LirSymbol> symbol);

uint32_t readU32(const Bytes& bytes, int64_t offset);
void patchU32(Bytes& bytes, int64_t offset, uint32_t value);
void patchU64(Bytes& bytes, int64_t offset, uint64_t value);
void appendU64(Bytes& bytes, uint64_t value);

/// Writes T into the instruction at the offset, whose address is P. False, and nothing changes, for
/// a kind that concerns no instruction.
bool patchArm64Instruction(Bytes& bytes, int64_t offset, RelocationKind kind, int64_t targetAddress,
                           int64_t fieldAddress);

}  // namespace rung
