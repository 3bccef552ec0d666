/*
 * Takes needless reference counting out of one function: retains that another reference covers are
 * dropped together with their releases, and others become moves. Both entry points call
 * openFunction first, which builds the use lists, block links and marks in the shared
 * ReferenceState and gathers the candidates. elideRetain then tries a candidate by marking its
 * aliases, following its holder and checking what changes in the range between. elideRetains runs
 * these trials from the strictest to the most lenient and then hands over to the passes for
 * containers, records and texts. Removed nodes keep their place in the blocks, marked in
 * nodeDeleted, until rebuildBlocks drops them, so code before that has to test the mark.
 */
#include "iropt/retain_elision.h"

#include <algorithm>

#include "iropt/borrowed_variables.h"
#include "iropt/exchanged_values.h"
#include "iropt/kept_objects.h"
#include "iropt/known_empty_locals.h"
#include "iropt/lent_elements.h"
#include "iropt/lent_records.h"
#include "iropt/lent_texts.h"
#include "iropt/map_lists.h"
#include "iropt/map_walks.h"
#include "iropt/new_entries.h"
#include "iropt/record_views.h"
#include "iropt/reference_queries.h"
#include "iropt/renewed_entries.h"
#include "iropt/renewed_texts.h"
#include "iropt/returned_records.h"
#include "iropt/shifted_elements.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Limits the repeated search at the end of elideRetains, which also stops after a round that
// changes nothing.
constexpr int maximumRounds = 4;
constexpr int maximumMapReads = 20;      // lists of keys or values that a function does without
constexpr int maximumMerges = 100;       // each moves the nodes of a block
constexpr size_t maximumTouches = 4000;  // nodes that use one reference

IrNode& nodeOf(ReferenceState& state, Id<IrNode> id) { return state.program.nodes[id]; }

/// Which block follows which, as far as the function reaches them.
void linkBlocks(ReferenceState& state) {
  // The function needs at least one block, since block 0 is taken as the entry below. Both entry
  // points return early for a function without blocks.
  size_t count = state.program.functions[state.currentFunction].blocks.size();
  for (auto* links : {&state.successors, &state.predecessors}) {
    links->resize(count);
    // The lists may still hold the links of the function that was opened before, and resize keeps
    // those.
    for (std::vector<int32_t>& list : *links) list.clear();
  }
  std::vector<bool> isReached(count);
  std::vector<int32_t> pending{0};
  isReached[0] = true;
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    const std::vector<Id<IrNode>>& nodes =
        irBlockNodes(state.program, state.currentFunction, block);
    if (nodes.empty()) continue;
    const IrNode& last = nodeOf(state, nodes.back());
    auto link = [&](int32_t next) {
      state.successors[size_t(block)].push_back(next);
      state.predecessors[size_t(next)].push_back(block);
      // The link is recorded before this test, so a block reached from two others lists both as
      // predecessors but is put on the pending list only once.
      if (isReached[size_t(next)]) return;
      isReached[size_t(next)] = true;
      pending.push_back(next);
    };
    if (last.kind == IrNodeKind::Jump || last.kind == IrNodeKind::Branch) link(last.thenBlock);
    // A branch whose two ways lead to the same block makes one link, not two.
    if (last.kind == IrNodeKind::Branch && last.elseBlock != last.thenBlock) link(last.elseBlock);
  }
}

/// A copy that is followed in its block by the release of its source takes the reference over.
void moveIntoCopy(ReferenceState& state, Id<IrNode> copy) {
  // The retain of the copy and the release of the source cancel out: +1 and -1 leave the count as
  // it was. Only the block of the copy is searched, and the first release still standing there is
  // the one that pairs with it.
  Id<IrLocal> target = nodeOf(state, copy).destination;
  Id<IrLocal> source = irOperand(state.program, copy, 0);
  // A lent source has no reference of its own that the copy could take over.
  if (state.localMarks[size_t(source.index)].isLent) return;
  bool isEscaped = state.localMarks[size_t(source.index)].isEscaped ||
                   state.localMarks[size_t(target.index)].isEscaped;
  Id<IrNode> release{};
  for (Id<IrNode> use : laterUsesInBlock(state, source, copy)) {
    if (nodeOf(state, use).kind == IrNodeKind::Release && !state.nodeDeleted[use]) {
      release = use;
      break;
    }
  }
  if (!release) return;
  const std::vector<Id<IrNode>>& nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[copy]);
  // The source may still be read between the two nodes, as the target now keeps the value alive. A
  // use of the target stops the move, because it may be a release that would end the value while
  // the source is still read. A new value in either local stops it too.
  for (int32_t i = state.nodePosition[copy] + 1; i < state.nodePosition[release]; i++) {
    Id<IrNode> id = nodes[size_t(i)];
    if (state.nodeDeleted[id]) continue;
    const IrNode& node = nodeOf(state, id);
    if (node.destination == source || node.destination == target) return;
    std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
    if (std::find(operands.begin(), operands.end(), target) != operands.end()) return;
    // Once the address of a local has been taken, a store or call can reach it without naming it,
    // so none may stand between the copy and the release.
    if (!isEscaped) continue;
    switch (node.kind) {
      case IrNodeKind::Store:
      case IrNodeKind::Call:
      case IrNodeKind::CallSlot:
      case IrNodeKind::CallForeign:
      case IrNodeKind::CallValue:
      case IrNodeKind::Builtin: return;
      default: break;
    }
  }
  nodeOf(state, copy).kind = IrNodeKind::Copy;
  state.nodeMarks[copy].isMove = true;
  state.nodeDeleted[release] = true;
}

/// Nothing behind the node reads the value that the local has there, nor what was borrowed from it.
bool isValueUnusedAfter(const ReferenceState& state, HolderFlow& flow, Id<IrNode> node,
                        Id<IrLocal> local) {
  // After the local itself, the search goes through the locals that got their value from it
  // without a count of their own, and on from those. For `b` borrowed from `a` and `c` borrowed
  // from `b`, a later read of `c` is enough to answer false.
  if (!isUnusedAfter(state, flow, node, local, true)) return false;
  std::vector<Id<IrLocal>> pending{local};
  Set<Id<IrLocal>> met;
  while (!pending.empty()) {
    Id<IrLocal> holder = pending.back();
    pending.pop_back();
    for (Id<IrNode> use : state.localUses[size_t(holder.index)]) {
      // Running out of steps counts as a use, so the caller then leaves the retain where it is.
      if (--flow.stepsLeft < 0) return false;
      const IrNode& reader = state.program.nodes[use];
      // Other copies of the local itself have taken its reference over.
      bool isBorrowed =
          holder != local || reader.kind != IrNodeKind::Copy || state.nodeMarks[use].isLoan;
      // Only a value that passes on through operand 0 is followed, and `met` lets each local in
      // once, so that loops of copies end.
      if (use == node || state.nodeDeleted[use] || !reader.destination || !isBorrowed ||
          irOperand(state.program, use, 0) != holder || !passesValueOn(state, reader) ||
          !met.add(reader.destination)) {
        continue;
      }
      if (!isUnusedAfter(state, flow, node, reader.destination, false)) return false;
      pending.push_back(reader.destination);
    }
  }
  return true;
}

/// Constants need no count, and the last use of a value of its own hands the reference on.
void convertCopyToMove(ReferenceState& state, HolderFlow& flow, Id<IrNode> copy) {
  // Unlike moveIntoCopy this needs no release in the same block, but the source must hold a fresh
  // reference that nothing behind the copy reads.
  Id<IrLocal> source = irOperand(state.program, copy, 0);
  const LocalMarks& marks = state.localMarks[size_t(source.index)];
  if (isParameter(state, source) || marks.isEscaped || marks.isLent) return;
  Id<IrNode> definition = findSoleDefinition(state, source);
  // The constant has to be the sole definition: a local that is set elsewhere too could hold a
  // counted value here.
  if (definition && nodeOf(state, definition).kind == IrNodeKind::Constant) {
    nodeOf(state, copy).kind = IrNodeKind::Copy;
    return;
  }
  if (!isFreshReferenceLocal(state, source) ||
      !hasPlainRelease(state, currentLocalType(state, source)) ||
      !isValueUnusedAfter(state, flow, copy, source)) {
    return;
  }
  nodeOf(state, copy).kind = IrNodeKind::Copy;
  state.nodeMarks[copy].isMove = true;
  // A release of the source may still stand on some way behind the copy. The mark makes
  // rebuildBlocks empty the source after the move, so that this release does not take back the
  // reference that was handed on.
  state.nodeMarks[copy].clearsSource = true;
}

/// Marks the locals that the candidate's reference can pass through, the nodes that touch them, and
/// the locals whose values are reached from there. Gives the first, or nothing when there are too
/// many.
std::vector<Id<IrLocal>> markAliases(ReferenceState& state, HolderFlow& flow, Id<IrLocal> first) {
  // Each call takes a new number, so marks of earlier candidates stop counting without being
  // cleared. openFunction starts the numbers again from 0 and resets the marks with them.
  int32_t mark = ++state.lastMark;
  size_t touches = 0;
  // The limit holds for both loops together, and the aliases are counted in each. One alias with
  // 1500 definitions and uses adds up to 3000, and with 2500 it passes 4000 in the second loop.
  auto touchesTooMuch = [&](size_t local) {
    size_t count = state.localDefinitions[local].size() + state.localUses[local].size();
    flow.stepsLeft -= int64_t(count);
    return (touches += count) > maximumTouches;
  };
  std::vector<Id<IrLocal>> aliases{first};
  state.localMarks[size_t(first.index)].aliasMark = mark;
  // The list grows while it is walked, so the loop goes by index and reads the size anew each
  // time.
  for (size_t i = 0; i < aliases.size(); i++) {
    auto local = size_t(aliases[i].index);
    if (touchesTooMuch(local)) return {};
    state.localMarks[local].derivedMark = mark;
    for (Id<IrNode> node : state.localDefinitions[local]) state.nodeMarks[node].aliasMark = mark;
    for (Id<IrNode> use : state.localUses[local]) {
      state.nodeMarks[use].aliasMark = mark;
      const IrNode& node = nodeOf(state, use);
      if (state.nodeDeleted[use] ||
          (node.kind != IrNodeKind::Copy && node.kind != IrNodeKind::Payload)) {
        continue;
      }
      LocalMarks& marks = state.localMarks[size_t(node.destination.index)];
      // The exchange sets the mark and tells whether it was there already, so a local enters the
      // list once even when copies go round in a circle.
      if (std::exchange(marks.aliasMark, mark) != mark) aliases.push_back(node.destination);
    }
  }
  // From the aliases the search goes on to values read out of them. Those get only derivedMark and
  // are not returned, so elideRetain does not mark them as lent.
  std::vector<Id<IrLocal>> pending = aliases;
  while (!pending.empty()) {
    Id<IrLocal> local = pending.back();
    pending.pop_back();
    if (touchesTooMuch(size_t(local.index))) return {};
    for (Id<IrNode> use : state.localUses[size_t(local.index)]) {
      const IrNode& node = nodeOf(state, use);
      if (!node.destination || irOperand(state.program, use, 0) != local ||
          !passesValueOn(state, node)) {
        continue;
      }
      LocalMarks& marks = state.localMarks[size_t(node.destination.index)];
      if (std::exchange(marks.derivedMark, mark) != mark) pending.push_back(node.destination);
    }
  }
  return aliases;
}

/// Something else keeps the value alive while the candidate's reference would.
bool isKeptAlive(const ReferenceState& state, Id<IrNode> candidate,
                 std::span<const Id<IrNode>> range) {
  // What has to hold depends on where the value comes from. The answers rest on the changes
  // collected for the same range, so collectChanges must run just before, as it does in
  // elideRetain.
  const IrNode& node = state.program.nodes[candidate];
  Id<Type> type = withoutNull(state.context, currentLocalType(state, node.destination));
  // A record carries its references in its fields, so a field of that type that gets another value
  // within the range could end what was lent.
  if (analysisTypeKind(state, type) == TypeKind::Struct && !areFieldsKept(state, type))
    return false;
  Id<IrLocal> source = irOperand(state.program, candidate, 0);
  if (node.kind == IrNodeKind::CopyRetain) return isValueStable(state, source);
  // A weak reference keeps nothing: nothing at all may be released.
  if (node.builtin == BuiltinOperation::WeakToReference) {
    return areNodesReleaseFree(state, range);
  }
  // A value read from a container lives as long as its element does: no element of that type may
  // be replaced in the range, and the local with the container must stay stable.
  return isLocationKept(state, elementLocation(currentLocalType(state, source))) &&
         isValueStable(state, source);
}

/// The type of the references that come from elsewhere, which the releases take. None when they
/// differ: a record lies in another way in memory than one that may be missing.
Id<Type> separateType(const ReferenceState& state, const HolderFlow& flow) {
  // The first entry comes from a merge, so the flow must have at least one. References match when
  // they differ only in whether they may be null, while other types, such as records, have to be
  // exactly the same.
  std::vector<Id<Type>> types;
  for (const auto& merge : flow.merges) types.push_back(currentLocalType(state, merge.value));
  for (Id<IrNode> end : flow.ends) {
    types.push_back(currentLocalType(state, irOperand(state.program, end, 0)));
  }
  Id<Type> whole = withoutNull(state.context, types[0]);
  bool isSame = std::ranges::all_of(types, [&](Id<Type> type) {
    return type == types[0] || (typeKindOf(state.context, whole) == TypeKind::Reference &&
                                withoutNull(state.context, type) == whole);
  });
  return isSame ? types[0] : Id<Type>{};
}

/// The releases stay for the references that come from elsewhere: those stand in a local of their
/// own, which is empty on the ways that come from the candidate.
void separateReleases(ReferenceState& state, const HolderFlow& flow, Id<IrNode> candidate,
                      Id<Type> type) {
  SourceLocation location = nodeOf(state, candidate).location;
  Id<IrLocal> kept = addIrLocal(state.program, state.currentFunction, type, Text());
  // The tables are indexed by local, so they grow by one row each along with the new local, before
  // anything below looks it up.
  state.localDefinitions.emplace_back();
  state.localUses.emplace_back();
  state.localMarks.emplace_back();
  auto insert = [&](IrNodeKind kind, std::initializer_list<Id<IrLocal>> operands, int32_t block,
                    int32_t position) {
    Id<IrNode> node = newReferenceNode(state, kind, kept, operands, location);
    state.localDefinitions[size_t(kept.index)].push_back(node);
    for (Id<IrLocal> operand : operands) state.localUses[size_t(operand.index)].push_back(node);
    insertNodeInBlock(state, block, position, node);
  };
  for (const auto& merge : flow.merges) {
    // The copy goes in front of the last node, the one that leaves the block: with 5 nodes it is
    // inserted at position 4, and the jump moves to 5.
    size_t size = irBlockNodes(state.program, state.currentFunction, merge.key).size();
    insert(IrNodeKind::Copy, {merge.value}, merge.key, int32_t(size) - 1);
  }
  // Emptied right behind the candidate, the new local holds nothing on the ways that come from
  // there, even if an earlier turn of a loop had left a reference in it. The release at the end
  // then finds nothing to take back.
  insert(IrNodeKind::Default, {}, state.nodeBlock[candidate], state.nodePosition[candidate] + 1);
  for (Id<IrNode> release : flow.ends) {
    setIrOperands(state.program, release, {&kept, 1});
    state.localUses[size_t(kept.index)].push_back(release);
  }
}

struct Search {
  ReferenceState& state;
  HolderFlow& flow;
  // Counts for the whole function, over all candidates and rounds, up to maximumMerges.
  int merges = 0;
};

/// Lets the candidate lend the value instead of making a reference. False when it has to stay.
bool elideRetain(Search& search, Id<IrNode> candidate, bool mayMerge = true) {
  ReferenceState& state = search.state;
  HolderFlow& flow = search.flow;
  // All tests come before the first change to a node, so a false result leaves the program as it
  // was and the candidate can be tried again later.
  if (flow.stepsLeft < 0) return false;
  Id<IrLocal> target = nodeOf(state, candidate).destination;
  std::vector<Id<IrLocal>> aliases = markAliases(state, flow, target);
  if (aliases.empty()) return false;
  bool isPlain = hasPlainRelease(state, currentLocalType(state, target));
  if (!followHolder(state, flow, candidate, isPlain)) return false;
  auto isRelease = [&](Id<IrNode> id) { return nodeOf(state, id).kind == IrNodeKind::Release; };
  Id<Type> separate;
  if (!flow.merges.empty()) {
    // With merges the releases have to stay for the other references and are only pointed at a new
    // local. That works for release nodes alone, so an end of another kind rules it out.
    if (!mayMerge || search.merges == maximumMerges ||
        !std::all_of(flow.ends.begin(), flow.ends.end(), isRelease)) {
      return false;
    }
    separate = separateType(state, flow);
    if (!separate) return false;
  }
  // isKeptAlive and isWalkedInPeace judge by what is collected here, so this has to come after
  // followHolder has found the range and before both of them.
  collectChanges(state, flow.range, ChangeView::References);
  if (!isKeptAlive(state, candidate, flow.range) || !isWalkedInPeace(state, aliases, flow.range)) {
    return false;
  }
  IrNode& node = nodeOf(state, candidate);
  // A retaining copy changes its kind, whereas the other candidates keep theirs and get 1 as their
  // integer. elideRetains tells by the kind or by isLoan which candidates are still open.
  if (node.kind == IrNodeKind::CopyRetain) {
    node.kind = IrNodeKind::Copy;
  } else {
    node.integer = 1;
  }
  state.nodeMarks[candidate].isLoan = true;
  if (flow.merges.empty()) {
    for (Id<IrNode> end : flow.ends) {
      if (isRelease(end)) {
        state.nodeDeleted[end] = true;
      } else {
        nodeOf(state, end).integer = 1;
      }
    }
  } else {
    search.merges++;
    separateReleases(state, flow, candidate, separate);
  }
  // None of these locals owns a reference any more, which is why moveIntoCopy and
  // convertCopyToMove turn away a lent source.
  for (Id<IrLocal> alias : aliases) state.localMarks[size_t(alias.index)].isLent = true;
  return true;
}

/// Writes what is left of the blocks.
void rebuildBlocks(ReferenceState& state) {
  IrProgram& program = state.program;
  // All blocks are looked through first, because the release of a moved source can stand in
  // another block than the move, before or behind it.
  std::vector<bool> isReleased(state.localUses.size());
  for (Id<IrBlock> block : program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : program.blocks[block].nodes) {
      if (program.nodes[id].kind == IrNodeKind::Release && !state.nodeDeleted[id]) {
        isReleased[size_t(irOperand(program, id, 0).index)] = true;
      }
    }
  }
  std::vector<Id<IrNode>> kept;
  for (Id<IrBlock> block : program.functions[state.currentFunction].blocks) {
    std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
    kept.clear();
    for (Id<IrNode> id : nodes) {
      if (state.nodeDeleted[id]) continue;
      kept.push_back(id);
      if (!state.nodeMarks[id].clearsSource) continue;
      Id<IrLocal> source = irOperand(program, id, 0);
      // Without a release left, nobody would notice the old value in the source, and the extra
      // node is saved.
      if (isReleased[size_t(source.index)]) {
        kept.push_back(
            newReferenceNode(state, IrNodeKind::Default, source, {}, program.nodes[id].location));
      }
    }
    nodes.assign(kept.begin(), kept.end());
  }
}

}  // namespace

namespace {

/// Nodes whose references may be needless.
struct Candidates {
  std::vector<Id<IrNode>> copies;
  std::vector<Id<IrNode>> loans;
};

/// Makes the function the current one, with all that the search needs to know about it.
Candidates openFunction(ReferenceState& state, HolderFlow& flow, Id<IrFunction> function) {
  const IrFunction& row = state.program.functions[function];
  buildDefUseLists(state, function);
  placeNodes(state, function);
  linkBlocks(state);
  // New rows for every local also clear isEscaped and isLent, so nothing learned in an earlier
  // opening carries over.
  state.localMarks.assign(row.locals.size(), {});
  flow.blocks.assign(row.blocks.size(), {});
  flow.reachMarks.assign(row.blocks.size(), 0);
  state.lastMark = 0;
  Candidates candidates;
  int64_t size = 0;
  for (Id<IrBlock> block : row.blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& node = nodeOf(state, id);
      size++;
      state.nodeMarks[id].aliasMark = 0;
      // An address used for more than reading lets the local change unseen, which the moves have
      // to respect.
      if (node.kind == IrNodeKind::LocalAddress && !isReadOnlyUseLocal(state, node.destination)) {
        state.localMarks[size_t(irOperand(state.program, id, 0).index)].isEscaped = true;
      }
      if (!node.destination ||
          !isReferenceOrRecordType(state.context, currentLocalType(state, node.destination))) {
        continue;
      }
      if (node.kind == IrNodeKind::CopyRetain) candidates.copies.push_back(id);
      if (canLendResult(node)) candidates.loans.push_back(id);
    }
  }
  // Very long functions are searched only in part, so that the time grows with their length.
  flow.stepsLeft = 100'000 + 50 * size;
  return candidates;
}

}  // namespace

// Changes no node of the program and only sets isPaired. Candidates whose holder cannot be
// followed, or whose value merges with others, go to markGroupReleases instead.
void markPairedReleases(ReferenceState& state, HolderFlow& flow, Id<IrFunction> function) {
  if (state.program.functions[function].blocks.empty()) return;
  Candidates candidates = openFunction(state, flow, function);
  for (const std::vector<Id<IrNode>>* nodes : {&candidates.copies, &candidates.loans}) {
    for (Id<IrNode> candidate : *nodes) {
      if (flow.stepsLeft < 0) return;
      Id<IrLocal> target = nodeOf(state, candidate).destination;
      if (markAliases(state, flow, target).empty() ||
          !followHolder(state, flow, candidate, false) || !flow.merges.empty()) {
        markGroupReleases(state, flow, candidate);
        continue;
      }
      for (Id<IrNode> end : flow.ends) {
        state.nodeMarks[end].isPaired = nodeOf(state, end).kind == IrNodeKind::Release;
      }
    }
  }
}

void elideRetains(ReferenceState& state, HolderFlow& flow, Id<IrFunction> function) {
  if (state.program.functions[function].blocks.empty()) return;
  Candidates candidates = openFunction(state, flow, function);
  // Each success changes the function, so lists and candidates are built anew before the next try.
  for (int i = 0; i < maximumMapReads && readMapsInPlace(state, flow); i++) {
    candidates = openFunction(state, flow, function);
  }
  auto& [copies, loans] = candidates;
  Search search{state, flow};
  // Sets the returnsRecord marks that storeReturnedRecords reads further down. It gives back the
  // steps it used, so the searches below start with the full number.
  findReturnedRecords(state, flow);
  // Before references are handed on: a loop that keeps the best of its elements then makes one when
  // it finds a better one, and not for each element.
  for (Id<IrNode> copy : copies) elideRetain(search, copy, false);
  for (Id<IrNode> loan : loans) elideRetain(search, loan, false);
  // Kind CopyRetain means that nothing has been found for the copy yet. The loops below test it
  // again, since each of them may have settled some of the copies.
  for (Id<IrNode> copy : copies) {
    if (nodeOf(state, copy).kind == IrNodeKind::CopyRetain) borrowVariable(state, flow, copy);
  }
  for (Id<IrNode> loan : loans) {
    if (!state.nodeMarks[loan].isLoan) borrowVariable(state, flow, loan);
  }
  // Merges are allowed from here on: they cost an extra local and keep the releases, so the ways
  // without them went first.
  for (Id<IrNode> copy : copies) {
    if (nodeOf(state, copy).kind == IrNodeKind::CopyRetain) elideRetain(search, copy);
  }
  // The pair within one block is tried before the search through the whole function.
  for (Id<IrNode> copy : copies) {
    if (nodeOf(state, copy).kind == IrNodeKind::CopyRetain) moveIntoCopy(state, copy);
  }
  for (Id<IrNode> copy : copies) {
    if (nodeOf(state, copy).kind == IrNodeKind::CopyRetain) convertCopyToMove(state, flow, copy);
  }
  // A retain that went away or became a move can remove what stood in the way of another, so the
  // rest are tried again. The call stands to the right of `|=` and therefore runs for every open
  // candidate, even after one has succeeded. Loans get their first try with merges here.
  for (int round = 0, hasChanged = true; hasChanged && round < maximumRounds; round++) {
    hasChanged = false;
    for (Id<IrNode> copy : copies) {
      if (nodeOf(state, copy).kind == IrNodeKind::CopyRetain)
        hasChanged |= elideRetain(search, copy);
    }
    for (Id<IrNode> loan : loans) {
      if (!state.nodeMarks[loan].isLoan) hasChanged |= elideRetain(search, loan);
    }
  }
  storeReturnedRecords(state);
  moveExchangedValues(state);
  moveShiftedElements(state);
  lendRecordsToMaps(state, copies);
  removeReleasesOfNothing(state);
  handObjectsToContainers(state, copies);
  renewTexts(state);
  renewEntries(state);
  moveElements(state);
  addNewEntries(state, flow);
  lendElementsToArrays(state, flow);
  walkMapsByPosition(state, flow);
  // The passes above rely on deleted nodes being only marked. From here on the blocks hold just
  // the nodes that are left, together with those that empty moved sources.
  rebuildBlocks(state);
  makeRecordViews(state, flow);
  lendTexts(state, flow);
}

}  // namespace rung
