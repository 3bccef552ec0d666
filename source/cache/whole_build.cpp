/*
 * Keeps the result of a build in a file chosen by its key, and gives it back while the project
 * key, the key text and the dependencies still match. A file is the magic followed by two parts, a
 * head that tells whether the result still holds and a body with the outputs, each behind its
 * length and checksum. Whatever fails on reading gives no result, just as if there were no file.
 * The writer and the reader must handle the same fields in the same order. A successful write also
 * deletes the oldest results.
 */
#include "cache/whole_build.h"

#include <algorithm>

#include "platform/identity.h"
#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view directoryName = "/builds";
constexpr std::string_view fileSuffix = ".image";
constexpr std::string_view magic = "BLD2";
constexpr size_t maximumFiles = 16;  // there are eleven targets
constexpr uint64_t fileNumberMask = 0xffff'ffff'ffff;

std::string directoryOfBuilds(const CacheState& state) {
  return joinTexts(state.baseDirectory, directoryName);
}

// Only the low 48 bits of the hash name the file, so two keys can meet in one name. That is why
// the head holds the whole key text, which is compared on reading.
std::string pathOfResult(const CacheState& state, const std::string& keyText) {
  uint64_t number = hashFnv1a(hashOffsetBasis, keyText) & fileNumberMask;
  return joinTexts(directoryOfBuilds(state), '/', number, fileSuffix);
}

int64_t modificationTime(const std::string& path) {
  platform::FileInformation information;
  platform::informationOf(path, information);
  return information.modifiedMillis;
}

/// Each value of a define leaves a result: only the newest stay. Those from after the last one come
/// from a time when the clock was wrong, and go first.
void deleteOldResults(const std::string& directory, const std::string& last) {
  // The time of the file just written serves as the present, so ages are differences between file
  // times and need no other clock.
  int64_t now = modificationTime(last);
  std::vector<std::pair<int64_t, std::string>> files;  // by age
  for (const std::string& entry : platform::listDirectory(directory).value_or(platform::Words())) {
    if (!entry.ends_with(fileSuffix)) continue;
    std::string path = joinTexts(directory, '/', entry);
    int64_t age = now - modificationTime(path);
    // With the last file at 1000, files from 1000, 400 and 1500 get the ages 0, 600 and INT64_MAX,
    // so the one from 1500 sorts to the end.
    files.emplace_back(age < 0 ? INT64_MAX : age, std::move(path));
  }
  // Newest first, and by path where ages are equal. Of 18 files, those at positions 16 and 17 are
  // deleted.
  std::ranges::sort(files);
  for (size_t i = maximumFiles; i < files.size(); i++) platform::deleteFile(files[i].second);
}

/// A part of the file, whose length and checksum stand before it.
std::optional<std::string> readPart(int handle) {
  uint64_t head[2] = {};
  if (platform::readHandle(handle, head, sizeof(head)) != sizeof(head)) return {};
  // No part is longer than its file. Without this test a damaged length would decide how much
  // memory is allocated below.
  if (head[0] > uint64_t(platform::fileSize(handle))) return {};
  std::string part(size_t(head[0]), '\0');
  // A read may deliver less than was asked for, so it goes on until the part is full. A count of 0
  // means that the file ended too early.
  for (size_t length = 0; length < part.size();) {
    int64_t count = platform::readHandle(handle, part.data() + length, part.size() - length);
    if (count <= 0) return {};
    length += size_t(count);
  }
  if (checksumOf(bytesOf(part)) != head[1]) return {};
  return part;
}

void appendPart(ByteWriter& file, const ByteWriter& part) {
  file.writeU64(part.bytes.size());
  file.writeU64(checksumOf(part.bytes));
  file.writeRaw(part.bytes);
}

/// Most results are out of date when they are looked at, so the contents are read last.
std::optional<WholeBuildResult> readResult(CacheState& state, const std::string& keyText,
                                           int handle) {
  char start[magic.size()] = {};
  if (platform::readHandle(handle, start, sizeof(start)) != sizeof(start) ||
      std::string_view(start, sizeof(start)) != magic) {
    return {};
  }
  std::optional<std::string> head = readPart(handle);
  if (!head) return {};
  ByteReader reader{.bytes = bytesOf(*head)};
  if (reader.readU64() != state.projectKey || textOf(reader.readBytes()) != keyText) return {};
  WholeBuildResult result;
  // The test for failure ends the loop when a damaged count promises more entries than the head
  // has.
  for (size_t left = reader.readCount(); left > 0 && !reader.failed; left--) {
    std::string name(textOf(reader.readBytes()));
    result.dependencies.push_back({std::move(name), reader.readU64()});
  }
  result.message = textOf(reader.readBytes());
  // The pointers lead into the list of the result, which must not grow from here on.
  std::vector<const Dependency*> dependencies;
  for (const Dependency& dependency : result.dependencies) dependencies.push_back(&dependency);
  hashSourceFiles(state, dependencies);
  if (reader.failed || !revalidateDependencies(state, result.dependencies)) return {};

  std::optional<std::string> body = readPart(handle);
  if (!body) return {};
  // The text moves into the result before it is parsed, because the contents of the outputs are
  // views into it. The deque keeps its strings in place when the result is moved, but the views in
  // a copy would still point into the first result.
  result.files.push_back(std::move(*body));
  reader = {.bytes = bytesOf(result.files.back())};
  for (size_t left = reader.readCount(); left > 0 && !reader.failed; left--) {
    WholeBuildResult::Output& output = result.outputs.emplace_back();
    output.path = textOf(reader.readBytes());
    output.isExecutable = reader.readU64() != 0;
    output.checksum = reader.readU64();
    output.contents = textOf(reader.readBytes());
  }
  if (reader.failed) return {};
  return result;
}

}  // namespace

std::optional<WholeBuildResult> readWholeBuildResult(CacheState& state,
                                                     const std::string& keyText) {
  if (state.compilerKey == 0 || !platform::isOwnDirectory(directoryOfBuilds(state))) return {};
  int handle = platform::openFile(pathOfResult(state, keyText), false, false);
  if (handle < 0) return {};
  std::optional<WholeBuildResult> result = readResult(state, keyText, handle);
  // Closing here lets readResult return early at many places without leaking the handle.
  platform::closeFile(handle);
  return result;
}

// Whether an output is in place is not stored, so it is false after reading.
void writeWholeBuildResult(const CacheState& state, const std::string& keyText,
                           const WholeBuildResult& result) {
  std::string directory = directoryOfBuilds(state);
  if (!makeCacheDirectory(state, directory)) return;
  ByteWriter head;
  head.writeU64(state.projectKey);
  head.writeString(keyText);
  head.writeU64(result.dependencies.size());
  for (const Dependency& dependency : result.dependencies) {
    head.writeString(dependency.name);
    head.writeU64(dependency.hash);
  }
  head.writeString(result.message);
  size_t size = 0;
  for (const WholeBuildResult::Output& output : result.outputs) size += output.contents.size();
  ByteWriter body;
  // The extra bytes leave room for counts and paths. They only save growing and are no limit.
  body.bytes.reserve(size + 1024);
  body.writeU64(result.outputs.size());
  for (const WholeBuildResult::Output& output : result.outputs) {
    body.writeString(output.path);
    body.writeU64(output.isExecutable);
    body.writeU64(output.checksum);
    body.writeString(output.contents);
  }
  ByteWriter file;
  file.bytes.reserve(head.bytes.size() + body.bytes.size() + 1024);
  file.writeRaw(bytesOf(magic));
  appendPart(file, head);
  appendPart(file, body);
  std::string path = pathOfResult(state, keyText);
  // Old results go only after a successful write, since their age is measured from the new file.
  if (writeCacheFile(path, file.bytes)) deleteOldResults(directory, path);
}

}  // namespace rung
