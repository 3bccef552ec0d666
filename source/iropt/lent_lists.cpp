/*
 * Lets lists borrow their elements when the sources of these outlive the list. `findMakers` notes
 * each node that creates a list of counted values, and each call by its callee. For each maker,
 * `findListGroup` follows the list through the locals of its function, and the changes during its
 * life are checked against the sources of its elements. If the function returns the list, each
 * caller is checked in the same way. The analysis state describes one function at a time, so
 * `open` has to run before questions about another one.
 */
#include "iropt/lent_lists.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/retain_elision.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr int64_t stepsForNode = 20;  // so that the time grows with the program's length

/// Locals of a function that hold one list.
struct ListGroup {
  std::vector<Id<IrLocal>> locals{};
  std::vector<Id<IrNode>> copies{};  // that make the references which the list gets
  std::vector<Id<IrNode>> pushes{};  // that hand them to the list
  std::vector<Id<IrNode>> releases{};
  // The list outlives the function then, so the callers have to be checked as well.
  bool isReturned = false;
};

// True if loads are the only nodes that use the address, so that nothing is written through it and
// it is not passed on.
bool isOnlyLoaded(const IrProgram& program, Id<IrFunction> function, Id<IrLocal> address) {
  return std::ranges::all_of(program.functions[function].blocks, [&](Id<IrBlock> block) {
    return std::ranges::all_of(program.blocks[block].nodes, [&](Id<IrNode> id) {
      return program.nodes[id].kind == IrNodeKind::Load ||
             std::ranges::find(irOperands(program, id), address) == irOperands(program, id).end();
    });
  });
}

/// The function only looks into the list that the parameter holds.
bool onlyReads(const IrProgram& program, HolderFlow& flow, Id<IrFunction> function,
               Id<IrLocal> parameter) {
  // Without a body there is nothing to check, so the answer has to be no.
  if (program.functions[function].blocks.empty()) return false;
  std::vector<Id<IrLocal>> locals{parameter};
  // `locals` grows while it is walked, so copies of copies are followed too. Each local costs a
  // pass over the whole function, paid from `flow.stepsLeft`; when that runs out, the answer is
  // false.
  for (size_t i = 0; i < locals.size(); i++) {
    for (Id<IrBlock> block : program.functions[function].blocks) {
      flow.stepsLeft -= int64_t(program.blocks[block].nodes.size());
      if (flow.stepsLeft < 0) return false;
      for (Id<IrNode> id : program.blocks[block].nodes) {
        const IrNode& node = program.nodes[id];
        std::span<const Id<IrLocal>> operands = irOperands(program, id);
        if (std::ranges::find(operands, locals[i]) == operands.end()) continue;
        if (node.kind == IrNodeKind::Copy) {
          if (std::ranges::find(locals, node.destination) == locals.end())
            locals.push_back(node.destination);
          continue;
        }
        if (node.kind == IrNodeKind::ElementAddress && operands[0] == locals[i] &&
            isOnlyLoaded(program, function, node.destination)) {
          continue;
        }
        // The list must be the first operand, the one that is looked into. As the value that
        // `ListContains` searches for, it is refused.
        if (node.kind == IrNodeKind::Builtin && operands[0] == locals[i] &&
            (node.builtin == BuiltinOperation::ListLength ||
             node.builtin == BuiltinOperation::ListGet ||
             node.builtin == BuiltinOperation::ListContains))
          continue;
        // Whatever is not listed above counts as more than reading, even a release, a return or a
        // further call.
        return false;
      }
    }
  }
  return true;
}

/// False when the list may go somewhere else, be changed, or get elements of its own.
bool findListGroup(const ReferenceState& state, HolderFlow& flow, Id<IrNode> maker,
                   ListGroup& group) {
  const IrProgram& program = state.program;
  auto add = [&](Id<IrLocal> local) {
    if (std::ranges::find(group.locals, local) == group.locals.end()) group.locals.push_back(local);
  };
  add(program.nodes[maker].destination);
  // Works in both directions until no new local turns up: definitions lead to where the list came
  // from, uses to where it goes. A parameter among them means that the list may come from a
  // caller, and that ends the search.
  for (size_t i = 0; i < group.locals.size(); i++) {
    Id<IrLocal> local = group.locals[i];
    if (isParameter(state, local) || group.locals.size() > 20) return false;
    for (Id<IrNode> id : state.localDefinitions[size_t(local.index)]) {
      const IrNode& node = program.nodes[id];
      if (id == maker || node.kind == IrNodeKind::Default) continue;
      if (node.kind != IrNodeKind::Copy && node.kind != IrNodeKind::Load) return false;
      Id<IrLocal> source = irOperand(program, id, 0);
      // A load through the address of a local reads that local, so the search goes on there. An
      // address of another origin could lead to an unknown list.
      if (node.kind == IrNodeKind::Load) {
        Id<IrNode> address = findSoleDefinition(state, source);
        if (!address || program.nodes[address].kind != IrNodeKind::LocalAddress) return false;
        source = irOperand(program, address, 0);
      }
      add(source);
    }
    for (Id<IrNode> id : state.localUses[size_t(local.index)]) {
      const IrNode& node = program.nodes[id];
      std::span<const Id<IrLocal>> operands = irOperands(program, id);
      switch (node.kind) {
        case IrNodeKind::Copy: add(node.destination); continue;
        case IrNodeKind::LocalAddress:
          // The address may only be loaded from; otherwise another list could be written into the
          // local unnoticed.
          for (Id<IrNode> load : state.localUses[size_t(node.destination.index)]) {
            if (program.nodes[load].kind != IrNodeKind::Load) return false;
            add(program.nodes[load].destination);
          }
          continue;
        case IrNodeKind::Release: group.releases.push_back(id); continue;
        case IrNodeKind::Return: group.isReturned = true; continue;
        case IrNodeKind::ElementAddress:
          if (operands[0] != local || !isReadOnlyUseLocal(state, node.destination)) return false;
          continue;
        case IrNodeKind::Call:
          // All positions are checked, as the same list may be passed twice. Operand k arrives in
          // the callee's local k.
          for (size_t k = 0; k < operands.size(); k++) {
            if (operands[k] == local && !onlyReads(program, flow, {node.target}, {int32_t(k)}))
              return false;
          }
          continue;
        case IrNodeKind::Builtin:
          if (node.builtin == BuiltinOperation::ListLength ||
              node.builtin == BuiltinOperation::ListGet ||
              node.builtin == BuiltinOperation::StringJoin ||
              node.builtin == BuiltinOperation::ListContains)
            continue;
          // The local has to be the list that grows. If it is the pushed element instead, another
          // list would keep it, and the search fails.
          if (node.builtin == BuiltinOperation::ListPush && operands.size() == 2 &&
              operands[0] == local) {
            Id<IrNode> copy = findSoleDefinition(state, operands[1]);
            // The pushed reference must be made by one retaining copy and used by this push alone.
            // Then turning the copy into a plain one affects nobody else.
            if (!copy || program.nodes[copy].kind != IrNodeKind::CopyRetain ||
                state.localUses[size_t(operands[1].index)].size() != 1) {
              return false;
            }
            group.copies.push_back(copy);
            group.pushes.push_back(id);
            continue;
          }
          return false;
        default: return false;
      }
    }
  }
  return true;
}

/// Whether the last changes leave alone what the copies in the current function were made of.
bool areSourcesKept(const ReferenceState& state, const ListGroup& group) {
  return std::ranges::all_of(group.copies, [&](Id<IrNode> copy) {
    Id<IrLocal> source = irOperand(state.program, copy, 0);
    Id<Type> type = withoutNull(state.context, currentLocalType(state, source));
    // For records the fields are checked as well, because the references that matter lie in them.
    return isValueStable(state, source) &&
           (analysisTypeKind(state, type) != TypeKind::Struct || areFieldsKept(state, type));
  });
}

/// Collects what changes while the list lives in the current function.
bool collectChangesInLife(ReferenceState& state, HolderFlow& flow, const ListGroup& group) {
  LiveRange range{group.locals};
  if (!findLiveRange(state, flow, range)) return false;
  // The releases of the list itself are left out: once the elements are lent, the end of the list
  // no longer gives up their references.
  std::erase_if(range.nodes, [&](Id<IrNode> id) {
    return std::ranges::find(group.releases, id) != group.releases.end();
  });
  collectChanges(state, range.nodes);
  return true;
}

struct Place {
  Id<IrFunction> function{};
  Id<IrNode> node{};
};

/// The functions that are called in other ways than by `Call` count as unknown.
struct ListSearch {
  ReferenceState& state;
  HolderFlow& flow;
  // By callee: the `Call` nodes that name it, with the functions they stand in.
  SideColumn<IrFunction, std::vector<Place>> calls{};
  SideColumn<IrFunction, bool> hasOtherCallers{};
  int64_t stepsLeft = 0;
};

/// Makes the function the current one. False when the search has taken too long.
bool open(ListSearch& search, Id<IrFunction> function) {
  const IrProgram& program = search.state.program;
  // Each opening is charged again, even for a function that was open before, because its state is
  // set up anew.
  for (Id<IrBlock> block : program.functions[function].blocks) {
    search.stepsLeft -= int64_t(program.blocks[block].nodes.size());
  }
  if (search.stepsLeft < 0) return false;
  openForQuestions(search.state, search.flow, function);
  return true;
}

/// The caller only reads the list that the function of the maker returns, and changes nothing
/// meanwhile that the elements came from.
bool isReadByCaller(ListSearch& search, const Place& maker, const Place& call,
                    const ListGroup& group) {
  ReferenceState& state = search.state;
  // A call without a destination has no local through which the returned list could be followed.
  if (!state.program.nodes[call.node].destination || !open(search, call.function)) return false;
  ListGroup outer;
  // The call takes the part of the maker here. The caller may neither return the list further nor
  // push to it: with elements of its own, there would be more sources to check.
  if (!findListGroup(state, search.flow, call.node, outer) || outer.isReturned ||
      !outer.copies.empty() || !collectChangesInLife(state, search.flow, outer)) {
    return false;
  }
  // Elements may come from what the arguments lead to, so these must stay stable for as long as
  // the caller uses the list. This has to be asked while the caller is still the open function.
  for (Id<IrLocal> argument : irOperands(state.program, call.node)) {
    Id<Type> type = currentLocalType(state, argument);
    if ((analysisTypeKind(state, type) == TypeKind::Address ||
         isRefCountedType(state.context, type)) &&
        !isValueStable(state, argument)) {
      return false;
    }
  }
  // The changes are those of the caller: the locals of the function itself are gone by then.
  if (!open(search, maker.function)) return false;
  // Locals are numbered per function, so the caller's entries would be mistaken for locals of the
  // maker's function.
  state.writtenLocals.clear();
  state.givenUpLocals.clear();
  return areSourcesKept(state, group);
}

// Checks the function of the maker first and its callers only if the list is returned. On success
// `group` holds all nodes to change; after a failure it may be partly filled and must not be used.
bool canLendElements(ListSearch& search, const Place& maker, ListGroup& group) {
  ReferenceState& state = search.state;
  if (!open(search, maker.function) || !findListGroup(state, search.flow, maker.node, group) ||
      group.copies.empty() || !collectChangesInLife(state, search.flow, group) ||
      !areSourcesKept(state, group)) {
    return false;
  }
  if (!group.isReturned) return true;
  const std::vector<Place>& calls = search.calls[maker.function];
  // `all_of` is true for an empty list of calls, so having no known call is refused explicitly.
  return !calls.empty() && !search.hasOtherCallers[maker.function] &&
         std::ranges::all_of(
             calls, [&](const Place& call) { return isReadByCaller(search, maker, call, group); });
}

/// Lists of counted values that the program makes. Notes all calls as well.
std::vector<Place> findMakers(ListSearch& search) {
  const IrProgram& program = search.state.program;
  const CompilationContext& context = search.state.context;
  std::vector<Place> makers;
  for (Id<IrFunction> function : program.functions.ids()) {
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> id : program.blocks[block].nodes) {
        const IrNode& node = program.nodes[id];
        if (node.kind == IrNodeKind::Call) search.calls[{node.target}].push_back({function, id});
        if (node.kind == IrNodeKind::Builtin && node.builtin == BuiltinOperation::ListNew) {
          Id<Type> list = irLocalType(program, function, node.destination);
          // Lists of uncounted elements have no references to save.
          if (isRefCountedType(context, context.types[list].first)) {
            makers.push_back({function, id});
          }
        }
      }
    }
  }
  return makers;
}

}  // namespace

void lendElementsToLists(ReferenceState& state, HolderFlow& flow) {
  if (state.context.separateCompilation) return;
  IrProgram& program = state.program;
  ListSearch search{state, flow};
  search.calls.growTo(program.functions.size(), {});
  search.hasOtherCallers.growTo(program.functions.size(), false);
  // A program with 1,000 nodes gets 20,000 steps for all makers together. Once they are used up,
  // the remaining lists simply keep their counts.
  search.stepsLeft = stepsForNode * program.nodes.size();
  // Direct calls alone do not show all uses of these functions, so a list that they return keeps
  // its counts.
  for (const std::vector<Id<IrFunction>>& callees : state.calleeGroups) {
    for (Id<IrFunction> callee : callees) search.hasOtherCallers[callee] = true;
  }
  for (Id<IrFunction> function : program.functions.ids()) {
    if (state.mayRunInTask[function] || state.mayRunInCallback[function]) {
      search.hasOtherCallers[function] = true;
    }
  }
  // `findMakers` finishes before the first check, which is needed because the checks rely on the
  // complete table of calls.
  for (const Place& maker : findMakers(search)) {
    ListGroup group;
    if (!canLendElements(search, maker, group)) continue;
    // The list, its pushes and the copies change together, so that no reference is given up that
    // was not taken. The list's own releases stay, since the list itself still has to end.
    program.nodes[maker.node].integer = 1;
    for (Id<IrNode> push : group.pushes) program.nodes[push].integer = 1;
    for (Id<IrNode> copy : group.copies) {
      program.nodes[copy].kind = IrNodeKind::Copy;
      state.nodeMarks[copy].isLoan = true;
    }
  }
}

}  // namespace rung
