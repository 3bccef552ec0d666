#include "codegen/register_allocator.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "codegen/rare_blocks.h"
#include "lir/liveness.h"

namespace rung {
namespace {

constexpr int64_t maximumWeight = (int64_t(1) << 40) - 1;
constexpr int maximumWeightedDepth = 6;
/// Of a block that runs once for each call of the function. Loops run 8 times, rare blocks once
/// in 8.
constexpr int64_t plainWeight = int64_t(1) << 3 * maximumRarity;
/// Of a call that no register survives which a callee may destroy.
constexpr int64_t forbiddenCrossing = int64_t(1) << 38;
constexpr int maximumAttempts = 4;  // with guarded registers

/// A value that wants a register, or several that a phi joins. The first of them stands for all.
struct Candidate {
  Id<LirNode> node{};
  size_t block = 0;  // that computes it
  int root = 0;
  std::vector<LiveRange> ranges;  // sorted, apart from each other
  int64_t weight = 0;             // how often it is used, loops counted
  int64_t crossedWeight = 0;      // the same for the calls across which it lives
  int64_t carriedWeight = 0;      // the same for quick rounds that begin with it
  bool isFloat = false;
  bool avoidsGuarded = false;
  bool isEarly = false;     // computed before the function makes its frame
  bool isConstant = false;  // only phis read it: worth no register but that of the phi
  int preferred = noRegister;
  std::vector<int> hints;        // candidates whose register would save a move
  std::vector<int> separations;  // candidates whose register would cost one
  int result = noRegister;

  // In its own block.
  int definedAt = 0;
  int lastUsedAt = 0;
  bool isLiveOut = false;  // for a phi behind the block
};

/// What lives in a register, in order. A long list is kept in pieces, so that ranges can come in
/// anywhere.
class PlacedRanges {
 public:
  bool empty() const { return pieces_.empty(); }
  void clear() { pieces_.clear(); }
  bool fits(const LiveRange& range) const {
    auto endsBefore = [&range](const LiveRange& other) { return other.end <= range.start; };
    auto piece = std::ranges::partition_point(
        pieces_, [&](const std::vector<LiveRange>& ranges) { return endsBefore(ranges.back()); });
    if (piece == pieces_.end()) return true;
    auto next = std::ranges::partition_point(*piece, endsBefore);
    // Ranges of one point need the register for themselves, too.
    return next->start >= range.end && next->start != range.start;
  }
  void add(const LiveRange& range) {
    auto startsBefore = [&range](const LiveRange& other) { return other.start <= range.start; };
    if (pieces_.empty()) pieces_.emplace_back();
    auto piece = std::partition_point(
        pieces_.begin(), pieces_.end() - 1,
        [&](const std::vector<LiveRange>& ranges) { return startsBefore(ranges.back()); });
    piece->insert(std::ranges::partition_point(*piece, startsBefore), range);
    if (piece->size() < longestPiece) return;
    auto middle = piece->begin() + longestPiece / 2;
    std::vector<LiveRange> rest(middle, piece->end());
    piece->erase(middle, piece->end());
    pieces_.insert(piece + 1, std::move(rest));
  }

 private:
  static constexpr ptrdiff_t longestPiece = 1024;

  std::vector<std::vector<LiveRange>> pieces_;  // none is empty
};

/// Whether the value is a constant that stands ready, perhaps for a phi.
bool readsConstant(const LowIrModule& module, const LirNode& node) {
  return node.kind == LirOpKind::BitCast && module.nodes[node.a].kind == LirOpKind::IntConstant &&
         !isFloat(node.type);
}

struct Operation {
  Id<LirNode> node{};
  int position = 0;
};

struct CallPoint {
  int point = 0;  // the doubled position, odd when last uses are spared
  Id<LirNode> node{};
  int64_t weightBefore = 0;  // of all calls before this one
};

struct AllocationState {
  RegisterAllocator& allocator;
  const LowIrModule& module;
  const std::vector<Id<LirBlock>>& blocks;
  const FunctionShape& shape;
  const RegisterLists& registers;
  std::vector<Candidate> candidates{};
  std::vector<CallPoint> callPoints{};
  int64_t callWeight = 0;     // of all of them
  Id<LirSymbol> own{};        // the function
  int64_t ownCallWeight = 0;  // of its calls of itself, as often as their loops run
  std::vector<Operation> operations{};
  // For each guarded register, where it is destroyed: doubled positions, 1 less before the result.
  std::vector<std::vector<int>> clobberPoints{};
  std::array<std::vector<PlacedRanges>, 2> occupied{};  // by class and register
  std::vector<int> blockStarts{};                       // positions
  bool prefersBrief = false;                            // see `priorityOf`
  // See `staysOutOfFrame`.
  int64_t weightOutOfFrame = 0;  // of early values in memory
  bool framesAll = false;        // since an early value has a register of the caller, or for slots

  int indexOf(Id<LirNode> node) const { return allocator.candidateIndex[node]; }
  Candidate* find(Id<LirNode> node) {
    int index = indexOf(node);
    return index < 0 ? nullptr : &candidates[size_t(index)];
  }
  int rootOf(int index) {
    while (candidates[size_t(index)].root != index) {
      int& root = candidates[size_t(index)].root;
      root = candidates[size_t(root)].root;
      index = root;
    }
    return index;
  }
  std::span<const Id<LirNode>> nodesOf(size_t block) const {
    return module.blocks[blocks[block]].nodes;
  }
};

template <typename Use>
void forEachCandidateRead(AllocationState& state, const LirNode& node, const Use& use) {
  forEachRead(state.allocator, node, [&state, &use](Id<LirNode> value) {
    if (Candidate* candidate = state.find(value)) use(*candidate);
  });
}

/// How a call at this position ends the lives of values. Twice the position, and 1 more when its
/// last uses do not live across it. -1 for other nodes.
int callPointOf(const CallRules& rules, const LirNode& node, int position) {
  if (isCall(node.kind)) {
    bool isPlatform = LirCallConvention(node.code) != LirCallConvention::Own;
    bool sparesLastUses = !rules.lastUsesCross && !(rules.platformArgumentsCross && isPlatform);
    return position * 2 + sparesLastUses;
  }
  bool isSystemCall =
      node.kind == LirOpKind::Intrinsic && intrinsicKind(node) == LirIntrinsicKind::SystemCall;
  return isSystemCall ? position * 2 : -1;
}

/// The calls across which a value with this range lives.
std::span<const CallPoint> callsIn(const AllocationState& state, const LiveRange& range) {
  auto before = [](const CallPoint& call, int point) { return call.point < point; };
  const std::vector<CallPoint>& calls = state.callPoints;
  auto first = std::lower_bound(calls.begin(), calls.end(), range.start * 2 + 2, before);
  return {first, std::lower_bound(first, calls.end(), range.end * 2 + 1, before)};
}

/// The positions that a block covers.
struct BlockSpan {
  int start = 0;
  int end = 0;
};

/// A read of a candidate in a block that does not compute it.
struct BlockRead {
  static constexpr int atEnd = INT32_MAX;  // for a phi behind the block

  int candidate = 0;
  int block = 0;
  int position = 0;

  friend auto operator<=>(const BlockRead&, const BlockRead&) = default;
};

/// Through several blocks a value has one range, which keeps large functions fast.
void addRange(Candidate& candidate, int start, int end) {
  std::vector<LiveRange>& ranges = candidate.ranges;
  if (!ranges.empty() && ranges.back().end + 1 == start) {
    ranges.back().end = end;
  } else {
    ranges.push_back({start, end});
  }
}

/// The range in the block that computes the candidate.
void addOwnRange(const AllocationState& state, Candidate& candidate, const BlockSpan& span,
                 bool isLiveOut) {
  int start = candidate.definedAt;
  int end = isLiveOut ? span.end + 1 : std::max(candidate.lastUsedAt, start);
  bool isPhi = state.module.nodes[candidate.node].kind == LirOpKind::Phi;
  addRange(candidate, start, isPhi ? std::max(end, span.start + 1) : end);
}

/// Candidates that live in several blocks.
struct SharedCandidates {
  struct Member {
    size_t number = 0;
    Candidate& candidate;
    std::span<const BlockRead> reads;  // by block
  };

  SharedCandidates(const AllocationState& ofState, const std::vector<BlockSpan>& ofSpans)
      : state(ofState), spans(ofSpans) {}

  const AllocationState& state;
  const std::vector<BlockSpan>& spans;
  Liveness live{reversedEdges(state.shape.successors), reversePostOrder(state.shape.successors)};
  std::vector<Member> batch{};

  template <typename Use>
  void forEachMember(uint64_t members, const Use& use) {
    for (; members != 0; members &= members - 1) use(batch[size_t(std::countr_zero(members))]);
  }
};

void findLiveBlocks(SharedCandidates& shared) {
  beginBatch(shared.live);
  for (const auto& [number, candidate, reads] : shared.batch) {
    uint64_t bit = uint64_t(1) << number;
    LiveBits& own = liveBitsAt(shared.live, int(candidate.block));
    own.defined |= bit;
    if (candidate.isLiveOut) own.out |= bit;
    for (const BlockRead& read : reads) {
      LiveBits& bits = liveBitsAt(shared.live, read.block);
      (read.position == BlockRead::atEnd ? bits.out : bits.in) |= bit;
    }
  }
  spreadLiveness(shared.live);
}

/// Writes the ranges of the batch, only where something changes from one block to the next.
void addSharedRanges(SharedCandidates& shared) {
  using Member = SharedCandidates::Member;
  findLiveBlocks(shared);
  int last = -1;
  uint64_t before = 0;  // what lives where the last block ends
  auto leave = [&](uint64_t members) {
    shared.forEachMember(members, [&](const Member& member) {
      member.candidate.ranges.back().end = shared.spans[size_t(last)].end + 1;
    });
  };
  forEachLiveBlock(shared.live, [&](int block) {
    const BlockSpan& span = shared.spans[size_t(block)];
    const LiveBits bits = liveBitsOf(shared.live, block);
    uint64_t defined = bits.defined, in = bits.in, out = bits.out;
    if (block != last + 1) leave(std::exchange(before, 0));
    uint64_t passing = before & in & out;
    leave(before & ~passing);
    shared.forEachMember(defined, [&](const Member& member) {
      addOwnRange(shared.state, member.candidate, span, (out >> member.number & 1) != 0);
    });
    shared.forEachMember((in | out) & ~defined & ~passing, [&](Member& member) {
      int end = span.end + 1;
      while (!member.reads.empty() && member.reads.front().block <= block) {
        end = member.reads.front().position;
        member.reads = member.reads.subspan(1);
      }
      addRange(member.candidate, span.start, (out >> member.number & 1) != 0 ? span.end + 1 : end);
    });
    before = out;
    last = block;
  });
  leave(before);
  shared.batch.clear();
}

/// Gives each candidate the ranges in which it lives. The reads are those in other blocks than its
/// own.
void findRanges(AllocationState& state, const std::vector<BlockSpan>& spans,
                std::vector<BlockRead>& reads) {
  std::sort(reads.begin(), reads.end());
  std::optional<SharedCandidates> shared;
  if (!reads.empty()) shared.emplace(state, spans);
  auto next = reads.begin();
  for (size_t i = 0; i < state.candidates.size(); i++) {
    Candidate& candidate = state.candidates[i];
    auto first = next;
    while (next != reads.end() && next->candidate == int(i)) ++next;
    if (first == next) {
      addOwnRange(state, candidate, spans[candidate.block], candidate.isLiveOut);
      continue;
    }
    shared->batch.push_back({shared->batch.size(), candidate, {first, next}});
    if (shared->batch.size() == livenessBatch) addSharedRanges(*shared);
  }
  if (shared && !shared->batch.empty()) addSharedRanges(*shared);
}

/// How much an operation in the block counts.
int64_t weightOf(const AllocationState& state, size_t block) {
  int depth = std::min(state.shape.quietDepth[block], maximumWeightedDepth);
  return (plainWeight << 3 * depth) >> 3 * state.shape.rarity[block];
}

bool isCallOf(const LirNode& node, Id<LirSymbol> symbol) {
  return node.kind == LirOpKind::Call && node.symbol == symbol;
}

/// However often its calls of itself stand in loops, the function is called once for each that is
/// made: all of them together cost no more than what it does once.
int64_t weightOfOwnCall(const AllocationState& state, int64_t weight) {
  constexpr int64_t all = plainWeight - 1;
  return state.ownCallWeight > all ? std::max<int64_t>(weight * all / state.ownCallWeight, 1)
                                   : weight;
}

/// An operation other than phis and parameters, which have no position of their own.
void collectOperation(AllocationState& state, Id<LirNode> id, int position, int64_t weight) {
  state.operations.push_back({id, position});
  if (Candidate* own = state.find(id)) own->weight += weight;
  const LirNode& node = state.module.nodes[id];
  int callPoint = callPointOf(state.allocator.rules, node, position);
  if (callPoint < 0) return;
  state.callPoints.push_back({callPoint, id, state.callWeight});
  bool isOwn = isCall(node.kind) && LirCallConvention(node.code) == LirCallConvention::Own;
  if (isCallOf(node, state.own)) weight = weightOfOwnCall(state, weight);
  state.callWeight += isOwn ? weight : forbiddenCrossing;
}

/// Collects ranges, weights and calls block by block.
void collectRanges(AllocationState& state) {
  for (size_t block = 0; block < state.blocks.size(); block++) {
    if (state.shape.callsItself[block] == 0) continue;
    for (Id<LirNode> id : state.nodesOf(block)) {
      if (isCallOf(state.module.nodes[id], state.own)) {
        state.ownCallWeight += weightOf(state, block);
      }
    }
  }
  Map<Id<LirBlock>, int> numbers;
  for (Id<LirBlock> block : state.blocks) numbers.add(block, int(numbers.size()));
  std::vector<BlockSpan> spans;
  std::vector<BlockRead> reads;
  auto read = [&](Candidate& candidate, int block, int position) {
    if (int(candidate.block) != block) {
      reads.push_back({int(&candidate - state.candidates.data()), block, position});
    } else if (position == BlockRead::atEnd) {
      candidate.isLiveOut = true;
    } else {
      candidate.lastUsedAt = position;
    }
  };
  int position = 0;
  for (size_t block = 0; block < state.blocks.size(); block++) {
    int64_t weight = weightOf(state, block);
    bool startsRounds = state.shape.startsQuickRounds[block] != 0;
    BlockSpan span{position, position + 2};
    position += 2;
    for (Id<LirNode> id : state.nodesOf(block)) {
      const LirNode& node = state.module.nodes[id];
      int at = position;
      if (node.kind == LirOpKind::Phi) {
        at = span.start;
        std::span<const Id<LirNode>> values = lirOperands(state.module, node);
        for (size_t i = 0; i < values.size(); i++) {
          Candidate* incoming = state.find(values[i]);
          if (incoming == nullptr) continue;
          incoming->weight += weight;
          const int* from = numbers.find(lirBlocks(state.module, node)[i]);
          if (from != nullptr) read(*incoming, *from, BlockRead::atEnd);
        }
      } else if (node.kind == LirOpKind::Parameter) {
        at = 0;
      } else {
        span.end = position;
        position += 2;
        // A load that its user does itself counts there.
        bool isFolded = node.kind == LirOpKind::Load && state.allocator.ties[id][0];
        forEachCandidateRead(state, node, [&](Candidate& candidate) {
          if (!isFolded) candidate.weight += weight;
          candidate.isConstant = false;
          read(candidate, int(block), at);
        });
        collectOperation(state, id, at, weight);
      }
      if (Candidate* own = state.find(id)) {
        own->definedAt = at;
        if (node.kind == LirOpKind::Phi && startsRounds) own->carriedWeight = weight;
      }
    }
    spans.push_back(span);
    state.blockStarts.push_back(span.start);
  }
  findRanges(state, spans, reads);
}

void weighCrossings(AllocationState& state) {
  for (Candidate& candidate : state.candidates) {
    bool isParameter = state.module.nodes[candidate.node].kind == LirOpKind::Parameter;
    if (isParameter && state.allocator.rules.parametersCross) {
      candidate.crossedWeight = forbiddenCrossing;
    }
    for (const LiveRange& range : candidate.ranges) {
      std::span<const CallPoint> calls = callsIn(state, range);
      if (calls.empty()) continue;
      bool isLast = &calls.back() == &state.callPoints.back();
      int64_t end = isLast ? state.callWeight : (&calls.back() + 1)->weightBefore;
      candidate.crossedWeight += end - calls.front().weightBefore;
    }
  }
}

/// Puts a few ranges into a long list. False, and nothing changes, when they overlap. `isBefore`
/// says which come first where both start at the same position.
bool insertRanges(std::vector<LiveRange>& ranges, const std::vector<LiveRange>& few,
                  bool isBefore) {
  std::vector<size_t> places;
  for (const LiveRange& range : few) {
    auto next = std::partition_point(
        ranges.begin(), ranges.end(), [&range, isBefore](const LiveRange& other) {
          return isBefore ? other.start < range.start : other.start <= range.start;
        });
    if (next != ranges.begin() && range.start < std::prev(next)->end) return false;
    if (next != ranges.end() && next->start < range.end) return false;
    places.push_back(size_t(next - ranges.begin()));
  }
  auto end = ptrdiff_t(ranges.size());
  ranges.resize(ranges.size() + few.size());
  for (auto i = ptrdiff_t(few.size()) - 1; i >= 0; i--) {
    auto place = ptrdiff_t(places[size_t(i)]);
    std::move_backward(ranges.begin() + place, ranges.begin() + end, ranges.begin() + end + i + 1);
    ranges[size_t(place + i)] = few[size_t(i)];
    end = place;
  }
  return true;
}

/// Adds the ranges of `b` to those of `a`. False, and nothing changes, when they overlap.
bool joinRanges(std::vector<LiveRange>& a, std::vector<LiveRange>& b) {
  constexpr size_t muchLonger = 8;
  if (b.size() * muchLonger < a.size()) return insertRanges(a, b, false);
  if (a.size() * muchLonger < b.size()) {
    if (!insertRanges(b, a, true)) return false;
    a.swap(b);
    return true;
  }
  std::vector<LiveRange> joined(a.size() + b.size());
  std::merge(a.begin(), a.end(), b.begin(), b.end(), joined.begin(),
             [](const LiveRange& x, const LiveRange& y) { return x.start < y.start; });
  for (size_t i = 1; i < joined.size(); i++) {
    if (joined[i].start < joined[i - 1].end) return false;
  }
  a = std::move(joined);
  return true;
}

/// Whether one of the values is computed before the function makes its frame and the other one
/// lives across calls behind that: a register of the caller is good for this one alone.
bool changesFrame(const Candidate& a, const Candidate& b) {
  return a.isEarly != b.isEarly && a.crossedWeight + b.crossedWeight > 0;
}

/// Joins phis with the values that come in, so that no move is needed on the way. Constants do not
/// keep other values apart from their phi.
void joinPhis(AllocationState& state, bool constants) {
  for (Id<LirBlock> block : state.blocks) {
    for (Id<LirNode> phi : lirBlockPhis(state.module, block)) {
      if (state.indexOf(phi) < 0) continue;
      for (Id<LirNode> value : lirOperands(state.module, state.module.nodes[phi])) {
        if (state.indexOf(value) < 0) continue;
        if (state.candidates[size_t(state.indexOf(value))].isConstant != constants) continue;
        int a = state.rootOf(state.indexOf(phi));
        int b = state.rootOf(state.indexOf(value));
        if (a == b) continue;
        Candidate& first = state.candidates[size_t(std::min(a, b))];
        Candidate& second = state.candidates[size_t(std::max(a, b))];
        if (first.isFloat != second.isFloat || changesFrame(first, second)) continue;
        if (!joinRanges(first.ranges, second.ranges)) continue;
        second.ranges.clear();
        first.weight += second.weight;
        first.crossedWeight += second.crossedWeight;
        first.carriedWeight += second.carriedWeight;
        if (first.preferred == noRegister) first.preferred = second.preferred;
        first.isConstant &= second.isConstant;
        second.root = first.root;
      }
    }
  }
}

/// Whether the result is best computed where the first operand is.
bool worksInPlace(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::Subtract:
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatDivide:
    case LirOpKind::Negate:
    case LirOpKind::Not:
    case LirOpKind::FloatNegate:
    case LirOpKind::JoinFloats:
    case LirOpKind::EachInteger:
    case LirOpKind::Truncate:
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend: return true;
    default: return isCommutative(kind);
  }
}

void collectHints(AllocationState& state) {
  auto hint = [&state](Id<LirNode> node, Id<LirNode> operand) {
    if (!operand || state.indexOf(operand) < 0) return;
    int a = state.rootOf(state.indexOf(node));
    int b = state.rootOf(state.indexOf(operand));
    if (a == b) return;
    state.candidates[size_t(a)].hints.push_back(b);
    state.candidates[size_t(b)].hints.push_back(a);
  };
  for (const Candidate& candidate : state.candidates) {
    const LirNode& node = state.module.nodes[candidate.node];
    if (node.kind == LirOpKind::Select) {
      hint(candidate.node, node.b);
      // The one operand that is left when the select adds 1 itself.
      bool isCount = state.indexOf(node.b) < 0 && state.module.nodes[node.b].kind == LirOpKind::Add;
      if (isCount) hint(candidate.node, node.c);
    }
    if (!worksInPlace(node.kind)) continue;
    hint(candidate.node, node.a);
    if (isCommutative(node.kind)) {
      hint(candidate.node, node.b);
    } else if (node.b && state.indexOf(node.b) >= 0) {
      int own = state.indexOf(candidate.node);
      int other = state.indexOf(node.b);
      state.candidates[size_t(state.rootOf(own))].separations.push_back(other);
      state.candidates[size_t(state.rootOf(other))].separations.push_back(own);
    }
  }
}

/// Finds anew where operations destroy guarded registers.
void collectClobberPoints(AllocationState& state) {
  for (std::vector<int>& points : state.clobberPoints) points.clear();
  for (auto [node, position] : state.operations) {
    RegisterClobbers clobbers = state.allocator.clobbers[node];
    if (clobbers.registers == 0) continue;
    for (size_t number = 0; number < state.clobberPoints.size(); number++) {
      if ((clobbers.registers >> number & 1) == 0) continue;
      state.clobberPoints[number].push_back(position * 2 - !clobbers.late);
    }
  }
}

bool isClobbered(const std::vector<int>& points, const std::vector<LiveRange>& ranges) {
  return std::any_of(ranges.begin(), ranges.end(), [&points](const LiveRange& range) {
    auto point = std::lower_bound(points.begin(), points.end(), range.start * 2);
    return point != points.end() && *point <= range.end * 2;
  });
}

/// Whether the value had better be in memory than in a register of the caller, for which the
/// function would need a frame on all ways.
bool staysOutOfFrame(const AllocationState& state, const Candidate& candidate) {
  constexpr int64_t frameWeight = 20 * plainWeight;
  return candidate.isEarly && !state.framesAll &&
         state.weightOutOfFrame + candidate.weight <= frameWeight;
}

/// With `isSpared` the value may be in a register that the calls across which it lives destroy.
int chooseRegister(AllocationState& state, const Candidate& candidate, bool isSpared) {
  const RegisterLists& lists = state.registers;
  const std::vector<int>& saved = candidate.isFloat ? lists.savedFloats : lists.savedIntegers;
  const std::vector<int>& scratch = candidate.isFloat ? lists.scratchFloats : lists.scratchIntegers;
  std::vector<PlacedRanges>& occupied = state.occupied[candidate.isFloat];
  auto contains = [](const std::vector<int>& list, int number) {
    return std::find(list.begin(), list.end(), number) != list.end();
  };
  bool canBeScratch = candidate.crossedWeight == 0 || isSpared;
  bool canBeGuarded = !candidate.isFloat && canBeScratch && !candidate.avoidsGuarded;
  // The first value in a callee's register costs the function two accesses to memory.
  bool isWorthSaving = lists.areSlots || candidate.weight >= 2 * plainWeight;
  bool avoidsSaved = staysOutOfFrame(state, candidate);
  auto isFree = [&](int number) {
    bool isUsed = !occupied[size_t(number)].empty();
    if ((avoidsSaved || (!isWorthSaving && !isUsed)) && contains(saved, number)) return false;
    // Results of calls come back in the registers with this number.
    if (number == 0 && candidate.crossedWeight > 0 && !contains(saved, 0)) return false;
    const PlacedRanges& placed = occupied[size_t(number)];
    return std::ranges::all_of(candidate.ranges,
                               [&](const LiveRange& range) { return placed.fits(range); }) &&
           !(contains(lists.guardedIntegers, number) && !candidate.isFloat &&
             isClobbered(state.clobberPoints[size_t(number)], candidate.ranges));
  };
  auto isUsable = [&](int number) {
    bool allowed = contains(saved, number) || (canBeScratch && contains(scratch, number)) ||
                   (canBeGuarded && contains(lists.guardedIntegers, number));
    return allowed && isFree(number);
  };
  if (candidate.preferred != noRegister && isUsable(candidate.preferred)) {
    return candidate.preferred;
  }
  for (int hint : candidate.hints) {
    const Candidate& partner = state.candidates[size_t(state.rootOf(hint))];
    if (partner.isFloat == candidate.isFloat && partner.result != noRegister &&
        isUsable(partner.result)) {
      return partner.result;
    }
  }
  auto isSeparate = [&](int number) {
    return std::none_of(candidate.separations.begin(), candidate.separations.end(), [&](int other) {
      const Candidate& partner = state.candidates[size_t(state.rootOf(other))];
      return partner.isFloat == candidate.isFloat && partner.result == number;
    });
  };
  for (bool careful : {true, false}) {
    for (const std::vector<int>* list : {&lists.guardedIntegers, &scratch, &saved}) {
      if (list == &lists.guardedIntegers && !canBeGuarded) continue;
      if (list == &scratch && !canBeScratch) continue;
      for (int number : *list) {
        if ((!careful || isSeparate(number)) && isFree(number)) return number;
      }
    }
    if (candidate.separations.empty()) break;
  }
  return noRegister;
}

/// A callee's register costs the function two accesses to memory; so does each call across which
/// the function itself keeps one. A value without a register costs one for each use.
int chooseRegister(AllocationState& state, const Candidate& candidate) {
  int64_t crossed = candidate.crossedWeight;
  // Calls keep only the lower half of a register.
  bool isWide = sizeOf(state.module.nodes[candidate.node].type) > 8;
  if (isWide && crossed > 0) return noRegister;
  if (crossed > 0 && crossed < plainWeight) return chooseRegister(state, candidate, true);
  int result = chooseRegister(state, candidate, false);
  if (result == noRegister && crossed > 0 && crossed * 2 < candidate.weight) {
    result = chooseRegister(state, candidate, true);
  }
  return result;
}

/// Who has the largest one chooses first. Of values that are used as often, that is one that lives
/// for a moment only: it hands its register on at once. What a loop changes in each round counts
/// more: from memory the next round would have to wait for it.
int64_t priorityOf(const Candidate& candidate, bool prefersBrief) {
  constexpr int moment = 16;
  const LiveRange& range = candidate.ranges.front();
  bool isBrief = prefersBrief && candidate.ranges.size() == 1 && range.end - range.start <= moment;
  int64_t weight = candidate.weight + 2 * candidate.carriedWeight;
  return std::min(weight + (isBrief ? candidate.weight / 8 : 0), maximumWeight);
}

void chooseRegisters(AllocationState& state) {
  for (std::vector<PlacedRanges>& occupied : state.occupied) {
    for (PlacedRanges& placed : occupied) placed.clear();
  }
  state.weightOutOfFrame = 0;
  std::vector<std::pair<int64_t, int>> order;
  for (size_t i = 0; i < state.candidates.size(); i++) {
    Candidate& candidate = state.candidates[i];
    candidate.result = noRegister;
    if (candidate.root == int(i) && !candidate.isConstant) {
      order.emplace_back(maximumWeight - priorityOf(candidate, state.prefersBrief), int(i));
    }
  }
  std::sort(order.begin(), order.end());
  for (auto [weight, index] : order) {
    Candidate& candidate = state.candidates[size_t(index)];
    candidate.result = chooseRegister(state, candidate);
    if (candidate.result == noRegister) {
      if (candidate.isEarly) state.weightOutOfFrame += candidate.weight;
      continue;
    }
    const std::vector<int>& saved =
        candidate.isFloat ? state.registers.savedFloats : state.registers.savedIntegers;
    if (candidate.isEarly && !state.framesAll && std::ranges::count(saved, candidate.result)) {
      state.framesAll = true;
      return chooseRegisters(state);
    }
    PlacedRanges& placed = state.occupied[candidate.isFloat][size_t(candidate.result)];
    for (const LiveRange& range : candidate.ranges) placed.add(range);
  }
}

/// How often the function uses memory for want of registers.
int64_t weightInMemory(const AllocationState& state) {
  int64_t weight = 0;
  for (size_t i = 0; i < state.candidates.size(); i++) {
    const Candidate& candidate = state.candidates[i];
    bool isInMemory =
        candidate.root == int(i) && !candidate.isConstant && candidate.result == noRegister;
    if (isInMemory) weight += std::min(candidate.weight, maximumWeight);
  }
  return weight;
}

/// Brief values come first only where that saves accesses to memory: it costs moves elsewhere.
void chooseOrder(AllocationState& state) {
  chooseRegisters(state);
  int64_t weight = weightInMemory(state);
  if (weight == 0) return;
  std::vector<int> first;
  for (const Candidate& candidate : state.candidates) first.push_back(candidate.result);
  std::array<std::vector<PlacedRanges>, 2> occupied = state.occupied;
  state.prefersBrief = true;
  chooseRegisters(state);
  if (weightInMemory(state) < weight) return;
  state.prefersBrief = false;
  state.occupied = std::move(occupied);
  for (size_t i = 0; i < first.size(); i++) state.candidates[i].result = first[i];
}

size_t registerCount(const RegisterLists& lists) {
  int last = -1;
  for (const std::vector<int>* list :
       {&lists.savedIntegers, &lists.savedFloats, &lists.scratchIntegers, &lists.scratchFloats,
        &lists.guardedIntegers}) {
    for (int number : *list) last = std::max(last, number);
  }
  return size_t(last) + 1;
}

/// Notes which registers the function has to keep across its calls.
void noteKeptRegisters(AllocationState& state) {
  const RegisterLists& lists = state.registers;
  bool hasScratch = !lists.scratchIntegers.empty() || !lists.scratchFloats.empty() ||
                    !lists.guardedIntegers.empty();
  if (!hasScratch) return;
  for (const Candidate& candidate : state.candidates) {
    const std::vector<int>& saved = candidate.isFloat ? lists.savedFloats : lists.savedIntegers;
    if (candidate.crossedWeight == 0 || candidate.result == noRegister ||
        std::find(saved.begin(), saved.end(), candidate.result) != saved.end()) {
      continue;
    }
    for (const LiveRange& range : candidate.ranges) {
      for (const CallPoint& call : callsIn(state, range)) {
        KeptRegisters& kept = state.allocator.keptAcrossCalls[call.node];
        (candidate.isFloat ? kept.saved.floats : kept.saved.integers) |= uint32_t(1)
                                                                         << candidate.result;
        kept.restored = kept.saved;
      }
    }
  }
}

/// Notes which registers hold values where blocks start.
void noteNeededRegisters(AllocationState& state) {
  for (int start : state.blockStarts) {
    auto holdingValues = [&](bool isFloat) {
      uint32_t registers = 0;
      for (size_t number = 0; number < state.occupied[isFloat].size(); number++) {
        bool isFree = state.occupied[isFloat][number].fits({start, start + 1});
        registers |= uint32_t(!isFree) << number;
      }
      return registers;
    };
    state.allocator.neededAtStart.push_back({holdingValues(false), holdingValues(true)});
  }
}

std::vector<int> resultOf(AllocationState& state) {
  std::vector<int> result;
  for (size_t i = 0; i < state.candidates.size(); i++) {
    result.push_back(state.candidates[size_t(state.rootOf(int(i)))].result);
  }
  return result;
}

/// Keeps the values that an operation would destroy away from guarded registers. False when there
/// are none.
bool avoidConflicts(AllocationState& state) {
  const std::vector<int>& guarded = state.registers.guardedIntegers;
  bool found = false;
  for (Candidate& candidate : state.candidates) {
    if (candidate.isFloat ||
        std::find(guarded.begin(), guarded.end(), candidate.result) == guarded.end() ||
        !isClobbered(state.clobberPoints[size_t(candidate.result)], candidate.ranges)) {
      continue;
    }
    candidate.avoidsGuarded = found = true;
  }
  return found;
}

/// Of each block of the function: 1 when the function calls itself there.
std::vector<uint8_t> findOwnCalls(const LowIrModule& module, Id<LirFunction> function) {
  const LirFunction& row = module.functions[function];
  std::vector<uint8_t> found;
  for (Id<LirBlock> block : row.blocks) {
    found.push_back(std::ranges::any_of(module.blocks[block].nodes, [&](Id<LirNode> node) {
      return isCallOf(module.nodes[node], row.symbol);
    }));
  }
  return found;
}

/// Whether a way through the loop, which has no others inside, calls nothing.
bool hasRoundWithoutCalls(const LowIrModule& module, Id<LirFunction> function,
                          const BlockEdges& successors, const NaturalLoop& loop) {
  const std::vector<Id<LirBlock>>& blocks = module.functions[function].blocks;
  Set<int> reached;  // without a call
  reached.add(loop.header);
  for (int block : loop.blocks) {
    if (!reached.contains(block)) continue;
    bool calls = std::ranges::any_of(module.blocks[blocks[size_t(block)]].nodes,
                                     [&](Id<LirNode> id) { return isCall(module.nodes[id].kind); });
    if (calls) continue;
    for (int successor : successors[size_t(block)]) {
      if (successor == loop.header) return true;
      reached.add(successor);
    }
  }
  return false;
}

}  // namespace

void beginRegisterAllocation(RegisterAllocator& allocator, Id<LirFunction> function) {
  allocator.nodes.moveTo(allocator.module, function);
  allocator.neededAtStart.clear();
  allocator.ties.restart({});
  allocator.preferredRegisters.restart(noRegister);
  allocator.clobbers.restart({});
  allocator.candidateIndex.restart(-1);
}

FunctionShape analyzeShape(const LowIrModule& module, Id<LirFunction> function) {
  FunctionShape shape{.successors = blockSuccessors(module, function)};
  size_t count = shape.successors.size();
  shape.loopDepth.resize(count);
  shape.quietDepth.resize(count);
  shape.startsQuickRounds.resize(count);
  BlockEdges predecessors = reversedEdges(shape.successors);
  DominatorTree tree = computeDominators(shape.successors, predecessors);
  std::vector<NaturalLoop> loops = findLoops(tree, shape.successors, predecessors);
  std::vector<uint8_t> isHeader(count);
  for (const NaturalLoop& loop : loops) isHeader[size_t(loop.header)] = 1;
  shape.callsItself = findOwnCalls(module, function);
  for (const NaturalLoop& loop : loops) {
    bool isQuiet = std::ranges::none_of(
        loop.blocks, [&shape](int block) { return shape.callsItself[size_t(block)] != 0; });
    for (int block : loop.blocks) {
      shape.loopDepth[size_t(block)]++;
      shape.quietDepth[size_t(block)] += isQuiet;
    }
    bool isInnermost =
        isQuiet && std::none_of(loop.blocks.begin() + 1, loop.blocks.end(),
                                [&isHeader](int block) { return isHeader[size_t(block)] != 0; });
    shape.startsQuickRounds[size_t(loop.header)] =
        isInnermost && hasRoundWithoutCalls(module, function, shape.successors, loop);
  }
  shape.rarity = findRareBlocks(module, function, shape.successors, shape.loopDepth, tree.order);
  return shape;
}

std::vector<int> allocateRegisters(RegisterAllocator& allocator, Id<LirFunction> function,
                                   const FunctionShape& shape,
                                   const std::vector<Id<LirNode>>& candidates,
                                   const RegisterLists& registers,
                                   const ClobberUpdate& updateClobbers) {
  if (candidates.empty()) return {};
  const LowIrModule& module = allocator.module;
  AllocationState state{.allocator = allocator,
                        .module = module,
                        .blocks = module.functions[function].blocks,
                        .shape = shape,
                        .registers = registers,
                        .own = module.functions[function].symbol,
                        .framesAll = registers.areSlots};
  state.candidates.reserve(candidates.size());
  bool hasConstants = false;
  for (Id<LirNode> node : candidates) {
    int index = int(state.candidates.size());
    bool isFloatClass = !allocator.singleClass && isFloat(module.nodes[node].type);
    bool isConstant = readsConstant(module, module.nodes[node]);
    hasConstants |= isConstant;
    allocator.candidateIndex[node] = index;
    state.candidates.push_back({.node = node,
                                .root = index,
                                .isFloat = isFloatClass,
                                .isConstant = isConstant,
                                .preferred = allocator.preferredRegisters[node]});
  }
  for (std::vector<PlacedRanges>& occupied : state.occupied) {
    occupied.resize(registerCount(registers));
  }
  if (!registers.guardedIntegers.empty()) state.clobberPoints.resize(registerCount(registers));
  for (size_t block = 0; block < state.blocks.size(); block++) {
    for (Id<LirNode> id : state.nodesOf(block)) {
      Candidate* candidate = state.find(id);
      if (candidate == nullptr) continue;
      candidate->block = block;
      if (allocator.frames.empty()) continue;
      BlockFrame frame = allocator.frames[block];
      candidate->isEarly = frame == BlockFrame::None ||
                           (frame == BlockFrame::Starts && module.nodes[id].kind == LirOpKind::Phi);
    }
  }
  collectRanges(state);
  weighCrossings(state);
  joinPhis(state, false);
  if (hasConstants) joinPhis(state, true);
  collectHints(state);
  for (Id<LirNode> node : candidates) allocator.candidateIndex[node] = -1;
  collectClobberPoints(state);
  chooseOrder(state);
  bool isSettled = registers.guardedIntegers.empty();
  for (int attempt = 1; !isSettled && attempt < maximumAttempts; attempt++) {
    updateClobbers(resultOf(state));
    collectClobberPoints(state);
    isSettled = !avoidConflicts(state);
    if (!isSettled) chooseRegisters(state);
  }
  if (!isSettled) {
    for (Candidate& candidate : state.candidates) candidate.avoidsGuarded = true;
    chooseRegisters(state);
  }
  noteKeptRegisters(state);
  if (!registers.areSlots) noteNeededRegisters(state);
  return resultOf(state);
}

}  // namespace rung
