#pragma once

#include "lir/low_ir_builder.h"

namespace rung {

/// Appends code for both ways of a truth value and goes on behind them.
template <typename WhenTrue, typename WhenFalse>
void branchOn(LowIrModule& module, Id<LirNode> condition, WhenTrue whenTrue, WhenFalse whenFalse) {
  Id<LirBlock> trueBlock = lirNewBlock(module);
  Id<LirBlock> falseBlock = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  lirCondBranch(module, condition, trueBlock, falseBlock);
  module.currentBlock = trueBlock;
  whenTrue();
  lirBranch(module, join);
  module.currentBlock = falseBlock;
  whenFalse();
  lirBranch(module, join);
  module.currentBlock = join;
}

/// The same with nothing to do on the other way.
template <typename WhenTrue>
void branchOn(LowIrModule& module, Id<LirNode> condition, WhenTrue whenTrue) {
  Id<LirBlock> trueBlock = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  lirCondBranch(module, condition, trueBlock, join);
  module.currentBlock = trueBlock;
  whenTrue();
  lirBranch(module, join);
  module.currentBlock = join;
}

/// Appends a loop over the numbers from `first` on that are below the count, and goes on behind it.
template <typename Body>
void forEachBelow(LowIrModule& module, int64_t first, Id<LirNode> count, Body body) {
  constexpr LirValueType type = LirValueType::Int64;
  Id<LirNode> position = lirNewStackSlot(module, 8, 8);
  lirStore(module, type, lirIntConst(module, type, first), position);
  Id<LirBlock> test = lirNewBlock(module);
  Id<LirBlock> loop = lirNewBlock(module);
  Id<LirBlock> end = lirNewBlock(module);
  lirBranch(module, test);
  module.currentBlock = test;
  Id<LirNode> number = lirLoad(module, type, position);
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::SignedLess, number, count), loop,
                end);
  module.currentBlock = loop;
  body(number);
  Id<LirNode> next = lirNewNode(module, LirOpKind::Add, type, number, lirIntConst(module, type, 1));
  lirStore(module, type, next, position);
  lirBranch(module, test);
  module.currentBlock = end;
}

}  // namespace rung
