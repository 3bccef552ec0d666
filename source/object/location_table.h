#pragma once

#include <cstdint>
#include <string>

#include "object/object_module.h"

namespace rung {

struct LowIrModule;

/// The table by which a running program finds the source position of a return address. Its first
/// eight bytes are zero; a relocation puts the start of the code there.
///
/// Behind them, as 32-bit numbers: functions, call sites, end of the last function, blocks of 64
/// call sites; then for each function its start and the place of its name (0: none), for each block
/// its first code offset and the place of its data; then the call sites and the names.
Bytes buildLocationTable(const LowIrModule& lir, const ObjectModule& module);

/// One line for each function: where it stands in the image, size, link name. `codeOffset` is where
/// the image has the code.
std::string writeSymbolMap(const ObjectModule& module, int64_t codeOffset);

}  // namespace rung
