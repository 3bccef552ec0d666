#pragma once

#include "ir/analysis_state.h"

// Questions of the passes that leave out retains and releases, about the current function.
namespace rung {

/// No value of the type holds a record by value.
bool isStructFreeType(const CompilationContext& context, Id<Type> type);
/// The code in question may write the location.
bool testLocationBit(const AnalysisState& state, AbstractLocation location);
/// Puts a node into a block and numbers the block anew.
void insertNodeInBlock(AnalysisState& state, int32_t block, int32_t index, Id<IrNode> node);
/// Every value that the local gets is a reference that the function owns.
bool isFreshReferenceLocal(const AnalysisState& state, Id<IrLocal> local, int depth = 0);
/// The local is only read, or called on by functions that leave their receiver as it is.
bool isReadOnlyUseLocal(const AnalysisState& state, Id<IrLocal> local, int depth = 0);
/// The places inside a record value that hold references.
const std::vector<AbstractLocation>& structFieldLocations(AnalysisState& state, Id<Type> type);

}  // namespace rung
