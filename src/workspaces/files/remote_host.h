// RemoteHost: the files of another machine, for the commands that the application has for files.
// `ssh` stands behind it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// A link counts as what it names, if there is such a thing.
struct RemoteFileEntry {
  std::string name;
  std::string path;
  bool is_dir = false;
  bool is_file = false;
  bool is_symlink = false;
  std::optional<std::uint64_t> size;
  std::optional<std::uint64_t> modified;   // in seconds since 1970
  std::optional<std::uint32_t> mode = {};  // its permissions; the application isn't told of them

  static void fields(auto& f, auto& it) {
    f("name", it.name);
    f("path", it.path);
    f("isDir", it.is_dir);
    f("isFile", it.is_file);
    f("isSymlink", it.is_symlink);
    f("size", it.size);
    f("modified", it.modified);
  }
};

// Everything throws Failure, with what the other side said.
class RemoteHost {
 public:
  virtual ~RemoteHost() = default;

  virtual std::string read(const std::string& path) const = 0;
  // The file has its old content or the new, whatever happens to the connection. Makes missing
  // directories. With a hash it keeps the rules of write_file_checked().
  virtual void write(const std::string& path, const std::string& content,
                     const std::optional<std::string>& expected_hash) const = 0;
  virtual void set_mode(const std::string& path, std::uint32_t mode) const = 0;
  // Fails when there is such a file.
  virtual void create(const std::string& path, const std::string& content) const = 0;

  // Where absolute paths lead at the end of all links, in their order. Nothing needs to be there.
  virtual std::vector<std::string> real_paths(const std::vector<std::string>& paths) const = 0;
  virtual bool exists(const std::string& path) const = 0;
  // Nothing when there is no such path.
  virtual std::optional<RemoteFileEntry> look_at(const std::string& path) const = 0;
  // In any order.
  virtual std::vector<RemoteFileEntry> list(const std::string& path) const = 0;

  virtual void make_directory(const std::string& path, bool parents) const = 0;
  virtual void remove_file(const std::string& path) const = 0;
  // A link is removed itself, never what it names.
  virtual void remove_directory(const std::string& path, bool recursive) const = 0;
  // Never into a directory of that name. Replaces a file.
  virtual void rename(const std::string& from, const std::string& to) const = 0;
};

// A directory of another machine that the user has opened as a workspace.
struct OpenedRemoteDirectory {
  std::optional<std::string> workspace_id;
  std::string connection;
  std::string path;
  bool is_active = false;     // shown at the moment
  bool is_connected = false;  // now; it's on that machine all the same
};

// The other machines, by their connections. For any number of tasks.
class RemoteHosts {
 public:
  virtual ~RemoteHosts() = default;

  // Throws Failure unless it is connected.
  virtual std::unique_ptr<const RemoteHost> find(const std::string& connection) const = 0;
  virtual std::vector<OpenedRemoteDirectory> opened() const = 0;
  // Where "~" and "~/…" lead there. All else stays. Throws Failure like find().
  virtual std::string in_home(const std::string& connection, const std::string& path) const = 0;
  // That connection, and the others that are known to lead to the same machine.
  virtual std::vector<std::string> ways_to_machine_of(const std::string& connection) const = 0;
};

}  // namespace brask
