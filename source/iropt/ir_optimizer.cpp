/*
 * Runs the passes over the whole program that save reference counting and copying, and works out
 * which nodes and functions can never release anything. optimizeIr fixes the order: weak
 * references are looked up first, then come the passes that run before the tables of nodes get
 * their size, then the facts about functions, and only then the removal of retains in each
 * function. The release-free flags start out true and are cleared through the callers, and
 * isNodeReleaseFree reads them for calls.
 */
#include "iropt/ir_optimizer.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "iropt/accessor_inlining.h"
#include "iropt/appended_results.h"
#include "iropt/appended_slices.h"
#include "iropt/lent_texts.h"
#include "iropt/parameter_ownership.h"
#include "iropt/renewed_texts.h"
#include "iropt/retain_elision.h"
#include "iropt/text_bytes.h"
#include "iropt/text_rests.h"
#include "support/side_column.h"

namespace rung {
namespace {

// Collects over all functions the types that weak references are made from, and whether any is
// turned back into a reference. The second decides how closely releases are examined later.
void findWeakTargets(ReferenceState& state) {
  for (const IrFunction& function : state.program.functions) {
    for (Id<IrBlock> block : function.blocks) {
      for (Id<IrNode> id : state.program.blocks[block].nodes) {
        const IrNode& node = state.program.nodes[id];
        if (node.kind != IrNodeKind::Builtin) continue;
        state.usesWeakReferences |= node.builtin == BuiltinOperation::WeakToReference;
        if (node.builtin != BuiltinOperation::WeakFromReference) continue;
        Id<IrLocal> object = irOperand(state.program, id, 0);
        state.weakTargets.add(function.locals[size_t(object.index)].type);
      }
    }
  }
}

/// The function returns an object that it has just given to a pool.
bool returnsPooledObject(const IrProgram& program, const IrFunction& function) {
  // Every block has to end by adding to the pool and returning the same operands, with nothing in
  // between. A function with a block that ends in a jump fails, and so does one without blocks,
  // for which all_of alone would say true.
  return !function.blocks.empty() && std::ranges::all_of(function.blocks, [&](Id<IrBlock> block) {
    const std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
    if (nodes.size() < 2 || program.nodes[nodes.back()].kind != IrNodeKind::Return) return false;
    Id<IrNode> before = nodes[nodes.size() - 2];
    return program.nodes[before].kind == IrNodeKind::Builtin &&
           program.nodes[before].builtin == BuiltinOperation::PoolAdd &&
           std::ranges::equal(irOperands(program, before), irOperands(program, nodes.back()));
  });
}

/// Marks the releases of objects that pools have made right before: the pools keep them.
void markPooledReleases(ReferenceState& state) {
  const IrProgram& program = state.program;
  for (Id<IrBlock> block : program.functions[state.currentFunction].blocks) {
    Id<IrLocal> pooled;
    for (Id<IrNode> id : program.blocks[block].nodes) {
      const IrNode& node = program.nodes[id];
      if (node.kind == IrNodeKind::Release && pooled && irOperand(program, id, 0) == pooled) {
        state.nodeMarks[id].isPaired = true;
      } else if (node.kind == IrNodeKind::Call) {
        // Any call replaces what is known: either its own result is now the pooled object, or
        // there is none.
        bool isPooled = returnsPooledObject(program, program.functions[{node.target}]);
        pooled = isPooled ? node.destination : Id<IrLocal>{};
      } else if (node.destination == pooled ||
                 !(state.nodeMarks[id].isPaired || isNodeReleaseFree(state, id))) {
        // The pool is only known to keep the object until its local is written again or something
        // may be released. Releases that are already marked as paired do not disturb this, so
        // those have to be marked before.
        pooled = {};
      }
    }
  }
}

/// Functions count as free of releases until one of their nodes shows the opposite.
void findReleaseFreeFunctions(ReferenceState& state, HolderFlow& flow) {
  // Starting from true lets functions that only call each other stay free. If A calls B, B calls C
  // and C releases, the first loop clears C, and the second clears B and then A.
  const IrProgram& program = state.program;
  state.isReleaseFree.growTo(program.functions.size(), true);
  SideColumn<IrFunction, std::vector<Id<IrFunction>>> callers(program.functions.size(), {});
  std::vector<Id<IrFunction>> cleared;
  for (Id<IrFunction> id : program.functions.ids()) {
    state.currentFunction = id;
    const IrFunction& function = program.functions[id];
    // Only weak references need to know it so well.
    if (state.usesWeakReferences) {
      markPairedReleases(state, flow, id);
      markPooledReleases(state);
    }
    // Nothing is known about what a function without blocks does, so it counts as releasing.
    bool isFree = !function.blocks.empty();
    for (Id<IrBlock> block : function.blocks) {
      for (Id<IrNode> node : program.blocks[block].nodes) {
        // The flag of the target may still change, so a call only records its caller here and is
        // settled by the second loop.
        if (program.nodes[node].kind == IrNodeKind::Call) {
          callers[{program.nodes[node].target}].push_back(id);
        } else {
          isFree = isFree && (state.nodeMarks[node].isPaired || isNodeReleaseFree(state, node));
        }
      }
    }
    if (isFree) continue;
    state.isReleaseFree[id] = false;
    cleared.push_back(id);
  }
  while (!cleared.empty()) {
    Id<IrFunction> function = cleared.back();
    cleared.pop_back();
    for (Id<IrFunction> caller : callers[function]) {
      // Only a flag that was still true puts the caller on the list. Each function gets there at
      // most once, and recursion comes to an end.
      if (std::exchange(state.isReleaseFree[caller], false)) cleared.push_back(caller);
    }
  }
}

}  // namespace

// Looks at the node alone: a release is never free here, even one marked as paired. Callers that
// want to let those pass have to ask for the mark themselves.
bool isNodeReleaseFree(const ReferenceState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  switch (node.kind) {
    case IrNodeKind::Release:
    case IrNodeKind::Free:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::CallValue:
    case IrNodeKind::Unused: return false;
    case IrNodeKind::Call: return state.isReleaseFree[{node.target}];
    case IrNodeKind::Builtin:
      if (node.builtin == BuiltinOperation::TaskYield) {
        // Other code may run at a yield, so it is free only in a program that neither starts tasks
        // nor has exported entries.
        return !state.startsTasks && !state.hasExportedEntries;
      }
      if (!operationFacts(node.builtin).neverReleases) return false;
      break;
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Compare: break;
    default: return true;
  }
  // Functions of records may run.
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  // One operand is enough to spoil it. Comparing two integers is free, but comparing values whose
  // type contains a struct is not.
  return std::none_of(operands.begin(), operands.end(), [&](Id<IrLocal> operand) {
    Id<Type> type = currentLocalType(state, operand);
    return containsStructType(state.context, type) ||
           (node.kind == IrNodeKind::Builtin &&
            mayRunRecordFunctions(state.context, node.builtin, type));
  });
}

// If the whole function is free, its nodes need no look. That flag also allows for paired
// releases, which the test node by node would refuse.
bool areNodesReleaseFree(const ReferenceState& state, std::span<const Id<IrNode>> nodes) {
  return state.isReleaseFree[state.currentFunction] ||
         std::ranges::all_of(nodes, [&](Id<IrNode> id) { return isNodeReleaseFree(state, id); });
}

void optimizeIr(CompilationContext& context, IrProgram& program) {
  ReferenceState state(program, context);
  findWeakTargets(state);
  countIntoTexts(state);
  inlineAccessors(state);
  findOwnedParameters(state);
  readBytesInPlace(state);

  // Both tables are indexed by node and need a row for every node before the search for
  // release-free functions reads the marks.
  state.nodeDeleted.growTo(program.nodes.size(), false);
  state.nodeMarks.growTo(program.nodes.size(), {});
  buildFunctionSummaries(state);
  findGrowingFields(state);
  HolderFlow flow;
  findReleaseFreeFunctions(state, flow);
  findTextReaders(state);
  // By now the release-free flags are final for all functions, so the order of the functions does
  // not matter for them. The one flow is handed on so that its tables can be used again.
  for (Id<IrFunction> function : program.functions.ids()) elideRetains(state, flow, function);
  appendResults(state);
  appendSlices(state);
}

}  // namespace rung
