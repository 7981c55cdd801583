// DaemonStateFile: where the server of a storage root can be found.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "base/json/record.h"

namespace brask::search {

struct DaemonStateFile {
  std::uint32_t version = 1;
  std::string addr;  // "127.0.0.1:40123"
  std::uint32_t pid = 0;
  std::uint64_t updated_unix_secs = 0;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("addr", it.addr, required);
    f("pid", it.pid, required);
    f("updated_unix_secs", it.updated_unix_secs, required);
  }
};

// Throws std::system_error when there is none, and Failure, "protocol error: invalid daemon
// state file: {}".
DaemonStateFile read_state_file(const std::filesystem::path& path);

// Says where this process serves, from its creation to its end.
class OwnStateFile {
 public:
  // Makes the directory if need be. Throws std::system_error.
  OwnStateFile(std::filesystem::path path, const std::string& address);
  // Removes the file, unless another server has replaced it.
  ~OwnStateFile();
  OwnStateFile(const OwnStateFile&) = delete;
  OwnStateFile& operator=(const OwnStateFile&) = delete;

  // False when it is gone or another server's.
  bool is_there() const;

 private:
  const std::filesystem::path path_;
  const std::string text_;
};

}  // namespace brask::search
