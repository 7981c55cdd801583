/*
 * Reaches files below an open directory one name at a time, so that no link on the way is
 * followed. split() checks a path and cuts it into names, descend() opens each directory from the
 * one before, and the Entry keeps the last directory open with the final name. Operations then go
 * through that descriptor and not through a path, so moving a directory meanwhile can't redirect
 * them.
 */
#include "base/files/confined.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <string_view>
#include <system_error>

#include "base/async/cancel.h"
#include "base/text/device_name.h"
#include "base/text/utf8.h"

namespace brask::confined {

namespace {

using std::filesystem::path;

// To be called right after the call that failed, before something else sets errno.
[[noreturn]] void fail() { throw std::system_error(errno, std::generic_category()); }

void check(int result) {
  if (result != 0) fail();
}

// The check for a last dot also catches "." and "..", while "..a" passes.
bool plain(std::string_view name) {
  return !name.empty() && !name.ends_with('.') && !name.ends_with(' ') &&
         name.find_first_of("<>:\"/\\|?*") == name.npos && !has_control_character(name) &&
         !is_device_name(name);
}

using Names = std::vector<std::string>;

// The names of a valid relative path, at least one.
Names split(std::string_view path) {
  if (!is_utf8(path)) throw Forbidden();
  for (Names names;;) {
    const auto end = path.find('/');
    // Empty names come out for "", "/a", "a//b" and "a/", and plain() refuses them.
    names.emplace_back(path.substr(0, end));
    if (!plain(names.back())) throw Forbidden();
    if (end == path.npos) return names;
    path.remove_prefix(end + 1);
  }
}

// O_NOFOLLOW guards the last part of a path alone, so `name` must be a single name. The mode
// matters just for flags that create a file.
Descriptor open_at(int directory, const std::string& name, int flags) {
  Descriptor file(::openat(directory, name.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, 0666));
  if (!file) fail();
  return file;
}

// Reads the names first: what is removed while a directory is read may hide others.
std::vector<Entry::Listed> list_at(int parent, const std::string& name) {
  Descriptor file = open_at(parent, name, O_RDONLY | O_DIRECTORY);
  const std::unique_ptr<DIR, int (*)(DIR*)> directory(::fdopendir(file.get()), ::closedir);
  if (!directory) fail();
  // The DIR owns the descriptor from here on and closes it. Released before the check, it would
  // leak when fdopendir fails.
  file.release();

  std::vector<Entry::Listed> entries;
  // readdir gives null both at the end and on an error. They differ by errno alone, which
  // therefore is cleared before each call.
  for (errno = 0; const dirent* entry = ::readdir(directory.get()); errno = 0) {
    const std::string_view found = entry->d_name;
    if (found == "." || found == "..") continue;
    bool is_directory = entry->d_type == DT_DIR;
    // Some file systems don't tell the type, so it is asked for. If that fails, the entry counts
    // as no directory.
    if (entry->d_type == DT_UNKNOWN) {
      struct stat status;
      is_directory =
          ::fstatat(::dirfd(directory.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0 &&
          S_ISDIR(status.st_mode);
    }
    entries.push_back({std::string(found), is_directory});
  }
  if (errno != 0) fail();
  return entries;
}

void remove_tree(int parent, const std::string& name) {
  // A cancel leaves the tree partly removed.
  throw_if_cancelled();
  const Descriptor directory = open_at(parent, name, O_PATH | O_DIRECTORY);
  // The descriptor is O_PATH and can't be read from, so "." is opened anew through it. That is the
  // same directory even if its name has been given to another.
  for (const auto& entry : list_at(directory.get(), ".")) {
    if (entry.is_directory) {
      remove_tree(directory.get(), entry.name);
    } else {
      // Removes a link itself, not what it names.
      check(::unlinkat(directory.get(), entry.name.c_str(), 0));
    }
  }
  check(::unlinkat(parent, name.c_str(), AT_REMOVEDIR));
}

}  // namespace

void validate_relative(const path& path) { split(path.native()); }
void validate_absolute(const path& path) {
  const std::string_view text = path.native();
  if (!text.starts_with('/')) throw Forbidden();
  if (text != "/") split(text.substr(1));
}

// O_PATH, because the right to pass through a directory is enough.
Directory Directory::child(const std::string& name) const {
  return Directory(open_at(get(), name, O_PATH | O_DIRECTORY));
}

Directory Directory::open(const path& absolute) {
  if (!absolute.is_absolute()) throw Forbidden();
  // Links are followed here, unlike in open_at, since this path is the user's own.
  Descriptor file(::open(absolute.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (!file) fail();
  return Directory(std::move(file));
}

Entry Directory::entry(const path& relative) const { return descend(split(relative.native())); }

// Takes at least one name, as split() gives. The last one isn't opened, so it may be missing.
Entry Directory::descend(std::vector<std::string> names) const {
  std::string last = std::move(names.back());
  names.pop_back();
  Directory parent = *this;
  for (const auto& name : names) parent = parent.child(name);
  return Entry(std::move(parent), std::move(last));
}

void Directory::mkdir_all(const path& relative) const {
  Directory directory = *this;
  for (const auto& name : split(relative.native())) {
    // What exists may also be a file or a link; child() then fails on it.
    if (::mkdirat(directory.get(), name.c_str(), 0777) != 0 && errno != EEXIST) fail();
    directory = directory.child(name);
  }
}

Entry Entry::authorized(const path& root, const path& target) {
  if (!root.is_absolute() || !target.is_absolute()) throw Forbidden();
  // By names alone: "/r/a/b" below "/r" gives "a/b", while "/rx" gives "../rx", which split()
  // refuses.
  const path below = target.lexically_relative(root);
  if (below != ".") return Directory::open(root).entry(below);
  // The root itself becomes an entry of its real parent. With its links resolved, metadata() finds
  // a directory there and not a link. "/" has no name, hence ".".
  const path real = std::filesystem::weakly_canonical(root);
  const std::string name = real.filename();
  return Entry(Directory::open(real.parent_path()), name.empty() ? "." : name);
}

Descriptor Entry::open_regular_file(int flags) const {
  // A pipe would block until somebody opens its other end.
  Descriptor file = open_at(parent_.get(), name_, flags | O_NONBLOCK);
  struct stat status;
  check(::fstat(file.get(), &status));
  // Asked of the open file, so it can't be exchanged between check and use.
  if (!S_ISREG(status.st_mode)) throw Forbidden();
  return file;
}

struct stat Entry::metadata() const {
  struct stat status;
  check(::fstatat(parent_.get(), name_.c_str(), &status, AT_SYMLINK_NOFOLLOW));
  if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) throw Forbidden();
  return status;
}

std::vector<Entry::Listed> Entry::list() const { return list_at(parent_.get(), name_); }

void Entry::mkdir() const { check(::mkdirat(parent_.get(), name_.c_str(), 0777)); }

void Entry::remove(bool recursive) const {
  forbid_root();
  // metadata() also refuses links and pipes here, though remove_tree() removes those it finds
  // inside a tree.
  const bool is_directory = S_ISDIR(metadata().st_mode);
  if (is_directory && recursive) return remove_tree(parent_.get(), name_);
  check(::unlinkat(parent_.get(), name_.c_str(), is_directory ? AT_REMOVEDIR : 0));
}

void Entry::rename(const Entry& to) const {
  forbid_root();
  to.forbid_root();
  // Called for its refusals; the result isn't needed.
  metadata();
  try {
    // The target may be missing, but a link or a pipe there is refused and not replaced.
    to.metadata();
  } catch (const std::system_error& error) {
    if (error.code() != std::errc::no_such_file_or_directory) throw;
  }
  check(::renameat(parent_.get(), name_.c_str(), to.parent_.get(), to.name_.c_str()));
}

void Entry::forbid_root() const {
  // split() lets no "." through, so this name comes from authorized() with the root "/".
  if (name_ == ".") throw Forbidden();
}

}  // namespace brask::confined
