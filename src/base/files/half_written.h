// HalfWritten: what isn't whole yet lies beside the place where it will be, among the user's files.
// It has to go when its writer is killed.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string_view>

namespace brask {

// Whether we give such names to what isn't whole yet.
inline bool is_half_written(std::string_view name) {
  return (name.starts_with(".brask-") || name.starts_with(".marivex-upload-")) &&
         (name.ends_with(".tmp") || name.ends_with(".part"));
}

// On record for as long as it lives, if this process keeps a record. Never throws, and costs two
// calls of the system, none of which waits for a disk.
class HalfWritten {
 public:
  // A file or a directory that is about to be made. Its name has to be such a one.
  explicit HalfWritten(const std::filesystem::path& place);
  HalfWritten(const HalfWritten&) = delete;
  HalfWritten& operator=(const HalfWritten&) = delete;
  ~HalfWritten();

 private:
  std::size_t line_;
};

// From now on this process keeps its record in that directory, which is for nobody else. To be
// called once, before anything is written. Without room for a record there is none.
void record_half_written(const std::filesystem::path& directory);

// Removes what processes have left there that have died. Never throws.
void remove_half_written();

}  // namespace brask
