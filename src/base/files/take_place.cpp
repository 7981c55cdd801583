/*
 * Gives an existing file new content, if possible by letting a staged copy replace it once that
 * has the file's owner, mode and attributes. Callers run stage() first and hand its result, which
 * may be null, to take_place(). Without a copy, or when it can't get the attributes or the system
 * refuses the swap, the bytes are written into the file itself, and the old ones are put back if
 * that fails.
 */
#include "base/files/take_place.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <initializer_list>
#include <string>
#include <system_error>

#include "base/failure.h"
#include "base/files/read_file.h"
#include "base/text/lines.h"

namespace brask {

namespace {

using std::filesystem::path;

std::system_error error_of(int number) { return {number, std::generic_category()}; }

bool is_one_of(int error, std::initializer_list<int> some) {
  return std::ranges::find(some, error) != some.end();
}

// Gives the error number, or 0.
int put(const Descriptor& file, std::string_view bytes) {
  const auto size = static_cast<off_t>(bytes.size());
  // pwrite may take fewer bytes than asked: after 4 of 10 it goes on at offset 4. An interrupted
  // call counts as 0 bytes and is repeated.
  for (off_t at = 0; at < size;) {
    const ssize_t count = ::pwrite(file.get(), bytes.data() + at, bytes.size() - at, at);
    if (count < 0 && errno != EINTR) return errno;
    at += std::max<ssize_t>(count, 0);
  }
  // Cuts off what a longer old text leaves behind. This comes last, so a write that fails halfway
  // hasn't given up the room that the old text needs.
  return ::ftruncate(file.get(), size) == 0 && ::fsync(file.get()) == 0 ? 0 : errno;
}

void write_into(const path& name, std::string_view bytes) {
  // Without O_TRUNC, since the old content is read only after this. O_NOFOLLOW refuses a symbolic
  // link as the last part of the path.
  const Descriptor file(::open(name.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!file) throw error_of(errno);
  const std::string old = read_file(name, kAnySize).value_or("");
  const int error = put(file, bytes);
  if (error == 0) return;
  // The old text has its room on the disk still.
  if (put(file, old) != 0) {
    throw Failure("'" + name.string() + "' was damaged while it was written");
  }
  throw error_of(error);
}

}  // namespace

bool copy_attributes(const path& from, const path& to) {
  struct stat old, fresh;
  const Descriptor file(::open(to.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!file || ::fstat(file.get(), &fresh) != 0 || ::lstat(from.c_str(), &old) != 0) return false;
  const bool same_owner = old.st_uid == fresh.st_uid && old.st_gid == fresh.st_gid;
  // The owner first: a change of it takes special bits of the mode away.
  if (!same_owner && ::fchown(file.get(), old.st_uid, old.st_gid) != 0) return false;
  // The mask keeps the permissions with setuid, setgid and sticky, and drops the file type.
  if (::fchmod(file.get(), old.st_mode & 07777) != 0) return false;

  // Most files have none, and many may be replaced at once.
  if (::llistxattr(from.c_str(), nullptr, 0) == 0) return true;
  constexpr std::size_t kMost = 64 * 1024;  // of all names, and of each value
  std::string names(kMost, '\0'), value(kMost, '\0');
  const ssize_t length = ::llistxattr(from.c_str(), names.data(), names.size());
  // A file system without extended attributes has none to copy. Names that exceed kMost together
  // give ERANGE, and so false.
  if (length < 0) return errno == ENOTSUP;
  std::string_view rest(names.data(), static_cast<std::size_t>(length));
  while (!rest.empty()) {
    const std::string name(take_until('\0', rest));
    // All others are the system's own, which gives them to new files as it should.
    if (!name.starts_with("user.") && name != "system.posix_acl_access") continue;
    const ssize_t size = ::lgetxattr(from.c_str(), name.c_str(), value.data(), value.size());
    if (size < 0 || ::fsetxattr(file.get(), name.c_str(), value.data(),
                                static_cast<std::size_t>(size), 0) != 0) {
      return false;
    }
  }
  return true;
}

std::unique_ptr<FreshFile> stage(const path& staged, std::string_view bytes) {
  try {
    // Nobody else can read the copy until copy_attributes() gives it the mode of the file.
    return std::make_unique<FreshFile>(staged, bytes, 0600);
  } catch (const std::system_error& error) {
    // With these, take_place() can still write into the file itself. Others, such as a full disk,
    // go to the caller.
    if (!is_one_of(error.code().value(), {EACCES, EPERM, EROFS})) throw;
    return nullptr;
  }
}

void take_place(std::unique_ptr<FreshFile> staged, const path& file, std::string_view bytes) {
  // The attributes come before the swap, so that the new content never stands under the file's
  // name with another owner or mode.
  if (staged && copy_attributes(file, staged->path())) {
    const int error = staged->replace(file);
    if (error == 0) return;
    // A mount point, for example, can't be renamed over and gives EBUSY.
    if (!is_one_of(error, {EACCES, EPERM, EBUSY})) throw error_of(error);
  }
  write_into(file, bytes);
}

}  // namespace brask
