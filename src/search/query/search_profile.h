// SearchProfile: where a search in an index spends its time, for people who set
// QUARRIX_PROFILE_SEARCH_PHASES or QUARRIX_PROFILE_CANDIDATE_SOURCES to anything.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string_view>

#include "search/index/index_document.h"
#include "search/query/query_request.h"
#include "search/query/search_results.h"

namespace brask::search {

class SearchProfile {
 public:
  enum class Phase { collect, filter, verify };

  // Counts the time since the last phase ended for this one.
  void end_phase(Phase phase) {
    const auto now = Clock::now();
    phases_[static_cast<std::size_t>(phase)] += now - last_;
    last_ = now;
  }

  void add_candidate(DocSourceKind kind, std::uint64_t size) {
    ++documents_[static_cast<std::size_t>(kind)];
    bytes_[static_cast<std::size_t>(kind)] += size;
  }

  // Writes what is asked for to standard error, a line each.
  void tell(std::string_view label, std::size_t segments, const QueryRequest& request,
            const SearchResults& results) const;

 private:
  using Clock = std::chrono::steady_clock;

  const Clock::time_point start_ = Clock::now();
  Clock::time_point last_ = start_;
  std::array<Clock::duration, 3> phases_{};
  std::array<std::uint64_t, 3> documents_{}, bytes_{};
};

}  // namespace brask::search
