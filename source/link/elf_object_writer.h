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
  Architecture architecture = Architecture::X64;
  std::vector<std::string> errors{};

  const ElfMachine& machine() const { return elfMachines[architecture]; }
  ElfWidth width() const { return machine().width; }
};

/// Only the exported functions can be seen from outside. Externals are looked for by name.
Bytes writeElfObject(ElfObjectWriter& writer, const std::vector<ImageExport>& exports);

}  // namespace rung
