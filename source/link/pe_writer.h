#pragma once

#include <string>
#include <vector>

#include "link/image_layout.h"
#include "model/target.h"

namespace rung {

/// An executable of Windows, or a library when it has a name.
struct PeWriter {
  ImageLayout& image;
  Architecture architecture = Architecture::X64;
  Id<LirSymbol> entry{};  // none in a library
  std::string libraryName{};
  std::vector<ImageExport> exports{};
};

/// The file; it is of no use when there are errors. The read-only data grows by the tables of
/// imports and exports.
Bytes writePeImage(PeWriter& writer);

}  // namespace rung
