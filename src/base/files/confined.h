// confined: files below a directory, by paths that came from outside and must not
// lead out of it. The directory itself is the user's: it may have any name and lie behind
// links. Below it no symbolic link is ever followed.
//
// Every refusal is the one error Forbidden, which tells nobody which rule it was.
// What the system refuses is a std::system_error with the system's text alone.
#pragma once

#include <sys/stat.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "base/async/descriptor.h"
#include "base/failure.h"

namespace brask::confined {

struct Forbidden : Failure {
  Forbidden() : Failure("Forbidden resource path") {}
};

// Whether each name on the way is UTF-8, plain, and free of what some system keeps
// for itself: "a/b.txt" passes; "", "/a", "a/", "a/../b", "a:b" and "nul.txt" don't.
void validate_relative(const std::filesystem::path& path);

// The same behind a leading "/". "/" itself passes.
void validate_absolute(const std::filesystem::path& path);

class Entry;

// An open directory. It stays the same one whatever happens to its path. Copies
// share it.
class Directory {
 public:
  // Wherever the path leads.
  static Directory open(const std::filesystem::path& absolute);

  // The directories on the way must exist, the entry itself need not.
  Entry entry(const std::filesystem::path& relative) const;

  // Makes whatever is missing of the path.
  void mkdir_all(const std::filesystem::path& relative) const;

 private:
  friend class Entry;
  explicit Directory(Descriptor file)
      : file_(std::make_shared<const Descriptor>(std::move(file))) {}
  int get() const { return file_->get(); }
  Directory child(const std::string& name) const;
  Entry descend(std::vector<std::string> names) const;

  std::shared_ptr<const Descriptor> file_;
};

// One name in an open directory, whatever is there, if anything.
class Entry {
 public:
  // The entry of `target`, which must be `root` or lie below it. Both have to be absolute.
  static Entry authorized(const std::filesystem::path& root, const std::filesystem::path& target);

  // The directory that holds it.
  const Directory& parent() const { return parent_; }

  // Opens it with flags such as O_RDONLY or O_WRONLY | O_CREAT | O_TRUNC. Anything
  // but a regular file is forbidden, and none of it can block.
  Descriptor open_regular_file(int flags) const;

  // Of a regular file or a directory; all else is forbidden.
  struct stat metadata() const;

  struct Listed {
    std::string name;
    bool is_directory;
  };
  std::vector<Listed> list() const;

  void mkdir() const;

  // Removes a file or a directory, which must be empty unless this is recursive.
  void remove(bool recursive) const;

  // Replaces what has the other name, by the rules of rename().
  void rename(const Entry& to) const;

 private:
  friend class Directory;
  Entry(Directory parent, std::string name) : parent_(std::move(parent)), name_(std::move(name)) {}
  void forbid_root() const;

  Directory parent_;
  std::string name_;  // "." for the root of the file system
};

}  // namespace brask::confined
