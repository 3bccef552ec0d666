/*
 * Replaces library calls that compare a text with a short known one by loads and integer compares
 * in the calling code. All candidates are collected first, since writing one splits its block.
 * Whole texts, beginnings and ends are tested by size and then by bytes, with no call left. A part
 * given by character positions is compared in place only when the text has as many bytes as
 * characters; otherwise a copy of the call answers. In each case the new answer is entered in
 * `optimizer.replacement` for the old call; its uses are not rewritten here.
 */
#include <algorithm>
#include <array>
#include <tuple>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

namespace rung {
namespace {

using enum LirValueType;

/// Which letters of a text a call compares.
enum class ComparedPart : uint8_t { All, Start, End };

/// A call that compares a text, or a part of one, with a text that the program knows.
struct TextCompare {
  Id<LirBlock> block{};
  Id<LirNode> call{};
  Id<LirNode> text{};
  // Points into a text of `module.stringObjects` and is no copy, so that text has to outlive this
  // entry.
  std::string_view known{};
  // Also decides which writer `compareShortTexts` takes, so it must stay unset for calls other
  // than part compares.
  Id<LirNode> start{};  // of the part, in characters; none for whole texts
  Id<LirNode> end{};
  ComparedPart part = ComparedPart::All;
};

/// Adds the call when it is such a one.
void addTextCompare(const LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call,
                    std::vector<TextCompare>& compares) {
  // Up to 16 bytes take at most three loads in `compareBytes`: 13 are read as 8, 4 and 1.
  constexpr size_t maximumEnd = 16;
  const KnownFunctions& known = optimizer.known;
  auto operand = [&](int i) { return lirOperand(optimizer.module, nodeAt(optimizer, call), i); };
  auto addEnd = [&](ComparedPart part) {
    const Text* text = findKnownText(optimizer, operand(1));
    if (text == nullptr || text->view().size() > maximumEnd) return;
    compares.push_back(
        {.block = block, .call = call, .text = operand(0), .known = text->view(), .part = part});
  };
  if (isCallOf(optimizer, call, known.stringStartsWith)) return addEnd(ComparedPart::Start);
  if (isCallOf(optimizer, call, known.stringEndsWith)) return addEnd(ComparedPart::End);
  if (isCallOf(optimizer, call, known.stringPartEquals)) {
    const Text* text = findShortText(optimizer, operand(3));
    // An empty text is left to the library, because `compareBytes` gives no node for one and
    // `writePartCompare` does not handle that.
    if (text != nullptr && !text->empty())
      compares.push_back({block, call, operand(0), text->view(), operand(1), operand(2)});
    return;
  }
  if (!isCallOf(optimizer, call, known.stringEquals)) return;
  std::array<Id<LirNode>, 2> texts{operand(0), operand(1)};
  // Equality does not depend on the order, so a known text on the left moves to the right. When
  // both are known, the left one becomes the constant and the other is read like an unknown text.
  if (findShortText(optimizer, texts[0]) != nullptr) std::swap(texts[0], texts[1]);
  if (const Text* text = findShortText(optimizer, texts[1]))
    compares.push_back({.block = block, .call = call, .text = texts[0], .known = text->view()});
}

std::vector<TextCompare> findTextCompares(const LirOptimizer& optimizer) {
  std::vector<TextCompare> found;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> id : optimizer.module.blocks[block].nodes)
      addTextCompare(optimizer, block, id, found);
  }
  return found;
}

/// Whether the bytes at the address are those of the text. One byte behind them may be read, which
/// does not count: parts of texts go on there.
Id<LirNode> compareBytes(LowIrModule& module, Id<LirNode> data, std::string_view text) {
  Id<LirNode> result{};
  for (size_t at = 0; at < text.size();) {
    size_t left = text.size() - at;
    // Seven bytes are read as 8 and three as 4, which saves loads; the one byte too many is
    // shifted out below. Five are read as 4 and 1, six as 4 and 2.
    size_t size = left > 6 ? 8 : left > 2 ? 4 : left;
    int64_t bytes = 0;
    // Goes from the last byte to the first, so that the first character ends up lowest, as a
    // little-endian load has it. "abc" gives 0x636261.
    for (size_t i = std::min(size, left); i-- > 0;) bytes = bytes << 8 | uint8_t(text[at + i]);
    LirValueType type = size == 8 ? Int64 : size == 4 ? Int32 : size == 2 ? Int16 : Int8;
    Id<LirNode> word = lirRawLoad(module, type, lirAddOffset(module, data, int64_t(at)));
    if (size > left) {
      // The byte read too many is the highest of the word, so shifting both sides left by 8 drops
      // it. For "abc" the constant becomes 0x63626100, whatever the fourth byte in memory is.
      bytes <<= 8;
      word = lirNewNode(module, LirOpKind::ShiftLeft, type, word, lirIntConst(module, type, 8));
    }
    Id<LirNode> isSame =
        lirIntCompare(module, LirCompareCode::Equal, word, lirIntConst(module, type, bytes));
    result = result ? lirNewNode(module, LirOpKind::And, Int8, result, isSame) : isSame;
    at += size;
  }
  return result;
}

/// Where the part begins and how long it is in a text of `count` characters.
std::pair<Id<LirNode>, Id<LirNode>> findPart(LowIrModule& module, const TextCompare& compare,
                                             Id<LirNode> count) {
  // Limits a value to the range from `low` to `count`.
  auto clamp = [&](Id<LirNode> value, Id<LirNode> low) {
    Id<LirNode> isHigh = lirIntCompare(module, LirCompareCode::SignedGreater, value, count);
    value = lirSelect(module, isHigh, count, value, Int64);
    Id<LirNode> isLow = lirIntCompare(module, LirCompareCode::SignedLess, value, low);
    return lirSelect(module, isLow, low, value, Int64);
  };
  Id<LirNode> first = clamp(compare.start, lirIntConst(module, Int64, 0));
  // The end is limited from below by the limited start, so the length is never negative. With 5
  // characters, 3 to 9 gives start 3 and length 2, while 4 to 2 gives start 4 and length 0.
  return {first, lirNewNode(module, LirOpKind::Subtract, Int64, clamp(compare.end, first), first)};
}

/// Compares the part where it stands when each character of the text takes one byte.
void writePartCompare(LirOptimizer& optimizer, const TextCompare& compare) {
  LowIrModule& module = optimizer.module;
  auto length = int64_t(compare.known.size());
  Id<LirBlock> rest = splitAtCall(optimizer, compare.block, compare.call);
  // The slow path needs a node of its own: the old call is replaced by the phi, which takes this
  // copy as one of its values.
  Id<LirNode> call = copyNode(optimizer, compare.call);
  Id<LirBlock> plain = newBlock(optimizer, {});
  Id<LirBlock> bytes = newBlock(optimizer, {});
  Id<LirBlock> other = newBlock(optimizer, {call, newBranch(optimizer, rest)});
  std::vector<Id<LirBlock>> added{plain, bytes, other, rest};
  nodeAt(optimizer, nodesOf(optimizer, other).back()).isSlowPath = true;
  module.currentBlock = compare.block;
  auto header = [&](LirValueType type, int64_t word) {
    return lirRawLoad(module, type, lirAddOffset(module, compare.text, word));
  };
  Id<LirNode> count = header(Int64, TextObject::count);
  // With as many bytes as characters, a character position is also a byte offset. Only then may
  // the start be added to the address.
  Id<LirNode> isPlain =
      lirIntCompare(module, LirCompareCode::Equal, header(Int64, TextObject::size), count);
  Id<LirNode> differs = lirIntConst(module, Int8, 0);
  lirCondBranch(module, isPlain, plain, other);
  module.currentBlock = plain;
  // The blocks that go straight to `rest` with the answer false; the phi below needs one value for
  // each.
  std::vector<Id<LirBlock>> ways{plain};
  Id<LirNode> first = compare.start;
  if (splitSum(optimizer, compare.end) == std::pair(compare.start, length)) {
    // Such a part is as long unless it begins before the text or too close to the end.
    Id<LirBlock> inside = newBlock(optimizer, {});
    added.push_back(inside);
    ways.push_back(inside);
    // With 5 characters and a part of 2, the last possible start is 3. In a text shorter than the
    // part this is negative, and then no start passes both this test and the one for 0.
    Id<LirNode> last =
        lirNewNode(module, LirOpKind::Subtract, Int64, count, lirIntConst(module, Int64, length));
    lirCondBranch(module,
                  lirIntCompare(module, LirCompareCode::SignedLessOrEqual, compare.start, last),
                  inside, rest);
    module.currentBlock = inside;
    lirCondBranch(module,
                  lirIntCompare(module, LirCompareCode::SignedGreaterOrEqual, compare.start,
                                lirIntConst(module, Int64, 0)),
                  bytes, rest);
  } else {
    Id<LirNode> size{};
    // Start and end are unrelated here, so the length is only known at run time and has to equal
    // that of the known text before any byte is read.
    std::tie(first, size) = findPart(module, compare, count);
    lirCondBranch(
        module,
        lirIntCompare(module, LirCompareCode::Equal, size, lirIntConst(module, Int64, length)),
        bytes, rest);
  }
  module.currentBlock = bytes;
  Id<LirNode> data = header(Pointer, TextObject::data);
  Id<LirNode> isSame = compareBytes(
      module, lirNewNode(module, LirOpKind::Offset, Pointer, data, first), compare.known);
  lirBranch(module, rest);
  // Must follow the order of `ways`: false for `plain` and, if there is one, `inside`, then the
  // result of the bytes, then that of the call.
  std::vector<Id<LirNode>> answers(ways.size(), differs);
  ways.insert(ways.end(), {bytes, other});
  answers.insert(answers.end(), {isSame, call});
  Id<LirNode> phi = lirAppendPhi(module, Int8, ways, answers);
  insertPhi(optimizer, rest, phi);
  addBlocks(optimizer, added);
  growNodeTables(optimizer);
  optimizer.replacement[compare.call] = phi;
}

void writeCompare(LirOptimizer& optimizer, const TextCompare& compare) {
  LowIrModule& module = optimizer.module;
  Id<LirBlock> rest = splitAtCall(optimizer, compare.block, compare.call);
  Id<LirBlock> bytes = newBlock(optimizer, {});
  std::vector<Id<LirBlock>>& blocks = module.functions[optimizer.function].blocks;
  // Added before the early return below, as both outcomes need it; `bytes` joins only when there
  // is something to load.
  blocks.push_back(rest);
  module.currentBlock = compare.block;
  Id<LirNode> size =
      lirRawLoad(module, Int64, lirAddOffset(module, compare.text, TextObject::size));
  Id<LirNode> knownSize = lirIntConst(module, Int64, int64_t(compare.known.size()));
  bool isWhole = compare.part == ComparedPart::All;
  // Sizes count bytes, not characters, so this holds for letters of several bytes too, and no call
  // has to remain as a fallback.
  Id<LirNode> hasSize =
      lirIntCompare(module, isWhole ? LirCompareCode::Equal : LirCompareCode::SignedGreaterOrEqual,
                    size, knownSize);
  // Without bytes to compare, the size test is the whole answer: equal to 0 for whole texts, at
  // least 0 for beginnings and ends.
  if (compare.known.empty()) {
    lirBranch(module, rest);
    optimizer.replacement[compare.call] = hasSize;
    return;
  }
  blocks.push_back(bytes);
  Id<LirNode> differs = lirIntConst(module, Int8, 0);
  lirCondBranch(module, hasSize, bytes, rest);
  module.currentBlock = bytes;
  Id<LirNode> data =
      lirRawLoad(module, Pointer, lirAddOffset(module, compare.text, TextObject::data));
  if (compare.part == ComparedPart::End) {
    // Cannot be negative, since this block is entered only when the text is at least as long. For
    // 10 bytes and a known end of 4, the compare begins at byte 6.
    Id<LirNode> start = lirNewNode(module, LirOpKind::Subtract, Int64, size, knownSize);
    data = lirNewNode(module, LirOpKind::Offset, Pointer, data, start);
  }
  Id<LirNode> isSame = compareBytes(module, data, compare.known);
  lirBranch(module, rest);
  Id<LirNode> phi = lirAppendPhi(module, Int8, {compare.block, bytes}, {differs, isSame});
  insertPhi(optimizer, rest, phi);
  growNodeTables(optimizer);
  optimizer.replacement[compare.call] = phi;
}

}  // namespace

const Text* findKnownText(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& node = nodeAt(optimizer, value);
  return node.kind == LirOpKind::SymbolAddress ? optimizer.module.stringObjects.find(node.symbol)
                                               : nullptr;
}

// Up to 8 bytes take at most two loads in `compareBytes`. Gives null for values that are not known
// as well as for longer texts.
const Text* findShortText(const LirOptimizer& optimizer, Id<LirNode> value) {
  constexpr size_t maximumSize = 8;
  const Text* text = findKnownText(optimizer, value);
  return text == nullptr || text->view().size() > maximumSize ? nullptr : text;
}

bool compareShortTexts(LirOptimizer& optimizer) {
  // The list is complete before the first change, because the writers split blocks and add new
  // ones to the function.
  std::vector<TextCompare> compares = findTextCompares(optimizer);
  // From the end, so that what is left of a block still has the calls before.
  for (size_t i = compares.size(); i-- > 0;) {
    (compares[i].start ? writePartCompare : writeCompare)(optimizer, compares[i]);
  }
  return !compares.empty();
}

}  // namespace rung
