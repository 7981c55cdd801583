// Reading a file whole, and saving it in a way that loses nothing.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace brask {

// The bytes of a file; nothing when there is none. Throws Failure, also for what is too large to
// go through memory, and for pipes and devices, which may have no end.
std::optional<std::string> read_regular_file(const std::filesystem::path& path);

// The bytes as the application gets them: as the text that they have to be, or in base64. Throws
// Failure.
std::string encode_file_content(std::string bytes, bool as_base64);

// The same for a file. Throws Failure, also for what is too large to go
// through memory.
std::string read_file_content(const std::filesystem::path& path, bool as_base64);

// A file isn't any more what its writer has read.
struct FileConflict : Failure {
  enum class Kind { removed, exists, changed };
  explicit FileConflict(Kind kind);
};

// Replaces the file, and makes it and its directories when they are missing. With the SHA-256
// of what the writer has read, it throws FileConflict when the file holds anything else by now, and
// with an empty text when there is a file. Of several writers with the same one a single one
// succeeds.
void write_file_checked(const std::filesystem::path& path, std::string_view bytes,
                        const std::optional<std::string>& expected_hash);

// Makes a new file. Throws Failure when there is one, unless that may be overwritten.
void create_file_with(const std::filesystem::path& path, std::string_view bytes, bool overwrite);

// Makes the directory that a path is in.
void ensure_parent_directory(const std::filesystem::path& path);

}  // namespace brask
