#pragma once

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

/// Stands for any type in sets of types.
constexpr Id<Type> anyType{-2};
/// Stands for the records that may yet come to have an interface.
constexpr Id<Type> furtherTypes{-3};

struct ReachableTypes {
  CompilationContext& context;
  const IrProgram& program;
  bool followsRegistrations = true;  // to what foreign code can call
  Map<Id<Type>, Set<Id<Type>>> known{};
  Map<Id<Type>, Set<Id<Type>>> stored{};
};

/// The types of all that a value of the type leads to. Its own is among them only when it can lead
/// to others of its kind.
const Set<Id<Type>>& reachableTypes(ReachableTypes& state, Id<Type> from);
/// The type, and those of the values that lie within such an object, not behind a reference.
const Set<Id<Type>>& storedTypes(ReachableTypes& state, Id<Type> type);

}  // namespace rung
