/*
 * Checks the compressor and the ZIP writer by letting gzip and unzip read what they make. The
 * inputs are generated without real randomness, so a failure can be repeated. The compressor is
 * also held to sizes that hardly grow with the level and to equal output with and without a cache,
 * and the writer to its limit on entries.
 */
#include "package/zip_writer.h"

#include <gtest/gtest.h>

#include "package/deflate.h"
#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

using platform::FileCode;

struct TemporaryFolder {
  std::string path = platform::createPrivateDirectory(platform::temporaryDirectory(), "zip-test-");
  ~TemporaryFolder() { platform::deleteTree(path); }
};

/// What gzip makes of a DEFLATE stream.
std::string decompress(const Bytes& stream, const Bytes& original) {
  TemporaryFolder folder;
  ByteWriter file;
  // The gzip header: two marks, method 8 for DEFLATE, no flags, no time, and 3 for Unix. The
  // checksum and size behind the stream make gzip fail on wrong contents, so this tests
  // `computeCrc32` as well.
  for (uint8_t byte : {0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 3}) file.writeU8(byte);
  file.writeRaw(stream);
  file.writeU32(computeCrc32(original));
  file.writeU32(uint32_t(original.size()));
  std::string input = folder.path + "/in", output = folder.path + "/out";
  platform::writeWholeFile(input, textOf(file.bytes), platform::WriteMode::Plain);
  EXPECT_EQ(platform::runProcess({"/bin/sh", "-c", "gzip -dc <\"$0\" >\"$1\"", input, output}), 0);
  return platform::readWholeFile(output).value_or("");
}

Bytes repeatedText(int count) {
  std::string text;
  for (int i = 0; i < count; i++)
    text += joinTexts("line ", i % 977, " of a text that repeats itself\n");
  return {text.begin(), text.end()};
}

Bytes noise(size_t size) {
  Bytes bytes(size);
  uint64_t state = 1;
  // Takes the top byte of the state, since the low bits of such a generator repeat after short
  // periods.
  for (uint8_t& byte : bytes) byte = uint8_t((state = state * 6364136223846793005 + 1) >> 56);
  return bytes;
}

Bytes mixedBytes() {
  Bytes bytes = repeatedText(3000);
  Bytes random = noise(40'000);
  bytes.insert(bytes.end(), random.begin(), random.end());
  // Adds 70,000 zeros, so that one input has text, noise and a long run.
  bytes.resize(bytes.size() + 70'000);
  return bytes;
}

TEST(Deflate, GivesStreamsThatGzipReads) {
  const struct {
    const char* name;
    Bytes bytes;
  } cases[] = {{"nothing", {}},
               {"one byte", {7}},
               {"one byte, often", Bytes(1000, 'a')},
               {"text", repeatedText(5000)},
               {"noise", noise(70'000)},
               {"everything", mixedBytes()}};
  for (const auto& c : cases) {
    size_t last = SIZE_MAX;
    for (int level : {0, 1, 4, 6, 9, 10}) {
      SCOPED_TRACE(joinTexts(c.name, " at level ", level));
      Bytes stream = deflateBytes(c.bytes, level);
      EXPECT_TRUE(decompress(stream, c.bytes) == textOf(c.bytes));
      // A higher level may cost up to 2 percent more than the one before; below 50 bytes the
      // division gives 0 and allows no growth. In the first round the sum wraps around, but stays
      // far above any size here.
      EXPECT_LE(stream.size(), last + last / 50);
      last = stream.size();
    }
  }
  // Empty input is one final stored block: the mark 1, length 0 and its complement.
  EXPECT_EQ(deflateBytes({}, 10), (Bytes{1, 0, 0, 0xff, 0xff}));
  // A level below the range counts as 0.
  EXPECT_EQ(deflateBytes(Bytes(100, 1), -5), deflateBytes(Bytes(100, 1), 0));
}

TEST(Deflate, GivesTheSameWithACache) {
  Bytes bytes = mixedBytes();
  Bytes plain = deflateBytes(bytes, 10);
  CodeCache first;
  EXPECT_EQ(deflateBytesCached(first, bytes), plain);
  EXPECT_GT(first.pending.size(), 4u);
  for (bool isDamaged : {false, true}) {
    CodeCache later;
    for (const CodeCache::PendingEntry& entry : first.pending) {
      Bytes blob = entry.bytes;
      if (isDamaged) blob[blob.size() / 2] ^= 1;
      // The index is the size of `blobs` before the push below, so this order matters.
      later.loaded.add(entry.key, {entry.check, int32_t(later.blobs.size()), 0, blob.size()});
      later.blobs.push_back(std::move(blob));
    }
    EXPECT_EQ(deflateBytesCached(later, bytes), plain);
    EXPECT_EQ(later.hits, int64_t(first.pending.size()));
    // Intact entries leave nothing to store. Damaged ones are still counted as hits, but must be
    // replaced without changing the stream.
    EXPECT_EQ(later.pending.empty(), !isDamaged);
  }
}

TEST(ZipWriter, GivesArchivesThatUnzipReads) {
  TemporaryFolder folder;
  ZipWriter writer;
  Bytes text = repeatedText(100);
  addZipEntry(writer, "a/text.txt", text, true, 4, 0100644);
  addZipEntry(writer, "\xc3\xa4.bin", noise(100), true, 4, 0100600);
  addZipEntry(writer, "tool", bytesOf("#!/bin/sh\nexit 7\n"), false, 16384, 0100755);
  // The script is stored uncompressed, so its text can be found in the archive and its position
  // checked.
  size_t toolAt = textOf(writer.data).find("#!/bin/sh");
  EXPECT_EQ(toolAt % 16384, 0u);
  Bytes end = finishZip(writer, int64_t(writer.data.size()));
  EXPECT_FALSE(writer.failed);
  std::string archive = joinTexts(textOf(writer.data), textOf(writer.central), textOf(end));
  platform::writeWholeFile(folder.path + "/a.zip", archive, platform::WriteMode::Plain);
  EXPECT_EQ(platform::runProcess({"unzip", "-qq", folder.path + "/a.zip", "-d", folder.path}), 0);
  EXPECT_TRUE(platform::readWholeFile(folder.path + "/a/text.txt") == textOf(text));
  // Running the unpacked file shows that its execute permission survived.
  EXPECT_EQ(platform::runProcess({folder.path + "/tool"}), 7);
}

TEST(ZipWriter, SaysWhenTheFormatCannotHoldIt) {
  ZipWriter writer;
  // The end record counts entries in 16 bits, so 65,535 is the last number that fits.
  for (int i = 0; i < 65535; i++) addZipEntry(writer, "a", {}, false, 4, 0);
  EXPECT_FALSE(writer.failed);
  addZipEntry(writer, "a", {}, false, 4, 0);
  EXPECT_TRUE(writer.failed);
}

}  // namespace
}  // namespace rung
