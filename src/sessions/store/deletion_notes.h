// DeletionNotes: when sessions were deleted, for all daemons. One that still shows such a session
// may save what it knows of it, and would bring it back.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace brask {

// Ids have been checked. A note that can't be written or read costs nothing but the note.
class DeletionNotes {
 public:
  // In a directory of their own, made when it is missing.
  explicit DeletionNotes(std::filesystem::path directory) : directory_(std::move(directory)) {}

  void add(const std::string& session_id) const;
  // Whether the session was deleted at that time, in Unix milliseconds, or later.
  bool has(const std::string& session_id, std::uint64_t since = 0) const;
  bool has(const std::string& session_id, std::filesystem::file_time_type since) const;
  // Removes those so old that no window still shows their sessions.
  void sweep() const;

 private:
  const std::filesystem::path directory_;
};

}  // namespace brask
