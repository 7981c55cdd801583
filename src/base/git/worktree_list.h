// The working trees of a repository, as git knows them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct GitWorktreeInfo {
  std::string path;
  std::optional<std::string> branch;  // without "refs/heads/"
  std::string head;                   // a commit; empty in a bare repository
  bool is_main = false;
  bool is_locked = false;
  bool is_prunable = false;  // git would forget it, mostly since its directory is gone

  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("branch", it.branch, null_when_absent);
    f("head", it.head);
    f("isMain", it.is_main);
    f("isLocked", it.is_locked);
    f("isPrunable", it.is_prunable);
  }
};

// Reads what this has printed in a directory. The main one comes first. Of a submodule git names
// the repository where the path of its first working tree belongs; that is put right.
inline const std::vector<std::string> kListWorktrees = {"worktree", "list", "--porcelain", "-z"};
std::vector<GitWorktreeInfo> read_worktree_list(const std::filesystem::path& directory,
                                                std::string_view output);

}  // namespace brask
