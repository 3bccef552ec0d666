#pragma once

#include "iropt/text_search.h"

namespace rung {

/// Gives the functions whose texts others put together a second form, which appends to a text of
/// the caller what they would return. Notes these callers.
void makeAppendingForms(TextSearch& search);

}  // namespace rung
