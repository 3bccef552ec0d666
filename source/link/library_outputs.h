#pragma once

#include "link/codegen_unit.h"
#include "link/elf_writer.h"

namespace rung {

/// The files of a library.
struct LibraryOutputs {
  Bytes sharedLibrary;
  Bytes staticLibrary;
};

/// Compiles the program and writes it as a library with these functions. `name` is its name without
/// prefix and suffix.
LibraryOutputs buildLibraryOutputs(CodegenUnit& unit, std::string_view name,
                                   const std::vector<ImageExport>& exports);

/// The same without the static library.
Bytes buildSharedLibrary(CodegenUnit& unit, std::string_view name,
                         const std::vector<ImageExport>& exports);

constexpr std::string_view elfLibraryPrefix = "lib";
constexpr std::string_view elfSharedSuffix = ".so";
constexpr std::string_view elfStaticSuffix = ".a";

}  // namespace rung
