#include <algorithm>
#include <array>
#include <optional>

#include "liropt/passes.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr int64_t lettersOfAscii = 128;
constexpr int64_t lettersOfWord = 64;  // with a bit for each

/// Letters that follow one another.
struct LetterRange {
  int64_t first = 0;
  int64_t last = 0;
};

/// None when a letter is not in ASCII.
std::optional<std::vector<LetterRange>> findRanges(std::string_view text) {
  std::array<bool, size_t(lettersOfAscii)> isThere{};
  for (char letter : text) {
    if (uint8_t(letter) >= lettersOfAscii) return {};
    isThere[uint8_t(letter)] = true;
  }
  std::vector<LetterRange> ranges;
  for (int64_t letter = 0; letter < lettersOfAscii; letter++) {
    if (!isThere[size_t(letter)]) continue;
    if (ranges.empty() || ranges.back().last != letter - 1) ranges.push_back({letter, letter});
    ranges.back().last = letter;
  }
  return ranges;
}

/// Asks whether a letter is one of some.
struct LetterTest {
  LirOptimizer& optimizer;
  Id<LirNode> letter{};
  std::vector<Id<LirNode>> nodes{};  // in no block yet

  Id<LirNode> add(Id<LirNode> node) {
    nodes.push_back(node);
    return node;
  }
  Id<LirNode> binary(LirOpKind kind, LirValueType type, Id<LirNode> a, Id<LirNode> b) {
    return add(lirAppendNode(optimizer.module, kind, type, a, b));
  }
  Id<LirNode> number(LirValueType type, int64_t value) {
    return makeIntConstant(optimizer, type, value);
  }
  Id<LirNode> compare(LirCompareCode code, Id<LirNode> a, int64_t b) {
    return add(newCompare(optimizer, code, a, number(Int32, b)));
  }
  Id<LirNode> distanceFrom(int64_t first) {
    return first == 0 ? letter : binary(LirOpKind::Subtract, Int32, letter, number(Int32, first));
  }

  Id<LirNode> isInRange(const LetterRange& range) {
    if (range.first == range.last) return compare(LirCompareCode::Equal, letter, range.first);
    return compare(LirCompareCode::UnsignedLessOrEqual, distanceFrom(range.first),
                   range.last - range.first);
  }

  /// For the letters of a word from the first one on.
  Id<LirNode> isInWord(int64_t first, const std::vector<LetterRange>& ranges) {
    uint64_t letters = 0;
    for (int64_t i = 0; i < lettersOfWord; i++) {
      bool isThere = std::ranges::any_of(ranges, [letter = first + i](const LetterRange& range) {
        return letter >= range.first && letter <= range.last;
      });
      letters |= uint64_t(isThere) << i;
    }
    Id<LirNode> distance = distanceFrom(first);
    Id<LirNode> isInside = compare(LirCompareCode::UnsignedLess, distance, lettersOfWord);
    Id<LirNode> place =
        add(lirAppendNode(optimizer.module, LirOpKind::ZeroExtend, Int64, distance));
    Id<LirNode> bits =
        binary(LirOpKind::LogicalShiftRight, Int64, number(Int64, int64_t(letters)), place);
    Id<LirNode> bit = binary(LirOpKind::And, Int64, bits, number(Int64, 1));
    Id<LirNode> isThere = add(lirAppendNode(optimizer.module, LirOpKind::Truncate, Int8, bit));
    return binary(LirOpKind::And, Int8, isInside, isThere);
  }

  Id<LirNode> isOneOf(const std::vector<LetterRange>& ranges) {
    constexpr size_t maximumRanges = 3;
    if (ranges.empty()) return number(Int8, 0);
    if (ranges.size() > maximumRanges) {
      int64_t first = ranges.front().first;
      if (ranges.back().last < first + lettersOfWord) return isInWord(first, ranges);
      return binary(LirOpKind::Or, Int8, isInWord(0, ranges), isInWord(lettersOfWord, ranges));
    }
    Id<LirNode> result = isInRange(ranges[0]);
    for (size_t i = 1; i < ranges.size(); i++)
      result = binary(LirOpKind::Or, Int8, result, isInRange(ranges[i]));
    return result;
  }
};

}  // namespace

bool searchKnownLetters(LirOptimizer& optimizer) {
  Id<LirFunction> search = optimizer.known.stringContainsChar;
  if (!search) return false;
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    for (size_t i = 0; i < nodes.size(); i++) {
      if (calleeFunction(optimizer, nodes[i]) != search) continue;
      const LirNode& call = nodeAt(optimizer, nodes[i]);
      const LirNode& text = nodeAt(optimizer, lirOperand(optimizer.module, call, 0));
      const Text* known = text.kind == LirOpKind::SymbolAddress
                              ? optimizer.module.stringObjects.find(text.symbol)
                              : nullptr;
      if (known == nullptr) continue;
      std::optional<std::vector<LetterRange>> ranges = findRanges(known->view());
      if (!ranges) continue;
      LetterTest test{optimizer, lirOperand(optimizer.module, call, 1)};
      Id<LirNode> result = test.isOneOf(*ranges);
      growNodeTables(optimizer);
      optimizer.replacement[nodes[i]] = result;
      nodes.erase(nodes.begin() + int64_t(i));
      nodes.insert(nodes.begin() + int64_t(i), test.nodes.begin(), test.nodes.end());
      i += test.nodes.size() - 1;
      changed = true;
    }
  }
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
