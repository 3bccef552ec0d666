#pragma once

#include <string>
#include <vector>

#include "support/bytes.h"

namespace rung {

struct LowIrModule;

struct WasmOptions {
  bool debugNames = false;  // the module names its functions
  bool packData = false;    // the program's data is compressed
};

/// Compiles the whole program to one WebAssembly module. Functions that wait are rewritten in the
/// low-level IR on the way. What cannot be compiled is told in `errors`; the bytes are then
/// useless.
Bytes buildWasmModule(LowIrModule& module, const WasmOptions& options,
                      std::vector<std::string>& errors);

}  // namespace rung
