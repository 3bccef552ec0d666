/*
 * Converts between integer widths, between integers and floats, and between their bit patterns on
 * 32-bit x86. SSE conversions there handle signed integers of 32 bits, so smaller types use them
 * directly, while 64-bit and unsigned 32-bit integers take the way over the x87 stack. That way
 * needs 8 bytes at esp: pushFloat reserves them, and popInteger writes its result there and frees
 * them with two pops.
 */
#include "support/float_bits.h"
#include "x86/x86_generator.h"

namespace rung {
namespace {

constexpr X86Memory stackTop{.base = esp};

void growStack(X86Emitter& emitter, int bytes) {
  emitAluImm(emitter, X86Alu::Subtract, esp, bytes, false);
}
void shrinkStack(X86Emitter& emitter, int bytes) {
  emitAluImm(emitter, X86Alu::Add, esp, bytes, false);
}

/// Truncates the float on top of the old float stack to 64 bits: edx:eax.
void popInteger(X86Emitter& emitter) {
  emitX87(emitter, X87::TruncatePopInt64, stackTop);
  emitPop(emitter, eax);
  emitPop(emitter, edx);
}

void pushFloat(X86Emitter& emitter, int xmm, int size) {
  growStack(emitter, 8);
  emitSseStore(emitter, xmm, stackTop, size);
  emitX87(emitter, size == 4 ? X87::Load32 : X87::Load64, stackTop);
}

}  // namespace

void selectTruncate(X86Generator& generator, Id<LirNode> id) {
  int place = resultRegister(generator, id, eax);
  loadLow(generator, place, generator.at(id).a);
  storeLow(generator, id, place);
}

void selectExtension(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  bool isSigned = node.kind == LirOpKind::SignExtend;
  loadExtended(generator, eax, node.a, isSigned);
  // Fills edx with the sign of eax or with 0: the byte 0xff becomes -1 in both halves when signed,
  // and 255 with an upper half of 0 otherwise.
  if (isWide(node)) isSigned ? emitCqo(emitter) : emitMovImm(emitter, edx, 0);
  storePair(generator, id);
}

void selectFloatToInteger(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int size = sizeOf(generator.at(node.a).type);
  bool isUnsigned = node.kind == LirOpKind::FloatToUnsigned;
  // The result has to fit into a signed number of 32 bits. An unsigned 16-bit one does, but
  // 4000000000 does not, so unsigned 32-bit results are converted to 64 bits and their lower half
  // is used.
  bool isNarrow = sizeOf(node.type) < (isUnsigned ? 4 : 8);
  if (isNarrow) {
    int place = resultRegister(generator, id, eax);
    emitCvttFloatToInt(emitter, place, floatIn(generator, node.a, 0), size);
    return storeLow(generator, id, place);
  }
  if (!isUnsigned || !isWide(node)) {
    int from = floatIn(generator, node.a, 0);
    pushFloat(emitter, from, size);
    popInteger(emitter);
    if (!isUnsigned) {
      // The correction still needs the float, so its register has to survive the conversion. The
      // callback replaces both halves of the result.
      correctConversion(emitter, edx, from, size, [&](int64_t number) {
        emitMovImm(emitter, eax, int32_t(number));
        emitMovImm(emitter, edx, number >> 32);
      });
    }
    return storePair(generator, id);
  }
  // Numbers from 2^63 on are converted below it, and their top bit is set afterwards.
  loadFloat(generator, 0, node.a);
  constexpr double limit = 0x1p63;
  uint64_t bits = size == 4 ? encodeFloat32Bits(float(limit)) : encodeFloat64Bits(limit);
  emitSseLoad(emitter, 1, floatConstant(generator, bits), size);
  // ecx is cleared before the compare so that the jump sees the flags of the compare. If it stays
  // 0, the final xor changes nothing.
  emitMovImm(emitter, ecx, 0);
  emitUcomis(emitter, 0, 1, size);
  // Also taken for NaN, since an unordered compare sets the carry flag.
  int64_t small = emitJccRel32(emitter, X86Condition::Below);
  emitSseArith(emitter, X86Sse::Subtract, 0, 1, size);
  emitMovImm(emitter, ecx, INT32_MIN);
  patchRel32(emitter, small, emitter.position());
  pushFloat(emitter, 0, size);
  popInteger(emitter);
  // For 2^63 + 4096, the subtraction left 4096, and the xor puts the top bit back:
  // 0x8000000000001000.
  emitAluRegReg(emitter, X86Alu::Xor, edx, ecx, false);
  storePair(generator, id);
}

void selectIntegerToFloat(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  bool isSigned = node.kind == LirOpKind::SignedToFloat;
  int sourceSize = sizeOf(generator.at(node.a).type);
  // Unsigned numbers below 4 bytes are positive as signed 32-bit ones, so the signed conversion is
  // right for them, too.
  if (sourceSize < (isSigned ? 8 : 4)) {
    loadExtended(generator, eax, node.a, isSigned);
    int place = resultRegister(generator, id, 0);
    // The conversion writes only the lowest part of the register; clearing it first avoids a
    // dependency on its old content.
    emitXorps(emitter, place, place);
    emitCvtIntToFloat(emitter, place, eax, sizeOf(node.type));
    return storeFloat(generator, id, place);
  }
  // The x87 load reads a signed number of 64 bits, so an unsigned 32-bit source needs an upper
  // half of 0 here.
  pushPair(generator, node.a);
  emitX87(emitter, X87::LoadInt64, stackTop);
  if (!isSigned && isWide(generator.at(node.a))) {
    // The top bit counted as a sign: 2^64 too little.
    emitAluMemImm(emitter, X86Alu::Compare, {.base = esp, .displacement = 4}, 0, 4);
    int64_t small = emitJccRel32(emitter, X86Condition::GreaterOrEqual);
    // With all 64 bits set, the number was loaded as -1, and adding 2^64 gives 2^64 - 1.
    emitX87(emitter, X87::Add32, floatConstant(generator, encodeFloat32Bits(0x1p64f)));
    patchRel32(emitter, small, emitter.position());
  }
  storeX87Result(generator, id);
}

void selectBitCast(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  bool fromFloat = isFloatNode(generator.at(node.a));
  bool toFloat = isFloatNode(node);
  int size = sizeOf(node.type);
  if (fromFloat && toFloat) return storeFloat(generator, id, floatIn(generator, node.a, 0));
  if (fromFloat) {
    int xmm = floatIn(generator, node.a, 0);
    if (size == 4) {
      int place = resultRegister(generator, id, eax);
      emitMovXmmToGpr(emitter, place, xmm, 4);
      return storeLow(generator, id, place);
    }
    // In 32-bit mode a general register takes only half of the float, so it goes through the
    // stack; the pops free the 8 bytes again.
    growStack(emitter, 8);
    emitSseStore(emitter, xmm, stackTop, 8);
    emitPop(emitter, eax);
    emitPop(emitter, edx);
    return storePair(generator, id);
  }
  if (!toFloat) {
    loadPair(generator, node.a);  // a pointer gets its upper half
    return storePair(generator, id);
  }
  int place = resultRegister(generator, id, 0);
  if (size == 4) {
    loadLow(generator, eax, node.a);
    emitMovGprToXmm(emitter, place, eax, 4);
  } else {
    pushPair(generator, node.a);
    emitSseLoad(emitter, place, stackTop, 8);
    // The load leaves the pushed pair on the stack, unlike the pops above, so its 8 bytes are
    // removed here.
    shrinkStack(emitter, 8);
  }
  storeFloat(generator, id, place);
}

}  // namespace rung
