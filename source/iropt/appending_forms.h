#pragma once

#include "iropt/text_search.h"

namespace rung {

/// Gives the functions whose texts others put together a second form, which appends to a text of
/// the caller what they would return. Notes these callers.
void makeAppendingForms(TextSearch& search);
/// Lets long functions call their second forms, where these are used: their code is there once
/// then. The calls have been changed.
void shareLongBodies(TextSearch& search);

}  // namespace rung
