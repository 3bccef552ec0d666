/*
 * Builds DER elements from the inside out, each a complete byte string that can go into the
 * contents of the next, and reads them back with a cursor that shortens `rest`. `failed` is never
 * cleared, so a caller can read several elements and look at it once at the end. The PEM functions
 * wrap such bytes as base64 text between marker lines and find them again.
 */
#include "package/der.h"

#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view base64Digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view beginMarker = "-----BEGIN ", endMarker = "-----END ",
                           markerEnd = "-----";
constexpr size_t pemLineLength = 64;
constexpr size_t longestLength = 4;  // bytes of a length that readers accept

/// Skips whatever is no digit.
Bytes decodeBase64(std::string_view text) {
  Bytes bytes;
  uint32_t pending = 0;
  int bits = 0;
  for (char c : text) {
    size_t digit = base64Digits.find(c);
    if (digit == std::string_view::npos) continue;
    pending = pending << 6 | uint32_t(digit);
    bits += 6;
    if (bits >= 8) {
      bits -= 8;
      bytes.push_back(uint8_t(pending >> bits));
    }
  }
  return bytes;
}

}  // namespace

Bytes encodeDerElement(DerTag tag, std::span<const uint8_t> content) {
  Bytes element{uint8_t(tag)};
  size_t size = content.size();
  // Sizes below 128 fit into one byte. Others are preceded by 0x80 plus the number of their bytes,
  // highest first: 300 becomes 82 01 2c.
  if (size < 0x80) {
    element.push_back(uint8_t(size));
  } else {
    int count = 1;
    while (size >> (8 * count) != 0) count++;
    element.push_back(uint8_t(0x80 + count));
    while (count-- > 0) element.push_back(uint8_t(size >> (8 * count)));
  }
  element.insert(element.end(), content.begin(), content.end());
  return element;
}

Bytes encodeDerList(DerTag tag, std::initializer_list<Bytes> elements) {
  Bytes content;
  for (const Bytes& element : elements) {
    content.insert(content.end(), element.begin(), element.end());
  }
  return encodeDerElement(tag, content);
}

// DER wants the shortest form, so leading zeros go, except for the last digit of a plain 0. The
// bytes 00 00 80 become 80 and then, for the sign, 00 80.
Bytes encodeDerInteger(std::span<const uint8_t> magnitude) {
  check(!magnitude.empty(), "a number has a digit");
  while (magnitude.size() > 1 && magnitude[0] == 0) magnitude = magnitude.subspan(1);
  Bytes content(magnitude.begin(), magnitude.end());
  if (content[0] >= 0x80) content.insert(content.begin(), 0);  // else it would be negative
  return encodeDerElement(DerTag::Integer, content);
}

Bytes encodeDerBitString(std::span<const uint8_t> bytes) {
  Bytes content{0};  // unused bits
  content.insert(content.end(), bytes.begin(), bytes.end());
  return encodeDerElement(DerTag::BitString, content);
}

DerReader::Element DerReader::read() {
  auto fail = [&] {
    failed = true;
    // With nothing left to read, later calls fail as well instead of starting in the middle of an
    // element.
    rest = {};
    return Element{};
  };
  if (rest.size() < 2) return fail();
  size_t start = 2, length = rest[1];
  if (length >= 0x80) {
    size_t count = length - 0x80;
    // A count of 0 would mean an indefinite length, which DER does not have.
    if (count == 0 || count > longestLength || rest.size() - start < count) return fail();
    length = 0;
    for (size_t i = 0; i < count; i++) length = length << 8 | rest[start + i];
    start += count;
  }
  // Subtracts instead of adding `length` to `start`, so that a huge length cannot wrap around.
  if (rest.size() - start < length) return fail();
  Element element{DerTag(rest[0]), rest.subspan(start, length), rest.first(start + length)};
  rest = rest.subspan(start + length);
  return element;
}

std::span<const uint8_t> DerReader::read(DerTag tag) {
  Element element = read();
  // After a failed read the tag is 0, which equals none of the `DerTag` values. An element with
  // another tag is passed over all the same.
  if (element.tag == tag) return element.content;
  failed = true;
  return {};
}

std::string encodeBase64(std::span<const uint8_t> bytes) {
  std::string text;
  for (size_t i = 0; i < bytes.size(); i += 3) {
    size_t given = std::min<size_t>(3, bytes.size() - i);
    uint32_t group = 0;
    for (size_t j = 0; j < 3; j++) group = group << 8 | (j < given ? bytes[i + j] : 0);
    for (size_t j = 0; j < 4; j++) {
      // Given n bytes, a group has n + 1 digits: the single byte 0x4d gives "TQ==".
      text += j <= given ? base64Digits[group >> (18 - 6 * j) & 0x3f] : '=';
    }
  }
  return text;
}

std::string armourPem(std::string_view label, std::span<const uint8_t> bytes) {
  std::string digits = encodeBase64(bytes);
  std::string text = joinTexts(beginMarker, label, markerEnd, '\n');
  for (size_t at = 0; at < digits.size(); at += pemLineLength) {
    appendText(text, std::string_view(digits).substr(at, pemLineLength));
    text += '\n';
  }
  return text + joinTexts(endMarker, label, markerEnd, '\n');
}

std::vector<PemBlock> parsePem(std::string_view text) {
  std::vector<PemBlock> blocks;
  std::string label, digits;
  bool inBlock = false;
  while (!text.empty()) {
    size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    // The last line may lack its line break, and then `end + 1` would be past the text.
    text.remove_prefix(std::min(end + 1, text.size()));
    while (line.ends_with('\r') || line.ends_with(' ')) line.remove_suffix(1);
    if (line.starts_with(beginMarker) && line.ends_with(markerEnd) &&
        line.size() >= beginMarker.size() + markerEnd.size()) {
      line.remove_prefix(beginMarker.size());
      label = line.substr(0, line.size() - markerEnd.size());
      // A new begin line drops a block that was not ended.
      digits.clear();
      inBlock = true;
    } else if (inBlock && line.starts_with(endMarker)) {
      blocks.push_back({label, decodeBase64(digits)});
      inBlock = false;
    } else if (inBlock) {
      digits += line;
    }
  }
  return blocks;
}

}  // namespace rung
