#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "support/bytes.h"

namespace rung {

/// For the tests of encoders: the instructions that a disassembler reads in the code, blanks made
/// single and comments left out. `tool` is the objdump to call, with the options for the processor.
std::vector<std::string> disassemble(const Bytes& code, std::string_view tool);

}  // namespace rung
