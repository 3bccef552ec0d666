/*
 * Emits the code that makes, casts and calls through interface values, each a pair of an object
 * word and a dispatch table word. Conversion pairs an object with a table known at compile time,
 * or fetches another table at run time when the source is already an interface value. Casts then
 * read the type's descriptor from that table, and calls read the function from it.
 * loadInterfaceValue and storeInterfaceValue move the two words together. They leave reference
 * counts alone, so the casts retain what they store.
 */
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

namespace rung {
namespace {

using enum LirValueType;

/// The dispatch table that the type behind `table` has for the interface; null when it has none.
Id<LirNode> lookupInterfaceTable(CodegenState& state, Id<IrInterface> interface,
                                 Id<LirNode> table) {
  // Any has no functions: every table serves it.
  if (isAnyReferenceType(state.context, state.program.interfaces[interface].type)) return table;
  // The address of this global is what identifies the interface to the runtime; its content plays
  // no part here.
  Id<LirNode> identity = lirGlobalAddress(state.module, interfaceIdentityGlobal(state, interface));
  return callRuntimeFunction(state, RuntimeFunction::InterfaceTable, {table, identity});
}

void castToInterface(CodegenState& state, const IrNode& node, InterfaceValue value) {
  LowIrModule& module = state.module;
  Id<LirNode> null = nullPointer(state);
  Id<LirNode> found = lookupInterfaceTable(state, interfaceOf(state, node.type), value.table);
  Id<LirNode> hasObject = lirIntCompare(module, LirCompareCode::NotEqual, value.object, null);
  // A null object gives a null table whatever the lookup found, and a null table gives a null
  // object in the next select. A failed cast thus stores two null words, never an object without a
  // table.
  Id<LirNode> newTable = lirSelect(module, hasObject, found, null, Pointer);
  Id<LirNode> hasTable = lirIntCompare(module, LirCompareCode::NotEqual, newTable, null);
  Id<LirNode> object = lirSelect(module, hasTable, value.object, null, Pointer);
  storeInterfaceValue(state, {object, newTable}, destinationSlot(state, node));
  // Uses the selected object, not the one that came in, so a failed cast does not add a count to
  // an object that the destination does not hold.
  callRuntimeFunction(state, RuntimeFunction::Retain, {object});
}

/// The record whose objects hold values of the type.
Id<IrRecord> recordBehind(CodegenState& state, Id<Type> type) {
  // Structs are boxed in objects, and the record of the box is filed under the matching reference
  // type. The struct's own type is the fallback.
  if (typeKindOf(state.context, type) == TypeKind::Struct) {
    Id<Type> reference = referenceTypeOf(state.context, type);
    if (Id<IrRecord> record = recordOf(state, reference)) return record;
  }
  return recordOf(state, type);
}

}  // namespace

InterfaceValue loadInterfaceValue(CodegenState& state, Id<LirNode> address) {
  Id<LirNode> object = loadPointer(state, address, InterfaceValueLayout::object);
  return {object, loadPointer(state, address, InterfaceValueLayout::table)};
}

void storeInterfaceValue(CodegenState& state, InterfaceValue value, Id<LirNode> address) {
  LowIrModule& module = state.module;
  // These are plain stores: no count changes, and what the address held before is not released.
  lirStore(module, Pointer, value.object,
           lirAddOffset(module, address, InterfaceValueLayout::object));
  lirStore(module, Pointer, value.table,
           lirAddOffset(module, address, InterfaceValueLayout::table));
}

void lowerToInterface(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> type = operandType(state, node, 0);
  Id<LirNode> source = operandSlot(state, node, 0);
  InterfaceValue value;
  // A target of zero or more is the number of the implementation row, so the table is a constant
  // address and needs no lookup at run time.
  if (typeKindOf(state.context, type) != TypeKind::Interface && node.target >= 0) {
    value.table = lirGlobalAddress(module, dispatchTable(state, Id<IrImplementation>{node.target}));
    if (typeKindOf(state.context, type) == TypeKind::Reference) {
      value.object = loadPointer(state, source);
    } else {
      // A struct has no object of its own, so one is allocated and the value copied in at the
      // first field. The cast back to the struct reads from that same offset.
      value.object = newObject(state, type, boxedStructSize(state, type));
      copyValue(state, lirAddOffset(module, value.object, Object::firstField), source, type);
    }
  } else {
    value = loadInterfaceValue(state, source);
    Id<IrInterface> interface = interfaceOf(state, node.type);
    // A callback type that stands for a function of an interface uses the table of that interface.
    if (interface && !state.context.declarations[state.program.interfaces[interface].declaration]
                          .callbackInterface) {
      // Only the table is exchanged; the object word goes on unchanged.
      value.table = lookupInterfaceTable(state, interface, value.table);
    }
  }
  storeInterfaceValue(state, value, destinationSlot(state, node));
}

void lowerInterfaceCast(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  InterfaceValue value = loadInterfaceValue(state, operandSlot(state, node, 0));
  TypeKind kind = typeKindOf(state.context, node.type);
  if (kind == TypeKind::Interface) return castToInterface(state, node, value);

  Id<Type> resultType = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  Id<LirBlock> match = lirNewBlock(module);
  Id<LirBlock> miss = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  Id<LirBlock> compare = lirNewBlock(module);
  // An empty value must not reach the compare block, which loads through the table word.
  lirCondBranch(module, isNotNull(state, value.object), compare, miss);

  module.currentBlock = compare;
  Id<LirNode> descriptor = loadPointer(state, value.table, DispatchTableLayout::descriptor);
  Id<LirNode> expected = recordDescriptorAddress(state, recordBehind(state, node.type));
  // The descriptor has to be the very one of the wanted record, so the cast succeeds for that
  // exact type alone.
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::Equal, descriptor, expected), match,
                miss);

  module.currentBlock = match;
  if (kind == TypeKind::Reference) {
    lirStore(module, Pointer, value.object, slot);
    callRuntimeFunction(state, RuntimeFunction::Retain, {value.object});
  } else {
    copyValue(state, nullablePayloadAddress(state, resultType, slot),
              lirAddOffset(module, value.object, Object::firstField), node.type);
    // The presence mark comes after the payload and before the retain, because retainValueAt is
    // given the nullable type and must find a finished value.
    markPresent(state, resultType, slot);
    retainValueAt(state, resultType, slot);
  }
  lirBranch(module, join);

  module.currentBlock = miss;
  // Clears the slot by the size of the result type: a null pointer for a reference, an absent
  // value for a nullable struct.
  storeZero(state, slot, resultType);
  lirBranch(module, join);
  module.currentBlock = join;
}

void lowerDispatchCall(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<IrInterface> interface = interfaceOf(state, node.type);
  const IrInterface& row = state.program.interfaces[interface];
  // The target is a slot number here. It selects the declared function for its types and, below,
  // the entry of the dispatch table, so both must keep the same order.
  const Function& slotFunction = state.context.functions[row.slots[size_t(node.target)]];
  Id<Type> resultType = slotFunction.resultType;
  bool hasResult = !isNoValue(state, resultType);

  InterfaceValue value = loadInterfaceValue(state, operandSlot(state, node, 0));
  // No null test is emitted at this point: the value must hold a table by the time this code runs.
  Id<LirNode> callee = loadPointer(state, value.table, DispatchTableLayout::function(node.target));

  std::vector<Id<LirNode>> arguments;
  bool inMemory = hasResult && valueClass(state, resultType) == ValueClass::Address;
  if (inMemory) {
    // The callee writes such a result through a pointer, so it needs a place even when the caller
    // drops the result; a temporary slot serves then.
    arguments.push_back(node.destination ? destinationSlot(state, node)
                                         : newValueSlot(state, resultType));
  }
  // The order is fixed: result address if there is one, then the object, then the operands from
  // number 1. With three operands and a result in memory, the call passes four arguments.
  arguments.push_back(value.object);
  for (int i = 1; i < node.operands.count; i++) {
    arguments.push_back(
        argumentValue(state, operandSlot(state, node, i), operandType(state, node, i)));
  }
  LirValueType type = inMemory ? Pointer : hasResult ? valueClassType(state, resultType) : None;
  Id<LirNode> call = lirCallIndirect(module, callee, type, arguments, node.location);

  bool isHidden =
      state.context.hasNameTable && isLibraryDeclaration(state.context, row.declaration);
  // Notes the interface and slot of the call, which the loaded function address no longer shows.
  if (state.context.target.optimize && state.moduleIndex < 0 && !isHidden) {
    module.dispatches[call] = {.interface = interface.index, .slot = node.target};
  }
  // The function that will run is unknown here, so the declaration in the interface decides
  // whether the call may suspend.
  if (marksWaitingCalls(state)) module.nodes[call].maySuspend = slotFunction.maySuspend;
  // A result in memory is already in the destination, so only one returned as a value is stored.
  if (node.destination && hasResult && !inMemory) {
    storeTypedValue(state, resultType, call, destinationSlot(state, node));
  }
}

}  // namespace rung
