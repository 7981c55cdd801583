// read_file: the whole content of a file.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace brask {

// Nothing when there is no such file. Every other failure is a std::system_error:
// "Can't read {path}: {the system's text}".
std::optional<std::string> read_file(const std::filesystem::path& path);

}  // namespace brask
