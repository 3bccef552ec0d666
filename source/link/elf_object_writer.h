#pragma once

#include <string>
#include <vector>

#include "link/elf_records.h"
#include "link/elf_writer.h"
#include "lir/low_ir_module.h"
#include "object/object_module.h"

namespace rung {

/// Writes the program as an object file that a system linker puts into other programs. The module
/// stays as it is.
struct ElfObjectWriter {
  const LowIrModule& lir;
  const ObjectModule& module;
  uint16_t machine = elfMachineX64;
  ElfWidth width{};
  std::vector<std::string> errors{};
};

/// Only the exported functions can be seen from outside. Externals are looked for by name.
Bytes writeElfObject(ElfObjectWriter& writer, const std::vector<ElfExport>& exports);

}  // namespace rung
