/*
 * Checks that a stored unit survives the way to bytes and back, and that damaged bytes are refused
 * or still give usable numbers. Both tests start from one small example unit; the first also gives
 * it the extension of a web unit in its second round.
 */
#include "object/link_job.h"

#include <gtest/gtest.h>

namespace rung {
namespace {

// The parts agree with each other: three symbols in both lists, eight bytes of code, one function
// that covers them, and a call site whose return address is the end of the code.
CompiledUnit exampleUnit() {
  CompiledUnit unit;
  unit.symbols = {
      {.name = "start"},
      {.name = "write", .kind = LirSymbolKind::External, .external = 0},
      {.name = "words", .kind = LirSymbolKind::Global, .linkage = LirLinkage::Internal}};
  unit.externals = {{"libc.so.6", "write", true}};
  unit.fixedGlobalWords = 1;
  unit.fileNames = {"main.rg"};
  unit.libraries = {"libx.a"};
  unit.entrySymbol = 0;
  unit.module = newObjectModule(3);
  unit.module.code = {1, 2, 3, 4, 5, 6, 7, 8};
  unit.module.data = Bytes(16, 0xff);
  defineSymbol(unit.module, {0}, SectionKind::Code, 0);
  defineSymbol(unit.module, {2}, SectionKind::Data, 8);
  // The kind defaults to `PcRelative32`, whose four bytes from offset 4 just fit the code. The
  // addend is the smallest number there is, so its whole range has to survive.
  addRelocation(unit.module, {.offset = 4, .target = {1}, .addend = INT64_MIN});
  unit.module.functions = {{0, 8, "start", "main.start"}};
  unit.module.callSites = {{8, newLocation({3}, 12, 5, 2)}};
  return unit;
}

TEST(LinkJob, ReadsBackWhatWasStored) {
  for (bool isWeb : {false, true}) {
    CompiledUnit unit = exampleUnit();
    if (isWeb) {
      unit.extension.emplace();
      unit.extension->types = {"\x7f:"};
      unit.extension->functions = {{0, true}};
      unit.extension->externals = {{.type = 0, .namePair = 0, .glue = "() => 1"}};
      unit.extension->pairNames = {"Page"};
      unit.extension->pairTexts = {""};
      unit.extension->exportSymbols = {0};
      unit.extension->exportNames = {"run"};
    }
    Bytes bytes = serializeCompiledUnit(unit);
    // Moves the unit to offset 3, so that reading at 0 has to fail and the start offset is really
    // used.
    bytes.insert(bytes.begin(), 3, 0);
    LinkJob job;
    EXPECT_FALSE(addCompiledUnit(job, bytes, 0));
    EXPECT_EQ(job.errors.size(), 1u);
    ASSERT_TRUE(addCompiledUnit(job, bytes, 3));
    const CompiledUnit& read = job.units.back();
    EXPECT_EQ(read.symbols[1].name, "write");
    EXPECT_EQ(read.symbols[2].linkage, LirLinkage::Internal);
    EXPECT_TRUE(read.externals[0].weak);
    EXPECT_EQ(read.module.symbols, unit.module.symbols);
    EXPECT_EQ(read.module.relocations, unit.module.relocations);
    EXPECT_EQ(read.module.functions, unit.module.functions);
    EXPECT_EQ(read.module.callSites, unit.module.callSites);
    // Storing the read unit again also compares what the lines above leave out, such as libraries,
    // file names and the extension.
    EXPECT_EQ(serializeCompiledUnit(read), serializeCompiledUnit(unit));
  }
}

TEST(LinkJob, RefusesDamagedUnits) {
  const Bytes good = serializeCompiledUnit(exampleUnit());
  for (size_t size = 0; size < good.size(); size++) {
    EXPECT_FALSE(deserializeCompiledUnit(std::span(good).first(size), 0)) << size;
  }
  // Whatever a byte becomes, reading ends and what it accepts is sound.
  for (size_t at = 0; at < good.size(); at++) {
    // The masks flip the lowest bit, all but the highest, the highest alone, and all eight.
    for (int change : {1, 0x7f, 0x80, 0xff}) {
      Bytes bytes = good;
      bytes[at] ^= uint8_t(change);
      std::optional<CompiledUnit> unit = deserializeCompiledUnit(bytes, 0);
      if (!unit) continue;
      for (const ObjectRelocation& relocation : unit->module.relocations) {
        EXPECT_LT(size_t(relocation.target.index), unit->symbols.size());
      }
      for (const EmittedFunction& function : unit->module.functions) {
        EXPECT_GE(function.start, 0);
        EXPECT_LE(function.end, 8);
        EXPECT_GE(function.alignment, 1);
      }
    }
  }
}

}  // namespace
}  // namespace rung
