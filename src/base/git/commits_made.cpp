#include "base/git/commits_made.h"

#include <algorithm>
#include <string_view>

#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

// By git's log of where the working tree stood.
std::set<std::string, std::less<>> commits_made_since(const std::filesystem::path& workspace,
                                                      std::uint64_t seconds) {
  // "{id} HEAD@{1700000000} commit (amend): Message"
  const std::string log =
      git_bytes(workspace, {"log", "-g", "--date=unix", "--format=%H %gd %gs", "HEAD", "--"});
  std::set<std::string, std::less<>> made;
  for (std::string_view line : split_lines(log)) {
    const std::string_view id = take_until(' ', line);
    const std::string_view moment = take_until(' ', line);
    const auto time = parse_number<std::uint64_t>(
        moment.substr(moment.find('{') + 1, moment.size() - moment.find('{') - 2));
    if (time && *time < seconds) break;
    const std::string_view how = line.substr(0, line.find(": "));
    constexpr std::string_view kMaking[] = {"commit", "cherry-pick", "revert", "am"};
    // Of a rebase, also that of a pull, which first goes to where the others are.
    constexpr std::string_view kSteps[] = {"(pick)",  "(reword)", "(edit)",    "(squash)",
                                           "(fixup)", "(merge)",  "(continue)"};
    if (std::ranges::any_of(kMaking, [&](auto it) { return how.starts_with(it); }) ||
        std::ranges::any_of(kSteps, [&](auto it) { return how.ends_with(it); })) {
      made.emplace(id);
    }
  }
  return made;
}

}  // namespace

NewCommits commits_between(const std::filesystem::path& workspace, const std::string& then,
                           const std::string& now, std::uint64_t seconds) {
  const auto made_here = commits_made_since(workspace, seconds);
  const bool is_there = run_git(workspace, {"cat-file", "-e", then}).status.success();
  const std::string since = is_there ? "^" + then : "--max-age=" + std::to_string(seconds);
  // "{id} {parent} {parent}"
  const std::string commits = git_bytes(workspace, {"rev-list", "--parents", since, now});
  NewCommits all;
  for (std::string_view line : split_lines(commits)) {
    const std::string_view id = take_until(' ', line);
    const bool is_merge = line.find(' ') != line.npos;
    if (made_here.contains(id)) {
      all.made_here.append(id) += '\n';
    } else if (!is_merge) {
      all.brought.append(id) += '\n';
    }
  }
  return all;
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
