/*
 * Lowers calls of named functions, of functions in foreign blocks and of function values.
 * Arguments are read from the operand slots of the node, and a result goes to the node's
 * destination slot if there is one. Foreign functions are first sorted by the class of their
 * library; runtime services then join the path of ordinary calls through `callAndStore`, while the
 * other classes have their own ways of calling.
 */
#include "lir/lower/function_calls.h"

#include "ir/foreign_libraries.h"
#include "lir/lower/foreign_calls.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/host_imports.h"
#include "lir/lower/intrinsic_calls.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr std::string_view virtualMachineLibrary = "vm";
constexpr std::string_view systemLibrary = "system";
constexpr std::string_view servicePrefix = "RuntimeServices.";

/// Calls the function, whose receiver, if it has one, is the first argument, and stores the result.
void callAndStore(CodegenState& state, const IrNode& node, Id<IrFunction> callee,
                  LirValues arguments) {
  // The destination itself is offered as the place for a result in memory. The callee then writes
  // there directly, so only results that come back as plain values are stored below. Without a
  // destination, `callIrFunction` makes a slot of its own if the callee needs one.
  Id<LirNode> resultSlot = node.destination ? destinationSlot(state, node) : Id<LirNode>{};
  Id<LirNode> value = callIrFunction(state, callee, arguments, resultSlot, node.location);
  Id<Type> resultType = state.program.functions[callee].resultType;
  if (node.destination && !isNoValue(state, resultType) &&
      !returnsViaHiddenPointer(state, callee)) {
    lirStore(state.module, valueClassType(state, resultType), value, resultSlot);
  }
}

// `first` skips leading operands that are not passed as arguments, such as the function value of
// an indirect call.
std::vector<Id<LirNode>> argumentValues(CodegenState& state, const IrNode& node, int first) {
  std::vector<Id<LirNode>> arguments;
  for (int i = first; i < node.operands.count; i++) {
    arguments.push_back(
        argumentValue(state, operandSlot(state, node, i), operandType(state, node, i)));
  }
  return arguments;
}

/// A function of a block with the tag `runtime`: its code stands in the core library.
void lowerServiceCall(CodegenState& state, const IrNode& node, Text name) {
  // Services are found by their full name: `Example` is looked up as `RuntimeServices.Example`.
  const Id<IrFunction>* service = state.runtimeFunctions.find(Text(joinTexts(servicePrefix, name)));
  check(service != nullptr, "the core library has the service");
  std::vector<Id<LirNode>> arguments = argumentValues(state, node, 0);
  if (hasEmptyStructReceiver(state, *service)) {
    // The node has no operand for the receiver, but `callIrFunction` drops the first argument of
    // such a function. The empty id takes that place, so that no real argument is lost.
    arguments.insert(arguments.begin(), Id<LirNode>{});
  }
  callAndStore(state, node, *service, arguments);
}

/// Of a service of the virtual machine's host, which `library` provides.
void lowerExternalCall(CodegenState& state, const IrNode& node, std::string_view library) {
  LowIrModule& module = state.module;
  const DeclaredFunction& function = state.program.declaredFunctions[{node.target}];
  std::vector<Id<LirNode>> arguments = argumentValues(state, node, 0);
  // A function without a value must not ask for its value class; `None` also keeps the store below
  // from running.
  LirValueType resultType =
      isNoValue(state, function.resultType) ? None : valueClassType(state, function.resultType);
  Id<LirSymbol> symbol = lirDeclareExternal(module, Text(library), function.externalName);
  Id<LirNode> call = lirCallSymbol(module, symbol, resultType, arguments, node.location);
  if (node.destination && resultType != None) {
    storeTypedValue(state, function.resultType, call, destinationSlot(state, node));
  }
}

}  // namespace

void lowerCall(CodegenState& state, const IrNode& node) {
  Id<IrFunction> callee{node.target};
  // The receiver of a record without members is not passed, so it needs no value.
  bool skipsReceiver = hasEmptyStructReceiver(state, callee);
  std::vector<Id<LirNode>> arguments = argumentValues(state, node, skipsReceiver ? 1 : 0);
  // The operand of the receiver was left out above, and an empty id now stands for it.
  // `callIrFunction` skips exactly one argument for these functions, so with operands (receiver,
  // a, b) it gets (empty, a, b) and passes a and b.
  if (skipsReceiver) arguments.insert(arguments.begin(), Id<LirNode>{});
  callAndStore(state, node, callee, arguments);
}

void lowerForeignFunctionCall(CodegenState& state, const IrNode& node) {
  const DeclaredFunction& function =
      state.program.declaredFunctions[Id<DeclaredFunction>{node.target}];
  const ForeignLibrary& library = state.program.libraries[function.library];
  // Comes before the choice by class, so a library that the target cannot have leads to
  // `failWithoutLibrary` and no call is lowered.
  if (!canHaveLibrary(state.context.target, library.libraryClass)) {
    return failWithoutLibrary(state, library, node.location);
  }
  switch (library.libraryClass) {
    // These functions have a body in the core library, so the call goes through the mid-level
    // function and not through an external symbol.
    case ForeignLibraryClass::Runtime: return lowerServiceCall(state, node, function.externalName);
    case ForeignLibraryClass::System:
    case ForeignLibraryClass::File:
    case ForeignLibraryClass::StaticFile: return lowerForeignCall(state, node);
    case ForeignLibraryClass::Host: return lowerHostImportCall(state, node);
    case ForeignLibraryClass::Intrinsic:
      return lowerIntrinsicCall(state, node, function.externalName);
    case ForeignLibraryClass::VirtualMachine:
      return lowerExternalCall(state, node, virtualMachineLibrary);
    case ForeignLibraryClass::Reserved: return lowerExternalCall(state, node, systemLibrary);
  }
}

void lowerCallValue(CodegenState& state, const IrNode& node) {
  // Operand 0 is the function value, so the arguments start at 1.
  std::vector<Id<LirNode>> arguments = argumentValues(state, node, 1);
  Id<LirNode> call =
      lirCallIndirect(state.module, operandValue(state, node, 0), None, arguments, node.location);
  // Here `target` is an index into the functions of the context, not of the program as in
  // `lowerCall`, and a negative one names no function. An indirect call does not show its callee,
  // so the mark has to be copied onto the call node.
  if (marksWaitingCalls(state) && node.target >= 0) {
    state.module.nodes[call].maySuspend =
        state.context.functions[Id<Function>{node.target}].maySuspend;
  }
}

}  // namespace rung
