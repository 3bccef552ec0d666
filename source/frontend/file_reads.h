#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/virtual_file_system.h"

// Files that programs read while they are compiled. The build cache reads them again to see whether
// they have changed.
namespace rung {

// First characters of the keys under which reads are recorded.
constexpr char fileReadMarker = '=';
constexpr char directoryReadMarker = '*';

/// The contents of a file. Pipes and devices are no files here: reading them could take for ever.
std::optional<std::string> readRegularFile(VirtualFileSystem& files, const std::string& path);

/// The files below a directory whose names match one of the patterns, sorted; all files when there
/// are no patterns. Names that begin with a full stop are left out.
std::vector<std::string> listMatchingFiles(VirtualFileSystem& files, const std::string& directory,
                                           const std::vector<std::string>& patterns);

/// Continues a hash over one read: the name that the program sees, if any, and the contents.
uint64_t hashFileRead(uint64_t running, std::string_view name, std::string_view contents);

}  // namespace rung
