#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "ir/ir_program.h"
#include "lir/low_ir_builder.h"
#include "lir/runtime_functions.h"
#include "support/side_column.h"

namespace rung {

struct CompilationContext;
enum class TargetAbi : uint8_t;

/// What `type_layout.h` has worked out so far.
struct TypeLayoutCache {
  Map<Id<Type>, int64_t> sizes;
  Map<Id<Type>, int64_t> alignments;
  Map<Id<Type>, uint8_t> valueTypes;
  Map<Id<Type>, std::vector<int64_t>> fieldOffsets;
  Map<Id<Type>, std::vector<int64_t>> extendedLayouts;
};

/// The function and block that wait while a generated function is written.
struct SavedPosition {
  Id<LirFunction> function{};
  Id<LirBlock> block{};
};

/// The lowering of the mid-level IR into a `LowIrModule`: of the whole program, or of the modules
/// of one unit.
///
/// Every local of a mid-level function has its place in memory, a stack slot or a shared global;
/// the optimiser makes values of them. Aggregates are never loaded whole: they are named by their
/// address.
struct CodegenState {
  CompilationContext& context;
  IrProgram& program;
  LowIrModule& module;
  TypeLayoutCache layout{};

  SideColumn<IrFunction, Id<LirFunction>> lirFunctionOf{};  // none until declared
  std::vector<Id<IrFunction>> pendingFunctions{};           // declared, but not lowered yet
  /// The functions of the core library by their names, such as `Runtime.rt_string_concat`.
  Map<Text, Id<IrFunction>> runtimeFunctions{};
  /// By `RuntimeFunction`: those that were looked up.
  std::array<Id<LirFunction>, size_t(RuntimeFunction::Last) + 1> runtimeLirFunctions{};

  // The function that is being lowered.
  Id<IrFunction> currentFunction{};
  SourceLocation currentLocation{};            // of the mid-level node
  std::vector<Id<LirNode>> localSlots{};       // by local: its address
  std::vector<uint8_t> localInSharedGlobal{};  // by local: 1 when its place is a shared global
  std::vector<LirHome> addressHomes{};         // by local: of what it is the address of
  std::vector<Id<LirBlock>> blockMap{};        // by position of the mid-level block
  Id<LirNode> resultPointer{};  // where the caller wants the result, when it travels in memory
  Id<LirNode> textParts{};      // the slot in which all sums of texts hand over their parts

  // What was generated already, by name.
  Map<Text, Id<LirFunction>> helperFunctions{};
  Map<Text, Id<LirSymbol>> namedSymbols{};
  Map<Id<Type>, Id<LirSymbol>> typeDescriptors{};
  Map<Id<IrString>, Id<LirSymbol>> stringLiterals{};
  Map<Text, uint64_t> nameTableEntries{};  // descriptors of the library and their layout hashes
  std::vector<SavedPosition> savedPositions{};
  /// The rows of the program's implementations, of which the first `knownImplementations` are in.
  Map<std::pair<Id<IrInterface>, Id<Type>>, Id<IrImplementation>> implementations{};
  int32_t knownImplementations = 0;

  Id<LirFunction> entryFunction{};
  Id<LirFunction> webStartFunction{};
  std::vector<Id<LirFunction>> moduleInitializerFunctions{};
  Id<LirFunction> initializerFunction{};
  bool hasCallbacks = false;                  // outside code may call functions of the program
  bool sharesTruthValues = false;             // outside code may write some to memory
  bool linkedLibraryUsed = false;             // a function of a linked library is called
  Set<Id<ForeignLibrary>> loadedLibraries{};  // opened when the program starts

  bool libraryBuild = false;  // export functions instead of an entry; set before the lowering
  std::vector<LirExport> exports{};
  std::vector<Id<Type>> boundaryTypes{};  // types that cross the boundary, in order of appearance

  // Separate compilation; see `setCodegenModule`.
  int32_t moduleIndex = -1;                     // the unit; -1: the whole program
  std::vector<int32_t> moduleUnits{};           // by module
  Text moduleName{};                            // of the unit
  bool isMainModule = false;                    // this unit has the entry
  std::vector<Text> otherModuleInitializers{};  // link names; for the main unit
  /// When nobody else will use the unit: the link names that others ask for. Its other functions
  /// are held back until one of them is called.
  const Set<std::string>* neededNames = nullptr;
  Set<Id<IrFunction>> heldBack{};
  Id<LirGlobal> constantPool{};  // packed locations
  Map<uint64_t, int64_t> constantPoolOffsets{};
  Map<int64_t, int64_t> importSlots{};  // slot number to its place in this unit
};

CodegenState newCodegenState(CompilationContext& context, IrProgram& program, LowIrModule& module);

/// How foreign functions of the target take their arguments.
TargetAbi targetAbi(const CodegenState& state);
/// Whether arguments on the stack take no more room than they need.
bool packsStackArguments(const CodegenState& state);

/// Whether functions of the program may run while it calls outside code: callbacks, or what a
/// library exports.
bool mayBeCalledBack(const CodegenState& state);

/// Whether calls say that they may wait: functions of the web target then save their state.
bool marksWaitingCalls(const CodegenState& state);

// Locals of the current function

/// Its place, or that of the record which it shows.
Id<LirNode> localSlot(CodegenState& state, Id<IrLocal> local);
bool isView(const CodegenState& state, Id<IrLocal> local);
Id<Type> localType(const CodegenState& state, Id<IrLocal> local);
Id<LirNode> loadLocal(CodegenState& state, Id<IrLocal> local);
void storeLocal(CodegenState& state, Id<IrLocal> local, Id<LirNode> value);

// Operands of a mid-level node

Id<IrLocal> operandLocal(const CodegenState& state, const IrNode& node, int i);
Id<LirNode> operandSlot(CodegenState& state, const IrNode& node, int i);
Id<LirNode> operandValue(CodegenState& state, const IrNode& node, int i);
Id<Type> operandType(const CodegenState& state, const IrNode& node, int i);
/// The value as an `int` of the language.
Id<LirNode> operandAsInt(CodegenState& state, const IrNode& node, int i);

// The destination of a mid-level node, which has one

Id<LirNode> destinationSlot(CodegenState& state, const IrNode& node);
Id<Type> destinationType(const CodegenState& state, const IrNode& node);

}  // namespace rung
