#include "base/git/commits_made.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

// What a commit keeps when it is rebased. Agents in several working trees commit by the same name,
// and may do so in the same second: so its subject belongs to it.
constexpr std::string_view kOrigin = "%ae %at %f";

// By what git's log says of a step.
bool is_made_here(std::string_view step) {
  constexpr std::string_view kMaking[] = {"commit", "cherry-pick", "revert", "am"};
  return std::ranges::any_of(kMaking, [&](auto how) { return step.starts_with(how); });
}

}  // namespace

MadeCommits commits_made(const std::filesystem::path& workspace,
                         const std::function<bool(std::string_view, std::uint64_t)>& counts) {
  // "{id} {origin} HEAD@{1700000000} commit (amend): Message"
  const Output log = run_git(
      workspace, {"log", "-g", "--no-show-signature", "--date=unix",
                  "--format=%H%x09" + std::string(kOrigin) + "%x09%gd%x09%gs", "HEAD", "--"});
  MadeCommits made;
  for (std::string_view line : split_lines(log.text)) {
    const std::string_view id = take_until('\t', line), origin = take_until('\t', line);
    const std::string_view moment = take_until('\t', line);
    const auto time = parse_number<std::uint64_t>(
        moment.substr(moment.find('{') + 1, moment.size() - moment.find('{') - 2));
    if (!is_made_here(line) || !time || !counts(id, *time)) continue;
    made.emplace(id);
    // Others may have the commit that was picked.
    if (line.starts_with("commit")) made.emplace(origin);
  }
  return made;
}

HistoryLog::HistoryLog(const std::filesystem::path& workspace) {
  const auto git = git_directories(workspace);
  const auto log = git ? readable_file(git->own / "logs/HEAD") : std::nullopt;
  // "{commit before} {commit} {who} {time} {zone}\tcommit (amend): {subject}"
  for (std::string_view what : split_lines(log.value_or(""))) {
    std::string_view facts = take_until('\t', what);
    take_until(' ', facts);
    const std::string_view commit = take_until(' ', facts);
    const std::size_t who = facts.rfind("> ");
    if (who == facts.npos) continue;
    facts.remove_prefix(who + 2);
    steps_.push_back({.commit = std::string(commit),
                      .seconds = parse_number<std::uint64_t>(take_until(' ', facts)).value_or(0),
                      .is_plain = is_made_here(what) && !what.starts_with("commit (merge)")});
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
  return steps_.empty() || (way.back().commit == to.value_or("") &&
                            std::ranges::all_of(way, &Step::is_plain));
}

}  // namespace brask
