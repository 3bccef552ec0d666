#include "platform/memory.h"

#include <sys/mman.h>

namespace rung::platform {

void* reserveMemory(size_t length) {
  void* address =
      mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  return address == MAP_FAILED ? nullptr : address;
}

bool commitMemory(void* address, size_t length) {
  return mprotect(address, length, PROT_READ | PROT_WRITE) == 0;
}

void releaseMemory(void* address, size_t length) { munmap(address, length); }

}  // namespace rung::platform
