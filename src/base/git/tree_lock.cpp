#include "base/git/tree_lock.h"

#include <fcntl.h>

#include <chrono>
#include <system_error>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/failure.h"
#include "base/git/linked_tree.h"

namespace brask {

std::optional<FileLock> lock_tree(const std::filesystem::path& inside, FileLockMode mode,
                                  const char* refusal) {
  constexpr auto kPatience = std::chrono::seconds(10);
  std::error_code error;
  const auto place = std::filesystem::weakly_canonical(inside, error);
  const auto git = error ? std::nullopt : git_directories(place);
  if (!git) return std::nullopt;
  // What every working tree has, git never replaces, and nobody else locks.
  const auto locked = git->is_first() ? git->shared / "objects" : git->own / "commondir";
  Descriptor opened(::open(locked.c_str(), O_RDONLY | O_CLOEXEC));
  if (!opened) return std::nullopt;
  try {
    auto lock = within(kPatience, [&] { return FileLock::acquire(std::move(opened), mode); });
    if (lock) return lock;
  } catch (const std::system_error&) {
    return std::nullopt;  // not every file system has such locks
  }
  throw Failure(refusal);
}

}  // namespace brask
