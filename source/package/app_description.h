#pragma once

#include <string>
#include <vector>

#include "support/bytes.h"

namespace rung {

struct AppFile {
  std::string name;  // of an asset: its path below the folder of assets
  Bytes bytes;
};

/// What an Android package or bundle holds.
struct AppDescription {
  std::string applicationId;
  std::string label;
  std::string libraryName;  // without "lib" and ".so"
  int64_t versionCode = 1;
  std::string versionName;
  bool debuggable = false;
  int64_t targetSdk = 0;
  bool usesNetwork = false;        // it needs the permission to do so
  std::vector<AppFile> libraries;  // named after their processor: "arm64-v8a", "x86_64"
  std::vector<AppFile> assets;
};

constexpr std::string_view arm64AbiName = "arm64-v8a", x64AbiName = "x86_64";
constexpr int64_t smallestTargetSdk = 24;

/// Where the library for a processor stands: "lib/ABI/libNAME.so".
std::string libraryPath(const AppDescription& app, std::string_view abiName);

}  // namespace rung
