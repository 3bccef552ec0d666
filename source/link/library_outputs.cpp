#include "link/library_outputs.h"

#include "link/archive_writer.h"
#include "link/elf_object_writer.h"
#include "support/text.h"

namespace rung {

namespace {

/// Compiles the program. The first function stands in for an entry in the location table.
void compileLibrary(CodegenUnit& unit, const std::vector<ImageExport>& exports) {
  check(!exports.empty(), "a library has functions");
  generateNativeCode(unit, {unit.lir.symbols[exports[0].symbol].row});
}

Bytes writeSharedLibrary(CodegenUnit& unit, std::string_view name,
                         const std::vector<ImageExport>& exports) {
  linkLibraries(unit, true);
  if (!unit.errors.empty()) return {};
  ImageLayout image{.lir = unit.lir, .module = unit.module};
  ElfWriter writer{.image = image,
                   .architecture = unit.target.architecture,
                   .isSharedObject = true,
                   .sharedName = joinTexts(elfLibraryPrefix, name, elfSharedSuffix),
                   .exports = exports,
                   .imports = std::move(unit.imports)};
  Bytes library = writeElfImage(writer);
  unit.errors.insert(unit.errors.end(), image.errors.begin(), image.errors.end());
  return library;
}

}  // namespace

Bytes buildSharedLibrary(CodegenUnit& unit, std::string_view name,
                         const std::vector<ImageExport>& exports) {
  compileLibrary(unit, exports);
  return unit.errors.empty() ? writeSharedLibrary(unit, name, exports) : Bytes();
}

LibraryOutputs buildLibraryOutputs(CodegenUnit& unit, std::string_view name,
                                   const std::vector<ImageExport>& exports) {
  compileLibrary(unit, exports);
  if (!unit.errors.empty()) return {};

  // The object file comes first: the shared library changes the module and takes in the code of
  // static libraries, which the users of the object link themselves.
  ElfObjectWriter objectWriter{
      .lir = unit.lir, .module = unit.module, .architecture = unit.target.architecture};
  Bytes object = writeElfObject(objectWriter, exports);
  unit.errors.insert(unit.errors.end(), objectWriter.errors.begin(), objectWriter.errors.end());
  std::vector<std::string> names;
  names.reserve(exports.size());
  for (const ImageExport& entry : exports) names.push_back(entry.name);
  LibraryOutputs outputs;
  outputs.staticLibrary = writeArchive(joinTexts(name, ".o"), object, names);
  outputs.sharedLibrary = writeSharedLibrary(unit, name, exports);
  return outputs;
}

}  // namespace rung
