/*
 * Keeps two separate locks for each working tree. One is on git's own directory for it and keeps
 * git commands apart; the other stands for its files, shared by all who save and exclusive for a
 * git that replaces them. Thus a command that leaves the files alone never holds up a save.
 */
#include "base/git/tree_lock.h"

#include <chrono>
#include <set>
#include <utility>

#include "base/failure.h"
#include "base/git/linked_tree.h"

namespace brask {

namespace {

// What every working tree has, git never replaces, and nobody else locks.
std::filesystem::path lock_of_files(const GitDirectories& git) {
  // A linked tree can't use "objects", which it shares with the others: a checkout in one would
  // then block saving in all. Its "commondir" belongs to it alone.
  return git.is_first() ? git.shared / "objects" : git.own / "commondir";
}

std::optional<FileLock> lock(const std::filesystem::path& path, FileLockMode mode,
                             const char* refusal) {
  return lock_existing(path, mode, std::chrono::seconds(10), [&] { throw Failure(refusal); });
}

}  // namespace

std::optional<FileLock> lock_tree(const std::filesystem::path& inside, FileLockMode mode,
                                  const char* refusal) {
  const auto git = git_around(inside);
  return git ? lock(lock_of_files(*git), mode, refusal) : std::nullopt;
}

// Places in one tree need one lock: with /a/x and /a/y in the tree /a, only /a is locked. Places
// outside any repository add nothing. When a later tree is refused, the exception destroys the
// locks taken so far.
std::vector<FileLock> lock_to_save(const std::vector<std::filesystem::path>& places) {
  std::set<std::filesystem::path> trees;  // one order for all
  for (const auto& place : std::set(places.begin(), places.end())) {
    if (const auto git = git_around(place)) trees.insert(git->top);
  }
  std::vector<FileLock> locks;
  for (const auto& top : trees) {
    auto lock = lock_tree(top, FileLockMode::shared,
                          "Nothing was changed: git still changes the files of this repository, or "
                          "one of its hooks still runs. Try again when that has ended.");
    if (lock) locks.push_back(*std::move(lock));
  }
  return locks;
}

// The result is never a null pointer; without a repository it holds an empty list. The locks last
// as long as somebody keeps a copy of it.
LockedFiles lock_for_git(const std::filesystem::path& inside, bool replaces_files) {
  const auto all = std::make_shared<std::vector<FileLock>>();
  const auto add = [&](const std::filesystem::path& path, const char* refusal) {
    if (auto locked = lock(path, FileLockMode::exclusive, refusal)) {
      all->push_back(*std::move(locked));
    }
  };
  if (const auto git = git_around(inside)) {
    // This one comes first, so a second git command is turned away here before it asks for the
    // files. Who saves never takes it, so the two can't wait for each other in a circle. Each lock
    // has its own limit of 10 seconds, 20 for both.
    add(git->own,
        "Nothing was changed: git still changes this repository. Try again when it has ended.");
    if (replaces_files) {
      add(lock_of_files(*git),
          "Nothing was changed: files of this repository are still being saved in another window");
    }
  }
  return all;
}

}  // namespace brask
