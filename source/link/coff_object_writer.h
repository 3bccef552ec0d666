#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "link/coff_format.h"
#include "link/image_layout.h"

namespace rung {

struct CoffObjectSection {
  std::string_view name;
  uint32_t flags = 0;
  Bytes contents{};
  int64_t size = -1;  // of sections without contents
  std::vector<CoffRelocation> relocations{};
};

/// An object file of Windows under construction.
struct CoffObject {
  Architecture architecture = Architecture::X64;
  std::vector<CoffObjectSection> sections{};
  Bytes symbols{};
  Bytes names{0, 0, 0, 0};  // the long ones, behind the size of this table

  /// The index of the symbol. Its name comes from the text.
  uint32_t addSymbol(std::string_view name, CoffSymbol symbol);
};

Bytes writeCoffObject(CoffObject& object);

/// The program as an object file that offers these functions. The module stays as it is.
Bytes writeCoffLibraryObject(const LowIrModule& lir, const ObjectModule& module,
                             Architecture architecture, const std::vector<ImageExport>& exports,
                             std::vector<std::string>& errors);

/// What C code calls the function.
std::string coffName(Architecture architecture, std::string_view name);

}  // namespace rung
