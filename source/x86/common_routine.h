#pragma once

#include "codegen/runtime_routines.h"
#include "x86/emitter.h"

namespace rung {

inline X86Memory at(int base, int64_t displacement = 0) {
  return {.base = base, .displacement = int32_t(displacement)};
}

/// What the routines of both back ends are written with. Everything works on whole registers.
template <typename Generator>
struct CommonRoutine {
  Generator& generator;
  X86Emitter& emitter;
  bool is64 = emitter.is64;
  int wordBytes = is64 ? 8 : 4;

  void load(int to, const X86Memory& from) { emitLoad(emitter, to, from, wordBytes); }
  void store(const X86Memory& to, int from) { emitStore(emitter, from, to, wordBytes); }
  void clear(const X86Memory& to) { emitStoreImm(emitter, to, wordBytes, 0); }
  void push(int reg) { emitPush(emitter, reg); }
  void pop(int reg) { emitPop(emitter, reg); }
  void alu(X86Alu operation, int to, int from) {
    emitAluRegReg(emitter, operation, to, from, is64);
  }
  void add(int reg, int64_t value) { emitAluImm(emitter, X86Alu::Add, reg, int32_t(value), is64); }
  void subtract(int reg, int64_t value) {
    emitAluImm(emitter, X86Alu::Subtract, reg, int32_t(value), is64);
  }
  void move(int to, int from) { emitMovRegReg(emitter, to, from); }
  /// These two return the field for `land`.
  int64_t jumpIf(X86Condition condition) { return emitJccRel32(emitter, condition); }
  int64_t jump() { return emitJmpRel32(emitter); }
  void land(int64_t field) { patchRel32(emitter, field, emitter.position()); }
  void jumpBack(int64_t field, int64_t target) { patchRel32(emitter, field, target); }
  void call(Id<LirFunction> function) {
    emitCallRel32(emitter, generator.module.functions[function].symbol);
  }
  void ret(int argumentBytes = 0) { emitRet(emitter, argumentBytes); }
};

}  // namespace rung
