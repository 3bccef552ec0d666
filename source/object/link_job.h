#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "model/target.h"
#include "object/compiled_unit.h"

namespace rung {

/// Collects modules that were compiled alone until the linker makes one program of them.
struct LinkJob {
  TargetPair target;
  std::vector<std::string> errors;  // of reading units, compiling and linking
  bool debugNames = false;
  bool wantsSymbolMap = false;
  LowIrModule lir;                  // the job's own; web programs are linked in it
  std::vector<CompiledUnit> units;  // in the order in which they are linked
  std::string symbolMap;            // filled by the linker when it is wanted
  bool nameTable = false;           // the program carries the name table
  bool usesThreads = false;         // parallel code runs on threads
};

/// Reads a stored unit, whose bytes have to live until the program is linked, and adds it. False,
/// with a text in `errors`, when it is damaged.
bool addCompiledUnit(LinkJob& job, std::span<const uint8_t> bytes, size_t offset);

}  // namespace rung
