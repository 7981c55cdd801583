// read_file: the whole content of a regular file.
#pragma once

#include <cstddef>
#include <filesystem>
#include <limits>
#include <optional>
#include <string>

namespace brask {

// Nothing when there is no such file. Every other failure is a std::system_error:
// "Can't read {path}: {the system's text}". One is that the file is larger than `largest`, or no
// regular file, at the end of all links: a device may have no end.
std::optional<std::string> read_file(const std::filesystem::path& path,
                                     std::size_t largest = std::numeric_limits<std::size_t>::max());

// The same for those who can do without the file: nothing for all that read_file() refuses.
std::optional<std::string> readable_file(
    const std::filesystem::path& path,
    std::size_t largest = std::numeric_limits<std::size_t>::max());

}  // namespace brask
