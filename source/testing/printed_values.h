#pragma once

#include <cstdint>
#include <ostream>
#include <type_traits>

// Every test includes this, so that a failure shows which row or kind it got, not the bytes.
namespace rung {

template <typename Row>
struct Id;

template <typename Row>
std::ostream& operator<<(std::ostream& out, Id<Row> id) {
  return id ? out << "row " << id.index : out << "no row";
}

template <typename Kind>
  requires(std::is_enum_v<Kind> && !std::is_convertible_v<Kind, int>)
std::ostream& operator<<(std::ostream& out, Kind kind) {
  return out << "kind " << int64_t(kind);
}

namespace platform {
using rung::operator<<;
}

}  // namespace rung
