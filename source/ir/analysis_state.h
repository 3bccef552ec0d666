#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "ir/ir_program.h"
#include "model/compilation_context.h"
#include "support/map.h"
#include "support/side_column.h"

namespace rung {

/// What memory a node may write, seen from far away. A field of a record type: its declaration
/// times 65536 plus the field's position; the whole record: plus 65535. Fixed-size arrays, and the
/// elements and the length of containers, have negative numbers made from their type.
using AbstractLocation = int64_t;

constexpr AbstractLocation wholeRecordField = 0xffff;
/// The elements of a container of the type.
constexpr AbstractLocation elementLocation(Id<Type> type) { return -1 - int64_t(type.index); }
/// Which elements a container of the type has: changes of it may move or free them.
constexpr AbstractLocation shapeLocation(Id<Type> type) {
  return -int64_t(0x8000'0001) - int64_t(type.index);
}

/// Which keys have come into a map of the type, and where its entries stand.
constexpr AbstractLocation growthLocation(Id<Type> type) {
  return -int64_t(0x1'8000'0001) - int64_t(type.index);
}

/// Which element of a list stands where.
constexpr AbstractLocation orderLocation(Id<Type> type) {
  return -int64_t(0x1'0000'0001) - int64_t(type.index);
}

/// A set of numbered locations.
using LocationBits = std::vector<uint64_t>;

/// Bits of what `summarizeNodeEffects` returns.
constexpr int mayWriteAnything = 1;
constexpr int mayRunTasks = 2;      // other tasks may run: functions that "start" names
constexpr int mayLeaveProgram = 4;  // outside code runs, which may call back

/// What a function does itself.
struct OwnEffects {
  std::vector<int32_t> locations;  // numbers of what it may write or release
  int flags = 0;
};

/// What calls of a function may do, callees included.
struct FunctionEffects {
  LocationBits locations;
  bool isOpaque = false;       // write anything
  bool runsTasks = false;      // let other tasks run
  bool leavesProgram = false;  // run outside code
};

/// What the check of the IR and the optimisation of reference counts know about a program. The
/// passes change the program in place.
struct AnalysisState {
  AnalysisState(IrProgram& irProgram, CompilationContext& checked)
      : program(irProgram), context(checked) {}

  IrProgram& program;
  CompilationContext& context;

  // Filled by `buildFunctionSummaries`.
  Map<AbstractLocation, int32_t> locationIndex{};  // to the location's number
  Map<Id<Type>, std::vector<Id<Type>>> holders{};  // records and arrays with such a record in them
  int32_t bitSetWords = 1;
  SideColumn<IrFunction, OwnEffects> ownEffects{};
  /// What it may call directly, through interfaces, or by releasing values. The rows behind those
  /// of the program's functions are groups: all that one kind of call may reach, counted once.
  SideColumn<IrFunction, std::vector<Id<IrFunction>>> functionCallees{};
  SideColumn<IrFunction, bool> mayRunInTask{};  // may run as part of a task
  FunctionEffects taskEffects{};                // of all tasks and callbacks
  FunctionEffects callbackEffects{};            // of what foreign code can call, and of its end
  FunctionEffects keptCallbackEffects{};        // of what it can call at any time
  FunctionEffects outsideEffects{};             // of callbacks and exported functions
  SideColumn<IrFunction, bool> mayRunInCallback{};
  bool lacksBodies = false;  // other units have functions that are not seen here
  bool startsTasks = false;  // the program starts tasks
  std::vector<std::vector<Id<IrFunction>>> calleeGroups{};
  SideColumn<IrInterface, int32_t> slotGroups{};  // the group of the interface's first slot
  SideColumn<IrFunction, bool> fillsNewObject{};  // an `init` that ends before others run
  bool hasExportedEntries = false;                // foreign code can call into the program
  SideColumn<IrFunction, bool> neverWritesReceiver{};
  Map<Id<Type>, std::vector<Id<IrFunction>>> releaseCalleeMemo{};
  Map<Id<Type>, bool> releaseEffectMemo{};

  // Functions that call each other have their effects in common; see `functionEffects`.
  Table<FunctionEffects> effects{};
  SideColumn<IrFunction, Id<FunctionEffects>> effectsOf{};

  // Where nodes stand; one row for each node, once a pass has made them.
  SideColumn<IrNode, int32_t> nodeBlock{};     // position of the block in its function
  SideColumn<IrNode, int32_t> nodePosition{};  // within the block
  SideColumn<IrNode, bool> nodeDeleted{};

  // The function that a pass works on, see `buildDefUseLists`.
  Id<IrFunction> currentFunction{};
  int32_t firstLocal = 0;  // the locals below it are parameters
  std::vector<std::vector<Id<IrNode>>> localDefinitions{};
  std::vector<std::vector<Id<IrNode>>> localUses{};
  std::vector<std::vector<Id<IrNode>>> spareLists{};  // for functions with more locals
};

TypeKind analysisTypeKind(const AnalysisState& state, Id<Type> type);
/// Element of a list, key of a map, target of an address.
Id<Type> componentType(const AnalysisState& state, Id<Type> type);
Id<Type> currentLocalType(const AnalysisState& state, Id<IrLocal> local);
bool isParameter(const AnalysisState& state, Id<IrLocal> local);

AbstractLocation fieldLocation(const AnalysisState& state, Id<Type> type, int32_t field);
AbstractLocation wholeValueLocation(const AnalysisState& state, Id<Type> type);
/// What is written when a value of the type gets another one, alone or with what it is a part of.
std::vector<AbstractLocation> replacementLocations(const AnalysisState& state, Id<Type> type);

/// Makes a function the current one and finds the nodes that write and read its locals.
void buildDefUseLists(AnalysisState& state, Id<IrFunction> function);
/// The one node that gives a local its value, default initialisations aside; none when there are
/// several.
Id<IrNode> findSoleDefinition(const AnalysisState& state, Id<IrLocal> local);
/// Gives every node of the function its block and position.
void placeNodes(AnalysisState& state, Id<IrFunction> function);

LocationBits newZeroWordList(const AnalysisState& state);
bool testBit(const LocationBits& bits, int32_t number);
void setBit(LocationBits& bits, int32_t number);
void clearBit(LocationBits& bits, int32_t number);
void mergeEffects(FunctionEffects& to, const FunctionEffects& from);

bool isStructOrArrayType(const AnalysisState& state, Id<Type> type);
/// Whether comparing values of the type may run functions of a record.
bool containsStructType(const CompilationContext& context, Id<Type> type);
/// Whether the type is a map whose keys are compared by functions of the program.
bool hasOwnKeyComparison(const CompilationContext& context, Id<Type> type);
/// Whether the operation may run functions of a record for an operand of the type. Texts of lists,
/// say, hold those of the objects in them.
bool mayRunRecordFunctions(const CompilationContext& context, BuiltinOperation operation,
                           Id<Type> type);

}  // namespace rung
