#pragma once

#include <compare>
#include <cstdint>
#include <new>
#include <utility>

#include "support/check.h"
#include "support/region.h"

namespace rung {

/// Names a row of `Table<Row>`. A new id means "none"; it is stored as -1.
template <typename Row>
struct Id {
  int32_t index = -1;

  explicit operator bool() const { return index >= 0; }
  friend auto operator<=>(Id, Id) = default;
};

/// The ids from `first` up to but not including `end`, in order.
template <typename Row>
struct IdRange {
  int32_t end_ = 0;
  int32_t first = 0;

  struct Iterator {
    int32_t index;
    Id<Row> operator*() const { return {index}; }
    Iterator& operator++() {
      ++index;
      return *this;
    }
    friend bool operator==(Iterator, Iterator) = default;
  };
  Iterator begin() const { return {first}; }
  Iterator end() const { return {end_ < first ? first : end_}; }
};

/// One value for every row of `Table<Row>`. Values never move while the column grows.
template <typename Row, typename Value>
class Column {
 public:
  Column() = default;
  Column(int32_t size, const Value& value) { growTo(size, value); }
  Column(Column&& other) noexcept
      : region_(std::move(other.region_)), size_(std::exchange(other.size_, 0)) {}
  Column& operator=(Column&& other) noexcept {
    region_ = std::move(other.region_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~Column() { clear(); }

  Id<Row> add(Value value) {
    region_.growTo((size_t(size_) + 1) * sizeof(Value));
    new (data() + size_) Value(std::move(value));
    return {size_++};
  }
  /// Adds copies of `value` until there are `size` rows.
  void growTo(int32_t size, const Value& value) {
    while (size_ < size) add(value);
  }
  /// Removes the rows behind the first `size`.
  void shrinkTo(int32_t size) {
    while (size_ > size) data()[--size_].~Value();
  }
  void clear() { shrinkTo(0); }

  Value& operator[](Id<Row> id) { return data()[checked(id)]; }
  const Value& operator[](Id<Row> id) const { return data()[checked(id)]; }
  /// The id of a value that stands in this column.
  Id<Row> idOf(const Value& value) const { return {int32_t(&value - data())}; }
  Value& last() { return (*this)[Id<Row>{size_ - 1}]; }
  const Value& last() const { return (*this)[Id<Row>{size_ - 1}]; }
  int32_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  IdRange<Row> ids() const { return {size_}; }
  /// The ids from `first` on: what was added since the table had `first` rows.
  IdRange<Row> idsFrom(int32_t first) const { return {size_, first}; }

  Value* begin() { return data(); }
  Value* end() { return data() + size_; }
  const Value* begin() const { return data(); }
  const Value* end() const { return data() + size_; }

 private:
  Value* data() const { return reinterpret_cast<Value*>(region_.start()); }
  int32_t checked(Id<Row> id) const {
    if (uint32_t(id.index) >= uint32_t(size_)) [[unlikely]]
      failCheck("no such row");
    return id.index;
  }

  Region region_;
  int32_t size_ = 0;
};

template <typename Row>
using Table = Column<Row, Row>;

}  // namespace rung
