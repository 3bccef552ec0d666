#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "lir/control_flow.h"
#include "lir/low_ir_builder.h"

namespace rung {

/// The registers that values may get, the best first. Integers and floats have numbers of their
/// own.
struct RegisterLists {
  std::vector<int> savedIntegers;  // a callee keeps them
  std::vector<int> savedFloats;
  std::vector<int> scratchIntegers;  // a call destroys them
  std::vector<int> scratchFloats;
};

/// What counts as living across a call.
struct CallRules {
  bool parametersCross = true;  // every parameter, whether there is a call or not
  bool lastUsesCross = true;    // the arguments that nothing uses behind the call
  /// Those of calls in the platform's convention, when other calls spare them.
  bool platformArgumentsCross = false;
};

/// Positions count instructions in steps of two. Ranges that only touch do not overlap.
struct LiveRange {
  int start = 0;
  int end = 0;
};

constexpr int noRegister = -1;

/// Gives the values of a function registers. A back end first fills `ties` and
/// `preferredRegisters` for them.
struct RegisterAllocator {
  const LowIrModule& module;
  CallRules rules{};
  bool singleClass = false;  // floats compete with integers: for slots in memory
  /// Values that are read wherever this one is used, because its users compute it themselves.
  Column<LirNode, std::array<Id<LirNode>, 2>> ties{};
  Column<LirNode, int8_t> preferredRegisters{};
  Column<LirNode, int32_t> candidateIndex{};  // -1 between allocations
};

/// Makes room for all nodes of the module.
void growRegisterAllocator(RegisterAllocator& allocator);

/// The blocks of a function and the loops around them, by their positions.
struct FunctionShape {
  BlockEdges successors;
  std::vector<int> loopDepth;
  std::vector<uint8_t> isInnermostHeader;  // of a loop without loops inside
};

FunctionShape analyzeShape(const LowIrModule& module, Id<LirFunction> function);

/// A register for each candidate, or `noRegister` when there was none left.
std::vector<int> allocateRegisters(RegisterAllocator& allocator, Id<LirFunction> function,
                                   const FunctionShape& shape,
                                   const std::vector<Id<LirNode>>& candidates,
                                   const RegisterLists& registers);

}  // namespace rung
