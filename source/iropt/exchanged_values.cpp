#include "iropt/exchanged_values.h"

#include <algorithm>

#include "iropt/place_replacements.h"
#include "iropt/same_work.h"
#include "model/type_parts.h"

namespace rung {
namespace {

constexpr int32_t maximumDistance = 60;  // from the first node that counts to the release

struct ExchangeSearch {
  ReferenceState& state;
  std::span<const Id<IrNode>> nodes{};  // of the block
  Map<Id<Type>, bool> endings{};        // see `endsAlone`

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  Id<IrLocal> operand(Id<IrNode> id, int position) const {
    return irOperand(state.program, id, position);
  }
  int32_t positionOf(Id<IrNode> id) const { return state.nodePosition[id]; }
};

/// When such a value ends, nothing ends with it that could hold another one.
bool endsAlone(ExchangeSearch& search, Id<Type> type) {
  if (const bool* known = search.endings.find(type)) return *known;
  const CompilationContext& context = search.state.context;
  bool isAlone = !anyInside(context, type, [&](Id<Type> part) {
    const Type& row = context.types[part];
    switch (row.kind) {
      case TypeKind::Reference:
      case TypeKind::Interface:
      case TypeKind::Registration:
      case TypeKind::Weak:
      case TypeKind::Channel:
      case TypeKind::Pool: return true;
      case TypeKind::List:
      case TypeKind::Map: return row.first == type || row.second == type;
      default: return false;
    }
  });
  search.endings.add(type, isAlone);
  return isAlone;
}

/// From the copy to the release, the copy stays in locals or goes into places, and what the place
/// of the original holds is the same until it is replaced.
bool keepsCopy(ExchangeSearch& search, Id<IrNode> copy, const Replacement& replacement,
               const SameWork& work) {
  auto contains = [](const std::vector<Id<IrLocal>>& locals, Id<IrLocal> local) {
    return std::find(locals.begin(), locals.end(), local) != locals.end();
  };
  // The copy came from there: this index has been checked.
  Id<IrLocal> place = search.operand(replacement.load, 0);
  std::vector<Id<IrLocal>> copies;
  bool isStored = false;
  for (int32_t i = work.first; i < search.positionOf(replacement.release); i++) {
    Id<IrNode> id = search.nodes[size_t(i)];
    if (search.state.nodeDeleted[id]) continue;
    const IrNode& node = search.node(id);
    if (contains(work.fixed, node.destination) || contains(copies, node.destination)) return false;
    if (id == copy || (node.kind == IrNodeKind::Copy && contains(copies, search.operand(id, 0)))) {
      copies.push_back(node.destination);
    } else if (node.kind == IrNodeKind::Store) {
      if (id != replacement.store && !contains(copies, search.operand(id, 1))) return false;
      isStored = true;
    } else if (node.kind == IrNodeKind::Release) {
      // Behind a store this may be what the place of the original held.
      Id<IrLocal> value = search.operand(id, 0);
      if (isStored || contains(copies, value) ||
          !endsAlone(search, currentLocalType(search.state, value))) {
        return false;
      }
    } else if (!onlyComputes(search.state, id) ||
               // Two places hold what is counted once.
               (isStored && node.destination != place && mayFailInView(search.state, id))) {
      return false;
    }
  }
  return true;
}

/// Finds the copy of what is released, and lets it have the reference.
void moveReplacedValue(ExchangeSearch& search, const Replacement& replacement) {
  ReferenceState& state = search.state;
  Id<IrLocal> old = search.operand(replacement.release, 0);
  Id<Type> type = currentLocalType(state, old);
  if (!endsAlone(search, type)) return;
  int32_t start = std::max(0, search.positionOf(replacement.release) - maximumDistance);
  for (int32_t i = search.positionOf(replacement.load); i-- > start;) {
    Id<IrNode> copy = search.nodes[size_t(i)];
    const IrNode& node = search.node(copy);
    if (node.kind != IrNodeKind::CopyRetain || state.nodeDeleted[copy] ||
        currentLocalType(state, node.destination) != type) {
      continue;
    }
    SameWork work{state, state.nodeBlock[copy], i, type};
    if (!isSameWork(work, search.operand(copy, 0), old) || work.first < start ||
        !keepsCopy(search, copy, replacement, work)) {
      continue;
    }
    return takeFromPlace(state, copy, replacement);
  }
}

/// From the copy to the release, nothing but releases can end an object, and none of them gives up
/// what the copy holds.
bool isHeldUntil(const ExchangeSearch& search, Id<IrNode> copy, Id<IrNode> release) {
  auto isEscaped = [&](Id<IrLocal> local) {
    return search.state.localMarks[size_t(local.index)].isEscaped;
  };
  bool mayStore = !isEscaped(search.operand(copy, 0)) && !isEscaped(search.node(copy).destination);
  std::vector<Id<IrLocal>> holders{search.node(copy).destination};
  bool isStored = false;
  for (int32_t i = search.positionOf(copy) + 1; i < search.positionOf(release); i++) {
    Id<IrNode> id = search.nodes[size_t(i)];
    if (search.state.nodeDeleted[id]) continue;
    const IrNode& node = search.node(id);
    auto reads = [&](int position) {
      return std::find(holders.begin(), holders.end(), search.operand(id, position)) !=
             holders.end();
    };
    if (node.kind == IrNodeKind::Store) {
      if (!mayStore) return false;
      isStored |= reads(1);
    } else if (node.kind == IrNodeKind::Release) {
      if (isStored || reads(0)) return false;
    } else if (!onlyComputes(search.state, id)) {
      return false;
    } else {
      bool isHolder = node.kind == IrNodeKind::Copy && reads(0);
      std::erase(holders, node.destination);
      if (isHolder) holders.push_back(node.destination);
    }
  }
  return true;
}

/// `copy = variable; ...; old = variable; variable = ...; release old`: the copy has the reference.
void moveReplacedVariable(ExchangeSearch& search, Id<IrNode> release) {
  ReferenceState& state = search.state;
  Id<IrNode> last = findLastCopy(state, release);
  if (!last) return;
  Id<IrLocal> variable = search.operand(last, 0);
  int32_t start = std::max(0, search.positionOf(release) - maximumDistance);
  for (int32_t i = search.positionOf(last); i-- > start;) {
    Id<IrNode> id = search.nodes[size_t(i)];
    if (state.nodeDeleted[id]) continue;
    IrNode& node = state.program.nodes[id];
    if (node.destination == variable) return;
    if (irOperands(state.program, id).empty() || search.operand(id, 0) != variable) continue;
    if (state.nodeMarks[id].clearsSource) return;
    if (node.kind != IrNodeKind::CopyRetain) continue;
    if (state.localMarks[size_t(node.destination.index)].isLent ||
        !isHeldUntil(search, id, release)) {
      return;
    }
    node.kind = IrNodeKind::Copy;
    state.nodeMarks[id].isMove = true;
    state.nodeDeleted[last] = true;
    state.nodeDeleted[release] = true;
    return;
  }
}

}  // namespace

void moveExchangedValues(ReferenceState& state) {
  ExchangeSearch search{state};
  const IrFunction& function = state.program.functions[state.currentFunction];
  for (Id<IrBlock> block : function.blocks) {
    search.nodes = state.program.blocks[block].nodes;
    for (Id<IrNode> id : search.nodes) {
      if (search.node(id).kind != IrNodeKind::Release || state.nodeDeleted[id]) continue;
      if (std::optional<Replacement> replacement = findReplacement(state, id)) {
        moveReplacedValue(search, *replacement);
      } else {
        moveReplacedVariable(search, id);
      }
    }
  }
}

}  // namespace rung
