#pragma once

namespace rung::platform {

/// From here on a write to a closed pipe ends the process, unless its parent ignores that signal:
/// what programs expect that run inside this process.
void endOnBrokenPipe();

}  // namespace rung::platform
