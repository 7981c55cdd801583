/*
 * Prepares new content under a name of its own and only then gives it the target's name, so that a
 * failure before that leaves the old file alone. replace_file() and create_file() do this through
 * Staged, which differ in whether an existing target is replaced. replace_checked() uses stage()
 * and take_place() for a regular file, and Staged for the rest, with the directory locked from the
 * check on. remove_unfinished_files() finds leftovers by the name that temporary_beside() gives.
 */
#include "base/files/replace_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <string>
#include <utility>

#include "base/async/wait.h"
#include "base/files/file_lock.h"
#include "base/files/fresh_file.h"
#include "base/files/replace_checked.h"
#include "base/files/take_place.h"

namespace brask {

namespace {

using std::filesystem::path;
using Step = ReplaceError::Step;

// Both the making and the clearing of temporary files go by these; a leftover with another start
// or end is never removed.
constexpr std::string_view kStart = ".brask-json-", kEnd = ".tmp";
constexpr auto kLongestWrite = std::chrono::hours(1);

// No two writers may ever share one, in this process or another.
path temporary_beside(const path& target) {
  // The counter tells apart the calls of one process, the number of the process those that run at
  // once, and the time a later process that got the same number.
  static std::atomic<std::uint64_t> counter = 0;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const auto nanoseconds = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();
  return target.parent_path() /
         (std::string(kStart) + std::to_string(::getpid()) + "-" + std::to_string(nanoseconds) +
          "-" + std::to_string(counter++) + std::string(kEnd));
}

// The new content on its way to its target, removed again unless it gets there.
class Staged {
 public:
  Staged(const path& target, std::string_view bytes, std::optional<mode_t> mode,
         bool may_be_lost = false)
      : target_(target) {
    try {
      // Never more open than wanted, not even for the moment before chmod().
      file_.emplace(temporary_beside(target), bytes, mode.value_or(0666), may_be_lost);
    } catch (const std::system_error& error) {
      throw ReplaceError(Step::write, target, error.code().value());
    }
    // The umask takes bits away when a file is made: 0666 under 022 becomes 0644. A mode that was
    // asked for is therefore set once more. If that fails, file_ is already complete and is
    // destroyed with the throw.
    if (mode && ::chmod(file_->path().c_str(), *mode) != 0) {
      throw ReplaceError(Step::write, target, errno);
    }
  }

  // These give the error number, or 0 when the content is in place.
  int replace() { return file_->replace(target_); }
  int place_as_new() { return file_->place_as_new(target_); }

 private:
  // Only a reference: the path must outlive this object.
  const path& target_;
  std::optional<FreshFile> file_;
};

// stat() follows links, so a file that replaces a link gets the permissions of what the link
// named. Bits beyond 0777, such as set-user-ID, are dropped.
std::optional<mode_t> present_mode(const path& target) {
  struct stat status;
  if (::stat(target.c_str(), &status) == 0) return status.st_mode & 0777;
  if (errno == ENOENT) return std::nullopt;
  throw ReplaceError(Step::write, target, errno);
}

void refuse_link(const path& target) {
  struct stat status;
  if (::lstat(target.c_str(), &status) == 0 && S_ISLNK(status.st_mode)) {
    throw ReplaceError(Step::write, target, ELOOP);
  }
}

// Network file systems, scanners and synchronising programs refuse for a moment
// what they allow the next.
bool may_pass(int error) {
  switch (error) {
    case EACCES:
    case EPERM:
    case EEXIST:
    case EAGAIN:
    case ETIMEDOUT:
    case EINTR:
      return true;
    default:
      return false;
  }
}

// Six attempts with pauses of 30, 60, 120, 240 and 480 ms between them, 930 ms together. An error
// that won't pass ends it at once.
void put_in_place(Staged& staged, const path& target) {
  constexpr int kRetries = 5;
  auto pause = std::chrono::milliseconds(30);
  for (int retry = 0;; ++retry, pause *= 2) {
    const int error = staged.replace();
    if (error == 0) return;
    if (retry == kRetries || !may_pass(error)) throw ReplaceError(Step::place, target, error);
    sleep_for(pause);
  }
}

}  // namespace

void replace_file(const path& target, std::string_view bytes, ReplaceOptions options) {
  if (options.refuse_link) refuse_link(target);
  Staged staged(target, bytes, options.mode ? options.mode : present_mode(target),
                options.may_be_lost);
  put_in_place(staged, target);
}

void replace_checked(const path& target, std::string_view bytes, std::optional<mode_t> mode,
                     const std::function<void()>& check) {
  struct stat status;
  // A missing file, a link or anything else irregular is replaced by name, as replace_file() does
  // it.
  if (::lstat(target.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) {
    Staged staged(target, bytes, mode ? mode : present_mode(target));
    const auto alone = lock_directory(target.parent_path());
    check();
    return put_in_place(staged, target);
  }
  // Tells the handler below which half failed. A std::system_error from the lock or from `check`
  // still counts as writing; other exceptions pass through unchanged.
  Step step = Step::write;
  try {
    auto staged = stage(temporary_beside(target), bytes);
    const auto alone = lock_directory(target.parent_path());
    check();
    step = Step::place;
    take_place(std::move(staged), target, bytes);
  } catch (const std::system_error& error) {
    throw ReplaceError(step, target, error.code().value());
  }
}

bool create_file(const path& target, std::string_view bytes, std::optional<mode_t> mode) {
  Staged staged(target, bytes, mode);
  const int error = staged.place_as_new();
  // EEXIST is an answer here and not worth another try, unlike in put_in_place().
  if (error != 0 && error != EEXIST) throw ReplaceError(Step::place, target, error);
  return error == 0;
}

void remove_unfinished_files(const path& directory) {
  using std::filesystem::recursive_directory_iterator;
  const auto latest = std::filesystem::file_time_type::clock::now() - kLongestWrite;
  std::error_code error;
  recursive_directory_iterator entry(
      directory, std::filesystem::directory_options::skip_permission_denied, error);
  // A directory that is missing sets `error` at the start, and nothing is done.
  for (; !error && entry != recursive_directory_iterator(); entry.increment(error)) {
    throw_if_cancelled();
    const std::string name = entry->path().filename();
    if (!name.starts_with(kStart) || !name.ends_with(kEnd)) continue;
    std::error_code gone;
    // When last_write_time() fails it returns the earliest time there is, which would look old
    // enough; so `gone` is asked after it.
    if (entry->is_regular_file(gone) && entry->last_write_time(gone) < latest && !gone) {
      std::filesystem::remove(entry->path(), gone);
    }
  }
}

}  // namespace brask
