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
  Map<Id<Type>, Set<Id<Type>>> known{};
};

/// The types of all that a value of the type leads to. Its own is among them only when it can lead
/// to others of its kind.
const Set<Id<Type>>& reachableTypes(ReachableTypes& state, Id<Type> from);

}  // namespace rung
