/*
 * Writes the content to a nameless file in the directory of path_, links it to that name once it
 * is whole, and later renames it to its target. If a nameless file can't be opened or linked, the
 * constructor writes under the name from the start. has_name_ says whether path_ is ours to
 * unlink; a successful replace() or place_as_new() clears it.
 */
#include "base/files/fresh_file.h"

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <system_error>
#include <utility>

#include "base/files/rename.h"

namespace brask {

namespace {

void check(int result) {
  if (result != 0) throw std::system_error(errno, std::generic_category());
}

}  // namespace

FreshFile::FreshFile(std::filesystem::path path, std::string_view bytes, mode_t mode,
                     bool may_be_lost)
    : path_(std::move(path)),
      on_record_(path_),
      file_(::open((path_.parent_path() / ".").c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, mode)) {
  try {
    if (!file_) open_named(mode);
    write(bytes, may_be_lost);
    if (!has_name_ && !give_name()) {
      open_named(mode);
      write(bytes, may_be_lost);
    }
  } catch (...) {
    // The destructor doesn't run when the constructor throws.
    if (has_name_) ::unlink(path_.c_str());
    throw;
  }
  has_name_ = true;
}

FreshFile::~FreshFile() {
  if (has_name_) ::unlink(path_.c_str());
}

int FreshFile::replace(const std::filesystem::path& target) {
  file_.close();  // somebody may run it at once
  if (::rename(path_.c_str(), target.c_str()) != 0) return errno;
  has_name_ = false;
  return 0;
}

int FreshFile::place_as_new(const std::filesystem::path& target) {
  file_.close();
  try {
    rename_to_new(path_, target);
  } catch (const std::system_error& error) {
    return error.code().value();
  }
  has_name_ = false;
  return 0;
}

void FreshFile::open_named(mode_t mode) {
  // O_EXCL fails if the name is taken, and has_name_ is still false then, so somebody else's file
  // isn't unlinked.
  file_ = Descriptor(::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (!file_) check(-1);
  has_name_ = true;
}

void FreshFile::write(std::string_view bytes, bool may_be_lost) const {
  write_all(file_.get(), bytes);
  while (!may_be_lost && ::fsync(file_.get()) != 0) check(errno == EINTR ? 0 : -1);
}

// Not where /proc is missing, as in some containers.
bool FreshFile::give_name() const {
  const std::string file = "/proc/self/fd/" + std::to_string(file_.get());
  return ::linkat(AT_FDCWD, file.c_str(), AT_FDCWD, path_.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

}  // namespace brask
