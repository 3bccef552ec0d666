#pragma once

namespace rung {

struct ElfWriter;

/// Appends the tables by which the dynamic loader finds libraries, fills import slots and moves
/// addresses. All of them are bound when the program starts.
void buildElfDynamicTables(ElfWriter& writer);
/// Fills in what depends on the addresses of the sections.
void patchElfDynamicTables(ElfWriter& writer);

}  // namespace rung
