#pragma once

#include "model/compilation_context.h"

namespace rung {

/// Finds the parameters of type &Name, for value records, that their functions only read: they are
/// passed as the address of the record. Gives locals whose address leads a life of its own shared
/// storage. Reports "self" of a reference record where a value is wanted, and addresses of fields
/// and elements that could outlive them.
void inferVariableFlags(CompilationContext& context);

}  // namespace rung
