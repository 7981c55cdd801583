// RemoteFiles: the files of another machine, or of a container, through its shell.
#pragma once

#include <string>
#include <vector>

#include "ssh/command_target.h"

namespace brask {

// Everything throws Failure, with what the other side said.
class RemoteFiles {
 public:
  explicit RemoteFiles(CommandTarget target) : target_(std::move(target)) {}

  const CommandTarget& target() const { return target_; }

  std::string read(const std::string& path) const;
  // The file has its old content or the new, whatever happens to the connection. It keeps its mode,
  // and a link stays one.
  void write(const std::string& path, const std::string& content) const;

  bool exists(const std::string& path) const;
  // Nothing when there is no such path. A link is told from what it names only by `is_symlink`.
  std::optional<RemoteFileEntry> look_at(const std::string& path) const;
  // Directories first, then by name.
  std::vector<RemoteFileEntry> list(const std::string& path) const;

  void make_directory(const std::string& path, bool parents) const;
  // What isn't there is removed already.
  void remove(const std::string& path, bool recursive) const;
  // Never into a directory of that name.
  void rename(const std::string& from, const std::string& to) const;

 private:
  std::vector<RemoteFileEntry> entries(const Output& output, const std::string& directory) const;

  const CommandTarget target_;
};

}  // namespace brask
