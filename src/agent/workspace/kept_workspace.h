// KeptWorkspace: a workspace where nothing is overwritten or removed that hasn't been kept before.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "agent/workspace_port.h"

namespace brask {

class KeptWorkspace final : public WorkspacePort {
 public:
  // Hears of each file right before it changes, and what it is to hold; nothing when it is removed.
  // What it throws keeps the file as it is. `read` gives what the file holds now, and is empty for
  // a new one on another machine.
  using Keep =
      std::function<void(const std::string& path, const std::optional<std::string_view>& content,
                         const std::function<std::string()>& read)>;

  // The workspace has to outlive it.
  KeptWorkspace(WorkspacePort& workspace, Keep keep)
      : workspace_(workspace), keep_(std::move(keep)) {}

  void write_file(const std::string& path, std::string_view content) override {
    keep(path, content);
    workspace_.write_file(path, content);
  }
  bool write_file_if_unchanged(const std::string& path, std::string_view expected,
                               std::string_view content) override {
    keep_(path, content, [&] { return std::string(expected); });
    return workspace_.write_file_if_unchanged(path, expected, content);
  }
  bool atomic_write_file_if_unchanged(const std::string& path, std::string_view expected,
                                      std::string_view content) override {
    keep_(path, content, [&] { return std::string(expected); });
    return workspace_.atomic_write_file_if_unchanged(path, expected, content);
  }
  void remove_file(const std::string& path) override {
    keep(path, std::nullopt);
    workspace_.remove_file(path);
  }

  WorkingDirectory root() const override { return workspace_.root(); }
  std::string read_file(const std::string& path) override { return workspace_.read_file(path); }
  WorkspaceStat stat(const std::string& path) override { return workspace_.stat(path); }
  std::vector<WorkspaceDirEntry> read_dir(const std::string& path) override {
    return workspace_.read_dir(path);
  }
  std::vector<std::string> real_paths(const std::vector<std::string>& paths) override {
    return workspace_.real_paths(paths);
  }
  WorkspaceLineRead read_lines(const std::string& path, LineWindow window,
                               std::size_t budget) override {
    return workspace_.read_lines(path, window, budget);
  }
  GlobResult glob(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit, BashPermissionPolicy policy) override {
    return workspace_.glob(pattern, path, limit, policy);
  }
  GrepResult grep(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit) override {
    return workspace_.grep(pattern, path, limit);
  }
  ExecResult exec_command(const ExecRequest& request) override {
    return workspace_.exec_command(request);
  }
  std::optional<std::string> look_around(const std::string& script) override {
    return workspace_.look_around(script);
  }

 private:
  void keep(const std::string& path, const std::optional<std::string_view>& content) {
    if (workspace_.is_remote() && !workspace_.stat(path).exists) return keep_(path, content, {});
    keep_(path, content, [&] { return workspace_.read_file(path); });
  }

  WorkspacePort& workspace_;
  const Keep keep_;
};

}  // namespace brask
