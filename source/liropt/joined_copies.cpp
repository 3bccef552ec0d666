#include <algorithm>

#include "liropt/passes.h"

// A record that goes from one place to another travels field by field when the function needs one
// of them. Those that it only passes on are read and written together: more of them find registers.
namespace rung {
namespace {

constexpr size_t maximumNodes = 64;  // between two fields

/// A field that is written as it was read.
struct PassedField {
  Id<LirNode> store{};
  Id<LirNode> load{};
  SplitAddress to{};
  SplitAddress from{};
};

struct CopyState {
  LirOptimizer& optimizer;
  SingleUses uses;
  int size = 0;  // of the fields

  const LirNode& at(Id<LirNode> id) const { return nodeAt(optimizer, id); }
};

std::vector<PassedField> findFields(CopyState& state, const std::vector<Id<LirNode>>& nodes) {
  std::vector<PassedField> fields;
  for (Id<LirNode> id : nodes) {
    const LirNode& store = state.at(id);
    if (store.kind != LirOpKind::Store || isMarked(store) || sizeOf(store.type) != state.size) {
      continue;
    }
    const LirNode& load = state.at(store.a);
    if (load.kind != LirOpKind::Load || isMarked(load) || load.type != store.type ||
        !state.uses.contains(store.a)) {
      continue;
    }
    fields.push_back({id, store.a, splitAddress(state.optimizer, store.b),
                      splitAddress(state.optimizer, load.a)});
  }
  std::ranges::sort(fields, {}, [](const PassedField& field) {
    return std::tuple(field.to.base, field.to.offset, field.store);
  });
  return fields;
}

/// Whether the access of the earlier node can wait for that of the later one, which has to stand in
/// the same block. Returns the later one; none when it cannot wait.
Id<LirNode> findLater(CopyState& state, const std::vector<Id<LirNode>>& nodes, Id<LirNode> x,
                      Id<LirNode> y) {
  const LirOptimizer& optimizer = state.optimizer;
  auto first = std::ranges::find_if(nodes, [&](Id<LirNode> id) { return id == x || id == y; });
  if (first == nodes.end()) return {};
  Id<LirNode> later = *first == x ? y : x;
  MemoryAccess waiting = accessOf(optimizer, state.at(*first));
  bool isStore = state.at(*first).kind == LirOpKind::Store;
  for (auto at = first + 1; at != nodes.end() && size_t(at - first) <= maximumNodes; ++at) {
    if (*at == later) return later;
    const LirNode& node = state.at(*at);
    bool isInTheWay = changes(optimizer, *at, waiting);
    if (isStore) {
      isInTheWay |= node.kind == LirOpKind::Load
                        ? mayChange(optimizer, waiting, accessOf(optimizer, node))
                        : node.kind != LirOpKind::Store && !isNumberable(optimizer, *at);
    }
    if (isInTheWay) return {};
  }
  return {};
}

/// `code` of a store of both fields: typed loads may read either.
int32_t joinedCode(const LirNode& first, const LirNode& second) {
  LirTypeSet types = writtenTypes(first) | writtenTypes(second);
  return (types & typeBit(LirValueType::None)) != 0 ? 0 : int32_t(types << 3);
}

/// Puts the node in the place of the later one and takes out both.
void replaceBoth(std::vector<Id<LirNode>>& nodes, Id<LirNode> earlier, Id<LirNode> later,
                 Id<LirNode> joined) {
  std::ranges::replace(nodes, later, joined);
  std::erase(nodes, earlier);
}

/// Takes out the fields when they can travel together.
bool joinFields(CopyState& state, std::vector<Id<LirNode>>& written, std::vector<Id<LirNode>>& read,
                const PassedField& first, const PassedField& second) {
  LirOptimizer& optimizer = state.optimizer;
  auto follows = [&state](const SplitAddress& a, const SplitAddress& b) {
    return a.base == b.base && a.offset + state.size == b.offset;
  };
  if (!follows(first.to, second.to) || !follows(first.from, second.from)) return false;
  Id<LirNode> lastLoad = findLater(state, read, first.load, second.load);
  Id<LirNode> lastStore =
      lastLoad ? findLater(state, written, first.store, second.store) : Id<LirNode>{};
  if (!lastStore) return false;
  LirValueType type = state.size == 4 ? LirValueType::Int64 : LirValueType::FloatPair;
  Id<LirNode> load =
      lirAppendNode(optimizer.module, LirOpKind::Load, type, state.at(first.load).a);
  Id<LirNode> store =
      lirAppendNode(optimizer.module, LirOpKind::Store, type, load, state.at(first.store).b);
  nodeAt(optimizer, store).code = joinedCode(state.at(first.store), state.at(second.store));
  growNodeTables(optimizer);
  replaceBoth(read, lastLoad == first.load ? second.load : first.load, lastLoad, load);
  replaceBoth(written, lastStore == first.store ? second.store : first.store, lastStore, store);
  return true;
}

/// Joins fields of the size. Those that lie as if they were one number come first.
bool joinCopies(LirOptimizer& optimizer, int size) {
  CopyState state{optimizer, SingleUses(optimizer), size};
  std::vector<std::vector<PassedField>> fields;  // by the block that writes them
  Map<Id<LirNode>, int> blocks;                  // that read them
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    fields.push_back(findFields(state, nodesOf(optimizer, block)));
    for (const PassedField& field : fields.back()) blocks.add(field.load, -1);
  }
  if (blocks.empty()) return false;
  const std::vector<Id<LirBlock>>& all = currentBlocks(optimizer);
  for (size_t i = 0; i < all.size(); i++) {
    for (Id<LirNode> id : nodesOf(optimizer, all[i])) {
      if (int* block = blocks.find(id)) *block = int(i);
    }
  }
  bool changed = false;
  for (size_t i = 0; i < all.size(); i++) {
    for (bool isAligned : {true, false}) {
      std::vector<PassedField>& here = fields[i];
      for (size_t next = 1; next < here.size(); next++) {
        const PassedField& first = here[next - 1];
        const PassedField& second = here[next];
        int block = *blocks.find(first.load);
        if ((isAligned && first.to.offset % (2 * size) != 0) || block < 0 ||
            block != *blocks.find(second.load) ||
            !joinFields(state, nodesOf(optimizer, all[i]), nodesOf(optimizer, all[size_t(block)]),
                        first, second)) {
          continue;
        }
        here.erase(here.begin() + ptrdiff_t(next) - 1, here.begin() + ptrdiff_t(next) + 1);
        next = std::max(next, size_t(2)) - 2;
        changed = true;
      }
    }
  }
  return changed;
}

}  // namespace

bool joinPassedFields(LirOptimizer& optimizer) {
  findPrivateSlots(optimizer);
  bool changed = joinCopies(optimizer, 4);
  if (optimizer.options.groupsValues) changed |= joinCopies(optimizer, 8);
  return changed;
}

}  // namespace rung
