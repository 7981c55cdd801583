/*
 * Reads and writes files below a Spark's directory by relative names, after looking at each step
 * of the way without following links. Reading and writing both begin with inspect_spark_entry,
 * which throws for a link and tells a missing file from a directory. Errors of the system leave as
 * Failure with the path or name in it.
 */
#include "sparks/store/spark_files.h"

#include <cerrno>

#include "base/files/read_file.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "sparks/records/names.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

[[noreturn]] void fail(const fs::path& path, const std::error_code& error) {
  throw Failure(
      fill_in("spark snapshot io failed for {}: {}", to_utf8(path.string()), os_error(error)));
}

}  // namespace

UnsafeSparkPath::UnsafeSparkPath(std::string_view path)
    : Failure(fill_in("spark source path is unsafe: {}", path)) {}

SparkEntry inspect_spark_entry(const fs::path& directory, std::string_view name) {
  if (!is_safe_spark_relative_path(name)) throw UnsafeSparkPath(name);
  fs::path path = directory;
  const fs::path relative(name);
  for (auto segment = relative.begin(); segment != relative.end();) {
    path /= *segment;
    // Moves on to the next segment here, as the loop has no step of its own. For "source/a.js",
    // "source" isn't the last and must be a directory, while "a.js" may be a file.
    const bool is_last = ++segment == relative.end();
    struct stat found;
    if (::lstat(path.c_str(), &found) != 0) {
      // A missing directory on the way is enough, since nothing can lie below it.
      if (errno == ENOENT) return SparkEntry::missing;
      fail(path, {errno, std::generic_category()});
    }
    if (S_ISDIR(found.st_mode)) continue;
    // lstat describes the link itself, so a link ends up here wherever it points, and so does a
    // file with more segments after it.
    if (!S_ISREG(found.st_mode) || !is_last) throw UnsafeSparkPath(to_utf8(path.string()));
    return SparkEntry::file;
  }
  return SparkEntry::directory;
}

std::optional<std::string> read_spark_file(const fs::path& directory, std::string_view name,
                                           std::size_t largest) {
  const SparkEntry entry = inspect_spark_entry(directory, name);
  if (entry == SparkEntry::missing) return std::nullopt;
  if (entry == SparkEntry::directory) {
    throw Failure(fill_in("Expected a regular Spark file: '{}'", name));
  }
  try {
    return read_file(directory / name, largest);
  } catch (const std::system_error& error) {
    throw Failure(fill_in("Cannot read Spark '{}' file '{}': {}", directory.filename().string(),
                          name, os_error(error.code())));
  }
}

void write_spark_file(const fs::path& directory, std::string_view name, std::string_view bytes,
                      ReplaceOptions options) {
  const fs::path path = directory / name;
  // Has to come before the directories are made, because create_directories would follow a link
  // and make them somewhere else. A missing file is fine.
  if (inspect_spark_entry(directory, name) == SparkEntry::directory) {
    throw UnsafeSparkPath(to_utf8(path.string()));
  }
  std::error_code error;
  fs::create_directories(path.parent_path(), error);
  if (error) fail(path.parent_path(), error);
  options.refuse_link = true;
  try {
    replace_file(path, bytes, options);
  } catch (const std::system_error& failed) {
    fail(path, failed.code());
  }
}

}  // namespace brask
