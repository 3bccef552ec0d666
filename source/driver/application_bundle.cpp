/*
 * Turns a compiled program into a macOS application, either as a directory tree or as a zip
 * archive of the same layout. The path's suffix picks the form, and its last part without the
 * suffix becomes the display name. From that name comes an identifier of plain letters, digits and
 * hyphens, which serves as bundle identifier and as file name of the executable. The property list
 * is built once, before the two forms part, so both carry the same text.
 */
#include "driver/application_bundle.h"

#include "driver/output_files.h"
#include "driver/target_build.h"
#include "package/zip_writer.h"
#include "support/bytes.h"
#include "support/names.h"
#include "support/paths.h"
#include "support/text.h"
#include "support/utf8.h"

namespace rung {
namespace {

constexpr std::string_view archiveSuffix = ".app.zip";
constexpr std::string_view directorySuffix = ".app";

// Only the path is lowered, so the suffix has to be given in small letters already.
bool endsWithSuffix(std::string_view path, std::string_view suffix) {
  return toLowerCase(path).ends_with(suffix);
}

/// Small letters and digits stay; what stands between them becomes one hyphen.
std::string escapeText(std::string_view name) {
  // For "My App 2!" the space gives one hyphen and the "!" another, which is cut off at the end:
  // "my-app-2". Separators at the start add nothing, because the result is still empty then.
  std::string result;
  for (size_t at = 0; at < name.size();) {
    DecodedCharacter next = decodeCharacter(name, at);
    at += size_t(next.length);
    char32_t c = next.character;
    if (c >= 'A' && c <= 'Z') c += 32;
    if (c == 0x212a) c = 'k';  // the only two others whose small form is one of these
    if (c == 0x130) c = 'i';
    if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
      result += char(c);
    } else if (!result.empty() && !result.ends_with('-')) {
      result += '-';
    }
  }
  if (result.ends_with('-')) result.pop_back();
  // A name such as "***" leaves nothing over, and an empty identifier would give the executable no
  // file name.
  return result.empty() ? "app" : result;
}

std::string escapeXml(std::string_view text) {
  std::string result;
  // Going through the source once keeps the "&" of an entity just written from being escaped
  // again. Quotes may stay, since the text is put between tags and not into an attribute.
  for (char c : text) {
    if (c == '&') {
      result += "&amp;";
    } else if (c == '<') {
      result += "&lt;";
    } else if (c == '>') {
      result += "&gt;";
    } else {
      result += c;
    }
  }
  return result;
}

std::string propertyList(std::string_view name, std::string_view identifier) {
  // The name can hold any character and is escaped; the identifier cannot hold one that XML
  // reserves. CFBundleExecutable has to equal the file name under Contents/MacOS, so both writers
  // use the same identifier for that file.
  std::string escaped = escapeXml(name);
  return joinTexts(
      R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>CFBundleName</key>
  <string>)",
      escaped, R"(</string>
  <key>CFBundleDisplayName</key>
  <string>)",
      escaped, R"(</string>
  <key>CFBundleIdentifier</key>
  <string>)",
      identifier, R"(</string>
  <key>CFBundleExecutable</key>
  <string>)",
      identifier, R"(</string>
  <key>CFBundlePackageType</key>
  <string>APPL</string>
</dict>
</plist>
)");
}

bool writeBundleArchive(TargetBuild& build, std::string_view program, const std::string& path,
                        std::string_view name, std::string_view identifier,
                        std::string_view properties) {
  std::string contents = joinTexts(name, ".app/Contents/");
  ZipWriter writer;
  // The modes are octal Unix ones for a regular file: 0755 lets the program be started once
  // unpacked, while 0644 below is enough for the property list.
  addZipEntry(writer, joinTexts(contents, "MacOS/", identifier), bytesOf(program), true, 4,
              0100755);
  addZipEntry(writer, joinTexts(contents, "Info.plist"), bytesOf(properties), true, 4, 0100644);
  std::optional<Bytes> archive = finishArchive(writer);
  if (!archive) {
    printErrors(build, {joinTexts(path, ": the archive is too large")});
    return false;
  }
  return writeOutputText(build, path, textOf(*archive));
}

bool writeBundleDirectory(TargetBuild& build, std::string_view program, const std::string& path,
                          std::string_view identifier, const std::string& properties) {
  std::string propertiesPath = path + "/Contents/Info.plist";
  platform::FileInformation information;
  platform::informationOf(propertiesPath, information);
  bool exists = information.kind == platform::PathKind::File;
  // The property list tells whose directory this is. The comparison comes before the first write,
  // so a refused directory keeps its program too; equal text means an earlier build of the same
  // application, whose program may be replaced.
  if (exists && platform::readWholeFile(propertiesPath) != properties) {
    printErrors(build, {joinTexts(propertiesPath, ": the directory holds another application")});
    return false;
  }
  std::string programDirectory = path + "/Contents/MacOS";
  // This also makes Contents, where the property list goes afterwards.
  if (platform::createDirectories(programDirectory) != platform::FileCode::Ok) {
    printErrorLine(*build.options.sink, joinTexts("cannot create ", path, "\n"));
    return false;
  }
  if (!writeOutputFile(build, program, joinTexts(programDirectory, "/", identifier))) return false;
  return exists || writeOutputText(build, propertiesPath, properties);
}

}  // namespace

bool isBundlePath(std::string_view path) {
  return endsWithSuffix(path, archiveSuffix) || endsWithSuffix(path, directorySuffix);
}

bool writeApplicationBundle(TargetBuild& build, std::string_view program, const std::string& path) {
  // The path must satisfy isBundlePath, as one of the two suffixes is cut off without a further
  // check. With "My App.app.zip" the longer one goes and "My App" is left; a bare ".app" leaves
  // nothing and is refused.
  bool isArchive = endsWithSuffix(path, archiveSuffix);
  std::string_view name = path;
  name.remove_suffix(isArchive ? archiveSuffix.size() : directorySuffix.size());
  name = lastPartOf(name);
  if (name.empty()) {
    printErrors(build, {joinTexts(path, ": the application has no name")});
    return false;
  }
  std::string identifier = escapeText(name);
  std::string properties = propertyList(name, identifier);
  if (isArchive) return writeBundleArchive(build, program, path, name, identifier, properties);
  return writeBundleDirectory(build, program, path, identifier, properties);
}

}  // namespace rung
