/*
 * Asks git about a repository and shapes the answers as Json for the panel. git_status() passes
 * git's output to read_status(), which takes off the header line, has the branch and its distance
 * read from it, and sorts the remaining entries into lists. repository_summary() and
 * tracked_change_count() run commands of their own. Failures come from PanelGit, except that the
 * count gives nothing where there is no working tree to count in.
 */
#include "changes/git/status.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "base/git/git_error.h"
#include "base/git/status_entry.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

// Reads "main...origin/main [ahead 2, behind 1]" and the like.
std::pair<std::string_view, GitDistance> read_header(std::string_view header) {
  constexpr std::string_view kUnborn = "No commits yet on ";
  if (header.starts_with(kUnborn)) header.remove_prefix(kUnborn.size());
  // An empty header has to leave here, because size() - 1 below would wrap around.
  if (header.empty() || header.starts_with("HEAD (no branch)")) return {"HEAD", {}};
  // Without a bracket this is the last character, so the text after it is empty. For "main", open
  // is 3 and substr(4) gives nothing, where npos + 1 would be 0 and take the whole header.
  const std::size_t open = std::min(header.find('['), header.size() - 1);
  return {header.substr(0, std::min(header.find("..."), header.find(' '))),
          read_distance(header.substr(open + 1, header.find(']') - open - 1))};
}

bool is_conflict(std::string_view letters) {
  constexpr std::array kConflicts = {"AA", "AU", "UA", "UD", "UU", "DD", "DU"};
  // The comparison is with a string_view, so it goes by the characters and not by the pointers in
  // the array.
  return std::ranges::find(kConflicts, letters) != kConflicts.end();
}

}  // namespace

Json repository_summary(const PanelGit& git, bool quick) {
  const std::string& path = git.directory();
  // The filename of "/srv/app/" would be empty; without the slash it is "app". The root has no
  // name even then, so it shows its path.
  std::string name = std::filesystem::path(without_slashes_at_end(path)).filename();
  if (name.empty() || name == "..") name = path;
  const bool is_bare = git.is_bare();
  const std::string branch = git.current_branch();
  JsonArray remotes;
  std::string changes;
  if (!quick) {
    const std::string all = git.text("Failed to list Git remotes", {"remote"});
    for (const auto remote : split_lines(all)) remotes.emplace_back(remote);
    // Git status fails without a working tree. For a bare repository, as for a quick look,
    // has_changes is false because nobody asked.
    if (!is_bare) {
      changes = git.text("Failed to inspect Git repository status", {"status", "--porcelain"});
    }
  }
  return {{"path", path},
          {"name", name},
          {"current_branch", branch},
          {"is_bare", is_bare},
          {"has_changes", !changes.empty()},
          {"remotes", std::move(remotes)}};
}

Json git_status(const PanelGit& git) {
  return read_status(
      git.text("Failed to get Git status",
               {"status", "--porcelain=v1", "--branch", "-z", "--untracked-files=all"}, {},
               {std::chrono::seconds(10), "Git status timed out after 10s"}));
}

std::optional<std::uint64_t> tracked_change_count(const PanelGit& git) {
  if (is_missing(git.directory())) return std::nullopt;
  const Output output = git.run({"status", "--porcelain=v1", "--untracked-files=no", "-z"});
  if (!output.status.success()) {
    // is_bare() runs git again, so it comes last, and it throws itself if git refuses that too.
    if (is_missing_repository_message(git_complaint(output)) || git.is_bare()) return std::nullopt;
    throw git.refusal("Failed to count tracked changes", output);
  }
  return status_entries(output.text).size();
}

Json read_status(std::string_view output) {
  const bool has_header = output.starts_with("## ");
  // take_until() also shortens output, so the entries below start after the header.
  const auto [branch, distance] = read_header(has_header ? take_until('\0', output).substr(3) : "");
  JsonArray staged, unstaged, untracked, conflicts;
  for (const auto& [letters, path] : status_entries(output)) {
    // Without this early way out, both question marks would count as states and put the file into
    // the staged and unstaged lists.
    if (letters == "??") {
      untracked.emplace_back(path);
      continue;
    }
    if (is_conflict(letters)) conflicts.emplace_back(path);
    // The first letter is for the index, the second for the working tree. " M" is only unstaged
    // and has a null index_status; "MM" stands in both lists, and "UU" in those and in the
    // conflicts.
    const std::string_view index = trim(letters.substr(0, 1)), tree = trim(letters.substr(1, 1));
    const Json file = {{"path", path},
                       {"status", trim(letters)},
                       {"index_status", index.empty() ? Json() : Json(index)},
                       {"workdir_status", tree.empty() ? Json() : Json(tree)}};
    if (!index.empty()) staged.push_back(file);
    if (!tree.empty()) unstaged.push_back(file);
  }
  return {{"staged", std::move(staged)},       {"unstaged", std::move(unstaged)},
          {"untracked", std::move(untracked)}, {"conflicts", std::move(conflicts)},
          {"current_branch", branch},          {"ahead", distance.ahead},
          {"behind", distance.behind}};
}

// In "ahead 2, behind 1" the first round takes "ahead 2" and splits it into word and count, the
// second "behind 1". A word such as "gone" changes nothing, so both stay 0.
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
