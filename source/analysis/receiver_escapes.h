#pragma once

namespace rung {

struct CheckerState;

/// Reports `destroy` functions that hand out the object that ends, directly or through functions
/// that they call on it.
void checkReceiverEscapes(CheckerState& checker);

}  // namespace rung
