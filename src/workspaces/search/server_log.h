// ServerLog: what the server of an index has written for people, brought into our own log.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>

namespace brask {

// The server writes to a file, since it outlives us, and the next server begins that file anew.
class ServerLog {
 public:
  explicit ServerLog(std::filesystem::path file) : file_(std::move(file)) {}

  // Logs the whole lines that have come since the last time.
  void relay();

 private:
  std::filesystem::path file_;
  std::string first_line_;  // bears the server's port, and so tells one server from the next
  std::size_t told_ = 0;
};

// "quarrix[overlay][warn] text" is a warning. What bears no level is for those who look for faults.
void relay_daemon_stderr_line(std::string_view line);

}  // namespace brask
