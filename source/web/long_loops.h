#pragma once

namespace rung {

struct LowIrModule;

/// Makes functions of the outermost loops of all functions that run once. The browser compiles a
/// function well while it runs, but only its next call gains from that.
void separateLongLoops(LowIrModule& module);

}  // namespace rung
