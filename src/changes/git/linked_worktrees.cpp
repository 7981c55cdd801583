/*
 * Adds a linked worktree under a random name in a folder inside the repository. The branch and the
 * first commit are checked before that folder is made, so a refused request leaves nothing on
 * disk.
 */
#include "changes/git/linked_worktrees.h"

#include <filesystem>

#include "base/crypto/random.h"
#include "base/files/confined.h"
#include "base/git/ignore_line.h"
#include "base/or_say.h"

namespace brask {

namespace {

constexpr const char* kFolder = ".worktrees";

// Makes the folder, which may be no link to elsewhere.
std::filesystem::path folder_for_worktrees(const PanelGit& git) {
  return or_say("Invalid worktree directory", [&] {
    const auto root = std::filesystem::canonical(git.directory());
    confined::Directory::open(root).mkdir_all(kFolder);
    const auto tree = git.tree_around();
    const auto shared = tree ? tree->shared : root;  // a bare repository
    std::filesystem::create_directories(shared / "info");
    // Keeps the worktrees out of the untracked files that git lists, without touching a .gitignore
    // that commits would carry.
    add_ignore_line(shared, "info/exclude", std::string(kFolder) + "/");
    return root / kFolder;
  });
}

}  // namespace

GitWorktreeInfo add_worktree(const PanelGit& git, const std::string& branch, bool new_branch) {
  git.check_branch_name(branch);
  const auto found = git.run({"show-ref", "--verify", "--quiet", "refs/heads/" + branch}).status;
  // With --verify --quiet, exit code 1 means that the ref is missing; other codes mean that the
  // question itself failed.
  if (!found.success() && found.code != 1) throw Failure("Failed to validate worktree branch");
  // A new branch must not exist yet, and an existing one must.
  if (found.success() == new_branch) {
    throw Failure(new_branch ? "Worktree branch already exists" : "Worktree branch does not exist");
  }
  if (!git.head()) {
    throw Failure("Cannot create a worktree before the repository has an initial commit");
  }
  const std::string place = folder_for_worktrees(git) / ("wt-" + new_hex_id());
  // "worktree add" runs the post-checkout hook, and -c sets where git looks for it, for this call
  // only.
  std::vector<std::string> arguments = {"-c", "core.hooksPath=" + git.own_hooks(), "worktree",
                                        "add"};
  if (new_branch) arguments.insert(arguments.end(), {"-b", branch, "--", place});
  if (!new_branch) arguments.insert(arguments.end(), {"--", place, branch});
  git.text("Failed to add worktree", std::move(arguments), {.changes = true});
  // Asked in the new worktree, as an existing branch may stand at another commit than the
  // repository's HEAD.
  return {.path = place, .branch = branch, .head = PanelGit(place).resolve_commit("HEAD")};
}

}  // namespace brask
