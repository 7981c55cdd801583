// What is at a path right now. None of these follows a link.
#pragma once

#include <filesystem>
#include <string>
#include <system_error>

namespace brask {

inline bool is_folder(const std::filesystem::path& path) {
  std::error_code error;
  return std::filesystem::symlink_status(path, error).type() ==
         std::filesystem::file_type::directory;
}

inline bool is_there(const std::filesystem::path& path) {
  std::error_code error;
  return std::filesystem::exists(std::filesystem::symlink_status(path, error));
}

// Whether a link stands in the place of a folder. What is behind it has another path. The workspace
// is given without links.
inline bool is_behind_link(const std::filesystem::path& workspace, const std::string& path) {
  const std::filesystem::path folder = (workspace / path).parent_path();
  std::error_code error;
  return std::filesystem::weakly_canonical(folder, error) != folder;
}

// Whether anything has exactly this path in the workspace.
inline bool is_there_itself(const std::filesystem::path& workspace, const std::string& path) {
  return is_there(workspace / path) && !is_behind_link(workspace, path);
}

}  // namespace brask
