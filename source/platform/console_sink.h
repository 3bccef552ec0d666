#pragma once

#include <functional>
#include <string_view>

namespace rung::platform {

/// The way of every text that the driver shows. The caller ends its lines.
struct ConsoleSink {
  bool echo = true;                                                 // write to the console
  std::function<void(std::string_view text, bool isError)> onLine;  // after each text
  std::function<void(std::string_view phase)> onPhase;              // at the end of each phase
};

/// Both do nothing with an empty text. A failed write to the output is remembered by
/// `flushOutput`; writes to the error stream are not checked.
void printErrorLine(const ConsoleSink& sink, std::string_view text);
void printOutputLine(const ConsoleSink& sink, std::string_view text);

}  // namespace rung::platform
