#pragma once

#include <span>

#include "iropt/holder_flow.h"

namespace rung {

/// Leaves out retains and releases of the function where another reference surely keeps the value
/// alive, or makes one reference take the place of another. Removed nodes are only marked.
void elideRetains(ReferenceState& state, HolderFlow& flow, Id<IrFunction> function);

/// Marks the releases that only take back what the function has added to an object before.
void markPairedReleases(ReferenceState& state, HolderFlow& flow, Id<IrFunction> function);

/// The node releases nothing, nor does what it calls.
bool isNodeReleaseFree(const ReferenceState& state, Id<IrNode> node);

/// No object that there was before ends while the nodes of the current function run.
bool areNodesReleaseFree(const ReferenceState& state, std::span<const Id<IrNode>> nodes);

}  // namespace rung
