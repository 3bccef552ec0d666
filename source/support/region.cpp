#include "support/region.h"

#include <algorithm>
#include <vector>

#include "platform/memory.h"
#include "support/check.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#endif

namespace rung {
namespace {

struct SpareRegion {
  std::byte* start;
  size_t committed;
};

// Never destroyed, since tables in static storage may end after it.
std::vector<SpareRegion>& spareRegions() {
  static auto* spare = new std::vector<SpareRegion>;
  return *spare;
}

constexpr size_t smallestStep = size_t(64) << 10;

}  // namespace

void Region::extend(size_t bytes) {
  check(bytes <= capacity, "a table fits its region");
  if (start_ == nullptr) {
    std::vector<SpareRegion>& spare = spareRegions();
    if (spare.empty()) {
      start_ = static_cast<std::byte*>(platform::reserveMemory(capacity));
      check(start_ != nullptr, "address space for a table");
    } else {
      start_ = spare.back().start;
      committed_ = spare.back().committed;
      spare.pop_back();
    }
  }
  if (bytes > committed_) {
    size_t wanted = std::min(capacity, std::max({bytes, committed_ * 2, smallestStep}));
    wanted = (wanted + smallestStep - 1) / smallestStep * smallestStep;
    check(platform::commitMemory(start_ + committed_, wanted - committed_), "memory for a table");
    committed_ = wanted;
  }
  size_t use = std::min(committed_, std::max(bytes, used_ + used_ / 2));
  use = std::min(committed_, (use + 4095) / 4096 * 4096);
  ASAN_UNPOISON_MEMORY_REGION(start_ + used_, use - used_);
  used_ = use;
}

void Region::giveBack() {
  ASAN_POISON_MEMORY_REGION(start_, used_);
  spareRegions().push_back({start_, committed_});
  start_ = nullptr;
  committed_ = used_ = 0;
}

}  // namespace rung
