/*
 * Tests the object module and the location table with values worked out by hand. The first tests
 * define symbols, reserve room and patch single instructions. The last one builds a table with
 * more than one block and looks positions up through `findPosition`, a small reader that follows
 * the format independently of the code that writes it.
 */
#include <gtest/gtest.h>

#include "lir/low_ir_builder.h"
#include "object/location_table.h"

namespace rung {

TEST(ObjectModule, DefinesAndPlaces) {
  ObjectModule module = newObjectModule(3);
  // Symbol 10 lies far behind the three that exist, so the list grows to 11 and the gap stays
  // undefined.
  defineSymbol(module, {10}, SectionKind::Data, 8);
  ASSERT_EQ(module.symbols.size(), 11u);
  EXPECT_EQ(module.symbols[9], ObjectSymbol{});
  EXPECT_EQ(module.symbols[10], (ObjectSymbol{SectionKind::Data, 8}));
  EXPECT_EQ(reserveAligned(module, 5, 1), 0);
  // Nothing is taken, yet the offset moves from 5 to 16 and the section grows with it.
  EXPECT_EQ(reserveAligned(module, 0, 16), 16);
  EXPECT_EQ(module.zeroInitSize, 16);
  Bytes bytes(5);
  EXPECT_EQ(padToAlignment(bytes, 1), 5);
  EXPECT_EQ(padToAlignment(bytes, 8), 8);
  EXPECT_EQ(padToAlignment(bytes, 8), 8);
}

TEST(ObjectModule, ReadsTheFirstValueOfASymbol) {
  ObjectModule module = newObjectModule(1);
  module.code = {1, 2, 3, 4, 5, 6, 7, 8};
  module.readOnlyData = Bytes(12, 0xff);
  module.data = {9, 0, 0, 0, 0, 0, 0, 0, 0};
  module.zeroInitSize = 8;
  // The first case fixes the byte order: the lowest byte comes first. In the twelve bytes of
  // read-only data, offset 4 leaves exactly eight, which read as -1; offset 5 leaves seven, and
  // the answer is 0.
  const struct {
    SectionKind section;
    int64_t offset, value;
  } cases[] = {
      {SectionKind::Code, 0, 0x0807060504030201},
      {SectionKind::ReadOnlyData, 4, -1},
      {SectionKind::ReadOnlyData, 5, 0},
      {SectionKind::Data, 0, 9},
      {SectionKind::ZeroInit, 0, 0},
      {SectionKind::Undefined, -1, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(int(c.section));
    defineSymbol(module, {0}, c.section, c.offset);
    EXPECT_EQ(readSymbolInitialU64(module, {0}), c.value);
  }
  // A number behind the last symbol gives 0 as well, without growing the list.
  EXPECT_EQ(readSymbolInitialU64(module, {1}), 0);
}

TEST(ObjectModule, PatchesArm64Instructions) {
  using Kind = RelocationKind;
  // Each expected word is the instruction with its field filled. For the first, the distance -4 is
  // -1 in instructions, so all 26 bits are set. For four pages, the split field has 0 in its two
  // low bits and 1 in the rest, which adds 0x20. The distance 3 of the last one fits the two low
  // bits alone and adds 0x60000000.
  const struct {
    Kind kind;
    uint32_t instruction;
    int64_t target, place;
    uint32_t patched;
  } cases[] = {
      {Kind::Arm64Branch26, 0x94000000, 0x1000, 0x1004, 0x97ffffff},     // bl .-4
      {Kind::Arm64Page21, 0x90000001, 0x5123, 0x1ffc, 0x90000021},       // adrp x1, +4 pages
      {Kind::Arm64Page21, 0x90000001, 0x1fff, 0x1000, 0x90000001},       // the same page
      {Kind::Arm64AddLow12, 0x91000000, 0x5123, 0, 0x91048c00},          // add x0, x0, #0x123
      {Kind::Arm64Load64Low12, 0xf9400000, 0x5128, 0, 0xf9409400},       // ldr x0, [x0, #0x128]
      {Kind::Arm64AccessLow12, 0x39400000, 0x5123, 0, 0x39448c00},       // ldrb w0, [x0, #0x123]
      {Kind::Arm64AccessLow12, 0x3dc00000, 0x5120, 0, 0x3dc04800},       // ldr q0, [x0, #0x120]
      {Kind::Arm64Immediate19, 0x54000000, 0x0ff8, 0x1000, 0x54ffffc0},  // b.eq .-8
      {Kind::Arm64Immediate14, 0x36000000, 0x1008, 0x1000, 0x36000040},  // tbz w0, #0, .+8
      {Kind::Arm64Adr21, 0x10000000, 0x1003, 0x1000, 0x70000000},        // adr x0, .+3
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(int(c.kind));
    Bytes bytes;
    appendRecord(bytes, c.instruction);
    EXPECT_TRUE(patchArm64Instruction(bytes, 0, c.kind, c.target, c.place));
    EXPECT_EQ(readU32(bytes, 0), c.patched) << std::hex << readU32(bytes, 0);
  }
  Bytes bytes(4);
  EXPECT_FALSE(patchArm64Instruction(bytes, 0, Kind::GotRelative32, 1, 1));
}

namespace {

struct Position {
  std::string function;  // with those that were inlined behind it
  int64_t file = 0, line = 0, column = 0;

  friend bool operator==(const Position&, const Position&) = default;
};

/// Reads the table like the library does.
Position findPosition(const Bytes& table, uint32_t offset) {
  auto word = [&table](size_t at) { return readRecord<uint32_t>(table, at); };
  auto name = [&table](size_t at) {
    // Building a string from the bare pointer stops at the zero byte behind the name.
    return at == 0 ? std::string("?") : std::string(textOf(table).substr(at).data());
  };
  uint32_t functions = word(8);
  uint32_t sites = word(12);
  uint32_t blocks = word(20);
  Position result;
  // The starts ascend, so the last function that starts at or before the offset is the one that
  // holds it.
  for (uint32_t i = 0; i < functions && word(24 + i * 8) <= offset; i++) {
    result.function = name(word(28 + i * 8));
  }
  size_t rows = 24 + functions * size_t(8);
  // Finds the last block that starts at or before the offset; only this one has to be decoded.
  uint32_t block = 0;
  while (block + 1 < blocks && word(rows + (block + 1) * 8) <= offset) block++;
  ByteReader reader{table, word(rows + block * 8 + 4)};
  // The first difference in a block is 0, so counting starts at the block's own offset.
  uint64_t at = word(rows + block * 8);
  for (uint32_t i = block * 64; i < std::min(sites, block * 64 + 64); i++) {
    at += reader.readUnsignedLeb();
    uint64_t change = reader.readUnsignedLeb();
    uint64_t zigzag = change >> 1;
    // Undoes the zigzag: an odd 5 becomes ~2 = -3, an even 6 becomes 3.
    result.line += int64_t(zigzag & 1 ? ~(zigzag >> 1) : zigzag >> 1);
    if (change & 1) result.file = int64_t(reader.readUnsignedLeb());
    result.column = int64_t(reader.readUnsignedLeb());
    std::string scopes;
    for (uint64_t count = reader.readUnsignedLeb(); count > 0; count--) {
      // Scopes are read for each site, wanted or not, because entries have no length by which to
      // skip them. Behind the name stand line, file and column.
      scopes += " < " + name(reader.readU32());
      for (int field = 0; field < 3; field++) reader.readUnsignedLeb();
    }
    if (at == offset) {
      result.function += scopes;
      return result;
    }
  }
  // Only an exact return address counts; an offset between two sites finds nothing.
  return {};
}

}  // namespace

TEST(LocationTable, FindsEveryCallSite) {
  LowIrModule lir;
  Id<LirFunction> small = lirNewFunction(lir, Text("small"), {}, LirValueType::None, Text("small"));
  Id<LirLocationRecord> outer = lirAddLocationRecord(lir, small, newLocation({1}, 7, 1, 1), {});
  Id<LirLocationRecord> inner = lirAddLocationRecord(lir, small, newLocation({1}, 8, 1, 1), outer);
  ObjectModule module;
  // The second function has no name in the source, so the table gives `?` for it, while the symbol
  // map still shows its link name.
  module.functions = {{0, 4000, "first", "app_first"}, {4000, 8000, "", "app_second"}};
  // Lines jump up and down so that differences have both signs, and the file changes every 50
  // sites.
  for (int i = 0; i < 200; i++) {
    Id<SourceFile> file{i / 50};
    module.callSites.push_back({.offset = 8 + i * 40,
                                .location = newLocation(file, i % 2 ? 1000 - i : i + 1, i + 5, 1),
                                .scope = i == 130 ? inner : Id<LirLocationRecord>{}});
  }
  // This site loses its line and drops out, which leaves 199 in four blocks. The second block now
  // begins with site 65, whose lookup below checks that line and file start afresh there.
  module.callSites[3].location = {};
  Bytes table = buildLocationTable(lir, module);
  EXPECT_EQ(findPosition(table, 8), (Position{"first", 0, 1, 5}));
  EXPECT_EQ(findPosition(table, 8 + 3 * 40), Position{});
  EXPECT_EQ(findPosition(table, 8 + 65 * 40), (Position{"first", 1, 935, 70}));
  // Both scopes are `small`, the inner before the outer, and share one stored name.
  EXPECT_EQ(findPosition(table, 8 + 130 * 40), (Position{"? < small < small", 2, 131, 135}));
  EXPECT_EQ(findPosition(table, 8 + 199 * 40), (Position{"?", 3, 801, 204}));
  lir.compactCalls = true;
  // Eight bytes for the start of the code and four empty counts make 24.
  EXPECT_EQ(buildLocationTable(lir, module), Bytes(24));
  EXPECT_EQ(writeSymbolMap(module, 4096), "4096 4000 app_first\n8096 4000 app_second\n");
}

}  // namespace rung
