// HistoryLog: what a working tree has got from others on the way from one commit to another, by
// git's log of where it stood.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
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

  // The pulls, merges and rebases on that way, in order. None where there were only commits that
  // were made there, on whatever branch, nor where commits have only gone, as by "git reset". A way
  // that the log doesn't know is one jump. It began in that second or later.
  std::vector<HistoryJump> between(const std::optional<std::string>& from, std::uint64_t since,
                                   const std::optional<std::string>& to) const;

 private:
  struct Made {
    std::string from;
    std::uint64_t seconds = 0;
  };
  // Whether all that the later one has more was committed there.
  bool has_only_commits(const std::string& from, std::uint64_t since, const std::string& to) const;

  // Whether that is so of what a merge has brought.
  bool has_merged_own(const std::string& from, std::uint64_t since, const std::string& to) const;

  const std::filesystem::path workspace_;
  std::vector<std::string> stops_;
  std::map<std::string, Made> made_;  // commits that were made there
  std::map<std::string, Made> merged_;
};

}  // namespace brask
