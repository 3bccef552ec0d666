/*
 * Emits the code for calls and returns, and for the parameters of functions that follow the
 * platform's convention. selectCall is the entry for calls: with the own convention, and for
 * foreign calls on Windows, it loads four register arguments and stores the rest on the stack,
 * while other foreign calls go on to selectPlatformCall. That one parks its operands in a frame
 * area sized by platformAreaSize and loads them from there once the stack is ready. Both end in
 * emitCall and storeCallResult. A call that became a jump sets returnsByJump, which makes the next
 * selectReturn emit nothing.
 */
#include <algorithm>

#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr PlatformRegisters platformRegisters{.integers = platformIntegerRegisters, .floats = 8};

// The area of a foreign call: what the callee destroys and this convention keeps, the token of the
// switch to the system stack, the address of the callee, and the arguments.
constexpr int32_t savedIntegers = 0;
// Behind rdi and rsi, which take 8 bytes each.
constexpr int32_t savedFloats = 16;
// Ten float registers of 16 bytes put the token at 176, the callee at 184 and the first argument
// at 192.
constexpr int32_t stackToken = savedFloats + 10 * 16;
constexpr int32_t calleeAddress = stackToken + 8;
constexpr int32_t firstArgument = calleeAddress + 8;

// False on Windows even for a foreign callee, so such a call stays in selectCall.
bool isForeignCall(const X64Generator& generator, const LirNode& call) {
  return !generator.isWindows() && LirCallConvention(call.code) != LirCallConvention::Own;
}

void emitRoutineCall(X64Generator& generator, Id<LirFunction> routine) {
  emitCallRel32(generator.emitter, generator.module.functions[routine].symbol);
}

// Has to run before loadRegisterArguments: it works with rax and xmm0, and its values may still
// sit in registers that the first four arguments overwrite.
void storeStackArguments(X64Generator& generator, std::span<const Id<LirNode>> arguments) {
  X86Emitter& emitter = generator.emitter;
  for (size_t i = 4; i < arguments.size(); i++) {
    // The offset follows the index among all arguments, so the fifth goes to rsp + 32 and the 32
    // bytes below stay reserved for the first four.
    X86Memory place{.base = rsp, .displacement = int32_t(8 * i)};
    if (isFloatNode(generator.at(arguments[i]))) {
      emitSseStore(emitter, floatIn(generator, arguments[i], 0), place, 8);
    } else if (isImmediate(generator, arguments[i])) {
      emitStoreImm(emitter, place, 8, int32_t(generator.at(arguments[i]).immediate));
    } else {
      emitStore(emitter, integerIn(generator, arguments[i], rax), place, 8);
    }
  }
}

/// Loads the first four arguments, and the address of an indirect callee into r10.
void loadRegisterArguments(X64Generator& generator, std::span<const Id<LirNode>> arguments,
                           Id<LirNode> callee) {
  // The moves are collected and handed over as one set, because the source of one can be the
  // target of another, as when the first two arguments sit in each other's registers.
  std::vector<RegisterMove> moves;
  std::vector<RegisterMove> floatMoves;
  bool isInRegister = callee && generator.locations[callee].kind == LocationKind::Register;
  if (isInRegister) moves.push_back({r10, generator.locations[callee].data});
  arguments = arguments.first(std::min<size_t>(arguments.size(), 4));
  for (size_t i = 0; i < arguments.size(); i++) {
    ValueLocation location = generator.locations[arguments[i]];
    if (location.kind != LocationKind::Register) continue;
    if (isFloatNode(generator.at(arguments[i]))) {
      // The register number is the position among all arguments: a float in third place goes to
      // xmm2, whatever stands before it.
      floatMoves.push_back({int(i), location.data});
    } else {
      moves.push_back({x64ArgumentRegisters[i], location.data});
    }
  }
  emitIntegerMoves(generator.emitter, std::move(moves));
  emitFloatMoves(generator.emitter, std::move(floatMoves));
  // Values outside registers come after the moves, since loading them earlier could overwrite a
  // register that is still the source of a move.
  for (size_t i = 0; i < arguments.size(); i++) {
    if (generator.locations[arguments[i]].kind == LocationKind::Register) continue;
    if (isFloatNode(generator.at(arguments[i]))) {
      loadFloat(generator, int(i), arguments[i]);
    } else {
      loadInteger(generator, x64ArgumentRegisters[i], arguments[i]);
    }
  }
  if (callee && !isInRegister) loadInteger(generator, r10, callee);
}

void storeCallResult(X64Generator& generator, Id<LirNode> call) {
  const LirNode& node = generator.at(call);
  // Floats come back in xmm0 and other values in rax; a call without a value stores nothing.
  if (hasValue(node)) storeResult(generator, call, isFloatNode(node) ? 0 : int(rax));
}

// Reached through the frame rather than rsp, so the same slot is found before, during and after
// the stay on the system stack.
X86Memory areaSlot(const X64Generator& generator, int32_t offset) {
  return frameSlot(generator.frame.callArea + offset);
}

/// Moves the stack, but not the frame.
void enterSystemStack(X64Generator& generator, const LirNode& call) {
  emitRoutineCall(generator, generator.module.toSystemStackRoutine);
  // The routine leaves the token in r11. It must be put away before the next line, which is given
  // r11 to work with.
  emitStore(generator.emitter, r11, areaSlot(generator, stackToken), 8);
  emitFrameAllocation(generator.emitter, extraStackBytes(generator, call), r11);
}

/// The call itself, and the way back from the system stack. r10 holds the address of a function
/// that has no name.
void emitCall(X64Generator& generator, Id<LirNode> id, bool leavesSystemStack) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (node.kind == LirOpKind::CallIndirect) {
    emitCallReg(emitter, r10);
  } else if (generator.module.symbols[node.symbol].kind == LirSymbolKind::External) {
    emitCallSlot(emitter, node.symbol);
  } else {
    emitCallRel32(emitter, node.symbol);
  }
  recordCallSite(generator, id);
  if (!leavesSystemStack) return;
  // The way back may be none, when the program was on the system stack already.
  if (int32_t bytes = extraStackBytes(generator, node)) {
    // Takes back exactly what enterSystemStack allocated.
    emitAluImm(emitter, X86Alu::Add, rsp, bytes, true);
  }
  // The callee may have destroyed r11, hence the reload. The result still waits in its registers
  // and is stored only after this code.
  emitLoad(emitter, r11, areaSlot(generator, stackToken), 8);
  emitRoutineCall(generator, generator.module.fromSystemStackRoutine);
}

/// Saves or restores what the callee may destroy.
template <typename IntegerMove, typename FloatMove>
void forEachSavedRegister(const X64Generator& generator, IntegerMove moveInteger,
                          FloatMove moveFloat) {
  // The platform lets a callee change rdi, rsi and xmm6 to xmm15. One list serves both directions,
  // so each register is read back from the slot it was saved in.
  moveInteger(rdi, areaSlot(generator, savedIntegers));
  moveInteger(rsi, areaSlot(generator, savedIntegers + 8));
  for (int i = 0; i < 10; i++) moveFloat(6 + i, areaSlot(generator, savedFloats + i * 16));
}

/// Puts a result that comes in several registers into the buffer of the caller.
void storeResultPieces(X64Generator& generator, const LirSignature& signature,
                       const X86Memory& bufferAddress) {
  X86Emitter& emitter = generator.emitter;
  int integers = 0;
  int floats = 0;
  // r11 is none of the registers that carry pieces, so loading the address does not overwrite a
  // result.
  emitLoad(emitter, r11, bufferAddress, 8);
  for (size_t i = 0; i < signature.pieceTypes.size(); i++) {
    X86Memory place{.base = r11, .displacement = int32_t(signature.pieceOffsets[i])};
    // Only the bytes of the piece are written, so a 4-byte piece leaves its neighbor in the buffer
    // alone.
    int size = sizeOf(signature.pieceTypes[i]);
    if (isFloat(signature.pieceTypes[i])) {
      emitSseStore(emitter, floats++, place, size);
    } else {
      // The first integer piece comes from rax and a later one from rdx, so two are the limit.
      // Integer, float, integer means rax, xmm0, rdx.
      emitStore(emitter, integers++ == 0 ? rax : rdx, place, size);
    }
  }
}

}  // namespace

// Zero for the own convention, otherwise the area rounded up to 16 bytes: three operands need 192
// + 24 = 216, which becomes 224.
int32_t platformAreaSize(const FunctionPlan&, const LirNode& call) {
  if (LirCallConvention(call.code) == LirCallConvention::Own) return 0;
  return (firstArgument + 8 * call.operands.count + 15) & -16;
}

// Brings the operands to memory first and loads them into their places afterwards. Loading them
// directly could overwrite a register that still holds another argument, and values in registers
// would have to survive the switch of the stack.
void selectPlatformCall(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  const LirNode& node = generator.at(id);
  const LirSignature* signature = signatureOf(generator, node);
  std::span<const Id<LirNode>> operands = lirOperands(module, node);
  auto argumentSlot = [&generator](size_t i) {
    return areaSlot(generator, firstArgument + 8 * int32_t(i));
  };
  // There can be one operand more than arguments: the address of the buffer for a result in
  // pieces, which comes last.
  for (size_t i = 0; i < operands.size(); i++) {
    if (isFloatNode(generator.at(operands[i]))) {
      emitSseStore(emitter, floatIn(generator, operands[i], 0), argumentSlot(i), 8);
    } else {
      emitStore(emitter, integerIn(generator, operands[i], rax), argumentSlot(i), 8);
    }
  }
  if (node.kind == LirOpKind::CallIndirect) {
    emitStore(emitter, integerIn(generator, node.a, rax), areaSlot(generator, calleeAddress), 8);
  }
  // Must come before the arguments are loaded, as rdi and rsi are themselves argument registers of
  // the platform.
  forEachSavedRegister(
      generator, [&](int reg, const X86Memory& slot) { emitStore(emitter, reg, slot, 8); },
      [&](int xmm, const X86Memory& slot) { emitMovupsStore(emitter, xmm, slot); });
  bool switchesStack = changesStackForCalls(generator);
  if (switchesStack) enterSystemStack(generator, node);

  std::vector<LirValueType> types;
  auto argumentCount = size_t(lirCallArgumentCount(module, node));
  for (size_t i = 0; i < argumentCount; i++) types.push_back(generator.at(operands[i]).type);
  std::vector<ArgumentPlace> places = platformPlaces(types, signature, platformRegisters);
  // Counts the floats that got a register, so nine floats with eight registers give 8.
  int floats = 0;
  // Stack arguments go first because they pass through rax, which later holds the number of
  // floats. Their offsets count from rsp as it stands after the switch.
  for (size_t i = 0; i < places.size(); i++) {
    if (places[i].reg >= 0) continue;
    emitLoad(emitter, rax, argumentSlot(i), 8);
    emitStore(emitter, rax, {.base = rsp, .displacement = places[i].offset}, 8);
  }
  for (size_t i = 0; i < places.size(); i++) {
    if (places[i].reg < 0) continue;
    if (places[i].isFloat) {
      emitSseLoad(emitter, places[i].reg, argumentSlot(i), 8);
      floats++;
    } else {
      emitLoad(emitter, places[i].reg, argumentSlot(i), 8);
    }
  }
  emitMovImm(emitter, rax, floats);  // functions with a variable number of arguments look here
  if (node.kind == LirOpKind::CallIndirect) {
    emitLoad(emitter, r10, areaSlot(generator, calleeAddress), 8);
  }
  emitCall(generator, id, switchesStack);
  // Restored before the result is stored: the result may belong in one of these registers, and a
  // later restore would overwrite it.
  forEachSavedRegister(
      generator, [&](int reg, const X86Memory& slot) { emitLoad(emitter, reg, slot, 8); },
      [&](int xmm, const X86Memory& slot) { emitMovupsLoad(emitter, xmm, slot); });
  if (argumentCount < operands.size()) {
    // The area lies in the frame, so the buffer address has outlived the call. An extra operand
    // presumes that there is a signature.
    storeResultPieces(generator, *signature, argumentSlot(argumentCount));
  }
  storeCallResult(generator, id);
}

void selectCall(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  const LirNode& node = generator.at(id);
  if (isForeignCall(generator, node)) return selectPlatformCall(generator, id);
  std::span<const Id<LirNode>> arguments = lirOperands(module, node);
  // On Windows foreign functions take their arguments the same way, but need a large stack.
  bool switchesStack =
      changesStackForCalls(generator) && LirCallConvention(node.code) != LirCallConvention::Own;
  if (switchesStack) enterSystemStack(generator, node);
  // After a jump the callee returns straight to the caller of this function, so nothing runs here
  // afterwards and no register needs saving.
  bool isJump = canReturnByJump(generator, id);
  KeptRegisters kept = generator.allocator.keptAcrossCalls.valueOr(id, {});
  if (!isJump) {
    enterCallFrame(generator);
    forEachKeptRegister(generator, kept.saved, [&](int reg, int32_t place, bool isFloat) {
      isFloat ? emitSseStore(emitter, reg, frameSlot(place), 8)
              : emitStore(emitter, reg, frameSlot(place), 8);
    });
  }
  storeStackArguments(generator, arguments);
  loadRegisterArguments(generator, arguments, node.a);
  if (isJump) {
    // The frame goes only now, because the arguments above may be read from its slots.
    if (hasFrame(generator, generator.currentBlock)) removeFrame(generator);
    generator.returnsByJump = true;
    return node.kind == LirOpKind::CallIndirect ? emitJmpReg(emitter, r10)
                                                : emitJmpSymbol(emitter, node.symbol);
  }
  emitCall(generator, id, switchesStack);
  // What was saved and what is restored are separate sets. rax and xmm0 must be left alone here,
  // since the result is stored only at the end.
  forEachKeptRegister(generator, kept.restored, [&](int reg, int32_t place, bool isFloat) {
    isFloat ? emitSseLoad(emitter, reg, frameSlot(place), 8)
            : emitLoad(emitter, reg, frameSlot(place), 8);
  });
  leaveCallFrame(generator);
  storeCallResult(generator, id);
}

void selectReturn(X64Generator& generator, const LirNode& node) {
  // Reading the flag clears it, so it silences one return only.
  if (std::exchange(generator.returnsByJump, false)) return;
  X86Emitter& emitter = generator.emitter;
  const LirFunction& function = generator.module.functions[generator.function];
  bool comesInPieces = node.a && function.signature &&
                       !generator.module.signatures[function.signature].pieceTypes.empty();
  if (comesInPieces) {
    const LirSignature& signature = generator.module.signatures[function.signature];
    int integers = 0;
    int floats = 0;
    // For a result in pieces, node.a is the address of a buffer. It is held in r11 because the
    // loop fills rax and rdx, in the same order in which storeResultPieces empties them.
    loadInteger(generator, r11, node.a);
    for (size_t i = 0; i < signature.pieceTypes.size(); i++) {
      X86Memory place{.base = r11, .displacement = int32_t(signature.pieceOffsets[i])};
      if (isFloat(signature.pieceTypes[i])) {
        emitSseLoad(emitter, floats++, place, 8);
      } else {
        emitLoad(emitter, integers++ == 0 ? rax : rdx, place, 8);
      }
    }
  } else if (node.a) {
    loadReturnedValue(generator, node.a);
  }
  if (!hasFrame(generator, generator.currentBlock)) {
    emitRet(emitter);
  } else if (generator.epilogue < 0) {
    // The first return with a frame writes the epilogue in place and notes its position; later
    // ones jump back to it with their value already in the return registers.
    generator.epilogue = emitter.position();
    removeFrame(generator);
    emitRet(emitter);
  } else {
    patchRel32(emitter, emitJmpRel32(emitter), generator.epilogue);
  }
}

// Writes the parameters to frame slots and then loads them to where the allocator wants them,
// because the register chosen for one may be the one in which another arrives.
void emitPlatformParameters(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  const LirFunction& function = module.functions[generator.function];
  const LirSignature* signature =
      function.signature ? &module.signatures[function.signature] : nullptr;
  std::vector<ArgumentPlace> places =
      platformPlaces(function.parameterTypes, signature, platformRegisters);
  auto slotOfParameter = [&generator](int64_t i) {
    return frameSlot(generator.frame.platformParameters + 8 * int32_t(i));
  };
  for (size_t i = 0; i < places.size(); i++) {
    const ArgumentPlace& place = places[i];
    if (place.reg < 0) {
      // Parameters on the stack start at frame offset 16, so one with offset 8 is read at 24. rax
      // brings no parameter and is free for the copy.
      emitLoad(emitter, rax, frameSlot(16 + place.offset), 8);
      emitStore(emitter, rax, slotOfParameter(int64_t(i)), 8);
    } else if (place.isFloat) {
      emitSseStore(emitter, place.reg, slotOfParameter(int64_t(i)), 8);
    } else {
      emitStore(emitter, place.reg, slotOfParameter(int64_t(i)), 8);
    }
  }
  for (Id<LirNode> id : module.blocks[function.blocks[0]].nodes) {
    const LirNode& node = generator.at(id);
    // A parameter without a location has nowhere to go and is left in its slot.
    if (node.kind != LirOpKind::Parameter || generator.locations[id].kind == LocationKind::None) {
      continue;
    }
    if (isFloatNode(node)) {
      int place = resultRegister(generator, id, 0);
      emitSseLoad(emitter, place, slotOfParameter(node.immediate), 8);
      storeResult(generator, id, place);
    } else {
      int place = resultRegister(generator, id, rax);
      emitLoad(emitter, place, slotOfParameter(node.immediate), 8);
      storeResult(generator, id, place);
    }
  }
}

}  // namespace rung
