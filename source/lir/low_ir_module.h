#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "frontend/source_files.h"
#include "support/bytes.h"
#include "support/kind_table.h"
#include "support/map.h"
#include "support/run_pool.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

/// The type of a value. Integers have no sign: operations and compare codes have it.
enum class LirValueType : uint8_t {
  None,
  Int8,  // also the truth value of a compare: 0 or 1
  Int16,
  Int32,
  Int64,
  Float32,
  Float64,
  Pointer,  // 8 bytes, on 32-bit targets with a high half of 0
  // Several numbers at once. Only x64 has them: see `groupValues`
  FloatPair,  // two of `Float64`
  ShortPair,  // two of `Float32` or `Int32`
  ShortQuad,  // four of them
  Last = ShortQuad,
};

/// What a number or reference in memory is a part of. One that stands directly in a record is no
/// element, whatever the record is a part of.
enum class LirHome : uint8_t {
  Unknown,
  Field,    // of a record
  Element,  // of a list, an array or a map
};

enum class LirCompareCode : uint8_t {
  // The questions behind `compareCode` rely on this order.
  Equal,  // of integers, from here to `UnsignedGreaterOrEqual`
  NotEqual,
  SignedLess,
  SignedLessOrEqual,
  SignedGreater,
  SignedGreaterOrEqual,
  UnsignedLess,
  UnsignedLessOrEqual,
  UnsignedGreater,
  UnsignedGreaterOrEqual,
  FloatEqual,     // of floats; a compare with NaN is false,
  FloatNotEqual,  // but this one is true
  FloatLess,
  FloatLessOrEqual,
  FloatGreater,
  FloatGreaterOrEqual,
  Last = FloatGreaterOrEqual,
};

/// In the comments: operands, then the result.
enum class LirIntrinsicKind : uint8_t {
  SquareRoot,            // x: float of the node's type
  Floor,                 // x: float
  Ceiling,               // x: float
  Truncate,              // x, toward zero: float
  FrameAddress,          // : address; its word 0 is the caller's frame, word 1 the return address
  StackAddress,          // : address
  Trap,                  // : nothing; never goes on
  CopyMemory,            // to, from, byte count, from the first byte to the last
  MoveMemory,            // to, from, byte count; the ranges may overlap
  FillMemory,            // to, byte value, byte count
  SystemCall,            // number, up to six arguments: integer
  ReadThreadBlock,       // : pointer, the `ThreadBlock` of this thread
  SetThreadBlock,        // pointer
  EnterThreadBlock,      // nothing, or a new `ThreadBlock`: makes it that of this thread in
                         // a function that foreign code called
  AtomicAdd,             // address, addend: the value before
  AtomicCompareAndSwap,  // address, expected, new: the value before, swapped or not
  MemoryFence,           // a full fence, then a spin-wait hint
  LeaveThreadBlock,      // the new `ThreadBlock`, whose use ends here
  Last = LeaveThreadBlock,
};

enum class LirIntrinsicEffect : uint8_t {
  None,           // the result depends on the operands alone
  DependsOnCall,  // and on where the call stands, but it changes nothing
  Acts,
};
constexpr KindTable<LirIntrinsicKind, LirIntrinsicEffect> lirIntrinsicEffects({
    {LirIntrinsicKind::SquareRoot, LirIntrinsicEffect::None},
    {LirIntrinsicKind::Floor, LirIntrinsicEffect::None},
    {LirIntrinsicKind::Ceiling, LirIntrinsicEffect::None},
    {LirIntrinsicKind::Truncate, LirIntrinsicEffect::None},
    {LirIntrinsicKind::FrameAddress, LirIntrinsicEffect::DependsOnCall},
    {LirIntrinsicKind::StackAddress, LirIntrinsicEffect::DependsOnCall},
    {LirIntrinsicKind::Trap, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::CopyMemory, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::MoveMemory, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::FillMemory, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::SystemCall, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::ReadThreadBlock, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::SetThreadBlock, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::EnterThreadBlock, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::AtomicAdd, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::AtomicCompareAndSwap, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::MemoryFence, LirIntrinsicEffect::Acts},
    {LirIntrinsicKind::LeaveThreadBlock, LirIntrinsicEffect::Acts},
});

/// What a node does. `a`, `b` and `c` are its operand values, `code`, `immediate` and the others
/// the fields of `LirNode`; fields that are not named keep their defaults. The node has a value
/// exactly when its type is not `None`, except for `Store`.
enum class LirOpKind : uint8_t {
  Parameter,      // `immediate`: its index. At the start of the entry block. `code`: so many bytes
                  // behind this address can surely be read
  IntConstant,    // `immediate`: the value, sign-extended or zero-extended. Integer or `Pointer`
  FloatConstant,  // `lirFloatValue`: the value
  SymbolAddress,  // address of `symbol`: a function, a global or an external's slot
  StackSlot,      // address of `immediate` bytes (1 or more) of this frame, aligned to `code`. In
                  // the entry block, behind the parameters
  Load,           // from address a. `code` 1: marked, the header word of an object; 4 to 6:
                  // `isTyped`, with its `LirHome`. `immediate` 1: the value is 0 or 1
  Store,          // a at address b, of a's type. `code` 2: marked; 3: a header; 4 to 6: as above;
                  // from 8 on, that of the copy it is a part of, times 8
                  // `immediate` 1: `isAppend`
  Copy,           // `immediate` bytes (1 or more) from address b to address a. `code`: a bit for
                  // each `LirValueType` of which typed loads may read them; 0: unknown
  Fill,           // `immediate` bytes (1 or more) at address a with the byte `code`
  Offset,         // pointer a plus the 64-bit integer b
  Add,            // integers a and b, both of the node's type, up to `ArithmeticShiftRight`
  Subtract,
  Multiply,
  SignedDivide,  // toward zero. The lowering guards against 0 and the overflow of -1.
                 // `code` 1 on signed division and remainder: a is not negative
  UnsignedDivide,
  SignedRemainder,  // has the sign of a
  UnsignedRemainder,
  And,
  Or,
  Xor,
  ShiftLeft,  // by b, below the width; 64-bit targets take the low 6 bits of b for 64-bit types
  LogicalShiftRight,
  ArithmeticShiftRight,
  FloatAdd,  // floats a and b, both of the node's type, up to `FloatDivide`
  FloatSubtract,
  FloatMultiply,
  FloatDivide,
  Negate,  // integer a
  Not,     // every bit of integer a
  FloatNegate,
  IntCompare,    // a and b of one integer or pointer type by the `LirCompareCode` in `code`
  FloatCompare,  // a and b of one float type
  Truncate,      // integer a to a narrower one
  ZeroExtend,    // integer a to a wider one; also from a 32-bit integer to `Pointer`
  SignExtend,
  // Float a towards zero. To 64 signed bits, numbers out of range give the nearest one and NaN
  // gives 0; for other types a is in range: the lowering clamps before.
  FloatToSigned,
  FloatToUnsigned,
  SignedToFloat,
  UnsignedToFloat,
  FloatExtend,        // 32 to 64 bits
  FloatTruncate,      // 64 to 32 bits
  BitCast,            // the bits of a as another type of the same width
  Select,             // b when the truth value a is not 0, else c
  JoinFloats,         // the floats a and b as a pair, or two pairs as a quad. A quad of one
                      // float a, which is b, too, has it four times
  GroupItem,          // of the pair or quad a: the float with the number `code`. With the type of
                      // a, it is everywhere in the result
  EachInteger,        // what the `LirOpKind` in `code` gives for each of the integers of 32 bits in
                      // a and b; shifts are by `immediate`
  Call,               // of function or external `symbol` with the operands
  CallIndirect,       // of the address a with the operands
  Intrinsic,          // the `LirIntrinsicKind` in `code` with the operands
  Branch,             // to `target`. Terminators are this and the next three kinds, and `Switch`
  ConditionalBranch,  // to `target` when the truth value a is not 0, else to `falseTarget`.
                      // `immediate` 1: not to be turned into a select
  Return,             // value a, if any
  Unreachable,
  Phi,     // operand i when control comes from block i of `blocks`. First in its block
  Switch,  // to entry a - `immediate` of `blocks`; to `target` when there is none. a is an
           // integer; the difference is taken and compared unsigned
  Last = Switch,
};

/// What many phases ask of a kind before anything else.
enum class LirOpGroup : uint8_t {
  Entry,        // stands at the start of the entry block
  Constant,     // may stand anywhere
  Memory,       // reads or writes it
  Integers,     // takes two integers of the node's type
  Floats,       // takes two floats of the node's type
  Computation,  // the others whose value depends on the operands alone
  Call,
  Phi,
  Terminator,
};
constexpr KindTable<LirOpKind, LirOpGroup> lirOpGroups({
    {LirOpKind::Parameter, LirOpGroup::Entry},
    {LirOpKind::IntConstant, LirOpGroup::Constant},
    {LirOpKind::FloatConstant, LirOpGroup::Constant},
    {LirOpKind::SymbolAddress, LirOpGroup::Constant},
    {LirOpKind::StackSlot, LirOpGroup::Entry},
    {LirOpKind::Load, LirOpGroup::Memory},
    {LirOpKind::Store, LirOpGroup::Memory},
    {LirOpKind::Copy, LirOpGroup::Memory},
    {LirOpKind::Fill, LirOpGroup::Memory},
    {LirOpKind::Offset, LirOpGroup::Computation},
    {LirOpKind::Add, LirOpGroup::Integers},
    {LirOpKind::Subtract, LirOpGroup::Integers},
    {LirOpKind::Multiply, LirOpGroup::Integers},
    {LirOpKind::SignedDivide, LirOpGroup::Integers},
    {LirOpKind::UnsignedDivide, LirOpGroup::Integers},
    {LirOpKind::SignedRemainder, LirOpGroup::Integers},
    {LirOpKind::UnsignedRemainder, LirOpGroup::Integers},
    {LirOpKind::And, LirOpGroup::Integers},
    {LirOpKind::Or, LirOpGroup::Integers},
    {LirOpKind::Xor, LirOpGroup::Integers},
    {LirOpKind::ShiftLeft, LirOpGroup::Integers},
    {LirOpKind::LogicalShiftRight, LirOpGroup::Integers},
    {LirOpKind::ArithmeticShiftRight, LirOpGroup::Integers},
    {LirOpKind::FloatAdd, LirOpGroup::Floats},
    {LirOpKind::FloatSubtract, LirOpGroup::Floats},
    {LirOpKind::FloatMultiply, LirOpGroup::Floats},
    {LirOpKind::FloatDivide, LirOpGroup::Floats},
    {LirOpKind::Negate, LirOpGroup::Computation},
    {LirOpKind::Not, LirOpGroup::Computation},
    {LirOpKind::FloatNegate, LirOpGroup::Computation},
    {LirOpKind::IntCompare, LirOpGroup::Computation},
    {LirOpKind::FloatCompare, LirOpGroup::Computation},
    {LirOpKind::Truncate, LirOpGroup::Computation},
    {LirOpKind::ZeroExtend, LirOpGroup::Computation},
    {LirOpKind::SignExtend, LirOpGroup::Computation},
    {LirOpKind::FloatToSigned, LirOpGroup::Computation},
    {LirOpKind::FloatToUnsigned, LirOpGroup::Computation},
    {LirOpKind::SignedToFloat, LirOpGroup::Computation},
    {LirOpKind::UnsignedToFloat, LirOpGroup::Computation},
    {LirOpKind::FloatExtend, LirOpGroup::Computation},
    {LirOpKind::FloatTruncate, LirOpGroup::Computation},
    {LirOpKind::BitCast, LirOpGroup::Computation},
    {LirOpKind::Select, LirOpGroup::Computation},
    {LirOpKind::JoinFloats, LirOpGroup::Computation},
    {LirOpKind::GroupItem, LirOpGroup::Computation},
    {LirOpKind::EachInteger, LirOpGroup::Computation},
    {LirOpKind::Call, LirOpGroup::Call},
    {LirOpKind::CallIndirect, LirOpGroup::Call},
    {LirOpKind::Intrinsic, LirOpGroup::Call},
    {LirOpKind::Branch, LirOpGroup::Terminator},
    {LirOpKind::ConditionalBranch, LirOpGroup::Terminator},
    {LirOpKind::Return, LirOpGroup::Terminator},
    {LirOpKind::Unreachable, LirOpGroup::Terminator},
    {LirOpKind::Phi, LirOpGroup::Phi},
    {LirOpKind::Switch, LirOpGroup::Terminator},
});

/// How a call passes its arguments and how a function expects them: `code` of a call, and the field
/// of a function.
enum class LirCallConvention : uint8_t {
  Own,
  Platform,            // C. The call runs on the system stack
  PlatformCalleePops,  // the same, but the callee removes its arguments (Windows on x86)
};

struct LirBlock;
struct LirFunction;
struct LirSymbol;
struct LirLocationRecord;
struct LirSignature;

struct LirNode {
  LirOpKind kind = LirOpKind::Unreachable;
  LirValueType type = LirValueType::None;
  bool maySuspend = false;  // calls, for the web target: the callee may wait
  bool isSlowPath = false;  // calls, ends of blocks: what mostly runs instead stands beside it
  int32_t code = 0;         // see the kinds; of calls a `LirCallConvention`
  Id<LirNode> a{};
  Id<LirNode> b{};
  Id<LirNode> c{};
  Id<LirSymbol> symbol{};
  int64_t immediate = 0;  // of calls: see `lirCallSignature`
  Id<LirBlock> target{};
  Id<LirBlock> falseTarget{};
  Run<Id<LirNode>> operands{};  // in `operandPool`
  Run<Id<LirBlock>> blocks{};   // in `blockPool`
  SourceLocation location{};    // of calls: reported when the callee fails
};
static_assert(sizeof(LirNode) <= 64);

/// The nodes in the order in which they run. A finished block ends in its only terminator.
struct LirBlock {
  std::vector<Id<LirNode>> nodes;
};

struct LirFunction {
  Text linkName{};
  Text text{};  // its name in the source; empty for generated functions and the library
  std::vector<LirValueType> parameterTypes;
  LirValueType resultType = LirValueType::None;
  std::vector<Id<LirBlock>> blocks;  // the first is the entry; none: the body stands elsewhere
  Id<LirSymbol> symbol{};
  SourceLocation location{};
  bool keep = false;        // stays even when nothing refers to it
  bool keepInUnit = false;  // has a body that other units may call
  bool isRare = false;      // runs once at most: better short than fast
  LirCallConvention convention = LirCallConvention::Own;
  Id<LirSignature> signature{};
};

/// How the result of a platform call travels.
enum class LirResultClass : uint8_t {
  Registers,         // as the call's value, or in the pieces of the signature
  HiddenPointer,     // in memory whose address is the first argument
  HiddenRegister,    // the same, but the address has a register of its own (Arm64)
  HiddenPointerX86,  // the same, and the callee removes the address (x86, not on Windows)
};

/// What a call or a function needs beyond the types of its arguments to follow the platform's
/// convention. A call whose signature has pieces has one operand more than arguments: the address
/// of the buffer that receives them.
struct LirSignature {
  std::vector<uint8_t>
      inMemory;  // for each argument: 1 passes it on the stack. Empty: by the rules
  std::vector<LirValueType> pieceTypes;  // registers that hold the result
  std::vector<int64_t> pieceOffsets;     // where each of them stands in the result
  LirResultClass resultClass = LirResultClass::Registers;
};

/// The function that a call site was written in. Inlining makes chains of them.
struct LirLocationRecord {
  Id<LirFunction> function{};
  SourceLocation location{};  // of the call that was replaced by the body of `function`
  Id<LirLocationRecord> parent{};
};

struct LirRelocation {
  int64_t offset = 0;  // where the address is stored; 8 bytes
  Id<LirSymbol> target{};
  int64_t addend = 0;
};

/// Data: its bytes, then zeros.
struct LirGlobal {
  Text name{};
  Bytes bytes;
  int64_t zeroFill = 0;
  int64_t alignment = 1;
  bool readOnly = false;
  Id<LirSymbol> symbol{};
  std::vector<LirRelocation> relocations;
};

/// A function or a piece of data outside the program. Its symbol stands for the slot that holds its
/// address; a call goes through the slot.
struct LirExternal {
  Text library{};
  Text name{};      // as the library knows it
  Text linkName{};  // of the slot
  Id<LirSymbol> symbol{};
  bool weak = false;         // may be missing
  int64_t importIndex = -1;  // web: its block in `namePairs`
  Text glue{};               // web: its source
  bool maySuspend = false;   // web
};

enum class LirSymbolKind : uint8_t {
  Function,  // `row`: a function
  Global,    // `row`: a global; -1 when it stands in another unit or library
  External,  // `row`: an external
  Library,   // a static library defines it; `row` is -1
};

enum class LirLinkage : uint8_t {
  Unique,    // a second definition is an error
  Shared,    // units may bring their own; the first one counts
  Internal,  // nobody else sees it
};

struct LirSymbol {
  Text name{};  // unique
  LirSymbolKind kind = LirSymbolKind::Function;
  LirLinkage linkage = LirLinkage::Unique;
  int32_t row = -1;
};

struct LirExport {
  Text name{};
  Id<LirFunction> function{};
};

/// Text that the web page gets under a name.
struct LirNamePair {
  Text name{};
  Text text{};
};

/// A call through a dispatch table: which interface, which of its functions.
struct LirDispatch {
  int32_t interface = -1;  // row of the interface
  int32_t slot = -1;       // its function stands in word `slot` + 1 of the table
};

/// The program, or one unit of it, in SSA form: every value is the node that computes it, and has
/// one definition. Nodes and blocks are numbered through the whole module. Nothing is ever removed
/// from a table; what is not needed any more leaves the lists of its block or function.
struct LowIrModule {
  Table<LirNode> nodes;
  Column<LirNode, Id<LirLocationRecord>> nodeScopes;  // of calls: the function that was inlined
  RunPool<Id<LirNode>> operandPool;
  RunPool<Id<LirBlock>> blockPool;
  Table<LirBlock> blocks;
  Table<LirLocationRecord> locationRecords;
  Table<LirSignature> signatures;

  Table<LirFunction> functions;
  Table<LirGlobal> globals;
  Table<LirExternal> externals;
  Table<LirSymbol> symbols;
  Map<Text, Id<LirSymbol>> symbolOfName;

  Map<Id<LirSymbol>, Text> stringObjects;  // string constants: the object's symbol and its text
  std::vector<Text> libraries;             // files of static libraries to link with
  std::vector<LirExport> exports;
  std::vector<LirNamePair> namePairs;
  bool fixedDataExports = false;  // a Windows program exports two constants for graphics drivers

  /// For calls through dispatch tables, and the tables of each interface, when calls may be
  /// replaced by direct ones.
  Map<Id<LirNode>, LirDispatch> dispatches;
  Map<int32_t, std::vector<Id<LirGlobal>>> dispatchTables;

  // What the code of this module relies on.
  bool compactCalls = false;  // call sites have no locations; failures name no place
  Id<LirFunction> compactCallTarget{};
  bool isCalledAtEnd = false;  // outside code may call it when the program has failed
  bool stackChecks = false;    // functions grow their stack when it is short
  Set<Id<LirFunction>> noStackCheck;
  Id<LirSymbol> threadBlock{};         // set with `stackChecks`
  bool usesThreads = false;            // a register holds the address of this thread's block
  Id<LirSymbol> mainThreadBlock{};     // set with `usesThreads`: that of the first thread
  Id<LirSymbol> threadLookup{};        // external that finds the block of a foreign thread
  bool platformThreadPointer = false;  // macOS and Android keep it where the system says
  bool x64PlatformThreadPointer = false;

  // Functions of the run-time library that generated machine code calls.
  Id<LirFunction> threadEntryFunction{};
  Id<LirFunction> fiberMainFunction{};
  Id<LirFunction> segmentAllocFunction{};
  Id<LirFunction> stackOverflowFunction{};
  // Functions without blocks whose bodies the back end writes.
  Id<LirFunction> cloneStartRoutine{};
  Id<LirFunction> threadTrampoline{};
  Id<LirFunction> fiberSwitchRoutine{};
  Id<LirFunction> fiberEntryRoutine{};
  Id<LirFunction> growthRoutine{};
  Id<LirFunction> growthReturnRoutine{};
  Id<LirFunction> toSystemStackRoutine{};
  Id<LirFunction> fromSystemStackRoutine{};
  // Web: the function in which tasks wait, and the stack on which suspended functions save their
  // state.
  Id<LirFunction> suspendFunction{};
  Id<LirSymbol> unwindBlock{};
  Id<LirFunction> unwindPushFunction{};
  Id<LirFunction> unwindPopFunction{};
  Id<LirFunction> unwindPeekFunction{};

  // Where builders append.
  Id<LirFunction> currentFunction{};
  Id<LirBlock> currentBlock{};
};

constexpr bool isTerminator(LirOpKind kind) { return lirOpGroups[kind] == LirOpGroup::Terminator; }
constexpr bool isConstant(LirOpKind kind) { return lirOpGroups[kind] == LirOpGroup::Constant; }
/// Whether it matters where in a block the node stands.
constexpr bool hasPlaceInBlock(LirOpKind kind) {
  return lirOpGroups[kind] != LirOpGroup::Entry && !isConstant(kind);
}
/// Whether the value depends on the operands alone, so that equal nodes have equal values. A
/// division may fail besides.
constexpr bool isComputed(LirOpKind kind) {
  switch (lirOpGroups[kind]) {
    case LirOpGroup::Constant:
    case LirOpGroup::Integers:
    case LirOpGroup::Floats:
    case LirOpGroup::Computation: return true;
    case LirOpGroup::Entry:
    case LirOpGroup::Memory:
    case LirOpGroup::Call:
    case LirOpGroup::Phi:
    case LirOpGroup::Terminator: return false;
  }
  failCheck("unknown group of operations");
}
constexpr bool isCall(LirOpKind kind) {
  return kind == LirOpKind::Call || kind == LirOpKind::CallIndirect;
}
constexpr bool isDivision(LirOpKind kind) {
  return kind == LirOpKind::SignedDivide || kind == LirOpKind::UnsignedDivide ||
         kind == LirOpKind::SignedRemainder || kind == LirOpKind::UnsignedRemainder;
}
constexpr bool isSignedDivision(LirOpKind kind) {
  return kind == LirOpKind::SignedDivide || kind == LirOpKind::SignedRemainder;
}
constexpr bool isRemainder(LirOpKind kind) {
  return kind == LirOpKind::SignedRemainder || kind == LirOpKind::UnsignedRemainder;
}
/// Whether the operation gives the same when its operands change places.
constexpr bool isCommutative(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::Offset:
    case LirOpKind::Add:
    case LirOpKind::Multiply:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor:
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatMultiply: return true;
    default: return false;
  }
}
/// Whether the value has several numbers.
constexpr bool isGroup(LirValueType type) { return type >= LirValueType::FloatPair; }
/// Of a group, that of one of its numbers as a float.
constexpr LirValueType itemType(LirValueType type) {
  if (!isGroup(type)) return type;
  return type == LirValueType::FloatPair ? LirValueType::Float64 : LirValueType::Float32;
}
/// Groups count as floats, whatever their numbers are: they live in the same registers.
constexpr bool isFloat(LirValueType type) {
  return type == LirValueType::Float32 || type == LirValueType::Float64 || isGroup(type);
}
constexpr int sizeOf(LirValueType type) {
  constexpr int sizes[] = {0, 1, 2, 4, 8, 4, 8, 8, 16, 8, 16};
  return sizes[int(type)];
}
constexpr LirCompareCode compareCode(const LirNode& node) { return LirCompareCode(node.code); }
constexpr bool isIntegerEquality(LirCompareCode code) {
  return code == LirCompareCode::Equal || code == LirCompareCode::NotEqual;
}
constexpr bool isSignedCompare(LirCompareCode code) {
  return code >= LirCompareCode::SignedLess && code <= LirCompareCode::SignedGreaterOrEqual;
}
constexpr bool isUnsignedCompare(LirCompareCode code) {
  return code >= LirCompareCode::UnsignedLess && code <= LirCompareCode::UnsignedGreaterOrEqual;
}
constexpr bool isFloatEquality(LirCompareCode code) {
  return code == LirCompareCode::FloatEqual || code == LirCompareCode::FloatNotEqual;
}
constexpr bool isFloatCompare(LirCompareCode code) { return code >= LirCompareCode::FloatEqual; }
/// The compare of the same integers that holds when this one fails.
constexpr LirCompareCode negatedCompare(LirCompareCode code) {
  using enum LirCompareCode;
  constexpr LirCompareCode codes[] = {NotEqual,
                                      Equal,
                                      SignedGreaterOrEqual,
                                      SignedGreater,
                                      SignedLessOrEqual,
                                      SignedLess,
                                      UnsignedGreaterOrEqual,
                                      UnsignedGreater,
                                      UnsignedLessOrEqual,
                                      UnsignedLess};
  return codes[int(code)];
}
/// The compare that says the same of integers when they change places.
constexpr LirCompareCode mirroredCompare(LirCompareCode code) {
  using enum LirCompareCode;
  constexpr LirCompareCode codes[] = {
      Equal,        NotEqual,           SignedGreater,   SignedGreaterOrEqual,
      SignedLess,   SignedLessOrEqual,  UnsignedGreater, UnsignedGreaterOrEqual,
      UnsignedLess, UnsignedLessOrEqual};
  return codes[int(code)];
}
/// Whether a load or store concerns the header word of an object.
constexpr bool isMarked(const LirNode& access) { return access.code >= 1 && access.code <= 3; }
/// Of a store: whether it surely writes the header word of an object, which no typed load reads.
constexpr bool isHeaderStore(const LirNode& store) { return store.code == 3; }
/// Of a load or store: whether no typed one of another type reads or writes the same place while it
/// holds this value.
constexpr bool isTyped(const LirNode& access) { return access.code >= 4 && access.code <= 6; }
/// Of a typed load or store.
constexpr LirHome homeOf(const LirNode& access) { return LirHome(access.code - 4); }
constexpr int codeOfTyped(LirHome home) { return 4 + int(home); }

/// A bit for each `LirValueType` and `LirHome`.
using LirTypeSet = uint32_t;
constexpr LirTypeSet typeBit(LirValueType type, LirHome home = LirHome::Unknown) {
  return LirTypeSet{1} << (int(type) + 8 * int(home));
}
/// The types and homes with which typed loads may read what a store or copy writes; `None` when all
/// may.
constexpr LirTypeSet writtenTypes(const LirNode& write) {
  bool isStore = write.kind == LirOpKind::Store;
  if (isStore && isTyped(write)) return typeBit(write.type, homeOf(write));
  int types = isStore ? write.code >> 3 : write.code;
  return types != 0 ? LirTypeSet(types) : typeBit(LirValueType::None);
}
/// The values that a typed load may read.
constexpr LirTypeSet readTypes(LirValueType type, LirHome home) {
  LirTypeSet known = typeBit(LirValueType::None) | typeBit(type) | typeBit(type, home);
  if (home != LirHome::Unknown) return known;
  return known | typeBit(type, LirHome::Field) | typeBit(type, LirHome::Element);
}
/// Of a load: whether it reads a truth value, which is 0 or 1.
constexpr bool readsFlag(const LirNode& load) { return load.immediate == 1; }
/// Whether there is something, and nothing but numbers of 32 bits.
constexpr bool hasShortNumbers(LirTypeSet types) {
  LirTypeSet others = types;
  for (LirValueType type : {LirValueType::Int32, LirValueType::Float32}) {
    for (LirHome home : {LirHome::Unknown, LirHome::Field, LirHome::Element}) {
      others &= ~typeBit(type, home);
    }
  }
  return types != 0 && others == 0;
}
/// What the library writes for itself, such as counts of references: neither marked nor typed loads
/// read it. At least one type has to be named, so it is one that is shorter.
constexpr LirTypeSet countTypes = typeBit(LirValueType::Int8);
/// `code` of a store that changes a count of references.
constexpr int32_t countStoreCode = int32_t(countTypes << 3);
/// Of a store: whether it writes a new element of a list, which nobody reads but through the list's
/// buffer.
constexpr bool isAppend(const LirNode& store) { return store.immediate == 1; }
/// `immediate` of a store to the header of a text that nobody holds but the variable from which its
/// address was loaded.
constexpr int64_t ownTextStore = 2;
constexpr bool isOwnTextStore(const LirNode& store) { return store.immediate == ownTextStore; }
/// Whether a signed division or remainder divides no negative number.
constexpr bool hasNonNegativeDividend(const LirNode& division) { return division.code == 1; }
constexpr LirIntrinsicKind intrinsicKind(const LirNode& node) {
  return LirIntrinsicKind(node.code);
}
constexpr LirIntrinsicEffect intrinsicEffect(const LirNode& node) {
  return lirIntrinsicEffects[intrinsicKind(node)];
}
/// Of a float constant of either width.
constexpr double lirFloatValue(const LirNode& node) {
  return std::bit_cast<double>(node.immediate);
}
constexpr bool hasValue(const LirNode& node) {
  return node.type != LirValueType::None && node.kind != LirOpKind::Store;
}

}  // namespace rung
