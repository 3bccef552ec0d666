/*
 * Finds the nullable record fields that stay null in all code that can run, and turns tests of
 * them into constants. It first assumes that every field is empty and walks the program from its
 * roots, skipping the guarded side of a branch that tests such a field. A reached field address
 * that may receive a value enters `filledFieldLocations`, which can open more branches, so the
 * walk repeats until that set stops growing. Nodes are rewritten only after that, because an
 * earlier answer may still be overturned. Definitions are traced inside one block; what cannot be
 * traced leaves the branch open or counts as a fill.
 */
#include "lir/lower/reachability.h"

#include "model/declaration_queries.h"
#include "support/side_column.h"

namespace rung {
namespace {

/// What the program can reach, and the nullable fields that reachable code gives a value. Code
/// behind a test of another field is not reached.
struct ReachabilityState {
  const CompilationContext& context;
  const IrProgram& program;
  Set<int64_t> filledFieldLocations{};  // declaration << 16 | field. Grows from run to run
  // Reset at the start of each run, unlike the filled fields: functions walked before must be
  // walked again, because their branches may now be open.
  SideColumn<IrFunction, bool> reachedFunctions{};
  std::vector<Id<IrFunction>> functionWorklist{};
};

/// The nodes of a block that stand before one of them.
using EarlierNodes = std::span<const Id<IrNode>>;

// `block` counts within the function, which maps it to the program's own block id. Spans over the
// result hold only while the block's node list keeps its size.
const std::vector<Id<IrNode>>& blockNodes(const ReachabilityState& state, Id<IrFunction> function,
                                          int32_t block) {
  return state.program.blocks[state.program.functions[function].blocks[size_t(block)]].nodes;
}

void markFunctionReached(ReachabilityState& state, Id<IrFunction> function) {
  // The mark is set before the function is queued, so it is queued at most once per run and
  // recursive calls end. An empty id is ignored, so callers can pass optional helpers unchecked.
  if (!function || std::exchange(state.reachedFunctions[function], true)) return;
  state.functionWorklist.push_back(function);
}

/// The last node that sets the local. Leaves the nodes before it.
Id<IrNode> takeDefinition(const ReachabilityState& state, EarlierNodes& nodes, Id<IrLocal> local) {
  // Searching backwards finds the definition in force at the end of the span, even when the local
  // is set more than once. Shrinking the caller's span lets the next search start before the node
  // found.
  while (!nodes.empty()) {
    Id<IrNode> node = nodes.back();
    nodes = nodes.first(nodes.size() - 1);
    if (state.program.nodes[node].destination == local) return node;
  }
  // A local set in another block, or a parameter, ends here with the span used up. Callers must
  // read this as unknown, not as empty.
  return {};
}

/// The node that made the value of the local, seen through copies. Leaves the nodes before it.
Id<IrNode> takeValueSource(const ReachabilityState& state, EarlierNodes& nodes, Id<IrLocal> local) {
  while (true) {
    Id<IrNode> source = takeDefinition(state, nodes, local);
    if (!source) return {};
    IrNodeKind kind = state.program.nodes[source].kind;
    if (kind != IrNodeKind::Copy && kind != IrNodeKind::CopyRetain) return source;
    // The copied local is looked up before the copy itself, so a later change to it is not
    // mistaken for the source, and the loop ends because the span shrinks each time.
    local = irOperand(state.program, source, 0);
  }
}

/// The location of a nullable field of the program's own records; -1 for everything else.
int64_t fieldLocationKey(const ReachabilityState& state, Id<IrFunction> function, Id<IrNode> node) {
  const CompilationContext& context = state.context;
  int32_t field = state.program.nodes[node].target;
  if (field < 0) return -1;
  const Type* owner =
      &context.types[irLocalType(state.program, function, irOperand(state.program, node, 0))];
  // Operand 0 is either a reference to the object or the address of a struct; one step through the
  // address gives the record type in both cases.
  if (owner->kind == TypeKind::Address) owner = &context.types[owner->first];
  if ((owner->kind != TypeKind::Struct && owner->kind != TypeKind::Reference) ||
      !owner->declaration) {
    return -1;
  }
  const Declaration& declaration = context.declarations[owner->declaration];
  if (!isRecordKind(declaration.kind) || isCoreModule(context, declaration.module) ||
      (context.hasNameTable && isLibraryDeclaration(context, owner->declaration)) ||
      size_t(field) >= declaration.members.size()) {
    return -1;
  }
  Id<Type> type = context.members[declaration.members[size_t(field)]].type;
  if (!type || typeKindOf(context, type) != TypeKind::Nullable) return -1;
  // The key holds the declaration and not the type or the object, so a fill through one object
  // counts for all of them. Declaration 3, field 2 gives 3 * 65536 + 2 = 196610.
  return int64_t(owner->declaration.index) << 16 | field;
}

/// When the node, behind the others of its block, is a test that is never true: what loads the
/// field that is always empty.
Id<IrNode> findEmptyLoad(const ReachabilityState& state, Id<IrFunction> function,
                         EarlierNodes nodes, Id<IrNode> test) {
  const IrProgram& program = state.program;
  if (!test || program.nodes[test].kind != IrNodeKind::HasValue) return {};
  // The chain is followed backwards: the test, the load behind it through any copies, then the
  // field address that was loaded from. Each search continues in the span the last one left.
  Id<IrNode> load = takeValueSource(state, nodes, irOperand(program, test, 0));
  if (!load || program.nodes[load].kind != IrNodeKind::Load) return {};
  Id<IrNode> address = takeDefinition(state, nodes, irOperand(program, load, 0));
  if (!address || program.nodes[address].kind != IrNodeKind::FieldAddress) return {};
  int64_t key = fieldLocationKey(state, function, address);
  return key >= 0 && !state.filledFieldLocations.contains(key) ? load : Id<IrNode>{};
}

/// A load, or a store of null, leaves the field at the address empty.
bool keepsFieldEmpty(const ReachabilityState& state, EarlierNodes nodes, Id<IrNode> use,
                     Id<IrLocal> address) {
  const IrNode& node = state.program.nodes[use];
  if (node.kind == IrNodeKind::Load) return true;
  // Operand 0 of a store is the place and operand 1 the value. When the address itself is the
  // value, it escapes to where later writes are not seen, so the field must count as filled.
  if (node.kind != IrNodeKind::Store || irOperand(state.program, use, 1) == address) return false;
  Id<IrNode> value = takeValueSource(state, nodes, irOperand(state.program, use, 1));
  if (!value) return false;
  const IrNode& source = state.program.nodes[value];
  return source.kind == IrNodeKind::Default ||
         (source.kind == IrNodeKind::Constant && source.isZero);
}

/// By local: 1 when it is the address of a nullable that the function may give a value.
std::vector<uint8_t> findFilledAddresses(const ReachabilityState& state, Id<IrFunction> function) {
  const CompilationContext& context = state.context;
  const IrFunction& row = state.program.functions[function];
  std::vector<uint8_t> isFilled(row.locals.size());
  auto isNullableAddress = [&](Id<IrLocal> local) {
    const Type& type = context.types[row.locals[size_t(local.index)].type];
    return type.kind == TypeKind::Address && typeKindOf(context, type.first) == TypeKind::Nullable;
  };
  for (int32_t block = 0; block < int32_t(row.blocks.size()); block++) {
    EarlierNodes nodes = blockNodes(state, function, block);
    for (size_t i = 0; i < nodes.size(); i++) {
      for (Id<IrLocal> local : irOperands(state.program, nodes[i])) {
        uint8_t& known = isFilled[size_t(local.index)];
        if (known || !isNullableAddress(local)) continue;
        // One use that may fill is enough, and the check above then skips the local for good. Uses
        // other than loads and stores, such as passing the address to a call, count as fills.
        known = !keepsFieldEmpty(state, nodes.first(i), nodes[i], local);
      }
    }
  }
  return isFilled;
}

// Walks the blocks that can be reached from block 0, queues the functions they name and records
// the fields they may fill. A function without blocks has nothing to walk.
void walkReachableFunction(ReachabilityState& state, Id<IrFunction> function) {
  size_t blockCount = state.program.functions[function].blocks.size();
  if (blockCount == 0) return;
  std::vector<uint8_t> reached(blockCount);
  std::vector<int32_t> worklist;
  std::vector<uint8_t> filledAddresses;  // once a field is asked for
  auto reachBlock = [&](int32_t block) {
    if (!std::exchange(reached[size_t(block)], 1)) worklist.push_back(block);
  };
  auto noteFieldAddress = [&](Id<IrNode> node) {
    int64_t key = fieldLocationKey(state, function, node);
    if (key < 0 || state.filledFieldLocations.contains(key)) return;
    // The scan covers the whole function, so it is put off until a field not yet known as filled
    // turns up, and is then kept for the rest of this walk.
    if (filledAddresses.empty()) filledAddresses = findFilledAddresses(state, function);
    Id<IrLocal> address = state.program.nodes[node].destination;
    if (filledAddresses[size_t(address.index)]) state.filledFieldLocations.add(key);
  };
  reachBlock(0);
  while (!worklist.empty()) {
    int32_t block = worklist.back();
    worklist.pop_back();
    EarlierNodes nodes = blockNodes(state, function, block);
    for (size_t i = 0; i < nodes.size(); i++) {
      const IrNode& node = state.program.nodes[nodes[i]];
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
          EarlierNodes earlier = nodes.first(i);
          // This call also cuts `earlier` down to the nodes before the test, which is the span
          // that findEmptyLoad expects.
          Id<IrNode> test = takeDefinition(state, earlier, irOperand(state.program, nodes[i], 0));
          // The then side is skipped only for a field that is empty so far. If a later function
          // fills it, this branch is not revisited in this run; the next run opens it.
          if (!findEmptyLoad(state, function, earlier, test)) reachBlock(node.thenBlock);
          reachBlock(node.elseBlock);
          break;
        }
        case IrNodeKind::FieldAddress: noteFieldAddress(nodes[i]); break;
        default: break;
      }
    }
  }
}

/// One run. What it learns of the fields may make more code reachable.
void markReachable(ReachabilityState& state) {
  const IrProgram& program = state.program;
  state.reachedFunctions = {program.functions.size(), false};
  state.functionWorklist.clear();
  // The roots are whatever can be entered without a call in the walked code: the entry, exports,
  // destroy functions, record helpers and the functions of interface implementations.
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

}  // namespace

void foldDecidedBranches(const CompilationContext& context, IrProgram& program) {
  ReachabilityState state{context, program};
  // -1 differs from any size, so at least one run takes place. The last run adds nothing, so all
  // its decisions were made against the final set.
  int64_t known = -1;
  while (known != state.filledFieldLocations.size()) {
    known = state.filledFieldLocations.size();
    markReachable(state);
  }
  for (Id<IrFunction> function : program.functions.ids()) {
    int32_t blockCount = int32_t(program.functions[function].blocks.size());
    for (int32_t block = 0; block < blockCount; block++) {
      EarlierNodes nodes = blockNodes(state, function, block);
      for (size_t i = 0; i < nodes.size(); i++) {
        Id<IrNode> load = findEmptyLoad(state, function, nodes.first(i), nodes[i]);
        if (!load) continue;
        // The load becomes a null constant and the test a false one, marked by `isZero` on the
        // load alone. Both keep their destinations, so later users, including the branch, need no
        // change. Dropping the operands ends the load's use of the address.
        for (Id<IrNode> id : {load, nodes[i]}) {
          IrNode& node = program.nodes[id];
          node.kind = IrNodeKind::Constant;
          node.type = irLocalType(program, function, node.destination);
          node.integer = 0;
          node.isZero = id == load;
          node.operands = {};
        }
      }
    }
  }
}

}  // namespace rung
