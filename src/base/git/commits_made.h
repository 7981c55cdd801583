// Tells commits that were made in a working tree from those that came there from elsewhere.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// By git's log of where a working tree stood, those commits that were made there and for which
// `counts` is true, by their ids and times, in seconds. Each is there by its id and by its author,
// date and subject, which it keeps when it is rebased.
using MadeCommits = std::set<std::string, std::less<>>;
MadeCommits commits_made(const std::filesystem::path& workspace,
                         const std::function<bool(std::string_view, std::uint64_t)>& counts);

// Whether nothing but plain commits has led a working tree from one commit, where it stood at that
// moment, in seconds, to the other: by the same log no pull, merge, rebase or reset.
class HistoryLog {
 public:
  explicit HistoryLog(const std::filesystem::path& workspace);

  bool has_only_commits(const std::optional<std::string>& from, std::uint64_t since,
                        const std::optional<std::string>& to) const;

 private:
  struct Step {
    std::string commit;
    std::uint64_t seconds = 0;
    bool is_plain = false;
  };
  std::vector<Step> steps_;
};

}  // namespace brask
