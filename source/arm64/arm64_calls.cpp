/*
 * Selects the machine code for calls and returns. For a call, arguments bound for the stack are
 * stored first and the register ones are then put in place together, since filling registers
 * destroys values that the stores may still need. What is set up before the call instruction, such
 * as another stack or saved registers, is undone after it. A call whose result is simply returned
 * can become a jump, taken once the frame is gone, and the flag returnsByJump then tells the next
 * return to emit nothing. Other returns load the result and either repeat the end of the function
 * or branch to a shared one.
 */
#include <algorithm>

#include "arm64/arm64_generator.h"

namespace rung {
namespace {

/// Where the callee's address is when the arguments are in place.
int calleeRegister(const Arm64Generator& generator, const LirNode& call) {
  if (call.kind != LirOpKind::CallIndirect) return x11;
  ValueLocation location = generator.locations[call.a];
  // Registers up to x8 may be filled with arguments before the call happens, so an address there
  // moves away: from x3 it goes to x11, while in x20 it stays.
  bool staysThere = location.kind == LocationKind::Register && location.data > x8;
  return staysThere ? location.data : int(x11);
}

void emitRoutineCall(Arm64Generator& generator, Id<LirFunction> routine) {
  emitCallSymbol(generator.emitter, generator.module.functions[routine].symbol);
}

void storeStackArgument(Arm64Generator& generator, Id<LirNode> value, int32_t offset, int size) {
  Arm64Emitter& emitter = generator.emitter;
  Arm64Memory place{.base = sp, .offset = offset};
  if (isFloatNode(generator.at(value))) {
    // A float takes at least four bytes here, even if the place asks for fewer.
    return emitFloatStore(emitter, floatIn(generator, value, 16), place, std::max(size, 4));
  }
  Arm64Scratch scratch;
  emitStore(emitter, integerOrZeroIn(generator, value, scratch), place, size);
}

/// Puts a result that comes in several registers into the buffer of the caller.
void storeResultPieces(Arm64Generator& generator, const LirSignature& signature,
                       Id<LirNode> buffer) {
  Arm64Emitter& emitter = generator.emitter;
  // Integer and float registers are counted separately, each from 0: the pieces integer, float,
  // integer come from x0, vector register 0 and x1.
  int integers = 0;
  int floats = 0;
  // x9 is offered for the address because the low registers still hold the result.
  int address = integerIn(generator, buffer, x9);
  for (size_t i = 0; i < signature.pieceTypes.size(); i++) {
    Arm64Memory place{.base = address, .offset = signature.pieceOffsets[i]};
    int size = sizeOf(signature.pieceTypes[i]);
    isFloat(signature.pieceTypes[i]) ? emitFloatStore(emitter, floats++, place, size)
                                     : emitStore(emitter, integers++, place, size);
  }
}

/// A few instructions stand at each return; longer ends are shared.
bool hasShortEpilogue(const Arm64Generator& generator) {
  // When this is false, selectReturn emits the end once and lets later returns branch to it.
  const FunctionFrame& frame = generator.frame;
  return frame.savedIntegers.size() <= 4 && frame.savedFloats.empty() &&
         generator.outgoingBytes == 0;
}

}  // namespace

void loadRegisters(Arm64Generator& generator, std::span<const RegisterValue> values) {
  std::vector<RegisterMove> integers;
  std::vector<RegisterMove> floats;
  // Values already in registers move as one group, for the target of one move may be the source of
  // another: if one value goes from x1 to x0 and another from x0 to x1, moves done in turn would
  // lose one of them.
  for (auto [value, reg] : values) {
    ValueLocation location = generator.locations[value];
    if (location.kind != LocationKind::Register) continue;
    (isFloatNode(generator.at(value)) ? floats : integers).push_back({reg, location.data});
  }
  emitParallelMoves(generator.emitter, std::move(integers), x16, false);
  emitParallelMoves(generator.emitter, std::move(floats), 16, true);
  // The rest is loaded only after the moves, as a load could overwrite a register that a move
  // still has to read.
  for (auto [value, reg] : values) {
    if (generator.locations[value].kind == LocationKind::Register) continue;
    isFloatNode(generator.at(value)) ? loadFloat(generator, reg, value)
                                     : loadInteger(generator, reg, value);
  }
}

void selectCall(Arm64Generator& generator, Id<LirNode> id) {
  Arm64Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  const LirNode& node = generator.at(id);
  auto convention = LirCallConvention(node.code);
  const LirSignature* signature = signatureOf(generator, node);
  std::span<const Id<LirNode>> operands = lirOperands(module, node);
  std::span<const Id<LirNode>> arguments =
      operands.first(size_t(lirCallArgumentCount(module, node)));
  std::vector<LirValueType> types;
  for (Id<LirNode> argument : arguments) types.push_back(generator.at(argument).type);
  std::vector<ArgumentPlace> places = argumentPlaces(generator, types, signature, convention);

  // The switch moves the stack, but not the frame. It keeps all registers that hold values.
  bool switchesStack = changesStackForCalls(generator) && convention != LirCallConvention::Own;
  Arm64Memory token = frameMemory(generator, generator.frame.callArea);
  // The switch comes before any argument is stored, because stack arguments are written relative
  // to sp and must land on the stack that the callee sees. What the routine leaves in x17 is kept
  // in the frame, since the callee may overwrite the register.
  if (switchesStack) {
    emitRoutineCall(generator, module.toSystemStackRoutine);
    emitStore(emitter, x17, token, 8);
    emitFrameAllocation(emitter, extraStackBytes(generator, node));
  }
  // Arguments on the stack rule out a jump: they are placed relative to sp, which moves when the
  // frame is removed.
  bool isJump = canReturnByJump(generator, id) && stackBytesOf(places) == 0;
  KeptRegisters kept = generator.allocator.keptAcrossCalls.valueOr(id, {});
  // A jump does not come back here, so nothing has to be saved for later.
  if (!isJump) {
    enterCallFrame(generator);
    forEachKeptRegister(generator, kept.saved, [&](int reg, int32_t place, bool isFloat) {
      isFloat ? emitFloatStore(emitter, reg, frameMemory(generator, place), 8)
              : emitStore(emitter, reg, frameMemory(generator, place), 8);
    });
  }
  std::vector<RegisterValue> inRegisters;
  // The address of an indirect call travels with the arguments, so that the same group of moves
  // settles conflicts between them.
  int callee = calleeRegister(generator, node);
  if (node.kind == LirOpKind::CallIndirect) inRegisters.push_back({node.a, callee});
  for (size_t i = 0; i < places.size(); i++) {
    if (places[i].reg >= 0) {
      inRegisters.push_back({arguments[i], places[i].reg});
    } else {
      storeStackArgument(generator, arguments[i], places[i].offset, places[i].size);
    }
  }
  loadRegisters(generator, inRegisters);

  bool isExternal =
      node.kind == LirOpKind::Call && module.symbols[node.symbol].kind == LirSymbolKind::External;
  if (isJump) {
    // Removing the frame may restore the register that holds the address, so the address moves to
    // x11 first: from x20 it is copied to x11, and callee then names x11 for the jump. If it is in
    // x11 already, no move is emitted.
    if (node.kind == LirOpKind::CallIndirect) emitMove(emitter, x11, std::exchange(callee, x11));
    if (hasFrame(generator, generator.currentBlock)) removeFrame(generator);
    generator.returnsByJump = true;
    return node.kind == LirOpKind::CallIndirect ? emitJumpRegister(emitter, callee)
                                                : emitJumpSymbol(emitter, node.symbol);
  }
  // An external function is called through a slot that holds its address. The load waits until the
  // arguments are in place and uses x11, which calleeRegister gives for such calls.
  if (isExternal) emitLoadSymbolSlot(emitter, callee, node.symbol);
  if (isExternal || node.kind == LirOpKind::CallIndirect) {
    emitCallRegister(emitter, callee);
  } else {
    emitCallSymbol(emitter, node.symbol);
  }
  // This follows the call instruction directly, so the position of the emitter is the return
  // address.
  recordCallSite(generator, id);
  if (switchesStack) {
    // The way back may be none, when the program was on the system stack already.
    if (int32_t bytes = extraStackBytes(generator, node)) emitAddImmediate(emitter, sp, sp, bytes);
    // The second routine needs what the first one left in x17, and it runs only after the extra
    // space has been given back.
    emitLoad(emitter, x17, token, 8);
    emitRoutineCall(generator, module.fromSystemStackRoutine);
  }
  // An operand beyond the arguments is the buffer for a result in pieces. It is the last one, and
  // the signature must exist in that case.
  if (arguments.size() < operands.size()) {
    storeResultPieces(generator, *signature, operands.back());
  }
  forEachKeptRegister(generator, kept.restored, [&](int reg, int32_t place, bool isFloat) {
    isFloat ? emitFloatLoad(emitter, reg, frameMemory(generator, place), 8)
            : emitLoad(emitter, reg, frameMemory(generator, place), 8);
  });
  leaveCallFrame(generator);
  // The result waits in register 0 until here; without uses it is dropped.
  if (hasValue(node) && generator.uses[id].count > 0) storeResult(generator, id, 0);
}

void selectReturn(Arm64Generator& generator, const LirNode& node) {
  // The call before this return has left the function already. Clearing the flag at once keeps
  // returns in other blocks from being skipped too.
  if (std::exchange(generator.returnsByJump, false)) return;
  Arm64Emitter& emitter = generator.emitter;
  const LirFunction& function = generator.module.functions[generator.function];
  bool comesInPieces = node.a && function.signature &&
                       !generator.module.signatures[function.signature].pieceTypes.empty();
  if (comesInPieces) {
    const LirSignature& signature = generator.module.signatures[function.signature];
    int integers = 0;
    int floats = 0;
    // The address goes to x9 first, since the loads fill registers from 0 upward and could
    // otherwise overwrite it halfway.
    loadInteger(generator, x9, node.a);
    for (size_t i = 0; i < signature.pieceTypes.size(); i++) {
      Arm64Memory place{.base = x9, .offset = signature.pieceOffsets[i]};
      int size = sizeOf(signature.pieceTypes[i]);
      isFloat(signature.pieceTypes[i]) ? emitFloatLoad(emitter, floats++, place, size)
                                       : emitLoad(emitter, integers++, place, 8);
    }
  } else if (node.a) {
    loadReturnedValue(generator, node.a);
  }
  if (!hasFrame(generator, generator.currentBlock)) {
    emitReturn(emitter);
  } else if (generator.epilogue < 0 || hasShortEpilogue(generator)) {
    // A negative position means that no end has been emitted yet. The first return with a frame
    // puts it here, and later ones branch back to it unless it is short enough to repeat.
    generator.epilogue = emitter.position();
    removeFrame(generator);
    emitReturn(emitter);
  } else {
    patchBranch(emitter, emitBranchPlaceholder(emitter), generator.epilogue);
  }
}

}  // namespace rung
