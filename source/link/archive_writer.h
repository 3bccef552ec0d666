#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "support/bytes.h"

namespace rung {

// Static libraries: a magic text, then members of a header of 60 characters and their bytes, each
// at an even offset.

constexpr std::string_view archiveMagic = "!<arch>\n";
constexpr std::string_view archiveIndexName = "/";
constexpr int64_t archiveHeaderSize = 60;

/// The text, cut or filled with blanks to the width.
void appendPaddedText(Bytes& bytes, std::string_view text, size_t width);
void appendArMemberHeader(Bytes& bytes, std::string_view name, int64_t size);
void appendArMember(Bytes& bytes, std::string_view name, std::span<const uint8_t> contents);

/// A library with one object, whose functions the linker finds by these names.
Bytes writeArchive(std::string_view memberName, std::span<const uint8_t> object,
                   std::span<const std::string> names);

struct ArchiveMember {
  std::string name;
  Bytes contents;
  std::vector<std::string> symbols;  // by which linkers find it
};

/// A library as linkers of Windows read it: with a second, sorted index and room for long names.
Bytes writeCoffArchive(std::span<const ArchiveMember> members);

}  // namespace rung
