#include "base/git/moved_trees.h"

#include <string>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Git mends in both directions: what the first tree says of the others, and what they say of it.
void repair(const fs::path& directory, const std::vector<fs::path>& trees) {
  std::vector<std::string> arguments = {"worktree", "repair"};
  arguments.insert(arguments.end(), trees.begin(), trees.end());
  attempt("git", "Can't mend the working trees of " + directory.string(), [&] {
    git_bytes(directory, std::move(arguments), {.changes = true, .shell_path = false});
  });
}

}  // namespace

void mend_moved_trees(const std::vector<MovedFolder>& moved) {
  const auto today = [&](const fs::path& path) {
    for (const auto& [before, now] : moved) {
      if (is_within(path, before)) return now / path.lexically_relative(before);
    }
    return path;
  };
  for (const MovedFolder& folder : moved) {
    const auto found = git_directories(folder.now);
    std::error_code error;
    // Where the repository of a linked tree has moved as well, that one mends both.
    if (!found || !fs::exists(found->own / "HEAD", error)) continue;
    for (const fs::path& repository :
         found->is_first() ? repositories_in(found->shared) : std::vector{found->shared}) {
      std::vector<fs::path> trees;
      bool is_all = true;  // git mends all that it knows there
      for (const fs::path& noted : linked_trees(repository)) {
        const fs::path tree = today(noted);
        const auto git = fs::exists(tree / ".git", error) ? named_directories(tree) : std::nullopt;
        is_all &= git || !fs::exists(tree, error);  // git would link whatever folder is there
        if (!git) continue;
        // In a copy of a repository the trees are those of the other one.
        const fs::path own = today(fs::weakly_canonical(git->own, error));
        if (is_within(fs::weakly_canonical(own, error), fs::canonical(repository, error))) {
          trees.push_back(tree);
        } else {
          is_all = false;
          log_warning("git", tree.string() + " belongs to another repository");
        }
      }
      const auto first = found->is_first() ? first_tree(repository) : found->top;
      if (first && !trees.empty() && is_all) repair(*first, trees);
    }
  }
}

}  // namespace brask
