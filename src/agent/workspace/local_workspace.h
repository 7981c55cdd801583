// LocalWorkspacePort: a directory on this machine as a workspace.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/workspace_port.h"

namespace brask {

// Paths that don't begin with "/" start at the root; they, and others, may lead out of it,
// since it is the permissions of a tool that say what it may touch. Only glob() keeps to
// the workspace by itself. Writing is atomic, see staged_write.h. What is in the SecretPlaces
// is neither shown nor changed, and content comes from regular files only.
class LocalWorkspacePort : public WorkspacePort {
 public:
  // Hears of each file that is about to be written, and throws Failure when its folder must not be
  // made anew.
  using RequireFolder = std::function<void(const std::filesystem::path& file)>;

  // The root needs not exist yet. One that the user removes or renames later isn't made anew: he
  // would never find what an agent puts there.
  explicit LocalWorkspacePort(
      std::filesystem::path root, RequireFolder require_folder = [](const auto&) {});

  const std::filesystem::path& root_path() const { return root_; }
  WorkingDirectory root() const override { return root_; }

  std::string read_file(const std::string& path) override;
  void write_file(const std::string& path, std::string_view content) override;
  bool write_file_if_unchanged(const std::string& path, std::string_view expected,
                               std::string_view content) override;
  bool atomic_write_file_if_unchanged(const std::string& path, std::string_view expected,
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

 private:
  std::filesystem::path resolve(const std::string& path) const;
  // For what goes on to the content.
  std::filesystem::path resolve_content(const std::string& path) const;
  // For what makes directories on the way to the path. Throws Failure.
  void require_root_of(const std::filesystem::path& path) const;

  const std::filesystem::path root_;
  const bool was_there_;
  const RequireFolder require_folder_;
};

}  // namespace brask
