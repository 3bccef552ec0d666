/*
 * Gives out, frees and resizes blocks of the program's memory. Sizes are powers of two, each with
 * a list of free blocks linked through their headers; a request takes the first of its list or
 * else cuts a new block at `heapTop`. Raising that mark first makes more memory accessible, up to
 * `reservedSize`. A block goes back to its list whole: blocks are neither split nor joined.
 */
#include <algorithm>

#include "platform/memory.h"
#include "vm/guest_memory_layout.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

/// Stands before every block. The program can write here, so nothing is believed without a check.
struct BlockHeader {
  uint64_t sizeClass = 0;
  uint64_t state = 0;  // `blockInUse`, or the next free block of this size
};

constexpr uint64_t blockInUse = 0x6b636f6c;  // no address: blocks lie at multiples of 16

constexpr uint64_t blockSize(uint64_t sizeClass) { return uint64_t(16) << sizeClass; }

bool growCommittedMemory(VmContext& context, uint64_t used) {
  if (used <= context.memory.size) return true;
  if (used > context.reservedSize) return false;
  uint64_t size = std::min(roundUp(used, heapStep), context.reservedSize);
  // `memory.size` is raised only after the memory is there, so a failure leaves it as it was.
  if (context.reserved && !commitGuestMemory(context, size)) return false;
  context.memory.size = size;
  return true;
}

/// The header at the address; false when no block can be there.
bool readHeader(const VmContext& context, GuestAddress block, BlockHeader& header) {
  // An address below 16 wraps around when the header size is taken off and then fails the test
  // against `heapTop`.
  if (block < context.heapStart || block >= context.heapTop ||
      (block - context.heapStart) % 16 != 0) {
    return false;
  }
  std::memcpy(&header, guestPointer(block), sizeof(header));
  // The class is tested first, since it is the distance of a shift in `blockSize`.
  return header.sizeClass < sizeClassCount &&
         blockSize(header.sizeClass) <= context.heapTop - block;
}

/// The header of the block in use whose memory begins at the address.
bool readBlock(const VmContext& context, GuestAddress address, BlockHeader& header) {
  return readHeader(context, address - sizeof(BlockHeader), header) && header.state == blockInUse;
}

void writeHeader(GuestAddress block, BlockHeader header) {
  std::memcpy(guestPointer(block), &header, sizeof(header));
}

/// 0 when there is none.
GuestAddress takeFreeBlock(VmContext& context, uint64_t sizeClass) {
  GuestAddress& first = context.freeBlocks[sizeClass];
  BlockHeader header;
  if (first == 0) return 0;
  // A damaged link drops the rest of the list, and the caller takes new memory instead.
  if (!readHeader(context, first, header) || header.sizeClass != sizeClass) return first = 0;
  return std::exchange(first, header.state);
}

/// Memory that was never used. 0 when there is none.
GuestAddress takeNewBlock(VmContext& context, uint64_t sizeClass) {
  GuestAddress top = context.heapTop + blockSize(sizeClass);
  if (!growCommittedMemory(context, top - context.memory.base)) return 0;
  return std::exchange(context.heapTop, top);
}

}  // namespace

bool commitGuestMemory(VmContext& context, uint64_t size) {
  uint64_t needed = size + slackBytes;
  if (needed <= context.committedSize) return true;
  // A size of 1 MiB needs a little more with the slack and is rounded up to 32 MiB, unless the
  // reserve ends before.
  uint64_t committed = std::min(roundUp(needed, commitStep), context.reservedSize + slackBytes);
  if (!platform::commitMemory(guestPointer(context.memory.base + context.committedSize),
                              committed - context.committedSize)) {
    return false;
  }
  context.committedSize = committed;
  return true;
}

GuestAddress allocateGuestMemory(VmContext& context, int64_t size) {
  if (size < 0 || uint64_t(size) > context.reservedSize) return 0;
  uint64_t needed = uint64_t(size) + sizeof(BlockHeader);
  // For 100 bytes, 116 are needed; 115 has 7 bits, which gives class 3 and a block of 128. A size
  // of 0 gives class 0, a block with only a header.
  auto sizeClass = uint64_t(needed <= 16 ? 0 : std::bit_width(needed - 1) - 4);
  GuestAddress block = takeFreeBlock(context, sizeClass);
  if (block == 0) block = takeNewBlock(context, sizeClass);
  if (block == 0) return 0;
  writeHeader(block, {sizeClass, blockInUse});
  return block + sizeof(BlockHeader);
}

bool freeGuestMemory(VmContext& context, GuestAddress address) {
  BlockHeader header;
  if (!readBlock(context, address, header)) return false;
  GuestAddress block = address - sizeof(BlockHeader);
  GuestAddress next = std::exchange(context.freeBlocks[header.sizeClass], block);
  // The link replaces `blockInUse`, which is how a second free of the same address is noticed.
  writeHeader(block, {header.sizeClass, next});
  return true;
}

GuestAddress resizeGuestMemory(VmContext& context, GuestAddress address, int64_t size) {
  BlockHeader header;
  if (size < 0 || !readBlock(context, address, header)) return 0;
  uint64_t room = blockSize(header.sizeClass) - sizeof(BlockHeader);
  if (uint64_t(size) <= room) return address;
  GuestAddress larger = allocateGuestMemory(context, size);
  // The old block stays in use when no larger one can be had.
  if (larger == 0) return 0;
  // The whole old room is copied, as the size once asked for is not kept. It fits, since `size` is
  // above `room`.
  std::memcpy(guestPointer(larger), guestPointer(address), room);
  freeGuestMemory(context, address);
  return larger;
}

}  // namespace rung
