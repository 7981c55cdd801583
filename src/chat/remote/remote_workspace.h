// RemoteWorkspacePort: a directory of another machine, or of a container, as a workspace.
#pragma once

#include "agent/workspace/local_workspace.h"
#include "ssh/ssh_connections.h"

namespace brask {

// Nothing of it touches this machine, but for the files with whole outputs of tools, which are kept
// here and can be read by the paths that the model was told. Each operation connects again when the
// connection was lost; one that loses it fails.
//
// Paths are POSIX texts; those that don't begin with "/" start at the root.
class RemoteWorkspacePort : public WorkspacePort {
 public:
  // Throws Failure unless the machine can be reached. The connections have to outlive it.
  // What tools put out lies in the session's directory, and in those of its helpers.
  RemoteWorkspacePort(const SshConnections& connections, std::string connection,
                      std::string_view root, std::filesystem::path session = {});

  WorkingDirectory root() const override { return {root_, true}; }

  std::string read_file(const std::string& path) override;
  void write_file(const std::string& path, std::string_view content) override;
  bool write_file_if_unchanged(const std::string& path, std::string_view expected,
                               std::string_view content) override;
  void remove_file(const std::string& path) override;
  WorkspaceStat stat(const std::string& path) override;
  std::vector<WorkspaceDirEntry> read_dir(const std::string& path) override;
  std::vector<std::string> real_paths(const std::vector<std::string>& paths) override;
  WorkspaceLineRead read_lines(const std::string& path, LineWindow window,
                               std::size_t budget) override;
  GlobResult glob(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit, BashPermissionPolicy policy) override;
  GrepResult grep(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit) override;
  ExecResult exec_command(const ExecRequest& request) override;
  std::optional<std::string> look_around(const std::string& script) override;

 private:
  CommandTarget target() const;
  std::string resolve(std::string_view path) const;
  // Where to read an output that was kept; nothing for all other paths.
  std::optional<LocalWorkspacePort> kept_here(std::string_view path) const;

  const SshConnections& connections_;
  const std::string connection_;
  const std::string root_;
  const std::filesystem::path session_;
};

}  // namespace brask
