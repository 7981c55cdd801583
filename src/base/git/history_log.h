// HistoryLog: at which commits a working tree has stood, by git's log of that, and what it has got
// from others on the way from one to another.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace brask {

// From one commit to another; an empty one is that before the first. `first` has all that has come
// from others: a rebase starts there, and makes commits anew then.
struct HistoryJump {
  std::string from, to;
  std::string first = to;
};

class HistoryLog {
 public:
  explicit HistoryLog(std::filesystem::path workspace);
  HistoryLog(const HistoryLog&) = delete;

  // Whether git has noted nothing: there is no commit, or no repository.
  bool is_empty() const { return stops_.empty(); }
  // These are for a log that isn't: where it stood when that second began, by its Unix time, and
  // where it stands. Empty before the first commit.
  std::string_view commit_at(std::uint64_t second) const;
  std::string_view last_commit() const { return stops_.back().commit; }

  // The last second, up to that one, in which it has come to a commit; the end of time where git
  // has noted none.
  std::uint64_t came_to(std::string_view commit, std::uint64_t until) const;

  // Whether something was committed on top of that commit in that second or later, or has come
  // there. Where git has noted nothing that may be.
  bool has_gone_on_from(std::string_view commit, std::uint64_t since) const;

  // The pulls, merges and rebases on that way, in order. None where there were only commits that
  // were made there, on whatever branch, nor where commits have only gone, as by "git reset". A way
  // that the log doesn't know is one jump. It began in that second or later.
  std::vector<HistoryJump> between(const std::optional<std::string>& from, std::uint64_t since,
                                   const std::optional<std::string>& to) const;

 private:
  struct Stop {
    std::string_view commit;
    std::uint64_t seconds = 0;  // when it came there
  };
  struct Made {
    std::string_view from;
    std::uint64_t seconds = 0;
    bool is_merge = false;
  };
  // Whether all that the later one has more was committed there.
  bool has_only_commits(std::string_view from, std::uint64_t since, std::string_view to) const;

  // Whether that is so of what a merge has brought.
  bool has_merged_own(std::string_view from, std::uint64_t since, std::string_view to) const;

  const std::filesystem::path workspace_;
  const std::string log_;  // all others are parts of it
  std::vector<Stop> stops_;
  std::unordered_map<std::string_view, Made> made_;  // commits that were made or merged there
};

}  // namespace brask
