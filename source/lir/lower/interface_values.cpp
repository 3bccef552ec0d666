#include "lir/lower/interface_values.h"

#include "lir/lower/dispatch_tables.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/record_descriptors.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "model/type_queries.h"
#include "support/kind_table.h"

namespace rung {
namespace {

using enum LirValueType;

/// The dispatch table that the type behind `table` has for the interface; null when it has none.
Id<LirNode> lookupInterfaceTable(CodegenState& state, Id<IrInterface> interface,
                                 Id<LirNode> table) {
  // Any has no functions: every table serves it.
  if (isSpecialNamedType(state.context, state.program.interfaces[interface].type)) return table;
  Id<LirNode> identity = lirGlobalAddress(state.module, interfaceIdentityGlobal(state, interface));
  return callRuntimeFunction(state, RuntimeFunction::InterfaceTable, {table, identity});
}

void castToInterface(CodegenState& state, const IrNode& node, Id<LirNode> object,
                     Id<LirNode> table) {
  LowIrModule& module = state.module;
  Id<LirNode> slot = destinationSlot(state, node);
  Id<LirNode> null = lirIntConst(module, Pointer, 0);
  Id<LirNode> found =
      lookupInterfaceTable(state, state.program.interfaceByType.valueOr(node.type, {}), table);
  Id<LirNode> hasObject = lirIntCompare(module, LirCompareCode::NotEqual, object, null);
  Id<LirNode> newTable = lirSelect(module, hasObject, found, null, Pointer);
  Id<LirNode> hasTable = lirIntCompare(module, LirCompareCode::NotEqual, newTable, null);
  Id<LirNode> newObjectWord = lirSelect(module, hasTable, object, null, Pointer);
  lirStore(module, Pointer, newObjectWord, slot);
  lirStore(module, Pointer, newTable, lirAddOffset(module, slot, InterfaceValueLayout::table));
  callRuntimeFunction(state, RuntimeFunction::Retain, {newObjectWord});
}

/// The record whose objects hold values of the type.
Id<IrRecord> recordBehind(CodegenState& state, Id<Type> type) {
  if (typeKindOf(state.context, type) == TypeKind::Struct) {
    Id<Type> reference = internDeclaredType(state.context, type);
    if (Id<IrRecord> record = state.program.recordByType.valueOr(reference, {})) return record;
  }
  return state.program.recordByType.valueOr(type, {});
}

}  // namespace

void lowerToInterface(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> valueType = operandType(state, node, 0);
  Id<LirNode> value = operandSlot(state, node, 0);
  Id<LirNode> object, table;
  if (typeKindOf(state.context, valueType) != TypeKind::Interface && node.target >= 0) {
    table = lirGlobalAddress(module, dispatchTable(state, Id<IrImplementation>{node.target}));
    if (typeKindOf(state.context, valueType) == TypeKind::Reference) {
      object = loadPointer(state, value);
    } else {
      object = newObject(state, valueType, boxedStructSize(state, valueType));
      copyValue(state, lirAddOffset(module, object, ObjectLayout::fields), value, valueType);
    }
  } else {
    object = loadPointer(state, value);
    table = loadPointer(state, lirAddOffset(module, value, InterfaceValueLayout::table));
    Id<IrInterface> interface = state.program.interfaceByType.valueOr(node.type, {});
    // A callback type that stands for a function of an interface uses the table of that interface.
    if (interface && !state.context.declarations[state.program.interfaces[interface].declaration]
                          .callbackInterface) {
      table = lookupInterfaceTable(state, interface, table);
    }
  }
  Id<LirNode> result = destinationSlot(state, node);
  lirStore(module, Pointer, object, result);
  lirStore(module, Pointer, table, lirAddOffset(module, result, InterfaceValueLayout::table));
}

void lowerInterfaceCast(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> source = operandSlot(state, node, 0);
  Id<LirNode> object = lirLoad(module, Pointer, source);
  Id<LirNode> table =
      lirLoad(module, Pointer, lirAddOffset(module, source, InterfaceValueLayout::table));
  TypeKind kind = typeKindOf(state.context, node.type);
  if (kind == TypeKind::Interface) return castToInterface(state, node, object, table);

  Id<Type> resultType = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  Id<LirBlock> match = lirNewBlock(module);
  Id<LirBlock> miss = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  Id<LirBlock> compare = lirNewBlock(module);
  Id<LirNode> null = lirIntConst(module, Pointer, 0);
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::NotEqual, object, null), compare,
                miss);

  module.currentBlock = compare;
  Id<LirNode> descriptor = lirLoad(module, Pointer, table);
  Id<LirNode> expected = recordTypeDescriptorAddress(state, recordBehind(state, node.type));
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::Equal, descriptor, expected), match,
                miss);

  module.currentBlock = match;
  if (kind == TypeKind::Reference) {
    lirStore(module, Pointer, object, slot);
    callRuntimeFunction(state, RuntimeFunction::Retain, {object});
  } else {
    copyValue(state, nullablePayloadAddress(state, resultType, slot),
              lirAddOffset(module, object, ObjectLayout::fields), node.type);
    if (!isNullableOfManaged(state, resultType)) {
      lirStore(module, Int8, boolConst(state, true), slot);
    }
    retainValueAt(state, resultType, slot);
  }
  lirBranch(module, join);

  module.currentBlock = miss;
  storeZero(state, slot, resultType);
  lirBranch(module, join);
  module.currentBlock = join;
}

void lowerDispatchCall(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<IrInterface> interface = state.program.interfaceByType.valueOr(node.type, {});
  const IrInterface& row = state.program.interfaces[interface];
  const Function& slotFunction = state.context.functions[row.slots[size_t(node.target)]];
  Id<Type> resultType = slotFunction.resultType;
  bool hasResult = !isNoValue(state, resultType);

  Id<LirNode> value = operandSlot(state, node, 0);
  Id<LirNode> object =
      lirLoad(module, Pointer, lirAddOffset(module, value, InterfaceValueLayout::object));
  Id<LirNode> table =
      lirLoad(module, Pointer, lirAddOffset(module, value, InterfaceValueLayout::table));
  Id<LirNode> callee = lirLoad(
      module, Pointer,
      lirAddOffset(module, table, DispatchTableLayout::functions + 8 * int64_t(node.target)));

  std::vector<Id<LirNode>> arguments;
  bool inMemory = hasResult && valueClass(state, resultType) == ValueClass::Address;
  if (inMemory) {
    arguments.push_back(node.destination ? destinationSlot(state, node)
                                         : newValueSlot(state, resultType));
  }
  arguments.push_back(object);
  for (int i = 1; i < node.operands.count; i++) {
    arguments.push_back(
        argumentValue(state, operandSlot(state, node, i), operandType(state, node, i)));
  }
  LirValueType type = inMemory ? Pointer : hasResult ? valueClassType(state, resultType) : None;
  Id<LirNode> call = lirCallIndirect(module, callee, type, arguments, node.location);

  const TargetRecord& target = state.context.target;
  bool isHidden =
      state.context.hasEntryDeclaration && isLibraryDeclaration(state.context, row.declaration);
  if (target.optimize && state.moduleIndex < 0 && !isHidden) {
    module.dispatches[call] = {.interface = interface.index, .slot = node.target};
  }
  if (target.platform == Platform::Web && !target.useVirtualMachine && !state.libraryBuild) {
    module.nodes[call].maySuspend = slotFunction.maySuspend;
  }
  if (node.destination && hasResult && !inMemory) {
    storeTypedValue(state, resultType, call, destinationSlot(state, node));
  }
}

}  // namespace rung
