/*
 * Writes text with a line feed through replace_file, after making the directory if it is missing.
 * Errors of either step become a Failure that names the step, the path and the system's reason.
 */
#include "base/files/atomic_write_json.h"

#include <system_error>

#include "base/failure.h"

namespace brask {

namespace {

Failure failure(const std::string& what, const std::filesystem::path& path,
                const std::error_code& why) {
  return Failure("Failed to " + what + " '" + path.string() + "': " + why.message());
}

}  // namespace

void atomic_write_json(const std::filesystem::path& path, const Json& value,
                       ReplaceOptions options) {
  atomic_write_serialized(path, write_json_pretty(value), options);
}

void atomic_write_serialized(const std::filesystem::path& path, std::string text,
                             ReplaceOptions options) {
  // A bare name such as "a.json" has no parent path, and there is nothing to make.
  if (const auto directory = path.parent_path(); !directory.empty()) {
    std::error_code error;
    std::filesystem::create_directories(directory, error);
    if (error) throw failure("create directory", directory, error);
  }
  text += '\n';
  try {
    replace_file(path, text, options);
  } catch (const ReplaceError& error) {
    // Steps other than the writing are reported as the replacing.
    const bool writing = error.step == ReplaceError::Step::write;
    throw failure(writing ? "write temporary file" : "atomically replace", path, error.code());
  }
}

}  // namespace brask
