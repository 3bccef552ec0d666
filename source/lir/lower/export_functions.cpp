/*
 * Emits the functions through which foreign code enters a library build: a wrapper for an exported
 * function, a release function for a reference type in the signatures, and a function that frees
 * returned text. They share one order: read the parameters, enter the library and initialise it if
 * needed, do the work, leave, return. The wrappers are written first, because that pass also
 * collects the reference types and notes whether text is returned, which decides the functions
 * that follow.
 */
#include "lir/lower/export_functions.h"

#include <algorithm>

#include "lir/lower/entry_function.h"
#include "lir/lower/foreign_entries.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/library_turns.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "model/compilation_context.h"
#include "model/external_names.h"

namespace rung {
namespace {

using enum LirValueType;

// Entering and leaving must name the same visitor, so both ask here.
LibraryVisitor visitorOf(const CodegenState& state) {
  return sharesTurn(state) ? LibraryVisitor::Exported : LibraryVisitor::OnlyExported;
}

/// For functions that foreign code calls: runs the initialiser when the library is entered for the
/// first time.
void emitInitializerGuard(CodegenState& state) {
  // Both paths meet in `next`, which is the current block afterwards, so the caller's further code
  // runs whether or not this was the first entry.
  LowIrModule& module = state.module;
  Id<LirNode> isFirst = enterLibrary(state, visitorOf(state));
  Id<LirBlock> initialise = lirNewBlock(module);
  Id<LirBlock> next = lirNewBlock(module);
  Id<LirNode> condition =
      lirIntCompare(module, LirCompareCode::NotEqual, isFirst, boolConst(state, false));
  lirCondBranch(module, condition, initialise, next);
  module.currentBlock = initialise;
  // These stores stand before the call of the initialiser, so that they are in place when the
  // first code of the program runs.
  if (module.stackChecks) storeGrowthRoutines(state);
  if (sharesTurn(state)) storeRestFunction(state);
  lirCallFunction(module, state.initializerFunction, {});
  lirBranch(module, next);
  module.currentBlock = next;
}

/// A copy of the text for the caller, who frees it.
Id<LirNode> copyTextForCaller(CodegenState& state, Id<LirNode> string) {
  // Uses up the caller's reference to `string`. The size has one byte more than the text, for the
  // zero that ends it in C: a text of 5 bytes gives a copy of 6.
  LowIrModule& module = state.module;
  Id<LirNode> length = callRuntimeFunction(state, RuntimeFunction::StringByteLength, {string});
  Id<LirNode> size =
      lirNewNode(module, LirOpKind::Add, Int64, length, lirIntConst(module, Int64, 1));
  Id<LirNode> text = callRuntimeFunction(state, RuntimeFunction::StringData, {string});
  Id<LirNode> copy = callRuntimeFunction(state, RuntimeFunction::CCopy, {text, size});
  // Released after the copy, because `text` points into the string.
  callRuntimeFunction(state, RuntimeFunction::Release, {string});
  return copy;
}

/// A function of one pointer that hands it to the library.
void exportPointerFunction(CodegenState& state, Text name, RuntimeFunction function) {
  LowIrModule& module = state.module;
  Id<LirFunction> exported = beginHelperFunction(state, name, {Pointer}, None);
  module.functions[exported].convention = LirCallConvention::Platform;
  state.exports.push_back({name, exported});
  Id<LirNode> pointer = lirParam(module, 0, Pointer);
  emitInitializerGuard(state);
  callRuntimeFunction(state, function, {pointer});
  leaveLibrary(state, visitorOf(state));
  endHelperFunction(state);
}

/// The function that C code calls for `function`, in the platform's calling convention.
void generateExportFunction(CodegenState& state, Text name, Id<IrFunction> id) {
  const IrFunction& function = state.program.functions[id];
  std::vector<Id<Type>> types;
  for (int32_t i = 0; i < function.parameterCount; i++) {
    types.push_back(function.locals[size_t(i)].type);
  }
  ForeignEntry entry = describeForeignEntry(state, types, function.resultType);
  state.exports.push_back(
      {name, beginForeignEntry(state, name, entry, LirCallConvention::Platform)});
  // Read before the guard, which splits the code into several blocks.
  std::vector<Id<LirNode>> parameters = foreignParameters(state, entry);
  emitInitializerGuard(state);

  std::vector<Id<LirNode>> arguments = receiveArguments(state, entry, parameters);
  std::vector<Id<LirNode>> strings;
  for (size_t i = 0; i < types.size(); i++) {
    if (typeKindOf(state.context, types[i]) != TypeKind::String) continue;
    // The flag is true because a plain String has no null. The string made here replaces the
    // pointer of C among the arguments and belongs to the wrapper, which releases it after the
    // call.
    arguments[i] = callRuntimeFunction(state, RuntimeFunction::StringFromC,
                                       {arguments[i], boolConst(state, true)});
    strings.push_back(arguments[i]);
  }
  // Must precede the call, which gets the result buffer as an argument.
  ForeignResult result = prepareResult(state, entry, parameters);
  Id<LirNode> value = callIrFunction(state, id, arguments, result.buffer);
  for (Id<LirNode> string : strings) {
    callRuntimeFunction(state, RuntimeFunction::Release, {string});
  }
  if (!isNoValue(state, function.resultType) &&
      typeKindOf(state.context, function.resultType) == TypeKind::String) {
    // The result has its own reference, so it outlasts the release of the argument strings above.
    value = copyTextForCaller(state, value);
  }
  leaveLibrary(state, visitorOf(state));
  returnResult(state, entry, result, value);
  endHelperFunction(state);
}

}  // namespace

void generateExportWrappers(CodegenState& state) {
  const IrProgram& program = state.program;
  bool returnsText = false;
  // Keeps a type once, in the order of first appearance: f(A, B) and g(B) give A, B. A function
  // without a result passes an empty type, which is skipped.
  auto addBoundaryType = [&](Id<Type> type) {
    std::vector<Id<Type>>& types = state.boundaryTypes;
    if (type && typeKindOf(state.context, type) == TypeKind::Reference &&
        std::find(types.begin(), types.end(), type) == types.end()) {
      types.push_back(type);
    }
  };
  for (size_t i = 0; i < program.exportedFunctions.size(); i++) {
    Id<IrFunction> id = program.exportedFunctions[i];
    const IrFunction& function = program.functions[id];
    generateExportFunction(state, program.exportNames[i], id);
    for (int32_t p = 0; p < function.parameterCount; p++) {
      addBoundaryType(function.locals[size_t(p)].type);
    }
    addBoundaryType(function.resultType);
    returnsText |=
        function.resultType && typeKindOf(state.context, function.resultType) == TypeKind::String;
  }
  for (Id<Type> type : state.boundaryTypes) {
    Text record = state.context.declarations[state.context.types[type].declaration].name;
    exportPointerFunction(state, Text(joinTexts(program.exportPrefix, record, releaseSuffix)),
                          RuntimeFunction::Release);
  }
  if (returnsText) {
    exportPointerFunction(state, Text(joinTexts(program.exportPrefix, freeTextName)),
                          RuntimeFunction::ForeignFree);
  }
}

}  // namespace rung
