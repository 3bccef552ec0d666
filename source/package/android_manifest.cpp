/*
 * Describes an app whose activity is a native library and encodes the description as the binary
 * XML that Android reads. `buildManifest` makes a tree of elements, and `encodeBinaryXml` turns it
 * into chunks that refer to texts by their number in one pool. Attribute names with a resource
 * number have to enter the pool before any other text, since the resource map matches them by
 * position alone. The nodes are written next and add the remaining texts, so the pool is encoded
 * after them although it stands before them in the result.
 */
#include "package/android_manifest.h"

#include <algorithm>

#include "support/map.h"
#include "support/text.h"
#include "support/utf8.h"

namespace rung {
namespace {

constexpr uint32_t none = 0xffffffff;
// A chunk header is two 16-bit numbers and a 32-bit size. Nodes add two 32-bit numbers, the pool
// five: 8 + 5 * 4 = 28.
constexpr uint16_t chunkHeaderSize = 8, nodeHeaderSize = 16, poolHeaderSize = 28;
// An attribute takes three text numbers, four bytes that describe its value, and the value. The
// fields of an element before its attributes happen to take 20 bytes too, so this constant serves
// for both.
constexpr uint16_t attributeSize = 20;

enum class ChunkType : uint16_t {
  StringPool = 0x0001,
  Document = 0x0003,
  StartNamespace = 0x0100,
  EndNamespace = 0x0101,
  StartElement = 0x0102,
  EndElement = 0x0103,
  ResourceMap = 0x0180,
};

ManifestAttribute textAttribute(std::string_view name, uint32_t id, std::string_view text) {
  return {.name = name, .resourceId = id, .text = std::string(text)};
}
ManifestAttribute attribute(std::string_view name, uint32_t id, AttributeType type, int64_t value) {
  return {.name = name, .resourceId = id, .type = type, .value = value};
}

/// The texts of a document, each once. Those that stand for resources come first.
struct StringPool {
  std::vector<std::string> texts;
  std::vector<uint32_t> resourceIds;
  Map<Text, uint32_t> places;

  // Returns the number of the text, which stays valid because texts are only appended. A text that
  // is already there keeps its number, so a label used twice is stored once.
  uint32_t add(std::string_view text) {
    Text interned(text);
    if (const uint32_t* place = places.find(interned)) return *place;
    places[interned] = uint32_t(texts.size());
    texts.emplace_back(text);
    return uint32_t(texts.size() - 1);
  }
};

void collectResources(StringPool& pool, const ManifestElement& element) {
  for (const ManifestAttribute& row : element.attributes) {
    // Text i and resource number i have to belong together, so both lists grow in step. A name
    // that occurs again is passed over, and one without a resource waits until the nodes are
    // written.
    if (row.resourceId == 0 || pool.places.contains(Text(row.name))) continue;
    pool.add(row.name);
    pool.resourceIds.push_back(row.resourceId);
  }
  for (const ManifestElement& child : element.children) collectResources(pool, child);
}

// The size is that of the whole chunk, this header included.
void writeChunkHeader(ByteWriter& out, ChunkType type, uint16_t headerSize, size_t size) {
  out.writeU16(uint16_t(type));
  out.writeU16(headerSize);
  out.writeU32(uint32_t(size));
}

/// The header that all nodes of the document have.
void writeNodeHeader(ByteWriter& out, ChunkType type, size_t size) {
  writeChunkHeader(out, type, nodeHeaderSize, size);
  out.writeU32(1);     // line
  out.writeU32(none);  // comment
}

void writeNamespace(ByteWriter& out, StringPool& pool, ChunkType type) {
  // The eight bytes are the two text numbers below.
  writeNodeHeader(out, type, nodeHeaderSize + 8);
  out.writeU32(pool.add(androidNamespacePrefix));
  out.writeU32(pool.add(androidNamespace));
}

void writeElement(ByteWriter& out, StringPool& pool, const ManifestElement& element) {
  // Those without a resource first, then by their numbers; no element has two of one number.
  std::vector<ManifestAttribute> attributes = element.attributes;
  // Android expects the attributes of an element in ascending order of their resource numbers. The
  // element is const, so a copy is sorted.
  std::ranges::sort(attributes, {}, &ManifestAttribute::resourceId);

  // The size ends with the attributes: children follow as chunks of their own and are not part of
  // it.
  writeNodeHeader(out, ChunkType::StartElement,
                  nodeHeaderSize + attributeSize + attributeSize * attributes.size());
  out.writeU32(none);  // namespace
  out.writeU32(pool.add(element.name));
  // Counted from behind the node header. The next number is the size of one attribute.
  out.writeU16(attributeSize);  // where the attributes begin
  out.writeU16(attributeSize);
  out.writeU16(uint16_t(attributes.size()));
  // These places count from 1, so 0 says that there is none.
  for (int i = 0; i < 3; i++) out.writeU16(0);  // places of id, class and style
  for (const ManifestAttribute& row : attributes) {
    bool isText = row.type == AttributeType::String;
    uint32_t name = pool.add(row.name), text = isText ? pool.add(row.text) : none;
    // Android stores true with all bits set: 1 becomes -1 and is written as 0xffffffff. False
    // stays 0.
    int64_t value = row.type == AttributeType::Boolean ? -row.value : row.value;
    // Names with a resource number belong to the Android namespace. `package` has none and stands
    // without a namespace.
    out.writeU32(row.resourceId != 0 ? pool.add(androidNamespace) : none);
    out.writeU32(name);
    out.writeU32(text);
    out.writeU16(8);  // size of the typed value
    out.writeU8(0);
    out.writeU8(uint8_t(row.type));
    // A text appears twice by its number, above as the raw value and here as the typed one.
    out.writeU32(isText ? text : uint32_t(value));
  }
  // Nesting shows only in the order: the children stand between the start and the end of their
  // parent.
  for (const ManifestElement& child : element.children) writeElement(out, pool, child);

  writeNodeHeader(out, ChunkType::EndElement, nodeHeaderSize + 8);
  out.writeU32(none);  // namespace
  out.writeU32(pool.add(element.name));
}

/// A text in UTF-16, with its length before and a zero behind it.
void writeUtf16(ByteWriter& out, std::string_view text) {
  // The length is known only after decoding, so its place is kept and filled in later.
  size_t lengthPlace = out.bytes.size();
  out.writeU16(0);
  for (size_t at = 0; at < text.size();) {
    DecodedCharacter decoded = decodeCharacter(text, at);
    at += size_t(decoded.length);
    char32_t c = decoded.character;
    if (c > 0xffff) {
      // 0xd7c0 is 0xd800 less 0x40, which takes off the 0x10000 that surrogates leave out. U+1F600
      // gives 0xd7c0 + 0x7d = 0xd83d and then 0xde00.
      out.writeU16(uint16_t(0xd7c0 + (c >> 10)));
      out.writeU16(uint16_t(0xdc00 | (c & 0x3ff)));
    } else {
      out.writeU16(uint16_t(c));
    }
  }
  // The length counts 16-bit units, so a surrogate pair counts twice. For "ab" there are six bytes
  // so far, and 6 / 2 - 1 takes off the length itself.
  size_t units = (out.bytes.size() - lengthPlace) / 2 - 1;
  writeRecord(out.bytes, lengthPlace, uint16_t(units));
  out.writeU16(0);
}

Bytes encodeStringPool(const StringPool& pool) {
  ByteWriter texts, out;
  std::vector<uint32_t> offsets;
  for (const std::string& text : pool.texts) {
    offsets.push_back(uint32_t(texts.bytes.size()));
    writeUtf16(texts, text);
  }
  // Chunks have to end at a multiple of four; 10 bytes become 12. The header and the offsets are
  // multiples already.
  texts.bytes.resize((texts.bytes.size() + 3) / 4 * 4);
  // The offsets count from here, where the texts begin, and not from the start of the chunk.
  size_t start = poolHeaderSize + 4 * offsets.size();
  writeChunkHeader(out, ChunkType::StringPool, poolHeaderSize, start + texts.bytes.size());
  out.writeU32(uint32_t(offsets.size()));
  out.writeU32(0);  // styles
  out.writeU32(0);  // flags: UTF-16, not sorted
  out.writeU32(uint32_t(start));
  out.writeU32(0);  // where styles begin
  for (uint32_t offset : offsets) out.writeU32(offset);
  out.writeRaw(texts.bytes);
  return std::move(out.bytes);
}

}  // namespace

// For the ABI `arm64-v8a` and the name `game` this is `lib/arm64-v8a/libgame.so`. The manifest
// names the library without `lib` and `.so`, so both have to come from `libraryName`.
std::string libraryPath(const AppDescription& app, std::string_view abiName) {
  return joinTexts("lib/", abiName, "/lib", app.libraryName, ".so");
}

ManifestElement buildManifest(const AppDescription& app) {
  using enum AttributeType;
  constexpr uint32_t nameId = 0x01010003, labelId = 0x01010001;
  auto named = [](std::string_view element, std::string_view name) {
    return ManifestElement{element, {textAttribute("name", nameId, name)}, {}};
  };
  ManifestElement filter{"intent-filter",
                         {},
                         {named("action", "android.intent.action.MAIN"),
                          named("category", "android.intent.category.LAUNCHER")}};
  // `NativeActivity` finds the library to load by this entry. It has to be complete before the
  // activity is built, which takes a copy.
  ManifestElement libraryName = named("meta-data", "android.app.lib_name");
  libraryName.attributes.push_back(textAttribute("value", 0x01010024, app.libraryName));
  // The launcher is another app, so it can start the activity only when that is exported.
  ManifestElement activity{"activity",
                           {textAttribute("name", nameId, "android.app.NativeActivity"),
                            textAttribute("label", labelId, app.label),
                            attribute("theme", 0x01010000, Reference, 0x01030007),
                            attribute("launchMode", 0x0101001d, Decimal, 2),
                            attribute("configChanges", 0x0101001f, Hexadecimal, 0x40007fff),
                            attribute("exported", 0x01010010, Boolean, 1)},
                           {libraryName, filter}};
  // There is no Java code in the package. Libraries are not unpacked at installation but mapped
  // from the package itself, so they have to lie in it uncompressed and aligned to pages.
  ManifestElement application{
      "application",
      {textAttribute("label", labelId, app.label), attribute("hasCode", 0x0101000c, Boolean, 0),
       attribute("extractNativeLibs", 0x010104ea, Boolean, 0)},
      {activity}};
  // Has to happen before `children` is built, because the list copies the element.
  if (app.debuggable) {
    application.attributes.push_back(attribute("debuggable", 0x0101000f, Boolean, 1));
  }
  ManifestElement sdk{"uses-sdk",
                      {attribute("minSdkVersion", 0x0101020c, Decimal, smallestTargetSdk),
                       attribute("targetSdkVersion", 0x01010270, Decimal, app.targetSdk)},
                      {}};
  ManifestElement feature{"uses-feature",
                          {attribute("glEsVersion", 0x01010281, Hexadecimal, 0x00030000),
                           attribute("required", 0x0101028e, Boolean, 1)},
                          {}};
  std::vector<ManifestElement> children{sdk, feature, application};
  if (app.usesNetwork) {
    children.push_back(named("uses-permission", "android.permission.INTERNET"));
  }
  return {"manifest",
          {textAttribute("package", 0, app.applicationId),
           attribute("versionCode", 0x0101021b, Decimal, app.versionCode),
           textAttribute("versionName", 0x0101021c, app.versionName)},
          children};
}

Bytes encodeBinaryXml(const ManifestElement& root) {
  StringPool pool;
  // Has to come first, while the pool is empty; any text before it would shift the names against
  // the resource map.
  collectResources(pool, root);
  ByteWriter body, out;
  writeNamespace(body, pool, ChunkType::StartNamespace);
  writeElement(body, pool, root);
  writeNamespace(body, pool, ChunkType::EndNamespace);
  // Writing the end of the namespace was the last step that could add a text, so the pool is
  // complete now.
  Bytes strings = encodeStringPool(pool);
  size_t mapSize = chunkHeaderSize + 4 * pool.resourceIds.size();
  // The document is a chunk around all others, so its size is the sum of the pool, the map, the
  // nodes and its own header.
  writeChunkHeader(out, ChunkType::Document, chunkHeaderSize,
                   chunkHeaderSize + strings.size() + mapSize + body.bytes.size());
  out.writeRaw(strings);
  writeChunkHeader(out, ChunkType::ResourceMap, chunkHeaderSize, mapSize);
  for (uint32_t id : pool.resourceIds) out.writeU32(id);
  out.writeRaw(body.bytes);
  return std::move(out.bytes);
}

}  // namespace rung
