#include <algorithm>
#include <utility>

#include "lir/runtime_layout.h"
#include "liropt/appending_loops.h"
#include "liropt/block_writer.h"

// Letters that a loop adds to a text wait in a buffer.
//
// A text that grows at its start, such as a number whose last digit is found first, would move with
// each letter. The buffer is filled from its end, and goes in front of the text when it is full and
// when the loop is left.
//
// Where a loop appends letters on some ways, and uses the text on others, the text gets what waits
// before it is used. `shortenAppends` takes care of loops that only append.
namespace rung {
namespace {

using enum LirValueType;

constexpr int64_t bufferSize = 64;
constexpr size_t maximumUses = 12;     // of a text in a loop that appends to it
constexpr size_t maximumLetters = 32;  // that wait in one buffer: each takes code of its own

struct PlacedNode {
  int block = -1;  // its position
  Id<LirNode> node{};
};

/// A call that adds a letter to the text in a variable.
struct AddedLetter {
  PlacedNode call{};
  bool isFront = false;
  // When it adds the text of a number, which is made right before it and released right behind:
  Id<LirNode> number{};
  Id<LirNode> release{};
};

/// What a function does with the text in a variable.
struct TextUses {
  std::vector<AddedLetter> letters{};  // in loops, at one side
  std::vector<PlacedNode> lengths{};   // loads
  std::vector<PlacedNode> others{};
  bool isShared = false;  // others may know the variable
};

/// A loop whose letters wait.
struct Gathering {
  int loop = -1;
  Id<LirNode> variable{};
  bool isFront = false;
  std::vector<AddedLetter> letters{};
  std::vector<PlacedNode> lengths{};
  std::vector<PlacedNode> uses{};  // before which the text gets its letters
};

struct LetterSearch {
  LirOptimizer& optimizer;
  DominatorTree tree;
  std::vector<NaturalLoop> loops;
  LoopNest nest;

  int innermost(int block) const { return nest.innermost[size_t(block)]; }
  int parent(int loop) const { return nest.parent[size_t(loop)]; }
  int headerOf(int loop) const { return loops[size_t(loop)].header; }
  int entryOf(int loop) const { return findBlockBefore(optimizer, tree, headerOf(loop)); }
};

// --- What happens to texts ---

bool makesNumberText(const LirOptimizer& optimizer, Id<LirNode> node) {
  return isCallOf(optimizer, node, optimizer.known.stringFromInt) ||
         isCallOf(optimizer, node, optimizer.known.stringFromUint);
}

/// Finds the calls around one that puts the text of a number in front. Constants may stand between.
bool findNumber(const LirOptimizer& optimizer, std::span<const Id<LirNode>> nodes, size_t at,
                AddedLetter& letter) {
  Id<LirNode> text = argumentOf(optimizer, nodes[at], 2);
  auto isOther = [&](Id<LirNode> id) { return !isIntConstant(optimizer, id); };
  auto before = std::find_if(nodes.rend() - std::ptrdiff_t(at), nodes.rend(), isOther);
  auto behind = std::find_if(nodes.begin() + std::ptrdiff_t(at) + 1, nodes.end(), isOther);
  bool fits = before != nodes.rend() && *before == text && makesNumberText(optimizer, text) &&
              behind != nodes.end() && isCallOf(optimizer, *behind, optimizer.known.release) &&
              argumentOf(optimizer, *behind, 0) == text;
  if (!fits) return false;
  letter.number = text;
  letter.release = *behind;
  return true;
}

/// The letter that the node of the block adds; without a call for other nodes.
AddedLetter letterAt(const LirOptimizer& optimizer, int block, size_t at) {
  const KnownFunctions& known = optimizer.known;
  const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
  Id<LirNode> call = nodes[at];
  if (nodeAt(optimizer, call).kind != LirOpKind::Call || nodeAt(optimizer, call).isSlowPath) {
    return {};
  }
  AddedLetter letter{.call = {block, call}};
  if (known.stringPutBehind &&
      (isCallOf(optimizer, call, known.stringAppendChar) || appendedLetter(optimizer, call) >= 0)) {
    return letter;
  }
  letter.isFront = true;
  bool isCharacter = isCallOf(optimizer, call, known.stringInsertChar);
  bool isText = isCallOf(optimizer, call, known.stringInsert);
  bool fits = known.stringPutInFront && (isCharacter || isText) &&
              isConstant(optimizer, argumentOf(optimizer, call, 1), 0) &&
              (isCharacter || findNumber(optimizer, nodes, at, letter));
  return fits ? letter : AddedLetter{};
}

/// The variable whose text has the length that the load reads. Nobody else gets the text from
/// there.
Id<LirNode> measuredVariable(const LirOptimizer& optimizer, SingleUses& uses, Id<LirNode> id) {
  const LirNode& load = nodeAt(optimizer, id);
  if (load.kind != LirOpKind::Load || load.type != Int64) return {};
  const LirNode& address = nodeAt(optimizer, load.a);
  if (address.kind != LirOpKind::Offset || !isConstant(optimizer, address.b, TextObject::count)) {
    return {};
  }
  const LirNode& text = nodeAt(optimizer, address.a);
  bool fits = text.kind == LirOpKind::Load && uses.contains(load.a) && uses.contains(address.a);
  return fits ? text.a : Id<LirNode>{};
}

/// By variable.
using TextMap = Map<Id<LirNode>, TextUses>;

/// The texts to which loops add letters. Those in front come first, the others are other uses then.
TextMap findLetters(const LetterSearch& search) {
  LirOptimizer& optimizer = search.optimizer;
  TextMap texts;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    if (search.innermost(block) < 0) continue;
    for (size_t at = 0; at < nodesAt(optimizer, block).size(); at++) {
      AddedLetter letter = letterAt(optimizer, block, at);
      if (!letter.call.node) continue;
      Id<LirNode> variable = argumentOf(optimizer, letter.call.node, 0);
      if (nodeAt(optimizer, variable).kind == LirOpKind::StackSlot) {
        texts[variable].letters.push_back(letter);
      }
    }
  }
  auto isBehind = [](const AddedLetter& letter) { return !letter.isFront; };
  for (auto& [variable, text] : texts) {
    if (!std::ranges::all_of(text.letters, isBehind)) std::erase_if(text.letters, isBehind);
  }
  return texts;
}

/// Returns the loads of the texts that serve nothing else.
Set<Id<LirNode>> findLengths(LirOptimizer& optimizer, TextMap& texts) {
  Set<Id<LirNode>> loads;
  SingleUses uses(optimizer);
  for (int block = 0; block < optimizer.graph.size(); block++) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      Id<LirNode> variable = measuredVariable(optimizer, uses, id);
      TextUses* text = variable ? texts.find(variable) : nullptr;
      if (text == nullptr) continue;
      text->lengths.push_back({block, id});
      loads.add(nodeAt(optimizer, nodeAt(optimizer, id).a).a);
    }
  }
  return loads;
}

TextMap findTexts(const LetterSearch& search) {
  LirOptimizer& optimizer = search.optimizer;
  TextMap texts = findLetters(search);
  if (texts.empty()) return texts;
  Set<Id<LirNode>> known = findLengths(optimizer, texts);  // nodes that are no other uses
  for (const auto& [variable, text] : texts) {
    for (const AddedLetter& letter : text.letters) known.add(letter.call.node);
  }
  for (int block = 0; block < optimizer.graph.size(); block++) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
        TextUses* text = texts.find(value);
        if (text == nullptr) continue;
        text->isShared |= !keepsPrivate(optimizer, id, value);
        if (!known.contains(id)) text->others.push_back({block, id});
      }
    }
  }
  return texts;
}

// --- Which loops ---

/// The largest loop around a letter that does nothing else with the text, and all letters in it.
Gathering gatherInFront(const LetterSearch& search, const TextUses& text) {
  Set<int> others;  // loops that use the text otherwise
  for (const PlacedNode& use : text.others) {
    for (int loop = search.innermost(use.block); loop >= 0 && others.add(loop);) {
      loop = search.parent(loop);
    }
  }
  Gathering found{.isFront = true};
  for (const AddedLetter& letter : text.letters) {
    int loop = search.innermost(letter.call.block);
    for (; found.letters.empty() && loop >= 0 && !others.contains(loop);
         loop = search.parent(loop)) {
      if (search.entryOf(loop) >= 0) found.loop = loop;
    }
    if (found.loop >= 0 && search.nest.isInLoop(letter.call.block, found.loop)) {
      found.letters.push_back(letter);
    }
  }
  return found;
}

/// Whether the loop uses the text on other ways than those that append to it, and not in each
/// round.
bool usesSeldom(const LetterSearch& search, const Gathering& found) {
  const LirOptimizer& optimizer = search.optimizer;
  const DominatorTree& tree = search.tree;
  const std::vector<int>& ways = optimizer.graph.predecessors[size_t(search.headerOf(found.loop))];
  return std::ranges::all_of(found.uses, [&](const PlacedNode& use) {
    return std::ranges::none_of(ways,
                                [&](int before) {
                                  return search.nest.isInLoop(before, found.loop) &&
                                         tree.dominates(use.block, before);
                                }) &&
           std::ranges::none_of(found.letters, [&](const AddedLetter& letter) {
             return tree.dominates(use.block, letter.call.block) ||
                    tree.dominates(letter.call.block, use.block);
           });
  });
}

/// What the loops that append to the text do with it, but for those with others inside that use it.
std::vector<Gathering> gatherByLoop(const LetterSearch& search, const TextUses& text) {
  Map<int, Gathering> loops;
  Set<int> outer;  // loops with others inside that use the text
  auto leaveOuter = [&](int loop) {
    for (loop = search.parent(loop); loop >= 0 && outer.add(loop);) loop = search.parent(loop);
  };
  for (const AddedLetter& letter : text.letters) {
    int loop = search.innermost(letter.call.block);
    Gathering& found = loops[loop];
    found.loop = loop;
    found.letters.push_back(letter);
    leaveOuter(loop);
  }
  for (const PlacedNode& use : text.others) {
    int loop = search.innermost(use.block);
    if (loop < 0) continue;
    leaveOuter(loop);
    Gathering* found = loops.find(loop);
    if (found == nullptr || found->uses.size() > maximumUses) continue;
    if (found->uses.empty() || found->uses.back().block != use.block) found->uses.push_back(use);
  }
  std::vector<Gathering> innermost;
  for (auto& [loop, found] : loops) {
    if (!outer.contains(loop)) innermost.push_back(std::move(found));
  }
  return innermost;
}

/// A loop that reads a text by index, appends letters of it and now and then uses what it has.
/// Other loops are quiet in between: see `separateQuietRounds`.
Gathering gatherAtEnd(const LetterSearch& search, const TextUses& text) {
  const LirOptimizer& optimizer = search.optimizer;
  auto readsText = [&](int block) {
    return std::ranges::any_of(nodesAt(optimizer, block),
                               [&](Id<LirNode> id) { return isTextRead(optimizer, id); });
  };
  for (Gathering& found : gatherByLoop(search, text)) {
    if (found.uses.empty() || found.uses.size() > maximumUses || search.entryOf(found.loop) < 0 ||
        std::ranges::none_of(search.loops[size_t(found.loop)].blocks, readsText) ||
        !usesSeldom(search, found)) {
      continue;
    }
    // Behind a use that always comes before it, nothing waits.
    const std::vector<PlacedNode> all = found.uses;
    std::erase_if(found.uses, [&](const PlacedNode& use) {
      return std::ranges::any_of(all, [&](const PlacedNode& other) {
        return other.block != use.block && search.tree.dominates(other.block, use.block);
      });
    });
    return std::move(found);
  }
  return {};
}

/// The first loop whose letters can wait; without letters when there is none.
Gathering findGathering(const LetterSearch& search) {
  for (const auto& [variable, text] : findTexts(search)) {
    if (text.isShared) continue;
    bool isFront = text.letters[0].isFront;
    Gathering found = isFront ? gatherInFront(search, text) : gatherAtEnd(search, text);
    if (found.letters.empty() || found.letters.size() > maximumLetters) continue;
    found.variable = variable;
    std::ranges::copy_if(
        text.lengths, std::back_inserter(found.lengths),
        [&](const PlacedNode& length) { return search.nest.isInLoop(length.block, found.loop); });
    return found;
  }
  return {};
}

// --- Letters in the buffer ---

struct LetterWriter : BlockWriter {
  const Gathering& found;
  Id<LirNode> buffer{};
  Id<LirNode> place{};  // a slot: where the letters of the buffer begin, or where they end

  Id<LirNode> currentPlace() { return lirLoad(module, Int64, place); }
  Id<LirNode> waitingLetters() {
    return found.isFront ? subtract(number(bufferSize), currentPlace()) : currentPlace();
  }
  void beginBuffer() { lirStore(module, Int64, number(found.isFront ? bufferSize : 0), place); }
  /// Gives the text what waits.
  void emptyBuffer() {
    const KnownFunctions& known = optimizer.known;
    lirCallFunction(module, found.isFront ? known.stringPutInFront : known.stringPutBehind,
                    {found.variable, found.isFront ? behind(buffer, currentPlace()) : buffer,
                     waitingLetters()});
  }
  /// Calls `write` to append nodes in front of one of the function.
  template <typename Write>
  void writeBefore(const PlacedNode& next, Write write) {
    Id<LirBlock> block = optimizer.graph.blocks[size_t(next.block)];
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    auto at = std::ranges::find(nodes, next.node);
    std::vector<Id<LirNode>> rest(at, nodes.end());
    nodes.erase(at, nodes.end());
    begin(block);
    write();
    std::vector<Id<LirNode>>& written = nodesOf(optimizer, block);
    written.insert(written.end(), rest.begin(), rest.end());
  }
};

void writeEntry(LetterWriter& writer, const LetterSearch& search) {
  LirOptimizer& optimizer = writer.optimizer;
  int loop = writer.found.loop;
  Id<LirBlock> header = optimizer.graph.blocks[size_t(search.headerOf(loop))];
  Id<LirBlock> before = optimizer.graph.blocks[size_t(search.entryOf(loop))];
  writer.beginBetween(before, header);
  writer.beginBuffer();
  lirBranch(writer.module, header);
}

/// Nobody sees the text any more when the program ends.
void writeExits(LetterWriter& writer, const LetterSearch& search) {
  LirOptimizer& optimizer = writer.optimizer;
  int loop = writer.found.loop;
  for (int position : search.loops[size_t(loop)].blocks) {
    Id<LirBlock> block = optimizer.graph.blocks[size_t(position)];
    Set<int> left;
    for (int next : optimizer.graph.successors[size_t(position)]) {
      Id<LirBlock> target = optimizer.graph.blocks[size_t(next)];
      bool isExit = !search.nest.isInLoop(next, loop) && !isPlainFailure(optimizer, target);
      if (!isExit || !left.add(next)) continue;
      writer.beginBetween(block, target);
      writer.emptyBuffer();
      lirBranch(writer.module, target);
    }
  }
}

/// The text is longer by what waits.
void writeLength(LetterWriter& writer, const PlacedNode& length) {
  LirOptimizer& optimizer = writer.optimizer;
  writer.writeBefore(length, [&] {
    Id<LirNode> load = copyNode(optimizer, length.node);
    nodesOf(optimizer, writer.module.currentBlock).push_back(load);
    Id<LirNode> waiting = writer.waitingLetters();
    nodeAt(optimizer, length.node) = {
        .kind = LirOpKind::Add, .type = Int64, .a = load, .b = waiting};
  });
}

/// The letter as a number. Goes on in `slow` when it takes more than one byte.
Id<LirNode> writeCode(LetterWriter& writer, const AddedLetter& letter, Id<LirBlock> slow) {
  LirOptimizer& optimizer = writer.optimizer;
  if (letter.number) {
    Id<LirNode> digit = argumentOf(optimizer, letter.number, 0);
    writer.require(writer.compare(LirCompareCode::UnsignedLess, digit, writer.number(10)), slow);
    return writer.add(digit, writer.number('0'));
  }
  Id<LirNode> call = letter.call.node;
  if (int code = appendedLetter(optimizer, call); code >= 0) return writer.number(code);
  Id<LirNode> character = argumentOf(optimizer, call, letter.isFront ? 2 : 1);
  writer.requireAscii(character, slow);
  return character;
}

/// Writes the letter to the buffer. The old calls stay for a full buffer and for longer letters.
void writeLetter(LetterWriter& writer, const AddedLetter& letter) {
  LirOptimizer& optimizer = writer.optimizer;
  LowIrModule& module = writer.module;
  Id<LirBlock> block = optimizer.graph.blocks[size_t(letter.call.block)];
  std::vector<Id<LirNode>> old{letter.call.node};
  if (letter.number) old = {letter.number, letter.call.node, letter.release};
  Id<LirBlock> rest = splitAtCall(optimizer, block, old.back());
  std::erase_if(nodesOf(optimizer, block),
                [&](Id<LirNode> id) { return std::ranges::find(old, id) != old.end(); });
  module.functions[optimizer.function].blocks.push_back(rest);
  Id<LirBlock> slow = writer.block();

  writer.begin(block);
  Id<LirNode> code = writeCode(writer, letter, slow);
  Id<LirNode> place = writer.currentPlace();
  Id<LirNode> full = writer.number(letter.isFront ? 0 : bufferSize);
  writer.require(writer.compare(LirCompareCode::NotEqual, place, full), slow);
  Id<LirNode> next = writer.add(place, writer.number(letter.isFront ? -1 : 1));
  writer.storeAscii(code, writer.behind(writer.buffer, letter.isFront ? next : place));
  lirStore(module, Int64, next, writer.place);
  lirBranch(module, rest);

  writer.begin(slow);
  writer.emptyBuffer();
  writer.beginBuffer();
  for (Id<LirNode> id : old) {
    nodeAt(optimizer, id).isSlowPath = true;
    nodesOf(optimizer, slow).push_back(id);
  }
  lirBranch(module, rest);
}

}  // namespace

bool gatherLetters(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  LetterSearch search{optimizer, computeDominators(optimizer), {}, {}};
  search.loops = findLoops(optimizer, search.tree);
  if (search.loops.empty()) return false;
  search.nest = findLoopNest(optimizer, search.loops);
  Gathering found = findGathering(search);
  if (found.letters.empty()) return false;

  LowIrModule& module = optimizer.module;
  Id<LirFunction> currentFunction = std::exchange(module.currentFunction, optimizer.function);
  Id<LirBlock> currentBlock = module.currentBlock;
  LetterWriter writer{{optimizer, module}, found};
  writer.buffer = lirNewStackSlot(module, bufferSize, 8);
  writer.place = writer.slot();
  writeEntry(writer, search);
  writeExits(writer, search);
  for (const PlacedNode& length : found.lengths) writeLength(writer, length);
  for (const PlacedNode& use : found.uses) {
    writer.writeBefore(use, [&] {
      writer.emptyBuffer();
      writer.beginBuffer();
    });
  }
  // From the last to the first, so that the earlier calls stay in their block.
  for (size_t i = found.letters.size(); i-- > 0;) writeLetter(writer, found.letters[i]);
  module.currentFunction = currentFunction;
  module.currentBlock = currentBlock;
  growNodeTables(optimizer);
  return true;
}

}  // namespace rung
