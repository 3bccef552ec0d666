/*
 * Compiles a program once and writes the result as library files. compileLibrary fills the unit's
 * object module, writeStaticLibrary reads that module, and writeSharedLibrary links other
 * libraries in and lets an image writer change it, which fixes the order of the two. The platform
 * chooses between the Windows formats and ELF. Errors of the writers are collected in
 * `unit.errors`.
 */
#include "link/library_outputs.h"

#include "link/archive_writer.h"
#include "link/coff_object_writer.h"
#include "link/elf_object_writer.h"
#include "link/elf_writer.h"
#include "link/import_library.h"
#include "link/pe_writer.h"
#include "support/text.h"

namespace rung {
namespace {

/// Compiles the program. The first function stands in for an entry in the location table.
void compileLibrary(CodegenUnit& unit, const std::vector<ImageExport>& exports) {
  // At least one export is needed, and the first must be a function, because its symbol's `row` is
  // taken as the function's id below.
  check(!exports.empty(), "a library has functions");
  generateNativeCode(unit, {unit.lir.symbols[exports[0].symbol].row});
}

// For "x" this is "x.dll" on Windows and "libx.so" elsewhere. The name is also written into the
// library itself.
std::string sharedLibraryName(const CodegenUnit& unit, std::string_view name) {
  bool isWindows = unit.target.platform == Platform::Windows;
  return isWindows ? joinTexts(name, ".dll") : joinTexts("lib", name, ".so");
}

// Uses up the unit: `image` refers to the unit's module, whose fields are filled in place, and the
// ELF writer takes `unit.imports` away. Call it once, and after everything that needs the module
// as it was compiled.
LibraryFile writeSharedLibrary(CodegenUnit& unit, std::string_view name,
                               const std::vector<ImageExport>& exports) {
  linkLibraries(unit, true);
  // Libraries that failed to link leave the module unfinished, so no writer is started and the
  // file has neither name nor contents.
  if (!unit.errors.empty()) return {};
  std::string fileName = sharedLibraryName(unit, name);
  Architecture architecture = unit.target.architecture;
  ImageLayout image{.lir = unit.lir, .module = unit.module};
  Bytes library;
  if (unit.target.platform == Platform::Windows) {
    PeWriter writer{
        .image = image, .architecture = architecture, .libraryName = fileName, .exports = exports};
    library = writePeImage(writer);
  } else {
    ElfWriter writer{.image = image,
                     .architecture = architecture,
                     .isSharedObject = true,
                     .sharedName = fileName,
                     .exports = exports,
                     .imports = std::move(unit.imports)};
    library = writeElfImage(writer);
  }
  // The layout gathers its own errors, which would be lost with it at the end of this function.
  unit.errors.insert(unit.errors.end(), image.errors.begin(), image.errors.end());
  return {std::move(fileName), std::move(library)};
}

// `names` is for the index of the archive, by which linkers find the member. On Windows it has the
// decorated names, elsewhere the names as exported.
LibraryFile writeStaticLibrary(CodegenUnit& unit, std::string_view name,
                               const std::vector<ImageExport>& exports) {
  Architecture architecture = unit.target.architecture;
  std::vector<std::string> names;
  names.reserve(exports.size());
  if (unit.target.platform == Platform::Windows) {
    for (const ImageExport& entry : exports) names.push_back(coffName(architecture, entry.name));
    ArchiveMember member{
        joinTexts(name, ".obj"),
        writeCoffLibraryObject(unit.lir, unit.module, architecture, exports, unit.errors), names};
    return {joinTexts(name, "_static.lib"), writeCoffArchive({&member, 1})};
  }
  for (const ImageExport& entry : exports) names.push_back(entry.name);
  ElfObjectWriter writer{.lir = unit.lir, .module = unit.module, .architecture = architecture};
  Bytes object = writeElfObject(writer, exports);
  unit.errors.insert(unit.errors.end(), writer.errors.begin(), writer.errors.end());
  return {joinTexts("lib", name, ".a"), writeArchive(joinTexts(name, ".o"), object, names)};
}

}  // namespace

Bytes buildSharedLibrary(CodegenUnit& unit, std::string_view name,
                         const std::vector<ImageExport>& exports) {
  compileLibrary(unit, exports);
  return unit.errors.empty() ? writeSharedLibrary(unit, name, exports).contents : Bytes();
}

std::vector<LibraryFile> buildLibraryOutputs(CodegenUnit& unit, std::string_view name,
                                             const std::vector<ImageExport>& exports) {
  compileLibrary(unit, exports);
  if (!unit.errors.empty()) return {};
  // The static library comes first: the shared one changes the module and takes in the code of
  // other static libraries, which the users of ours link themselves.
  LibraryFile staticLibrary = writeStaticLibrary(unit, name, exports);
  // The shared library must be the first element, since the import library below takes its file
  // name from `files[0]`.
  std::vector<LibraryFile> files{writeSharedLibrary(unit, name, exports)};
  if (unit.target.platform == Platform::Windows) {
    std::vector<std::string> names;
    // These names are not decorated, because writeImportLibrary applies coffName itself.
    for (const ImageExport& entry : exports) names.push_back(entry.name);
    files.push_back({joinTexts(name, ".lib"),
                     writeImportLibrary(files[0].name, names, unit.target.architecture)});
  }
  files.push_back(std::move(staticLibrary));
  return files;
}

}  // namespace rung
