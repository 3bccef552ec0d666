#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ir/ir_program.h"
#include "ir/reachable_types.h"
#include "ir/record_functions.h"
#include "model/compilation_context.h"
#include "support/side_column.h"

namespace rung {

/// Where the objects behind a value come from: for parameter i of the function, bit 2i says that
/// the value may be the parameter's own object, bit 2i + 1 that it may be something reached from
/// there.
using OriginMask = uint64_t;

/// The value may be new: made by the function, or by one that it called.
constexpr OriginMask newOrigin = OriginMask(1) << 60;
/// The value may come out of a shared cell.
constexpr int sharedCellBit = 61;
constexpr OriginMask sharedCellOrigin = OriginMask(1) << sharedCellBit;
/// Stands for the bit of a callee that can do anything.
constexpr int opaqueCalleeBit = 63;
/// Functions with more parameters are not analysed.
constexpr int32_t maximumFlowParameters = 30;

constexpr OriginMask identityBit(size_t parameter) {
  return OriginMask(1) << (2 * (parameter % 32));
}
constexpr OriginMask reachBit(size_t parameter) { return identityBit(parameter) << 1; }

/// What a call of a function may do. Only grows while it is computed.
struct FlowSummary {
  bool isOpaque = false;                  // anything
  OriginMask modified = 0;                // objects that it may change
  std::vector<Id<Type>> modifiedTypes{};  // of these objects
  OriginMask lent = 0;                    // objects in which C may put other texts
  std::vector<Id<Type>> madeTypes{};      // of the objects with a `destroy` that it makes
  OriginMask structureChanged = 0;        // containers that it may add to or remove from
  OriginMask escaped = 0;  // objects that it may store, return or hand to unknown code
  OriginMask resultIdentity = 0;
  OriginMask resultReach = 0;
  bool emitsEvent = false;             // emits an event
  bool startsTask = false;             // starts a task
  bool callsUnmarkedExternal = false;  // foreign code that is not marked as safe for threads
  bool callsExternal = false;          // foreign code
  std::vector<OriginMask> storedIntoParameter{};  // what it may store behind each parameter
  std::vector<OriginMask> storedIntoParts{};      // of this, what goes into objects found there
};

/// The call through which an effect came first.
struct FlowSite {
  Id<IrFunction> function{};  // that holds the call
  SourceLocation location{};
  Id<IrFunction> callee{};          // none: the function does it itself
  int calleeBit = 0;                // modifications: the bit of the callee that caused it
  Id<DeclaredFunction> declared{};  // foreign calls: the foreign function
};

struct FlowValue {
  bool isManaged = false;     // only these have origins
  bool isObject = false;      // one that several can have, not a value that holds some
  bool isSharedCell = false;  // it stays the same whatever is read from it
  bool isVariable = false;    // the box of a variable that blocks share, or the address in it
  OriginMask identity = 0;
  OriginMask reach = 0;
  OriginMask pointee = 0;   // addresses: of what stands there
  OriginMask owners = 0;    // new values: the parameters that lead to it by now
  OriginMask got = 0;       // what was stored into it
  OriginMask partsGot = 0;  // what was stored into objects that came out of it
  Id<Type> objectType{};    // addresses: of the object into which they lead; none: not known
  Id<IrLocal> addressedLocal{};
  bool isLocalAddress = false;
};

/// The effects of all functions, and where each of them comes from.
struct FlowState {
  FlowState(IrProgram& irProgram, CompilationContext& checked)
      : program(irProgram), context(checked), reachable{checked, irProgram} {}

  IrProgram& program;
  CompilationContext& context;
  bool expectsOtherRecords = false;  // calls of interfaces may reach records that do not exist yet
  bool hasOpenCalls = false;         // there are such calls
  SideColumn<IrFunction, FlowSummary> summaries{};
  SideColumn<IrFunction, std::vector<Id<IrFunction>>> callers{};
  SideColumn<IrFunction, bool> isQueued{};

  Map<Id<IrFunction>, FlowSite> externalCallSites{};
  Map<std::pair<Id<IrFunction>, int>, FlowSite> modificationSites{};  // by function and bit
  Map<Id<IrFunction>, FlowSite> emitSites{};
  Map<Id<IrFunction>, FlowSite> taskStartSites{};
  Map<Id<IrNode>, FlowSite> sharedCellModifications{};
  Set<Id<IrNode>> sharedCellStores{};  // what came out of a shared cell is stored elsewhere
  ReachableTypes reachable;
  Set<Id<Type>> sharedCellTypes{};  // of all that stands in shared cells
  Map<Id<Type>, bool> sharingTypes{};
  Map<std::pair<Id<Type>, RecordUse>, UsedRecordFunctions> recordFunctions{};

  // The function that is being analysed.
  Id<IrFunction> function{};
  std::vector<Id<IrNode>> nodes{};
  std::vector<FlowValue> values{};  // of its locals, and behind them what each of these holds
  bool hasChanged = false;
  bool summaryHasChanged = false;
};

/// What a local holds at first. `parameter`: its position, or -1.
FlowValue newFlowValue(FlowState& state, Id<Type> type, int32_t parameter);

/// Finds the effects of every function. Functions without a body here have those that an earlier
/// build found, or count as doing anything.
void computeFlowSummaries(FlowState& state);

// The summary of a function as text, which the build cache keeps.

Text flowSummaryKey(const FlowState& state, Id<IrFunction> function);
/// False, and nothing changes, when the text does not fit the function.
bool parseFlowSummary(FlowState& state, Id<IrFunction> function, std::string_view text);
/// Enters the texts of this build into the context.
void storeFlowSummaries(FlowState& state);

}  // namespace rung
