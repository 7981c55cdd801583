// StagedFile: a file that comes in pieces. It grows beside its destination, and takes its place
// when it is whole.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

#include "base/files/file_lock.h"
#include "base/files/half_written.h"

namespace brask {

// For one task at a time. Whatever was written is gone with the object, unless it was published.
class StagedFile {
 public:
  // The directory of both has to exist. What a process that has died left at the staging path is
  // replaced. Throws std::system_error, with EEXIST when somebody is writing there.
  StagedFile(std::filesystem::path staging, std::filesystem::path destination, mode_t mode = 0666);
  ~StagedFile();
  StagedFile(const StagedFile&) = delete;
  StagedFile& operator=(const StagedFile&) = delete;

  const std::filesystem::path& destination() const { return destination_; }
  std::uint64_t size() const { return size_; }

  // Behind what is there. When it fails the file is as before: std::system_error.
  void append(std::string_view bytes);

  // Brings what is written to the disk, which may take long; publish() needn't then. Throws
  // std::system_error.
  void flush();

  // Safe on the disk, and in the place of its destination, whose rights it takes over. May be tried
  // again. With `as_new` nothing is replaced: EEXIST. Throws std::system_error.
  void publish(bool as_new = false);

 private:
  const std::filesystem::path staging_;
  const HalfWritten on_record_;
  const std::filesystem::path destination_;
  std::optional<FileLock> lock_;  // has the file open, too
  int file_ = -1;
  std::uint64_t size_ = 0;
  bool is_flushed_ = false;
  bool is_published_ = false;
};

}  // namespace brask
