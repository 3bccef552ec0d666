/*
 * Turns the words of a command line into Options and refuses combinations that cannot work. Tables
 * tie option words to members of Options, and parsing, the test against the usage text and the
 * cache key all go through their rows. parseOptions walks the words once, stores what it meets and
 * stops at the first error; what depends on several options is tested after the last word. The
 * mode must be set before the input file is reached, because a run hands words behind that file to
 * the program.
 */
#include "driver/options.h"

#include <algorithm>
#include <charconv>

#include "model/target.h"
#include "support/product.h"
#include "support/text.h"
#include "vm/program_image.h"

namespace rung {

// Must stay constexpr, since the static_assert below searches it at compile time.
constexpr std::string_view usageText =
    R"(usage: rung [command] [options] FILE.rg [arguments]
       rung help targets

commands
  run      build and run (the default)
  build    build and write the output
  check    report errors and warnings
  query    list the declarations of a package
  ir, lir  print the mid-level or low-level IR

options
  -o PATH               output file; with --library a directory
  --target PLATFORM[-ARCHITECTURE]
  -D NAME[=VALUE]       define for compile-time expressions
  --optimize            optimised build
  --library             build a library and its C header
  --vm                  use the virtual machine
  --package NAME        package that query describes
  --port N              port of the web server
  --signing-key PATH    key for Android packages
  --symbol-map PATH     write the symbol map
  --debug-names, -g     keep function names
  --verbose, -v         show the command or the requests
  --times               show phase times
  --no-unit-cache       compile the program as a whole
  --skip-optimizer      with --optimize: leave out the optimiser
  --                    behind FILE.rg: all that follows goes to the program
)";

const std::string_view targetsHelpText =
    R"(targets (--target PLATFORM[-ARCHITECTURE]; the first architecture is the default)
  windows  x64, x86, arm64 (-o gives the whole name: write its .exe, too)
  linux    x64, x86, arm64
  macos    arm64, x64 (-o NAME.app or NAME.app.zip makes an application)
  android  arm64, x64 (without an architecture a package holds both)
  web      wasm32
  all      with check: all five platforms in turn

settings of Android packages (-D NAME=VALUE)
  app.id            com.example. and the name of the main file
  app.label         name of the main file
  app.version_code  1
  app.version_name  1.0
  app.target_sdk    35

environment variables
  RUNG_CACHE=off              read and write no cache files
  RUNG_UNIT_FILES=off         do not read cached units
  RUNG_EXTRA_PASS=off         no extra pass for parallel code
  RUNG_REACHABILITY=off       leave out a pass of the optimised build
  RUNG_OPTIMIZE_IR=off        the same; RUNG_FIELD_UPDATES is left out with it
  RUNG_FIELD_UPDATES=off      the same
  RUNG_LIBRARY_SOURCE         directory in place of the built-in library
  RUNG_UNIT_COPIES            directory that also receives every compiled unit
  RUNG_HOST_ARCHITECTURE      architecture of this machine: x64, x86 or arm64
  RUNG_WINDOWS_SYSTEM         system DLLs for programs that link COFF libraries
  TMPDIR, TMP                 directory for temporary files)";

namespace {

struct CommandWord {
  std::string_view word;
  BuildMode mode;
};
// The forms with dashes are there for applyFlag, which looks up only words that begin with "--".
constexpr CommandWord commandWords[] = {
    {"run", BuildMode::BuildAndRun}, {"build", BuildMode::BuildToFile},
    {"ir", BuildMode::PrintMidIr},   {"--ir", BuildMode::PrintMidIr},
    {"lir", BuildMode::PrintLowIr},  {"--lir", BuildMode::PrintLowIr},
    {"check", BuildMode::CheckOnly}, {"query", BuildMode::QueryModule},
};

constexpr std::string_view defineWord = "-D";
constexpr std::string_view portWord = "--port";
constexpr std::string_view argumentSeparator = "--";

/// Options whose value is the next word. Those that also count behind the input of a run stay
/// options there; the others begin the program's arguments.
struct ValueOption {
  std::string_view word;
  std::string Options::*field;  // none: the word has a rule of its own
  bool countsBehindInput;
  /// A build with another value is another build to the cache.
  bool changesProgram = true;
};
// The rows without a field are told apart in applyValue, which takes whatever is not -D for the
// port. Another such word needs a branch of its own there, and one in optionsKey if it changes the
// program.
constexpr ValueOption valueOptions[] = {
    {"-o", &Options::outputPath, false},
    {"--target", &Options::targetText, true, false},  // keys have the pair of the build
    {defineWord, nullptr, true},
    {"--symbol-map", &Options::symbolMapPath, true},
    {"--package", &Options::queryName, false},
    {portWord, nullptr, true, false},
    {"--signing-key", &Options::signingKeyPath, true},
};

struct FlagOption {
  std::string_view word;
  bool Options::*field;
  bool changesProgram = true;  // as above
};
// Two words may share a field, as -g and --debug-names do. A flag can only be switched on, so
// repeating it changes nothing.
constexpr FlagOption flagOptions[] = {
    {"--library", &Options::buildLibrary}, {"--debug-names", &Options::debugNames},
    {"-g", &Options::debugNames},          {"--verbose", &Options::verbose, false},
    {"-v", &Options::verbose, false},      {"--skip-optimizer", &Options::skipOptimizer},
    {"--optimize", &Options::optimize},    {"--vm", &Options::useVirtualMachine},
    {"--times", &Options::reportTimes},    {"--no-unit-cache", &Options::noUnitCache},
};

constexpr bool isExplained(const auto& option) {
  return usageText.find(option.word) != std::string_view::npos;
}
// A new row whose word the usage text lacks stops the compilation here.
static_assert(std::ranges::all_of(valueOptions, isExplained<ValueOption>) &&
                  std::ranges::all_of(flagOptions, isExplained<FlagOption>),
              "an option is missing in the usage text");

// Compares whole words: "--port=80" finds nothing and ends as an unknown option, since the value
// has to be a word of its own.
const ValueOption* findValueOption(std::string_view word) {
  for (const ValueOption& option : valueOptions) {
    if (option.word == word) return &option;
  }
  return nullptr;
}

const FlagOption* findFlagOption(std::string_view word) {
  for (const FlagOption& option : flagOptions) {
    if (option.word == word) return &option;
  }
  return nullptr;
}

// True for "-DNAME=1" in one word. A bare "-D" is no longer than the prefix, so it takes the next
// word as its value.
bool isAttachedDefine(std::string_view word) {
  return word.size() > defineWord.size() && word.starts_with(defineWord);
}

/// Whether the word is an option even behind the input of a run.
bool isKnownFlag(std::string_view word) {
  // The listings are not asked for here. With run as the mode, "--ir a.rg" prints the IR, but
  // "a.rg --ir" hands "--ir" to the program.
  const ValueOption* value = findValueOption(word);
  return (value != nullptr && value->countsBehindInput) || isAttachedDefine(word) ||
         findFlagOption(word) != nullptr;
}

// False when the word is no flag, which leaves it to the caller. The test for "--" keeps a bare
// "check" or "build" from changing the mode in the middle of a line; such a word is taken for the
// input instead.
bool applyFlag(Options& options, std::string_view word) {
  if (const FlagOption* flag = findFlagOption(word)) {
    options.*flag->field = true;
    return true;
  }
  // The listings are options as well as commands.
  return word.starts_with("--") && parseCommandWord(options, word);
}

// Stores the value of one option and returns an error text if it is unfit. Only the port is tested
// here; paths and targets are kept as given.
std::optional<std::string> applyValue(Options& options, const ValueOption& option,
                                      const std::string& value) {
  if (option.field != nullptr) {
    options.*option.field = value;
  } else if (option.word == defineWord) {
    options.defines.push_back(value);
  } else {
    // from_chars stops at the first character that is no digit, so "80x" gives no error code but
    // leaves `last` before the end. An empty value and a number too large for the field come back
    // as an error code.
    const char* end = value.data() + value.size();
    auto [last, error] = std::from_chars(value.data(), end, options.port);
    if (error != std::errc() || last != end || options.port < 1 || options.port > 65535) {
      return "the port must be a number from 1 to 65535";
    }
  }
  return std::nullopt;
}

std::string platformList() {
  std::string list;
  // Counts through the enumeration, so its values must run from 0 to Last without a gap.
  for (int i = 0; i <= int(Platform::Last); i++) {
    list += joinTexts(i == 0 ? "" : ", ", platformWord(Platform(i)));
  }
  return list;
}

std::string architectureList() {
  std::string list;
  for (int i = 0; i <= int(Architecture::Last); i++) {
    list += joinTexts(i == 0 ? "" : ", ", architectureWord(Architecture(i)));
  }
  return list;
}

// Finds the pair that the build would have and the first reason against it. The words are tested
// in all modes, but whether the pair can be built matters only to run and build.
std::optional<std::string> validateTarget(const Options& options) {
  const std::string& text = options.targetText;
  // Has to come before the split, because 'all' is no platform and would be refused as an unknown
  // one.
  if (text == allTargetsWord) {
    if (options.mode == BuildMode::CheckOnly) return std::nullopt;
    return "the target 'all' works only with check";
  }
  auto [platformText, architectureText] = splitTargetPair(text);
  // Without --target the pair of this machine goes through the same tests below, so a library is
  // refused on a macOS host even when no target is named.
  TargetPair pair = hostTargetPair();
  if (!text.empty()) {
    std::optional<Platform> platform = platformOfWord(platformText);
    if (!platform) {
      return joinTexts("unknown platform '", platformText, "'; known: ", platformList());
    }
    std::optional<Architecture> architecture = architectureOfWord(architectureText);
    // Only an architecture that was given and is unknown is an error. A missing one is filled in
    // below: "linux" becomes the pair of Linux and its default architecture.
    if (!architecture && !architectureText.empty()) {
      return joinTexts("unknown architecture '", architectureText,
                       "'; known: ", architectureList());
    }
    pair = {*platform, architecture.value_or(defaultArchitecture(*platform))};
  }
  bool isRun = options.mode == BuildMode::BuildAndRun;
  // Check, query and the listings end here, so any two known words will do for them.
  if (!isRun && options.mode != BuildMode::BuildToFile) return std::nullopt;
  if (!isSupportedTarget(pair)) {
    return joinTexts("unsupported target ", targetText(pair), " (given: '", text, "')");
  }
  std::string_view platform = platformWord(pair.platform);
  if (options.buildLibrary && pair.platform != Platform::Windows &&
      pair.platform != Platform::Linux) {
    return joinTexts("a library cannot be built for ", platform);
  }
  if (isRun && pair.platform == Platform::Android) {
    return "an Android package cannot be run here; use build";
  }
  // Only the platforms are compared, so another architecture of the host's own platform passes.
  // Web programs may run on every host.
  if (isRun && pair.platform != hostPlatform() && pair.platform != Platform::Web) {
    return joinTexts("a ", platform, " program cannot be run on this machine: ", text);
  }
  return std::nullopt;
}

// Tests the finished options from the input outwards and returns the first error. The order
// decides which message appears when several things are wrong.
std::optional<std::string> validateOptions(const Options& options) {
  const std::string& input = options.inputPath;
  bool isRun = options.mode == BuildMode::BuildAndRun;
  if (input.empty()) return "no input file";
  bool writesOutput = options.mode == BuildMode::BuildToFile ||
                      options.mode == BuildMode::PrintMidIr ||
                      options.mode == BuildMode::PrintLowIr;
  // In a run this concerns only an -o in front of the input; behind it the word already belongs to
  // the program.
  if (!options.outputPath.empty() && !writesOutput) return "-o works only with build, ir and lir";
  // An image is already built, so it is accepted here without the tests for sources and targets
  // that follow.
  if (input.ends_with(imageSuffix)) {
    if (isRun && !options.useVirtualMachine && options.targetText.empty()) return std::nullopt;
    return joinTexts(input, ": a program image can only be run, without --vm and without a target");
  }
  if (!input.ends_with(sourceSuffix)) return joinTexts(input, " is not a source file (.rg)");
  if (options.buildLibrary && isRun) return "a library cannot be run";
  if (options.useVirtualMachine) {
    if (options.buildLibrary) return "--vm cannot build a library";
    if (!isRun && options.mode != BuildMode::BuildToFile) {
      return "--vm works only with run and build";
    }
    if (isRun && !options.targetText.empty()) return "--vm takes no target when running";
    // Every image carries the same pair, so another one would be ignored.
    auto [platform, architecture] = splitTargetPair(options.targetText);
    // The platform alone is enough; an architecture, when given, must be that of the virtual
    // machine, too.
    bool isImageTarget = platform == platformWord(virtualMachineTarget.platform) &&
                         (architecture.empty() ||
                          architecture == architectureWord(virtualMachineTarget.architecture));
    if (!options.targetText.empty() && !isImageTarget) {
      return joinTexts("--vm builds only for ", targetText(virtualMachineTarget));
    }
  }
  return validateTarget(options);
}

}  // namespace

// Leaves the mode as it was when the word is not in the table.
bool parseCommandWord(Options& options, std::string_view word) {
  for (const CommandWord& command : commandWords) {
    if (command.word == word) {
      options.mode = command.mode;
      return true;
    }
  }
  return false;
}

std::optional<std::string> parseOptions(Options& options, const std::vector<std::string>& words,
                                        size_t start) {
  for (size_t i = start; i < words.size(); i++) {
    const std::string& word = words[i];
    // The first word behind the input that is no known option ends the parsing, and later options
    // go along with it. In "a.rg --vm x --times" the virtual machine is switched on, while the
    // program gets "x" and "--times".
    if (!options.inputPath.empty() && options.mode == BuildMode::BuildAndRun &&
        !isKnownFlag(word)) {
      // The separator itself is dropped, so "a.rg -- --vm" passes on just "--vm". When it is the
      // last word, the range below is empty.
      if (word == argumentSeparator) i++;
      options.programArguments.assign(words.begin() + std::ptrdiff_t(i), words.end());
      break;
    }
    if (const ValueOption* option = findValueOption(word)) {
      // The next word is the value whatever it looks like: "-o --vm" names a file "--vm".
      if (++i == words.size()) return joinTexts(word, " needs a value");
      if (std::optional<std::string> error = applyValue(options, *option, words[i])) return error;
    } else if (isAttachedDefine(word)) {
      options.defines.push_back(word.substr(defineWord.size()));
    } else if (applyFlag(options, word)) {
      // A single "-" is no option and goes on to be taken for the input.
      continue;
    } else if (word.starts_with('-') && word.size() > 1) {
      return joinTexts("unknown option '", word, "'");
    } else if (!options.inputPath.empty()) {
      return joinTexts("unexpected argument '", word, "'");
    } else {
      options.inputPath = word;
    }
  }
  return validateOptions(options);
}

// Flags come first, one digit for each row in the order of the table, then the values, then the
// defines. Equal keys have to mean equal options, so a new option belongs in a table with the
// right changesProgram.
std::string optionsKey(const Options& options) {
  std::string key;
  for (const FlagOption& option : flagOptions) {
    if (option.changesProgram) key += options.*option.field ? '1' : '0';
  }
  for (const ValueOption& option : valueOptions) {
    if (option.changesProgram && option.field != nullptr) {
      // The zero character ends each text, so that "ab" and "c" do not give the same key as "a"
      // and "bc". An empty value still leaves its mark and keeps the later ones in place.
      key += joinTexts(options.*option.field, '\0');
    }
  }
  // Sorts a copy, so "-D A=1 -D B=2" and the reverse order share one key while the options keep
  // the order given.
  std::vector<std::string> defines = options.defines;
  std::ranges::sort(defines);
  for (const std::string& define : defines) key += joinTexts(define, '\0');
  return key;
}

}  // namespace rung
