#pragma once

#include <optional>
#include <string_view>

#include "codegen/function_plan.h"
#include "support/map.h"

// Routines whose code a back end writes behind the functions.
namespace rung {

/// A function whose frame does not fit on the stack calls the thunk for its frame and the bytes of
/// its arguments on the stack. It leads to the growth routine with these two numbers.
struct GrowthKey {
  int64_t frameBytes = 0;
  int64_t argumentBytes = 0;
};

class GrowthThunks {
 public:
  /// The thunk, which is declared at its first use.
  Id<LirFunction> find(LowIrModule& module, GrowthKey key);
  /// Nothing when the name is not that of a thunk.
  static std::optional<GrowthKey> keyOf(std::string_view name);

  template <typename Visit>
  void forEach(Visit visit) const {
    for (const auto& entry : functions_) {
      visit(entry.value, GrowthKey{entry.key >> 16, entry.key & 0xffff});
    }
  }

 private:
  Map<int64_t, Id<LirFunction>> functions_;
};

/// Routines for blocks of memory that are large or whose size is not known.
enum class BlockRoutine : uint8_t { CopyForward, CopyOverlap, Fill, Last = Fill };

class BlockRoutines {
 public:
  /// The routine, which is declared at its first use.
  Id<LirFunction> find(LowIrModule& module, BlockRoutine routine);
  /// None when nothing uses it.
  Id<LirFunction> operator[](BlockRoutine routine) const { return functions_[size_t(routine)]; }
  /// Nothing when the name is not that of a routine.
  static std::optional<BlockRoutine> ofName(std::string_view name);

 private:
  Id<LirFunction> functions_[size_t(BlockRoutine::Last) + 1]{};
};

/// Whether the module wants the routine and has no code for it yet.
bool isMissing(const FunctionPlan& plan, Id<LirFunction> routine);
/// Lets the symbol of the routine stand for this place.
void defineHere(FunctionPlan& plan, Id<LirFunction> routine);
/// Enters the routine, which ends here, into the list of functions.
void endRoutine(FunctionPlan& plan, Id<LirFunction> routine, int64_t start, int64_t alignment = 16);

/// Emits the routine at a multiple of 16 when the module wants it and has no code for it yet.
/// `emit` takes what the back end writes its routines with, which begins with these two.
template <typename Generator, typename Emit>
void emitRoutine(Generator& generator, Id<LirFunction> routine, Emit emit) {
  if (!isMissing(generator, routine)) return;
  auto& emitter = generator.emitter;
  while (emitter.position() % 16 != 0) emitPadding(emitter);
  defineHere(generator, routine);
  int64_t start = emitter.position();
  emit({generator, emitter});
  endRoutine(generator, routine, start);
}

}  // namespace rung
