#include <algorithm>

#include "platform/memory.h"
#include "vm/guest_memory_layout.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

/// Stands before every block. The program can write here, so nothing is believed without a check.
struct BlockHeader {
  uint64_t sizeClass = 0;
  uint64_t marker = 0;  // `blockInUse`, or 0
};

constexpr uint64_t blockInUse = 0x6b636f6c;

constexpr uint64_t blockSize(uint64_t sizeClass) { return uint64_t(16) << sizeClass; }

bool growCommittedMemory(VmContext& context, uint64_t used) {
  if (used <= context.memory.size) return true;
  if (used > context.reservedSize) return false;
  uint64_t size = std::min(roundUp(used, heapStep), context.reservedSize);
  uint8_t* behind = guestPointer(context.memory.base + context.memory.size + slackBytes);
  if (context.reserved && !platform::commitMemory(behind, size - context.memory.size)) return false;
  context.memory.size = size;
  return true;
}

/// The header of the block in use whose memory begins at the address.
bool readBlock(const VmContext& context, GuestAddress address, BlockHeader& header) {
  GuestAddress block = address - sizeof(BlockHeader);
  if (block < context.heapStart || block >= context.heapTop ||
      (block - context.heapStart) % 16 != 0) {
    return false;
  }
  std::memcpy(&header, guestPointer(block), sizeof(header));
  return header.marker == blockInUse && header.sizeClass < sizeClassCount &&
         blockSize(header.sizeClass) <= context.heapTop - block;
}

}  // namespace

GuestAddress allocateGuestMemory(VmContext& context, int64_t size) {
  if (size < 0 || uint64_t(size) > context.reservedSize) return 0;
  uint64_t needed = uint64_t(size) + sizeof(BlockHeader);
  auto sizeClass = uint64_t(needed <= 16 ? 0 : std::bit_width(needed - 1) - 4);
  std::vector<GuestAddress>& freeBlocks = context.freeBlocks[sizeClass];
  GuestAddress block = context.heapTop;
  if (!freeBlocks.empty()) {
    block = freeBlocks.back();
    freeBlocks.pop_back();
  } else {
    GuestAddress top = block + blockSize(sizeClass);
    if (!growCommittedMemory(context, top - context.memory.base)) return 0;
    context.heapTop = top;
  }
  BlockHeader header{sizeClass, blockInUse};
  std::memcpy(guestPointer(block), &header, sizeof(header));
  return block + sizeof(BlockHeader);
}

bool freeGuestMemory(VmContext& context, GuestAddress address) {
  BlockHeader header;
  if (!readBlock(context, address, header)) return false;
  GuestAddress block = address - sizeof(BlockHeader);
  context.freeBlocks[header.sizeClass].push_back(block);
  header.marker = 0;
  std::memcpy(guestPointer(block), &header, sizeof(header));
  return true;
}

GuestAddress resizeGuestMemory(VmContext& context, GuestAddress address, int64_t size) {
  BlockHeader header;
  if (size < 0 || !readBlock(context, address, header)) return 0;
  uint64_t room = blockSize(header.sizeClass) - sizeof(BlockHeader);
  if (uint64_t(size) <= room) return address;
  GuestAddress larger = allocateGuestMemory(context, size);
  if (larger == 0) return 0;
  std::memcpy(guestPointer(larger), guestPointer(address), room);
  freeGuestMemory(context, address);
  return larger;
}

}  // namespace rung
