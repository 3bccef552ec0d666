#include "cache/whole_build.h"

#include <algorithm>

#include "platform/identity.h"
#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view directoryName = "/builds";
constexpr std::string_view fileSuffix = ".image";
constexpr std::string_view magic = "BLD1";
constexpr size_t maximumFiles = 16;  // there are eleven targets
constexpr uint64_t fileNumberMask = 0xffff'ffff'ffff;

std::string directoryOfBuilds(const CacheState& state) {
  return joinTexts(state.baseDirectory, directoryName);
}

std::string pathOfResult(const CacheState& state, const std::string& keyText) {
  uint64_t number = hashFnv1a(hashOffsetBasis, keyText) & fileNumberMask;
  return joinTexts(directoryOfBuilds(state), '/', number, fileSuffix);
}

/// Each value of a define leaves a result: only the newest stay.
void deleteOldResults(const std::string& directory) {
  std::vector<std::pair<int64_t, std::string>> files;
  for (const std::string& entry : platform::listDirectory(directory).value_or(platform::Words())) {
    if (!entry.ends_with(fileSuffix)) continue;
    std::string path = joinTexts(directory, '/', entry);
    platform::FileInformation information;
    platform::informationOf(path, information);
    files.emplace_back(-information.modifiedMillis, std::move(path));
  }
  std::ranges::sort(files);
  for (size_t i = maximumFiles; i < files.size(); i++) platform::deleteFile(files[i].second);
}

}  // namespace

std::optional<WholeBuildResult> readWholeBuildResult(CacheState& state,
                                                     const std::string& keyText) {
  if (state.compilerKey == 0 || !platform::isOwnDirectory(directoryOfBuilds(state))) return {};
  std::optional<std::string> file = platform::readWholeFile(pathOfResult(state, keyText));
  if (!file || !file->starts_with(magic) || file->size() < magic.size() + 8) return {};
  std::string_view body = std::string_view(*file).substr(0, file->size() - 8);
  if (readRecord<uint64_t>(bytesOf(*file), body.size()) != checksumOf(bytesOf(body))) return {};

  ByteReader reader{.bytes = bytesOf(body), .position = magic.size()};
  if (reader.readU64() != state.projectKey) return {};
  if (textOf(reader.readBytes()) != keyText) return {};
  WholeBuildResult result;
  for (size_t left = reader.readCount(); left > 0 && !reader.failed; left--) {
    std::string name(textOf(reader.readBytes()));
    result.dependencies.push_back({std::move(name), reader.readU64()});
  }
  for (size_t left = reader.readCount(); left > 0 && !reader.failed; left--) {
    WholeBuildResult::Output& output = result.outputs.emplace_back();
    output.path = textOf(reader.readBytes());
    output.isExecutable = reader.readU64() != 0;
    output.contents = textOf(reader.readBytes());
  }
  result.message = textOf(reader.readBytes());
  if (reader.failed || !revalidateDependencies(state, result.dependencies)) return {};
  return result;
}

void writeWholeBuildResult(const CacheState& state, const std::string& keyText,
                           const WholeBuildResult& result) {
  std::string directory = directoryOfBuilds(state);
  if (!makeCacheDirectory(state, directory)) return;
  ByteWriter writer;
  writer.writeRaw(bytesOf(magic));
  writer.writeU64(state.projectKey);
  writer.writeString(keyText);
  writer.writeU64(result.dependencies.size());
  for (const Dependency& dependency : result.dependencies) {
    writer.writeString(dependency.name);
    writer.writeU64(dependency.hash);
  }
  writer.writeU64(result.outputs.size());
  for (const WholeBuildResult::Output& output : result.outputs) {
    writer.writeString(output.path);
    writer.writeU64(output.isExecutable);
    writer.writeString(output.contents);
  }
  writer.writeString(result.message);
  writer.writeU64(checksumOf(writer.bytes));
  if (writeCacheFile(pathOfResult(state, keyText), writer.bytes)) deleteOldResults(directory);
}

}  // namespace rung
