/*
 * Replaces operations that make a part of a text, or its list of bytes, by ones that point into
 * the text itself when the result is only read. findTextReaders goes through the whole program and
 * leaves in state.textReaders the parameters that such a result may be handed to; lendTexts relies
 * on them. For the current function, TextUses follows a result through its copies, and a live
 * range gives the nodes during which the text has to stay the same. TextLender rewrites the makers
 * at once but notes removals in `changes`, which are carried out together at the end.
 */
#include "iropt/lent_texts.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/node_changes.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Operations that read nothing behind the end of their first operand, a text or a list of bytes,
/// and keep nothing of it.
bool readsInside(BuiltinOperation operation) {
  // An operation that is not named here counts as one that may keep the list or read behind its
  // end, so a new one is refused until it is added.
  switch (operation) {
    case BuiltinOperation::StringLength:
    case BuiltinOperation::StringAt:
    case BuiltinOperation::StringDecode:
    case BuiltinOperation::StringBytes:
    case BuiltinOperation::StringSize:
    case BuiltinOperation::StringByte:
    case BuiltinOperation::StringEndsWith:
    case BuiltinOperation::StringParseInt:
    case BuiltinOperation::StringParseFloat:
    case BuiltinOperation::ListLength: return true;
    default: return false;
  }
}

/// What happens to a text or a list of bytes in the current function.
struct TextUses {
  const ReferenceState& state;
  // Also the worklist of follow(), which appends to it while going through it.
  std::vector<Id<IrLocal>> names{};       // locals that hold it
  // Not judged here: whoever calls follow() has to check that these parameters are only read.
  std::vector<ParameterPlace> readers{};  // parameters that get it
  std::vector<Id<IrNode>> copies{};
  std::vector<Id<IrNode>> compares{};
  // Turns false at the first use that is no copy, count or compare.
  bool isOnlyCompared = true;
  std::vector<Id<IrNode>> counts{};  // add or take a reference

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  const std::vector<Id<IrNode>>& usesOf(Id<IrLocal> local) const {
    return state.localUses[size_t(local.index)];
  }
  // A name that is known already is not added again, so copies that go in a circle come to an end.
  void meet(Id<IrLocal> name) {
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
  }
  /// The node that reads right behind the one that gives the address; none when more happens there.
  Id<IrNode> readBehind(Id<IrNode> addressed) const {
    // With the load directly behind the address in the same block, nothing can run between taking
    // the address and reading through it.
    const std::vector<Id<IrNode>>& uses = usesOf(node(addressed).destination);
    bool fits = uses.size() == 1 && node(uses[0]).kind == IrNodeKind::Load &&
                state.nodeBlock[uses[0]] == state.nodeBlock[addressed] &&
                state.nodePosition[uses[0]] == state.nodePosition[addressed] + 1;
    return fits ? uses[0] : Id<IrNode>{};
  }
  // Files a use in the list that lend() needs later and tells whether it may stay. A copy passes,
  // but its destination becomes another name whose uses have to pass too.
  bool onlyReads(Id<IrNode> use, Id<IrLocal> name) {
    switch (node(use).kind) {
      case IrNodeKind::Copy:
      case IrNodeKind::CopyRetain:
        copies.push_back(use);
        meet(node(use).destination);
        return true;
      case IrNodeKind::Retain:
      case IrNodeKind::Release: counts.push_back(use); return true;
      case IrNodeKind::Compare:
        compares.push_back(use);
        // Another compare is filed as well but makes follow() fail, so after a success `compares`
        // holds tests for equality and inequality only.
        return node(use).operation == IrOperator::Equal ||
               node(use).operation == IrOperator::NotEqual;
      default: isOnlyCompared = false; return onlyLooks(use, name);
    }
  }
  /// The same for other nodes than copies, counts of references and compares.
  bool onlyLooks(Id<IrNode> use, Id<IrLocal> name) {
    std::span<const Id<IrLocal>> operands = irOperands(state.program, use);
    switch (node(use).kind) {
      case IrNodeKind::Builtin:
        // readsInside() speaks for the first operand only, so an operation that gets the list
        // twice is refused.
        return readsInside(node(use).builtin) && std::ranges::count(operands, name) == 1;
      case IrNodeKind::ElementAddress: return bool(readBehind(use));
      case IrNodeKind::LocalAddress: {
        Id<IrNode> read = readBehind(use);
        // What is loaded is the same list under another name.
        if (read) meet(node(read).destination);
        return bool(read);
      }
      case IrNodeKind::Call:
        // A call passes for now. `f(a, a)` gives two places, parameter 0 and parameter 1, and both
        // have to turn out to be readers.
        for (size_t i = 0; i < operands.size(); i++) {
          if (operands[i] == name) readers.push_back({{node(use).target}, {int32_t(i)}});
        }
        return true;
      default: return false;
    }
  }
  /// Finds all that becomes of the list in the local. False when something else than reads may.
  bool follow(Id<IrLocal> first) {
    constexpr size_t maximumNames = 30;
    names = {first};
    // Goes by index because onlyReads() may append names and move the storage of the vector.
    // Thirty names pass; with the 31st the search gives up.
    for (size_t i = 0; i < names.size(); i++) {
      Id<IrLocal> name = names[i];
      if (names.size() > maximumNames || !std::ranges::all_of(usesOf(name), [&](Id<IrNode> use) {
            return onlyReads(use, name);
          })) {
        return false;
      }
    }
    return true;
  }
};

/// Gives the same where it stands.
BuiltinOperation lendingOperation(BuiltinOperation maker) {
  switch (maker) {
    case BuiltinOperation::StringBytes: return BuiltinOperation::StringLendBytes;
    case BuiltinOperation::StringSlice: return BuiltinOperation::StringLendPart;
    case BuiltinOperation::StringNextPart: return BuiltinOperation::StringLendNextPart;
    default: failCheck("nothing that can be lent");
  }
}

/// What can lie where a text has it.
struct LentText {
  Id<IrNode> maker{};  // `text.slice(1, 4)` or `text.bytes()`
  Id<IrNode> slice{};  // that makes the text of which the bytes are taken, for nothing else
  // The operand of the maker at first, and that of the slice once findSlice() has joined the two.
  Id<IrLocal> text{};
  std::vector<Id<IrNode>> counts{};  // of references, which are not needed then
};

/// The node before, when it takes a part of a text of which nobody needs more than these bytes.
void findSlice(const ReferenceState& state, LentText& lent) {
  // Looks at the direct neighbours only. `text.slice(1, 4).bytes()` has to stand as the slice into
  // a temporary text, the bytes of it and its release, in this order.
  const std::vector<Id<IrNode>>& nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[lent.maker]);
  auto position = size_t(state.nodePosition[lent.maker]);
  if (position == 0 || position + 1 == nodes.size()) return;
  Id<IrNode> slice = nodes[position - 1];
  Id<IrNode> release = nodes[position + 1];
  const IrNode& node = state.program.nodes[slice];
  // The two uses of the temporary text are the maker and the release behind it, so nobody misses
  // the text when it is no longer made.
  if (node.kind != IrNodeKind::Builtin || node.builtin != BuiltinOperation::StringSlice ||
      node.destination != lent.text ||
      state.localDefinitions[size_t(lent.text.index)].size() != 1 ||
      state.localUses[size_t(lent.text.index)].size() != 2 ||
      state.program.nodes[release].kind != IrNodeKind::Release ||
      irOperand(state.program, release, 0) != lent.text) {
    return;
  }
  // From here on the original text is the one that must not change. The release goes away together
  // with the temporary text.
  lent.slice = slice;
  lent.text = irOperand(state.program, slice, 0);
  lent.counts.push_back(release);
}

// Checks and rewrites one maker after the other. The blocks keep their nodes until `changes` is
// applied, so the positions in the state stay right in between.
struct TextLender {
  ReferenceState& state;
  HolderFlow& flow;
  NodeChanges changes{};

  /// Whether the function keeps the text in a variable, which it changes at other times only: first
  /// it puts the text together, then it looks at parts of it.
  bool isKeptInVariable(Id<IrLocal> text, const std::vector<Id<IrNode>>& range) const {
    if (!isFreshReferenceLocal(state, text) || state.writtenLocals.contains(text) ||
        state.givenUpLocals.contains(text)) {
      return false;
    }
    // Recognises locals with the address of the text, through which an operation could change it
    // in place.
    auto isAddress = [&](Id<IrLocal> local) {
      Id<IrNode> definition = findSoleDefinition(state, local);
      return definition && state.program.nodes[definition].kind == IrNodeKind::LocalAddress &&
             irOperand(state.program, definition, 0) == text;
    };
    auto isOperation = [&](Id<IrNode> id) {
      return state.program.nodes[id].kind == IrNodeKind::Builtin;
    };
    // The address may go to builtin operations only, and none that takes it may run within the
    // range. Outside of the range they can still add to the text.
    return std::ranges::all_of(state.localUses[size_t(text.index)],
                               [&](Id<IrNode> use) {
                                 const IrNode& node = state.program.nodes[use];
                                 return node.kind != IrNodeKind::LocalAddress ||
                                        std::ranges::all_of(
                                            state.localUses[size_t(node.destination.index)],
                                            isOperation);
                               }) &&
           std::ranges::none_of(range, [&](Id<IrNode> id) {
             return isOperation(id) &&
                    std::ranges::any_of(irOperands(state.program, id), isAddress);
           });
  }
  /// Whether the text stays as it is until the last byte has been read, and the list in the frame
  /// is free by the time when the node runs again.
  bool staysMeanwhile(const LentText& lent, const std::vector<Id<IrLocal>>& names) {
    // A release reads no bytes, and lend() removes it, so it must not stretch the range.
    LiveRange range{.locals = names, .ignoresReleases = true};
    // A maker within its own range would run again while an earlier result is still needed, as
    // when a loop keeps the part of the last round to compare it in this one.
    if (!findLiveRange(state, flow, range) || range.readsZero ||
        std::ranges::find(range.nodes, lent.maker) != range.nodes.end()) {
      return false;
    }
    // The questions below, and isOnlyCompared() later in lend(), are answered from the changes
    // collected here, so this has to come first.
    collectChanges(state, range.nodes);
    return isValueStable(state, lent.text) || isKeptInVariable(lent.text, range.nodes);
  }
  bool isConstant(Id<IrLocal> local) const {
    Id<IrNode> definition = findSoleDefinition(state, local);
    return definition && state.program.nodes[definition].kind == IrNodeKind::Constant;
  }
  /// Whether the part is compared with texts of the program only, while its limits are known still.
  bool isOnlyCompared(const TextUses& uses, Id<IrNode> slice) const {
    auto areKnown = [&](Id<IrNode> compare) {
      std::span<const Id<IrLocal>> operands = irOperands(state.program, compare);
      // Exactly one side has to be a constant: comparePart() takes that one as the text to compare
      // with, and the other is the part.
      return isConstant(operands[0]) != isConstant(operands[1]);
    };
    // The text and the limits are now read at the compare instead of at the slice, so none of them
    // may be written in between.
    return uses.isOnlyCompared && std::ranges::all_of(uses.compares, areKnown) &&
           std::ranges::none_of(irOperands(state.program, slice), [&](Id<IrLocal> local) {
             return state.writtenLocals.contains(local);
           });
  }
  /// Compares the part where it stands.
  void comparePart(Id<IrNode> compare, Id<IrNode> slice) {
    IrProgram& program = state.program;
    std::vector<Id<IrLocal>> operands(irOperands(program, slice).begin(),
                                      irOperands(program, slice).end());
    // For `text.slice(1, 4) == "abc"` the operands become those of the slice followed by "abc".
    operands.push_back(
        irOperand(program, compare, isConstant(irOperand(program, compare, 0)) ? 0 : 1));
    IrNode& node = program.nodes[compare];
    IrNode test{.kind = IrNodeKind::Builtin,
                .builtin = BuiltinOperation::StringPartEquals,
                .destination = node.destination,
                .type = boolType,
                .location = node.location};
    if (node.operation == IrOperator::Equal) {
      node = test;
      return setIrOperands(program, compare, operands);
    }
    // For an inequality the test writes to a new local, and the old compare becomes its negation,
    // with the destination it had before.
    test.destination = addIrLocal(program, state.currentFunction, boolType, {});
    insertNode(program, changes, compare, test, operands);
    node = {.kind = IrNodeKind::Unary,
            .operation = IrOperator::Not,
            .destination = node.destination,
            .type = boolType,
            .location = node.location};
    setIrOperands(program, compare, std::vector{test.destination});
  }
  // Tries one maker. A return before the rewriting leaves the program as it was, though the search
  // for the live range may have used up steps of the flow.
  void lend(Id<IrNode> maker) {
    IrNode& node = state.program.nodes[maker];
    // The slice may already have been taken over by the bytes made from it. And a destination that
    // something else writes too could hold another list, whose references still count.
    if (changes.removed.contains(maker) || findSoleDefinition(state, node.destination) != maker) {
      return;
    }
    TextUses uses{state};
    // The same goes for all other names: with a single definition each, they hold nothing but this
    // result.
    bool isAlone =
        uses.follow(node.destination) && std::ranges::all_of(uses.names, [&](Id<IrLocal> name) {
          return bool(findSoleDefinition(state, name));
        });
    if (!isAlone) return;
    bool areReaders = std::ranges::all_of(uses.readers, [&](const ParameterPlace& place) {
      return state.textReaders.contains(place);
    });
    if (!areReaders) return;
    LentText lent{.maker = maker,
                  .text = irOperand(state.program, maker, 0),
                  .counts = std::move(uses.counts)};
    bool takesBytes = node.builtin == BuiltinOperation::StringBytes;
    if (takesBytes) findSlice(state, lent);
    if (!staysMeanwhile(lent, uses.names)) return;
    if (node.builtin == BuiltinOperation::StringSlice && isOnlyCompared(uses, maker)) {
      for (Id<IrNode> compare : uses.compares) comparePart(compare, maker);
      // The compares no longer name the part, so its copies, its counts and the slice itself have
      // no use left.
      for (Id<IrNode> id : uses.copies) changes.removed.add(id);
      for (Id<IrNode> id : lent.counts) changes.removed.add(id);
      changes.removed.add(maker);
      return;
    }
    node.builtin = lendingOperation(node.builtin);
    node.integer = 1;
    if (lent.slice) {
      // The maker takes over the text and the limits, so `text.slice(1, 4).bytes()` becomes one
      // operation on `text`.
      std::span<const Id<IrLocal>> operands = irOperands(state.program, lent.slice);
      setIrOperands(state.program, maker, std::vector(operands.begin(), operands.end()));
      changes.removed.add(lent.slice);
    }
    // The copies stop taking references, and the retains and releases go. One without the other
    // would leave the counts unbalanced.
    for (Id<IrNode> copy : uses.copies) state.program.nodes[copy].kind = IrNodeKind::Copy;
    for (Id<IrNode> count : lent.counts) changes.removed.add(count);
  }
};

}  // namespace

// Starts with all parameters that their own function only reads or hands on, and strikes out those
// handed to a place that is not in the map. Starting full lets functions stay that hand a list
// round among themselves.
void findTextReaders(ReferenceState& state) {
  const IrProgram& program = state.program;
  Map<ParameterPlace, std::vector<ParameterPlace>> handedOn;
  for (Id<IrFunction> id : program.functions.ids()) {
    const IrFunction& function = program.functions[id];
    // These functions get no entry, so a list that is handed to them is not lent.
    if (function.blocks.empty() || function.maySuspend) continue;
    bool isOpen = false;
    for (int32_t i = 0; i < function.parameterCount; i++) {
      Id<Type> type = function.locals[size_t(i)].type;
      const Type& row = state.context.types[type];
      bool isByteList = row.kind == TypeKind::List && row.first == builtinType(TypeKind::U8);
      bool isOwned = !function.ownedParameters.empty() && function.ownedParameters[size_t(i)];
      if (isOwned || (type != stringType && !isByteList)) continue;
      // The lists of uses in the state belong to one function at a time. They are built at its
      // first parameter that needs them, and once only.
      if (!std::exchange(isOpen, true)) {
        buildDefUseLists(state, id);
        placeNodes(state, id);
      }
      TextUses uses{state};
      if (uses.follow({i})) handedOn.add({id, {i}}, std::move(uses.readers));
    }
  }
  // Who hands a list on to others only reads it when these do.
  for (bool hasChanged = true; hasChanged;) {
    // If f hands its list to g, and g to h, which has no entry, the first round strikes out g, the
    // second f, and the third finds nothing and ends. Removing waits until the map has been gone
    // through.
    std::vector<ParameterPlace> others;
    for (const auto& entry : handedOn) {
      bool isRead = std::ranges::all_of(
          entry.value, [&](const ParameterPlace& place) { return handedOn.contains(place); });
      if (!isRead) others.push_back(entry.key);
    }
    hasChanged = !others.empty();
    for (const ParameterPlace& place : others) handedOn.remove(place);
  }
  for (const auto& entry : handedOn) state.textReaders.add(entry.key);
}

void lendTexts(ReferenceState& state, HolderFlow& flow) {
  const IrProgram& program = state.program;
  std::vector<Id<IrNode>> bytes;
  std::vector<Id<IrNode>> parts;
  for (Id<IrBlock> block : program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : program.blocks[block].nodes) {
      const IrNode& node = program.nodes[id];
      if (node.kind != IrNodeKind::Builtin) continue;
      if (node.builtin == BuiltinOperation::StringBytes) bytes.push_back(id);
      if (node.builtin == BuiltinOperation::StringSlice ||
          node.builtin == BuiltinOperation::StringNextPart) {
        parts.push_back(id);
      }
    }
  }
  if (bytes.empty() && parts.empty()) return;
  buildDefUseLists(state, state.currentFunction);
  placeNodes(state, state.currentFunction);
  TextLender lender{state, flow};
  // Bytes go first: they may take over the slice before them, which the second loop then skips.
  for (Id<IrNode> id : bytes) lender.lend(id);
  for (Id<IrNode> id : parts) lender.lend(id);
  changeNodes(state.program, state.currentFunction, lender.changes);
}

}  // namespace rung
