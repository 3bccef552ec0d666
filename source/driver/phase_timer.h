#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/console_sink.h"

namespace rung {

/// Collects how long the phases of a pass took.
struct PhaseTimer {
  bool enabled = false;
  int64_t lastMicros = 0;  // clock at the last mark
  std::string report;
  const platform::ConsoleSink* sink = nullptr;
};

/// Marks the end of a phase.
void markPhase(PhaseTimer& timer, std::string_view name);
/// Prints the report on the error stream, once.
void printPhaseTimes(PhaseTimer& timer, const platform::ConsoleSink& sink);

}  // namespace rung
