#include "iropt/appended_results.h"

#include <algorithm>
#include <utility>

#include "iropt/appending_forms.h"
#include "iropt/node_changes.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Something that is appended to a text: a text, a number or a character.
struct Piece {
  Id<IrLocal> value{};
  Id<IrNode> append{};  // that does it now; none for the parts of a sum
};

/// What a block appends to one text, without doing anything else with the text meanwhile.
struct PieceChain {
  Id<IrLocal> variable{};  // none: `place` has the address
  Id<IrLocal> place{};
  int32_t start = -1;  // before it the text is something else
  std::vector<Piece> pieces;
  Id<IrNode> sum{};  // that the pieces are the parts of

  Id<IrNode> userOf(const Piece& piece) const { return piece.append ? piece.append : sum; }
};

/// Whether the node makes a text of a number or a character, which can be appended as it is.
bool isShownDirectly(const TextSearch& search, Id<IrNode> id) {
  if (search.isOperation(id, BuiltinOperation::StringFromChar)) return true;
  if (!search.isOperation(id, BuiltinOperation::ToText)) return false;
  Id<Type> type = currentLocalType(search.state, search.operand(id, 0));
  return isIntegerType(search.state.context, type) || type == charType;
}

/// Changes the calls in one function.
struct CallWriter {
  TextSearch& search;
  Id<IrFunction> function{};
  NodeChanges changes{};

  void add(Id<IrNode> before, const IrNode& node, const std::vector<Id<IrLocal>>& operands) {
    insertNode(search.state.program, changes, before, node, operands);
  }
  Id<IrLocal> addressOf(const PieceChain& chain, Id<IrNode> before) {
    if (!chain.variable) return chain.place;
    Id<IrLocal> address = addIrLocal(search.state.program, function, placeType(search), {});
    add(before, {.kind = IrNodeKind::LocalAddress, .destination = address}, {chain.variable});
    return address;
  }
  /// The number or character when the piece is only made to show it.
  Id<IrLocal> shownValue(const PieceChain& chain, const Piece& piece, Id<IrNode> before) {
    Id<IrNode> text = search.definitionOf(piece.value);
    if (!text || !isShownDirectly(search, text) || !search.isBefore(text, before)) {
      return piece.value;
    }
    Id<IrLocal> shown = search.operand(text, 0);
    Id<IrNode> release = findOnlyRelease(search, piece.value, chain.userOf(piece));
    if (!release || !isKnownBefore(search, shown, text, before)) return piece.value;
    changes.removed.add(text);
    changes.removed.add(release);
    return shown;
  }
  void append(const PieceChain& chain, const Piece& piece, Id<IrNode> before) {
    Id<IrLocal> value = shownValue(chain, piece, before);
    bool isText = irLocalType(search.state.program, function, value) == stringType;
    add(before,
        {.kind = IrNodeKind::Builtin,
         .builtin = isText ? BuiltinOperation::StringAppend : BuiltinOperation::StringAppendInt},
        {addressOf(chain, before), value});
    if (piece.append) changes.removed.add(piece.append);
  }
};

/// The call that makes the piece, when its second form can append it right away.
Id<IrNode> findCall(const TextSearch& search, const PieceChain& chain, const Piece& piece) {
  Id<IrNode> user = chain.userOf(piece);
  Id<IrNode> call = search.definitionOf(piece.value);
  bool fits = call && search.node(call).kind == IrNodeKind::Call &&
              search.forms.contains(Id<IrFunction>{search.node(call).target}) &&
              search.isBefore(call, user) && search.state.nodePosition[call] > chain.start &&
              findOnlyRelease(search, piece.value, user);
  return fits ? call : Id<IrNode>{};
}

void callForm(CallWriter& writer, const PieceChain& chain, const Piece& piece, Id<IrNode> call) {
  const TextSearch& search = writer.search;
  std::span<const Id<IrLocal>> old = irOperands(search.state.program, call);
  std::vector<Id<IrLocal>> operands(old.begin(), old.end());
  operands.push_back(writer.addressOf(chain, call));
  IrNode node = search.node(call);
  node.target = search.forms.find(Id<IrFunction>{node.target})->function.index;
  node.destination = {};
  node.type = nothingType;
  writer.add(call, node, operands);
  writer.changes.removed.add(call);
  writer.changes.removed.add(findOnlyRelease(search, piece.value, chain.userOf(piece)));
  if (piece.append) writer.changes.removed.add(piece.append);
}

/// Lets the calls that make pieces append them. What stands before them in the text is appended
/// before. Returns how many pieces are done.
size_t appendCalls(CallWriter& writer, PieceChain& chain) {
  const TextSearch& search = writer.search;
  size_t done = 0;
  Id<IrNode> last;
  for (size_t i = 0; i < chain.pieces.size(); i++) {
    Id<IrNode> call = findCall(search, chain, chain.pieces[i]);
    if (!call || (last && !search.isBefore(last, call))) continue;
    auto between = std::span(chain.pieces).subspan(done, i - done);
    bool areKnown = std::ranges::all_of(between, [&](const Piece& piece) {
      Id<IrNode> user = chain.userOf(piece);
      return search.isBefore(user, call) || isKnownBefore(search, piece.value, call, user);
    });
    if (!areKnown && chain.sum) break;  // the rest is joined where the sum was made
    if (!areKnown) {                    // those stay where they are
      done = i + 1;
      last = chain.userOf(chain.pieces[i]);
      continue;
    }
    if (chain.sum && !chain.variable && !chain.place) {
      IrProgram& program = search.state.program;
      chain.variable = addIrLocal(program, writer.function, stringType, {});
      writer.add(call,
                 {.kind = IrNodeKind::Builtin,
                  .builtin = BuiltinOperation::StringNew,
                  .destination = chain.variable,
                  .type = stringType},
                 {});
    }
    for (const Piece& piece : between) {
      if (!piece.append || !search.isBefore(piece.append, call)) writer.append(chain, piece, call);
    }
    callForm(writer, chain, chain.pieces[i], call);
    done = i + 1;
    last = call;
  }
  return done;
}

/// Appends the other parts where the sum was made.
void appendRest(CallWriter& writer, const PieceChain& chain, size_t done) {
  for (size_t i = done; i < chain.pieces.size(); i++) {
    writer.append(chain, chain.pieces[i], chain.sum);
  }
  writer.changes.removed.add(chain.sum);
}

/// Whether nobody has the text any more when the function ends.
bool endsHere(const TextSearch& search, Id<IrLocal> text, int maximumCopies = 2) {
  constexpr size_t maximumUses = 100;
  const std::vector<Id<IrNode>>& uses = search.usesOf(text);
  return uses.size() <= maximumUses && std::ranges::all_of(uses, [&](Id<IrNode> use) {
           const IrNode& node = search.node(use);
           switch (node.kind) {
             case IrNodeKind::Release:
             case IrNodeKind::Compare: return true;
             case IrNodeKind::Copy:
               return maximumCopies > 0 && endsHere(search, node.destination, maximumCopies - 1);
             case IrNodeKind::LocalAddress: return isOnlyChangedAt(search, node.destination);
             case IrNodeKind::Builtin: {
               if (search.isSum(use) || search.isAppend(use)) return true;
               const OperationFacts& facts = operationFacts(node.builtin);
               return facts.takes == 0 && facts.changes == OperationChange::Nothing &&
                      !facts.keepsCounts &&
                      (!node.destination ||
                       !isRefCountedType(search.state.context,
                                         currentLocalType(search.state, node.destination)));
             }
             default: return false;
           }
         });
}

/// What the calls among the parts of a sum make grows in a variable. Texts that others may keep
/// give back the room in which they grew.
void rewriteSum(CallWriter& writer, Id<IrNode> sum) {
  IrProgram& program = writer.search.state.program;
  PieceChain chain{.sum = sum};
  for (Id<IrLocal> part : irOperands(program, sum)) chain.pieces.push_back({part});
  size_t done = appendCalls(writer, chain);
  if (done == 0) return;
  appendRest(writer, chain, done);
  Id<IrLocal> result = program.nodes[sum].destination;
  if (endsHere(writer.search, result)) {
    writer.add(sum, {.kind = IrNodeKind::Copy, .destination = result}, {chain.variable});
  } else {
    writer.add(sum,
               {.kind = IrNodeKind::Builtin,
                .builtin = BuiltinOperation::StringFit,
                .destination = result,
                .type = stringType},
               {chain.variable});
  }
  writer.add(sum, {.kind = IrNodeKind::Default, .destination = chain.variable}, {});
}

/// Whether the node makes a text of others, of a number or of a character.
bool putsTogether(const TextSearch& search, Id<IrNode> id) {
  return id && (search.isSum(id) || isShownDirectly(search, id));
}

/// Appends the parts of a text that is only made to be appended. Nothing may happen to the target
/// between `behind` and the append.
bool appendParts(CallWriter& writer, const PieceChain& target, const Piece& piece,
                 Id<IrNode> behind) {
  const TextSearch& search = writer.search;
  Id<IrNode> sum = search.definitionOf(piece.value);
  if (!putsTogether(search, sum) || !search.isBefore(sum, piece.append) ||
      search.state.nodePosition[sum] <= target.start || (behind && !search.isBefore(behind, sum))) {
    return false;
  }
  Id<IrNode> release = findOnlyRelease(search, piece.value, piece.append);
  if (!release) return false;
  PieceChain chain{.variable = target.variable,
                   .place = target.place,
                   .start = behind ? search.state.nodePosition[behind] : target.start,
                   .sum = sum};
  for (Id<IrLocal> part : irOperands(search.state.program, sum)) chain.pieces.push_back({part});
  appendRest(writer, chain, appendCalls(writer, chain));
  writer.changes.removed.add(piece.append);
  writer.changes.removed.add(release);
  return true;
}

void rewriteChain(CallWriter& writer, PieceChain& chain) {
  Id<IrNode> last;  // that was done
  std::vector<Piece> pieces = std::exchange(chain.pieces, {});
  auto finish = [&] {
    appendCalls(writer, chain);
    chain.pieces.clear();
  };
  for (const Piece& piece : pieces) {
    if (appendParts(writer, chain, piece, last)) {
      finish();
      chain.start = writer.search.state.nodePosition[piece.append];
    } else {
      chain.pieces.push_back(piece);
    }
    last = piece.append;
  }
  finish();
}

// --- Texts that nobody else knows ---

/// Whether the node, a copy, is followed by another value for the variable before anything is
/// called.
bool isMovedOut(const TextSearch& search, Id<IrNode> copy, Id<IrLocal> variable) {
  constexpr size_t maximumDistance = 8;
  std::span<const Id<IrNode>> nodes = irBlockNodes(
      search.state.program, search.state.currentFunction, search.state.nodeBlock[copy]);
  nodes = nodes.subspan(size_t(search.state.nodePosition[copy]) + 1);
  for (Id<IrNode> id : nodes.first(std::min(nodes.size(), maximumDistance))) {
    if (search.node(id).destination == variable) return true;
    if (search.node(id).kind == IrNodeKind::Call) return false;
  }
  return false;
}

/// Whether no function that is called can come to the text in the variable, but by a reference of
/// its own.
bool isPrivateText(const TextSearch& search, Id<IrLocal> variable) {
  const IrProgram& program = search.state.program;
  return std::ranges::all_of(search.usesOf(variable), [&](Id<IrNode> use) {
    const IrNode& node = search.node(use);
    switch (node.kind) {
      case IrNodeKind::LocalAddress: return isOnlyChangedAt(search, node.destination);
      case IrNodeKind::Copy: return isMovedOut(search, use, variable);
      case IrNodeKind::CopyRetain:
      case IrNodeKind::Release:
      case IrNodeKind::Compare:
      case IrNodeKind::Return: return true;
      case IrNodeKind::Builtin:
        if (operationFacts(node.builtin).keepsCounts) return false;
        [[fallthrough]];
      case IrNodeKind::Call: {
        // What comes back has a reference of its own.
        std::span<const Id<IrLocal>> operands = irOperands(program, use);
        for (size_t i = 0; i < operands.size(); i++) {
          if (operands[i] == variable && takesOperand(program, node, i)) return false;
        }
        return true;
      }
      default: return false;
    }
  });
}

/// The text whose letters the value only looks at where they stand; none when it has its own.
Id<IrLocal> findLender(const TextSearch& search, Id<IrLocal> value) {
  constexpr int maximumSteps = 100;
  for (int i = 0; i < maximumSteps; i++) {
    Id<IrNode> definition = findSoleDefinition(search.state, value);
    if (!definition) return {};
    switch (search.node(definition).kind) {
      case IrNodeKind::Copy:
      case IrNodeKind::Load:
      case IrNodeKind::LocalAddress: value = search.operand(definition, 0); break;
      case IrNodeKind::Builtin: {
        bool isLent = search.isOperation(definition, BuiltinOperation::StringLendPart) ||
                      search.isOperation(definition, BuiltinOperation::StringLendBytes);
        return isLent ? search.operand(definition, 0) : Id<IrLocal>{};
      }
      default: return {};
    }
  }
  return {};
}

/// Finds what the blocks of a function append to its own texts.
struct ChainSearch {
  CallWriter& writer;
  Id<IrLocal> place{};                      // of the caller's text, in a second form
  Map<Id<IrLocal>, bool> privateTexts{};    // by variable
  Map<Id<IrLocal>, PieceChain> chains{};    // by variable or place
  Map<Id<IrLocal>, int32_t> lastTouches{};  // of this block
  std::vector<Id<IrNode>> sums{};

  /// The variable or place that the local is the address of.
  Id<IrLocal> targetOf(Id<IrLocal> address) {
    const TextSearch& search = writer.search;
    if (place && address == place) return place;
    Id<IrNode> definition = search.definitionOf(address);
    if (!definition) return {};
    IrNodeKind kind = search.node(definition).kind;
    if (kind == IrNodeKind::Copy && place && search.operand(definition, 0) == place) return place;
    if (kind != IrNodeKind::LocalAddress) return {};
    Id<IrLocal> variable = search.operand(definition, 0);
    return isPrivate(variable) ? variable : Id<IrLocal>{};
  }
  bool isPrivate(Id<IrLocal> variable) {
    if (isParameter(writer.search.state, variable) ||
        currentLocalType(writer.search.state, variable) != stringType) {
      return false;
    }
    if (const bool* known = privateTexts.find(variable)) return *known;
    bool result = isPrivateText(writer.search, variable);
    privateTexts.add(variable, result);
    return result;
  }
  void close(Id<IrLocal> target, int32_t position) {
    lastTouches[target] = position;
    if (PieceChain* chain = chains.find(target)) {
      rewriteChain(writer, *chain);
      chains.remove(target);
    }
  }
  /// Whether the node appends to one of these texts, and nothing else has to do with it.
  bool noteAppend(Id<IrNode> id) {
    const TextSearch& search = writer.search;
    if (!search.isAppend(id)) return false;
    Id<IrLocal> target = targetOf(search.operand(id, 0));
    Id<IrLocal> value = search.operand(id, 1);
    if (!target || value == target) return false;
    PieceChain* chain = chains.find(target);
    if (chain == nullptr) {
      const int32_t* touch = lastTouches.find(target);
      PieceChain opened{.start = touch == nullptr ? -1 : *touch};
      (target == place ? opened.place : opened.variable) = target;
      chains.add(target, opened);
      chain = chains.find(target);
    }
    chain->pieces.push_back({value, id});
    return true;
  }
  void searchBlock(const std::vector<Id<IrNode>>& nodes) {
    const TextSearch& search = writer.search;
    chains = {};
    lastTouches = {};
    for (Id<IrNode> id : nodes) {
      int32_t position = search.state.nodePosition[id];
      const IrNode& node = search.node(id);
      if (search.isSum(id)) sums.push_back(id);
      if (node.kind == IrNodeKind::LocalAddress || noteAppend(id)) continue;
      if (node.destination) close(node.destination, position);
      for (Id<IrLocal> operand : irOperands(search.state.program, id)) {
        Id<IrLocal> target = targetOf(operand);
        close(target ? target : operand, position);
        if (Id<IrLocal> lender = findLender(search, operand)) close(lender, position);
      }
    }
    std::vector<Id<IrLocal>> open;
    for (const auto& chain : chains) open.push_back(chain.key);
    for (Id<IrLocal> target : open) close(target, int32_t(nodes.size()));
  }
};

/// `place` has the address of the caller's text in a second form.
void rewriteCalls(TextSearch& search, Id<IrFunction> function, Id<IrLocal> place) {
  const IrProgram& program = search.state.program;
  openFunction(search, function);
  CallWriter writer{search, function};
  ChainSearch chains{writer, place};
  for (Id<IrBlock> block : program.functions[function].blocks) {
    chains.searchBlock(program.blocks[block].nodes);
  }
  for (Id<IrNode> sum : chains.sums) {
    if (!writer.changes.removed.contains(sum)) rewriteSum(writer, sum);
  }
  if (!writer.changes.removed.empty()) changeNodes(search.state.program, function, writer.changes);
}

}  // namespace

void appendResults(ReferenceState& state) {
  TextSearch search{state};
  makeAppendingForms(search);
  if (search.forms.empty()) return;
  for (Id<IrFunction> function : search.callers) rewriteCalls(search, function, {});
  for (const auto& form : search.forms) rewriteCalls(search, form.value.function, form.value.place);
  shareLongBodies(search);
}

}  // namespace rung
