// Reading a file whole, and saving it in a way that loses nothing.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

// The text of a file, or its bytes as base64. Throws Failure, also for what is too large to go
// through memory.
std::string read_file_content(const std::filesystem::path& path, bool as_base64);

// Replaces the file, and makes it and its directories when they are missing. With the SHA-256
// of what the writer has read, it fails when the file holds anything else by now, and with an
// empty text when there is a file. Of several writers with the same one a single one succeeds.
void write_file_checked(const std::filesystem::path& path, std::string_view bytes,
                        const std::optional<std::string>& expected_hash);

// Makes a new file. Throws Failure when there is one, unless that may be overwritten.
void create_file_with(const std::filesystem::path& path, std::string_view bytes, bool overwrite);

// Makes the directory that a path is in.
void ensure_parent_directory(const std::filesystem::path& path);

}  // namespace brask
