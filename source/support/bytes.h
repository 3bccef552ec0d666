#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "support/check.h"

namespace rung {

static_assert(std::endian::native == std::endian::little);

using Bytes = std::vector<uint8_t>;

/// A number that a format stores with its most significant byte first.
template <typename Number>
struct BigEndian {
  uint8_t bytes[sizeof(Number)] = {};

  BigEndian() = default;
  BigEndian(Number value) {  // NOLINT: written like a plain number
    for (size_t i = 0; i < sizeof(Number); i++) {
      bytes[sizeof(Number) - 1 - i] = uint8_t(uint64_t(value) >> (i * 8));
    }
  }
  operator Number() const {  // NOLINT: read like a plain number
    uint64_t value = 0;
    for (uint8_t byte : bytes) value = value << 8 | byte;
    return Number(value);
  }
};

/// Types whose bytes are all their own, so that they can be copied to and from a file.
template <typename Record>
concept FileRecord = std::is_trivially_copyable_v<Record> &&
    (std::has_unique_object_representations_v<Record> || std::is_floating_point_v<Record>);

template <FileRecord Record>
void appendRecord(Bytes& bytes, const Record& record) {
  const auto* first = reinterpret_cast<const uint8_t*>(&record);
  bytes.insert(bytes.end(), first, first + sizeof(Record));
}
template <FileRecord Record>
void writeRecord(Bytes& bytes, size_t offset, const Record& record) {
  check(offset <= bytes.size() && sizeof(Record) <= bytes.size() - offset, "the record fits");
  std::memcpy(bytes.data() + offset, &record, sizeof(Record));
}
/// The record at the offset; one that does not fit reads as a new record.
template <FileRecord Record>
Record readRecord(std::span<const uint8_t> bytes, size_t offset) {
  Record record{};
  if (offset <= bytes.size() && sizeof(Record) <= bytes.size() - offset) {
    std::memcpy(&record, bytes.data() + offset, sizeof(Record));
  }
  return record;
}

/// The number in as many bytes, the least significant one first.
void appendLittleEndian(Bytes& bytes, int64_t value, int64_t size);
void patchLittleEndian(Bytes& bytes, int64_t offset, int64_t value, int64_t size);
/// The text and a zero byte.
void appendCString(Bytes& bytes, std::string_view text);

inline std::span<const uint8_t> bytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view textOf(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

/// The text from the offset up to a zero byte or the end; empty behind the end.
std::string_view cStringAt(std::string_view bytes, uint64_t offset);

/// Appends to a growing list of bytes, least significant byte first.
struct ByteWriter {
  Bytes bytes;

  void writeU8(uint8_t value) { bytes.push_back(value); }
  void writeU16(uint16_t value) { appendRecord(bytes, value); }
  void writeU32(uint32_t value) { appendRecord(bytes, value); }
  void writeU64(uint64_t value) { appendRecord(bytes, value); }
  void writeUnsignedLeb(uint64_t value) {
    for (; value >= 0x80; value >>= 7) bytes.push_back(uint8_t(value | 0x80));
    bytes.push_back(uint8_t(value));
  }
  void writeSignedLeb(int64_t value);
  void writeRaw(std::span<const uint8_t> raw) { bytes.insert(bytes.end(), raw.begin(), raw.end()); }
  /// A count of 8 bytes, then the bytes.
  void writeBytes(std::span<const uint8_t> raw);
  void writeString(std::string_view text) { writeBytes(bytesOf(text)); }
  void writeStringList(std::span<const std::string> texts);
  void writeU64List(std::span<const uint64_t> values);
};

/// Reads outside data and never ends the process: what does not fit sets `failed` and gives zero
/// or an empty value, and a count can never exceed the bytes that remain.
struct ByteReader {
  std::span<const uint8_t> bytes;
  size_t position = 0;
  bool failed = false;

  size_t remaining() const { return bytes.size() - position; }
  template <FileRecord Record>
  Record read() {
    if (sizeof(Record) > remaining()) {
      failed = true;
      return {};
    }
    auto record = readRecord<Record>(bytes, position);
    position += sizeof(Record);
    return record;
  }
  uint8_t readU8() { return read<uint8_t>(); }
  uint16_t readU16() { return read<uint16_t>(); }
  uint32_t readU32() { return read<uint32_t>(); }
  uint64_t readU64() { return read<uint64_t>(); }
  uint64_t readUnsignedLeb() {
    if (position < bytes.size() && bytes[position] < 0x80) return bytes[position++];
    return readLongLeb();
  }
  int64_t readSignedLeb();
  std::span<const uint8_t> readRaw(size_t count);
  /// A count of 8 bytes that the remaining bytes can hold.
  size_t readCount();
  std::span<const uint8_t> readBytes() { return readRaw(readCount()); }
  /// Bytes that are not well-formed UTF-8 read as the empty text.
  std::string readString();
  std::vector<std::string> readStringList();
  std::vector<uint64_t> readU64List();

 private:
  uint64_t readLongLeb();
};

}  // namespace rung
