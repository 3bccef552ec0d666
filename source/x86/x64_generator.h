#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "codegen/early_return.h"
#include "codegen/float_pool.h"
#include "codegen/parallel_moves.h"
#include "codegen/runtime_routines.h"
#include "x86/common_selection.h"
#include "x86/emitter.h"

// The parts of the x86-64 back end and the state that they share.
//
// Functions call each other with the arguments in rcx, rdx, r8 and r9, or xmm0 to xmm3, by their
// position, the others on the stack above 32 free bytes. They keep rbx, rbp, rsi, rdi, r12 to r15
// and xmm10 to xmm15, on Windows xmm6 to xmm15. No value lives in rax, xmm0 and xmm1 from one
// operation to the next, except for a result that only the next one reads. In rcx, rdx, r10 and r11
// values live only where no operation needs these registers: see `planClobbers`. What stands in a
// register or slot above the width of a value is undefined.
namespace rung {

/// An entry of a jump table: the distance from the table to a block.
struct TableFixup {
  int64_t field = 0;
  int64_t table = 0;
  Id<LirBlock> target{};
};

/// Registers for the operands of an operation that have none.
struct OperandScratch {
  static constexpr int order[] = {rax, r10, r11};
  int taken = 0;

  int take() {
    check(taken < int(std::size(order)), "an operation needs at most three registers");
    return order[taken++];
  }
};

struct X64Generator : FunctionPlan {
  X86Emitter emitter;

  // For the whole module.
  GrowthThunks growthThunks{};
  BlockRoutines blockRoutines{};
  FloatPool floatPool{};

  // The current function.
  int64_t functionAlignment = 16;
  std::vector<TableFixup> tableFixups{};
  std::vector<int64_t> tableAddressFields{};  // of the instructions that load addresses of tables
  int64_t checkJump = -1;                     // field of the jump to the growth stub
  int64_t checkResume = 0;
  int64_t epilogue = -1;
  EarlyReturn earlyReturn{};
  bool returnsByJump = false;       // the call before the return has become a jump
  bool onlySavesRegisters = false;  // and calls make the rest of the frame

  /// r15 holds the address of the `ThreadBlock`.
  bool keepsBlockInRegister() const { return reservedRegister == r15; }
};

extern const MachineRules x64Rules;
/// There functions of the program keep for each other what the system's functions keep.
extern const MachineRules x64WindowsRules;

constexpr int x64ArgumentRegisters[] = {rcx, rdx, r8, r9};
constexpr int platformIntegerRegisters[] = {rdi, rsi, rdx, rcx, r8, r9};

inline bool fitsInt32(int64_t value) { return value == int32_t(value); }

// --- Frame ---

/// Places of the arguments of a function of the program, which also have slots on the stack.
std::vector<ArgumentPlace> ownPlaces(std::span<const LirValueType> types);
/// Lets operations read their second operand from memory, and branches what they compare.
void foldX64Operands(FunctionPlan& plan, Id<LirBlock> block);
/// How a node turns a value that joins two shifts of it.
struct Rotation {
  Id<LirNode> value{};  // none for all other nodes
  bool isLeft = false;
  int bits = 0;
  Id<LirNode> count{};  // in place of `bits`: its lower bits count
};
Rotation rotationOf(const FunctionPlan& plan, const LirNode& node);
/// What a node computes that adds 1 to a number when a truth value holds.
struct CountedTruth {
  Id<LirNode> truth{};  // none for all other nodes
  Id<LirNode> number{};
};
CountedTruth countedTruth(const FunctionPlan& plan, const LirNode& node);
/// Whether the sum moves the bits of its second operand itself.
bool isScaledSum(const FunctionPlan& plan, const LirNode& sum);
/// Whether the select takes the sign off a number.
bool isAbsoluteValue(const FunctionPlan& plan, const LirNode& select);
/// Whether the value is a load that its only user does.
bool isLoadedByUser(const FunctionPlan& plan, Id<LirNode> value);
/// Tells the allocator which of rcx, rdx, r10 and r11 each operation destroys, given the places of
/// its operands. Has to know what the functions that select instructions do.
void planClobbers(FunctionPlan& plan);
/// The exponent when the operation is a signed quotient by a power of 2 that needs no register
/// besides that of its result; else 0.
int shiftedQuotient(const FunctionPlan& plan, const LirNode& division);
/// Whether a division leaves this operand where it is while it works.
bool isDividedInPlace(const FunctionPlan& plan, const LirNode& division, Id<LirNode> operand);
/// Whether the select makes 1 and 0 of a condition.
bool isTruthNumber(const FunctionPlan& plan, const LirNode& select);
/// These and the others that the operation may change, besides the register of its result.
uint32_t changeableRegisters(const FunctionPlan& plan, Id<LirNode> node);
bool needsStackCheck(const X64Generator& generator);
void emitPrologue(X64Generator& generator);
void makeFrame(X64Generator& generator);
/// Restores the registers of the caller.
void removeFrame(X64Generator& generator);
/// Around a call where the function has no frame.
void enterCallFrame(X64Generator& generator);
void leaveCallFrame(X64Generator& generator);
void loadThreadBlockAddress(X64Generator& generator, int reg);
/// The thread's word for the address of its block.
void loadThreadSlot(X64Generator& generator, int to);
void storeThreadSlot(X64Generator& generator, int from);

// --- Values ---

/// The register that holds the value; `scratch`, after it was loaded there, when it has none.
int integerIn(X64Generator& generator, Id<LirNode> value, int scratch);
int integerIn(X64Generator& generator, Id<LirNode> value, OperandScratch& scratch);
void loadInteger(X64Generator& generator, int reg, Id<LirNode> value);
/// Whether the value, or what its user reads to compute it, is in the integer register.
bool reads(const X64Generator& generator, Id<LirNode> value, int reg);
/// Puts a result into place that was made in `resultRegister`.
void storeResult(X64Generator& generator, Id<LirNode> value, int reg);
/// The float where it stands in memory, so that an instruction can read it there.
std::optional<X86Memory> floatInMemory(X64Generator& generator, Id<LirNode> value);
/// The operand for memory at the address.
X86Memory memoryOperand(X64Generator& generator, Id<LirNode> address, OperandScratch& scratch);

// --- Instructions ---

void selectLoad(X64Generator& generator, Id<LirNode> node);
void selectStore(X64Generator& generator, const LirNode& node);
void selectCopy(X64Generator& generator, const LirNode& node);
void selectFill(X64Generator& generator, const LirNode& node);
void selectSum(X64Generator& generator, Id<LirNode> node);
void selectCount(X64Generator& generator, Id<LirNode> node, const CountedTruth& count);
void selectProduct(X64Generator& generator, Id<LirNode> node);
void selectDivision(X64Generator& generator, Id<LirNode> node);
void selectShift(X64Generator& generator, Id<LirNode> node);
void selectUnary(X64Generator& generator, Id<LirNode> node);
void selectCompare(X64Generator& generator, Id<LirNode> node);
void selectTruncate(X64Generator& generator, Id<LirNode> node);
void selectExtension(X64Generator& generator, Id<LirNode> node);
void selectFloatToInteger(X64Generator& generator, Id<LirNode> node);
void selectIntegerToFloat(X64Generator& generator, Id<LirNode> node);
void selectBitCast(X64Generator& generator, Id<LirNode> node);
void selectJoinedFloats(X64Generator& generator, Id<LirNode> node);
void selectGroupItem(X64Generator& generator, Id<LirNode> node);
void selectEachInteger(X64Generator& generator, Id<LirNode> node);
void selectSwitch(X64Generator& generator, const LirNode& node);
/// The condition under which the truth value holds, in the flags.
X86Condition emitCondition(X64Generator& generator, Id<LirNode> condition);
/// Emits the compare and returns the condition under which it holds.
X86Condition emitIntegerCompare(X64Generator& generator, const LirNode& compare);
/// The second operand wherever it lives.
void emitAluValue(X64Generator& generator, X86Alu operation, int reg, Id<LirNode> value, bool wide,
                  OperandScratch& scratch);
void selectSelect(X64Generator& generator, Id<LirNode> node);
void selectIntrinsic(X64Generator& generator, Id<LirNode> node);
/// Makes r10 the `ThreadBlock` of this thread.
void emitSetThreadBlock(X64Generator& generator);
void selectCall(X64Generator& generator, Id<LirNode> node);
void selectReturn(X64Generator& generator, const LirNode& node);
/// To foreign code on systems with a convention of its own.
void selectPlatformCall(X64Generator& generator, Id<LirNode> node);
void emitPlatformParameters(X64Generator& generator);
/// Bytes of the frame that a foreign call needs besides the area for its arguments.
int32_t platformAreaSize(const FunctionPlan& plan, const LirNode& call);
/// Loads a constant into the place of a phi.
void loadPhiConstant(X64Generator& generator, Id<LirNode> phi, Id<LirNode> value);
/// r10: destination, r11: source or byte, rcx: count.
void emitBlockRoutineCall(X64Generator& generator, BlockRoutine routine);

// --- Moves that happen all at once ---

using RegisterMove = ParallelMove<int>;
/// Changes rax.
void emitIntegerMoves(X86Emitter& emitter, std::vector<RegisterMove> moves);
/// Of arguments or parameters: between xmm0 to xmm3 and the registers in which values live.
void emitFloatMoves(X86Emitter& emitter, std::vector<RegisterMove> moves);

// --- Code behind and after the functions ---

void emitRuntimeRoutines(X64Generator& generator);

void generateFunction(X64Generator& generator, Id<LirFunction> function);

}  // namespace rung
