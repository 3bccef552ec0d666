#include "link/library_outputs.h"

#include "link/archive_writer.h"
#include "link/elf_object_writer.h"
#include "support/text.h"

namespace rung {

LibraryOutputs buildLibraryOutputs(CodegenUnit& unit, std::string_view name,
                                   const std::vector<ImageExport>& exports) {
  check(!exports.empty(), "a library has functions");
  // The first function stands in for an entry in the location table.
  generateNativeCode(unit, {unit.lir.symbols[exports[0].symbol].row});
  if (!unit.errors.empty()) return {};
  Architecture architecture = unit.target.architecture;

  // The object file comes first: the shared library changes the module.
  ElfObjectWriter objectWriter{
      .lir = unit.lir, .module = unit.module, .architecture = architecture};
  Bytes object = writeElfObject(objectWriter, exports);
  std::vector<std::string> names;
  names.reserve(exports.size());
  for (const ImageExport& entry : exports) names.push_back(entry.name);
  LibraryOutputs outputs;
  outputs.staticLibrary = writeArchive(joinTexts(name, ".o"), object, names);

  ImageLayout image{.lir = unit.lir, .module = unit.module};
  ElfWriter writer{.image = image,
                   .architecture = architecture,
                   .isSharedObject = true,
                   .sharedName = joinTexts(elfLibraryPrefix, name, elfSharedSuffix),
                   .exports = exports};
  outputs.sharedLibrary = writeElfImage(writer);
  for (const auto* errors : {&objectWriter.errors, &image.errors}) {
    unit.errors.insert(unit.errors.end(), errors->begin(), errors->end());
  }
  return outputs;
}

}  // namespace rung
