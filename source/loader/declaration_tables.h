#pragma once

#include "loader/loader_state.h"

namespace rung {

/// Enters the declarations of all modules, their members and functions into the tables, and adds
/// what extension blocks bring. Reports extensions that do not fit and functions without a body.
void buildDeclarationTables(LoaderState& state);

}  // namespace rung
