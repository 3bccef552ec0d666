#pragma once

#include <string_view>

#include "model/node_info.h"
#include "support/table.h"

namespace rung {

struct CheckerState;
struct Type;

void checkForStatement(CheckerState& state, Id<SyntaxNode> statement);

/// The kind of a source and the types of the values that it provides in each pass. None after an
/// error, which has been reported.
struct Iteration {
  IterationKind kind = IterationKind::None;
  Id<Type> first{};
  Id<Type> second{};

  explicit operator bool() const { return kind != IterationKind::None; }
};

bool isRangeCall(const CheckerState& state, Id<SyntaxNode> node);
/// The arguments of "range(...)"; `loop` gets the type of the numbers.
Iteration checkRangeIteration(CheckerState& state, Id<SyntaxNode> loop, Id<SyntaxNode> call);
/// True for "value.name()".
bool isNoArgMethodCall(const CheckerState& state, Id<SyntaxNode> node, std::string_view name);

}  // namespace rung
