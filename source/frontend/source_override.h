#pragma once

#include <cstdint>
#include <string>

namespace rung {

/// A text that the build cache keeps in place of a source file, and the `hashFnv1a` of the file.
struct SourceOverride {
  std::string text;
  uint64_t hash = 0;
};

}  // namespace rung
