#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "support/bytes.h"

namespace rung {

/// An archive while it is made. The file is `data`, whatever the caller puts behind it, `central`,
/// and what `finishZip` gives.
struct ZipWriter {
  Bytes data;     // headers and contents of the entries
  Bytes central;  // the directory of all entries
  int64_t count = 0;
  bool failed = false;  // more than the format can hold: the archive must not be written
};

/// `alignment`: of the contents when they are stored as they are. `mode`: Unix type and
/// permissions, 0 for none.
void addZipEntry(ZipWriter& writer, std::string_view name, std::span<const uint8_t> bytes,
                 bool compress, int64_t alignment, int64_t mode);

/// The end of the archive. `centralOffset`: where the directory stands in the file.
Bytes finishZip(ZipWriter& writer, int64_t centralOffset);

/// The whole file of an archive with nothing between its parts. None when it is too large.
std::optional<Bytes> finishArchive(ZipWriter& writer);

uint32_t computeCrc32(std::span<const uint8_t> bytes);

}  // namespace rung
