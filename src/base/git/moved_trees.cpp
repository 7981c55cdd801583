#include "base/git/moved_trees.h"

#include <string>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/log/log.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::vector<fs::path> folders_in(const fs::path& directory) {
  std::vector<fs::path> folders = entries_in(directory);
  std::erase_if(folders, [](const fs::path& it) {
    std::error_code error;
    return fs::symlink_status(it, error).type() != fs::file_type::directory;
  });
  return folders;
}

// The repository and those of its submodules, whose names may have slashes.
void add_repositories(const fs::path& place, std::vector<fs::path>& repositories) {
  std::error_code error;
  const bool is_repository = fs::exists(place / "HEAD", error);
  if (is_repository) repositories.push_back(place);
  for (const fs::path& folder : folders_in(is_repository ? place / "modules" : place)) {
    add_repositories(folder, repositories);
  }
}

// Git mends in both directions: what the first tree says of these, and what they say of it.
void repair(const fs::path& directory, const std::vector<std::string>& trees) {
  std::vector<std::string> arguments = {"worktree", "repair"};
  arguments.insert(arguments.end(), trees.begin(), trees.end());
  try {
    git_bytes(directory, std::move(arguments), {.changes = true, .shell_path = false});
  } catch (const Failure& failure) {
    log_warning("git", "Can't mend the working trees of " + directory.string() + ": " +
                           std::string(failure.what()));
  }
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
    if (!found) continue;
    if (!found->is_first()) {
      // Where its repository has moved as well, that one mends both.
      std::error_code error;
      if (fs::exists(found->own, error)) repair(found->top, {});
      continue;
    }
    std::vector<fs::path> repositories;
    add_repositories(found->shared, repositories);
    for (const fs::path& repository : repositories) {
      std::vector<std::string> trees;
      for (const fs::path& noted : linked_trees(repository)) {
        const fs::path tree = today(noted);
        std::error_code error;
        if (fs::exists(tree / ".git", error)) trees.push_back(tree);
      }
      const auto first = trees.empty() ? std::nullopt : first_tree(repository);
      if (first) repair(*first, trees);
    }
  }
}

}  // namespace brask
