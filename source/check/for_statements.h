#pragma once

#include <string_view>

#include "model/node_info.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct Type;

void checkForStatement(CheckerState& state, Id<SyntaxNode> statement);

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
