#include "lir/lower/builtin_operations.h"
#include "lir/lower/function_lowering.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

constexpr LirValueType int64 = LirValueType::Int64;

void lowerTaskStart(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  std::vector<Id<Type>> types;
  std::vector<int64_t> offsets;
  int64_t size = 0;
  for (int i = 0; i < node.operands.count; i++) {
    types.push_back(operandType(state, node, i));
    offsets.push_back(size);
    size += alignUp(typeSizeOf(state, types.back()), 8);
  }
  Id<LirNode> block = callRuntimeFunction(state, RuntimeFunction::MemoryAlloc,
                                          {constInt64(state, std::max<int64_t>(size, 8))});
  for (int i = 0; i < node.operands.count; i++) {
    copyValue(state, lirAddOffset(module, block, offsets[size_t(i)]), operandSlot(state, node, i),
              types[size_t(i)]);
  }
  Id<LirFunction> trampoline =
      getTaskTrampoline(state, Id<IrFunction>{node.target}, types, offsets);
  Id<LirNode> start = lirGlobalAddress(module, module.functions[trampoline].symbol);
  if (node.integer == 1) {
    callRuntimeFunction(
        state, RuntimeFunction::TaskStartOwned,
        {start, block, operandValue(state, node, 0), int64Const(state, node.location)},
        node.location);
  } else {
    callRuntimeFunction(state, RuntimeFunction::TaskStart,
                        {start, block, int64Const(state, node.location)}, node.location);
  }
}

void lowerTaskPoll(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> place =
      lirAddOffset(module, runtimeBlockAddress(state), RuntimeBlockLayout::pollCountdown);
  Id<LirNode> left = lirNewNode(module, LirOpKind::Subtract, int64, lirLoad(module, int64, place),
                                constInt64(state, 1));
  lirStore(module, int64, left, place);
  Id<LirBlock> poll = lirNewBlock(module);
  Id<LirBlock> next = lirNewBlock(module);
  lirCondBranch(
      module, lirIntCompare(module, LirCompareCode::SignedLessOrEqual, left, constInt64(state, 0)),
      poll, next);
  module.currentBlock = poll;
  callRuntimeFunction(state, RuntimeFunction::TaskPoll, {}, node.location);
  lirBranch(module, next);
  module.currentBlock = next;
}

}  // namespace

Id<LirNode> taskArgument(CodegenState& state, Id<IrFunction> function, size_t i, Id<Type> type,
                         Id<LirNode> place) {
  const IrFunction& row = state.program.functions[function];
  bool wantsAddress = i == 0 && row.hasReceiver && !row.locals.empty() &&
                      typeKindOf(state.context, row.locals[0].type) == TypeKind::Address;
  if (!wantsAddress || typeKindOf(state.context, type) == TypeKind::Address) {
    return argumentValue(state, place, type);
  }
  if (!isBoxedRecordType(state, type)) return place;
  return lirAddOffset(state.module, lirLoad(state.module, LirValueType::Pointer, place),
                      objectHeaderSize(state, type));
}

Id<LirFunction> getTaskTrampoline(CodegenState& state, Id<IrFunction> function,
                                  LirList<Id<Type>> argumentTypes, LirList<int64_t> offsets) {
  LowIrModule& module = state.module;
  const IrFunction& row = state.program.functions[function];
  std::string text = joinTexts(taskPrefix, row.name);
  for (Id<Type> type : argumentTypes) text += joinTexts(".", typeSymbolText(state.context, type));
  Text name(text);
  if (const Id<LirFunction>* known = state.helperFunctions.find(name)) return *known;

  Id<LirFunction> trampoline =
      beginHelperFunction(state, name, {LirValueType::Pointer}, LirValueType::None);
  Id<LirNode> block = lirParam(module, 0, LirValueType::Pointer);
  std::vector<Id<LirNode>> arguments;
  for (size_t i = 0; i < argumentTypes.size(); i++) {
    arguments.push_back(taskArgument(state, function, i, argumentTypes[i],
                                     lirAddOffset(module, block, offsets[i])));
  }
  Id<LirNode> result = callIrFunction(state, function, arguments);
  if (needsRefCounting(state, row.resultType)) {
    if (!returnsViaHiddenPointer(state, function)) {
      Id<LirNode> slot = lirNewStackSlot(module, typeSizeOf(state, row.resultType),
                                         typeAlignmentOf(state, row.resultType));
      storeTypedValue(state, row.resultType, result, slot);
      result = slot;
    }
    releaseValueAt(state, row.resultType, result);
  }
  for (size_t i = 0; i < argumentTypes.size(); i++) {
    releaseValueAt(state, argumentTypes[i], lirAddOffset(module, block, offsets[i]));
  }
  callRuntimeFunction(state, RuntimeFunction::MemoryFree, {block});
  endHelperFunction(state);
  return trampoline;
}

Id<LirNode> lowerTaskOperation(CodegenState& state, const IrNode& node) {
  using Op = BuiltinOperation;
  using Run = RuntimeFunction;
  auto value = [&](int i) { return operandValue(state, node, i); };
  auto run = [&](Run function, LirValues arguments) {
    callRuntimeFunction(state, function, arguments, node.location);
    return Id<LirNode>{};
  };
  switch (node.builtin) {
    case Op::ChannelNew: {
      Id<Type> element = typeElementOf(state.context, localType(state, node.destination));
      Id<LirNode> descriptor = getTypeDescriptor(state, element);
      Id<LirNode> capacity =
          node.operands.empty() ? constInt64(state, 0) : operandAsInt(state, node, 0);
      return callRuntimeFunction(state, Run::ChannelNew, {descriptor, capacity}, node.location);
    }
    case Op::ChannelLength:
      return lirRawLoad(state.module, int64,
                        lirAddOffset(state.module, value(0), ChannelLayout::count));
    case Op::ChannelSend:
      return run(Run::ChannelSend,
                 {value(0), operandSlot(state, node, 1), int64Const(state, node.location)});
    case Op::ChannelTryReceive:
      callRuntimeIntoNullable(state, node, Run::ChannelTryReceive, {value(0)});
      return {};
    case Op::ChannelReceive: {
      // The value is moved out of the channel even when the program does not want it.
      Id<Type> element = typeElementOf(state.context, operandType(state, node, 0));
      Id<LirNode> place = node.destination
                              ? localSlot(state, node.destination)
                              : lirNewStackSlot(state.module, typeSizeOf(state, element),
                                                typeAlignmentOf(state, element));
      run(Run::ChannelReceive, {value(0), place, int64Const(state, node.location)});
      if (!node.destination) releaseValueAt(state, element, place);
      return {};
    }
    case Op::Sleep: return run(Run::Sleep, {value(0)});
    case Op::TaskStart: lowerTaskStart(state, node); return {};
    case Op::TaskYield: return run(Run::TaskYield, {});
    case Op::TaskExiting: return callRuntimeFunction(state, Run::TaskExiting, {});
    case Op::TaskCancel: return run(Run::TaskCancel, {value(0)});
    case Op::TaskPoll: lowerTaskPoll(state, node); return {};
    default: failCheck("not an operation of tasks");
  }
}

}  // namespace rung
