/*
 * Writes and reads numbers, texts and lists as bytes. `ByteWriter` appends to a vector and puts a
 * count of 8 bytes before each run of bytes and each list; `ByteReader` moves `position` over a
 * span and expects the same layout. A read that does not fit sets `failed`, which is not cleared
 * here, so a caller can read several values and test it once.
 */
#include "support/bytes.h"

#include <algorithm>

#include "support/utf8.h"

namespace rung {

void appendLittleEndian(Bytes& bytes, int64_t value, int64_t size) {
  for (int64_t i = 0; i < size; i++) {
    // A shift by 64 or more is undefined, so bytes behind the eighth are zero, also for a negative
    // value.
    bytes.push_back(i < 8 ? uint8_t(uint64_t(value) >> (i * 8)) : 0);
  }
}

void patchLittleEndian(Bytes& bytes, int64_t offset, int64_t value, int64_t size) {
  check(offset >= 0 && offset + size <= int64_t(bytes.size()), "the field lies in the bytes");
  std::memcpy(bytes.data() + offset, &value, size_t(size));
}

void appendCString(Bytes& bytes, std::string_view text) {
  bytes.insert(bytes.end(), text.begin(), text.end());
  bytes.push_back(0);
}

std::string_view cStringAt(std::string_view bytes, uint64_t offset) {
  // Must come first: `remove_prefix` beyond the end is undefined.
  if (offset >= bytes.size()) return {};
  bytes.remove_prefix(offset);
  return bytes.substr(0, bytes.find('\0'));
}

void ByteWriter::writeSignedLeb(int64_t value) {
  for (;;) {
    auto low = uint8_t(value & 0x7f);
    value >>= 7;
    // The reader extends bit 6 of the last byte as the sign. So 64 needs two bytes, 0xc0 0x00,
    // while -1 is just 0x7f.
    bool done = value == ((low & 0x40) != 0 ? -1 : 0);
    bytes.push_back(done ? low : uint8_t(low | 0x80));
    if (done) return;
  }
}

void ByteWriter::writeBytes(std::span<const uint8_t> raw) {
  writeU64(raw.size());
  writeRaw(raw);
}

void ByteWriter::writeStringList(std::span<const std::string> texts) {
  writeU64(texts.size());
  for (const std::string& text : texts) writeString(text);
}

void ByteWriter::writeU64List(std::span<const uint64_t> values) {
  writeU64(values.size());
  for (uint64_t value : values) writeU64(value);
}

uint64_t ByteReader::readLongLeb() {
  uint64_t value = 0;
  // Ten groups of 7 bits cover 64 bits; a longer number fails.
  const size_t end = std::min(bytes.size(), position + 10);
  const uint8_t* at = bytes.data();
  for (int shift = 0; position < end; shift += 7) {
    uint8_t byte = at[position++];
    value |= uint64_t(byte & 0x7f) << shift;
    if ((byte & 0x80) == 0) return value;
  }
  failed = true;
  return 0;
}

int64_t ByteReader::readSignedLeb() {
  uint64_t value = 0;
  for (int shift = 0; shift < 64; shift += 7) {
    uint8_t byte = readU8();
    value |= uint64_t(byte & 0x7f) << shift;
    if ((byte & 0x80) != 0) continue;
    // At shift 56 the extension starts at bit 63; one step later it would shift by 70, which is
    // undefined.
    if ((byte & 0x40) != 0 && shift < 57) value |= ~uint64_t(0) << (shift + 7);
    return int64_t(value);
  }
  failed = true;
  return 0;
}

std::span<const uint8_t> ByteReader::readRaw(size_t count) {
  if (count > remaining()) {
    failed = true;
    return {};
  }
  std::span<const uint8_t> raw = bytes.subspan(position, count);
  position += count;
  return raw;
}

size_t ByteReader::readCount() {
  uint64_t count = readU64();
  if (count <= remaining()) return size_t(count);
  failed = true;
  return 0;
}

std::string ByteReader::readString() {
  std::string_view text = textOf(readBytes());
  // Ill-formed text is skipped without setting `failed`, so reading goes on behind it.
  return isUtf8(text) ? std::string(text) : std::string();
}

std::vector<std::string> ByteReader::readStringList() {
  size_t count = readCount();
  std::vector<std::string> texts;
  // A large count ends with the first element that does not fit, which is still appended as an
  // empty text.
  for (size_t i = 0; i < count && !failed; i++) texts.push_back(readString());
  return texts;
}

std::vector<uint64_t> ByteReader::readU64List() {
  size_t count = readCount();
  std::vector<uint64_t> values;
  for (size_t i = 0; i < count && !failed; i++) values.push_back(readU64());
  return values;
}

}  // namespace rung
