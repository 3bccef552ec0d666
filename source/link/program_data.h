#pragma once

#include <span>
#include <vector>

#include "link/codegen_unit.h"

namespace rung {

/// How data holds an address.
RelocationKind pointerRelocationKind(const CodegenUnit& unit);
/// The order in which the data stands. Programs without locations of call sites are sorted by first
/// use, so that small changes move little.
std::vector<Id<LirGlobal>> orderGlobals(const CodegenUnit& unit);
/// Leaves out the data without a name for others to which neither the code refers nor what these
/// functions will add to it.
void dropUnusedGlobals(const CodegenUnit& unit, std::span<const Id<LirFunction>> functions,
                       std::vector<Id<LirGlobal>>& globals);
/// Places the bytes of a global in the section that suits it.
void emitGlobal(CodegenUnit& unit, Id<LirGlobal> id);
/// Places the table by which a program finds the source positions of its calls. Its first word
/// holds the address of the code.
void emitLocationTable(CodegenUnit& unit, Id<LirSymbol> symbol, Id<LirFunction> entry);

}  // namespace rung
