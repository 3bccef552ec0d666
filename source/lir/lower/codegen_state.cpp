#include "lir/lower/codegen_state.h"

#include "lir/lower/number_conversions.h"
#include "lir/lower/type_layout.h"
#include "model/declaration_queries.h"

namespace rung {

CodegenState newCodegenState(CompilationContext& context, IrProgram& program, LowIrModule& module) {
  CodegenState state{context, program, module};
  state.lirFunctionOf.growTo(program.functions.size(), {});
  state.hasCallbacks = declaresCallbacks(context);
  state.sharesTruthValues = sharesTruthValues(context);
  for (Id<IrFunction> function : program.functions.ids()) {
    const IrFunction& row = program.functions[function];
    if (isCoreModule(context, row.module)) state.runtimeFunctions[row.name] = function;
  }
  return state;
}

TargetAbi targetAbi(const CodegenState& state) { return targetAbi(state.context.target.pair()); }

bool packsStackArguments(const CodegenState& state) {
  return targetAbi(state) == TargetAbi::Arm64 && state.context.target.platform == Platform::MacOs;
}

bool mayBeCalledBack(const CodegenState& state) {
  return state.hasCallbacks || !state.program.exportedFunctions.empty();
}

bool marksWaitingCalls(const CodegenState& state) {
  const TargetRecord& target = state.context.target;
  return target.platform == Platform::Web && !target.useVirtualMachine && !state.libraryBuild;
}

Id<LirNode> localSlot(CodegenState& state, Id<IrLocal> local) {
  Id<LirNode> slot = state.localSlots[size_t(local.index)];
  return isView(state, local) ? lirLoad(state.module, LirValueType::Pointer, slot) : slot;
}

bool isView(const CodegenState& state, Id<IrLocal> local) {
  return state.program.functions[state.currentFunction].locals[size_t(local.index)].isView;
}

Id<Type> localType(const CodegenState& state, Id<IrLocal> local) {
  return state.program.functions[state.currentFunction].locals[size_t(local.index)].type;
}

Id<LirNode> loadLocal(CodegenState& state, Id<IrLocal> local) {
  return lirLoad(state.module, lirTypeOf(state, localType(state, local)), localSlot(state, local));
}

void storeLocal(CodegenState& state, Id<IrLocal> local, Id<LirNode> value) {
  lirStore(state.module, lirTypeOf(state, localType(state, local)), value, localSlot(state, local));
}

Id<IrLocal> operandLocal(const CodegenState& state, const IrNode& node, int i) {
  return std::as_const(state.program.operands)[node.operands][size_t(i)];
}

Id<LirNode> operandSlot(CodegenState& state, const IrNode& node, int i) {
  return localSlot(state, operandLocal(state, node, i));
}

Id<LirNode> operandValue(CodegenState& state, const IrNode& node, int i) {
  return loadLocal(state, operandLocal(state, node, i));
}

Id<Type> operandType(const CodegenState& state, const IrNode& node, int i) {
  return localType(state, operandLocal(state, node, i));
}

Id<LirNode> operandAsInt(CodegenState& state, const IrNode& node, int i) {
  return convertValue(state, operandValue(state, node, i), operandType(state, node, i), intType);
}

Id<LirNode> destinationSlot(CodegenState& state, const IrNode& node) {
  return localSlot(state, node.destination);
}

Id<Type> destinationType(const CodegenState& state, const IrNode& node) {
  return localType(state, node.destination);
}

}  // namespace rung
