#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/console_sink.h"

namespace rung {

/// The whole program: decides from its words what to do, does it, and gives the exit code.
int64_t runCommandLine(platform::ConsoleSink& sink, const std::vector<std::string>& words);

}  // namespace rung
