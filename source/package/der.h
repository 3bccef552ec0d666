#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "support/bytes.h"

namespace rung {

enum class DerTag : uint8_t {
  Integer = 0x02,
  BitString = 0x03,
  OctetString = 0x04,
  Null = 0x05,
  ObjectIdentifier = 0x06,
  Utf8String = 0x0c,
  UtcTime = 0x17,
  GeneralizedTime = 0x18,
  Sequence = 0x30,
  Set = 0x31,
  Context0 = 0xa0,
  Context1 = 0xa1,
};

// Elements of DER (ITU-T X.690). An element is its tag, its length and its contents.

Bytes encodeDerElement(DerTag tag, std::span<const uint8_t> content);
/// An element whose contents are the given elements.
Bytes encodeDerList(DerTag tag, std::initializer_list<Bytes> elements);
inline Bytes encodeDerSequence(std::initializer_list<Bytes> elements) {
  return encodeDerList(DerTag::Sequence, elements);
}
/// A number from 0 on, as big-endian bytes; at least one.
Bytes encodeDerInteger(std::span<const uint8_t> magnitude);
inline Bytes encodeDerInteger(uint8_t value) { return encodeDerInteger(std::span(&value, 1)); }
Bytes encodeDerBitString(std::span<const uint8_t> bytes);
inline Bytes encodeDerNull() { return encodeDerElement(DerTag::Null, {}); }
inline Bytes encodeDerText(DerTag tag, std::string_view text) {
  return encodeDerElement(tag, bytesOf(text));
}

/// Reads the elements of a list one after the other. A damaged one sets `failed` and reads as
/// empty.
struct DerReader {
  std::span<const uint8_t> rest;
  bool failed = false;

  struct Element {
    DerTag tag{};
    std::span<const uint8_t> content;
    std::span<const uint8_t> whole;  // with tag and length
  };
  Element read();
  /// The contents of the next element, which must have this tag.
  std::span<const uint8_t> read(DerTag tag);
};

std::string encodeBase64(std::span<const uint8_t> bytes);

struct PemBlock {
  std::string label;
  Bytes bytes;
};

/// The text between "-----BEGIN LABEL-----" and "-----END LABEL-----", with these lines.
std::string armourPem(std::string_view label, std::span<const uint8_t> bytes);
/// The complete blocks of a text; whatever stands between them is skipped.
std::vector<PemBlock> parsePem(std::string_view text);

}  // namespace rung
