/*
 * Keeps each distinct text once, in one pool for the whole process, and names it by its row in a
 * table. A text is hashed and its slot searched by linear probing; when that slot is free, the
 * characters and a row are appended. Nothing is ever removed. Views point straight into the
 * character region, so they rely on it staying in place. `splitText` stands apart and needs no
 * pool.
 */
#include "support/text.h"

#include <cstring>
#include <vector>

#include "support/check.h"
#include "support/hash.h"
#include "support/region.h"
#include "support/table.h"

namespace rung {
namespace {

struct PooledText {
  uint64_t start = 0;
  uint32_t length = 0;
  // Kept so that `growSlots` need not hash again and `slotOf` can pass over unequal texts before
  // it compares bytes.
  uint32_t hash = 0;
};

struct TextPool {
  Region characters;
  uint64_t used = 0;
  Table<PooledText> texts;
  std::vector<uint32_t> slots;  // handles; 0 is free, and the empty text needs no slot

  // The slot count is a power of two, as the masks need. Row 0 is taken at once, so the handles of
  // real texts begin at 1.
  TextPool() : slots(1 << 12) {
    characters.growTo(1);
    texts.add({});
  }
  const char* startOf(const PooledText& text) const {
    return reinterpret_cast<const char*>(characters.start()) + text.start;
  }
};

// Never destroyed: texts in static storage may be read after it.
TextPool& pool() {
  static auto* texts = new TextPool;
  return *texts;
}

/// The slot that holds the text, or the free one where it belongs.
uint32_t& slotOf(TextPool& texts, std::string_view text, uint32_t hash) {
  size_t mask = texts.slots.size() - 1;
  // The search ends because growth keeps about half of the slots free, and a free slot stops it.
  for (size_t at = hash & mask;; at = (at + 1) & mask) {
    uint32_t& slot = texts.slots[at];
    if (slot == 0) return slot;
    const PooledText& pooled = texts.texts[{int32_t(slot)}];
    if (pooled.hash == hash && pooled.length == text.size() &&
        std::memcmp(texts.startOf(pooled), text.data(), text.size()) == 0) {
      return slot;
    }
  }
}

void growSlots(TextPool& texts) {
  std::vector<uint32_t> slots(texts.slots.size() * 2);
  size_t mask = slots.size() - 1;
  for (int32_t handle = 1; handle < texts.texts.size(); handle++) {
    size_t at = texts.texts[{handle}].hash & mask;
    while (slots[at] != 0) at = (at + 1) & mask;
    slots[at] = uint32_t(handle);
  }
  texts.slots = std::move(slots);
}

}  // namespace

Text::Text(std::string_view text) {
  if (text.empty()) return;
  TextPool& texts = pool();
  // Must come before `slotOf`, whose reference points into `slots`. With 4096 slots, the first
  // growth comes at 2049 rows.
  if (size_t(texts.texts.size()) * 2 > texts.slots.size()) growSlots(texts);
  check(text.size() < UINT32_MAX, "a text fits the pool");
  auto hash = uint32_t(hashBytes(text));
  uint32_t& slot = slotOf(texts, text, hash);
  if (slot == 0) {
    texts.characters.growTo(texts.used + text.size());
    PooledText pooled{texts.used, uint32_t(text.size()), hash};
    std::memcpy(texts.characters.start() + texts.used, text.data(), text.size());
    texts.used += text.size();
    slot = uint32_t(texts.texts.add(pooled).index);
  }
  handle = slot;
}

std::string_view Text::view() const {
  if (handle == 0) return {};
  TextPool& texts = pool();
  const PooledText& pooled = texts.texts[{int32_t(handle)}];
  return {texts.startOf(pooled), pooled.length};
}

Text findText(std::string_view text) {
  Text found;
  if (!text.empty()) found.handle = slotOf(pool(), text, uint32_t(hashBytes(text)));
  return found;
}

std::vector<std::string_view> splitText(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  for (size_t start = 0;;) {
    size_t end = text.find(separator, start);
    // When no separator is left, `substr` cuts the huge count at the end of the text. "a,,b" gives
    // a, an empty part and b; an empty text gives one empty part.
    parts.push_back(text.substr(start, end - start));
    if (end == std::string_view::npos) return parts;
    start = end + 1;
  }
}

}  // namespace rung
