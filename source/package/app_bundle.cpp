/*
 * Builds a bundle for the store and signs it through a chain of digests. The file list is made
 * once; each file is hashed into a section of the manifest, each such section is hashed into the
 * signature file, and only the signature file is signed. The same list then fills the archive, so
 * hashed and stored bytes agree. The protocol buffer messages are written by hand from the inside
 * out, because a nested message needs its length in front.
 */
#include <algorithm>

#include "package/android_manifest.h"
#include "package/android_package.h"
#include "package/zip_writer.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr int64_t fileMode = 0100644;
constexpr std::string_view toolVersion = "1.17.0";
constexpr std::string_view manifestVersion = "Manifest-Version: 1.0";
constexpr std::string_view signatureVersion = "Signature-Version: 1.0";
constexpr std::string_view creator = "Created-By: 1.0.0 (rung)";
constexpr size_t lineLength = 72;

/// A message of protocol buffers.
struct MessageWriter : ByteWriter {
  // The key is the field number times 8 plus wire type 0, so field 5 starts with byte 40. A
  // negative value cast to uint64_t takes ten bytes, as the format expects of a negative int32 or
  // int64.
  void writeNumber(uint64_t field, uint64_t value) {
    writeUnsignedLeb(field * 8);
    writeUnsignedLeb(value);
  }
  // Wire type 2 marks content with a length, be it text, bytes or a nested message; field 2 starts
  // with byte 18.
  void writeField(uint64_t field, std::span<const uint8_t> content) {
    writeUnsignedLeb(field * 8 + 2);
    writeUnsignedLeb(content.size());
    writeRaw(content);
  }
  void writeField(uint64_t field, std::string_view text) { writeField(field, bytesOf(text)); }
};

// Makes a message of a single field, so calls can be nested. message(2, message(1, "ab")) gives
// 10, 2, 'a', 'b' inside and puts 18, 4 in front.
template <typename... Arguments>
Bytes message(const Arguments&... arguments) {
  MessageWriter out;
  out.writeField(arguments...);
  return std::move(out.bytes);
}

std::string hexadecimal(std::string_view prefix, int64_t value) {
  std::string text(prefix);
  // Takes the low 32 bits, highest digit first, and keeps leading zeros: 255 becomes 000000ff.
  for (int shift = 28; shift >= 0; shift -= 4) text += "0123456789abcdef"[value >> shift & 0xf];
  return text;
}

std::string valueText(const ManifestAttribute& row) {
  switch (row.type) {
    case AttributeType::Reference: return hexadecimal("@0x", row.value);
    case AttributeType::String: return row.text;
    case AttributeType::Decimal: return std::to_string(row.value);
    case AttributeType::Hexadecimal: return hexadecimal("0x", row.value);
    case AttributeType::Boolean: return row.value != 0 ? "true" : "false";
  }
  failCheck("unknown attribute type");
}

// Gives the typed form of the value that valueText renders as text; xmlNode writes both, so a new
// attribute type needs a case in each. Zero is written too, so a false boolean still shows its
// type.
Bytes compiledItem(const ManifestAttribute& row) {
  MessageWriter value;
  switch (row.type) {
    case AttributeType::Reference: value.writeNumber(2, uint64_t(row.value)); break;
    // Text has a message of its own in the item, so it returns before the wrapping that the other
    // types share.
    case AttributeType::String: return message(2, message(1, row.text));
    case AttributeType::Decimal: value.writeNumber(6, uint64_t(row.value)); break;
    case AttributeType::Hexadecimal: value.writeNumber(7, uint64_t(row.value)); break;
    case AttributeType::Boolean: value.writeNumber(8, uint64_t(row.value)); break;
  }
  return message(row.type == AttributeType::Reference ? 1 : 7, value.bytes);
}

Bytes xmlNode(const ManifestElement& element, bool isRoot) {
  MessageWriter out;
  // Only the root declares the namespace; the elements below it are within its scope.
  if (isRoot) {
    MessageWriter declaration;
    declaration.writeField(1, androidNamespacePrefix);
    declaration.writeField(2, androidNamespace);
    out.writeField(1, declaration.bytes);
  }
  out.writeField(3, element.name);
  for (const ManifestAttribute& row : element.attributes) {
    MessageWriter attribute;
    // An attribute without a resource id gets neither the namespace nor the id below.
    if (row.resourceId != 0) attribute.writeField(1, androidNamespace);
    attribute.writeField(2, row.name);
    attribute.writeField(3, valueText(row));
    if (row.resourceId != 0) attribute.writeNumber(5, row.resourceId);
    attribute.writeField(6, compiledItem(row));
    out.writeField(4, attribute.bytes);
  }
  for (const ManifestElement& child : element.children) out.writeField(5, xmlNode(child, false));
  return message(1, out.bytes);
}

Bytes nativeLibraries(const AppDescription& app) {
  MessageWriter out;
  for (const AppFile& library : app.libraries) {
    MessageWriter processor, directory;
    // Every name other than arm64-v8a takes the second number, so another processor needs its own
    // case here.
    processor.writeNumber(1, library.name == arm64AbiName ? 3 : 5);
    // This directory must match the path in bundleFiles, where the same library stands under
    // "base/lib/" and its processor name.
    directory.writeField(1, joinTexts("lib/", library.name));
    directory.writeField(2, message(1, processor.bytes));
    out.writeField(1, directory.bytes);
  }
  return std::move(out.bytes);
}

std::vector<AppFile> bundleFiles(const AppDescription& app) {
  std::vector<AppFile> files{
      {"BundleConfig.pb", message(1, message(2, toolVersion))},
      {joinTexts("base/manifest/", manifestName), xmlNode(buildManifest(app), true)}};
  for (const AppFile& library : app.libraries) {
    files.push_back({joinTexts("base/", libraryPath(app, library.name)), library.bytes});
  }
  files.push_back({"base/native.pb", nativeLibraries(app)});
  for (const AppFile& asset : app.assets) {
    files.push_back({joinTexts("base/assets/", asset.name), asset.bytes});
  }
  return files;
}

/// Lines and an empty one. A long line goes on behind a space.
std::string section(std::initializer_list<std::string> lines) {
  std::string text;
  for (std::string_view line : lines) {
    text += line.substr(0, lineLength);
    // The leading space counts towards the limit, so later pieces hold 71 bytes: a line of 150 is
    // split into 72, 71 and 7. A line of exactly 72 is not split.
    for (size_t at = lineLength; at < line.size(); at += lineLength - 1) {
      text += "\r\n ";
      text += line.substr(at, lineLength - 1);
    }
    text += "\r\n";
  }
  return text + "\r\n";
}

std::string digestLine(std::string_view label, std::span<const uint8_t> bytes) {
  return joinTexts(label, encodeBase64(computeSha256(bytes)));
}

}  // namespace

std::optional<Bytes> writeAppBundle(const AppDescription& app, const SigningKey& key) {
  std::vector<AppFile> files = bundleFiles(app);
  std::string mainSection = section({std::string(manifestVersion), std::string(creator)});
  std::string manifest = mainSection, entrySignatures;
  for (const AppFile& file : files) {
    std::string name = joinTexts("Name: ", file.name);
    std::string entry = section({name, digestLine("SHA-256-Digest: ", file.bytes)});
    manifest += entry;
    // The digest covers the whole section as it stands in the manifest, with its folded lines and
    // the closing empty line. Any change to the section's text after this would break the match.
    entrySignatures += section({name, digestLine("SHA-256-Digest: ", bytesOf(entry))});
  }
  std::string signatureFile =
      section({std::string(signatureVersion), std::string(creator),
               digestLine("SHA-256-Digest-Manifest: ", bytesOf(manifest)),
               digestLine("SHA-256-Digest-Manifest-Main-Attributes: ", bytesOf(mainSection))}) +
      entrySignatures;
  Bytes signature =
      encodeSignedData(key.kind, key.certificate, signMessage(key, bytesOf(signatureFile)));

  ZipWriter archive;
  auto add = [&](std::string_view name, std::span<const uint8_t> bytes) {
    addZipEntry(archive, name, bytes, !name.ends_with(".so"), 4, fileMode);
  };
  // These three entries are not in `files`, so the manifest does not list them; it could not
  // contain its own digest.
  add("META-INF/MANIFEST.MF", bytesOf(manifest));
  add("META-INF/CERT.SF", bytesOf(signatureFile));
  add(key.kind == KeyKind::Rsa ? "META-INF/CERT.RSA" : "META-INF/CERT.EC", signature);
  for (const AppFile& file : files) add(file.name, file.bytes);
  return finishArchive(archive);
}

}  // namespace rung
