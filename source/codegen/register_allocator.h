#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "lir/control_flow.h"
#include "lir/function_nodes.h"
#include "lir/low_ir_builder.h"
#include "support/map.h"

namespace rung {

/// The registers that values may get, the best first. Integers and floats have numbers of their
/// own.
struct RegisterLists {
  std::vector<int> savedIntegers;  // a callee keeps them
  std::vector<int> savedFloats;
  std::vector<int> scratchIntegers;  // a call destroys them
  std::vector<int> scratchFloats;
  std::vector<int> guardedIntegers;  // the same, and single operations destroy them, too
  bool areSlots = false;             // in memory: the saved ones cost nothing
};

/// The guarded registers that an operation destroys, as bits. Its operands are never there, and
/// with `late` its result neither.
struct RegisterClobbers {
  uint32_t registers = 0;
  bool late = false;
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

/// What is there of the function's frame where a block runs.
enum class BlockFrame : uint8_t {
  Made,
  Starts,  // the block makes it first
  None,    // rare calls make one for themselves
};

/// Registers as bits by their numbers.
struct RegisterSets {
  uint32_t integers = 0;
  uint32_t floats = 0;
};

/// What a function keeps itself across a call, since the callee destroys it.
struct KeptRegisters {
  RegisterSets saved;     // before the call
  RegisterSets restored;  // behind it
};

/// Gives the values of a function registers. A back end first fills `ties` and
/// `preferredRegisters` for them, and `clobbers` for the operations when it has guarded registers.
struct RegisterAllocator {
  const LowIrModule& module;
  CallRules rules{};
  bool singleClass = false;  // floats compete with integers: for slots in memory
  FunctionNodes nodes{};
  /// Values that are read wherever this one is used, because its users compute it themselves.
  FunctionColumn<std::array<Id<LirNode>, 2>> ties{nodes};
  FunctionColumn<int8_t> preferredRegisters{nodes};
  FunctionColumn<RegisterClobbers> clobbers{nodes};
  FunctionColumn<int32_t> candidateIndex{nodes};  // -1 between allocations
  /// Of each block, as long as what runs without a frame uses no register of the caller. Empty:
  /// there is one everywhere.
  std::vector<BlockFrame> frames{};
  Map<Id<LirNode>, KeptRegisters> keptAcrossCalls{};
  /// The registers of values that live where a block starts, by the positions of the blocks.
  std::vector<RegisterSets> neededAtStart{};
};

/// Calls `use` with the value and with those that are read behind it when its users compute it.
template <typename Use>
void forEachRead(const RegisterAllocator& allocator, Id<LirNode> value, const Use& use) {
  use(value);
  for (Id<LirNode> tied : allocator.ties[value]) {
    if (tied) forEachRead(allocator, tied, use);
  }
}
/// The same for every value that the node reads.
template <typename Use>
void forEachRead(const RegisterAllocator& allocator, const LirNode& node, const Use& use) {
  for (Id<LirNode> value : lirUsedValues(allocator.module, node)) {
    forEachRead(allocator, value, use);
  }
}

/// Forgets the function before.
void beginRegisterAllocation(RegisterAllocator& allocator, Id<LirFunction> function);

/// The blocks of a function and the loops around them, by their positions.
struct FunctionShape {
  BlockEdges successors;
  std::vector<int> loopDepth;
  /// The same without the loops in which the function calls itself: their rounds are not more than
  /// its calls.
  std::vector<int> quietDepth;
  /// Of a loop without loops inside, some without calls. The function does not call itself there.
  std::vector<uint8_t> startsQuickRounds;
  std::vector<uint8_t> rarity;       // see `findRareBlocks`
  std::vector<uint8_t> callsItself;  // the function there
};

FunctionShape analyzeShape(const LowIrModule& module, Id<LirFunction> function);

/// Corrects `clobbers` for a choice of registers: operations on values without one may need more.
using ClobberUpdate = std::function<void(std::span<const int> choice)>;

/// A register for each candidate, or `noRegister` when there was none left. With guarded registers
/// the choice is made again until no operation destroys a value that is still needed.
std::vector<int> allocateRegisters(RegisterAllocator& allocator, Id<LirFunction> function,
                                   const FunctionShape& shape,
                                   const std::vector<Id<LirNode>>& candidates,
                                   const RegisterLists& registers,
                                   const ClobberUpdate& updateClobbers = {});

}  // namespace rung
