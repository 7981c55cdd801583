#include "changes/review/other_branches.h"

#include <algorithm>
#include <vector>

#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/review/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kHeads = "refs/heads/";

using Edits = std::map<fs::path, const AbsentEdits*>;  // by paths from the top

// Which of the files have their edits in a commit.
std::vector<fs::path> files_with_edits(const fs::path& top, const std::string& commit,
                                       const Edits& edits) {
  std::vector<std::string> names;
  for (const auto& [path, file] : edits) names.push_back(commit + ":" + path.native());
  const Blobs blobs(top, names);
  std::vector<fs::path> found;
  auto text = blobs.texts().begin();
  for (const auto& [path, file] : edits) {
    FileState then{.exists = text->has_value()};
    if (then.exists) then.content = std::string(**text);
    ++text;
    if (file->are_in(then)) found.push_back(path);
  }
  return found;
}

struct Place {
  std::uint64_t time;
  std::string commit;
  std::string name;  // for people
};

// All that isn't part of the current branch.
std::vector<Place> other_places(const fs::path& top) {
  std::vector<Place> all;
  const auto add_each = [&](std::string_view line, std::string_view name) {
    const auto time = parse_number<std::uint64_t>(take_until(' ', line)).value_or(0);
    while (!line.empty()) {
      const std::string commit(take_until(' ', line));
      all.push_back(
          {time, commit, std::string(name.empty() ? commit.substr(kHeads.size()) : name)});
    }
  };
  const std::string branches =
      git_bytes(top, {"for-each-ref", "--no-merged=HEAD", "--sort=-committerdate",
                      "--format=%(committerdate:unix) %(refname)", std::string(kHeads)});
  for (const std::string_view line : split_lines(branches)) add_each(line, "");
  // What "git stash -u" has put aside of files that git doesn't know is a parent of its entry.
  const std::string parked = git_bytes(top, {"stash", "list", "--format=%ct %H %P"});
  for (const std::string_view line : split_lines(parked)) add_each(line, "git stash");
  return all;
}

void look_in(const fs::path& top, Edits edits, std::map<fs::path, std::string>& found) {
  if (!current_commit(top)) return;
  for (const auto& [time, commit, name] : other_places(top)) {
    Edits since = edits;
    std::erase_if(since, [&](const auto& it) { return time < it.second->since_ms / 1000; });
    if (since.empty()) continue;
    const auto there = files_with_edits(top, commit, since);
    if (there.empty()) continue;
    const Output base = run_git(top, {"merge-base", "HEAD", commit});
    const std::string fork(trim(base.text));
    const auto before = fork.empty() ? std::vector<fs::path>() : files_with_edits(top, fork, since);
    for (const fs::path& path : there) {
      if (std::ranges::count(before, path) > 0) continue;
      found.emplace(top / path, name);
      edits.erase(path);
    }
  }
}

}  // namespace

std::map<fs::path, std::string> other_branches_with(const std::map<fs::path, AbsentEdits>& edits) {
  std::map<fs::path, Edits> by_top;
  for (const auto& [place, file] : edits) {
    const fs::path top = top_of(place);
    if (!top.empty()) by_top[top].emplace(place.lexically_relative(top), &file);
  }
  std::map<fs::path, std::string> found;
  for (auto& [top, files] : by_top) {
    attempt("changes", "Git can't tell what other branches have",
            [&] { look_in(top, std::move(files), found); });
  }
  return found;
}

}  // namespace brask
