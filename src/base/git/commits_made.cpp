#include "base/git/commits_made.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

// What a commit keeps when it is rebased. Agents in several working trees commit by the same name,
// and may do so in the same second: so its subject belongs to it.
constexpr std::string_view kOrigin = "%ae %at %f";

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
    constexpr std::string_view kMaking[] = {"commit", "cherry-pick", "revert", "am"};
    const bool is_made =
        std::ranges::any_of(kMaking, [&](auto how) { return line.starts_with(how); });
    if (!is_made || !time || !counts(id, *time)) continue;
    made.emplace(id);
    // Others may have the commit that was picked.
    if (line.starts_with("commit")) made.emplace(origin);
  }
  return made;
}

std::string commits_of_others(const std::filesystem::path& workspace, const std::string& then,
                              const std::string& now, std::uint64_t seconds,
                              const MadeCommits& made) {
  const bool is_there = run_git(workspace, {"cat-file", "-e", then}).status.success();
  const std::string since = is_there ? "^" + then : "--max-age=" + std::to_string(seconds);
  const std::string commits =
      git_bytes(workspace, {"log", "--no-show-signature", "--no-merges",
                            "--format=%H%x09" + std::string(kOrigin), since, now, "--"});
  std::string others;
  for (std::string_view line : split_lines(commits)) {
    const std::string_view id = take_until('\t', line);
    if (!made.contains(id) && !made.contains(line)) others.append(id) += '\n';
  }
  return others;
}

std::set<std::string, std::less<>> files_in_commits(const std::filesystem::path& workspace,
                                                    std::string commits) {
  std::set<std::string, std::less<>> files;
  if (commits.empty()) return files;
  const std::string names = git_bytes(workspace,
                                      {"diff-tree", "--stdin", "--root", "-r", "-c", "-z",
                                       "--name-only", "--no-commit-id", "--no-renames"},
                                      {.input = std::move(commits)});
  for (const std::string_view path : split_records(names)) files.emplace(path);
  return files;
}

}  // namespace brask
