#include "platform/memory.h"

#include <sys/mman.h>

namespace rung::platform {

void* reserveMemory(size_t length) {
  void* address =
      mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  return address == MAP_FAILED ? nullptr : address;
}

bool commitMemory(void* address, size_t length) {
  if (mprotect(address, length, PROT_READ | PROT_WRITE) != 0) return false;
  // Large steps come in large pages, which are cheap to touch one by one. The pages of small steps
  // come all at once; where the system cannot do that, they come one by one.
  bool isLarge = length >= (size_t(4) << 20);
  madvise(address, length, isLarge ? MADV_HUGEPAGE : MADV_POPULATE_WRITE);
  return true;
}

void releaseMemory(void* address, size_t length) { munmap(address, length); }

}  // namespace rung::platform
