#pragma once

#include <string>

#include "lir/lower/codegen_state.h"

// Libraries that the program opens when it starts.
namespace rung {

/// The name of the library in small letters. Systems differ in whether case counts.
std::string lowerCaseName(const ForeignLibrary& library);
/// The path of its file as text for the run-time library; null when it has none.
Id<LirNode> libraryFileText(CodegenState& state, const ForeignLibrary& library);
/// Whether the system's own loader links the functions of the library by name.
bool isPlatformLibrary(const CodegenState& state, Id<ForeignLibrary> library);
/// Import slots hold the handles of libraries, by row, and behind them the addresses of declared
/// functions, by row.
int64_t functionSlot(const CodegenState& state, Id<DeclaredFunction> function);
Id<LirNode> importSlotAddress(CodegenState& state, int64_t slot);
/// Asks the library's own resolver for its functions; the truth value whether all were found. The
/// context value may be none.
Id<LirNode> loadLibrarySymbols(CodegenState& state, Id<ForeignLibrary> library,
                               Id<LirNode> contextValue);
/// The function that opens libraries when the program starts. Runs when all functions are lowered.
void generateGlobalInitializer(CodegenState& state);

}  // namespace rung
