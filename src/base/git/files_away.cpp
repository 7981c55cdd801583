#include "base/git/files_away.h"

#include <fcntl.h>

#include <chrono>
#include <set>
#include <string>
#include <system_error>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/async/wait.h"
#include "base/files/file_lock.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/crash_remains.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/own_trees.h"
#include "base/git/run_git.h"
#include "base/git/tree_lock.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What git is to check out there: nothing.
constexpr std::string_view kNoFiles = "!/*";

// Whoever asks git for the state of a tree may lock its index for a moment.
constexpr auto kPatience = std::chrono::seconds(3);

void git(const fs::path& top, const std::vector<std::string>& arguments) {
  const auto end = std::chrono::steady_clock::now() + kPatience;
  for (;;) {
    try {
      git_bytes(top, arguments, {.changes = true, .runs = ItsPrograms::filters});
      return;
    } catch (const GitError& failure) {
      const bool is_locked =
          std::string_view(failure.what()).find("index.lock") != std::string::npos;
      if (!is_locked || std::chrono::steady_clock::now() > end) throw;
    }
    sleep_for(std::chrono::milliseconds(100));
  }
}

// Several may want the files at the same moment.
FileLock lock(const GitDirectories& tree) {
  Descriptor folder(::open((tree.own / "info").c_str(), O_RDONLY | O_CLOEXEC));
  return FileLock::acquire(std::move(folder), FileLockMode::exclusive);
}

bool has_no_files(const GitDirectories& tree) {
  return !tree.is_first() &&
         trim(readable_file(tree.own / "info/sparse-checkout").value_or("")) == kNoFiles &&
         git_setting(tree.own / "config.worktree", "core", "sparsecheckout") == "true" &&
         is_own_tree(tree);
}

// Of those that git has.
std::set<fs::path> folders_of_files(const fs::path& top) {
  std::set<fs::path> folders;
  const std::string files = git_bytes(top, {"ls-files", "-z"});
  for (const std::string_view file : split_records(files)) {
    if (const fs::path folder = fs::path(file).parent_path(); !folder.empty()) {
      folders.insert(folder);
    }
  }
  return folders;
}

void check_out_locked(const GitDirectories& tree) {
  if (!has_no_files(tree)) return;
  const CancelShield shield;
  // Git may have been killed while it took them out, and notes last which are gone.
  git(tree.top, {"sparse-checkout", "reapply"});
  git(tree.top, {"sparse-checkout", "disable"});
}

void check_out(const GitDirectories& tree) {
  const FileLock alone = lock(tree);
  check_out_locked(tree);
}

}  // namespace

bool are_files_away(const fs::path& inside) {
  const auto tree = git_directories(inside);
  return tree && has_no_files(*tree);
}

bool put_files_away(const fs::path& top) {
  const auto found = git_directories(top);
  if (!found || found->top != top || !found->is_apart() || !is_own_tree(*found)) return false;
  const auto is_sparse = run_git(top, {"config", "--type=bool", "--get", "core.sparseCheckout"});
  if (trim(is_sparse.text) == "true") return has_no_files(*found);
  // Some filters give git less than the file has.
  const std::string filtered = git_bytes(
      top, {"ls-files", "--", ":/", ":(exclude,attr:!filter)", ":(exclude,attr:filter=lfs)"});
  if (!filtered.empty()) return false;
  // Whoever looks at the files meanwhile would see them deleted.
  const auto still =
      lock_tree(top, FileLockMode::exclusive, "Somebody still saves or looks at files there");
  fs::create_directories(own_place(found->own, "info"));
  const FileLock alone = lock(*found);
  const CancelShield shield;
  const std::set<fs::path> folders = folders_of_files(top);
  // Git itself notes this when all files are gone. Were it killed before, they would look as if the
  // worker had deleted them.
  replace_file(own_place(found->own, "info/sparse-checkout"), std::string(kNoFiles) + "\n");
  try {
    git(top, {"sparse-checkout", "set", "--no-cone", std::string(kNoFiles)});
  } catch (const GitError&) {
    check_out_locked(*found);
    throw;
  }
  for (const fs::path& folder : folders) {
    std::error_code ignored;  // somebody may have put something else there
    fs::create_directories(top / folder, ignored);
  }
  return true;
}

void bring_files_back(const fs::path& inside) {
  const auto tree = git_directories(inside);
  if (!tree || !has_no_files(*tree)) return;
  try {
    check_out(*tree);
  } catch (const GitError&) {
    // Git may have been killed there, and has left its lock.
    remove_crash_remains(inside);
    check_out(*tree);
  }
}

void bring_named_back(const fs::path& inside, std::string_view command_line) {
  const auto around = git_directories(inside);
  if (!around) return;
  for (const fs::path& tree : linked_trees(around->shared)) {
    if (command_line.find(tree.filename().native()) == std::string_view::npos) continue;
    // The command may be there to mend just that.
    attempt("git", "The files of " + tree.string() + " are away", [&] { bring_files_back(tree); });
  }
}

}  // namespace brask
