#pragma once

#include <string>
#include <string_view>

namespace rung {

struct LowIrModule;

// A program for the web is three files of one name: a page, the script that it loads, and the
// module that the script runs.
constexpr std::string_view pageSuffix = ".html";
constexpr std::string_view scriptSuffix = ".js";
constexpr std::string_view moduleSuffix = ".wasm";

/// The built-in file with the part of the script that all programs share.
constexpr std::string_view runtimeScriptPath = "<lib>/web/runtime.js";

/// The page loads the script and is empty otherwise.
std::string buildHostPage(std::string_view name);
/// Whether a build, this one or an older one, wrote the page so: nobody has changed it since.
bool isHostPage(std::string_view page, std::string_view name);
/// The shared part, the functions of the page that the program calls, and the call that starts it.
std::string buildLoaderScript(const LowIrModule& module, std::string_view name,
                              std::string_view runtimeText);

/// Every byte but letters, digits and `-._~` as %XX.
std::string percentEncode(std::string_view text);

}  // namespace rung
