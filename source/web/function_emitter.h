#pragma once

#include "lir/control_flow.h"
#include "support/side_column.h"
#include "web/wasm_emitter.h"

// The state in which one function is written, and what its files call of each other.

namespace rung {

enum class FrameKind : uint8_t { If, Loop, Block };

/// A construct around the current instruction, which a branch can leave.
struct ControlFrame {
  FrameKind kind = FrameKind::If;
  int block = -1;  // where a branch to it leads: the header of a loop, the block behind others
};

struct LocalUse {
  size_t position = 0;
  int32_t local = 0;
};

struct FunctionEmitter {
  WasmEmitter& emitter;
  const LowIrModule& module;
  const Id<LirFunction> id;
  const LirFunction& function;
  const WasmSignature signature;
  SideColumn<LirNode, ValuePlace>& places;

  // The code. Numbers of local variables are put in at the end, when their uses are counted.
  ByteWriter code{};
  std::vector<WasmType> locals{};  // parameters first
  std::vector<LocalUse> localUses{};
  std::vector<CallSite> callSites{};
  std::vector<ObjectRelocation> relocations{};
  Id<LirNode> valueOnStack{};  // `isReadNext`, and not read yet

  /// While this is set, nothing is written: the list gets each value that the code would take from
  /// a local or from the operand stack, and an empty id where other instructions stand before,
  /// between and behind these. So the plans for values follow the code itself.
  std::vector<Id<LirNode>>* reads = nullptr;

  // Blocks by their positions in the function.
  Map<Id<LirBlock>, int> positions{};
  DominatorTree tree{};
  BlockEdges children{};
  std::vector<uint8_t> isMerge{};
  std::vector<uint8_t> isLoop{};
  std::vector<int> order{};  // number of each block in reverse post-order
  std::vector<ControlFrame> frames{};
  size_t returnEnd = 0;  // where the code ends when its last instruction is the function's return

  int64_t frameSize = 0;
  int32_t frameLocal = -1;
  bool clearsFrame = false;
};

// Writing

void emitOp(FunctionEmitter& state, WasmOp op);
void emitExtendedOp(FunctionEmitter& state, WasmExtendedOp op);
void emitUnsigned(FunctionEmitter& state, uint64_t value);
void emitI32(FunctionEmitter& state, int64_t value);
void emitAddressI32(FunctionEmitter& state, Id<LirSymbol> data, int64_t offset);
void emitCallOf(FunctionEmitter& state, Id<LirFunction> function);
/// `LocalGet`, `LocalSet` or `LocalTee`.
void emitLocal(FunctionEmitter& state, WasmOp op, int32_t local);
int32_t newLocal(FunctionEmitter& state, WasmType type);

// Values and instructions

/// The instruction of a node that is no terminator, with all that it reads; leaves its value, if it
/// has one, on the operand stack.
void emitInstruction(FunctionEmitter& state, Id<LirNode> node);
/// Puts the value on the operand stack.
void emitValue(FunctionEmitter& state, Id<LirNode> node);
/// The same as another type of the machine. Values of 8 and 16 bits keep unknown upper bits.
void emitValueAs(FunctionEmitter& state, Id<LirNode> node, WasmType type);
/// The same with all bits of the machine's type.
void emitWholeValueAs(FunctionEmitter& state, Id<LirNode> node, WasmType type);
void emitCondition(FunctionEmitter& state, Id<LirNode> node, bool isInverted);
void emitZero(FunctionEmitter& state, WasmType type);
/// Fills the whole frame with zeros.
void clearFrame(FunctionEmitter& state);

/// Decides for each value of the function where it is.
void placeValues(FunctionEmitter& state);
/// Whether the node, which may be a terminator, has its instructions where it stands in its block.
bool standsAtItsPlace(const FunctionEmitter& state, Id<LirNode> node);

/// What control takes along on its way to a block: the values of the block's phis.
void emitPhiMoves(FunctionEmitter& state, Id<LirBlock> from, Id<LirBlock> to);
/// What a terminator reads before control leaves the block.
void emitTerminatorReads(FunctionEmitter& state, Id<LirBlock> block);

}  // namespace rung
