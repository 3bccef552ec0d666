#pragma once

#include <cstddef>
#include <utility>

namespace rung {

/// Memory that grows in place: 8 GiB of address space with memory behind the part in use. Regions
/// that are given back keep their memory for the next one, whose bytes are therefore arbitrary.
class Region {
 public:
  Region() = default;
  Region(Region&& other) noexcept
      : start_(std::exchange(other.start_, nullptr)),
        committed_(std::exchange(other.committed_, 0)),
        used_(std::exchange(other.used_, 0)) {}
  Region& operator=(Region&& other) noexcept {
    std::swap(start_, other.start_);
    std::swap(committed_, other.committed_);
    std::swap(used_, other.used_);
    return *this;
  }
  ~Region() {
    if (start_ != nullptr) giveBack();
  }

  std::byte* start() const { return start_; }
  void growTo(size_t bytes) {
    if (bytes > used_) [[unlikely]]
      extend(bytes);
  }

 private:
  void extend(size_t bytes);
  void giveBack();

  std::byte* start_ = nullptr;
  size_t committed_ = 0;  // has memory, or gets it when it is touched
  size_t used_ = 0;       // asked for, rounded up; the rest is poisoned in the checked build
};

}  // namespace rung
