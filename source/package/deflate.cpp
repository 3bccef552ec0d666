/*
 * Turns bytes into a raw DEFLATE stream, mostly by way of tokens. Level 0 and empty input are
 * stored as they are, levels 1 to 9 walk hash chains and decide token by token, and level 10
 * computes a cheapest path through one chunk after another or takes it from the cache. Tokens
 * reach the output through `writeDeflateBlock`, which weighs three forms of block by their size in
 * bits. The paths share `DeflateState`, whose `group` must then hold just the tokens for the input
 * from `blockStart` to the given end. The block with the final flag has to come last.
 */
#include "package/deflate.h"

#include <algorithm>
#include <array>
#include <bit>

#include "package/huffman_codes.h"
#include "package/match_trees.h"

namespace rung {
namespace {

constexpr int literalSymbols = 286;
constexpr int distanceSymbols = 30;
constexpr int endOfBlock = 256;
constexpr int64_t windowSize = MatchTrees::windowSize;
constexpr int64_t longestMatch = MatchTrees::longestMatch;
constexpr size_t tokensInBlock = 16384;
constexpr int bestLevel = 10;

/// How far each level follows the chain of places with the same three bytes, and the length that it
/// is content with.
struct SearchEffort {
  int chainBudget = 0;
  int64_t niceLength = 0;
  bool isLazy = false;  // looks whether the next byte begins a longer match
};
// The index is the level. The empty first entry keeps it so, as level 0 does not search; level 10
// has no entry because it goes to `deflateChunks`.
constexpr SearchEffort searchEfforts[] = {{},
                                          {4, 32, false},
                                          {8, 32, false},
                                          {16, 32, false},
                                          {32, 32, true},
                                          {64, 32, true},
                                          {128, 128, true},
                                          {256, 128, true},
                                          {1024, 258, true},
                                          {4096, 258, true}};

/// A byte, when the length is 0, or the repetition of what stands `distance` bytes before.
struct Token {
  uint16_t length = 0;
  uint16_t value = 0;
};

/// A symbol with the bits that follow it.
struct CodedNumber {
  int symbol = 0;
  int extraWidth = 0;
  int extra = 0;
};

// From length 11 on, four symbols share each number of extra bits: the top three bits of `rest`
// choose the symbol and the lower ones follow as they are. For length 13, `rest` is 10 and `width`
// 1, which gives the symbol 261 + 4 + 5 - 4 = 266 and `extra` 0.
CodedNumber codeLength(int length) {
  // The formula below would give 258 the symbol 284 with 31 in five extra bits. The format has a
  // symbol of its own for it, without extra bits.
  if (length == longestMatch) return {285, 0, 0};
  int rest = length - 3;
  if (rest < 8) return {257 + rest, 0, 0};
  int width = std::bit_width(unsigned(rest)) - 3;
  return {261 + width * 4 + (rest >> width) - 4, width, rest & ((1 << width) - 1)};
}

// Two symbols share each number of extra bits, and the second highest bit of `rest` chooses
// between them. For distance 100, `rest` is 99 and `width` 5, so the symbol is 12 + 1 = 13 and
// `extra` 3, counted from 97, where symbol 13 begins.
CodedNumber codeDistance(int distance) {
  int rest = distance - 1;
  if (rest < 4) return {rest, 0, 0};
  int width = std::bit_width(unsigned(rest)) - 2;
  return {2 * (width + 1) + (rest >> width & 1), width, rest & ((1 << width) - 1)};
}

/// Tokens and how often each symbol occurs in them.
struct TokenGroup {
  std::vector<Token> tokens;
  std::array<int64_t, literalSymbols> literals{};
  std::array<int64_t, distanceSymbols> distances{};
  int64_t extraBits = 0;

  // Keeps the counts in step with the tokens, so that the size of a block can be worked out
  // without another walk over them. The end of the block is not counted here; `countBits` and
  // `newDynamicHeader` add it.
  void add(Token token) {
    tokens.push_back(token);
    if (token.length == 0) {
      literals[token.value]++;
      return;
    }
    CodedNumber length = codeLength(token.length);
    CodedNumber distance = codeDistance(token.value);
    literals[size_t(length.symbol)]++;
    distances[size_t(distance.symbol)]++;
    extraBits += length.extraWidth + distance.extraWidth;
  }
  // The tokens of `other` must continue the input where these end, since they are written in this
  // order.
  void addAll(const TokenGroup& other) {
    tokens.insert(tokens.end(), other.tokens.begin(), other.tokens.end());
    for (size_t i = 0; i < literals.size(); i++) literals[i] += other.literals[i];
    for (size_t i = 0; i < distances.size(); i++) distances[i] += other.distances[i];
    extraBits += other.extraBits;
  }
};

/// The code lengths of a dynamic block, and how they are written themselves.
struct DynamicHeader {
  std::vector<uint8_t> literalLengths;
  std::vector<uint8_t> distanceLengths;
  int literalCount = literalSymbols;
  int distanceCount = distanceSymbols;
  int lengthCount = 19;
  std::vector<CodedNumber> runs;
  std::vector<uint8_t> runLengths;
  int64_t blockBits = 0;  // with the tokens
};

constexpr uint8_t lengthOrder[] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                   11, 4,  12, 3, 13, 2, 14, 1, 15};

// Symbol 16 repeats the length before it 3 to 6 times, 17 stands for 3 to 10 zeros and 18 for 11
// to 138. A value other than 0 must therefore be written once before it can be repeated: nine
// times 5 becomes 5, then 16 with extra 3 for six more, then two plain 5s. Of 140 zeros, 138 go
// into one symbol 18 and two are written singly.
void addRuns(std::vector<CodedNumber>& runs, int value, int count) {
  if (value != 0) {
    runs.push_back({value, 0, 0});
    count--;
    for (; count >= 3; count -= std::min(count, 6)) runs.push_back({16, 2, std::min(count, 6) - 3});
  } else {
    for (; count >= 11; count -= std::min(count, 138)) {
      runs.push_back({18, 7, std::min(count, 138) - 11});
    }
    if (count >= 3) {
      runs.push_back({17, 3, count - 3});
      count = 0;
    }
  }
  for (; count > 0; count--) runs.push_back({value, 0, 0});
}

/// What the tokens take, without the header, in a code with these lengths.
int64_t countBits(const TokenGroup& group, std::span<const uint8_t> literalLengths,
                  std::span<const uint8_t> distanceLengths) {
  int64_t bits = group.extraBits + literalLengths[endOfBlock];
  for (size_t i = 0; i < group.literals.size(); i++) bits += group.literals[i] * literalLengths[i];
  for (size_t i = 0; i < group.distances.size(); i++) {
    bits += group.distances[i] * distanceLengths[i];
  }
  return bits;
}

DynamicHeader newDynamicHeader(const TokenGroup& group) {
  DynamicHeader header;
  std::array<int64_t, literalSymbols> literals = group.literals;
  // Each block ends with this symbol once, so it needs a code although no token stands for it.
  literals[endOfBlock] = 1;
  header.literalLengths = buildHuffmanLengths(literals, 15);
  header.distanceLengths = buildHuffmanLengths(group.distances, 15);
  std::vector<uint8_t>& distances = header.distanceLengths;
  // Keeps the distance code from being empty: symbol 0 gets a code of one bit.
  if (std::all_of(distances.begin(), distances.end(), [](int l) { return l == 0; })) {
    distances[0] = 1;
  }
  // Zeros at the end of both lists are not sent. The counts stop at 257 and 1, the least that the
  // header can express, while the lists keep their full size for `countBits` and for building the
  // codes.
  int& literalCount = header.literalCount;
  int& distanceCount = header.distanceCount;
  while (literalCount > 257 && header.literalLengths[size_t(literalCount - 1)] == 0) literalCount--;
  while (distanceCount > 1 && distances[size_t(distanceCount - 1)] == 0) distanceCount--;

  // The format treats both lists as one sequence, so a run may begin among the literals and go on
  // among the distances.
  std::vector<uint8_t> all(header.literalLengths.begin(),
                           header.literalLengths.begin() + literalCount);
  all.insert(all.end(), distances.begin(), distances.begin() + distanceCount);
  for (size_t start = 0, end = 0; start < all.size(); start = end) {
    while (end < all.size() && all[end] == all[start]) end++;
    addRuns(header.runs, all[start], int(end - start));
  }
  std::array<int64_t, 19> counts{};
  for (const CodedNumber& run : header.runs) counts[size_t(run.symbol)]++;
  // These lengths are written in three bits each, hence the limit of 7.
  header.runLengths = buildHuffmanLengths(counts, 7);
  // The lengths go out in the order of `lengthOrder`, so the zeros that can be dropped are those
  // at its end, not at the end of `runLengths`. At least four are sent.
  int& lengthCount = header.lengthCount;
  while (lengthCount > 4 && header.runLengths[lengthOrder[lengthCount - 1]] == 0) lengthCount--;
  header.blockBits =
      14 + 3 * lengthCount + countBits(group, header.literalLengths, header.distanceLengths);
  for (const CodedNumber& run : header.runs) {
    header.blockBits += header.runLengths[size_t(run.symbol)] + run.extraWidth;
  }
  return header;
}

// The order is fixed by the format: a reader needs the three counts to know how many lengths
// follow, and the lengths of the run symbols to decode the runs. Canonical codes follow from their
// lengths alone, so the codes themselves are not sent.
void writeDynamicHeader(DeflateBitWriter& out, const DynamicHeader& header) {
  out.writeBits(uint64_t(header.literalCount - 257), 5);
  out.writeBits(uint64_t(header.distanceCount - 1), 5);
  out.writeBits(uint64_t(header.lengthCount - 4), 4);
  for (int i = 0; i < header.lengthCount; i++) {
    out.writeBits(header.runLengths[lengthOrder[i]], 3);
  }
  HuffmanCodeSet codes = buildCanonicalCodes(header.runLengths);
  for (const CodedNumber& run : header.runs) {
    codes.write(out, run.symbol);
    out.writeBits(uint64_t(run.extra), run.extraWidth);
  }
}

// Has 288 entries although symbols 286 and 287 never occur. They take up two codes of eight bits,
// and without them the codes of nine bits for the bytes 144 to 255 would start at other values
// than readers expect.
std::vector<uint8_t> fixedLiteralLengths() {
  std::vector<uint8_t> lengths(288, 8);
  std::fill(lengths.begin() + 144, lengths.begin() + 256, 9);
  std::fill(lengths.begin() + 256, lengths.begin() + 280, 7);
  return lengths;
}

struct DeflateState {
  std::span<const uint8_t> input;
  DeflateBitWriter out{};
  TokenGroup group{};      // of the block that is being collected
  int64_t blockStart = 0;  // in the input
  // For each hash of three bytes the last place where they stand, for each place the one before.
  std::vector<int32_t> head = std::vector<int32_t>(windowSize, -1);
  // As long as the input at levels 1 to 9, empty otherwise. -1 means that the place is not entered
  // yet or has none before it.
  std::vector<int32_t> previous{};

  int64_t size() const { return int64_t(input.size()); }
};

// A stored block holds at most 65535 bytes, so 100000 bytes become one of 65535 and one of 34465,
// and only the latter can carry the final flag. The loop runs at least once, so that empty input
// still gives a complete stream: 01 00 00 ff ff.
void writeStoredBlocks(DeflateState& state, int64_t from, int64_t to, bool isFinal) {
  DeflateBitWriter& out = state.out;
  do {
    int64_t end = std::min<int64_t>(from + 65535, to);
    uint64_t count = uint64_t(end - from);
    out.writeBits(isFinal && end == to, 1);
    out.writeBits(0, 2);
    // The lengths and the bytes have to begin at a byte border; the direct insertion into
    // `out.bytes` below relies on it too.
    out.alignToByte();
    out.writeBits(count, 16);
    out.writeBits(count ^ 0xffff, 16);
    out.bytes.insert(out.bytes.end(), state.input.begin() + from, state.input.begin() + end);
    from = end;
  } while (from < to);
}

void writeBlockTokens(DeflateBitWriter& out, const std::vector<Token>& tokens,
                      const HuffmanCodeSet& literals, const HuffmanCodeSet& distances) {
  for (Token token : tokens) {
    if (token.length == 0) {
      literals.write(out, token.value);
      continue;
    }
    CodedNumber length = codeLength(token.length);
    literals.write(out, length.symbol);
    out.writeBits(uint64_t(length.extra), length.extraWidth);
    CodedNumber distance = codeDistance(token.value);
    distances.write(out, distance.symbol);
    out.writeBits(uint64_t(distance.extra), distance.extraWidth);
  }
  literals.write(out, endOfBlock);
}

/// Codes the collected tokens as one block that ends before `end`, in the shortest of three ways.
void writeDeflateBlock(DeflateState& state, int64_t end, bool isFinal) {
  static const std::vector<uint8_t> fixedLiterals = fixedLiteralLengths();
  static const std::vector<uint8_t> fixedDistances(distanceSymbols, 5);
  const TokenGroup& group = state.group;
  // Worked out even if another form wins, since its size is needed for the choice.
  DynamicHeader header = newDynamicHeader(group);
  int64_t dynamic = header.blockBits;
  int64_t fixed = 3 + countBits(group, fixedLiterals, fixedDistances);
  int64_t length = end - state.blockStart;
  // Five bytes for each stored part, of which four are the two lengths, and one byte more for the
  // padding before the first. 100000 bytes count as two parts: 8 * (100000 + 10) + 8 = 800088
  // bits. The estimate may be a little high but is not too low.
  int64_t stored = 8 * (length + 5 * (length / 65535 + 1)) + 8;
  if (stored < dynamic && stored < fixed) {
    writeStoredBlocks(state, state.blockStart, end, isFinal);
  } else {
    bool isDynamic = dynamic < fixed;
    state.out.writeBits(isFinal, 1);
    state.out.writeBits(isDynamic ? 2 : 1, 2);
    if (isDynamic) writeDynamicHeader(state.out, header);
    writeBlockTokens(state.out, group.tokens,
                     buildCanonicalCodes(isDynamic ? header.literalLengths : fixedLiterals),
                     buildCanonicalCodes(isDynamic ? header.distanceLengths : fixedDistances));
  }
  // The next block starts with no tokens, exactly where this one ended. A stored block copies from
  // `blockStart`, so a stale value would repeat or lose input.
  state.group = {};
  state.blockStart = end;
}

// Makes `position` the newest place of its hash. The last two positions are left out because three
// bytes no longer fit there. A place that is already entered is skipped, as the lazy search enters
// it early: a second entry would make it its own predecessor, and a walk along the chain would not
// get past it.
void insertHashPosition(DeflateState& state, int64_t position) {
  if (position + 2 >= state.size() || state.previous[size_t(position)] >= 0) return;
  int32_t& head = state.head[hashThreeBytes(state.input.data() + position)];
  if (head == position) return;
  state.previous[size_t(position)] = head;
  head = int32_t(position);
}

void insertHashPositions(DeflateState& state, int64_t from, int64_t to) {
  for (int64_t position = from; position < to; position++) insertHashPosition(state, position);
}

/// Walks back over the places with the same three bytes.
Token findLongestMatch(const DeflateState& state, int64_t position, const SearchEffort& effort) {
  Token found;
  if (position + 2 >= state.size()) return found;
  const uint8_t* input = state.input.data();
  const uint8_t* here = input + position;
  int64_t limit = std::min(state.size() - position, longestMatch);
  // One less than the shortest repetition that the format knows, so that only 3 bytes or more
  // count as found.
  int64_t best = 2;
  int64_t candidate = state.head[hashThreeBytes(here)];
  if (candidate == position) candidate = state.previous[size_t(position)];
  // `best < limit` does more than save work: it keeps the index `best` in the comparison below
  // within the input.
  for (int budget = effort.chainBudget; candidate >= 0 && budget > 0 && best < limit;
       candidate = state.previous[size_t(candidate)], budget--) {
    // The chain leads to ever earlier places, so all that follow are out of reach as well.
    if (position - candidate > windowSize) break;
    const uint8_t* there = input + candidate;
    // A longer match must agree at index `best` too, which rules out most candidates before their
    // bytes are counted. A rejected candidate still uses up budget.
    if (there[best] != here[best] || there[0] != here[0]) continue;
    // Counts on the bytes themselves, so places that merely share a hash do no harm. The match may
    // run past `position` into its own copy: five equal bytes can be one literal and a repetition
    // of length 4 at distance 1.
    int64_t length = 0;
    while (length < limit && there[length] == here[length]) length++;
    if (length <= best) continue;
    best = length;
    // Only a longer match replaces the found one, so among equal lengths the nearest stays, which
    // needs no more extra bits than a farther one.
    found = {uint16_t(length), uint16_t(position - candidate)};
    if (length >= effort.niceLength) break;
  }
  return found;
}

// `end` is the place in the input after the token, where a full block has to end.
void emitToken(DeflateState& state, Token token, int64_t end) {
  state.group.add(token);
  if (state.group.tokens.size() == tokensInBlock) writeDeflateBlock(state, end, false);
}

void deflateWithSearch(DeflateState& state, const SearchEffort& effort) {
  for (int64_t position = 0; position < state.size();) {
    Token match = findLongestMatch(state, position, effort);
    bool isMatch = match.length >= 3;
    if (isMatch && effort.isLazy && match.length < effort.niceLength &&
        position + 1 < state.size()) {
      // Entered before the search at the next byte, so that this search can find a match at
      // distance 1.
      insertHashPosition(state, position);
      // With a match of 4 here and one of 6 at the next byte, this byte goes out as a literal and
      // the next round searches again from there. Equal lengths keep the earlier match.
      isMatch = findLongestMatch(state, position + 1, effort).length <= match.length;
    }
    int64_t end = position + (isMatch ? match.length : 1);
    // The places inside a match are entered too, else later repetitions could not refer to them.
    insertHashPositions(state, position, end);
    emitToken(state, isMatch ? match : Token{0, state.input[size_t(position)]}, end);
    position = end;
  }
  // If the last token has just filled a block, this writes an empty one with the fixed code, 3 + 7
  // = 10 bits, since the stream still needs its final flag.
  writeDeflateBlock(state, state.size(), true);
}

// Level 10: the shortest stream, one stretch of the input after another.

struct Chunk {
  TokenGroup group;
  int64_t cost = 0;  // in bits
};

struct ChunkState {
  DeflateState& state;
  MatchTrees trees{state.input};
  int64_t treesEnd = 0;  // the first position that they do not have yet
};

struct ChunkMatches {
  // The matches of position i stand from `firsts[i]` up to, but not including, `firsts[i + 1]`.
  std::vector<int32_t> firsts;         // for each position of the chunk, and one more for the end
  std::vector<RepeatedBytes> matches;  // for each position growing in length
};

/// Chunks from a cache leave out their places, which only the next chunk may need.
ChunkMatches findChunkMatches(ChunkState& state, int64_t start, int64_t end) {
  ChunkMatches found;
  // Brings the trees up to `start` after chunks that came from the cache, but no further back than
  // a match can reach. If chunks 1 and 2 were cached, parsing chunk 3 adds only the places of
  // chunk 2.
  for (int64_t position = std::max(state.treesEnd, start - windowSize); position < start;) {
    state.trees.add(position++, 0, found.matches);
  }
  for (int64_t position = start; position < end; position++) {
    found.firsts.push_back(int32_t(found.matches.size()));
    // `end - position` bounds the length, as `parseShortestPath` has no entry for places beyond
    // the end of the chunk.
    state.trees.add(position, end - position, found.matches);
  }
  found.firsts.push_back(int32_t(found.matches.size()));
  state.treesEnd = end;
  return found;
}

/// The cheapest way through the chunk when symbols have these lengths.
TokenGroup parseShortestPath(const DeflateState& state, int64_t start, int64_t end,
                             const ChunkMatches& found, std::span<const uint8_t> literalLengths,
                             std::span<const uint8_t> distanceLengths) {
  std::array<int64_t, longestMatch + 1> lengthCosts{};
  for (int length = 3; length <= longestMatch; length++) {
    CodedNumber coded = codeLength(length);
    lengthCosts[size_t(length)] = coded.extraWidth + literalLengths[size_t(coded.symbol)];
  }
  size_t size = size_t(end - start);
  // -1 marks a place not reached yet. Tokens only lead forward and a literal leads to each next
  // place, so the cost of a place is final when the loop below comes to it.
  std::vector<int64_t> costs(size + 1, -1);
  std::vector<Token> steps(size + 1);  // the token that ends at each position
  costs[0] = 0;
  auto tryEdge = [&](size_t target, int64_t cost, Token token) {
    if (costs[target] >= 0 && costs[target] <= cost) return;
    costs[target] = cost;
    steps[target] = token;
  };
  for (size_t at = 0; at < size; at++) {
    uint8_t byte = state.input[size_t(start) + at];
    tryEdge(at + 1, costs[at] + literalLengths[byte], {0, byte});
    // Goes on across the matches, so each length is tried only with the first match that is long
    // enough. With matches of 5 and 9, lengths 3 to 5 take the distance of the first and 6 to 9
    // that of the second.
    uint16_t length = 3;
    for (int32_t i = found.firsts[at]; i < found.firsts[at + 1]; i++) {
      RepeatedBytes match = found.matches[size_t(i)];
      CodedNumber distance = codeDistance(match.distance);
      int64_t base = costs[at] + distanceLengths[size_t(distance.symbol)] + distance.extraWidth;
      for (; length <= match.length; length++) {
        tryEdge(at + length, base + lengthCosts[length], {length, match.distance});
      }
    }
  }
  std::vector<Token> backwards;
  // `steps` knows only the token that ends at a place, so the path is followed from the end and
  // turned round below. A literal has length 0 but covers one byte.
  for (size_t at = size; at > 0; at -= std::max<size_t>(steps[at].length, 1)) {
    backwards.push_back(steps[at]);
  }
  TokenGroup group;
  for (size_t i = backwards.size(); i-- > 0;) group.add(backwards[i]);
  return group;
}

/// Parses again and again with the costs that the last parse led to.
Chunk parseChunkOptimal(ChunkState& chunks, int64_t start, int64_t end) {
  const DeflateState& state = chunks.state;
  ChunkMatches found = findChunkMatches(chunks, start, end);
  std::vector<uint8_t> literalLengths = fixedLiteralLengths();
  std::vector<uint8_t> distanceLengths(distanceSymbols, 5);
  Chunk best;
  for (int round = 0; round < 8; round++) {
    TokenGroup group = parseShortestPath(state, start, end, found, literalLengths, distanceLengths);
    int64_t cost = newDynamicHeader(group).blockBits;
    if (round > 0 && cost == best.cost) break;
    std::array<int64_t, literalSymbols> literals = group.literals;
    std::array<int64_t, distanceSymbols> distances = group.distances;
    // A symbol that this parse did not use would otherwise get length 0 and look free of charge to
    // the next.
    for (int64_t& count : literals) count++;
    for (int64_t& count : distances) count++;
    literalLengths = buildHuffmanLengths(literals, 15);
    distanceLengths = buildHuffmanLengths(distances, 15);
    if (round == 0 || cost < best.cost) best = {std::move(group), cost};
  }
  return best;
}

struct ChunkKey {
  uint64_t key = 0x61c8864680b583eb;
  uint64_t check = 0x3d4d51c2d82b14b1;

  void mix(uint64_t word) {
    key = (key ^ word) * 0x9e3779b97f4a7c15;
    check = (check + word + 1) * 0xc2b2ae3d27d4eb4f;
  }
};

/// Over all that the parse of a chunk depends on: its bytes and those in reach before it.
ChunkKey chunkKeyOf(const DeflateState& state, int64_t start, int64_t end) {
  ChunkKey key;
  int64_t first = std::max<int64_t>(0, start - windowSize);
  // The two sizes tell apart equal bytes that are divided differently between the window and the
  // chunk, and a short last word from one with leading zeros.
  key.mix(uint64_t(start - first));
  key.mix(uint64_t(end - start));
  key.mix(bestLevel);
  for (int64_t at = first; at < end; at += 8) {
    uint64_t word = 0;
    for (int64_t i = at; i < std::min(at + 8, end); i++) {
      word = word << 8 | state.input[size_t(i)];
    }
    key.mix(word);
    // Multiplication carries bits only upwards; the shift brings the high ones back down.
    key.key ^= key.key >> 31;
    key.check ^= key.check >> 29;
  }
  return key;
}

// The symbol counts are left out, since `readChunk` gets them again by adding the tokens.
Bytes writeChunk(const Chunk& chunk) {
  ByteWriter writer;
  writer.writeUnsignedLeb(uint64_t(chunk.cost));
  writer.writeUnsignedLeb(chunk.group.tokens.size());
  for (Token token : chunk.group.tokens) {
    writer.writeUnsignedLeb(token.length);
    writer.writeUnsignedLeb(token.value);
  }
  return std::move(writer.bytes);
}

/// None unless the tokens give exactly the bytes of the chunk.
std::optional<Chunk> readChunk(const DeflateState& state, int64_t start, int64_t end,
                               std::span<const uint8_t> bytes) {
  ByteReader reader{.bytes = bytes};
  Chunk chunk{{}, int64_t(reader.readUnsignedLeb())};
  uint64_t count = reader.readUnsignedLeb();
  int64_t position = start;
  for (uint64_t i = 0; i < count && !reader.failed; i++) {
    uint64_t length = reader.readUnsignedLeb(), value = reader.readUnsignedLeb();
    const uint8_t* here = state.input.data() + position;
    bool isLiteral = length == 0;
    // Must come before `here` is read, because `position` may already be at the end of the chunk.
    if (position + int64_t(std::max<uint64_t>(length, 1)) > end || length > longestMatch) return {};
    // Compares within the input instead of rebuilding the bytes, which also works for a match that
    // overlaps its own copy.
    if (isLiteral
            ? value != *here
            : length < 3 || value < 1 || value > uint64_t(windowSize) ||
                  int64_t(value) > position || !std::equal(here, here + length, here - value)) {
      return {};
    }
    chunk.group.add({uint16_t(length), uint16_t(value)});
    position += isLiteral ? 1 : int64_t(length);
  }
  if (reader.failed || reader.remaining() > 0 || position != end || chunk.cost < 0) return {};
  return chunk;
}

Chunk parseChunkCached(ChunkState& chunks, int64_t start, int64_t end, CodeCache& cache) {
  const DeflateState& state = chunks.state;
  ChunkKey key = chunkKeyOf(state, start, end);
  if (std::optional<Bytes> bytes = codeCacheLookup(cache, key.key, key.check)) {
    // An entry that does not fit the input counts as absent; the chunk is parsed and stored under
    // the same key.
    if (std::optional<Chunk> chunk = readChunk(state, start, end, *bytes)) return std::move(*chunk);
  }
  Chunk chunk = parseChunkOptimal(chunks, start, end);
  codeCacheStore(cache, key.key, key.check, writeChunk(chunk));
  return chunk;
}

// Holds each block back until the next chunk is known. With costs of 1000 and 900 bits and 1850
// for both together, they merge, and the union waits for the following chunk in turn, so a block
// can span many chunks.
void deflateChunks(DeflateState& state, CodeCache* cache) {
  ChunkState chunks{state};
  Chunk pending;
  int64_t pendingEnd = 0;
  for (int64_t start = 0; start < state.size(); start += windowSize) {
    int64_t end = std::min(start + windowSize, state.size());
    Chunk chunk = cache != nullptr ? parseChunkCached(chunks, start, end, *cache)
                                   : parseChunkOptimal(chunks, start, end);
    // One block for both when a common code is cheaper.
    if (!pending.group.tokens.empty()) {
      TokenGroup both = pending.group;
      both.addAll(chunk.group);
      int64_t cost = newDynamicHeader(both).blockBits;
      if (cost < pending.cost + chunk.cost) {
        chunk = {std::move(both), cost};
      } else {
        state.group = std::move(pending.group);
        writeDeflateBlock(state, pendingEnd, false);
      }
    }
    pending = std::move(chunk);
    pendingEnd = end;
  }
  state.group = std::move(pending.group);
  writeDeflateBlock(state, state.size(), true);
}

Bytes deflateWithLevel(std::span<const uint8_t> bytes, int level, CodeCache* cache) {
  // Places in the input are kept as `int32_t`.
  check(bytes.size() < size_t(INT32_MAX), "the data can be compressed");
  DeflateState state{.input = bytes};
  if (level == 0 || bytes.empty()) {
    writeStoredBlocks(state, 0, state.size(), true);
    return std::move(state.out.bytes);
  }
  if (level == bestLevel) {
    deflateChunks(state, cache);
  } else {
    state.previous.assign(bytes.size(), -1);
    deflateWithSearch(state, searchEfforts[level]);
  }
  state.out.alignToByte();
  return std::move(state.out.bytes);
}

}  // namespace

// Levels out of range are clamped, which also keeps the index into `searchEfforts` valid: -3 acts
// as 0 and 12 as 10.
Bytes deflateBytes(std::span<const uint8_t> bytes, int level) {
  return deflateWithLevel(bytes, std::clamp(level, 0, bestLevel), nullptr);
}

Bytes deflateBytesCached(CodeCache& cache, std::span<const uint8_t> bytes) {
  return deflateWithLevel(bytes, bestLevel, &cache);
}

}  // namespace rung
