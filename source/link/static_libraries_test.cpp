/*
 * Checks which members get loaded from static libraries, and which errors come up, with toy
 * objects that are short texts instead of machine code. `newArchive` packs such texts into an
 * archive in memory. `link` writes archives to a folder, runs the loading loop over them and
 * returns one string, the loaded members and then the errors. The tests compare that string, so
 * the order of loading counts, too.
 */
#include "link/static_libraries.h"

#include <gtest/gtest.h>

#include "link/archive_writer.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/text.h"

namespace rung {
namespace {

using std::string_literals::operator""s;

/// Objects of these tests are texts like "+one -two": they define one and need two.
std::vector<std::string_view> wordsAfter(std::span<const uint8_t> member, char mark) {
  // The words are views of the member's bytes and live as long as these. In "+start -middle " the
  // mark '-' is at 7 and the next space at 14, which leaves 6 letters. Without a space `find`
  // gives `npos`, and `substr` cuts the huge length down to the rest of the text.
  std::vector<std::string_view> words;
  std::string_view text = textOf(member);
  for (size_t at = text.find(mark); at != std::string_view::npos; at = text.find(mark, at + 1)) {
    words.push_back(text.substr(at + 1, text.find(' ', at) - at - 1));
  }
  return words;
}

// A text that does not start with '+' is no object and has to be passed over, like "no object"
// below.
const ObjectFormat textFormat{
    .isObject = [](std::span<const uint8_t> member,
                   Architecture) { return member.size() > 0 && member[0] == '+'; },
    .definedNames = [](std::span<const uint8_t> member,
                       bool onlyValues) { return wordsAfter(member, onlyValues ? '=' : '+'); }};

struct Member {
  std::string name;
  std::string text;
};

std::string newArchive(const std::vector<Member>& members, bool hasIndex) {
  Bytes longNames;
  std::vector<std::string> names;
  for (const Member& member : members) {
    names.push_back(member.name + "/");
    // The name field of a header has 16 bytes, and the slash at the end counts, so 15 letters
    // still fit. A longer name goes into the member "//", and the field gets a slash and the place
    // in there: "/0" for the first one.
    if (names.back().size() <= 16) continue;
    names.back() = joinTexts('/', longNames.size());
    std::string entry = member.name + "/\n";
    longNames.insert(longNames.end(), entry.begin(), entry.end());
  }
  Bytes archive;
  std::vector<std::pair<std::string_view, uint32_t>> index;
  for (int round = 0; round < 2; round++) {  // the second one knows the places
    archive.assign(archiveMagic.begin(), archiveMagic.end());
    if (hasIndex) {
      Bytes bytes;
      appendRecord(bytes, BigEndian<uint32_t>(uint32_t(index.size())));
      for (auto& [name, place] : index) appendRecord(bytes, BigEndian<uint32_t>(place));
      for (auto& [name, place] : index) appendCString(bytes, name);
      appendArMember(archive, archiveIndexName, bytes);
    }
    if (!longNames.empty()) appendArMember(archive, "//", longNames);
    index.clear();
    for (size_t i = 0; i < members.size(); i++) {
      for (std::string_view name : wordsAfter(bytesOf(members[i].text), '+')) {
        index.emplace_back(name, uint32_t(archive.size()));
      }
      appendArMember(archive, names[i], bytesOf(members[i].text));
    }
  }
  return std::string(textOf(archive));
}

/// The names of the loaded members, then the errors; the folder is left out.
std::string link(const std::vector<std::string>& archives, const std::string& needed) {
  std::string directory = platform::createPrivateDirectory(platform::temporaryDirectory(), "rung-");
  LowIrModule lir;
  ObjectModule module;
  for (size_t i = 0; i < archives.size(); i++) {
    std::string path = joinTexts(directory, '/', i, ".a");
    // An empty text writes no file, but the program names its path all the same. That is how a
    // test asks for a missing library.
    if (!archives[i].empty()) {
      platform::writeWholeFile(path, archives[i], platform::WriteMode::Plain);
    }
    lir.libraries.push_back(Text(path));
  }
  Id<LirSymbol> symbol =
      lirAddSymbol(lir, Text(joinTexts(cNamePrefix, needed)), LirSymbolKind::Library, -1);
  // The program's only reference to the name.
  addRelocation(module, {.target = symbol});

  StaticLibraries libraries{textFormat, Architecture::X64};
  openStaticLibraries(libraries, lir, module);
  std::string result;
  // What a member defines and needs has to be entered before the next `takeMember`, which chooses
  // by what is still missing.
  while (Id<LibraryMember> member = takeMember(libraries)) {
    result += joinTexts(libraries.members[member].name, ' ');
    std::span<const uint8_t> bytes = libraries.members[member].bytes;
    for (std::string_view name : wordsAfter(bytes, '+')) {
      defineName(libraries, nameOf(libraries, name), {DefinitionStrength::Strong, member});
    }
    for (std::string_view name : wordsAfter(bytes, '-')) useName(libraries, name, member);
    for (std::string_view name : wordsAfter(bytes, '?')) useName(libraries, name, member, true);
  }
  for (const LibraryName& name : libraries.names) {
    // A name that is used only with '?' is not needed, so it may stay without a definition.
    bool isMissing = name.isNeeded && name.definition.strength == DefinitionStrength::None;
    if (isMissing) reportUndefined(libraries, name);
  }
  for (const std::string& error : libraries.errors) result += error + "; ";
  for (size_t at; (at = result.find(directory + '/')) != std::string::npos;) {
    result.erase(at, directory.size() + 1);
  }
  platform::deleteTree(directory);
  return result;
}

TEST(StaticLibraries, LoadsWhatIsNeededAndNoMore) {
  const std::vector<Member> first = {{"unused.o", "+unused "},
                                     {"start.o", "+start -middle ?extra "},
                                     {"a_name_of_more_than_16_bytes.o", "+end "},
                                     {"text", "no object"}};
  const std::vector<Member> second = {{"middle.o", "+middle +start -end "}, {"extra.o", "+extra "}};
  for (bool hasIndex : {true, false}) {
    SCOPED_TRACE(hasIndex);
    std::string one = newArchive(first, hasIndex);
    std::string two = newArchive(second, hasIndex);
    // `middle.o` needs `end` from the archive before its own, so the search is no single pass from
    // left to right. It also defines `start` a second time, which is no error here, and the '?'
    // before `extra` does not load `extra.o`.
    EXPECT_EQ(link({one, two}, "start"), "start.o middle.o a_name_of_more_than_16_bytes.o ");
    // Now `middle.o` is the first member that has `start`, so `start.o` stays out.
    EXPECT_EQ(link({two, one}, "start"), "middle.o a_name_of_more_than_16_bytes.o ");
    EXPECT_EQ(link({one}, "start"), "start.o undefined symbol middle, which 0.a(start.o) needs; ");
    EXPECT_EQ(link({one, two}, "lost"), "undefined symbol lost: it is not in 0.a, 1.a; ");
  }
}

// A header may say "#1/" and a length instead of a name; the name then comes first in the
// contents. "long name.o" has 11 bytes, and with 13 the two zeros behind it are dropped. A length
// beyond the contents, or one that is no number, is damage. Only the start is compared, since more
// errors may follow.
TEST(StaticLibraries, FindsNamesBeforeTheContents) {
  const struct {
    const char* length;
    std::string contents;
    std::string start;
  } cases[] = {{"#1/13", "long name.o\0\0+one "s, "long name.o "},
               {"#1/11", "long name.o+one ", "long name.o "},
               {"#1/99", "long name.o+one ", "0.a is damaged; "},
               {"#1/x", "long name.o+one ", "0.a is damaged; "}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.length);
    Bytes archive(archiveMagic.begin(), archiveMagic.end());
    appendArMember(archive, c.length, bytesOf(c.contents));
    EXPECT_TRUE(link({std::string(textOf(archive))}, "one").starts_with(c.start));
  }
}

TEST(StaticLibraries, SaysWhatIsWrongWithAFile) {
  std::string whole = newArchive({{"one.o", "+one "}, {"two.o", "+two "}}, true);
  EXPECT_TRUE(link({""}, "one").starts_with("0.a: there is no such library; "));
  EXPECT_TRUE(link({"!<text>\n"}, "one").starts_with("0.a is no static library; "));
  EXPECT_TRUE(
      link({"!<thin>\n"}, "one").starts_with("0.a only names its objects (a thin archive)"));
  // Cuts the archive at every length. It starts one byte behind the magic, because the magic alone
  // is an archive without members, and stops before the end, where at most a filling byte would be
  // missing.
  for (size_t length = archiveMagic.size() + 1; length + 1 < whole.size(); length++) {
    size_t second = whole.find("two.o/");  // behind a byte that fills up to an even place
    bool isWhole = length == whole.find("one.o/") || length == second || length + 1 == second;
    std::string result = link({whole.substr(0, length)}, "one");
    EXPECT_EQ(result.find("0.a is damaged; ") != std::string::npos, !isWhole) << length << result;
  }
  // An index that names no member is of no use, but the members have the same names.
  std::string moved = whole;
  // The index begins with four bytes for the count, then four for the place of `one`, highest byte
  // first. Byte 7 is the lowest of that place, which thus grows by one.
  moved[archiveMagic.size() + archiveHeaderSize + 7]++;
  EXPECT_EQ(link({moved}, "one"), "one.o ");
}

}  // namespace
}  // namespace rung
