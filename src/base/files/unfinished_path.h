// UnfinishedPath: a file or a directory that goes away unless it gets finished.
#pragma once

#include <filesystem>
#include <system_error>
#include <utility>

namespace brask {

// Also when the work is cancelled or fails.
class UnfinishedPath {
 public:
  explicit UnfinishedPath(std::filesystem::path path) : path_(std::move(path)) {}
  ~UnfinishedPath() {
    std::error_code ignored;  // what can't be removed stays
    if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
  }
  UnfinishedPath(const UnfinishedPath&) = delete;
  UnfinishedPath& operator=(const UnfinishedPath&) = delete;

  const std::filesystem::path& path() const { return path_; }
  // From now on it stays.
  std::filesystem::path finish() { return std::exchange(path_, {}); }

 private:
  std::filesystem::path path_;
};

}  // namespace brask
