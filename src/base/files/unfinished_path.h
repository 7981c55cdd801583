// UnfinishedPath: a file or a directory that goes away unless it gets finished.
#pragma once

#include <chrono>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/files/entries_in.h"
#include "base/files/half_written.h"

namespace brask {

// Also when the work is cancelled or fails.
class UnfinishedPath {
 public:
  explicit UnfinishedPath(std::filesystem::path path) : path_(std::move(path)), on_record_(path_) {}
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
  const HalfWritten on_record_;
};

// Removes what processes that were killed have left in a directory: all whose names begin so, but
// for young ones, which somebody may be writing.
inline void remove_leftovers(const std::filesystem::path& directory, std::string_view prefix) {
  const auto yesterday = std::filesystem::file_time_type::clock::now() - std::chrono::days(1);
  std::error_code error;
  for (const std::filesystem::path& path : entries_in(directory)) {
    if (!path.filename().native().starts_with(prefix)) continue;
    if (std::filesystem::last_write_time(path, error) < yesterday && !error) {
      std::filesystem::remove_all(path, error);
    }
  }
}

}  // namespace brask
