#pragma once

namespace rung {

struct LowIrModule;

/// A function that waits cannot keep its stack: it comes back early, and is called again when it is
/// to go on. Rewrites all functions that may do so: they save their values before they come back,
/// and go on behind the call that waited when they are entered again. Does nothing in a module in
/// which no call may wait (`unwindBlock` is not set).
void rewriteSuspendingFunctions(LowIrModule& module);

}  // namespace rung
