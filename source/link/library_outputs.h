#pragma once

#include "link/codegen_unit.h"
#include "link/image_layout.h"

namespace rung {

struct LibraryFile {
  std::string name;
  Bytes contents;
};

/// Compiles the program and writes it as a library with these functions: a shared one, on Windows
/// what linkers need to import from it, and a static one. `name` is its name without prefix and
/// suffix. With errors there are no files.
std::vector<LibraryFile> buildLibraryOutputs(CodegenUnit& unit, std::string_view name,
                                             const std::vector<ImageExport>& exports);

/// The shared library alone.
Bytes buildSharedLibrary(CodegenUnit& unit, std::string_view name,
                         const std::vector<ImageExport>& exports);

}  // namespace rung
