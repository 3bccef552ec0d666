#include "platform/memory.h"

#if !defined(__SANITIZE_ADDRESS__)

#include <array>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <utility>

// Most of what the compiler allocates is small and soon given back. One thread, the compiler's,
// takes blocks of up to 1 KB from lists of its own, one for each size, without any locks. All other
// blocks come from the heap.
namespace rung::platform {
namespace {

constexpr size_t blockStep = 16;
constexpr size_t largestBlock = 1024;
constexpr size_t sizeCount = largestBlock / blockStep + 1;
constexpr size_t chunkSize = size_t(16) << 10;  // of blocks of one size
constexpr size_t areaSize = size_t(64) << 30;

struct FreeBlock {
  FreeBlock* next;
};

struct BlockSize {
  FreeBlock* free = nullptr;
  std::byte* next = nullptr;  // what is left of the last chunk
  size_t left = 0;
};

std::byte* areaStart = nullptr;  // null: there is no such memory
size_t usedChunks = 0;
std::array<BlockSize, sizeCount> sizes;
std::array<std::atomic<FreeBlock*>, sizeCount> returned;  // by other threads
// Not zero at first: mold can place memory of threads that is all zero where programs do not start.
thread_local bool isOther = true;

/// A chunk begins with the number of its size.
size_t sizeOfBlock(const void* block) {
  auto offset = size_t(static_cast<const std::byte*>(block) - areaStart);
  return *reinterpret_cast<const size_t*>(areaStart + offset / chunkSize * chunkSize);
}

[[gnu::noinline]] void* takeNewBlock(size_t number) {
  BlockSize& size = sizes[number];
  if (FreeBlock* block = returned[number].exchange(nullptr, std::memory_order_acquire)) {
    size.free = block->next;
    return block;
  }
  size_t bytes = number * blockStep;
  if (size.left < bytes) {
    if ((usedChunks + 1) * chunkSize > areaSize) endWithoutMemory();
    std::byte* chunk = areaStart + usedChunks++ * chunkSize;
    *reinterpret_cast<size_t*>(chunk) = number;
    size.next = chunk + blockStep;
    size.left = chunkSize - blockStep;
  }
  size.left -= bytes;
  return std::exchange(size.next, size.next + bytes);
}

void giveBack(void* block) {
  size_t number = sizeOfBlock(block);
  auto* free = static_cast<FreeBlock*>(block);
  if (!isOther) {
    free->next = std::exchange(sizes[number].free, free);
    return;
  }
  free->next = returned[number].load(std::memory_order_relaxed);
  while (!returned[number].compare_exchange_weak(free->next, free, std::memory_order_release,
                                                 std::memory_order_relaxed)) {
  }
}

}  // namespace

void useSmallBlocks() {
  if (areaStart != nullptr) return;
  areaStart = static_cast<std::byte*>(reserveSparseMemory(areaSize));
  if (areaStart == nullptr) return;
  preferLargePages(areaStart, areaSize);
  isOther = false;
}

}  // namespace rung::platform

void* operator new(size_t size) {
  using namespace rung::platform;
  if (size <= largestBlock && !isOther) {
    size_t number = size == 0 ? 1 : (size + blockStep - 1) / blockStep;
    FreeBlock* block = sizes[number].free;
    if (block == nullptr) return takeNewBlock(number);
    sizes[number].free = block->next;
    return block;
  }
  void* block = std::malloc(size == 0 ? 1 : size);
  if (block == nullptr) endWithoutMemory();
  return block;
}

void operator delete(void* block) noexcept {
  using namespace rung::platform;
  if (areaStart != nullptr && size_t(static_cast<std::byte*>(block) - areaStart) < areaSize) {
    giveBack(block);
  } else {
    std::free(block);
  }
}

void operator delete(void* block, size_t /*size*/) noexcept { operator delete(block); }

#else

namespace rung::platform {

void useSmallBlocks() {}

}  // namespace rung::platform

#endif
