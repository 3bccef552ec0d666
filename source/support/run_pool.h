#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <type_traits>

#include "support/check.h"
#include "support/map.h"
#include "support/region.h"

namespace rung {

/// A list that stands in a `RunPool`: children of a node, operands of an operation.
template <typename Value>
struct Run {
  int32_t start = 0;
  int32_t count = 0;

  bool empty() const { return count == 0; }
  friend bool operator==(Run, Run) = default;
};

/// Lists of varying length, one behind the other. Spans into the pool stay good while it grows.
template <typename Value>
class RunPool {
  static_assert(std::is_trivially_copyable_v<Value>);

 public:
  Run<Value> add(std::span<const Value> values) {
    Run<Value> run{size_, int32_t(values.size())};
    reserve(run.count);
    for (const Value& value : values) data()[size_++] = value;
    return run;
  }
  Run<Value> add(std::initializer_list<Value> values) {
    return add(std::span<const Value>(values.begin(), values.size()));
  }
  /// A run of `count` equal values, to be filled in later.
  Run<Value> addFilled(int32_t count, const Value& value) {
    Run<Value> run{size_, count};
    reserve(count);
    for (int32_t i = 0; i < count; i++) data()[size_++] = value;
    return run;
  }

  /// Puts a value behind those of the run, which moves when it has no room. Then it gets more than
  /// it needs, so that long runs can grow step by step.
  void append(Run<Value>& run, const Value& value) {
    const int32_t* room = room_.find(run.start);
    if (room == nullptr || *room == run.count) {
      int32_t start = addFilled(std::max(4, run.count * 2), Value{}).start;
      std::ranges::copy((*this)[run], data() + start);
      room_.add(start, size_ - start);
      run.start = start;
    }
    data()[run.start + run.count++] = value;
  }

  std::span<Value> operator[](Run<Value> run) { return {slice(run), size_t(run.count)}; }
  std::span<const Value> operator[](Run<Value> run) const { return {slice(run), size_t(run.count)}; }
  int32_t size() const { return size_; }

 private:
  Value* data() const { return reinterpret_cast<Value*>(region_.start()); }
  Value* slice(Run<Value> run) const {
    if (run.start < 0 || run.count < 0 || run.count > size_ - run.start) [[unlikely]]
      failCheck("no such run");
    return data() + run.start;
  }
  void reserve(int32_t count) { region_.growTo((size_t(size_) + size_t(count)) * sizeof(Value)); }

  Region region_;
  int32_t size_ = 0;
  Map<int32_t, int32_t> room_;  // of runs that have grown, by their start
};

}  // namespace rung
