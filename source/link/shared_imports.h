#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "link/system_libraries.h"
#include "lir/low_ir_module.h"
#include "object/object_module.h"

namespace rung {

/// A variable of a shared library that lives in the memory of the executable, because code there
/// has its address built in. The loader copies its contents.
struct CopiedVariable {
  std::string_view library;
  std::vector<std::string_view> names;
  std::string_view version;
  int64_t offset = 0;  // in the zero-initialised section
  int64_t size = 0;
};

/// A field of a shared library that the loader fills with the address of an external.
struct ImportField {
  SectionKind section = SectionKind::Data;
  int64_t offset = 0;
  Id<LirExternal> external{};
  int64_t addend = 0;
};

/// What the linker of libraries leaves to the writer of an ELF image, beside the externals.
struct SharedImports {
  SystemLibraries system{};
  std::vector<CopiedVariable> variables{};
  std::vector<ImportField> fields{};
  int64_t frameHeader = -1;  // in the read-only data, where exceptions look for it
};

}  // namespace rung
