#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frontend/source_files.h"
#include "support/map.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct Declaration;
struct SearchRoot;
struct SyntaxNode;

enum class LoadState : uint8_t { Registered, Parsed, Loaded };

/// A module of the program or of the built-in library.
struct Module {
  Text name{};  // dotted; of the main module the file's name without its suffix
  Id<SourceFile> file{};
  Id<SyntaxNode> rootNode{};
  bool isStandard = false;  // a module of the built-in library
  bool isMain = false;
  bool isCached = false;  // its text comes from the unit cache and lacks function bodies
  LoadState loadState = LoadState::Registered;
  Text symbolName{};                          // for generated names and descriptions
  std::vector<Id<Declaration>> declarations;  // in source order
  std::vector<Id<SyntaxNode>> imports;        // ImportDecl nodes in source order
  std::vector<Id<Module>> importedModules;    // for each of `imports`; none when it was not found
  Set<Id<Module>> importClosure;              // all modules that it needs, also through others
  std::vector<Id<Declaration>> referencedDeclarations;  // named through "module.Name"
  Map<Text, Id<Declaration>> names;                     // filled by the checker
  Id<SearchRoot> searchRoot{};
  std::string path;                     // of the module's file
  std::vector<Id<SourceFile>> files{};  // all source files of the module
};

struct PackageRequirement {
  Text name{};
  Text version{};
  SourceLocation location{};
  bool isUsed = false;
};

/// A place from which modules are loaded: the directory of the program, the built-in library, or a
/// package.
struct SearchRoot {
  Text name{};     // first part of import paths under it; empty for the program
  Text version{};  // of the package header
  std::string directory;
  Text fullName{};          // with the packages that it was found in
  Id<Module> rootModule{};  // of a package
  Id<SearchRoot> parent{};  // where this package was found
  bool hasHeader = false;
  SourceLocation headerLocation{};
  std::vector<PackageRequirement> requirements;
};

}  // namespace rung
