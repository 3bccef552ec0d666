#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "frontend/lexer.h"
#include "frontend/source_override.h"
#include "model/compilation_context.h"
#include "support/paths.h"

namespace rung {

/// The modules that a record lists behind "in".
struct ListedFiles {
  Id<SyntaxNode> declaration{};  // a TypeDecl with a FileList
  Id<Module> module{};
  std::vector<Id<Module>> targets;  // those found so far
  bool isWhole = true;              // none is missing
};

/// One load phase. Its results are in the context.
struct LoaderState {
  CompilationContext& context;
  bool codeGenerationMode = false;  // load the whole run-time library, not its declarations alone
  std::string rootDirectory{currentDirectory};  // of the main file
  /// Texts that the build cache keeps in place of module files, by path.
  Map<std::string, SourceOverride> sourceOverrides{};

  /// Declarations in these texts that nothing has named so far, by file.
  Map<Id<SourceFile>, std::vector<OnDemandItem>> itemsOnDemand{};

  std::vector<Id<Module>> loadingStack{};  // modules whose imports are being resolved
  Id<SearchRoot> implicitImport{};
  Id<SearchRoot> mainImport{};
  std::vector<ListedFiles> fileLists{};
  Map<std::string, Id<Module>> modulesByPath{};  // of the program and its packages
  Map<Text, Id<Module>> standardModules{};       // of the built-in library, by name
  bool isFull = false;                           // no more files can be registered
  TokenTable tokens{};                           // of the file that is being parsed
};

// --- Places of the built-in library ---

inline constexpr std::string_view coreDirectory = "<lib>/core";
inline constexpr std::string_view coreFilePrefix = "<lib>/core/";
inline constexpr std::string_view packageDirectoryName = "packages";
inline constexpr std::string_view globalPackageDirectory = "<lib>/packages/";

// --- Paths ---

/// The file of a dotted module name below a directory.
std::string moduleFilePath(std::string_view directory, std::string_view name);
/// Name and line of a place, for notes.
std::string describePlace(const LoaderState& state, SourceLocation location);

// --- Modules ---

/// Registers a file that was read, with the text of the build cache when there is one. None when
/// there is no room for more files.
Id<SourceFile> registerModuleSource(LoaderState& state, std::string path, std::string name,
                                    std::string contents);
/// Reads and registers a file of the program or of a package. None when it cannot be read.
Id<Module> addImportedModule(LoaderState& state, const std::string& path, Id<SearchRoot> root,
                             Text name);
/// A module of the built-in library from the text of its file.
Id<Module> addStandardModule(LoaderState& state, Text name, const std::string& path,
                             std::string contents);
/// Parses the module and loads all that it imports. False when an import failed.
bool loadModule(LoaderState& state, Id<Module> module);

}  // namespace rung
