#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "codegen/register_allocator.h"
#include "model/target.h"
#include "object/object_module.h"
#include "support/side_column.h"

// What a native back end decides about a function before it writes the code: the order of the
// blocks, where each value lives, which values their users compute themselves, and the frame.
namespace rung {

enum class LocationKind : uint8_t {
  None,         // no value, or the users compute it themselves
  Register,     // `data`: its number
  Slot,         // 8 bytes in the frame; `data`: displacement from the frame pointer
  Constant,     // made anew for each use
  StackObject,  // the value is the address frame pointer + `data`
  Result,       // in the register for results, for the next instruction
  Flags,        // a compare that its only user makes
  Address,      // base + offset or base + index << `data`, which the loads and stores fold in
};

struct ValueLocation {
  LocationKind kind = LocationKind::None;
  int32_t data = 0;

  friend bool operator==(ValueLocation, ValueLocation) = default;
};

/// How the current function uses a value.
struct ValueUses {
  int32_t count = 0;
  int32_t asCondition = 0;  // of branches and selects
  int32_t asBranch = 0;     // of branches alone
  int32_t asAddress = 0;    // in loads and stores, and in addresses that they compute themselves
  int8_t depth = 0;         // of such computations
  bool isIndexed = false;   // one of them adds an index
};

/// Where a call passes an argument.
struct ArgumentPlace {
  bool isFloat = false;
  int reg = -1;        // -1: on the stack
  int32_t offset = 0;  // of its slot there, in bytes; -1: none
  int size = 8;        // of this slot
};

struct FunctionPlan;

/// What the instructions of a machine can do, and how its functions call each other.
struct MachineRules {
  RegisterLists registers{};
  CallRules calls{};
  int registerBytes = 8;  // larger integers live in slots
  int savedFloatBytes = 8;

  /// Whether sums and compares take the constant as it is.
  bool (*fitsInstruction)(int64_t constant) = nullptr;
  // What loads and stores add to an address.
  int64_t minimumDisplacement = 0;
  int64_t maximumDisplacement = 0;
  int addressDepth = 1;   // sums of constants, one in the other
  int maximumScale = -1;  // of an index, as exponent; -1: no index
  /// Lets further operations of the block compute their operands themselves.
  void (*foldOperands)(FunctionPlan& plan, Id<LirBlock> block) = nullptr;
  bool testsFloatEquality = false;    // with one condition, as it tests "less"
  bool jumpsOnFloatEquality = false;  // with two jumps, which only branches have
  bool addsInMemory = false;          // "load, add a constant, store" is one instruction
  bool testsMasks = false;            // so is a compare of "a & constant" with 0
  bool testsCommonBits = false;       // and of "a & b"
  bool leavesResults = false;         // what has no register may wait in that for results

  /// Further instructions that take a value as it comes in the register for results. With these,
  /// all operations leave their results there, not only calls.
  bool (*readsResult)(const FunctionPlan& plan, const LirNode& user, Id<LirNode> value) = nullptr;

  /// Registers for the first integers that functions of the program give each other.
  std::span<const int> argumentRegisters{};
  bool sharesArgumentNumbers = true;  // the third argument is in the third register of its kind
  int resultRegister = noRegister;    // where integers come back, when values can live there
  int32_t homeBytes = 0;              // at the end of every frame; callees may write there
  bool hasHomes = false;              // do so: for values that have no register
  int32_t firstStackArgument = 16;    // displacement from the frame pointer
  bool readsStackEarly = false;       // arguments there are known before there is a frame
  /// Bytes at the end of the frame for the arguments of the call.
  int32_t (*argumentBytes)(const FunctionPlan& plan, const LirNode& call) = nullptr;
  /// Bytes above them for what else the call keeps in the frame.
  int32_t (*callAreaBytes)(const FunctionPlan& plan, const LirNode& call) = nullptr;
  /// Tells the allocator which guarded registers each operation destroys, given the locations so
  /// far. None: there are no such registers.
  void (*planClobbers)(FunctionPlan& plan) = nullptr;
};

/// A register that the function keeps for its caller, and where.
struct SavedRegister {
  int number = 0;
  int32_t displacement = 0;
};

/// What stands below the frame pointer, from top to bottom: saved integers, objects and slots,
/// registers kept across calls, saved floats, what calls keep there, their arguments.
struct FunctionFrame {
  int32_t size = 0;                // from the frame pointer to the stack pointer
  std::vector<int> savedIntegers;  // `registerBytes` each
  std::vector<SavedRegister> savedFloats;
  std::vector<SavedRegister> keptIntegers;  // see `RegisterAllocator::keptAcrossCalls`
  std::vector<SavedRegister> keptFloats;
  int32_t callArea = 0;            // displacement; see `MachineRules::callAreaBytes`
  int32_t platformParameters = 0;  // displacement of 8 bytes for each parameter
  bool makesCalls = false;
  bool hasObjects = false;  // whose addresses functions may get
  bool usesPlatformConvention = false;
  int32_t misalignment = 0;  // bytes from the frame pointer to the next multiple of 16
};

struct BranchFixup {
  int64_t field = 0;
  Id<LirBlock> target{};
  bool leavesFrame = false;
};

/// The current function. `compileFunction` of a back end fills it anew.
struct FunctionPlan {
  LowIrModule& module;
  ObjectModule& object;
  const MachineRules& machine;
  Platform platform = Platform::Linux;
  RegisterAllocator allocator{module, machine.calls};
  int reservedRegister = noRegister;  // of the saved integers; holds the same in all functions

  Id<LirFunction> function{};
  FunctionShape shape{};
  FunctionFrame frame{};
  std::vector<ArgumentPlace> parameterPlaces{};
  FunctionColumn<ValueLocation> locations{allocator.nodes};
  FunctionColumn<ValueUses> uses{allocator.nodes};
  SideColumn<LirBlock, Id<LirBlock>> redirects{};  // where a block that only leads on leads to
  // The way behind a branch of which the moves happen before it; see `findEarlyWays`.
  SideColumn<LirBlock, Id<LirBlock>> earlyWays{};
  SideColumn<LirBlock, int64_t> blockOffsets{};  // -1: no code yet
  SideColumn<LirBlock, BlockFrame> frames{};
  SideColumn<LirBlock, int32_t> loopDepth{};
  SideColumn<LirBlock, bool> startsQuickRounds{};
  Id<LirBlock> currentBlock{};
  Id<LirBlock> nextBlock{};  // that follows in the code
  Id<LirNode> nextNode{};    // in the current block
  Id<LirNode> doneNode{};    // a remainder that came with the quotient before it
  std::vector<BranchFixup> branchFixups{};

  bool isWindows() const { return platform == Platform::Windows; }
  const LirNode& at(Id<LirNode> node) const { return module.nodes[node]; }
  const std::vector<Id<LirBlock>>& blocks() const { return module.functions[function].blocks; }
};

inline bool isFloatNode(const LirNode& node) { return isFloat(node.type); }

template <typename Visit>
void forEachNode(const FunctionPlan& plan, Visit visit) {
  for (Id<LirBlock> block : plan.blocks()) {
    for (Id<LirNode> node : plan.module.blocks[block].nodes) visit(node);
  }
}

/// Makes room in the columns, orders the blocks and finds the loops. Whether the function repeats
/// itself so quickly that it counts where its code lies.
bool beginFunction(FunctionPlan& plan, Id<LirFunction> function);
/// Decides where each value lives and lays out the frame. `parameterPlaces` and the last two fields
/// of the frame are set before.
void planFrame(FunctionPlan& plan);
/// Decides which values their users compute themselves. `Slot` then stands for "anywhere".
void foldValues(FunctionPlan& plan);
/// Leaves values that got no register where they come when the next instruction takes them there.
void foldSpilledResults(FunctionPlan& plan);
/// Gives what is computed before the function makes its frame, and has to survive a call behind
/// that, another name there: its first register then needs no saving. Fills `allocator.frames`.
void separateEarlyValues(FunctionPlan& plan);
/// Whether the function needs a frame for nothing but registers of the caller and rare calls where
/// it ends, which can make the rest of it for themselves.
bool onlySavesRegisters(FunctionPlan& plan);
/// Decides which blocks run with the frame, given the locations. Without `mayBeLate` all do.
void placeFrame(FunctionPlan& plan, bool mayBeLate);
/// Lets jumps pass blocks that only lead on.
void threadJumps(FunctionPlan& plan);

inline bool hasFrame(const FunctionPlan& plan, Id<LirBlock> block) {
  return plan.frames[block] != BlockFrame::None;
}
/// Whether the frame has to go on the way from one block to the other.
inline bool leavesFrame(const FunctionPlan& plan, Id<LirBlock> from, Id<LirBlock> to) {
  return hasFrame(plan, from) && !hasFrame(plan, to);
}

/// Whether the users of the value compute it, or there are none.
bool isLeftToUsers(const FunctionPlan& plan, Id<LirNode> id);

/// The block in a loop to which the branch jumps, when that block only makes a choice: the choice
/// then stands in place of the jump, too, so that control takes one jump less.
Id<LirBlock> repeatedTest(const FunctionPlan& plan, const LirNode& branch);

/// The return to which the branch leads, when that is all there and the frame has to go before.
Id<LirNode> returnBehindFrame(const FunctionPlan& plan, const LirNode& branch);

/// Writes the blocks one behind the other, but those that jumps pass and `leftOut`. `begin` runs
/// where one starts, `makeFrame` where that starts the frame, `select` for each node, `trap` behind
/// a block that does not end in a jump.
template <typename Begin, typename MakeFrame, typename Select, typename Trap>
void emitBlocks(FunctionPlan& plan, Id<LirBlock> leftOut, Begin begin, MakeFrame makeFrame,
                Select select, Trap trap) {
  std::vector<Id<LirBlock>> emitted;
  for (Id<LirBlock> block : plan.blocks()) {
    if (plan.redirects[block] == block && block != leftOut) emitted.push_back(block);
    plan.blockOffsets[block] = -1;
  }
  for (size_t i = 0; i < emitted.size(); i++) {
    plan.currentBlock = emitted[i];
    bool isFollowed = i + 1 < emitted.size() && !leavesFrame(plan, emitted[i], emitted[i + 1]);
    plan.nextBlock = isFollowed ? emitted[i + 1] : Id<LirBlock>{};
    begin();
    plan.blockOffsets[plan.currentBlock] = int64_t(plan.object.code.size());
    if (plan.frames[plan.currentBlock] == BlockFrame::Starts) makeFrame();
    const std::vector<Id<LirNode>>& nodes = plan.module.blocks[plan.currentBlock].nodes;
    for (size_t at = 0; at < nodes.size(); at++) {
      plan.nextNode = at + 1 < nodes.size() ? nodes[at + 1] : Id<LirNode>{};
      select(nodes[at]);
    }
    if (!nodes.empty()) {
      if (Id<LirNode> end = returnBehindFrame(plan, plan.at(nodes.back()))) select(end);
      if (Id<LirBlock> test = repeatedTest(plan, plan.at(nodes.back()))) {
        plan.currentBlock = test;
        select(plan.module.blocks[test].nodes.back());
      }
    }
    if (nodes.empty() || !isTerminator(plan.at(nodes.back()).kind)) trap();
  }
}
/// The jump whose distance stands at `field` gets it when the function is complete.
inline void emitBranchFixup(FunctionPlan& plan, int64_t field, Id<LirBlock> target) {
  Id<LirBlock> end = plan.redirects[target];
  plan.branchFixups.push_back({field, end, leavesFrame(plan, plan.currentBlock, end)});
}
/// Where the code of the block starts.
inline int64_t offsetOf(const FunctionPlan& plan, Id<LirBlock> block) {
  int64_t offset = plan.blockOffsets[block];
  check(offset >= 0, "a jump leads to a block of the function");
  return offset;
}

/// Calls `patch` with each jump and where it leads. Those that leave the frame do so on the way:
/// `exitTo` writes the code for that.
template <typename Patch, typename ExitTo>
void settleBranches(const FunctionPlan& plan, Patch patch, ExitTo exitTo) {
  Map<Id<LirBlock>, int64_t> exits;
  for (auto [field, target, leavesFrame] : plan.branchFixups) {
    int64_t place = offsetOf(plan, target);
    if (leavesFrame && exits.find(target) == nullptr) {
      exits.add(target, int64_t(plan.object.code.size()));
      exitTo(place);
    }
    patch(field, leavesFrame ? *exits.find(target) : place);
  }
}

/// Bytes of the objects in the frame of the function.
int64_t objectBytesOf(const LowIrModule& module, Id<LirFunction> function);
/// Above this the frame is larger than any stack.
constexpr int64_t maximumObjectBytes = int64_t(1) << 30;

// --- Values ---

/// An integer constant that instructions can hold.
inline bool isImmediate(const FunctionPlan& plan, Id<LirNode> value) {
  return value && plan.at(value).kind == LirOpKind::IntConstant &&
         plan.machine.fitsInstruction(plan.at(value).immediate);
}
/// Whether the value is in the register with this number, among those for integers or for floats.
inline bool isIn(const FunctionPlan& plan, Id<LirNode> value, int reg) {
  return plan.locations[value] == ValueLocation{LocationKind::Register, reg};
}
/// The register of the value, or `scratch`.
inline int resultRegister(const FunctionPlan& plan, Id<LirNode> value, int scratch) {
  ValueLocation location = plan.locations[value];
  return location.kind == LocationKind::Register ? location.data : scratch;
}
uint64_t floatConstantBits(const LirNode& constant);
/// The integer constant as a number of the width of its type.
int64_t integerConstant(const FunctionPlan& plan, Id<LirNode> constant, bool isSigned);

/// The operands of an integer compare in the order in which an instruction can take them.
struct IntegerCompare {
  LirCompareCode code = LirCompareCode::Equal;
  Id<LirNode> a{};
  Id<LirNode> b{};
  bool testsBits = false;  // whether a has a bit of b, instead of the compare
};
IntegerCompare orderedCompare(const FunctionPlan& plan, const LirNode& compare);
/// Whether the node is an integer sum or difference.
bool addsNumbers(const LirNode& node);
/// Whether the compare takes the flags that a change of memory right before its branch leaves.
bool testsUpdate(const FunctionPlan& plan, const LirNode& compare);

/// Which way of a conditional branch gets the jump. The other one may follow in the code.
struct BranchOrder {
  bool jumpsWhenTrue = true;
  Id<LirBlock> jump{};
  Id<LirBlock> other{};
};
BranchOrder branchOrder(const FunctionPlan& plan, const LirNode& branch);

/// The remainder of the same numbers when it comes next: machines compute both at once.
Id<LirNode> remainderOf(const FunctionPlan& plan, const LirNode& division);

// --- Calls ---

/// Where a platform's convention passes arguments.
struct PlatformRegisters {
  std::span<const int> integers{};
  int floats = 0;                  // the first ones
  int resultAddress = noRegister;  // of a first argument that has a register of its own
  bool packsStack = false;         // arguments there take no more room than they need
};
/// Each argument is in the first registers that are free, else on the stack.
std::vector<ArgumentPlace> platformPlaces(std::span<const LirValueType> types,
                                          const LirSignature* signature,
                                          const PlatformRegisters& registers);
const LirSignature* signatureOf(const FunctionPlan& plan, const LirNode& call);
/// Whether the callee can return to the caller of this function in its place.
bool canReturnByJump(const FunctionPlan& plan, Id<LirNode> call);
/// Whether calls of outside code have to change to the system's stack. What outside code itself
/// calls runs there already, perhaps on a thread that must not touch the words about stacks.
bool changesStackForCalls(const FunctionPlan& plan);
/// Bytes that the arguments of a call of outside code need on the system's stack besides those that
/// the change to it leaves free.
int32_t extraStackBytes(const FunctionPlan& plan, const LirNode& call);
/// Keeps registers in the frame from one call to the next where nothing changes or reads them in
/// between. All calls find the same frame.
void shareKeptRegisters(FunctionPlan& plan);
/// Calls `move` with each of these kept registers, its displacement, and whether it is one for
/// floats.
template <typename Move>
void forEachKeptRegister(const FunctionPlan& plan, const RegisterSets& kept, Move move) {
  for (SavedRegister saved : plan.frame.keptIntegers) {
    if (kept.integers >> saved.number & 1) move(saved.number, saved.displacement, false);
  }
  for (SavedRegister saved : plan.frame.keptFloats) {
    if (kept.floats >> saved.number & 1) move(saved.number, saved.displacement, true);
  }
}
/// Records where a call returns to: here.
void recordCallSite(FunctionPlan& plan, Id<LirNode> call);

}  // namespace rung
