#include "changes/git/status.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "base/git/git_error.h"
#include "base/git/status_entry.h"
#include "base/json/record_code.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

template struct RecordCode<GitRepository>;
template struct RecordCode<GitStatus>;

namespace {

// The application asks for these by itself, whatever repository somebody opens.
const GitOptions kUnbidden{.may_fetch = false};

// Reads "main...origin/main [ahead 2, behind 1]" and the like.
void read_header(std::string_view header, GitStatus& status) {
  constexpr std::string_view kUnborn = "No commits yet on ";
  if (header.starts_with(kUnborn)) header.remove_prefix(kUnborn.size());
  if (header.starts_with("HEAD (no branch)")) return;
  status.current_branch = header.substr(0, std::min(header.find("..."), header.find(' ')));
  const std::size_t open = header.find('[');
  if (open != header.npos) {
    status.distance = read_distance(header.substr(open + 1, header.find(']') - open - 1));
  }
}

bool is_conflict(std::string_view letters) {
  constexpr std::array kConflicts = {"AA", "AU", "UA", "UD", "UU", "DD", "DU"};
  return std::ranges::find(kConflicts, letters) != kConflicts.end();
}

}  // namespace

GitRepository repository_summary(const PanelGit& git, bool quick) {
  GitRepository repository = {
      .path = git.directory(),
      .name = std::filesystem::path(without_slashes_at_end(git.directory())).filename(),
      .is_bare = git.is_bare(),
  };
  if (repository.name.empty() || repository.name == "..") repository.name = repository.path;
  repository.current_branch = git.current_branch();
  if (quick) return repository;
  const std::string remotes = git.text("Failed to list Git remotes", {"remote"});
  for (const auto remote : split_lines(remotes)) repository.remotes.emplace_back(remote);
  if (!repository.is_bare) {
    repository.has_changes =
        !git.text("Failed to inspect Git repository status", {"status", "--porcelain"}, kUnbidden)
             .empty();
  }
  return repository;
}

GitStatus git_status(const PanelGit& git) {
  return read_status(
      git.text("Failed to get Git status",
               {"status", "--porcelain=v1", "--branch", "-z", "--untracked-files=all"}, kUnbidden,
               {std::chrono::seconds(10), "Git status timed out after 10s"}));
}

std::optional<std::uint64_t> tracked_change_count(const PanelGit& git) {
  if (is_missing(git.directory())) return std::nullopt;
  const Output output =
      git.run({"status", "--porcelain=v1", "--untracked-files=no", "-z"}, kUnbidden);
  if (!output.status.success()) {
    if (is_missing_repository_message(git_complaint(output)) || git.is_bare()) return std::nullopt;
    throw git.refusal("Failed to count tracked changes", output);
  }
  std::uint64_t count = 0;
  for (std::string_view rest = output.text; !rest.empty(); ++count) take_status_entry(rest);
  return count;
}

GitStatus read_status(std::string_view output) {
  GitStatus status;
  if (output.starts_with("## ")) read_header(take_until('\0', output).substr(3), status);
  while (!output.empty()) {
    const auto [letters, path] = take_status_entry(output);
    if (letters == "??") {
      status.untracked.emplace_back(path);
      continue;
    }
    if (is_conflict(letters)) status.conflicts.emplace_back(path);
    GitFileStatus file = {.path = std::string(path)};
    for (const bool in_index : {true, false}) {
      const char letter = letters[in_index ? 0 : 1];
      if (letter == ' ') continue;
      file.status += letter;
      (in_index ? file.index_status : file.workdir_status) = std::string(1, letter);
    }
    if (file.index_status) status.staged.push_back(file);
    if (file.workdir_status) status.unstaged.push_back(std::move(file));
  }
  return status;
}

GitDistance read_distance(std::string_view text) {
  GitDistance distance;
  while (!text.empty()) {
    std::string_view part = trim(take_until(',', text));
    const std::string_view word = take_until(' ', part);
    const std::int32_t count = parse_number<std::int32_t>(part).value_or(0);
    if (word == "ahead") distance.ahead = count;
    if (word == "behind") distance.behind = count;
  }
  return distance;
}

}  // namespace brask
