#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/platform.h"
#include "support/map.h"

namespace rung {

/// The names that a DLL offers. False when the file is damaged.
bool readExportedNames(std::span<const uint8_t> file, std::vector<std::string_view>& names);

/// The libraries of Windows whose functions C code uses without saying where they are.
struct WindowsLibraries {
  std::vector<platform::FileView> files{};
  Map<std::string_view, std::string_view> libraryOf{};  // by function
  bool isRead = false;
};

/// Names the folder with these libraries.
extern const std::string windowsFolderVariable;

/// The library that has the function; empty when none has. The first call reads the libraries;
/// errors are appended.
std::string_view findWindowsFunction(WindowsLibraries& libraries, std::string_view function,
                                     std::vector<std::string>& errors);

}  // namespace rung
