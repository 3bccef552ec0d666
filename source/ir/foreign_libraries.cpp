/*
 * Sorts the libraries of foreign blocks into classes, works out which file stands for each on the
 * target platform, and makes the program's rows for the blocks and their functions. A row is made
 * at the first request and then found again through the maps in the lowering state. The row of a
 * function asks for the row of its block, so the block always comes first. Only libraries that are
 * files, static or dynamic, get a path.
 */
#include "ir/foreign_libraries.h"

#include <algorithm>

#include "ir/emit.h"
#include "ir/lower_program.h"
#include "model/language_words.h"
#include "model/type_queries.h"
#include "platform/platform.h"

namespace rung {
namespace {

constexpr std::string_view systemPrefixes[] = {"/usr/lib/", "/System/Library/"};
constexpr std::string_view androidLibraries[] = {
    "libaaudio.so",
    "libamidi.so",
    "libandroid.so",
    "libbinder_ndk.so",
    "libc.so",
    "libcamera2ndk.so",
    "libdl.so",
    "libEGL.so",
    "libGLESv1_CM.so",
    "libGLESv2.so",
    "libGLESv3.so",
    "libjnigraphics.so",
    "liblog.so",
    "libm.so",
    "libmediandk.so",
    "libnativewindow.so",
    "libneuralnetworks.so",
    "libOpenMAXAL.so",
    "libOpenSLES.so",
    "libsync.so",
    "libvulkan.so",
    "libz.so",
};
// staticSuffix and dynamicSuffix pick from these two lists by index, so the order of the entries
// matters.
constexpr std::string_view staticSuffixes[] = {".lib", ".a"};
constexpr std::string_view dynamicSuffixes[] = {".dll", ".so", ".dylib"};

std::string_view staticSuffix(Platform platform) {
  return staticSuffixes[platform == Platform::Windows ? 0 : 1];
}

std::string_view dynamicSuffix(Platform platform) {
  if (platform == Platform::Windows) return dynamicSuffixes[0];
  return dynamicSuffixes[platform == Platform::MacOs ? 2 : 1];
}

template <size_t Count>
bool endsWithAny(std::string_view text, const std::string_view (&suffixes)[Count]) {
  return std::any_of(std::begin(suffixes), std::end(suffixes),
                     [&](std::string_view suffix) { return text.ends_with(suffix); });
}

// The forms of Windows count on every platform: a backslash in front, or a colon as the second
// character, as in C:/x.
bool isAbsolutePath(std::string_view path) {
  return path.starts_with('/') || path.starts_with('\\') || path.substr(1, 1) == ":";
}

bool fileExists(const std::string& path) {
  platform::FileInformation information;
  return platform::informationOf(path, information) == platform::FileCode::Ok;
}

}  // namespace

// The order of the tests decides. "/usr/lib/libx.a" is a static file because suffixes of static
// libraries come before the system prefixes, while "/usr/lib/libx.dylib" is a system library
// although it has a slash and a dynamic suffix. "libz.so" belongs to the system on Android and is
// a file elsewhere. A bare name such as "m" falls through to the system.
ForeignLibraryClass classifyLibrary(Platform platform, std::string_view library) {
  if (library == runtimeTag) return ForeignLibraryClass::Runtime;
  if (library == intrinsicTag) return ForeignLibraryClass::Intrinsic;
  if (library == hostTag) return ForeignLibraryClass::Host;
  if (library == virtualMachineTag) return ForeignLibraryClass::VirtualMachine;
  if (library == systemTag) return ForeignLibraryClass::Reserved;
  if (endsWithAny(library, staticSuffixes)) return ForeignLibraryClass::StaticFile;
  for (std::string_view prefix : systemPrefixes) {
    if (library.starts_with(prefix)) return ForeignLibraryClass::System;
  }
  if (platform == Platform::Android &&
      std::find(std::begin(androidLibraries), std::end(androidLibraries), library) !=
          std::end(androidLibraries)) {
    return ForeignLibraryClass::System;
  }
  if (library.find_first_of("/\\") != std::string_view::npos ||
      endsWithAny(library, dynamicSuffixes)) {
    return ForeignLibraryClass::File;
  }
  return ForeignLibraryClass::System;
}

bool canHaveLibrary(const TargetRecord& target, ForeignLibraryClass libraryClass) {
  // Classes that are neither files nor system libraries fit every target. The others need a target
  // that is not the web and does not use the virtual machine, and static files are also refused on
  // macOS.
  bool isStatic = libraryClass == ForeignLibraryClass::StaticFile;
  if (!isStatic && libraryClass != ForeignLibraryClass::File &&
      libraryClass != ForeignLibraryClass::System) {
    return true;
  }
  return target.platform != Platform::Web && !target.useVirtualMachine &&
         !(isStatic && target.platform == Platform::MacOs);
}

// Replaces a known suffix by the one of the same kind: "x.a" becomes "x.lib" on Windows,
// "libx.dylib" becomes "libx.dll" there. The rest of the name stays, so "lib" is neither added nor
// removed, and a name without a known suffix comes back unchanged.
std::string libraryFileName(Platform platform, std::string_view library) {
  for (std::string_view suffix : staticSuffixes) {
    if (library.ends_with(suffix)) {
      return joinTexts(library.substr(0, library.size() - suffix.size()), staticSuffix(platform));
    }
  }
  for (std::string_view suffix : dynamicSuffixes) {
    if (library.ends_with(suffix)) {
      return joinTexts(library.substr(0, library.size() - suffix.size()), dynamicSuffix(platform));
    }
  }
  return std::string(library);
}

Id<ForeignLibrary> foreignLibraryRow(LoweringState& state, Id<Declaration> id) {
  if (const Id<ForeignLibrary>* known = state.libraries.find(id)) return *known;
  const Declaration& declaration = state.context.declarations[id];
  Platform platform = state.context.target.platform;
  ForeignLibrary row{.name = declaration.name,
                     .library = declaration.options.tag,
                     .libraryClass = classifyLibrary(platform, declaration.options.tag),
                     .isOptional = declaration.options.optional,
                     .resolver = declaration.options.resolver};
  // Relative names start at the root directory. Only static files lose a leading "./": "./a/x.a"
  // becomes root/a/x.a, but "./x.so" becomes root/./x.so.
  auto pathOf = [&](std::string file) {
    // Programs find the others by counting the parts of this path.
    bool isLinked = row.libraryClass == ForeignLibraryClass::StaticFile;
    while (isLinked && file.starts_with("./")) file.erase(0, 2);
    return isAbsolutePath(file) ? file : joinTexts(state.rootDirectory, '/', file);
  };
  if (row.libraryClass == ForeignLibraryClass::File ||
      row.libraryClass == ForeignLibraryClass::StaticFile) {
    std::string path = pathOf(libraryFileName(platform, row.library));
    // Some compilers for Windows call their static libraries libx.a, too.
    std::string declared = pathOf(row.library.string());
    // The declared name wins only if its file exists and the one with the platform's suffix does
    // not. For "libx.a" on Windows, libx.lib is looked for first. If neither file exists, the row
    // names libx.lib.
    bool keepsName = row.libraryClass == ForeignLibraryClass::StaticFile && !fileExists(path) &&
                     fileExists(declared);
    row.file = Text(keepsName ? declared : path);
  }
  Id<ForeignLibrary> library = state.program.libraries.add(row);
  // Entered under the declaration, so that later functions of the same block share this row.
  state.libraries.add(id, library);
  return library;
}

Id<DeclaredFunction> declaredFunctionRow(LoweringState& state, Id<Function> id) {
  if (const Id<DeclaredFunction>* known = state.declaredFunctions.find(id)) return *known;
  const Function& function = state.context.functions[id];
  const BlockOptions& options = state.context.declarations[function.owner].options;
  DeclaredFunction row{.name = Text(qualifiedFunctionName(state.context, id)),
                       .externalName = function.externalName,
                       .library = foreignLibraryRow(state, function.owner),
                       .function = id,
                       .tableSlot = function.slotIndex,
                       .resultType = function.resultType,
                       .keepsCallbacks = function.keepsCallbacks,
                       .utf16Texts = options.utf16,
                       .systemConvention = options.systemConvention,
                       .foreignResultType = function.declaredResultType};
  // Results that are structs of the kind ResultRecord also need the row of their record. It is
  // requested before the lookup, which adds nothing by itself and gives none for an unknown type.
  if (kindOf(state, function.resultType) == TypeKind::Struct) {
    Id<Declaration> record = state.context.types[function.resultType].declaration;
    if (state.context.declarations[record].kind == DeclarationKind::ResultRecord) {
      addRecordRow(state, record);
      row.resultRecord = state.program.recordByType.valueOr(function.resultType, {});
    }
  }
  Id<DeclaredFunction> declared = state.program.declaredFunctions.add(row);
  state.declaredFunctions.add(id, declared);
  return declared;
}

}  // namespace rung
