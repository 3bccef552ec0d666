#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "arm64/arm64_emitter.h"
#include "codegen/early_return.h"
#include "codegen/float_pool.h"
#include "codegen/instruction_selection.h"
#include "codegen/parallel_moves.h"
#include "codegen/runtime_routines.h"
#include "model/target.h"
#include "support/side_column.h"

// The parts of the AArch64 back end and the state that they share.
//
// Functions of the program call each other as the platform's functions do: integers in x0 to x7,
// floats in v0 to v7, the others on the stack; they keep x19 to x28 and v8 to v15. Operations use
// x9, x10, x11, x16, x17, v16 and v17 for what has no register, and no value lives there. x18
// belongs to the platform. x28 holds the address of the `ThreadBlock` in programs with threads.
// What stands in a register or slot above the width of a value is undefined.
//
// A frame holds, from top to bottom: what `FunctionFrame` describes, then x29 and x30 of the
// caller, to which x29 points, then the arguments of calls.
namespace rung {

/// An entry of a jump table: the distance from the table to a block.
struct Arm64TableFixup {
  int64_t field = 0;
  int64_t table = 0;
  Id<LirBlock> target{};
};

/// Registers for the operands of an operation that have none.
struct Arm64Scratch {
  static constexpr int order[] = {x9, x10, x11};
  int taken = 0;

  int take() {
    check(taken < int(std::size(order)), "an operation needs at most three registers");
    return order[taken++];
  }
};

/// A load or store of 8 bytes, which can become one of a pair.
struct Arm64Access {
  int64_t end = -1;  // of the instruction; -1: there is none
  bool isLoad = false;
  bool isFloat = false;
  int reg = -1;
  int base = -1;
  int64_t offset = 0;
};

struct Arm64Generator : FunctionPlan {
  Arm64Emitter emitter;

  // For the whole module.
  GrowthThunks growthThunks{};
  BlockRoutines blockRoutines{};
  FloatPool floatPool{};
  FunctionColumn<Id<LirBlock>> foldableIn{
      allocator.nodes};  // of values that sums of their block can compute
  FunctionColumn<bool> extendsSign{allocator.nodes};  // loads that do so because a user wants it

  // The current function.
  int64_t functionAlignment = 16;
  int32_t outgoingBytes = 0;  // of the arguments at the end of the frame
  bool hasLongBranches = false;  // conditional branches may not reach everywhere
  bool hasNearBranches = false;  // even those that test a bit reach everywhere
  std::vector<Arm64TableFixup> tableFixups{};
  int64_t checkJump = -1;  // of the jump to the growth stub
  int64_t checkResume = 0;
  int64_t epilogue = -1;
  EarlyReturn earlyReturn{};
  bool returnsByJump = false;  // the call before the return has become a jump
  Arm64Access lastAccess{};
};

extern const MachineRules arm64Rules;

/// Blocks up to this size are copied and filled without a routine.
constexpr int64_t arm64UnrolledBytes = 128;
constexpr int32_t largestFrameUpdate = 496;  // with which pairs are pushed and popped

constexpr int arm64ArgumentRegisters[] = {x0, x1, x2, x3, x4, x5, x6, x7};
constexpr int arm64FloatArguments = 8;

// --- Folding ---

/// The exponent for constants 2^n + 1, by which one shifted sum multiplies.
std::optional<int> shiftForProduct(const LirNode& factor);

/// Makes constants that take several instructions before the loops that use them. Divisions by
/// constants get the factor with which they multiply as operand c.
void keepConstants(Arm64Generator& generator);

/// Lets sums take products and shifted values as operands, and loads extend signs.
void foldArm64Operands(FunctionPlan& plan, Id<LirBlock> block);
/// Whether the only user of the product or shifted value computes it.
bool isFoldedOperand(const Arm64Generator& generator, Id<LirNode> value);

// --- Frame ---

/// Where the arguments go: x8 for the address of a result, x0 to x7, v0 to v7, the stack.
std::vector<ArgumentPlace> argumentPlaces(const Arm64Generator& generator,
                                          std::span<const LirValueType> types,
                                          const LirSignature* signature,
                                          LirCallConvention convention);
/// Bytes on the stack that these places need, a multiple of 8.
int32_t stackBytesOf(std::span<const ArgumentPlace> places);
/// Memory of the frame by its displacement, which counts from where the function found the stack.
Arm64Memory frameMemory(const Arm64Generator& generator, int32_t displacement);
bool needsStackCheck(const Arm64Generator& generator);
void emitPrologue(Arm64Generator& generator);
void makeFrame(Arm64Generator& generator);
/// Restores the registers of the caller.
void removeFrame(Arm64Generator& generator);
/// Makes room on the stack. Touches each new page in order, so that the system can put memory
/// there. Changes x17.
void emitFrameAllocation(Arm64Emitter& emitter, int32_t size);
/// Around a call where the function has no frame.
void enterCallFrame(Arm64Generator& generator);
void leaveCallFrame(Arm64Generator& generator);
void loadThreadBlockAddress(Arm64Generator& generator, int reg);
/// Loads a word of the `ThreadBlock`.
void loadThreadWord(Arm64Generator& generator, int reg, int64_t word);

// --- Values ---

/// The register that holds the value; `scratch`, after it was loaded there, when it has none.
int integerIn(Arm64Generator& generator, Id<LirNode> value, int scratch);
int integerIn(Arm64Generator& generator, Id<LirNode> value, Arm64Scratch& scratch);
/// The same, or the register that reads as zero.
int integerOrZeroIn(Arm64Generator& generator, Id<LirNode> value, Arm64Scratch& scratch);
void loadInteger(Arm64Generator& generator, int reg, Id<LirNode> value);
/// With all 64 bits in order.
int extendedIn(Arm64Generator& generator, Id<LirNode> value, int scratch, bool isSigned);
void loadFloat(Arm64Generator& generator, int reg, Id<LirNode> value);
/// The same as `integerIn` for a float.
int floatIn(Arm64Generator& generator, Id<LirNode> value, int scratch);
/// Whether all bits above the width of the integer are zero.
bool hasZerosAbove(const Arm64Generator& generator, Id<LirNode> value);
/// Where to make the result: the register of the value, or `scratch`.
int placeOf(const Arm64Generator& generator, Id<LirNode> value, int scratch);
/// Puts a result into place that was made there.
void storeResult(Arm64Generator& generator, Id<LirNode> value, int reg);
/// The operand for `size` bytes of memory at the address.
Arm64Memory memoryOperand(Arm64Generator& generator, Id<LirNode> address, int size,
                          Arm64Scratch& scratch);

// --- Instructions ---

void selectLoad(Arm64Generator& generator, Id<LirNode> node);
void selectStore(Arm64Generator& generator, const LirNode& node);
void selectCopy(Arm64Generator& generator, const LirNode& node);
void selectFill(Arm64Generator& generator, const LirNode& node);
void selectSum(Arm64Generator& generator, Id<LirNode> node);
void selectProduct(Arm64Generator& generator, Id<LirNode> node);
void selectDivision(Arm64Generator& generator, Id<LirNode> node);
void selectShift(Arm64Generator& generator, Id<LirNode> node);
void selectFloatOperation(Arm64Generator& generator, Id<LirNode> node);
void selectUnary(Arm64Generator& generator, Id<LirNode> node);
void selectFloatNegate(Arm64Generator& generator, Id<LirNode> node);
void selectCompare(Arm64Generator& generator, Id<LirNode> node);
void selectTruncate(Arm64Generator& generator, Id<LirNode> node);
void selectExtension(Arm64Generator& generator, Id<LirNode> node);
void selectFloatToInteger(Arm64Generator& generator, Id<LirNode> node);
void selectIntegerToFloat(Arm64Generator& generator, Id<LirNode> node);
void selectFloatConversion(Arm64Generator& generator, Id<LirNode> node);
void selectBitCast(Arm64Generator& generator, Id<LirNode> node);
/// Emits the compare and returns the condition under which it holds.
Arm64Condition emitIntegerCompare(Arm64Generator& generator, const LirNode& compare);
Arm64Condition emitFloatCompare(Arm64Generator& generator, const LirNode& compare);
/// Jumps when the truth value is `expected`.
void emitJumpWhen(Arm64Generator& generator, Id<LirNode> condition, bool expected,
                  Id<LirBlock> target);
void selectSelect(Arm64Generator& generator, Id<LirNode> node);
void selectSwitch(Arm64Generator& generator, const LirNode& node);
void selectIntrinsic(Arm64Generator& generator, Id<LirNode> node);
/// Makes x28 the `ThreadBlock` of this thread.
void emitSetThreadBlock(Arm64Generator& generator, int block);
void selectCall(Arm64Generator& generator, Id<LirNode> node);
void selectReturn(Arm64Generator& generator, const LirNode& node);
void emitJumpToBlock(Arm64Generator& generator, Id<LirBlock> target);
/// Moves what the phis of the target take from the current block.
void emitPhiMoves(Arm64Generator& generator, Id<LirBlock> from, Id<LirBlock> target);
/// x9: destination, x10: source or byte, x11: count. Changes x16, x17, v16 and v17, too.
void emitBlockRoutineCall(Arm64Generator& generator, BlockRoutine routine);

// --- Moves that happen all at once ---

struct RegisterValue {
  Id<LirNode> value{};
  int reg = -1;
};
/// Loads each value into the register. None of these holds a value that is needed behind them.
void loadRegisters(Arm64Generator& generator, std::span<const RegisterValue> values);

using RegisterMove = ParallelMove<int>;
/// `spare` may be changed; no move reads or writes it.
void emitParallelMoves(Arm64Emitter& emitter, std::vector<RegisterMove> moves, int spare,
                       bool isFloat);

// --- Code behind and after the functions ---

void emitRuntimeRoutines(Arm64Generator& generator);

void generateFunction(Arm64Generator& generator, Id<LirFunction> function);

}  // namespace rung
