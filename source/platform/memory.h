#pragma once

#include <cstddef>

namespace rung::platform {

/// Address space without memory behind it; null when the system refuses.
void* reserveMemory(size_t length);
/// Puts zeroed, readable and writable memory behind a reserved range.
bool commitMemory(void* address, size_t length);
void releaseMemory(void* address, size_t length);

/// Zeroed memory that takes room only where it is touched; null when the system refuses so much.
void* reserveSparseMemory(size_t length);
/// Zeroed memory at an address where there is none; false when the system refuses.
bool mapMemoryAt(void* address, size_t length);
/// An address with much unused space behind it.
void* unusedAddressSpace();

/// Touches the whole range at once, which is much cheaper than page by page.
void touchMemory(void* address, size_t length);
void preferLargePages(void* address, size_t length);

/// Sets up the heap: memory that was touched once is kept and used again, since new pages are the
/// dearest part of a build, and they are large ones.
void prepareHeap();
/// Lets this thread, the only one that ever asks for it, allocate small blocks quickly.
void useSmallBlocks();
/// Says that the system gives no more memory, and ends the process.
[[noreturn]] void endWithoutMemory();

}  // namespace rung::platform
