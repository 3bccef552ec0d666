/*
 * Turns the blocks and nodes of one function into the bytes of a WebAssembly body.
 * `emitWasmFunction` finds loops and merge blocks with the dominator tree, settles the places of
 * values, writes the prologue and then walks the tree: `emitNested` calls `emitBlock`, whose
 * closing jump calls `emitNested` again for a block with a single way in. All steps share one
 * `FunctionEmitter`; its `frames` mirror the open constructs, from which branch depths are
 * counted. Local numbers are missing from the code until `finishBody` puts them in, moving call
 * sites and relocations along.
 */
#include <algorithm>

#include "lir/low_ir_builder.h"
#include "lir/runtime_layout.h"
#include "support/text.h"
#include "web/function_emitter.h"

// The body of a function. WebAssembly has no jumps: a branch leaves constructs that stand around
// it. The blocks are nested as they dominate each other. A block to which several ways lead stands
// behind a construct that all these ways leave; a block to which control comes back is a loop.

namespace rung {
namespace {

using enum WasmOp;

// The `next` of code behind which nothing stands. Positions of blocks start at 0, so no jump takes
// it for its target.
constexpr int functionEnd = -2;

/// Local numbers below this one take one byte.
constexpr size_t shortNumbers = 128;

/// False when control enters a loop elsewhere than at its header.
bool analyseControlFlow(FunctionEmitter& state) {
  const std::vector<Id<LirBlock>>& blocks = state.function.blocks;
  for (size_t i = 0; i < blocks.size(); i++) state.positions.add(blocks[i], int(i));
  BlockEdges successors = blockSuccessors(state.module, state.id);
  BlockEdges predecessors = reversedEdges(successors);
  state.tree = computeDominators(successors, predecessors);
  state.children = state.tree.children();
  state.isMerge.assign(blocks.size(), 0);
  state.isLoop.assign(blocks.size(), 0);
  state.order.assign(blocks.size(), -1);
  for (size_t i = 0; i < state.tree.order.size(); i++) {
    state.order[size_t(state.tree.order[i])] = int(i);
  }
  for (int block : state.tree.order) {
    int waysIn = 0;
    for (int before : predecessors[size_t(block)]) {
      if (state.order[size_t(before)] < 0) continue;  // never runs
      // Ways back are not counted. A loop header with one way in from outside and one from its end
      // is a loop but no merge, so its code is written in place; a merge needs two ways forward.
      if (state.order[size_t(before)] < state.order[size_t(block)]) {
        waysIn++;
      } else if (state.tree.dominates(block, before)) {
        state.isLoop[size_t(block)] = 1;
      } else {
        return false;
      }
    }
    state.isMerge[size_t(block)] = waysIn > 1;
  }
  return true;
}

void openFrame(FunctionEmitter& state, WasmOp op, FrameKind kind, int block) {
  emitOp(state, op);
  state.code.writeU8(wasmNoResult);
  state.frames.push_back({kind, block});
}

void closeFrame(FunctionEmitter& state) {
  emitOp(state, End);
  state.frames.pop_back();
}

void emitBlock(FunctionEmitter& state, int block, int next);

/// Writes a block and all that it dominates. `next` is the block that stands behind.
void emitNested(FunctionEmitter& state, int block, int next) {
  // The loop is opened outside the constructs for merges, so that the code of a merged block can
  // still branch back to the header.
  if (state.isLoop[size_t(block)]) openFrame(state, Loop, FrameKind::Loop, block);
  // Constructs for the blocks where ways meet, the last one outside.
  std::vector<int> merges;
  for (int child : state.children[size_t(block)]) {
    if (state.isMerge[size_t(child)]) merges.push_back(child);
  }
  // With merges A and B this gives: block B, block A, own code, end, A, end, B. A branch to A
  // leaves the inner construct and lands right before A, which still stands inside that of B and
  // can branch on to it. This needs A before B in `children` when A leads to B.
  for (size_t i = merges.size(); i > 0; i--) {
    openFrame(state, Block, FrameKind::Block, merges[i - 1]);
  }
  emitBlock(state, block, merges.empty() ? next : merges.front());
  for (size_t i = 0; i < merges.size(); i++) {
    closeFrame(state);
    emitNested(state, merges[i], i + 1 < merges.size() ? merges[i + 1] : next);
  }
  if (state.isLoop[size_t(block)]) closeFrame(state);
}

bool leadsBack(const FunctionEmitter& state, int from, int to) {
  return state.order[size_t(to)] <= state.order[size_t(from)];
}

void emitBranch(FunctionEmitter& state, WasmOp op, int from, int to) {
  // A block can be both merge and loop and then has two frames of the same number. The kind tells
  // the way in, which leaves a Block, from the way back, which repeats a Loop.
  FrameKind kind = leadsBack(state, from, to) ? FrameKind::Loop : FrameKind::Block;
  // Depth 0 is the innermost construct, and If frames count too. With Block 5, Loop 2 and an If
  // open, a branch to 5 has depth 2.
  for (size_t depth = 0; depth < state.frames.size(); depth++) {
    const ControlFrame& frame = state.frames[state.frames.size() - 1 - depth];
    if (frame.kind != kind || frame.block != to) continue;
    emitOp(state, op);
    emitUnsigned(state, depth);
    return;
  }
  failCheck("no construct around the branch leads there");
}

bool hasPhiMoves(const FunctionEmitter& state, int from, int to) {
  const std::vector<Id<LirBlock>>& blocks = state.function.blocks;
  for (Id<LirNode> phi : lirBlockPhis(state.module, blocks[size_t(to)])) {
    // The same tests as in `emitPhiMoves`: if they differed, a branch could be taken for direct
    // and skip its moves.
    if (state.places[phi].isSkipped) continue;
    const LirNode& node = state.module.nodes[phi];
    if (lirPhiValueFor(state.module, node, blocks[size_t(from)]) != phi) return true;
  }
  return false;
}

/// Whether one instruction brings control there.
bool isDirect(const FunctionEmitter& state, int from, int to) {
  return (leadsBack(state, from, to) || state.isMerge[size_t(to)]) && !hasPhiMoves(state, from, to);
}

void emitJump(FunctionEmitter& state, int from, int to, int next) {
  const std::vector<Id<LirBlock>>& blocks = state.function.blocks;
  emitPhiMoves(state, blocks[size_t(from)], blocks[size_t(to)]);
  bool isBack = leadsBack(state, from, to);
  // The only way forward to a block puts its code right here. A merge that stands next is reached
  // by running on, without an instruction. All else needs a branch, and a way back always does,
  // because the end of a loop leaves it.
  if (!isBack && !state.isMerge[size_t(to)]) {
    emitNested(state, to, next);
  } else if (isBack || to != next) {
    emitBranch(state, Branch, from, to);
  }
}

void emitConditionalBranch(FunctionEmitter& state, const LirNode& node, int block, int next) {
  int whenTrue = *state.positions.find(node.target);
  int whenFalse = *state.positions.find(node.falseTarget);
  if (whenTrue == whenFalse) return emitJump(state, block, whenTrue, next);
  bool trueIsDirect = isDirect(state, block, whenTrue);
  bool falseIsDirect = isDirect(state, block, whenFalse);
  // When both ways are direct and the true one stands next, the case below is shorter: one branch
  // for false, and control runs on for true. This one would need a second branch.
  if (trueIsDirect && !(falseIsDirect && whenTrue == next)) {
    emitCondition(state, node.a, false);
    emitBranch(state, BranchIf, block, whenTrue);
    emitJump(state, block, whenFalse, next);
  } else if (falseIsDirect) {
    emitCondition(state, node.a, true);
    emitBranch(state, BranchIf, block, whenFalse);
    emitJump(state, block, whenTrue, next);
  } else {
    emitCondition(state, node.a, false);
    openFrame(state, If, FrameKind::If, -1);
    emitJump(state, block, whenTrue, next);
    emitOp(state, Else);
    size_t start = state.code.bytes.size();
    emitJump(state, block, whenFalse, next);
    // `Else` is one byte, so taking off the last byte removes it. This happens for instance when
    // the false block holds just a branch to `next`.
    if (state.code.bytes.size() == start) state.code.bytes.pop_back();  // nothing to do there
    closeFrame(state);
  }
}

void emitReturn(FunctionEmitter& state, Id<LirBlock> block, int next) {
  // The result goes on the stack before the stack pointer moves. The addition and the store then
  // take only what they pushed themselves, so it stays beneath them.
  emitTerminatorReads(state, block);
  if (state.frameSize > 0) {
    emitLocal(state, LocalGet, state.frameLocal);
    emitI32(state, state.frameSize);
    emitOp(state, I32Add);
    emitOp(state, GlobalSet);
    emitUnsigned(state, 0);
  }
  // The end of the body returns by itself, but just where no construct is open and no code
  // follows. `returnEnd` lets `emitWasmFunction` see whether the code really ends here.
  if (next != functionEnd || !state.frames.empty()) return emitOp(state, Return);
  state.returnEnd = state.code.bytes.size();
}

void keepValue(FunctionEmitter& state, Id<LirNode> id) {
  const ValuePlace& place = state.places[id];
  if (!hasValue(state.module.nodes[id]) || place.staysOnStack) return;
  if (place.isReadNext) {
    emitLocal(state, LocalTee, place.local);
    state.valueOnStack = id;
  } else if (place.local >= 0) {
    emitLocal(state, LocalSet, place.local);
  } else {
    // No local is set aside for the value, yet it must go: WebAssembly allows nothing left over at
    // the end of a construct.
    emitOp(state, Drop);
  }
}

void emitBlock(FunctionEmitter& state, int position, int next) {
  Id<LirBlock> block = state.function.blocks[size_t(position)];
  const std::vector<Id<LirNode>>& nodes = state.module.blocks[block].nodes;
  for (Id<LirNode> id : nodes) {
    if (isTerminator(state.module.nodes[id].kind)) break;
    if (!standsAtItsPlace(state, id)) continue;
    emitInstruction(state, id);
    keepValue(state, id);
  }
  const LirNode* end = nodes.empty() ? nullptr : &state.module.nodes[nodes.back()];
  if (end && end->kind == LirOpKind::Branch) {
    emitJump(state, position, *state.positions.find(end->target), next);
  } else if (end && end->kind == LirOpKind::ConditionalBranch) {
    emitConditionalBranch(state, *end, position, next);
  } else if (end && end->kind == LirOpKind::Return) {
    emitReturn(state, block, next);
  } else {
    emitOp(state, Unreachable);
  }
}

/// Calls the library's function for an overflow when the frame reaches below the end of the stack.
/// A small frame and the report find room there. A large one may end below address 0: what is left
/// for it is compared with its size, and the report runs in its place.
void checkStack(FunctionEmitter& state) {
  const LowIrModule& module = state.module;
  Id<LirFunction> handler = module.stackOverflowFunction;
  // The handler must not check its own frame, or an overflow would make it call itself again and
  // again.
  bool isExempt = state.id == handler || state.id == module.unwindPushFunction ||
                  state.id == module.unwindPopFunction || state.id == module.unwindPeekFunction;
  if (!handler || !module.threadBlock || isExempt) return;
  constexpr int64_t largestSmallFrame = 4096;
  bool isLarge = state.frameSize > largestSmallFrame;
  bool isChecked = isLarge;
  for (Id<LirBlock> block : state.function.blocks) {
    for (Id<LirNode> node : module.blocks[block].nodes)
      isChecked |= isCall(module.nodes[node].kind);
  }
  if (!isChecked) return;
  auto emitUpperEnd = [&state, isLarge] {
    emitLocal(state, LocalGet, state.frameLocal);
    if (!isLarge) return;
    emitI32(state, state.frameSize);
    emitOp(state, I32Add);
  };
  emitUpperEnd();
  emitAddressI32(state, module.threadBlock, ThreadBlock::stackLimit);
  emitOp(state, I32Load);
  emitUnsigned(state, 2);
  emitUnsigned(state, 0);
  // With the upper end at 20,000, the limit at 16,000 and a frame of 30,000 bytes, the frame's
  // address wraps to over 4 billion and would pass a plain comparison. What is left, 4,000, is
  // below 30,000, so the overflow is found.
  if (isLarge) {
    emitOp(state, I32Subtract);
    emitI32(state, state.frameSize);
  }
  emitOp(state, I32LessUnsigned);
  openFrame(state, If, FrameKind::If, -1);
  if (isLarge) {
    emitUpperEnd();
    emitOp(state, GlobalSet);
    emitUnsigned(state, 0);
  }
  emitCallOf(state, handler);
  closeFrame(state);
}

void emitPrologue(FunctionEmitter& state) {
  // Parameters that travel in another type.
  for (Id<LirNode> id : state.module.blocks[state.function.blocks.front()].nodes) {
    const LirNode& node = state.module.nodes[id];
    const ValuePlace& place = state.places[id];
    if (node.kind != LirOpKind::Parameter || place.local < 0) continue;
    auto parameter = int32_t(node.immediate);
    if (place.local == parameter) continue;
    emitLocal(state, LocalGet, parameter);
    WasmType from = state.signature.parameters[size_t(parameter)];
    if (from == WasmType::I64) emitOp(state, I32WrapI64);
    if (from == WasmType::F64) emitOp(state, F32DemoteF64);
    emitLocal(state, LocalSet, place.local);
  }
  if (state.frameSize == 0) return;
  // Global 0 is the stack pointer, and the stack grows down. It is lowered before the check, so
  // that the handler's frame goes below a small one. Clearing comes after the check, as it could
  // otherwise write beyond the limit.
  emitOp(state, GlobalGet);
  emitUnsigned(state, 0);
  emitI32(state, state.frameSize);
  emitOp(state, I32Subtract);
  emitLocal(state, LocalTee, state.frameLocal);
  emitOp(state, GlobalSet);
  emitUnsigned(state, 0);
  checkStack(state);
  if (state.clearsFrame) clearFrame(state);
}

/// The function in which a task begins: an ordinary call of the library's function.
void emitFiberEntry(FunctionEmitter& state) {
  emitCallOf(state, state.module.fiberMainFunction);
  emitOp(state, I64Const);
  emitUnsigned(state, 0);
}

/// The numbers of the locals: the most used ones come first and take one byte; those of one type
/// stand together.
std::vector<int32_t> numberLocals(const FunctionEmitter& state, std::vector<WasmType>& types) {
  size_t parameterCount = state.signature.parameters.size();
  std::vector<int32_t> useCounts(state.locals.size());
  for (const LocalUse& use : state.localUses) useCounts[size_t(use.local)]++;
  std::vector<int32_t> used;
  for (size_t i = parameterCount; i < state.locals.size(); i++) {
    if (useCounts[i] > 0) used.push_back(int32_t(i));
  }
  std::ranges::sort(used, {},
                    [&](int32_t local) { return std::pair(-useCounts[size_t(local)], local); });
  // Parameters keep the first numbers. With 10 of them and 200 used locals, the 118 most used get
  // 10 to 127 and the other 82 the numbers above. From 128 parameters on none is left; the inner
  // `min` keeps the subtraction from wrapping.
  size_t hotCount = std::min(used.size(), shortNumbers - std::min(shortNumbers, parameterCount));
  auto type = [&](int32_t local) { return std::pair(state.locals[size_t(local)], local); };
  // Each part is sorted on its own: one sort by type over all would move rarely used locals among
  // the short numbers.
  std::ranges::sort(std::span(used).first(hotCount), {}, type);
  std::ranges::sort(std::span(used).subspan(hotCount), {}, type);

  std::vector<int32_t> numbers(state.locals.size());
  for (size_t i = 0; i < parameterCount; i++) numbers[i] = int32_t(i);
  for (size_t i = 0; i < used.size(); i++) {
    numbers[size_t(used[i])] = int32_t(parameterCount + i);
    types.push_back(state.locals[size_t(used[i])]);
  }
  return numbers;
}

/// Declares the locals and puts their numbers into the code.
WasmBody finishBody(FunctionEmitter& state) {
  std::vector<WasmType> types;
  std::vector<int32_t> numbers = numberLocals(state, types);
  ByteWriter groups;
  uint64_t groupCount = 0;
  for (size_t start = 0; start < types.size();) {
    size_t end = start;
    while (end < types.size() && types[end] == types[start]) end++;
    groups.writeUnsignedLeb(end - start);
    groups.writeU8(uint8_t(types[start]));
    groupCount++;
    start = end;
  }
  ByteWriter body;
  body.writeUnsignedLeb(groupCount);
  body.writeRaw(groups.bytes);

  size_t copied = 0;
  size_t nextSite = 0;
  size_t nextRelocation = 0;
  // Copies code up to this position and moves the rows in it by what has been added in front: with
  // 10 bytes copied and 15 written, offset 12 becomes 17. A row at exactly `position` waits for
  // the next call, since a number still goes in front of it. Uses and rows must be in ascending
  // order, because nothing goes back.
  auto copyTo = [&](size_t position) {
    auto shift = [&](auto& rows, size_t& next) {
      for (; next < rows.size() && size_t(rows[next].offset) < position; next++) {
        rows[next].offset += int64_t(body.bytes.size()) - int64_t(copied);
      }
    };
    shift(state.callSites, nextSite);
    shift(state.relocations, nextRelocation);
    body.writeRaw(std::span(state.code.bytes).subspan(copied, position - copied));
    copied = position;
  };
  for (const LocalUse& use : state.localUses) {
    copyTo(use.position);
    body.writeUnsignedLeb(uint64_t(numbers[size_t(use.local)]));
  }
  copyTo(state.code.bytes.size());
  return {std::move(body.bytes), std::move(state.callSites), std::move(state.relocations)};
}

}  // namespace

void emitPhiMoves(FunctionEmitter& state, Id<LirBlock> from, Id<LirBlock> to) {
  std::vector<Id<LirNode>> changed;
  for (Id<LirNode> phi : lirBlockPhis(state.module, to)) {
    if (state.places[phi].isSkipped) continue;
    const LirNode& node = state.module.nodes[phi];
    Id<LirNode> value = lirPhiValueFor(state.module, node, from);
    if (value == phi) continue;
    // All values are read before any local is written, so phis can swap: when x gets y and y gets
    // x, this pushes y and x. The loop below runs backwards because the last value lies on top: it
    // sets y first, then x.
    emitValueAs(state, value, wasmTypeOf(node.type));
    changed.push_back(phi);
  }
  for (size_t i = changed.size(); i > 0; i--) {
    emitLocal(state, LocalSet, state.places[changed[i - 1]].local);
  }
}

void emitTerminatorReads(FunctionEmitter& state, Id<LirBlock> block) {
  const LirNode& node = state.module.nodes[state.module.blocks[block].nodes.back()];
  switch (node.kind) {
    case LirOpKind::Branch: emitPhiMoves(state, block, node.target); break;
    case LirOpKind::ConditionalBranch:
      // With one target the condition is not read at all, just as in `emitConditionalBranch`. With
      // two, the moves differ by way and follow in `emitJump`.
      if (node.target == node.falseTarget) {
        emitPhiMoves(state, block, node.target);
      } else {
        emitCondition(state, node.a, false);
      }
      break;
    case LirOpKind::Return:
      if (state.signature.results.empty()) break;
      if (node.a) {
        emitWholeValueAs(state, node.a, state.signature.results.front());
      } else {
        emitZero(state, state.signature.results.front());
      }
      break;
    default: break;
  }
}

WasmBody emitWasmFunction(WasmEmitter& emitter, Id<LirFunction> id) {
  FunctionEmitter state{
      emitter,       emitter.module, id, emitter.module.functions[id], wasmSignatureOf(emitter, id),
      emitter.places};
  state.locals = state.signature.parameters;
  if (state.function.blocks.empty()) {
    emitFiberEntry(state);
  } else if (analyseControlFlow(state)) {
    placeValues(state);
    emitPrologue(state);
    emitNested(state, 0, functionEnd);
    // Where the code does not end in the function's return, control never comes to its end.
    if (state.returnEnd != state.code.bytes.size()) emitOp(state, Unreachable);
  } else {
    emitter.errors.push_back(joinTexts("control enters a loop of the function '",
                                       state.function.linkName, "' in two places"));
    // The body stays well formed in spite of the error: this instruction is accepted whatever
    // result the signature demands.
    emitOp(state, Unreachable);
  }
  emitOp(state, End);
  return finishBody(state);
}

}  // namespace rung
