#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "support/map.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

/// What a build produces and for which system. In the order in which lists show them.
enum class Platform : uint8_t { Windows, Linux, MacOs, Android, Web, Last = Web };
enum class Architecture : uint8_t { X64, X86, Arm64, Wasm32, Last = Wasm32 };

constexpr std::string_view allTargetsWord = "all";

std::string_view platformWord(Platform platform);
std::string_view architectureWord(Architecture architecture);
std::optional<Platform> platformOfWord(std::string_view word);
std::optional<Architecture> architectureOfWord(std::string_view word);

/// Defines that describe an Android package. No source file needs to read them.
constexpr std::string_view androidSettingNames[] = {"app.id", "app.label", "app.version_code",
                                                    "app.version_name", "app.target_sdk"};

struct TargetPair {
  Platform platform = Platform::Linux;
  Architecture architecture = Architecture::X64;

  friend bool operator==(TargetPair, TargetPair) = default;
};

/// Every program image carries this pair, whatever the host is.
constexpr TargetPair virtualMachineTarget{Platform::Linux, Architecture::X64};

/// The target of a pass, its settings, and what compile-time code read of them.
struct TargetRecord {
  Platform platform = Platform::Linux;
  Architecture architecture = Architecture::X64;
  TargetPair pair() const { return {platform, architecture}; }

  bool optimize = false;
  bool debugNames = false;
  bool useVirtualMachine = false;
  bool usesThreads = false;      // this pass follows the request for an extra pass: native targets
  bool usesWorkers = false;      // the same for the web
  Map<Text, Text> defineValues;  // empty for a define without "="
  Map<Text, bool> definedWithValue;  // whether the define had a "="
  /// The names that the compile-time code of each source file asked for.
  Map<Text, Set<Text>> definesRead;
  /// For each source file that reads files at compile time: a running `hashFnv1a` over what the
  /// reads returned, and the keys of the calls, both in the order of the calls.
  Map<Text, uint64_t> comptimeFileHashes;
  Map<Text, std::vector<Text>> comptimeFilePaths;
};

/// Splits at the first "-"; without one the architecture is empty.
std::pair<std::string_view, std::string_view> splitTargetPair(std::string_view text);
Architecture defaultArchitecture(Platform platform);
TargetPair hostTargetPair();
Platform hostPlatform();
/// platform-architecture
std::string targetText(TargetPair pair);
int targetPointerBits(const TargetRecord& target);

/// How foreign functions take their arguments.
enum class TargetAbi : uint8_t { Arm64, X86Windows, X86SystemV, X64Windows, X64SystemV };

// What can be done for a pair.

/// Whether programs can be built for it.
bool isSupportedTarget(TargetPair pair);
TargetAbi targetAbi(TargetPair pair);
/// Whether parallel code runs at the same time: on threads, or on workers of a page.
bool runsOnThreads(TargetPair pair);
/// Whether a program can read a table of its own names.
bool canHaveNameTable(TargetPair pair);
/// Whether the end of a program's stack is guarded, so that an overflow is reported without checks.
bool guardsStack(TargetPair pair);
/// Whether loops gain from a test at their end: it takes registers.
bool gainsFromRotatedLoops(TargetPair pair);
/// Whether the back end jumps through tables.
bool hasJumpTables(TargetPair pair);
/// What the name of a program ends with.
std::string_view programSuffix(TargetPair pair);

}  // namespace rung
