// What users and agents read when something can't be remembered, found or forgotten.
#pragma once

#include <filesystem>
#include <string>
#include <system_error>

#include "base/failure.h"
#include "base/text/in_quotes.h"
#include "base/text/os_error.h"

namespace brask {

// Like the helpers below, it hands the Failure back without throwing it, so the caller decides
// whether to throw it or pass it on.
inline Failure invalid_memory(const std::string& why) {
  return Failure("Invalid memory entry: " + why);
}
inline Failure no_such_memory(const std::string& id) {
  return Failure("Memory entry not found: " + id);
}
inline Failure memory_unavailable(const std::string& why) {
  return Failure("Memory storage is unavailable: " + why);
}
inline Failure memory_failed(const std::string& why) {
  return Failure("Memory operation failed: " + why);
}
// `action` has to be a bare verb, since "Failed to " goes before it: "read" gives "Failed to
// read", then the quoted path and the reason.
inline Failure memory_file_failed(const std::string& action, const std::filesystem::path& path,
                                  const std::string& why) {
  return Failure("Failed to " + action + " " + in_quotes(path.string()) + ": " + why);
}
// For errors of std::filesystem: the code becomes text first, and the overload above words the
// message, so both kinds read alike.
inline Failure memory_file_failed(const std::string& action, const std::filesystem::path& path,
                                  const std::error_code& error) {
  return memory_file_failed(action, path, os_error(error));
}

}  // namespace brask
