/*
 * Passes each non-empty text to the console if `echo` is set, flushing normal output at once, and
 * then to the `onLine` callback.
 */
#include "platform/console_sink.h"

#include "platform/platform.h"

namespace rung::platform {

void printErrorLine(const ConsoleSink& sink, std::string_view text) {
  if (text.empty()) return;
  if (sink.echo) writeError(text);
  if (sink.onLine) sink.onLine(text, true);
}

void printOutputLine(const ConsoleSink& sink, std::string_view text) {
  if (text.empty()) return;
  if (sink.echo) {
    appendOutput(text);
    flushOutput();
  }
  if (sink.onLine) sink.onLine(text, false);
}

}  // namespace rung::platform
