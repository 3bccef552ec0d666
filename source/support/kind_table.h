#pragma once

#include <array>
#include <cstddef>
#include <utility>

namespace rung {

// These are not there: the compiler names the kind when a table calls one of them.
template <auto kind>
void hasNoRow();
template <auto kind>
void hasTwoRows();

/// Does not compile when a kind has not one row.
template <typename Kind, size_t size>
consteval void checkRowCounts(const std::array<int, size>& counts) {
  [&]<size_t... place>(std::index_sequence<place...>) {
    constexpr std::array<void (*)(), size> missing{hasNoRow<Kind(place)>...};
    constexpr std::array<void (*)(), size> doubled{hasTwoRows<Kind(place)>...};
    for (size_t i = 0; i < size; i++) {
      if (counts[i] == 0) missing[i]();
      if (counts[i] > 1) doubled[i]();
    }
  }
  (std::make_index_sequence<size>());
}

/// What belongs to each kind of an enumeration that starts at 0 and names its end `Last`. The rows
/// may stand in any order; a missing or doubled one does not compile.
template <typename Kind, typename Value>
class KindTable {
 public:
  static constexpr size_t size = size_t(Kind::Last) + 1;
  using Row = std::pair<Kind, Value>;

  template <size_t count>
  consteval KindTable(const Row (&rows)[count]) {  // NOLINT: rows are written in braces
    std::array<int, size> counts{};
    for (const Row& row : rows) {
      counts[size_t(row.first)]++;
      values_[size_t(row.first)] = row.second;
    }
    checkRowCounts<Kind>(counts);
  }

  constexpr const Value& operator[](Kind kind) const { return values_[size_t(kind)]; }
  constexpr auto begin() const { return values_.begin(); }
  constexpr auto end() const { return values_.end(); }

 private:
  std::array<Value, size> values_{};
};

}  // namespace rung
