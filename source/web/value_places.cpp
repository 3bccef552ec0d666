/*
 * Decides for one function how each value gets from the instruction that makes it to those that
 * read it: dropped, folded into an address, computed inside its reader, left on the operand stack,
 * or kept in a local variable. placeValues runs the passes in a fixed order, and they share their
 * results through the marks and counts in `state.places`. standsAtItsPlace sums up the marks that
 * take a node out of its block's code, so its answer changes as the passes go on. The later passes
 * learn the reads from the emitter itself, through readsOf, instead of working them out from the
 * operands.
 */
#include <algorithm>

#include "lir/low_ir_builder.h"
#include "web/function_emitter.h"

// Where the values of a function are. A value without a place of its own costs no instruction to
// keep and none to fetch, so as few as possible get local variables.

namespace rung {
namespace {

/// Constants up to this one can be a part of loads and stores.
constexpr int64_t largestAddressOffset = (int64_t{1} << 30) - 1;

// Answers two questions: whether an unused node may be dropped, and whether a node leaves memory
// as it is for a load that moves past it. Loads count as having no effects, terminators as having
// some.
bool hasNoEffects(const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Store:
    case LirOpKind::Copy:
    case LirOpKind::Fill:
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return false;
    case LirOpKind::Intrinsic: return intrinsicEffect(node) == LirIntrinsicEffect::None;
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
    // A call whose result nobody uses ends here: it has effects and must stay.
    if (place.useCount > 0 || place.isSkipped || !hasNoEffects(state.module.nodes[id])) return;
    place.isSkipped = true;
    unused.push_back(id);
  };
  forEachNode(state, [&](Id<LirNode> id, const LirNode&) { noteUnused(id); });
  // Dropping a node takes its uses away from its operands, which may then be unused too. If `c = a
  // + b` is unused and `a` has no other use, `a` falls from 1 to 0 and is dropped next.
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

// Whether the node's upper bits are 0, given the present marks of its operands. A kind may be in
// the true group only if the code emitted for it leaves those bits 0. Addition is not: 255 + 1
// gives 256, which has a bit above the lowest 8.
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
    // One operand with upper bits 0 is enough to clear them in the result; for Or and Xor a set
    // bit in either one could come through.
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
  // Beginning with true lets a phi in a loop keep its mark although it depends on itself. With `p
  // = phi(0, p + 1)` the sum loses its mark first, and then `p` does, at the latest in the next
  // round. Marks only go from true to false, so the loop ends.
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
    // Slots are looked for in the first block only. Those that countUses dropped take no room.
    if (node.kind != LirOpKind::StackSlot || state.places[id].isSkipped) continue;
    int64_t alignment = std::max(node.code, 1);
    // Rounds up to the slot's alignment, with 1 in place of 0. After a slot of 12 bytes at 0, one
    // of 8 bytes aligned to 8 goes to (12 + 7) / 8 * 8 = 16 and ends at 24, which makes a frame of
    // 32 bytes.
    state.places[id].offset = (end + alignment - 1) / alignment * alignment;
    end = state.places[id].offset + node.immediate;
  }
  state.frameSize = (end + 15) / 16 * 16;
  if (state.frameSize > 0) state.frameLocal = newLocal(state, WasmType::I32);
}

/// A pointer plus a constant costs nothing when only loads and stores use it as their address.
void foldAddresses(FunctionEmitter& state) {
  const LowIrModule& module = state.module;
  Map<Id<LirNode>, int32_t> addressUses;
  forEachNode(state, [&](Id<LirNode> id, const LirNode& node) {
    // The uses by dropped nodes are already gone from `useCount`, so counting them here would
    // spoil the comparison below.
    if (state.places[id].isSkipped) return;
    if (node.kind == LirOpKind::Load) addressUses[node.a]++;
    if (node.kind == LirOpKind::Store) addressUses[node.b]++;
  });
  for (const auto& [id, count] : addressUses) {
    const LirNode& node = module.nodes[id];
    bool isSum = node.kind == LirOpKind::Offset ||
                 (node.kind == LirOpKind::Add && node.type == LirValueType::Int64);
    // Each use must be as an address. With two loads and a comparison `useCount` is 3 but `count`
    // is 2, so the sum is needed as a value anyway and is not folded.
    if (!isSum || state.places[id].useCount != count) continue;
    const LirNode& distance = module.nodes[node.b];
    // The offset in a WebAssembly load or store is unsigned, so a negative distance cannot go
    // there.
    if (distance.kind != LirOpKind::IntConstant || distance.immediate < 0 ||
        distance.immediate > largestAddressOffset) {
      continue;
    }
    state.places[id].isFoldedAddress = true;
  }
}

/// Several slots that begin as zeros are cleared together when the function begins.
void combineFills(FunctionEmitter& state) {
  const LowIrModule& module = state.module;
  std::vector<Id<LirNode>> fills;
  Set<Id<LirNode>> read;
  for (Id<LirNode> id : module.blocks[state.function.blocks.front()].nodes) {
    const LirNode& node = module.nodes[id];
    // The fill must cover the whole slot, and no earlier node of the block may have used that
    // slot: clearing moves to the beginning of the function, so what was written before the fill
    // would otherwise survive it.
    bool isWhole = node.kind == LirOpKind::Fill && node.code == 0 &&
                   module.nodes[node.a].kind == LirOpKind::StackSlot &&
                   module.nodes[node.a].immediate == node.immediate && !read.contains(node.a);
    if (isWhole) fills.push_back(id);
    for (Id<LirNode> used : lirUsedValues(module, node)) read.add(used);
  }
  // A single fill gains nothing from being combined and stays where it is.
  if (fills.size() < 2) return;
  state.clearsFrame = true;
  for (Id<LirNode> id : fills) state.places[id].isSkipped = true;
}

/// What the node reads from locals and from the operand stack, in the order of the code.
std::vector<Id<LirNode>> readsOf(FunctionEmitter& state, Id<LirBlock> block, Id<LirNode> id) {
  std::vector<Id<LirNode>> reads;
  // While `reads` is set, the emitter notes its reads there, so the order is that of the real
  // code. It must be reset before returning, because the list is local to this call.
  state.reads = &reads;
  if (isTerminator(state.module.nodes[id].kind)) {
    emitTerminatorReads(state, block);
  } else {
    emitInstruction(state, id);
  }
  state.reads = nullptr;
  return reads;
}

// Counts reads in the code as it would be emitted with the present marks, which can differ from
// `useCount`. The counts are out of date as soon as a pass changes what stands at its place, so
// leaveOnStack counts again. `lastReader` names the only reader when the count is 1.
void countReads(FunctionEmitter& state) {
  forEachNode(state, [&](Id<LirNode> id, const LirNode&) { state.places[id].readCount = 0; });
  for (Id<LirBlock> block : state.function.blocks) {
    for (Id<LirNode> id : state.module.blocks[block].nodes) {
      if (!standsAtItsPlace(state, id)) continue;
      for (Id<LirNode> read : readsOf(state, block, id)) {
        if (!read) continue;
        state.places[read].readCount++;
        state.places[read].lastReader = id;
      }
    }
  }
}

/// Whether the value can be computed later: it must neither trap nor have effects.
bool canMove(const LirNode& node) {
  // Integer divisions and remainders fall to the default, as WebAssembly traps when the divisor is
  // 0. A load is allowed here only because joinWithUsers also compares the memory changes up to
  // its reader.
  switch (node.kind) {
    case LirOpKind::Load:
    case LirOpKind::Offset:
    case LirOpKind::Add:
    case LirOpKind::Subtract:
    case LirOpKind::Multiply:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor:
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight:
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide:
    case LirOpKind::Negate:
    case LirOpKind::Not:
    case LirOpKind::FloatNegate:
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare:
    case LirOpKind::Truncate:
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend:
    case LirOpKind::FloatToSigned:  // out of range gives the nearest number
    case LirOpKind::FloatToUnsigned:
    case LirOpKind::SignedToFloat:
    case LirOpKind::UnsignedToFloat:
    case LirOpKind::FloatExtend:
    case LirOpKind::FloatTruncate:
    case LirOpKind::BitCast:
    case LirOpKind::Select: return true;
    default: return false;
  }
}

/// A value that one instruction reads once is computed there, when nothing between changes what it
/// reads from memory.
void joinWithUsers(FunctionEmitter& state) {
  countReads(state);
  std::vector<int32_t> changes;  // of memory, before each node of the block
  for (Id<LirBlock> block : state.function.blocks) {
    const std::vector<Id<LirNode>>& nodes = state.module.blocks[block].nodes;
    changes.assign(nodes.size() + 1, 0);
    for (size_t i = 0; i < nodes.size(); i++) {
      changes[i + 1] = changes[i] + !hasNoEffects(state.module.nodes[nodes[i]]);
      state.places[nodes[i]].block = block.index;
      state.places[nodes[i]].position = int32_t(i);
    }
    // Goes backwards so that a reader has already got its final position when the values it reads
    // are looked at.
    for (size_t i = nodes.size(); i > 0; i--) {
      const LirNode& node = state.module.nodes[nodes[i - 1]];
      ValuePlace& place = state.places[nodes[i - 1]];
      // Both counts must be 1: a value computed inside its reader has no local from which a second
      // read could fetch it.
      if (!canMove(node) || !standsAtItsPlace(state, nodes[i - 1]) || place.useCount != 1 ||
          place.readCount != 1) {
        continue;
      }
      const ValuePlace& reader = state.places[place.lastReader];
      if (reader.block != block.index || reader.position < place.position) continue;
      // Say a load is at 3, its reader at 4 has moved into a node at 6, and a call is at 5. Then
      // `changes[4]` is 0 and `changes[6]` is 1, so the load stays. A store that is itself the
      // reader does not count, since it changes memory after its reads.
      if (node.kind == LirOpKind::Load && changes[i] != changes[size_t(reader.position)]) continue;
      place.isPartOfUser = true;
      // Values that this one reads are now needed only where the reader stands, so they have to be
      // checked up to there.
      place.position = reader.position;
    }
  }
}

/// Values that are read in the order in which they were computed wait on the operand stack.
void leaveOnStack(FunctionEmitter& state) {
  // Joined values no longer read anything at their old places; their readers do it for them.
  countReads(state);
  for (Id<LirBlock> block : state.function.blocks) {
    std::vector<Id<LirNode>> waiting;  // may be on the stack, the last one on top
    Id<LirNode> before{};              // the value that the last instruction made
    for (Id<LirNode> id : state.module.blocks[block].nodes) {
      if (!standsAtItsPlace(state, id)) continue;
      std::vector<Id<LirNode>> reads = readsOf(state, block, id);
      if (!reads.empty() && reads.front()) {
        // Looks for the first operand and follows the others upwards from it. With `a, b` waiting,
        // reads of `a, b` leave both on the stack. Reads of `b, a` leave only `b` there, and `a`
        // needs a local. An empty id among the reads ends the run.
        auto found = std::find(waiting.rbegin(), waiting.rend(), reads.front());
        if (found != waiting.rend()) {
          auto first = size_t(waiting.rend() - found) - 1;
          for (size_t k = 0; k < reads.size() && first + k < waiting.size(); k++) {
            if (reads[k] != waiting[first + k]) break;
            state.places[reads[k]].staysOnStack = true;
          }
          // Also gives up values above the matched ones: they would lie on top of the operands, so
          // they get locals instead.
          waiting.resize(first);
        } else if (reads.front() == before) {
          // The value cannot wait on the stack because it has more than one use or read, but its
          // first read comes directly after it is made.
          state.places[before].isReadNext = true;
        }
      }
      const LirNode& node = state.module.nodes[id];
      // A value read out of order can no longer wait, as its only read is over.
      std::erase_if(waiting, [&](Id<LirNode> value) {
        return std::ranges::find(reads, value) != reads.end();
      });
      const ValuePlace& place = state.places[id];
      bool isKept = hasValue(node) && place.useCount > 0;
      // Reading from the operand stack takes the value away, so only a value with a single read
      // may wait there.
      if (isKept && place.useCount == 1 && place.readCount == 1) waiting.push_back(id);
      before = isKept ? id : Id<LirNode>{};
    }
  }
}

/// Marks the values that are read in other blocks than their own.
void findLongLives(FunctionEmitter& state) {
  const LowIrModule& module = state.module;
  for (Id<LirBlock> block : state.function.blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      const LirNode& node = module.nodes[id];
      // Parameters and phis get their values outside the normal course of a block, so their locals
      // are never shared.
      if (node.kind == LirOpKind::Parameter) state.places[id].leavesBlock = true;
      if (node.kind == LirOpKind::Phi) {
        state.places[id].leavesBlock = true;
        for (int32_t i = 0; i < node.operands.count; i++) {
          ValuePlace& value = state.places[lirOperand(module, node, i)];
          // A way without a choice brings its values as the last thing in its block.
          Id<LirBlock> from = lirBlocks(module, node)[size_t(i)];
          const LirNode& end = module.nodes[module.blocks[from].nodes.back()];
          // An input may still count as local to its block if it is made in the block it comes
          // from and that block ends in a plain branch. `block` was filled in by joinWithUsers.
          value.leavesBlock |= value.block != from.index || end.kind != LirOpKind::Branch;
        }
      }
      if (!standsAtItsPlace(state, id)) continue;
      for (Id<LirNode> read : readsOf(state, block, id)) {
        if (read) state.places[read].leavesBlock |= state.places[read].block != block.index;
      }
    }
  }
}

/// Gives each value that needs one a local variable. Values that live in one block share them.
void assignLocals(FunctionEmitter& state) {
  const LowIrModule& module = state.module;
  findLongLives(state);
  std::vector<int32_t> unused;
  for (Id<LirBlock> block : state.function.blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      const LirNode& node = module.nodes[id];
      ValuePlace& place = state.places[id];
      bool standsHere = standsAtItsPlace(state, id);
      if (standsHere) {
        for (Id<LirNode> read : readsOf(state, block, id)) {
          if (!read) continue;
          ValuePlace& value = state.places[read];
          // Uses up the counts that leaveOnStack made. The local is free again before the node's
          // own result gets one, so in `c = a + b` the result can take over the local of `a` if
          // this was its last read.
          if (--value.readCount == 0 && !value.leavesBlock && value.local >= 0) {
            unused.push_back(value.local);
          }
        }
      }
      bool isKept = standsHere || node.kind == LirOpKind::Parameter || node.kind == LirOpKind::Phi;
      if (!isKept || !hasValue(node) || place.isSkipped || place.staysOnStack) continue;
      if (place.useCount == 0) continue;  // a call for its effects
      WasmType type = wasmTypeOf(node.type);
      // A WebAssembly local has one fixed type, so only a free one of the same type will do.
      auto known = std::ranges::find(unused, type,
                                     [&](int32_t local) { return state.locals[size_t(local)]; });
      // WebAssembly passes parameters in the first locals, so a parameter stays there if the
      // signature has the type wanted here. Otherwise it gets a new local, since parameters are
      // marked as leaving their block.
      if (node.kind == LirOpKind::Parameter &&
          state.signature.parameters[size_t(node.immediate)] == type) {
        place.local = int32_t(node.immediate);
      } else if (!place.leavesBlock && known != unused.end()) {
        place.local = *known;
        unused.erase(known);
      } else {
        place.local = newLocal(state, type);
      }
    }
  }
}

}  // namespace

// Whether code is emitted for the node at its position in the block. A phi has none there: its
// inputs are brought by the blocks that lead to it.
bool standsAtItsPlace(const FunctionEmitter& state, Id<LirNode> id) {
  const LirNode& node = state.module.nodes[id];
  const ValuePlace& place = state.places[id];
  return hasPlaceInBlock(node.kind) && node.kind != LirOpKind::Phi && !place.isSkipped &&
         !place.isFoldedAddress && !place.isPartOfUser;
}

// The order matters: the use counts come first because the others test them or `isSkipped`, and
// folding, combining and joining must be finished before leaveOnStack looks at the final order of
// reads. assignLocals comes last, as it needs the stack marks and uses up the read counts.
void placeValues(FunctionEmitter& state) {
  countUses(state);
  findZeroExtended(state);
  layoutFrame(state);
  foldAddresses(state);
  combineFills(state);
  joinWithUsers(state);
  leaveOnStack(state);
  assignLocals(state);
}

}  // namespace rung
