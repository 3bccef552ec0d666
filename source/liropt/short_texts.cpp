#include <algorithm>
#include <array>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

namespace rung {
namespace {

using enum LirValueType;

/// Which letters of a text a call compares.
enum class ComparedPart : uint8_t { All, Start, End };

/// A call that compares a text with one that the program knows.
struct TextCompare {
  ComparedPart part = ComparedPart::All;
  Id<LirBlock> block{};
  Id<LirNode> call{};
  Id<LirNode> text{};
  std::string_view known{};
};

void addTextCompare(const LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call,
                    std::vector<TextCompare>& compares) {
  constexpr size_t maximumPart = 16;
  const KnownFunctions& known = optimizer.known;
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  if (!callee) return;
  ComparedPart part = callee == known.stringStartsWith ? ComparedPart::Start
                      : callee == known.stringEndsWith ? ComparedPart::End
                                                       : ComparedPart::All;
  if (part == ComparedPart::All && callee != known.stringEquals) return;
  std::array<Id<LirNode>, 2> texts{lirOperand(optimizer.module, nodeAt(optimizer, call), 0),
                                   lirOperand(optimizer.module, nodeAt(optimizer, call), 1)};
  if (part != ComparedPart::All) {
    const Text* text = findKnownText(optimizer, texts[1]);
    if (text != nullptr && text->view().size() <= maximumPart)
      compares.push_back({part, block, call, texts[0], text->view()});
    return;
  }
  if (findShortText(optimizer, texts[0]) != nullptr) std::swap(texts[0], texts[1]);
  if (const Text* text = findShortText(optimizer, texts[1]))
    compares.push_back({part, block, call, texts[0], text->view()});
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
    size_t size = left > 6 ? 8 : left > 2 ? 4 : left;
    int64_t bytes = 0;
    for (size_t i = std::min(size, left); i-- > 0;) bytes = bytes << 8 | uint8_t(text[at + i]);
    LirValueType type = size == 8 ? Int64 : size == 4 ? Int32 : size == 2 ? Int16 : Int8;
    Id<LirNode> word = lirRawLoad(module, type, lirAddOffset(module, data, int64_t(at)));
    if (size > left) {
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

void writeCompare(LirOptimizer& optimizer, const TextCompare& compare) {
  LowIrModule& module = optimizer.module;
  Id<LirBlock> rest = splitAtCall(optimizer, compare.block, compare.call);
  Id<LirBlock> bytes = newBlock(optimizer, {});
  std::vector<Id<LirBlock>>& blocks = module.functions[optimizer.function].blocks;
  blocks.push_back(rest);
  module.currentBlock = compare.block;
  Id<LirNode> size =
      lirRawLoad(module, Int64, lirAddOffset(module, compare.text, TextObject::size));
  Id<LirNode> knownSize = lirIntConst(module, Int64, int64_t(compare.known.size()));
  bool isWhole = compare.part == ComparedPart::All;
  Id<LirNode> hasSize =
      lirIntCompare(module, isWhole ? LirCompareCode::Equal : LirCompareCode::SignedGreaterOrEqual,
                    size, knownSize);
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

const Text* findShortText(const LirOptimizer& optimizer, Id<LirNode> value) {
  constexpr size_t maximumSize = 8;
  const Text* text = findKnownText(optimizer, value);
  return text == nullptr || text->view().size() > maximumSize ? nullptr : text;
}

bool compareShortTexts(LirOptimizer& optimizer) {
  std::vector<TextCompare> compares = findTextCompares(optimizer);
  // From the end, so that what is left of a block still has the calls before.
  for (size_t i = compares.size(); i-- > 0;) writeCompare(optimizer, compares[i]);
  return !compares.empty();
}

}  // namespace rung
