/*
 * Copies a file into a new one, sharing blocks through FICLONE where that works and otherwise
 * moving the bytes in pieces of up to one MiB. Both copying functions go through copy, which opens
 * the two ends and hands the work to write_to_end; that closes the target, and unlinks it when
 * anything throws. They differ in the open flags and in a last step that runs while the target is
 * still open.
 */
#include "base/files/copy_file.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <system_error>
#include <vector>

#include "base/async/descriptor.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::system_error failure(const fs::path& from) {
  return {errno, std::generic_category(), "Can't copy " + from.string()};
}

// The blocks where the disk can share them, else the bytes.
void copy_content(const Descriptor& source, const Descriptor& target, const fs::path& from) {
  if (::ioctl(target.get(), FICLONE, source.get()) == 0) return;
  std::vector<char> buffer(std::size_t{1} << 20);
  for (;;) {
    const ssize_t size = ::read(source.get(), buffer.data(), buffer.size());
    if (size == 0) return;
    if (size < 0) throw failure(from);
    write_all(target.get(), {buffer.data(), static_cast<std::size_t>(size)});
  }
}

// Removes the file unless it is written to its end.
void write_to_end(Descriptor& target, const fs::path& place, const fs::path& from,
                  const std::function<void()>& write) {
  if (!target) throw failure(from);
  try {
    write();
    // Some network drives tell only here that they had no room.
    if (::close(target.release()) != 0 && errno != EINTR) throw failure(from);
  } catch (...) {
    ::unlink(place.c_str());
    throw;
  }
}

void copy(const fs::path& from, const fs::path& copy, int how,
          const std::function<void(const Descriptor& target, const struct stat& old)>& finish) {
  // O_NONBLOCK keeps this from waiting for a writer when the path is a named pipe. The check for a
  // regular file then turns it away before a target is created.
  const Descriptor source(::open(from.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | how));
  struct stat status;
  if (!source || ::fstat(source.get(), &status) != 0) throw failure(from);
  if (!S_ISREG(status.st_mode)) {
    throw std::system_error(std::make_error_code(std::errc::invalid_argument), from.string());
  }
  // With O_EXCL a file that is already there is an error. As write_to_end throws for a bad
  // descriptor before its try block, that file isn't unlinked either.
  Descriptor target(::open(copy.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  write_to_end(target, copy, from, [&] {
    copy_content(source, target, from);
    finish(target, status);
  });
}

}  // namespace

void copy_file_to(const fs::path& from, const fs::path& to) {
  copy(from, to, O_NOFOLLOW, [&](const Descriptor& target, const struct stat&) {
    if (::fsync(target.get()) != 0) throw failure(from);
  });
}

void copy_file_like(const fs::path& from, const fs::path& to) {
  copy(from, to, 0, [](const Descriptor& target, const struct stat& old) {
    // Some drives have neither, and the copy is whole all the same.
    ::fchmod(target.get(), old.st_mode & 07777);
    // The times come after the content, since writing would move the modification time again.
    const struct timespec times[] = {old.st_atim, old.st_mtim};
    ::futimens(target.get(), times);
  });
}

void keep_file_at(const fs::path& from, const fs::path& kept) {
  // The link also fails when there is something at the new place. Then the copy throws too, as its
  // target must be new.
  if (::link(from.c_str(), kept.c_str()) != 0) copy_file_to(from, kept);
}

void write_file_at(const fs::path& place, std::string_view bytes, mode_t mode) {
  Descriptor target(::open(place.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  write_to_end(target, place, place, [&] { write_all(target.get(), bytes); });
}

}  // namespace brask
