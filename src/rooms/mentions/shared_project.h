// SharedProject: the project that an agent in a room may look at, and nothing else. Whatever it
// asks for beyond that gets the same answer, which tells others nothing about this machine.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/judge.h"
#include "agent/workspace_port.h"
#include "base/files/confined.h"

namespace brask {

// Whether others may see a file of that name: nothing hidden, and nothing that looks like a secret.
bool is_shareable_name(std::string_view name);

class SharedProject final : public WorkspacePort {
 public:
  // An empty path is no project at all. What the user's rules keep from any tool that reads is kept
  // from others whole, and so is what he wants to be asked about: nobody is asked here.
  explicit SharedProject(std::string root, const PermissionRuleLists& rules = {});

  WorkingDirectory root() const override { return root_; }
  std::string read_file(const std::string& path) override;
  void write_file(const std::string& path, std::string_view content) override;
  void remove_file(const std::string& path) override;
  WorkspaceStat stat(const std::string& path) override;
  std::vector<WorkspaceDirEntry> read_dir(const std::string& path) override;
  std::vector<std::string> real_paths(const std::vector<std::string>& paths) override;
  GlobResult glob(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit, BashPermissionPolicy policy) override;
  GrepResult grep(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit) override;
  ExecResult exec_command(const ExecRequest& request) override;

 private:
  std::string meant(const std::string& path) const;
  confined::Entry entry(const std::string& relative) const;
  std::vector<WorkspaceDirEntry> list(const std::string& relative, std::size_t& budget) const;
  // Calls `visit` for each file until it says false. False when there are too many files.
  bool walk(const std::string& start, const std::function<bool(const std::string&)>& visit) const;

  const std::string root_;
  PermissionPort::FileTest keeps_;  // whoever calls it takes a copy
};

}  // namespace brask
