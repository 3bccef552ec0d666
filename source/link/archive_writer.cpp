/*
 * Builds static libraries in memory, either around a single object or with many members in the
 * layout of Windows. Both writers put an index of symbol names first, which holds the offsets of
 * the members' headers. These offsets are computed before the archive is put together, so the size
 * formulas must agree byte for byte with what the append functions write later.
 */
#include "link/archive_writer.h"

#include <algorithm>

#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view dateAndOwner = "0";
constexpr std::string_view fileMode = "100644";

// Members start at even offsets: 13 becomes 14, and 14 stays.
int64_t evenSize(int64_t size) { return size + size % 2; }

}  // namespace

void appendPaddedText(Bytes& bytes, std::string_view text, size_t width) {
  text = text.substr(0, width);
  bytes.insert(bytes.end(), text.begin(), text.end());
  bytes.insert(bytes.end(), width - text.size(), ' ');
}

// The widths 16, 12, 6, 6, 8 and 10 and the two closing characters add up to `archiveHeaderSize`,
// on which the offsets in the indexes rely.
void appendArMemberHeader(Bytes& bytes, std::string_view name, int64_t size) {
  appendPaddedText(bytes, name, 16);
  appendPaddedText(bytes, dateAndOwner, 12);
  appendPaddedText(bytes, dateAndOwner, 6);
  appendPaddedText(bytes, dateAndOwner, 6);
  appendPaddedText(bytes, fileMode, 8);
  appendPaddedText(bytes, std::to_string(size), 10);
  bytes.push_back('`');
  bytes.push_back('\n');
}

void appendArMember(Bytes& bytes, std::string_view name, std::span<const uint8_t> contents) {
  appendArMemberHeader(bytes, name, int64_t(contents.size()));
  bytes.insert(bytes.end(), contents.begin(), contents.end());
  // The size in the header leaves this filler out, while `evenSize` counts it in the offsets.
  if (contents.size() % 2 == 1) bytes.push_back('\n');
}

Bytes writeArchive(std::string_view memberName, std::span<const uint8_t> object,
                   std::span<const std::string> names) {
  // For the one name `main` the index takes 4 + 4 + 5 = 13 bytes, so the object's header lies at 8
  // + 60 + 14 = 82.
  int64_t indexSize = 4 + 4 * int64_t(names.size());
  for (const std::string& name : names) indexSize += int64_t(name.size()) + 1;
  int64_t member = int64_t(archiveMagic.size()) + archiveHeaderSize + evenSize(indexSize);
  Bytes index;
  appendRecord(index, BigEndian<uint32_t>(uint32_t(names.size())));
  for (size_t i = 0; i < names.size(); i++) {
    appendRecord(index, BigEndian<uint32_t>(uint32_t(member)));
  }
  for (const std::string& name : names) {
    index.insert(index.end(), name.begin(), name.end());
    index.push_back(0);
  }

  Bytes archive(archiveMagic.begin(), archiveMagic.end());
  appendArMember(archive, archiveIndexName, index);
  // A name that is cut keeps its end, without which some linkers refuse the file.
  appendArMember(archive, joinTexts(memberName.substr(0, 15), '/'), object);
  return archive;
}

Bytes writeCoffArchive(std::span<const ArchiveMember> members) {
  constexpr std::string_view nameEnd = "/";
  Bytes longNames;
  std::vector<std::string> headerNames;
  std::vector<std::pair<std::string_view, uint16_t>> sorted;  // with the member's number, from 1
  int64_t nameBytes = 0;
  for (const ArchiveMember& member : members) {
    // Up to 15 characters fit the field of 16 with the slash. A longer name goes to the table, and
    // the header gives its offset there, `/0` for the first.
    if (member.name.size() < 16) {
      headerNames.push_back(joinTexts(member.name, nameEnd));
    } else {
      headerNames.push_back(joinTexts(nameEnd, longNames.size()));
      appendCString(longNames, member.name);
    }
    for (const std::string& symbol : member.symbols) {
      sorted.emplace_back(symbol, uint16_t(headerNames.size()));
      nameBytes += int64_t(symbol.size()) + 1;
    }
  }
  int64_t memberCount = int64_t(members.size());
  int64_t symbolCount = int64_t(sorted.size());
  // With one member and its one symbol `f` this is 8 + 60 + 10 + 60 + 16 = 154.
  int64_t place = int64_t(archiveMagic.size()) + archiveHeaderSize +
                  evenSize(4 + 4 * symbolCount + nameBytes) + archiveHeaderSize +
                  evenSize(8 + 4 * memberCount + 2 * symbolCount + nameBytes);
  if (!longNames.empty()) place += archiveHeaderSize + evenSize(int64_t(longNames.size()));

  Bytes first;
  Bytes second;
  Bytes names;
  appendRecord(first, BigEndian<uint32_t>(uint32_t(symbolCount)));
  appendRecord(second, uint32_t(memberCount));
  // One pass fills both indexes: the first takes an offset for each symbol, the second one for
  // each member.
  for (const ArchiveMember& member : members) {
    appendRecord(second, uint32_t(place));
    for (const std::string& symbol : member.symbols) {
      appendRecord(first, BigEndian<uint32_t>(uint32_t(place)));
      appendCString(names, symbol);
    }
    place += archiveHeaderSize + evenSize(int64_t(member.contents.size()));
  }
  first.insert(first.end(), names.begin(), names.end());
  // Equal names go by the number of their member. The numbers refer to the offsets in the second
  // index, which stay in the order of members.
  std::ranges::sort(sorted);
  appendRecord(second, uint32_t(symbolCount));
  for (const auto& [name, number] : sorted) appendRecord(second, number);
  for (const auto& [name, number] : sorted) appendCString(second, name);

  Bytes archive(archiveMagic.begin(), archiveMagic.end());
  appendArMember(archive, archiveIndexName, first);
  appendArMember(archive, archiveIndexName, second);
  if (!longNames.empty()) appendArMember(archive, "//", longNames);
  for (size_t i = 0; i < members.size(); i++) {
    appendArMember(archive, headerNames[i], members[i].contents);
  }
  return archive;
}

}  // namespace rung
