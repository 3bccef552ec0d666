#include "iropt/lent_lists.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "ir/function_summaries.h"
#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/retain_elision.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

struct ListGroup {
  std::vector<Id<IrLocal>> locals{};
  std::vector<Id<IrNode>> copies{};
  std::vector<Id<IrNode>> releases{};
  bool isReturned = false;
};

bool isOnlyLoaded(const IrProgram& program, Id<IrFunction> function, Id<IrLocal> address) {
  return std::ranges::all_of(program.functions[function].blocks, [&](Id<IrBlock> block) {
    return std::ranges::all_of(program.blocks[block].nodes, [&](Id<IrNode> id) {
      return program.nodes[id].kind == IrNodeKind::Load ||
             std::ranges::find(irOperands(program, id), address) == irOperands(program, id).end();
    });
  });
}

bool onlyReads(ReferenceState& state, Id<IrFunction> function, Id<IrLocal> parameter) {
  const IrProgram& program = state.program;
  if (program.functions[function].blocks.empty()) return false;
  std::vector<Id<IrLocal>> locals{parameter};
  for (size_t i = 0; i < locals.size(); i++) {
    for (Id<IrBlock> block : program.functions[function].blocks) {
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
        if (node.kind == IrNodeKind::Builtin && operands[0] == locals[i] &&
            (node.builtin == BuiltinOperation::ListLength ||
             node.builtin == BuiltinOperation::ListGet ||
             node.builtin == BuiltinOperation::ListContains))
          continue;
        return false;
      }
    }
  }
  return true;
}

bool findListGroup(ReferenceState& state, Id<IrNode> maker, ListGroup& group) {
  const IrProgram& program = state.program;
  auto add = [&](Id<IrLocal> local) {
    if (std::ranges::find(group.locals, local) == group.locals.end()) group.locals.push_back(local);
  };
  add(program.nodes[maker].destination);
  for (size_t i = 0; i < group.locals.size(); i++) {
    Id<IrLocal> local = group.locals[i];
    if (isParameter(state, local) || group.locals.size() > 20) return false;
    for (Id<IrNode> id : state.localDefinitions[size_t(local.index)]) {
      const IrNode& node = program.nodes[id];
      if (id == maker || node.kind == IrNodeKind::Default) continue;
      if (node.kind != IrNodeKind::Copy) return false;
      add(irOperand(program, id, 0));
    }
    for (Id<IrNode> id : state.localUses[size_t(local.index)]) {
      const IrNode& node = program.nodes[id];
      std::span<const Id<IrLocal>> operands = irOperands(program, id);
      switch (node.kind) {
        case IrNodeKind::Copy: add(node.destination); continue;
        case IrNodeKind::Release: group.releases.push_back(id); continue;
        case IrNodeKind::Return: group.isReturned = true; continue;
        case IrNodeKind::ElementAddress:
          if (operands[0] != local || !isReadOnlyUseLocal(state, node.destination)) return false;
          continue;
        case IrNodeKind::Call:
          for (size_t k = 0; k < operands.size(); k++) {
            if (operands[k] == local && !onlyReads(state, {node.target}, {int32_t(k)}))
              return false;
          }
          continue;
        case IrNodeKind::Builtin:
          if (node.builtin == BuiltinOperation::ListLength ||
              node.builtin == BuiltinOperation::ListGet ||
              node.builtin == BuiltinOperation::StringJoin ||
              node.builtin == BuiltinOperation::ListContains)
            continue;
          if (node.builtin == BuiltinOperation::ListPush && operands.size() == 2 &&
              operands[0] == local) {
            Id<IrNode> copy = findSoleDefinition(state, operands[1]);
            if (!copy || program.nodes[copy].kind != IrNodeKind::CopyRetain ||
                state.localUses[size_t(operands[1].index)].size() != 1) {
              return false;
            }
            group.copies.push_back(copy);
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
    return isValueStable(state, source) &&
           (analysisTypeKind(state, type) != TypeKind::Struct || areFieldsKept(state, type));
  });
}

/// Collects what changes while the list lives in the current function.
bool collectChangesInLife(ReferenceState& state, HolderFlow& flow, const ListGroup& group) {
  LiveRange range{group.locals};
  if (!findLiveRange(state, flow, range)) return false;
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

bool isReadByCaller(ReferenceState& state, HolderFlow& flow, const Place& maker, const Place& call,
                    const ListGroup& group) {
  if (!state.program.nodes[call.node].destination) return false;
  openForQuestions(state, flow, call.function);
  ListGroup outer;
  if (!findListGroup(state, call.node, outer) || outer.isReturned || !outer.copies.empty() ||
      !collectChangesInLife(state, flow, outer)) {
    return false;
  }
  for (Id<IrLocal> argument : irOperands(state.program, call.node)) {
    Id<Type> type = currentLocalType(state, argument);
    if ((analysisTypeKind(state, type) == TypeKind::Address ||
         isRefCountedType(state.context, type)) &&
        !isValueStable(state, argument)) {
      return false;
    }
  }
  openForQuestions(state, flow, maker.function);
  state.writtenLocals.clear();
  state.givenUpLocals.clear();
  return areSourcesKept(state, group);
}

/// All calls of the function are known.
bool isOnlyCalled(const ReferenceState& state, Id<IrFunction> function) {
  return !state.mayRunInTask[function] && !state.mayRunInCallback[function] &&
         std::ranges::none_of(state.calleeGroups, [&](const std::vector<Id<IrFunction>>& callees) {
           return std::ranges::find(callees, function) != callees.end();
         });
}

}  // namespace

void lendElementsToLists(ReferenceState& state, HolderFlow& flow) {
  if (state.context.separateCompilation) return;
  IrProgram& program = state.program;
  std::vector<Place> makers;
  SideColumn<IrFunction, std::vector<Place>> calls(program.functions.size(), {});
  for (Id<IrFunction> function : program.functions.ids()) {
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> id : program.blocks[block].nodes) {
        const IrNode& node = program.nodes[id];
        if (node.kind == IrNodeKind::Call) calls[{node.target}].push_back({function, id});
        if (node.kind == IrNodeKind::Builtin && node.builtin == BuiltinOperation::ListNew) {
          Id<Type> type = irLocalType(program, function, node.destination);
          if (isRefCountedType(state.context, state.context.types[type].first)) {
            makers.push_back({function, id});
          }
        }
      }
    }
  }
  for (const Place& maker : makers) {
    openForQuestions(state, flow, maker.function);
    ListGroup group;
    if (!findListGroup(state, maker.node, group) || group.copies.empty()) continue;
    auto show = [&](const char* what) {
      if (getenv("TRIAL_SHOW") == nullptr) return;
      std::string name(program.functions[maker.function].name.view());
      fprintf(stderr, "lent list in %s%s %s\n", name.c_str(), group.isReturned ? " (returned)" : "",
              what);
    };
    if (!collectChangesInLife(state, flow, group) || !areSourcesKept(state, group)) {
      show("sources change");
      continue;
    }
    if (group.isReturned) {
      const std::vector<Place>& callers = calls[maker.function];
      bool isRead = !callers.empty() && isOnlyCalled(state, maker.function) &&
                    std::ranges::all_of(callers, [&](const Place& call) {
                      return isReadByCaller(state, flow, maker, call, group);
                    });
      if (!isRead) {
        show("callers keep or change");
        continue;
      }
    }
    show("DONE");
    program.nodes[maker.node].integer = 1;
    for (Id<IrNode> copy : group.copies) {
      program.nodes[copy].kind = IrNodeKind::Copy;
      state.nodeMarks[copy].isLoan = true;
    }
  }
}

}  // namespace rung
