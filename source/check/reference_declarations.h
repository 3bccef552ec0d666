#pragma once

#include <string>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;

/// Turns the records that need an identity of their own into reference records.
void markReferenceDeclarations(CheckerState& state);
/// Why a record is a reference record, for messages: "it has an event".
std::string referenceReasonText(const CheckerState& state, Id<Declaration> declaration);

}  // namespace rung
