// FileCatalog: on which machine the files are that a request names. It goes by the texts
// alone, and never looks at a disk.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "workspaces/files/remote_host.h"

namespace brask {

// This machine, or the one behind an SSH connection.
struct FileHost {
  std::optional<std::string> connection;

  bool operator==(const FileHost&) const = default;
};

struct FileOwner {
  FileHost host;
  std::optional<std::string> root;  // of the workspace that the request is about
};

// A directory that the user has opened as a workspace, on whatever machine.
struct KnownWorkspace {
  std::string id;
  std::string root;
};

class FileCatalog {
 public:
  // A workspace as it is written down. `known_remote` are those that stand among the remote
  // ones, whatever they say themselves.
  void add(std::string id, Json record, bool known_remote);

  // Not all workspaces could be read, for this reason. Whatever none of the others has may be on
  // another machine then, and is refused.
  void lacks_some(std::string why) { fault_ = std::move(why); }

  const std::optional<std::string>& fault() const { return fault_; }

  bool has_workspace(std::string_view id) const;

  // Whether a directory is another working tree of the project with that root.
  using IsTree = std::function<bool(const std::string& root, const std::string& directory)>;
  // Throws Failure when the request contradicts itself or a workspace, or could mean files of
  // several machines. What is meant for another machine must never touch this one.
  FileOwner resolve(const Json& request, const IsTree& is_tree = {}) const;

  // The workspaces around a directory of the machine, the innermost first. Several lists may have
  // one, each under an id of its own.
  std::vector<KnownWorkspace> around(const FileHost& host, std::string_view directory) const;

  // With those directories of other machines that a request may mean, by its paths or its
  // workspace. What lies in `ours` is on this one. Throws Failure when a path could be in several.
  FileCatalog with_opened(const std::vector<OpenedRemoteDirectory>& opened, const Json& request,
                          const std::string& ours) const;

 private:
  struct Registration {
    std::string id;
    Json record;
    bool known_remote;
    std::string root_key;  // empty when it has no root
  };
  FileOwner workspace(const std::string& id) const;
  std::optional<FileHost> host_of(std::string_view path,
                                  const std::optional<FileHost>& wanted) const;
  FileOwner resolve_in_workspace(const std::string& id, const std::optional<std::string>& path,
                                 const Json& request, const IsTree& is_tree) const;
  FileOwner resolve_by_paths(const std::optional<std::string>& workspace,
                             const std::optional<FileHost>& wanted, const Json& request) const;

  std::vector<std::shared_ptr<const Registration>> registrations_;
  std::optional<std::string> fault_;
};

// A path without "." and "..", as far as its text tells.
std::string ownership_key(std::string_view path);

}  // namespace brask
