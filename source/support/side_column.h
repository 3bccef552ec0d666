#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "support/table.h"

namespace rung {

/// One value for every row of a table that is complete, or nearly so: what one phase finds out
/// about the rows. Values move when the column grows, and a small one is cheaper than a `Column`.
template <typename Row, typename Value>
class SideColumn {
 public:
  SideColumn() = default;
  SideColumn(int32_t size, const Value& value) : cells_(size_t(size), Cell{value}) {}

  Id<Row> add(Value value) {
    cells_.push_back({std::move(value)});
    return {size() - 1};
  }
  /// Adds copies of `value` until there are `size` rows.
  void growTo(int32_t size, const Value& value) {
    if (size_t(size) > cells_.size()) cells_.resize(size_t(size), Cell{value});
  }
  void clear() { cells_.clear(); }

  Value& operator[](Id<Row> id) { return cells_[checked(id)].value; }
  const Value& operator[](Id<Row> id) const { return cells_[checked(id)].value; }
  int32_t size() const { return int32_t(cells_.size()); }
  bool empty() const { return cells_.empty(); }
  IdRange<Row> ids() const { return {size()}; }

 private:
  struct Cell {  // keeps truth values apart
    Value value;
  };

  size_t checked(Id<Row> id) const {
    if (uint32_t(id.index) >= cells_.size()) [[unlikely]]
      failCheck("no such row");
    return size_t(id.index);
  }

  std::vector<Cell> cells_;
};

}  // namespace rung
