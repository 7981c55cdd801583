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

// Something is there, but holds no such JSON: other text or bytes, or it's no file at all. For
// those who can make the content anew; nobody else may write over it.
struct MalformedJsonFile : Failure {
  MalformedJsonFile(const std::filesystem::path& path, const JsonError& error);
  explicit MalformedJsonFile(const Failure& failure) : Failure(failure) {}
};

// The text of the file; nothing when there is none. Throws Failure.
std::optional<std::string> read_json_text(const std::filesystem::path& path);

// Replaces the file, and makes its directory when that is missing. Within the
// process, writers of one path take turns. Throws Failure.
void write_json_text(const std::filesystem::path& path, std::string_view text,
                     ReplaceOptions options = {});

// Puts a file that can't be used out of the way, so that nothing writes over it, and says
// in the log why. It lies beside its old place then. Throws Failure.
void set_aside(const std::filesystem::path& path, const std::string& why);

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

// How long the steps of reading a file took. Those of a large or slow one go to the
// debug log.
struct JsonReadTimes {
  Deadline start = Clock::now();
  Deadline found = start;
  Deadline read = start;

  void log(const std::filesystem::path& path, std::string_view type, std::size_t size) const;
};

// What the file holds, as a record, an object with any members, or a value of any kind. Nothing
// when there is no file. Throws Failure.
template <class T = Json>
std::optional<T> read_json_file(const std::filesystem::path& path) {
  JsonReadTimes times;
  if (!json_file_stamp(path)) return std::nullopt;
  times.found = Clock::now();
  const auto text = read_json_text(path);
  if (!text) return std::nullopt;
  times.read = Clock::now();
  try {
    std::optional<T> value;
    if constexpr (std::is_same_v<T, Json>) {
      value = parse_json(*text);
    } else if constexpr (std::is_same_v<T, JsonObject>) {
      Json parsed = parse_json(*text);
      if (!parsed.object()) throw JsonError("invalid type, expected an object");
      value = std::move(*parsed.object());
    } else {
      value = parse_record<T>(*text);
    }
    times.log(path, type_name<T>(), text->size());
    return value;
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

// Waits for the lock on "{path}.lock", which the functions above don't take.
[[nodiscard]] FileLock lock_json_file(const std::filesystem::path& path);

}  // namespace brask
