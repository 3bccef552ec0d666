/*
 * Assembles a signed package in memory. The manifest, libraries and assets go into a ZipWriter,
 * then the central directory and end record are finished, and one digest is taken over those three
 * parts. The signed block made from that digest is placed between the entries and the central
 * directory. The order matters: the digest must see the end record before its directory offset is
 * moved past the block.
 */
#include "package/android_package.h"

#include "package/android_manifest.h"
#include "package/zip_writer.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr int64_t fileMode = 0100644;
constexpr int64_t pageSize = 16384;  // libraries are mapped out of the package
constexpr size_t chunkSize = 1 << 20;
constexpr uint32_t schemeId = 0x7109871a;
constexpr std::string_view blockMagic = "APK Sig Block 42";
constexpr size_t centralOffsetPlace = 16;  // in the end record

/// Parts of the signature, each behind its length.
Bytes prefixed(std::initializer_list<std::span<const uint8_t>> parts) {
  // Nested calls give nested lengths: 3 bytes become 7, and wrapping those again gives 11. An
  // empty part still leaves its zero length behind.
  ByteWriter out;
  for (std::span<const uint8_t> part : parts) {
    out.writeU32(uint32_t(part.size()));
    out.writeRaw(part);
  }
  return std::move(out.bytes);
}

// Each section is cut separately, so no chunk spans two of them: 2.5 MiB gives three chunks, and
// an empty section gives none. The count runs on over all sections and enters the final hash.
Sha256Digest digestOfChunks(std::initializer_list<std::span<const uint8_t>> sections) {
  ByteWriter digests;
  uint32_t count = 0;
  for (std::span<const uint8_t> section : sections) {
    for (; !section.empty(); count++) {
      std::span<const uint8_t> chunk = section.first(std::min(chunkSize, section.size()));
      ByteWriter marked;
      marked.writeU8(0xa5);
      marked.writeU32(uint32_t(chunk.size()));
      marked.writeRaw(chunk);
      digests.writeRaw(computeSha256(marked.bytes));
      section = section.subspan(chunk.size());
    }
  }
  ByteWriter all;
  all.writeU8(0x5a);
  all.writeU32(count);
  all.writeRaw(digests.bytes);
  return computeSha256(all.bytes);
}

Bytes signatureBlock(const SigningKey& key, const Sha256Digest& digest) {
  ByteWriter algorithm;
  algorithm.writeU32(key.kind == KeyKind::Rsa ? 0x0103 : 0x0201);
  auto underAlgorithm = [&](std::span<const uint8_t> value) {
    Bytes entry = algorithm.bytes, content = prefixed({value});
    entry.insert(entry.end(), content.begin(), content.end());
    return prefixed({entry});
  };
  // The closing {} is an empty part that must still appear as a zero length.
  Bytes signedData = prefixed({underAlgorithm(digest), prefixed({key.certificate}), {}});
  Bytes signatures = underAlgorithm(signMessage(key, signedData));
  Bytes signer = prefixed({signedData, signatures, key.publicKeyInfo});
  Bytes value = prefixed({prefixed({signer})});

  constexpr size_t idSize = 4, sizeSize = 8;
  ByteWriter block;
  // The size leaves out its own first field: a value of 1000 bytes gives 8 + 4 + 1000 + 8 + 16 =
  // 1036, in a block of 1044 bytes.
  uint64_t size = sizeSize + idSize + value.size() + sizeSize + blockMagic.size();
  block.writeU64(size);
  block.writeU64(idSize + value.size());
  block.writeU32(schemeId);
  block.writeRaw(value);
  block.writeU64(size);
  block.writeRaw(bytesOf(blockMagic));
  return std::move(block.bytes);
}

}  // namespace

std::optional<Bytes> writeAndroidPackage(const AppDescription& app, const SigningKey& key) {
  ZipWriter archive;
  addZipEntry(archive, manifestName, encodeBinaryXml(buildManifest(app)), true, 4, fileMode);
  for (const AppFile& library : app.libraries) {
    addZipEntry(archive, libraryPath(app, library.name), library.bytes, false, pageSize, fileMode);
  }
  for (const AppFile& asset : app.assets) {
    addZipEntry(archive, joinTexts("assets/", asset.name), asset.bytes, true, 4, fileMode);
  }
  // What is signed says that the directory stands where the signature block begins.
  Bytes end = finishZip(archive, int64_t(archive.data.size()));
  if (archive.failed) return std::nullopt;
  Bytes block = signatureBlock(key, digestOfChunks({archive.data, archive.central, end}));
  uint64_t centralOffset = archive.data.size() + block.size();
  // The end record holds the offset in 32 bits, so this must precede the narrowing cast below.
  if (centralOffset + archive.central.size() > UINT32_MAX) return std::nullopt;
  writeRecord(end, centralOffsetPlace, uint32_t(centralOffset));

  Bytes package = std::move(archive.data);
  for (const Bytes* part : {&block, &archive.central, &end}) {
    package.insert(package.end(), part->begin(), part->end());
  }
  return package;
}

}  // namespace rung
