#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lir/low_ir_module.h"
#include "model/target.h"
#include "object/object_module.h"
#include "platform/platform.h"
#include "support/map.h"
#include "support/table.h"

namespace rung {

// Linking objects from static libraries into a program takes five steps. First everything is
// resolved, then it is copied:
//
//   1. read     the archives, which say what member defines which name
//   2. load     members until every name that has a member has its definition
//   3. place    the sections of the loaded members behind those of the program
//   4. define   each name: where its member went, an import from the system, or an error
//   5. relocate the fields of the members
//
// This file has the tables and the first two steps as far as they concern all systems. What reads
// objects of one format does the rest:
//
//   StaticLibraries libraries{format, architecture};
//   openStaticLibraries(libraries, lir, module);
//   while (Id<LibraryMember> member = takeMember(libraries)) load(member);
//
// Loading checks the bounds of all tables of the member, enters its definitions with `defineName`
// and its references with `useName`, and reports what cannot be linked with `reportMember`.
//
// Names of C stand in a table of their own, apart from the symbols of the program. The program
// refers to one by a symbol of the kind `Library`, named `cNamePrefix` and then the name. After
// step 4 that symbol gets its place with `defineSymbol`; step 5 can express every field by
// `sectionStart` and an addend.

struct LibraryArchive {
  std::string path;
  platform::FileView file;
};

struct LibraryMember {
  Id<LibraryArchive> archive{};
  std::string_view name;
  std::span<const uint8_t> bytes;
  int64_t header = 0;     // its place in the archive
  bool isObject = false;  // of the format and for the processor
  bool isTaken = false;
};

/// In the order in which a later definition replaces an earlier one.
enum class DefinitionStrength : uint8_t { None, Weak, Common, Strong };

struct LibraryDefinition {
  DefinitionStrength strength = DefinitionStrength::None;
  Id<LibraryMember> member{};
  int64_t symbol = -1;  // in the symbol table of the member
  int64_t size = 0;     // of common symbols, which have no section: the largest of all
  int64_t alignment = 1;
};

struct LibraryName {
  std::string_view text;          // as the objects spell it
  Id<LibraryMember> provider{};   // the first member that has it, as its archive says
  LibraryDefinition definition;   // of the loaded members
  Id<LibraryMember> neededBy{};   // the first one that refers to it; none: the program does
  bool isUsed = false;            // somebody refers to it,
  bool isNeeded = false;          // and not only if it exists
  Id<LirSymbol> programSymbol{};  // when the program itself refers to it
};

/// What the archives' reader asks about their members.
struct ObjectFormat {
  /// Whether the member concerns the linker. Others are passed over.
  bool (*isObject)(std::span<const uint8_t> member, Architecture architecture) = nullptr;
  /// The global names that an object defines, for archives without an index; if asked for, only
  /// those of variables with a value.
  std::vector<std::string_view> (*definedNames)(std::span<const uint8_t> member,
                                                bool onlyValues) = nullptr;
  std::string_view system;  // whose objects these are
  /// What follows the name of a definition that also counts without a version; empty: there are
  /// none.
  std::string_view versionMark{};
};

struct StaticLibraries {
  ObjectFormat format{};
  Architecture architecture{};
  Table<LibraryArchive> archives{};
  Table<LibraryMember> members{};
  Table<LibraryName> names{};
  Map<std::string_view, Id<LibraryName>> nameOfText{};
  std::vector<Id<LibraryName>> wanted{};  // needed names, in the order in which they came up
  size_t nextWanted = 0;
  std::vector<Id<LibraryName>> commons{};  // for which a member may have a value
  Map<std::string_view, Id<LibraryMember>> memberOfValue{};
  bool hasReadValues = false;  // there was such a variable
  int64_t size = 0;            // of all that is linked
  std::vector<Id<LirSymbol>> sectionStarts{};
  std::vector<std::string> errors{};
};

/// Reads the libraries that the program names, and enters the names that it refers to.
void openStaticLibraries(StaticLibraries& libraries, const LowIrModule& lir,
                         const ObjectModule& module);
/// The next member to load; none when no member can define what is still missing, or give a common
/// variable its value.
Id<LibraryMember> takeMember(StaticLibraries& libraries);

/// The name as others refer to it, without the version that they get by default.
std::string_view plainName(const StaticLibraries& libraries, std::string_view text);
/// The text has to live as long as the tables, like one in the bytes of a member.
Id<LibraryName> nameOf(StaticLibraries& libraries, std::string_view text);
/// A member refers to the name. When it can do without (`isWeak`), no other one is loaded for that.
Id<LibraryName> useName(StaticLibraries& libraries, std::string_view text, Id<LibraryMember> user,
                        bool isWeak = false);
/// Whether this definition counts from now on. Common ones share the largest size and alignment.
bool defineName(StaticLibraries& libraries, Id<LibraryName> name,
                const LibraryDefinition& definition);

/// Counts what a section of the member takes. Too much is an error.
void takeRoom(StaticLibraries& libraries, Id<LibraryMember> member, int64_t size,
              int64_t alignment);

inline bool isLinked(const ObjectSymbol& place) { return place.section != SectionKind::Undefined; }
/// Puts a section or a variable of a member behind what the program has. What is longer than its
/// bytes is filled with zeros.
ObjectSymbol placeBytes(ObjectModule& module, SectionKind section, std::span<const uint8_t> bytes,
                        int64_t size, int64_t alignment);

/// A symbol at the start of a section, made at its first use.
Id<LirSymbol> sectionStart(StaticLibraries& libraries, LowIrModule& lir, ObjectModule& module,
                           SectionKind section);

/// "libx.a(y.o)"
std::string memberText(const StaticLibraries& libraries, Id<LibraryMember> member);
/// An error about a member: its text follows the member's name. Given twice in a row, it counts
/// once.
void reportMember(StaticLibraries& libraries, Id<LibraryMember> member, std::string_view text);
/// For names that nobody defines. `hint` may say what the user can do.
void reportUndefined(StaticLibraries& libraries, const LibraryName& name,
                     std::string_view hint = "");

}  // namespace rung
