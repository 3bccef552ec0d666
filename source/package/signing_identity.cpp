/*
 * Finds the signing key for a build: it reads the file that the options name, or the user's own
 * key file, which it creates on first use. A new key is written to disk and then read back like
 * any other, so both ways go through the same checks in loadSigningKey. Builds running at once may
 * race to create the file; the loser takes the winner's key.
 */
#include "package/signing_identity.h"

#include <array>

#include "model/options.h"
#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

using platform::FileCode;

constexpr std::string_view keyFolder = "/.config/rung";
constexpr size_t seedSize = 32;

struct KeyFileNames {
  std::string_view file, commonName, notice;
};
constexpr KeyFileNames keyFileNames(KeyKind kind) {
  if (kind == KeyKind::Ec) {
    return {"package-key.pem", "rung package key",
            "; keep this file: only it can sign updates of your apps"};
  }
  return {"bundle-key.pem", "rung bundle key", "; keep this file: the store knows you by this key"};
}

/// Makes a key file as a whole or not at all. `AlreadyExists`: another build was first.
FileCode createKeyFile(const std::string& folder, const std::string& path, KeyKind kind) {
  std::array<uint8_t, seedSize> random{};
  std::optional<SigningKey> key;
  // Random bytes that are no valid EC key give no result, so new ones are drawn.
  while (!key) {
    if (!platform::randomBytes(random.data(), random.size())) return FileCode::Other;
    key = newSigningKey(kind, random, keyFileNames(kind).commonName);
  }
  FileCode code = platform::createDirectories(folder, true);
  if (code != FileCode::Ok && code != FileCode::AlreadyExists) return code;
  // Inside the target folder, so that the move does not have to cross file systems.
  std::string temporary = platform::createPrivateDirectory(folder, "new-key-");
  if (temporary.empty()) return FileCode::AccessDenied;
  std::string file = temporary + "/key.pem";
  code = platform::createNewFile(file, writeSigningKey(*key), platform::WriteMode::Secret);
  if (code == FileCode::Ok) code = platform::movePath(file, path, false);
  // Runs after success and failure alike; the outcome is already in `code`.
  platform::deleteTree(temporary);
  return code;
}

}  // namespace

std::optional<SigningKey> loadOrCreateSigningIdentity(const Options& options, KeyKind kind) {
  auto fail = [&](const auto&... parts) {
    printErrorLine(*options.sink, joinTexts(parts..., "\n"));
    return std::nullopt;
  };
  std::string path = options.signingKeyPath;
  FileCode code = FileCode::Ok;
  std::optional<std::string> text;
  if (path.empty()) {
    std::string home = platform::userDirectory(), folder = joinTexts(home, keyFolder);
    path = joinTexts(folder, "/", keyFileNames(kind).file);
    if (home.empty()) return fail("cannot write ", path, ": there is no home directory");
    text = platform::readWholeFile(path, &code);
    // Only a missing file leads to a new key. With any other error the file may exist, so it is
    // left alone and reported below. A path from the options does not get here, so a mistyped one
    // creates nothing.
    if (!text && code == FileCode::NotFound) {
      code = createKeyFile(folder, path, kind);
      if (code == FileCode::Ok) {
        printErrorLine(*options.sink,
                       joinTexts("new signing key ", path, keyFileNames(kind).notice, "\n"));
      } else if (code != FileCode::AlreadyExists) {
        return fail("cannot write ", path);
      }
    }
  }
  // Reads a named file, one just created, or the one another build put there first.
  if (!text) text = platform::readWholeFile(path);
  if (!text) return fail("cannot read ", path);
  LoadedSigningKey loaded = loadSigningKey(*text);
  if (!loaded.key) return fail("error: ", path, ": ", loaded.error);
  return std::move(loaded.key);
}

}  // namespace rung
