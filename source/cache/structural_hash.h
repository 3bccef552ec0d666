#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "lir/low_ir_module.h"

namespace rung {

/// Two hashes side by side: one finds an entry of a `CodeCache`, the other checks it.
struct StructuralHasher {
  uint64_t key = 0x243f6a8885a308d3;
  uint64_t check = 0x13198a2e03707344;

  friend bool operator==(const StructuralHasher&, const StructuralHasher&) = default;
};

inline void mixParts(StructuralHasher& hasher, uint64_t forKey, uint64_t forCheck) {
  hasher.key = (hasher.key ^ forKey) * 0x9e3779b97f4a7c15;
  hasher.key ^= hasher.key >> 31;
  hasher.check = (hasher.check + forCheck + 1) * 0xc2b2ae3d27d4eb4f;
  hasher.check ^= hasher.check >> 29;
}
inline void mixValue(StructuralHasher& hasher, int64_t value) {
  mixParts(hasher, uint64_t(value), uint64_t(value));
}
inline void mixHash(StructuralHasher& hasher, const StructuralHasher& other) {
  mixValue(hasher, int64_t(other.key));
  mixValue(hasher, int64_t(other.check));
}
/// The length, then the bytes in words, the first byte of each in its highest bits.
void hashBytesInto(StructuralHasher& hasher, std::span<const uint8_t> bytes);
inline void hashStringInto(StructuralHasher& hasher, std::string_view text) {
  hashBytesInto(hasher, bytesOf(text));
}

/// Hashes functions by their structure, so that a function has the same hash in every build,
/// whatever the numbers of its nodes, blocks and symbols are there.
struct StructuralHashContext {
  const LowIrModule& module;
  /// Also of data that other units can see, which otherwise counts by its name.
  bool hashesAllData = false;

  struct SymbolHash {
    StructuralHasher hash{};
    bool isKnown = false;
    bool isInProgress = false;  // its data leads back to it
  };
  std::vector<SymbolHash> symbols{};
  std::vector<std::optional<uint64_t>> signatures{};

  /// Data that only its unit sees counts by its contents, and two pieces of it may be alike. So
  /// each use of such a symbol also counts by a number, which tells functions apart that use one of
  /// them twice, or both. Smaller numbers than the first one belong to earlier functions.
  std::vector<int32_t> symbolNumbers{};
  int32_t firstNumber = 1;
  int32_t nextNumber = 1;

  // Where each node and block stands in the current function, counted from `firstPlace`. Those of
  // other functions have smaller numbers.
  int32_t firstPlace = 0;
  int32_t endPlace = 1;
  std::vector<int32_t> nodes{};
  std::vector<int32_t> blocks{};
};

/// What the module says about all of its functions. A field that back ends or passes read must be
/// among them.
void hashModuleSettings(const LowIrModule& module, StructuralHasher& hasher);
/// The next functions number their symbols anew.
inline void forgetSymbolNumbers(StructuralHashContext& context) {
  context.firstNumber = context.nextNumber;
}
/// False when the function refers to something that belongs to another one; then the hash is of no
/// use.
bool hashFunctionStructure(StructuralHashContext& context, StructuralHasher& hasher,
                           Id<LirFunction> function);
/// What the symbol is, by its name or by its contents.
void hashSymbolInto(StructuralHashContext& context, StructuralHasher& hasher, Id<LirSymbol> symbol);

/// The nodes in the order of the function's blocks.
std::vector<Id<LirNode>> functionNodeIds(const LowIrModule& module, Id<LirFunction> function);

}  // namespace rung
