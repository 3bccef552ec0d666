#include "platform/memory.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <bit>
#include <climits>
#include <cstdint>
#include <cstdlib>
#include <new>

#include "platform/platform.h"

namespace rung::platform {
namespace {

constexpr size_t largePage = size_t(2) << 20;
constexpr int sparseFlags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

void* addressOrNull(void* address) { return address == MAP_FAILED ? nullptr : address; }

}  // namespace

void* reserveMemory(size_t length) {
  return addressOrNull(mmap(nullptr, length, PROT_NONE, sparseFlags, -1, 0));
}

bool commitMemory(void* address, size_t length) {
  if (mprotect(address, length, PROT_READ | PROT_WRITE) != 0) return false;
  // Large steps come in large pages, which are cheap to touch one by one. The pages of small steps
  // come all at once; where the system cannot do that, they come one by one.
  (length >= (size_t(4) << 20) ? preferLargePages : touchMemory)(address, length);
  return true;
}

void releaseMemory(void* address, size_t length) { munmap(address, length); }

void* reserveSparseMemory(size_t length) {
  return addressOrNull(mmap(nullptr, length, PROT_READ | PROT_WRITE, sparseFlags, -1, 0));
}

bool mapMemoryAt(void* address, size_t length) {
  void* mapped =
      mmap(address, length, PROT_READ | PROT_WRITE, sparseFlags | MAP_FIXED_NOREPLACE, -1, 0);
  if (mapped == MAP_FAILED) return false;
  if (mapped == address) return true;
  munmap(mapped, length);  // an old system takes the address as a wish
  return false;
}

void* unusedAddressSpace() {
  // Stacks and libraries stand at the upper end, the program and its heap in the upper half or at
  // the very beginning.
  int local;
  constexpr uintptr_t alignment = uintptr_t(1) << 30;
  return std::bit_cast<void*>(std::bit_cast<uintptr_t>(&local) / 4 / alignment * alignment);
}

void touchMemory(void* address, size_t length) { madvise(address, length, MADV_POPULATE_WRITE); }

void preferLargePages(void* address, size_t length) { madvise(address, length, MADV_HUGEPAGE); }

void prepareHeap() {
  mallopt(M_ARENA_MAX, 1);
  mallopt(M_MMAP_THRESHOLD, 1 << 30);
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  std::set_new_handler(endWithoutMemory);
#if !defined(__SANITIZE_ADDRESS__)
  // The first step is large, and more than what the heap has must be asked for to get it. Compilers
  // leave out blocks that nobody looks at.
  mallopt(M_TOP_PAD, 1 << 30);
  void* volatile block = std::malloc(largePage);
  std::free(block);
  // The heap wrote behind the block, so that the page there is a small one: use begins with the
  // next.
  auto start = std::bit_cast<uintptr_t>(block);
  uintptr_t first = (start / largePage + 2) * largePage;
  uintptr_t end = std::bit_cast<uintptr_t>(sbrk(0)) / largePage * largePage;
  if (first < end) {
    preferLargePages(std::bit_cast<void*>(first), end - first);
    block = std::malloc(first - start);
  }
#endif
  mallopt(M_TOP_PAD, 1 << 24);
}

void endWithoutMemory() {
  flushOutput();
  static const char message[] =
      "error: the system gives no more memory; the limits of the process may be too low (ulimit "
      "-a)\n";
  _exit(write(STDERR_FILENO, message, sizeof message - 1) < 0 ? 2 : 1);
}

}  // namespace rung::platform
