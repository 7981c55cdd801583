// HistoryFile: a file of lines that several processes read and add to, while one has it.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/async/descriptor.h"
#include "base/files/file_lock.h"

namespace brask {

// Nobody else changes the file as long as this exists. Everything throws std::system_error.
class HistoryFile {
 public:
  enum class Missing { fails, is_made };

  // Waits until nobody else has it.
  explicit HistoryFile(const std::filesystem::path& path, Missing missing = Missing::fails);

  // Another file that takes the place of this one has another id.
  ino_t id() const { return id_; }
  std::uint64_t size() const { return size_; }

  // Everything from there on.
  std::string read(std::uint64_t begin) const;
  // Writes the text there, in place of all that stands behind: whole, or not at all.
  void write(std::uint64_t begin, std::string_view text);

 private:
  FileLock lock_;
  Descriptor file_;
  ino_t id_ = 0;
  std::uint64_t size_ = 0;
};

}  // namespace brask
