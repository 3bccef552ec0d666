#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "lir/low_ir_module.h"
#include "object/object_module.h"

namespace rung {

/// What a library offers.
struct ImageExport {
  std::string name;
  Id<LirSymbol> symbol{};
};

/// A field that holds an address.
struct AddressField {
  SectionKind section = SectionKind::Data;
  int64_t offset = 0;
  int64_t size = 8;
};

/// Where a program stands in the memory of its process. A writer of images places the sections and
/// the import slots; then the fields of the module can be filled in. Since that changes the module,
/// an image is written once.
struct ImageLayout {
  const LowIrModule& lir;
  ObjectModule& module;
  int64_t baseAddress = 0;
  std::array<int64_t, 4> sectionAddresses{};  // by `SectionKind`
  /// By external: the word that will hold its address. Code reaches externals through these.
  std::vector<int64_t> importSlots{};
  SectionKind importSection = SectionKind::Data;
  bool isPlacedAnywhere = false;  // the system may choose an address of 64 bits
  std::vector<std::string> errors{};
};

/// The fields that change when the image moves.
std::vector<AddressField> addressFields(const ObjectModule& module);

/// Appends a zero word for each external to the data.
void appendImportSlots(ImageLayout& layout, int64_t wordSize);

int64_t sectionAddress(const ImageLayout& layout, SectionKind section);
/// For an external the address of its slot. An undefined symbol is an error.
int64_t symbolAddress(ImageLayout& layout, Id<LirSymbol> symbol);

/// Computes every field of the module that refers to a symbol.
void applyRelocations(ImageLayout& layout);

}  // namespace rung
