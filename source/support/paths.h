#pragma once

#include <string>
#include <string_view>

// Paths inside the compiler are written with slashes.
namespace rung {

inline constexpr std::string_view currentDirectory = ".";

/// With slashes for backslashes, and without ".", empty parts and parts that ".." takes back.
std::string normalizePath(std::string_view path);

/// What stands before the last slash or backslash; the current directory when there is none.
std::string directoryOf(std::string_view path);
/// What stands behind it; the whole path when there is none.
std::string_view lastPartOf(std::string_view path);

std::string joinAndNormalize(std::string_view directory, std::string_view name);

}  // namespace rung
