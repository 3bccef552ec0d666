#include <algorithm>

#include "liropt/passes.h"
#include "support/arithmetic.h"

// Small results of calls travel as one number: a record of two i32 as one of 64 bits. Where the
// call has come inline, its parts are taken out again behind the place that joins them, as in
//   all = phi i16 [none, 0], [some, 1 | letter << 8];  letter = trunc i8 (all >> 8)
// Each part then comes by a way of its own.
namespace rung {
namespace {

using enum LirOpKind;

constexpr int maximumDepth = 8;

/// The bits of a number from `shift` on, as many as the type has.
struct Part {
  Id<LirNode> whole{};
  int64_t shift = 0;
  LirValueType type = LirValueType::None;

  Part of(Id<LirNode> value, int64_t distance) const { return {value, distance, type}; }
  bool operator==(const Part&) const = default;
};

uint64_t hashKey(const Part& part) { return hashKeys(part.whole, part.shift, part.type); }

struct PartReader {
  LirOptimizer& optimizer;
  Map<Id<LirNode>, Id<LirBlock>> homes{};  // of the phis of the function
  /// Parts of phis that can be had without them, with the phi of each once it is there.
  Map<Part, Id<LirNode>> phis{};
  std::vector<Part> tried{};  // of `phis`, for the current question

  const LirNode& at(Id<LirNode> value) const { return nodeAt(optimizer, value); }
  /// What the part is made of when nothing but one other value has a share in it.
  Part step(const Part& part) const;
  bool isSeparate(const Part& part, int depth = 0);
  bool canRead(const Part& part);
  Id<LirNode> read(Part part, NodeWriter& writer);
  Id<LirNode> readPhi(const Part& part);
};

/// Whether all bits of the part are known to be 0.
bool isZeroPart(const PartReader& reader, const Part& part, int depth = 0) {
  const LirNode& node = reader.at(part.whole);
  int64_t end = part.shift + bitsOf(part.type);
  if (depth == maximumDepth) return false;
  switch (node.kind) {
    case IntConstant:
      return truncateUnsigned(uint64_t(node.immediate) >> part.shift, bitsOf(part.type)) == 0;
    case ZeroExtend: return part.shift >= bitsOf(reader.at(node.a).type);
    case ShiftLeft: {
      if (!isIntConstant(reader.optimizer, node.b)) return false;
      int64_t count = signedConstant(reader.optimizer, node.b);
      return count >= end || (count <= part.shift &&
                              isZeroPart(reader, part.of(node.a, part.shift - count), depth + 1));
    }
    case Or:
      return isZeroPart(reader, part.of(node.a, part.shift), depth + 1) &&
             isZeroPart(reader, part.of(node.b, part.shift), depth + 1);
    default: return false;
  }
}

Part PartReader::step(const Part& part) const {
  const LirNode& node = at(part.whole);
  switch (node.kind) {
    case ZeroExtend:
      if (part.shift + bitsOf(part.type) > bitsOf(at(node.a).type)) return {};
      return part.of(node.a, part.shift);
    case ShiftLeft: {
      int64_t count = isIntConstant(optimizer, node.b) ? signedConstant(optimizer, node.b) : 64;
      return count <= part.shift ? part.of(node.a, part.shift - count) : Part{};
    }
    case Or:
      if (isZeroPart(*this, part.of(node.b, part.shift))) return part.of(node.a, part.shift);
      if (isZeroPart(*this, part.of(node.a, part.shift))) return part.of(node.b, part.shift);
      return {};
    default: return {};
  }
}

/// Whether the part can be had without the whole number, provided that those in `tried` can.
bool PartReader::isSeparate(const Part& part, int depth) {
  if (depth == maximumDepth) return false;
  if (part.shift == 0 && at(part.whole).type == part.type) return true;
  if (isZeroPart(*this, part)) return true;
  const LirNode& node = at(part.whole);
  if (node.kind == IntConstant) return true;
  if (node.kind == Select) {
    return isSeparate(part.of(node.b, part.shift), depth + 1) &&
           isSeparate(part.of(node.c, part.shift), depth + 1);
  }
  if (node.kind == Phi) {
    if (!phis.add(part, {})) return true;
    tried.push_back(part);
    return std::ranges::all_of(lirOperands(optimizer.module, node), [&](Id<LirNode> value) {
      return isSeparate(part.of(value, part.shift), depth + 1);
    });
  }
  Part next = step(part);
  return next.whole && isSeparate(next, depth + 1);
}

bool PartReader::canRead(const Part& part) {
  tried.clear();
  if (isSeparate(part)) return true;
  for (const Part& other : tried) phis.remove(other);
  return false;
}

/// `canRead` holds for the part.
Id<LirNode> PartReader::read(Part part, NodeWriter& writer) {
  while (true) {
    const LirNode node = at(part.whole);
    if (part.shift == 0 && node.type == part.type) return part.whole;
    if (isZeroPart(*this, part)) return makeIntConstant(optimizer, part.type, 0);
    if (node.kind == IntConstant) {
      return makeIntConstant(
          optimizer, part.type,
          truncateSigned(int64_t(uint64_t(node.immediate) >> part.shift), bitsOf(part.type)));
    }
    if (node.kind == Phi) return readPhi(part);
    if (node.kind == Select) {
      Id<LirNode> whenTrue = read(part.of(node.b, part.shift), writer);
      Id<LirNode> whenFalse = read(part.of(node.c, part.shift), writer);
      Id<LirNode> select = writer.write(Select, part.type, node.a, whenTrue);
      nodeAt(optimizer, select).c = whenFalse;
      return select;
    }
    part = step(part);
  }
}

Id<LirNode> PartReader::readPhi(const Part& part) {
  Id<LirNode>& known = *phis.find(part);
  if (known) return known;
  Id<LirNode> phi = known = lirAppendNode(optimizer.module, Phi, part.type);
  const LirNode node = at(part.whole);
  std::vector<Id<LirBlock>> blocks;
  std::vector<Id<LirNode>> values;
  for (size_t i = 0; i < lirBlocks(optimizer.module, node).size(); i++) {
    std::vector<Id<LirNode>> nodes;
    NodeWriter writer{optimizer, &nodes};
    blocks.push_back(lirBlocks(optimizer.module, node)[i]);
    values.push_back(read(part.of(lirOperands(optimizer.module, node)[i], part.shift), writer));
    insertBeforeTerminator(optimizer, blocks.back(), nodes);
  }
  setPhiIncoming(optimizer, phi, blocks, values);
  insertPhi(optimizer, *homes.find(part.whole), phi);
  return phi;
}

/// The part of a number that a node takes; no type for other nodes.
Part takenPart(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind != Truncate) return {};
  const LirNode& shift = nodeAt(optimizer, node.a);
  bool isShifted = shift.kind == LogicalShiftRight && isIntConstant(optimizer, shift.b);
  if (!isShifted) return {node.a, 0, node.type};
  int64_t count = signedConstant(optimizer, shift.b);
  bool isWhole = count + bitsOf(node.type) <= bitsOf(shift.type);
  return isWhole ? Part{shift.a, count, node.type} : Part{};
}

}  // namespace

bool readPackedParts(LirOptimizer& optimizer) {
  PartReader reader{optimizer};
  std::vector<std::pair<Id<LirBlock>, Id<LirNode>>> taken;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      if (nodeAt(optimizer, id).kind == Phi) reader.homes.add(id, block);
      if (takenPart(optimizer, id).whole) taken.emplace_back(block, id);
    }
  }
  bool changed = false;
  for (auto [block, id] : taken) {
    Part part = takenPart(optimizer, id);
    if (!reader.canRead(part)) continue;
    std::vector<Id<LirNode>> added;
    NodeWriter writer{optimizer, &added};
    optimizer.replacement[id] = reader.read(part, writer);
    changed = true;
    if (added.empty()) continue;
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    nodes.insert(std::ranges::find(nodes, id), added.begin(), added.end());
  }
  placeNewConstants(optimizer);
  growNodeTables(optimizer);
  return changed;
}

}  // namespace rung
