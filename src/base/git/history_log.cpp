#include "base/git/history_log.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>
#include <utility>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

HistoryLog::HistoryLog(std::filesystem::path workspace) : workspace_(std::move(workspace)) {
  const auto git = git_directories(workspace_);
  const std::string log = git ? readable_file(git->own / "logs/HEAD").value_or("") : "";
  const auto named = [](std::string_view id) {
    return std::string(id.find_first_not_of('0') == id.npos ? "" : id);
  };
  // "{commit before} {commit} {who} <{address}> {time} {zone}\tcommit (amend): {subject}"
  for (std::string_view what : split_lines(log)) {
    std::string_view facts = take_until('\t', what);
    const std::string before = named(take_until(' ', facts));
    const std::string commit = named(take_until(' ', facts));
    facts.remove_prefix(std::min(facts.size(), facts.rfind("> ") + 2));
    const auto seconds = parse_number<std::uint64_t>(take_until(' ', facts));
    const bool is_merge = what.starts_with("merge") || what.starts_with("commit (merge)");
    // What is picked may be somebody else's.
    const bool is_made = !is_merge && (what.starts_with("commit") || what.starts_with("revert"));
    if (stops_.empty() || stops_.back() != before) stops_.push_back(before);
    stops_.push_back(commit);
    if (commit == before) continue;
    if (is_made) made_[commit] = {before, seconds.value_or(0)};
    if (is_merge) merged_.try_emplace(commit, Made{before, seconds.value_or(0)});
  }
}

std::vector<HistoryJump> HistoryLog::between(const std::optional<std::string>& from,
                                             std::uint64_t since,
                                             const std::optional<std::string>& to) const {
  const std::string begin = from.value_or(""), end = to.value_or("");
  if (has_only_commits(begin, since, end)) return {};
  // It may have been at both more than once. Any way says as much, and the shortest least else.
  std::vector<std::string> way;
  std::size_t shortest = stops_.size() + 1;
  for (std::size_t at = 0, start = stops_.size(); at < stops_.size(); ++at) {
    if (stops_[at] == begin) start = at;
    if (stops_[at] != end || start > at || at - start >= shortest) continue;
    shortest = at - start;
    way.assign(stops_.begin() + static_cast<std::ptrdiff_t>(start),
               stops_.begin() + static_cast<std::ptrdiff_t>(at) + 1);
  }
  if (way.empty()) way = {begin, end};
  // Who comes back to where he was has only looked elsewhere.
  for (std::size_t at = 0; at < way.size(); ++at) {
    const auto here = way.begin() + static_cast<std::ptrdiff_t>(at);
    const auto last = std::find(way.rbegin(), std::make_reverse_iterator(here + 1), *here);
    way.erase(here + 1, last.base());
  }
  std::vector<HistoryJump> jumps;
  for (std::size_t at = 1; at < way.size(); ++at) {
    const std::string& before = way[at - 1];
    if (has_only_commits(before, since, way[at])) continue;
    const bool goes_on = !jumps.empty() && jumps.back().to == before;
    if (goes_on) {
      jumps.back().to = way[at];
    } else {
      jumps.push_back({.from = before, .to = way[at]});
    }
  }
  std::erase_if(jumps, [&](const HistoryJump& it) {
    return has_only_commits(it.from, since, it.to) ||
           (!it.from.empty() && !it.to.empty() &&
            run_git(workspace_, {"merge-base", "--is-ancestor", it.to, it.from}).status.success());
  });
  return jumps;
}

bool HistoryLog::has_only_commits(const std::string& from, std::uint64_t since,
                                  const std::string& to) const {
  std::set<std::string> seen;
  for (std::string at = to; at != from;) {
    auto made = made_.find(at);
    if (made == made_.end()) {
      made = merged_.find(at);
      if (made == merged_.end() || !has_merged_own(made->second.from, since, at)) return false;
    }
    if (made->second.seconds < since || !seen.insert(at).second) return false;
    at = made->second.from;
  }
  return true;
}

bool HistoryLog::has_merged_own(const std::string& from, std::uint64_t since,
                                const std::string& to) const {
  if (from.empty()) return false;
  const Output told = run_git(workspace_, {"rev-list", "--no-merges", from + ".." + to, "--"});
  return told.status.success() &&
         std::ranges::all_of(split_lines(told.text), [&](std::string_view commit) {
           const auto made = made_.find(std::string(commit));
           return made != made_.end() && made->second.seconds >= since;
         });
}

}  // namespace brask
