// JSON files: state that is read and written whole.
//
//   const auto registry = read_json_file<Registry>(path).value_or(Registry());
//   write_json_file(path, registry);
//
// Readers see the old content or the new. Who reads, changes and writes back holds
// lock_json_file() meanwhile, if another process may do the same.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/async/deadline.h"
#include "base/failure.h"
#include "base/files/file_lock.h"
#include "base/files/replace_file.h"
#include "base/json/json.h"
#include "base/json/record.h"

namespace brask {

// The file is there and can be read, but holds no such JSON. For those who can
// make the content anew; nobody else may write over it.
struct MalformedJsonFile : Failure {
  MalformedJsonFile(const std::filesystem::path& path, const JsonError& error);
};

// The text of the file; nothing when there is none. Throws Failure.
std::optional<std::string> read_json_text(const std::filesystem::path& path);

// Replaces the file, and makes its directory when that is missing. Within the
// process, writers of one path take turns. Throws Failure.
void write_json_text(const std::filesystem::path& path, std::string_view text,
                     ReplaceOptions options = {});

// Says on the debug log how long a large or slow file took, when the reading ends.
class ReadTimes {
 public:
  ReadTimes(const std::filesystem::path& path, std::string_view type) : path_(path), type_(type) {}
  ~ReadTimes();

  void was_read(std::size_t size) {
    size_ = size;
    read_ = Clock::now();
  }

 private:
  const std::filesystem::path& path_;
  const std::string_view type_;
  const Deadline start_ = Clock::now();
  Deadline read_ = start_;
  std::size_t size_ = 0;
};

// The same for a record, or for a value of any kind.
template <class T = Json>
std::optional<T> read_json_file(const std::filesystem::path& path) {
  ReadTimes times(path, type_name<T>());
  const auto text = read_json_text(path);
  if (!text) return std::nullopt;
  times.was_read(text->size());
  try {
    if constexpr (std::is_same_v<T, Json>) {
      return parse_json(*text);
    } else {
      return parse_record<T>(*text);
    }
  } catch (const JsonError& error) {
    throw MalformedJsonFile(path, error);
  }
}

template <class T>
void write_json_file(const std::filesystem::path& path, const T& value,
                     ReplaceOptions options = {}) {
  if constexpr (std::is_same_v<T, Json>) {
    write_json_text(path, write_json(value), options);
  } else {
    write_json_text(path, write_record(value), options);
  }
}

// Tells whether a parsed copy is still current: equal stamps, same content.
struct JsonFileStamp {
  std::uint64_t device;
  std::uint64_t inode;
  std::uint64_t length;
  std::int64_t modified;  // both in nanoseconds since 1970
  std::int64_t changed;

  bool operator==(const JsonFileStamp&) const = default;
};

// Nothing when there is no such file.
std::optional<JsonFileStamp> json_file_stamp(const std::filesystem::path& path);

// Waits for the lock on "{path}.lock", which the functions above don't take.
[[nodiscard]] FileLock lock_json_file(const std::filesystem::path& path);

}  // namespace brask
