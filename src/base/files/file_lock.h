// FileLock: excludes other processes, and other tasks of this one, by a lock on
// a whole file.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "base/async/deadline.h"
#include "base/async/descriptor.h"

namespace brask {

// Any number may hold a shared lock, or one an exclusive one.
enum class FileLockMode { shared, exclusive };

// Held until it is dropped, or the process ends in whatever way; what the process
// started never keeps it. Every lock has an open file of its own, so two of one
// process exclude each other just as well. The file is made when it is missing,
// and stays, empty, when the lock ends: deleting it would let two in at once.
//
// For several holders who share one lock, put it into a std::shared_ptr.
class FileLock {
 public:
  // Waits as long as others hold the lock. Not first come, first served.
  [[nodiscard]] static FileLock acquire(const std::filesystem::path& path,
                                        FileLockMode mode = FileLockMode::exclusive);

  // Never waits: nothing when another holder is in the way.
  [[nodiscard]] static std::optional<FileLock> try_acquire(
      const std::filesystem::path& path, FileLockMode mode = FileLockMode::exclusive);

  // The same on a file that the caller opened, in a way or with words of its own.
  // It must be a fresh open, closed on exec.
  [[nodiscard]] static FileLock acquire(Descriptor file, FileLockMode mode);
  [[nodiscard]] static std::optional<FileLock> try_acquire(Descriptor file, FileLockMode mode);

  // Whether the locked file still has that name. If not, somebody has deleted it, and another
  // holder may have made and locked a new one.
  bool is_at(const std::filesystem::path& path) const;

  // For a child that is to hold it as well: the locked file as it is open here.
  int file() const { return file_.get(); }
  // Leaves it to those children, if there are any.
  void leave() { file_.close(); }

  FileLock(FileLock&&) = default;
  FileLock& operator=(FileLock&&) = default;
  ~FileLock();

 private:
  explicit FileLock(Descriptor file) : file_(std::move(file)) {}
  Descriptor file_;
};

// For who compares a file with what somebody has read, and then replaces or removes it: keeps all
// others who do so, here and in other processes, out of its directory meanwhile. Leaves nothing
// there. Nothing when the directory can't be locked, or has been for 3 seconds: by then it is by a
// program that isn't ours, and may be for hours.
[[nodiscard]] std::optional<FileLock> lock_directory(const std::filesystem::path& directory);
// The same of anything that is there, in another mode and with another patience. Whoever mustn't go
// on when it ends throws in `when_it_ends`.
[[nodiscard]] std::optional<FileLock> lock_existing(const std::filesystem::path& place,
                                                    FileLockMode mode, Duration patience,
                                                    const std::function<void()>& when_it_ends);

}  // namespace brask
