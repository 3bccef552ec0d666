#pragma once

#include "lir/low_ir_builder.h"
#include "support/map.h"

namespace rung {

/// Float constants in memory, each once for the whole module.
class FloatPool {
 public:
  /// The symbol of the memory that holds them; none while there are none.
  Id<LirSymbol> symbol(const LowIrModule& module) const {
    return global_ ? module.globals[global_].symbol : Id<LirSymbol>{};
  }
  /// Where the bits stand there.
  int64_t offsetOf(LowIrModule& module, uint64_t bits);

 private:
  Id<LirGlobal> global_{};
  Map<uint64_t, int64_t> offsets_;
};

}  // namespace rung
