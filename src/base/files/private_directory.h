// make_private_directory: other users of the machine see nothing of what lies in there.
#pragma once

#include <filesystem>

namespace brask {

// Makes it when it's missing. Throws std::system_error.
inline void make_private_directory(const std::filesystem::path& directory) {
  std::filesystem::create_directories(directory);
  std::filesystem::permissions(directory, std::filesystem::perms::owner_all);
}

}  // namespace brask
