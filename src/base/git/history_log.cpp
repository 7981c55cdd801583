#include "base/git/history_log.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

HistoryLog::HistoryLog(const std::filesystem::path& workspace) {
  constexpr std::string_view kMaking[] = {"commit", "cherry-pick", "revert", "am"};
  const auto git = git_directories(workspace);
  const std::string log = git ? readable_file(git->own / "logs/HEAD").value_or("") : "";
  // "{commit before} {commit} {who} <{address}> {time} {zone}\tcommit (amend): {subject}"
  for (std::string_view what : split_lines(log)) {
    std::string_view facts = take_until('\t', what);
    take_until(' ', facts);
    const std::string_view commit = take_until(' ', facts);
    const std::size_t who = facts.rfind("> ");
    if (who == facts.npos) continue;
    facts.remove_prefix(who + 2);
    const bool is_made =
        std::ranges::any_of(kMaking, [&](auto it) { return what.starts_with(it); });
    steps_.push_back({.commit = std::string(commit),
                      .seconds = parse_number<std::uint64_t>(take_until(' ', facts)).value_or(0),
                      .is_commit = is_made && !what.starts_with("commit (merge)")});
  }
}

bool HistoryLog::has_only_commits(const std::optional<std::string>& from, std::uint64_t since,
                                  const std::optional<std::string>& to) const {
  std::vector<Step> way = {{from.value_or(""), since, true}};
  for (const Step& it : steps_) {
    if (it.seconds < since) continue;
    // Who comes back to where he was has only looked elsewhere.
    const auto known = std::ranges::find(way, it.commit, &Step::commit);
    if (known == way.end()) {
      way.push_back(it);
    } else {
      way.erase(std::next(known), way.end());
    }
  }
  // Somebody may have erased the log.
  return steps_.empty() ||
         (way.back().commit == to.value_or("") && std::ranges::all_of(way, &Step::is_commit));
}

}  // namespace brask
