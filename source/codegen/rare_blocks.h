#pragma once

#include <cstdint>
#include <vector>

#include "lir/control_flow.h"

namespace rung {

constexpr int maximumRarity = 4;

/// How seldom each block runs, from 0 to `maximumRarity`, loops not counted. Nobody has measured
/// it: where only one way of a branch leads to a call, it is taken for the rare one, such as the
/// growing of a list or the end of an object, unless something was called before the branch. So is
/// a way that ends the program, a slow path beside a faster one, and a way for one value of a
/// counter.
std::vector<uint8_t> findRareBlocks(const LowIrModule& module, Id<LirFunction> function,
                                    const BlockEdges& successors, const std::vector<int>& loopDepth,
                                    const std::vector<int>& order);

}  // namespace rung
