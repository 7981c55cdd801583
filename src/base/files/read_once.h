// ReadOnce: what somebody has made of files, for as long as these stay the same.
//
//   ReadOnce<std::string> digests(64);
//   return digests.get(path, json_file_stamp(path), [&] { return file_digest(path); });
#pragma once

#include <cstddef>
#include <limits>
#include <optional>
#include <string>
#include <utility>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/json_file.h"

namespace brask {

// For any number of tasks. `Stamp` says which files these are and how they were: one stamp, or
// those of several files.
template <class Value, class Stamp = std::optional<JsonFileStamp>>
class ReadOnce {
 public:
  // Forgets the oldest when there are more than `most`.
  explicit ReadOnce(std::size_t most = std::numeric_limits<std::size_t>::max())
      : known_(Known(most)) {}

  // What `read` has given for files with this stamp, or gives now. The stamp was taken before: what
  // somebody writes meanwhile has another, and is read the next time. Nothing is kept when `read`
  // throws.
  template <class Read>
  Value get(const std::string& key, const Stamp& stamp, const Read& read) {
    {
      const auto known = known_.lock();
      if (const auto* found = known->find(key); found && found->first == stamp) {
        return found->second;
      }
    }
    Value value = read();
    known_.lock()->put(key, {stamp, value});
    return value;
  }

 private:
  using Known = BoundedLruMap<std::string, std::pair<Stamp, Value>>;

  Guarded<Known> known_;
};

}  // namespace brask
