#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "lir/low_ir_module.h"
#include "object/object_module.h"

namespace rung {

struct CodeAlignment {
  int64_t alignment = 1;
  int64_t modulus = 1;
};

/// A native back end at work on one module: translates functions into an `ObjectModule` and knows
/// what differs between the architectures.
class CodeTarget {
 public:
  CodeTarget() = default;
  CodeTarget(const CodeTarget&) = delete;
  CodeTarget& operator=(const CodeTarget&) = delete;
  virtual ~CodeTarget() = default;

  /// Appends the code of the function, its symbol and its call sites. Nothing for a function
  /// without blocks.
  virtual void compileFunction(Id<LirFunction> function) = 0;
  /// Appends the routines that compiled code calls. Runs once, behind the last function.
  virtual void finishCode() = 0;
  /// Appends code that hands the first stack pointer of the process to the function. Its offset.
  virtual int64_t emitEntryThunk(Id<LirFunction> function) = 0;

  virtual int pointerBits() const = 0;

  // For functions whose code comes from a cache.

  /// Where the function that was compiled last has to stand.
  virtual CodeAlignment codeAlignment() const = 0;
  /// Appends instructions that never run until the length of the code modulo `alignment` is
  /// `remainder`.
  virtual void padCode(int64_t alignment, int64_t remainder) = 0;
  /// Whether the back end can make a routine of this name.
  virtual bool knowsHelper(std::string_view name) const = 0;
  /// The symbol of such a routine, which will be made.
  virtual Id<LirSymbol> helperSymbol(std::string_view name) = 0;
  /// None while there are no constants in memory.
  virtual Id<LirSymbol> constantPoolSymbol() const { return {}; }
  /// Where the bits of a float stand in the pool. Nothing for back ends without one.
  virtual std::optional<int64_t> constantPoolOffset(uint64_t bits) {
    (void)bits;
    return {};
  }
  /// Where they stand twice, at a multiple of 16.
  virtual std::optional<int64_t> constantPairOffset(uint64_t bits) {
    (void)bits;
    return {};
  }
};

/// Compiles every function of the module, then the routines.
void compileAllFunctions(CodeTarget& target, const LowIrModule& module);

}  // namespace rung
