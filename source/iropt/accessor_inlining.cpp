/*
 * Puts the bodies of short one-block functions in place of calls to them, where the function
 * returns a counted reference that it took with CopyRetain. All functions are judged first, on
 * their unchanged bodies; then the blocks of each caller are rewritten. An accessor holds no calls
 * itself, so its body stays as it was judged while others copy it. A function that calls an
 * accessor is not treated as one, even after that call is replaced.
 */
#include "iropt/accessor_inlining.h"

#include <algorithm>

#include "ir/lowering_state.h"
#include "model/type_queries.h"
#include "support/side_column.h"

namespace rung {
namespace {

// Counts the nodes of the block with its Return. A Copy takes the place of the Return, so a call
// grows into at most 20 nodes.
constexpr size_t longestAccessor = 20;

bool isLength(BuiltinOperation operation) {
  return operation == BuiltinOperation::StringLength || operation == BuiltinOperation::ListLength ||
         operation == BuiltinOperation::MapLength || operation == BuiltinOperation::PoolLength;
}

/// Reads memory, computes with numbers and stores them, and never fails but for a wrong index.
bool isFetchingNode(const ReferenceState& state, const IrFunction& function, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  auto isNumber = [&](Id<IrLocal> local) {
    Id<Type> type = function.locals[size_t(local.index)].type;
    return type == boolType || isNumericType(state.context, type);
  };
  switch (node.kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Release:
    case IrNodeKind::Default:
    case IrNodeKind::Convert:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Load:
    case IrNodeKind::Field: return true;
    case IrNodeKind::ElementAddress: {
      TypeKind container = analysisTypeKind(state, node.type);
      return container == TypeKind::List || container == TypeKind::Array;
    }
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Compare: return isNumber(node.destination) && isSimple(node.operation);
    // Operand 1 is the value stored. Only a number or a bool passes, so a Store in an accessor
    // never replaces a counted reference in memory.
    case IrNodeKind::Store: return isNumber(irOperand(state.program, id, 1));
    case IrNodeKind::Builtin: return isLength(node.builtin);
    default: return false;
  }
}

/// The local that the function returns when it is an accessor.
Id<IrLocal> findAccessorResult(const ReferenceState& state, const IrFunction& function) {
  const IrProgram& program = state.program;
  if (function.kind != IrFunctionKind::Ordinary || function.blocks.size() != 1 ||
      !function.resultType || !isRefCountedType(state.context, function.resultType)) {
    return {};
  }
  std::span<const Id<IrNode>> nodes = program.blocks[function.blocks[0]].nodes;
  if (nodes.size() < 2 || nodes.size() > longestAccessor ||
      program.nodes[nodes.back()].kind != IrNodeKind::Return ||
      irOperands(program, nodes.back()).size() != 1) {
    return {};
  }
  Id<IrLocal> result = irOperand(program, nodes.back(), 0);
  bool isCopied = false;
  bool stores = false;
  for (Id<IrNode> id : nodes.first(nodes.size() - 1)) {
    const IrNode& node = program.nodes[id];
    // The copied body works on the caller's own locals in place of the parameters, so a write to a
    // parameter would show in the caller. Parameters come first among the locals, hence the test
    // by index.
    bool writesParameter = node.destination && node.destination.index < function.parameterCount;
    if (writesParameter || !isFetchingNode(state, function, id)) return {};
    // Here the result gets the reference that the caller will release. Without it the caller would
    // release something that it does not own.
    isCopied |= node.kind == IrNodeKind::CopyRetain && node.destination == result;
    stores |= node.kind == IrNodeKind::Store;
  }
  // The caller's record could be the one that is written.
  bool takesRecord =
      std::any_of(function.locals.begin(), function.locals.begin() + function.parameterCount,
                  [&](const IrLocal& local) { return isStructOrArrayType(state, local.type); });
  return isCopied && !(stores && takesRecord) ? result : Id<IrLocal>{};
}

/// Appends the nodes of the accessor, with the arguments of the call in place of its parameters.
void copyAccessor(IrProgram& program, Id<IrFunction> caller, Id<IrNode> call, Id<IrLocal> result,
                  std::vector<Id<IrNode>>& nodes) {
  Id<IrFunction> callee{program.nodes[call].target};
  std::span<const Id<IrLocal>> arguments = irOperands(program, call);
  // Maps the index of a local of the callee to a local of the caller. With one argument c and
  // three locals in the callee it holds c and two new locals, so operand 0 becomes c and operand 2
  // the second new one.
  std::vector<Id<IrLocal>> locals(arguments.begin(), arguments.end());
  for (size_t i = locals.size(); i < program.functions[callee].locals.size(); i++) {
    IrLocal local = program.functions[callee].locals[i];
    Text name = local.name == scratchLocalName ? local.name : Text();
    locals.push_back(addIrLocal(program, caller, local.type, name));
  }
  std::span<const Id<IrNode>> body = program.blocks[program.functions[callee].blocks[0]].nodes;
  for (Id<IrNode> id : body.first(body.size() - 1)) {
    std::vector<Id<IrLocal>> operands;
    for (Id<IrLocal> operand : irOperands(program, id)) {
      operands.push_back(locals[size_t(operand.index)]);
    }
    // Changed as a copy, since the accessor's own nodes must stay as they are for its other calls.
    IrNode copy = program.nodes[id];
    if (copy.destination) copy.destination = locals[size_t(copy.destination.index)];
    nodes.push_back(program.nodes.add(copy));
    setIrOperands(program, nodes.back(), operands);
  }
  const IrNode& node = program.nodes[call];
  // A plain Copy is enough, because the CopyRetain in the body has already made the reference; a
  // second retain would have no release to match it.
  nodes.push_back(newIrNode(program, IrNodeKind::Copy, node.destination, node.location));
  setIrOperands(program, nodes.back(), {&locals[size_t(result.index)], 1});
}

}  // namespace

void inlineAccessors(ReferenceState& state) {
  IrProgram& program = state.program;
  SideColumn<IrFunction, Id<IrLocal>> results;
  for (const IrFunction& function : program.functions) {
    results.add(findAccessorResult(state, function));
  }
  for (Id<IrFunction> caller : program.functions.ids()) {
    auto isAccessorCall = [&](Id<IrNode> id) {
      const IrNode& node = program.nodes[id];
      // A call without a destination has nowhere to put the result of the final Copy, so it stays
      // a call.
      return node.kind == IrNodeKind::Call && node.destination && results[{node.target}] &&
             Id<IrFunction>{node.target} != caller;
    };
    for (Id<IrBlock> block : program.functions[caller].blocks) {
      std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
      if (std::none_of(nodes.begin(), nodes.end(), isAccessorCall)) continue;
      std::vector<Id<IrNode>> written;
      for (Id<IrNode> id : nodes) {
        if (isAccessorCall(id)) {
          Id<IrFunction> accessor{program.nodes[id].target};
          copyAccessor(program, caller, id, results[accessor], written);
        } else {
          written.push_back(id);
        }
      }
      nodes = std::move(written);
    }
  }
}

}  // namespace rung
