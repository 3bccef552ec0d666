#include "x86/branch_relaxation.h"

#include <algorithm>

namespace rung {
namespace {

using Entry = CodeShift::Entry;

constexpr uint8_t nearJump = 0xe9;
constexpr uint8_t shortJump = 0xeb;
constexpr uint8_t shortCondition = 0x70;

int64_t paddingToAlign(int64_t position, int64_t alignment) {
  return (alignment - position % alignment) % alignment;
}

void sumGains(std::vector<Entry>& entries) {
  int64_t sum = 0;
  for (Entry& entry : entries) {
    entry.gainBefore = sum;
    if (entry.isShort) sum += entry.gain;
  }
}

std::vector<Entry> collectEntries(const Bytes& code, int64_t start,
                                  std::span<const int64_t> jumpFixups,
                                  std::span<const AlignmentPoint> alignmentPoints) {
  std::vector<Entry> entries;
  for (int64_t field : jumpFixups) {
    if (field < start) continue;
    bool isPlain = code[size_t(field - 1)] == nearJump;
    entries.push_back({.position = field - (isPlain ? 1 : 2),
                       .field = field,
                       .target = field + 4 + int32_t(readU32(code, field)),
                       .gain = isPlain ? 3 : 4});
  }
  for (const auto& [position, alignment, keepsEndWhole] : alignmentPoints) {
    if (position < start) continue;
    // While distances are estimated, padding counts as long as it can become.
    int64_t longest = keepsEndWhole ? 2 * alignment - 1 : alignment - 1;
    entries.push_back({.position = position,
                       .target = alignment,
                       .gain = paddingToAlign(position, alignment) - longest,
                       .isShort = true,
                       .keepsEndWhole = keepsEndWhole});
  }
  // Padding of no length stands before a jump at the same place.
  std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
    return std::pair(a.position, a.field >= 0) < std::pair(b.position, b.field >= 0);
  });
  return entries;
}

bool canBeShort(const CodeShift& shift, const Entry& entry) {
  int64_t end = entry.position - entry.gainBefore + 2;
  int64_t target = entry.target - shift.beforeTarget(entry.target);
  if (entry.target > entry.position) target -= entry.gain;  // moves with the end of the jump
  int64_t distance = target - end;
  return distance == int8_t(distance);
}

void chooseShortJumps(CodeShift& shift) {
  for (bool changed = true; changed;) {
    changed = false;
    sumGains(shift.entries);
    for (Entry& entry : shift.entries) {
      if (entry.isShort || !canBeShort(shift, entry)) continue;
      entry.isShort = changed = true;
    }
  }
}

/// Whether rounds of the loop end at many places, as in a machine that chooses between operations.
bool hasManyEnds(const CodeShift& shift, size_t padding, int64_t loop) {
  constexpr size_t longestSearch = 256;
  constexpr int fewest = 5;
  int ends = 0;
  for (size_t i = padding + 1; i < std::min(shift.entries.size(), padding + longestSearch); i++) {
    const Entry& jump = shift.entries[i];
    ends += jump.field >= 0 && jump.target == loop && jump.position > loop;
  }
  return ends >= fewest;
}

/// How many jumps of the loop behind the padding would lie in two lines of the cache when it begins
/// at `start`; at its end, with the compare before it. So do the first ones where all of many ways
/// begin.
int countSplitJumps(const CodeShift& shift, size_t padding, int64_t start) {
  constexpr int64_t lineSize = 64;
  constexpr int64_t longestLoop = 4 * lineSize;
  constexpr int64_t compareSize = 7;
  const Entry& entry = shift.entries[padding];
  int64_t loop = entry.position + paddingToAlign(entry.position, entry.target);
  int64_t gains = 0;
  int count = 0;
  bool hasManyWays = hasManyEnds(shift, padding, loop);
  for (size_t i = padding + 1; i < shift.entries.size(); i++) {
    const Entry& jump = shift.entries[i];
    if (jump.field < 0 || jump.position - loop > longestLoop) break;
    bool isEnd = jump.target == loop && jump.position > loop;
    int64_t position = start + jump.position - loop - gains;
    int64_t end = position + (jump.isShort ? 2 : 6);
    bool isFirstTest = hasManyWays && jump.gain == 4 && jump.position - loop < lineSize;
    int64_t first = position - (isEnd || isFirstTest ? compareSize : 0);
    count += first / lineSize != (end - 1) / lineSize;
    if (isEnd) return count;
    if (jump.isShort) gains += jump.gain;
  }
  return 0;
}

/// The length of the loop behind the padding; 0 when it is long.
int64_t loopLength(const CodeShift& shift, size_t padding) {
  constexpr int64_t longestLoop = 256;
  const Entry& entry = shift.entries[padding];
  int64_t loop = entry.position + paddingToAlign(entry.position, entry.target);
  int64_t gains = 0;
  int64_t length = 0;
  for (size_t i = padding + 1; i < shift.entries.size(); i++) {
    const Entry& jump = shift.entries[i];
    if (jump.position - loop > longestLoop) return length;
    bool leadsBack = jump.field >= 0 && jump.target == loop && jump.position > loop;
    if (leadsBack) length = jump.position - loop - gains + (jump.isShort ? 2 : 6);
    if (jump.isShort) gains += jump.gain;
  }
  return length;
}

/// Whether the loop lies in no more lines than it needs when it begins at the position.
bool fitsAt(int64_t position, int64_t length, int64_t line) {
  return length > 0 && (position % line + length - 1) / line == (length - 1) / line;
}

void fixPadding(CodeShift& shift) {
  int64_t sum = 0;
  for (size_t i = 0; i < shift.entries.size(); i++) {
    Entry& entry = shift.entries[i];
    if (entry.field < 0) {
      int64_t position = entry.position - sum;
      int64_t padding = paddingToAlign(position, entry.target);
      if (!entry.keepsEndWhole && fitsAt(position, loopLength(shift, i), entry.target)) padding = 0;
      int64_t start = position + padding;
      if (entry.keepsEndWhole &&
          countSplitJumps(shift, i, start + entry.target) < countSplitJumps(shift, i, start)) {
        padding += entry.target;
      }
      entry.gain = paddingToAlign(entry.position, entry.target) - padding;
    }
    if (entry.isShort) sum += entry.gain;
  }
  sumGains(shift.entries);
}

/// Appends the entry's new form and returns where the old code goes on.
int64_t rebuildEntry(const CodeShift& shift, const Entry& entry, const Bytes& code,
                     Bytes& rebuilt) {
  if (entry.field < 0) {
    int64_t old = paddingToAlign(entry.position, entry.target);
    emitPadding(rebuilt, old - entry.gain);
    return entry.position + old;
  }
  int64_t start = entry.position - entry.gainBefore;
  int64_t target = entry.target - shift.beforeTarget(entry.target);
  bool isPlain = code[size_t(entry.position)] == nearJump;
  if (entry.isShort) {
    rebuilt.push_back(isPlain ? shortJump
                              : uint8_t(shortCondition + (code[size_t(entry.position + 1)] & 15)));
    rebuilt.push_back(uint8_t(target - start - 2));
  } else {
    int64_t opcodeBytes = isPlain ? 1 : 2;
    rebuilt.insert(rebuilt.end(), code.begin() + entry.position,
                   code.begin() + entry.position + opcodeBytes);
    appendRecord(rebuilt, uint32_t(target - start - opcodeBytes - 4));
  }
  return entry.field + 4;
}

}  // namespace

void emitPadding(Bytes& code, int64_t count) {
  static constexpr uint8_t fillers[8][8] = {
      {0x90},
      {0x66, 0x90},
      {0x0f, 0x1f, 0x00},
      {0x0f, 0x1f, 0x40, 0x00},
      {0x0f, 0x1f, 0x44, 0x00, 0x00},
      {0x66, 0x0f, 0x1f, 0x44, 0x00, 0x00},
      {0x0f, 0x1f, 0x80, 0x00, 0x00, 0x00, 0x00},
      {0x0f, 0x1f, 0x84, 0x00, 0x00, 0x00, 0x00, 0x00},
  };
  if (count >= 16) {
    code.push_back(0xeb);
    code.push_back(uint8_t(count - 2));
    code.insert(code.end(), size_t(count - 2), 0xcc);
    return;
  }
  while (count > 0) {
    int64_t step = std::min<int64_t>(count, 8);
    code.insert(code.end(), fillers[step - 1], fillers[step - 1] + step);
    count -= step;
  }
}

int64_t CodeShift::before(int64_t position) const {
  auto next = std::lower_bound(entries.begin(), entries.end(), position,
                               [](const Entry& e, int64_t p) { return e.position < p; });
  if (next == entries.begin()) return 0;
  const Entry& last = *(next - 1);
  return last.gainBefore + (last.isShort ? last.gain : 0);
}

int64_t CodeShift::beforeTarget(int64_t position) const {
  int64_t shift = before(position);
  auto entry = std::lower_bound(entries.begin(), entries.end(), position,
                                [](const Entry& e, int64_t p) { return e.position < p; });
  for (; entry != entries.end() && entry->position == position && entry->field < 0; ++entry) {
    shift += entry->gain - paddingToAlign(position, entry->target);
  }
  return shift;
}

CodeShift relaxBranches(ObjectModule& object, int64_t start, std::span<const int64_t> jumpFixups,
                        std::span<const AlignmentPoint> alignmentPoints) {
  Bytes& code = object.code;
  CodeShift shift{collectEntries(code, start, jumpFixups, alignmentPoints)};
  if (shift.entries.empty()) return shift;
  chooseShortJumps(shift);
  fixPadding(shift);

  Bytes rebuilt;
  int64_t at = start;
  for (const Entry& entry : shift.entries) {
    rebuilt.insert(rebuilt.end(), code.begin() + at, code.begin() + entry.position);
    at = rebuildEntry(shift, entry, code, rebuilt);
  }
  rebuilt.insert(rebuilt.end(), code.begin() + at, code.end());
  code.resize(size_t(start));
  code.insert(code.end(), rebuilt.begin(), rebuilt.end());

  auto move = [&shift, start](int64_t& offset) {
    if (offset >= start) offset -= shift.before(offset);
  };
  for (auto site = object.callSites.rbegin();
       site != object.callSites.rend() && site->offset >= start; ++site) {
    move(site->offset);
  }
  for (auto relocation = object.relocations.rbegin();
       relocation != object.relocations.rend() && relocation->offset >= start; ++relocation) {
    move(relocation->offset);
  }
  return shift;
}

}  // namespace rung
