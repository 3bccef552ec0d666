#include "link/library_outputs.h"

#include "link/archive_writer.h"
#include "link/elf_object_writer.h"
#include "support/text.h"

namespace rung {

LibraryOutputs buildLibraryOutputs(CodegenUnit& unit, std::string_view name,
                                   const std::vector<ElfExport>& exports) {
  check(!exports.empty(), "a library has functions");
  // The first function stands in for an entry in the location table.
  generateNativeCode(unit, {unit.lir.symbols[exports[0].symbol].row});
  if (!unit.errors.empty()) return {};
  uint16_t machine = elfMachineOf(unit.target.architecture);
  ElfWidth width{unit.codeTarget->pointerBits()};

  // The object file comes first: the shared library changes the module.
  ElfObjectWriter objectWriter{
      .lir = unit.lir, .module = unit.module, .machine = machine, .width = width};
  Bytes object = writeElfObject(objectWriter, exports);
  std::vector<std::string> names;
  names.reserve(exports.size());
  for (const ElfExport& entry : exports) names.push_back(entry.name);
  LibraryOutputs outputs;
  outputs.staticLibrary = writeArchive(joinTexts(name, ".o"), object, names);

  ElfWriter writer{.lir = unit.lir,
                   .module = unit.module,
                   .machine = machine,
                   .width = width,
                   .isSharedObject = true,
                   .sharedName = joinTexts(elfLibraryPrefix, name, elfSharedSuffix),
                   .exports = exports};
  outputs.sharedLibrary = writeElfImage(writer);
  for (const auto* errors : {&objectWriter.errors, &writer.errors}) {
    unit.errors.insert(unit.errors.end(), errors->begin(), errors->end());
  }
  return outputs;
}

}  // namespace rung
