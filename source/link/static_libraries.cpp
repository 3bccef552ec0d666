/*
 * Reads static libraries and decides which of their members a program needs. openStaticLibraries
 * records the members of each archive and which member provides which name, then queues the names
 * that the program refers to. After that, takeMember hands out one member at a time; useName and
 * defineName record what a member refers to and defines, which can queue more names for the next
 * call. Problems do not stop the work but gather in the list of errors.
 */
#include "link/static_libraries.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "link/archive_writer.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view wideIndexName = "/SYM64/";
constexpr std::string_view longNamesName = "//";
constexpr std::string_view headerEnd = "`\n";
constexpr std::string_view nameInContents = "#1/";  // and its length
constexpr std::string_view thinMagic = "!<thin>\n";

struct ArchiveReader {
  StaticLibraries& libraries;
  Id<LibraryArchive> archive{};
  std::string_view text{};       // the whole file
  std::string_view longNames{};  // of members
  // Kept raw until all members are known, since its entries are places of member headers.
  std::string_view index{};
  int64_t indexWord = 0;  // the size of its numbers; 0: there is no index
  // Rows before this one belong to archives read earlier, whose header places count from the start
  // of other files.
  int32_t firstMember = 0;

  void report(std::string_view problem) const {
    libraries.errors.push_back(joinTexts(libraries.archives[archive].path, problem));
  }
};

std::string_view trimBlanks(std::string_view text) {
  // When there is nothing but blanks, npos + 1 wraps to 0 and the result is empty.
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

std::optional<size_t> readDecimal(std::string_view text) {
  text = trimBlanks(text);
  size_t number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The whole field must be a number: "12x" and an empty field both give nothing.
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

/// "name/", or "/12": the place of the name in the list of long ones.
std::string_view memberName(const ArchiveReader& reader, std::string_view field) {
  field = trimBlanks(field);
  if (field.starts_with('/') && field.size() > 1) {
    std::optional<size_t> place = readDecimal(field.substr(1));
    if (!place || *place >= reader.longNames.size()) return field;
    field = reader.longNames.substr(*place);
    // The length is given because a plain literal would end before its zero byte. With
    // "long_name.o/" and a newline at place 12, "/12" yields "long_name.o/", and the slash goes
    // below.
    field = field.substr(0, field.find_first_of(std::string_view("\n\0", 2)));
  }
  return field.ends_with('/') ? field.substr(0, field.size() - 1) : field;
}

/// False when the file is no whole archive.
bool readMembers(ArchiveReader& reader) {
  std::string_view text = reader.text;
  size_t position = archiveMagic.size();
  while (position < text.size()) {
    std::string_view header = text.substr(position, archiveHeaderSize);
    size_t start = position + archiveHeaderSize;
    std::optional<size_t> size =
        header.ends_with(headerEnd) ? readDecimal(header.substr(48, 10)) : std::nullopt;
    // The size is compared with what is left behind the header, as start + size could overflow.
    // The check of start comes first, or the subtraction would wrap.
    if (!size || start > text.size() || *size > text.size() - start) return false;
    std::string_view name = header.substr(0, 16);
    std::string_view contents = text.substr(start, *size);
    if (trimBlanks(name) == archiveIndexName || trimBlanks(name) == wideIndexName) {
      // Some archives have a second index in another form.
      if (reader.indexWord == 0) {
        reader.index = contents;
        reader.indexWord = trimBlanks(name) == wideIndexName ? 8 : 4;
      }
    } else if (trimBlanks(name) == longNamesName) {
      // Names are resolved while members are read, so this list has to stand before the members
      // that use it.
      reader.longNames = contents;
    } else {
      std::string_view shownName = memberName(reader, name);
      // With "#1/20" the first 20 bytes of the contents are the name, filled up with zeros. They
      // are cut off before the format looks at the object.
      if (name.starts_with(nameInContents)) {
        std::optional<size_t> length = readDecimal(name.substr(nameInContents.size()));
        if (!length || *length > contents.size()) return false;
        shownName = cStringAt(contents.substr(0, *length), 0);
        contents.remove_prefix(*length);
      }
      // Members are added in the order of the file, so their header places rise. The binary search
      // in readIndex relies on this.
      reader.libraries.members.add({.archive = reader.archive,
                                    .name = shownName,
                                    .bytes = bytesOf(contents),
                                    .header = int64_t(position),
                                    .isObject = reader.libraries.format.isObject(
                                        bytesOf(contents), reader.libraries.architecture)});
    }
    // Members start at even places: one of 5 bytes takes 6. If the last filler byte is absent, the
    // position passes the end and the loop stops all the same.
    position = start + *size + *size % 2;
  }
  return true;
}

void provideName(ArchiveReader& reader, std::string_view text, Id<LibraryMember> member) {
  Id<LibraryName> id = nameOf(reader.libraries, plainName(reader.libraries, text));
  LibraryName& name = reader.libraries.names[id];
  // The first provider stays, so an earlier library goes before a later one, and an earlier entry
  // before a later one of the same archive.
  if (!name.provider) name.provider = member;
}

/// False when the index does not fit the archive.
bool readIndex(ArchiveReader& reader) {
  // The index holds a count, as many places, and then as many names that end in zero, all numbers
  // with the high byte first.
  ByteReader places{bytesOf(reader.index)};
  auto readPlace = [&] {
    return reader.indexWord == 8 ? int64_t(uint64_t(places.read<BigEndian<uint64_t>>()))
                                 : int64_t(uint32_t(places.read<BigEndian<uint32_t>>()));
  };
  int64_t count = readPlace();
  // Dividing what remains avoids the overflow that count times the word size could bring.
  if (places.failed || count < 0 || count > int64_t(places.remaining()) / reader.indexWord) {
    return false;
  }
  // The count itself takes a word, too: with 2 entries of 4 bytes, the names start at byte 12.
  std::string_view names = reader.index.substr(size_t((count + 1) * reader.indexWord));
  const Table<LibraryMember>& members = reader.libraries.members;
  const LibraryMember* first = members.begin() + reader.firstMember;
  for (int64_t i = 0; i < count; i++) {
    int64_t place = readPlace();
    const LibraryMember* member = std::lower_bound(
        first, members.end(), place,
        [](const LibraryMember& row, int64_t wanted) { return row.header < wanted; });
    size_t length = names.find('\0');
    // The search gives the first header at or behind the place; one that is not exactly there
    // means that the index belongs to other contents.
    if (member == members.end() || member->header != place || length == std::string_view::npos) {
      return false;
    }
    // Entries for members that are no objects of this format and architecture are passed over, but
    // their names must still be consumed.
    if (member->isObject) provideName(reader, names.substr(0, length), members.idOf(*member));
    names.remove_prefix(length + 1);
  }
  return true;
}

/// Names a member that a compiler left for its own linker to finish, if there is one.
std::string missingCodeHint(const StaticLibraries& libraries) {
  for (Id<LibraryMember> id : libraries.members.ids()) {
    std::string_view bytes = textOf(libraries.members[id].bytes);
    // The first test finds LLVM bitcode, the second the mark that GCC leaves in objects without
    // machine code.
    if (bytes.starts_with("BC\xc0\xde") || bytes.find("__gnu_lto_slim") != std::string_view::npos) {
      return joinTexts("; ", memberText(libraries, id),
                       " holds no machine code: compile it without -flto");
    }
  }
  return {};
}

std::vector<std::string_view> namesIn(const StaticLibraries& libraries, Id<LibraryMember> member,
                                      bool onlyValues) {
  const LibraryMember& row = libraries.members[member];
  if (!row.isObject) return {};
  return libraries.format.definedNames(row.bytes, onlyValues);
}

/// The member that gives a common variable its value. The index of an archive does not tell.
Id<LibraryMember> memberWithValue(StaticLibraries& libraries, std::string_view variable) {
  // The first call reads all members, and later calls use the result. Archives opened after that
  // would not be searched.
  if (!std::exchange(libraries.hasReadValues, true)) {
    for (Id<LibraryMember> member : libraries.members.ids()) {
      for (std::string_view name : namesIn(libraries, member, true)) {
        libraries.memberOfValue.add(plainName(libraries, name), member);
      }
    }
  }
  return libraries.memberOfValue.valueOr(variable, {});
}

void readArchive(ArchiveReader& reader, Text path) {
  StaticLibraries& libraries = reader.libraries;
  platform::FileCode code{};
  // The archive gets its row even when the file cannot be read, because report takes the path from
  // there.
  reader.archive =
      libraries.archives.add({path.string(), platform::FileView(path.string(), &code)});
  reader.text = textOf(libraries.archives[reader.archive].file.bytes());
  reader.firstMember = libraries.members.size();
  if (code == platform::FileCode::NotFound) return reader.report(": there is no such library");
  if (code != platform::FileCode::Ok) return reader.report(": cannot read this library");
  if (reader.text.starts_with(thinMagic)) {
    return reader.report(
        " only names its objects (a thin archive); make it without the T of 'ar rcT'");
  }
  if (!reader.text.starts_with(archiveMagic)) return reader.report(" is no static library");
  if (!readMembers(reader)) return reader.report(" is damaged");
  bool hasObjects =
      std::any_of(libraries.members.begin() + reader.firstMember, libraries.members.end(),
                  [](const LibraryMember& member) { return member.isObject; });
  // An archive without any members passes; one whose members are all foreign is an error.
  if (!hasObjects && libraries.members.size() > reader.firstMember) {
    return reader.report(joinTexts(" has no objects for ", architectureWord(libraries.architecture),
                                   " and ", libraries.format.system, missingCodeHint(libraries)));
  }
  // Without an index, or with one that does not fit, the names come from the objects themselves.
  // Names that a broken index gave before it failed keep their providers.
  if (reader.indexWord != 0 && readIndex(reader)) return;
  for (Id<LibraryMember> member : libraries.members.idsFrom(reader.firstMember)) {
    for (std::string_view name : namesIn(libraries, member, false)) {
      provideName(reader, name, member);
    }
  }
}

void wantName(StaticLibraries& libraries, Id<LibraryName> id) {
  LibraryName& name = libraries.names[id];
  // The flag is tested before it is set, so a name enters the queue once, however many users it
  // has.
  if (!name.isNeeded) libraries.wanted.push_back(id);
  name.isUsed = name.isNeeded = true;
}

}  // namespace

void openStaticLibraries(StaticLibraries& libraries, const LowIrModule& lir,
                         const ObjectModule& module) {
  for (Text path : lir.libraries) {
    // A library that fails does not keep the next ones from being read, so one run reports the
    // problems of all.
    ArchiveReader reader{libraries};
    readArchive(reader, path);
  }
  for (const ObjectRelocation& relocation : module.relocations) {
    const LirSymbol& symbol = lir.symbols[relocation.target];
    if (symbol.kind != LirSymbolKind::Library) continue;
    // Archives know the name without the prefix that the program's symbol carries.
    Id<LibraryName> name = nameOf(libraries, symbol.name.view().substr(cNamePrefix.size()));
    libraries.names[name].programSymbol = relocation.target;
    wantName(libraries, name);
  }
}

// Returns the next member to link, or none when nothing is left to take. The caller has to record
// the names of a member before it asks again, because these decide what comes next. Names that
// lack a definition go before common variables: a member taken for them may bring the value of
// such a variable along.
Id<LibraryMember> takeMember(StaticLibraries& libraries) {
  auto take = [&](Id<LibraryMember> member) {
    // An empty id is refused, and so is a member handed out before, since many names can lead to
    // the same one.
    return member && !std::exchange(libraries.members[member].isTaken, true);
  };
  while (libraries.nextWanted < libraries.wanted.size()) {
    const LibraryName& name = libraries.names[libraries.wanted[libraries.nextWanted++]];
    bool isMissing = name.definition.strength == DefinitionStrength::None;
    // A name without a provider is passed over silently here; reportUndefined is there for the
    // message.
    if (isMissing && take(name.provider)) return name.provider;
  }
  while (!libraries.commons.empty()) {
    const LibraryName& name = libraries.names[libraries.commons.back()];
    libraries.commons.pop_back();
    // A stronger definition may have replaced the common one since it was listed.
    if (name.definition.strength != DefinitionStrength::Common) continue;
    Id<LibraryMember> member = memberWithValue(libraries, name.text);
    if (take(member)) return member;
  }
  return {};
}

std::string_view plainName(const StaticLibraries& libraries, std::string_view text) {
  std::string_view mark = libraries.format.versionMark;
  // Without a mark in the text, find gives npos and the whole text stays. If the mark were "@",
  // "open@V2" would become "open".
  return mark.empty() ? text : text.substr(0, text.find(mark));
}

Id<LibraryName> nameOf(StaticLibraries& libraries, std::string_view text) {
  // The lookup creates an empty id for a new text, and the reference lets the next line fill it
  // in.
  Id<LibraryName>& id = libraries.nameOfText[text];
  if (!id) id = libraries.names.add({.text = text});
  return id;
}

Id<LibraryName> useName(StaticLibraries& libraries, std::string_view text, Id<LibraryMember> user,
                        bool isWeak) {
  Id<LibraryName> id = nameOf(libraries, text);
  LibraryName& name = libraries.names[id];
  // Remembers the first user, but lets the first one that is not weak replace a weak one: after a
  // weak use by A and strong ones by B and C, B is named. This must run before the flags below
  // change.
  if (!name.isUsed || (!isWeak && !name.isNeeded)) name.neededBy = user;
  name.isUsed = true;
  // A weak use alone takes no member out of a library.
  if (!isWeak) wantName(libraries, id);
  return id;
}

// True when the definition becomes the one that counts. A stronger one replaces a weaker one;
// between equals the first stays, and no error is reported here.
bool defineName(StaticLibraries& libraries, Id<LibraryName> name,
                const LibraryDefinition& definition) {
  LibraryDefinition& known = libraries.names[name].definition;
  if (definition.strength == DefinitionStrength::Common &&
      known.strength == DefinitionStrength::Common) {
    // Common variables of one name share their memory, so just the growth is counted: 8 bytes and
    // then 12 add 4, and a smaller one adds nothing.
    takeRoom(libraries, definition.member, std::max<int64_t>(definition.size - known.size, 0), 0);
    known.size = std::max(known.size, definition.size);
    known.alignment = std::max(known.alignment, definition.alignment);
    return false;
  }
  if (definition.strength <= known.strength) return false;
  if (definition.strength == DefinitionStrength::Common) {
    // takeMember looks later for a member that gives the variable a value.
    libraries.commons.push_back(name);
    takeRoom(libraries, definition.member, definition.size, definition.alignment);
  }
  known = definition;
  return true;
}

void takeRoom(StaticLibraries& libraries, Id<LibraryMember> member, int64_t size,
              int64_t alignment) {
  constexpr int64_t room = 0x70000000;  // code reaches 2 GiB, and the program is there, too
  bool hadRoom = libraries.size <= room;
  // The full alignment stands for the padding, which is smaller: 10 bytes aligned to 8 count as
  // 18. The sum is thus an upper estimate.
  libraries.size += size + alignment;
  // Reports just the step across the limit, so later members do not repeat the error.
  if (hadRoom && libraries.size > room) {
    reportMember(libraries, member, " cannot be linked: the program would be too large");
  }
}

ObjectSymbol placeBytes(ObjectModule& module, SectionKind section, std::span<const uint8_t> bytes,
                        int64_t size, int64_t alignment) {
  raiseAlignment(module, section, alignment);
  // Such data has no bytes in the module, so the contents passed in are not looked at.
  if (section == SectionKind::ZeroInit) return {section, reserveAligned(module, size, alignment)};
  Bytes& all = sectionBytes(module, section);
  int64_t offset = padToAlignment(all, alignment);
  all.insert(all.end(), bytes.begin(), bytes.end());
  // Fills up with zeros: 3 bytes with a size of 8 get 5 more. A size below the number of bytes
  // would cut off their end.
  all.resize(size_t(offset + size));
  return {section, offset};
}

Id<LirSymbol> sectionStart(StaticLibraries& libraries, LowIrModule& lir, ObjectModule& module,
                           SectionKind section) {
  auto index = size_t(section);
  if (index >= libraries.sectionStarts.size()) libraries.sectionStarts.resize(index + 1);
  // The reference is taken after the resize, which may move the elements.
  Id<LirSymbol>& symbol = libraries.sectionStarts[index];
  if (!symbol) {
    // Row -1 says that no global of the program stands behind the symbol; it just marks offset 0
    // of the section.
    symbol = lirAddSymbol(lir, Text(joinTexts(sectionStartPrefix, int(index))),
                          LirSymbolKind::Global, -1);
    defineSymbol(module, symbol, section, 0);
  }
  return symbol;
}

std::string memberText(const StaticLibraries& libraries, Id<LibraryMember> member) {
  const LibraryMember& row = libraries.members[member];
  return joinTexts(libraries.archives[row.archive].path, '(', row.name, ')');
}

void reportMember(StaticLibraries& libraries, Id<LibraryMember> member, std::string_view text) {
  std::string error = joinTexts(memberText(libraries, member), text);
  // Compares with the last error alone, which is enough for a member that meets the same problem
  // many times in a row.
  if (libraries.errors.empty() || libraries.errors.back() != error) {
    libraries.errors.push_back(std::move(error));
  }
}

void reportUndefined(StaticLibraries& libraries, const LibraryName& name, std::string_view hint) {
  std::string user;
  // Names that the program itself refers to have no member here, so the message lists the
  // libraries that were searched instead.
  if (name.neededBy) {
    user = joinTexts(", which ", memberText(libraries, name.neededBy), " needs");
  } else {
    for (const LibraryArchive& archive : libraries.archives) {
      user += joinTexts(user.empty() ? ": it is not in " : ", ", archive.path);
    }
  }
  // Once is enough.
  std::string further = libraries.errors.empty() ? missingCodeHint(libraries) : "";
  libraries.errors.push_back(joinTexts("undefined symbol ", name.text, user, hint, further));
}

}  // namespace rung
