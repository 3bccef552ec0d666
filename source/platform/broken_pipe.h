#pragma once

namespace rung::platform {

/// From here on a write to a closed pipe ends the process, whatever its parent holds or ignores:
/// what programs expect that run inside this process.
void endOnBrokenPipe();

}  // namespace rung::platform
