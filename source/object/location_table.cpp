/*
 * Encodes functions and call sites into one block of bytes in which all places count from the
 * start of the table. The call sites go into a stream of their own first, because the rows of the
 * blocks stand before it and need its places. Names come last: until then zeros hold their room,
 * and `buildLocationTable` overwrites them once it knows where each name stands.
 */
#include "object/location_table.h"

#include "lir/low_ir_module.h"
#include "support/map.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr size_t entriesPerBlock = 64;

// A zero in the stream that waits for the place of this function's name.
struct ScopeName {
  size_t place = 0;  // in the stream of entries
  Id<LirFunction> function{};
};

/// The call sites that have a position, in blocks that can be read on their own.
struct EntryStream {
  struct Block {
    int64_t offset = 0;  // of its first call site
    size_t place = 0;    // in the stream
  };
  ByteWriter writer;
  size_t count = 0;
  std::vector<Block> blocks;
  std::vector<ScopeName> names;
};

// Writes the inlined functions around a call, from the innermost outwards. The chain is walked
// twice, because its length has to stand before it.
void writeScopes(const LowIrModule& lir, EntryStream& stream, Id<LirLocationRecord> innermost) {
  int64_t count = 0;
  for (Id<LirLocationRecord> scope = innermost; scope; scope = lir.locationRecords[scope].parent) {
    count++;
  }
  stream.writer.writeUnsignedLeb(uint64_t(count));
  for (Id<LirLocationRecord> scope = innermost; scope; scope = lir.locationRecords[scope].parent) {
    const LirLocationRecord& record = lir.locationRecords[scope];
    stream.names.push_back({stream.writer.bytes.size(), record.function});
    stream.writer.writeU32(0);
    stream.writer.writeUnsignedLeb(uint64_t(lineOf(record.location)));
    stream.writer.writeUnsignedLeb(record.location.bits >> 53);
    stream.writer.writeUnsignedLeb(uint64_t(columnOf(record.location)));
  }
}

EntryStream writeEntries(const LowIrModule& lir, const std::vector<CallSite>& sites) {
  EntryStream stream;
  int64_t offset = 0;
  int64_t line = 0;
  uint64_t file = 0;
  for (const CallSite& site : sites) {
    // A site without a line is left out and not counted, so the header takes its number from
    // `stream.count` and not from the list of sites.
    if (lineOf(site.location) == 0) continue;
    if (stream.count++ % entriesPerBlock == 0) {
      stream.blocks.push_back({site.offset, stream.writer.bytes.size()});
      offset = site.offset;
      line = 0;
      file = 0;
    }
    int64_t difference = lineOf(site.location) - line;
    // Small differences of either sign become small numbers: 3 gives 6 and -3 gives 5. The next
    // step shifts this left by one to make room for the bit that announces a new file, so -3 in
    // the same file is written as 10.
    uint64_t zigzag = difference >= 0 ? uint64_t(difference) * 2 : uint64_t(-difference) * 2 - 1;
    uint64_t siteFile = site.location.bits >> 53;
    stream.writer.writeUnsignedLeb(uint64_t(site.offset - offset));
    stream.writer.writeUnsignedLeb(zigzag << 1 | (siteFile != file));
    if (siteFile != file) stream.writer.writeUnsignedLeb(siteFile);
    stream.writer.writeUnsignedLeb(uint64_t(columnOf(site.location)));
    writeScopes(lir, stream, site.scope);
    offset = site.offset;
    line = lineOf(site.location);
    file = siteFile;
  }
  return stream;
}

/// Appends the text with a zero byte and returns where it stands.
uint32_t appendName(Bytes& table, std::string_view name) {
  auto place = uint32_t(table.size());
  table.insert(table.end(), name.begin(), name.end());
  table.push_back(0);
  return place;
}

}  // namespace

Bytes buildLocationTable(const LowIrModule& lir, const ObjectModule& module) {
  ByteWriter table;
  table.writeU64(0);
  if (lir.compactCalls) {
    // Four zeros behind the eight bytes of the code's start: a table without functions, sites and
    // blocks.
    for (int i = 0; i < 4; i++) table.writeU32(0);
    return std::move(table.bytes);
  }
  EntryStream stream = writeEntries(lir, module.callSites);

  table.writeU32(uint32_t(module.functions.size()));
  table.writeU32(uint32_t(stream.count));
  table.writeU32(module.functions.empty() ? 0 : uint32_t(module.functions.back().end));
  table.writeU32(uint32_t(stream.blocks.size()));
  size_t functionRows = table.bytes.size();
  for (const EmittedFunction& function : module.functions) {
    table.writeU32(uint32_t(function.start));
    table.writeU32(0);
  }
  // The rows of the blocks are not written yet, but their size is known. With two functions and
  // one block the stream starts at 24 + 16 + 8 = 48.
  size_t streamStart = table.bytes.size() + stream.blocks.size() * 8;
  for (const EntryStream::Block& block : stream.blocks) {
    table.writeU32(uint32_t(block.offset));
    table.writeU32(uint32_t(streamStart + block.place));
  }
  table.writeRaw(stream.writer.bytes);

  Bytes& bytes = table.bytes;
  Map<Id<LirFunction>, uint32_t> scopeNames;
  for (const ScopeName& name : stream.names) {
    uint32_t& place = scopeNames[name.function];
    // The header stands at place 0, so 0 can mean that the name is not written yet. Each inlined
    // function's name is thus stored once, however many calls refer to it.
    if (place == 0) place = appendName(bytes, lir.functions[name.function].text);
    writeRecord(bytes, streamStart + name.place, place);
  }
  for (size_t i = 0; i < module.functions.size(); i++) {
    if (module.functions[i].text.empty()) continue;
    uint32_t place = appendName(bytes, module.functions[i].text);
    writeRecord(bytes, functionRows + i * 8 + 4, place);
  }
  // `bytes` is a reference, so without the move the whole table would be copied.
  return std::move(bytes);
}

std::string writeSymbolMap(const ObjectModule& module, int64_t codeOffset) {
  std::string text;
  for (const EmittedFunction& function : module.functions) {
    text += joinTexts(codeOffset + function.start, ' ', function.end - function.start, ' ',
                      function.linkName, '\n');
  }
  return text;
}

}  // namespace rung
