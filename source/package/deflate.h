#pragma once

#include <cstdint>
#include <span>

#include "cache/code_cache.h"
#include "support/bytes.h"

namespace rung {

/// Compresses to a raw DEFLATE stream. Level 0 only wraps the bytes, 1 to 9 search longer and
/// longer for repetitions, 10 looks for the shortest stream. The result depends on the bytes and
/// the level alone.
Bytes deflateBytes(std::span<const uint8_t> bytes, int level);

/// Level 10. Takes what it can from the cache, and leaves there what it worked out.
Bytes deflateBytesCached(CodeCache& cache, std::span<const uint8_t> bytes);

}  // namespace rung
