/*
 * Replaces a search for a letter in a known text by direct tests of the letter. The text becomes
 * sorted ranges of letters; up to three ranges are compared one by one, and more are looked up as
 * bits of one or two 64-bit words. TestChain strings the tests together as blocks that meet in
 * `rest`, where a phi takes the place of the result of the call. The searches are all found before
 * the first is written, because writing splits blocks.
 */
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

/// A search for a letter in a text that the program knows.
struct LetterSearch {
  Id<LirBlock> block{};
  Id<LirNode> call{};
  std::vector<LetterRange> ranges;
};

/// None when a letter is not in ASCII.
std::optional<std::vector<LetterRange>> findRanges(std::string_view text) {
  // A table by letter makes the order and the repeats in the text irrelevant, and reading it
  // upwards gives sorted ranges that do not touch.
  std::array<bool, size_t(lettersOfAscii)> isThere{};
  for (char letter : text) {
    // The cast matters where char is signed: such a byte would be negative, pass this test and
    // index before the table.
    if (uint8_t(letter) >= lettersOfAscii) return {};
    isThere[uint8_t(letter)] = true;
  }
  std::vector<LetterRange> ranges;
  for (int64_t letter = 0; letter < lettersOfAscii; letter++) {
    if (!isThere[size_t(letter)]) continue;
    // "cabx" gives 97 to 99 and 120 to 120: b and c extend the range of a, while x does not follow
    // c and opens its own.
    if (ranges.empty() || ranges.back().last != letter - 1) ranges.push_back({letter, letter});
    ranges.back().last = letter;
  }
  return ranges;
}

std::vector<LetterSearch> findSearches(const LirOptimizer& optimizer) {
  std::vector<LetterSearch> found;
  Id<LirFunction> search = optimizer.known.stringContainsChar;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> id : optimizer.module.blocks[block].nodes) {
      if (!search || calleeFunction(optimizer, id) != search) continue;
      const Text* known =
          findKnownText(optimizer, lirOperand(optimizer.module, nodeAt(optimizer, id), 0));
      if (known == nullptr) continue;
      if (std::optional<std::vector<LetterRange>> ranges = findRanges(known->view()))
        found.push_back({block, id, std::move(*ranges)});
    }
  }
  return found;
}

Id<LirNode> isInRange(LowIrModule& module, Id<LirNode> letter, const LetterRange& range) {
  Id<LirNode> first = lirIntConst(module, Int32, range.first);
  if (range.first == range.last) return lirIntCompare(module, LirCompareCode::Equal, letter, first);
  // One unsigned comparison checks both ends. For '0' to '9', '5' gives 53 - 48 = 5, which is at
  // most 9, while '/' gives 47 - 48, which wraps to 4294967295 and fails.
  return lirIntCompare(module, LirCompareCode::UnsignedLessOrEqual,
                       lirNewNode(module, LirOpKind::Subtract, Int32, letter, first),
                       lirIntConst(module, Int32, range.last - range.first));
}

/// A bit for each of the letters from the first one on.
Id<LirNode> wordOfLetters(LowIrModule& module, int64_t first,
                          const std::vector<LetterRange>& ranges) {
  uint64_t letters = 0;
  for (const LetterRange& range : ranges) {
    for (int64_t letter = range.first; letter <= range.last; letter++) {
      // Letters outside the 64 from `first` on are skipped, which also keeps the shift below 64.
      // With `first` at 64, 'a' (97) sets bit 33.
      if (letter >= first && letter < first + lettersOfWord) letters |= 1ULL << (letter - first);
    }
  }
  return lirIntConst(module, Int64, int64_t(letters));
}

/// The tests of a letter one behind the other: each but the last one leads on when it fails.
struct TestChain {
  LirOptimizer& optimizer;
  Id<LirBlock> rest{};  // where the result is known
  std::vector<Id<LirBlock>> ways{};
  std::vector<Id<LirNode>> results{};

  /// The search ends here with the result when the condition is not `goesOn`.
  void add(Id<LirNode> condition, bool goesOn) {
    LowIrModule& module = optimizer.module;
    ways.push_back(module.currentBlock);
    // Leaving on a condition that holds means found, so 1; leaving on one that had to hold to go
    // on means not found, so 0. Entry i of `results` belongs to entry i of `ways`.
    results.push_back(lirIntConst(module, Int8, goesOn ? 0 : 1));
    Id<LirBlock> next = newBlock(optimizer, {});
    module.functions[optimizer.function].blocks.push_back(next);
    lirCondBranch(module, condition, goesOn ? next : rest, goesOn ? rest : next);
    module.currentBlock = next;
  }
  // To be called once, after the last add: the phi needs a value for every block that leads to
  // `rest`.
  Id<LirNode> end(Id<LirNode> result) {
    LowIrModule& module = optimizer.module;
    ways.push_back(module.currentBlock);
    results.push_back(result);
    lirBranch(module, rest);
    Id<LirNode> phi = lirAppendPhi(module, Int8, ways, results);
    insertPhi(optimizer, rest, phi);
    return phi;
  }
};

void writeSearch(LirOptimizer& optimizer, const LetterSearch& search) {
  constexpr size_t maximumRanges = 3;
  LowIrModule& module = optimizer.module;
  const std::vector<LetterRange>& ranges = search.ranges;
  Id<LirNode> letter = lirOperand(module, nodeAt(optimizer, search.call), 1);
  TestChain chain{optimizer, splitAtCall(optimizer, search.block, search.call)};
  module.functions[optimizer.function].blocks.push_back(chain.rest);
  module.currentBlock = search.block;
  Id<LirNode> result;
  // An empty text contains no letter. The ranges[0] and back() below rely on this case being
  // handled first.
  if (ranges.empty()) {
    result = lirIntConst(module, Int8, 0);
  } else if (ranges.size() <= maximumRanges) {
    for (size_t i = 0; i + 1 < ranges.size(); i++)
      chain.add(isInRange(module, letter, ranges[i]), false);
    result = isInRange(module, letter, ranges.back());
  } else {
    // Letters from 'A' (65) to 'z' (122) fit, as 122 is less than 65 + 64, and the word starts at
    // 'A'. From ' ' (32) to 'z' they do not, so two words cover 0 to 63 and 64 to 127.
    bool fitsWord = ranges.back().last < ranges[0].first + lettersOfWord;
    int64_t first = fitsWord ? ranges[0].first : 0;
    int64_t count = fitsWord ? lettersOfWord : lettersOfAscii;
    // Letters that the words do not cover have to leave with 0 first, since the shift below has no
    // bit for them.
    chain.add(isInRange(module, letter, {first, first + count - 1}), true);
    Id<LirNode> place = lirNewNode(
        module, LirOpKind::ZeroExtend, Int64,
        lirNewNode(module, LirOpKind::Subtract, Int32, letter, lirIntConst(module, Int32, first)));
    Id<LirNode> letters = wordOfLetters(module, first, ranges);
    if (!fitsWord) {
      Id<LirNode> isLow = lirIntCompare(module, LirCompareCode::UnsignedLess, letter,
                                        lirIntConst(module, Int32, lettersOfWord));
      letters =
          lirSelect(module, isLow, letters, wordOfLetters(module, lettersOfWord, ranges), Int64);
    }
    // Moves the bit of the letter to the lowest place: in a word that starts at 'A' (65), 'C' (67)
    // is shifted down by 2, and the And drops the letters above it.
    Id<LirNode> bits = lirNewNode(module, LirOpKind::LogicalShiftRight, Int64, letters, place);
    Id<LirNode> bit =
        lirNewNode(module, LirOpKind::And, Int64, bits, lirIntConst(module, Int64, 1));
    result = lirIntCompare(module, LirCompareCode::NotEqual, bit, lirIntConst(module, Int64, 0));
  }
  result = chain.end(result);
  growNodeTables(optimizer);
  optimizer.replacement[search.call] = result;
}

}  // namespace

bool searchKnownLetters(LirOptimizer& optimizer) {
  std::vector<LetterSearch> searches = findSearches(optimizer);
  // From the end, so that what is left of a block still has the calls before.
  for (size_t i = searches.size(); i-- > 0;) writeSearch(optimizer, searches[i]);
  return !searches.empty();
}

}  // namespace rung
