#pragma once

#include <cstdint>
#include <string_view>

#include "support/table.h"

namespace rung {

enum class TypeKind : uint8_t;
struct CheckerState;
struct Declaration;
struct Function;
struct Module;
struct SyntaxNode;
struct Type;

/// Reports the use of a member that another module added to the declaration, where that module is
/// not imported. The description begins the message: "the field 'x'".
void checkAddedMemberUse(CheckerState& state, Id<SyntaxNode> node, Id<Declaration> declaration,
                         std::string_view description, Id<Module> module);
void checkAddedFunctionUse(CheckerState& state, Id<SyntaxNode> node, Id<Declaration> declaration,
                           Id<Function> function);

/// The element type of a type of that kind, also through a nullable; none otherwise.
Id<Type> expectedElementType(const CheckerState& state, Id<Type> type, TypeKind kind);

}  // namespace rung
