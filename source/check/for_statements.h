#pragma once

#include <cstdint>
#include <string_view>

#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

void checkForStatement(CheckerState& state, Id<SyntaxNode> statement);

/// What a "for" goes over.
enum class IterationKind : int8_t {
  Range,
  List,
  Array,
  String,
  Map,
  Enumeration,
  IndexedList,
  IndexedArray,
  MapEntries,
  Pool,
  None = -1,
};

/// The kind and the types of the values that each pass provides.
struct Iteration {
  IterationKind kind = IterationKind::None;
  Id<Type> first{};
  Id<Type> second{};
};

/// The arguments of "range(...)"; `loop` gets the type of the numbers.
Iteration checkRangeIteration(CheckerState& state, Id<SyntaxNode> loop, Id<SyntaxNode> call);
/// True for "value.name()".
bool isNoArgMethodCall(const CheckerState& state, Id<SyntaxNode> node, std::string_view name);

}  // namespace rung
