#include "workspaces/transfers/staged_file.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <tuple>
#include <utility>

#include "base/async/descriptor.h"
#include "base/files/rename.h"

namespace brask {

namespace {

void check(int result, const std::filesystem::path& path) {
  if (result != 0) throw std::system_error(errno, std::generic_category(), path);
}

// Whether the open file is still the one at its path.
bool is_at(const std::filesystem::path& path, int file) {
  struct stat opened, named;
  return ::fstat(file, &opened) == 0 && ::lstat(path.c_str(), &named) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

}  // namespace

StagedFile::StagedFile(std::filesystem::path staging, std::filesystem::path destination,
                       mode_t mode)
    : staging_(std::move(staging)), on_record_(staging_), destination_(std::move(destination)) {
  while (!lock_) {
    Descriptor file(::open(staging_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, mode));
    if (!file) throw std::system_error(errno, std::generic_category(), staging_);
    file_ = file.get();
    lock_ = FileLock::try_acquire(std::move(file), FileLockMode::exclusive);
    if (!lock_) throw std::system_error(EEXIST, std::generic_category(), staging_);
    if (!is_at(staging_, file_)) lock_.reset();  // it was published or removed just now
  }
  check(::ftruncate(file_, 0), staging_);
}

StagedFile::~StagedFile() {
  if (!is_published_ && is_at(staging_, file_)) ::unlink(staging_.c_str());
}

void StagedFile::append(std::string_view bytes) {
  is_flushed_ = false;
  std::uint64_t end = size_;
  while (!bytes.empty()) {
    // At its place: what a write that failed has left is written over.
    const ssize_t count = ::pwrite(file_, bytes.data(), bytes.size(), static_cast<off_t>(end));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) throw std::system_error(errno, std::generic_category(), staging_);
    bytes.remove_prefix(static_cast<std::size_t>(count));
    end += static_cast<std::uint64_t>(count);
  }
  size_ = end;
}

void StagedFile::flush() {
  if (is_flushed_) return;
  check(::ftruncate(file_, static_cast<off_t>(size_)), staging_);
  check(::fsync(file_), staging_);
  is_flushed_ = true;
}

void StagedFile::publish(bool as_new) {
  flush();
  struct stat before;
  if (::stat(destination_.c_str(), &before) == 0) {
    // A user may give his files to any group that he is in, but to no other user.
    if (::fchown(file_, before.st_uid, before.st_gid) != 0) {
      std::ignore = ::fchown(file_, -1, before.st_gid);
    }
    check(::fchmod(file_, before.st_mode & 0777), staging_);
  }
  if (as_new) {
    rename_to_new(staging_, destination_);
  } else {
    check(::rename(staging_.c_str(), destination_.c_str()), destination_);
  }
  is_published_ = true;
}

}  // namespace brask
