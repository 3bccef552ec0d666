#pragma once

#include "codegen/early_return.h"
#include "codegen/float_pool.h"
#include "codegen/function_plan.h"
#include "support/side_column.h"
#include "x86/common_selection.h"
#include "x86/emitter.h"

// The parts of the back end for 32 bits and the state that they share.
//
// Functions give each other their arguments on the stack, 8 bytes each, the first at the lowest
// address; the callee removes them. Before they are pushed, esp is a multiple of 16. Results come
// in edx:eax or xmm0. Functions keep ebx, esi, edi and ebp.
//
// Operations work in eax, ecx and edx, where no value lives, except for a result that only the next
// operation reads. Integers of 64 bits live in slots, and pass through edx:eax; the others and
// pointers can get ebx, esi and edi. Pointers have 4 bytes, but 8 in memory, of which the upper
// half is 0 there, and nothing certain in slots. What stands above the width of another integer is
// undefined.
namespace rung {

/// Routines that compiled code calls. These take eax: to, edx: from or the byte, ecx: count. They
/// change these registers.
enum class X86Routine : uint8_t {
  CopyForward,
  CopyOverlap,
  Fill,
  // On the stack: the dividend, the divisor, each of 64 bits. They return the quotient; the
  // remainder takes the place of the dividend. Both stay on the stack.
  DivideUnsigned,
  DivideSigned,
  Last = DivideSigned,
};

struct X86Generator : FunctionPlan {
  X86Emitter emitter;

  // For the whole module.
  FloatPool floatPool{};
  Id<LirFunction> routines[int(X86Routine::Last) + 1]{};

  // The current function.
  int64_t functionAlignment = 1;
  SideColumn<LirNode, bool> needsUpperHalf{};  // of integers with 64 bits
  int32_t argumentBytes = 0;                   // that it removes when it returns
  int32_t neededBytes = 0;                     // of the stack, the arguments of its calls included
  int64_t checkJump = -1;  // field of the jump to the growth stub; -1: there is no check
  int64_t checkResume = 0;
  int64_t epilogue = -1;
  EarlyReturn earlyReturn{};
};

extern const MachineRules x86Rules;

/// Half of an integer as an instruction takes it.
struct X86Half {
  enum Kind : uint8_t { Register, Memory, Constant };
  Kind kind = Constant;
  int32_t data = 0;  // register or constant
  X86Memory memory{};

  bool isConstant(int32_t value) const { return kind == Constant && data == value; }
};

/// Gives integers of 64 bits only 32 when nothing needs more of them: addresses above all.
void narrowIntegers(X86Generator& generator);

// --- Frame ---

/// Bytes of an argument on the stack, in the convention of the platform or in that of the program.
int32_t x86ArgumentBytes(LirValueType type, bool isPlatform);
std::vector<ArgumentPlace> x86ArgumentPlaces(std::span<const LirValueType> types, bool isPlatform);
bool needsStackCheck(const X86Generator& generator);
void emitPrologue(X86Generator& generator);
inline void makeFrame(X86Generator&) {}
/// Restores the registers of the caller and returns.
void emitEpilogue(X86Generator& generator);
/// Takes the stack pointer back to the end of the frame.
void resetStackPointer(X86Generator& generator);

// --- Values ---

inline X86Memory frameHalf(int32_t displacement, bool isUpper = false) {
  return {.base = ebp, .displacement = displacement + (isUpper ? 4 : 0)};
}
/// Whether the value has an upper half that counts.
inline bool isWide(const LirNode& node) { return node.type == LirValueType::Int64; }
/// Whether the operation can take the value from edx:eax. Has to know what the functions that
/// select instructions do.
bool readsResult(const FunctionPlan& plan, const LirNode& user, Id<LirNode> value);
/// What operations may change besides the register of their result: no value lives there.
inline uint32_t changeableRegisters(const X86Generator&, Id<LirNode>) {
  return integerBit(eax) | integerBit(ecx) | integerBit(edx) | integerBit(esp) | floatBit(0) |
         floatBit(1);
}
/// An address that no register holds is made in ecx.
X86Half lowerHalf(X86Generator& generator, Id<LirNode> value);
X86Half upperHalf(const X86Generator& generator, Id<LirNode> value);
void loadHalf(X86Generator& generator, int reg, const X86Half& half);
void loadLow(X86Generator& generator, int reg, Id<LirNode> value);
/// Both halves, in edx:eax.
void loadPair(X86Generator& generator, Id<LirNode> value);
/// The value with all 32 bits in order, in eax, ecx or edx.
void loadExtended(X86Generator& generator, int reg, Id<LirNode> value, bool isSigned);
/// Loads what the function returns into edx:eax or xmm0.
inline void loadReturnedValue(X86Generator& generator, Id<LirNode> value) {
  isFloatNode(generator.at(value)) ? loadFloat(generator, 0, value) : loadPair(generator, value);
}
/// Puts edx:eax, or only the half that counts, into place.
void storePair(X86Generator& generator, Id<LirNode> value);
/// Puts a result of at most 32 bits into place.
void storeLow(X86Generator& generator, Id<LirNode> value, int reg);
void emitAlu(X86Generator& generator, X86Alu operation, int reg, const X86Half& half);

inline std::optional<X86Memory> floatInMemory(X86Generator& generator, Id<LirNode> value) {
  return floatInSlotOrPool(generator, value);
}
/// From the top of the old float stack, through 8 bytes on the stack that are free then.
void storeX87Result(X86Generator& generator, Id<LirNode> value);

/// The operand for memory at the address. Only `scratch` changes.
X86Memory memoryOperand(X86Generator& generator, Id<LirNode> address, int scratch);

// --- Instructions ---

void selectLoad(X86Generator& generator, Id<LirNode> node);
void selectStore(X86Generator& generator, const LirNode& node);
void selectCopy(X86Generator& generator, const LirNode& node);
void selectFill(X86Generator& generator, const LirNode& node);
void selectSum(X86Generator& generator, Id<LirNode> node);
void selectProduct(X86Generator& generator, Id<LirNode> node);
void selectDivision(X86Generator& generator, Id<LirNode> node);
void selectShift(X86Generator& generator, Id<LirNode> node);
void selectUnary(X86Generator& generator, Id<LirNode> node);
void selectTruncate(X86Generator& generator, Id<LirNode> node);
void selectExtension(X86Generator& generator, Id<LirNode> node);
void selectFloatToInteger(X86Generator& generator, Id<LirNode> node);
void selectIntegerToFloat(X86Generator& generator, Id<LirNode> node);
void selectBitCast(X86Generator& generator, Id<LirNode> node);
/// The condition under which the truth value holds, in the flags.
X86Condition emitCondition(X86Generator& generator, Id<LirNode> condition);
X86Condition emitIntegerCompare(X86Generator& generator, const LirNode& compare);
void selectCompare(X86Generator& generator, Id<LirNode> node);
void selectSwitch(X86Generator& generator, const LirNode& node);
void selectSelect(X86Generator& generator, Id<LirNode> node);
/// Puts a constant, or the address of an object, into the place of a phi.
void loadPhiConstant(X86Generator& generator, Id<LirNode> phi, Id<LirNode> value);
void selectCall(X86Generator& generator, Id<LirNode> node);
void selectReturn(X86Generator& generator, const LirNode& node);
/// Pushes 4 bytes.
void pushLow(X86Generator& generator, Id<LirNode> value);
/// Pushes 8 bytes.
void pushPair(X86Generator& generator, Id<LirNode> value);
void selectIntrinsic(X86Generator& generator, Id<LirNode> node);

// --- Code behind and after the functions ---

Id<LirFunction> routineFunction(X86Generator& generator, X86Routine routine);
std::optional<X86Routine> routineOfName(std::string_view name);
void emitRoutineCall(X86Generator& generator, X86Routine routine);
void emitRuntimeRoutines(X86Generator& generator);

void generateFunction(X86Generator& generator, Id<LirFunction> function);

}  // namespace rung
