/*
 * Reads files and directories at compile time for the calls that name them. Both entry points
 * collect string arguments, resolve the first against the source file's directory and read through
 * the virtual file system. They leave two traces in the target, keyed by the source file: a list
 * of what was read and a running hash of the contents. A single read hands back the contents,
 * while a directory read rewrites the call node into a list of pairs. A failure is reported at a
 * node and ends the call early.
 */
#include <algorithm>

#include "frontend/file_reads.h"
#include "loader/comptime_state.h"
#include "support/utf8.h"

namespace rung {
namespace {

std::string withSlashes(std::string_view path) {
  std::string result(path);
  std::replace(result.begin(), result.end(), '\\', '/');
  return result;
}

/// Relative paths count from the directory of the source file.
std::string resolveComptimePath(const ComptimeState& state, std::string_view path) {
  std::string result = withSlashes(path);
  // These count as absolute and stay as written: a leading slash, the built-in root, or a drive
  // such as C:/x. The size test keeps the index valid for an empty or one-letter path.
  if (result.starts_with('/') || result.starts_with(builtinRootName) ||
      (result.size() > 1 && result[1] == ':')) {
    return result;
  }
  std::string file = withSlashes(state.filePath);
  // For folder/main.rg this keeps folder/, so nowhere.txt becomes folder/nowhere.txt. Without a
  // slash, rfind gives npos, which wraps to 0 when 1 is added, and the path stays alone.
  return file.substr(0, file.rfind('/') + 1) + result;
}

std::optional<std::vector<std::string>> stringArguments(ComptimeState& state, Id<SyntaxNode> call,
                                                        std::string_view callName) {
  std::vector<std::string> texts;
  for (Id<SyntaxNode> argument : childList(state.tree, call)) {
    if (!state.tree.nodes[argument].text.empty()) {
      comptimeError(state, argument, joinTexts("comptime.", callName, " has no named arguments"));
      return {};
    }
    ComptimeValue value = evalComptime(state, state.tree.nodes[argument].childA);
    // A missing value has been reported by the evaluation, so no second message is added.
    if (!value) return {};
    if (value.kind != ComptimeValueKind::String) {
      comptimeError(state, argument, joinTexts("comptime.", callName, " takes strings only"));
      return {};
    }
    texts.push_back(value.text.string());
  }
  // Callers take the first text without a check, so a successful result must hold at least one.
  if (texts.empty()) {
    comptimeError(state, call, joinTexts("comptime.", callName, " needs a path"));
    return {};
  }
  return texts;
}

void recordComptimeRead(ComptimeState& state, std::string_view key) {
  state.context.target.comptimeFilePaths[Text(state.filePath)].push_back(Text(key));
}

void hashComptimeRead(ComptimeState& state, std::string_view name, std::string_view contents) {
  Map<Text, uint64_t>& hashes = state.context.target.comptimeFileHashes;
  Text file(state.filePath);
  // The first read of a source file starts from the basis; later ones continue from the stored
  // hash.
  uint64_t hash = hashes.valueOr(file, hashOffsetBasis);
  hashes[file] = hashFileRead(hash, name, contents);
}

/// A pair of literals: the path of an embedded file and its contents.
Id<SyntaxNode> newFilePair(ComptimeState& state, SourceLocation location, std::string_view path,
                           std::string_view contents) {
  Id<SyntaxNode> literals[2];
  for (Id<SyntaxNode>& literal : literals) {
    literal = addTreeNode(state.tree, NodeKind::StringExpr, location);
  }
  // The path is repaired into valid text, while the contents keep their bytes, even those that are
  // not UTF-8.
  state.tree.nodes[literals[0]].text = Text(repairText(path));
  state.tree.nodes[literals[1]].text = Text(contents);
  Id<SyntaxNode> pair = addTreeNode(state.tree, NodeKind::TupleExpr, location);
  setChildList(state.tree, pair, literals);
  return pair;
}

}  // namespace

std::optional<std::string> readComptimeFile(ComptimeState& state, Id<SyntaxNode> call,
                                            std::string_view callName) {
  std::optional<std::vector<std::string>> arguments = stringArguments(state, call, callName);
  if (!arguments) return {};
  if (arguments->size() != 1) {
    comptimeError(state, call, joinTexts("comptime.", callName, " takes one path"));
    return {};
  }
  const std::string& written = arguments->front();
  std::string path = resolveComptimePath(state, written);
  VirtualFileSystem& files = state.context.vfs;
  // Tested before reading, so that the message can point to embed_directory instead of saying that
  // the file cannot be read.
  if (isVfsDirectory(files, path)) {
    comptimeError(state, call, joinTexts("comptime.", callName, ": '", written, "' is a directory"),
                  "comptime.embed_directory reads the files of a directory");
    return {};
  }
  std::optional<std::string> contents = readRegularFile(files, path);
  if (!contents) {
    comptimeError(state, call,
                  joinTexts("comptime.", callName, ": '", written, "' cannot be read (looked for ",
                            path, ")"));
    return {};
  }
  // Recorded after a successful read. The marker sets the key apart from that of a directory.
  recordComptimeRead(state, fileReadMarker + path);
  hashComptimeRead(state, {}, *contents);
  return contents;
}

void comptimeFileCall(ComptimeState& state, Id<SyntaxNode> call, std::string_view callName) {
  std::optional<std::vector<std::string>> arguments = stringArguments(state, call, callName);
  if (!arguments) return;
  const std::string& written = arguments->front();
  std::string directory = resolveComptimePath(state, written);
  std::vector<std::string> patterns(arguments->begin() + 1, arguments->end());
  VirtualFileSystem& files = state.context.vfs;
  if (!isVfsDirectory(files, directory)) {
    comptimeError(state, call,
                  joinTexts("comptime.", callName, ": '", written, "' is no directory (looked for ",
                            directory, ")"));
    return;
  }
  std::vector<std::string> matches = listMatchingFiles(files, directory, patterns);
  if (matches.empty()) {
    std::string message = joinTexts("no file in '", written, "' matches");
    // Comparing addresses finds the first pattern even if a later one has the same text. Two
    // patterns give: matches '*.txt', '*.png'.
    for (const std::string& pattern : patterns) {
      message += joinTexts(&pattern == &patterns[0] ? " '" : ", '", pattern, "'");
    }
    comptimeError(state, call,
                  patterns.empty() ? joinTexts("the directory '", written, "' has no files")
                                   : std::move(message));
    return;
  }
  // One key stands for the whole call: the marked directory, then each pattern behind a line
  // break. It is recorded before the matches are read.
  std::string key = directoryReadMarker + directory;
  for (const std::string& pattern : patterns) key += joinTexts('\n', pattern);
  recordComptimeRead(state, key);

  std::vector<Id<SyntaxNode>> pairs;
  SourceLocation location = state.tree.nodes[call].location;
  for (const std::string& match : matches) {
    std::string path = joinTexts(directory, '/', match);
    std::optional<std::string> contents = readRegularFile(files, path);
    if (!contents) {
      comptimeError(state, call, joinTexts("'", path, "' cannot be read"));
      return;
    }
    // The name is relative to the directory, such as deep/d.txt, both in the hash and in the pair.
    hashComptimeRead(state, match, *contents);
    pairs.push_back(newFilePair(state, location, match, *contents));
  }
  // The node changes in place, so parents that refer to its id now see the list. The callee is
  // cleared and the pairs take the place of the arguments. This comes last, so a failed read
  // leaves the call as it was.
  state.tree.nodes[call].kind = NodeKind::ListExpr;
  state.tree.nodes[call].childA = {};
  setChildList(state.tree, call, pairs);
}

}  // namespace rung
