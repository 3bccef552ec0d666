#pragma once

namespace rung {

struct CheckerState;

/// Fields that can hold interface values may get only objects of records that are declared before
/// the holding record, so that references never form a ring. Follows values through locals, calls
/// and containers, reports every store that breaks the rule, and leaves a text about each function
/// in `accessSummaryTexts`, from which a later build knows the function without its body.
void computeAccessSummaries(CheckerState& checker);

}  // namespace rung
