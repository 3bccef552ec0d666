#pragma once

#include <cstdint>
#include <string_view>

#include "frontend/token_kind.h"
#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// Where a type stands; decides which forms are allowed.
enum class TypeMode : uint8_t {
  Member,            // types and defaults of fields
  Parameter,         // of ordinary functions
  ForeignParameter,  // of foreign functions and callbacks
  Result,
  Local,  // a variable without a value
  Other,
};

struct TypeExprResult {
  Id<Type> type{};             // the invalid type after an error
  bool denotesType = false;    // false: a value was written, and this is its type
  bool isOutput = false;       // out(T), inout(T)
  bool isPointer = false;      // pointer(T)
  bool takesArgument = false;  // inout(T), out([T])
};

/// The type that an expression stands for, or the type of the value that it is.
TypeExprResult resolveTypeExpr(CheckerState& state, Id<SyntaxNode> node, TypeMode mode);

/// The reference type for &Name, parallel Name and @Name; the invalid type after an error that
/// begins with `form`.
Id<Type> requireReferenceType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type,
                              std::string_view form);
/// null(T) for the result of a built-in method; the invalid type after an error when T is nullable.
Id<Type> optionalResultType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type);

}  // namespace rung
