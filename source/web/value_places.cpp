#include <algorithm>

#include "lir/low_ir_builder.h"
#include "web/function_emitter.h"

// Where the values of a function are. A value without a place of its own costs no instruction to
// keep and none to fetch, so as few as possible get local variables.

namespace rung {
namespace {

bool hasNoEffects(const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Store:
    case LirOpKind::Copy:
    case LirOpKind::Fill:
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return false;
    case LirOpKind::Intrinsic: return intrinsicKind(node) <= LirIntrinsicKind::Truncate;
    default: return !isTerminator(node.kind);
  }
}

template <typename Visit>
void forEachNode(const FunctionEmitter& state, Visit visit) {
  for (Id<LirBlock> block : state.function.blocks) {
    for (Id<LirNode> id : state.module.blocks[block].nodes) visit(id, state.module.nodes[id]);
  }
}

/// Counts the uses of each value, without those by values that nobody needs.
void countUses(FunctionEmitter& state) {
  forEachNode(state, [&](Id<LirNode>, const LirNode& node) {
    for (Id<LirNode> used : lirUsedValues(state.module, node)) {
      if (used) state.places[used].useCount++;
    }
  });
  std::vector<Id<LirNode>> unused;
  auto noteUnused = [&](Id<LirNode> id) {
    ValuePlace& place = state.places[id];
    if (place.useCount > 0 || place.isSkipped || !hasNoEffects(state.module.nodes[id])) return;
    place.isSkipped = true;
    unused.push_back(id);
  };
  forEachNode(state, [&](Id<LirNode> id, const LirNode&) { noteUnused(id); });
  while (!unused.empty()) {
    Id<LirNode> id = unused.back();
    unused.pop_back();
    for (Id<LirNode> used : lirUsedValues(state.module, state.module.nodes[id])) {
      if (!used) continue;
      state.places[used].useCount--;
      noteUnused(used);
    }
  }
}

bool staysZeroExtended(const FunctionEmitter& state, const LirNode& node) {
  auto isExtended = [&](Id<LirNode> id) { return state.places[id].isZeroExtended; };
  switch (node.kind) {
    case LirOpKind::Parameter: return state.function.convention == LirCallConvention::Own;
    case LirOpKind::IntConstant:
    case LirOpKind::Load:
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare:
    case LirOpKind::ZeroExtend:
    case LirOpKind::UnsignedDivide:
    case LirOpKind::UnsignedRemainder:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::FloatToUnsigned:
    case LirOpKind::CallIndirect: return true;
    case LirOpKind::Call: return state.module.symbols[node.symbol].kind == LirSymbolKind::Function;
    case LirOpKind::And: return isExtended(node.a) || isExtended(node.b);
    case LirOpKind::Or:
    case LirOpKind::Xor: return isExtended(node.a) && isExtended(node.b);
    case LirOpKind::Select: return isExtended(node.b) && isExtended(node.c);
    case LirOpKind::Phi: return std::ranges::all_of(lirOperands(state.module, node), isExtended);
    default: return false;
  }
}

/// Finds the narrow values whose upper bits are 0: at first all, then without those that cannot be.
void findZeroExtended(FunctionEmitter& state) {
  std::vector<Id<LirNode>> narrow;
  forEachNode(state, [&](Id<LirNode> id, const LirNode& node) {
    if (node.type != LirValueType::Int8 && node.type != LirValueType::Int16) return;
    state.places[id].isZeroExtended = true;
    narrow.push_back(id);
  });
  for (bool isChanged = true; isChanged;) {
    isChanged = false;
    for (Id<LirNode> id : narrow) {
      bool& isExtended = state.places[id].isZeroExtended;
      if (!isExtended || staysZeroExtended(state, state.module.nodes[id])) continue;
      isExtended = false;
      isChanged = true;
    }
  }
}

void layoutFrame(FunctionEmitter& state) {
  int64_t end = 0;
  for (Id<LirNode> id : state.module.blocks[state.function.blocks.front()].nodes) {
    const LirNode& node = state.module.nodes[id];
    if (node.kind != LirOpKind::StackSlot || state.places[id].isSkipped) continue;
    int64_t alignment = std::max(node.code, 1);
    state.places[id].offset = (end + alignment - 1) / alignment * alignment;
    end = state.places[id].offset + node.immediate;
  }
  state.frameSize = (end + 15) / 16 * 16;
  if (state.frameSize > 0) state.frameLocal = newLocal(state, WasmType::I32);
}

void assignLocals(FunctionEmitter& state) {
  forEachNode(state, [&](Id<LirNode> id, const LirNode& node) {
    ValuePlace& place = state.places[id];
    bool isKept = node.kind == LirOpKind::Parameter || node.kind == LirOpKind::Phi ||
                  standsAtItsPlace(state, id);
    if (!isKept || !hasValue(node) || place.isSkipped || place.staysOnStack) return;
    if (place.useCount == 0) return;  // a call for its effects
    WasmType type = wasmTypeOf(node.type);
    bool isParameter = node.kind == LirOpKind::Parameter;
    if (isParameter && state.signature.parameters[size_t(node.immediate)] == type) {
      place.local = int32_t(node.immediate);
    } else {
      place.local = newLocal(state, type);
    }
  });
}

}  // namespace

bool standsAtItsPlace(const FunctionEmitter& state, Id<LirNode> id) {
  const LirNode& node = state.module.nodes[id];
  const ValuePlace& place = state.places[id];
  return node.kind > LirOpKind::StackSlot && node.kind != LirOpKind::Phi && !place.isSkipped &&
         !place.isFoldedAddress && !place.isPartOfUser;
}

void placeValues(FunctionEmitter& state) {
  countUses(state);
  findZeroExtended(state);
  layoutFrame(state);
  assignLocals(state);
}

}  // namespace rung
