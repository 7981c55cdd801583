// RemoteFiles: the files of another machine, or of a container, through its shell. That takes one
// round for each file, where SFTP takes two and more, and works where there is no SFTP.
#pragma once

#include <string>
#include <vector>

#include "ssh/command_target.h"
#include "workspaces/files/remote_host.h"

namespace brask {

struct WriteRules {
  std::uint64_t size = 0;
  std::optional<std::string> expected_hash = std::nullopt;
  bool make_parents = false;
  // The file, and directories that are made for it, are for their owner alone, whatever was there.
  bool owner_only = false;
};
// Reads a file from its input, and puts it into its place when all of it is there. A file that was
// there keeps its mode and owner, and a link stays one.
std::string write_script(const std::string& path, const WriteRules& rules);

// Everything throws Failure, with what the other side said.
class RemoteFiles : public RemoteHost {
 public:
  explicit RemoteFiles(CommandTarget target) : target_(std::move(target)) {}

  std::string read(const std::string& path) const override;
  void write(const std::string& path, const std::string& content,
             const std::optional<std::string>& expected_hash = std::nullopt) const override;
  void set_mode(const std::string& path, std::uint32_t mode) const override;
  void create(const std::string& path, const std::string& content) const override;
  // The same as write() for what holds secrets: nobody but its owner can read it.
  void write_secret(const std::string& path, const std::string& content,
                    const std::optional<std::string>& expected_hash) const;

  std::vector<std::string> real_paths(const std::vector<std::string>& paths) const override;
  bool exists(const std::string& path) const override;
  std::optional<RemoteFileEntry> look_at(const std::string& path) const override;
  // Directories first, then by name.
  std::vector<RemoteFileEntry> list(const std::string& path) const override;

  void make_directory(const std::string& path, bool parents) const override;
  void remove_file(const std::string& path) const override;
  void remove_directory(const std::string& path, bool recursive) const override;
  // A file or a directory. What isn't there is removed already.
  void remove(const std::string& path, bool recursive) const;
  void rename(const std::string& from, const std::string& to) const override;

 private:
  void put(const std::string& path, const std::string& content, const WriteRules& rules) const;

  const CommandTarget target_;
};

}  // namespace brask
