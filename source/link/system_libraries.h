#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "model/target.h"
#include "platform/platform.h"
#include "support/map.h"
#include "support/table.h"

namespace rung {

/// Something that a shared library offers.
struct SystemSymbol {
  int64_t address = 0;  // in the library; names with the same one stand for the same thing
  int64_t size = 0;
  bool isData = false;
  uint16_t versionNumber = 0;
  /// The version that an import has to name. Most do without, and run with older libraries, too.
  std::string_view version{};
};

struct SystemLibrary {
  std::string name;
  platform::FileView file;  // empty when this machine does not have the library
  Map<std::string_view, SystemSymbol> symbols;
};

/// The shared libraries that programs for the target import from, as far as this machine has them.
struct SystemLibraries {
  TargetPair target;
  Table<SystemLibrary> libraries;
};

/// Whether C compilers add the library to every program by themselves.
bool isCompilerLibrary(std::string_view name);

/// Looks for the library where the loader of the target would.
const SystemLibrary& openSystemLibrary(SystemLibraries& system, std::string_view name);

/// What a program can import under a name of C.
struct SystemDefinition {
  std::string_view library;  // empty: the system has no such name
  SystemSymbol symbol;
};
/// Where this machine does not have the target's C library, every name is taken for a function of
/// it, but for the variables that the headers of C declare.
SystemDefinition findSystemDefinition(SystemLibraries& system, std::string_view name);
/// All names of an imported variable.
std::vector<std::string_view> namesOfVariable(SystemLibraries& system,
                                              const SystemDefinition& variable);

}  // namespace rung
