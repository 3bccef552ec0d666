#pragma once

#include "object/compiled_unit.h"
#include "web/wasm_module.h"

namespace rung {

/// Compiles the functions of one unit into the object module. The result goes with it.
UnitExtension compileWasmUnit(LowIrModule& lir, ObjectModule& object,
                              std::vector<std::string>& errors);

/// The program that the linker put together of its units. Externals of the low-level IR are the
/// functions of the page that it calls.
struct LinkedUnits {
  LowIrModule& lir;  // gets the functions
  ObjectModule& object;
  UnitExtension& extension;  // of the whole program, by its symbols and externals
  Id<LirGlobal> locationTable{};
};

Bytes linkWasmUnits(const LinkedUnits& units, const WasmOptions& options,
                    std::vector<std::string>& errors);

}  // namespace rung
