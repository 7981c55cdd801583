#include "sessions/store/deletion_notes.h"

#include <chrono>
#include <fstream>
#include <system_error>

#include "base/files/entries_in.h"
#include "base/files/private_directory.h"
#include "base/log/attempt.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr auto kKept = std::chrono::days(90);

std::uint64_t milliseconds(fs::file_time_type time) {
  const auto since_1970 = std::chrono::file_clock::to_sys(time).time_since_epoch();
  return std::chrono::duration_cast<std::chrono::milliseconds>(since_1970).count();
}

}  // namespace

// An empty file says it by its time: there is room for that on a full disk as well.
void DeletionNotes::add(const std::string& session_id) const {
  attempt("sessions", "The deletion of " + session_id + " isn't noted", [&] {
    make_private_directory(directory_);
    std::ofstream(directory_ / session_id, std::ios::app);
    // The system's own time of a new file may lie some milliseconds back.
    fs::last_write_time(directory_ / session_id, fs::file_time_type::clock::now());
  });
}

bool DeletionNotes::has(const std::string& session_id, std::uint64_t since) const {
  std::error_code error;
  const auto time = fs::last_write_time(directory_ / session_id, error);
  return !error && since <= milliseconds(time);
}

bool DeletionNotes::has(const std::string& session_id, fs::file_time_type since) const {
  return has(session_id, milliseconds(since));
}

void DeletionNotes::sweep() const {
  const auto oldest = fs::file_time_type::clock::now() - kKept;
  for (const fs::path& note : entries_in(directory_)) {
    std::error_code gone;
    if (fs::last_write_time(note, gone) < oldest && !gone) fs::remove(note, gone);
  }
}

}  // namespace brask
