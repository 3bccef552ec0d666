/*
 * Finds the functions in which nothing can release a reference, and strips the retains and
 * releases of captured locals from the event handlers among them. The search takes every function
 * to be free at first; a scan of all nodes then clears those that may release something and notes
 * who calls whom. Clearing spreads from callee to callers until nothing changes, and only after
 * that are nodes removed.
 */
#include "ir/release_free.h"

#include "ir/analysis_state.h"
#include "ir/ir_functions.h"
#include "model/declaration_queries.h"
#include "support/side_column.h"

namespace rung {
namespace {

/// Of the operations that never release anything, two end what is known about a handler.
bool isReleaseFreeOperation(BuiltinOperation operation) {
  return operationFacts(operation).neverReleases && operation != BuiltinOperation::ListPush &&
         operation != BuiltinOperation::ChannelLength;
}

struct ReleaseSearch {
  ReleaseSearch(LoweringState& lowering, int32_t size)
      : state(lowering), isFree(size, true), callers(size, {}) {}

  LoweringState& state;
  SideColumn<IrFunction, bool> isFree;
  SideColumn<IrFunction, std::vector<Id<IrFunction>>> callers;
  std::vector<Id<IrFunction>> cleared{};
  Map<Id<IrFunction>, const NestedBodyRetains*> retains{};
};

void clear(ReleaseSearch& search, Id<IrFunction> function) {
  // The exchange yields the old mark, so a function enters the list at most once, however many
  // nodes clear it, and the spread ends even where functions call each other in a circle.
  if (std::exchange(search.isFree[function], false)) search.cleared.push_back(function);
}

/// Code of another unit can change without this one.
bool isOtherUnit(const CompilationContext& context, Id<Module> module, Id<Module> other) {
  return context.separateCompilation && module != other && !isSamePackage(context, module, other) &&
         !isBuiltinModule(context, other);
}

/// Texts and comparisons of records are functions of the program.
bool runsRecordFunctions(const ReleaseSearch& search, Id<IrFunction> function, Id<IrNode> node) {
  const IrProgram& program = search.state.program;
  for (Id<IrLocal> operand : irOperands(program, node)) {
    Id<Type> type = irLocalType(program, function, operand);
    if (containsStructType(search.state.context, type) ||
        (program.nodes[node].kind == IrNodeKind::Builtin &&
         mayRunRecordFunctions(search.state.context, program.nodes[node].builtin, type))) {
      return true;
    }
  }
  return false;
}

void scanNode(ReleaseSearch& search, Id<IrFunction> function, Id<IrNode> id) {
  const IrProgram& program = search.state.program;
  const IrNode& node = program.nodes[id];
  switch (node.kind) {
    case IrNodeKind::Call:
      // The edge leads from callee to caller, the way in which clearing spreads.
      search.callers[{node.target}].push_back(function);
      if (isOtherUnit(search.state.context, program.functions[function].module,
                      program.functions[{node.target}].module)) {
        clear(search, function);
      }
      return;
    case IrNodeKind::CallValue: {
      Id<Function> event{node.target};
      if (!knowsAllHandlers(search.state, event)) return clear(search, function);
      // The node counts as a call of each handler of the event; an event known to have no handlers
      // clears nothing.
      for (Id<NestedBody> handler : search.state.context.functions[event].handlers) {
        search.callers[handlerFunction(search.state, handler)].push_back(function);
      }
      return;
    }
    case IrNodeKind::Release: {
      // A release of the function's own captured local does not count, since it goes together with
      // the retain if the function stays free. If something else clears the function, these
      // releases stay, and its callers are cleared with it.
      const NestedBodyRetains* const* own = search.retains.find(function);
      if (own == nullptr || !(*own)->locals.contains(irOperand(program, id, 0))) {
        clear(search, function);
      }
      return;
    }
    case IrNodeKind::Free:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::Unused: return clear(search, function);
    case IrNodeKind::Builtin:
      if (!isReleaseFreeOperation(node.builtin) || runsRecordFunctions(search, function, id)) {
        clear(search, function);
      }
      return;
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Compare:
      if (runsRecordFunctions(search, function, id)) clear(search, function);
      return;
    default: return;
  }
}

// Retain and release must go together, or the count of the captured value would be off by one.
// Only the lists of the blocks shrink; the nodes stay in the program.
void removeRetains(IrProgram& program, const NestedBodyRetains& retains) {
  for (Id<IrBlock> block : program.functions[retains.function].blocks) {
    std::erase_if(program.blocks[block].nodes, [&](Id<IrNode> id) {
      return retains.nodes.contains(id) || (program.nodes[id].kind == IrNodeKind::Release &&
                                            retains.locals.contains(irOperand(program, id, 0)));
    });
  }
}

}  // namespace

void markReleaseFreeFunctions(LoweringState& state) {
  if (state.nestedBodyRetains.empty()) return;
  IrProgram& program = state.program;
  ReleaseSearch search(state, program.functions.size());
  for (const NestedBodyRetains& retains : state.nestedBodyRetains) {
    // The scan consults this map, so all entries must be there before it starts. They point into
    // the state's list, which must not change meanwhile.
    search.retains.add(retains.function, &retains);
  }
  for (Id<IrFunction> function : program.functions.ids()) {
    // Nobody knows what a function does that has no body here.
    if (program.functions[function].blocks.empty()) clear(search, function);
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> node : program.blocks[block].nodes) scanNode(search, function, node);
    }
  }
  // If a handler calls A and A calls B, a Free in B clears B, then A, then the handler, which so
  // keeps its retains.
  while (!search.cleared.empty()) {
    Id<IrFunction> function = search.cleared.back();
    search.cleared.pop_back();
    for (Id<IrFunction> caller : search.callers[function]) clear(search, caller);
  }
  for (const NestedBodyRetains& retains : state.nestedBodyRetains) {
    if (search.isFree[retains.function]) removeRetains(program, retains);
  }
}

}  // namespace rung
