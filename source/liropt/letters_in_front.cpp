/*
 * Rewrites one loop for one text variable per call, so that single letters meant for the text
 * collect in a stack buffer, either in front of the text or behind it. gatherLettersInFront
 * computes graph, dominators and loops, then takes a candidate from findFrontLoops, or from
 * findAppendingLoops if that gives none. A FrontLoop names the calls and loads to change, and a
 * FrontWriter carries the buffer and its counter through the write functions. These empty the
 * buffer on ways out of the loop, before other uses, and when a letter cannot go in. Calls are
 * replaced last, because that splits blocks which the other steps look up by position.
 */
#include <algorithm>
#include <tuple>
#include <utility>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

// A text that grows from its end, such as a number whose last digit is found first, would move with
// each letter. Loops that put letters in front of a text write them to a buffer from its end
// instead. What the buffer holds goes in front of the text when it is full, and when the loop is
// left.
namespace rung {
namespace {

using enum LirValueType;

// The number of letters that fit between two emptyings: after 64 letters on the fast way, the 65th
// finds no room and takes the slow one.
constexpr int64_t bufferSize = 64;

/// What puts a letter in front of a text.
struct FrontPiece {
  // The block that holds the call during the search. Splitting a block moves its tail elsewhere,
  // so this stays right only while later pieces are rewritten before earlier ones.
  Id<LirBlock> block{};
  Id<LirNode> call{};
  // When the call takes the text of a number that is made right before it and released right
  // behind:
  Id<LirNode> number{};
  // Set together with `number`. The three calls move to the slow path as a group, so the fast path
  // makes no text for the number at all.
  Id<LirNode> release{};
  int letter = -1;  // of a constant text
};

/// A loop that only puts letters in front of a text, and perhaps asks for its length.
struct FrontLoop {
  // An index into the loops of the search. The int in each pair below is something else: the
  // position of a block in the graph.
  int loop = -1;
  Id<LirNode> variable{};  // a stack slot
  std::vector<FrontPiece> pieces{};
  std::vector<std::pair<int, Id<LirNode>>> lengths{};  // loads
  // False when the letters go behind the text, which turns round the direction in which the buffer
  // fills and the meaning of its counter.
  bool isFront = true;
  std::vector<std::pair<int, Id<LirNode>>> uses{};  // before which the text needs its letters
};

Id<LirNode> argumentAt(const LirOptimizer& optimizer, Id<LirNode> call, int64_t index) {
  return lirOperand(optimizer.module, nodeAt(optimizer, call), index);
}

// The first test matters when the known function does not exist: an empty id must not match a call
// whose callee is unknown.
bool calls(const LirOptimizer& optimizer, Id<LirNode> node, Id<LirFunction> function) {
  return function && calleeFunction(optimizer, node) == function;
}

// Goes by the callee alone. That the place is index 0 is checked in `pieceAt`.
bool putsInFront(const LirOptimizer& optimizer, Id<LirNode> id) {
  const KnownFunctions& known = optimizer.known;
  return calls(optimizer, id, known.stringInsertChar) || calls(optimizer, id, known.stringInsert);
}

/// The piece whose call is at the position of the block; without a call for others.
FrontPiece pieceAt(const LirOptimizer& optimizer, Id<LirBlock> block, size_t at) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  Id<LirNode> call = nodes[at];
  // A call marked as slow path was left behind by an earlier rewrite and must not be taken again.
  // The variable has to be a stack slot, and the index a constant 0, for the letter to go in
  // front.
  if (!putsInFront(optimizer, call) || nodeAt(optimizer, call).isSlowPath ||
      nodeAt(optimizer, argumentAt(optimizer, call, 0)).kind != LirOpKind::StackSlot ||
      !isConstant(optimizer, argumentAt(optimizer, call, 1), 0)) {
    return {};
  }
  if (calls(optimizer, call, optimizer.known.stringInsertChar)) return {block, call};
  Id<LirNode> text = argumentAt(optimizer, call, 2);
  // Integer constants may stand between the three calls, since they neither touch the text nor
  // depend on the order.
  auto isConstantNode = [&](Id<LirNode> id) { return isIntConstant(optimizer, id); };
  size_t before = at;
  while (before > 0 && isConstantNode(nodes[before - 1])) before--;
  size_t behind = at + 1;
  while (behind < nodes.size() && isConstantNode(nodes[behind])) behind++;
  // The number's text must be made directly before and released directly behind, so nothing else
  // in between can use it. Otherwise the fast path, which never makes that text, would leave a
  // user without its value.
  if (before == 0 || nodes[before - 1] != text || behind == nodes.size() ||
      !(calls(optimizer, text, optimizer.known.stringFromInt) ||
        calls(optimizer, text, optimizer.known.stringFromUint)) ||
      !calls(optimizer, nodes[behind], optimizer.known.release) ||
      argumentAt(optimizer, nodes[behind], 0) != text) {
    return {};
  }
  return {block, call, text, nodes[behind]};
}

/// The variable whose text's length the load reads, and which nobody else gets from there.
Id<LirNode> measuredVariable(const LirOptimizer& optimizer, SingleUses& uses, Id<LirNode> id) {
  const LirNode& load = nodeAt(optimizer, id);
  if (load.kind != LirOpKind::Load || load.type != Int64) return {};
  const LirNode& address = nodeAt(optimizer, load.a);
  if (address.kind != LirOpKind::Offset || !isConstant(optimizer, address.b, TextObject::count) ||
      !uses.contains(load.a) || !uses.contains(address.a)) {
    return {};
  }
  const LirNode& text = nodeAt(optimizer, address.a);
  return text.kind == LirOpKind::Load && nodeAt(optimizer, text.a).kind == LirOpKind::StackSlot
             ? text.a
             : Id<LirNode>{};
}

/// Whether the node uses the slot without telling anybody where it lies for longer than a call.
bool keepsPrivate(const LirOptimizer& optimizer, const LirNode& node, Id<LirNode> id,
                  Id<LirNode> slot) {
  // A store is harmless when the slot is where it writes, but not when the slot's address is the
  // value written. Kinds not listed, such as an offset from the slot, count as giving the address
  // away.
  switch (node.kind) {
    case LirOpKind::Load: return true;
    case LirOpKind::Store: return node.a != slot;
    case LirOpKind::Call: {
      Id<LirFunction> callee = calleeFunction(optimizer, id);
      return callee && optimizer.module.functions[callee].text.empty();
    }
    default: return false;
  }
}

/// A call that appends a letter; without a call for others.
FrontPiece appendAt(const LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call) {
  const KnownFunctions& known = optimizer.known;
  bool isCharacter = calls(optimizer, call, known.stringAppendChar);
  if ((!isCharacter && !calls(optimizer, call, known.stringAppend)) ||
      nodeAt(optimizer, call).isSlowPath ||
      nodeAt(optimizer, argumentAt(optimizer, call, 0)).kind != LirOpKind::StackSlot) {
    return {};
  }
  if (isCharacter) return {block, call};
  // A constant text counts as a letter when it is exactly one byte long. Its byte is kept in the
  // piece, so no check of the letter is needed at run time.
  const Text* text = findShortText(optimizer, argumentAt(optimizer, call, 1));
  if (text == nullptr || text->view().size() != 1) return {};
  return {.block = block, .call = call, .letter = text->view()[0]};
}

// Blocks are named here by their position in the graph. `innermost` gives the loop of a position
// and `parent` the loop around a loop; both are negative where there is none, which ends the walks
// outward.
struct FrontSearch {
  LirOptimizer& optimizer;
  DominatorTree tree;
  std::vector<NaturalLoop> loops;
  LoopNest nest;
};

/// The loops in which nothing else happens to the variables.
std::vector<FrontLoop> findFrontLoops(FrontSearch& search) {
  LirOptimizer& optimizer = search.optimizer;
  std::vector<FrontLoop> found;
  Map<Id<LirNode>, std::vector<FrontPiece>> pieces;
  const std::vector<Id<LirBlock>>& blocks = optimizer.graph.blocks;
  for (size_t position = 0; position < blocks.size(); position++) {
    if (search.nest.innermost[position] < 0) continue;
    for (size_t at = 0; at < nodesOf(optimizer, blocks[position]).size(); at++) {
      FrontPiece piece = pieceAt(optimizer, blocks[position], at);
      if (!piece.call) continue;
      Id<LirNode> variable = argumentAt(optimizer, piece.call, 0);
      pieces[variable].push_back(piece);
    }
  }
  if (pieces.empty()) return found;
  // The whole function is looked through, not just the loops: an address given away before a loop
  // could still be used inside it.
  Set<Id<LirNode>> shared;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      if (pieces.contains(value) && !keepsPrivate(optimizer, node, id, value)) shared.add(value);
    }
  });
  for (Id<LirNode> slot : shared) pieces.remove(slot);
  if (pieces.empty()) return found;

  // What else uses the variables, by loop.
  SingleUses uses(optimizer);
  // A length is read in steps, and the first of them, the load of the text, is what uses the slot.
  // It is noted here so that it does not count as another use below.
  Map<Id<LirNode>, Id<LirNode>> measured;  // by the load of the text
  // Holds, for each variable, the loops in which something else uses it. When a loop is in the
  // set, the loops around it are too, so the walk outward can stop at the first one already there.
  Map<Id<LirNode>, Set<int>> others;
  Map<Id<LirNode>, std::vector<std::pair<int, Id<LirNode>>>> lengths;
  for (size_t position = 0; position < blocks.size(); position++) {
    if (search.nest.innermost[position] < 0) continue;
    for (Id<LirNode> id : nodesOf(optimizer, blocks[position])) {
      Id<LirNode> variable = measuredVariable(optimizer, uses, id);
      if (!variable || !pieces.contains(variable)) continue;
      measured.add(nodeAt(optimizer, nodeAt(optimizer, id).a).a, id);
      lengths[variable].push_back({int(position), id});
    }
  }
  for (size_t position = 0; position < blocks.size(); position++) {
    if (search.nest.innermost[position] < 0) continue;
    for (Id<LirNode> id : nodesOf(optimizer, blocks[position])) {
      for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
        const std::vector<FrontPiece>* own = pieces.find(value);
        // Calls kept on the slow path of an earlier rewrite are not among the pieces, so they
        // count as other uses. That keeps a finished loop from being chosen again for the same
        // variable.
        if (own == nullptr || measured.contains(id) ||
            std::ranges::any_of(*own, [&](const FrontPiece& piece) { return piece.call == id; })) {
          continue;
        }
        Set<int>& taken = others[value];
        for (int loop = search.nest.innermost[position]; loop >= 0 && !taken.contains(loop);
             loop = search.nest.parent[size_t(loop)]) {
          taken.add(loop);
        }
      }
    }
  }
  for (auto& [variable, own] : pieces) {
    const Set<int>* taken = others.find(variable);
    for (const FrontPiece& piece : own) {
      int chosen = -1;
      int loop = search.nest.innermost[size_t(optimizer.blockPosition[piece.block])];
      // Walks outward and keeps the outermost loop that is free of other uses and has a block
      // before it. For a digit loop inside a quiet outer loop, the outer one is taken, and the
      // buffer is not emptied each time the inner one ends. A loop without such a block is passed
      // over, but one around it may still be chosen.
      for (; loop >= 0 && (taken == nullptr || !taken->contains(loop));
           loop = search.nest.parent[size_t(loop)]) {
        if (findBlockBefore(optimizer, search.tree, search.loops[size_t(loop)].header) >= 0) chosen = loop;
      }
      if (chosen < 0) continue;
      // Pieces with the same loop and variable must share one buffer, or their letters would reach
      // the text in the wrong order.
      auto same = std::ranges::find_if(found, [&](const FrontLoop& other) {
        return other.loop == chosen && other.variable == variable;
      });
      if (same == found.end()) {
        same = found.insert(same, {.loop = chosen, .variable = variable});
        if (const auto* all = lengths.find(variable)) {
          for (const auto& length : *all) {
            // Lengths read outside the chosen loop need no change, because the buffer has been
            // emptied into the text by then.
            if (search.nest.isInLoop(length.first, chosen)) same->lengths.push_back(length);
          }
        }
      }
      same->pieces.push_back(piece);
    }
  }
  return found;
}

/// Loops that append letters on some ways, and do something else with the text on others.
std::vector<FrontLoop> findAppendingLoops(FrontSearch& search) {
  // Beyond this many uses a loop is given up. Growing `uses` to 13 entries marks it as refused;
  // those entries are empty and must not be read, and the filter at the end drops the loop.
  constexpr size_t maximumUses = 12;
  LirOptimizer& optimizer = search.optimizer;
  const std::vector<Id<LirBlock>>& blocks = optimizer.graph.blocks;
  std::vector<FrontLoop> found;
  Set<Id<LirNode>> variables;
  Map<std::tuple<Id<LirNode>, int>, int> places;  // in the list
  // The pointer is good until `found` grows. That is why the map keeps indices, and why `known` is
  // set anew after an insertion.
  auto loopOf = [&](Id<LirNode> variable, int loop) -> FrontLoop* {
    const int* place = places.find(std::tuple(variable, loop));
    return place == nullptr ? nullptr : &found[size_t(*place)];
  };
  for (size_t position = 0; position < blocks.size(); position++) {
    int loop = search.nest.innermost[position];
    if (loop < 0) continue;
    for (Id<LirNode> id : nodesOf(optimizer, blocks[position])) {
      FrontPiece piece = appendAt(optimizer, blocks[position], id);
      if (!piece.call) continue;
      Id<LirNode> variable = argumentAt(optimizer, id, 0);
      FrontLoop* known = loopOf(variable, loop);
      if (known == nullptr) {
        variables.add(variable);
        places.add({variable, loop}, int(found.size()));
        found.push_back({.loop = loop, .variable = variable, .isFront = false});
        known = &found.back();
      }
      known->pieces.push_back(piece);
    }
  }
  if (found.empty()) return found;
  Set<Id<LirNode>> refused;
  SingleUses uses(optimizer);
  Map<Id<LirNode>, std::pair<int, Id<LirNode>>> measured;
  for (size_t position = 0; position < blocks.size(); position++) {
    for (Id<LirNode> id : nodesOf(optimizer, blocks[position])) {
      Id<LirNode> variable = measuredVariable(optimizer, uses, id);
      if (variable && variables.contains(variable)) measured.add(nodeAt(optimizer, nodeAt(optimizer, id).a).a, {int(position), id});
    }
  }
  for (size_t position = 0; position < blocks.size(); position++) {
    for (Id<LirNode> id : nodesOf(optimizer, blocks[position])) {
      const LirNode& node = nodeAt(optimizer, id);
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        if (!variables.contains(value)) continue;
        // One use that gives the address away refuses the variable in every loop, even if it
        // stands outside all of them.
        if (!keepsPrivate(optimizer, node, id, value)) refused.add(value);
        if (appendAt(optimizer, blocks[position], id).call && search.nest.innermost[position] >= 0 &&
            argumentAt(optimizer, id, 1) != value) {
          // It is another use for the loops around its own.
          for (int loop = search.nest.innermost[position] < 0 ? -1 : search.nest.parent[size_t(search.nest.innermost[position])]; loop >= 0; loop = search.nest.parent[size_t(loop)]) {
            if (FrontLoop* around = loopOf(value, loop)) around->uses.resize(maximumUses + 1);
          }
          continue;
        }
        // Another use concerns each loop around it that has letters for this variable, not just
        // the innermost.
        for (int loop = search.nest.innermost[position]; loop >= 0; loop = search.nest.parent[size_t(loop)]) {
          FrontLoop* around = loopOf(value, loop);
          if (around == nullptr || around->uses.size() > maximumUses) continue;
          if (const auto* length = measured.find(id)) {
            // A length is no reason to empty the buffer, so it is accepted even from an inner
            // loop.
            around->lengths.push_back(*length);
          } else if (loop != search.nest.innermost[position]) {
            // A use in an inner loop would empty the buffer in each of that loop's rounds, so the
            // outer loop is given up.
            around->uses.resize(maximumUses + 1);
          } else if (around->uses.empty() || around->uses.back().first != int(position)) {
            // One entry per block is enough, namely the first use. This relies on the blocks being
            // visited one after another, so that the last entry tells whether the block is already
            // listed.
            around->uses.push_back({int(position), id});
          }
        }
      }
    }
  }
  std::erase_if(found, [&](FrontLoop& loop) {
    // Without other uses the loop is dropped here as well: this search is for loops that have both
    // letters and uses.
    if (refused.contains(loop.variable) || loop.uses.empty() || loop.uses.size() > maximumUses) return true;
    int header = search.loops[size_t(loop.loop)].header;
    if (findBlockBefore(optimizer, search.tree, header) < 0) return true;
    // Other loops are quiet between the separators: see `separateQuietRounds`.
    auto readsText = [&](int block) {
      return std::ranges::any_of(nodesAt(optimizer, block),
                                 [&](Id<LirNode> id) { return isTextRead(optimizer, id); });
    };
    if (std::ranges::none_of(search.loops[size_t(loop.loop)].blocks, readsText)) return true;
    for (auto [use, node] : loop.uses) {
      for (int before : optimizer.graph.predecessors[size_t(header)]) {
        // A use that dominates the end of a round happens in each round that returns there. The
        // buffer would then hold too little to be worth its checks.
        if (search.nest.isInLoop(before, loop.loop) && search.tree.dominates(use, before)) return true;
      }
      for (const FrontPiece& piece : loop.pieces) {
        int block = optimizer.blockPosition[piece.block];
        // Where a use lies on each way to a letter, or a letter on each way to a use, the two take
        // turns and little is gathered. Refusing this also means no letter can come between two
        // uses of which one dominates the other.
        if (search.tree.dominates(use, block) || search.tree.dominates(block, use)) return true;
      }
    }
    // What an earlier use always comes before needs nothing.
    std::vector<std::pair<int, Id<LirNode>>> all = loop.uses;
    // Compared with a copy, since the list itself changes while entries are removed. The remaining
    // use empties the buffer, and no letter can be added before the dominated one is reached.
    std::erase_if(loop.uses, [&](const auto& use) {
      return std::ranges::any_of(all, [&](const auto& other) {
        return other.first != use.first && search.tree.dominates(other.first, use.first);
      });
    });
    return false;
  });
  return found;
}

// Makes nodes at the module's current block, so each caller has to set that block first. `found`
// is a reference and must outlive the writer.
struct FrontWriter {
  LirOptimizer& optimizer;
  LowIrModule& module;
  const FrontLoop& found;
  Id<LirNode> buffer{};
  // In front, it counts down from 64 and is also the offset of the first letter held. Behind, it
  // holds the bytes in use instead, counting up from 0, and is the offset for the next letter.
  Id<LirNode> free{};  // a slot: how many bytes of the buffer are

  Id<LirNode> number(int64_t value) { return lirIntConst(module, Int64, value); }
  Id<LirNode> freeBytes() { return lirLoad(module, Int64, free); }
  int64_t start() const { return found.isFront ? bufferSize : 0; }
  int64_t end() const { return found.isFront ? 0 : bufferSize; }
  // In front, a counter of 61 means 64 - 61 = 3 letters, at offsets 61 to 63.
  Id<LirNode> usedBytes() {
    if (!found.isFront) return freeBytes();
    return lirNewNode(module, LirOpKind::Subtract, Int64, number(bufferSize), freeBytes());
  }
  // Goes on in a new block when the condition holds. What is made afterwards lands there, so
  // checks can be written one after another.
  void require(Id<LirNode> condition, Id<LirBlock> otherwise) {
    Id<LirBlock> next = lirNewBlock(module);
    lirCondBranch(module, condition, next, otherwise);
    module.currentBlock = next;
  }
  // Hands the letters to the text but leaves the counter as it is. Code that stays in the loop
  // must store `start()` afterwards, or the same letters would be added twice. The call is made
  // with a length of 0 when nothing was gathered.
  void empty() {
    if (!found.isFront) {
      lirCallFunction(module, optimizer.known.stringPutBehind, {found.variable, buffer, freeBytes()});
      return;
    }
    Id<LirNode> place = lirNewNode(module, LirOpKind::Offset, Pointer, buffer, freeBytes());
    lirCallFunction(module, optimizer.known.stringPutInFront, {found.variable, place, usedBytes()});
  }
};

// Puts a block on the edge into the loop that resets the counter. An inner loop passes it each
// time it is entered, so no letters remain from the time before. The header's phis must name the
// new block, as their values now arrive from there.
void writeEntry(FrontWriter& writer, Id<LirBlock> header, Id<LirBlock> before) {
  LirOptimizer& optimizer = writer.optimizer;
  Id<LirBlock> entry = lirNewBlock(writer.module);
  replaceTarget(optimizer, blockTerminator(optimizer, before), header, entry);
  replacePhiBlocks(optimizer, header, before, entry);
  writer.module.currentBlock = entry;
  lirStore(writer.module, Int64, writer.number(writer.start()), writer.free);
  lirBranch(writer.module, header);
}

// Gives each edge out of the loop its own block, so the emptying happens on leaving and not on
// ways that stay inside. The counter needs no reset here, since the entry block does that.
void writeExits(FrontWriter& writer, const FrontSearch& search) {
  LirOptimizer& optimizer = writer.optimizer;
  for (int position : search.loops[size_t(writer.found.loop)].blocks) {
    Id<LirBlock> block = optimizer.graph.blocks[size_t(position)];
    for (int next : optimizer.graph.successors[size_t(position)]) {
      Id<LirBlock> target = optimizer.graph.blocks[size_t(next)];
      // On an edge to a plain failure the buffer is not emptied, so the text lacks those letters
      // there.
      if (search.nest.isInLoop(next, writer.found.loop) || isPlainFailure(optimizer, target)) continue;
      Id<LirBlock> exit = lirNewBlock(writer.module);
      replaceTarget(optimizer, blockTerminator(optimizer, block), target, exit);
      replacePhiBlocks(optimizer, target, block, exit);
      writer.module.currentBlock = exit;
      writer.empty();
      lirBranch(writer.module, target);
    }
  }
}

// Splits the block at the call and puts two ways between the halves. The fast way stores one byte;
// the slow way empties the buffer and then makes the original call.
void writePiece(FrontWriter& writer, const FrontPiece& piece) {
  LirOptimizer& optimizer = writer.optimizer;
  LowIrModule& module = writer.module;
  std::vector<Id<LirNode>> moved{piece.call};
  Id<LirBlock> rest;
  if (piece.number) {
    // What stands between are constants.
    moved = {piece.number, piece.call, piece.release};
    // Splitting at the release leaves the other two calls in the first half, so they are taken out
    // by hand. The constants stay there and can be used on both ways.
    rest = splitAtCall(optimizer, piece.block, piece.release);
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, piece.block);
    std::erase_if(nodes, [&](Id<LirNode> id) { return id == piece.number || id == piece.call; });
  } else {
    rest = splitAtCall(optimizer, piece.block, piece.call);
  }
  module.functions[optimizer.function].blocks.push_back(rest);
  Id<LirBlock> slow = lirNewBlock(module);
  module.currentBlock = piece.block;
  Id<LirNode> letter;
  if (piece.number) {
    Id<LirNode> value = argumentAt(optimizer, piece.number, 0);
    // The comparison is unsigned, so one test covers both ends: 7 becomes 48 + 7 = 55, the digit
    // '7', while -3 looks like a huge number and goes the slow way, as does 10 with its two
    // digits.
    writer.require(lirIntCompare(module, LirCompareCode::UnsignedLess, value, writer.number(10)), slow);
    letter = lirNewNode(module, LirOpKind::Add, Int64, value, writer.number('0'));
  } else if (piece.letter >= 0) {
    letter = writer.number(piece.letter);
  } else {
    // The inserting call has the index as argument 1 and the letter behind it; the appending call
    // has no index.
    letter = argumentAt(optimizer, piece.call, writer.found.isFront ? 2 : 1);
    // Below 0x80 a letter is a single byte in the buffer. A larger one, such as 0xE9, is left to
    // the original call.
    writer.require(lirIntCompare(module, LirCompareCode::UnsignedLess, letter, lirIntConst(module, Int32, 0x80)), slow);
  }
  Id<LirNode> free = writer.freeBytes();
  // Must come before the store: in front a counter of 0, behind one of 64, means there is no room
  // left.
  writer.require(lirIntCompare(module, LirCompareCode::NotEqual, free, writer.number(writer.end())), slow);
  bool isFront = writer.found.isFront;
  // In front, the counter goes down first and the letter is stored at the new value, so the first
  // one lands at offset 63. Behind, the letter is stored at the old value, 0 at first, and then
  // the counter goes up.
  Id<LirNode> next = lirNewNode(module, LirOpKind::Add, Int64, free, writer.number(isFront ? -1 : 1));
  lirStore(module, Int8, lirNewNode(module, LirOpKind::Truncate, Int8, letter),
           lirNewNode(module, LirOpKind::Offset, Pointer, writer.buffer, isFront ? next : free));
  lirStore(module, Int64, next, writer.free);
  lirBranch(module, rest);

  module.currentBlock = slow;
  // The gathered letters came earlier, so they must reach the text before this one. With the text
  // "3", a buffered "2" and a new "1", emptying gives "23" and the call then gives "123".
  writer.empty();
  lirStore(module, Int64, writer.number(writer.start()), writer.free);
  for (Id<LirNode> id : moved) {
    // The mark keeps `pieceAt` and `appendAt` from finding these calls again when the pass is run
    // once more.
    nodeAt(optimizer, id).isSlowPath = true;
    nodesOf(optimizer, slow).push_back(id);
  }
  lirBranch(module, rest);
}

/// The text is longer by what the buffer holds.
void writeLength(FrontWriter& writer, Id<LirBlock> block, Id<LirNode> load) {
  LirOptimizer& optimizer = writer.optimizer;
  LowIrModule& module = writer.module;
  std::vector<Id<LirNode>> rest;
  auto behind = std::ranges::find(nodesOf(optimizer, block), load);
  rest.assign(behind, nodesOf(optimizer, block).end());
  nodesOf(optimizer, block).erase(behind, nodesOf(optimizer, block).end());
  module.currentBlock = block;
  // The load moves to a new node, and the old id becomes the sum. Everything that used the length
  // thus gets the right value without being changed: 128 in the text and 3 in the buffer give 131.
  Id<LirNode> text = copyNode(optimizer, load);
  nodesOf(optimizer, block).push_back(text);
  Id<LirNode> used = writer.usedBytes();
  LirNode sum{};
  sum.kind = LirOpKind::Add;
  sum.type = Int64;
  sum.a = text;
  sum.b = used;
  nodeAt(optimizer, load) = sum;
  nodesOf(optimizer, block).insert(nodesOf(optimizer, block).end(), rest.begin(), rest.end());
}

/// Gives the text its letters before something else happens to it.
void writeUse(FrontWriter& writer, Id<LirBlock> block, Id<LirNode> use) {
  LirOptimizer& optimizer = writer.optimizer;
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  auto at = std::ranges::find(nodes, use);
  std::vector<Id<LirNode>> rest(at, nodes.end());
  nodes.erase(at, nodes.end());
  writer.module.currentBlock = block;
  writer.empty();
  lirStore(writer.module, Int64, writer.number(writer.start()), writer.free);
  std::vector<Id<LirNode>>& first = nodesOf(optimizer, block);
  first.insert(first.end(), rest.begin(), rest.end());
}

}  // namespace

// Returns true when the function was changed. Positions, dominators and loops describe the code as
// it was at the start, so they are not used for a second loop but computed anew by the next call.
bool gatherLettersInFront(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  FrontSearch search{optimizer, computeDominators(optimizer), {}, {}};
  search.loops = findLoops(optimizer, search.tree);
  if (search.loops.empty()) return false;
  search.nest = findLoopNest(optimizer, search.loops);
  std::vector<FrontLoop> found;
  // Each search needs its own helper function to be known, as the rewritten code calls it.
  if (optimizer.known.stringPutInFront) found = findFrontLoops(search);
  if (found.empty() && optimizer.known.stringPutBehind) found = findAppendingLoops(search);
  if (found.empty()) return false;

  LowIrModule& module = optimizer.module;
  // New nodes and blocks go to the module's current function, so it is switched for the rewrite.
  // Both it and the current block are put back at the end.
  Id<LirFunction> currentFunction = std::exchange(module.currentFunction, optimizer.function);
  Id<LirBlock> currentBlock = module.currentBlock;
  const FrontLoop& first = found[0];  // the others wait for the next call
  FrontWriter writer{optimizer, module, first};
  writer.buffer = lirNewStackSlot(module, bufferSize, 8);
  writer.free = lirNewStackSlot(module, 8, 8);
  const NaturalLoop& loop = search.loops[size_t(first.loop)];
  Id<LirBlock> header = optimizer.graph.blocks[size_t(loop.header)];
  // Cannot be negative here, because both searches refuse loops without such a block.
  int before = findBlockBefore(optimizer, search.tree, loop.header);
  writeEntry(writer, header, optimizer.graph.blocks[size_t(before)]);
  writeExits(writer, search);
  // The counter is read at run time, so a length behind an emptying in the same block simply adds
  // 0.
  for (auto [position, length] : first.lengths) {
    writeLength(writer, optimizer.graph.blocks[size_t(position)], length);
  }
  // Filled for appending loops alone; `findFrontLoops` leaves the list empty, since it takes no
  // loop with other uses.
  for (auto [position, use] : first.uses) {
    writeUse(writer, optimizer.graph.blocks[size_t(position)], use);
  }
  // Backwards, because two calls may share a block: splitting at the later one leaves the earlier
  // in the block its piece names, while the other order would move the later one away.
  for (size_t i = first.pieces.size(); i-- > 0;) writePiece(writer, first.pieces[i]);
  module.currentFunction = currentFunction;
  module.currentBlock = currentBlock;
  growNodeTables(optimizer);
  return true;
}

}  // namespace rung
