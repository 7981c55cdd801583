// What git says of a working tree that is opened as a workspace.
#pragma once

#include <filesystem>
#include <optional>

#include "base/json/record.h"

namespace brask {

struct WorktreeFacts {
  std::string path;
  std::optional<std::string> branch;
  std::string main_repo_path;
  bool is_main = false;
  std::optional<std::string> main_workspace_id;  // for who shares its data

  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("branch", it.branch);
    f("mainRepoPath", it.main_repo_path);
    f("isMain", it.is_main);
    f("mainWorkspaceId", it.main_workspace_id);
  }
};

// Nothing for a directory that is no whole working tree, or when git can't tell. `root` has no
// links in it.
std::optional<WorktreeFacts> look_at_worktree(const std::filesystem::path& root);

}  // namespace brask
