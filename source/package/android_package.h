#pragma once

#include <optional>

#include "package/app_description.h"
#include "package/signing_key.h"

namespace rung {

/// An Android package with a signature of scheme v2. None when it is larger than the format allows.
std::optional<Bytes> writeAndroidPackage(const AppDescription& app, const SigningKey& key);

/// A bundle for the store, signed like a JAR file.
std::optional<Bytes> writeAppBundle(const AppDescription& app, const SigningKey& key);

}  // namespace rung
