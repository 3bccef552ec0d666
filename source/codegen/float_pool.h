#pragma once

#include "lir/low_ir_builder.h"
#include "support/map.h"

namespace rung {

/// Float constants in memory, each once for the whole module, and once more where it is needed as a
/// pair.
class FloatPool {
 public:
  /// The symbol of the memory that holds them; none while there are none.
  Id<LirSymbol> symbol(const LowIrModule& module) const {
    return global_ ? module.globals[global_].symbol : Id<LirSymbol>{};
  }
  /// Where the bits stand there.
  int64_t offsetOf(LowIrModule& module, uint64_t bits);
  /// Where they stand twice, at an address that is a multiple of 16.
  int64_t offsetOfPair(LowIrModule& module, uint64_t bits);

 private:
  Bytes& bytesIn(LowIrModule& module);

  Id<LirGlobal> global_{};
  Map<uint64_t, int64_t> offsets_;
  Map<uint64_t, int64_t> pairOffsets_;
};

}  // namespace rung
