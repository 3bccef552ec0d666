#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "codegen/parallel_moves.h"
#include "codegen/register_allocator.h"
#include "model/target.h"
#include "x86/x64_emitter.h"

// The parts of the x86-64 back end and the state that they share.
//
// Functions call each other with the arguments in rcx, rdx, r8 and r9, or xmm0 to xmm3, by their
// position, the others on the stack above 32 free bytes. They keep rbx, rbp, rsi, rdi, r12 to r15
// and xmm6 to xmm15. No value lives in rax and xmm0 to xmm3 from one operation to the next, except
// for a result that only the next one reads. In rcx, rdx, r10 and r11 values live only where
// no operation needs these registers: see `planClobbers`. What stands in a register or slot above
// the width of a value is undefined.
namespace rung {

enum class X64LocationKind : uint8_t {
  None,         // no value, or the users compute it themselves
  Register,     // `data`: its number
  Slot,         // 8 bytes in the frame; `data`: displacement from rbp
  Constant,     // made anew for each use
  StackObject,  // the value is the address rbp + `data`
  Result,       // in rax or xmm0, for the next instruction
  Flags,        // a compare that its only user makes
  Address,      // base + offset or base + index, which the loads and stores that use it fold in
};

struct X64Location {
  X64LocationKind kind = X64LocationKind::None;
  int32_t data = 0;
};

/// A register that the function keeps for its caller, and where.
struct SavedRegister {
  int number = 0;
  int32_t displacement = 0;
};

/// What stands below rbp, from top to bottom: pushed registers, objects and slots, saved floats,
/// the areas for foreign calls, the arguments of calls.
struct X64Frame {
  int32_t size = 0;  // from rbp to rsp
  std::vector<int> pushed;
  std::vector<SavedRegister> savedFloats;
  int32_t platformArea = 0;  // displacements; see `selectPlatformCall`
  int32_t platformParameters = 0;
  bool makesCalls = false;
  bool hasObjects = false;  // whose addresses functions may get
  bool usesPlatformConvention = false;
};

struct BranchFixup {
  int64_t field = 0;
  Id<LirBlock> target{};
};

/// An entry of a jump table: the distance from the table to a block.
struct TableFixup {
  int64_t field = 0;
  int64_t table = 0;
  Id<LirBlock> target{};
};

/// A block that returns at once when a test of the parameters sends the function there. The test
/// and the return come before the function makes its frame.
struct EarlyReturn {
  Id<LirBlock> test{};  // ends in the branch; none: there is no such test
  Id<LirBlock> block{};
  bool isOnlyWay = false;  // to the block, which then needs no code of its own
  int64_t jump = -1;       // its field
};

enum class BlockRoutine : uint8_t { CopyForward, CopyOverlap, Fill, Last = Fill };

/// How the current function uses a value.
struct X64Uses {
  int32_t count = 0;
  int32_t asAddress = 0;   // in loads and stores, and in addresses that they compute themselves
  int8_t depth = 0;        // of such computations
  bool isIndexed = false;  // one of them adds an index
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

struct X64Generator {
  LowIrModule& module;
  Platform platform = Platform::Linux;
  X64Emitter emitter;
  RegisterAllocator allocator{module, {.parametersCross = false, .lastUsesCross = false}};

  // For the whole module.
  Map<int64_t, Id<LirFunction>> growthThunks{};  // by frame size and bytes of stack arguments
  Id<LirFunction> blockRoutines[3]{};
  Id<LirGlobal> floatPool{};
  Map<uint64_t, int64_t> floatPoolOffsets{};
  int64_t functionAlignment = 16;

  // The current function.
  Id<LirFunction> function{};
  FunctionShape shape{};
  X64Frame frame{};
  Column<LirNode, X64Location> locations{};
  Column<LirNode, X64Uses> uses{};
  Column<LirBlock, Id<LirBlock>> redirects{};  // where a block that only leads on leads to
  Column<LirBlock, int64_t> blockOffsets{};
  Column<LirBlock, int32_t> loopDepth{};
  Column<LirBlock, bool> isInnermostHeader{};
  Id<LirBlock> currentBlock{};
  Id<LirBlock> nextBlock{};  // that follows in the code
  Id<LirNode> nextNode{};    // in the current block
  std::vector<BranchFixup> branchFixups{};
  std::vector<TableFixup> tableFixups{};
  std::vector<int64_t> tableAddressFields{};  // of the instructions that load addresses of tables
  int64_t checkJump = -1;                     // field of the jump to the growth stub
  int64_t checkResume = 0;
  int64_t epilogue = -1;
  EarlyReturn earlyReturn{};
  bool returnsByJump = false;  // the call before the return has become a jump

  bool isWindows() const { return platform == Platform::Windows; }
  /// r15 holds the address of the `RuntimeBlock`.
  bool keepsBlockInRegister() const {
    return module.usesThreads && module.x64PlatformThreadPointer;
  }
  const LirNode& at(Id<LirNode> node) const { return module.nodes[node]; }
};

/// Blocks up to this size are copied and filled without a routine.
constexpr int64_t unrolledBytes = 64;
constexpr int64_t unrolledBytesInLoop = 128;

constexpr int x64ArgumentRegisters[] = {rcx, rdx, r8, r9};
constexpr int platformIntegerRegisters[] = {rdi, rsi, rdx, rcx, r8, r9};

inline bool isFloatNode(const LirNode& node) { return isFloat(node.type); }
inline bool fitsInt32(int64_t value) { return value == int32_t(value); }
inline X64Memory frameSlot(int32_t displacement) {
  return {.base = rbp, .displacement = displacement};
}

// --- Frame ---

/// Decides where each value lives and lays out the frame.
void planFrame(X64Generator& generator);
/// Decides which values their users compute themselves. `Slot` then stands for "anywhere".
void foldValues(X64Generator& generator);
/// Tells the allocator which of rcx, rdx, r10 and r11 each operation destroys, given the places of
/// its operands. Has to know what the functions that select instructions do.
void planClobbers(X64Generator& generator);
bool needsStackCheck(const X64Generator& generator);
/// At the start of the function, and behind its last block.
void emitEarlyTest(X64Generator& generator);
void emitEarlyReturn(X64Generator& generator);
void emitPrologue(X64Generator& generator);
/// Restores the registers of the caller; what follows is the return.
void emitEpilogue(X64Generator& generator);
/// The thunk that grows the stack for the current function.
Id<LirFunction> growthThunk(X64Generator& generator, int64_t frameBytes, int64_t argumentBytes);
void loadRuntimeBlockAddress(X64Generator& generator, int reg);
/// The thread's word for the address of its block.
void loadThreadSlot(X64Generator& generator, int to);
void storeThreadSlot(X64Generator& generator, int from);

// --- Values ---

/// The register that holds the value; `scratch`, after it was loaded there, when it has none.
int integerIn(X64Generator& generator, Id<LirNode> value, int scratch);
int integerIn(X64Generator& generator, Id<LirNode> value, OperandScratch& scratch);
void loadInteger(X64Generator& generator, int reg, Id<LirNode> value);
int floatIn(X64Generator& generator, Id<LirNode> value, int scratch);
void loadFloat(X64Generator& generator, int xmm, Id<LirNode> value);
/// Whether the value is in the register with this number, among those for integers or for floats.
bool isIn(const X64Generator& generator, Id<LirNode> value, int reg);
/// The register of the value, or `scratch`; `storeResult` then puts it in place.
int resultRegister(const X64Generator& generator, Id<LirNode> value, int scratch);
void storeResult(X64Generator& generator, Id<LirNode> value, int reg);
/// The operand for memory at the address.
X64Memory memoryOperand(X64Generator& generator, Id<LirNode> address, OperandScratch& scratch);
uint64_t floatConstantBits(const LirNode& constant);
X64Memory floatConstant(X64Generator& generator, uint64_t bits);
int64_t lookupFloatConstantOffset(X64Generator& generator, uint64_t bits);

/// An integer constant that instructions can hold.
bool isImmediate(const X64Generator& generator, Id<LirNode> value);
/// The operands of an integer compare in the order in which an instruction can take them.
struct IntegerCompare {
  LirCompareCode code = LirCompareCode::Equal;
  Id<LirNode> a{};
  Id<LirNode> b{};
  bool testsBits = false;  // whether a has a bit of the constant b, instead of the compare
};
IntegerCompare orderedCompare(const X64Generator& generator, const LirNode& compare);

// --- Instructions ---

void selectInstruction(X64Generator& generator, Id<LirNode> node);
/// Emits the compare and returns the condition under which it holds.
X64Condition emitIntegerCompare(X64Generator& generator, const LirNode& compare);
X64Condition emitFloatCompare(X64Generator& generator, const LirNode& compare);
/// The second operand wherever it lives.
void emitAluValue(X64Generator& generator, X64Alu operation, int reg, Id<LirNode> value, bool wide,
                  OperandScratch& scratch);
void selectCondBranch(X64Generator& generator, const LirNode& node);
void selectSelect(X64Generator& generator, Id<LirNode> node);
void selectIntrinsic(X64Generator& generator, Id<LirNode> node);
/// Makes r10 the `RuntimeBlock` of this thread.
void emitSetContext(X64Generator& generator);
void selectCall(X64Generator& generator, Id<LirNode> node);
void selectReturn(X64Generator& generator, const LirNode& node);
/// To foreign code on systems with a convention of its own.
void selectPlatformCall(X64Generator& generator, Id<LirNode> node);
void emitPlatformParameters(X64Generator& generator);
/// Bytes of the frame that a foreign call needs besides the area for its arguments.
int32_t platformAreaSize(const LirNode& call);
void emitJumpToBlock(X64Generator& generator, Id<LirBlock> target);
void emitBranchFixup(X64Generator& generator, int64_t field, Id<LirBlock> target);
/// Moves what the phis of the target take from the current block.
void emitPhiMoves(X64Generator& generator, Id<LirBlock> from, Id<LirBlock> target);
bool needsPhiMoves(const X64Generator& generator, Id<LirBlock> from, Id<LirBlock> target);
/// r10: destination, r11: source or byte, rcx: count.
void emitBlockRoutineCall(X64Generator& generator, BlockRoutine routine);
/// Records where a call returns to.
void recordCallSite(X64Generator& generator, Id<LirNode> call);

// --- Moves that happen all at once ---

using RegisterMove = ParallelMove<int>;
/// `spare` may be changed; no move reads or writes it.
void emitParallelMoves(X64Emitter& emitter, std::vector<RegisterMove> moves, int spare,
                       bool isFloat);

// --- Code behind and after the functions ---

void emitRuntimeRoutines(X64Generator& generator);
Id<LirFunction> blockRoutine(X64Generator& generator, BlockRoutine routine);

void generateFunction(X64Generator& generator, Id<LirFunction> function);

}  // namespace rung
