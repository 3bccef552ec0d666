#pragma once

#include "ir/analysis_state.h"

namespace rung {

/// Finds for every function what it does itself and what it may call.
void buildFunctionSummaries(AnalysisState& state);
/// What a call of the function may do, worked out when it is first asked for.
const FunctionEffects& functionEffects(AnalysisState& state, Id<IrFunction> function);

/// Nobody has seen an object before the function that fills it returns, but the function itself.
enum class EffectView : uint8_t { FromOutside, FromInside };

/// Adds the locations that a node of the current function writes and the functions that it may
/// call. The result holds `mayWriteAnything`, `mayRunTasks` and `mayLeaveProgram`.
int summarizeNodeEffects(AnalysisState& state, Id<IrNode> node,
                         std::vector<AbstractLocation>& locations,
                         std::vector<Id<IrFunction>>& callees, EffectView view);

/// Adds what the flags of `summarizeNodeEffects` say.
void addFlags(FunctionEffects& effects, int flags);
/// Whether others than tasks may run during code with these effects, which is part of the current
/// function, and change what no summary of tasks shows: outside code calls in, or the rest of the
/// program goes on beside a task or a callback.
bool meetsOthers(const AnalysisState& state, const FunctionEffects& effects);

/// Adds the locations that an address may point to. True when they are not known.
bool valueLocations(const AnalysisState& state, Id<IrLocal> local,
                    std::vector<AbstractLocation>& locations, EffectView view);
/// The functions that releasing a value of the type may run.
const std::vector<Id<IrFunction>>& releaseCallees(AnalysisState& state, Id<Type> type);
/// The function that a type gives for a slot of its interface, or of one that this interface builds
/// on. None when the slot belongs to neither.
Id<IrFunction> functionForSlot(const IrProgram& program, const IrImplementation& row,
                               Id<Function> slot);
/// Values of the implementing type can stand behind the interface.
bool canStandBehind(const CompilationContext& context, const IrProgram& program,
                    const IrImplementation& row, Id<IrInterface> interface);
/// Code of other units may stand behind values of the interface.
bool isOpenInterface(const AnalysisState& state, Id<Type> type);

}  // namespace rung
