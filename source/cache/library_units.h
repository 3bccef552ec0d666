#pragma once

#include <cstdint>

/// The core library as a file of the build cache, compiled when the compiler was built.
extern "C" const char libraryUnits[];
extern "C" const uint64_t libraryUnitsSize;
