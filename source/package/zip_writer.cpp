/*
 * Builds a ZIP archive in memory, without the ZIP64 extension. `addZipEntry` appends each entry to
 * `data` and its directory record to `central`, and the finishing functions add the end record.
 * Breaking a limit sets `failed`, which nothing here resets, so callers can add many entries and
 * look once, after finishing. Times are constant, so the same input gives the same bytes.
 */
#include "package/zip_writer.h"

#include <array>

#include "package/deflate.h"

namespace rung {
namespace {

constexpr int compressionLevel = 9;
constexpr uint16_t versionNeeded = 20;
// The upper byte names the system, 3 for Unix; the lower one is left for the version.
constexpr uint16_t madeByUnix = 3 << 8;
constexpr uint16_t nameIsUtf8 = 0x0800;
constexpr uint16_t deflated = 8;
// A date is (year - 1980) << 9 | month << 5 | day, here 0 + 32 + 1.
constexpr uint16_t firstOfJanuary1980 = 33;
constexpr int64_t fileHeaderSize = 30;

constexpr std::array<uint32_t, 256> newCrcTable() {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < 256; i++) {
    table[i] = i;
    for (int bit = 0; bit < 8; bit++) {
      // The shift binds tighter than the `^`. For i = 128, seven steps shift the bit down to 1,
      // and the eighth gives 0xedb88320.
      table[i] = table[i] >> 1 ^ ((table[i] & 1) != 0 ? 0xedb88320 : 0);
    }
  }
  return table;
}

struct EntryFacts {
  uint16_t method = 0;
  uint32_t crc32 = 0;
  uint32_t compressedSize = 0;
  uint32_t size = 0;
  uint16_t nameLength = 0;
};

/// The fields that both headers of an entry have, in the same order.
void writeFacts(ByteWriter& header, const EntryFacts& facts) {
  header.writeU16(versionNeeded);
  header.writeU16(nameIsUtf8);
  header.writeU16(facts.method);
  header.writeU16(0);  // time
  header.writeU16(firstOfJanuary1980);
  header.writeU32(facts.crc32);
  header.writeU32(facts.compressedSize);
  header.writeU32(facts.size);
  header.writeU16(facts.nameLength);
}

}  // namespace

uint32_t computeCrc32(std::span<const uint8_t> bytes) {
  static constexpr std::array<uint32_t, 256> table = newCrcTable();
  // The start value makes leading zero bytes count. Empty input gives 0.
  uint32_t crc = 0xffffffff;
  for (uint8_t byte : bytes) crc = table[(crc ^ byte) & 0xff] ^ crc >> 8;
  return crc ^ 0xffffffff;
}

void addZipEntry(ZipWriter& writer, std::string_view name, std::span<const uint8_t> bytes,
                 bool compress, int64_t alignment, int64_t mode) {
  int64_t offset = int64_t(writer.data.size());
  // The reserve of 65,535 bytes keeps offsets within 32 bits. A refused entry leaves both buffers
  // and the count as they were.
  if (name.size() > UINT16_MAX || bytes.size() > INT32_MAX ||
      offset + int64_t(bytes.size()) > UINT32_MAX - int64_t(UINT16_MAX) ||
      writer.count >= UINT16_MAX) {
    writer.failed = true;
    return;
  }
  Bytes compressed;
  if (compress) compressed = deflateBytes(bytes, compressionLevel);
  // Contents that do not shrink are stored, and then need the alignment even if `compress` is set.
  bool isSmaller = compress && compressed.size() < bytes.size();
  std::span<const uint8_t> contents = isSmaller ? compressed : bytes;
  EntryFacts facts{.method = isSmaller ? deflated : uint16_t(0),
                   .crc32 = computeCrc32(bytes),
                   .compressedSize = uint32_t(contents.size()),
                   .size = uint32_t(bytes.size()),
                   .nameLength = uint16_t(name.size())};
  int64_t padding = 0;
  if (!isSmaller) {
    check(alignment > 0, "stored contents have an alignment");
    int64_t start = offset + fileHeaderSize + int64_t(name.size());
    // With offset 0, a name of 4 bytes and alignment 4, the contents would start at 34, so the
    // padding is 2. It must fit 16 bits, which limits the alignment to 65,536.
    padding = (alignment - start % alignment) % alignment;
  }

  // Moving the buffer out and back avoids copying the archive for each entry.
  ByteWriter file{std::move(writer.data)};
  file.writeU32(0x04034b50);
  writeFacts(file, facts);
  file.writeU16(uint16_t(padding));
  file.writeRaw(bytesOf(name));
  // The padding is an extra field of zeros in this header alone; the directory record has none.
  file.bytes.resize(file.bytes.size() + size_t(padding));
  file.writeRaw(contents);
  writer.data = std::move(file.bytes);

  ByteWriter entry{std::move(writer.central)};
  entry.writeU32(0x02014b50);
  entry.writeU16(mode != 0 ? madeByUnix | versionNeeded : versionNeeded);
  writeFacts(entry, facts);
  entry.writeU16(0);  // length of the extra field
  entry.writeU16(0);  // length of the comment
  entry.writeU16(0);  // disk
  entry.writeU16(0);  // internal attributes
  // Unix readers take the mode from the upper half: 0100755 becomes 0x81ed0000.
  entry.writeU32(uint32_t(mode) << 16);
  entry.writeU32(uint32_t(offset));
  entry.writeRaw(bytesOf(name));
  writer.central = std::move(entry.bytes);
  writer.count++;
}

// The record is made even when the archive is too large, so look at `failed` after this call.
Bytes finishZip(ZipWriter& writer, int64_t centralOffset) {
  if (centralOffset + int64_t(writer.central.size()) > UINT32_MAX) writer.failed = true;
  ByteWriter end;
  end.writeU32(0x06054b50);
  end.writeU16(0);  // this disk
  end.writeU16(0);  // disk of the directory
  end.writeU16(uint16_t(writer.count));
  end.writeU16(uint16_t(writer.count));
  end.writeU32(uint32_t(writer.central.size()));
  end.writeU32(uint32_t(centralOffset));
  end.writeU16(0);  // length of the comment
  return std::move(end.bytes);
}

std::optional<Bytes> finishArchive(ZipWriter& writer) {
  // This comes before the check because it can set `failed` itself.
  Bytes end = finishZip(writer, int64_t(writer.data.size()));
  if (writer.failed) return std::nullopt;
  Bytes archive = std::move(writer.data);
  archive.insert(archive.end(), writer.central.begin(), writer.central.end());
  archive.insert(archive.end(), end.begin(), end.end());
  return archive;
}

}  // namespace rung
