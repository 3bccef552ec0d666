#pragma once

#include <optional>

#include "package/signing_key.h"

namespace rung {

struct Options;

/// The key that signs Android packages (Ec) or bundles for the store (Rsa): the one that the
/// command line names, else this user's own, which is made when there is none. Without a result a
/// message has been printed.
std::optional<SigningKey> loadOrCreateSigningIdentity(const Options& options, KeyKind kind);

}  // namespace rung
