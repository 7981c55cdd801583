#include "base/git/tree_lock.h"

#include <fcntl.h>

#include <chrono>
#include <set>
#include <system_error>
#include <utility>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/failure.h"
#include "base/git/linked_tree.h"

namespace brask {

namespace {

// What every working tree has, git never replaces, and nobody else locks.
std::filesystem::path lock_of_files(const GitDirectories& git) {
  return git.is_first() ? git.shared / "objects" : git.own / "commondir";
}

std::optional<LockedFile> lock(const std::filesystem::path& path, FileLockMode mode,
                               const char* refusal) {
  constexpr auto kPatience = std::chrono::seconds(10);
  Descriptor opened(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  Descriptor same(::fcntl(opened.get(), F_DUPFD_CLOEXEC, 0));
  if (!same) return std::nullopt;
  try {
    auto lock = within(kPatience, [&] { return FileLock::acquire(std::move(opened), mode); });
    if (lock) return LockedFile{std::move(same), *std::move(lock)};
  } catch (const std::system_error&) {
    return std::nullopt;  // not every file system has such locks
  }
  throw Failure(refusal);
}

}  // namespace

std::optional<FileLock> lock_tree(const std::filesystem::path& inside, FileLockMode mode,
                                  const char* refusal) {
  const auto git = git_around(inside);
  auto locked = git ? lock(lock_of_files(*git), mode, refusal) : std::nullopt;
  return locked ? std::optional(std::move(locked->lock)) : std::nullopt;
}

std::vector<FileLock> lock_to_save(const std::vector<std::filesystem::path>& places) {
  std::set<std::filesystem::path> trees;  // one order for all
  for (const auto& place : std::set(places.begin(), places.end())) {
    if (const auto git = git_around(place)) trees.insert(git->top);
  }
  std::vector<FileLock> locks;
  for (const auto& top : trees) {
    auto lock = lock_tree(top, FileLockMode::shared,
                          "Nothing was changed: git still changes the files of this repository in "
                          "another window. Try again when it has ended.");
    if (lock) locks.push_back(*std::move(lock));
  }
  return locks;
}

LockedFiles lock_for_git(const std::filesystem::path& inside, bool replaces_files) {
  std::vector<LockedFile> all;
  const auto add = [&](const std::filesystem::path& path, const char* refusal) {
    if (auto locked = lock(path, FileLockMode::exclusive, refusal)) {
      all.push_back(*std::move(locked));
    }
  };
  if (const auto git = git_around(inside)) {
    add(git->own,
        "Nothing was changed: git still changes this repository. Try again when it has ended.");
    if (replaces_files) {
      add(lock_of_files(*git),
          "Nothing was changed: files of this repository are still being saved in another window");
    }
  }
  return std::make_shared<const std::vector<LockedFile>>(std::move(all));
}

}  // namespace brask
