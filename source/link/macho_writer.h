#pragma once

#include <string_view>

#include "link/image_layout.h"
#include "model/target.h"

namespace rung {

/// An executable of macOS, with the signature that the system asks for. Nobody vouches for it: it
/// only shows that the file is whole.
struct MachOWriter {
  ImageLayout& image;
  Architecture architecture = Architecture::X64;
  int64_t entryOffset = 0;  // in the code
};

/// The file; it is of no use when there are errors.
Bytes writeMachOImage(MachOWriter& writer);

}  // namespace rung
