#pragma once

#include <string_view>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Function;
struct NestedBody;
struct SyntaxNode;

/// "start call()".
void checkStartCall(CheckerState& state, Id<SyntaxNode> statement);
/// "start:" and a block.
void checkStartBlock(CheckerState& state, Id<SyntaxNode> statement);
/// "emit event(arguments)".
void checkEmit(CheckerState& state, Id<SyntaxNode> statement);
/// "on object.event(parameters):" and a block.
void checkOn(CheckerState& state, Id<SyntaxNode> statement);
/// "off object.event".
void checkOff(CheckerState& state, Id<SyntaxNode> statement);

/// What messages call the block.
std::string_view nestedBodyText(const NestedBody& body);

/// Decides how each captured local is stored, reports captures that are not allowed, and makes the
/// type of the environment. Called for every nested body of a function after the function's body.
void finishNestedBody(CheckerState& state, Id<NestedBody> body);

}  // namespace rung
