/*
 * Changes functions that get the address of a reference-counted record and copy it, so that they
 * take the record itself. findFunctions picks those that read the receiver before anything could
 * change it; a first walk over the calls then weighs whether the change pays. The bodies of the
 * chosen functions are rewritten next, and a second walk adapts their calls. Both walks recognise
 * calls by the shared map of functions, so it must hold just the changed ones before the second.
 * Use lists describe one function at a time and are rebuilt whenever the walk moves to another.
 */
#include "iropt/value_receivers.h"

#include <algorithm>

#include "iropt/place_replacements.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The receiver is the first local of the function, and its argument is operand 0 of the call.
constexpr Id<IrLocal> receiver{0};

struct ReceiverSearch {
  ReferenceState& state;
  /// Functions that could change, with the number of calls that have the record in a local of their
  /// own, less that of the others.
  Map<Id<IrFunction>, int64_t> functions{};

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  std::span<const Id<IrNode>> usesOf(Id<IrLocal> local) const {
    return state.localUses[size_t(local.index)];
  }
};

/// A record by value with references in it.
bool hasCountedReceiver(const ReferenceState& state, const IrFunction& function) {
  if (!function.hasReceiver || function.blocks.empty()) return false;
  const Type& type = state.context.types[function.locals[0].type];
  return type.kind == TypeKind::Address &&
         typeKindOf(state.context, type.first) == TypeKind::Struct &&
         isRefCountedType(state.context, type.first);
}

/// The function copies its receiver as a whole.
bool copiesReceiver(const ReceiverSearch& search) {
  // One whole load that feeds a CopyRetain is enough; loads of single fields don't count, as they
  // go through a FieldAddress.
  return std::ranges::any_of(search.usesOf(receiver), [&](Id<IrNode> use) {
    return search.node(use).kind == IrNodeKind::Load &&
           std::ranges::any_of(search.usesOf(search.node(use).destination), [&](Id<IrNode> copy) {
             return search.node(copy).kind == IrNodeKind::CopyRetain;
           });
  });
}

/// Nobody can tell whether the receiver or a copy of it is read there.
bool isNoticedByNobody(const ReceiverSearch& search, Id<IrNode> id) {
  const IrNode& node = search.node(id);
  switch (node.kind) {
    case IrNodeKind::Compare:
    case IrNodeKind::Unary:
    case IrNodeKind::HasValue:
    case IrNodeKind::Payload:
    case IrNodeKind::Jump:
    case IrNodeKind::Branch: return true;
    default: return onlyComputes(search.state, id);
  }
}

/// The function only reads its receiver, and only before it does anything that could change it.
bool readsReceiverFirst(const ReceiverSearch& search) {
  // Works in two steps: find how far each block runs before the first node that could be noticed,
  // then require each read of the receiver to lie within that stretch.
  const ReferenceState& state = search.state;
  const IrFunction& function = state.program.functions[state.currentFunction];
  // The number of leading nodes that nobody notices, or -1 once the block can be reached after a
  // noticeable one.
  std::vector<int32_t> quietUntil;  // by block
  std::vector<int32_t> pending;
  for (int32_t block = 0; block < int32_t(function.blocks.size()); block++) {
    std::span<const Id<IrNode>> nodes = state.program.blocks[function.blocks[size_t(block)]].nodes;
    auto first = std::ranges::find_if(
        nodes, [&](Id<IrNode> node) { return !isNoticedByNobody(search, node); });
    quietUntil.push_back(int32_t(first - nodes.begin()));
    // A block that is quiet to its end passes nothing on by itself; its successors may still be
    // marked through other blocks.
    if (first == nodes.end()) continue;
    std::ranges::copy(irSuccessors(state.program, function, block), std::back_inserter(pending));
  }
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    // The -1 doubles as the visited mark, so loops end. A noticeable block inside a loop reaches
    // itself and gets -1 as well, because its reads would run again after the change.
    if (std::exchange(quietUntil[size_t(block)], -1) < 0) continue;
    std::ranges::copy(irSuccessors(state.program, function, block), std::back_inserter(pending));
  }
  // With quietUntil at 3, a read at position 2 passes and one at 3 fails; at -1 none passes. A
  // field address counts only if its own uses are early reads too, which refuses an address that
  // is stored or handed on.
  auto isEarlyRead = [&](const auto& self, Id<IrNode> id) -> bool {
    const IrNode& node = search.node(id);
    if (state.nodePosition[id] >= quietUntil[size_t(state.nodeBlock[id])]) return false;
    return node.kind == IrNodeKind::Load ||
           (node.kind == IrNodeKind::FieldAddress &&
            std::ranges::all_of(search.usesOf(node.destination),
                                [&](Id<IrNode> use) { return self(self, use); }));
  };
  return std::ranges::all_of(search.usesOf(receiver),
                             [&](Id<IrNode> use) { return isEarlyRead(isEarlyRead, use); });
}

void findFunctions(ReceiverSearch& search, const SideColumn<IrFunction, bool>& isCandidate) {
  ReferenceState& state = search.state;
  for (Id<IrFunction> id : state.program.functions.ids()) {
    if (!isCandidate[id] || !hasCountedReceiver(state, state.program.functions[id])) continue;
    buildDefUseLists(state, id);
    // readsReceiverFirst compares positions, so the nodes must be placed before it is asked.
    placeNodes(state, id);
    if (copiesReceiver(search) && readsReceiverFirst(search)) search.functions.add(id, 0);
  }
}

bool isCallOfThese(const ReceiverSearch& search, Id<IrNode> id) {
  const IrNode& node = search.node(id);
  return node.kind == IrNodeKind::Call && search.functions.contains(Id<IrFunction>{node.target});
}

/// The local of the current function whose address is the call's receiver.
Id<IrLocal> receivingLocal(const ReceiverSearch& search, Id<IrNode> call) {
  // Gives an empty id when the address has no single definition or comes from something other than
  // a LocalAddress, such as a field. The definition lists must be those of the calling function.
  Id<IrNode> address = onlyDefinition(search.state, irOperand(search.state.program, call, 0));
  bool isLocal = address && search.node(address).kind == IrNodeKind::LocalAddress;
  return isLocal ? irOperand(search.state.program, address, 0) : Id<IrLocal>{};
}

/// Makes every function with such calls the current one, and hands `visit` its blocks with calls.
template <typename Visit>
void forEachCallingBlock(ReceiverSearch& search, Visit visit) {
  IrProgram& program = search.state.program;
  for (Id<IrFunction> caller : program.functions.ids()) {
    bool isPrepared = false;
    for (Id<IrBlock> block : program.functions[caller].blocks) {
      std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
      auto isCall = [&](Id<IrNode> node) { return isCallOfThese(search, node); };
      if (std::ranges::none_of(nodes, isCall)) continue;
      // Built once for each caller, at its first block with such a call; callers without one cost
      // no list building.
      if (!std::exchange(isPrepared, true)) buildDefUseLists(search.state, caller);
      visit(nodes);
    }
  }
}

/// Makes the receiver a record, whose address the function takes itself where it needs that.
void changeFunction(ReceiverSearch& search, Id<IrFunction> id) {
  ReferenceState& state = search.state;
  IrProgram& program = state.program;
  buildDefUseLists(state, id);
  // Loads of the whole record become needless, as their readers can take the receiver directly.
  // They are gathered here and dropped when the blocks are rebuilt below.
  Set<Id<IrNode>> reads;
  for (Id<IrNode> use : search.usesOf(receiver)) {
    const IrNode& node = search.node(use);
    if (node.kind != IrNodeKind::Load) continue;
    reads.add(use);
    for (Id<IrNode> reader : search.usesOf(node.destination)) {
      std::span<const Id<IrLocal>> old = irOperands(program, reader);
      std::vector<Id<IrLocal>> operands(old.begin(), old.end());
      // Replaces each occurrence at once, so a reader listed twice finds nothing left to replace
      // the second time.
      std::ranges::replace(operands, node.destination, receiver);
      setIrOperands(program, reader, operands);
    }
  }
  IrFunction& function = program.functions[id];
  // Kept before the type of local 0 is overwritten, because the LocalAddress nodes below still
  // need it.
  Id<Type> addressType = function.locals[0].type;
  function.locals[0].type = state.context.types[addressType].first;
  function.hasReceiver = false;
  for (Id<IrBlock> block : function.blocks) {
    std::vector<Id<IrNode>> nodes;
    for (Id<IrNode> node : program.blocks[block].nodes) {
      if (reads.contains(node)) continue;
      if (search.node(node).kind == IrNodeKind::FieldAddress &&
          irOperand(program, node, 0) == receiver) {
        // Field accesses still need an address, so each gets a new local that holds the address of
        // the receiver, computed just ahead of it.
        Id<IrLocal> address = addIrLocal(program, id, addressType, {});
        nodes.push_back(
            newIrNode(program, IrNodeKind::LocalAddress, address, program.nodes[node].location));
        setIrOperands(program, nodes.back(), {&receiver, 1});
        setIrOperands(program, node, {&address, 1});
      }
      nodes.push_back(node);
    }
    program.blocks[block].nodes = std::move(nodes);
  }
}

/// Hands the call the record in place of its address.
void passRecord(ReceiverSearch& search, Id<IrNode> call, std::vector<Id<IrNode>>& nodes) {
  IrProgram& program = search.state.program;
  std::span<const Id<IrLocal>> old = irOperands(program, call);
  std::vector<Id<IrLocal>> operands(old.begin(), old.end());
  Id<IrLocal> address = operands[0];
  // A record in a local of the caller is passed directly, without a load. Otherwise the address
  // stays in use as the operand of a new Load.
  operands[0] = receivingLocal(search, call);
  if (!operands[0]) {
    const IrNode& node = search.node(call);
    // Already the type of the record and not of its address, since the functions are changed
    // before their calls.
    Id<Type> type = program.functions[{node.target}].locals[0].type;
    operands[0] = addIrLocal(program, search.state.currentFunction, type, {});
    // Goes into the list ahead of the call, which the caller of this function appends afterwards.
    nodes.push_back(newIrNode(program, IrNodeKind::Load, operands[0], node.location));
    setIrOperands(program, nodes.back(), {&address, 1});
  }
  setIrOperands(program, call, operands);
}

}  // namespace

void takeReceiversByValue(ReferenceState& state, const SideColumn<IrFunction, bool>& isCandidate) {
  ReceiverSearch search{state};
  findFunctions(search, isCandidate);
  if (search.functions.empty()) return;
  forEachCallingBlock(search, [&](const std::vector<Id<IrNode>>& nodes) {
    for (Id<IrNode> node : nodes) {
      if (!isCallOfThese(search, node)) continue;
      // A call with the record in a local saves taking its address, while another one needs an
      // extra load. Three of the first kind and two of the second give 1, and the function
      // changes; two of each give 0, and it stays as it is.
      search.functions[{search.node(node).target}] += receivingLocal(search, node) ? 1 : -1;
    }
  });
  // Collected apart, so that the map isn't altered while the loop runs over it.
  std::vector<Id<IrFunction>> refused;
  for (const auto& function : search.functions) {
    (function.value > 0) ? changeFunction(search, function.key) : refused.push_back(function.key);
  }
  // From here on, being in the map means that the function takes a record, so calls of refused
  // functions keep passing an address.
  for (Id<IrFunction> function : refused) search.functions.remove(function);
  forEachCallingBlock(search, [&](std::vector<Id<IrNode>>& nodes) {
    std::vector<Id<IrNode>> changed;
    for (Id<IrNode> node : nodes) {
      if (isCallOfThese(search, node)) passRecord(search, node, changed);
      changed.push_back(node);
    }
    // Replaced only after the loop, which still reads the old list.
    nodes = std::move(changed);
  });
}

}  // namespace rung
