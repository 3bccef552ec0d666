/*
 * Hands out rows by stretches of node numbers, in the order in which the nodes of the function
 * first touch them. Moving on resets just the stretches in use.
 */
#include "lir/function_nodes.h"

#include "lir/control_flow.h"

namespace rung {

void FunctionNodes::moveTo(const LowIrModule& module, Id<LirFunction> function) {
  for (size_t number : used_) firstRows_[number] = noRow;
  used_.clear();
  firstRows_.resize(size_t(module.nodes.size()) / stretch + 1, noRow);
  auto add = [this](Id<LirNode> node) {
    size_t number = size_t(node.index) / stretch;
    if (firstRows_[number] != noRow) return;
    // `size()` does not count this stretch yet: the first gets row 0, the second row 32.
    firstRows_[number] = size();
    used_.push_back(number);
  };
  for (Id<LirBlock> block : module.functions[function].blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      add(id);
      for (Id<LirNode> value : lirUsedValues(module, module.nodes[id])) add(value);
    }
  }
}

}  // namespace rung
