#pragma once

#include <string>

namespace rung::platform {

/// Tells this program from all others that were ever built from these sources: what the linker
/// computed from its contents. Empty when it left no such mark.
std::string buildIdentity();

/// Whether the directory belongs to this user, and nobody else can write into it. False for links.
bool isOwnDirectory(const std::string& path);

}  // namespace rung::platform
