#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "model/target.h"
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

struct WindowsFunction {
  std::string_view library;  // empty: none has it
  std::string name;          // there
};

/// The function that objects mean by the name. The first call reads the libraries; errors are
/// appended.
WindowsFunction findWindowsFunction(WindowsLibraries& libraries, Architecture architecture,
                                    std::string_view name, std::vector<std::string>& errors);

}  // namespace rung
