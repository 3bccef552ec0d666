/*
 * Reports each phase to the sink, even when timing is off, and otherwise adds the time since the
 * previous mark to the report. The clock must be set before the first mark, or that phase counts
 * from zero.
 */
#include "driver/phase_timer.h"

#include "platform/platform.h"
#include "support/text.h"

namespace rung {

void markPhase(PhaseTimer& timer, std::string_view name) {
  if (timer.sink != nullptr && timer.sink->onPhase) timer.sink->onPhase(name);
  if (!timer.enabled) return;
  int64_t now = platform::monotonicMicros();
  timer.report += joinTexts(name, ": ", now - timer.lastMicros, " us\n");
  timer.lastMicros = now;
}

void printPhaseTimes(PhaseTimer& timer, const platform::ConsoleSink& sink) {
  if (!timer.enabled) return;
  printErrorLine(sink, timer.report);
  timer.report.clear();
}

}  // namespace rung
