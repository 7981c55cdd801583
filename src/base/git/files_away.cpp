#include "base/git/files_away.h"

#include <fcntl.h>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/files/file_lock.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What git is to check out there: nothing.
constexpr std::string_view kNoFiles = "!/*";

void git(const fs::path& top, std::vector<std::string> arguments) {
  git_bytes(top, std::move(arguments), {.changes = true, .runs = ItsPrograms::filters});
}

// Several may want the files at the same moment.
FileLock lock(const GitDirectories& tree) {
  Descriptor folder(::open((tree.own / "info").c_str(), O_RDONLY | O_CLOEXEC));
  return FileLock::acquire(std::move(folder), FileLockMode::exclusive);
}

bool has_no_files(const GitDirectories& tree) {
  return !tree.is_first() &&
         trim(readable_file(tree.own / "info/sparse-checkout").value_or("")) == kNoFiles &&
         git_setting(tree.own / "config.worktree", "core", "sparsecheckout") == "true";
}

}  // namespace

bool are_files_away(const fs::path& inside) {
  const auto tree = git_directories(inside);
  return tree && has_no_files(*tree);
}

bool put_files_away(const fs::path& top) {
  const auto found = git_directories(top);
  if (!found || found->top != top || !found->is_apart()) return false;
  const auto is_sparse = run_git(top, {"config", "--type=bool", "--get", "core.sparseCheckout"});
  if (trim(is_sparse.text) == "true") return has_no_files(*found);
  // Some filters give git less than the file has.
  const std::string filtered = git_bytes(
      top, {"ls-files", "--", ":/", ":(exclude,attr:!filter)", ":(exclude,attr:filter=lfs)"});
  if (!filtered.empty()) return false;
  fs::create_directories(own_place(found->own, "info"));
  const FileLock alone = lock(*found);
  const CancelShield shield;
  git(top, {"sparse-checkout", "set", "--no-cone", std::string(kNoFiles)});
  return true;
}

void bring_files_back(const fs::path& inside) {
  const auto tree = git_directories(inside);
  if (!tree || !has_no_files(*tree)) return;
  const FileLock alone = lock(*tree);
  if (!has_no_files(*tree)) return;
  const CancelShield shield;
  // Git may have been killed while it took them out, and notes last which are gone.
  git(tree->top, {"sparse-checkout", "reapply"});
  git(tree->top, {"sparse-checkout", "disable"});
}

}  // namespace brask
