#include <algorithm>

#include "liropt/passes.h"
#include "support/arithmetic.h"

// Numbers that a program puts together from neighbouring bytes, as in "a | b << 8", are read at
// once: all machines have the lowest byte first.
namespace rung {
namespace {

constexpr size_t maximumBytes = 8;
constexpr int maximumNodes = 100;  // from the first byte to the sum
constexpr int maximumDepth = 16;   // of the sum

/// An address without the constants in it.
struct PlainAddress {
  Id<LirNode> base{};
  Id<LirNode> index{};
  int64_t distance = 0;
};

struct ByteRead {
  Id<LirNode> load{};
  int64_t shift = 0;
  PlainAddress address{};
};

PlainAddress plainAddress(const LirOptimizer& optimizer, Id<LirNode> address) {
  SplitAddress split = splitAddress(optimizer, address);
  PlainAddress plain{.base = split.base, .distance = split.offset};
  const LirNode& node = nodeAt(optimizer, split.base);
  if (node.kind != LirOpKind::Offset) return plain;
  plain.base = node.a;
  auto [index, distance] = splitSum(optimizer, node.b);
  plain.index = index;
  plain.distance = addWrapping(plain.distance, distance);
  return plain;
}

struct JoinState {
  LirOptimizer& optimizer;
  SingleUses uses;
  LirValueType type = LirValueType::None;  // of the number
  std::vector<ByteRead> reads{};
};

/// Finds the bytes of which the value consists. False when there is anything else in it.
bool readBytes(JoinState& state, Id<LirNode> value, int64_t shift, int depth = 0) {
  LirOptimizer& optimizer = state.optimizer;
  const LirNode& node = nodeAt(optimizer, value);
  if (node.type != state.type || depth == maximumDepth ||
      !(depth == 0 || state.uses.contains(value))) {
    return false;
  }
  switch (node.kind) {
    case LirOpKind::Or:
    case LirOpKind::Xor:
    case LirOpKind::Add:
      return readBytes(state, node.a, shift, depth + 1) &&
             readBytes(state, node.b, shift, depth + 1);
    case LirOpKind::ShiftLeft:
      return isIntConstant(optimizer, node.b) &&
             readBytes(state, node.a, shift + signedConstant(optimizer, node.b), depth + 1);
    case LirOpKind::ZeroExtend: {
      const LirNode& load = nodeAt(optimizer, node.a);
      if (load.kind != LirOpKind::Load || load.type != LirValueType::Int8 ||
          !state.uses.contains(node.a) || state.reads.size() == maximumBytes) {
        return false;
      }
      state.reads.push_back({node.a, shift, plainAddress(optimizer, load.a)});
      return true;
    }
    default: return false;
  }
}

/// How the address changes from each byte to the next higher one of the number: by 1 or -1; 0 when
/// they do not lie beside each other.
int64_t findDirection(std::vector<ByteRead>& reads) {
  std::ranges::sort(reads, {}, &ByteRead::shift);
  const PlainAddress& first = reads[0].address;
  int64_t direction = subtractWrapping(reads[1].address.distance, first.distance);
  if (direction != 1 && direction != -1) return 0;
  for (size_t i = 0; i < reads.size(); i++) {
    const PlainAddress& address = reads[i].address;
    if (reads[i].shift != int64_t(i) * 8 || address.base != first.base ||
        address.index != first.index ||
        address.distance != addWrapping(first.distance, int64_t(i) * direction)) {
      return 0;
    }
  }
  return direction;
}

/// Whether the memory is the same from the first of the reads to this node of the block.
bool isSteady(const JoinState& state, int block, size_t index, const MemoryAccess& access) {
  const LirOptimizer& optimizer = state.optimizer;
  size_t left = state.reads.size();
  for (int steps = 0; steps < maximumNodes; steps++) {
    while (index == 0) {
      const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
      if (before.size() != 1) return false;
      block = before[0];
      index = nodesAt(optimizer, block).size();
    }
    Id<LirNode> id = nodesAt(optimizer, block)[--index];
    if (changes(optimizer, id, access)) return false;
    if (std::ranges::find(state.reads, id, &ByteRead::load) != state.reads.end() && --left == 0) {
      return true;
    }
  }
  return false;
}

/// Exchanges the four bytes: every second one comes from either of two rotations.
Id<LirNode> reverseBytes(NodeWriter& writer, Id<LirNode> value) {
  constexpr LirValueType type = LirValueType::Int32;
  auto part = [&](int bits, int64_t mask) {
    auto number = [&](int64_t n) { return makeIntConstant(writer.optimizer, type, n); };
    Id<LirNode> left = writer.write(LirOpKind::ShiftLeft, type, value, number(bits));
    Id<LirNode> right = writer.write(LirOpKind::LogicalShiftRight, type, value, number(32 - bits));
    Id<LirNode> turned = writer.write(LirOpKind::Or, type, left, right);
    return writer.write(LirOpKind::And, type, turned, number(mask));
  };
  Id<LirNode> odd = part(8, 0x00ff'00ff);
  Id<LirNode> even = part(24, 0xff00'ff00);
  return writer.write(LirOpKind::Or, type, odd, even);
}

/// What stands for the number at this place; empty when it has to stay as it is.
std::vector<Id<LirNode>> joinBytes(JoinState& state, int block, size_t index) {
  LirOptimizer& optimizer = state.optimizer;
  Id<LirNode> id = nodesAt(optimizer, block)[index];
  const LirNode& sum = nodeAt(optimizer, id);
  if (sum.kind != LirOpKind::Or && sum.kind != LirOpKind::Xor && sum.kind != LirOpKind::Add)
    return {};
  state.type = sum.type;
  state.reads.clear();
  if (!readBytes(state, id, 0)) return {};
  size_t count = state.reads.size();
  if (count != 2 && count != 4 && count != 8) return {};
  int64_t direction = findDirection(state.reads);
  if (direction == 0 || (direction < 0 && count != 4)) return {};
  const ByteRead& lowest = direction > 0 ? state.reads.front() : state.reads.back();
  LirValueType type = count == 2   ? LirValueType::Int16
                      : count == 4 ? LirValueType::Int32
                                   : LirValueType::Int64;
  Id<LirNode> address = nodeAt(optimizer, lowest.load).a;
  if (sizeOf(type) > sizeOf(sum.type) ||
      !isSteady(state, block, index, {.address = splitAddress(optimizer, address), .type = type})) {
    return {};
  }
  std::vector<Id<LirNode>> nodes;
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> value = writer.write(LirOpKind::Load, type, address);
  if (direction < 0) value = reverseBytes(writer, value);
  if (type != state.type) writer.write(LirOpKind::ZeroExtend, state.type, value);
  return nodes;
}

}  // namespace

bool joinByteReads(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  findPrivateSlots(optimizer);
  JoinState state{optimizer, SingleUses(optimizer)};
  bool changed = false;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    // The whole sum comes behind its parts.
    for (size_t i = nodesAt(optimizer, block).size(); i-- > 0;) {
      std::vector<Id<LirNode>> joined = joinBytes(state, block, i);
      if (joined.empty()) continue;
      growNodeTables(optimizer);
      std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
      optimizer.replacement[nodes[i]] = joined.back();
      nodes.insert(nodes.begin() + ptrdiff_t(i), joined.begin(), joined.end());
      changed = true;
    }
  }
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
