/*
 * Turns the bytes of an ELF file into a list of sections and reads single symbols on demand.
 * Templates over the two header layouts bring 32-bit and 64-bit files into the same form, so that
 * callers need not tell them apart. Nothing is copied from the contents: sections are views into
 * the file, whose bytes must outlive the ElfInput. Call isElfFile first where the kind of file is
 * not known, since readElfSections does not check it.
 */
#include "link/elf_reader.h"

namespace rung {
namespace {

// The fields follow the file byte for byte. The size check below would catch padding that a
// changed field brings in.
struct SectionHeader64 {
  uint32_t name = 0, type = 0;
  uint64_t flags = 0, address = 0, offset = 0, size = 0;
  uint32_t link = 0, info = 0;
  uint64_t alignment = 0, entrySize = 0;
};
static_assert(sizeof(SectionHeader64) == 64);

struct SectionHeader32 {
  uint32_t name = 0, type = 0, flags = 0, address = 0, offset = 0, size = 0;
  uint32_t link = 0, info = 0, alignment = 0, entrySize = 0;
};
static_assert(sizeof(SectionHeader32) == 40);

// The small fields come before the value here, unlike in Symbol32, which keeps the 8-byte fields
// aligned without padding.
struct Symbol64 {
  uint32_t name = 0;
  uint8_t info = 0, visibility = 0;
  uint16_t section = 0;
  uint64_t value = 0, size = 0;
};
static_assert(sizeof(Symbol64) == 24);

struct Symbol32 {
  uint32_t name = 0, value = 0, size = 0;
  uint8_t info = 0, visibility = 0;
  uint16_t section = 0;
};
static_assert(sizeof(Symbol32) == 16);

template <typename Header>
bool readSections(std::span<const uint8_t> file, uint64_t table, uint64_t count, uint32_t nameTable,
                  ElfInput& input) {
  // Offset 0 means that there is no section table. The second test keeps the subtraction below
  // from wrapping around.
  if (table == 0 || table > file.size()) return false;
  // Files with very many sections keep the numbers in the first one.
  auto first = readRecord<Header>(file, table);
  if (count == 0) count = first.size;
  if (nameTable == 0xffff) nameTable = first.link;
  // Dividing avoids a product that could overflow. In a file of 1000 bytes with the table at 360,
  // at most 640 / 64 = 10 headers fit. This also limits what is reserved next.
  if (count > (file.size() - table) / sizeof(Header)) return false;
  input.sections.reserve(count);
  for (uint64_t i = 0; i < count; i++) {
    auto header = readRecord<Header>(file, table + i * sizeof(Header));
    ElfInputSection section{.name = header.name,
                            .type = header.type,
                            .flags = header.flags,
                            .size = header.size,
                            .link = header.link,
                            .info = header.info,
                            .alignment = header.alignment};
    // The size in section 0 may be the number of sections, and zero-filled sections have a size
    // but no bytes in the file. Both keep an empty view.
    if (i > 0 && header.type != uint32_t(ElfSectionType::ZeroFilled) && header.size > 0) {
      // Two comparisons instead of offset + size, which could wrap around and seem to fit.
      if (header.offset > file.size() || header.size > file.size() - header.offset) return false;
      section.bytes = file.subspan(header.offset, header.size);
    }
    input.sections.push_back(section);
  }
  // A number out of range is no failure; the sections are then left without a name table.
  if (nameTable < count) input.sectionNames = textOf(input.sections[nameTable].bytes);
  return true;
}

// 32-bit values are widened without a sign and stay positive; 64-bit values from 2^63 up become
// negative, which callers have to expect.
template <typename Symbol>
ElfInputSymbol readSymbol(std::span<const uint8_t> table, int64_t index) {
  auto symbol = readRecord<Symbol>(table, size_t(index) * sizeof(Symbol));
  return {symbol.name, symbol.info, symbol.section, int64_t(symbol.value), int64_t(symbol.size)};
}

}  // namespace

std::string_view ElfInput::nameOf(const ElfInputSection& section) const {
  return cStringAt(sectionNames, section.name);
}

// The first section of the type wins. The pointer is valid as long as the list does not change.
const ElfInputSection* ElfInput::find(uint32_t type) const {
  for (const ElfInputSection& section : sections) {
    if (section.type == type) return &section;
  }
  return nullptr;
}

ElfInputSymbol ElfInput::symbolAt(const ElfInputSection& table, int64_t index) const {
  return width.is64() ? readSymbol<Symbol64>(table.bytes, index)
                      : readSymbol<Symbol32>(table.bytes, index);
}

bool isElfFile(std::span<const uint8_t> file, ElfFileType type, const ElfMachine& machine) {
  // The text is split because the E would otherwise be read as another hex digit of \x7f.
  return textOf(file).starts_with(
             "\x7f"
             "ELF") &&
         readRecord<uint8_t>(file, 4) == (machine.width.is64() ? 2 : 1) &&
         readRecord<uint16_t>(file, 16) == uint16_t(type) &&
         readRecord<uint16_t>(file, 18) == machine.number;
}

// The three numbers read from the ELF header are the offset of the section table, the number of
// sections and the index of the section with their names.
bool readElfSections(std::span<const uint8_t> file, ElfWidth width, ElfInput& input) {
  input.width = width;
  if (width.is64()) {
    return readSections<SectionHeader64>(file, readRecord<uint64_t>(file, 40),
                                         readRecord<uint16_t>(file, 60),
                                         readRecord<uint16_t>(file, 62), input);
  }
  return readSections<SectionHeader32>(file, readRecord<uint32_t>(file, 32),
                                       readRecord<uint16_t>(file, 48),
                                       readRecord<uint16_t>(file, 50), input);
}

}  // namespace rung
