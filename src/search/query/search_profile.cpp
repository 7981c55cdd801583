/*
 * Turns the counters that end_phase() and add_candidate() have gathered into at most two lines on
 * standard error. Each line depends on an environment variable of its own, and one that is set to
 * an empty value counts too. Nothing is reset, so the numbers cover the whole life of the profile.
 */
#include "search/query/search_profile.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "base/text/in_quotes.h"

namespace brask::search {

void SearchProfile::tell(std::string_view label, std::size_t segments, const QueryRequest& request,
                         const SearchResults& results) const {
  const auto start = [&](const char* kind) {
    return std::string(kind) + " label=" + std::string(label) +
           " pattern=" + in_quotes(request.pattern);
  };
  const auto number = [](const char* name, std::uint64_t value) {
    return std::string(" ") + name + "=" + std::to_string(value);
  };
  if (std::getenv("QUARRIX_PROFILE_CANDIDATE_SOURCES")) {
    std::string line = start("candidate_sources") + " prefer_worktree_for_git_head_blob=" +
                       (request.prefer_worktree_for_git_head_blob ? "true" : "false");
    // The indices are the numeric values of DocSourceKind, so a change of its order would put
    // numbers under the wrong names.
    line += number("inline_docs", documents_[0]) + number("inline_bytes", bytes_[0]);
    line += number("worktree_docs", documents_[1]) + number("worktree_bytes", bytes_[1]);
    line += number("git_head_blob_docs", documents_[2]) + number("git_head_blob_bytes", bytes_[2]);
    std::fprintf(stderr, "%s\n", line.c_str());
  }
  if (std::getenv("QUARRIX_PROFILE_SEARCH_PHASES")) {
    const auto seconds = [](Clock::duration time) {
      return std::chrono::duration<double>(time).count();
    };
    const std::string line = start("search_phases") + number("active_segments", segments) +
                             number("candidate_docs", results.candidate_docs) +
                             number("bytes_searched", results.bytes_searched);
    // The phases stand in the order of the enum Phase. The total runs up to this call and includes
    // time after the last end_phase(), so it can exceed their sum.
    std::fprintf(stderr,
                 "%s prepare_s=%.6f collect_s=%.6f filter_s=%.6f verify_s=%.6f total_s=%.6f\n",
                 line.c_str(), 0.0, seconds(phases_[0]), seconds(phases_[1]), seconds(phases_[2]),
                 seconds(Clock::now() - start_));
  }
}

}  // namespace brask::search
