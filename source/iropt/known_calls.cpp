/*
 * Works out which functions are reached through `Call` nodes alone. It first assumes so for
 * ordinary functions and constructors that have a body and lie outside the core library. It then
 * takes the flag back for functions that tasks, function values, the entry, exports,
 * implementation tables, records or task loops can reach. No later step sets a flag again, so the
 * order of these exclusions does not matter.
 */
#include "iropt/known_calls.h"

#include "model/declaration_queries.h"

namespace rung {

SideColumn<IrFunction, bool> findFunctionsWithKnownCalls(const AnalysisState& state) {
  const IrProgram& program = state.program;
  SideColumn<IrFunction, bool> isKnown(program.functions.size(), false);
  for (Id<IrFunction> id : program.functions.ids()) {
    const IrFunction& function = program.functions[id];
    // The core library is also called by generated code.
    isKnown[id] = (function.kind == IrFunctionKind::Ordinary ||
                   function.kind == IrFunctionKind::Constructor) &&
                  !function.blocks.empty() && !isCoreModule(state.context, function.module);
  }
  // The id may be null, as in a record without a finalizer, and is then passed over.
  auto exclude = [&](Id<IrFunction> function) {
    if (function) isKnown[function] = false;
  };
  for (const IrFunction& function : program.functions) {
    for (Id<IrBlock> block : function.blocks) {
      for (Id<IrNode> id : program.blocks[block].nodes) {
        const IrNode& node = program.nodes[id];
        bool isTask =
            node.kind == IrNodeKind::Builtin && (node.builtin == BuiltinOperation::TaskStart ||
                                                 node.builtin == BuiltinOperation::TaskCall);
        // A function value can be called anywhere later, so taking the reference is enough to lose
        // the flag.
        if (isTask || node.kind == IrNodeKind::FunctionReference) exclude({node.target});
      }
    }
  }
  exclude(program.entry);
  for (Id<IrFunction> function : program.exportedFunctions) exclude(function);
  for (const IrImplementation& row : program.implementations) {
    for (Id<IrFunction> function : row.functions) exclude(function);
  }
  for (const IrRecord& record : program.records) {
    for (Id<IrFunction> function :
         {record.destroy, record.finalizer, record.toText, record.equals, record.lessThan}) {
      exclude(function);
    }
  }
  for (const TaskLoop& loop : program.taskLoops) {
    if (loop.call) exclude({program.nodes[loop.call].target});
  }
  return isKnown;
}

}  // namespace rung
