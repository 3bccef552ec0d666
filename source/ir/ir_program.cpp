/*
 * Builds and reads the tables of an `IrProgram`, whose rows refer to each other by id. A new node
 * stands in no block: callers give it operands and append it to the list that `irBlockNodes`
 * returns. Locals and blocks are numbered within their function, while nodes and operands share
 * tables across the program. The predicates at the end tell which references a node takes over,
 * borrows or lends, going by its kind, its builtin and its `integer` and `target` switches.
 */
#include "ir/ir_program.h"

#include <algorithm>

namespace rung {

Id<IrNode> newIrNode(IrProgram& program, IrNodeKind kind, Id<IrLocal> destination,
                     SourceLocation location) {
  return program.nodes.add({.kind = kind, .destination = destination, .location = location});
}

void setIrOperands(IrProgram& program, Id<IrNode> node, std::span<const Id<IrLocal>> operands) {
  program.nodes[node].operands = program.operands.add(operands);
}

std::span<const Id<IrLocal>> irOperands(const IrProgram& program, Id<IrNode> node) {
  return program.operands[program.nodes[node].operands];
}

Id<IrLocal> irOperand(const IrProgram& program, Id<IrNode> node, int position) {
  std::span<const Id<IrLocal>> operands = irOperands(program, node);
  check(position >= 0 && size_t(position) < operands.size(), "the node has this operand");
  return operands[size_t(position)];
}

Id<IrFunction> newIrFunction(IrProgram& program, Text name, Text displayName, Id<Module> module,
                             IrFunctionKind kind) {
  return program.functions.add(
      {.name = name, .displayName = displayName, .module = module, .kind = kind});
}

// The id is the position in this function's list, so parameters have to be added before other
// locals. Adding may move the list: references into it don't survive.
Id<IrLocal> addIrLocal(IrProgram& program, Id<IrFunction> function, Id<Type> type, Text name) {
  std::vector<IrLocal>& locals = program.functions[function].locals;
  locals.push_back({.type = type, .name = name});
  return {int32_t(locals.size()) - 1};
}

// Jumps name the returned position, not the row in `program.blocks`: the first block of a second
// function is position 0, though its row is a later one.
int32_t newIrBlock(IrProgram& program, Id<IrFunction> function) {
  std::vector<Id<IrBlock>>& blocks = program.functions[function].blocks;
  blocks.push_back(program.blocks.add({}));
  return int32_t(blocks.size()) - 1;
}

std::vector<Id<IrNode>>& irBlockNodes(IrProgram& program, Id<IrFunction> function,
                                      int32_t position) {
  const std::vector<Id<IrBlock>>& blocks = program.functions[function].blocks;
  check(position >= 0 && size_t(position) < blocks.size(), "the function has this block");
  return program.blocks[blocks[size_t(position)]].nodes;
}

// Looks at the last node only. Empty blocks and those ending in Return or Unreachable lead
// nowhere; a Branch with equal targets gives that position twice. The caller vouches for
// `position`.
std::vector<int32_t> irSuccessors(const IrProgram& program, const IrFunction& function,
                                  int32_t position) {
  const std::vector<Id<IrNode>>& nodes = program.blocks[function.blocks[size_t(position)]].nodes;
  if (nodes.empty()) return {};
  const IrNode& last = program.nodes[nodes.back()];
  if (last.kind == IrNodeKind::Jump) return {last.thenBlock};
  if (last.kind == IrNodeKind::Branch) return {last.thenBlock, last.elseBlock};
  return {};
}

Id<Type> irLocalType(const IrProgram& program, Id<IrFunction> function, Id<IrLocal> local) {
  const std::vector<IrLocal>& locals = program.functions[function].locals;
  check(local.index >= 0 && size_t(local.index) < locals.size(), "the function has this local");
  return locals[size_t(local.index)].type;
}

// Equal texts share one row, so their ids are equal too.
Id<IrString> internIrString(IrProgram& program, Text text) {
  if (const Id<IrString>* known = program.stringByText.find(text)) return *known;
  Id<IrString> string = program.strings.add({.text = text});
  program.stringByText.add(text, string);
  return string;
}

// Positions past the end of the list count as borrowed, which makes an empty list mean that all
// are.
bool isOwnedParameter(const IrFunction& function, size_t position) {
  return position < function.ownedParameters.size() && function.ownedParameters[position];
}

bool takesOperand(const IrProgram& program, const IrNode& node, size_t position) {
  switch (node.kind) {
    // Operand 0 is the address, which is never taken over.
    case IrNodeKind::Store: return position == 1 && node.integer != 1;
    case IrNodeKind::Return:
    case IrNodeKind::Wrap:
    case IrNodeKind::ToInterface: return true;
    case IrNodeKind::Call: return isOwnedParameter(program.functions[{node.target}], position);
    case IrNodeKind::Builtin: break;
    default: return false;
  }
  const OperationFacts& facts = operationFacts(node.builtin);
  bool isSwitched = node.integer == 1;
  if (node.builtin == BuiltinOperation::CopyValue) return isSwitched;
  if (facts.loan == OperationLoan::Key && position == 1 && isSwitched) return false;
  if (position == 2 && borrowsValue(node)) return false;
  // One bit for each position; from 7 on they share the last bit. With `takes` 4, position 2 gives
  // 4 >> 2 & 1 = 1 and is taken, position 1 gives 0.
  return (facts.takes >> std::min<size_t>(position, 7) & 1) != 0;
}

// `target` is -1 by default, so a map operation borrows only once it was set to 1 or 2.
bool borrowsValue(const IrNode& node) {
  bool setsEntry = node.builtin == BuiltinOperation::MapSet ||
                   node.builtin == BuiltinOperation::MapRenew ||
                   node.builtin == BuiltinOperation::MapAdd;
  return node.kind == IrNodeKind::Builtin && setsEntry && node.target >= 1;
}

bool lendsResult(const IrNode& node) {
  return node.kind == IrNodeKind::Builtin && node.integer == 1 &&
         operationFacts(node.builtin).loan == OperationLoan::Result;
}

}  // namespace rung
