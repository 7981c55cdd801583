#include "base/git/files_back.h"

#include <system_error>
#include <vector>

#include "base/files/read_file.h"
#include "base/files/rename.h"
#include "base/files/wait_for_disks.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/git/tree_lock.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

bool has_no_files(const GitDirectories& tree) {
  return !tree.is_first() &&
         trim(readable_file(tree.own / "info/sparse-checkout").value_or("")) == "!/*" &&
         git_setting(tree.own / "config.worktree", "core", "sparsecheckout") == "true";
}

// Among what git has of the tree, and so on the same disk. One that was left by a crash goes.
struct Scratch {
  explicit Scratch(const fs::path& own) : path(own / "files-back") {
    fs::remove_all(path);
    fs::create_directories(path / "files");
  }
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;
  ~Scratch() {
    std::error_code ignored;
    fs::remove_all(path, ignored);
  }
  const fs::path path;
};

void move_missing(const fs::path& from, const fs::path& to) {
  const std::vector<fs::directory_entry> all(fs::directory_iterator(from), {});
  for (const fs::directory_entry& it : all) {
    const fs::path place = to / it.path().filename();
    const auto is_there = [&] { return fs::exists(fs::symlink_status(place)); };
    // Where git was killed, or the disk was full, it has left files without their text.
    if (fs::is_regular_file(fs::symlink_status(place)) && fs::is_empty(place)) fs::remove(place);
    if (!is_there()) {
      rename_to_new(it.path(), place);
    } else if (fs::is_directory(it.symlink_status()) &&
               fs::is_directory(fs::symlink_status(place))) {
      move_missing(it.path(), place);
    }
  }
}

}  // namespace

void bring_files_back(const fs::path& named) {
  std::error_code error;
  const fs::path top = fs::canonical(named, error);
  const auto tree = error ? std::nullopt : git_directories(top);
  if (!tree || tree->top != top || !has_no_files(*tree)) return;
  const LockedFiles alone = lock_for_git(top, true);
  if (!has_no_files(*tree)) return;  // somebody else was quicker

  const Scratch scratch(fs::canonical(tree->own));
  const fs::path files = scratch.path / "files";
  // An index of its own: in that of the tree all files are marked as those that git leaves out.
  const GitOptions there{.changes = true, .index_file = scratch.path / "index"};
  GitOptions listed = there;
  listed.input = git_bytes(top, {"ls-files", "--stage", "-z"});
  git_bytes(top, {"update-index", "-z", "--index-info"}, listed);
  git_bytes(top, {"--work-tree=" + files.native(), "checkout-index", "--all"}, there);
  wait_for_disks({files});
  move_missing(files, top);
  wait_for_disks({top});

  git_bytes(top, {"sparse-checkout", "disable"}, {.changes = true});
  // Else git would take all for touched. It fails where somebody has changed any.
  run_git(top, {"update-index", "-q", "--refresh"}, {.changes = true});
}

}  // namespace brask
