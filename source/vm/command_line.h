#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace rung {

/// Splits a command line into words at blanks and tabs. Between quotation marks blanks belong to
/// the word, and two marks in a row stand for one. Before a mark, two backslashes stand for one,
/// and an odd one makes the mark a part of the word; elsewhere backslashes stand for themselves.
std::vector<std::string> splitCommandLine(std::string_view line);

}  // namespace rung
