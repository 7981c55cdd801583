// CallRates: how often each Spark may do something within a minute.
#pragma once

#include <cstdint>
#include <string>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"

namespace brask {

// For any number of tasks.
class CallRates {
 public:
  // Counts a call. Throws Failure when it is one too many; `what` is "AI rate limit exceeded: max
  // {} requests/minute". No limit is 0.
  void count(const std::string& spark, std::uint32_t limit, std::string_view what);

 private:
  struct Window {
    std::int64_t begin = 0;  // in milliseconds since 1970
    std::uint32_t calls = 0;
  };
  Guarded<BoundedLruMap<std::string, Window>> windows_{BoundedLruMap<std::string, Window>(512)};
};

}  // namespace brask
