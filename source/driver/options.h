#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "model/options.h"

namespace rung {

extern const std::string_view usageText;
extern const std::string_view targetsHelpText;

/// Sets the mode when the word is a command.
bool parseCommandWord(Options& options, std::string_view word);

/// Reads the words from `start` on and tests what they add up to. The text of the first error, or
/// none.
std::optional<std::string> parseOptions(Options& options, const std::vector<std::string>& words,
                                        size_t start);

/// All options that change the program, for the cache of whole builds.
std::string optionsKey(const Options& options);

}  // namespace rung
