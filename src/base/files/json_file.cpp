/*
 * Turns each step on a JSON file into a plain result or a Failure that tells what went wrong.
 * Reading looks at what lies at the path first, then takes the bytes and checks their encoding;
 * parsing is left to the caller. Writing makes the directory, waits for its turn on that path and
 * then replaces the file. Stamps taken by path and those taken through an open directory are
 * filled in by the same function, so they can be compared with each other.
 */
#include "base/files/json_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <system_error>

#include "base/async/fair_mutex.h"
#include "base/files/json_stamps.h"
#include "base/files/read_file.h"
#include "base/files/rename.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

using std::filesystem::path;

Failure failure(const std::string& what, const path& path, const std::string& why) {
  return Failure("Failed to " + what + " " + path.string() + ": " + why);
}

// Follows links. Only ENOENT counts as no file; a path that leads through a regular file gives
// ENOTDIR and throws.
std::optional<struct stat> status_of(const path& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) == 0) return status;
  if (errno == ENOENT) return std::nullopt;
  // A link in a circle leads to no file. It's the link that lies there.
  if (errno == ELOOP && ::lstat(path.c_str(), &status) == 0) return status;
  throw failure("read JSON metadata", path, std::generic_category().message(errno));
}

void make_parent(const path& target) {
  // True for "" and for "/", neither of which names an entry that could be replaced.
  if (target.relative_path().empty()) {
    throw Failure("Target path has no parent directory: " + target.string());
  }
  // A bare name such as "state.json" lies in the working directory, so there is nothing to make.
  if (!target.has_parent_path()) return;
  std::error_code error;
  std::filesystem::create_directories(target.parent_path(), error);
  if (!error) return;
  throw Failure("Failed to create parent directory: " + error.message() + ": " +
                target.parent_path().string());
}

// The 64-bit factor keeps the product from being computed in a narrower type: 5 s and 7 ns give
// 5000000007.
std::int64_t nanoseconds(const timespec& time) {
  return time.tv_sec * std::int64_t{1'000'000'000} + time.tv_nsec;
}

JsonFileStamp stamp_of(const struct stat& status) {
  return {.device = status.st_dev,
          .inode = status.st_ino,
          .length = static_cast<std::uint64_t>(status.st_size),
          .modified = nanoseconds(status.st_mtim),
          .changed = nanoseconds(status.st_ctim)};
}

}  // namespace

MalformedJsonFile::MalformedJsonFile(const path& path, const JsonError& error)
    : Failure(failure("deserialize JSON file", path, error.what())) {}

void JsonReadTimes::log(const path& path, std::string_view type, std::size_t size) const {
  using std::chrono::milliseconds;
  // Parsing has no end time of its own: it counts as ended when this is called, so call it right
  // after.
  const Deadline parsed = Clock::now();
  constexpr std::size_t kLarge = 1024 * 1024;
  // Either limit is enough: 2 MiB read in 5 ms is logged, 1 KiB in 79 ms is not.
  if (parsed - start < milliseconds(80) && size < kLarge) return;
  const auto took = [](Duration time) { return std::to_string(time / milliseconds(1)); };
  log_debug("files", [&] {
    return "Read JSON file: path=" + path.string() + " type=" + std::string(type) +
           " size_bytes=" + std::to_string(size) + " metadata_duration_ms=" + took(found - start) +
           " read_duration_ms=" + took(read - found) + " parse_duration_ms=" + took(parsed - read) +
           " total_duration_ms=" + took(parsed - start);
  });
}

std::optional<std::string> read_json_text(const path& path) {
  try {
    // Looked at before opening, since opening a pipe to read could wait for a writer. A missing
    // file passes on to read_file.
    if (const auto status = status_of(path); status && !S_ISREG(status->st_mode)) {
      const std::string why = S_ISDIR(status->st_mode) ? "Is a directory" : "it is no file";
      throw MalformedJsonFile(failure("read JSON file", path, why));
    }
    auto text = read_file(path);
    if (text && !is_utf8(*text)) {
      throw MalformedJsonFile(failure("read JSON file", path, "it is not valid UTF-8"));
    }
    return text;
  } catch (const std::system_error& error) {
    status_of(path);  // has words of its own for a file that can't even be looked at
    // Reached when the file can be looked at but not read, for example without permission.
    throw failure("read JSON file", path, error.code().message());
  }
}

void write_json_text(const path& path, std::string_view text, ReplaceOptions options) {
  // Never destroyed, so that a thread still writing while the process exits finds it intact.
  static auto& writers = *new KeyedMutex<std::filesystem::path>();
  make_parent(path);
  // "a/./b.json" and "a/b.json" share one turn. Links aren't resolved, so two names for one file
  // by way of a link don't.
  const auto turn = writers.lock(path.lexically_normal());
  try {
    replace_file(path, text, options);
  } catch (const ReplaceError& error) {
    throw Failure((error.step == ReplaceError::Step::write ? "Failed to write temp JSON file: "
                                                           : "Failed to replace JSON file: ") +
                  error.code().message());
  }
}

std::optional<JsonFileStamp> json_file_stamp(const path& path) {
  const auto status = status_of(path);
  return status ? std::optional(stamp_of(*status)) : std::nullopt;
}

JsonStamps::JsonStamps(const path& directory)
    : path_(directory), directory_(::open(directory.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {}

std::optional<JsonFileStamp> JsonStamps::of(const std::string& file) const {
  struct stat status;
  if (::fstatat(directory_.get(), file.c_str(), &status, 0) == 0) return stamp_of(status);
  // Without an open directory a relative name fails with EBADF, which is why the descriptor is
  // asked too. Unlike in status_of, ENOTDIR means no file here.
  if (errno == ENOENT || errno == ENOTDIR || !directory_) return std::nullopt;
  throw failure("read JSON metadata", path_ / file, std::generic_category().message(errno));
}

void set_aside(const path& path, const std::string& why) {
  const std::string name = path.native() + ".unreadable-" + utc_now("%Y%m%d_%H%M%S");
  std::filesystem::path aside = name;
  // A name that is taken gets "-1", then "-2" and so on, so files set aside within the same second
  // don't replace each other.
  for (int others = 1;; ++others) {
    try {
      rename_to_new(path, aside);
      break;
    } catch (const std::system_error& error) {
      // Another name helps only against a taken one; any other error would come back forever.
      if (error.code() != std::errc::file_exists) {
        throw failure("set aside", path, error.code().message());
      }
      aside = name + "-" + std::to_string(others);
    }
  }
  log_warning("files", why + "; it is kept as " + aside.string());
}

// The lock is on a file of its own, so the JSON file can be replaced while it is held. The
// directory is made first because the lock file lies in it, perhaps before any JSON does.
FileLock lock_json_file(const path& path) {
  make_parent(path);
  std::filesystem::path lock = path;
  lock += ".lock";
  try {
    return FileLock::acquire(lock);
  } catch (const std::system_error& error) {
    throw failure("lock JSON file", lock, error.code().message());
  }
}

}  // namespace brask
