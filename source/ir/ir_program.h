#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "frontend/source_files.h"
#include "ir/builtin_operation.h"
#include "support/map.h"
#include "support/run_pool.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct Declaration;
struct Function;
struct Module;
struct SyntaxNode;
struct Type;

struct ForeignLibrary;
struct DeclaredFunction;
struct IrFunction;
struct IrInterface;
struct IrImplementation;
struct IrString;
struct TaskLoop;
enum class ParallelSource : uint8_t;

/// A parameter, a variable or a temporary. Locals are mutable and belong to one function: the id
/// indexes `IrFunction::locals`.
struct IrLocal {
  Id<Type> type{};
  Text name{};  // empty for temporaries
  /// Holds the address of a record in place of a copy: nothing changes or moves the record while
  /// the local is read.
  bool isView = false;
};

/// What a node does. `result`: the local in `destination`; nodes without one leave it at none.
/// The parentheses hold the operands in order, then the other fields that count. An address is a
/// value of a type of TypeKind::Address over the type of what it points to.
///
/// Reference counts: Copy, Load, Field, Payload, Wrap and ToInterface pass a reference on without
/// counting it. CopyRetain, Allocate, Cast, the calls and the operations marked "owned" in
/// `BuiltinOperation` give a reference that somebody has to release or store. Store and Return take
/// the reference over; arguments of calls are borrowed, but for those in
/// `IrFunction::ownedParameters`.
enum class IrNodeKind : uint8_t {
  // result = a constant of the type `type`. In `integer`: bool, signed and character values;
  // unsigned values as the same bits. In `real`: floats. In `string`: strings. With `isZero`, or a
  // nullable type: the zero or null value.
  Constant,
  // result = (source). `integer` 1: the reference comes along, out of the place that the source was
  // read from; the place gets another value before anybody misses it.
  Copy,
  CopyRetain,    // result = (source), one reference more
  Retain,        // (value): one reference more
  Release,       // (value): one reference less
  Default,       // result = the zero value of its type
  Binary,        // result = (left, right); `operation` Add to ShiftRight
  Unary,         // result = (value); `operation` Negate to Complement
  Compare,       // bool result = (left, right); `operation` Equal to GreaterOrEqual
  Convert,       // result = (value) as a number of the type `type`
  LocalAddress,  // address = (local)
  // address = (object or address of a record); `target` is the field's position, -1 stands for the
  // whole record inside a counted object.
  FieldAddress,
  // address = (container, index or key); `type` is the container's type. Fixed-size arrays are
  // given by address. The bounds are tested unless `integer` is 1. With 2 the container is a map that
  // has an entry at the position in place of the key, with 3 one that may have the key's entry at the
  // position in a third operand.
  ElementAddress,
  Load,   // result = what (address) points to; see `IrProgram::inlineListLoads`
  Store,  // (address, value). `integer` 1: somebody else keeps the value for the place
  Field,  // result = field `target` of (object)
  // result = new object of the type `type`; (pool) when it is made in one, which holds the object
  // at once if `integer` is 1, else from `BuiltinOperation::PoolAdd` on
  Allocate,
  Free,  // (object): frees its memory; last step of a record's destroy helper
  Call,  // result = `target`, an IrFunction, of (arguments); `type` is the result type
  // result = slot `target` of the interface `type`, that of operand 0, of (object, arguments)
  CallSlot,
  CallForeign,  // result = `target`, a DeclaredFunction, of (arguments); `type`: result type
  Builtin,      // result = `builtin` of (operands); `type` is the result type
  ToInterface,  // result = (value) as `type`; `target` is the IrImplementation, none if the
                // value is an interface value already
  Cast,         // result = (interface value) as null(`type`): null when it is something else
  Same,         // bool result = (left, right) are one object
  Wrap,         // result = (value) as the nullable type `type`
  HasValue,     // bool result = (nullable) holds a value
  Payload,      // result = the value in (nullable)
  Fail,         // (message): ends the program
  Unused,
  Jump,    // `thenBlock`
  Branch,  // (bool): `thenBlock` when true, else `elseBlock`
  Return,  // (value), or nothing
  Unreachable,
  FunctionReference,  // result = `target`, an IrFunction, as a value
  // result = (function value, object, arguments); `target` is the event, a row of the functions of
  // the program model
  CallValue,
  Last = CallValue,
};

enum class IrOperator : uint8_t {
  Add,
  Subtract,
  Multiply,
  Divide,
  FloorDivide,
  Remainder,
  Power,
  And,
  Or,
  ExclusiveOr,
  ShiftLeft,
  ShiftRight,
  Negate,
  Not,
  Complement,
  Equal,
  NotEqual,
  Less,
  LessOrEqual,
  Greater,
  GreaterOrEqual,
  Last = GreaterOrEqual,
};

/// Whether the operator takes an instruction or two, whatever its operands are.
constexpr bool isSimple(IrOperator operation) {
  return operation != IrOperator::Divide && operation != IrOperator::FloorDivide &&
         operation != IrOperator::Remainder && operation != IrOperator::Power;
}

struct IrNode {
  IrNodeKind kind = IrNodeKind::Constant;
  IrOperator operation = IrOperator::Add;              // Binary, Unary, Compare
  BuiltinOperation builtin = BuiltinOperation::Print;  // Builtin
  bool isZero = false;                                 // Constant
  Id<IrLocal> destination{};
  Run<Id<IrLocal>> operands{};  // in `IrProgram::operands`; see `irOperands`
  int32_t target = -1;          // by kind: position, row or slot
  int32_t thenBlock = -1;       // positions in the function's list of blocks
  int32_t elseBlock = -1;
  Id<Type> type{};
  Id<IrString> string{};
  int64_t integer = 0;  // constant; or a switch of the operation
  double real = 0;
  SourceLocation location{};
};
static_assert(sizeof(IrNode) <= 64);

/// Nodes in the order in which they run. The first Jump, Branch, Return or Unreachable ends it.
struct IrBlock {
  std::vector<Id<IrNode>> nodes;
};

enum class IrFunctionKind : uint8_t {
  Ordinary,
  Constructor,  // makes the value of a record
  Destroy,      // releases the fields of a record and frees it
  Export,       // function of a public block
  Last = Export,
};

struct IrFunction {
  Text name{};         // unique: the link name
  Text displayName{};  // an identifier; key of what caches and summaries keep
  Id<Module> module{};
  IrFunctionKind kind = IrFunctionKind::Ordinary;
  bool hasReceiver = false;     // local 0 is the object, or the address of a value record
  bool isNestedBody = false;    // made for a nested body or for the calls of a parallel loop
  bool maySuspend = false;      // it may let other tasks run; only the web asks
  bool isEmittedOnUse = false;  // every separately compiled unit that calls it has its own copy
  int32_t parameterCount = 0;   // the first locals are the parameters, the receiver included
  Id<Type> resultType{};        // none, or the type without a value: no result
  SourceLocation location{};
  std::vector<IrLocal> locals;
  /// By parameter: callers hand their reference on, and the function stores or releases it. Empty
  /// while arguments are borrowed, as the lowering makes them all.
  std::vector<bool> ownedParameters;
  std::vector<Id<IrBlock>> blocks;  // by position; position 0 is the entry; none: no body here
};

enum class IrRecordClass : uint8_t { Value, Reference, Other, Last = Other };

/// A record type that needs code of its own.
struct IrRecord {
  IrRecordClass recordClass = IrRecordClass::Value;
  bool usedAsInterface = false;    // a value of it becomes an interface value
  bool inExportSignature = false;  // exported functions take or return it
  Text name{};
  Text displayName{};
  Id<Type> type{};
  Id<Declaration> declaration{};
  Id<Module> module{};
  Id<IrFunction> destroy{};    // releases the fields and frees the object
  Id<IrFunction> finalizer{};  // the own `destroy` of the record, which the one above calls
  Id<IrFunction> toText{};
  Id<IrFunction> equals{};
  Id<IrFunction> lessThan{};
};

struct IrInterface {
  Text name{};
  Text displayName{};
  Id<Type> type{};
  Id<Declaration> declaration{};
  std::vector<Id<Function>> slots;  // its functions and those of the interfaces it builds on
};

/// How one type fills the slots of an interface. Made at the first conversion.
struct IrImplementation {
  Id<IrInterface> interface {};
  Id<Type> type{};
  std::vector<Id<IrFunction>> functions;  // by slot; none where the type has no such function
};

/// How calls of a library's functions are made.
enum class ForeignLibraryClass : uint8_t {
  Runtime,         // a function of the run-time library
  System,          // found by the system's loader
  File,            // a dynamic library given by its file
  StaticFile,      // a static library or object given by its file
  Host,            // an import from the host page
  Intrinsic,       // code in place
  VirtualMachine,  // a service of the virtual machine
  Reserved,        // never called
  Last = Reserved,
};

/// A foreign block that the program uses.
struct ForeignLibrary {
  Text name{};     // of the block
  Text library{};  // its first text: file, library name or tag
  Text file{};     // classes File and StaticFile: the path of the file for the target
  ForeignLibraryClass libraryClass = ForeignLibraryClass::System;
  bool isOptional = false;  // the program runs without it
  Text resolver{};          // its function that finds the others

  /// Whether the program runs without it, or with some of its functions.
  bool mayMiss() const { return isOptional || !resolver.empty(); }
};

/// A function of a foreign block that the program calls.
struct DeclaredFunction {
  Text name{};
  Text externalName{};
  Id<ForeignLibrary> library{};
  Id<Function> function{};
  int32_t tableSlot = -1;  // position in the function table of the first argument's object
  Id<Type> resultType{};
  Id<IrRecord> resultRecord{};    // when the result holds several values
  bool keepsCallbacks = false;    // the result is, or holds, a registration
  bool utf16Texts = false;        // strings cross as 16-bit units
  bool systemConvention = false;  // calling convention with decorated names
  Id<Type> foreignResultType{};   // what the foreign function itself returns
};

/// A callback type of a foreign block: the function behind its C function pointer.
struct IrCallback {
  Text name{};
  Text displayName{};
  Id<IrInterface> interface {};
  Id<Function> function{};  // its signature
  int32_t slot = 0;         // of `interface`, or of the interface that it is bound to
  bool utf16Texts = false;  // of the foreign block
  bool systemConvention = false;
};

struct IrString {
  Text text{};
};

enum class PendingCallKind : uint8_t { ParallelCall, ParallelConstruction, ParallelObjectCall };

/// A call that runs on another thread.
struct PendingCall {
  Id<IrNode> node{};
  PendingCallKind kind = PendingCallKind::ParallelCall;
};

/// `parallel Name(...)`: the node that makes the identifier, and the record.
struct ParallelConstruction {
  Id<IrNode> node{};
  Id<Declaration> declaration{};
};

/// What an argument of a parallel loop's call stands for; decides what the call may do to it.
enum class TaskArgument : uint8_t {
  Shared,   // a value that all calls see: must not change
  Element,  // an element of the source: may change
  Private,  // of this call alone
  Unrestricted,
  ElementValue,  // an element passed as a value: must not change
};

/// `parallel [ call for ... ]`. The call is in a function of its own, the worker, which runs once
/// for each position and gets the captured variables by address.
struct TaskLoop {
  Id<IrFunction> function{};  // that holds the loop
  Id<IrFunction> worker{};
  Id<SyntaxNode> node{};
  Id<IrNode> call{};                   // the worker's call of the target, none while it has no body
  std::vector<Id<IrNode>> writeMarks;  // nodes whose `integer` is 1 while elements may change
  std::vector<TaskArgument> arguments;  // of the call, the receiver first
  std::vector<Id<Type>> captureTypes;
  int32_t resultCapture = -1;  // capture that is the result list
  ParallelSource source{};     // what is iterated
};

/// The mid-level IR of a whole program.
struct IrProgram {
  Table<IrNode> nodes;
  RunPool<Id<IrLocal>> operands;
  Table<IrFunction> functions;
  Table<IrBlock> blocks;
  Table<IrRecord> records;
  Table<IrInterface> interfaces;
  Table<IrImplementation> implementations;
  Table<ForeignLibrary> libraries;
  Table<DeclaredFunction> declaredFunctions;
  Table<IrCallback> callbacks;
  Table<IrString> strings;
  Table<TaskLoop> taskLoops;

  Id<IrFunction> entry{};  // constructor of `Main`; none in a library build
  Map<Text, Id<IrString>> stringByText;
  Map<Id<Function>, Id<IrFunction>> functionBySource;  // functions of the program model
  Map<Id<Type>, Id<IrRecord>> recordByType;
  Map<Id<Type>, Id<IrInterface>> interfaceByType;
  Map<Id<Declaration>, Id<IrCallback>> callbackByDeclaration;

  // The public block of a library build: parallel lists, and the texts of the block.
  std::vector<Text> exportNames;
  std::vector<Id<IrFunction>> exportedFunctions;
  Text exportLibrary{};
  Text exportPrefix{};

  std::vector<PendingCall> pendingCalls;
  std::vector<ParallelConstruction> parallelConstructions;
  Set<Id<IrNode>> initialStores;  // what fills a value that nobody else has seen yet
  Set<Id<IrNode>> foreignStores;  // what C changed in its copy of an element, on the way back
  Set<Id<IrNode>> externalCalls;  // parallel calls, objects and loops that reach foreign code

  // List fields that live inside their record; an abstract location each (`analysis_state.h`).
  Map<int64_t, bool> inlineListFields;
  /// Loads of such a field: their result is the list inside the record, not a stored reference.
  Map<Id<IrNode>, int64_t> inlineListLoads;
};

/// Appends a node that stands in no block yet.
Id<IrNode> newIrNode(IrProgram& program, IrNodeKind kind, Id<IrLocal> destination,
                     SourceLocation location);
void setIrOperands(IrProgram& program, Id<IrNode> node, std::span<const Id<IrLocal>> operands);
std::span<const Id<IrLocal>> irOperands(const IrProgram& program, Id<IrNode> node);
Id<IrLocal> irOperand(const IrProgram& program, Id<IrNode> node, int position);

Id<IrFunction> newIrFunction(IrProgram& program, Text name, Text displayName, Id<Module> module,
                             IrFunctionKind kind);
Id<IrLocal> addIrLocal(IrProgram& program, Id<IrFunction> function, Id<Type> type, Text name);
/// Appends an empty block and returns its position in the function.
int32_t newIrBlock(IrProgram& program, Id<IrFunction> function);
/// The nodes of the block at a position of the function.
std::vector<Id<IrNode>>& irBlockNodes(IrProgram& program, Id<IrFunction> function,
                                      int32_t position);
/// Where the block at a position of the function may lead.
std::vector<int32_t> irSuccessors(const IrProgram& program, const IrFunction& function,
                                  int32_t position);
Id<Type> irLocalType(const IrProgram& program, Id<IrFunction> function, Id<IrLocal> local);
inline bool takesFromPlace(const IrNode& node) {
  return node.kind == IrNodeKind::Copy && node.integer == 1;
}
Id<IrString> internIrString(IrProgram& program, Text text);
bool isOwnedParameter(const IrFunction& function, size_t position);
/// The node takes over the reference that the operand at the position holds.
bool takesOperand(const IrProgram& program, const IrNode& node, size_t position);
/// The node puts a record into a map that somebody else keeps.
bool borrowsValue(const IrNode& node);
/// The same, and the map holds a record with the same references for the key.
inline bool returnsRecord(const IrNode& node) { return borrowsValue(node) && node.target == 2; }
/// The result is an element that its container keeps.
bool lendsResult(const IrNode& node);

constexpr bool isIrTerminator(IrNodeKind kind) {
  return kind >= IrNodeKind::Jump && kind <= IrNodeKind::Unreachable;
}

}  // namespace rung
