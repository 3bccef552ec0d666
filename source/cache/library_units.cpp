#include "cache/library_units.h"

// For tests, and for the program that compiles the library. The linker takes these only where
// nothing else has the names.
const char libraryUnits[] = "";
const uint64_t libraryUnitsSize = 0;
