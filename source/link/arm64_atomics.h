#pragma once

#include <string_view>

#include "support/bytes.h"

namespace rung {

/// Compilers for arm64 call small functions of their own for atomic operations, such as
/// `__aarch64_ldadd8_acq_rel`. Appends the code of the one with this name; false when there is no
/// such function.
bool appendAtomicFunction(Bytes& code, std::string_view name);

}  // namespace rung
