// HistoryFile: a file of lines that several processes read and add to, while one has it.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/descriptor.h"
#include "base/files/file_lock.h"

namespace brask {

// Nobody else changes the file as long as this exists. Everything throws std::system_error.
class HistoryFile {
 public:
  enum class Missing { fails, is_made };

  // Waits until nobody else has the file, nor one that has taken its place meanwhile.
  explicit HistoryFile(const std::filesystem::path& path, Missing missing = Missing::fails);

  // Another file that takes the place of this one has another id.
  ino_t id() const { return id_; }
  std::uint64_t size() const { return size_; }

  // What stands behind the first `begin` bytes, and no more than `most` of it.
  std::string read(std::uint64_t begin,
                   std::size_t most = std::numeric_limits<std::size_t>::max()) const;
  // Writes the text behind the first `begin` bytes, in place of all that stands there: whole, or
  // not at all.
  void write(std::uint64_t begin, std::string_view text);

 private:
  std::optional<FileLock> lock_;
  Descriptor file_;
  ino_t id_ = 0;
  std::uint64_t size_ = 0;
};

// The lines of a file, of which never much more than one is in memory.
class HistoryLines {
 public:
  HistoryLines(const HistoryFile& file, std::uint64_t begin) : file_(file), read_to_(begin) {}

  struct Line {
    std::string_view text;  // until the next one is asked for
    bool has_end;           // only the last one may lack it
  };
  // Nothing behind the last. Throws std::system_error.
  std::optional<Line> next();

 private:
  const HistoryFile& file_;
  std::uint64_t read_to_;
  std::string text_;
  std::size_t begin_ = 0;  // of what hasn't been given yet
};

}  // namespace brask
