#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "model/types.h"
#include "support/map.h"
#include "support/text.h"

namespace rung {

enum class Builtin : uint8_t;  // model/builtins.h

/// Finds what a name means among the built-in types, functions and methods.
struct BuiltinNames {
  BuiltinNames();

  Map<Text, TypeKind> types;
  Map<Text, Builtin> functions;
  Map<std::pair<TypeKind, Text>, Builtin> methods;  // by the kind of the receiver
};

/// The word for one of the kinds that have a name of their own, `Bool` to `String`.
std::string_view builtinTypeWord(TypeKind kind);

}  // namespace rung
