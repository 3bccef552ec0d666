/*
 * Turns one program into a signed Android package or bundle. The settings from the command line
 * are checked before anything is compiled; then the program is built once for each architecture,
 * the asset folder is read, and the archive is signed and written. All steps fill the same
 * `AppDescription`. Helpers return an error text, empty on success, and `packageAndroidApp` turns
 * it into an exit code: 2 for a bad setting, 1 for assets and the archive, and the build's own
 * code when a build fails.
 */
#include "driver/android_build.h"

#include <algorithm>
#include <charconv>

#include "driver/output_files.h"
#include "driver/target_build.h"
#include "package/android_package.h"
#include "package/signing_identity.h"
#include "platform/regular_files.h"
#include "support/names.h"
#include "support/text.h"
#include "support/utf8.h"

namespace rung {
namespace {

constexpr std::string_view packageSuffix = ".apk", bundleSuffix = ".aab";
constexpr std::string_view assetFolder = "assets";
constexpr std::string_view identifierPrefix = "com.example.";
constexpr std::string_view socketModule = "<lib>/std/sockets.rg";
constexpr size_t longestSetting = 0x7fff;  // the manifest has 15 bits for a length

int64_t fail(const Options& options, int64_t code, std::string_view error) {
  printErrorLine(*options.sink, joinTexts(errorLinePrefix, error, "\n"));
  return code;
}

/// The value of the first define of the form KEY=VALUE.
std::string lookupSetting(const Options& options, std::string_view key,
                          std::string_view otherwise) {
  for (std::string_view define : options.defines) {
    // The equals sign must follow the key at once, so "app.identity=x" does not answer for
    // "app.id". A define "app.id=" gives an empty value, not the default.
    if (define.starts_with(key) && define.substr(key.size()).starts_with('=')) {
      return std::string(define.substr(key.size() + 1));
    }
  }
  return std::string(otherwise);
}

bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

/// Two parts or more with full stops between them, each a letter and then letters, digits and
/// underscores.
bool isApplicationId(std::string_view text) {
  int parts = 0;
  // Takes one part off the front in each round. "com.example.game" counts 3 parts and passes,
  // "game" counts 1 and fails, and "com." fails because its last part is empty.
  for (bool isLast = false; !isLast; parts++) {
    size_t end = text.find('.');
    isLast = end == std::string_view::npos;
    std::string_view part = text.substr(0, end);
    if (part.empty() || !isLetter(part[0]) || sanitizeIdentifier(part) != part) return false;
    if (!isLast) text.remove_prefix(end + 1);
  }
  return parts > 1;
}

std::string defaultApplicationId(std::string_view baseName) {
  std::string name = sanitizeIdentifier(toLowerCase(baseName));
  // `isApplicationId` wants a letter at the start of each part, so a name that is empty or begins
  // otherwise gets "app_" in front.
  bool beginsWithLetter = !name.empty() && isLetter(name[0]);
  return joinTexts(identifierPrefix, beginsWithLetter ? "" : "app_", name);
}

/// Fills in what the command line says of the app. The error, or an empty text.
std::string readSettings(const Options& options, AppDescription& app) {
  struct NumberSetting {
    std::string_view key, otherwise;
    int64_t smallest;
    int64_t& value;
  };
  // Each row refers to a field of `app`, so parsing a number below writes straight into the
  // description.
  const NumberSetting numbers[] = {
      {"app.version_code", "1", 1, app.versionCode},
      {"app.target_sdk", "35", smallestTargetSdk, app.targetSdk},
  };
  for (const NumberSetting& setting : numbers) {
    std::string text = lookupSetting(options, setting.key, setting.otherwise);
    const char* end = text.data() + text.size();
    auto [last, error] = std::from_chars(text.data(), end, setting.value);
    // The whole text must be a number: "35x" stops before the end and an empty text gives an
    // error, so both are refused. The upper limit keeps the value within 32 bits.
    if (error != std::errc() || last != end || setting.value < setting.smallest ||
        setting.value > INT32_MAX) {
      return joinTexts(setting.key, " must be a number from ", setting.smallest, " to ", INT32_MAX);
    }
  }
  std::string baseName = baseNameOf(options.inputPath);
  app.applicationId = lookupSetting(options, "app.id", defaultApplicationId(baseName));
  // The default made from the file name goes through the same test as a given id.
  if (!isApplicationId(app.applicationId)) {
    return joinTexts("app.id must be a name like com.example.game, not '", app.applicationId, "'");
  }
  app.label = lookupSetting(options, "app.label", baseName);
  app.versionName = lookupSetting(options, "app.version_name", "1.0");
  for (const auto& [key, text] : {std::pair("app.id", &app.applicationId),
                                  {"app.label", &app.label},
                                  {"app.version_name", &app.versionName}}) {
    if (text->size() > longestSetting) {
      return joinTexts(key, " must not be longer than ", longestSetting, " bytes");
    }
  }
  app.libraryName = sanitizeIdentifier(baseName);
  app.debuggable = !options.optimize;
  return {};
}

/// Whether the name can stand in an archive and in the manifest of its signature.
bool isCleanName(std::string_view name) {
  // The cast matters where `char` is signed: the bytes of a UTF-8 character beyond ASCII would be
  // negative there and count as control characters.
  return isUtf8(name) && std::ranges::none_of(name, [](char c) { return uint8_t(c) < ' '; });
}

using FileIdentity = std::pair<uint64_t, uint64_t>;

/// The system lists only the files of a folder. This one names the folders in it, a line each.
constexpr std::string_view folderListName = ".folders";

/// Reads the files below a folder; `relative` is its path among the assets. `parents` are the
/// folders around it, which a link may lead back to. The error, or an empty text.
std::string collectAssets(const std::string& folder, const std::string& relative,
                          std::vector<FileIdentity>& parents, std::vector<AppFile>& assets) {
  platform::FileInformation information;
  platform::informationOf(folder, information);
  std::optional<platform::Words> names = platform::listDirectory(folder);
  if (!names) return joinTexts("cannot read ", folder);
  // Compares only with the folders on the way down to this one. A link back to one of them adds
  // nothing and ends the descent, while a folder reached by two separate paths is read both times.
  if (std::ranges::find(parents, information.identity) != parents.end()) return {};
  parents.push_back(information.identity);
  std::string folders;
  for (const std::string& entry : *names) {
    std::string_view name = entry;
    if (name.ends_with('/')) name.remove_suffix(1);
    std::string path = joinTexts(folder, '/', name), inside = joinTexts(relative, name);
    if (!isCleanName(inside)) {
      return joinTexts("the name of an asset holds control characters or is not UTF-8: ", inside);
    }
    platform::informationOf(path, information);
    if (information.kind == platform::PathKind::Directory) {
      size_t count = assets.size();
      std::string error = collectAssets(path, inside + '/', parents, assets);
      if (!error.empty()) return error;
      // Only a folder that added assets is listed, so empty folders and links back to a parent
      // leave no trace. With img/a.png the list at the top holds "img" and a line break.
      if (assets.size() > count) folders += joinTexts(name, '\n');
      continue;
    }
    // The name is reserved at every level, since the list written below would otherwise meet a
    // file of the same name.
    if (name == folderListName) return joinTexts("an asset cannot have the name ", inside);
    if (information.size > INT32_MAX) return joinTexts(path, " is too large for a package");
    std::optional<std::string> text;
    // Anything that is not a regular file, such as a pipe, is not opened and ends as an error.
    if (platform::isRegularFile(path)) text = platform::readWholeFile(path);
    if (!text) return joinTexts("cannot read ", path);
    assets.push_back({inside, Bytes(text->begin(), text->end())});
  }
  if (!folders.empty()) {
    assets.push_back({joinTexts(relative, folderListName), Bytes(folders.begin(), folders.end())});
  }
  // Takes this folder off again so that its siblings are not compared with it. The returns with an
  // error skip this, which does no harm because the error ends the whole walk.
  parents.pop_back();
  return {};
}

std::string collectAssets(const std::string& projectFolder, AppDescription& app) {
  std::string folder = joinTexts(projectFolder, '/', assetFolder);
  platform::FileInformation information;
  platform::informationOf(folder, information);
  // An app without an asset folder is fine and simply has no assets.
  if (information.kind != platform::PathKind::Directory) return {};
  std::vector<FileIdentity> parents;
  return collectAssets(folder, "", parents, app.assets);
}

}  // namespace

int64_t packageAndroidApp(const Options& options) {
  AppDescription app;
  if (std::string error = readSettings(options, app); !error.empty()) {
    return fail(options, 2, error);
  }

  std::vector<Architecture> architectures{Architecture::Arm64, Architecture::X64};
  auto [platform, word] = splitTargetPair(options.targetText);
  // A target that names an architecture builds that one alone; otherwise the package holds both.
  if (std::optional<Architecture> only = architectureOfWord(word)) architectures = {*only};
  std::optional<TargetBuild> build;
  for (Architecture architecture : architectures) {
    // Replaces the build of the round before. The last one stays alive behind the loop, where its
    // folder, base name and diagnostics are still needed.
    build.emplace(options, targetText({Platform::Android, architecture}));
    build->hidesWarnings = !app.libraries.empty();  // the first build has shown them
    if (int64_t code = runBuild(*build); code != 0) return code;
    // The library bytes are moved out of the build, so they must not be read from it afterwards.
    app.libraries.push_back(
        {std::string(architecture == Architecture::Arm64 ? arm64AbiName : x64AbiName),
         std::move(build->libraryBytes)});
  }
  // Sockets count when the build reports them or when the socket module is among the files it has
  // loaded.
  app.usesNetwork = build->opensSockets ||
                    std::ranges::any_of(build->diagnostics->files, [](const SourceFile& file) {
                      return file.path == socketModule;
                    });
  if (std::string error = collectAssets(build->rootDirectory, app); !error.empty()) {
    return fail(options, 1, error);
  }

  std::string path = options.outputPath;
  if (path.empty()) {
    path = joinTexts(build->rootDirectory, '/', build->baseName, packageSuffix);
  }
  // The ending of the output path alone chooses the format, in capitals or not: "Game.AAB" gives a
  // bundle. Without a path the name ends in .apk, so a bundle has to be asked for by name.
  bool isBundle = toLowerCase(path).ends_with(bundleSuffix);
  std::optional<SigningKey> key =
      loadOrCreateSigningIdentity(options, isBundle ? KeyKind::Rsa : KeyKind::Ec);
  if (!key) return 1;
  // The key can be of another kind than the one requested. That brings only a note, and the bundle
  // is still written with this key.
  if (isBundle && key->kind == KeyKind::Ec) {
    printErrorLine(*options.sink,
                   "note: the store takes bundles with an RSA key, this key is EC\n");
  }
  if (isBundle && !options.optimize) {
    printErrorLine(*options.sink, "note: build with --optimize for the store\n");
  }
  std::optional<Bytes> bytes =
      isBundle ? writeAppBundle(app, *key) : writeAndroidPackage(app, *key);
  if (!bytes) return fail(options, 1, joinTexts(path, ": the archive is too large"));
  if (!writeOutputBytes(*build, textOf(*bytes), path, platform::WriteMode::Plain)) return 1;
  printWrittenMessage(*build, path);
  return 0;
}

}  // namespace rung
