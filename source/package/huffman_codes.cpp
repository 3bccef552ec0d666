/*
 * Builds a Huffman tree from symbol frequencies to get code lengths, then turns lengths into
 * canonical codes, bit-reversed for the writer. When the tree is deeper than allowed, the counts
 * are flattened and the tree is built anew. The codes follow from the lengths alone, so whoever
 * knows the lengths can rebuild them.
 */
#include "package/huffman_codes.h"

#include <algorithm>
#include <array>

namespace rung {
namespace {

struct TreeNode {
  int64_t weight = 0;
  int parent = -1;
};

/// The position of the node with the smallest weight, of equals the first.
size_t pickLightestNode(const std::vector<int>& active, const std::vector<TreeNode>& nodes,
                        size_t skipped) {
  size_t best = active.size();
  for (size_t i = 0; i < active.size(); i++) {
    if (i == skipped) continue;
    if (best == active.size() ||
        nodes[size_t(active[i])].weight < nodes[size_t(active[best])].weight) {
      best = i;
    }
  }
  return best;
}

}  // namespace

std::vector<uint8_t> buildHuffmanLengths(std::span<const int64_t> frequencies, int longest) {
  std::vector<int64_t> counts(frequencies.begin(), frequencies.end());
  std::vector<uint8_t> lengths(counts.size());
  while (true) {
    std::vector<TreeNode> nodes;
    std::vector<size_t> symbols;
    std::vector<int> active;
    for (size_t symbol = 0; symbol < counts.size(); symbol++) {
      if (counts[symbol] <= 0) continue;
      active.push_back(int(nodes.size()));
      symbols.push_back(symbol);
      nodes.push_back({counts[symbol]});
    }
    // A lone symbol would be a root of depth 0, yet it needs one bit; without symbols the lengths
    // stay 0.
    if (symbols.size() == 1) lengths[symbols[0]] = 1;
    if (symbols.size() < 2) return lengths;

    while (active.size() > 1) {
      size_t first = pickLightestNode(active, nodes, active.size());
      size_t second = pickLightestNode(active, nodes, first);
      int parent = int(nodes.size());
      TreeNode& a = nodes[size_t(active[first])];
      TreeNode& b = nodes[size_t(active[second])];
      a.parent = b.parent = parent;
      nodes.push_back({a.weight + b.weight});
      // The parent takes the lower position and the higher one is erased, so the erasure cannot
      // shift the parent.
      active[std::min(first, second)] = parent;
      active.erase(active.begin() + std::ptrdiff_t(std::max(first, second)));
    }
    int deepest = 0;
    // The leaves were pushed first, so node i belongs to symbols[i].
    for (size_t i = 0; i < symbols.size(); i++) {
      int depth = 0;
      for (int node = int(i); nodes[size_t(node)].parent >= 0; depth++) {
        node = nodes[size_t(node)].parent;
      }
      lengths[symbols[i]] = uint8_t(depth);
      deepest = std::max(deepest, depth);
    }
    if (deepest <= longest) return lengths;
    // Flatter counts give a flatter tree.
    for (int64_t& count : counts) {
      // The 1 keeps a symbol that occurs in the tree. With a limit of 2, the counts 1, 1, 2, 4
      // give depth 3, then 1, 1, 1, 3 still do, and 1, 1, 1, 1 give depth 2.
      if (count > 0) count = count >> 1 | 1;
    }
  }
}

HuffmanCodeSet buildCanonicalCodes(std::vector<uint8_t> lengths) {
  std::array<int, 16> lengthCounts{};
  // Absent symbols must not count, or they would raise the first code of length 1.
  for (uint8_t length : lengths) lengthCounts[length] += length != 0;
  std::array<int, 16> next{};
  for (size_t length = 1; length < 16; length++) {
    // Lengths 2, 1, 3, 3 give the first codes 0, 10 and 110 for 1, 2 and 3 bits.
    next[length] = (next[length - 1] + lengthCounts[length - 1]) << 1;
  }
  HuffmanCodeSet set{std::move(lengths), {}};
  for (uint8_t length : set.lengths) {
    int code = length == 0 ? 0 : next[length]++;
    uint16_t reversed = 0;
    for (int bit = 0; bit < length; bit++) {
      reversed = uint16_t(reversed << 1 | (code >> bit & 1));
    }
    set.codes.push_back(reversed);
  }
  return set;
}

}  // namespace rung
