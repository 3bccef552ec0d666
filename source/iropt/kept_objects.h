#pragma once

#include <span>

#include "iropt/reference_state.h"

namespace rung {

/// `node = &Node(); nodes.push(node); node.size += 1`: the container gets the only reference, and
/// the function works with the object that it keeps.
void handObjectsToContainers(ReferenceState& state, std::span<const Id<IrNode>> copies);

}  // namespace rung
