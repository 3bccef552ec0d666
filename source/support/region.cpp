#include "support/region.h"

#include <algorithm>
#include <bit>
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

// A region begins shortly before a large page. The first rows, which are all that most tables
// have, take small pages, and what follows takes large ones.
constexpr size_t largePage = size_t(2) << 20;
constexpr size_t smallPart = size_t(128) << 10;
constexpr size_t smallestStep = size_t(16) << 10;
constexpr size_t distance = size_t(8) << 30;  // from one region to the next
constexpr size_t capacity = distance - largePage;
constexpr int regionsAtOnce = 64;

struct SpareRegion {
  std::byte* start;
  size_t committed;
};

struct AddressSpace {
  std::vector<SpareRegion> spare;
  std::byte* next = nullptr;
  int left = 0;  // regions from `next` on
  /// Where the address space of a process is limited, only what is in use is mapped.
  bool isReserved = true;
};

// Never destroyed, since tables in static storage may end after it.
AddressSpace& addressSpace() {
  static auto* space = new AddressSpace;
  return *space;
}

void findAddressSpace(AddressSpace& space) {
  space.left = regionsAtOnce;
  if (!space.isReserved) return;  // the next ones follow
  void* start = platform::reserveSparseMemory((regionsAtOnce + 1) * distance);
  space.isReserved = start != nullptr;
  if (!space.isReserved) start = platform::unusedAddressSpace();
  size_t misplaced = std::bit_cast<size_t>(start) % largePage;
  space.next = static_cast<std::byte*>(start) + (largePage - misplaced) + (largePage - smallPart);
}

/// Gives memory to a region up to `bytes` or, if it is to be had, up to `wanted`. The new size.
size_t commit(std::byte* start, size_t committed, size_t bytes, size_t wanted) {
  if (addressSpace().isReserved) {
    if (bytes > smallPart) {
      platform::preferLargePages(start + smallPart, capacity - smallPart);
      return capacity;
    }
    wanted = std::min(wanted, smallPart);
    platform::touchMemory(start + committed, wanted - committed);
    return wanted;
  }
  for (size_t size : {wanted, bytes}) {
    if (platform::mapMemoryAt(start + committed, size - committed)) return size;
  }
  platform::endWithoutMemory();
}

}  // namespace

void Region::extend(size_t bytes) {
  check(bytes <= capacity, "a table fits its region");
  AddressSpace& space = addressSpace();
  if (start_ == nullptr) {
    if (space.spare.empty()) {
      if (space.left == 0) findAddressSpace(space);
      start_ = space.next;
      space.next += distance;
      space.left--;
    } else {
      start_ = space.spare.back().start;
      committed_ = space.spare.back().committed;
      space.spare.pop_back();
    }
  }
  if (bytes > committed_) {
    auto inSteps = [](size_t size) {
      return (size + smallestStep - 1) / smallestStep * smallestStep;
    };
    size_t wanted = std::min(capacity, inSteps(std::max(bytes, committed_ * 2)));
    committed_ = commit(start_, committed_, inSteps(bytes), wanted);
  }
  size_t use = std::min(committed_, std::max(bytes, used_ + used_ / 2));
  use = std::min(committed_, (use + 4095) / 4096 * 4096);
  ASAN_UNPOISON_MEMORY_REGION(start_ + used_, use - used_);
  used_ = use;
}

void Region::giveBack() {
  ASAN_POISON_MEMORY_REGION(start_, used_);
  addressSpace().spare.push_back({start_, committed_});
  start_ = nullptr;
  committed_ = used_ = 0;
}

}  // namespace rung
