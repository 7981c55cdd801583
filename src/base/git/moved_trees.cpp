#include "base/git/moved_trees.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <string>
#include <system_error>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/own_place.h"
#include "base/files/replace_file.h"
#include "base/git/linked_tree.h"
#include "base/log/attempt.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// A repository, by its `shared`, and those of its submodules, which lie in there.
std::vector<fs::path> repositories_in(const fs::path& shared) {
  std::vector<fs::path> found;
  std::error_code error;
  const bool is_repository = fs::exists(shared / "HEAD", error);
  if (is_repository) found.push_back(shared);
  // The names of submodules may have slashes.
  for (const fs::path& it : entries_in(is_repository ? shared / "modules" : shared)) {
    if (fs::is_directory(fs::symlink_status(it, error)))
      std::ranges::move(repositories_in(it), std::back_inserter(found));
  }
  return found;
}

// Has a repository and the tree that it notes there name each other again. Anybody may have written
// such a note: a tree counts only if it names this repository itself, by the place before the move.
void mend(const fs::path& own, const std::function<fs::path(const fs::path&)>& today) {
  const auto noted = linked_top(own);
  if (!noted) return;
  const fs::path tree = today(*noted), link = tree / ".git", repository = fs::canonical(own);
  const auto git =
      fs::is_regular_file(fs::symlink_status(link)) ? named_directories(tree) : std::nullopt;
  if (!git || fs::weakly_canonical(today(fs::weakly_canonical(git->own))) != repository) return;
  if (tree != *noted) replace_file(own_place(own, "gitdir"), link.native() + "\n");
  if (git->own != repository) replace_file(link, "gitdir: " + repository.native() + "\n");
  const auto from = linked_top(own, kMadeFrom);
  if (from && today(*from) != *from) {
    replace_file(own_place(own, kMadeFrom), (today(*from) / ".git").native() + "\n");
  }
}

}  // namespace

void mend_moved_trees(const std::vector<MovedFolder>& moved) {
  const auto today = [&](const fs::path& path) {
    for (const auto& [before, now] : moved) {
      if (is_within(path, before)) return seen_from(now, path, before);
    }
    return path;
  };
  for (const MovedFolder& folder : moved) {
    const auto found = git_directories(folder.now);
    if (!found) continue;
    for (const fs::path& repository :
         found->is_first() ? repositories_in(found->shared) : std::vector{found->shared}) {
      attempt("git", "Can't mend the working trees of " + repository.string(), [&] {
        for (const fs::path& it : entries_in(own_place(repository, "worktrees"))) {
          mend(own_place(it.parent_path(), it.filename()), today);
        }
      });
    }
  }
}

}  // namespace brask
