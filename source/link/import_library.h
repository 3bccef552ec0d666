#pragma once

#include <span>
#include <string>

#include "model/target.h"
#include "support/bytes.h"

namespace rung {

/// What linkers read to import these functions from a DLL. `fileName` is the name of the DLL.
Bytes writeImportLibrary(std::string_view fileName, std::span<const std::string> functions,
                         Architecture architecture);

}  // namespace rung
