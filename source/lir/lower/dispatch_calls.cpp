#include "lir/lower/dispatch_calls.h"

#include "lir/lower/function_lowering.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/runtime_layout.h"
#include "model/declaration_queries.h"

namespace rung {

void lowerDispatchCall(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<IrInterface> interface = state.program.interfaceByType.valueOr(node.type, {});
  const IrInterface& row = state.program.interfaces[interface];
  const Function& slotFunction = state.context.functions[row.slots[size_t(node.target)]];
  Id<Type> resultType = slotFunction.resultType;
  bool hasResult = !isNoValue(state, resultType);

  Id<LirNode> value = operandSlot(state, node, 0);
  Id<LirNode> object = lirLoad(module, LirValueType::Pointer,
                               lirAddOffset(module, value, InterfaceValueLayout::object));
  Id<LirNode> table = lirLoad(module, LirValueType::Pointer,
                              lirAddOffset(module, value, InterfaceValueLayout::table));
  Id<LirNode> callee = lirLoad(
      module, LirValueType::Pointer,
      lirAddOffset(module, table, DispatchTableLayout::functions + 8 * int64_t(node.target)));

  std::vector<Id<LirNode>> arguments;
  bool inMemory = hasResult && valueClass(state, resultType) == ValueClass::Address;
  if (inMemory) {
    arguments.push_back(node.destination ? localSlot(state, node.destination)
                                         : lirNewStackSlot(module, typeSizeOf(state, resultType),
                                                           typeAlignmentOf(state, resultType)));
  }
  arguments.push_back(object);
  for (int i = 1; i < node.operands.count; i++) {
    arguments.push_back(
        argumentValue(state, operandSlot(state, node, i), operandType(state, node, i)));
  }
  LirValueType type = inMemory    ? LirValueType::Pointer
                      : hasResult ? valueClassType(state, resultType)
                                  : LirValueType::None;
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
    storeTypedValue(state, resultType, call, localSlot(state, node.destination));
  }
}

}  // namespace rung
