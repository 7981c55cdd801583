// SavedDocument: a small JSON document of one subject, which this process and others
// read and change.
//
//   SavedDocument<Pools> pools(directory / "pools.json");
//   if (pools.get()->find(id)) return;
//   pools.change([&](Pools& now) { now.add(pool); });
//
// The document is a record, a JsonObject, or a Json of any kind. To keep members that other
// versions have added, a record lists `others`. One with `sorted_members` has all members in byte
// order there.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/files/json_file.h"
#include "base/log/log.h"

namespace brask {

// For any number of tasks.
template <class T>
class SavedDocument {
 public:
  using Value = std::shared_ptr<const T>;

  // Touches nothing yet. The file gets `options` whenever it is written.
  explicit SavedDocument(std::filesystem::path path, ReplaceOptions options = {})
      : path_(std::move(path)), options_(options) {}

  const std::filesystem::path& path() const { return path_; }

  // What the file holds now. T() when there is no file, or none that holds such a document.
  // Throws Failure when it can't be read.
  Value get() const {
    const auto stamp = json_file_stamp(path_);
    {
      const auto known = known_.lock();
      if (known->value && known->stamp == stamp) return known->value;
    }
    Known now = read(stamp);
    if (!now.fault.empty()) log_warning("files", now.fault);
    Value value = now.value;
    *known_.lock() = std::move(now);
    return value;
  }

  // Lets `change` work on the newest content, saves that and gives what `change` gives.
  // Everybody else who changes the document waits meanwhile, also in other processes. When
  // `change` throws, or the file can't be written, all stays as it was. A file that holds no
  // such document is set aside first.
  template <class Change>
  auto change(Change change) {
    const auto turn = writers_.lock();
    const FileLock lock = lock_json_file(path_);
    const Known before = read(json_file_stamp(path_));
    T value = *before.value;
    using Result = std::invoke_result_t<Change, T&>;
    if constexpr (std::is_void_v<Result>) {
      change(value);
      save(before, std::move(value));
    } else {
      Result result = change(value);
      save(before, std::move(value));
      return result;
    }
  }

 private:
  struct Known {
    std::optional<JsonFileStamp> stamp;
    Value value;
    std::string fault;  // why the file is no such document
  };

  Known read(std::optional<JsonFileStamp> stamp) const {
    try {
      // Written after the look at the stamp, it is newer than that: the next look reads again.
      auto value = read_json_file<T>(path_);
      return {stamp, std::make_shared<const T>(value ? *std::move(value) : T()), ""};
    } catch (const MalformedJsonFile& malformed) {
      return {stamp, std::make_shared<const T>(), malformed.what()};
    }
  }

  void save(const Known& before, T value) {
    std::string text;
    if constexpr (std::is_same_v<T, Json> || std::is_same_v<T, JsonObject>) {
      text = write_json_pretty(value);
    } else if constexpr (requires { T::sorted_members; }) {
      text = write_json_pretty(to_json(value));
    } else {
      text = write_record_pretty(value);
    }
    if (!before.fault.empty()) set_aside(path_, before.fault);
    write_json_text(path_, text + "\n", options_);
    *known_.lock() = {json_file_stamp(path_), std::make_shared<const T>(std::move(value)), ""};
  }

  const std::filesystem::path path_;
  const ReplaceOptions options_;
  FairMutex writers_;
  mutable Guarded<Known> known_;
};

}  // namespace brask
