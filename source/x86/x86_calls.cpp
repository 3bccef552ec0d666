/*
 * Emits calls and returns on 32-bit x86, where arguments are pushed from the last to the first so
 * that the first has the lowest address. Calls of the Own convention use 8 bytes for each
 * argument; platform calls use 4 or 8, keep the stack aligned to 16 bytes and may run on another
 * stack. Integers come back in edx:eax and floats in xmm0, or on the x87 stack for platform calls.
 * The pushes, x86ArgumentBytes and x86ArgumentPlaces have to agree, as caller and callee find the
 * arguments by them.
 */
#include <algorithm>

#include "x86/x86_generator.h"

namespace rung {
namespace {

constexpr X86Memory stackTop{.base = esp};

bool isPlatformCall(const LirNode& call) {
  return LirCallConvention(call.code) != LirCallConvention::Own;
}

/// Without the last operand of calls whose result comes in pieces.
std::span<const Id<LirNode>> argumentsOf(const FunctionPlan& plan, const LirNode& call) {
  return lirOperands(plan.module, call).first(size_t(lirCallArgumentCount(plan.module, call)));
}

void emitRoutineCall(X86Generator& generator, Id<LirFunction> routine) {
  emitCallRel32(generator.emitter, generator.module.functions[routine].symbol);
}

void pushHalf(X86Emitter& emitter, const X86Half& half) {
  switch (half.kind) {
    case X86Half::Register: return emitPush(emitter, half.data);
    case X86Half::Memory: return emitPushMem(emitter, half.memory);
    case X86Half::Constant: return emitPushImm(emitter, half.data);
  }
}

void pushFloat(X86Generator& generator, Id<LirNode> value, int32_t bytes) {
  X86Emitter& emitter = generator.emitter;
  ValueLocation location = generator.locations[value];
  const LirNode& node = generator.at(value);
  if (location.kind == LocationKind::Slot) {
    // The stack grows downwards, so the upper half is pushed first to end at the higher address.
    if (bytes == 8) emitPushMem(emitter, frameHalf(location.data, true));
    return emitPushMem(emitter, frameHalf(location.data));
  }
  if (location.kind == LocationKind::Constant) {
    uint64_t bits = floatConstantBits(node);
    if (bytes == 8) emitPushImm(emitter, int32_t(bits >> 32));
    return emitPushImm(emitter, int32_t(bits));
  }
  // No instruction pushes an xmm register, so room is made by hand. A Float32 in 8 bytes fills
  // just the lower four.
  emitAluImm(emitter, X86Alu::Subtract, esp, bytes, false);
  emitSseStore(emitter, floatIn(generator, value, 0), stackTop, sizeOf(node.type));
}

// Has to push exactly the bytes that x86ArgumentBytes reports, because selectPlatformCall computes
// its padding from them before the first push.
void pushPlatformArgument(X86Generator& generator, Id<LirNode> value) {
  const LirNode& node = generator.at(value);
  if (isFloatNode(node)) return pushFloat(generator, value, x86ArgumentBytes(node.type, true));
  if (isWide(node)) return pushPair(generator, value);
  if (sizeOf(node.type) < 4) {
    // Compilers disagree on who extends small numbers.
    loadExtended(generator, eax, value, false);
    return emitPush(generator.emitter, eax);
  }
  pushLow(generator, value);
}

void storeCallResult(X86Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  if (!hasValue(node)) return;
  isFloatNode(node) ? storeFloat(generator, id, 0) : storePair(generator, id);
}

/// Calls the symbol, or the address in eax.
void emitCall(X86Generator& generator, const LirNode& node) {
  if (node.kind == LirOpKind::CallIndirect) return emitCallReg(generator.emitter, eax);
  if (generator.module.symbols[node.symbol].kind == LirSymbolKind::External) {
    return emitCallSlot(generator.emitter, node.symbol);
  }
  emitCallRel32(generator.emitter, node.symbol);
}

/// Puts a result that comes in edx:eax into the buffer of the caller.
void storeResultPieces(X86Generator& generator, const LirSignature& signature, Id<LirNode> buffer) {
  // The address may use ecx only, since eax and edx still hold the result: the first piece comes
  // from eax, the second from edx.
  X86Memory memory = memoryOperand(generator, buffer, ecx);
  for (size_t i = 0; i < signature.pieceTypes.size(); i++) {
    emitStore(generator.emitter, i == 0 ? eax : edx,
              withOffset(memory, int32_t(signature.pieceOffsets[i])),
              std::min(sizeOf(signature.pieceTypes[i]), 4));
  }
}

void selectPlatformCall(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  const LirNode& node = generator.at(id);
  std::span<const Id<LirNode>> arguments = argumentsOf(generator, node);
  X86Memory token = frameHalf(generator.frame.callArea);
  bool switchesStack = changesStackForCalls(generator);
  if (switchesStack) {
    emitRoutineCall(generator, module.toSystemStackRoutine);
    // The way back needs what the routine left in ecx, and the called function may change that
    // register, so it waits in the frame.
    emitStore(emitter, ecx, token, 4);
  } else {
    emitAluImm(emitter, X86Alu::And, esp, -16, false);
  }
  int32_t bytes = 0;
  for (Id<LirNode> argument : arguments)
    bytes += x86ArgumentBytes(generator.at(argument).type, true);
  // Pads before the pushes so that esp is a multiple of 16 at the call: 20 bytes of arguments get
  // 12 of padding, 32 together. This relies on esp being aligned at this point.
  if (bytes % 16 != 0) emitAluImm(emitter, X86Alu::Subtract, esp, 16 - bytes % 16, false);
  for (size_t i = arguments.size(); i-- > 0;) pushPlatformArgument(generator, arguments[i]);
  // The address is loaded after the pushes because pushPlatformArgument uses eax for small
  // numbers.
  if (node.kind == LirOpKind::CallIndirect) loadLow(generator, eax, node.a);
  emitCall(generator, node);
  recordCallSite(generator, id);
  if (switchesStack) {
    emitLoad(emitter, ecx, token, 4);
    // The result has not been stored yet, so this routine has to preserve edx:eax and the x87
    // stack.
    emitRoutineCall(generator, module.fromSystemStackRoutine);
  }
  // Some functions remove their arguments, others leave them.
  resetStackPointer(generator);
  // An operand beyond the arguments is the buffer for a result in pieces.
  if (arguments.size() < size_t(node.operands.count)) {
    storeResultPieces(generator, *signatureOf(generator, node),
                      lirOperands(module, node)[arguments.size()]);
  }
  if (!hasValue(node) || !isFloatNode(node)) return storeCallResult(generator, id);
  // The float is on the x87 stack and can reach an xmm register only through memory; these 8 bytes
  // are the room for that.
  emitAluImm(emitter, X86Alu::Subtract, esp, 8, false);
  storeX87Result(generator, id);
}

/// Returns what stands at the address.
void loadPieces(X86Generator& generator, const LirSignature& signature, Id<LirNode> address) {
  X86Memory memory = memoryOperand(generator, address, ecx);
  for (size_t i = 0; i < signature.pieceTypes.size(); i++) {
    emitLoad(generator.emitter, i == 0 ? eax : edx,
             withOffset(memory, int32_t(signature.pieceOffsets[i])), 4);
  }
}

}  // namespace

// Own arguments take 8 bytes whatever their type, while platform arguments below 64 bits take 4.
int32_t x86ArgumentBytes(LirValueType type, bool isPlatform) {
  bool isLarge = type == LirValueType::Int64 || type == LirValueType::Float64;
  return isLarge || !isPlatform ? 8 : 4;
}

// Offsets count from the first argument, without padding between them: Int32, Float64, Int32 stand
// at 0, 4 and 12 for the platform, but at 0, 8 and 16 otherwise.
std::vector<ArgumentPlace> x86ArgumentPlaces(std::span<const LirValueType> types, bool isPlatform) {
  std::vector<ArgumentPlace> places;
  int32_t offset = 0;
  for (LirValueType type : types) {
    places.push_back({.isFloat = isFloat(type), .offset = offset});
    offset += x86ArgumentBytes(type, isPlatform);
  }
  return places;
}

void pushLow(X86Generator& generator, Id<LirNode> value) {
  const LirNode& node = generator.at(value);
  if (node.kind == LirOpKind::SymbolAddress) return emitPushSymbol(generator.emitter, node.symbol);
  pushHalf(generator.emitter, lowerHalf(generator, value));
}

// Pushes 8 bytes in any case, the upper half first, so that esp points to a little-endian number
// of 64 bits.
void pushPair(X86Generator& generator, Id<LirNode> value) {
  if (isFloatNode(generator.at(value))) return pushFloat(generator, value, 8);
  pushHalf(generator.emitter, upperHalf(generator, value));
  pushLow(generator, value);
}

void selectCall(X86Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  if (isPlatformCall(node)) return selectPlatformCall(generator, id);
  std::span<const Id<LirNode>> arguments = lirOperands(generator.module, node);
  // Only floats live in registers that calls destroy.
  KeptRegisters kept = generator.allocator.keptAcrossCalls.valueOr(id, {});
  forEachKeptRegister(generator, kept.saved, [&generator](int reg, int32_t place, bool) {
    emitSseStore(generator.emitter, reg, frameHalf(place), 8);
  });
  // Each operand takes 8 bytes, which neededBytes counts on. Nothing is added to esp after the
  // call, because a function of this convention removes its arguments when it returns.
  for (size_t i = arguments.size(); i-- > 0;) pushPair(generator, arguments[i]);
  if (node.kind == LirOpKind::CallIndirect) loadLow(generator, eax, node.a);
  emitCall(generator, node);
  recordCallSite(generator, id);
  // A float result is still in xmm0 here, so that register must not be among the restored ones.
  forEachKeptRegister(generator, kept.restored, [&generator](int reg, int32_t place, bool) {
    emitSseLoad(generator.emitter, reg, frameHalf(place), 8);
  });
  storeCallResult(generator, id);
}

void selectReturn(X86Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  const LirFunction& function = generator.module.functions[generator.function];
  const LirSignature* signature =
      function.signature ? &generator.module.signatures[function.signature] : nullptr;
  bool isPlatform = generator.frame.usesPlatformConvention;
  if (node.a && signature != nullptr && !signature->pieceTypes.empty()) {
    loadPieces(generator, *signature, node.a);
  } else if (node.a && isFloatNode(generator.at(node.a))) {
    loadFloat(generator, 0, node.a);
    // Platform callers expect a float on the x87 stack, and the way there from xmm0 leads through
    // memory.
    if (isPlatform) {
      int size = sizeOf(generator.at(node.a).type);
      emitAluImm(emitter, X86Alu::Subtract, esp, 8, false);
      emitSseStore(emitter, 0, stackTop, size);
      emitX87(emitter, size == 4 ? X87::Load32 : X87::Load64, stackTop);
    }
  } else if (node.a) {
    loadPair(generator, node.a);
  }
  // The first return emits the epilogue in place, and later ones jump back to it. generateFunction
  // resets the position to -1 for each function.
  if (generator.epilogue < 0) {
    generator.epilogue = emitter.position();
    emitEpilogue(generator);
  } else {
    patchRel32(emitter, emitJmpRel32(emitter), generator.epilogue);
  }
}

}  // namespace rung
