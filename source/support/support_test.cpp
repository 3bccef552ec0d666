/*
 * Tests the support library by growing tables, texts and maps far past their first size, and by
 * giving hashes, byte streams, UTF-8 and integer arithmetic their edge cases. Expected results are
 * written out or reached by a second way, such as four single hashes against one call that makes
 * four. The tests share no variables, though texts entered into the pool stay there for the rest
 * of the process.
 */
#include <gtest/gtest.h>

#include <limits>

#include "support/arithmetic.h"
#include "support/bytes.h"
#include "support/hash.h"
#include "support/map.h"
#include "support/run_pool.h"
#include "support/table.h"
#include "support/text.h"
#include "support/utf8.h"

namespace rung {
namespace {

struct Item {
  std::string name;
};

TEST(Table, RowsStayInPlaceAndRegionsAreReused) {
  const void* place = nullptr;
  // The table is destroyed at the end of each round, so from the second round on the new first row
  // must stand at the address of the old one.
  for (int round = 0; round < 3; round++) {
    Table<Item> items;
    // Both branches name the one row there is. The reference is then held while 99999 more rows
    // arrive, which shows that growth moves nothing.
    Item& first = items.add({"first"}).index == 0 ? items[{0}] : items.last();
    for (int i = 1; i < 100000; i++) items.add({std::to_string(i)});
    EXPECT_EQ(first.name, "first");
    EXPECT_EQ(items.last().name, "99999");
    if (round > 0) {
      EXPECT_EQ(place, &first);
    }
    place = &first;
    EXPECT_EXIT((void)items[Id<Item>{}], testing::ExitedWithCode(checkExitCode), "no such row");
  }
}

TEST(Text, EqualTextsHaveEqualHandles) {
  std::vector<Text> texts;
  // Enough texts to make the pool double its slots several times: it starts with 4096 and doubles
  // once its rows outnumber half of them.
  for (int i = 0; i < 20000; i++) texts.push_back(Text("text " + std::to_string(i)));
  for (int i = 0; i < 20000; i += 97) {
    EXPECT_EQ(texts[size_t(i)].handle, Text("text " + std::to_string(i)).handle);
    EXPECT_EQ(texts[size_t(i)], "text " + std::to_string(i));
  }
  EXPECT_TRUE(findText("a text that nobody entered").empty());
  EXPECT_EQ(joinTexts("line ", 12, ':', Text("x"), int64_t(-3)), "line 12:x-3");
}

TEST(Map, KeepsTheOrderOfInsertionThroughRemovals) {
  Map<std::string, int> map;
  for (int i = 0; i < 1000; i++) map[std::to_string(i)] = i;
  for (int i = 0; i < 1000; i++) {
    if (i % 3 != 0) {
      EXPECT_TRUE(map.remove(std::to_string(i)));
    }
  }
  EXPECT_FALSE(map.remove("1"));
  EXPECT_FALSE(map.add("3", 0));
  // Key 1 was removed above, so it enters anew behind 999. That is why `expected` has a 1 between
  // the multiples of 3 and 2000.
  EXPECT_TRUE(map.add("1", 1));
  for (int i = 2000; i < 3000; i++) map[std::to_string(i)] = i;
  std::vector<int> expected;
  for (int i = 0; i < 1000; i += 3) expected.push_back(i);
  expected.push_back(1);
  for (int i = 2000; i < 3000; i++) expected.push_back(i);
  std::vector<int> found;
  for (const auto& [key, value] : map) {
    EXPECT_EQ(key, std::to_string(value));
    found.push_back(value);
  }
  EXPECT_EQ(found, expected);
  EXPECT_EQ(map.size(), int64_t(expected.size()));
}

TEST(Hash, GivesThePublishedValues) {
  EXPECT_EQ(hashFnv1a(hashOffsetBasis, "a"), 0xaf63dc4c8601ec8cU);
  EXPECT_EQ(hashFnv1a(hashFnv1a(hashOffsetBasis, "a"), "b"), hashFnv1a(hashOffsetBasis, "ab"));
  // The lengths differ, and the byte 0xff would give another hash if it were widened with its
  // sign.
  std::array<std::string_view, 4> texts{"abc", "ab", "one longer text", "x\xffyz"};
  std::array<uint64_t, 4> hashes = hashFnv1aOfFour(texts);
  for (size_t i = 0; i < 4; i++) EXPECT_EQ(hashes[i], hashFnv1a(hashOffsetBasis, texts[i]));
  const struct {
    std::string text;
    std::string_view digest;
  } cases[] = {
      {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
      {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
      {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
       "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
  };
  for (const auto& c : cases) {
    std::string digest;
    for (uint8_t byte : computeSha256(bytesOf(c.text))) {
      digest += "0123456789abcdef"[byte >> 4];
      digest += "0123456789abcdef"[byte & 15];
    }
    EXPECT_EQ(digest, c.digest);
  }
}

TEST(Bytes, ReadBackWhatWasWrittenAndRefuseWhatDoesNotFit) {
  ByteWriter writer;
  writer.writeString("grüße");
  writer.writeSignedLeb(std::numeric_limits<int64_t>::min());
  // Seven bits hold -64 to 63, so -65 is the first negative number that takes a second LEB byte.
  writer.writeSignedLeb(-65);
  writer.writeUnsignedLeb(std::numeric_limits<uint64_t>::max());
  writer.writeStringList(std::vector<std::string>{"a", "", "b"});
  // Read back as a count, this promises 1048576 items with no bytes behind it; the reader must
  // then give 0 and set `failed`.
  writer.writeU64(1 << 20);
  ByteReader reader{writer.bytes};
  EXPECT_EQ(reader.readString(), "grüße");
  EXPECT_EQ(reader.readSignedLeb(), std::numeric_limits<int64_t>::min());
  EXPECT_EQ(reader.readSignedLeb(), -65);
  EXPECT_EQ(reader.readUnsignedLeb(), std::numeric_limits<uint64_t>::max());
  EXPECT_EQ(reader.readStringList(), (std::vector<std::string>{"a", "", "b"}));
  EXPECT_FALSE(reader.failed);
  EXPECT_EQ(reader.readCount(), 0U);
  EXPECT_TRUE(reader.failed);
  EXPECT_EQ(uint32_t(BigEndian<uint32_t>(0x01020304)), 0x01020304U);
  EXPECT_EQ(BigEndian<uint32_t>(0x01020304).bytes[0], 1);
}

TEST(Utf8, RefusesIllFormedBytes) {
  // In order: an overlong zero, a surrogate, a value above U+10FFFF, a sequence cut short and a
  // lone continuation byte.
  for (std::string_view text :
       {"\xc0\x80", "\xed\xa0\x80", "\xf4\x90\x80\x80", "\xe2\x82", "\x80"}) {
    EXPECT_FALSE(isUtf8(text));
    EXPECT_EQ(decodeCharacter(text, 0).length, 1);
  }
  std::string text;
  for (char32_t c : {U'a', U'é', U'€', U'\x1f600', char32_t(0xd800)}) appendCharacter(text, c);
  EXPECT_EQ(text, "aé€😀\xef\xbf\xbd");
  EXPECT_TRUE(isUtf8(text));
}

TEST(Arithmetic, WrapsWhereTheMachineWould) {
  constexpr int64_t smallest = std::numeric_limits<int64_t>::min();
  EXPECT_EQ(addWrapping(std::numeric_limits<int64_t>::max(), 1), smallest);
  EXPECT_EQ(multiplyWrapping(smallest, -1), smallest);
  // The true quotient, 2^63, does not fit and plain C++ division is undefined here; wrapped, it is
  // the smallest number again.
  EXPECT_EQ(divideWrapping(smallest, -1), smallest);
  EXPECT_EQ(remainderWrapping(smallest, -1), 0);
}

}  // namespace
}  // namespace rung
