#pragma once

#include <array>
#include <cstddef>
#include <utility>

#include "support/check.h"

namespace rung {

/// What belongs to each kind of an enumeration that starts at 0 and names its end `Last`. The rows
/// may stand in any order; a missing or doubled one does not compile.
template <typename Kind, typename Value>
class KindTable {
 public:
  static constexpr size_t size = size_t(Kind::Last) + 1;
  using Row = std::pair<Kind, Value>;

  consteval KindTable(const Row (&rows)[size]) {  // NOLINT: rows are written in braces
    std::array<bool, size> filled{};
    for (const Row& row : rows) {
      size_t place = size_t(row.first);
      if (place >= size || filled[place]) failCheck("a kind has one row");
      filled[place] = true;
      values_[place] = row.second;
    }
  }

  constexpr const Value& operator[](Kind kind) const { return values_[size_t(kind)]; }
  constexpr auto begin() const { return values_.begin(); }
  constexpr auto end() const { return values_.end(); }

 private:
  std::array<Value, size> values_{};
};

}  // namespace rung
