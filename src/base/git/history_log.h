// HistoryLog: what a working tree has got from others on the way from one commit to another, by
// git's log of where it stood.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace brask {

// From one commit to another; an empty one is that before the first.
struct HistoryJump {
  std::string from, to;
};

class HistoryLog {
 public:
  explicit HistoryLog(std::filesystem::path workspace);

  // The pulls, merges and rebases on that way, in order. None where there were only commits that
  // were made there, nor where commits have only gone, as by "git reset". A way that the log
  // doesn't know is one jump.
  std::vector<HistoryJump> between(const std::optional<std::string>& from,
                                   const std::optional<std::string>& to) const;

 private:
  struct Stop {
    std::string commit;
    bool is_made = false;  // by a commit there, right after the stop before
  };
  // Whether all that the later one has more was committed there.
  bool has_only_commits(const std::string& from, const std::string& to) const;

  const std::filesystem::path workspace_;
  std::vector<Stop> stops_;
  std::map<std::string, std::string> made_from_;  // commits that were made there
};

}  // namespace brask
