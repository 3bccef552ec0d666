#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "codegen/register_allocator.h"
#include "lir/low_ir_builder.h"
#include "object/object_module.h"
#include "support/side_column.h"
#include "vm/bytecode_opcode.h"

namespace rung {

/// How the instructions get at a value.
enum class BytecodeValueState : uint8_t {
  Computed,       // where it stands, into its slot
  Immediate,      // an integer that only stands in instructions: no code, no slot
  EntryConstant,  // of a loop: loaded once at the start of the function
  FoldedAddress,  // a pointer plus a small number, used by loads and stores only: they add it
};

/// What is known of the uses of a value.
enum BytecodeUse : uint8_t {
  UsedOnce = 1,
  UsedAgain = 2,
  UsedFromSlot = 4,      // as an operand that no instruction can hold as a number
  UsedAsPlainValue = 8,  // other than as the address of a load or a store
};

struct BytecodeValue {
  int32_t slot = -1;         // byte offset in the frame; -1: none
  int32_t objectOffset = 0;  // of a `StackSlot`: where its object lies
  BytecodeValueState state = BytecodeValueState::Computed;
  uint8_t uses = 0;  // of `BytecodeUse`
};

struct BytecodeBlock {
  int32_t index = -1;  // its place in the function
  int64_t codeStart = -1;
};

struct BytecodeFunction {
  int64_t codeStart = -1;  // -1: no code
  int64_t codeEnd = -1;
  int64_t slotCount = 0;
  int64_t objectBytes = 0;
};

/// A code word that holds an address, or the index of the function that a call names.
struct BytecodeRelocation {
  int64_t position = 0;
  Id<LirSymbol> symbol{};
  bool isCallee = false;
};

struct PendingJump {
  int64_t site = 0;
  Id<LirBlock> target{};
};

/// The code of all functions so far, and what is known of the one that is being compiled. A frame
/// holds the parameters, the other values and three scratch slots; the stack objects follow.
struct BytecodeCompiler {
  LowIrModule& module;
  std::vector<std::string>& errors;
  std::vector<uint64_t> code;
  SideColumn<LirFunction, BytecodeFunction> functions;
  std::vector<BytecodeRelocation> relocations;
  std::vector<int64_t> jumpSites;   // words that hold a position in the code
  std::vector<CallSite> callSites;  // offsets in bytes

  Id<LirFunction> currentFunction{};
  Id<LirBlock> currentBlock{};
  Id<LirBlock> nextBlock{};  // the one that follows in the code
  bool isCopying = false;    // a block in place of a jump to it
  SideColumn<LirBlock, BytecodeBlock> blocks;
  int64_t frameBytes = 0;  // offset of the first scratch slot
  std::vector<PendingJump> pendingJumps;
  RegisterAllocator allocator{.module = module, .singleClass = true};  // slots are its registers
  FunctionColumn<BytecodeValue> values{allocator.nodes};
};

/// Appends the code of one function. What cannot be compiled is reported and becomes a trap.
void compileBytecodeFunction(BytecodeCompiler& compiler, Id<LirFunction> function);

/// Rewrites a function that has more values at once than there are slots: only those that are soon
/// used stay values, the others wait in an object of the frame.
void keepValuesInMemory(LowIrModule& module, Id<LirFunction> function);

void reportBytecodeError(BytecodeCompiler& compiler, std::string_view message);

// Words

inline void emitBytecodeWord(BytecodeCompiler& compiler, BytecodeOpcode opcode, int64_t d = 0,
                             int64_t a = 0, int64_t b = 0) {
  compiler.code.push_back(bytecodeWord(opcode, d, a, b));
}
inline void emitRawWord(BytecodeCompiler& compiler, int64_t word) {
  compiler.code.push_back(uint64_t(word));
}
void emitConstant(BytecodeCompiler& compiler, int64_t slot, int64_t value);
/// A word that the address of the symbol, or the called function, will fill.
void emitSymbolWord(BytecodeCompiler& compiler, Id<LirSymbol> symbol, bool isCallee);

// Operands

inline int64_t slotOf(const BytecodeCompiler& compiler, Id<LirNode> value) {
  return compiler.values[value].slot;
}
inline int64_t scratchSlot(const BytecodeCompiler& compiler, int index) {
  return compiler.frameBytes + 8 * index;
}
/// Whether an integer's slot holds zeros above its width.
bool isZeroExtended(const LowIrModule& module, Id<LirNode> value);
/// The slot of the value with all 64 bits in order: slots of narrower values may hold anything
/// above their width. Extends into the scratch slot when that is needed.
int64_t widenValue(BytecodeCompiler& compiler, Id<LirNode> value, bool isSigned, int scratch);

/// Whether the node clears the upper 32 bits, which an instruction of its own does.
bool keepsLowHalf(const LowIrModule& module, const LirNode& node);
constexpr int noImmediate = -1;
/// Which operand of the node the instruction holds as a number: 0, 1 or `noImmediate`.
int immediateOperand(const LowIrModule& module, const LirNode& node);
/// The number of that operand, as the other operand's type reads it.
int64_t immediateValue(const LowIrModule& module, const LirNode& node, int operand);

/// Whether the compare becomes a part of the branch that ends the block, which alone uses it.
bool isFusedCompare(const BytecodeCompiler& compiler, Id<LirBlock> block, Id<LirNode> compare);

// Steps of `compileBytecodeFunction`

/// Gives the values of the current function their slots, of which values with separate lifetimes
/// share one. The number of slots.
int64_t assignBytecodeSlots(BytecodeCompiler& compiler, const FunctionShape& shape);
void loadConstant(BytecodeCompiler& compiler, Id<LirNode> id);
void selectBytecode(BytecodeCompiler& compiler, Id<LirNode> node);
/// The same for terminators.
void selectTransfer(BytecodeCompiler& compiler, const LirNode& node);
/// A compare, either into the slot `destination` or, when that is -1, as a jump whose target word
/// the caller appends.
void selectCompare(BytecodeCompiler& compiler, const LirNode& node, int64_t destination,
                   bool inverted);

}  // namespace rung
