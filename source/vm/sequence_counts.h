#pragma once

#include <cstdint>

// Only for `tests/bench/sequences`, which builds the machine with COUNT_SEQUENCES.

namespace rung {

/// Notes the instruction that runs next, together with those that ran before it in one row.
void countInstruction(const uint64_t* position);

/// Appends the sequences and how many steps each would have saved to the file that
/// RUNG_SEQUENCES names.
void writeSequenceCounts();

}  // namespace rung
