#include "base/files/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <system_error>

#include "base/async/wait.h"

namespace brask {

namespace {

// Whoever can read a file can lock it, and would keep us waiting for ever. So only those may read
// this one who may write it as well, which is up to the user's mask.
Descriptor open_lock_file(const std::filesystem::path& path) {
  constexpr mode_t kWritableByOthers = 0022;
  Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600 | kWritableByOthers));
  if (!file) {
    throw std::system_error(errno, std::generic_category(), "Can't lock " + path.string());
  }
  struct stat made;
  if (::fstat(file.get(), &made) == 0 && made.st_size == 0) {
    const mode_t readable = (made.st_mode & kWritableByOthers) << 1;
    if (readable & ~made.st_mode) ::fchmod(file.get(), (made.st_mode | readable) & 07777);
  }
  return file;
}

bool try_lock(const Descriptor& file, FileLockMode mode) {
  const int operation = mode == FileLockMode::shared ? LOCK_SH : LOCK_EX;
  while (::flock(file.get(), operation | LOCK_NB) != 0) {
    if (errno == EWOULDBLOCK) return false;
    if (errno != EINTR)
      throw std::system_error(errno, std::generic_category(), "Can't lock a file");
  }
  return true;
}

}  // namespace

FileLock FileLock::acquire(const std::filesystem::path& path, FileLockMode mode) {
  return acquire(open_lock_file(path), mode);
}

std::optional<FileLock> FileLock::try_acquire(const std::filesystem::path& path,
                                              FileLockMode mode) {
  return try_acquire(open_lock_file(path), mode);
}

// A flock() that blocks could not be cancelled, so this asks again and again: often
// at first, since most locks are held for a moment, and seldom for one that isn't.
FileLock FileLock::acquire(Descriptor file, FileLockMode mode) {
  using std::chrono::microseconds;
  const auto start = Clock::now();
  while (!try_lock(file, mode)) {
    const Duration waited = Clock::now() - start;
    sleep_for(std::clamp<Duration>(waited / 16, microseconds(200), microseconds(50'000)));
  }
  return FileLock(std::move(file));
}

std::optional<FileLock> FileLock::try_acquire(Descriptor file, FileLockMode mode) {
  if (!try_lock(file, mode)) return std::nullopt;
  return FileLock(std::move(file));
}

bool FileLock::is_at(const std::filesystem::path& path) const {
  struct stat held, named;
  return ::fstat(file_.get(), &held) == 0 && ::stat(path.c_str(), &named) == 0 &&
         held.st_dev == named.st_dev && held.st_ino == named.st_ino;
}

// Closing alone would not do while a child that was just forked has yet to exec.
FileLock::~FileLock() {
  if (file_) ::flock(file_.get(), LOCK_UN);
}

std::optional<FileLock> lock_directory(const std::filesystem::path& directory) {
  return lock_existing(directory, FileLockMode::exclusive, std::chrono::seconds(3), [] {});
}

std::optional<FileLock> lock_existing(const std::filesystem::path& place, FileLockMode mode,
                                      Duration patience,
                                      const std::function<void()>& when_it_ends) {
  Descriptor opened(::open(place.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!opened) return std::nullopt;
  try {
    auto lock = within(patience, [&] { return FileLock::acquire(std::move(opened), mode); });
    if (lock) return lock;
  } catch (const std::system_error&) {
    return std::nullopt;  // not every file system has such locks
  }
  when_it_ends();
  return std::nullopt;
}

}  // namespace brask
