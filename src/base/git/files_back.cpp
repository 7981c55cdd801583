#include "base/git/files_back.h"

#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/files/rename.h"
#include "base/files/temporary_directory.h"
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
         git_setting(tree.own / "config.worktree", "core.sparsecheckout") == "true";
}

void move_missing(const fs::path& from, const fs::path& to) {
  for (const fs::path& it : entries_in(from)) {
    const fs::path place = to / it.filename();
    fs::file_type type = fs::symlink_status(place).type();
    // Where git was killed, or the disk was full, it has left files without their text.
    if (type == fs::file_type::regular && fs::is_empty(place) && fs::remove(place))
      type = fs::file_type::not_found;
    if (type == fs::file_type::not_found) {
      rename_to_new(it, place);
    } else if (type == fs::file_type::directory && fs::is_directory(fs::symlink_status(it))) {
      move_missing(it, place);
    }
  }
}

}  // namespace

void bring_files_back(const fs::path& top) {
  const auto tree = git_around(top);
  if (!tree || !has_no_files(*tree)) return;
  const LockedFiles alone = lock_for_git(top, true);
  if (!has_no_files(*tree)) return;             // somebody else was quicker
  const TemporaryDirectory scratch(tree->own);  // on the same disk
  const fs::path files = scratch / "files";
  fs::create_directory(files);
  // All was committed when they went.
  git_bytes(tree->top,
            {"-c", "core.sparseCheckout=false", "--work-tree=" + files.native(), "read-tree", "-m",
             "-u", "HEAD"},
            {.changes = true, .fills_tree = true, .index_file = scratch / "index"});
  move_missing(files, tree->top);
  wait_for_disks({tree->top});
  git_bytes(tree->top, {"sparse-checkout", "disable"}, {.changes = true});
  // Else git would take all for touched. It fails where somebody has changed any.
  run_git(tree->top, {"update-index", "-q", "--refresh"}, {.changes = true});
}

}  // namespace brask
