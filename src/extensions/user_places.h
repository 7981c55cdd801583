// UserPlaces: where users keep what they add for all their projects.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <optional>

#include "settings/storage_roots.h"

namespace brask {

struct UserPlaces {
  std::filesystem::path user_root;            // ours
  std::optional<std::filesystem::path> home;  // where other tools have their directories

  explicit UserPlaces(const StorageRoots& roots) : user_root(roots.user_root) {
    if (const char* directory = std::getenv("HOME"); directory && *directory) home = directory;
  }
};

}  // namespace brask
