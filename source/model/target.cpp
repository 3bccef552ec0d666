/*
 * Translates between target words and kinds, finds the host's pair and answers what can be done
 * for a pair of platform and architecture. The answers are fixed by switches and comparisons over
 * the two kinds; `hostTargetPair` alone reads the environment. The word tables serve both
 * directions, so a word that is printed can be read back.
 */
#include "model/target.h"

#include "platform/platform.h"
#include "support/kind_table.h"
#include "support/product.h"

namespace rung {
namespace {

constexpr KindTable<Platform, std::string_view> platformWords({
    {Platform::Windows, "windows"},
    {Platform::Linux, "linux"},
    {Platform::MacOs, "macos"},
    {Platform::Android, "android"},
    {Platform::Web, "web"},
});
constexpr KindTable<Architecture, std::string_view> architectureWords({
    {Architecture::X64, "x64"},
    {Architecture::X86, "x86"},
    {Architecture::Arm64, "arm64"},
    {Architecture::Wasm32, "wasm32"},
});

// Tries the kinds in the order of their numbers and returns the first whose word is equal, with
// case and length counting. A word that is not in the table gives no value, which leaves the error
// to the caller.
template <typename Kind>
std::optional<Kind> kindOfWord(const KindTable<Kind, std::string_view>& words,
                               std::string_view word) {
  for (size_t i = 0; i < words.size; i++) {
    if (words[Kind(i)] == word) return Kind(i);
  }
  return std::nullopt;
}

}  // namespace

std::string_view platformWord(Platform platform) { return platformWords[platform]; }
std::string_view architectureWord(Architecture architecture) {
  return architectureWords[architecture];
}
std::optional<Platform> platformOfWord(std::string_view word) {
  return kindOfWord(platformWords, word);
}
std::optional<Architecture> architectureOfWord(std::string_view word) {
  return kindOfWord(architectureWords, word);
}

// "linux-arm64" gives "linux" and "arm64"; "linux" gives "linux" and an empty second part. Later
// dashes stay in the second part. Both views point into the text that was passed, which must
// outlive them, and neither word is checked here.
std::pair<std::string_view, std::string_view> splitTargetPair(std::string_view text) {
  size_t separator = text.find('-');
  if (separator == std::string_view::npos) return {text, {}};
  return {text.substr(0, separator), text.substr(separator + 1)};
}

Architecture defaultArchitecture(Platform platform) {
  switch (platform) {
    case Platform::Windows:
    case Platform::Linux: return Architecture::X64;
    case Platform::MacOs:
    case Platform::Android: return Architecture::Arm64;
    case Platform::Web: return Architecture::Wasm32;
  }
  failCheck("unknown platform");
}

// The environment variable goes before what the platform reports, and an empty value counts as
// unset. It replaces the architecture alone; the platform comes from `hostPlatform`.
TargetPair hostTargetPair() {
  std::string word =
      platform::environmentVariable(joinTexts(variablePrefix, "HOST_ARCHITECTURE")).value_or("");
  if (word.empty()) word = platform::hostArchitecture();
  // A word other than the two below, known or not, leaves X64 in place.
  Architecture architecture = Architecture::X64;
  if (word == "arm64") architecture = Architecture::Arm64;
  if (word == "x86") architecture = Architecture::X86;
  return {hostPlatform(), architecture};
}

Platform hostPlatform() { return Platform::Linux; }

std::string targetText(TargetPair pair) {
  return joinTexts(platformWord(pair.platform), "-", architectureWord(pair.architecture));
}

int targetPointerBits(const TargetRecord& target) {
  bool isNarrow =
      target.architecture == Architecture::X86 || target.architecture == Architecture::Wasm32;
  return isNarrow ? 32 : 64;
}

bool isSupportedTarget(TargetPair pair) {
  switch (pair.platform) {
    case Platform::Windows:
    case Platform::Linux: return pair.architecture != Architecture::Wasm32;
    case Platform::MacOs:
    case Platform::Android:
      return pair.architecture == Architecture::X64 || pair.architecture == Architecture::Arm64;
    case Platform::Web: return pair.architecture == Architecture::Wasm32;
  }
  failCheck("unknown platform");
}

// Arm64 has one convention for all platforms, while the others split on Windows. Wasm32 shares the
// case of X64, so the pair of Web and Wasm32 gets `X64SystemV`.
TargetAbi targetAbi(TargetPair pair) {
  bool isWindows = pair.platform == Platform::Windows;
  switch (pair.architecture) {
    case Architecture::Arm64: return TargetAbi::Arm64;
    case Architecture::X86: return isWindows ? TargetAbi::X86Windows : TargetAbi::X86SystemV;
    case Architecture::X64:
    case Architecture::Wasm32: return isWindows ? TargetAbi::X64Windows : TargetAbi::X64SystemV;
  }
  failCheck("unknown architecture");
}

// X86 gets false on the platforms that look at the architecture. Web answers without looking at
// it.
bool runsOnThreads(TargetPair pair) {
  switch (pair.platform) {
    case Platform::Web: return true;
    case Platform::Windows: return pair.architecture == Architecture::X64;
    case Platform::Linux:
    case Platform::MacOs:
    case Platform::Android:
      return pair.architecture == Architecture::X64 || pair.architecture == Architecture::Arm64;
  }
  failCheck("unknown platform");
}

bool canHaveNameTable(TargetPair pair) {
  return pair.platform != Platform::Android && pair.platform != Platform::Web;
}

bool guardsStack(TargetPair pair) { return pair.platform == Platform::Linux; }

bool gainsFromRotatedLoops(TargetPair pair) { return pair.architecture != Architecture::X86; }

bool hasJumpTables(TargetPair pair) {
  return pair.architecture == Architecture::X64 || pair.architecture == Architecture::Arm64;
}

std::string_view programSuffix(TargetPair pair) {
  return pair.platform == Platform::Windows ? ".exe" : "";
}

}  // namespace rung
