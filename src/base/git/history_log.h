// HistoryLog: how a working tree has come from one commit to another, by git's log of where it
// stood.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace brask {

class HistoryLog {
 public:
  explicit HistoryLog(const std::filesystem::path& workspace);

  // Whether it was only by commits that were made there: no pull, merge, rebase or reset has
  // brought what others have done, or taken it away. It stood at the first commit at that moment,
  // in seconds; without one there was none yet.
  bool has_only_commits(const std::optional<std::string>& from, std::uint64_t since,
                        const std::optional<std::string>& to) const;

 private:
  struct Step {
    std::string commit;
    std::uint64_t seconds = 0;
    bool is_commit = false;
  };
  std::vector<Step> steps_;
};

}  // namespace brask
