// What is at a path right now.
#pragma once

#include <filesystem>
#include <string>
#include <system_error>

#include "changes/review/change_recorder.h"

namespace brask {

// These two don't follow a link.
inline bool is_folder(const std::filesystem::path& path) {
  std::error_code error;
  return std::filesystem::symlink_status(path, error).type() ==
         std::filesystem::file_type::directory;
}
inline bool is_there(const std::filesystem::path& path) {
  std::error_code error;
  return std::filesystem::exists(std::filesystem::symlink_status(path, error));
}

// As steps of a review have it.
inline std::string digest_at(const std::filesystem::path& path) {
  return digest_of(state_on_disk(path));
}

}  // namespace brask
