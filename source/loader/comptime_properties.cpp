/*
 * Answers what a property of the compile-time namespace is worth for the current target. A chain
 * of member accesses is first flattened into a dotted path, which is then matched against the
 * known names and the target record. Unknown or reserved names are reported and yield no value.
 * The same path also gives the closed set of words a property can have, with which comparisons
 * against impossible literals are caught.
 */
#include <algorithm>

#include "frontend/contextual_words.h"
#include "loader/comptime_state.h"

namespace rung {
namespace {

// A source file whose path begins with this prefix may read the reserved properties.
constexpr std::string_view coreFiles = "<lib>/core/";
constexpr std::string_view platformTestPrefix = "is_";

std::vector<std::string_view> platformWords() {
  std::vector<std::string_view> words;
  // Counts from 0 up to and including Last, so the enumeration must have no gaps and Last must
  // stay its highest value.
  for (int i = 0; i <= int(Platform::Last); i++) words.push_back(platformWord(Platform(i)));
  return words;
}

std::vector<std::string_view> architectureWords() {
  std::vector<std::string_view> words;
  for (int i = 0; i <= int(Architecture::Last); i++) {
    words.push_back(architectureWord(Architecture(i)));
  }
  return words;
}

bool isUnix(Platform platform) {
  return platform == Platform::Linux || platform == Platform::MacOs ||
         platform == Platform::Android;
}

/// Properties that only the core of the library may read.
ComptimeValue coreProperty(ComptimeState& state, Id<SyntaxNode> node, std::string_view path,
                           bool value, std::string_view note) {
  // The check goes by the path of the source file being evaluated. The caller has already worked
  // out the value, which is dropped when access is refused.
  if (state.filePath.starts_with(coreFiles)) return comptimeBool(value);
  comptimeError(state, node, joinTexts("'comptime.", path, "' is reserved for the library"), note);
  return {};
}

ComptimeValue unknownProperty(ComptimeState& state, Id<SyntaxNode> node, std::string_view path) {
  // The list is kept by hand: a new public property needs its name here too. The reserved ones are
  // left out.
  comptimeError(state, node, joinTexts("there is no property 'comptime.", path, "'"),
                "the properties are platform, architecture, pointer_bits, is_windows, is_linux, "
                "is_macos, is_android, is_web, is_unix, optimize and debug_names");
  return {};
}

}  // namespace

std::string comptimePath(const ComptimeState& state, Id<SyntaxNode> node) {
  std::vector<Text> names;
  // Walks from the outermost access inwards, so the names are gathered in reverse:
  // comptime.platform.trim gives trim, then platform.
  while (node && state.tree.nodes[node].kind == NodeKind::MemberExpr) {
    names.push_back(state.tree.nodes[node].text);
    node = state.tree.nodes[node].childA;
  }
  // The chain must end at the bare namespace name. That name without any member also gives an
  // empty path.
  if (!node || names.empty() || state.tree.nodes[node].kind != NodeKind::NameExpr ||
      state.tree.nodes[node].text != compileTimeNamespaceName) {
    return {};
  }
  std::string path = names.back().string();
  // Starts at the second last entry and runs down to 0, which restores the written order:
  // platform.trim. With a single name the body does not run.
  for (size_t i = names.size() - 1; i-- > 0;) path += joinTexts('.', names[i]);
  return path;
}

ComptimeValue comptimeProperty(ComptimeState& state, std::string_view path, Id<SyntaxNode> node) {
  const TargetRecord& target = state.context.target;
  constexpr std::string_view threadsNote =
      "it is for code of the library that runs on several threads";
  if (path == "platform") return comptimeString(platformWord(target.platform));
  if (path == "architecture") return comptimeString(architectureWord(target.architecture));
  if (path == "pointer_bits") return comptimeInteger(targetPointerBits(target));
  // is_web is split into the prefix and web, which is then compared with the target's word. A rest
  // that names no platform, such as unix, falls through to the tests below.
  if (path.starts_with(platformTestPrefix) &&
      platformOfWord(path.substr(platformTestPrefix.size()))) {
    return comptimeBool(path.substr(platformTestPrefix.size()) == platformWord(target.platform));
  }
  if (path == "is_unix") return comptimeBool(isUnix(target.platform));
  if (path == "optimize") return comptimeBool(target.optimize);
  if (path == "debug_names") return comptimeBool(target.debugNames);
  if (path == "extra_pass") {
    return coreProperty(state, node, path, target.usesThreads, threadsNote);
  }
  if (path == "extra_pass_web") {
    return coreProperty(state, node, path, target.usesWorkers, threadsNote);
  }
  if (path == "virtual_machine") {
    return coreProperty(state, node, path, target.useVirtualMachine,
                        "programs behave the same in the virtual machine and outside");
  }
  return unknownProperty(state, node, path);
}

std::vector<std::string_view> knownPropertyValues(const ComptimeState& state, Id<SyntaxNode> node) {
  std::string path = comptimePath(state, node);
  if (path == "platform") return platformWords();
  if (path == "architecture") return architectureWords();
  return {};
}

void checkComparedLiteral(ComptimeState& state, Id<SyntaxNode> pathNode, Id<SyntaxNode> literal) {
  const SyntaxNode& node = state.tree.nodes[literal];
  if (node.kind != NodeKind::StringExpr) return;
  std::vector<std::string_view> known = knownPropertyValues(state, pathNode);
  // An empty list means that the values are not a closed set or that the other side is no
  // property, so nothing can be ruled out.
  if (known.empty() || std::find(known.begin(), known.end(), node.text.view()) != known.end()) {
    return;
  }
  Id<Diagnostic> error =
      comptimeError(state, literal,
                    joinTexts("'", node.text, "' is never the value of comptime.",
                              comptimePath(state, pathNode)));
  std::string help = "it is one of ";
  for (std::string_view word : known) {
    help += joinTexts(word == known.front() ? "'" : ", '", word, "'");
  }
  // There is no diagnostic to extend when the literal already had an error.
  if (error) addHelp(state.context.diagnostics, error, help);
}

}  // namespace rung
