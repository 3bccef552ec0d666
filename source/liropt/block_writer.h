#pragma once

#include "liropt/editing.h"

namespace rung {

/// Appends nodes to the current block of the module.
struct BlockWriter {
  LirOptimizer& optimizer;
  LowIrModule& module;

  void begin(Id<LirBlock> block) { module.currentBlock = block; }
  Id<LirBlock> block() { return lirNewBlock(module); }
  /// Begins a new block on the way from one block to another.
  void beginBetween(Id<LirBlock> from, Id<LirBlock> to) {
    Id<LirBlock> between = block();
    replaceTarget(optimizer, blockTerminator(optimizer, from), to, between);
    replacePhiBlocks(optimizer, to, from, between);
    begin(between);
  }
  Id<LirNode> slot() { return lirNewStackSlot(module, 8, 8); }
  Id<LirNode> number(int64_t value) { return lirIntConst(module, LirValueType::Int64, value); }
  Id<LirNode> add(Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, LirOpKind::Add, LirValueType::Int64, a, b);
  }
  Id<LirNode> subtract(Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, LirOpKind::Subtract, LirValueType::Int64, a, b);
  }
  Id<LirNode> multiply(Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, LirOpKind::Multiply, LirValueType::Int64, a, b);
  }
  Id<LirNode> behind(Id<LirNode> address, Id<LirNode> bytes) {
    return lirNewNode(module, LirOpKind::Offset, LirValueType::Pointer, address, bytes);
  }
  Id<LirNode> compare(LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
    return lirIntCompare(module, code, a, b);
  }
  /// Goes on in a new block when the condition holds, otherwise in `otherwise`.
  void require(Id<LirNode> condition, Id<LirBlock> otherwise) {
    Id<LirBlock> next = block();
    lirCondBranch(module, condition, next, otherwise);
    begin(next);
  }
  /// Other characters take more than one byte.
  void requireAscii(Id<LirNode> character, Id<LirBlock> otherwise) {
    Id<LirNode> end = lirIntConst(module, LirValueType::Int32, 0x80);
    require(compare(LirCompareCode::UnsignedLess, character, end), otherwise);
  }
  /// Stores the one byte of such a character.
  void storeAscii(Id<LirNode> character, Id<LirNode> place) {
    Id<LirNode> byte = lirNewNode(module, LirOpKind::Truncate, LirValueType::Int8, character);
    lirStore(module, LirValueType::Int8, byte, place);
  }
};

}  // namespace rung
