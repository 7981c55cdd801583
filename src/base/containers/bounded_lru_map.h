// BoundedLruMap: what was used lately, up to a number of entries.
#pragma once

#include <cstddef>
#include <list>
#include <map>
#include <utility>

namespace brask {

// For one thread at a time: put it into a Guarded.
template <class Key, class Value>
class BoundedLruMap {
  using Entries = std::list<std::pair<const Key, Value>>;  // the one to go first in front

 public:
  explicit BoundedLruMap(std::size_t capacity) : capacity_(capacity) {}

  std::size_t size() const { return places_.size(); }

  // Looking doesn't count as a use. Null when there is none.
  Value* find(const Key& key) {
    const auto place = places_.find(key);
    return place == places_.end() ? nullptr : &place->second->second;
  }

  // Now the entry is the last to go.
  void touch(const Key& key) {
    const auto place = places_.find(key);
    if (place != places_.end()) entries_.splice(entries_.end(), entries_, place->second);
  }

  // Replaces what has the key, and counts as a use. Drops what is one too many.
  Value& put(const Key& key, Value value) {
    erase(key);
    places_[key] = entries_.emplace(entries_.end(), key, std::move(value));
    while (size() > capacity_ && size() > 1) erase(Key(entries_.front().first));
    return entries_.back().second;
  }

  bool erase(const Key& key) {
    const auto place = places_.find(key);
    if (place == places_.end()) return false;
    entries_.erase(place->second);
    places_.erase(place);
    return true;
  }

  // From the one to go first on.
  typename Entries::iterator begin() { return entries_.begin(); }
  typename Entries::iterator end() { return entries_.end(); }

 private:
  const std::size_t capacity_;
  Entries entries_;
  std::map<Key, typename Entries::iterator> places_;
};

}  // namespace brask
