#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "model/compilation_context.h"

namespace rung {

enum class ComptimeValueKind : uint8_t { None, Bool, Integer, String };

/// The result of a compile-time expression. None: there is no value, which has been reported.
struct ComptimeValue {
  ComptimeValueKind kind = ComptimeValueKind::None;
  int64_t integer = 0;  // of booleans 1 or 0
  Text text{};

  bool isTrue() const { return kind == ComptimeValueKind::Bool && integer == 1; }
  explicit operator bool() const { return kind != ComptimeValueKind::None; }
  friend bool operator==(const ComptimeValue&, const ComptimeValue&) = default;
};

inline ComptimeValue comptimeBool(bool value) { return {ComptimeValueKind::Bool, value}; }
inline ComptimeValue comptimeInteger(int64_t value) { return {ComptimeValueKind::Integer, value}; }
inline ComptimeValue comptimeString(std::string_view text) {
  return {ComptimeValueKind::String, 0, Text(text)};
}
inline constexpr std::string_view trueText = "true";
inline constexpr std::string_view falseText = "false";
std::string comptimeValueText(const ComptimeValue& value);

/// The compile-time evaluation of one source file.
struct ComptimeState {
  CompilationContext& context;
  SyntaxTree& tree;
  std::string filePath;
  int32_t firstNode = 0;           // of the file
  std::vector<uint8_t> discarded;  // for each node of the file: 1 in a body that was not chosen
  std::vector<std::pair<int32_t, int32_t>> selectedRanges;  // first node and end of chosen bodies
  Set<Id<SyntaxNode>> faultyNodes;                          // those that have an error
};

// --- Evaluation ---

ComptimeValue evalComptime(ComptimeState& state, Id<SyntaxNode> node);
/// Anything but a boolean is reported and counts as false.
bool evalComptimeCondition(ComptimeState& state, Id<SyntaxNode> node);
/// Empty, and reported, when it is no string; `what` names the place that needs one.
Text evalComptimeString(ComptimeState& state, Id<SyntaxNode> node, std::string_view what);

/// Reports at the node, unless it has an error already: some nodes are evaluated twice. None then.
Id<Diagnostic> comptimeError(ComptimeState& state, Id<SyntaxNode> node, std::string message,
                             std::string_view note = {});
ComptimeValue reportNotEvaluable(ComptimeState& state, Id<SyntaxNode> node);

void replaceWithLiteral(ComptimeState& state, Id<SyntaxNode> node, const ComptimeValue& value);
/// Turns a literal into a minus before a copy of it.
void negateLiteralNode(ComptimeState& state, Id<SyntaxNode> node);
/// Copies everything but the places of the node.
void copyTreeNode(ComptimeState& state, Id<SyntaxNode> destination, Id<SyntaxNode> source);

// --- Properties and calls ---

/// The names behind `comptime` in a chain of member accesses, joined by dots; empty when the chain
/// begins with anything else.
std::string comptimePath(const ComptimeState& state, Id<SyntaxNode> node);
bool isComptimeCall(std::string_view path);
bool isErrorCall(std::string_view path);

ComptimeValue comptimeProperty(ComptimeState& state, std::string_view path, Id<SyntaxNode> node);
/// The words that the property behind the node can have; none for most.
std::vector<std::string_view> knownPropertyValues(const ComptimeState& state, Id<SyntaxNode> node);
/// Reports a string literal that the property behind the other node can never have.
void checkComparedLiteral(ComptimeState& state, Id<SyntaxNode> pathNode, Id<SyntaxNode> literal);

/// Evaluates the call in place. Calls of other things are left alone.
void comptimeCall(ComptimeState& state, Id<SyntaxNode> call);
ComptimeValue comptimeDefined(ComptimeState& state, Id<SyntaxNode> call);
/// The literal that holds the value; none after a report.
Id<SyntaxNode> comptimeDefineValue(ComptimeState& state, Id<SyntaxNode> call);

// --- Files ---

/// The contents of the file that the call names. None after a report.
std::optional<std::string> readComptimeFile(ComptimeState& state, Id<SyntaxNode> call,
                                            std::string_view callName);
/// Turns the call into a list of pairs: path and contents of each file.
void comptimeFileCall(ComptimeState& state, Id<SyntaxNode> call, std::string_view callName);

// --- Passes over a file ---

/// Appends the item to `kept`; a conditional gives way to the items of its chosen body.
void filterModuleItem(ComptimeState& state, Id<SyntaxNode> item, std::vector<Id<SyntaxNode>>& kept);
/// Resolves the conditionals inside an item.
void filterDeclarationMembers(ComptimeState& state, Id<SyntaxNode> item);
/// Evaluates what is left and reports wrong uses of `comptime`.
void scanComptime(ComptimeState& state);

}  // namespace rung
