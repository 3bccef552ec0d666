/*
 * Checks the files that carry compiled entries from build to build, and the structural hash of
 * functions. `Project` plays a build by loading the cache, looking up a range of keys, storing the
 * missing ones and saving, so entries pass from one `build` to the next through its private
 * directory alone. The hash test builds small modules that differ in one respect and compares the
 * results.
 */
#include "cache/object_cache.h"

#include <gtest/gtest.h>

#include "cache/structural_hash.h"
#include "lir/low_ir_builder.h"
#include "model/compilation_context.h"
#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

Bytes contentsOf(uint64_t key) { return Bytes(100, uint8_t(key)); }

/// A project whose builds use some entries each.
struct Project {
  // Members are initialised from top to bottom: `context` needs `diagnostics`, and `state` needs
  // both `context` and `directory`.
  std::string directory = platform::createPrivateDirectory(platform::temporaryDirectory(), "rung-");
  DiagnosticStore diagnostics{};
  CompilationContext context{diagnostics};
  CacheState state = newCacheState(context, directory, true);
  int64_t budget = int64_t(64) << 20;

  ~Project() { platform::deleteTree(directory); }
  platform::Words files() const {
    return platform::listDirectory(state.baseDirectory + "/functions/x")
        .value_or(platform::Words());
  }
  /// How many of the keys from `first` to `last` were there.
  int64_t build(uint64_t first, uint64_t last) {
    ObjectCache cache = loadObjectCache(state, "x");
    cache.budget = budget;
    for (uint64_t key = first; key <= last; key++) {
      std::optional<Bytes> found = codeCacheLookup(cache.code, key, key + 1);
      if (!found) {
        codeCacheStore(cache.code, key, key + 1, contentsOf(key));
      } else {
        EXPECT_EQ(*found, contentsOf(key));
      }
    }
    saveObjectCache(state, cache);
    return cache.code.hits;
  }
};

}  // namespace

TEST(ObjectCache, KeepsWhatTheLastBuildsUsed) {
  Project project;
  ASSERT_NE(project.state.compilerKey, 0u);
  EXPECT_EQ(project.build(1, 10), 0);
  EXPECT_EQ(project.build(1, 10), 10);
  EXPECT_EQ(project.files().size(), 1u);  // nothing was new
  // Each round brings one new key, 11 to 25, and so adds a file: 1 + 15 = 16.
  for (uint64_t i = 0; i < 15; i++) EXPECT_EQ(project.build(11 + i, 11 + i), 0);
  EXPECT_EQ(project.files().size(), 16u);
  // Keys 1 to 25 are there and 26 to 30 are new. Saving those five puts one file in the place of
  // the 16.
  EXPECT_EQ(project.build(1, 30), 25);
  EXPECT_EQ(project.files().size(), 1u);

  // Room for two builds: the last but one is still there, the first is not.
  project.budget = 2 * 2 * 50 * 132;
  // Each round stores 50 entries of 132 bytes. With the 30 from before that makes 230 * 132 =
  // 30360 bytes against a budget of 26400, so something has to go.
  for (uint64_t version : {1000, 2000, 3000, 4000}) project.build(version, version + 49);
  EXPECT_GT(project.build(3000, 3049), 40);
  EXPECT_EQ(project.build(1, 10), 0);
}

TEST(ObjectCache, TakesNothingThatWasDamaged) {
  Project project;
  project.build(1, 10);
  std::string path = joinTexts(project.state.baseDirectory, "/functions/x/", project.files().at(0));
  std::string good = platform::readWholeFile(path).value_or("");
  // `place` is the byte whose lowest bit gets flipped, 0 for none, and `size` is how many bytes
  // stay. Place 12 + 3 * 132 + 50 = 458 lies in the fourth entry, so the other nine are still
  // found; place 5 lies before the first entry and costs all ten.
  const struct {
    const char* name;
    size_t place, size;
    int64_t found;
  } cases[] = {{"one entry", 12 + 3 * 132 + 50, good.size(), 9},
               {"cut off", 0, good.size() - 1, 9},
               {"another compiler", 5, good.size(), 0},
               {"hardly anything", 0, 11, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::string bad = good.substr(0, c.size);
    if (c.place > 0) bad[c.place] ^= 1;
    // The builds of the previous case left files with good entries, which would make up for what
    // this case damages.
    for (const std::string& file : project.files()) {
      platform::deleteFile(joinTexts(project.state.baseDirectory, "/functions/x/", file));
    }
    platform::writeWholeFile(path, bad, platform::WriteMode::Secret);
    EXPECT_EQ(project.build(1, 10), c.found);
    // The first build stored again what it missed, so the second finds everything.
    EXPECT_EQ(project.build(1, 10), 10);
  }
}

TEST(StructuralHash, ToldByStructureAndNames) {
  /// A function that calls another and reads data that looks like other data.
  struct Shape {
    const char* callee = "callee";
    int unrelatedNodes = 0;
    int64_t constant = 7;
    bool usesTwoPieces = false;
  };
  auto hashOf = [](const Shape& shape) {
    LowIrModule module;
    Id<LirFunction> other = lirNewFunction(module, Text("other"), {}, LirValueType::None, Text());
    lirSetFunction(module, other);
    // These constants belong to `other` and shift the numbers of the nodes made after them, which
    // must not show in the hash.
    for (int i = 0; i < shape.unrelatedNodes; i++) lirIntConst(module, LirValueType::Int64, i);
    Id<LirFunction> callee =
        lirNewFunction(module, Text(shape.callee), {}, LirValueType::None, Text());
    std::array<Id<LirSymbol>, 2> data;
    for (size_t i = 0; i < data.size(); i++) {
      Id<LirGlobal> global = lirNewGlobal(module, Text(joinTexts("data", i)), {1, 2}, 0, 8, false);
      data[i] = module.globals[global].symbol;
      lirSetSymbolFlag(module, data[i], LirLinkage::Internal);
      lirAddGlobalRelocation(module, global, 0, data[i]);  // leads back to itself
    }
    Id<LirFunction> function =
        lirNewFunction(module, Text("function"), {}, LirValueType::None, Text());
    lirSetFunction(module, function);
    Id<LirNode> value = lirIntConst(module, LirValueType::Int64, shape.constant);
    lirStore(module, LirValueType::Int64, value, lirGlobalAddress(module, data[0]));
    lirStore(module, LirValueType::Int64, value,
             lirGlobalAddress(module, data[shape.usesTwoPieces ? 1 : 0]));
    lirCallFunction(module, callee, {});
    lirReturn(module);
    StructuralHashContext context{module};
    StructuralHasher hasher;
    EXPECT_TRUE(hashFunctionStructure(context, hasher, function));
    return hasher;
  };
  StructuralHasher plain = hashOf({});
  EXPECT_EQ(hashOf({.unrelatedNodes = 5}), plain);
  EXPECT_NE(hashOf({.callee = "another"}), plain);
  EXPECT_NE(hashOf({.constant = 8}), plain);
  EXPECT_NE(hashOf({.usesTwoPieces = true}), plain);

  LowIrModule module;
  Id<LirFunction> first = lirNewFunction(module, Text("first"), {}, LirValueType::None, Text());
  lirSetFunction(module, first);
  Id<LirNode> foreign = lirIntConst(module, LirValueType::Int64, 1);
  Id<LirFunction> second = lirNewFunction(module, Text("second"), {}, LirValueType::None, Text());
  lirSetFunction(module, second);
  // The returned node belongs to `first`, so it has no place in `second` and hashing has to give
  // up.
  lirReturn(module, foreign);
  StructuralHashContext context{module};
  StructuralHasher hasher;
  EXPECT_FALSE(hashFunctionStructure(context, hasher, second));

  StructuralHasher words, bytes;
  // Nine bytes count as three words: the length 9, the first eight bytes with the first one
  // highest, and the byte 9 that is left over.
  for (int64_t value : {int64_t(9), int64_t(0x0102030405060708), int64_t(9)})
    mixValue(words, value);
  hashBytesInto(bytes, Bytes{1, 2, 3, 4, 5, 6, 7, 8, 9});
  EXPECT_EQ(words, bytes);
}

}  // namespace rung
