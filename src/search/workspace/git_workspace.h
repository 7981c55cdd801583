// GitWorkspace: the working tree that a path lies in. Only such trees with a commit are indexed.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace brask::search {

struct GitWorkspace {
  std::filesystem::path repo_root;  // its top folder, without symbolic links
  std::string head_commit;
  // What git keeps of this tree, and what it shares with linked ones: the same for most.
  std::filesystem::path git_dir;
  std::filesystem::path git_common_dir;

  // Throws the same Failure for everything that stands in the way.
  static GitWorkspace discover(const std::filesystem::path& path);

  // The same whatever path somebody came by.
  std::string repo_id() const;

  // Where its index lies: at a given place, or at the usual one. Throws Failure when a link leads
  // there that is a part of the repository.
  std::filesystem::path storage_root(const std::optional<std::filesystem::path>& given) const;
};

}  // namespace brask::search
