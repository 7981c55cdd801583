// next_candidate_nonce: makes the names of new segments and manifests unique.
#pragma once

#include <atomic>
#include <string>

#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"

namespace brask::search {

// The time, and what no other call in this process gets.
inline std::string next_candidate_nonce() {
  static std::atomic<std::uint64_t> next = 0;
  return padded(static_cast<std::uint64_t>(unix_nanoseconds()), 32, 16) + "-" +
         padded(next++, 16, 16);
}

}  // namespace brask::search
