#include "lir/lower/reachability.h"

#include <algorithm>

#include "lir/lower/task_operations.h"
#include "model/builtin_names.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

std::span<const Id<IrNode>> blockNodes(const ReachabilityState& state, Id<IrFunction> function,
                                       int32_t block) {
  return state.program.blocks[state.program.functions[function].blocks[size_t(block)]].nodes;
}

void markFunctionReached(ReachabilityState& state, Id<IrFunction> function) {
  if (!function || std::exchange(state.reachedFunctions[function], true)) return;
  state.functionWorklist.push_back(function);
}

/// The last node before `node` in its block that sets the local.
Id<IrNode> findLocalDefinitionBefore(const ReachabilityState& state, Id<IrFunction> function,
                                     int32_t block, Id<IrNode> node, Id<IrLocal> local) {
  std::span<const Id<IrNode>> nodes = blockNodes(state, function, block);
  auto at = std::find(nodes.begin(), nodes.end(), node);
  if (at == nodes.end()) return {};
  while (at != nodes.begin()) {
    if (state.program.nodes[*--at].destination == local) return *at;
  }
  return {};
}

/// The node that made the value of operand `i`, seen through copies.
Id<IrNode> findValueSource(const ReachabilityState& state, Id<IrFunction> function, int32_t block,
                           Id<IrNode> node, int i) {
  Id<IrNode> source = node;
  do {
    Id<IrLocal> local = irOperand(state.program, source, source == node ? i : 0);
    source = findLocalDefinitionBefore(state, function, block, source, local);
  } while (source && (state.program.nodes[source].kind == IrNodeKind::Copy ||
                      state.program.nodes[source].kind == IrNodeKind::CopyRetain));
  return source;
}

/// The location of a nullable field of the program's own records; -1 for everything else.
int64_t fieldLocationKey(const ReachabilityState& state, Id<IrFunction> function, Id<IrNode> node) {
  const CompilationContext& context = state.context;
  int32_t field = state.program.nodes[node].target;
  if (field < 0) return -1;
  const Type* owner =
      &context.types[irLocalType(state.program, function, irOperand(state.program, node, 0))];
  if (owner->kind == TypeKind::Address) owner = &context.types[owner->first];
  if ((owner->kind != TypeKind::Struct && owner->kind != TypeKind::Reference) ||
      !owner->declaration) {
    return -1;
  }
  const Declaration& declaration = context.declarations[owner->declaration];
  bool isRecord = declaration.kind == DeclarationKind::Record ||
                  declaration.kind == DeclarationKind::ReferenceRecord;
  if (!isRecord || isLibraryModule(context, declaration.module) ||
      (context.hasEntryDeclaration && isLibraryDeclaration(context, owner->declaration)) ||
      size_t(field) >= declaration.members.size()) {
    return -1;
  }
  Id<Type> type = context.members[declaration.members[size_t(field)]].type;
  if (!type || typeKindOf(context, type) != TypeKind::Nullable) return -1;
  return int64_t(owner->declaration.index) << 16 | field;
}

/// A load, or a store of null, leaves the field empty.
bool keepsFieldEmpty(const ReachabilityState& state, Id<IrFunction> function, int32_t block,
                     Id<IrNode> use, Id<IrLocal> address) {
  const IrNode& node = state.program.nodes[use];
  if (node.kind == IrNodeKind::Load) return true;
  if (node.kind != IrNodeKind::Store || irOperand(state.program, use, 1) == address) return false;
  Id<IrNode> value = findValueSource(state, function, block, use, 1);
  if (!value) return false;
  const IrNode& source = state.program.nodes[value];
  return source.kind == IrNodeKind::Default ||
         (source.kind == IrNodeKind::Constant && source.isZero);
}

void noteFieldAddress(ReachabilityState& state, Id<IrFunction> function, Id<IrNode> node) {
  int64_t key = fieldLocationKey(state, function, node);
  if (key < 0 || state.filledFieldLocations.contains(key)) return;
  Id<IrLocal> address = state.program.nodes[node].destination;
  int32_t blockCount = int32_t(state.program.functions[function].blocks.size());
  for (int32_t block = 0; block < blockCount; block++) {
    for (Id<IrNode> use : blockNodes(state, function, block)) {
      std::span<const Id<IrLocal>> operands = irOperands(state.program, use);
      if (std::find(operands.begin(), operands.end(), address) != operands.end() &&
          !keepsFieldEmpty(state, function, block, use, address)) {
        state.filledFieldLocations.add(key);
        return;
      }
    }
  }
}

void walkReachableFunction(ReachabilityState& state, Id<IrFunction> function) {
  size_t blockCount = state.program.functions[function].blocks.size();
  if (blockCount == 0) return;
  std::vector<uint8_t> reached(blockCount);
  std::vector<int32_t> worklist;
  auto reachBlock = [&](int32_t block) {
    if (!std::exchange(reached[size_t(block)], 1)) worklist.push_back(block);
  };
  reachBlock(0);
  while (!worklist.empty()) {
    int32_t block = worklist.back();
    worklist.pop_back();
    for (Id<IrNode> id : blockNodes(state, function, block)) {
      const IrNode& node = state.program.nodes[id];
      switch (node.kind) {
        case IrNodeKind::Call:
        case IrNodeKind::FunctionReference: markFunctionReached(state, {node.target}); break;
        case IrNodeKind::Builtin:
          if (node.builtin == BuiltinOperation::TaskStart ||
              node.builtin == BuiltinOperation::TaskCall) {
            markFunctionReached(state, {node.target});
          }
          break;
        case IrNodeKind::Jump: reachBlock(node.thenBlock); break;
        case IrNodeKind::Branch: {
          Id<IrNode> test = findLocalDefinitionBefore(state, function, block, id,
                                                      irOperand(state.program, id, 0));
          if (!isBranchDecided(state, function, block, test)) reachBlock(node.thenBlock);
          reachBlock(node.elseBlock);
          break;
        }
        case IrNodeKind::FieldAddress: noteFieldAddress(state, function, id); break;
        default: break;
      }
    }
  }
}

}  // namespace

void markReachable(ReachabilityState& state) {
  const IrProgram& program = state.program;
  state.reachedFunctions = {program.functions.size(), false};
  state.functionWorklist.clear();
  markFunctionReached(state, program.entry);
  for (Id<IrFunction> function : program.exportedFunctions) markFunctionReached(state, function);
  for (Id<IrFunction> id : program.functions.ids()) {
    IrFunctionKind kind = program.functions[id].kind;
    if (kind == IrFunctionKind::Destroy || kind == IrFunctionKind::Export) {
      markFunctionReached(state, id);
    }
  }
  for (const IrRecord& record : program.records) {
    for (Id<IrFunction> helper :
         {record.destroy, record.finalizer, record.toText, record.equals, record.lessThan}) {
      markFunctionReached(state, helper);
    }
  }
  for (const IrImplementation& implementation : program.implementations) {
    for (Id<IrFunction> function : implementation.functions) markFunctionReached(state, function);
  }
  while (!state.functionWorklist.empty()) {
    Id<IrFunction> function = state.functionWorklist.back();
    state.functionWorklist.pop_back();
    walkReachableFunction(state, function);
  }
}

bool isBranchDecided(const ReachabilityState& state, Id<IrFunction> function, int32_t block,
                     Id<IrNode> node) {
  if (!node || state.program.nodes[node].kind != IrNodeKind::HasValue) return false;
  Id<IrNode> load = findValueSource(state, function, block, node, 0);
  if (!load || state.program.nodes[load].kind != IrNodeKind::Load) return false;
  Id<IrNode> address =
      findLocalDefinitionBefore(state, function, block, load, irOperand(state.program, load, 0));
  if (!address || state.program.nodes[address].kind != IrNodeKind::FieldAddress) return false;
  int64_t key = fieldLocationKey(state, function, address);
  return key >= 0 && !state.filledFieldLocations.contains(key);
}

void foldDecidedBranches(const CompilationContext& context, IrProgram& program) {
  ReachabilityState state{context, program};
  int64_t known = -1;
  while (known != state.filledFieldLocations.size()) {
    known = state.filledFieldLocations.size();
    markReachable(state);
  }
  for (Id<IrFunction> function : program.functions.ids()) {
    int32_t blockCount = int32_t(program.functions[function].blocks.size());
    for (int32_t block = 0; block < blockCount; block++) {
      for (Id<IrNode> id : blockNodes(state, function, block)) {
        if (!isBranchDecided(state, function, block, id)) continue;
        IrNode& node = program.nodes[id];
        node.kind = IrNodeKind::Constant;
        node.type = boolType;
        node.integer = 0;
        node.operands = {};
      }
    }
  }
}

}  // namespace rung
