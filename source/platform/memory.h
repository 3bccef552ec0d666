#pragma once

#include <cstddef>

namespace rung::platform {

/// Address space without memory behind it; null when the system refuses.
void* reserveMemory(size_t length);
/// Puts zeroed, readable and writable memory behind a reserved range.
bool commitMemory(void* address, size_t length);
void releaseMemory(void* address, size_t length);

}  // namespace rung::platform
