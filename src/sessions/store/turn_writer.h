// TurnWriter: this process as the writer of unfinished turns, for others to tell whether
// it is still alive.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "base/async/guarded.h"
#include "base/files/file_lock.h"

namespace brask {

class TurnWriter {
 public:
  TurnWriter();

  // "writer-" and 32 digits, which no other process has.
  const std::string& id() const { return id_; }

  // The id, to be written into an unfinished turn. From the first call on others see in
  // `directory` that this writer is alive, as long as it exists. Throws Failure.
  const std::string& sign_in(const std::filesystem::path& directory);

 private:
  const std::string id_;
  Guarded<std::map<std::filesystem::path, FileLock>> leases_;
};

}  // namespace brask
