/*
 * Reads git's log of HEAD once, in the constructor, and tells from it where a working tree stood
 * and what came to it from others. Each line feeds two tables: stops_ has the commits in the order
 * of the log, and made_ leads from a commit made or merged there to the one before it. To find the
 * jumps, between takes a stretch of stops, cuts out detours and drops the steps that
 * has_only_commits can follow back through made_. Git itself is run only for what the log can't
 * tell: ancestry, and what a merge has brought.
 */
#include "base/git/history_log.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>
#include <utility>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/log_entry.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"

namespace brask {

namespace {

// No workspace, no repository and no readable log all give an empty text, and so an empty
// HistoryLog.
std::string log_of(const std::filesystem::path& workspace) {
  const auto git = workspace.empty() ? std::nullopt : git_directories(workspace);
  return git ? readable_file(git->own / "logs/HEAD").value_or("") : "";
}

}  // namespace

// The log is read by way of workspace_, which is declared first, since the parameter has been
// moved from by then.
HistoryLog::HistoryLog(std::filesystem::path workspace)
    : workspace_(std::move(workspace)), log_(log_of(workspace_)) {
  // Git writes zeros where there was no commit; they become an empty view.
  const auto named = [](std::string_view id) {
    return id.find_first_not_of('0') == id.npos ? std::string_view() : id;
  };
  for (const std::string_view line : split_lines(log_)) {
    const LogEntry entry(line);
    const std::string_view before = named(entry.before), commit = named(entry.commit);
    const std::uint64_t seconds = entry.seconds();
    // Git may have forgotten how it came there.
    if (stops_.empty()) stops_.push_back({before});
    // Fills a gap in the log: after A to B at 10 and C to D at 20, the stops are A at 0, B at 10,
    // C at 10 and D at 20.
    if (stops_.back().commit != before) stops_.push_back({before, stops_.back().seconds});
    stops_.push_back({commit, seconds});
    // Such a line, as for a new branch, would make the commit its own predecessor.
    if (commit == before) continue;
    if (entry.what.starts_with("merge") || entry.what.starts_with("commit (merge)")) {
      // Merging may just move forward to a commit that was made here earlier. What is known of
      // that one must stay, so nothing is replaced, unlike for a commit below.
      made_.try_emplace(commit, Made{before, seconds, true});
    } else if ((entry.what.starts_with("commit") || entry.what.starts_with("revert")) &&
               !entry.what.starts_with("commit (cherry-pick)")) {
      made_[commit] = {before, seconds};  // what is picked may be somebody else's
    }
  }
}

// With stops at 0, 10 and 20, second 20 gives the one of 10, and second 21 the one of 20.
std::string_view HistoryLog::commit_at(std::uint64_t second) const {
  // A step in the same second may have come later.
  const auto next = std::find_if(stops_.begin() + 1, stops_.end(),
                                 [&](const Stop& it) { return it.seconds >= second; });
  return std::prev(next)->commit;
}

std::uint64_t HistoryLog::came_to(std::string_view commit, std::uint64_t until) const {
  std::uint64_t seconds = UINT64_MAX;
  for (const Stop& it : stops_) {
    if (it.commit == commit && it.seconds <= until) seconds = it.seconds;
  }
  return seconds;
}

bool HistoryLog::has_gone_on_from(std::string_view commit, std::uint64_t since) const {
  // Goes through the log anew, as the stops don't keep what was done.
  return is_empty() || std::ranges::any_of(split_lines(log_), [&](std::string_view line) {
           const LogEntry it(line);
           return it.before == commit && it.commit != commit && it.seconds() >= since &&
                  !it.what.starts_with("checkout") && !it.what.starts_with("reset");
         });
}

std::vector<HistoryJump> HistoryLog::between(const std::optional<std::string>& from,
                                             std::uint64_t since,
                                             const std::optional<std::string>& to) const {
  const std::string begin = from.value_or(""), end = to.value_or("");
  if (has_only_commits(begin, since, end)) return {};
  // It may have been at both more than once. Any way says as much, and the shortest least else.
  std::vector<std::string> way;
  // Longer than any stretch, so the first one found is taken. A start of stops_.size() means that
  // `begin` hasn't been seen yet.
  std::size_t shortest = stops_.size() + 1;
  for (std::size_t at = 0, start = stops_.size(); at < stops_.size(); ++at) {
    // The latest start counts: in A B A C the way from A to C is the last two stops.
    if (stops_[at].commit == begin) start = at;
    if (stops_[at].commit != end || start > at || at - start >= shortest) continue;
    shortest = at - start;
    way.clear();
    for (std::size_t stop = start; stop <= at; ++stop) way.emplace_back(stops_[stop].commit);
  }
  if (way.empty()) way = {begin, end};
  // Who comes back to where he was has only looked elsewhere.
  for (std::size_t at = 0; at < way.size(); ++at) {
    const auto here = way.begin() + static_cast<std::ptrdiff_t>(at);
    const auto last = std::find(way.rbegin(), std::make_reverse_iterator(here + 1), *here);
    // Removes all after this stop up to its last return: A B C B D becomes A B D. Without a return
    // the range is empty.
    way.erase(here + 1, last.base());
  }
  std::vector<HistoryJump> jumps;
  for (std::size_t at = 1; at < way.size(); ++at) {
    const std::string& before = way[at - 1];
    if (has_only_commits(before, since, way[at])) continue;
    const bool goes_on = !jumps.empty() && jumps.back().to == before;
    if (goes_on) {
      // Steps that follow each other become one jump. Its `first` was set from the first step's
      // `to` and stays there.
      jumps.back().to = way[at];
    } else {
      jumps.push_back({.from = before, .to = way[at]});
    }
  }
  // Joined steps may turn out to be own commits after all, or to lead back to an ancestor. Empty
  // ends are no ids to ask git about, and if git fails, the jump stays.
  std::erase_if(jumps, [&](const HistoryJump& it) {
    return has_only_commits(it.from, since, it.to) ||
           (!it.from.empty() && !it.to.empty() &&
            run_git(workspace_, {"merge-base", "--is-ancestor", it.to, it.from}).status.success());
  });
  return jumps;
}

bool HistoryLog::has_only_commits(std::string_view from, std::uint64_t since,
                                  std::string_view to) const {
  std::set<std::string_view> seen;
  for (std::string_view at = to; at != from;) {
    const auto found = made_.find(at);
    // What isn't in made_ came from elsewhere. The set ends the walk if commits lead round in a
    // circle.
    if (found == made_.end() || !seen.insert(at).second) return false;
    const Made& made = found->second;
    if (made.seconds < since || (made.is_merge && !has_merged_own(made.from, since, at))) {
      return false;
    }
    at = made.from;
  }
  return true;
}

bool HistoryLog::has_merged_own(std::string_view from, std::uint64_t since,
                                std::string_view to) const {
  if (from.empty()) return false;
  const std::string way = std::string(from).append("..").append(to);
  // Lists what the merge has added to `from`, without the merge itself. Each must have been
  // committed here in time; if git fails, the merge counts as one of others' work.
  const Output told = run_git(workspace_, {"rev-list", "--no-merges", way, "--"});
  return told.status.success() &&
         std::ranges::all_of(split_lines(told.text), [&](std::string_view commit) {
           const auto made = made_.find(commit);
           return made != made_.end() && !made->second.is_merge && made->second.seconds >= since;
         });
}

}  // namespace brask
