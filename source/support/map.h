/*
 * Provides hash functions for keys and, built on them, a map and a set that keep the order of
 * insertion. Entries lie in one vector with their hashes in a second at the same positions, while
 * a third holds the slots that a lookup probes to get from a hash to a position. Removal only
 * blanks an entry; the next rebuild closes the gaps and lays out the slots anew. The set is a map
 * whose values are empty.
 */
#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "support/check.h"
#include "support/hash.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

// `hashKey` serves the maps in memory only; its values may change. A key struct brings its own.
template <typename Key>
requires std::integral<Key> || std::is_enum_v<Key> uint64_t hashKey(Key key) {
  // The map uses only the upper half of the hash, so small numbers must be mixed to reach it.
  return mixBits(uint64_t(key));
}
template <typename Row>
uint64_t hashKey(Id<Row> key) {
  return mixBits(uint64_t(uint32_t(key.index)));
}
inline uint64_t hashKey(Text key) { return mixBits(key.handle); }
inline uint64_t hashKey(std::string_view key) { return hashBytes(key); }
/// The hash of several keys in order.
template <typename First, typename... Rest>
uint64_t hashKeys(const First& first, const Rest&... rest) {
  // Each step multiplies and mixes the hash so far before the next key comes in, so that the order
  // of the keys counts.
  uint64_t hash = hashKey(first);
  ((hash = mixBits(hash * 31 + hashKey(rest))), ...);
  return hash;
}
template <typename First, typename Second>
uint64_t hashKey(const std::pair<First, Second>& key) {
  return hashKeys(key.first, key.second);
}
template <typename... Parts>
uint64_t hashKey(const std::tuple<Parts...>& key) {
  return std::apply([](const auto&... parts) { return hashKeys(parts...); }, key);
}

/// A hash map that is walked in the order of insertion. Adding and removing move the values.
template <typename Key, typename Value>
class Map {
 public:
  // A walk over a map that is not constant hands out entries that can be written. The value may
  // change, but the key must not, since its hash and slot were made from it.
  struct Entry {
    Key key;
    Value value;
  };

  template <typename EntryPointer>
  struct Iterator {
    EntryPointer entry;
    const uint32_t* hash;
    const uint32_t* last;

    auto& operator*() const { return *entry; }
    auto* operator->() const { return entry; }
    Iterator& operator++() {
      ++entry;
      ++hash;
      skipRemoved();
      return *this;
    }
    void skipRemoved() {
      while (hash != last && *hash == 0) ++hash, ++entry;
    }
    // The hashes alone tell the position, as `entry` moves in step with `hash`.
    friend bool operator==(const Iterator& a, const Iterator& b) { return a.hash == b.hash; }
  };

  auto begin() { return iterate(entries_.data()); }
  auto begin() const { return iterate(entries_.data()); }
  auto end() { return finish(entries_.data()); }
  auto end() const { return finish(entries_.data()); }
  int64_t size() const { return count_; }
  bool empty() const { return count_ == 0; }

  // `Look` may differ from `Key`, but equal keys must give the same `hashKey` in both types. The
  // pointer is good until an insertion or `reserve` moves the entries.
  template <typename Look>
  Value* find(const Look& key) {
    int64_t at = position(key, shortHash(key));
    return at < 0 ? nullptr : &entries_[size_t(at)].value;
  }
  template <typename Look>
  const Value* find(const Look& key) const {
    int64_t at = position(key, shortHash(key));
    return at < 0 ? nullptr : &entries_[size_t(at)].value;
  }
  template <typename Look>
  bool contains(const Look& key) const {
    return find(key) != nullptr;
  }
  /// The value of the key, or `otherwise`.
  template <typename Look>
  Value valueOr(const Look& key, Value otherwise) const {
    const Value* value = find(key);
    return value == nullptr ? std::move(otherwise) : *value;
  }

  /// False, and nothing changes, when the key has a value already.
  bool add(Key key, Value value) {
    uint32_t hash = shortHash(key);
    if (position(key, hash) >= 0) return false;
    append(std::move(key), std::move(value), hash);
    return true;
  }
  /// The value of the key, which is entered with a new value when it is missing.
  Value& operator[](const Key& key) {
    uint32_t hash = shortHash(key);
    int64_t at = position(key, hash);
    // `append` may close gaps and shift entries, so the position to use is the one it returns.
    if (at < 0) at = append(key, Value{}, hash);
    return entries_[size_t(at)].value;
  }
  template <typename Look>
  bool remove(const Look& key) {
    int64_t at = position(key, shortHash(key));
    if (at < 0) return false;
    // The slot stays taken, so that a probe for a key placed behind it does not stop early. The
    // blank entry lets go of what the key and value held.
    hashes_[size_t(at)] = 0;
    entries_[size_t(at)] = Entry{};
    count_--;
    return true;
  }
  /// Makes room for so many entries at once.
  void reserve(size_t count) {
    entries_.reserve(count);
    hashes_.reserve(count);
    if (count * 2 > slots_.size()) rebuild(count);
  }
  void clear() {
    entries_.clear();
    hashes_.clear();
    slots_.clear();
    count_ = 0;
  }

 private:
  // Every slot holds the position of an entry plus one. Removed entries keep their slot and have
  // the hash 0, which no key has.
  template <typename Look>
  static uint32_t shortHash(const Look& key) {
    // The lowest bit is set to keep the hash from being 0. It tells nothing, so the first slot is
    // found from the bits above it.
    return uint32_t(hashKey(key) >> 32) | 1;
  }
  template <typename Look>
  int64_t position(const Look& key, uint32_t hash) const {
    if (slots_.empty()) return -1;
    size_t mask = slots_.size() - 1;
    // At most half the slots are taken, so a free one ends every probe.
    for (size_t at = (hash >> 1) & mask; slots_[at] != 0; at = (at + 1) & mask) {
      size_t entry = slots_[at] - 1;
      // Comparing hashes first spares key comparisons and passes over removed entries, whose 0
      // never matches.
      if (hashes_[entry] == hash && entries_[entry].key == key) return int64_t(entry);
    }
    return -1;
  }
  int64_t append(Key key, Value value, uint32_t hash) {
    // Removed entries count too, as they hold slots. With 8 slots the fifth entry asks for 10 and
    // rebuilds: if all 4 before it are kept, (4 + 1) * 4 = 20 are needed, so the size becomes 32.
    if ((entries_.size() + 1) * 2 > slots_.size()) rebuild();
    entries_.push_back({std::move(key), std::move(value)});
    hashes_.push_back(hash);
    count_++;
    place(entries_.size() - 1);
    return int64_t(entries_.size()) - 1;
  }
  void place(size_t entry) {
    size_t mask = slots_.size() - 1;
    size_t at = (hashes_[entry] >> 1) & mask;
    while (slots_[at] != 0) at = (at + 1) & mask;
    slots_[at] = uint32_t(entry + 1);
  }
  // Moves the kept entries together in their old order, then enters them in fresh slots. Positions
  // may change, so pointers and iterators into the map must not be used afterwards.
  void rebuild(size_t expected = 0) {
    size_t kept = 0;
    for (size_t i = 0; i < entries_.size(); i++) {
      if (hashes_[i] == 0) continue;
      if (kept != i) {
        entries_[kept] = std::move(entries_[i]);
        hashes_[kept] = hashes_[i];
      }
      kept++;
    }
    entries_.erase(entries_.begin() + std::ptrdiff_t(kept), entries_.end());
    hashes_.resize(kept);
    // The size stays a power of two, because `size - 1` serves as the mask for probing.
    size_t size = 8;
    while (size < std::max((kept + 1) * 4, expected * 2)) size *= 2;
    slots_.assign(size, 0);
    for (size_t i = 0; i < kept; i++) place(i);
  }
  template <typename EntryPointer>
  Iterator<EntryPointer> iterate(EntryPointer first) const {
    Iterator<EntryPointer> it{first, hashes_.data(), hashes_.data() + hashes_.size()};
    it.skipRemoved();
    return it;
  }
  template <typename EntryPointer>
  Iterator<EntryPointer> finish(EntryPointer first) const {
    const uint32_t* last = hashes_.data() + hashes_.size();
    return {first + entries_.size(), last, last};
  }

  std::vector<Entry> entries_;
  std::vector<uint32_t> hashes_;
  std::vector<uint32_t> slots_;
  int64_t count_ = 0;
};

/// A hash set that is walked in the order of insertion.
template <typename Key>
class Set {
  struct Nothing {};
  using Keys = Map<Key, Nothing>;

 public:
  struct Iterator {
    decltype(std::declval<const Keys&>().begin()) at;
    // Keys come out constant, since changing one would leave it under its old hash.
    const Key& operator*() const { return (*at).key; }
    Iterator& operator++() {
      ++at;
      return *this;
    }
    friend bool operator==(const Iterator& a, const Iterator& b) { return a.at == b.at; }
  };

  Iterator begin() const { return {std::as_const(keys_).begin()}; }
  Iterator end() const { return {std::as_const(keys_).end()}; }
  int64_t size() const { return keys_.size(); }
  bool empty() const { return keys_.empty(); }
  template <typename Look>
  bool contains(const Look& key) const {
    return keys_.contains(key);
  }
  /// False when the set has the key already.
  bool add(Key key) { return keys_.add(std::move(key), {}); }
  template <typename Look>
  bool remove(const Look& key) {
    return keys_.remove(key);
  }
  void clear() { keys_.clear(); }

 private:
  Keys keys_;
};

}  // namespace rung
