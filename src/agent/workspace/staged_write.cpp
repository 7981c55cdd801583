#include "agent/workspace/staged_write.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <system_error>
#include <utility>

#include "agent/workspace_port.h"
#include "base/async/descriptor.h"
#include "base/crypto/random.h"
#include "base/files/file_lock.h"
#include "base/files/fresh_file.h"
#include "base/files/take_place.h"

namespace brask::staged_write {

namespace {

using std::filesystem::path;

void check(int result) {
  if (result != 0) throw std::system_error(errno, std::generic_category());
}

struct stat status_of(const Descriptor& file) {
  struct stat status;
  check(::fstat(file.get(), &status));
  return status;
}

void require_regular(const struct stat& status) {
  if (S_ISREG(status.st_mode)) return;
  throw WorkspaceError(WorkspaceError::Kind::io, "not a regular file", EINVAL);
}

// Where a path leads to at the end of its links.
struct Destination {
  path file;
  std::optional<mode_t> mode;  // of the file that is there, if any
};

path directory_of(const path& file) {
  return file.has_parent_path() ? file.parent_path() : path(".");
}

path resolve(const path& target, bool is_link) {
  std::error_code error;
  path resolved = std::filesystem::canonical(target, error);
  if (!error) return resolved;
  if (!is_link) throw std::system_error(error);
  throw WorkspaceError(WorkspaceError::Kind::io,
                       "cannot resolve symlink " + target.string() + ": " + error.message(),
                       error.value());
}

Destination destination(const path& target) {
  struct stat status;
  if (::lstat(target.c_str(), &status) != 0) {
    if (errno != ENOENT || !target.has_filename()) check(-1);
    return {std::filesystem::canonical(directory_of(target)) / target.filename(), {}};
  }
  const path file = resolve(target, S_ISLNK(status.st_mode));
  check(::stat(file.c_str(), &status));
  require_regular(status);
  // Opening it tells whether this program may write it at all.
  const Descriptor opened(::open(file.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!opened) check(-1);
  status = status_of(opened);
  require_regular(status);
  return {file, status.st_mode & 07777};
}

bool bytes_match(const path& file, std::string_view expected) {
  const Descriptor opened(::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!opened) check(-1);
  for (std::array<char, 8192> buffer;;) {
    const std::string_view chunk(buffer.data(), read_some(opened.get(), buffer));
    if (chunk.empty()) return expected.empty();
    if (!expected.starts_with(chunk)) return false;
    expected.remove_prefix(chunk.size());
  }
}

}  // namespace

bool replace(const path& target, std::string_view content,
             std::optional<std::string_view> expected) {
  if (!expected) std::filesystem::create_directories(directory_of(target));
  const Destination before = destination(target);
  if (expected && !before.mode) return false;

  const path name = before.file.parent_path() / (".brask-write-" + new_hex_id() + ".tmp");
  auto staged =
      before.mode ? stage(name, content) : std::make_unique<FreshFile>(name, content, 0666);

  // Writing took its time, and others may have changed the file or the way to it.
  const auto alone = lock_directory(before.file.parent_path());
  const Destination now = destination(target);
  if (now.file != before.file) {
    if (expected) return false;
    throw WorkspaceError(WorkspaceError::Kind::io,
                         "write conflict: target path changed before commit");
  }
  if (expected && (!now.mode || !bytes_match(now.file, *expected))) return false;
  if (now.mode) {
    take_place(std::move(staged), now.file, content);
    return true;
  }
  if (!staged) throw std::system_error(EACCES, std::generic_category());
  if (before.mode) check(::chmod(staged->path().c_str(), *before.mode));
  if (const int error = staged->replace(now.file)) {
    throw std::system_error(error, std::generic_category());
  }
  return true;
}

void remove(const path& target) {
  const auto alone = lock_directory(directory_of(target));
  check(::unlink(target.c_str()));
}

}  // namespace brask::staged_write
