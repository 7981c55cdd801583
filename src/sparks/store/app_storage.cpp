/*
 * Keeps the stored values of a Spark as one JSON object in a file of its directory. Calls come in
 * by method name through call_app_storage: a get loads the whole object and picks one key, a set
 * loads it, changes one key and writes it all back under a lock.
 */
#include "sparks/store/app_storage.h"

#include "base/files/json_file.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "sparks/store/spark_files.h"

namespace brask {

namespace {

constexpr std::string_view kFile = "storage.json";
// Every Spark may store something, without a permission, and each change writes all of it anew.
constexpr std::size_t kMostBytes = 64 * 1024 * 1024;

[[noreturn]] void fail(const std::filesystem::path& directory, std::string_view reason) {
  throw Failure(fill_in("JSON parse/serialize error on {}: {}",
                        to_utf8((directory / kFile).string()), reason));
}

}  // namespace

JsonObject load_app_storage(const std::filesystem::path& directory) {
  const auto text = read_spark_file(directory, kFile, kMostBytes);
  // No file yet means that nothing has been stored.
  if (!text) return {};
  try {
    const Json stored = parse_json(*text);
    if (!stored.object()) fail(directory, "invalid type, expected a map");
    return *stored.object();
  } catch (const JsonError& error) {
    fail(directory, error.what());
  }
}

void save_app_storage(const std::filesystem::path& directory, std::string_view key,
                      std::optional<Json> value) {
  // Held from reading to writing; otherwise two changes at once could both start from the same
  // state, and one would be lost.
  const FileLock lock = lock_json_file(directory / kFile);
  JsonObject stored = load_app_storage(directory);
  if (value) {
    stored.set(key, *std::move(value));
  } else if (!stored.erase(key)) {
    // The key wasn't there, so the file needn't be written.
    return;
  }
  const std::string text = write_json_pretty(stored) + "\n";
  // Measured as it would be written, with indentation, and before writing, so a refused change
  // leaves the old file as it was.
  if (text.size() > kMostBytes) {
    throw Failure(fill_in("Spark storage is full: it holds {} MiB at most", kMostBytes >> 20));
  }
  // People give their keys to apps.
  write_spark_file(directory, kFile, text, {.mode = kOwnerOnly});
}

bool is_storage_method(std::string_view method) {
  return method == "storage.get" || method == "storage.set";
}

Json call_app_storage(const std::filesystem::path& directory, std::string_view method,
                      const Json& params) {
  if (!is_storage_method(method)) throw Failure("Unsupported framework storage method");
  const auto key = params["key"].text();
  if (!key) throw Failure("Storage key must be a string");
  if (method == "storage.set") {
    // A value is always handed on here, so a set never erases a key; only a caller of
    // save_app_storage can, with an empty `value`.
    save_app_storage(directory, *key, params["value"]);
    return {};
  }
  return load_app_storage(directory)[*key];
}

}  // namespace brask
