#pragma once

#include <cstdint>
#include <vector>

#include "lir/low_ir_builder.h"

namespace rung {

/// Rows for the nodes of one function at a time, which the next function uses again: what a phase
/// knows about nodes only while it works on their function then takes little memory. Nodes whose
/// numbers are close together share a stretch of rows.
class FunctionNodes {
 public:
  FunctionNodes() = default;
  FunctionNodes(const FunctionNodes&) = delete;
  FunctionNodes& operator=(const FunctionNodes&) = delete;

  /// Makes rows for the nodes of the function and the values that they use.
  void moveTo(const LowIrModule& module, Id<LirFunction> function);
  size_t size() const { return used_.size() * stretch; }
  /// Beyond all rows for the nodes of other functions.
  size_t rowOf(Id<LirNode> node) const {
    auto number = size_t(node.index);
    return firstRows_[number / stretch] + number % stretch;
  }

 private:
  static constexpr size_t stretch = 32;
  static constexpr size_t noRow = size_t(1) << 62;

  std::vector<size_t> firstRows_;  // by stretch
  std::vector<size_t> used_;       // the stretches that have rows
};

/// One value for each row.
template <typename Value>
class FunctionColumn {
 public:
  explicit FunctionColumn(const FunctionNodes& nodes) : nodes_(nodes) {}

  /// Every node gets the value, after the rows have moved to another function.
  void restart(const Value& value) { cells_.assign(nodes_.size(), Cell{value}); }

  Value& operator[](Id<LirNode> node) { return cells_[nodes_.rowOf(node)].value; }
  const Value& operator[](Id<LirNode> node) const { return cells_[nodes_.rowOf(node)].value; }

 private:
  struct Cell {  // keeps truth values apart
    Value value;
  };

  const FunctionNodes& nodes_;
  std::vector<Cell> cells_;
};

}  // namespace rung
