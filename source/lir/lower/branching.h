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

}  // namespace rung
