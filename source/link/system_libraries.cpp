/*
 * Finds the shared library of the system that defines a C name, and the other names of a variable.
 * For Linux, if the C library can be opened, the answers come from the symbol tables of the
 * installed ELF files; otherwise they come from the fixed lists below. `SystemLibraries` keeps
 * each library that was asked for, found or not, so its files are sought once. What an address
 * means depends on which of the two ways gave it, so a definition has to go back to the same
 * `SystemLibraries`.
 */
#include "link/system_libraries.h"

#include <algorithm>
#include <array>
#include <span>

#include "link/elf_reader.h"
#include "support/text.h"

namespace rung {
namespace {

// The order matters: `guessDefinition` takes the first entry for the C library and the second for
// the mathematical one, here and in the Android list, and `findSystemDefinition` returns the first
// library that has the name.
constexpr std::string_view linuxLibraries[] = {"libc.so.6", "libm.so.6", "libgcc_s.so.1",
                                               "libstdc++.so.6"};
constexpr std::string_view androidLibraries[] = {"libc.so", "libm.so"};

// Those of the processor come first: the others may belong to another one.
constexpr KindTable<Architecture, std::array<std::string_view, 3>> ownDirectories({
    {Architecture::X64, {"/lib/x86_64-linux-gnu/", "/usr/lib/x86_64-linux-gnu/", "/lib64/"}},
    {Architecture::X86, {"/lib/i386-linux-gnu/", "/usr/i686-linux-gnu/lib/", "/lib32/"}},
    {Architecture::Arm64, {"/lib/aarch64-linux-gnu/", "/usr/aarch64-linux-gnu/lib/", "/lib64/"}},
    {Architecture::Wasm32, {}},
});
constexpr std::string_view sharedDirectories[] = {"/lib/", "/usr/lib/", "/usr/local/lib/"};

/// Functions of <math.h> and <fenv.h>. Those of the first row exist for `float` and `long double`,
/// too, with the letter f or l at the end.
constexpr std::string_view mathFunctions[] = {
    "acos",  "acosh",     "asin",   "asinh",   "atan",  "atan2",     "atanh",     "cbrt",
    "ceil",  "copysign",  "cos",    "cosh",    "erf",   "erfc",      "exp",       "exp10",
    "exp2",  "expm1",     "fabs",   "fdim",    "floor", "fma",       "fmax",      "fmin",
    "fmod",  "frexp",     "gamma",  "hypot",   "ilogb", "j0",        "j1",        "jn",
    "ldexp", "lgamma",    "llrint", "llround", "log",   "log10",     "log1p",     "log2",
    "logb",  "lrint",     "lround", "modf",    "nan",   "nearbyint", "nextafter", "nexttoward",
    "pow",   "remainder", "remquo", "rint",    "round", "scalb",     "scalbln",   "scalbn",
    "sin",   "sincos",    "sinh",   "sqrt",    "tan",   "tanh",      "tgamma",    "trunc",
    "y0",    "y1",        "yn",     "signbit"};
// These are compared as a whole. `lgamma_r` has its variants spelled out because their letter
// stands before "_r" and not at the end.
constexpr std::string_view floatEnvironmentFunctions[] = {
    "feclearexcept", "fegetenv", "fegetexceptflag", "fegetround", "feholdexcept",
    "feraiseexcept", "fesetenv", "fesetexceptflag", "fesetround", "fetestexcept",
    "feupdateenv",   "lgamma_r", "lgammaf_r",       "lgammal_r"};

/// Variables that the headers of C declare. Names of one variable have the same number.
struct KnownVariable {
  std::string_view name;
  // Serves as the address when no library can be read: `guessDefinition` returns it, and
  // `namesOfVariable` finds the other names by it. Two variables with one number would count as
  // the same.
  int64_t number = 0;
  int words = 1;  // 0: an `int`
};
constexpr KnownVariable knownVariables[] = {{"stdin", 1},
                                            {"stdout", 2},
                                            {"stderr", 3},
                                            {"environ", 4},
                                            {"__environ", 4},
                                            {"_environ", 4},
                                            {"optarg", 5},
                                            {"optind", 6, 0},
                                            {"opterr", 7, 0},
                                            {"optopt", 8, 0},
                                            {"timezone", 9},
                                            {"__timezone", 9},
                                            {"daylight", 10, 0},
                                            {"__daylight", 10, 0},
                                            {"tzname", 11, 2},
                                            {"__tzname", 11, 2},
                                            {"signgam", 12, 0},
                                            {"program_invocation_name", 13},
                                            {"__progname_full", 13},
                                            {"program_invocation_short_name", 14},
                                            {"__progname", 14},
                                            {"__stack_chk_guard", 15}};

// The value of such a symbol is a plain number and no place in the library.
constexpr uint16_t absoluteSection = 0xfff1;
constexpr uint32_t versionNumbersType = 0x6fffffff;
constexpr uint32_t versionNamesType = 0x6ffffffd;
// This bit marks a version that a name without a version does not get by default. The other 15
// bits are the version's number.
constexpr uint16_t hiddenVersion = 0x8000;

struct VersionDefinition {
  uint16_t format = 0, flags = 0, number = 0, count = 0;
  uint32_t hash = 0, names = 0, next = 0;  // places count from this record
};
// Records are read from the file as they are, so there must be no padding: four fields of 2 bytes
// and three of 4 make 20.
static_assert(sizeof(VersionDefinition) == 20);

// The result is indexed by version number, with empty texts for numbers that no record has. It is
// empty when the library has no versions.
std::vector<std::string_view> readVersionNames(const ElfInput& file) {
  std::vector<std::string_view> names;
  const ElfInputSection* section = file.find(versionNamesType);
  if (section == nullptr || section->link >= file.sections.size()) return names;
  std::string_view texts = textOf(file.sections[section->link].bytes);
  size_t place = 0;
  while (true) {
    auto version = readRecord<VersionDefinition>(section->bytes, place);
    // The first entry behind a version is its own name, and further ones would be the versions it
    // builds on. The entry begins with the place of the name in the string table.
    auto name = readRecord<uint32_t>(section->bytes, place + version.names);
    size_t number = version.number & ~hiddenVersion;
    // Numbers may have gaps or come in any order, so the table grows as needed.
    if (number >= names.size()) names.resize(number + 1);
    names[number] = cStringAt(texts, name);
    if (version.next == 0) return names;
    place += version.next;
  }
}

void readSymbols(SystemLibrary& library, const ElfInput& file) {
  const ElfInputSection* table = file.find(ElfSectionType::DynamicSymbols);
  if (table == nullptr || table->link >= file.sections.size()) return;
  std::string_view texts = textOf(file.sections[table->link].bytes);
  const ElfInputSection* numbers = file.find(versionNumbersType);
  std::vector<std::string_view> versions = readVersionNames(file);

  struct OlderSymbol {
    std::string_view name;
    int64_t address = 0;
  };
  std::vector<OlderSymbol> older;
  // Entry 0 of an ELF symbol table is always empty.
  for (int64_t i = 1; i < file.symbolCount(*table); i++) {
    ElfInputSymbol symbol = file.symbolAt(*table, i);
    // Left out are symbols that the library itself imports (section 0), absolute ones, local ones
    // (binding 0) and those of threads, whose value is an offset in the thread's block and no
    // address.
    if (symbol.section == 0 || symbol.section == absoluteSection || symbol.binding() == 0 ||
        symbol.type() == ElfSymbolType::ThreadLocal) {
      continue;
    }
    uint16_t version = numbers == nullptr ? 0 : readRecord<uint16_t>(numbers->bytes, size_t(i) * 2);
    std::string_view name = cStringAt(texts, symbol.name);
    // Older versions have to wait until the whole table is read, as the default one of the same
    // name may come later.
    if ((version & hiddenVersion) != 0) {
      older.push_back({name, symbol.value});
    } else {
      // The hidden bit is clear here, so `version` can index `versions` directly.
      library.symbols.add(name, {.address = symbol.value,
                                 .size = symbol.size,
                                 .isData = symbol.type() == ElfSymbolType::Variable,
                                 .versionNumber = version});
    }
  }
  // A name without a version means the oldest one that the library has.
  for (const OlderSymbol& row : older) {
    SystemSymbol* symbol = library.symbols.find(row.name);
    // With the same address both versions are the same thing, and the plain name will do. If only
    // older versions exist, `find` gives null and the name stays unknown.
    if (symbol != nullptr && symbol->address != row.address &&
        symbol->versionNumber < versions.size()) {
      // If `f` is hidden at 0x100 and the default at 0x200, an import without a version would get
      // the one at 0x100. The version's name makes sure that it is the one at 0x200, whose address
      // and size were entered.
      symbol->version = versions[symbol->versionNumber];
    }
  }
}

/// False when there is no library for the target.
bool openAt(const SystemLibraries& system, SystemLibrary& library, const std::string& path) {
  const ElfMachine& machine = elfMachines[system.target.architecture];
  platform::FileView file(path);
  ElfInput input;
  // `library` is still untouched here, so after a file of another kind or processor the caller can
  // go on with the next directory.
  if (!isElfFile(file.bytes(), ElfFileType::SharedLibrary, machine) ||
      !readElfSections(file.bytes(), machine.width, input)) {
    return false;
  }
  // `input` already points into the bytes of the file, so moving the view must leave them in
  // place. The library has to keep the file, which would otherwise be closed on return.
  library.file = std::move(file);
  readSymbols(library, input);
  return true;
}

bool isMathFunction(std::string_view name) {
  auto isKnown = [](std::string_view wanted) {
    return std::ranges::find(mathFunctions, wanted) != std::end(mathFunctions);
  };
  // The full name is tried as well, since some end in such a letter by themselves: `erf` and
  // `ceil` are in the list, while `sinf` is found as `sin`.
  bool hasLetter = name.ends_with('f') || name.ends_with('l');
  return isKnown(name) || (hasLetter && isKnown(name.substr(0, name.size() - 1))) ||
         std::ranges::find(floatEnvironmentFunctions, name) != std::end(floatEnvironmentFunctions);
}

// Never fails: a name that is in no list counts as something of the C library, so a misspelled one
// is not noticed here. For `optind` the result has address 6 and size 4; for `tzname`, with words
// of 8 bytes, address 11 and size 16.
SystemDefinition guessDefinition(const SystemLibraries& system, std::string_view name) {
  std::span<const std::string_view> libraries = linuxLibraries;
  if (system.target.platform == Platform::Android) libraries = androidLibraries;
  for (const KnownVariable& variable : knownVariables) {
    if (variable.name != name) continue;
    int64_t word = elfMachines[system.target.architecture].width.wordSize();
    return {libraries[0],
            {.address = variable.number,
             .size = variable.words == 0 ? 4 : variable.words * word,
             .isData = true}};
  }
  return {libraries[isMathFunction(name) ? 1 : 0], {}};
}

// The first call opens the C library, and later ones find the kept entry. So
// `findSystemDefinition` and `namesOfVariable` agree on whether addresses are real or numbers of
// `knownVariables`.
bool knowsLibraries(SystemLibraries& system) {
  return system.target.platform == Platform::Linux &&
         !openSystemLibrary(system, linuxLibraries[0]).file.bytes().empty();
}

}  // namespace

bool isCompilerLibrary(std::string_view name) {
  return std::ranges::find(linuxLibraries, name) != std::end(linuxLibraries) ||
         std::ranges::find(androidLibraries, name) != std::end(androidLibraries);
}

const SystemLibrary& openSystemLibrary(SystemLibraries& system, std::string_view name) {
  for (const SystemLibrary& library : system.libraries) {
    if (library.name == name) return library;
  }
  // The entry is added before any file is tried. If none fits, it stays with an empty file and no
  // symbols, which is also what every library gets for targets other than Linux.
  SystemLibrary& library = system.libraries[system.libraries.add({.name = std::string(name)})];
  if (system.target.platform != Platform::Linux) return library;
  if (name.starts_with('/')) {
    openAt(system, library, library.name);
    return library;
  }
  auto open = [&](std::string_view directory) {
    // Unused places in `ownDirectories` are empty. Without this check the bare name would be
    // looked up in the current directory.
    return !directory.empty() && openAt(system, library, joinTexts(directory, name));
  };
  // `any_of` stops at the first directory where opening succeeds, so a later one cannot replace
  // the library.
  if (!std::ranges::any_of(ownDirectories[system.target.architecture], open)) {
    std::ranges::any_of(sharedDirectories, open);
  }
  return library;
}

SystemDefinition findSystemDefinition(SystemLibraries& system, std::string_view name) {
  if (!knowsLibraries(system)) return guessDefinition(system, name);
  auto find = [&](std::string_view library) -> SystemDefinition {
    const SystemSymbol* symbol = openSystemLibrary(system, library).symbols.find(name);
    return symbol == nullptr ? SystemDefinition{} : SystemDefinition{library, *symbol};
  };
  for (std::string_view library : linuxLibraries) {
    // An empty library name means that nothing was found; callers get the same sign when the
    // loader does not have the name either.
    if (SystemDefinition found = find(library); !found.library.empty()) return found;
  }
  // On some processors the loader has what protects the stack.
  std::string_view loader = elfMachines[system.target.architecture].loader;
  // Only the file name is used, so "/lib/x.so" is sought as "x.so" in the usual directories.
  // Without a slash `rfind` gives `npos`, and adding 1 makes 0: the whole text.
  return find(loader.substr(loader.rfind('/') + 1));
}

// Names belong to one variable when they share its address; the given name is among them. For
// `environ` from the fixed list, the number 4 also gives `__environ` and `_environ`.
std::vector<std::string_view> namesOfVariable(SystemLibraries& system,
                                              const SystemDefinition& variable) {
  std::vector<std::string_view> names;
  int64_t address = variable.symbol.address;
  if (!knowsLibraries(system)) {
    for (const KnownVariable& known : knownVariables) {
      if (known.number == address) names.push_back(known.name);
    }
    return names;
  }
  for (const auto& [name, symbol] : openSystemLibrary(system, variable.library).symbols) {
    if (symbol.isData && symbol.address == address) names.push_back(name);
  }
  return names;
}

}  // namespace rung
